#pragma once
#include "core/rules/lines.h"
#include "documents/goods/goodsdocument.h"

class QJsonArray;

QList<Document::Total> purchaseTotals();   // of documents without a discount of their own
double expectedPrice(const RowView& drug); // what it cost last, or should cost
inline const QStringList sellingPrices = {"PFJ", "LSJ", "HYJ"};

// An audited document of another kind, or of the same, whose lines can be copied.
struct CopySource {
    QString kind;            // "DHD"
    QString caption;         // in the menu
    QString quantity = "SL"; // the field of its lines that becomes the quantity
    QStringList fields = {}; // copied besides the drug and its purchase prices
    bool takesSupplier = false;
    bool once = false;   // it is offered until somebody has picked it
    bool summed = false; // it only says what is needed: one line for each drug, at the drug's price
};

// What is ordered from a supplier, comes from him or goes back to him.
class PurchaseDocument : public GoodsDocument {
public:
    bool lastSupplierPrices = false; // a line takes what this supplier charged last

    bool enterPartner(const QString& text, bool typed, Asker& asker) override;
    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    void recalculateTotals() override;
    void requireHeaderForDrugs() const override;

    virtual QList<CopySource> sources() const = 0;
    // Adds its lines. They were tested when they were entered, and aren't again.
    void copy(const CopySource& source, const QString& number);
    // Adds a line for each row with YPBM and SL, at the drug's price.
    void addNeeded(const Dataset& needed);
    // These answer what was left out because no drug is known for it.
    QStringList copyWholesalerLines(const QJsonArray& sent);
    QStringList copyNetworkCodes(const QJsonArray& sent, const QString& enterprise);

protected:
    PurchaseDocument(Kind kind, Goods goods, const QString& handlerCaption);

    void opened() override;
    void takeDefaultSupplier(bool orFirst);
    virtual QString supplierRefusal(const QString& code) const;
    void takePartner(const RowView& supplier) override;
    void nameSupplier(const RowView& supplier); // nothing else of the header follows

    bool admits(const RowView& drug, Asker& asker) override;
    void describe(const Row& line, const RowView& drug) const override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void takeImported(const Row& line, const RowView& drug) override;
    Entry enterCell(const Row& line, const QString& field, const QString& text, Asker& asker) override;
    void checkHeader() override;

    Row beginLine(const RowView& drug, DrugEntry entry); // one unit, without batch, place and price
    virtual void quantityChanged(const Row&) {}          // by whichever way
    void setQuantity(const Row& line, double quantity);
    void priceLine(const Row& line, double standardPrice);
    void setPrice(const Row& line, const QString& field, double price); // at the document's discount

    // All of them or, after a Failure, none.
    void addLines(const std::function<void()>& add);
    // What comes from outside has neither a source header nor a kind.
    virtual void lineCopied(const Row& /*line*/, const RowView& /*sourceLine*/, const RowView& /*source*/) {}
    virtual void copied(const CopySource&, const QString& /*number*/) {}

    const LineRules rules_;

private:
    double discount() const;
    void readSupplierScope();
    void discountChanged();
    void priceImported(const Row& line, const RowView& drug);
    void copyLine(const CopySource& source, const RowView& header, const RowView& from, const RowView& drug);

    const QString handlerCaption_;
    QString supplierScope_;
};
