/*
 * Declares the function that registers the windows for external data.
 */
#pragma once

void registerExchangeWindows();
