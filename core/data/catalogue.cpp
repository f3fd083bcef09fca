/*
 * Reads the schema from tab-separated tables built into the program and uses it to create, upgrade
 * and describe databases. The one Catalogue is built on first use: tables come first, then the
 * columns that are hung onto them, and a hash of the sources becomes the fingerprint. Creating and
 * upgrading both add tables, rows and indexes in this order and then store the fingerprint in
 * GG_XTBL, where isCurrent looks to tell whether an upgrade has anything to do. Rows are written
 * by insertRows, which checks their names against the same Catalogue.
 */
#include "core/data/catalogue.h"

#include "core/data/database.h"
#include "core/data/dataset.h"

#include <QCryptographicHash>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>

// A static library's resources have to be asked for, and not from within a namespace.
static void openResources() {
    Q_INIT_RESOURCE(schema);
}

namespace {

// The words columns.tsv may use for a type; the constructor ends the program at any other.
const QHash<QString, FieldType> typeNames = {
    {"text", FieldType::Text},       {"memo", FieldType::Memo}, {"int", FieldType::Int},
    {"decimal", FieldType::Decimal}, {"date", FieldType::Date}, {"datetime", FieldType::DateTime},
    {"blob", FieldType::Blob},       {"auto", FieldType::Auto},
};

// Without its schema the program can't work with a database, so a missing resource ends it at
// once.
QByteArray resource(const char* name) {
    openResources();
    QFile file(QStringLiteral(":/schema/") + QLatin1String(name));
    if (!file.open(QIODevice::ReadOnly))
        qFatal("%s is missing in the program", name);
    return file.readAll();
}

// Ends the program and doesn't return, so callers go on as if the line were right. The first three
// cells name the line in the message.
[[noreturn]] void refuse(const QStringList& line, const char* fault) {
    qFatal("resources/schema, line \"%s\": %s", qPrintable(line.mid(0, 3).join(u' ')), fault);
}

// The titles set the number of cells, and each line must match it, which is what lets the
// constructor pick cells by position. Empty lines are dropped but empty cells are kept. The titles
// themselves are left out of the result.
QList<QStringList> lines(const QByteArray& table) {
    QList<QStringList> result;
    const QStringList all = QString::fromUtf8(table).split(u'\n', Qt::SkipEmptyParts);
    for (const QString& line : all) {
        result << line.split(u'\t');
        if (result.last().size() != result.first().size())
            refuse(result.last(), "has more or fewer cells than the titles");
    }
    return result.mid(1);
}

QString joined(const QStringList& names) {
    return names.join(QStringLiteral(", "));
}

// The list of account sets is a database of its own.
bool liesInAccountSets(const TableInfo& table) {
    // These two belong to the list of account sets, so they are in the catalogue but are not
    // created in an account set.
    return table.name != u"GG_ZT" && table.name != u"GG_DL";
}

} // namespace

// The pointer leads into the table's own list and is null for an unknown name.
const Column* TableInfo::column(QAnyStringView name) const {
    for (const Column& column : columns) // names are ASCII, so equal ones have the same size
        if (column.name.size() == name.size() &&
            QAnyStringView::compare(column.name, name, Qt::CaseInsensitive) == 0)
            return &column;
    return nullptr;
}

const Catalogue& Catalogue::instance() {
    // Built once, at the first call, and unchanged afterwards, so the pointers its lookups return
    // stay valid while the program runs.
    static const Catalogue catalogue;
    return catalogue;
}

