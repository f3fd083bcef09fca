/*
 * Defines the reports on purchase and sales documents. documentReport() turns a short description
 * of documents, groupings and columns into a ReportDefinition, named() gives it its names, and the
 * function then adds a chart, rankings or a filter where the report has them. Purchase reports
 * pass through purchaseReport(), which ties their amounts to a right. Charts, rankings and that
 * right refer to columns by the text of their field, so a renamed field must be followed up there
 * too.
 */
#include "reports/documentreports.h"

#include "masterdata/lookup/lists.h"
#include "reports/issuesandreturns.h"

namespace {

using Columns = QList<SumColumn>;
constexpr auto issues = SumColumn::Issues, returns = SumColumn::Returns, net = SumColumn::Net;

// Quantity and amounts of orders, and how far they have been fulfilled.
Columns orderColumns(const QString& done, const QString& doneName, const QString& open,
                     const QString& openName) {
    // Order reports name no returns, so all six columns are of the issues kind. done and open
    // serve both as the column's field and as its source, so the order rows need columns of just
    // these names.
    return {{"DHSL", "订货|数量", issues, {"SL"}}, {"DHJE", "订货|金额", issues, {"JE"}},
            {"DHSE", "订货|税额", issues, {"SE"}}, {"DHHJ", "订货|合计", issues, {"HJ"}},
            {done, doneName, issues, {done}},      {open, openName, issues, {open}}};
}
const Columns purchaseOrders = orderColumns("YDSL", "已到货数量", "WDSL", "未到货数量");
const Columns salesOrders = orderColumns("YFSL", "已发货数量", "WFSL", "未发货数量");

// The net total is taken from JE and SE, whereas the totals of issues and of returns come from HJ.
const Columns purchases = {
    {"RKJE", "采购入库|金额", issues, {"JE"}},    {"RKSE", "采购入库|税额", issues, {"SE"}},
    {"RKHJ", "采购入库|合计", issues, {"HJ"}},    {"THJE", "采购退货|金额", returns, {"JE"}},
    {"THSE", "采购退货|税额", returns, {"SE"}},   {"THHJ", "采购退货|合计", returns, {"HJ"}},
    {"SRJE", "实际入库|金额", net, {"JE"}},       {"SRSE", "实际入库|税额", net, {"SE"}},
    {"SRHJ", "实际入库|合计", net, {"JE", "SE"}},
};
// Of these only RKJE, THJE and SRJE end as purchaseReport() looks for; the quantities don't get
// its right.
const Columns purchasesByDrug = {
    {"RKSL", "入库|数量", issues, {"SL"}},  {"RKJE", "入库|金额", issues, {"JE"}},
    {"THSL", "退货|数量", returns, {"SL"}}, {"THJE", "退货|金额", returns, {"JE"}},
    {"SRSL", "实际入库|数量", net, {"SL"}}, {"SRJE", "实际入库|金额", net, {"JE"}},
};
const Columns sales = {
    {"XSJE", "销售出库|金额", issues, {"JE"}},    {"XSSE", "销售出库|税额", issues, {"SE"}},
    {"XSHJ", "销售出库|合计", issues, {"HJ"}},    {"THJE", "销售退货|金额", returns, {"JE"}},
    {"THSE", "销售退货|税额", returns, {"SE"}},   {"THHJ", "销售退货|合计", returns, {"HJ"}},
    {"SXJE", "实际销售|金额", net, {"JE"}},       {"SXSE", "实际销售|税额", net, {"SE"}},
    {"SXHJ", "实际销售|合计", net, {"JE", "SE"}}, {"XSCB", "实际销售|成本", net, {"XSCB"}},
    {"XSML", "实际销售|毛利", net, {"XSML"}},
};
const Columns salesByDrug = {
    {"XSSL", "销售|数量", issues, {"SL"}},    {"XSJE", "销售|金额", issues, {"JE"}},
    {"THSL", "退货|数量", returns, {"SL"}},   {"THJE", "退货|金额", returns, {"JE"}},
    {"SXSL", "实际销售|数量", net, {"SL"}},   {"SXJE", "实际销售|金额", net, {"JE"}},
    {"XSCB", "实际销售|成本", net, {"XSCB"}}, {"XSML", "实际销售|毛利", net, {"XSML"}},
};

// Filled by position, and all are strings, so two in the wrong order would still compile. A report
// that gives no printCode keeps an empty one.
struct Names {
    QString name, caption;
    QString conditionList;
    QString printCode = {};
    QString periodCaption = "日期范围:";
};

// Sets all five, also those left at their defaults, so what the report had there before is lost.
ReportDefinition named(ReportDefinition report, const Names& names) {
    report.name = names.name;
    report.caption = names.caption;
    report.conditionList = names.conditionList;
    report.printCode = names.printCode;
    report.periodCaption = names.periodCaption;
    return report;
}

void nameGroupingInTitle(ReportDefinition& report) {
    // The caption is copied at this moment, so named() has to come first. The grouping is read at
    // each call: with "部门" the purchase summary is titled "采购开单汇总表-部门".
    report.title = [caption = report.caption](const ReportRequest& asked) {
        return caption + "-" + asked.value("Grouping");
    };
}

// Its amounts tell the price of a drug, those of a summary with a condition for it.
ReportDefinition purchaseReport(const IssuesAndReturns& is, const Names& names) {
    // Fits only the end of a field: DHJE, DHSE and DHHJ get the right, DHSL and YDSL don't.
    static const QRegularExpression amount("(JE|SE|HJ)$");
    ReportDefinition report = named(documentReport(is), names);
    for (GridColumn& column : report.columns)
        if (column.field.contains(amount))
            column.right = "SEE_CB";
    return report;
}

// Gives the names, not the codes, in the order of the list. An empty list leaves the filter
// without any category to offer.
QStringList marketingCategories() {
    QStringList names;
    const Dataset categories = LoadCodeList("BM_YXFL");
    for (int i = 0; i < categories.count(); ++i)
        names << categories.at(i).text("MC");
    return names;
}

} // namespace

