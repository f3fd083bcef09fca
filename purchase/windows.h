/*
 * Offers the one call that registers the purchasing windows and received kinds.
 */
#pragma once

void registerPurchaseWindows();
