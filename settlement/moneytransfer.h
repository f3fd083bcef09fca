#pragma once
#include "documents/departmentdocument.h"
#include "settlement/offeredaccounts.h"

inline const OfferedAccounts ownMoney{{.names = {"现金", "银行存款"}}};

// Money moved between the pharmacy's own cash and bank accounts. Only its voucher books it.
class MoneyTransfer : public DepartmentDocument {
public:
    MoneyTransfer() : DepartmentDocument({.code = "ZZD", .hasVoucher = true}) {}

protected:
    void fillNewHeader(const Row&) override { handleMyself(); }
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    QString summaryDetail(const RowView&) const override;
};
