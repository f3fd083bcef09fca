#pragma once
#include "documents/booking.h"

// The order, receiving note and acceptance that a workstation may have written for each receipt that it
// audits. They name the receipt in ID_RKD, and its unaudit removes those that nobody has worked on.
void bookGeneratedDocuments(const Booking& booking, const RowView& receipt, const Dataset& lines);
