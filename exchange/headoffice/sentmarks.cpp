/*
 * Remembers in JK_FSDJ which rows of a store have gone, one mark per table and key, so that a
 * sending can pick the rest. beginMarks lays the ground once: it marks what head office has
 * already and what is older than a first day, and keeps that day in a row with empty keys.
 * notMarked then gives the condition that picks rows, and mark records those that went. Where a
 * table has a news day, the mark's RQ holds it, so later news sends the row again.
 */
#include "exchange/headoffice/sentmarks.h"

#include "core/data/catalogue.h"
#include "documents/lockedrows.h"
#include "documents/received.h"

namespace {

// Of a document that changes once more after its audit, and hasn't yet.
const QDate noNews(1900, 1, 1);

// Goes by the suffix alone. Whatever passes must have the columns SH, RQ and ID, which the
// statements below use unasked.
bool isDocument(const QString& table) {
    return table.endsWith("_ZB");
}

// The table must be in the catalogue and have a key, as neither is checked here.
QString keyOf(const QString& table) {
    return Catalogue::instance().table(table)->key.first();
}

QString dayOf(const QString& table) {
    return isDocument(table) ? "RQ" : table == "HY_CARD" ? "FKRQ" : "DJRQ";
}

// As the row of a mark has it.
QString departmentOf(const QString& table) {
    return Catalogue::instance().column(table, "BMBM") ? "BMBM" : "''";
}

QString newsDayOf(const QString& table) {
    const ReceivedKind* kind = receivedKind(table);
    return kind ? kind->newsDay : QString();
}

// Never null, so that a mark can be compared with a plain equals sign.
QString newsOf(const QString& table) {
    return QString("coalesce(%1, '%2')").arg(newsDayOf(table), noNews.toString(Qt::ISODate));
}

QStringList markedTables(Database& store) {
    QStringList tables{"BM_WLDW", "HY_CARD"};
    const Dataset documents =
        store.select("select TableName from GG_TB_ZB where IsType = '2' and UpDownFlag <> '' order by ID");
    // Names that the catalogue doesn't know are dropped here, before keyOf would need them.
    for (int i = 0; i < documents.count(); ++i)
        if (const TableInfo* table = Catalogue::instance().table(documents.at(i).text("TableName")))
            tables << table->name;
    return tables;
}

// Leaves FSRQ null, which tells these marks from those of a real sending. Existing marks stay as
// they are. The brackets around the condition keep an "or" in it from getting past the audit
// check.
int markWhere(Database& store, const QString& table, const QString& condition, const QVariantList& values) {
    const QString day = newsDayOf(table).isEmpty() ? dayOf(table) : newsOf(table);
    return store.execute(
        QString("insert into JK_FSDJ (TableName, DJID, BMBM, RQ, WJ) select '%1', %2, %3, %4, 'F' from %1 "
                "where %5(%6) on conflict (TableName, DJID) do nothing")
            .arg(table, keyOf(table), departmentOf(table), day, isDocument(table) ? "SH = 'T' and " : "",
                 condition),
        values);
}

// Another store's document may have the same number.
QStringList identityOf(const QString& table) {
    QStringList fields{keyOf(table)};
    if (isDocument(table))
        fields << dayOf(table) << (Catalogue::instance().column(table, "BMBM") ? "BMBM" : "DCBMBM");
    return fields;
}

QString identityOf(const RowView& row, const QStringList& fields) {
    QVariantList values;
    for (const QString& field : fields)
        values << row.value(field);
    return keyText(values);
}

// Answers the first day of a document that both have.
QDate markCommon(Database& store, Database& headOffice, const QString& table) {
    const QString key = keyOf(table);
    const QStringList fields = identityOf(table);
    const QString sql = "select " + fields.join(", ") + " from " + table;
    const Dataset own = store.select(sql, {}, table);
    QVariantList keys;
    QSet<QString> identities;
    for (int i = 0; i < own.count(); ++i) {
        keys << own.at(i).value(key);
        identities << identityOf(own.at(i), fields);
    }
    QDate first;
    // The key only narrows the search. A row counts as common when day and department agree too,
    // for documents.
    for (const QVariantList& group : inGroups(keys)) {
        const Dataset common =
            headOffice.select(sql + " where " + key + " in " + marksFor(group.size()), group, table);
        QVariantList known;
        for (int i = 0; i < common.count(); ++i) {
            if (!identities.contains(identityOf(common.at(i), fields)))
                continue;
            known << common.at(i).value(key);
            if (const QDate day = isDocument(table) ? common.at(i).date(dayOf(table)) : QDate();
                day.isValid() && (!first.isValid() || day < first))
                first = day;
        }
        // An empty list would make an invalid "in ()".
        if (!known.isEmpty())
            markWhere(store, table, key + " in " + marksFor(known.size()), known);
    }
    return first;
}

} // namespace

