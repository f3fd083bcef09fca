#pragma once
#include "core/rules/periods.h"
#include "core/ui/datagrid.h"

// Rows to look at, over a period that can be changed when there is one.
struct Listing {
    QString name, caption;
    QList<GridColumn> columns;
    QString countField;
    QStringList sums;
    std::function<Dataset(const Period& period)> rows;
    bool hasPeriod = true;
    Choice filter = {}; // a field and the caption of a box that looks in it
    QString title = {}; // with one it can be exported and printed
};
void showListing(QWidget* owner, Listing list);
