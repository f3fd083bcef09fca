/*
 * Runs the window for sales slips around the Sale that it hands to the base form. Lines can come
 * from an order, from another slip or by import; the form asks for the source and leaves the
 * reckoning to the Sale. Paying goes through a SalePayment built on that same Sale. If a
 * settlement leaves money to give back, one text serves both the message after auditing and the
 * notice on removal.
 */
#include "sales/salesslipform.h"

#include "core/print/printing.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "members/messages/notices.h"
#include "sales/officelayout.h"
#include "sales/salepaymentform.h"
#include "sales/saleprint.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QToolButton>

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
    QMenu* copies = addCommandMenu("tbCK", "edit-copy", "参考[&K]");
    addMenuItem(copies, "PopupMenu1_DHD", "销售订货单(&D)", [this] { copyFrom("XDD", "销售订货单"); });
    addMenuItem(copies, "PopupMenu1_XSD", "销售出库单(&C)", [this] { copyFrom("XSD", "销售出库单"); });
    commands()->add("tbImport", "document-import", "导入[&M]", [this] {
        // The columns follow from how this sale is typed: where the typed amount is JE, JE is the
        // last one, otherwise SE and HJ come in as well.
        importLines("SCPH XS JS SS " + sale().typedPrice() +
                    (sale().typedAmount() == "JE" ? " JE" : " JE SE HJ"));
        // Runs once behind the import, when the new lines are in place.
        edit([this] { sale().followStock(); });
    });
    // The commands are found by object name, so both must have been added before this point. A
    // toolbar shows a plain action as a QToolButton, which is what the cast relies on.
    for (const char* seldom : {"tbSZBL", "tbHotKey"}) // a small screen has no room for all captions
        static_cast<QToolButton*>(commands()->widgetForAction(findChild<QAction*>(seldom)))
            ->setToolButtonStyle(Qt::ToolButtonIconOnly);
    byCategory_ = addSwitch("分类打印", "CheckBox_Class", "FL", false);
    lineTools()->addWidget(byCategory_);
    refresh();
}

// The customer comes first because it narrows the choice of documents. The code is also the stem
// of the table, so XDD is looked up in XDD_ZB. If the choice is given up, number is empty and the
// sale stays as it was.
void TFormXS_XSD::copyFrom(const QString& code, const QString& title) {
    requireFilled(sale().head(), "DWBM", "客户");
    sale().requireHeaderForDrugs();
    const QString number = ChooseReferenceDocument(this, {.table = code + "_ZB",
                                                          .title = title,
                                                          .department = sale().stockDepartment(),
                                                          .partner = sale().head().text("DWBM"),
                                                          .columns = referenceColumns(),
                                                          .toDeliver = true});
    if (!number.isEmpty())
        sale().copyLines(code, number, asker());
}

bool TFormXS_XSD::assignPayment() {
    // What is stored about a member may have changed since the slip was begun, so it is read again
    // before the payment is built. An audited slip keeps what it was settled with.
    if (!sale().isAudited() && sale().isMember())
        sale().readCustomerAgain();
    // The payment lives on the stack and ends with this call, so the dialog must be through with
    // it when it returns.
    SalePayment payment(sale());
    return AssignSalePayment(this, payment);
}

bool TFormXS_XSD::printNow() {
    if (!byCategory_->isChecked())
        return SalesForm::printNow();
    // This way answers false whatever was printed; the base form's own answer is passed on just
    // for the usual printing.
    printByCategory(this, GetDocumentPrintFormat(code()), report());
    return false;
}

// The line breaks in front set the text off from a question to which it is appended; an empty text
// gets none, so the caller can test for it.
QString TFormXS_XSD::refund(bool isDeleted) {
    const QString back = moneyGoingBack(sale().settlement, isDeleted);
    return back.isEmpty() ? back : "\n\n" + back + takenBy(sale().head());
}

// The text stands alone here, so the line breaks that refund puts in front are trimmed off.
void TFormXS_XSD::audited() {
    // What a shift has handed over stays as it was.
    if (const QString back = refund(false).trimmed(); !back.isEmpty() && sale().head().isEmpty("ID_JBD"))
        MsgBox(this, back);
    SendConsumeNotice(this, sale().head(), sale().memberCard);
}
