#pragma once
#include "masterdata/dialogs.h"
#include "masterdata/records/records.h"

// Adds records from a workbook: the user sees them before they are stored. The fields need no caption.
// Answers whether there are new ones.
bool importRecords(QWidget* owner, Record& record, const QString& category, QList<ImportField> fields);
