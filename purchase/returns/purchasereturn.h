#pragma once
#include "documents/paymentlines.h"
#include "purchase/purchasedocument.h"

// Goods that go back to a supplier, who then owes for them.
class PurchaseReturn : public PurchaseDocument, public PaymentLines {
public:
    PurchaseReturn();

    void recalculateTotals() override;
    void requireHeaderForDrugs() const override { requireFilled(head(), "BMBM", "部门"); }
    QList<CopySource> sources() const override;
    void book(const Booking& booking) override;
    // The line goes back at what the batch cost. An empty storehouse is any.
    void takeBatch(const Row& line, const QString& batch, const QString& storehouse = {});

protected:
    void fillNewHeader(const Row& header) override;
    void takePartner(const RowView& supplier) override;
    // Whatever is wrong with the supplier or the drug is a reason to send it back.
    QString supplierRefusal(const QString&) const override { return {}; }
    bool admits(const RowView&, Asker&) override { return true; }
    DrugSearch drugSearch() const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void enterScannedQuantity(const Row& line, const QString& text, Asker&) override {
        enterAsItIs(line, "SL", text);
    }
    bool enterOtherScan(const QString& text, Asker& asker) override { return enterMethodCode(text, asker); }
    void lineCopied(const Row& line, const RowView& sourceLine, const RowView& source) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    Row fillLine(const RowView& drug, DrugEntry entry, const QString& batch, Asker& asker);
    void takeStock(const Row& line, const RowView& stock);
    void split(const Row& line, double quantity);
};
