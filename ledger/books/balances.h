#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"
#include "masterdata/dialogs.h"

// What the books show: audited vouchers on top of the opening balances. A balance is that of the account's
// own side, less the other one. A period lies within one year; another one is a Failure.

// Every account in use, with all below it.
Dataset accountBalances(const Period& period);
// The accounts of the first level that had a balance or vouchers, and their sums.
Dataset trialBalance(const Period& period);

// An account or, with an item, only what is kept of this partner, department or employee.
struct LedgerAccount {
    QString code;
    QString auxiliary; // kind of the item: "DW", "BM" or "YG"
    CodeName item;
};
enum class LedgerDetail { Days, Lines };
// Its movements between the balances before and after them, each with the balance that it led to.
Dataset accountLedger(const LedgerAccount& account, const Period& period, LedgerDetail detail);

// --- the sums that ledgers, balance tables and statements are all made of

struct Sides {
    double debit = 0, credit = 0;

    Sides& operator+=(const Sides& other) {
        debit = snapped(debit + other.debit);
        credit = snapped(credit + other.credit);
        return *this;
    }
    bool isEmpty() const { return debit == 0 && credit == 0; }
    double balance(bool isDebit) const { return snapped(isDebit ? debit - credit : credit - debit); }
};
using Sums = QHash<QString, Sides>; // by account code in lower case
void addSums(Sums& sums, const Sums& others);

struct Opening {
    Sums yearStart; // balances
    Sums moved;     // of the year, up to the day
};
// What the audited opening documents of these days say.
Opening openingDocuments(const Period& days, const LedgerAccount& of = {});
// With all that was ever booked.
Opening openingAt(const QDate& day, const LedgerAccount& of = {});

enum class Closing { Counted, LeftOut }; // the vouchers that carry a month's profit forward
struct PathMovement {
    QStringList path; // in lower case
    Sides sides;
};
QList<PathMovement> pathMovements(const QDate& from, const QDate& until, const LedgerAccount& of = {},
                                  Closing closing = Closing::Counted);
// Each account has the movements of those below it.
Sums movements(const QDate& from, const QDate& until, const LedgerAccount& of,
               Closing closing = Closing::Counted);

void requireOneYear(const Period& period);
// Nothing rather than 0: a page of zeros hides the few figures that matter.
void setAmount(const Row& row, const QString& field, double value);
