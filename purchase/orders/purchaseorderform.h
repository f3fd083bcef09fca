#pragma once
#include "purchase/orders/purchaseorder.h"
#include "purchase/purchaseform.h"

// The purchase order, with what is known of the current line's drug beside it.
class TFormCG_DHD : public PurchaseForm {
public:
    explicit TFormCG_DHD(QWidget* parent = nullptr);
    void review(const QString& number, const QString& word) override;

protected:
    void refresh() override;
    void showCurrentLine() override;
    QString exportTitle() override;

private:
    PurchaseOrder& order() { return static_cast<PurchaseOrder&>(document()); }
    void addSources();
    void addSidePanel();
    void addWholesalerCommands();
    void send();

    QWidget* panel_ = nullptr;
    Dataset purchases_;
    QLabel *stock_, *sold_;
    QLineEdit* days_;
    bool allDepartments_ = false;
    QString panelShows_; // drug, department and days
    QPushButton *mark_ = nullptr, *send_ = nullptr;
};