Catalogue::Catalogue() {
    const QByteArray tables = resource("tables.tsv"), columns = resource("columns.tsv"),
                     rows = resource("rows.tsv");
    // Any change to these three files makes existing databases count as out of date. fills.tsv
    // takes no part, so a change to it alone starts no upgrade.
    fingerprint_ = QString::fromLatin1(
        QCryptographicHash::hash(tables + columns + rows, QCryptographicHash::Sha1).toHex());

    // Takes a cell such as "(RQ,ID) unique(TM)" apart into two lists: RQ, ID and unique, TM.
    // addIndexes recognises the leading word and takes it off again.
    static const QRegularExpression index(QStringLiteral("(unique)?\\(([^)]*)\\)"));
    for (const QStringList& line : lines(tables)) {
        TableInfo table{line[0], line[1], line[2], line[4].split(u','), {}, {}};
        for (auto match = index.globalMatch(line[5]); match.hasNext();) {
            const auto found = match.next();
            QStringList names = found.captured(2).split(u',');
            if (!found.captured(1).isEmpty())
                names.prepend(found.captured(1));
            table.indexes << names;
        }
        // The size before appending is the position the table is about to get. Positions stay
        // right while the list grows, where pointers might not.
        byName_.insert(table.name.toLower(), int(tables_.size()));
        tables_ << table;
    }
    QSet<QString> ambiguous;
    QHash<QString, int> captioned;
    for (const QStringList& line : lines(columns)) {
        if (!byName_.contains(line[0].toLower()))
            refuse(line, "tables.tsv has no such table");
        if (!typeNames.contains(line[2]))
            refuse(line, "there is no such type");
        // The fourth cell holds one or two numbers: "20,5" gives 20 and 5, and "20" gives 20 and
        // 0. For a decimal the second is ignored.
        const Column column{line[1],
                            typeNames.value(line[2]),
                            line[3].section(u',', 0, 0).toInt(),
                            line[5],
                            line[4],
                            line[6],
                            line[7],
                            line[8],
                            line[9],
                            line[2] != u"decimal" ? line[3].section(u',', 1).toInt() : 0};
        tables_[byName_.value(line[0].toLower())].columns << column;
        const QString name = column.name.toLower();
        // The first column of a name stands for all of them until later tables correct it below.
        if (!usual_.contains(name))
            usual_.insert(name, column);
        Column& usual = usual_[name];
        // Counts how often a name bears each caption. If three tables say A, B and B, the caption
        // stays A at the first B, a tie, and changes to B at the second.
        const int times = ++captioned[name + column.caption];
        if (times > captioned.value(name + usual.caption)) // what most tables call it
            usual.caption = column.caption;
        usual.limits.clear(); // each table has its own
        usual.change.clear();
        // Once cleared it stays empty, whatever the later tables say.
        if (usual.see != column.see) // it means different things: whoever uses it says who may see it
            usual.see.clear();
        // Two kinds of text can share one description, but a number and a date can't.
        if (usual.type != column.type && !(usual.isText() && column.isText()))
            ambiguous << name;
    }
    // Removed only after all columns are read; otherwise the next table with that name would put
    // it back.
    for (const QString& name : ambiguous)
        usual_.remove(name);
}

const TableInfo* Catalogue::table(QAnyStringView name) const {
    const int index = byName_.value(name.toString().toLower(), -1);
    return index < 0 ? nullptr : &tables_.at(index);
}

const Column* Catalogue::column(const QString& tableName, QAnyStringView name) const {
    const TableInfo* info = table(tableName);
    return info ? info->column(name) : nullptr;
}

// Also null for a name that has different types in different tables, so callers can't take null to
// mean that no table has it.
const Column* Catalogue::usual(QAnyStringView name) const {
    const auto found = usual_.constFind(name.toString().toLower());
    return found == usual_.cend() ? nullptr : &*found;
}

// --- databases

QString Catalogue::definition(Database& database, const Column& column, bool isKey) const {
    const bool sqlite = database.engine() == Database::Engine::Sqlite;
    // Only key columns forbid null here; text forbids it in any case.
    const QString required = isKey ? QStringLiteral(" not null") : QString();
    const QString preset =
        column.defaultValue.isEmpty() ? QString() : QStringLiteral(" default ") + column.defaultValue;
    switch (column.type) {
    case FieldType::Text:
    case FieldType::Memo:
        // Text is never null and compares without regard to case in both engines. Its default is
        // put in quotes here, so F becomes '%1' filled as 'F', while the defaults of numbers are
        // written as they stand.
        return column.name + (sqlite ? QStringLiteral(" text collate nocase") : QStringLiteral(" citext")) +
               QStringLiteral(" not null default '%1'").arg(column.defaultValue);
    case FieldType::Int:
        return column.name + QStringLiteral(" integer") + required + preset;
    case FieldType::Decimal:
        // SQLite has no exact decimals, so amounts are floating-point there and have four fixed
        // decimals in Postgres.
        return column.name + (sqlite ? QStringLiteral(" real") : QStringLiteral(" numeric(16,4)")) +
               required + preset;
    case FieldType::Date:
        // SQLite has no type for dates and keeps them as text. A default in the schema isn't used
        // for dates.
        return column.name + (sqlite ? QStringLiteral(" text") : QStringLiteral(" date")) + required;
    case FieldType::DateTime:
        return column.name + (sqlite ? QStringLiteral(" text") : QStringLiteral(" timestamp")) + required;
    case FieldType::Blob:
        return column.name + (sqlite ? QStringLiteral(" blob") : QStringLiteral(" bytea"));
    case FieldType::Auto:
        // Carries the primary key itself, which createTable has to know.
        return column.name + (sqlite
                                  ? QStringLiteral(" integer primary key")
                                  : QStringLiteral(" integer generated by default as identity primary key"));
    }
    return {};
}

void Catalogue::createTable(Database& database, const TableInfo& table) const {
    QStringList parts;
    bool hasIdentity = false;
    for (const Column& column : table.columns) {
        parts << definition(database, column, table.isKey(column.name));
        hasIdentity |= column.type == FieldType::Auto;
    }
    // A table can have only one primary key, and an identity column already brings it along.
    if (!hasIdentity)
        parts << QStringLiteral("primary key (%1)").arg(joined(table.key));
    database.execute(QStringLiteral("create table %1 (%2)").arg(table.name, joined(parts)));
}

