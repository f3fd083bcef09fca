#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"

// The month that vouchers may be made for; none while the account set keeps no periods. Those before it are
// closed: their income and expenses were carried forward to the profit.
std::optional<Period> accountingPeriod();
// The same; nobody closes it until the transaction ends.
std::optional<Period> lockedPeriod(Transaction& transaction);

// For whatever carries a balance: before its beginning a period would end with another day's.
void requireOrder(const Period& period);
// A Failure when there is a month and the day in the box of this caption lies outside.
void requireWithin(const std::optional<Period>& month, const QDate& day, const QString& caption);
// For whatever changes income or expenses of this day: in a closed month that would never reach the profit.
void requireOpenMonth(Transaction& transaction, const QDate& day);
