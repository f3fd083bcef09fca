#pragma once
#include "core/data/dataset.h"

// What says of a workbook's row which drug it is, and in which unit.
extern const QStringList importedDrugFields;

// One row or none. One that is disabled comes last, unless what is left of it is looked for.
Dataset drugOfBarCode(const QString& barCode, const QString& named = {}, bool disabledToo = true);

// The drug that a workbook's row names by its code, else by its bar code. The others of these, name and
// strength confirm it: a row that says otherwise of the drug is a Failure, for suppliers have codes of
// their own.
Dataset importedDrug(const RowView& row, bool disabledToo = true);
// Turns packages into the drug's units: the quantity stands in the given field.
void readImportedUnit(const Row& line, const RowView& drug, const QString& quantity);
