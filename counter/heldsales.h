#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

class QWidget;

// Sales that were put aside: all that aren't posted yet, oldest first.
struct HeldSalesFilter {
    Period period;
    bool ofUser = true, ofDepartment = true;
};
Dataset heldSales(const HeldSalesFilter& filter);

// The number of the one that the cashier takes up again, "" when he doesn't.
QString ChooseHeldSale(QWidget* owner); // TFormXS_TD
