#pragma once
#include "documents/goods/stockposting.h"

// What holds for a line that brings a batch into the stock, whether it is bought or was there at the start.

// Whether a line of goods that are there, or were sold from there, lacks its expiry date. A batch that lies
// without one came before its drug had a shelf life.
bool lacksStockedExpiry(const RowView& line);

enum class LinePart { Expiry, StockedExpiry, Batch, Codes, Quantity, Storehouse };
// Refuses a line, also an outgoing one, for the first of these that its drug needs and that it lacks.
void requireParts(const Dataset& lines, const RowView& line, std::initializer_list<LinePart> parts);

// Packs are often scanned before the batch is typed, and found again by it when they are sold.
void giveBatchToCodes(const RowView& line, Dataset& codes);

// Changes the drugs of all lines. Of several lines of one drug, the first has the last word.
void changeDrugs(const Booking& booking, const Dataset& lines,
                 const std::function<void(const Row& drug, const RowView& line)>& change);

// Whether other deliveries than that of these lines have brought a drug: asked for all of them at once, when
// the first one matters.
class OtherDeliveries {
public:
    OtherDeliveries(Database& database, const Dataset& lines) : database_(database), lines_(lines) {}
    bool brought(const RowView& drug);

private:
    Database& database_;
    const Dataset& lines_;
    std::optional<QSet<QString>> drugs_;
};

// The first delivery of a drug teaches its shelf life, where its record only has a guess. With the delivery,
// what it taught is taken back.
void learnShelfLife(const Booking& booking, OtherDeliveries& others, const Row& drug, const RowView& line);
void learnShelfLives(const Booking& booking, const Dataset& lines);

// The earliest expiry date counts for all of a batch, unless somebody has read it on the goods. Where only
// lines that are taken back have told it, that of the other goods does again. Lines without a storehouse of
// their own lie in the given one.
void forgetDates(const Booking& booking, const QString& department, const QString& storehouse,
                 const Dataset& lines);

// Quantity and amount go into the line's storehouse; its dates and shelf go onto the stock row.
StockMove incomingMove(const QString& department, const RowView& line);
