#include "documents/lockedrows.h"

#include "core/data/catalogue.h"

QString keyText(const QVariantList& key) {
    QStringList parts;
    for (const QVariant& part : key)
        parts << part.toString().toLower();
    return parts.join(QChar(0x1f));
}

namespace {

// Sorted and without repetitions: all workstations lock in one order.
QList<QVariantList> sortedKeys(const QList<QVariantList>& keys) {
    QMap<QString, QVariantList> sorted;
    for (const QVariantList& key : keys)
        sorted.insert(keyText(key), key);
    return sorted.values();
}

void insertMissing(Database& database, const TableInfo& info, const Dataset& rows, int first) {
    QStringList names;
    for (const Column& column : rows.columns())
        names << column.name;
    const QString one = marksFor(names.size());
    while (first < rows.count()) {
        const int group = groupOf(rows.count() - first);
        QVariantList values;
        for (int i = first; i < first + group; ++i)
            for (const QString& name : names)
                values << rows.at(i).value(name);
        database.execute(QString("insert into %1 (%2) values %3 on conflict do nothing")
                             .arg(info.name, names.join(", "), QStringList(group, one).join(", ")),
                         values);
        first += group;
    }
}

Dataset read(Database& database, const TableInfo& info, const QList<QVariantList>& keys,
             const QString& ending) {
    Dataset result = Dataset::ofTable(info.name);
    QStringList names, condition;
    for (const Column& column : result.columns())
        names << column.name;
    for (const QString& part : info.key)
        condition << part + " = ?";
    const QString one = "(" + condition.join(" and ") + ")";

    for (const QList<QVariantList>& group : inGroups(keys)) {
        QVariantList values;
        for (const QVariantList& key : group)
            values << key;
        const QString sql = QString("select %1 from %2 where %3 order by %4%5")
                                .arg(names.join(", "), info.name, QStringList(group.size(), one).join(" or "),
                                     info.key.join(", "), ending);
        result.addStored(database.select(sql, values, info.name));
    }
    return result;
}

} // namespace

Dataset keyedRows(Database& database, const QString& table, const QList<QVariantList>& keys) {
    return read(database, *Catalogue::instance().table(table), sortedKeys(keys), {});
}

Dataset lockedRows(Transaction& transaction, const QString& table, const QList<QVariantList>& keys,
                   const std::function<void(const Row&)>& create) {
    Database& database = transaction.database();
    const TableInfo& info = *Catalogue::instance().table(table);
    const QList<QVariantList> sorted = sortedKeys(keys);
    if (create) {
        Dataset rows = read(database, info, sorted, {});
        const int present = rows.count();
        QSet<QString> known;
        for (int i = 0; i < present; ++i) {
            QVariantList key;
            for (const QString& part : info.key)
                key << rows.at(i).value(part);
            known << keyText(key);
        }
        for (const QVariantList& key : sorted) {
            if (known.contains(keyText(key)))
                continue;
            const Row row = rows.append();
            for (int i = 0; i < key.size(); ++i)
                row.set(info.key[i], key[i]);
            create(row);
        }
        // Where nobody else can write now, new rows are stored once, when they have all their values.
        if (database.engine() == Database::Engine::Sqlite)
            return rows;
        insertMissing(database, info, rows, present);
    }
    // Their keys stay: who only names them needn't wait.
    return read(database, info, sorted,
                database.engine() == Database::Engine::Postgres ? " for no key update" : "");
}

Dataset rowAsSeen(Transaction& transaction, const QString& table, const RowView& seen,
                  const QStringList& fields) {
    QVariantList key;
    for (const QString& part : Catalogue::instance().table(table)->key)
        key << seen.stored(part);
    const Dataset stored = lockedRows(transaction, table, {key});
    for (const Column& column : stored.columns())
        if (stored.isEmpty() || ((fields.isEmpty() ? seen.has(column.name) : fields.contains(column.name)) &&
                                 stored.at(0).value(column.name) != seen.stored(column.name)))
            throw Failure("该记录已被其他用户修改、审核或删除，请重新打开！");
    return stored;
}

Dataset lockedLines(Transaction& transaction, const QString& table, const QString& document) {
    const Dataset found =
        transaction.database().select("select XH from " + table + " where ID = ?", {document}, table);
    QList<QVariantList> keys;
    for (int i = 0; i < found.count(); ++i)
        keys << QVariantList{document, found.at(i).value("XH")};
    return lockedRows(transaction, table, keys);
}
