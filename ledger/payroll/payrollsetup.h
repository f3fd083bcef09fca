#pragma once
#include "ledger/setuprows.h"

// Earnings and deductions. Each keeps its column of the sheet, LM, wherever it is moved in their order.
class PayrollItems : public SetupRows {
public:
    PayrollItems();

protected:
    QString useOf(const RowView& row) const override;
    QString fault(const RowView& row) const override;
    void complete(const Row& row) override;
    void store(Transaction& transaction) override;
};

// SX is the lower bound of a bracket and XX the upper one, unless they were entered as their titles say.
class TaxBrackets : public SetupRows {
public:
    TaxBrackets();
    double taxOf(double taxable) const;

protected:
    void fillNew(const Row& row, const CodeNode& place) const override;
    QString fault(const RowView& row) const override;

private:
    bool isAsTitled() const;
};
