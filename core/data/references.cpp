/*
 * Keeps references between tables intact while records are removed, recoded or renamed. The names
 * texts of the catalogue are read once into a map from a table to the columns that refer to its
 * records. keepReferences uses it to refuse changes to records still in use, and to carry new
 * names into the columns that repeat them. NamedRecords works the other way round: it collects the
 * codes that rows mention and looks them up in few statements. A record's stored values tell what
 * other rows still say, its current values what they shall say.
 */
#include "core/data/references.h"

#include "core/data/database.h"

#include <QFile>
#include <QJsonDocument>

namespace {

// table and column point into the catalogue, so its tables must stay in place while the map lives.
struct Reference {
    const TableInfo* table; // whose rows name the record
    const Column* column;
    QString field;   // of the record
    QString between; // when the column holds several
    QString code;    // the column beside it that names the record, when this one only repeats its field
    bool isCode = false;
};

// The field that a record is named by.
QString codeField(const TableInfo& table) {
    return table.column("BM") ? QStringLiteral("BM") : table.key.first();
}

QString namedBy(const Column& column) {
    return column.names.section(u' ', 0, 0);
}
bool isFixed(const Column& column) {
    return column.names.endsWith(QStringLiteral(" posted"));
}

// The table whose codes it holds.
QString codesOf(const Column& column) {
    // A dot means that a field of the record is repeated or listed, so the column doesn't count as
    // one that holds codes.
    const QString named = namedBy(column);
    return named.contains(u'.') ? QString() : named;
}

// Reads three forms of names. "BM_YP" alone means codes of that table; "BM_YP.MC" means its field
// MC, with a trailing sign such as a comma when the column lists several; and with a column of the
// same table before the dot, "YPBM.MC" repeats MC of the record that YPBM names.
QHash<QString, QList<Reference>> readReferences() {
    const Catalogue& catalogue = Catalogue::instance();
    QHash<QString, QList<Reference>> references;
    for (const TableInfo& table : catalogue.tables())
        for (const Column& column : table.columns) {
            if (namedBy(column).isEmpty())
                continue;
            static const QRegularExpression form("^(\\w+)(?:\\.(\\w+)(\\W?))?$");
            const auto parts = form.match(namedBy(column));
            Reference reference{&table, &column, parts.captured(2), parts.captured(3)};
            QString record = parts.captured(1);
            if (const Column* code = catalogue.table(record) ? nullptr : table.column(record)) {
                reference.code = code->name;
                record = namedBy(*code).section(u'.', 0, 0);
            }
            const TableInfo* named = catalogue.table(record);
            if (!named)
                qFatal("%s.%s names an unknown table", qPrintable(table.name), qPrintable(column.name));
            reference.isCode = !codesOf(column).isEmpty();
            if (reference.isCode)
                reference.field = codeField(*named);
            references[named->name] << reference;
        }
    return references;
}

const QList<Reference>& referencesTo(const QString& table) {
    static const QHash<QString, QList<Reference>> references = readReferences();
    static const QList<Reference> none;
    const auto found = references.constFind(table);
    return found == references.cend() ? none : *found;
}

// Stored whatever it says; the audit asks who is named.
bool isPosted(const TableInfo& table) {
    static const QStringList posted = {"document", "lines", "settlement", "log", "stock"};
    return posted.contains(table.kind);
}
// Documents and quality records keep what they said.
bool keepsNames(const TableInfo& table) {
    return table.kind == u"quality" || (isPosted(table) && table.kind != u"stock");
}

// What the column holds, with its sign around each part. Rights put codes between quotes.
QString partsOf(const Reference& reference) {
    // With a comma between, the stored 'A','B' becomes ,A,B, so that the part ,A, can't match
    // inside a longer code such as AB.
    return QString("'%1' || replace(cast(%2 as text), '\'\'', '') || '%1'")
        .arg(reference.between, reference.column->name);
}
QString partOf(const Reference& reference, const QVariant& value) {
    return reference.between + value.toString() + reference.between;
}

bool holdsStock(const TableInfo& table) {
    return table.name == u"KC_KCDTB";
}

bool isNamedBy(Database& database, const Reference& reference, const QVariant& value) {
    const QString sql = "select 1 from " + reference.table->name + " where " +
                        (holdsStock(*reference.table) ? QString(inStock) + " and " : QString());
    if (reference.between.isEmpty())
        return database.value(sql + reference.column->name + " = ? limit 1", {value}).isValid();
    // Taking the part out changes the text only if it was in there.
    const QString parts = partsOf(reference);
    return database
        .value(sql + QString("replace(%1, cast(? as text), '') <> %1 limit 1").arg(parts),
               {partOf(reference, value)})
        .isValid();
}

// Code tables may hold a name twice, and what names it means the first. Answers the code of the other one in
// use. Employees answer for their work one by one.
QString namesakeOf(Database& database, const QString& table, const Reference& reference,
                   const RowView& record, const QVariantList& takers = {}) {
    if (reference.field != u"MC" || !reference.code.isEmpty() || table == u"BM_YG")
        return {};
    // Its own old and new codes are left out, as are takers, whose claim to the name is newer.
    const QVariantList others = QVariantList{record.stored("BM"), record.value("BM")} + takers;
    return database
        .value("select min(BM) from " + table + " where MC = ? and BM not in " + marksFor(others.size()) +
                   (record.has("QY_FLAG") ? " and QY_FLAG = 'T'" : ""),
               QVariantList{record.stored("MC")} + others)
        .toString();
}

// The first table that names the record as it is stored.
const TableInfo* userOf(Database& database, const QString& table, const RowView& record,
                        const std::function<bool(const Reference&)>& counts) {
    // Columns that repeat a field beside a code are skipped, since the code column counts by
    // itself. The database is asked last, and a name that another record in use bears too isn't
    // held against this one.
    for (const Reference& reference : referencesTo(table)) {
        const QVariant value = record.has(reference.field) ? record.stored(reference.field) : QVariant();
        if (reference.code.isEmpty() && !value.toString().isEmpty() && counts(reference) &&
            isNamedBy(database, reference, value) && namesakeOf(database, table, reference, record).isEmpty())
            return reference.table;
    }
    return nullptr;
}

QString titleOf(const TableInfo& table) {
    return QString(table.title).remove("资料");
}

void requireUnnamed(Database& database, const TableInfo& table, const RowView& record, const char* what) {
    if (const QString user = tableNaming(database, table.name, record); !user.isEmpty())
        throw Failure(QString("该[%1]在[%2]中已使用，不能%3！").arg(titleOf(table), user, what));
}

// Only columns whose names text ends in posted are guarded, and only when their value has changed.
// Use in a table of the posted kinds then refuses the change, while use in other tables doesn't.
void requireUnposted(Database& database, const TableInfo& table, const RowView& record) {
    for (const Column& column : table.columns) {
        if (!isFixed(column) || !record.has(column.name) ||
            record.value(column.name) == record.stored(column.name))
            continue;
        if (const TableInfo* user = userOf(database, table.name, record, [](const Reference& reference) {
                return isPosted(*reference.table);
            }))
            throw CheckFailure(QString("该[%1]在[%2]中已使用，不能修改[%3]！")
                                   .arg(titleOf(table), user->title, QString(column.caption).remove("编码")),
                               column.name);
    }
}

// The names of starting rows that the program goes by.
QSet<QString> readWords() {
    QSet<QString> words;
    QFile rows(":/schema/rows.tsv");
    if (!rows.open(QIODevice::ReadOnly))
        qFatal("rows.tsv is missing in the program");
    for (const QByteArray& line : rows.readAll().split('\n'))
        if (const auto parts = line.split('\t'); parts.value(2).startsWith("looked for by name"))
            words << parts[0] + "." + QJsonDocument::fromJson(parts[1])["MC"].toString();
    return words;
}

// Tests the stored name, because a renamed record already carries the new one.
void requireFree(const TableInfo& table, const RowView& record, const char* what) {
    static const QSet<QString> words = readWords();
    if (const QString name = record.stored("MC").toString(); words.contains(table.name + "." + name))
        throw Failure(QString("[%1]由系统使用，不能%2！").arg(name, what));
}

// Documents that nobody has posted yet.
QString amongDrafts(const TableInfo& table) {
    // Lines have no SH of their own: their header is found by replacing the last two letters of
    // the table's name with ZB, and it shares their ID.
    return table.column("SH") ? QStringLiteral(" and SH = 'F'")
                              : " and ID in (select ID from " + table.name.chopped(2) + "ZB where SH = 'F')";
}

// Other records may repeat what the column says of its own.
void renameCopies(Database& database, const Reference& reference, const QVariant& old,
                  const QVariant& value) {
    // Looks up the rows by the new value, so the update of the referenced column must come first;
    // the test for the old value spares copies that say something else.
    const QString sql = "update %1 set %2 = ? where %2 = ? and %3 in (select BM from %4 where %5 = ?)";
    for (const Reference& copy : referencesTo(reference.table->name))
        if (!copy.code.isEmpty() && copy.field == reference.column->name && !keepsNames(*copy.table))
            database.execute(
                sql.arg(copy.table->name, copy.column->name, copy.code, reference.table->name, copy.field),
                {value, old, value});
}

// There are three ways to find the rows: by the code beside the column, by the old value as a
// whole, or by the old value as one part of a list. In a list, A,B,C with B renamed to D is
// searched as ,A,B,C, and stored as A,D,C without the outer signs and without any quotes.
void rename(Database& database, const Reference& reference, const RowView& record) {
    const QVariant old = record.stored(reference.field);
    const QString& column = reference.column->name;
    const QVariant value = record.column(reference.field).isText() && reference.column->width > 0
                               ? record.text(reference.field).left(reference.column->width)
                               : record.value(reference.field);
    const QString sql = "update " + reference.table->name + " set " + column;
    const bool keeps = keepsNames(*reference.table);
    if (!reference.code.isEmpty())
        database.execute(sql + " = ? where " + reference.code + " = ?" +
                             (keeps ? amongDrafts(*reference.table) : QString()),
                         {value, record.value("BM")});
    else if (keeps) // whoever has taken this money has yet to hand it over
        database.execute(sql + " = ? where " + column + " = ? and ID_JBD = ''", {value, old});
    else if (reference.between.isEmpty()) {
        database.execute(sql + " = ? where " + column + " = ?", {value, old});
        renameCopies(database, reference, old, value);
    } else
        database.execute(sql + QString(" = trim(replace(%1, cast(? as text), cast(? as text)), '%2') "
                                       "where replace(%1, cast(? as text), '') <> %1")
                                   .arg(partsOf(reference), reference.between),
                         {partOf(reference, old), partOf(reference, value), partOf(reference, old)});
}

bool isRenamed(const RowView& record) {
    return record.has("MC") && record.value("MC") != record.stored("MC");
}

// Names that were exchanged: who meant one goes on meaning it.
bool isPassedOn(const QList<RowView>& written, const RowView& record) {
    // Follows the new names from record to record: with A to B and B to A, the record once called
    // A leads to B, then back to A, which answers true. The counter ends the walk for a record
    // that runs into a circle it isn't part of, such as X to A beside that exchange.
    QVariant name = record.value("MC");
    for (qsizetype left = isRenamed(record) ? written.size() : 0; left > 0; --left) {
        if (name == record.stored("MC"))
            return true;
        const auto next = std::ranges::find_if(written, [&](const RowView& other) {
            return !other.isNew() && isRenamed(other) && other.stored("MC") == name;
        });
        if (next == written.end())
            return false;
        name = next->value("MC");
    }
    return false;
}

void followNames(Database& database, const TableInfo& table, const RowView& record, bool passedOn,
                 const QVariantList& takers) {
    for (const Reference& reference : referencesTo(table.name)) {
        const bool isCopy = !reference.code.isEmpty() || (!reference.isCode && reference.field != "BM");
        // Passed over are fields that are absent, unchanged or were empty, documents that keep
        // names unless they have ID_JBD for rename to go by, and plain names in an exchange, whose
        // texts stay right as they are.
        if (!isCopy || !record.has(reference.field) ||
            record.value(reference.field) == record.stored(reference.field) ||
            record.stored(reference.field).toString().isEmpty() ||
            (keepsNames(*reference.table) && reference.code.isEmpty() &&
             !reference.table->column("ID_JBD")) ||
            (passedOn && reference.code.isEmpty() && reference.field == u"MC" && table.name != u"BM_YG"))
            continue;
        // A shared name means the record with the lowest code: if 03 and 05 bear it, renaming 05
        // leaves the rows alone, while renaming 03 rewrites them.
        const QString other = namesakeOf(database, table.name, reference, record, takers);
        if (other.isEmpty() || other > record.text("BM"))
            rename(database, reference, record);
    }
}

// Stock follows its drug to another shelf. A batch that was put elsewhere stays there, and so does what lies
// where the drug has a shelf of its own.
void followShelf(Database& database, const TableInfo& table, const RowView& record) {
    const bool isOwn = table.name == u"YP_HWBH";
    if ((!isOwn && table.name != u"BM_YP") || !record.has("HWBH") ||
        record.value("HWBH") == record.stored("HWBH"))
        return;
    const QVariant drug = record.value(isOwn ? "YPBM" : "BM");
    const QVariantList place = {record.value("BMBM"), record.value("CKBM")};
    // Only rows on the old shelf move. For YP_HWBH the last two values are its BMBM and CKBM; for
    // BM_YP the last value is the drug again, whose places with a shelf of their own are left out.
    database.execute(
        QString("update KC_KCDTB set HWBH = ? where HWBH = ? and YPBM = ? and CKBM <> '' and (BMBM, CKBM) %1")
            .arg(isOwn ? "= (?, ?)" : "not in (select BMBM, CKBM from YP_HWBH where YPBM = ?)"),
        QVariantList{record.value("HWBH"), record.stored("HWBH"), drug} +
            (isOwn ? place : QVariantList{drug}));
}

// Whoever counts a place of a tree takes all codes that begin with its own.
void checkPlace(Database& database, const TableInfo& table, const RowView& record) {
    const Column* above = table.column("FL");
    if (!above || above->names != table.name + ".BM")
        return;
    const QString code = record.text("BM");
    // Finds codes that begin with this one and codes that this one begins with, the longest first,
    // so that those below come before those above, and the nearest above before the rest.
    const Dataset alike = database.select(
        QString("select BM, FL from %1 where BM <> ? and (substr(BM, 1, length(cast(? as text))) = "
                "? or BM = substr(cast(? as text), 1, length(BM))) order by length(BM) desc")
            .arg(table.name),
        {code, code, code, code}, table.name);
    for (int i = 0; i < alike.count(); ++i) {
        // With 0101 and 01 stored, a new 010102 under 0101 meets 0101 first and is done; under 01
        // it is refused, because 0101 begins it but isn't its FL.
        const QString other = alike.at(i).text("BM");
        const bool isAbove = other.size() < code.size();
        if (!isAbove && alike.at(i).text("FL").startsWith(code, Qt::CaseInsensitive))
            continue; // written together with what is below it
        if (isAbove && other.compare(record.text("FL"), Qt::CaseInsensitive) == 0)
            return; // what is above that has been tested with it
        throw CheckFailure(QString("编码[%1]不能以[%2]开头，它不是其下级！")
                               .arg(isAbove ? code : other, isAbove ? other : code),
                           "BM");
    }
}

// So that nobody gets the code again, with all that still bears it.
void forget(Database& database, const TableInfo& table, const RowView& record) {
    // requireUnnamed must have passed before: it counts stock only under the inStock condition, so
    // the stock rows that can remain here are those outside it.
    for (const Reference& reference : referencesTo(table.name))
        if (holdsStock(*reference.table) && reference.isCode)
            database.execute("delete from " + reference.table->name + " where " + reference.column->name +
                                 " = ?",
                             {record.stored(reference.field)});
    if (table.column("BM"))
        database.execute("insert into GG_SCBM (TableName, BM) values (?, ?) on conflict do nothing",
                         {table.name, record.stored("BM")});
}

// Documents go on naming the record as it was called.
void rememberName(Database& database, const TableInfo& table, const RowView& record) {
    if (table.column("BM"))
        database.execute("insert into GG_SCBM (TableName, BM) values (?, ?) on conflict do nothing",
                         {table.name + "." + record.text("BM"), record.stored("MC")});
}

} // namespace

