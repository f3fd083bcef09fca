#pragma once
#include "stock/storehousedocument.h"

// Clears the value that rounding has left on the empty batches of a storehouse.
class CostAdjustment : public StorehouseDocument {
public:
    CostAdjustment();
    void fieldChanged(const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row&) override { handleMyself(); }
    void departmentChanged() override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void checkHeader() override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void findResidues();
    void requireResidues(Database& database, bool isBooked) const;
};

QWidget* costAdjustmentForm(QWidget* parent); // TFormKC_TZD
