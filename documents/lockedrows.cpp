/*
 * Reads rows of one table by their keys, locked or not, and changes them so that nobody else's
 * work is overwritten. Keys are sorted first, then wantedKeys() turns them into a small table K,
 * selection() joins the real table to it, and read() collects the answer in key order. Row locks
 * are asked for on Postgres alone. lockedRows() locks before anything is worked out, while
 * changeRows() works out many rows unlocked, compares their versions under the lock and repeats
 * only what went stale.
 */
#include "documents/lockedrows.h"

#include "core/data/catalogue.h"
#include "core/data/groupupdate.h"

// The unit separator keeps the parts apart: "a", "bc" and "ab", "c" would otherwise give the same
// text.
QString keyText(const QVariantList& key) {
    QStringList parts;
    for (const QVariant& part : key)
        parts << part.toString().toLower();
    return parts.join(QChar(0x1f));
}

namespace {

// Sorted and without repetitions: all workstations lock in one order.
QList<QVariantList> sortedKeys(const QList<QVariantList>& keys) {
    // The map sorts and drops repetitions at once. Of keys that differ only in case, the last one
    // given stays.
    QMap<QString, QVariantList> sorted;
    for (const QVariantList& key : keys) {
        QVariantList aligned = key; // line 9 comes before line 10
        // Only the text to sort by is padded: the number 9 becomes eleven blanks and a 9. The key
        // that is handed on keeps its types.
        for (QVariant& part : aligned)
            if (part.typeId() != QMetaType::QString)
                part = part.toString().rightJustified(12);
        sorted.insert(keyText(aligned), key);
    }
    return sorted.values();
}

// Keys as the table K of a query, their places in column1.
struct Wanted {
    QString table;
    QVariantList values;
};

// On Postgres there is one Wanted for all keys, elsewhere one for each group of them, and none at
// all without keys. Column1 is only there to sort by: it counts from 1 on Postgres and from 0 in
// each group elsewhere.
QList<Wanted> wantedKeys(const Database& database, const TableInfo& info, const QStringList& parts,
                         const QList<QVariantList>& keys) {
    QList<Wanted> result;
    if (keys.isEmpty())
        return result;
    if (database.engine() == Database::Engine::Postgres) {
        ServerList lists;
        QStringList names;
        for (int part = 0; part < parts.size(); ++part) {
            QVariantList values;
            for (const QVariantList& key : keys)
                values << key[part];
            // One list per key part instead of one mark per value. "with ordinality" appends the
            // position as the last column, so column1 is named last here.
            lists.add(*info.column(parts[part]), values);
            names << QString("column%1").arg(part + 2);
        }
        return {{lists.sql() + " with ordinality K (" + names.join(", ") + ", column1)", lists.values()}};
    }
    const QString marks = QStringList(parts.size(), "?").join(", ");
    // Positions start anew in each group, which does no harm as read() takes the groups one after
    // the other. Two keys of two parts give "(0, ?, ?), (1, ?, ?)".
    for (const QList<QVariantList>& group : inGroups(keys)) {
        Wanted wanted;
        QStringList rows;
        for (const QVariantList& key : group) {
            wanted.values << key;
            rows << QString("(%1, %2)").arg(rows.size()).arg(marks);
        }
        wanted.table = "(values " + rows.join(", ") + ") K";
        result << wanted;
    }
    return result;
}

// Each key is looked up by itself: a row compared with all of them would take ten times as long.
QString selection(const Database& database, const QStringList& names, const Wanted& wanted,
                  const TableInfo& info, const QStringList& parts, bool lock) {
    // The first part compares with column2, since column1 is the position.
    QStringList condition;
    for (const QString& part : parts)
        condition << QString("T.%1 = K.column%2").arg(part).arg(condition.size() + 2);
    // Their keys stay: who only names them needn't wait.
    const bool locks = lock && database.engine() == Database::Engine::Postgres;
    // The order matters twice: rows are locked in it, and changeRows() pairs rows, versions and
    // keys by their index.
    return QString("select %1 from %2 cross join %3 T where %4 order by K.column1%5")
        .arg(names.join(", "), wanted.table, info.name, condition.join(" and "),
             locks ? " for no key update of T" : "");
}

// Without fields the table's own key is looked up. Without keys the result still has the table's
// columns, just no rows. Keys that aren't found leave no gap, so there may be fewer rows than
// keys.
Dataset read(Database& database, const TableInfo& info, const QList<QVariantList>& keys, bool lock,
             const QStringList& fields = {}) {
    Dataset result = Dataset::ofTable(info.name);
    const QStringList parts = fields.isEmpty() ? info.key : fields;
    QStringList names;
    for (const Column& column : result.columns())
        names << "T." + column.name;
    for (const Wanted& wanted : wantedKeys(database, info, parts, keys))
        result.addStored(
            database.select(selection(database, names, wanted, info, parts, lock), wanted.values, info.name));
    return result;
}

// Which state of each row a server has: another one as soon as somebody has stored it anew.
QStringList versions(Database& server, const TableInfo& info, const QList<QVariantList>& keys, bool lock) {
    // Needs at least one key, and all of them in a single group. changeRows() sees to both: it
    // comes here only with more than eight keys and not on Sqlite.
    const Wanted wanted = wantedKeys(server, info, info.key, keys).constFirst();
    // xmin is the transaction that wrote this state of the row, so it differs once another one has
    // stored it. Deleted rows are missing from the list, which then is shorter than the keys.
    const QString rows = selection(server, {"cast(T.xmin as text) as Version"}, wanted, info, info.key, lock);
    return server.value("select string_agg(Version, ' ') from (" + rows + ") V", wanted.values)
        .toString()
        .split(' ', Qt::SkipEmptyParts);
}

} // namespace

