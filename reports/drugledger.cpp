/*
 * Lists the movements of one drug with a running balance of quantity and amount. The rows come
 * from a single walk over the movements, which adds each to one of two sums, in or out, and writes
 * the balance from both. That works only if movementsOf() delivers them in order of time, from the
 * beginning and not just from the start of the period. Another report can open the ledger for a
 * drug of its own and pass on the places it was limited to.
 */
#include "reports/drugledger.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/windows.h"
#include "reports/stockmovements.h"
#include "reports/sumsheet.h"

namespace {

// The names of the fields are fixed by setSide(), which puts SL, DJ and JE behind RK or CK.
QList<GridColumn> ledgerColumns() {
    const int quantity = FormDM->QtyDecimals, price = FormDM->PriceDecimals;
    return {{.field = "RQ", .caption = "单据日期", .width = 95},
            {.field = "LX", .caption = "单据类型", .width = 90},
            {.field = "ID", .caption = "单据编号", .width = 140},
            {.field = "ZY", .caption = "摘要", .width = 150},
            {.field = "SCPH", .caption = "生产批号", .width = 85},
            {.field = "RKSL", .caption = "增加|数量", .width = 70, .decimals = quantity},
            {.field = "RKDJ", .caption = "增加|单价", .width = 65, .decimals = price},
            {.field = "RKJE", .caption = "增加|金额", .width = 85},
            {.field = "CKSL", .caption = "减少|数量", .width = 70, .decimals = quantity},
            {.field = "CKDJ", .caption = "减少|单价", .width = 65, .decimals = price},
            {.field = "CKJE", .caption = "减少|金额", .width = 85},
            {.field = "JCSL", .caption = "结存|数量", .width = 70, .decimals = quantity},
            {.field = "CBJJ", .caption = "结存|均价", .width = 65, .decimals = price},
            {.field = "JCJE", .caption = "结存|金额", .width = 85},
            {.field = "JBRMC", .caption = "经办人", .width = 70}};
}

// Used before the first run and as the start of each run, so both have the same fields. RQ is
// typed as a date because ledgerRows() stores a QDate.
Dataset emptyLedger() {
    return emptyRows(ledgerColumns(),
                     {{"RQ", FieldType::Date}, {"LX", FieldType::Text}, {"ID", FieldType::Text}});
}

struct Sum {
    double quantity = 0, amount = 0;

