#pragma once
#include "core/data/dataset.h"

struct ExcelColumn {
    QString field;
    QString caption;       // "a|b" shows b below a; neighbours with the same a share it
    int width = 0;         // pixels; 0 leaves the usual width
    int decimals = 2;      // of amounts; whole numbers have none
    bool isAmount = false; // "(12.00)" and other texts that stand for numbers become them
};

// Writes the shown rows of a dataset to a workbook, under a title line and the captions.
struct TCovExcel {
    const Dataset& DataSet;
    QList<ExcelColumn> Columns;
    QString FileName;     // ".xlsx" is added when it is missing
    QString Title;        // empty: no title line
    QString Subject = {}; // a line below it: whose the rows are, and of what period

    // A file that exists is replaced, but only by a complete one.
    void Export() const;
};
