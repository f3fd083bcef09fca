#include "exchange/headoffice/side.h"

#include "core/data/catalogue.h"
#include "documents/lockedrows.h"
#include "exchange/headoffice/exchangefile.h"

namespace {

const TableInfo& described(const QString& table) {
    const TableInfo* info = Catalogue::instance().table(table);
    if (!info)
        throw Failure("数据表[" + table + "]不存在！");
    return *info;
}

void complete(Dataset& rows, const TableInfo& table) {
    for (const Column& column : table.columns)
        rows.addColumn(column);
}

} // namespace

ExchangeSide::ExchangeSide(Database& database)
    : database(database), isFile(isExchangeFile(database)), tables_(database.tableNames()) {}

QStringList ExchangeSide::columnsOf(const QString& table) {
    const TableInfo& info = described(table);
    QStringList& names = columns_[info.name];
    if (!names.isEmpty())
        return names;
    const QStringList present = has(info.name) ? database.columnNames(info.name) : QStringList();
    for (const Column& column : info.columns)
        if (present.contains(column.name, Qt::CaseInsensitive))
            names << column.name;
    if (names.isEmpty())
        throw Failure(QString("%1中没有数据表[%2]！").arg(isFile ? "文件" : "数据库", info.name));
    return names;
}

Dataset ExchangeSide::rows(const QString& table, const Condition& where, const QString& order) {
    const TableInfo& info = described(table);
    Dataset found = database.select(QString("select %1 from %2%3 order by %4")
                                        .arg(columnsOf(table).join(", "), info.name,
                                             where.sql.isEmpty() ? "" : " where " + where.sql,
                                             order.isEmpty() ? info.key.join(", ") : order),
                                    where.values, info.name);
    complete(found, info);
    return found;
}

Dataset ExchangeSide::rowsOf(const QString& table, const QVariantList& keys, const QStringList& fields) {
    const TableInfo& info = described(table);
    QStringList names = columnsOf(table);
    if (!fields.isEmpty())
        names.removeIf([&](const QString& name) { return !fields.contains(name); });
    Dataset found;
    for (const QString& name : std::as_const(names))
        found.addColumn(*info.column(name));
    QVariantList once;
    QSet<QString> seen;
    for (const QVariant& key : keys)
        if (const QString text = keyText({key}); !seen.contains(text)) {
            seen << text;
            once << key;
        }
    for (const QVariantList& group : inGroups(once))
        found.addStored(database.select(QString("select %1 from %2 where %3 in %4 order by %5")
                                            .arg(names.join(", "), info.name, info.key.first(),
                                                 marksFor(group.size()), info.key.join(", ")),
                                        group, info.name));
    if (fields.isEmpty())
        complete(found, info);
    return found;
}

void ExchangeSide::provide(const QString& table) {
    if (!isFile || has(table))
        return;
    try {
        Catalogue::instance().createTable(database, described(table));
    } catch (const Failure& failure) {
        throw Failure("创建" + table + "失败！原因：" + failure.text());
    }
    tables_ << table;
}

void ExchangeSide::insert(const QString& table, const QList<Row>& rows) {
    const QStringList names = columnsOf(table);
    const QString sql = QString("insert into %1 (%2) values ").arg(described(table).name, names.join(", "));
    for (const QList<Row>& group : inGroups(rows)) {
        QVariantList values;
        for (const Row& row : group)
            for (const QString& name : names)
                values << row.value(name);
        database.execute(sql + QStringList(group.size(), marksFor(names.size())).join(", "), values);
    }
}

Snapshot::Snapshot(Database& database) : database_(database) {
    if (database.engine() == Database::Engine::Sqlite) {
        database.execute("begin deferred"); // a Transaction would lock the whole file
        return;
    }
    transaction_.emplace(database);
    database.execute("set transaction isolation level repeatable read, read only");
}

Snapshot::~Snapshot() {
    try {
        if (!transaction_)
            database_.execute("rollback");
    } catch (const Failure&) { // a failure has ended it already
    }
}

QList<Row> allRows(Dataset& rows) {
    QList<Row> all;
    for (int i = 0; i < rows.count(); ++i)
        all << rows.at(i);
    return all;
}

QHash<QString, QList<Row>> groupedBy(Dataset& rows, const QString& field) {
    QHash<QString, QList<Row>> groups;
    for (const Row& row : allRows(rows))
        groups[keyText({row.value(field)})] << row;
    return groups;
}
