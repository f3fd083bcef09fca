#pragma once
#include <QString>

class DataGrid;

// Each user's own widths, titles, shown and frozen columns of a grid. The key is the document's code ("RKD")
// or the window's name. Call it after setColumns(). `costColumns` names further columns that hold cost, as
// "[DJ][JE]": users who may not see cost get neither them nor the usual ones.
void LoadGridLayout(DataGrid* grid, const QString& key = {}, const QString& costColumns = {});

// Lets the user change the layout of a grid that was given one.
void EditGridLayout(DataGrid* grid);
