/*
 * Holds one record, its row in the main table and the rows of its side tables, from opening or
 * creating to checking and storing. open(), create() and copy() fill rows and sides_, enter()
 * turns typed text into a value, and save() checks everything and writes it in one go. Workbooks
 * take another way: the function from completion() uses the head as a scratch row for one line
 * after another, and saveAll() stores the finished lines. touched_ tells of unsaved changes;
 * proposed_ remembers the codes that the program gave, and both ways write through it.
 */
#include "masterdata/records/records.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/texts.h"
#include "masterdata/lookup/lists.h"

// The parameter is no longer usable once moved from, hence this->kind. rows reads the member, so
// the class must declare kind before rows.
Record::Record(Kind kind) : kind(std::move(kind)), rows(Dataset::ofTable(this->kind.table)) {
    for (const Side& side : this->kind.sides)
        sides_.emplace(side.table, Dataset::ofTable(side.table));
}

void Record::openSides(const QString& code) {
    for (const Side& side : kind.sides) {
        Dataset& rows = sides_.at(side.table);
        rows.open(*FormDM->MainConnection, side.table, side.link + " = ?", {code});
        if (!rows.isEmpty())
            rows.setCurrent(rows.at(0));
    }
}

void Record::open(const QString& code) {
    rows.open(*FormDM->MainConnection, kind.table, "BM = ?", {code});
    if (rows.isEmpty())
        throw Failure(QString("该[%1]已被删除！").arg(kind.title));
    rows.setCurrent(rows.at(0));
    openSides(code);
    opened();
    // What opened() sets in the record isn't the user's change, so this comes after it.
    touched_ = false;
}

// A side with a listed field gets a column in the main row, where a workbook can name all its rows
// in one cell; storeListed() takes the text apart.
Dataset Record::emptyRows(const Kind& kind) {
    Dataset rows = Dataset::ofTable(kind.table);
    for (const Side& side : kind.sides)
        if (!side.listed.isEmpty())
            rows.addColumn({side.listed, FieldType::Text, 0, side.title});
    return rows;
}

void Record::begin(const QString& category) {
    rows = emptyRows(kind);
    rows.setCurrent(rows.append());
    fillNew(category);
}

void Record::create(const QString& category) {
    begin(category);
    openSides({});
    proposeCode();
    opened();
    touched_ = false;
}

void Record::copy() {
    Dataset other = Dataset::ofTable(kind.table);
    // The copy goes into a row of a fresh Dataset so that it counts as new: proposeCode() passes
    // by any other.
    const Row row = other.append();
    row.copyFrom(head());
    row.set("BM", "");
    if (row.has("QY_FLAG")) // what takes the place of one that is out of use
        row.set("QY_FLAG", true);
    rows = other;
    rows.setCurrent(rows.at(0));
    // Kept before openSides({}) replaces the rows in sides_.
    const std::map<QString, Dataset> former = sides_;
    openSides({});
    copied();
    proposeCode();
    opened();
    for (const Side& side : kind.sides)
        for (int i = 0; side.isCopied && i < former.at(side.table).count(); ++i)
            appendSide(side.table).copyFrom(former.at(side.table).at(i));
    // A copy is unsaved even if nothing more is typed.
    touched_ = true;
}

void Record::proposeCode() {
    // A typed code stays. An empty or a proposed one is given anew, so this can run again when the
    // group has changed.
    if (!head().isNew() || (!head().isEmpty("BM") && !proposed_.has(head())))
        return;
    head().set("BM", NextCode({.table = kind.table,
                               .firstSuffix = kind.firstCode,
                               .column = kind.groupedBy,
                               .value = kind.groupedBy.isEmpty() ? QString() : head().text(kind.groupedBy)}));
    proposed_.add(head());
}

// Workbooks may bring a category that somebody enters later; who types one means one that is there.
void Record::requireGroup(const QString& group) const {
    const Column& column = rows.column(kind.groupedBy);
    const QString table = column.names.section('.', 0, 0);
    if (group != "*" && column.names == table + ".BM" && !RecordExists(table, "BM", group))
        throw CheckFailure(QString("[%1]的值[%2]不存在！").arg(column.caption, group), kind.groupedBy);
}

