/*
 * Runs the window in which drugs that a customer brings back are entered and refunded. The
 * constructor hands a SalesReturn to the base form, and that object keeps the reckoning; the code
 * here adds the layout, the command that copies a sale and the step that settles the refund.
 * Whether the return was copied from a sale matters twice: it limits the refund to what was paid,
 * and it changes the way the cursor takes through the quantities.
 */
#include "sales/salesreturnform.h"

#include "core/rules/rounding.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "sales/officelayout.h"
#include "sales/returnentry.h"
#include "sales/salepayment.h"

namespace {

DocumentLayout describe() {
    DocumentLayout layout = officeLayout({.field = "FKQX", .caption = "付款期限(天)："}, "应付：");
    layout.name = "TFormXS_THD";
    layout.caption = "销售退货单";
    layout.columns = returnColumns();
    layout.footer << QList<FieldBox>{{.field = "XJS", .caption = "本次现付：", .name = "DBEdit_XF"},
                                     {.field = "WJS", .caption = "未付：", .readOnly = true}} +
                         authorBoxes();
    return layout;
}

} // namespace

TFormXS_THD::TFormXS_THD(QWidget* parent) : SalesForm(std::make_unique<SalesReturn>(), describe(), parent) {
    commands()->add("tbCK", "edit-copy", "参考[&K]", [this] { copySale(); });
    // While the base constructor runs, a virtual call can't reach this class's refresh, so it is
    // called here.
    refresh();
}

QStringList TFormXS_THD::pickDrugs() {
    return ChooseDrugs(this);
}

void TFormXS_THD::enterCodes(const Row& line) {
    enterReturnedCodes(this, salesReturn(), line);
}

QString TFormXS_THD::removalNotice() {
    const Document& back = document();
    // An empty SKR counts as nothing paid out yet, whatever the settlement says, and the notice
    // stays empty.
    const double paid = back.head().isEmpty("SKR") ? 0 : moneyIn(salesReturn().settlement);
    return paid > 0 ? "\n\n请向顾客收回已退的" + ShortestNumber(paid) + "元！" + takenBy(back.head())
                    : QString();
}

bool TFormXS_THD::assignPayment() {
    SalesReturn& goods = salesReturn();
    const Dataset before = goods.settlement;
    const RowView header = goods.head();
    // Goods for 100 from a sale of which 30 is unpaid give a most of 70. An entered 80 is then too
    // much and is proposed anew, while 50 stays as it was typed.
    const double paid = header.number("XJS"), most = header.number("YJS") - goods.unpaid();
    const bool isTooMuch = // fewer goods come back now
        !goods.sourcesOf("XSD").isEmpty() && header.isEmpty("ID_JBD") && snapped(paid - most) > 0;
    if (!goods.isAudited() && (paid == 0 || isTooMuch))
        goods.proposeRefund();
    const bool done = AssignSettlement(this, goods.head(), goods.settlement, goods.methods());
    // The proposal above may have changed the settlement before the dialog was given up.
    if (!done)
        goods.settlement = before;
    return done;
}

void TFormXS_THD::refresh() {
    SalesForm::refresh();
    const bool isCopied = !salesReturn().sourcesOf("XSD").isEmpty();
    // The exchange answers the former state and keeps the new one, so the column is touched just
    // when the state flips.
    if (std::exchange(isCopied_, isCopied) != isCopied) // one quantity below the other
        grid()->changeColumn("XS", [&](GridColumn& column) { column.entersDown = isCopied; });
}

void TFormXS_THD::copySale() {
    edit([this] {
        const Dataset before = salesReturn().lines;
        copyChosenSale(this, salesReturn());
        // Equal rows mean that nothing was copied, and the cursor stays where it was.
        if (!salesReturn().lines.sameRows(before))
            grid()->focusCell("XS"); // often not all of it comes back
    });
}
