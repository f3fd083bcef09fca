// What each employee has earned on his sales and gives back on returns, and the lines behind it.
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/received.h"
#include "masterdata/lookup/lists.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// The sign is 1 for sales and -1 for returns. Documents hold returns as positive amounts, so it is
// applied here when they are added up or listed.
struct Source {
    QString code, title;
    int sign;
};
const QList<Source> sources = {{"XSD", "销售出库单", 1}, {"XTD", "销售退货单", -1}};

// What a line M earns at the rates of Y.
const QString perUnit = "coalesce(M.SL * Y.TCL_SL, 0)", onAmount = "coalesce(M.JE * Y.TCL_JE, 0) / 100.0",
              onProfit = "coalesce(M.XSML * Y.TCL_LR, 0) / 100.0",
              inAll = perUnit + " + " + onAmount + " + " + onProfit;

// A store numbers its staff by itself: who has the code there may be somebody else.
const QString isOwnStaff =
    QString("(Z.ID_JBD <> '%1' or Z.JBRMC in (select MC from BM_YG where BM = Z.JBRBM union all "
            "select BM from GG_SCBM where TableName = 'BM_YG.' || Z.JBRBM))")
        .arg(otherShift);

// The rates are the employee's or the drug's. With the drugs', those without a rate don't count at all.
QString joinOfRates() {
    // With a TC of 0, which an empty setting also gives, the rates come from the employee. That
    // join is an inner one: lines whose handler isn't found in BM_YG, or isn't this store's own,
    // drop out of the report. Either way the rates are called Y, as the formulas above expect.
    return FormDM->MainConnection->value("select TC from GG_XTBL").toInt() == 0
               ? " join BM_YG Y on Y.BM = Z.JBRBM and " + isOwnStaff
               : withDrugs + " and (Y.TCL_SL > 0 or Y.TCL_JE > 0 or Y.TCL_LR > 0)";
}

// The lines that count, shared by the summary and its analysis so that both cover the same ones.
// Without the right SEE_ALL_TC users get just their own; the code alone wouldn't do, since in
// another store it may belong to somebody else.
Condition earning(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += Condition{"M.ZP <> 'T'", {}};
    if (!hasOtherRight("SEE_ALL_TC"))
        where += Condition{"Z.JBRBM = ? and " + isOwnStaff, {FormDM->UserCode}};
    return where;
}

// --- by employee

QList<GridColumn> staffColumns() {
    return {{.field = "BM", .caption = "员工|编码", .width = 80},
            {.field = "MC", .caption = "员工|名称", .width = 100},
            quantityColumn("SL", "销售|数量"),
            amountColumn("JE", "销售|金额"),
            atCost(amountColumn("LR", "销售|毛利")),
            amountColumn("TC_SL", "数量提成"),
            amountColumn("TC_JE", "金额提成"),
            atCost(amountColumn("TC_LR", "毛利提成")),
            amountColumn("TC_HJ", "提成合计"),
            rankColumn()};
}

// Whole cents are paid: they are rounded before they are added.
void addUpCommissions(const Row& row) {
    // Each part is rounded by itself, so the total matches the parts as printed. Three parts of
    // 1.004 give 1.00 each and 3.00 in all; adding first would give 3.01.
    double all = 0;
    for (const char* part : {"TC_SL", "TC_JE", "TC_LR"}) {
        const double cents = RoundMoney(row.number(part));
        row.set(part, cents);
        all += cents;
    }
    row.set("TC_HJ", snapped(all));
}

