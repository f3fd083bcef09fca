#pragma once
#include <QString>

class DataGrid;
struct GridColumn;

// Each user's own widths, titles, shown and frozen columns of a grid. The key is the document's code ("RKD")
// or the window's name. Call it after setColumns().
void LoadGridLayout(DataGrid* grid, const QString& key);
void KeepColumnWidth(DataGrid* grid, const GridColumn& column); // one that was dragged

// Lets the user change the layout of a grid that was given one.
void EditGridLayout(DataGrid* grid);