    double average() const {
        // The limit also keeps out a zero or negative quantity, for which no average is given.
        // With four price decimals, 10 over a quantity of 3 gives 3.3333.
        return quantity > 0.0001 ? RoundDecimals(FormDM->PriceDecimals, amount / quantity) : 0;
    }
};

// Leaves the cell empty for anything that rounds to zero at four decimals, such as 0.00003. A
// value that passes is stored unrounded.
void setUnlessZero(const Row& row, const QString& field, double value) {
    if (RoundDecimals(4, value) != 0)
        row.set(field, value);
}

void setSide(const Row& row, const QString& side, const Sum& sum, double price) {
    setUnlessZero(row, side + "SL", sum.quantity);
    setUnlessZero(row, side + "DJ", price);
    setUnlessZero(row, side + "JE", sum.amount);
}

void setBalance(const Row& row, const Sum& in, const Sum& out) {
    // Rounding removes what binary fractions leave behind: 0.1 + 0.2 - 0.3 is not quite 0 and
    // would otherwise count as a remainder. Example: in 10 for 50, out 4 for 20 leaves 6 for 30,
    // with an average of 5.
    const Sum left{RoundDecimals(4, in.quantity - out.quantity), RoundDecimals(4, in.amount - out.amount)};
    setUnlessZero(row, "JCSL", left.quantity);
    setUnlessZero(row, "CBJJ", left.average());
    setUnlessZero(row, "JCJE", left.amount);
}

// Runs before any movement is read. A drug that does not exist and one this user may not see get
// the same answer.
void requireVisible(const QString& drug) {
    Condition where{"BM = ?", {drug}};
    where += visibleDrugs("BJ");
    if (!FormDM->MainConnection->value("select 1 from BM_YP where " + where.sql, where.values).isValid())
        throw Failure("无符合条件的药品！");
}

// What moved before the period has no row, but is part of every balance and of the totals.
Dataset ledgerRows(const ReportRequest& asked) {
    requireVisible(asked.value("YPBM"));
    Dataset rows = emptyLedger();
    Sum in, out;
    for (const Movement& moved : movementsOf(asked)) {
        // The sum is updated before the date is tested. With 10 received before the period and 3
        // issued in it, the first row shows a balance of 7.
        Sum& side = moved.increases ? in : out;
        side.quantity += moved.quantity;
        side.amount += moved.amount;
        const QDate day = QDate::fromString(moved.moment.left(10), Qt::ISODate);
        // Only the start of the period is tested here, so its end has to be respected by
        // movementsOf().
        if (day < asked.period.from)
            continue;
        const Row row = rows.append();
        row.set("RQ", day);
        row.set("LX", moved.kind);
        row.set("ID", moved.number);
        row.set("ZY", moved.summary);
        row.set("SCPH", moved.batch);
        row.set("JBRMC", moved.handler);
        setSide(row, moved.increases ? "RK" : "CK", {moved.quantity, moved.amount}, moved.price);
        setBalance(row, in, out);
    }
    // No fields are passed for summing, because adding up the rows would miss what moved before
    // the period. The figures are set from the running sums instead, with averages as prices.
    const Row total = addTotal(rows, {}, "LX", "合  计");
    total.set("RQ", asked.period.to);
    setSide(total, "RK", in, in.average());
    setSide(total, "CK", out, out.average());
    setBalance(total, in, out);
    return rows;
}

// The choices depend on the drug, so they are fetched for the one chosen in YPBM, with "%" for all
// batches in front.
ReportFilter batchFilter() {
    ReportFilter filter = textFilter("SCPH", "生产批号：", {});
    filter.follows = "YPBM";
    filter.choices = [](const QString& drug) {
        QList<Choice> choices = {{"%", "全部"}};
        for (const QString& batch : movedBatches(drug))
            choices << Choice{batch, batch};
        return choices;
    };
    return filter;
}

} // namespace

ReportDefinition drugLedger() {
    return {.name = "TFormCX_TZ",
            .caption = "药品进销存台帐",
            .period = "本月",
            .filters = {{departmentFilter(false), storehouseFilter()}, {drugFilter(), batchFilter()}},
            .needs = "YPBM",
            .columns = ledgerColumns(),
            .rows = ledgerRows,
            .firstRows = emptyLedger,
            .costColumns = "[RKDJ][RKJE][CKDJ][CKJE][JCJE]",
            .hint = "双击－打开单据",
            .activated =
                [](ReportForm& form, const RowView& row) {
                    // The total has no number and so opens nothing.
                    if (!row.text("ID").isEmpty())
                        OpenDocumentByKind(&form, row.text("LX"), row.text("ID"));
                },
            .header =
                [](const ReportRequest& asked) {
                    return QString("药品编码：%1  药品名称：%2  日期:%3至%4")
                        .arg(asked.value("YPBM"), asked.names.value("YPBM"),
                             asked.period.from.toString(Qt::ISODate), asked.period.to.toString(Qt::ISODate));
                },
            .landscape = true,
            .paper = paperA3,
            .titleAlign = titleCentred};
}

void showDrugLedger(ReportForm& caller, const QString& drug, const QString& name) {
    // A non-empty answer is the reason for refusing. It is not shown here: the call simply does
    // nothing.
    if (!menuRefusal("KC_TZ", "药品进销存台帐").isEmpty())
        return;
    ReportForm* ledger = showReport(&caller, drugLedger());
    // Only places that the caller's last run was limited to are handed over. For the others the
    // ledger keeps its own presets.
    for (const QString place : {"BMBM", "CKBM"})
        if (caller.asked().isLimited(place))
            ledger->ask(place, caller.asked().value(place));
    ledger->ask("YPBM", drug, name);
    // Comes last, since the ledger needs its drug and the places have to be set before the rows
    // are read.
    ledger->run();
}
