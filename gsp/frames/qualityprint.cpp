/*
 * Prepares a shown list for paper, a spreadsheet or the designer of print formats. reportOf
 * gathers the lines, named values and sums of a list; printing by a format and designing one both
 * start from it, so a format is designed with the same data that it prints. A register without a
 * format is printed as a plain table with its footer. Apart from lists, a form template can be
 * built from the boxes that a record's dialog shows.
 */
#include "gsp/frames/qualityprint.h"

#include "core/print/layouts.h"
#include "core/print/printing.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/excelexport.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "gsp/frames/qualityrecord.h"

// As the list shows them. Its other columns follow without a caption, for formats that name them.
static Dataset linesOf(const DataGrid& grid) {
    const Dataset& rows = *grid.dataset();
    Dataset lines = shownTable(grid);
    QStringList others;
    for (Column column : rows.columns())
        if (!lines.has(column.name)) {
            column.caption.clear();
            lines.addColumn(column);
            others << column.name;
        }
    // Rows are matched by index, so this relies on shownTable keeping the order of the grid's
    // dataset.
    for (int i = 0; !others.isEmpty() && i < rows.count(); ++i)
        lines.at(i).copyFrom(rows.at(i), others);
    return lines;
}

static QStringList sumsOf(const DataGrid& grid) {
    QStringList sums;
    for (const Column& column : grid.dataset()->columns())
        if (column.isNumber() && !grid.footerText(column.name).isEmpty())
            sums << column.name;
    return sums;
}

static Report reportOf(const QualityPrint& print) {
    QHash<QString, QVariant> named = print.named;
    named[searchedFor] = print.pageHeader;
    return {.title = print.caption,
            .lines = linesOf(print.grid),
            .value = [named](const QString& name, const RowView&) -> std::optional<QVariant> {
                // The lambda has its own copy of the names, as it outlives this function. An
                // unknown name answers nullopt, which differs from a known name with an empty
                // value.
                const auto found = named.find(name);
                return found == named.end() ? std::nullopt : std::optional(*found);
            },
            .sums = sumsOf(print.grid)};
}

bool isFilledByHand(const Column& column) {
    // A caption counts by its end or its start: 审核人 ends in 人 and 上午温度 begins with 上午, but 人数
    // matches neither way.
    static const QRegularExpression signerOrReading("[人员师]$|意见$|签字日期$|^[上下]午");
    const bool isTick = column.width == 1;
    return isTick || column.caption.contains(signerOrReading);
}

void printRegister(QWidget* owner, const QualityPrint& print) {
    const PrintFormat format = print.report.isEmpty() ? PrintFormat() : LoadGspPrintFormat(print.report);
    // The file is empty for a register without a code and for a code whose format has none; both
    // are printed as a table.
    if (format.file.isEmpty())
        PrintDataSet(owner, tableWithFooter(print.grid),
                     {.title = FormDM->CompanyName + print.caption,
                      .pageHeader = print.pageHeader,
                      .pageFooter = "制表日期：" + FormDM->BusinessDate.toString(Qt::ISODate),
                      .landscape = true,
                      .isFilledByHand = isFilledByHand});
    else if (printReport(owner, format, reportOf(print)))
        MsgBox(owner, "打印完成！", "提示：", QMessageBox::Information);
}

void designRegister(QWidget* owner, const QualityPrint& print) {
    const Report report = reportOf(print);
    DesignPrintFormat(owner, "GSP", print.report, &report);
}

void exportRegister(QWidget* owner, const QualityPrint& print) {
    // Trimming takes off the wide space when the page header is empty.
    ExportToExcel(owner, print.grid, print.caption,
                  (FormDM->CompanyName + "　" + print.pageHeader).trimmed());
}

static QString formOf(const QualityRecordKind& kind) {
    const Dataset record = Dataset::ofTable(kind.table);
    const bool isNotice = !kind.notice.code.isEmpty();
    const auto cellsOf = [&](const QList<QList<RecordBox>>& lines) {
        QList<FormCell> cells;
        for (const QList<RecordBox>& line : lines)
            for (const RecordBox& box : line) {
                const QString field = box.field == kind.parent.link ? kind.parent.storedName
                                      : box.nameField.isEmpty()     ? box.field
                                                                    : box.nameField;
                // Fields that the table lacks are left out first, since the caption below may be
                // read from the table's column.
                if (box.kind == FieldKind::Time || !record.has(field))
                    continue;
                // Of a caption in parts only the last remains: 温度|上午 gives 上午.
                const QString caption =
                    box.caption.isEmpty() ? record.column(field).caption.section('|', -1) : box.caption;
                cells.append({caption, (isNotice ? "SQL_ZB." : "") + field, box.span > 1 ? 3 : 1});
            }
        return cells;
    };
    QList<FormGroup> groups = {{"基本信息", cellsOf({{FieldBox{"BMMC", "部门"}}}) + cellsOf(kind.boxes)}};
    for (const QList<BoxGroup>& column : kind.groups)
        for (const BoxGroup& group : column)
            groups.append({group.title, cellsOf(group.boxes)});
    groups.append({"经办", cellsOf({{"CZY", "SHR"}})});
    return formTemplate(groups, isNotice ? FormOf::Header : FormOf::EachLine);
}

void printAsForm(const QString& report, const QualityRecordKind& kind) {
    // The function holds kind by reference, so kind must exist for as long as bringTemplate may
    // call it.
    bringTemplate(report, [&kind] { return formOf(kind); });
}
