/*
 * Declares the single call that registers the stock module's windows.
 */
#pragma once

void registerStockWindows();
