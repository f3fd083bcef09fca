/*
 * Declares the one call that registers the sales windows.
 */
#pragma once

void registerSalesWindows();
