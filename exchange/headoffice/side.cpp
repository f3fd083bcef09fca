/*
 * Reads and writes one side of an exchange, whether a file or a database, in terms of the
 * catalogue. Statements name only those columns that the catalogue and this side have in common;
 * what is read gets the remaining columns afterwards. Replacing a table first deletes the rows
 * that don't stay and then inserts or updates the others in groups. Snapshot gives a reader one
 * unchanging state of the database, and the functions at the end turn a Dataset into lists of
 * rows.
 */
#include "exchange/headoffice/side.h"

#include "core/data/catalogue.h"
#include "documents/lockedrows.h"
#include "exchange/headoffice/exchangefile.h"

namespace {

// Callers put info.name into their SQL, so that only names from the catalogue get there, in its
// spelling. A name it doesn't know ends here.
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

// The list of tables is read once. Later only provide() adds to it, so has() doesn't notice a
// table that somebody else creates meanwhile.
ExchangeSide::ExchangeSide(Database& database)
    : database(database), isFile(isExchangeFile(database)), tables_(database.tableNames()) {}

// Gives the common columns in the catalogue's order and remembers them for each table. An empty
// list is never taken as remembered: it ends in a Failure, and the next call asks the database
// again, so a table that provide() has created since is found.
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
        database.value("select 1"); // a lost connection has no tables either
    if (names.isEmpty())
        throw Failure(QString("%1中没有数据表[%2]！").arg(isFile ? "文件" : "数据库", info.name));
    return names;
}

// Without a condition all rows come, without an order they come by their key.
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

// The rows are sorted by key within each group of values only, not across groups. Without any keys
// the result has its columns but no rows.
Dataset ExchangeSide::rowsOf(const QString& table, const QVariantList& keys, const QStringList& fields) {
    const TableInfo& info = described(table);
    QStringList names = columnsOf(table);
    // A wanted field that this side lacks is dropped, and since complete() is left out below, the
    // result doesn't have it at all.
    if (!fields.isEmpty())
        names.removeIf([&](const QString& name) { return !fields.contains(name); });
    Dataset found;
    for (const QString& name : std::as_const(names))
        found.addColumn(*info.column(name));
    // A value named twice could fall into two groups, and its rows would then be found twice.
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
    // Without this has() would go on denying the table, and the next call would try to create it
    // again.
    tables_ << table;
}

void ExchangeSide::insert(const QString& table, const QList<Row>& rows) {
    write(table, rows, {});
}

// The values lie row after row, each in the order of the names, just as the marks do: two rows of
// three columns make two groups of three marks and six values. The ending is put behind the last
// group of marks.
void ExchangeSide::write(const QString& table, const QList<Row>& rows, const QString& ending) {
    const QStringList names = columnsOf(table);
    const QString sql = QString("insert into %1 (%2) values ").arg(described(table).name, names.join(", "));
    for (const QList<Row>& group : inGroups(rows)) {
        QVariantList values;
        for (const Row& row : group)
            for (const QString& name : names)
                values << row.value(name);
        database.execute(sql + QStringList(group.size(), marksFor(names.size())).join(", ") + ending, values);
    }
}

void ExchangeSide::replace(const QString& table, const QList<Row>& rows,
                           const std::function<void(double)>& progress) {
    const TableInfo& info = described(table);
    // Goes first, so that a new row can take over a unique value from a row that is leaving.
    removeOthers(info, rows);
    QStringList changes;
    // "excluded" is the row that the insert brought. Columns that this side lacks aren't touched,
    // and a table of nothing but key columns has nothing to update, hence "nothing".
    for (const QString& name : columnsOf(table))
        if (!info.isKey(name))
            changes << name + " = excluded." + name;
    const QString ending =
        QString(" on conflict (%1) do %2")
            .arg(info.key.join(", "), changes.isEmpty() ? "nothing" : "update set " + changes.join(", "));
    // In portions, so that progress can be reported in between: with 1000 rows it hears 0, 0.4 and
    // 0.8. The end is left to the caller, and without rows it hears nothing.
    constexpr int atOnce = 400;
    for (int first = 0; first < rows.size(); first += atOnce) {
        progress(double(first) / rows.size());
        write(table, rows.mid(first, atOnce), ending);
    }
}

// Say 1 has the code A and 2 has B, and the new rows are 1 with B and 2 with A. Updating 1 would
// collide with 2, which still has B. As neither pair of key and code is among the new ones, both
// rows are deleted here and inserted again.
void ExchangeSide::removeOthers(const TableInfo& table, const QList<Row>& rows) {
    QStringList identity = table.key; // with what else is unique, or two rows couldn't exchange it
    // An index is a list of its fields, with the word "unique" in front if it is one.
    for (const QStringList& index : table.indexes)
        if (index.first() == "unique")
            identity << index.mid(1);
    const auto identityOf = [&](const RowView& row) {
        QStringList parts;
        for (const QString& field : std::as_const(identity))
            parts << row.text(field);
        return parts;
    };
    QSet<QStringList> staying;
    for (const Row& row : rows)
        staying << identityOf(row);
    // The set keeps equal identities once, so it is smaller than the list if two rows agree in all
    // these fields. This is found out before anything is deleted.
    if (staying.size() != rows.size())
        throw Failure("数据表[" + table.title + "]中有重复的数据！");
    const Dataset present =
        database.select("select " + identity.join(", ") + " from " + table.name, {}, table.name);
    // For the key fields A and B the condition becomes "A = ? and B = ?".
    const QString sql = "delete from " + table.name + " where " + table.key.join(" = ? and ") + " = ?";
    for (int i = 0; i < present.count(); ++i) {
        if (staying.contains(identityOf(present.at(i))))
            continue;
        QVariantList key;
        for (const QString& part : table.key)
            key << present.at(i).value(part);
        database.execute(sql, key);
    }
}

Snapshot::Snapshot(Database& database) : database_(database) {
    if (database.engine() == Database::Engine::Sqlite) {
        // In SQLite a deferred transaction takes its view of the data with the first read, not
        // here.
        database.execute("begin deferred"); // a Transaction would lock the whole file
        return;
    }
    transaction_.emplace(database);
    // Postgres accepts the isolation level only before the first query of a transaction, so
    // nothing may be read earlier.
    database.execute("set transaction isolation level repeatable read, read only");
}

Snapshot::~Snapshot() {
    try {
        // Only SQLite's transaction was begun by hand and has to be ended by hand; the other one
        // ends with the member transaction_. Nothing may be thrown out of a destructor, hence the
        // catch.
        if (!transaction_)
            database_.execute("rollback");
    } catch (const Failure&) { // a failure has ended it already
    }
}

// A row's set() changes the Dataset that it came from, so that has to live as long as the list is
// used.
QList<Row> allRows(Dataset& rows) {
    QList<Row> all;
    for (int i = 0; i < rows.count(); ++i)
        all << rows.at(i);
    return all;
}

// Within a group the rows keep their order; the groups themselves have none. Look one up with
// keyText() of the value, not with the value's plain text.
QHash<QString, QList<Row>> groupedBy(Dataset& rows, const QString& field) {
    QHash<QString, QList<Row>> groups;
    for (const Row& row : allRows(rows))
        groups[keyText({row.value(field)})] << row;
    return groups;
}
