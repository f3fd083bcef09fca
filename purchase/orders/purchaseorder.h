#pragma once
#include "documents/order.h"
#include "purchase/purchasedocument.h"

// What a department orders from a supplier, perhaps with an advance (YJS). It moves no stock; receipts tell
// its lines what has arrived.
class PurchaseOrder : public Order<PurchaseDocument> {
public:
    PurchaseOrder();

    // Drugs, as rows of BM_YP with the quantity in DHSL. Those that are ordered already may be meant once
    // more, for another shop.
    void addProposed(const Dataset& drugs, Asker& asker);
    // What the lines of another document ("BHD", "DBD") add up to for each drug.
    void addSumsOf(const QString& code, const QString& number, Asker& asker);
    // Into the lines' KCSL. When the wholesaler doesn't answer for one, all stay as they are.
    void markWholesalerStock();

    void fieldChanged(const QString& field) override;
    void book(const Booking& booking) override;
    bool ask(Posting posting, Asker& asker) override;
    void rewind(const DocumentCopy& copy) const override;

protected:
    void fillNewHeader(const Row& header) override;
    void opened() override;
    void takePartner(const RowView& supplier) override;
    DrugSearch drugSearch() const override { return {.department = stockDepartment()}; }
    void quantityChanged(const Row& line) override {
        line.set("WDSL", line.number("SL") - line.number("YDSL"));
    }
    void checkHeader() override;

private:
    void addDrugs(const Dataset& drugs);

    QDate delivery_; // new orders begin with the one shown last
};
