#pragma once
#include "documents/goods/goodsdocument.h"

// A document about the batches of one storehouse, which its header names.
class StorehouseDocument : public GoodsDocument {
public:
    QString storehouse() const { return head().text(storehouseField_); }
    virtual QString priceColumn() const { return "CBJJ"; } // of the drugs, or the cost

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void requireHeaderForDrugs() const override;

protected:
    StorehouseDocument(Kind kind, Goods goods);

    void departmentChanged() override;
    void renewLines() override;
    virtual bool meansBatch(const RowView& line) const; // and no other one: that of a scanned pack
    // The storehouse in this field stays if the department has it; its only one is taken by itself.
    void fitStorehouse(const QString& field, const QString& department);
    void nameStorehouse(const QString& field, const QString& department);

    DrugSearch drugsAtHand(DrugSearch::Offer offer = DrugSearch::InStock) const;
    // Leaves of the storehouse's batches what isn't on a line: a command given twice adds nothing twice.
    void leaveOutLines(Dataset& stock) const;
    // With its dates, cost and shelf; none leaves the line without a batch.
    virtual void takeBatch(const Row& line, const RowView& stock);
    virtual void takeCost(const Row& line, double cost) { line.set("DJ", cost); }
    virtual bool guessesCost() const; // of goods that aren't there yet
    Entry enterBatch(const Row& line, const QString& text);

    // Answers "" or the refusal to show for an amount that got too large; it is 0 then.
    static QString calculateAmount(const Row& line);
    // Of the drug and batch in a line or the header: into the storehouse, or with -1 out of it.
    StockMove moveOf(const RowView& row, int sign, const char* value = "JE") const;
    static QList<std::pair<QString, QVariant>> detailsOf(const RowView& row);

private:
    const QString storehouseField_;
};
