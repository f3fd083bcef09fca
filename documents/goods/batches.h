#pragma once
#include "core/data/database.h"

class Asker;

// Which batches serve a quantity that leaves the stock.

// What lies in a storehouse of one drug, earliest expiry first, undated batches before all others; an empty
// storehouse is any of the department.
Dataset availableBatches(Database& database, const QString& department, const QString& storehouse,
                         const QString& drug);

bool isExpired(const RowView& stock);

// Three quantities of a stock row: what belongs to the pharmacy, wherever it is (KCSL); what lies on the
// shelf, without what is lent and with what is borrowed; and what of that may leave, less what is reserved.
double onShelf(const RowView& stock);
double available(const RowView& stock, bool ownOnly = false);
// What a piece costs that leaves: nothing, if its batch came free of charge. Borrowed goods have no cost:
// they take the drug's purchase price. So do goods that aren't there yet, if wanted.
double costOf(const RowView& stock, const QString& drug, bool orPrice);

// The stock row that a line names, among some of its drug.
RowView batchOfLine(const Dataset& batches, const RowView& line);

// Leaves only the batch that the user picks, where the workstation lets its users choose. False when he chose
// none.
bool offerBatches(Dataset& batches, Asker& asker);

struct BatchShare {
    RowView batch; // none: more is asked for than there is
    double quantity = 0;
};
// Spreads a quantity over batches in their order.
QList<BatchShare> allocateBatches(const Dataset& batches, double quantity, int quantityDecimals);
