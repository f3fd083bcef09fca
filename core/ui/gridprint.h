#pragma once
#include <QString>

class DataGrid;
class QWidget;

// A preview of what the grid shows, as a table that can be printed from there.
void PrintGrid(QWidget* owner, const DataGrid& grid, const QString& title);