QString tableNaming(Database& database, const QString& table, const RowView& record,
                    const QStringList& leftOut) {
    // leftOut holds entries such as KC_KCDTB.YPBM, table and column, whose use isn't to count; the
    // answer is the title of the first table found, or empty.
    const TableInfo* user = userOf(database, table, record, [&](const Reference& reference) {
        return !leftOut.contains(reference.table->name + "." + reference.column->name);
    });
    return user ? user->title : QString();
}

void NamedRecords::add(const Column& column, const QVariant& code, int line) {
    if (const QString table = codesOf(column); !table.isEmpty())
        add(column, table, code, line);
}

// Codes that differ only in case are one entry, and the first use is the one a refusal will point
// to; empty codes name nothing.
void NamedRecords::add(const Column& column, const QString& table, const QVariant& code, int line) {
    const QString text = code.toString().toLower();
    if (text.isEmpty())
        return;
    Use& use = uses_[table][text];
    if (!use.code.isValid())
        use = {code, column.caption, column.name, line};
}

void NamedRecords::add(const Dataset& rows, bool areLines) {
    for (const Column& column : rows.columns())
        if (const QString table = codesOf(column); !table.isEmpty())
            for (int i = 0; i < rows.count(); ++i)
                add(column, table, rows.at(i).value(column.name), areLines ? i : -1);
}

