#pragma once
#include "documents/departmentdocument.h"
#include "documents/paymentlines.h"
#include "settlement/opendocuments.h"

// Money taken from a partner or paid to him. Both are one document: what differs is whose debts it settles.
struct PaymentKind {
    struct Part {
        Balance balance;
        QString field, caption; // of its sum in the header
    };
    QString code;      // "SKD"
    QString word;      // 收 or 付, as in the names of its amounts
    QList<Part> parts; // what it settles: debts, and what was paid in advance the other way
    Balance advance;   // what money becomes that settles nothing yet
    QString partners;  // whom it is usually about: "KH" or "GHS"
    QString onBehalf;  // setting of the workstation: money for other departments, too
};
extern const PaymentKind receiptKind, paymentKind;

class PaymentDocument : public DepartmentDocument, public PaymentLines {
public:
    explicit PaymentDocument(const PaymentKind& kind);

    const PaymentKind& is;

    bool anyDepartment = false; // money taken or paid for other departments, too

    bool isAdvance() const { return isOpen() && head().flag("BJ"); }
    double settledTotal() const { return snapped(lines.sum("XJS")); }

    void loadOpenDocuments(); // in the place of the lines
    void allocate();          // the money over the lines

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    void recalculateTotals() override;
    void check(SaveMode mode) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;
    void rewind(const DocumentCopy& copy) const override;

protected:
    void fillNewHeader(const Row& header) override;
    void takePartner(const RowView& partner) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    void openAmountChanged() override;
    bool isEmptyLine(const RowView& line, SaveMode mode) const override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QString summaryDetail(const RowView& firstLine) const override;
    void posted(Posting posting) override;

private:
    void sumParts();
    Balance balanceOfLine(const RowView& line) const { return balanceOf(line.text("DJLX"), balances_); }

    const QList<Balance> balances_; // of the parts
    QString advance_ = "F";         // new documents begin with what the user chose last
};
