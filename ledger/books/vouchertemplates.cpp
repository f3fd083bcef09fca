/*
 * Keeps the lines of all templates in one dataset and shows those of one template by filtering on
 * BM. The code is the only tie between a template and its lines, so whatever changes it, typing or
 * saving, has to move the lines along. codes_ remembers for a row the code that its lines bear.
 */
#include "ledger/books/vouchertemplates.h"

#include "core/rules/context.h"

VoucherTemplates::VoucherTemplates()
    : CodeRows({.table = "BM_PZMB", .title = "记帐凭证模板", .firstCode = "01"}) {
    lines.open(*FormDM->MainConnection, "JZPZ_MB", {}, {}, "BM, XH");
    showLines();
}

void VoucherTemplates::showLinesOf(const QString& code) {
    lines.setFilter([code](const RowView& line) { return line.text("BM") == code; });
}

void VoucherTemplates::showLines() {
    showLinesOf(rows.current() ? rows.current().text("BM") : QString());
}

Row VoucherTemplates::appendLine() {
    if (!rows.current() || rows.current().isEmpty("BM"))
        throw Failure("请先填写[模板编码]！");
    const Row line = lines.append();
    line.set("BM", rows.current().text("BM"));
    // Provisional: complete() numbers the lines anew.
    line.set("XH", lines.count());
    lines.setCurrent(line);
    return line;
}

void VoucherTemplates::removeTemplate() {
    // Relies on the filter still standing on this template, so it precedes the removal of the row.
    lines.removeAll();
    remove(rows.current());
    showLines();
}

// The row still holds the old code here; if enter() throws, the lines have not moved.
QVariant VoucherTemplates::enterCode(const QString& code) {
    const QVariant entered = enter(rows.current(), "BM", code);
    moveLines(rows.current().text("BM"), entered.toString());
    return entered;
}

// The target code must belong to no other template, or the two sets of lines could not be told
// apart afterwards.
void VoucherTemplates::moveLines(const QString& from, const QString& to) {
    showLinesOf(from);
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("BM", to);
    showLinesOf(to);
}

QString VoucherTemplates::fault(const RowView& row) const {
    return row.isEmpty("BM") ? "当前行[编码]还没有填呢！" : QString();
}

void VoucherTemplates::complete(const Row& row) {
    codes_[row.id()] = row.text("BM");
    showLinesOf(row.text("BM"));
    // Backwards, as a removal shifts the lines behind it. The numbers then close up: 1, 2, 3
    // without the second become 1, 2.
    for (int i = lines.count() - 1; i >= 0; --i)
        if (lines.at(i).isEmpty("KMBM"))
            lines.remove(lines.at(i));
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("XH", i + 1);
}

void VoucherTemplates::store(Transaction& transaction) {
    // Completed as "03" but "04" by now, a template has its lines moved from 03 to 04, and
    // exchange() brings codes_ up to date.
    for (int i = 0; i < rows.count(); ++i) // a new one has another code when somebody took its own meanwhile
        if (QString& code = codes_[rows.at(i).id()]; code != rows.at(i).text("BM"))
            moveLines(std::exchange(code, rows.at(i).text("BM")), rows.at(i).text("BM"));
    rows.apply(transaction);
    lines.apply(transaction);
}