Dataset keyedRows(Database& database, const QString& table, const QList<QVariantList>& keys,
                  const QStringList& fields) {
    return read(database, *Catalogue::instance().table(table), sortedKeys(keys), false, fields);
}

// What one customer buys: mostly there, and changed in no time.
static bool areFew(const QList<QVariantList>& keys) {
    // Also true without keys, so that changeRows() never asks for the versions of nothing.
    return keys.size() <= 8;
}

// The rows with these sorted keys, not locked yet, and those that don't exist as they begin.
static Dataset withMissing(Database& database, const TableInfo& info, const QList<QVariantList>& sorted,
                           const std::function<void(const Row&)>& create) {
    Dataset rows = read(database, info, sorted, false);
    // Compared by keyText(), so a stored key that differs only in case counts as known and isn't
    // made twice.
    QSet<QString> known;
    for (int i = 0; i < rows.count(); ++i) {
        QVariantList key;
        for (const QString& part : info.key)
            key << rows.at(i).value(part);
        known << keyText(key);
    }
    for (const QVariantList& key : sorted) {
        if (known.contains(keyText(key)))
            continue;
        // New rows come after all that were found, so the result is no longer in key order.
        // `create` runs once the key is set and may read it.
        const Row row = rows.append();
        for (int i = 0; i < key.size(); ++i)
            row.set(info.key[i], key[i]);
        create(row);
    }
    return rows;
}

// Up to eight keys are locked at once, and if all exist, that is all. Otherwise the missing ones
// are made first and everything is read again under the lock. Without `create`, the result may
// have fewer rows than keys.
Dataset lockedRows(Transaction& transaction, const QString& table, const QList<QVariantList>& keys,
                   const std::function<void(const Row&)>& create) {
    Database& database = transaction.database();
    const TableInfo& info = *Catalogue::instance().table(table);
    const QList<QVariantList> sorted = sortedKeys(keys);
    if (create) {
        // Many rows may have to be made first, while nobody waits for others.
        if (areFew(sorted))
            if (const Dataset all = read(database, info, sorted, true); all.count() == sorted.size())
                return all;
        Dataset rows = withMissing(database, info, sorted, create);
        // Where nobody else can write now, new rows are stored once, when they have all their values.
        if (database.engine() == Database::Engine::Sqlite)
            return rows;
        rows.insertMissing(database);
    }
    return read(database, info, sorted, true);
}

