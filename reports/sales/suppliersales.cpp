// What was bought and sold of a supplier's drugs, and what is left. The supplier is that of the drug's
// record, whichever partner the documents name.
#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// Describes the report as five passes, whose sums meet in one row per drug. Returns use the same
// field names with the sign -1, so 100 bought and 20 sent back show as 80 in RKSL.
DocumentSums supplied(const ReportRequest& asked) {
    // The supplier is demanded before the conditions are built, so the report stops here without
    // one.
    if (!asked.isLimited("GHSBM"))
        throw Failure("请选择供货商！");
    const Condition audited = auditedIn(asked);
    // The settlement method narrows the sales and their returns alone. Choosing one changes the XS
    // figures, while purchases and stock stay as they were.
    Condition paidThatWay = audited;
    paidThatWay += sameAs(asked, "JSFSBM", "Z.JSFSBM");
    const Sums bought = {{"RKSL", "M.SL"}, {"RKJE", "M.JE"}},
               sold = {{"XSSL", "M.SL"}, {"XSJE", "M.JE"}, {"XSCB", "M.XSCB"}, {"XSML", "M.XSML"}};
    // The stock pass has no condition on the period: it gives what lies there now, whatever dates
    // are asked. Its having clause drops sums that round to nothing, such as 5 in one row and -5
    // in another.
    return {.passes = {{linesOf("RKD"), audited, bought},
                       {linesOf("THD"), audited, bought, -1},
                       {linesOf("XSD"), paidThatWay, sold},
                       {linesOf("XTD"), paidThatWay, sold, -1},
                       {.tables = "KC_KCDTB M",
                        .where = inStockOfDepartments(asked, "M.BMBM"),
                        .sums = {{"KCSL", "M.KCSL"}, {"KCJE", "M.KCJE"}},
                        .having = "round(sum(M.KCSL), 4) <> 0"}},
            .drugs = drugsAsked(asked)};
}

// Offers the methods whose QY_FLAG is 'T', in the order of their codes, behind an entry "%" that
// stands for all of them.
ReportFilter methodFilter() {
    const Dataset methods =
        FormDM->MainConnection->select("select BM, MC from BM_JSFS where QY_FLAG = 'T' order by BM");
    ReportFilter filter =
        choiceFilter("JSFSBM", "结算方式：", QList<Choice>{{"%", "全部"}} + choicesOf(methods));
    filter.box.name = "DBLookupComboBox_JSFS";
    return filter;
}

} // namespace

ReportDefinition supplierSales() {
    // The same list shapes the grid and the empty rows that the sums are written to. The rows
    // function below captures it by copy, because it is called after this function has returned.
    const QList<GridColumn> columns =
        drugsWith({atCost(quantityColumn("RKSL", "入库|数量")), atCost(amountColumn("RKJE", "入库|金额")),
                   quantityColumn("XSSL", "销售|数量"), amountColumn("XSJE", "销售|金额"),
                   amountColumn("XSCB", "销售|成本"), amountColumn("XSML", "销售|毛利"),
                   quantityColumn("KCSL", "库存|数量"), amountColumn("KCJE", "库存|金额"), rankColumn()});
    ReportFilter onlySold = checkFilter("OnlySold", "不显示销售数量零的药品");
    onlySold.box.name = "CheckBox1";
    return {
        .name = "TFormXS104",
        .caption = "供货商销售分析表",
        .printCode = "XS104",
        .period = "今年",
        .filters = {{departmentFilter()}, {methodFilter(), onlySold}},
        .lists = {supplierList()},
        .rowFilter = RowFilter{"OnlySold",
                               [](const RowView& row, const QString& ticked) {
                                   // XSSL is already net of returns. With the box ticked, a drug
                                   // with 5 sold and 5 taken back has 0 and is hidden like an
                                   // unsold one; without the tick each row passes.
                                   return ticked != "T" || row.number("XSSL") > 0;
                               },
                               "YPBM",
                               {"RKSL", "RKJE", "XSSL", "XSJE", "XSCB", "XSML", "KCSL", "KCJE"}},
        .columns = columns,
        .rows = [=](const ReportRequest& asked) { return sumDocuments(emptyRows(columns), supplied(asked)); },
        .frozenColumns = 2,
        .rankings = {{"XSSL", "销售数量排行榜"},
                     {"XSJE", "销售金额排行榜"},
                     {"XSML", "销售毛利排行榜"},
                     {"KCSL", "库存数量排行榜"},
                     {"KCJE", "库存金额排行榜"},
                     {"YPBM", "不使用排行榜功能"}},
        .hint = picturesHint,
        .activated = showsDrugPictures,
        .periodCaption = "销售日期:",
        .periodWithTimes = true,
        .landscape = true,
        .titleAlign = titleCentred,
        .variables = filterNames({{"供货商", "GHSBM"}})};
}
