#pragma once
#include "core/rules/lines.h"
#include "documents/goods/goodsdocument.h"

class QJsonArray;

// Drugs on their way from a supplier or back to him: how he is found, how a drug is tested, filled in and
// priced, the arithmetic of a line, and the copies by which one such document follows from another.
class PurchaseDocument : public GoodsDocument {
public:
    // What a kind takes of another one.
    struct Source {
        QString code;
        QString quantity;
        bool once = false;      // offered until it was copied
        bool isPattern = false; // only saves typing: nothing ties the copy to it
    };
    struct Terms {
        QString handler; // "入库人"
        QList<Source> sources;
        bool buys = true;           // supplier and drugs must be approved and within their scopes
        bool needsSupplier = false; // a default one that doesn't exist gives way to the first
        // Where the quality rules hold, drugs are entered only beside those that came from such a source.
        QString step = {}, stepBefore = {}, sourceNames = {};
    };

    const Terms terms;
    bool lastSupplierPrices = false; // a line takes what this supplier charged last

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void removeLine(const Row& line) override;
    void check(SaveMode mode) override;
    void requireHeaderForDrugs() const override;
    void repriceLines(); // by the supplier's last prices, if the user wants those
    QString typedPrice() const override { return lineRules().tracksTaxedCost() ? "DJ_HS" : "DJ"; }

    // Refuses a kind of source that leaves out a step of the quality rules.
    void requireSource(const QString& code) const;
    // Copies add lines, and test none of their drugs: what was ordered or has arrived must be recorded. One
    // that fails leaves the lines as they were.
    void copyDocument(const Source& source, const QString& number, Asker* asker = nullptr);
    // These answer what no drug was found for, as a text for the user.
    QString copyWholesalerLines(const QJsonArray& sent, const QString& bill);
    QString copyNetworkCodes(const QJsonArray& packs, const QString& enterprise, const QString& bill);

protected:
    PurchaseDocument(Kind kind, Goods goods, Terms terms);
    static QList<Total> totalsWithoutDiscount() { return tradeTotals().first(6); }
    static double expectedPrice(const RowView& drug); // what it cost last, or should cost
    static double usualPrice(const RowView& drug);    // whoever delivers it

    void fillNewHeader(const Row& header) override;
    void opened() override;
    void takePartner(const RowView& supplier) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    bool admits(const RowView& drug, Asker& asker) override;
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void takeImported(const Row& line, const RowView& drug) override;
    void checkHeader() override;
    void beforeRemoval(Database& database) const override;

    // Whose selling prices the lines show; empty: the drugs' own.
    virtual QString pricedDepartment() const { return {}; }
    // A line has got its drug, by whatever way; `source` is the header that it was copied from, if any.
    virtual void completeLine(const Row& /*line*/, const RowView& /*source*/) {}
    virtual void quantityChanged(const Row&) {}
    virtual QString priceQuantity(const Row& line); // answers "" or a refusal
    virtual void priceAtDiscount(const Row& line, double price);
    // How a copy goes on where the kinds differ.
    virtual void lineCopied(const Row& /*line*/, const Source&, const RowView& /*original*/) {}
    virtual void pricePack(const Row& line, const RowView& drug);

    void beginLine(const Row& line, const RowView& drug); // one of it, without batch and price
    void priceLine(const Row& line, double standardPrice);
    void setQuantity(const Row& line, double quantity); // with all that follows on the line
    void addAll(const std::function<void()>& add);      // the frame of every copy

private:
    double discount() const { return header.has("ZDZK") ? head().number("ZDZK") : 100; }
    bool isStepBefore(const QString& source) const;
    Failure stepIsMissing() const;
    void requireStepBefore() const;
    void requireSupplier(const QString& code, const QString& name) const;
    Dataset readScope();
    void readSupplier(); // by his code, and nothing else that follows from him
    void priceImported(const Row& line, const RowView& drug);
    bool priceAsCopied(const Row& line);  // false: no other line tells what its drug costs
    void handOverSource(const Row& line); // before it goes, or gets another drug
    // Part of a copied line costs its part of what that did, unless it has got another price.
    void takeShare(const Row& line, const RowView& original) const;

    bool isBegunHere_ = false; // in this window, also when it has been saved since
    QString supplierScope_;
};
