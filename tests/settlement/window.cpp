/*
 * Drives the settlement windows as a user does, by keys and focus, and compares what they show
 * with their documents and the database. The payment fixture stores two open sales and shows a
 * receipt window; the expense fixture leaves it to each test to make its window. Changes made by
 * others are written with plain SQL, and hiding and showing a window stands for leaving its tab
 * and coming back.
 */
#include "core/ui/datagrid.h"
#include "settlement/accountforms.h"
#include "settlement/paymentform.h"
#include "tests/support/documents/windowtest.h"

#include <QLabel>
#include <QLineEdit>

namespace {

struct PaymentWindow : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        if (IsSkipped())
            return;
        for (const char* number : {"S1", "S2"})
            run->execute("insert into XSD_ZB (ID, RQ, DWBM, BMBM, YJS, WJS, SH) "
                         "values (?, '2026-03-01', '10002', '01', 100, 100, 'T')",
                         {number});
        // The balance has to match the two open sales of 100 each, since the tests reckon the
        // label from it.
        run->execute("update BM_WLDW set YINSYE = 200, LLBM = '01' where BM = '10002'");
        show(form = new PaymentForm(receiptKind, "TFormJS_SKD", "收款单"));
    }
    PaymentForm* form = nullptr;
};
INSTANTIATE_ON_BOTH(PaymentWindow);

TEST_P(PaymentWindow, MoneyIsTakenWithTheKeyboardAlone) {
    Document& receipt = form->document();
    auto* grid = form->findChild<DataGrid*>();
    const auto shownTotal = [&] { return form->findChild<QLineEdit*>("Edit_HJ")->text(); };
    // Without a default the settlement method stays empty, which the first F9 below must complain
    // about.
    FormDM->DefaultSettlementCode.clear();
    press(Qt::Key_A, Qt::AltModifier);
    enter("nobody");
    EXPECT_EQ(lastSaid(), "无符合条件的往来单位！");
    enter("HKYY");
    ASSERT_EQ(receipt.lines.count(), 2);

    press(Qt::Key_E, Qt::ControlModifier);
    ASSERT_EQ(grid->currentField(), "XJS");
    enter("20");
    enter("30");
    EXPECT_EQ(shownTotal(), "50.00");
    EXPECT_EQ(receipt.lines.count(), 2) << "nobody adds a line";
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "ZJE") << "behind the last line";
    // Typed but not confirmed: the shortcut must first take over the 130 and then allocate it, 100
    // to the first sale and 30 to the second.
    QTest::keyClicks(QApplication::focusWidget(), "130");
    press(Qt::Key_K, Qt::AltModifier);
    EXPECT_EQ(receipt.lines.at(1).number("XJS"), 30) << "of what was still being typed";
    enter("");
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "请先填写[结算方式]！");
    // No field is chosen here, so the refusal must have put the focus on the one that was missing.
    enter("01");
    press(Qt::Key_F9);
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    const auto* balances = form->findChild<QLabel*>("Label_YE");
    // 200 owed less the 130 received.
    EXPECT_EQ(balances->text(), "应收余额：70.00");
    run->execute("update BM_WLDW set YINSYE = YINSYE - 5"); // in another tab
    form->hide();
    form->show();
    EXPECT_EQ(balances->text(), "应收余额：65.00");
    // Puts back the 5, so that unauditing starts from the balance which the audit left.
    run->execute("update BM_WLDW set YINSYE = YINSYE + 5");

    press(Qt::Key_F9, Qt::ShiftModifier);
    ASSERT_EQ(lastSaid(), "取消审核成功！");
    EXPECT_EQ(shownTotal(), "130.00") << "to be corrected and audited again";
    form->showDocument(receipt.number());
    EXPECT_EQ(shownTotal(), "130.00") << "as it is stored";
    // Closing succeeds only if nothing is taken for unsaved after the document was shown again.
    EXPECT_TRUE(form->close());
}