// Every sale changes rows of the stock. With room beside them, a server can leave their indexes alone.
static void leaveRoom(Database& database, const QList<TableInfo>& tables) {
    if (database.engine() != Database::Engine::Postgres)
        return;
    // The setting applies to pages written from now on; after an upgrade, rows already stored stay
    // where they are.
    for (const TableInfo& table : tables)
        if (table.kind == u"stock")
            database.execute(QStringLiteral("alter table %1 set (fillfactor = 50)").arg(table.name));
}

void Catalogue::create(Database& database, const std::function<void()>& fill) const {
    if (database.engine() == Database::Engine::Postgres) {
        // Needed before the first table, since the text columns use its type.
        database.execute(QStringLiteral("create extension if not exists citext"));
        // Gives Postgres the function SQLite has built in, so one query can serve both. Noon on 1
        // January 2000 is 946,728,000 seconds, or 10957.5 days, after 1970, and adding 2440587.5
        // gives 2451545.
        database.execute(
            QStringLiteral("create or replace function julianday(timestamp) returns double precision "
                           "language sql immutable as "
                           "'select (extract(epoch from $1) / 86400 + 2440587.5)::double precision'"));
    }
    database.write([&](Transaction&) {
        for (const TableInfo& table : tables_)
            if (liesInAccountSets(table))
                createTable(database, table);
        // Rows come before describe, which only updates GG_XTBL and so needs its row to exist. The
        // caller's fill runs last and finds tables, rows and indexes ready.
        addRows(database, false);
        addIndexes(database);
        leaveRoom(database, tables_);
        describe(database);
        if (fill)
            fill();
    });
}

void Catalogue::upgrade(Database& database) const {
    database.write([&](Transaction&) {
        // After an update all workstations log in together: the first does it, the others wait here.
        if (database.engine() == Database::Engine::Postgres)
            database.execute(QStringLiteral("lock table GG_XTBL in share row exclusive mode"));
        // Asked only once the lock is held, so that those who waited see what the first one did
        // and leave.
        if (isCurrent(database))
            return;
        const QStringList existing = database.tableNames();
        QStringList made;
        for (const TableInfo& table : tables_) {
            if (!liesInAccountSets(table))
                continue;
            if (!existing.contains(table.name, Qt::CaseInsensitive)) {
                createTable(database, table);
                made << table.name;
                // A new table already has all its columns; the rest is for older ones.
                continue;
            }
            const QStringList columns = database.columnNames(table.name);
            // Only adds what is missing; columns that were dropped or have another type in the
            // schema stay as they are. None is made "not null" for being a key, as rows already
            // there would have no value for it.
            for (const Column& column : table.columns)
                if (!columns.contains(column.name, Qt::CaseInsensitive))
                    database.execute(QStringLiteral("alter table %1 add column %2")
                                         .arg(table.name, definition(database, column, false)));
        }
        // Each line names a table and a statement that fills it, which runs only if the table was
        // made just now, so a later upgrade doesn't fill it twice. Waiting until the loop is over
        // means the statement can read any new table or column.
        for (const QStringList& fill : lines(resource("fills.tsv")))
            if (made.contains(fill[0]))
                database.execute(fill[1]);
        addRows(database, true);
        addIndexes(database);
        leaveRoom(database, tables_);
        describe(database);
    });
}

bool Catalogue::isCurrent(Database& database) const {
    // The column is looked for first, because in a database from before it existed the query would
    // fail.
    return database.columnNames(QStringLiteral("GG_XTBL")).contains(u"SchemaMark", Qt::CaseInsensitive) &&
           database.value(QStringLiteral("select SchemaMark from GG_XTBL")).toString() == fingerprint_;
}

// Picks the lines whose first cell is a known table, which also drops the titles. An upgrade adds
// only rows of system tables and leaves out GG_XTBL. Rows that are already there keep their
// contents.
void Catalogue::addRows(Database& database, bool onlySystem) const {
    QByteArray chosen;
    for (const QByteArray& line : resource("rows.tsv").split('\n')) {
        const TableInfo* info = table(QString::fromUtf8(line.left(line.indexOf('\t'))));
        if (info && (!onlySystem || (info->kind == u"system" && info->name != u"GG_XTBL")))
            chosen += line + '\n';
    }
    insertRows(database, chosen, Existing::Keep);
}