ReportDefinition purchaseOrderSummary() {
    ReportDefinition report = purchaseReport({.issues = "DHD",
                                              .groupings = {"部门", "日期", "年月", "供货商", "经办人"},
                                              .columns = purchaseOrders},
                                             {"TFormCG001", "采购订单汇总表", "CG_001", "CG001"});
    // The chart's title and the amount it starts with, which must be a field of purchaseOrders.
    report.chart = {"采购订货情况", "DHJE"};
    return report;
}

// Has the columns of the summary but no groupings, and so neither a chart nor a grouping in its
// title.
ReportDefinition purchaseOrderDetail() {
    return purchaseReport({.issues = "DHD", .columns = purchaseOrders},
                          {"TFormCG002", "采购订单明细表", "CG_002", "CG002"});
}

ReportDefinition purchaseSummary() {
    ReportDefinition report =
        purchaseReport({.issues = "RKD",
                        .returns = "THD",
                        .groupings = {"部门", "仓库", "日期", "年月", "类别", "供货商", "经办人"},
                        .columns = purchases},
                       {"TFormCG101", "采购开单汇总表", "CG_101", "CG101", "开单日期:"});
    report.chart = {"采购开单情况", "SRJE"};
    nameGroupingInTitle(report);
    return report;
}

ReportDefinition purchaseDetail() {
    return purchaseReport({.issues = "RKD", .returns = "THD", .columns = purchasesByDrug},
                          {"TFormCG102", "采购开单明细表", "CG_102", "CG102"});
}

ReportDefinition salesOrderSummary() {
    // Passes through named() alone, so the amounts of sales don't get SEE_CB here, and printCode
    // stays empty.
    ReportDefinition report =
        named(documentReport({.issues = "XDD",
                              .ofPartners = true,
                              .groupings = {"部门", "日期", "年月", "客户", "经办人", "药品类别"},
                              .columns = salesOrders}),
              {"TFormXS001", "销售订单汇总表", "XS_001"});
    report.chart = {"销售订货情况", "DHJE"};
    nameGroupingInTitle(report);
    return report;
}

ReportDefinition salesOrderDetail() {
    return named(documentReport({.issues = "XDD", .ofPartners = true, .columns = salesOrders}),
                 {"TFormXS002", "销售订单明细表", "XS_002"});
}

ReportDefinition salesSummary() {
    ReportDefinition report = named(documentReport({.issues = "XSD",
                                                    .returns = "XTD",
                                                    .ofPartners = true,
                                                    .groupings = {"部门", "仓库", "日期", "年月", "客户",
                                                                  "经办人", "药品类别", "单位类别"},
                                                    .columns = sales,
                                                    .hasMargin = true}),
                                    {"TFormXS101", "销售开单汇总表", "XS_101", "XS101", "开单日期:"});
    // Pairs of the field to rank by and its text. The last stands for no ranking and names a code
    // field, BM here and YPBM in salesDetail().
    report.rankings = {{"SXJE", "销售金额排行榜"},
                       {"XSML", "销售毛利排行榜"},
                       {"XSMLL", "销售毛利率排行榜"},
                       {"BM", "不使用排行榜功能"}};
    report.periodWithTimes = true;
    report.chart = {"销售开单情况", "SXJE"};
    nameGroupingInTitle(report);
    return report;
}

ReportDefinition salesDetail() {
    ReportDefinition report = named(documentReport({.issues = "XSD",
                                                    .returns = "XTD",
                                                    .ofPartners = true,
                                                    .columns = salesByDrug,
                                                    .hasMargin = true,
                                                    .hasStock = true}),
                                    {"TFormXS102", "销售开单明细表", "XS_102", "XS102", "开单日期:"});
    report.rankings = {{"SXSL", "销售数量排行榜"},
                       {"SXJE", "销售金额排行榜"},
                       {"XSML", "销售毛利排行榜"},
                       {"XSMLL", "销售毛利率排行榜"},
                       {"YPBM", "不使用排行榜功能"}};
    report.periodWithTimes = true;
    ReportFilter marketing = textFilter("YXFL", "营销分类：", marketingCategories());
    marketing.box.name = "ComboBox_YXFL";
    // first() needs at least one group of filters from documentReport(). The categories were read
    // while this definition was made, so a later one shows up only in a new definition.
    report.filters.first() << marketing;
    return report;
}
