/*
 * Holds the rows of one code table, or of one place in a tree of codes, between the database and
 * its form. open loads them and sets the place that the other methods go by. New rows come from
 * append or, in an import, pass through the function that completion returns; both note in
 * proposed_ which codes the user didn't type. fault judges a row for the import and for check, and
 * broken rules are thrown as Failure. save checks, completes and then writes the rows.
 */
#include "masterdata/records/codetables.h"

#include "core/data/references.h"
#include "core/rules/context.h"
#include "core/rules/periods.h"
#include "core/rules/texts.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"

CodeRows::CodeRows(CodeTable table) : is(std::move(table)) {
    open(isTree() ? is.roots.first() : CodeNode());
}

void CodeRows::open(const CodeNode& parent) {
    // Kept in step with the rows: nextCode, fillNew, completion and fault read parent_ to know
    // which place the rows belong to.
    parent_ = parent;
    QStringList tests;
    QVariantList values;
    if (isTree()) {
        tests << "FL = ?";
        values << parent.id;
    }
    for (const auto& [field, value] : parent.common) {
        tests << field + " = ?";
        values << value;
    }
    rows.open(*FormDM->MainConnection, is.table, tests.join(" and "), values,
              is.order.isEmpty() ? is.key : is.order);
    if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
}

QList<CodeNode> CodeRows::children(const CodeNode& parent) const {
    QList<CodeNode> nodes;
    QVariantList values = {parent.id};
    QString sql = "select BM, MC from " + is.table + " where FL = ?";
    // The common fields limit the query and are handed down unchanged, so what is set at a root
    // holds for its whole branch.
    for (const auto& [field, value] : parent.common) {
        sql += " and " + field + " = ?";
        values << value;
    }
    const Dataset found = FormDM->MainConnection->select(sql + " order by BM", values, is.table);
    for (int i = 0; i < found.count(); ++i) {
        const RowView row = found.at(i);
        nodes.append({.id = row.text("BM"),
                      .code = row.text("BM"),
                      .caption = row.text("BM") + "." + row.text("MC"),
                      .level = parent.level + 1,
                      .common = parent.common});
    }
    return nodes;
}

Dataset CodeRows::wholeTree() const {
    if (!isTree())
        return rows;
    // A prefix reaches all depths below the place, and the second test leaves out the place
    // itself. For place 10 it finds 1001 and 100101, but not 10.
    Condition below{"BM like ? escape '!' and BM <> ?", {beginningWith(parent_.code), parent_.code}};
    for (const auto& [field, value] : parent_.common)
        below += {field + " = ?", {value}};
    return FormDM->MainConnection->select(
        "select * from " + is.table + " where " + below.sql + " order by BM", below.values, is.table);
}

// The greatest code of the level, stored or not, counted up. In a tree, a longer one is off its level.
QString CodeRows::nextCode() const {
    if (is.firstCode.isEmpty())
        return {};
    QString last;
    for (int i = 0; i < rows.count(); ++i) {
        const QString code = rows.at(i).text(is.key);
        const bool isShorter = !last.isEmpty() && !code.isEmpty() && code.size() < last.size();
        // In a tree a code of another length replaces last only if it is shorter. With 100201,
        // 1001 and 1002 in this order, 1001 replaces the longer code, 1002 is greater, and 1002 is
        // the one counted up.
        if (isTree() && code.size() != last.size() && !last.isEmpty() ? isShorter : isGreaterCode(code, last))
            last = code;
    }
    return nextFreeCode(is.table, last, parent_.code + is.firstCode);
}

void CodeRows::fillNew(const Row& row, const CodeNode& place) const {
    for (const auto& [field, value] : place.common)
        row.set(field, value);
    if (isTree()) {
        row.set("FL", place.id);
        // CC holds the level of the place above the row; placeBelow adds 1 to it for the rows
        // beneath, so the two have to change together.
        row.set("CC", place.level);
    }
}

Row CodeRows::append() {
    // The place is checked and the code found before the row exists, so a throw leaves no
    // half-filled row behind.
    checkPlace();
    const QString code = nextCode();
    const Row row = rows.append();
    row.set(is.key, code);
    fillNew(row);
    // Remembered so that isBlank can tell a code given here from one the user typed.
    proposed_.add(row);
    return row;
}

CodeNode CodeRows::placeBelow(const RowView& row) const {
    return {.id = row.text("BM"), .level = row.integer("CC") + 1, .common = parent_.common};
}

// Returns the function that finishes one imported row at a time. It keeps state between the calls
// and refers to this object, so it must not outlive it. The stored codes are read once here, not
// for each row.
std::function<void(const Row&)> CodeRows::completion() {
    checkPlace();
    QHash<QString, CodeNode> places; // below a code
    const Dataset stored =
        isTree() ? FormDM->MainConnection->select("select * from " + is.table, {}, is.table) : Dataset();
    for (int i = 0; i < stored.count(); ++i)
        places.insert(stored.at(i).text("BM"), placeBelow(stored.at(i)));
    return [this, places, codes = NewCodes(is.table, is.key, rows), readings = PinyinReadings(),
            refused = QSet<QString>()](const Row& row) mutable {
        if (row.has("JP") && row.isEmpty("JP"))
            SetInitials(row, readings);
        const QString typed = row.text(is.key).toUpper();
        // If this code was refused before, remove forgets it and answers true. give is then
        // skipped, so the mended row keeps the code it came with.
        const bool isProposal = !refused.remove(typed) && codes.give(row, parent_.code + is.firstCode);
        if (isProposal)
            proposed_.add(row);
        const QString code = row.text(is.key);
        CodeNode place = parent_;
        // Finds the longest known code that begins this one. For 100101 below place 1 it tries
        // 10010, 1001, 100 and 10; if none is known, the row belongs to the open place.
        for (qsizetype size = code.size() - 1; size > parent_.code.size() && isTree(); --size)
            if (const auto above = places.constFind(code.left(size)); above != places.cend()) {
                place = *above;
                break;
            }
        fillNew(row, place);
        if (const QString found = fault(row); !found.isEmpty()) {
            if (!isProposal) // its row may come again, mended
                refused << typed;
            throw Failure(found);
        }
        if (isTree())
            places.insert(code, placeBelow(row));
    };
}

