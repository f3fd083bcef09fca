/*
 * Gives other files a single call, without arguments or result.
 */
#pragma once

void registerSettlementWindows();
