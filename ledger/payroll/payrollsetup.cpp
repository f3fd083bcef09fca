/*
 * Keeps the two setup tables that the payroll is computed with: the pay items and the tax
 * brackets. An item is tied to a column of the sheet, which complete() assigns and fault()
 * protects once amounts are stored in it. taxOf() finds the bracket of an amount, after
 * isAsTitled() has told which of the two bounds is the lower one.
 */
#include "ledger/payroll/payrollsetup.h"

#include "core/rules/context.h"
#include "masterdata/lookup/lists.h"

#include <cmath>

namespace {

QString columnPrefix(const RowView& item) {
    return item.flag("KCXM") ? "K" : "F";
}

// Half a cent goes to the even one.
double evenCents(double amount) {
    // The first rounding clears binary noise, so that 0.135 counts as exactly 13.5 cents and
    // becomes 0.14, while 0.125 is 12.5 cents and becomes 0.12.
    const double cents = double(std::llround(amount * 1e6)) / 1e4;
    return std::nearbyint(cents) / 100;
}

} // namespace

PayrollItems::PayrollItems()
    : SetupRows({.table = "GZ_XM",
                 .title = "工资项目",
                 .required = {"XH", "XM"},
                 .firstCode = "",
                 .key = "LM",
                 .order = "XH, LM"}) {}

QString PayrollItems::useOf(const RowView& row) const {
    // The stored column counts, as LM may have been changed in the row meanwhile. One amount in
    // any month is enough to make the item used.
    const QString column = row.stored("LM").toString();
    knownTable("GZ_MX", {column});
    return FormDM->MainConnection->value("select 1 from GZ_MX where " + column + " <> 0 limit 1").isValid()
               ? "工资项目[" + row.text("XM") + "]已有金额"
               : QString();
}

QString PayrollItems::fault(const RowView& row) const {
    // Switching KCXM calls for a column with the other prefix and would leave the amounts behind
    // in the old one. A new row has no stored column to lose.
    if (!row.isNew() && !row.stored("LM").toString().startsWith(columnPrefix(row)))
        if (const QString use = useOf(row); !use.isEmpty())
            return use + "，不能修改[扣除项目]！";
    return SetupRows::fault(row);
}

void PayrollItems::complete(const Row& row) {
    const QString prefix = columnPrefix(row);
    if (row.text("LM").startsWith(prefix))
        return;
    QStringList taken;
    // Columns given up but not saved yet still count as taken. With F1 and F3 taken, the next
    // earning gets F2.
    for (int i = 0; i < rows.count(); ++i)
        taken << rows.at(i).text("LM") << rows.at(i).stored("LM").toString();
    const Dataset sheet = Dataset::ofTable("GZ_MX");
    int number = 1;
    while (taken.contains(prefix + QString::number(number)))
        ++number;
    // The table of the sheet sets the limit. If it ended at F20 and these were taken, the search
    // would stop at 21 and the message name 20.
    if (!sheet.has(prefix + QString::number(number)))
        throw Failure(
            QString("%1最多%2个！").arg(row.flag("KCXM") ? "扣除项目" : "应发项目").arg(number - 1));
    row.set("LM", prefix + QString::number(number));
}

void PayrollItems::store(Transaction& transaction) {
    check(); // amounts may have been entered meanwhile
    rows.apply(transaction);
}

TaxBrackets::TaxBrackets()
    : SetupRows(
          {.table = "GZ_SL", .title = "个人所得税税率", .required = {"JS"}, .firstCode = "", .key = "JS"}) {}

void TaxBrackets::fillNew(const Row& row, const CodeNode&) const {
    // One above the greatest, not the count, so a gap causes no duplicate: 1, 2 and 5 are followed
    // by 6.
    int greatest = 0;
    for (int i = 0; i < rows.count(); ++i)
        greatest = std::max(greatest, rows.at(i).integer("JS"));
    row.set("JS", greatest + 1);
}

static bool hasNoTerms(const RowView& bracket) {
    return bracket.number("SX") == 0 && bracket.number("XX") == 0 && bracket.number("SL") == 0;
}

QString TaxBrackets::fault(const RowView& row) const {
    return hasNoTerms(row) ? QString("当前行[税率]还没有填呢！") : SetupRows::fault(row);
}

// The lowest rate begins at nothing.
bool TaxBrackets::isAsTitled() const {
    // The bracket with the lowest rate decides, because an open top bracket has 0 as its upper
    // bound and would look reversed. If the lowest has XX 0 and SX 1500, XX is the lower bound.
    // Rows with equal bounds say nothing and are passed over.
    RowView lowest;
    for (int i = 0; i < rows.count(); ++i)
        if (const RowView bracket = rows.at(i); bracket.number("SX") != bracket.number("XX") &&
                                                (!lowest || bracket.number("SL") < lowest.number("SL")))
            lowest = bracket;
    return lowest && rows.count() > 1 && lowest.number("SX") > lowest.number("XX");
}

// The first matching row wins, and an upper bound of 0 means no limit. For 4000 in a bracket from
// 1500 to 4500 with rate 10 and SSKCS 105, the tax is 400 - 105 = 295. Nothing taxable, or no
// matching bracket, gives 0.
double TaxBrackets::taxOf(double taxable) const {
    const auto [from, to] = isAsTitled() ? std::pair("XX", "SX") : std::pair("SX", "XX");
    for (int i = 0; taxable > 0 && i < rows.count(); ++i) {
        const RowView bracket = rows.at(i);
        if (!hasNoTerms(bracket) && bracket.number(from) <= taxable &&
            (bracket.number(to) >= taxable || bracket.number(to) == 0))
            return evenCents(taxable * bracket.number("SL") / 100 - bracket.number("SSKCS"));
    }
    return 0;
}
