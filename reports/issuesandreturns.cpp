/*
 * Turns a short description of issues, returns, columns and groupings into a whole report
 * definition. The rows come from one pass over the issues, another over the returns if the
 * description names them, and one over the stock if that is wanted; sumDocuments then puts the
 * passes together. The grouping chosen in the window settles the key, an extra join and the
 * titles, and both the query and showGrouping look it up from the request by its name. The rows
 * function holds its own copy of the description, because it runs after documentReport has
 * returned.
 */
#include "reports/issuesandreturns.h"

#include "core/data/failure.h"
#include "core/rules/rights.h"
#include "core/ui/periodbar.h"
#include "reports/sumsheet.h"

namespace {

// The name is at once the text offered in the window and the value that the request carries, so a
// renamed entry must also be renamed in usualGrouping, in the special cases for 仓库 and 年月, and in
// the reports that offer it.
struct Grouping {
    QString name;
    SumKey key;
    QString join = {};
    QString right = {}; // to see those that it names

    // Without a name column there are only codes: the total's label then goes into BM, and MC
    // stays hidden.
    bool isNamed() const { return !key.nameColumn.isEmpty(); }
    bool isAllowed() const { return right.isEmpty() || hasOtherRight(right); }
};
const SumKey byCategory{"BM", "L.BM", "MC", "L.MC"};
// Refers to Y, so the drugs must be joined before it. The leading space matters, since the text is
// appended straight to the tables.
const QString categories = " join BM_YPLB L on L.BM = Y.LB";
// A sale names whom the drugs were for, or who fetched them. Only passers-by have no other name.
const SumKey byCustomer{"BM", "Z.DWBM", "MC", "case W.DWLX when 4 then Z.DWMC else W.MC end", "BM_WLDW"};
// 类别 and 药品类别 group alike and differ only in the name shown. 单位类别 joins on W, so W must already be
// among the tables; passOver puts it there for reports with ofPartners.
const QList<Grouping> groupings = {
    {"部门", byDepartment},
    {"仓库", {"BM", "M.CKBM", "MC", "M.CKMC", "BM_CK"}},
    {"日期", byDay},
    {"年月", byMonth},
    {"供货商", byPartner, {}, "SEE_GHS"},
    {"客户", byCustomer, {}, "HY_SEE"},
    {"经办人", byHandler},
    {"类别", byCategory, categories},
    {"药品类别", byCategory, categories},
    {"单位类别", {"BM", "D.BM", "MC", "D.MC"}, " join BM_DWLB D on D.BM = W.LB"},
};

const QString usualGrouping = "日期";

// The reference points into the constant list and so stays valid. An empty or unknown choice ends
// in the failure.
const Grouping& groupingOf(const ReportRequest& asked) {
    for (const Grouping& grouping : groupings)
        if (grouping.name == asked.value("Grouping"))
            return grouping;
    throw Failure("请选择汇总方式！");
}

// What an ended purchase order has left open doesn't come any more; sales orders have given it up themselves.
QString summed(const QString& column) {
    // A WDSL line of 5 counts 5 while its order is open and 0 once Z.ZZ is 'T'. Other columns are
    // summed as they stand, SL as M.SL.
    return column == "WDSL" ? "case when Z.ZZ = 'T' then 0 else M.WDSL end" : "M." + column;
}

// Builds the pass for one side, Issues or Returns. Net columns take part in both: the issues add
// them up and the returns take them off, so 10 issued and 3 returned come to 7.
SumPass passOver(const IssuesAndReturns& is, SumColumn::Source source, const ReportRequest& asked) {
    SumPass pass{linesOf(source == SumColumn::Returns ? is.returns : is.issues), auditedIn(asked), {}};
    pass.where += asked.conditions;
    if (is.ofPartners)
        pass.tables += " join BM_WLDW W on W.BM = Z.DWBM";
    // A drug that was sold is never deleted: without a question about it, a million look-ups are saved.
    const QString join = is.groupings.isEmpty() ? QString() : groupingOf(asked).join;
    // The test reads the SQL text itself, so a condition that needs the drug table must use the
    // alias Y. The drugs go before the join, which may refer to them.
    pass.tables += (join + pass.where.sql).contains("Y.") ? withDrugs + join : join;
    for (const SumColumn& column : is.columns) {
        // A column with several line columns gets an entry for each of them, all under the same
        // field.
        const bool isNet = column.source == SumColumn::Net;
        for (const QString& of : column.of)
            if (isNet || column.source == source)
                (isNet && source == SumColumn::Returns ? pass.takenOff : pass.sums)
                    .emplaceBack(column.field, summed(of));
    }
    return pass;
}

// Has no period condition, because it counts the stock as it is now. Drugs whose lots cancel out,
// such as 5 and -5, are dropped; rounding to four decimals keeps tiny remainders from passing for
// stock.
SumPass stockPass(const ReportRequest& asked) {
    return {.tables = "KC_KCDTB M",
            .where = inStockOfDepartments(asked, "M.BMBM", Departments::Alone),
            .sums = {{"KCSL", "M.KYSL"}},
            .having = "round(sum(M.KYSL), 4) <> 0",
            .addsRows = false};
}

// With groupings, passOver has already refused a missing choice before the checks below are
// reached.
DocumentSums sumsOf(const IssuesAndReturns& is, const ReportRequest& asked) {
    DocumentSums sums{.passes = {passOver(is, SumColumn::Issues, asked)},
                      .drugs = drugsAsked(asked),
                      .withoutTotal = {"KCSL"}};
    if (!is.returns.isEmpty())
        sums.passes << passOver(is, SumColumn::Returns, asked);
    if (is.hasStock)
        sums.passes << stockPass(asked);
    if (is.hasMargin)
        sums.ratios = {{"XSMLL", "XSML", "SXJE"}};
    if (!is.groupings.isEmpty()) {
        const Grouping& grouping = groupingOf(asked);
        if (!grouping.isAllowed()) // any more: the window still offers it
            throw Failure(otherRefusal(grouping.right));
        if (grouping.name == "仓库" && !asked.isLimited("BMBM"))
            throw Failure("请选择[部门]！");
        sums.key = grouping.key;
        // The label must go into a column that is visible: showGrouping hides MC for groupings
        // without a name column.
        sums.totalField = grouping.isNamed() ? "MC" : "BM";
        sums.totalName = "合计";
    }
    return sums;
}

// Also gives the empty rows their fields, so what sumDocuments fills and what the grid shows can't
// drift apart. BM and MC start out as the preset grouping needs them.
QList<GridColumn> gridColumns(const IssuesAndReturns& is) {
    QList<GridColumn> columns = drugsWith({});
    if (!is.groupings.isEmpty())
        columns = {{.field = "BM", .caption = usualGrouping, .width = 110},
                   {.field = "MC", .width = 170, .visible = false}};
    // The end of the field's name picks the format: WDSL becomes a quantity, SXJE an amount.
    for (const SumColumn& column : is.columns)
        columns << (column.field.endsWith("SL") ? quantityColumn : amountColumn)(column.field,
                                                                                 column.caption);
    if (is.hasMargin)
        columns << atCost(rateColumn("XSMLL", "实际销售|毛利率(%)"));
    if (is.hasStock)
        columns << quantityColumn("KCSL", "库存数量");
    if (is.hasMargin)
        columns << rankColumn();
    return columns;
}

QStringList offered(QStringList names) {
    for (const Grouping& grouping : groupings)
        if (!grouping.isAllowed())
            names.removeAll(grouping.name);
    return names;
}

// The titles say what the rows are grouped by.
void showGrouping(DataGrid& grid, const ReportRequest& asked) {
    const Grouping& grouping = groupingOf(asked);
    grid.changeColumn("BM", [&](GridColumn& column) {
        column.caption = grouping.name + (grouping.isNamed() ? "编码" : "");
    });
    grid.changeColumn("MC", [&](GridColumn& column) {
        column.caption = grouping.name + "名称";
        column.visible = grouping.isNamed();
    });
}

} // namespace

