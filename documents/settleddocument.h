#pragma once
#include "documents/document.h"

// A document whose amount is paid now, in part or later, by one method or spread over several accounts.
class SettledDocument : public Document {
public:
    const Dataset& methods() const { return methods_; }
    RowView method() const { return isOpen() ? methods_.find({{"BM", head().text("JSFSBM")}}) : RowView(); }

    void fieldChanged(const QString& field) override;

protected:
    static QList<Total> goodsTotals(); // of what is bought or sold

    bool enterOtherScan(const QString& text, Asker& asker) override;

    // What is paid now stands in the field `paid` of the header.
    SettledDocument(Kind kind, const QList<int>& methodKinds, const QString& paid = "XJS");

    // Most documents come with the kind of invoice that the one before had.
    void takeUsualInvoiceKind(const Row& header) const;
    virtual void methodChanged();
    void paidNowChanged();
    virtual void openAmountChanged(); // after the total or what is paid of it

private:
    const QString paid_;

    const Dataset methods_;
};
