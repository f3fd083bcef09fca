#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

struct Source {
    QString code, title;
    int sign;
};
const QList<Source> sources = {{"XSD", "销售出库单", 1}, {"XTD", "销售退货单", -1}};

// What a line M earns at the rates of Y.
const QString perUnit = "M.SL * coalesce(Y.TCL_SL, 0)", onAmount = "M.JE * coalesce(Y.TCL_JE, 0) / 100.0",
              onProfit = "coalesce(M.XSML, 0) * coalesce(Y.TCL_LR, 0) / 100.0",
              inAll = perUnit + " + " + onAmount + " + " + onProfit;

QString ratedLines(const Source& source) {
    const bool ofDrugs = FormDM->DefaultIni.integer("Public", "TC", 0) != 0;
    return linesOf(source.code) +
           (ofDrugs ? " join BM_YP Y on Y.BM = M.YPBM and (Y.TCL_SL > 0 or Y.TCL_JE > 0 or Y.TCL_LR > 0)"
                    : " join BM_YG Y on Y.BM = Z.JBRBM");
}

Condition earning(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += Condition{"coalesce(M.ZP, 'F') <> 'T'", {}};
    if (!hasOtherRight("SEE_ALL_TC"))
        where += Condition{"Z.JBRBM = ?", {FormDM->UserCode}};
    return where;
}

QList<GridColumn> staffColumns() {
    return {{.field = "BM", .caption = "员工|编码", .width = 80},
            {.field = "MC", .caption = "员工|名称", .width = 100},
            {.field = "SL", .caption = "销售|数量"},
            {.field = "JE", .caption = "销售|金额"},
            {.field = "LR", .caption = "销售|毛利"},
            {.field = "TC_SL", .caption = "数量提成", .decimals = 2},
            {.field = "TC_JE", .caption = "金额提成", .decimals = 2},
            {.field = "TC_LR", .caption = "毛利提成", .decimals = 2},
            {.field = "TC_HJ", .caption = "提成合计", .decimals = 2},
            {.field = "IsMC", .caption = "名次", .width = 50}};
}

Dataset earnedByStaff(const ReportRequest& asked) {
    Dataset rows = emptyRows(staffColumns());
    SumSheet sheet(rows, "BM");
    for (const Source& source : sources)
        sheet.add("Z.JBRBM", {ratedLines(source),
                              earning(asked),
                              {{"SL", "M.SL"},
                               {"JE", "M.JE"},
                               {"LR", "M.XSML"},
                               {"TC_SL", perUnit},
                               {"TC_JE", onAmount},
                               {"TC_LR", onProfit},
                               {"TC_HJ", inAll}},
                              source.sign});
    for (int i = 0; i < rows.count(); ++i)
        rows.at(i).set("MC", FormDM->MainConnection->value("select MC from BM_YG where BM = ?",
                                                           {rows.at(i).text("BM")}));
    addTotal(rows, {"TC_SL", "TC_JE", "TC_LR", "TC_HJ"}, "MC", "合  计");
    rankRows(rows, "TC_HJ", "BM");
    return rows;
}

QList<GridColumn> lineColumns() {
    return QList<GridColumn>{{.field = "RQ", .caption = "单据日期", .width = 95},
                             {.field = "LX", .caption = "单据类型", .width = 90},
                             {.field = "ID", .caption = "单据编号", .width = 140}} +
           drugsWith({{.field = "SL", .caption = "销售情况|数量"},
                      {.field = "DJ", .caption = "销售情况|单价"},
                      {.field = "JE", .caption = "销售情况|金额"},
                      {.field = "LR", .caption = "销售情况|毛利"},
                      {.field = "TCL_SL", .caption = "提成率|数量"},
                      {.field = "TCL_JE", .caption = "提成率|金额(%)"},
                      {.field = "TCL_LR", .caption = "提成率|毛利(%)"},
                      {.field = "TCE_SL", .caption = "数量提成", .decimals = 2},
                      {.field = "TCE_JE", .caption = "金额提成", .decimals = 2},
                      {.field = "TCE_LR", .caption = "毛利提成", .decimals = 2},
                      {.field = "TCE_HJ", .caption = "提成合计", .decimals = 2}});
}

Dataset noLines() {
    return typedRows(lineColumns(),
                     {{"RQ", FieldType::Date}, {"LX", FieldType::Text}, {"ID", FieldType::Text}});
}

Dataset earnedByLine(const ReportRequest& asked, const QString& employee) {
    Condition where = earning(asked);
    where += Condition{"Z.JBRBM = ?", {employee}};
    Dataset rows = noLines();
    for (const Source& source : sources) {
        const Dataset lines = FormDM->MainConnection->selectMany(
            QString("select Z.ID, Z.RQ, M.YPBM, M.YPMC, M.YPGG, M.JXMC, M.SCCJ, M.JLDW, M.SL, M.DJ, M.JE, "
                    "M.XSML as LR, Y.TCL_SL, Y.TCL_JE, Y.TCL_LR, %1 as TCE_SL, %2 as TCE_JE, %3 as TCE_LR, "
                    "%4 as TCE_HJ from %5 where ")
                    .arg(perUnit, onAmount, onProfit, inAll, ratedLines(source)) +
                where.sql + " order by Z.ID, M.XH",
            where.values);
        for (int i = 0; i < lines.count(); ++i) {
            const RowView line = lines.at(i);
            const Row row = rows.append();
            row.copyFrom(line, {"ID", "YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "JLDW", "DJ", "TCL_SL",
                                "TCL_JE", "TCL_LR"});
            row.set("RQ", line.date("RQ"));
            row.set("LX", source.title);
            for (const QString field : {"SL", "JE", "LR", "TCE_SL", "TCE_JE", "TCE_LR", "TCE_HJ"})
                row.set(field, source.sign * line.number(field));
        }
    }
    addTotal(rows, {"TCE_SL", "TCE_JE", "TCE_LR", "TCE_HJ"}, "LX", "合计");
    rows.sort("RQ");
    return rows;
}

void analyse(ReportForm& form) {
    const RowView row = form.rows().current();
    if (!row || row.text("BM").isEmpty())
        return;
    ReportRequest asked = form.asked();
    asked.period = form.request().period;
    showReport(&form, {.name = "TFormCX_TCFX",
                       .caption = "提成分析",
                       .columns = lineColumns(),
                       .rows = [asked, employee = row.text("BM")](
                                   const ReportRequest&) { return earnedByLine(asked, employee); },
                       .firstRows = noLines,
                       .costColumns = "[LR][TCE_LR]",
                       .header =
                           [period = asked.period, name = row.text("MC")](const ReportRequest&) {
                               return name + "  " + period.from.toString(Qt::ISODate) + "至" +
                                      period.to.toString(Qt::ISODate);
                           }})
        ->run();
}

} // namespace

ReportDefinition staffCommissions() {
    return {.name = "TFormXS107",
            .caption = "员工提成明细表",
            .period = "今天",
            .filters = {{departmentFilter()}},
            .columns = staffColumns(),
            .rows = earnedByStaff,
            .costColumns = "[LR][TC_LR]",
            .commands = {{"BitBtn_FX", "view-list-text", "提成分析[&F]", analyse}},
            .activated = [](ReportForm& form, const RowView&) { analyse(form); },
            .footer = "制表日期:"};
}
