#pragma once
#include "ledger/books/vouchers.h"

struct VoucherRule;

// The kinds of documents that vouchers are made of: ShortName, FullName, and IsMake for those usually chosen.
Dataset voucherKinds();

// Makes vouchers of this day for all audited documents of one kind up to it that have none yet: of all of
// them or, when one of them can't be booked, of none.
void makeVouchers(const VoucherRule& rule, const QString& title, const QDate& day, VoucherNumbers& numbers);

// The documents and vouchers up to that day that the books still lack: "3张采购入库单".
QStringList missingFromBooks(const QDate& day);

// The latest day with generated vouchers, whoever made them; invalid without any. When a month was opened
// again, those of later ones don't count.
QDate lastVoucherDay();
// Deletes the vouchers of one kind that were made for a day; their documents have none again.
void withdrawVouchers(const VoucherRule& rule, const QDate& day);
