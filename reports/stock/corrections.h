#pragma once
#include "reports/stock/movements.h"

// What changes stock rows without a document. Each is one transaction on locked rows; a Failure has stored
// nothing.

// Empty rows are of no use to anybody, whichever department they belong to. One that still has something
// reserved, lent or borrowed is not empty.
void deleteEmptyStock();

// One stock row, edited by hand.
class StockCorrection {
public:
    explicit StockCorrection(const QVariantList& key); // department, storehouse, drug, batch

    Dataset stock;

    void fieldChanged(const QString& field);
    void save(); // refused when goods have moved since the row was read
};

// Refuses a ledger that isn't the one of a single stock row.
void requireOneStockRow(const ReportRequest& ledger);
// Gives that row the ledger's closing balance, provided that the one shown is that of all documents now.
void restoreStock(const ReportRequest& ledger, const Holding& shown);

// The lines of one drug in an audited document, which are to get another cost.
struct Recosting {
    QString kind, number; // "销售出库单"
    QString drug, batch;  // without a batch, all lines of the drug

    void check() const; // what would be refused, before the user is asked
    void apply(double cost) const;
};
