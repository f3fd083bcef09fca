#pragma once
#include "tests/support/pharmacy/hands.h"

// Gives an empty account set the demonstration's master data and receipts, and audited opening documents of
// stock, partners and accounts. It is the same every time for the same day.
void openPharmacy(const QDate& day);

// One thing that happens in that pharmacy, as its window would do it. A refusal is a Failure.
struct Business {
    QString name; // mostly the kind of its document
    int timesAMonth;
    std::function<void(Hands&)> run;
};
const QList<Business>& allBusiness();
const Business& business(const QString& name);
