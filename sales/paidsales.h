#pragma once
#include <map>

#include <QStringList>

class Dataset;
class RowView;

// What these sales are still paid with, each by itself: less what posted returns have paid back, and with
// what was received later, in cash.
Dataset stillPaid(const QStringList& sales, const Dataset& methods);
// An amount that comes back of one of them, by the place of its payments.
std::map<int, double> spreadPayment(const Dataset& paid, const QString& sale, double amount);
double pointsIn(const RowView& payment, double amount); // as many as it took to pay so much of it
// With those that came back together with one of them, and so were paid back together.
QStringList withReturnedTogether(const QStringList& sales);
