/*
 * Declares the receipt's form, which reaches the document held by its base class as a
 * GoodsReceipt.
 */
#pragma once
#include "purchase/goodsreceipt.h"
#include "purchase/purchaseform.h"

// The goods receipt.
class TFormCG_RKD : public PurchaseForm {
public:
    explicit TFormCG_RKD(QWidget* parent = nullptr);

protected:
    void refresh() override;
    void lineButton(const Row& line, const QString& field) override;

private:
    // The cast holds because the constructor gives the base form a GoodsReceipt.
    GoodsReceipt& receipt() { return static_cast<GoodsReceipt&>(document()); }

    QCheckBox* pricesByDepartment_;
};
