/*
 * Keeps the choices for an exchange in the workstation's main database: which tables are ticked,
 * which file each department delivers, and when the data received last were written.
 * exchangeTables() and storeFiles() give Datasets to choose from, and tickTables() and
 * keepStoreFiles() store what was changed. tickedTables() takes the ticks from the Dataset it is
 * given, not from the database.
 */
#include "exchange/headoffice/tables.h"

#include "core/rules/context.h"
#include "core/rules/documentkinds.h"

static QStringList headersSentByTill() {
    QStringList headers;
    for (const DocumentKind& kind : documentKindsWith(DocumentKind::SentByTill))
        headers << kind.header;
    return headers;
}

static QString conditionOf(TableGroup group) {
    switch (group) {
    case TableGroup::Documents:
        return "IsType = '2' and UpDownFlag <> ''";
    // Without any such kind the list becomes (''), which is still valid SQL.
    case TableGroup::DocumentsOfTill:
        return "TableName in ('" + headersSentByTill().join("', '") + "')";
    case TableGroup::BaseData:
        return "IsType in ('1', '3')";
    }
    Q_UNREACHABLE();
}

Dataset exchangeTables(TableGroup group) {
    Database& database = *FormDM->MainConnection;
    Dataset tables;
    tables.open(database, "GG_TB_ZB", conditionOf(group), {}, "ID");
    for (int i = 0; i < tables.count(); ++i) {
        const Row table = tables.at(i);
        // An empty tick becomes "F", and the title follows BillName wherever that is filled.
        if (table.isEmpty("IsExecute"))
            table.set("IsExecute", "F");
        if (!table.isEmpty("BillName"))
            table.set("DisplayName", table.value("BillName"));
    }
    // Only if the loop changed something is there a transaction; otherwise opening the list just
    // reads.
    if (tables.hasChanges())
        database.write([&](Transaction& transaction) { tables.apply(transaction); });
    return tables;
}

void tickTables(const QStringList& names, bool ticked) {
    // One transaction for all names, so that the ticks change together or not at all.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        for (const QString& name : names)
            transaction.database().execute("update GG_TB_ZB set IsExecute = ? where TableName = ?",
                                           {ticked, name});
    });
}

QList<ExchangeTable> tickedTables(const Dataset& tables) {
    QList<ExchangeTable> ticked;
    for (int i = 0; i < tables.count(); ++i)
        if (const RowView table = tables.at(i); table.flag("IsExecute"))
            ticked << ExchangeTable{table.text("TableName"), table.text("DisplayName")};
    return ticked;
}

Dataset storeFiles() {
    Dataset stores;
    stores.open(*FormDM->MainConnection, "BM_BM", {}, {}, "BM");
    for (int i = 0; i < stores.count(); ++i) {
        const Row store = stores.at(i);
        store.set("XZ", "F");
        // Shows the tree of departments by four blanks a level: CC = 2 puts eight in front. The
        // clamp keeps odd levels within 0 to 40 blanks. The changed name is for display;
        // keepStoreFiles() writes back nothing but DataFile.
        store.set("MC", QString(4 * std::clamp(store.integer("CC"), 0, 10), u' ') + store.text("MC"));
    }
    return stores;
}

void keepStoreFiles(const Dataset& stores) {
    for (int i = 0; i < stores.count(); ++i)
        if (const RowView store = stores.at(i);
            !store.isEmpty("DataFile") && store.value("DataFile") != store.stored("DataFile"))
            FormDM->MainConnection->execute("update BM_BM set DataFile = ? where BM = ?",
                                            {store.value("DataFile"), store.value("BM")});
}

QDateTime newestData(const QString& store) {
    const Dataset found = FormDM->MainConnection->select(
        "select SJ from JK_JSDJ where TableName = '' and DJID = ?", {store}, "JK_JSDJ");
    // An invalid moment means that nothing has been received from there yet.
    return found.isEmpty() ? QDateTime() : found.at(0).moment("SJ");
}

void setNewestData(const QString& store, const QDateTime& written) {
    // The empty TableName sets these rows apart, with the store in DJID. The first time inserts
    // the row, later ones overwrite its moment, even with an older one.
    FormDM->MainConnection->execute("insert into JK_JSDJ (TableName, DJID, SJ) values ('', ?, ?) "
                                    "on conflict (TableName, DJID) do update set SJ = excluded.SJ",
                                    {store, written});
}
