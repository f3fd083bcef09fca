#pragma once
#include "documents/goods/stockposting.h"

// The target's side of a transfer, which its audit books or, in two steps, the target itself.

// The shelves of drugs at the target: those in this storehouse, else anywhere.
using Shelves = QHash<QString, QString>;
Shelves shelvesOf(Database& database, const Dataset& lines, const QString& target, const QString& storehouse);
// Between the departments that keep the stock.
StockMove arrivalOf(const RowView& header, const RowView& line, const QString& from, const QString& to,
                    const Shelves& shelves);
// Once the stock has moved, the supervision codes follow the goods.
void completeArrival(const Booking& booking, const RowView& header, const Dataset& lines,
                     const Dataset& codes, const QString& codeDepartment);

struct ArrivalStep {
    QString field; // of the header, "T" when it is done
    QString word;  // "收货"
    QString action(bool confirm) const { return (confirm ? "确认" : "取消") + word; }
    QString rightRefusal(bool confirm) const;
};
extern const ArrivalStep receiptStep, acceptanceStep;

// Confirms a step or takes it back, in one transaction. A confirmation stores the shelves of `shown`.
void takeArrivalStep(const ArrivalStep& step, bool confirm, const QString& number, const Dataset& shown = {});
// Books the acceptance that a copy from another account set tells of. False when the stored transfer has it.
bool takeOverAcceptance(const Booking& booking, const RowView& copy);
