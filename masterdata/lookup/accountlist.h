#pragma once
#include "core/data/dataset.h"

struct Account;

// The accounts that a box offers: some by the names that the books know them by ("现金") or by their type
// ("期间费用"), each with those below it.
struct AccountList {
    QStringList names = {};
    QStringList types = {};
};
// ID, BM and MC, indented by level, of the enabled ones.
Dataset LoadAccountList(const AccountList& wanted);

// Into KMBM, KMQC and KM1BM to KM3BM, each behind the prefix.
void writeAccount(const Row& row, const Account& account, const QString& prefix = {});
