#pragma once
#include "core/data/dataset.h"

class QWidget;

// Sales that were put aside: all that aren't posted yet, oldest first.
struct HeldSalesFilter {
    bool ofUser = true;
    QString department = {}; // empty: any
};
Dataset heldSales(const HeldSalesFilter& filter);

// "有2张挂单的付款没有完成(17.80元)": those of the user and the last month that customers have paid, or may
// have paid, by phone or insurance card. Mostly "".
// Whoever hands over his cash hears of the office's slips, too, whose money he may have taken already.
QString unfinishedPayments(bool alsoInCash = false);

// The number of the one that the cashier takes up again, "" when he doesn't.
QString ChooseHeldSale(QWidget* owner, const QString& department); // TFormXS_TD
