/*
 * Drives document windows with synthetic keys and clicks on both databases, then checks the
 * document's rows, the stock table and what the window said. Most tests show a form through the
 * fixture, which then owns it, and press Alt+A before typing into the document. Keys go to the
 * focused widget, so the order of the presses is part of each case. Modal dialogs are worked by
 * dialogHook, set before the call that opens them and cleared after it, since the fixture's own
 * TearDown resets messageBoxHook alone.
 */
#include "core/ui/datagrid.h"
#include "masterdata/dialogs.h"
#include "stock/counting/countdialogs.h"
#include "stock/counting/stocktaking.h"
#include "stock/forms.h"
#include "stock/simplestockform.h"
#include "stock/transfer/arrival.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

namespace {

struct StockWindow : DocumentWindowTest {};
INSTANTIATE_ON_BOTH(StockWindow);

TEST_P(StockWindow, ALoanIsEnteredWithTheKeyboardAlone) {
    // B1 holds 4 at 2.5 and B2 holds 9 at 3, so a quantity above 4 has to run over into the second
    // batch at another price.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) values "
                 "('01', '0101', 'A1', 'B1', 4, 4, 10, 2.5, 730, '2030-01-01'), "
                 "('01', '0101', 'A1', 'B2', 9, 9, 27, 3, 730, '2031-01-01')");
    auto* form = new SimpleStockForm(otherOutKind, "TFormKC_OCD", "其它出库单");
    show(form);
    Document& loan = form->document();
    press(Qt::Key_A, Qt::AltModifier);
    enter("AMXL");
    // The drug is refused while the department is empty. lastSaid also removes the message, so a
    // later check cannot be met by this one.
    EXPECT_EQ(lastSaid(), "请先填写[部门]！");

    form->findChild<QWidget*>("DBEdit_DW")->setFocus();
    enter("HKYY");
    EXPECT_EQ(loan.head().text("CKBM"), "0101");
    press(Qt::Key_Right);
    EXPECT_EQ(loan.head().text("LX"), "1") << "borrowed goods go back";
    press(Qt::Key_E, Qt::ControlModifier);
    enter("AMXL");
    // Return with nothing typed passes on without naming a batch, which leaves the six to be
    // spread over both.
    press(Qt::Key_Return);
    enter("6");
    // 4 x 2.5 + 2 x 3 = 16.
    EXPECT_EQ(form->findChild<DataGrid*>()->footerText("JE"), "16.00")
        << "four of the first batch, two of the next";
    // The hook has to be in place before F4, because the picker opens inside that key press.
    dialogHook = [](QDialog& picker) { answerPicker(picker, {"B2"}); };
    press(Qt::Key_F4);
    dialogHook = nullptr;
    // press sends to QApplication::focusWidget(), which is null while no window of the program is
    // active.
    QApplication::setActiveWindow(form); // what a window manager does after a dialog
    EXPECT_EQ(loan.lines.at(0).text("SCPH"), "B2");
    // The first line keeps its quantity of 4 and takes the price of B2: 4 x 3 = 12.
    EXPECT_EQ(loan.lines.at(0).number("JE"), 12);

    // Sets the borrowed quantity alone and leaves KYSL at 9, so the figures below show that
    // auditing applies differences to each column.
    run->execute("update KC_KCDTB set JRSL = 7 where SCPH = 'B2'");
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "审核通过成功！");
    // Both lines now draw on B2, 4 + 2 = 6: available goes from 9 to 3, and borrowed from 7 to 1.
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 3);
    EXPECT_EQ(stock("A1", "B2").number("JRSL"), 1);
    press(Qt::Key_F9, Qt::ShiftModifier);
    EXPECT_EQ(lastSaid(), "取消审核成功！");
    // Cancelling the audit gives the six back.
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 9);
}

