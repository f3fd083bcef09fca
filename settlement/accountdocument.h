#pragma once
#include "documents/departmentdocument.h"
#include "documents/paymentlines.h"
#include "settlement/offeredaccounts.h"
#include "settlement/opendocuments.h"

// What tells income, expense and incurred prepaid expense apart: each has lines of an account and an amount,
// and one payment method.
struct AccountKind {
    QString code;
    QString linesName;
    OfferedAccounts accounts;
    const char* amount; // field of the lines
    QString total;      // caption of their sum
    // What the part becomes that isn't paid now. None: all is paid at once, and amortised later.
    std::optional<Balance> open = {};
};
extern const AccountKind incomeKind, expenseKind, prepaidKind;

class AccountDocument : public DepartmentDocument, public PaymentLines {
public:
    explicit AccountDocument(const AccountKind& kind);

    const AccountKind& is;

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    void recalculateTotals() override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;
    void rewind(const DocumentCopy& copy) const override;
    void renewAmortised(); // by others since it was opened

protected:
    void fillNewHeader(const Row& header) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void openAmountChanged() override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString summaryDetail(const RowView& firstLine) const override { return firstLine.text("KMQC"); }
    void checkUnaudit(Database& database, const RowView& storedHeader) const override;
    void beforeRemoval(Database& database) const override;
    void posted(Posting) override { reload(); } // others may have settled some of it since it was opened

private:
    void requireUnsettled(Database& database, const QString& action) const;
    void requireChangeable() const;
};
