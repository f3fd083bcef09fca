// How many customers came each day and what they spent. A document is a customer; a return takes one off.
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

#include <QPlainTextEdit>

namespace {

QList<GridColumn> columns() {
    return {{.field = "XSRQ", .caption = "销售日期", .width = 100},
            amountColumn("ZJE", "总金额"),
            amountColumn("ZCB", "总成本"),
            {.field = "KL", .caption = "客流(人次)"},
            rateColumn("KDJ", "客单价(元/人次)"),
            amountColumn("HYJE", "会员金额"),
            {.field = "HYKL", .caption = "会员客流(人次)"},
            rateColumn("HYKDJ", "会员客单价(元/人次)"),
            rateColumn("HYXFZB", "会员消费占比(%)"),
            atCost(rateColumn("MLL", "毛利率(%)")),
            atCost(amountColumn("MLE", "毛利额"))};
}

// XSRQ is text because the total row writes 合计 into the same column as the days. These rows serve
// both as the grid's first content and as the empty sheet that sumDocuments fills.
Dataset noDays() {
    return emptyRows(columns(),
                     {{"XSRQ", FieldType::Text}, {"KL", FieldType::Int}, {"HYKL", FieldType::Int}});
}

DocumentSums dailySums(const ReportRequest& asked) {
    // DWLX = 3 stands in the join and not in the where, so a document without such a partner stays
    // in the sums with W.BM null. The two case expressions below turn that null into 0: the
    // document counts in KL and ZJE but not in HYKL and HYJE.
    const QString members = " Z left join BM_WLDW W on W.BM = Z.DWBM and W.DWLX = 3";
    const Sums sums = {{"ZJE", "Z.ZJE"},
                       {"ZCB", "Z.ZCB"},
                       {"MLE", "Z.ZML"},
                       {"KL", "1"},
                       {"HYJE", "case when W.BM is null then 0 else Z.ZJE end"},
                       {"HYKL", "case when W.BM is null then 0 else 1 end"}};
    // Both passes share conditions and sums; the -1 turns the returns round. A day with 10 sales
    // and 2 returns gives KL 10 - 2 = 8, and with ZJE 400 a KDJ of 400 / 8 = 50.
    return {.key = {"XSRQ", dayOfDocument},
            .passes = {{"XSD_ZB" + members, auditedIn(asked), sums},
                       {"XTD_ZB" + members, auditedIn(asked), sums, -1}},
            .totalField = "XSRQ",
            .totalName = "合计",
            .ratios = {{"KDJ", "ZJE", "KL", 1, false},
                       {"HYKDJ", "HYJE", "HYKL", 1, false},
                       {"MLL", "MLE", "ZJE", 100, false},
                       {"HYXFZB", "HYJE", "ZJE", 100, false}}};
}

const char explanation[] =
    R"(1、总金额指某一部门在某天、某月、某季度、某年度内销售商品的金额合计（减去销售退货总金额）。
2、客流指某一部门在某天、某月、某季度、某年度内销售商品时销售开单单数合计（减去销售退货单单数）。
3、客单价=总金额/客流。
4、会员金额指指某一部门在某天、某月、某季度、某年度内VIP会员购买商品的金额合计（减去会员退货总金额）。
5、会员客流指某一部门在某天、某月、某季度、某年度内会员购买商品时销售开单单数合计（减去会员退货单单数）。
6、会员客单价=会员金额/会员客流。
7、会员消费占比=会员金额/总金额。)";

void explain(ReportForm& form) {
    auto* text = new QPlainTextEdit(explanation);
    text->setReadOnly(true);
    text->setLineWrapMode(QPlainTextEdit::NoWrap);
    // Seven lines of text get the height of eight, which leaves room for the frame; without
    // wrapping, no line takes up a second one.
    text->setFixedHeight(8 * form.fontMetrics().lineSpacing());
    form.placeAroundGrid(nullptr, text);
}

} // namespace

ReportDefinition customerFlow() {
    return {.name = "TFormXS110",
            .caption = "销售客流分析表",
            .printCode = "XS110",
            .period = "本月",
            .filters = {{departmentFilter()}},
            .opened = explain,
            .columns = columns(),
            .rows = [](const ReportRequest& asked) { return sumDocuments(noDays(), dailySums(asked)); },
            .firstRows = noDays,
            .periodCaption = "开单日期:",
            .periodWithTimes = true};
}