// Names that a record keeps, and that other texts may stand for: who types the code or the initials of one
// means it, as in every list.
static QString meantNames(const Column& column, const QString& text) {
    // "BM_X.MC," means names from BM_X with commas between them, "BM_X.MC" a single name.
    static const QRegularExpression named("^(BM_\\w+)\\.MC(\\W?)$"), keys("^[\\x21-\\x7e]+$");
    const auto names = named.match(column.names);
    if (!names.hasMatch() || text.isEmpty())
        return text;
    const QString between = names.captured(2);
    const Dataset known = LoadCodeList(names.captured(1));
    QStringList parts = between.isEmpty() ? QStringList(text) : text.split(between);
    for (QString& part : parts) {
        const QString typed = part.trimmed().toUpper();
        if (!keys.match(typed).hasMatch() || known.find({{"MC", typed}}))
            continue;
        QStringList meant;
        for (int i = 0; i < known.count(); ++i)
            if (const QString name = known.at(i).text("MC").trimmed();
                known.at(i).text("BM").toUpper() == typed || PinyinInitials(name).toUpper() == typed)
                meant << name;
        // Several matches leave the text as typed: "amxl" becomes 阿莫西林 if no other name has the
        // code or initials AMXL.
        if (meant.size() == 1)
            part = meant.first();
    }
    return parts.join(between);
}

// Answers the value for the field, or refuses the text by throwing. A code is trimmed first, so "
// 0012" is looked up and kept as "0012".
QVariant Record::enter(const QString& field, const QString& text) {
    if (const QString refusal = changeRefusal(rows.column(field)); !refusal.isEmpty())
        throw Failure(refusal);
    if (field == kind.groupedBy)
        requireGroup(text);
    if (field != "BM")
        return meantNames(rows.column(field), text);
    const QString code = text.trimmed();
    if (const QString refusal = CodeExists(kind.table, code); !refusal.isEmpty())
        throw Failure(refusal);
    return code;
}

void Record::changed(const QString& field) {
    touched_ = true;
    if (field == "MC")
        SetInitials(head());
}

Row Record::appendSide(const QString& table) {
    Dataset& rows = side(table);
    const Row row = rows.append();
    if (rows.has("XH"))
        row.set("XH", rows.count());
    rows.setCurrent(row);
    return row;
}

// The prices, limits and shelves of a department are entered by whoever may work for it.
static void requireDepartment(const RowView& row) {
    if (!row.has("BMBM"))
        return;
    // Both the department now in the row and the stored one are checked, otherwise changing the
    // code would be enough to take over a row of another department.
    for (const QString& code : {row.text("BMBM"), row.stored("BMBM").toString()})
        if (!code.isEmpty() && code != FormDM->UserDeptCode && !hasDepartment(code))
            throw Failure(QString("对不起，您没有[%1]的部门权限！\n\n请在[系统维护->权限设置->部门]中设置！")
                              .arg(LookupName("BM_BM", code)));
}

void Record::removeSide(const QString& table, const Row& row) {
    requireDepartment(row);
    touched_ |= !row.isNew();
    side(table).remove(row);
}

QVariant Record::enterSide(const QString&, const Row&, const QString&, const QString& text) {
    return text;
}

void Record::sideChanged(const QString&, const Row&, const QString&) {
    touched_ = true;
}

static bool isMissing(const RowView& row, const QString& field) {
    return row.column(field).type == FieldType::Decimal ? row.number(field) == 0
                                                        : row.text(field).trimmed().isEmpty();
}

// Never filled in, or emptied by the user: no row any more. A price or a quantity alone is one that lacks
// something.
static bool isBlank(const Record::Side& side, const QList<Column>& columns, const RowView& row) {
    const auto lacks = [&](const QString& field) { return isMissing(row, field); };
    // With BMBM required, a row with just a price of 5 isn't blank, and checkSide() asks for the
    // department. A row with nothing but an optional text is blank, and storeSide() removes it.
    return std::ranges::all_of(side.required, lacks) &&
           std::ranges::all_of(columns, [&](const Column& column) {
               return column.type != FieldType::Decimal || lacks(column.name);
           });
}