QString CodeRows::useOf(const RowView& row) const {
    // The stored code is what other records refer to, even if another one stands on screen. An
    // empty answer means unused; the callers add what the use forbids.
    const QString code = row.stored(is.key).toString();
    if (isTree() &&
        FormDM->MainConnection->value("select 1 from " + is.table + " where FL = ? limit 1", {code})
            .isValid())
        return QString("该[%1]还有下级").arg(is.title);
    const QString table = tableNaming(*FormDM->MainConnection, is.table, row);
    return table.isEmpty() ? QString() : QString("该[%1]在[%2]中已使用").arg(is.title, table);
}

QString CodeRows::removalRefusal(const RowView& row) const {
    const QString use = useOf(row);
    return use.isEmpty() ? use : use + "，不能删除！";
}

void CodeRows::remove(const Row& row) {
    if (!row.isNew()) {
        if (const QString refusal = removalRefusal(row); !refusal.isEmpty())
            throw Failure(refusal);
    }
    rows.remove(row);
}

void CodeRows::removeAll() {
    // All stored rows are tested before the first one goes, so a refusal leaves the list whole.
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView row = std::as_const(rows).at(i); !row.isNew())
            if (const QString refusal = removalRefusal(row); !refusal.isEmpty())
                throw Failure(refusal);
    while (!rows.isEmpty())
        remove(rows.at(rows.count() - 1));
}

// Answers the value for the cell, or throws Failure to refuse it. A code that differs only in case
// is accepted before the tests, which would find the row itself.
QVariant CodeRows::enter(const Row& row, const QString& field, const QString& text) {
    if (field != is.key)
        return text;
    const QString code = text.trimmed();
    if (code.compare(row.text(is.key), Qt::CaseInsensitive) == 0)
        return code;
    if (!row.isNew())
        if (const QString use = useOf(row); !use.isEmpty())
            throw Failure(use + "，不能修改编码！");
    // A row stored as 01, changed to 05 and then back to 01 would meet its own record in the
    // database, so that case is let through. The search on screen finds codes that aren't saved
    // yet.
    const bool isOwn = !row.isNew() && row.stored(is.key).toString().compare(code, Qt::CaseInsensitive) == 0;
    const bool isOnScreen = !code.isEmpty() && std::as_const(rows).find({{is.key, code}});
    if (isOnScreen || (!isOwn && RecordExists(is.table, is.key, code)))
        throw Failure("该编码已存在!");
    return code;
}

void CodeRows::changed(const Row& row, const QString& field) {
    if (field == "MC")
        SetInitials(row);
}

QString CodeRows::fault(const RowView& row) const {
    for (const QString& field : is.required)
        if (row.text(field).trimmed().isEmpty())
            return "请先填写[" + rows.column(field).caption + "]！";
    if (isTree() && !row.text("BM").startsWith(parent_.code, Qt::CaseInsensitive))
        return QString("当前行[编码]的前%1位必须是[%2]！").arg(parent_.code.size()).arg(parent_.code);
    // The table's own rule comes last and can count on filled required fields and, in a tree, on a
    // code that begins with that of the place.
    return is.refusal ? is.refusal(row) : QString();
}

// As Enter in the last cell leaves it.
bool CodeRows::isBlank(const RowView& row) const {
    const bool isCodeTyped = row.has("BM") && !row.isEmpty(is.key) && !proposed_.has(row);
    if (!row.isNew() || isCodeTyped)
        return false;
    // A fresh row in a scratch dataset shows what fillNew sets by itself. Without the comparison,
    // fields such as FL would make an untouched row look filled in.
    Dataset others = Dataset::ofTable(is.table);
    const Row fresh = others.append();
    fillNew(fresh);
    return std::all_of(rows.columns().begin(), rows.columns().end(), [&](const Column& column) {
        return column.name == is.key || row.value(column.name) == fresh.value(column.name);
    });
}

void CodeRows::check() {
    // Goes backwards because removing shifts the rows behind. An untouched row is dropped only if
    // it is also faulty; where it would be valid as it stands, it is kept and saved.
    for (int i = rows.count() - 1; i >= 0; --i)
        if (const Row row = rows.at(i); isBlank(row) && !fault(row).isEmpty())
            rows.remove(row);
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        if (const QString found = fault(row); !found.isEmpty()) {
            // Made current first, so that the user is at the faulty row when he reads the message.
            rows.setCurrent(row);
            throw Failure(found);
        }
    }
}

void CodeRows::save() {
    check();
    // Comes after the check, so complete meets rows without faults, and before the write, so what
    // it fills in is saved with them.
    for (int i = 0; i < rows.count(); ++i)
        complete(rows.at(i));
    proposed_.write(rows, [this](Transaction& transaction) { store(transaction); });
}