// `change` may run twice over all rows, as lockFirst starts from the beginning when a row has
// vanished. It must therefore depend on the rows it gets and not add up results from one call to
// the next, unless it starts over when told that these are all.
void changeRows(Transaction& transaction, const QString& table, const QList<QVariantList>& keys,
                const std::function<void(const Row&)>& create,
                const std::function<void(Dataset&, bool)>& change) {
    Database& database = transaction.database();
    const TableInfo& info = *Catalogue::instance().table(table);
    const QList<QVariantList> sorted = sortedKeys(keys);
    const auto lockFirst = [&] {
        Dataset rows = lockedRows(transaction, table, sorted, create);
        change(rows, true);
        rows.apply(transaction);
    };
    if (database.engine() == Database::Engine::Sqlite || areFew(sorted))
        return lockFirst();
    // Versions are read before the rows. Should somebody store a row in between, it looks stale
    // and is merely worked out again; the other way round his change would pass for seen and be
    // overwritten.
    QStringList seen = versions(database, info, sorted, false);
    Dataset rows = withMissing(database, info, sorted, create);
    if (rows.hasChanges()) {
        rows.insertMissing(database);
        // The first list knew nothing of the new rows, and the rows stood out of key order. Both
        // are needed again to be compared by index.
        seen = versions(database, info, sorted, false);
        rows = read(database, info, sorted, false);
    }
    change(rows, true);
    const QStringList locked = versions(database, info, sorted, true);
    if (locked.size() != sorted.size() || seen.size() != sorted.size() || rows.count() != sorted.size())
        return lockFirst(); // somebody has deleted one
    QList<QVariantList> stale;
    for (int i = 0; i < rows.count(); ++i) {
        if (locked[i] == seen[i])
            continue;
        stale << sorted[i];
        // Puts back what was read, so that apply() has nothing to store for this row. With 20 keys
        // and one of them stale, 19 are stored here and `change` gets the last one alone.
        const Row row = rows.at(i);
        for (const Column& column : rows.columns())
            row.set(column.name, row.stored(column.name));
    }
    rows.apply(transaction);
    if (stale.isEmpty())
        return;
    // These rows are locked already and known to exist, so no `create` is needed.
    rows = lockedRows(transaction, table, stale);
    change(rows, false);
    rows.apply(transaction);
}

Dataset rowAsSeen(Transaction& transaction, const QString& table, const RowView& seen,
                  const QStringList& fields) {
    // The key as it was stored, in case the user has edited the row since.
    QVariantList key;
    for (const QString& part : Catalogue::instance().table(table)->key)
        key << seen.stored(part);
    const Dataset stored = lockedRows(transaction, table, {key});
    // Without fields, only columns that the seen row has are compared. Both sides are stored
    // values, so what the user has typed himself doesn't count as somebody else's change. A row
    // that is gone fails at the first column.
    for (const Column& column : stored.columns())
        if (stored.isEmpty() || ((fields.isEmpty() ? seen.has(column.name) : fields.contains(column.name)) &&
                                 stored.at(0).value(column.name) != seen.stored(column.name)))
            throw Failure("该记录已被其他用户修改、审核或删除，请重新打开！");
    return stored;
}

// Documents stay in the order given, with their lines sorted by XH.
Dataset linesOfEach(Database& database, const QString& table, const QStringList& documents) {
    Dataset lines = Dataset::ofTable(table);
    for (const QString& document : documents) {
        Dataset own;
        own.open(database, table, "ID = ?", {document}, "XH");
        lines.addStored(own);
    }
    return lines;
}

// The numbers are looked up without a lock. A line deleted before the lock is left out, and one
// added after the look isn't noticed.
Dataset lockedLines(Transaction& transaction, const QString& table, const QString& document) {
    const Dataset found =
        transaction.database().select("select XH from " + table + " where ID = ?", {document}, table);
    QList<QVariantList> keys;
    for (int i = 0; i < found.count(); ++i)
        keys << QVariantList{document, found.at(i).value("XH")};
    return lockedRows(transaction, table, keys);
}
