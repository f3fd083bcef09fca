#pragma once
#include "documents/goods/goodsdocument.h"
#include "documents/goods/sellingprices.h"

struct PriceKind {
    QString code, caption;
    QString handler;  // "调价人"
    bool isPromotion; // its prices hold for a period, and change no price table
};
extern const PriceKind adjustmentKind, promotionKind;

// New selling prices of drugs.
class PriceDocument : public GoodsDocument {
public:
    explicit PriceDocument(const PriceKind& kind);

    const PriceKind& is;

    void addCategory(const QString& category, Asker& asker); // "%" is any
    void markUp(const QString& price, double percent);       // from the purchase price
    void fieldChanged(const QString& field) override;
    void cellChanged(const Row& line, const QString& field) override;
    bool ask(Posting posting, Asker& asker) override;
    void book(const Booking& booking) override;

protected:
    void opened() override;
    void fillNewHeader(const Row& header) override;
    void takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) override;
    void checkHeader() override;

private:
    QString pricedDepartment() const; // empty: the prices are the drugs' own

    QDate from_, until_; // a new promotion begins with the period shown last
};

QWidget* priceForm(const PriceKind& kind, QWidget* parent); // TFormKC_TJD, TFormKC_CXD
