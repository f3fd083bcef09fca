#pragma once
#include "core/data/database.h"

class Asker;

// Which batches serve a quantity that leaves the stock.

// What lies in a storehouse of one drug, earliest expiry first, undated batches before all others; an empty
// storehouse is any of the department.
Dataset availableBatches(Database& database, const QString& department, const QString& storehouse,
                         const QString& drug);

bool isExpired(const RowView& stock);

// The stock row that a line names, among some of its drug.
RowView batchOfLine(const Dataset& batches, const RowView& line);

// Leaves only the batch that the user picks, where the workstation lets its users choose.
void offerBatches(Dataset& batches, Asker& asker);

struct BatchShare {
    RowView batch; // none: more is asked for than there is
    double quantity = 0;
};
// Spreads a quantity over batches in their order. The preferred batch alone serves when it has enough.
QList<BatchShare> allocateBatches(const Dataset& batches, double quantity, const QString& preferredBatch,
                                  int quantityDecimals);
