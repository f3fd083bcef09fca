#pragma once
#include "documents/booking.h"

class Dataset;

// A voucher pays for one sale. Refuses one that has served elsewhere.
void takeVoucher(Database& database, const QString& sale, const QString& voucher);
// Lets those serve again that sales don't need any more when this much stays paid with them, and answers
// their numbers.
QStringList releaseVouchers(Database& database, const QStringList& sales, double paid);
// What a return pays back on vouchers: those that are no longer needed for what remains of the sales can be
// used again. The settlement keeps their numbers, for the return may be taken back.
void returnVouchers(const Booking& booking, const QStringList& sales, Dataset& settlement);
