#pragma once
#include "sales/salesform.h"

// The arrangement that slip and return have in common: the header, with its field for the days until it must
// be paid, the lines, and a settlement bar that begins with method, split and totals.
DocumentLayout officeLayout(const FieldBox& paymentTerm, const QString& dueCaption);
