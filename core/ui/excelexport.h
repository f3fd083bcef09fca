#pragma once
#include "core/excel/excelwriter.h"

class DataGrid;
class QWidget;

// Asks for a file and writes the rows of a grid to it, with the columns the user sees and their sums.
void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title);
// The same for rows that no grid shows.
void SaveAsExcel(QWidget* owner, const Dataset& rows, const QList<ExcelColumn>& columns, const QString& name,
                 const QString& title = {});
