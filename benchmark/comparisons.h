#pragma once
#include "core/rules/accountsets.h"

// How many times as long as the bare SQL for the same rows the engine takes.
struct Comparison {
    double engine, bare; // milliseconds
};
double median(QList<double> values);
double milliseconds(const std::function<void()>& act);

Comparison compareSales(const AccountSet& set);     // five lines at the counter
Comparison compareReceipts(const AccountSet& set);  // the audit of 500 lines
Comparison compareSummaries(const AccountSet& set); // over all sold lines
