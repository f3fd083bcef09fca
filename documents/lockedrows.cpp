#include "documents/lockedrows.h"

#include "core/data/catalogue.h"

#include <algorithm>

namespace {

QString keyText(const QVariantList& key) {
    QStringList parts;
    for (const QVariant& part : key)
        parts << part.toString().toLower();
    return parts.join(QChar(0x1f));
}

// Sorted and without repetitions: all workstations lock in one order.
QList<QVariantList> sortedKeys(QList<QVariantList> keys) {
    std::sort(keys.begin(), keys.end(),
              [](const QVariantList& a, const QVariantList& b) { return keyText(a) < keyText(b); });
    keys.erase(
        std::unique(keys.begin(), keys.end(),
                    [](const QVariantList& a, const QVariantList& b) { return keyText(a) == keyText(b); }),
        keys.end());
    return keys;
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

    // Few texts for any number of keys, so that the statements stay prepared: the last key fills up a group.
    for (qsizetype first = 0; first < keys.size();) {
        const int group = keys.size() - first >= 40 ? 40 : keys.size() - first >= 8 ? 8 : 1;
        QVariantList values;
        for (int i = 0; i < group; ++i)
            values << keys[first + i];
        const QString sql = QString("select %1 from %2 where %3 order by %4%5")
                                .arg(names.join(", "), info.name, QStringList(group, one).join(" or "),
                                     info.key.join(", "), ending);
        result.addStored(database.select(sql, values, info.name));
        first += group;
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
        const Dataset present = read(database, info, sorted, {});
        QSet<QString> known;
        for (int i = 0; i < present.count(); ++i) {
            QVariantList key;
            for (const QString& part : info.key)
                key << present.at(i).value(part);
            known << keyText(key);
        }
        for (const QVariantList& key : sorted) {
            if (known.contains(keyText(key)))
                continue;
            Dataset fresh = Dataset::ofTable(table);
            const Row row = fresh.append();
            for (int i = 0; i < key.size(); ++i)
                row.set(info.key[i], key[i]);
            create(row);
            QStringList names;
            QVariantList values;
            for (const Column& column : fresh.columns())
                if (!row.isEmpty(column.name) || info.isKey(column.name)) {
                    names << column.name;
                    values << row.value(column.name);
                }
            database.execute(QString("insert into %1 (%2) values (%3) on conflict do nothing")
                                 .arg(info.name, names.join(", "), QStringList(names.size(), "?").join(", ")),
                             values);
        }
    }
    return read(database, info, sorted, database.forUpdate());
}
