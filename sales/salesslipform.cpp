#include "sales/salesslipform.h"

#include "core/print/printing.h"
#include "members/messages/notices.h"
#include "sales/officelayout.h"
#include "sales/salepaymentform.h"
#include "sales/saleprint.h"

#include <QBoxLayout>
#include <QCheckBox>

namespace {

DocumentLayout describe() {
    DocumentLayout layout = officeLayout({.field = "SKQX", .caption = "收款期限(天)："}, "应收：");
    layout.name = "TFormXS_XSD";
    layout.caption = "销售出库单";
    layout.columns << GridColumn{.field = "YXFL"};
    layout.footer << QList<FieldBox>{{.field = "SK", .caption = "收款：", .name = "DBEdit_SK"},
                                     {.field = "ZL", .caption = "找零：", .readOnly = true},
                                     {.field = "WJS", .caption = "未收：", .readOnly = true}} +
                         authorBoxes();
    return layout;
}

} // namespace

TFormXS_XSD::TFormXS_XSD(QWidget* parent) : SalesForm(std::make_unique<Sale>(), describe(), parent) {
    byCategory_ = addSwitch("分类打印", "CheckBox_Class", "FL", false);
    lineTools()->addWidget(byCategory_);
    refresh();
}

void TFormXS_XSD::assignPayment() {
    SalePayment payment(sale());
    AssignSalePayment(this, payment);
}

bool TFormXS_XSD::printNow() {
    if (!byCategory_->isChecked())
        return SalesForm::printNow();
    printByCategory(this, GetDocumentPrintFormat(code()), report());
    return false;
}

void TFormXS_XSD::audited() {
    SendConsumeNotice(this, sale().head(), sale().memberCard);
}