void Catalogue::addIndexes(Database& database) const {
    const QStringList existing = database.indexNames();
    for (const TableInfo& table : tables_)
        for (int i = 0; i < table.indexes.size() && liesInAccountSets(table); ++i) {
            // Numbered by position: the second index of XSD_ZB is XSD_ZB_2. An existing index is
            // known by its name alone, so a new one belongs at the end of its cell; put in front,
            // it would shift the numbers and the one pushed to an old name would be skipped.
            const QString name = QStringLiteral("%1_%2").arg(table.name).arg(i + 1);
            if (existing.contains(name, Qt::CaseInsensitive))
                continue;
            // A copy, because the word "unique" is taken off while the catalogue stays unchanged.
            QStringList columns = table.indexes[i];
            const bool unique = columns.first() == u"unique";
            if (unique)
                columns.removeFirst();
            database.execute(
                QStringLiteral("create %1index %2 on %3 (%4)")
                    .arg(unique ? QStringLiteral("unique ") : QString(), name, table.name, joined(columns)));
        }
}

// What users see of the schema: lists, checks and the exchange read these tables.
void Catalogue::describe(Database& database) const {
    // One fixed set of words whichever engine is used, with date and datetime sharing one.
    static const QHash<FieldType, QString> names = {
        {FieldType::Text, "varchar"},    {FieldType::Memo, "text"},     {FieldType::Int, "int"},
        {FieldType::Decimal, "numeric"}, {FieldType::Date, "datetime"}, {FieldType::DateTime, "datetime"},
        {FieldType::Blob, "image"},      {FieldType::Auto, "identity"}};
    // Written anew from the catalogue each time, so columns no longer in the schema disappear from
    // the list. It also covers the two tables that lie outside the account sets.
    database.execute(QStringLiteral("delete from GG_TB_MX"));
    Dataset rows = Dataset::ofTable(QStringLiteral("GG_TB_MX"));
    for (const TableInfo& table : tables_) {
        int order = 0;
        for (const Column& column : table.columns) {
            Row row = rows.append();
            row.set("TableName", table.name);
            row.set("XH", ++order);
            row.set("MC", column.name);
            row.set("LX", names.value(column.type));
            row.set("KD", column.width);
            row.set("XSW", column.type == FieldType::Decimal ? 4 : 0);
            row.set("AllowNull", !table.isKey(column.name));
            row.set("SM", column.caption);
        }
    }
    rows.insertMissing(database);
    // Marks the database as current, so it must come after the changes to tables, rows and
    // indexes.
    database.execute(QStringLiteral("update GG_XTBL set SchemaMark = ?, SoftVersion = ?"),
                     {fingerprint_, ProgramVersion});
}

// Each line is a table's name, a tab and a JSON object of column names and values; empty lines,
// titles and those starting with # are passed over. The first bad line throws, and lines before it
// have been executed by then, so callers who want all or nothing need a transaction around it.
void insertRows(Database& database, const QByteArray& lines, Existing existing,
                const std::function<QString(const QString&)>& translate) {
    for (const QByteArray& line : lines.split('\n')) {
        if (line.isEmpty() || line.startsWith('#') || line.startsWith("table\t"))
            continue;
        const QList<QByteArray> parts = line.split('\t');
        const TableInfo* table = Catalogue::instance().table(QString::fromUtf8(parts[0]));
        // Broken JSON and a missing second cell both give an empty object, so the check below
        // refuses them together with an unknown table.
        const QJsonObject object = QJsonDocument::fromJson(parts.value(1)).object();
        if (!table || object.isEmpty())
            throw Failure(QStringLiteral("数据行无效：") + QString::fromUtf8(line.left(80)));
        QStringList names, marks, changes;
        QVariantList values;
        for (auto cell = object.begin(); cell != object.end(); ++cell) {
            const Column* column = table->column(cell.key());
            if (!column)
                throw Failure(QStringLiteral("数据表[%1]没有列[%2]！").arg(table->name, cell.key()));
            // Takes the catalogue's spelling, as the lookup ignores case.
            names << column->name;
            marks << QStringLiteral("?");
            // Key columns are what the conflict was found by, so they have nothing to update.
            if (!table->isKey(column->name))
                changes << QStringLiteral("%1 = excluded.%1").arg(column->name);
            // Only strings are translated; numbers and null pass as they are.
            values << (translate && cell->isString() ? translate(cell->toString()) : cell->toVariant());
        }
        // A row made of key columns alone has nothing to change, and an empty "set" would not be
        // valid SQL. With the key BM and a further cell MC, an existing row gets "do update set MC
        // = excluded.MC".
        const QString conflict = existing == Existing::Keep || changes.isEmpty()
                                     ? QStringLiteral("do nothing")
                                     : QStringLiteral("do update set ") + joined(changes);
        database.execute(QStringLiteral("insert into %1 (%2) values (%3) on conflict (%4) %5")
                             .arg(table->name, joined(names), joined(marks), joined(table->key), conflict),
                         values);
    }
}
