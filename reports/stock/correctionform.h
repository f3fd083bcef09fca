#pragma once
#include "masterdata/dialogs.h"

// Lets the user edit the stock row of exactly this department, storehouse, drug and batch, if he may see
// cost and correct stock.
void correctStock(QWidget* owner, const DrugScope& row); // TFormKC_KCTZ
