#pragma once
#include "masterdata/lookup/accountlist.h"
#include "masterdata/records/accounts.h"

// The accounts that a document may name, as they are now.
struct OfferedAccounts : AccountList {
    Dataset rows() const { return LoadAccountList(*this); }

    // An entry rule for the field prefix + "KMBM": a code of the list is written with its path and name.
    std::optional<QVariant> enter(const Row& row, const QString& code, const QString& prefix = {}) const {
        const Dataset offered = rows();
        const RowView chosen = offered.find({{"BM", code}});
        const std::optional<Account> account = chosen ? accountByPath(chosen.text("ID")) : std::nullopt;
        if (!account && !code.isEmpty())
            return {};
        writeAccount(row, account.value_or(Account()), prefix);
        return row.value(prefix + "KMBM");
    }
};
