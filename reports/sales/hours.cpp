// One day's sales and returns, hour by hour.
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

QList<GridColumn> columns() {
    return {{.field = "SDBM", .visible = false},
            {.field = "YYSD", .caption = "营业时段", .width = 80},
            quantityColumn("XSSL", "销售|数量"),
            amountColumn("XSJE", "销售|金额"),
            quantityColumn("THSL", "退货|数量"),
            amountColumn("THJE", "退货|金额"),
            quantityColumn("SXSL", "实际销售|数量"),
            amountColumn("SXJE", "实际销售|金额"),
            amountColumn("XSCB", "实际销售|成本"),
            amountColumn("XSML", "实际销售|毛利"),
            atCost(rateColumn("XSMLL", "实际销售|毛利率(%)")),
            rankColumn()};
}

// Both are text: SDBM holds hours such as 09, and YYSD takes either an hour's label or 合计.
Dataset noHours() {
    return emptyRows(columns(), {{"SDBM", FieldType::Text}, {"YYSD", FieldType::Text}});
}

DocumentSums byHour(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    where += withAllBelow(asked, "LB", "Y.LB");
    // Only the category condition reads the drug table, so it is joined just when a category was
    // asked for.
    const QString drugs = asked.isLimited("LB") ? withDrugs : QString();
    // The sales pass adds these and the returns pass takes them off, while XSSL, XSJE, THSL and
    // THJE keep each side by itself. Sales of 10 and returns of 3 show as 10, 3 and SXSL 7.
    const Sums net = {{"SXSL", "M.SL"}, {"SXJE", "M.JE"}, {"XSCB", "M.XSCB"}, {"XSML", "M.XSML"}};
    // 2024-05-03 14:25:00 gives 14. A value with the date alone has 10 characters, and the added '
    // 00' then supplies the hour 00 at positions 12 and 13.
    return {.key = {"SDBM", "substr(cast(Z.RQ as text) || ' 00', 12, 2)"},
            .passes = {{linesOf("XSD") + drugs, where, Sums{{"XSSL", "M.SL"}, {"XSJE", "M.JE"}} + net},
                       {.tables = linesOf("XTD") + drugs,
                        .where = where,
                        .sums = {{"THSL", "M.SL"}, {"THJE", "M.JE"}},
                        .takenOff = net}},
            .totalField = "YYSD",
            .totalName = "合计",
            .ratios = {{"XSMLL", "XSML", "SXJE"}}};
}

Dataset hours(const ReportRequest& asked) {
    Dataset rows = sumDocuments(noHours(), byHour(asked));
    // Runs after the summing, so the total row is there too. Its SDBM is empty, and skipping it
    // keeps 合计 in YYSD. Other rows get a label: 14 becomes 14点, and 09 becomes 9 with a space
    // before 点.
    for (int i = 0; i < rows.count(); ++i)
        if (const Row row = rows.at(i); !row.isEmpty("SDBM"))
            row.set("YYSD", QString::number(row.text("SDBM").toInt()).leftJustified(2) + "点");
    return rows;
}

} // namespace

ReportDefinition salesByHour() {
    return {.name = "TFormXS108",
            .caption = "销售开单日报表",
            .printCode = "XS108",
            .closingDate = "日期范围：",
            .filters = {{departmentFilter(), drugCategoryFilter()}},
            .columns = columns(),
            .rows = hours,
            .firstRows = noHours,
            .rankings = {{"SXSL", "销售数量排行榜"},
                         {"SXJE", "销售金额排行榜"},
                         {"XSML", "销售毛利排行榜"},
                         {"XSMLL", "销售毛利率排行榜"},
                         {"SDBM", "不使用排行榜功能"}},
            .chart = ReportChart{"销售开单情况", "SXJE", "YYSD"},
            .periodCaption = "开单日期:",
            .periodWithTimes = true,
            .variables = [](const ReportForm& form) {
                return QVariantMap{{"开单日期", periodTexts(form.asked().period, true).from}};
            }};
}
