#pragma once
#include "core/excel/excelwriter.h"

class DataGrid;
class QWidget;

// Asks for a file and writes the rows of a grid to it, with the columns the user sees and their sums. Below
// the title stands what they are about: "日期范围:2026-01-01至2026-12-31".
void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title, const QString& subject = {});
// The same for rows that no grid shows.
void SaveAsExcel(QWidget* owner, const Dataset& rows, const QList<ExcelColumn>& columns, const QString& name,
                 const QString& title = {}, const QString& subject = {});
