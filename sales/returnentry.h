#pragma once
#include "core/ui/datagrid.h"
#include "sales/salesreturn.h"

// What the users of both windows for returns do.

// The batch may be one that was never here: its dates and place can be typed.
QList<GridColumn> returnColumns();
// Each code stands for one pack.
void enterReturnedCodes(QWidget* owner, SalesReturn& goods, const Row& line);
// Takes back a sale that the user chooses.
void copyChosenSale(QWidget* owner, SalesReturn& goods);
