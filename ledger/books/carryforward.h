#pragma once
#include "core/rules/periods.h"

// Both are given the current month as the user sees it, and fail when the account set is in another one.

// What the books of the month still lack, for whoever is about to close it: "3张采购入库单", "工资".
QStringList missingFromMonth(const Period& month);
// Closes the month's profit and loss into 本年利润, one voucher for each type of accounts, and goes on to the
// next month.
void carryForward(const Period& month, const QString& word, const QString& summary);
// What 本年利润 holds then.
double profitOn(const QDate& day);
bool isClosed(const QDate& month);
// The first month before this day whose profit and loss still wait for that.
std::optional<QDate> unclosedMonth(const QDate& day);
// Goes back to the month before, and deletes the vouchers that closed it.
void undoCarryForward(const Period& month);
