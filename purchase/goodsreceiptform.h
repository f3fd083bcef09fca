#pragma once
#include "documents/documentform.h"
#include "purchase/goodsreceipt.h"

class QCheckBox;

// The goods receipt.
class TFormCG_RKD : public DocumentForm {
public:
    explicit TFormCG_RKD(QWidget* parent = nullptr);
    ~TFormCG_RKD() override;

protected:
    void refresh() override;
    void lineButton(const Row& line, const QString& field) override;
    void runCommand(int command) override;

private:
    GoodsReceipt& receipt() { return static_cast<GoodsReceipt&>(document()); }
    QCheckBox* addPriceChoice(const QString& text, const QString& name, const QString& key,
                              bool GoodsReceipt::*choice);
    void import();

    QPushButton* assign_;
};
