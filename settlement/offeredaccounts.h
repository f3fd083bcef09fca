#pragma once
#include "masterdata/lookup/accountlist.h"
#include "masterdata/records/accounts.h"

// The accounts that a document may name, as they were when its window was opened.
class OfferedAccounts {
public:
    explicit OfferedAccounts(const AccountList& list) : rows(LoadAccountList(list)) {}

    const Dataset rows;

    // An entry rule for the field prefix + "KMBM": a code of the list is written with its path and name.
    std::optional<QVariant> enter(const Row& row, const QString& code, const QString& prefix = {}) const {
        const RowView offered = rows.find({{"BM", code}});
        const std::optional<Account> account = offered ? accountByPath(offered.text("ID")) : std::nullopt;
        if (!account && !code.isEmpty())
            return {};
        writeAccount(row, account.value_or(Account()), prefix);
        return row.value(prefix + "KMBM");
    }
};