// Sums sales and returns into one row per handler, the returns with the sign -1. Rates is the join
// that provides Y, without which the three commission formulas can't be evaluated.
Dataset earnedByStaff(const QString& rates, const ReportRequest& asked) {
    const Sums earned = {{"SL", "M.SL"},     {"JE", "M.JE"},      {"LR", "M.XSML"},
                         {"TC_SL", perUnit}, {"TC_JE", onAmount}, {"TC_LR", onProfit}};
    Dataset rows = emptyRows(staffColumns());
    SumSheet sheet(rows, byHandler);
    for (const Source& source : sources)
        sheet.add({linesOf(source.code) + rates, earning(asked), earned, source.sign});
    // Rounding has to wait until both sources are in, and must be done before the total, which
    // then adds the rounded amounts.
    for (int i = 0; i < rows.count(); ++i)
        addUpCommissions(rows.at(i));
    addTotal(rows, {"TC_SL", "TC_JE", "TC_LR", "TC_HJ"}, "MC", "合  计");
    rankRows(rows, "TC_HJ", "BM");
    return rows;
}

// --- by line

// Of a line it may be less than a cent.
GridColumn commissionColumn(const QString& field, const QString& caption) {
    // Four decimals let small amounts show: 0.5 percent of 0.90 is 0.0045 and would be 0.00 in
    // whole cents.
    return {.field = field, .caption = caption, .width = 70, .decimals = 4};
}

// What was earned fits on the screen; what else there is to know of the drugs stands behind it.
QList<GridColumn> lineColumns() {
    return {{.field = "RQ", .caption = "单据日期", .width = 80},
            {.field = "LX", .caption = "单据类型", .width = 80},
            {.field = "ID", .caption = "单据编号", .width = 128},
            {.field = "YPMC", .width = 150},
            {.field = "SL", .caption = "销售情况|数量", .width = 60, .decimals = FormDM->QtyDecimals},
            {.field = "DJ", .caption = "销售情况|单价", .width = 60},
            {.field = "JE", .caption = "销售情况|金额", .width = 70},
            atCost({.field = "LR", .caption = "销售情况|毛利", .width = 70}),
            rateColumn("TCL_SL", "提成率|数量"),
            rateColumn("TCL_JE", "提成率|金额(%)"),
            rateColumn("TCL_LR", "提成率|毛利(%)"),
            commissionColumn("TCE_SL", "数量提成"),
            commissionColumn("TCE_JE", "金额提成"),
            atCost(commissionColumn("TCE_LR", "毛利提成")),
            commissionColumn("TCE_HJ", "提成合计"),
            {.field = "YPBM"},
            {.field = "YPGG"},
            {.field = "JXMC"},
            {.field = "SCCJ"},
            {.field = "JLDW"}};
}

Dataset noLines() {
    // The types are given because these fields mean something particular here: LX holds a
    // document's title, so it has to be text.
    return emptyRows(lineColumns(),
                     {{"RQ", FieldType::Date}, {"LX", FieldType::Text}, {"ID", FieldType::Text}});
}

// Copies one document line into the list. Zeros are left out, so their cells stay empty.
void addLine(Dataset& rows, const Source& source, const RowView& line) {
    const Row row = rows.append();
    row.copyFrom(line, {"ID", "YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"});
    row.set("RQ", line.date("RQ"));
    row.set("LX", source.title);
    // Price and rates keep their sign on a return; only what is counted or earned turns negative.
    // Two pieces returned at 10 show as SL -2, DJ 10 and JE -20.
    for (const char* field : {"DJ", "TCL_SL", "TCL_JE", "TCL_LR"})
        if (line.number(field) != 0)
            row.set(field, line.number(field));
    for (const char* field : {"SL", "JE", "LR", "TCE_SL", "TCE_JE", "TCE_LR", "TCE_HJ"})
        if (line.number(field) != 0)
            row.set(field, source.sign * line.number(field));
}