void Record::checkSide(const Side& side) {
    Dataset& rows = sides_.at(side.table);
    QSet<QStringList> seen;
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        // Comes before blank rows are skipped, as emptying a row of another department needs the
        // right as well.
        if (row.isNew() || row.isChanged())
            requireDepartment(row);
        if (isBlank(side, rows.columns(), row))
            continue;
        for (const QString& field : side.required)
            if (isMissing(row, field)) {
                rows.setCurrent(row);
                throw CheckFailure(
                    QString("请先填写[%1]的[%2]！").arg(side.title, rows.column(field).caption),
                    side.table + "." + field);
            }
        // Upper and lower case count as the same: "a1" after "A1" is refused. A side without
        // unique fields has an empty key and may hold equal rows.
        QStringList key;
        for (const QString& field : side.unique)
            key << row.text(field).toLower();
        if (!key.isEmpty() && seen.contains(key)) {
            rows.setCurrent(row);
            throw CheckFailure(QString("[%1]中[%2]重复！").arg(side.title, key.join(",")),
                               side.table + "." + side.unique.first());
        }
        seen.insert(key);
    }
}

// True for a record that is in use in the table and no longer in the head. A new one can start out
// of use without checkRemoval().
bool Record::getsDisabled() const {
    return !head().isNew() && head().has("QY_FLAG") && !head().flag("QY_FLAG") &&
           head().stored("QY_FLAG") == "T";
}

void Record::checkHead() const {
    for (const QString& field : kind.required)
        if (head().text(field).trimmed().isEmpty())
            throw CheckFailure("请先填写[" + rows.column(field).caption + "]！", field);
    if (getsDisabled())
        checkRemoval();
    check();
}

void Record::storeSide(Transaction& transaction, const Side& side) {
    Dataset& rows = sides_.at(side.table);
    transaction.protect(rows);
    // Runs backwards, as a removal moves up the rows after it. The link is written here because
    // the code can change until the record is saved.
    for (int i = rows.count() - 1; i >= 0; --i)
        if (const Row row = rows.at(i); isBlank(side, rows.columns(), row))
            rows.remove(row);
        else
            row.set(side.link, head().text("BM"));
    rows.apply(transaction);
}

void Record::storeListed(Transaction& transaction, const Side& side) {
    static const QRegularExpression between("[\\s,;，；、]+");
    if (side.listed.isEmpty() || head().isEmpty(side.listed))
        return;
    // Starts empty, since one Record serves all imported ones: rows of the one before would be
    // stored again under the next code. "A1,B2；C3" gives three rows.
    sides_.at(side.table) = Dataset::ofTable(side.table);
    for (const QString& text : head().text(side.listed).split(between, Qt::SkipEmptyParts)) {
        const Row row = appendSide(side.table);
        row.set(side.listed, enterSide(side.table, row, side.listed, text));
    }
    checkSide(side);
    storeSide(transaction, side);
}

void Record::save() {
    proposed_.write(rows, [this](Transaction& transaction) { save(transaction); });
    // Not reached when writing fails, so the changes still count as unsaved.
    touched_ = false;
}

void Record::save(Transaction& transaction) {
    // All these checks come before the first write; the main row then goes before its sides, whose
    // links name it.
    checkHead();
    for (const Side& side : kind.sides)
        checkSide(side);
    rows.apply(transaction);
    for (const Side& side : kind.sides)
        storeSide(transaction, side);
    store(transaction);
}

// Refuses the record when its workbook has brought the same before.
void Record::checkUnlike(QSet<QString>& before) const {
    QMap<QString, QString> own; // by what is said of a second one
    // The field stands before the value so that equal texts in two fields don't clash: "abc" in MC
    // is kept as "MCABC".
    for (const QString& field : kind.unique)
        if (const QString value = head().text(field); !value.isEmpty())
            own.insert(QString("[%1]的值[%2]在表中重复！").arg(rows.column(field).caption, value),
                       field + value.toUpper());
    if (!looks().isEmpty())
        own.insert("该" + kind.title + "在表中重复！", looks());
    for (const auto& [refusal, value] : own.asKeyValueRange())
        if (before.contains(value))
            throw Failure(refusal);
    // Comes after all comparisons, so a refused line leaves nothing behind and can come again.
    for (const QString& value : std::as_const(own))
        before << value;
}

