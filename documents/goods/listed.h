#pragma once
#include "documents/asker.h"

// Rows that are to be added to a document's lines at once, by the drug's code in a field and perhaps by its
// batch. What the lines have already goes with the others only when the user means it to come on top.
Dataset notListed(const Dataset& lines, const Dataset& rows, const QString& code, Asker& asker);
