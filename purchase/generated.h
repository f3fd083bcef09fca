#pragma once
#include "documents/booking.h"

// Order, receiving note and acceptance that a workstation has made from a receipt, so that the way of its
// goods is on record. They name the receipt in ID_RKD, and state nothing that nobody did.

// The audit makes those that the workstation asks for. The unaudit deletes them, unless somebody has received
// or inspected by them meanwhile.
// They are `sources` of the receipt then; what it really came from isn't made again.
void bookGeneratedDocuments(const Booking& booking, const RowView& receipt, const Dataset& lines,
                            Dataset& sources);
// Earlier versions deleted such a record and left it among the sources.
void forgetDeleted(Database& database, const Dataset& lines, Dataset& sources);
