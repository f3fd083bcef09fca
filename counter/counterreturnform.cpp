/*
 * Takes back goods at the till and pays the customer in one step. The return is filled from a sale
 * through copySale(), from chosen drugs or from codes; finishReturn() then gives it to takeBack(),
 * which gets splitRefund() as a callback for dividing the refund among the payment methods. Both
 * work on the one document that goods() returns, and once it is posted the form goes on to the
 * next return.
 */
#include "counter/counterreturnform.h"

#include "core/print/receipt.h"
#include "core/rules/context.h"
#include "core/ui/busy.h"
#include "core/ui/messages.h"
#include "counter/checkout.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "sales/returnentry.h"

#include <QCheckBox>

namespace {

DocumentLayout describe() {
    DocumentLayout layout = counterLayout(returnColumns(), "应付");
    layout.name = "TFormXS_THD_POS";
    layout.caption = "前台退货";
    layout.code = "XTD_POS";
    return layout;
}

} // namespace

TFormXS_THD_POS::TFormXS_THD_POS(QWidget* parent)
    : CounterForm(std::make_unique<SalesReturn>(), describe(), parent, 2),
      prints_(addChoice("审核通过后打印单据", "CheckBox_Print", "PrintDJ", false)) {
    commands()->add("tbCK", "edit-copy", "参考[&K]", [this] { copySale(); });
    addStep("审核通过(&T)", "btOK", Offered::Unaudited, [this] { finishReturn(); });
    addStep("结算(&J)", "btAssignJE", Offered::Audited,
            [this] { AssignSettlement(this, goods().head(), goods().settlement, goods().methods()); });
    addStep("打印(&P)", "btPrint", Offered::Always, [this] { print(); });
    addStep("退出(&E)", "btExit", Offered::Always, [this] { close(); });
    refresh();
}

// No list at the till shows it.
bool TFormXS_THD_POS::mayDropDocument() {
    // Taken before the base class decides, so the message names the return as it stood. A new
    // return or one that can't be edited leaves this empty and gets no message.
    const QString waiting = canEdit() && !goods().isNew() ? goods().number() : QString();
    if (!CounterForm::mayDropDocument())
        return false;
    if (!waiting.isEmpty())
        tell("退货单[" + waiting + "]还没有审核通过！");
    return true;
}

QStringList TFormXS_THD_POS::pickDrugs() {
    return ChooseDrugs(this);
}

void TFormXS_THD_POS::enterCodes(const Row& line) {
    enterReturnedCodes(this, goods(), line);
}

void TFormXS_THD_POS::copySale() {
    edit([this] { copyChosenSale(this, goods()); });
}

void TFormXS_THD_POS::finishReturn() {
    if (!isDraft())
        return;
    bool posted = false;
    // Success is read from posted, not from performSave(): it stays false when takeBack() answers
    // false or throws, and then the return remains on the screen.
    performSave("审核失败！", [&] {
        const WaitCursor wait;
        posted = takeBack(goods(), asker(), [this](InsuranceRefund& insurance) {
            const NormalCursor arrow;
            return splitRefund(insurance);
        });
    });
    if (!posted)
        return;
    // The return is already posted here, so a drawer that fails is reported without holding up the
    // steps below.
    if (FormDM->DefaultIni.flag("POS", "QX", false) && goods().settlement.find({{"LX", 0}}))
        attempt(this, "弹出钱箱失败！", [] { OpenCashDrawer(); });
    MsgBox(this, "审核成功！", "提示：", QMessageBox::Information);
    if (prints_->isChecked())
        printReceipt();
    startNext();
}

bool TFormXS_THD_POS::splitRefund(InsuranceRefund& insurance) {
    return AssignSettlement(
        this, goods().head(), goods().settlement, goods().methods(),
        {.upToDue = true, .unpaid = goods().unpaid(), .insured = insurance.amount(), .accepted = [&] {
             insurance.open();
         }});
}
