#pragma once
#include "core/data/dataset.h"

// The drug supervision codes of a document lie in JG_JGDTB; a line and its codes share a UID.

// Enters a scanned code for the line, with state "1" for a drug that comes in and "2" for one that goes out.
// It is stored when the document's codes are applied.
Row AppendSupervisionCode(const RowView& header, const Row& line, Dataset& codes, const QString& kind,
                          const QString& code, const QString& state);

// For a line about to be removed. Lines split from one another share their codes, which go with the last.
void DeleteLineSupervisionCodes(const Dataset& lines, const RowView& line, Dataset& codes);
