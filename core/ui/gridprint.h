#pragma once
#include "core/data/dataset.h"

class DataGrid;
class QWidget;

// What the grid shows, to be printed or exported: its visible columns under their titles, with names in the
// place of codes and ticks.
Dataset shownTable(const DataGrid& grid);
Dataset tableWithFooter(const DataGrid& grid); // the footer is a last row

// Of the columns that don't take them from their field's name.
QHash<QString, int> ownDecimals(const DataGrid& grid);

// A preview of what the grid shows, as a table that can be printed from there.
void PrintGrid(QWidget* owner, const DataGrid& grid, const QString& title, const QString& subject = {});
