/*
 * Edits one level of a code table: the rows under one parent, or those of a table without a tree.
 * open() loads a level, and takeCommon() gives new rows the same values that open() filters by, so
 * they belong to that level too. remove() keeps a copy of each stored row that it takes out,
 * because the database is written only by save(). That checks the level, completes its rows, asks
 * about the removed ones again and stores inside one transaction.
 */
#include "masterdata/codetables.h"

#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "masterdata/lists.h"

// A tree opens at its first root, so `roots` must hold at least one.
CodeRows::CodeRows(CodeTable table) : is(std::move(table)) {
    open(isTree() ? is.roots.first() : CodeNode());
}

void CodeRows::open(const CodeNode& parent) {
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
    rows.open(*FormDM->MainConnection, is.table, tests.join(" and "), values, "BM");
    removed_ = rows;
    removed_.close();
    if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
}

// The parent's fixed values are handed on to each child, so deeper levels stay filtered by them.
QList<CodeNode> CodeRows::children(const CodeNode& parent) const {
    QList<CodeNode> nodes;
    QVariantList values = {parent.id};
    QString sql = "select BM, MC from " + is.table + " where FL = ?";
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

// The greatest code of the level, stored or not, counted up.
QString CodeRows::nextCode() const {
    QString last;
    for (int i = 0; i < rows.count(); ++i)
        if (isGreaterCode(rows.at(i).text("BM"), last))
            last = rows.at(i).text("BM");
    // Under the parent code "12" with a first code of "01", an empty level begins with "1201".
    const QString next = last.isEmpty() ? parent_.code + is.firstCode : countedUp(last);
    // The whole table is asked, since a code may stand under another parent. A code too long for
    // the column or already taken gives no proposal.
    return next.size() > rows.column("BM").width || RecordExists(is.table, "BM", next) ? QString() : next;
}

void CodeRows::takeCommon(const Row& row) const {
    for (const auto& [field, value] : parent_.common)
        row.set(field, value);
    if (isTree()) {
        row.set("FL", parent_.id);
        row.set("CC", parent_.level);
    }
}

Row CodeRows::append() {
    const QString code = nextCode();
    const Row row = rows.append();
    row.set("BM", code);
    takeCommon(row);
    return row;
}

QString CodeRows::useOf(const RowView& row) const {
    // Asks with the stored code, so that an unsaved change of it can't hide its use.
    const QString code = row.stored("BM").toString();
    if (isTree() &&
        FormDM->MainConnection->value("select 1 from " + is.table + " where FL = ? limit 1", {code})
            .isValid())
        return QString("该[%1]还有下级").arg(is.title);
    const QString table = tableUsing(is.uses, code, row.stored("MC").toString());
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
        // Copied before the row leaves `rows`, since save() needs its code and name to ask about
        // its use again.
        removed_.append().copyFrom(row);
        removed_.acceptChanges();
    }
    rows.remove(row);
}

void CodeRows::removeAll() {
    // All stored rows are asked before the first one goes, so a refusal leaves the level whole.
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView row = std::as_const(rows).at(i); !row.isNew())
            if (const QString refusal = removalRefusal(row); !refusal.isEmpty())
                throw Failure(refusal);
    while (!rows.isEmpty())
        remove(rows.at(rows.count() - 1));
}

QVariant CodeRows::enter(const Row& row, const QString& field, const QString& text) {
    if (field != "BM")
        return text;
    const QString code = text.trimmed();
    // A change of case alone, "a1" to "A1", is accepted even for a code in use.
    if (code.compare(row.text("BM"), Qt::CaseInsensitive) == 0)
        return code;
    if (!row.isNew())
        if (const QString use = useOf(row); !use.isEmpty())
            throw Failure(use + "，不能修改编码！");
    // A row stored as "01", changed to "02" and not yet saved, may return to "01" although the
    // database still has that code.
    const bool isOwn = !row.isNew() && row.stored("BM").toString().compare(code, Qt::CaseInsensitive) == 0;
    const bool isOnScreen = !code.isEmpty() && std::as_const(rows).find({{"BM", code}});
    if (isOnScreen || (!isOwn && RecordExists(is.table, "BM", code)))
        throw Failure("该编码已存在!");
    return code;
}

void CodeRows::changed(const Row& row, const QString& field) {
    if (field == "MC" && row.has("JP"))
        row.set("JP", PinyinInitials(row.text("MC"), PinyinReadings()).left(rows.column("JP").width));
}

QString CodeRows::fault(const RowView& row) const {
    for (const QString& field : is.required)
        if (row.text(field).trimmed().isEmpty())
            return "请先填写[" + rows.column(field).caption + "]！";
    // Under "12" the code "1205" passes and "1305" is refused.
    if (isTree() && !row.text("BM").startsWith(parent_.code, Qt::CaseInsensitive))
        return QString("当前行[编码]的前%1位必须是[%2]！").arg(parent_.code.size()).arg(parent_.code);
    return {};
}

void CodeRows::check() {
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        if (const QString found = fault(row); !found.isEmpty()) {
            rows.setCurrent(row);
            throw Failure(found);
        }
    }
}

void CodeRows::save() {
    check();
    for (int i = 0; i < rows.count(); ++i)
        complete(rows.at(i));
    FormDM->MainConnection->write([this](Transaction& transaction) {
        // Another workstation may have used a code since its row was taken out of the grid.
        for (int i = 0; i < removed_.count(); ++i)
            if (const QString refusal = removalRefusal(std::as_const(removed_).at(i)); !refusal.isEmpty())
                throw Failure(refusal);
        store(transaction);
    });
    // Reached only when the write went through; after a failure the removed rows stay for the next
    // attempt.
    removed_.close();
}