TEST_P(StockWindow, ACountIsSavedAsItWasJustTyped) {
    Stocktaking count;
    count.startNew();
    // show is not called in this test, so no hook answers message boxes until this one does.
    messageBoxHook = [](const QString&, auto) { return QMessageBox::Yes; };
    dialogHook = [](QDialog& dialog) {
        // Without an active window the keys typed below would have no focused widget to go to.
        QApplication::setActiveWindow(&dialog);
        const QList<QLineEdit*> boxes = dialog.findChildren<QLineEdit*>();
        boxes[0]->setFocus(); // the bar code
        enter("6901");
        // The click has to leave the old 1 selected: otherwise typing 12 would make 112 or 121.
        QTest::mouseClick(boxes[1], Qt::LeftButton); // it holds the 1 of the scan
        QTest::keyClicks(boxes[1], "12");
        // No Return comes after the 12, so saving itself has to take over the text still in the
        // editor.
        press(Qt::Key_S, Qt::AltModifier);
    };
    showCountSheet(nullptr, count);
    dialogHook = nullptr;
    EXPECT_EQ(run->value("select SPSL from PDD_FB").toInt(), 12);
}

TEST_P(StockWindow, TheNextDrugCountedReplacesNone) {
    Stocktaking count;
    count.startNew();
    messageBoxHook = [](const QString&, auto) { return QMessageBox::Yes; };
    dialogHook = [](QDialog& dialog) {
        QApplication::setActiveWindow(&dialog);
        auto* grid = dialog.findChild<DataGrid*>();
        const auto click = [grid](const char* field) {
            // The click goes to the viewport because that is the widget of a scroll area that
            // receives the mouse. Row 0 is the first drug counted.
            QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, field).center());
        };
        // Drug and quantity alternate: A1 gets 4, then M1 gets 6.
        for (const char* text : {"A1", "4", "M1", "6"})
            enter(text);
        click("SPSL");
        // The 5 overwrites the 4 of A1 in the clicked row. N1 must then open a new row and not
        // overwrite M1 below.
        for (const char* text : {"5", "N1", "2"})
            enter(text);
        // Makes the row of A1 current again, so that it is the one the button deletes.
        click("SPSL");
        for (auto* button : dialog.findChildren<QPushButton*>())
            if (button->text() == "删除行") {
                // QPushButton::click() does not move the focus as a real click would, and where
                // the focus is decides where the next text goes.
                button->setFocus();
                button->click();
            }
        for (const char* text : {"A1", "7"})
            enter(text);
        press(Qt::Key_S, Qt::AltModifier);
    };
    showCountSheet(nullptr, count);
    dialogHook = nullptr;
    const Dataset counted = FormDM->MainConnection->select("select YPBM, SPSL from PDD_FB order by XH");
    QStringList texts;
    for (int i = 0; i < counted.count(); ++i)
        texts << counted.at(i).text("YPBM") + " " + counted.at(i).text("SPSL");
    // A1 was deleted and counted anew, so it comes last with 7. M1 and N1 keep their quantities.
    EXPECT_EQ(texts, (QStringList{"M1 6", "N1 2", "A1 7"}));
}

TEST_P(StockWindow, TheDatesOfACountedBatchThatIsInNoBookAreTypedBeforeItsNumber) {
    auto* form = static_cast<DocumentForm*>(stocktakingForm(nullptr));
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    // B9 is in no stock row, so two dates are asked for between the batch and the quantity. YXQZ
    // takes the second, and the 7 must not land in a date.
    for (const char* text : {"6901", "B9", "20260601", "20280501", "7"})
        enter(text);
    const RowView line = form->document().lines.at(0);
    EXPECT_EQ(line.text("SCPH"), "B9");
    EXPECT_EQ(line.date("YXQZ"), QDate(2028, 5, 1));
    EXPECT_EQ(line.number("SPSL"), 7);
}

TEST_P(StockWindow, EnterPassesTheBatchOfADrugThatHasNone) {
    // This stock row has no SCPH, so there is no batch to choose.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'M1', 9, 9, 9, 1)");
    auto* form = new SimpleStockForm(lossKind, "TFormKC_BSD", "报损单");
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    enter("MQ");
    // Typed right after the drug: if the window stopped at the batch, the 5 would become a batch
    // number and SL would stay without it.
    enter("5");
    EXPECT_EQ(form->document().lines.at(0).number("SL"), 5);
}

TEST_P(StockWindow, AQuantityInTheCodeBoxCountsWithoutEnter) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'A2', 'B1', 90, 90, 90, 1)");
    auto* form = new SimpleStockForm(lossKind, "TFormKC_BSD", "报损单");
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    form->findChild<QWidget*>("Edit_Codebar")->setFocus();
    enter("6902");
    // The scan may have moved the focus, and the +3 belongs in the code box.
    form->findChild<QWidget*>("Edit_Codebar")->setFocus();
    // Left without Return on purpose: F9 has to apply the text before it audits.
    QTest::keyClicks(QApplication::focusWidget(), "+3");
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "审核通过成功！");
    // 90 - 3 = 87. The +3 sets the quantity of the scanned line; added to the 1 of a scan it would
    // leave 86.
    EXPECT_EQ(stock("A2", "B1").number("KCSL"), 87);
}