int beginMarks(Database& store, Database* headOffice, const QDate& firstDay) {
    if (store.value("select 1 from JK_FSDJ where TableName = ''").isValid())
        return 0;
    int leftOut = 0;
    store.write([&](Transaction&) {
        const QStringList tables = markedTables(store);
        QDate first = firstDay;
        // All tables are compared before any older rows are marked, because the first day is
        // shared. With a first day of 1 March and a common document of 20 February, it becomes 20
        // February, and what head office lacks from then on still goes.
        for (const QString& table : headOffice ? tables : QStringList())
            if (const QDate common = markCommon(store, *headOffice, table); common.isValid())
                first = std::min(first, common);
        leftOut = 0;
        for (const QString& table : tables) {
            const int older =
                markWhere(store, table, dayOf(table) + " < ? or " + dayOf(table) + " is null", {first});
            leftOut += isDocument(table) ? older : 0;
        }
        // This row is also what makes a second call return at once.
        store.execute("insert into JK_FSDJ (TableName, DJID, RQ) values ('', '', ?) on conflict do nothing",
                      {first});
    });
    return leftOut;
}

Condition notMarked(const QString& table, const QDate& fileDay) {
    QString sql = QString("not exists (select 1 from JK_FSDJ where TableName = '%1' and DJID = %1.%2")
                      .arg(table, keyOf(table));
    // A document sent without news has 1900-01-01 in its mark. Once its news day is 5 March, the
    // two differ, no mark is found and it goes again.
    if (!newsDayOf(table).isEmpty())
        sql += " and JK_FSDJ.RQ = " + newsOf(table);
    else if (isDocument(table)) // what the first sending left out is in the head office's opening figures
        sql += QString(" and (JK_FSDJ.RQ is not null or (FSRQ is null and %1.RQ < "
                       "(select B.RQ from JK_FSDJ B where B.TableName = '' and B.DJID = '')))")
                   .arg(table);
    // Without a day, whatever went by file goes again.
    if (!fileDay.isValid())
        return {sql + " and WJ = 'F')", {}};
    // A file may not have arrived, so recent ones are repeated. For a file day of 31 May the limit
    // is 31 March: what went by file on 30 March counts as gone, what went on 31 March or later
    // goes again.
    return {sql + " and (WJ = 'F' or FSRQ < ?))", {fileDay.addMonths(-2)}};
}

Condition markedDuring(const QString& table, const Period& period) {
    const Condition days = periodCondition("FSRQ", period);
    return {QString("%1 in (select DJID from JK_FSDJ where TableName = '%2' and %3)")
                .arg(keyOf(table), table, days.sql),
            days.values};
}

SentRow::SentRow(const QString& table, const RowView& row)
    : table(table), key(row.text(keyOf(table))), department(row.has("BMBM") ? row.text("BMBM") : QString()),
      day(row.value(dayOf(table))) {
    // Must give the same value as newsOf does in SQL, or the row would go every time.
    if (const QString news = newsDayOf(table); !news.isEmpty())
        day = row.isEmpty(news) ? noNews : row.date(news);
}

void mark(Database& store, const QList<SentRow>& rows, bool byFile) {
    const QDate today = store.now().date();
    store.write([&](Transaction&) {
        for (const QList<SentRow>& group : inGroups(rows)) {
            QVariantList values;
            for (const SentRow& row : group)
                values << row.table << row.key << row.department << row.day << (byFile ? "T" : "F") << today;
            // FSRQ stays when neither state nor way of sending changed, so repeating a file
            // doesn't restart the two months in notMarked. A null RQ equals nothing and therefore
            // takes the new day.
            store.execute("insert into JK_FSDJ (TableName, DJID, BMBM, RQ, WJ, FSRQ) values " +
                              QStringList(group.size(), "(?, ?, ?, ?, ?, ?)").join(", ") +
                              " on conflict (TableName, DJID) do update set BMBM = excluded.BMBM, RQ = "
                              "excluded.RQ, WJ = "
                              "excluded.WJ, FSRQ = case when JK_FSDJ.RQ = excluded.RQ and JK_FSDJ.WJ = "
                              "excluded.WJ then coalesce(JK_FSDJ.FSRQ, excluded.FSRQ) else "
                              "excluded.FSRQ end",
                          values);
        }
        // What was unaudited while it went has changed since.
        QMap<QString, QVariantList> documents;
        for (const SentRow& row : rows)
            if (isDocument(row.table))
                documents[row.table] << row.key;
        // Has to follow the insert, which would put RQ back. With RQ null and FSRQ set, notMarked
        // lets the document through again once it is audited.
        for (const auto& [table, keys] : documents.asKeyValueRange())
            for (const QVariantList& group : inGroups(keys))
                store.execute(
                    QString("update JK_FSDJ set RQ = null where TableName = '%1' and DJID in %2 and not "
                            "exists (select 1 from %1 where ID = DJID and SH = 'T')")
                        .arg(table, marksFor(group.size())),
                    group);
    });
}