// Lists the lines behind one row of the summary. It uses the same condition and the same join of
// rates, but doesn't round, so its sums may differ from the summary by cents.
Dataset earnedByLine(const ReportRequest& asked, const CodeName& employee) {
    // A code may stand for several people, so the name is checked too. If the code has this name
    // in BM_YG, isNameOf() decides which names belong to it; otherwise the documents must bear
    // exactly the name of the row.
    Condition where = earning(asked);
    where += Condition{"Z.JBRBM = ?", {employee.code}};
    where += LookupName("BM_YG", employee.code) == employee.name ? isNameOf("Z.JBRMC", employee.code)
                                                                 : Condition{"Z.JBRMC = ?", {employee.name}};
    Dataset rows = noLines();
    for (const Source& source : sources) {
        // The amounts are worked out by the same formulas as in the summary, here per line. The
        // aliases are the names that addLine() reads.
        const Dataset lines = FormDM->MainConnection->selectMany(
            QString("select Z.ID, Z.RQ, M.YPBM, M.YPMC, M.YPGG, M.JXMC, M.SCCJ, M.JLDW, M.SL, M.DJ, M.JE, "
                    "M.XSML as LR, Y.TCL_SL, Y.TCL_JE, Y.TCL_LR, %1 as TCE_SL, %2 as TCE_JE, %3 as TCE_LR, "
                    "%4 as TCE_HJ from %5 where ")
                    .arg(perUnit, onAmount, onProfit, inAll, linesOf(source.code) + joinOfRates()) +
                where.sql + " order by Z.ID, M.XH",
            where.values);
        for (int i = 0; i < lines.count(); ++i)
            addLine(rows, source, lines.at(i));
    }
    const Row total = addTotal(rows, {"TCE_SL", "TCE_JE", "TCE_LR", "TCE_HJ"}, "LX", "合计");
    // addLine() left out a commission of zero; here it gets a visible 0, so that a line which
    // earned nothing can be told from one not worked out. The total row is left as it is.
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); row != total && row.isEmpty("TCE_HJ"))
            row.set("TCE_HJ", 0);
    // Sales and returns were read one kind after the other; this brings them together by date.
    rows.sort("RQ");
    return rows;
}

// Asks nothing: it is bound to the employee and to the request passed in, and ignores the one that
// the form hands it. The header names the department only if one was asked for, and serves on
// screen as well as in print.
ReportDefinition analysisOf(const CodeName& employee, const ReportRequest& asked) {
    const PeriodTexts period = periodTexts(asked.period, false);
    const QString department = asked.limit("BMBM"),
                  header = "日期范围:" + period.from + "至" + period.to +
                           (department.isEmpty() ? QString() : "　部门：" + department) + "　员工：" +
                           employee.name;
    return {.name = "TFormCX_TCFX",
            .caption = "提成分析",
            .asksNothing = true,
            .columns = lineColumns(),
            .rows = [=](const ReportRequest&) { return earnedByLine(asked, employee); },
            .firstRows = noLines,
            .frozenColumns = 4,
            .legend = header,
            .header = [header](const ReportRequest&) { return header; }};
}

// For the dates that the boxes have now, and the department that the rows are of.
void analyse(ReportForm& form) {
    // Without a current row, or on the total row, which has no BM, there is nobody to analyse.
    const RowView row = form.rows().current();
    if (!row || row.isEmpty("BM"))
        return;
    // A copy, so the request of the summary stays as it was when its period is replaced.
    ReportRequest asked = form.asked();
    asked.period = form.request().period;
    showReport(&form, analysisOf({row.text("BM"), row.text("MC")}, asked))->run();
}

} // namespace

// The join of rates is built anew on each run, so a change of the TC setting counts from the next
// run on. The button and a double click lead to the same analysis.
ReportDefinition staffCommissions() {
    return {.name = "TFormXS107",
            .caption = "员工提成明细表",
            .period = "今天",
            .filters = {{departmentFilter()}},
            .columns = staffColumns(),
            .rows = [](const ReportRequest& asked) { return earnedByStaff(joinOfRates(), asked); },
            .commands = {{"BitBtn_FX", "view-list-text", "提成分析[&F]", analyse}},
            .activated = [](ReportForm& form, const RowView&) { analyse(form); },
            .footer = "制表日期:"};
}
