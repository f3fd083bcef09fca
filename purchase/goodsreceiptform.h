#pragma once
#include "documents/goods/goodsform.h"
#include "purchase/goodsreceipt.h"

class QCheckBox;

// The goods receipt.
class TFormCG_RKD : public GoodsForm {
public:
    explicit TFormCG_RKD(QWidget* parent = nullptr);

protected:
    void refresh() override;
    void lineButton(const Row& line, const QString& field) override;
    QStringList pickDrugs() override;
    void runCommand(int command) override;

private:
    GoodsReceipt& receipt() { return static_cast<GoodsReceipt&>(document()); }
    QCheckBox* addPriceChoice(const QString& text, const QString& name, const QString& key,
                              bool GoodsReceipt::*choice);
};
