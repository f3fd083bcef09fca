#include "core/ui/excelexport.h"

#include "core/excel/excelwriter.h"
#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"

#include <QFileDialog>

// Filters and imports tell an empty cell from a "no".
static Dataset exportedTable(const DataGrid& grid) {
    Dataset table = tableWithFooter(grid);
    for (const GridColumn& column : grid.columns())
        for (int i = 0;
             column.kind == CellKind::Check && table.has(column.field) && i < grid.dataset()->count(); ++i)
            table.at(i).set(column.field, table.at(i).isEmpty(column.field) ? "否" : "是");
    return table;
}

// A text that stands for an amount becomes one: "(12.00)" is -12.
static Dataset withAmounts(const Dataset& table, const DataGrid& grid) {
    QList<Column> columns = table.columns();
    QStringList amounts;
    for (const GridColumn& shown : grid.columns())
        for (Column& column : columns)
            if (shown.alignedAsNumber && shown.field == column.name) {
                column.type = FieldType::Decimal;
                amounts << column.name;
            }
    if (amounts.isEmpty())
        return table;
    Dataset rows(columns);
    for (int i = 0; i < table.count(); ++i) {
        const Row row = rows.append();
        row.copyFrom(table.at(i));
        for (const QString& field : std::as_const(amounts))
            row.set(field, table.at(i).text(field).remove(',').remove(')').replace('(', '-').toDouble());
    }
    return rows;
}

void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title, const QString& subject) {
    QList<ExcelColumn> columns;
    for (const GridColumn& column : grid.columns())
        if (grid.isShown(column.field))
            columns << ExcelColumn{column.field, grid.caption(column.field), column.width,
                                   column.decimals < 0 ? FormDM->DecimalsOf(column.field) : column.decimals};
    SaveAsExcel(owner, withAmounts(exportedTable(grid), grid), columns, title, title, subject);
}

void SaveAsExcel(QWidget* owner, const Dataset& rows, const QList<ExcelColumn>& columns, const QString& name,
                 const QString& title, const QString& subject) {
    QString file = QFileDialog::getSaveFileName(owner, "另存为", name + ".xlsx", "Excel files (*.xlsx)");
    if (file.isEmpty())
        return;
    if (!file.endsWith(".xlsx", Qt::CaseInsensitive)) { // the dialog has asked about another name
        file += ".xlsx";
        if (QFile::exists(file) && !Confirm(owner, QString("文件[%1]已存在，是否覆盖？").arg(file)))
            return;
    }
    const bool done = attempt(owner, "导出失败！", [&] {
        const WaitCursor wait;
        TCovExcel{.DataSet = rows, .Columns = columns, .FileName = file, .Title = title, .Subject = subject}
            .Export();
    });
    if (done)
        MsgBox(owner, "导出成功！", "提示：", QMessageBox::Information);
}
