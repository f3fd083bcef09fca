#pragma once
#include <QString>

class DataGrid;
class QWidget;

// Asks for a file and writes the rows of a grid to it, with the columns the user sees.
void ExportToExcel(QWidget* owner, const DataGrid& grid, const QString& title);
