#pragma once
#include "core/ui/datagrid.h"
#include "masterdata/records/records.h"

// Adds records from a workbook: the user sees them before they are stored. Answers whether there are new
// ones.
bool importRecords(QWidget* owner, Record& record, const QString& category, const QList<GridColumn>& columns);
