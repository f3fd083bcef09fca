#pragma once
#include "core/rules/lines.h"
#include "documents/goods/goodsdocument.h"
#include "documents/paymentlines.h"

// Goods arriving from a supplier.
class GoodsReceipt : public GoodsDocument, public PaymentLines {
public:
    GoodsReceipt();

    // Choices of the workstation
    bool lastSupplierPrices = false; // a line takes what this supplier charged last
    bool pricesByDepartment = false; // selling prices are those of the department

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void requireHeaderForDrugs() const override;
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void takePartner(const RowView& supplier) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool admits(const RowView& drug, Asker& asker) override;
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void takeImported(const Row& line, const RowView& drug) override;
    bool enterOtherScan(const QString& text, Asker& asker) override { return enterMethodCode(text, asker); }
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void discountChanged();
    void priceLine(const Row& line, double standardPrice);
    void priceImported(const Row& line, const RowView& drug);
    void learnPrices(const Booking& booking) const;
    void deliverOrder(const Booking& booking) const;
    void updateDrug(const Row& drug, const RowView& line) const;

    LineRules rules_;
    QString supplierScope_;
    bool sellingPricesEdited_ = false;
};
