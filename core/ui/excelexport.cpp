/*
 * Writes rows to an .xlsx file that the user picks. ExportToExcel() gathers the shown columns of a
 * grid and a table with its footer and hands both to SaveAsExcel(), which asks for the file name,
 * writes the file and reports success. Cancelling the dialog or the overwrite question ends it
 * without a message.
 */
#include "core/ui/excelexport.h"

#include "core/excel/excelwriter.h"
#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"

#include <QFileDialog>

// Filters and imports tell an empty cell from a "no".
static Dataset exportedTable(const DataGrid& grid) {
    Dataset table = tableWithFooter(grid);
    // The column tests stand in the loop condition, so other columns end their loop at once. The
    // count is that of the grid's own dataset, so footer rows beyond it get no 否.
    for (const GridColumn& column : grid.columns())
        for (int i = 0;
             column.kind == CellKind::Check && table.has(column.field) && i < grid.dataset()->count(); ++i)
            table.at(i).set(column.field, table.at(i).isEmpty(column.field) ? "否" : "是");
    return table;
}

void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title, const QString& subject) {
    // Negative decimals are looked up by field, except in columns aligned as numbers, which keep
    // them.
    QList<ExcelColumn> columns;
    for (const GridColumn& column : grid.columns())
        if (grid.isShown(column.field))
            columns << ExcelColumn{.field = column.field,
                                   .caption = grid.caption(column.field),
                                   .width = column.width,
                                   .decimals = column.decimals < 0 && !column.alignedAsNumber
                                                   ? FormDM->DecimalsOf(column.field)
                                                   : column.decimals,
                                   .isAmount = column.alignedAsNumber};
    SaveAsExcel(owner, exportedTable(grid), columns, title, title, subject);
}

void SaveAsExcel(QWidget* owner, const Dataset& rows, const QList<ExcelColumn>& columns, const QString& name,
                 const QString& title, const QString& subject) {
    QString file =
        QFileDialog::getSaveFileName(owner, "另存为", FileNameOf(name) + ".xlsx", "Excel files (*.xlsx)");
    if (file.isEmpty())
        return;
    // With the suffix it is a different file, so overwriting needs its own question.
    if (!file.endsWith(".xlsx", Qt::CaseInsensitive)) { // the dialog has asked about another name
        file += ".xlsx";
        if (QFile::exists(file) && !Confirm(owner, QString("文件[%1]已存在，是否覆盖？").arg(file)))
            return;
    }
    // The wait cursor lives inside the lambda and is gone before the success message appears.
    const bool done = attempt(owner, "导出失败！", [&] {
        const WaitCursor wait;
        TCovExcel{.DataSet = rows, .Columns = columns, .FileName = file, .Title = title, .Subject = subject}
            .Export();
    });
    if (done)
        MsgBox(owner, "导出成功！", "提示：", QMessageBox::Information);
}