TEST_P(PaymentWindow, ARefusedNumberIsRefusedOnce) {
    run->execute("insert into SKD_ZB (ID, RQ, ZDR) values ('R1', '2026-03-01', '别人')");
    FormDM->UserLoginName = "zs"; // the administrator may see everything
    FormDM->DocumentRights = "'SKD1'";
    FormDM->OtherRights = "'-'";
    int refusals = 0;
    // Clearing the focus makes the field finish its entry a second time while the first refusal is
    // still shown. Only the first message does so, and the count tells whether another one
    // followed.
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons) {
        if (++refusals == 1)
            QApplication::focusWidget()->clearFocus(); // as a real message does
        return QMessageBox::Ok;
    };
    form->findChild<QLineEdit*>("Edit_ID")->setFocus();
    enter("R1");
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(form->findChild<QLineEdit*>("Edit_ID")->text(), "");
}

TEST_P(PaymentWindow, EnterTakesNoTransferBackThatWasOnlyLookedUp) {
    run->execute("insert into ZZD_ZB (ID, RQ, BMBM, JE, SH) values ('ZZD-1', '2026-03-01', '01', 5, 'T')");
    auto* transfer = new TFormJS_ZZD;
    show(transfer);
    transfer->findChild<QLineEdit*>("Edit_ID")->setFocus();
    // The blanks around the number must not keep the document from being found. The Enters that
    // follow may wander through the window, but must not unaudit the transfer.
    enter(" ZZD-1 ");
    for (int i = 0; i < 5; ++i)
        press(Qt::Key_Return);
    EXPECT_TRUE(transfer->document().isAudited());
    EXPECT_EQ(lastSaid(), "");
}

struct ExpenseWindow : DocumentWindowTest {};
INSTANTIATE_ON_BOTH(ExpenseWindow);

TEST_P(ExpenseWindow, EnterLeadsFromTheHeadToTheFirstAccountInEachDocument) {
    auto* form = new AccountForm(expenseKind);
    show(form);
    auto* grid = form->findChild<DataGrid*>();
    // The second round matters most: the grid was left in JE, and a new document must nevertheless
    // begin in KMBM.
    for (int document = 1; document <= 2; ++document) {
        press(Qt::Key_A, Qt::AltModifier);
        ASSERT_FALSE(grid->hasFocus()) << "begins with the partner";
        // Ten steps at most, so that a focus which never reaches the grid fails the test instead
        // of hanging it.
        for (int boxes = 0; boxes < 10 && !grid->hasFocus(); ++boxes)
            press(Qt::Key_Return);
        ASSERT_TRUE(grid->hasFocus());
        EXPECT_EQ(grid->currentField(), "KMBM") << document;
        press(Qt::Key_Return);
        EXPECT_EQ(grid->currentField(), "JE") << "where the first document is left";
    }
}

TEST_P(ExpenseWindow, WhatIsAmortisedElsewhereIsSeenOnTheWayBack) {
    run->execute("insert into FSD_ZB (ID, RQ, BMBM, SH) values ('P1', '2026-03-01', '01', 'T')");
    run->execute("insert into FSD_MX (ID, XH, KMBM, DTX, ETX, WTX) values ('P1', 1, '1301', 100, 0, 100), "
                 "('P1', 2, '1302', 50, 0, 50)");
    auto* form = new AccountForm(prepaidKind);
    show(form);
    form->showDocument("P1");
    const auto* grid = form->findChild<DataGrid*>();
    // The cursor stands on the second line while the first one changes, so reading again must
    // renew the figures without moving him or marking the document as changed.
    form->document().lines.setCurrentAt(1);
    run->execute("update FSD_MX set ETX = 30, WTX = 70 where KMBM = '1301'");
    form->hide();
    form->show();
    EXPECT_EQ(grid->cellText(0, "ETX") + " " + grid->cellText(0, "WTX"), "30.00 70.00");
    EXPECT_EQ(form->document().lines.current().text("KMBM"), "1302") << "where he was";
    EXPECT_FALSE(form->document().hasUnsavedChanges());
}

} // namespace