// There are two shapes. Without groupings there is a row for each drug, with the drug category as
// a filter and pictures on activation; with them, a choice of grouping takes the place of all
// three.
ReportDefinition documentReport(const IssuesAndReturns& is) {
    ReportDefinition report{
        .period = "今天",
        .columns = gridColumns(is),
        .rows =
            [is](const ReportRequest& asked) {
                return sumDocuments(emptyRows(gridColumns(is)), sumsOf(is, asked));
            },
    };
    if (is.groupings.isEmpty()) {
        report.filters = {{departmentFilter(), drugCategoryFilter()}};
        report.frozenColumns = 2;
        report.hint = picturesHint;
        report.activated = showsDrugPictures;
        return report;
    }
    ReportFilter grouping = choiceFilter("Grouping", "汇总方式：", choicesOf(offered(is.groupings)));
    grouping.box.name = "ComboBox1";
    grouping.preset = usualGrouping;
    grouping.isGrouping = true;
    report.filters = {{departmentFilter(), grouping}};
    report.changed = [](ReportForm& form, const QString& field) {
        if (field != "Grouping")
            return;
        // Rows of the former grouping would otherwise stand under the new titles until the next
        // run.
        form.clear();
        showGrouping(*form.grid(), form.request());
        if (form.request().value(field) == "年月")
            form.period()->choose("上旬");
    };
    report.changingTitles = {{"BM", "编码标题"}, {"MC", "名称标题"}};
    report.variables = [](const ReportForm& form) {
        return QVariantMap{{"名称", form.asked().value("Grouping")}};
    };
    return report;
}
