#pragma once
#include "documents/document.h"

// An invoice may be written long after the goods have moved, and so may a remark.
inline const Document::Fields invoicedLater{{"PJLX", "PJHM", "BZ"}, {}};

// In whose shift the money of a corrected or deleted document counts: "" for the user himself.
QString takenBy(const RowView& header);

// How a document's amount is paid: now, in part or later, by one method (JSFSBM) or spread over several
// accounts. A kind has them by deriving from this class besides its Document; they follow the header by
// themselves.
class PaymentLines {
public:
    Dataset settlement;

    const Dataset& methods() const { return methods_; } // as they were when the document was opened
    RowView method() const;

protected:
    // What is paid now stands in the field `paid` of the header.
    PaymentLines(Document& document, const QList<int>& methodKinds, const QString& paid = "XJS");
    ~PaymentLines() = default;

    // The workstation's method, or the first one when this document doesn't offer that.
    QString usualMethod() const;
    // For a new header: that method, and the kind of invoice that the document before had.
    void takeUsualMethod();
    void takeUsualInvoiceKind();
    // For the bar-code box. False when the text is no method's code.
    bool enterMethodCode(const QString& text, Asker& asker);
    // The same for what was typed a box too early, into an amount.
    bool takeMethodCode(const QString& text, Asker& asker);

    virtual void methodChanged();
    void requireMethod() const; // what is paid by none would be in no account
    void paidNowChanged();
    // What was handed over at a shift stays as it was, way by way, whatever else is corrected.
    void keepHandedOver(const Booking& booking);
    virtual void openAmountChanged(); // after the total or what is paid of it

private:
    void follow(const QString& field);
    void askForAccounts(const QString& changed) const;

    Document& document_;
    const QString paid_;
    const QList<int> methodKinds_;
    Dataset methods_;
};
