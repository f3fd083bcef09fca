#pragma once
#include "core/data/dataset.h"

// Fills in what the pharmacy knows of the batch that the record names, in those of these fields that are
// asked for:
//   SCRQ, YXQZ, GJRQ    when it was made, ends and came
//   GHQY, GHDW, GJQY    who delivered it
//   SL                  how much of it lies in all storehouses of the record's department
//   XSSL, XSRQ, GMR     how much was sold, when and to whom
//   WZHSL               what of that hasn't come back
// Answers whether it knows that batch at all.
bool describeBatch(const Row& record, const QStringList& fields);
