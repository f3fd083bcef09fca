/*
 * Declares one function, without arguments or result, for registering windows.
 */
#pragma once

void registerLedgerWindows();
