#pragma once
#include "documents/departmentdocument.h"
#include "documents/paymentlines.h"

// A document about a member's card or points. He changes neither its department nor its handler.
class MemberDocument : public DepartmentDocument {
public:
    QString member; // whom new ones are about, if that is known

protected:
    using DepartmentDocument::DepartmentDocument;
    void fillNewHeader(const Row& header) override;
    void takePartner(const RowView& partner) override;
    QString summaryDetail(const RowView&) const override { return head().text("DWMC"); }
    // Changes his locked row.
    void bookOnMember(const Booking& booking, const std::function<void(const Row& member)>& change);
};

// Money paid onto a card. The bonus is credited too, but nobody pays it.
class TopUp : public MemberDocument, public PaymentLines {
public:
    TopUp();
    Dataset types;

    bool hasFixedAmount() const { return isOpen() && head().number("ZS") > 0; }
    QString refund(bool isDeleted) const; // "" or what the member gets back after a correction
    void fieldChanged(const QString& field) override;
    void book(const Booking& booking) override;

protected:
    void opened() override;
    void fillNewHeader(const Row& header) override;
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
    void openAmountChanged() override;

private:
    void readTypes();
};

// Points traded for a gift.
class Redemption : public MemberDocument {
public:
    Redemption() : MemberDocument({.code = "DFD"}) {}
    void book(const Booking& booking) override;

protected:
    Entry enterField(const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;
};

// All the points that a member has spent; the last row holds the totals.
Dataset redemptionHistory(const QString& member);
