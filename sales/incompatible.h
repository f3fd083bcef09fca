#pragma once
#include "documents/asker.h"

// Names the first of the lines whose drug must not be taken with that of this one. It only warns.
void warnOfIncompatible(const Dataset& lines, const RowView& line, Asker& asker);
