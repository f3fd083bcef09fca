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
    line.set("XH", lines.count());
    lines.setCurrent(line);
    return line;
}

void VoucherTemplates::removeTemplate() {
    lines.removeAll();
    remove(rows.current());
    showLines();
}

QVariant VoucherTemplates::enterCode(const QString& code) {
    const QVariant entered = enter(rows.current(), "BM", code);
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("BM", entered);
    showLinesOf(entered.toString());
    return entered;
}

QString VoucherTemplates::fault(const RowView& row) const {
    return row.isEmpty("BM") ? "当前行[编码]还没有填呢！" : QString();
}

void VoucherTemplates::complete(const Row& row) {
    showLinesOf(row.text("BM"));
    for (int i = lines.count() - 1; i >= 0; --i)
        if (lines.at(i).isEmpty("KMBM"))
            lines.remove(lines.at(i));
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("XH", i + 1);
}

void VoucherTemplates::store(Transaction& transaction) {
    rows.apply(transaction);
    lines.apply(transaction);
}
