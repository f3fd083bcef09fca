#pragma once
#include "purchase/orders/purchaseorder.h"
#include "purchase/purchaseform.h"

// The purchase order, with what the current line's drug cost and how it sells beside the lines.
class TFormCG_DHD : public PurchaseForm {
public:
    explicit TFormCG_DHD(QWidget* parent = nullptr);
    void review(const QString& number, const QString& word) override;

protected:
    void refresh() override;
    void showCurrentLine() override;
    QString exportTitle() const override;

private:
    PurchaseOrder& order() { return static_cast<PurchaseOrder&>(document()); }
    void addProposals();
    void addWholesaler();
    void buildPanel();
    void showDrug(const QString& drug);
    void submit();

    Dataset history_;
    QWidget* panel_ = nullptr;
    QLineEdit *stock_, *days_, *sold_;
    QCheckBox* everywhere_;
    QString shown_, supplier_; // what the panel is about; whom the export names
};
