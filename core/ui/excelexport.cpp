#include "core/ui/excelexport.h"

#include "core/excel/excelwriter.h"
#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/datagrid.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"

#include <QFileDialog>

void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title) {
    QString file = QFileDialog::getSaveFileName(owner, "另存为", title + ".xlsx", "Excel files (*.xlsx)");
    if (file.isEmpty())
        return;
    if (!file.endsWith(".xlsx", Qt::CaseInsensitive)) { // the dialog has asked about another name
        file += ".xlsx";
        if (QFile::exists(file) && !Confirm(owner, QString("文件[%1]已存在，是否覆盖？").arg(file)))
            return;
    }
    QList<ExcelColumn> columns;
    for (const GridColumn& column : grid.columns())
        if (grid.isShown(column.field))
            columns << ExcelColumn{column.field, grid.caption(column.field), column.width,
                                   column.decimals < 0 ? FormDM->DecimalsOf(column.field) : column.decimals};
    const bool done = attempt(owner, "导出失败！", [&] {
        const WaitCursor wait;
        TCovExcel{.DataSet = shownTable(grid), .Columns = columns, .FileName = file, .Title = title}.Export();
    });
    if (done)
        MsgBox(owner, "导出成功！", "提示：", QMessageBox::Information);
}