// In Postgres the rows found stay locked until the transaction ends, so that nobody can delete
// them or change their keys meanwhile; with another engine this is the check alone.
void NamedRecords::hold(Transaction& transaction) const {
    // Weaker than what postings lock their rows with: sales of one department don't wait for each other.
    const bool isServer = transaction.database().engine() == Database::Engine::Postgres;
    find(transaction.database(), isServer ? " for key share" : "");
}

void NamedRecords::require(Database& database) const {
    find(database, {});
}

// Builds a select for each group of codes, joins several with union all, and compares the answers
// with uses_ only after the last group. A code that wasn't found throws with the field and line of
// its first use.
void NamedRecords::find(Database& database, const QString& ending) const {
    QStringList parts;
    QVariantList values;
    QSet<std::pair<QString, QString>> found;
    const auto ask = [&] {
        if (parts.isEmpty())
            return;
        const Dataset rows = database.select(parts.join(" union all "), values);
        for (int i = 0; i < rows.count(); ++i)
            found.insert({rows.at(i).text("InTable"), rows.at(i).text("Named").toLower()});
        parts.clear();
        values.clear();
    };
    for (const auto& [name, uses] : uses_.asKeyValueRange()) {
        const QString field = codeField(*Catalogue::instance().table(name));
        const QList<Use> all = uses.values();
        // 45 codes make a full group of 40 and one of 8 places for the 5 left, the last code
        // filling three more of them.
        for (qsizetype first = 0; first < all.size(); first += 40) {
            // Few different texts, so that they stay prepared: the last code fills the places that are left.
            const qsizetype left = all.size() - first, places = left == 1 ? 1 : left <= 8 ? 8 : 40;
            QVariantList codes;
            for (qsizetype i = 0; i < places; ++i)
                codes << all[std::min(first + i, all.size() - 1)].code;
            // The lock clause sits in a subselect of its own, because Postgres refuses it on a
            // union as a whole; the number keeps the aliases apart.
            parts << QString("select '%1' as InTable, cast(%2 as text) as Named from "
                             "(select %2 from %1 where %2 in %3%4) as N%5")
                         .arg(name, field, marksFor(places), ending)
                         .arg(parts.size());
            values << codes;
            // A department without storehouses has a default one, which has no row.
            if (name == "BM_CK") {
                // If BM_BM has 03, the storehouse 0301 counts as existing.
                parts << "select 'BM_CK', BM || '01' from BM_BM where BM || '01' in " + marksFor(places);
                values << codes;
            }
            if (parts.size() >= 20)
                ask();
        }
    }
    ask();
    for (const auto& [name, uses] : uses_.asKeyValueRange())
        for (const auto& [code, use] : uses.asKeyValueRange())
            if (!found.contains({name, code}))
                throw CheckFailure(
                    QString("[%1]的值[%2]不存在！").arg(use.caption.section('|', -1), use.code.toString()),
                    use.field, use.line);
}