TEST_P(StockWindow, ShelvesTypedForOneTransferWaitWhileAnotherIsLookedAt) {
    // Both transfers are audited but have YS = 'F', so the goods have left and not yet arrived.
    for (const char* number : {"T1", "T2"}) {
        run->execute("insert into DBD_ZB (ID, RQ, DCBMBM, DRBMBM, DRCKBM, SH, QR, YS) values "
                     "(?, '2026-12-01', '01', '01', '0101', 'T', 'F', 'F')",
                     {number});
        run->execute("insert into DBD_MX (ID, XH, YPBM, SCPH, CB, SL) values (?, 1, 'A1', 'B1', 'A', 1)",
                     {number});
    }
    // The fixture's show takes document forms only, so this window is owned here.
    const std::unique_ptr<QWidget> window(arrivalForm(receiptStep, nullptr));
    Dataset& transfers = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
    auto* grid = window->findChild<DataGrid*>("DBGridEh2");
    // Selects a transfer as a click in the upper grid would and returns the shelf of its first
    // line. Setting the current row in the dataset does not stand for the user's move, hence the
    // call to moved().
    const auto look = [&](int transfer) {
        transfers.setCurrent(transfers.at(transfer));
        window->findChild<DataGrid*>("DBGridEh1")->moved();
        return grid->dataset()->at(0).text("HWBM");
    };
    look(0);
    // Changes the row in memory and saves nothing, so the shelf can come back below only if the
    // window keeps it.
    grid->dataset()->at(0).set("HWBM", "A-1");
    EXPECT_EQ(look(1), "");
    EXPECT_EQ(look(0), "A-1");
}

TEST_P(StockWindow, WhatIsMissingIsWhereTheNextTextGoes) {
    auto* form = dynamic_cast<DocumentForm*>(unpackingForm(nullptr));
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    // Empties the storehouse so that the drug typed next is refused for want of it.
    form->document().head().set("CKBM", "");
    auto* drug = form->findChild<QLineEdit*>("YPBM");
    ASSERT_TRUE(drug);
    drug->setFocus();
    enter("AMXL");
    EXPECT_EQ(lastSaid(), "请先填写[仓库]！");
    // The focus may move only after the refusal has been dealt with, so this lets events run until
    // it has left the drug box.
    EXPECT_TRUE(QTest::qWaitFor([&] { return QApplication::focusWidget() != drug; }));
    // Goes to whatever has the focus now. That it arrives in CKBM proves that the focus went to
    // the missing field.
    enter("0101");
    EXPECT_EQ(form->document().head().text("CKBM"), "0101");
}

TEST_P(StockWindow, ACountSortedByAClickCanBeDeleted) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'A1', 'B1', 4, 4, 4, 1), ('01', '0101', 'A1', 'B2', 3, 3, 3, 1)");
    auto* form = dynamic_cast<DocumentForm*>(stocktakingForm(nullptr));
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    auto* generate = form->findChild<QPushButton*>("btFromBook");
    generate->setFocus(); // as a click does
    generate->click();
    // No cell is chosen first: generating has to leave the focus on the first count, and Return
    // has to lead to the row below.
    for (const char* counted : {"5", "2"})
        enter(counted);
    EXPECT_EQ(form->document().lines.at(0).number("SPSL"), 5) << "typed at once";
    EXPECT_EQ(form->document().lines.at(1).number("SPSL"), 2) << "one below the other";
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(lastSaid(), "保存成功！");
    const auto* grid = form->findChild<DataGrid*>("DBGridEh1");
    // The book quantities are 4 and 3, so sorting by ZMSL brings the 3 to the top and changes the
    // order the rows were saved in.
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->titleRect("ZMSL").center());
    EXPECT_EQ(grid->cellText(0, "ZMSL"), "3.00") << "sorted";
    QString said;
    // Replaces the hook set by show, whose No would turn down the deletion. said keeps the last
    // text, which is the outcome and not the question.
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Yes;
    };
    press(Qt::Key_D, Qt::AltModifier);
    EXPECT_EQ(said, "删除成功！");
}

