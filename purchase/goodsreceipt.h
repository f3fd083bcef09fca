#pragma once
#include "core/rules/lines.h"
#include "documents/lineplaces.h"
#include "documents/settleddocument.h"

// Goods arriving from a supplier.
class GoodsReceipt : public SettledDocument {
public:
    GoodsReceipt();

    // Choices of the workstation
    bool lastSupplierPrices = false; // a line takes what this supplier charged last
    bool pricesByDepartment = false; // selling prices are those of the department

    // Without a storehouse that serves all lines, each line names its own.
    bool hasStorehouse() const { return places_.hasStorehouse(); }

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void fieldChanged(const QString& field) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void cellChanged(const Row& line, const QString& field) override;
    bool enterDrug(const QString& text, DrugEntry entry, Asker& asker) override;
    bool enterSupervisionCode(const QString& code, DrugEntry entry, Asker& asker) override;
    void recalculateTotals() override;

    // Without these no drug can be entered.
    void requireSupplierAndDepartment() const;
    void enterStorehouse(const Row& line, const CodeName& storehouse) { places_.put(line, storehouse); }
    // Gives a line from a workbook what that doesn't say. Refused when it names no drug.
    void completeImported(const Row& line);

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void departmentChanged() override;
    void takePartner(const RowView& supplier) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;
    void postBeforeStock(Transaction& transaction, Posting posting) override;
    void postAfterStock(Transaction& transaction, Posting posting) override;

private:
    void discountChanged();
    void priceLine(const Row& line, double standardPrice);
    void requireTradable(const RowView& drug) const;
    void fillFromDrug(const Row& line, const RowView& drug) const; // all but what it costs
    void priceImported(const Row& line, const RowView& drug);
    void updateDrug(const Row& drug, const RowView& line) const;

    LineRules rules_;
    QString supplierScope_;
    LinePlaces places_;
    bool sellingPricesEdited_ = false;
};