void carryNames(Database& database, const TableInfo& table, const RowView& record, bool passedOn,
                const QVariantList& takers) {
    if (isRenamed(record))
        rememberName(database, table, record);
    followNames(database, table, record, passedOn, takers);
}

// Removed rows are tested first, then each written row, and renames come last because they depend
// on each other. Codes that the written rows newly mention are collected on the way and checked
// together at the end. A failure can come after some statements have run, so the caller has to
// roll the transaction back.
void keepReferences(Transaction& transaction, const TableInfo& table, const QList<RowView>& removed,
                    const QList<RowView>& written) {
    Database& database = transaction.database();
    const bool isNamed = !referencesTo(table.name).isEmpty();
    if (!isNamed && isPosted(table))
        return;
    if (isNamed)
        for (const RowView& row : removed) {
            requireFree(table, row, "删除");
            requireUnnamed(database, table, row, "删除");
            // Only after both tests, as it deletes rows and marks the code as used up.
            forget(database, table, row);
        }
    const QString code = codeField(table);
    QList<const Column*> codes;
    if (!isPosted(table))
        for (const Column& column : table.columns)
            if (!codesOf(column).isEmpty())
                codes << &column;
    NamedRecords named;
    QList<RowView> renamed;
    for (const RowView& row : written) {
        // Only codes that are new or changed are looked up, so a row can still be saved with an
        // untouched code whose record has since gone.
        for (const Column* column : std::as_const(codes))
            if (row.has(column->name) && (row.isNew() || row.value(column->name) != row.stored(column->name)))
                named.add(*column, row.value(column->name));
        // Comes before the test of isNamed, since a table can hold shelves without being referred
        // to.
        followShelf(database, table, row);
        if (!isNamed)
            continue;
        const bool isCoded = row.isNew() || row.value(code) != row.stored(code);
        if (isCoded)
            checkPlace(database, table, row);
        if (row.isNew())
            continue;
        if (isCoded)
            requireUnnamed(database, table, row, "修改编码");
        requireUnposted(database, table, row);
        // Without a new name the order doesn't matter, so other repeated fields follow at once.
        if (!isRenamed(row)) {
            carryNames(database, table, row);
            continue;
        }
        requireFree(table, row, "修改名称");
        renamed << row;
    }
    // With 1 going from A to B and 2 from B to C, 2 goes first: otherwise the rows moved to B for
    // 1 would be taken along to C.
    while (!renamed.isEmpty()) { // a name is given up before another record takes it
        auto next = std::ranges::find_if(renamed, [&](const RowView& row) {
            return std::ranges::none_of(renamed, [&](const RowView& other) {
                return !(other == row) && other.stored("MC") == row.value("MC");
            });
        });
        // In a circle each waits for another, so the first is taken to keep the loop going.
        next = next == renamed.end() ? renamed.begin() : next;
        QVariantList takers; // of its name, who are no older namesakes
        // Searches written and not renamed, from which earlier takers may have gone already.
        // Without takers, namesakeOf could see one of them as a second bearer of the old name and
        // keep the rows from following.
        for (const RowView& other : written)
            if (other.has("MC") && (other.isNew() || isRenamed(other)) &&
                other.value("MC") == next->stored("MC"))
                takers << other.value("BM");
        carryNames(database, table, *next, isPassedOn(written, *next), takers);
        renamed.erase(next);
    }
    named.hold(transaction);
}
