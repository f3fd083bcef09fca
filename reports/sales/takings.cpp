// The money that each person or department took, with a column for each settlement method.
#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// One way to sum up the takings. The text is at once the filter's value, the caption of the first
// column and the key by which groupingOf finds the entry; the key tells sumDocuments what to group
// by.
struct Grouping {
    QString text;
    SumKey key;
};
// The order matters: the first two entries are picked by position when the report's preset is set.
const QList<Grouping> groupings = {
    {"经办人", byHandler}, {"制单人", byMaker}, {"审核人", byAuditor}, {"部门", byDepartment}};

// Looks the filter's value up by its text and throws if no entry has it. The reference points into
// the constant list above, so it stays valid after the call.
const Grouping& groupingOf(const ReportRequest& asked) {
    const auto found = std::ranges::find(groupings, asked.value("Grouping"), &Grouping::text);
    if (found == groupings.end())
        throw Failure("请选择汇总方式！");
    return *found;
}

// Other methods get their column when money was taken by them.
QList<GridColumn> usualMethods() {
    // The field is "J" and the method's code, so code 01 gives J01. The spread in byMethod starts
    // from the same "J", and that is how its amounts find these columns.
    const Dataset methods = FormDM->MainConnection->select(
        "select BM, MC from BM_JSFS where LX < 9 and QY_FLAG = 'T' order by BM");
    QList<GridColumn> columns;
    for (int i = 0; i < methods.count(); ++i)
        columns << amountColumn("J" + methods.at(i).text("BM"), methods.at(i).text("MC"));
    return columns;
}

// Each settlement line is added twice: to HJ, the row's total, and to J, which is spread over the
// methods by J.BM. XTD counts negative, so 100 taken and 30 paid back leave 70. A method's caption
// comes from its record, or from the lines if it has none.
DocumentSums byMethod(const ReportRequest& asked) {
    DocumentSums sums{.key = groupingOf(asked).key, .passes = {}, .totalField = "MC", .totalName = "合计"};
    // The first pair is written out because it gives the braces after it their type.
    for (const auto& [kind, sign] : {std::pair("XSD", 1), {"XTD", -1}, {"CZD", 1}, {"SKD", 1}})
        sums.passes << SumPass{
            .tables = QString("%1_ZB Z join %1_JS J on J.ID = Z.ID").arg(kind),
            .where = auditedIn(asked),
            .sums = {{"HJ", "J.JSJE"}, {"J", "J.JSJE"}},
            .sign = sign,
            .spread =
                SumSpread{"J", "J.BM", "coalesce((select MC from BM_JSFS where BM = J.BM), max(J.MC))"}};
    return sums;
}

Dataset takings(const QList<GridColumn>& columns, const ReportRequest& asked) {
    // The first two columns, MC and BM, are skipped because they hold text; the rest are amounts.
    // This relies on the order in which salesTakings lists them.
    QHash<QString, FieldType> amounts; // whatever a method's code makes of its field's name
    for (const GridColumn& column : columns.mid(2))
        amounts[column.field] = FieldType::Decimal;
    Dataset rows = sumDocuments(emptyRows(columns, amounts), byMethod(asked));
    rows.sort("Sort", true); // the total stays behind a row that has taken as much
    rows.sort("HJ");
    return rows;
}

// Starts again from the first columns, whose number is passed in, so that those added by an
// earlier run disappear. Then each column of the rows that has none in the grid is appended,
// except Sort, which serves the sorting.
void showFurtherMethods(ReportForm& form, qsizetype usual) {
    QList<GridColumn> columns = form.grid()->columns().first(usual);
    for (const Column& column : form.rows().columns())
        if (column.name != "Sort" &&
            std::ranges::find(columns, column.name, &GridColumn::field) == columns.end())
            columns << amountColumn(column.name, column.caption);
    form.grid()->setColumns(columns);
}

// The figures shown belong to the former grouping, so they are cleared and the first column takes
// the new caption. The grouping is looked up first, so a value that fits none throws before
// anything is changed.
void regroup(ReportForm& form, const QString& field) {
    if (field != "Grouping")
        return;
    const QString chosen = groupingOf(form.request()).text;
    form.clear();
    form.grid()->changeColumn("MC", [&](GridColumn& column) { column.caption = chosen; });
    FormDM->DefaultIni.keep("XS109", "SumType", chosen == groupings.first().text);
}

} // namespace

ReportDefinition salesTakings() {
    QList<Choice> choices;
    for (const Grouping& grouping : groupings)
        choices << Choice{grouping.text, "按" + grouping.text + "汇总"};
    ReportFilter grouping = radioFilter("Grouping", "汇总方式：", choices);
    // The setting is a flag that picks between the first two groupings, with true for the first.
    grouping.preset = groupings[FormDM->DefaultIni.flag("XS109", "SumType", true) ? 0 : 1].text;
    grouping.box.span = 3;
    grouping.isGrouping = true;
    // MC and BM must stay in front, as takings skips two columns. The length of the whole list is
    // handed to showFurtherMethods as the part to keep.
    const QList<GridColumn> columns =
        QList<GridColumn>{{.field = "MC", .caption = grouping.preset, .width = 140},
                          {.field = "BM", .visible = false},
                          amountColumn("HJ", "合计")} +
        usualMethods();
    return {.name = "TFormXS109",
            .caption = "销售收款明细表",
            .period = "今天",
            .filters = {{departmentFilter()}, {grouping}},
            .changed = regroup,
            .columns = columns,
            .rows = [columns](const ReportRequest& asked) { return takings(columns, asked); },
            .ran = [usual = columns.size()](ReportForm& form) { showFurtherMethods(form, usual); },
            .frozenColumns = 1,
            .periodWithTimes = true};
}
