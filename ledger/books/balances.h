#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "masterdata/dialogs.h"

// What the books show: audited vouchers on top of the opening balances. A balance is that of the account's
// own side, less the other one. A period lies within one year; another one is a Failure.

// Every account in use, with all below it.
Dataset accountBalances(const Period& period);
// The accounts of the first level that had a balance or vouchers, and their sums.
Dataset trialBalance(const Period& period);

// An account or, with an item, only what is kept of this partner, department or employee.
struct LedgerAccount {
    QString code;
    QString auxiliary; // kind of the item: "DW", "BM" or "YG"
    CodeName item;
};
enum class LedgerDetail { Days, Lines };
// Its movements between the balances before and after them, each with the balance that it led to.
Dataset accountLedger(const LedgerAccount& account, const Period& period, LedgerDetail detail);
