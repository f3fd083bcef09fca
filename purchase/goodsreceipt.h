/*
 * Declares the receipt document, which joins a purchase document's header and lines with payment
 * lines. Typed text comes in through enterCell, changes are followed up in fieldChanged and
 * cellChanged, and ask puts its questions through an Asker and can answer false. The private
 * helpers that return questions, prices or drug lists are const, so gathering them leaves the
 * receipt's own state alone.
 */
#pragma once
#include "documents/paymentlines.h"
#include "purchase/purchasedocument.h"

// The bare name is enough for a QList of it as a return type; code that calls typedPrices needs
// the full definition.
struct PriceChange;

// Goods arriving from a supplier.
class GoodsReceipt : public PurchaseDocument, public PaymentLines {
public:
    GoodsReceipt();

    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void fillNewHeader(const Row& header) override;
    void takePartner(const RowView& supplier) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void renewLines() override;
    QString pricedDepartment() const override;
    // A scan that reaches this hook is tried as a method code, and the caller gets
    // enterMethodCode's answer unchanged.
    bool enterOtherScan(const QString& text, Asker& asker) override { return enterMethodCode(text, asker); }
    void completeLine(const Row& line, const RowView&) override { places_.complete(line); }
    void lineCopied(const Row& line, const Source& source, const RowView& original) override;
    void pricePack(const Row& line, const RowView& drug) override;
    void checkHeader() override;
    void checkLine(const RowView& line, SaveMode mode) override;
    QList<StockMove> stockMoves(const RowView& line) const override;

private:
    void learnPrices(const Booking& booking) const;
    void keepPrices(const Booking& booking);
    QSet<QString> boughtSince(Database& database) const;
    void learnPrice(const Row& drug, const RowView& line) const;
    QStringList drugsWithOwnPrices() const;
    QList<PriceChange> typedPrices() const;
    StockQuestion questionAboutLostPrices() const;
    QList<StockQuestion> questionsAboutUnpriced() const;
    StockQuestion questionAboutOrderedPrices() const;
    QStringList drugsKeepingPrices() const; // of this receipt, when it is unaudited
    bool acceptsOtherBatches(Asker& asker);
    bool leavesNothingBehind(Asker& asker);
};
