#pragma once
#include "documents/goods/goodsform.h"
#include "sales/orders/salesorder.h"

// The sales order, with what its customer last bought of the current drug beside the lines.
class TFormXS_DHD : public GoodsForm {
public:
    explicit TFormXS_DHD(QWidget* parent = nullptr);
    void review(const QString& number, const QString& word) override;

protected:
    QStringList pickDrugs() override;
    void showCurrentLine() override;
    void runCommand(int command) override;
    QString exportTitle() override;
    void closeEvent(QCloseEvent* event) override;

private:
    SalesOrder& order() { return static_cast<SalesOrder&>(document()); }
    void copyFrom(const QString& code, const QString& title);

    Dataset sales_;
    QString salesOf_; // customer and drug
    DataGrid* history_ = nullptr;
};
