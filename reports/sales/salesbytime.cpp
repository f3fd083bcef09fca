/*
 * Builds two reports that group sales and returns by time: one day by the hour, and a period by
 * the day with its customers. Both start from an empty typed sheet, add a pass for sales and one
 * for returns into rows keyed by a piece of the document's RQ, then add a total row and the
 * ratios. That order matters, because the total row's ratios must be worked out from the summed
 * figures.
 */
#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

#include <cmath>

namespace {

QList<GridColumn> hourColumns() {
    const int quantity = FormDM->QtyDecimals;
    return {{.field = "SDBM", .visible = false},
            {.field = "YYSD", .caption = "营业时段", .width = 80},
            {.field = "XSSL", .caption = "销售|数量", .decimals = quantity},
            {.field = "XSJE", .caption = "销售|金额"},
            {.field = "THSL", .caption = "退货|数量", .decimals = quantity},
            {.field = "THJE", .caption = "退货|金额"},
            {.field = "SXSL", .caption = "实际销售|数量", .decimals = quantity},
            {.field = "SXJE", .caption = "实际销售|金额"},
            {.field = "XSCB", .caption = "实际销售|成本"},
            {.field = "XSML", .caption = "实际销售|毛利"},
            {.field = "XSMLL", .caption = "实际销售|毛利率(%)", .decimals = 2},
            {.field = "IsMC", .caption = "名次", .width = 50}};
}

Dataset noHours() {
    return typedRows(hourColumns(), {{"SDBM", FieldType::Text}, {"YYSD", FieldType::Text}});
}

Dataset hoursOfDay(ReportRequest asked) {
    // Both ends are set to the closing date, so the report covers one day. The request is taken by
    // value to leave the caller's period alone.
    asked.period.from = asked.period.to;
    Condition where = auditedIn(asked);
    where += withAllBelow(asked, "LB", "Y.LB");
    const QString drugs = " join BM_YP Y on Y.BM = M.YPBM";
    // Two characters from position 12 are the hour: 2024-05-03 09:15:00 gives 09. Where RQ holds
    // only a date, the added ' 00' puts it under hour 00.
    const QString hour = "substr(cast(Z.RQ as text) || ' 00', 12, 2)";
    Dataset rows = noHours();
    SumSheet sheet(rows, "SDBM");
    sheet.add(hour, {linesOf("XSD") + drugs,
                     where,
                     {{"XSSL", "M.SL"}, {"XSJE", "M.JE"}, {"XSCB", "M.XSCB"}, {"XSML", "M.XSML"}}});
    // Returns have their own quantity and amount columns and so are added as positive figures.
    // Cost and profit share one column with sales, hence the minus: cost 60 sold and 10 returned
    // leaves XSCB 50.
    sheet.add(hour, {linesOf("XTD") + drugs,
                     where,
                     {{"THSL", "M.SL"}, {"THJE", "M.JE"}, {"XSCB", "-M.XSCB"}, {"XSML", "-M.XSML"}}});
    // Has to run before addTotal: the net columns must be filled to be added up, and the total row
    // has no hour to turn into a label.
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = rows.at(i);
        row.set("YYSD", QString::number(row.text("SDBM").toInt()).leftJustified(2) + "点");
        row.set("SXSL", row.number("XSSL") - row.number("THSL"));
        row.set("SXJE", row.number("XSJE") - row.number("THJE"));
    }
    addTotal(rows, {"XSSL", "XSJE", "THSL", "THJE", "SXSL", "SXJE", "XSCB", "XSML"}, "YYSD", "合计");
    // An hour with more returned than sold has no positive SXJE and keeps its margin unset.
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); row.number("SXJE") > 0)
            row.set("XSMLL", percentage(row.number("XSML"), row.number("SXJE")));
    return rows;
}

QString dayOf(const ReportRequest& asked) {
    return asked.period.to.toString(Qt::ISODate) + " 00:00:00";
}

QList<GridColumn> flowColumns() {
    return {{.field = "XSRQ", .caption = "销售日期", .width = 100},
            {.field = "ZJE", .caption = "总金额"},
            {.field = "ZCB", .caption = "总成本"},
            {.field = "KL", .caption = "客流(人次)", .decimals = 0},
            {.field = "KDJ", .caption = "客单价(元/人次)", .width = 120, .decimals = 2},
            {.field = "HYJE", .caption = "会员金额"},
            {.field = "HYKL", .caption = "会员客流(人次)", .width = 120, .decimals = 0},
            {.field = "HYKDJ", .caption = "会员客单价(元/人次)", .width = 150, .decimals = 2},
            {.field = "HYXFZB", .caption = "会员消费占比(%)", .width = 130, .decimals = 2},
            {.field = "MLL", .caption = "毛利率(%)", .decimals = 2},
            {.field = "MLE", .caption = "毛利额"}};
}

