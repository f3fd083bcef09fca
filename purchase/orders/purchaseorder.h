#pragma once
#include "documents/paymentlines.h"
#include "purchase/purchasedocument.h"

// What a department orders from a supplier, and pays him in advance (YJS).
class PurchaseOrder : public PurchaseDocument, public PaymentLines {
public:
    PurchaseOrder();

    QList<CopySource> sources() const override;
    void book(const Booking& booking) override;
    // Asks the wholesaler what he has of each drug. Without every answer the figures stay as they were.
    void markUpstreamStock();

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void takePartner(const RowView& supplier) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    DrugSearch drugSearch() const override { return {.department = stockDepartment()}; }
    void quantityChanged(const Row& line) override;
    void openAmountChanged() override {} // only the advance is ever settled
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    void completeHeader() override;
    void checkUnaudit(Database& database, const RowView& storedHeader) const override;

private:
    QDate delivery_; // of the order shown last
};
