/*
 * Gathers the enabled accounts at and below those that a box asks for by name or by type, and
 * writes an account's codes and full name into the prefixed columns of a row.
 */
#include "masterdata/lookup/accountlist.h"

#include "core/rules/context.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/records/accounts.h"

Dataset LoadAccountList(const AccountList& wanted) {
    Database& database = *FormDM->MainConnection;
    const Dataset all =
        database.select("select ID, BM, MC, CC, LX from BM_KM where QY_FLAG = 'T' order by ID", {}, "BM_KM");
    QStringList tops;
    for (const QString& name : wanted.names)
        tops << FindAccountCodeByName(name);
    for (int i = 0; i < all.count(); ++i)
        if (wanted.types.contains(all.at(i).text("LX")))
            tops << all.at(i).text("BM");

    Dataset list(all.columns());
    for (const QString& top : std::as_const(tops))
        for (int i = 0; i < all.count(); ++i) {
            const RowView account = all.at(i);
            // ID holds codes separated by commas and is compared by whole elements, so "1001"
            // doesn't match inside "100101". An account that stands below two of the tops is added
            // once.
            if (!account.text("ID").split(',').contains(top) || list.find({{"ID", account.text("ID")}}))
                continue;
            const Row row = list.append();
            row.copyFrom(account);
            // Two spaces for each step of CC: a CC of 2 puts four before the name.
            row.set("MC", QString(2 * account.integer("CC"), ' ') + account.text("MC"));
        }
    return list;
}

void writeAccount(const Row& row, const Account& account, const QString& prefix) {
    for (int level = 0; level < 3; ++level)
        row.set(prefix + QString("KM%1BM").arg(level + 1), account.path.value(level));
    row.set(prefix + "KMBM", account.code());
    row.set(prefix + "KMQC", account.fullName.trimmed());
}