Dataset noDays() {
    return typedRows(flowColumns(), {{"XSRQ", FieldType::Text}});
}

// Rounds to two decimals by way of floor(x * 100 + 0.5) / 100: a ZJE of 100 over a KL of 3 gives
// 33.333, then 3333, then 33.33. The field stays unset where the whole is zero or negative, and
// where the result rounds to 0.
void setRatio(const Row& row, const QString& field, const QString& part, const QString& whole, int times) {
    if (row.number(whole) <= 0)
        return;
    if (const double ratio = std::floor(row.number(part) / row.number(whole) * times * 100 + 0.5) / 100;
        ratio != 0)
        row.set(field, ratio);
}

// A document is a customer; a return takes one off.
Dataset customersByDay(const ReportRequest& asked) {
    Dataset rows = noDays();
    SumSheet sheet(rows, "XSRQ");
    // The sign applies to all six sums, so a return lowers KL by one along with its amounts.
    for (const auto& [kind, sign] : {std::pair("XSD", 1), std::pair("XTD", -1)})
        sheet.add("substr(cast(Z.RQ as text), 1, 10)",
                  {QString(kind) + "_ZB Z left join BM_WLDW W on W.BM = Z.DWBM and W.DWLX = 3",
                   auditedIn(asked),
                   {{"ZJE", "Z.ZJE"},
                    {"ZCB", "Z.ZCB"},
                    {"MLE", "Z.ZML"},
                    {"KL", "1"},
                    {"HYJE", "case when W.BM is null then 0 else Z.ZJE end"},
                    {"HYKL", "case when W.BM is null then 0 else 1 end"}},
                   sign});
    addTotal(rows, {"ZJE", "ZCB", "KL", "HYJE", "HYKL", "MLE"}, "XSRQ", "合计");
    // Comes after the total so that its average is total amount over total customers: days of 300
    // with 10 customers and 100 with 2 give 400 / 12 = 33.33, not the mean of 30 and 50.
    for (int i = 0; i < rows.count(); ++i) {
        setRatio(rows.at(i), "KDJ", "ZJE", "KL", 1);
        setRatio(rows.at(i), "HYKDJ", "HYJE", "HYKL", 1);
        setRatio(rows.at(i), "MLL", "MLE", "ZJE", 100);
        setRatio(rows.at(i), "HYXFZB", "HYJE", "ZJE", 100);
    }
    // A day with returns only gets its row from the second pass, so the days may not be in order
    // yet. Year-first text sorts as dates do.
    rows.sort("XSRQ");
    return rows;
}

const QStringList flowExplained = {
    "1、总金额指某一部门在某天、某月、某季度、某年度内销售商品的金额合计（减去销售退货总金额）。",
    "2、客流指某一部门在某天、某月、某季度、某年度内销售商品时销售开单单数合计（减去销售退货单单数）。",
    "3、客单价=总金额/客流。",
    "4、会员金额指指某一部门在某天、某月、某季度、某年度内VIP会员购买商品的金额合计（减去会员退货总金额）。",
    "5、会员客流指某一部门在某天、某月、某季度、某年度内会员购买商品时销售开单单数合计（减去会员退货单单数）"
    "。",
    "6、会员客单价=会员金额/会员客流。",
    "7、会员消费占比=会员金额/总金额。"};

} // namespace

ReportDefinition salesByHour() {
    return {.name = "TFormXS108",
            .caption = "销售开单日报表",
            .printCode = "XS108",
            .closingDate = "日期范围：",
            .filters = {{departmentFilter(), drugCategoryFilter()}},
            .columns = hourColumns(),
            .rows = hoursOfDay,
            .firstRows = noHours,
            .rankings = {{"SXSL", "销售数量排行榜"},
                         {"SXJE", "销售金额排行榜"},
                         {"XSML", "销售毛利排行榜"},
                         {"XSMLL", "销售毛利率排行榜"},
                         {"SDBM", "不使用排行榜功能"}},
            .chart = ReportChart{"销售开单情况", "SXJE", "YYSD"},
            .header = [](const ReportRequest& asked) { return "开单日期:" + dayOf(asked); },
            .variables =
                [](const ReportForm& form) {
                    return QVariantMap{{"开单日期", dayOf(form.asked())}};
                }};
}

// costColumns lists field names in brackets, so renaming one in flowColumns means renaming it
// here.
ReportDefinition customerFlow() {
    return {.name = "TFormXS110",
            .caption = "销售客流分析表",
            .printCode = "XS110",
            .period = "本月",
            .filters = {{departmentFilter()}},
            .columns = flowColumns(),
            .rows = customersByDay,
            .firstRows = noDays,
            .costColumns = "[ZCB][MLL][MLE]",
            .legend = flowExplained.join('\n'),
            .periodCaption = "开单日期:",
            .periodWithTimes = true};
}
