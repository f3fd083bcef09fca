#pragma once
#include "documents/openquantities.h"
#include "documents/paymentlines.h"
#include "purchase/purchasedocument.h"

// Goods that go back to a supplier. They leave their batches at the line's amount, and he owes for them.
class PurchaseReturn : public PurchaseDocument, public PaymentLines {
public:
    PurchaseReturn();

    // Takes a batch that the user chose from a list.
    void chooseBatch(const Row& line, const QString& batch, const QString& storehouse);
    void fieldChanged(const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void opened() override;
    void posted(Posting) override { readReceipts(); }
    void fillNewHeader(const Row& header) override;
    void takePartner(const RowView& supplier) override;
    DrugSearch drugSearch() const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    bool takeCode(const QString& code, DrugEntry entry, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void enterScannedQuantity(const Row&, const QString& text, Asker&) override {
        const Row line = lines.current(); // it isn't spread over batches
        requireDrug(line);                // the totals would count a line that isn't saved
        enterAsItIs(line, "SL", text);
    }
    bool enterOtherScan(const QString& text, Asker& asker) override { return enterMethodCode(text, asker); }
    void lineCopied(const Row& line, const Source& source, const RowView& original) override;
    void completeLine(const Row& line, const RowView&) override { places_.complete(line); }
    void openAmountChanged() override;
    QString priceQuantity(const Row& line) override;
    void priceAtDiscount(const Row& line, double price) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    bool acceptsSupplier(Asker& asker);
    bool acceptsPrices(Asker& asker);
    void readReceipts();
    void fill(const Row& line, const RowView& drug, const QString& batch, Asker& asker);
    void takeStock(const Row& line, const RowView& stock); // none: the line has no batch that is in stock
    Dataset stockOf(const RowView& line) const;
    void priceAtCost(const Row& line, const RowView& stock);
    static double taxFactor(const RowView& line);

    Originals receipts_{"RKD"};
    bool writeDownTyped_ = false;
};
