#pragma once
#include "core/rules/partners.h"
#include "documents/paymentlines.h"
#include "sales/customerdocument.h"

// What tells the windows that sell and take back from one another.
struct SalesOptions {
    bool atCounter = false;       // one customer after the other, each paid for at once
    bool choosesSalesman = false; // for every sale anew
    bool lastPrices = false;      // lines take what this customer paid last
    bool mergesRepeated = false;  // a drug entered again raises the quantity of its line
    bool byCodeOnly = false;      // typed texts find drugs by code and bar code, not by initials
    QString type = "零售";        // of new documents, or "批发"
};

// Drugs that go to a customer or come back from him: his prices, the arithmetic of the lines, totals, points
// and what his settlement methods demand. Sale and SalesReturn add what only they do.
class SalesDocument : public CustomerDocument, public PaymentLines {
public:
    SalesOptions options;
    Dataset insurance;  // what the medical insurance settled, at most one row
    QString memberCard; // read for this document

    double doses() const;        // of a herbal prescription: each line's quantity is taken so many times
    bool mayRemoveDrugs() const; // at the counter that is a right of its own
    double undiscountedAmount() const; // of the lines that allow no discount

    // The member whose card was read. Who buys a drug that is sold by name stays: he may be somebody else.
    bool enterCard(const QString& member, const QString& card, Asker& asker);

    void readCustomerAgain(); // he may have paid, or topped up his card, elsewhere meanwhile

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void removeLine(const Row& line) override;
    void recalculateTotals() override;
    // Takes a batch that the user chose from a list.
    virtual void chooseBatch(const Row& line, const QString& batch, const QString& storehouse) = 0;

    // The counter takes the money between the questions about the stock and these two steps.
    virtual void checkSettlement();
    virtual bool authorize(Asker& asker); // the settlement, by the member's card
    virtual bool askAboutStock(Asker& asker);
    virtual void checkBeforePayment() const {} // what the posting would refuse besides the stock
    bool ask(Posting posting, Asker& asker) override;

protected:
    SalesDocument(const QString& code, const QString& findings);

    QVariant today() const override;
    void fillNewHeader(const Row& header) override;
    void fillNewLine(const Row& line) override;
    void opened() override;
    void posted(Posting) override;
    bool choosesHandler() const override;
    void takePartner(const RowView& customer) override;
    virtual bool mayRemove(const RowView& /*line*/) const { return mayRemoveDrugs(); }
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool enterOtherScan(const QString& text, Asker& asker) override;
    bool customerWaits() const override { return options.atCounter; }
    void checkHeader() override;
    void completeHeader() override;

    // --- what sales and returns do differently
    virtual bool needsCard() const; // what was settled by card before a correction began needs it no more
    virtual void takePaymentTerm(const RowView& customer) = 0;
    virtual double pointsMultiple() const;
    virtual double points(double paidWithoutPoints) const; // that a member gets, or gives back
    double pointsEarned(double paidWithoutPoints) const;   // by the goods, before any multiple
    static double paidInKind(const Dataset& payments);     // with points, or with vouchers
    static double pointsOf(const RowView& line);
    virtual Entry enterBatch(const Row& line, const QString& batch) = 0;
    virtual Entry enterQuantity(const Row&, const QString& text) { return text; }
    virtual QString priceQuantity(const Row& line) const; // "" or why the line can't cost so much
    // A line's quantity or amounts have changed.
    virtual void lineChanged(const Row&) { recalculateTotals(); }
    // Such a line is left alone when the others get new prices.
    virtual bool isPricedByPromotion(const RowView&) const { return false; }

    void beginLine(const Row& line, const RowView& drug); // one of it, without batch and price
    void priceLine(const Row& line) override;             // as he paid last, when the user wants that
    QDate priceDay() const override;
    bool followsCustomer(const RowView& line) const override;
    void requireCustomer() const;
    void postToCustomer(const Booking& booking, const QString& balance, MemberSale atAudit);
    void requireFilledForSale(const QString& salesman);

private:
    bool takesLastPrice(const Row& line) const;
    void offerPayment();

    QString lastDepartment_; // that was chosen: the next document begins there
};

void requirePointsRate(); // what a member's points are worth
