#pragma once
#include "documents/departmentdocument.h"
#include "settlement/offeredaccounts.h"

inline const OfferedAccounts chargedAccounts{{.names = {"营业费用", "管理费用", "财务费用"}}};

// Charges parts of a department's prepaid expenses to one expense account.
class Amortisation : public DepartmentDocument {
public:
    Amortisation();

    void cellChanged(const Row&, const QString&) override { recalculateTotals(); }
    void check(SaveMode mode) override;
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row&) override { handleMyself(); }
    void departmentChanged() override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    bool isEmptyLine(const RowView& line, SaveMode mode) const override;
    void checkHeader() override;
    QString summaryDetail(const RowView& firstLine) const override;
    void posted(Posting posting) override;

private:
    void LoadAmortisableLines();
    void renewOpenAmounts();
    void checkAmount(int position, const RowView& prepaid) const;
};

// The audited amortisations of one line of an incurred prepaid expense.
Dataset amortisationsOf(const RowView& prepaidLine);
