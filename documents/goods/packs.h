#pragma once
#include "documents/booking.h"

// A pack with a supervision code is a quantity of one: it comes in when it isn't there, and leaves the
// department where it lies. Refuses a posting of these codes otherwise. With a lock, nobody else moves them.
void requirePacks(Database& database, Posting posting, const Dataset& lines, const Dataset& codes,
                  const QString& department, bool lock);
// The same for a pack that is being scanned.
void requirePack(Database& database, const QString& code, bool comesIn, const QString& department,
                 const QString& kind = {});
// "" unless a line has more packs than its quantity, with those that share them. One that stays after all
// would be booked as gone, and one that never came as being in stock.
QString surplusOfPacks(const Dataset& lines, const RowView& line, const Dataset& codes);