// Also for whoever may not know what the goods have cost.
TEST_P(StockWindow, ACountOnPaperAddsUpAtThePriceThatStaffAnswerFor) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'A1', 'B1', 4, 4, 4, 1), ('01', '0101', 'A1', 'B2', 3, 3, 3, 1)");
    // Chooses the retail price, which is 12 for A1, while both batches cost 1.
    run->execute("update GG_XTBL set DJ_PDD = '零售价'");
    auto* form = dynamic_cast<DocumentForm*>(stocktakingForm(nullptr));
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    auto& count = dynamic_cast<Stocktaking&>(form->document());
    count.generateFromBook({});
    // Leaves the whole book quantity missing: 4 of B1 and 3 of B2.
    count.countNothing();
    for (const bool seesCost : {true, false}) {
        // The second pass prints the same count for another employee and expects the same figures.
        if (!seesCost)
            run->becomeEmployee("0077");
        const Report paper = form->report();
        const PageValues values(paper, 0);
        // 4 missing at 12 make -48; with the 3 of B2 the total is -7 x 12 = -84.
        EXPECT_EQ(values.text("JE", paper.lines.at(0)), "-48.00") << seesCost;
        EXPECT_EQ(values.text("SQL_ZB.ZJE"), "-84.00") << seesCost;
    }
    EXPECT_EQ(count.head().number("ZJE"), -7) << "the books go by cost";
    // Lines without a PDJ fall back to cost on paper, so the sum is -7 x 1.
    for (int i = 0; i < count.lines.count(); ++i)
        count.lines.at(i).set("PDJ", {});
    EXPECT_EQ(form->report().lines.sum("JE"), -7) << "as it was counted before that price was chosen";
}

TEST_P(StockWindow, ANewDocumentOffersWhatOthersHaveEnteredMeanwhile) {
    auto* form = new SimpleStockForm(lossKind, "TFormKC_BSD", "报损单");
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    run->execute("insert into BM_BM (BM, MC) values ('09', '新店')");
    run->execute("insert into BM_CK (BM, MC, BMBM) values ('0109', '新库', '01')");
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('0909', '新人', '01')");
    // The rows above were inserted after the first new document had filled its boxes, so a second
    // one has to read the lists again.
    press(Qt::Key_A, Qt::AltModifier);
    for (const auto& [box, offered] :
         {std::pair("BMBM", "09 新店"), {"CKBM", "0109 新库"}, {"JBRBM", "0909 新人"}})
        EXPECT_GE(form->findChild<QComboBox*>(box)->findText(offered), 0) << box;
}

TEST_P(StockWindow, ToolsAboveTheLinesAreThereForTabAndPassedByEnter) {
    auto* form = dynamic_cast<DocumentForm*>(unpackingForm(nullptr));
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    auto* tool = form->findChild<QWidget*>("tbCL");
    // Tab passes over widgets that are disabled, hidden or without Tab focus, yet the chain
    // contains them. Walking back past them finds the box from which Tab leads to the tool.
    QWidget* lastBox = tool->previousInFocusChain();
    while (!(lastBox->focusPolicy() & Qt::TabFocus) || !lastBox->isEnabled() || !lastBox->isVisible())
        lastBox = lastBox->previousInFocusChain();
    lastBox->setFocus();
    press(Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), tool);
    // Starts from the same box again, so that the two keys are compared from one place.
    lastBox->setFocus();
    press(Qt::Key_Return);
    EXPECT_NE(QApplication::focusWidget(), tool);
    EXPECT_NE(QApplication::focusWidget(), lastBox);

    auto* assembly = dynamic_cast<DocumentForm*>(assemblyForm(nullptr));
    // show deletes the unpacking form, so form, tool and lastBox must not be used from here on.
    show(assembly);
    press(Qt::Key_A, Qt::AltModifier);
    assembly->findChild<QLineEdit*>("Edit_Codebar")->setFocus();
    press(Qt::Key_Return);
    // Compares the whole policy: a widget that takes the focus by Tab alone is what Return has to
    // pass by.
    EXPECT_NE(QApplication::focusWidget()->focusPolicy(), Qt::TabFocus);
}

} // namespace
