#pragma once
#include "documents/order.h"
#include "sales/customerdocument.h"

// What a customer has ordered, perhaps with an advance (YJS). Its audit reserves the goods, in a stock row of
// its own for each drug; sales slips deliver them. What he doesn't want any more is given up by ending it
// (ZZ).
class SalesOrder : public Order<CustomerDocument> {
public:
    SalesOrder();

    QString type = "零售"; // of new orders, or "批发"

    // The lines of a sales order ("XDD") at its prices, or of a purchase order ("DHD") at this customer's.
    void copyLines(const QString& code, const QString& number, Asker& asker);
    Dataset lastSalesOf(const QString& drug) const; // to this customer

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;
    void rewind(const DocumentCopy& copy) const override;

protected:
    void fillNewHeader(const Row& header) override;
    void fillNewLine(const Row& line) override { line.set("SL", QVariant()); } // until there is a drug
    bool accepts(const RowView& customer, Asker& asker) override;
    void takePartner(const RowView& customer) override;
    DrugSearch drugSearch() const override { return {.department = stockDepartment()}; }
    bool admits(const RowView& drug, Asker& asker) override;
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void completeHeader() override;
    void openFieldsChanged(Transaction& transaction, const Row& order, Dataset& lines) const override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void setQuantity(const Row& line, double quantity) const;
};

// Asks before goods are sold that other orders have reserved.
bool acceptReserved(Asker& asker, const QString& department, const QStringList& orders, const Dataset& sold,
                    QString& declined);
// Counts the lines of a slip as delivered, or takes that back. Orders that aren't audited are passed over.
void deliverSalesOrders(const Booking& booking, const QStringList& orders, const Dataset& sold);
