/*
 * Declares two displays for a stocktaking document, which both take as const.
 */
#pragma once
#include "stock/counting/stocktaking.h"

void showCountSheet(QWidget* owner, const Stocktaking& document);    // TFormKC_Pdzbb
void showMissedBatches(QWidget* owner, const Stocktaking& document); // TFormKC_LPMX2