// The function keeps codes, readings and what it has seen from call to call, so one serves one
// workbook. It holds this: the Record must outlive it.
std::function<void(const Row&)> Record::completion(const QStringList& imported, const QString& category) {
    proposed_ = {};
    return [this, imported, category, codes = NewCodes(kind.table, "BM", {}), readings = PinyinReadings(),
            before = QSet<QString>(), refused = QSet<QString>()](const Row& row) mutable {
        begin(kind.groupedBy.isEmpty() || row.isEmpty(kind.groupedBy) ? category : row.text(kind.groupedBy));
        for (const QString& field : imported)
            if (!row.isEmpty(field))
                head().set(field, row.value(field));
        fillImported();
        if (rows.has("JP") && head().isEmpty("JP"))
            SetInitials(head(), readings);
        const QString group = kind.groupedBy.isEmpty() ? QString() : head().text(kind.groupedBy);
        const QString typed = head().text("BM").toUpper();
        // A typed code whose line was refused before is let through without codes.give() when it
        // comes again. typed is read above, before give() gets the head.
        const bool isProposal =
            !refused.remove(typed) &&
            codes.give(head(), firstCode(kind.table, group == "*" ? QString() : group, kind.firstCode));
        try {
            checkHead();
            if (const QString other = twin(); !other.isEmpty())
                throw Failure(other);
            checkUnlike(before);
        } catch (const Failure&) {
            if (!isProposal) // its row may come again, mended
                refused << typed;
            throw;
        }
        row.copyFrom(head());
        if (isProposal)
            proposed_.add(row);
    };
}

// The first whose code has been stored already, by another workstation.
static Row firstTaken(Dataset& records) {
    const Dataset stored = FormDM->MainConnection->select("select BM from " + records.table());
    QSet<QString> codes;
    for (int i = 0; i < stored.count(); ++i)
        codes << stored.at(i).text("BM").toUpper();
    int i = 0;
    // Stops at the last record, which is the answer when no code is found as taken; records
    // mustn't be empty.
    while (i < records.count() - 1 && !codes.contains(records.at(i).text("BM").toUpper()))
        ++i;
    return records.at(i);
}

void Record::saveAll(Dataset& records) {
    // Outlives the transaction to tell the second handler where the loop stood. After a full run
    // it equals the count, and no row is made current.
    int checked = 0;
    try {
        proposed_.write(records, [&](Transaction& transaction) {
            // Writes all rows before the loop, so that check() can see the later ones as well.
            records.apply(transaction);
            begin({});
            for (checked = 0; checked < records.count(); ++checked) {
                head().copyFrom(records.at(checked));
                check(); // now against the others too
                for (const Side& side : kind.sides)
                    storeListed(transaction, side);
                store(transaction);
            }
        });
    } catch (const DatabaseFailure& failure) {
        if (failure.kind != DatabaseFailure::Duplicate)
            throw;
        records.setCurrent(firstTaken(records));
        throw Failure(QString("编码[%1]已存在！").arg(std::as_const(records).current().text("BM")));
    } catch (const Failure&) {
        if (checked < records.count())
            records.setCurrent(records.at(checked));
        throw;
    }
}

void Record::remove() {
    checkRemoval();
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.protect(rows);
        // The rows that point to the record go before it, those of the tails included.
        for (const Side& side : kind.sides + kind.tails)
            transaction.database().execute("delete from " + side.table + " where " + side.link + " = ?",
                                           {head().text("BM")});
        rows.remove(head());
        rows.apply(transaction);
    });
}

void Record::setEnabled(bool enabled) {
    // Set before the checks, as getsDisabled() and check() read the head: a stored "T" that is now
    // false calls for checkRemoval(). Side tables aren't written.
    head().set("QY_FLAG", enabled);
    if (getsDisabled())
        checkRemoval();
    check();
    FormDM->MainConnection->write([this](Transaction& transaction) { rows.apply(transaction); });
}
