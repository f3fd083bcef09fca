#pragma once
#include "core/rules/lines.h"
#include "documents/goods/goodsdocument.h"
#include "masterdata/lookup/prices.h"

// Drugs for a customer at his prices, whether he orders them, buys them or brings them back.
class CustomerDocument : public GoodsDocument {
public:
    RowView customer() const { return customer_.current(); } // none when he doesn't exist any more
    bool isMember() const;
    const QString& priceColumn() const { return priceColumn_; } // of BM_YP

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void fieldChanged(const QString& field) override;
    void repriceLines();
    QString typedPrice() const override; // with tax where the price tags have it
    QString typedAmount() const { return typedPrice() == "DJ" ? "JE" : "HJ"; }
    void requireHeaderForDrugs() const override;

protected:
    CustomerDocument(Kind kind, Goods goods);

    void opened() override;
    void describe(const Row& line, const RowView& drug) const override;
    virtual bool accepts(const RowView& /*customer*/, Asker&) { return true; }
    virtual void applyPriceLevel();
    // For another customer, or another kind of sale. A discount that was agreed with the former one ends.
    void takePriceLevel();

    // The line costs what this customer pays for its drug.
    virtual void priceLine(const Row& line);
    double usualAmount(const RowView& line) const; // that anybody pays for it
    virtual QDate priceDay() const { return head().date("RQ"); }
    double typedDiscount() const; // percent that was agreed for all lines, 100 when none was
    virtual double usualDiscount() const { return typedDiscount(); } // that anybody pays
    virtual double markup() const { return 0; }                      // percent that comes on top
    // Copied lines keep their prices, and so do those that a promotion made.
    virtual bool followsCustomer(const RowView&) const { return true; }
    virtual void allLinesChanged() { recalculateTotals(); }

    // "批发" is for customers who are known as such. What was chosen for one of them doesn't hold for the
    // next, unless the user may choose it himself.
    void takeType(const RowView& customer, const QString& former, const QString& usual);
    // What a document begins with: the user's last choice, as long as he has one.
    static QString allowedType(const RowView& header, const QString& usual);
    // Shows a customer whom another document names. False when he doesn't exist any more.
    bool showCustomer(const QString& code);
    void requireInScope(const RowView& drug) const; // of the customer's business
    // At the audit: the document may have waited until his licence had ended.
    void requireApproved() const;
    // A line for each of another document's that has a quantity. A refused drug keeps none of the others out.
    void copyEachLine(const QString& code, const QString& number, Asker& asker,
                      const std::function<void(const Row& line, const RowView& original)>& fill,
                      const QString& quantity = "SL");

    Dataset customer_;
    QString priceColumn_ = "LSJ";
    double discount_ = 100; // percent that lines cost which allow a discount

private:
    void takePrice(const Row& line, const SellingPrices& prices, const QString& column,
                   double discount) const;
    void forPricedLines(const std::function<void(const Row& line)>& step);

    mutable QHash<QString, SellingPrices> usualPrices_; // promotions ask at every change
};
