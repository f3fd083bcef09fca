#pragma once
#include "stock/storehousedocument.h"

// The components on the lines become the kit in the header, which costs what they did and a fee.
class Assembly : public StorehouseDocument {
public:
    Assembly();

    bool enterKit(const QString& text, DrugSearch::By by, Asker& asker);
    void fieldChanged(const QString& field) override;
    void recalculateTotals() override;
    bool ask(Posting posting, Asker& asker) override;

protected:
    void fillNewHeader(const Row&) override { handleMyself(); }
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    DrugSearch drugSearch() const override { return drugsAtHand(DrugSearch::InStockOrUnmanaged); }
    bool guessesCost() const override { return true; } // parts that no stock is kept of have a price, too
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> headerMoves() const override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void endWithParts();
    void expand();
    Dataset batchesByNumber(const RowView& line) const;
};
