/*
 * Plays a clerk at the sales forms: keys, clicks and dialog answers go in, and the tests check
 * what the forms say, what the documents hold and what reaches the database. The fixture stocks
 * one batch of one drug before each test. Dialogs are served through the shared `answer`, which a
 * test sets before the step that opens one. Typed keys need the right window to be active, so a
 * form is activated again after a dialog has closed.
 */
#include "sales/windows.h"
#include "core/ui/datagrid.h"
#include "documents/approvalcentre.h"
#include "masterdata/dialogs.h"
#include "sales/consumption.h"
#include "sales/salesreturnform.h"
#include "sales/salesslipform.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"

#include <QLineEdit>
#include <QPushButton>

namespace {

struct SalesWindows : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        // Returning here leaves only this function, so the seeding below does not run for a
        // skipped test.
        if (IsSkipped())
            return;
        // Ten pieces of A1 worth 80, so 8 apiece. The stock values and quantities expected in the
        // tests start from these figures.
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', 'A1', 'B1', 10, 10, 80, 8, 730, ?)",
            {FormDM->BusinessDate.addYears(1)});
        run->execute("insert into BM_WLDW (BM, MC, JP, DWLX) values ('20001', '仁和诊所', 'RHZS', 2)");
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        // Looks up `answer` anew for each dialog, so a test can replace it between steps. It has
        // to be set by then, since calling an empty std::function throws.
        dialogHook = [this](QDialog& dialog) { answer(dialog); };
    }
    void TearDown() override {
        // The hook captured this fixture, so it goes before anything is torn down.
        dialogHook = nullptr;
        DocumentWindowTest::TearDown();
    }
    // Chooses the method for several accounts and puts this amount on the first of them, or takes the
    // proposal.
    void payOnSeveral(DocumentForm* form, const QString& amount = {}) {
        form->findChild<QWidget*>("JSFSBM")->setFocus();
        enter(run->value("select BM from BM_JSFS where LX = 9").toString());
        // The amount is captured by value because `answer` stays in place after this function has
        // returned. An empty amount types nothing and so leaves the proposal as it is.
        answer = [amount](QDialog& dialog) {
            QTest::keyClicks(dialog.findChild<DataGrid*>(), amount);
            for (auto* button : dialog.findChildren<QPushButton*>())
                if (button->text().startsWith("确定"))
                    button->click();
        };
        form->findChild<QPushButton*>("btAssignJE")->click();
        // The dialog took the activation; without this the keys a test presses next might not
        // reach the form.
        QApplication::setActiveWindow(form);
    }

    // 10 of one batch and 3 of the other.
    TFormXS_XSD* slipOfTwoBatches() {
        // B2 expires a year after B1 and also holds ten, so neither batch alone can cover 13.
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', 'A1', 'B2', 10, 10, 80, 8, 730, ?)",
            {FormDM->BusinessDate.addYears(2)});
        auto* slip = new TFormXS_XSD;
        show(slip);
        press(Qt::Key_A, Qt::AltModifier);
        // Code, batch, quantity. The empty entry passes the batch column without a choice, which
        // leaves the 13 to be spread over both batches: 10 and 3.
        for (const char* text : {"6901", "", "13"})
            enter(text);
        return slip;
    }

    // What is done to the next dialog. It keeps its value until a test sets another, so an old
    // answer also meets later dialogs.
    std::function<void(QDialog&)> answer;
};
INSTANTIATE_ON_BOTH(SalesWindows);

// After the code the cursor stands in the batch column, so the first 4 is looked up as a batch and
// refused with a message. The second 4 must then count as the quantity, with B1 supplied although
// nobody typed it.
TEST_P(SalesWindows, AQuantityTypedOneColumnTooEarlyIsNoBatch) {
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    enter("6901");
    enter("4");
    EXPECT_EQ(lastSaid(), "[阿莫西林胶囊]没有批号[4]，请输入数量！");
    enter("4");
    EXPECT_EQ(slip->document().lines.at(0).text("SCPH"), "B1");
    EXPECT_EQ(slip->document().lines.at(0).number("SL"), 4);
}

TEST_P(SalesWindows, APriceTypedInTheLinesHoldsForAllBatchesOfTheQuantity) {
    auto* slip = slipOfTwoBatches();
    auto* grid = slip->findChild<DataGrid*>();
    const Dataset& lines = slip->document().lines;
    ASSERT_EQ(lines.count(), 2);
    // Makes the given line current before the cell is focused, so that the price lands on that
    // line, and returns the prices of both lines to show how far it spread.
    const auto priceAt = [&](int line, const char* price) {
        slip->document().lines.setCurrent(slip->document().lines.at(line));
        grid->focusCell("YJ_HS");
        enter(price);
        return lines.at(0).text("YJ_HS") + " " + lines.at(1).text("YJ_HS");
    };
    // A price on the first line reaches both batches; one on the second line afterwards leaves the
    // first at 11.
    EXPECT_EQ(priceAt(0, "11"), "11 11");
    EXPECT_EQ(priceAt(1, "9"), "11 9") << "the other batch by itself";
}

// A piece costs 12, so three make 36 and the 40 tendered include 4 of change. Corrected to two
// pieces the slip is worth 24, and 36 - 24 = 12 goes back. Deleting it then returns the remaining
// 24.
TEST_P(SalesWindows, WhoeverCorrectsASlipToLessHearsWhatGoesBack) {
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    for (const char* text : {"6901", "", "3"})
        enter(text);
    slip->document().enter("SK", "40", asker); // of which 4 are change
    press(Qt::Key_F9);
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    slip->pressUnaudit();
    slip->document().enter(slip->document().lines.at(0), "XS", "2", asker);
    slip->pressAudit();
    EXPECT_EQ(lastSaid(), "请退还顾客12元(现金12)！");
    slip->pressUnaudit();
    QStringList said;
    // Says Yes to each message and keeps its text. The refund is expected in the second one;
    // `value(1)` gives an empty string if there was no second, where an index would be out of
    // range.
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said << text;
        return QMessageBox::Yes;
    };
    QApplication::setActiveWindow(slip);
    press(Qt::Key_D, Qt::AltModifier);
    EXPECT_EQ(said.value(1), "删除成功！\n\n请退还顾客24元(现金24)！");
}

// Follows one sale through to the customer's record. Three pieces cost 36, of which 20 are paid
// and 16 stay open. Two come back for 24: the open 16 are set off first and only 8 are paid out.
TEST_P(SalesWindows, ASlipIsPaidInPartAndItsGoodsComeBack) {
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    slip->findChild<QWidget*>("DBEdit_DW")->setFocus(Qt::TabFocusReason);
    enter("RHZS");
    slip->findChild<DataGrid*>()->focusCell("YPBM");
    for (const char* text : {"6901", "", "3"}) {
        QApplication::setActiveWindow(slip); // after the picker
        enter(text);
    }
    payOnSeveral(slip, "20");
    press(Qt::Key_F9);
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    EXPECT_EQ(slip->document().head().number("WJS"), 16);
    // Only the account that received the 20 is kept as a settlement row.
    EXPECT_EQ(static_cast<SalesDocument&>(slip->document()).settlement.count(), 1);
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 7);
    // The slip is audited now, so asking for the batch list must open no dialog; if one does open,
    // this answer fails the test.
    answer = [](QDialog&) { FAIL() << "nothing can be chosen any more"; };
    slip->findChild<DataGrid*>()->focusCell("SCPH");
    QTest::keyClick(slip->findChild<DataGrid*>(), Qt::Key_Down, Qt::AltModifier);
    const QString sold = slip->document().number();

    auto* back = new TFormXS_THD;
    show(back);
    press(Qt::Key_A, Qt::AltModifier);
    answer = [sold](QDialog& dialog) { answerPicker(dialog, {sold}); };
    press(Qt::Key_K, Qt::AltModifier);
    QApplication::setActiveWindow(back);
    EXPECT_EQ(back->document().head().text("DWMC"), "仁和诊所");
    // Typed without moving the cursor, so this also checks that the copied line is left ready for
    // its quantity.
    enter("2"); // of the three
    payOnSeveral(back);
    EXPECT_EQ(back->document().head().number("XJS"), 24 - 16) << "what he had paid of it";
    press(Qt::Key_F9);
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    // 80 at the start, less 3 x 8 for the sale, plus 2 x 8 for the return: 80 - 24 + 16 = 72.
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 72);

    const Consumption record = consumptionOf("20001");
    // The sale, the return and a total row. The total shows 36 - 24 = 12 bought and nothing left
    // open.
    ASSERT_EQ(record.documents.count(), 3);
    EXPECT_EQ(record.documents.at(1).number("ZSL"), -2);
    EXPECT_EQ(record.documents.at(2).number("YJS"), 12);
    EXPECT_EQ(record.documents.at(2).number("WJS"), 0);
    EXPECT_TRUE(record.bought.startsWith("累计消费：     12.00")) << qPrintable(record.bought);
}

TEST_P(SalesWindows, TheNextDrugTypedTakesNoBatchesPlace) {
    auto* slip = slipOfTwoBatches();
    // Enter moves on through the columns until the drug column comes round again, which is where
    // the next code is typed.
    while (slip->findChild<DataGrid*>()->currentField() != "YPBM")
        enter("");
    enter("6901");
    // 13 pieces and one more for the new code. Had the code replaced the drug of a line, that
    // line's pieces would not be part of the same sum.
    EXPECT_EQ(slip->document().lines.sum("XS"), 14);
}

TEST_P(SalesWindows, WhatIsTypedAfterACopyOrAScanReplacesNoDrug) {
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    slip->findChild<QWidget*>("Edit_Codebar")->setFocus();
    for (const char* text : {"6901", "", "5"}) // without a further scan, Enter goes to the lines
        enter(text);
    EXPECT_EQ(slip->document().lines.sum("XS"), 5);
    slip->document().enter("SK", "60", asker);
    press(Qt::Key_F9);
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    const QString sold = slip->document().number();

    press(Qt::Key_A, Qt::AltModifier);
    answer = [sold](QDialog& dialog) { answerPicker(dialog, {sold}); };
    // Puts the cursor in a header field first, so that the check of `PJHM` below can tell whether
    // the 4 went there or to the quantity of the copied line.
    slip->findChild<QWidget*>("PJHM")->setFocus(); // the header is filled before
    slip->findChild<QAction*>("PopupMenu1_XSD")->trigger();
    QApplication::setActiveWindow(slip);
    enter("4");
    EXPECT_EQ(slip->document().lines.sum("XS"), 4);
    EXPECT_EQ(slip->document().head().text("PJHM"), "");
    // Leaves the grid on a price column on purpose. The scan must move on from there: if the 3
    // were taken as a price, the sum would be 4 + 1 = 5 and not 4 + 3 = 7.
    slip->findChild<DataGrid*>()->setCurrentField("YJ"); // where the line before is left
    slip->findChild<QWidget*>("Edit_Codebar")->setFocus();
    for (const char* text : {"6901", "", "3"}) {
        QApplication::setActiveWindow(slip); // after the picker
        enter(text);
    }
    EXPECT_EQ(slip->document().lines.sum("XS"), 7) << "a quantity, no price";
}

TEST_P(SalesWindows, WhatIsPickedNextReplacesNoDrugAndAPaymentGivenUpPostsNothing) {
    // M1 is stocked under an empty batch, so the second pick is of a drug without batches.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'M1', '', 9, 9)");
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    // Two picks in a row must give two lines; if the second replaced the first, one would be left.
    for (const char* drug : {"A1", "M1"}) {
        answer = [drug](QDialog& dialog) { answerPicker(dialog, {drug}); };
        press(Qt::Key_F2);
        QApplication::setActiveWindow(slip);
    }
    EXPECT_EQ(slip->document().lines.count(), 2);
    answer = [](QDialog& dialog) { dialog.reject(); };
    slip->findChild<QPushButton*>("btAssignJE")->click();
    EXPECT_FALSE(slip->findChild<QWidget*>("btOK")->hasFocus()) << "the next scan would press it";
}

// The same rule after four kinds of interruption: whatever was done to the lines before, a code
// typed next adds one piece and takes no line's place. The sums build on each other, so the order
// of the steps matters.
TEST_P(SalesWindows, TheNextDrugTypedAfterACorrectionReplacesNone) {
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    auto* grid = slip->findChild<DataGrid*>();
    Dataset& lines = slip->document().lines;
    // Ends only when Enter has led back to the drug column, so it relies on the grid's own order
    // of columns.
    const auto toNextLine = [&] {
        while (grid->currentField() != "YPBM")
            enter("");
    };
    for (const char* quantity : {"4", "2", "1"}) {
        for (const char* text : {"6901", "", quantity})
            enter(text);
        toNextLine();
    }
    press(Qt::Key_S, Qt::AltModifier);
    ASSERT_EQ(lastSaid(), "保存成功！");
    enter("6901");
    // 4 + 2 + 1 from the loop, and one for the new code.
    EXPECT_EQ(lines.sum("XS"), 8) << "saved in between";

    // The first line goes from 4 to 3, which makes 7, and the new code brings the sum back to 8. A
    // replaced line would show as a different sum.
    lines.setCurrent(lines.at(0));
    grid->focusCell("XS");
    enter("3");
    toNextLine();
    enter("6901");
    EXPECT_EQ(lines.sum("XS"), 8) << "a quantity corrected";

    // The first line holds 3 by now, so 8 - 3 + 1 = 6.
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, "YPBM").center());
    slip->findChild<QPushButton*>("btDeleteLine")->click();
    enter("6901");
    EXPECT_EQ(lines.sum("XS"), 6) << "a line taken out";

    for (const char* clicked : {"YPMC", "SCPH"}) {
        // Taken before the deletion and worked out from the line itself, as each round finds
        // another quantity in the first line.
        const double before = lines.sum("XS") - lines.at(0).number("XS");
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, clicked).center());
        slip->findChild<QPushButton*>("btDeleteLine")->click();
        enter("6901");
        EXPECT_EQ(lines.sum("XS"), before + 1) << "taken out by a click on its " << clicked;
    }
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, "XS").center());
    slip->findChild<QPushButton*>("btDeleteLine")->click();
    EXPECT_EQ(grid->currentField(), "XS") << "the next quantity to correct";
}

// Three different codes are scanned into the dialog, each finished with Return. On accepting,
// their number becomes the quantity, and 3 x 12 = 36 is the amount of the return.
TEST_P(SalesWindows, EachSupervisionCodeIsAPackThatComesBack) {
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    auto* back = new TFormXS_THD;
    show(back);
    press(Qt::Key_A, Qt::AltModifier);
    back->document().enterScan("6901", asker);
    answer = [](QDialog& dialog) {
        auto* scan = dialog.findChild<QLineEdit*>();
        for (const char* code : {"81234560000000000001", "81234560000000000002", "81234560000000000003"}) {
            QTest::keyClicks(scan, code);
            QTest::keyClick(scan, Qt::Key_Return);
        }
        dialog.accept();
    };
    auto* grid = back->findChild<DataGrid*>();
    grid->focusCell("XS");
    grid->pressButton();
    EXPECT_EQ(back->document().lines.at(0).number("XS"), 3);
    EXPECT_EQ(back->document().head().number("YJS"), 36);
}

// An amount of 20 for three pieces does not divide. Worked out again from a price of 6.67 it would
// become 20.01, so accepting the dialog without a change must leave the agreed amount alone.
TEST_P(SalesWindows, AnAgreedAmountIsTheSameAfterThePacksWereLookedAt) {
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    FormDM->SalesPriceField = "YJ";
    auto* slip = new TFormXS_XSD;
    show(slip);
    press(Qt::Key_A, Qt::AltModifier);
    GoodsDocument& sale = slip->document();
    for (const char* text : {"6901", "+3"})
        sale.enterScan(text, asker);
    sale.enter(sale.lines.at(0), "JE", "20", asker);
    answer = [](QDialog& dialog) { dialog.accept(); };
    auto* grid = slip->findChild<DataGrid*>();
    grid->focusCell("XS");
    grid->pressButton();
    EXPECT_EQ(sale.head().number("YJS"), 20);
}

// With the check switched on, the sales form refuses to audit and refers to the approval centre.
// There the goods are looked over line by line, and only then does the audit go through.
TEST_P(SalesWindows, WhereTheQualityRulesHoldSomebodyLooksTheGoodsOver) {
    FormDM->GspCheck = true;
    run->execute("insert into GSP_Customer (DWBM, SHR) values ('20001', '王五')");
    Sale sale;
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    sale.enterScan("6901", asker);
    sale.enterScan("+2", asker);
    sale.save(SaveMode::Button);

    auto* slip = new TFormXS_XSD;
    show(slip);
    slip->showDocument(sale.number());
    slip->pressAudit();
    EXPECT_FALSE(slip->document().isAudited());
    EXPECT_TRUE(lastSaid().contains("该单须在[审批中心]中审核！"));

    // The registration may have been made earlier in the same process, so it is done only if the
    // entry is not there yet.
    if (!windowEntry("XS_XSD"))
        registerSalesWindows();
    Sale held; // its customer comes back to the till
    held.options.atCounter = true;
    held.startNew();
    held.enterScan("6901", asker);
    held.save(SaveMode::Button);
    ApprovalCentre centre;
    auto* waiting = centre.findChild<DataGrid*>();
    // Two sales have been saved without an audit, but only the first waits here; the one held at
    // the counter is left out.
    EXPECT_EQ(waiting->footerText("LX"), "合计(记录:1)");
    // The whole review happens inside the dialog: an audit without findings is refused, a quantity
    // typed is ignored, and with all findings filled in the audit succeeds once the batch can be
    // sold.
    answer = [&](QDialog& dialog) {
        auto* review = dialog.findChild<TFormXS_XSD*>();
        review->pressAudit();
        EXPECT_EQ(lastSaid(), "当前行的[包装情况]还没有填写呢！");
        review->findChild<DataGrid*>()->focusCell("XS");
        enter("5");
        EXPECT_EQ(review->document().lines.at(0).number("XS"), 2) << "only the findings can be entered";
        review->findChild<QPushButton*>("btAllPassed")->click();
        // Offers a second batch and then stops the one that was looked at. The audit must fail
        // here and not switch to B2.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, YXQZ) values "
                     "('01', '0101', 'A1', 'B2', 9, 9, 9, '2099-01-01')");
        run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'B1'");
        review->pressAudit();
        EXPECT_TRUE(lastSaid().contains("已经停售")) << "nobody has looked at another batch";
        run->execute("update KC_KCDTB set ZT = 0");
        review->pressAudit();
        EXPECT_EQ(lastSaid(), "审核通过成功！");
        EXPECT_EQ(run->value("select FHJL from XSD_MX where ID = ?", {sale.number()}).toString(), "合格");
        dialog.reject();
    };
    // Opens the waiting slip, which runs the answer above. The list is expected to be empty
    // afterwards without being reloaded by the test.
    waiting->activated({}, "ID");
    EXPECT_EQ(waiting->footerText("LX"), "合计(记录:0)");
}

// The balance of 370 is 300 from last year plus this year's 100 - 30 = 70. Five rows are four
// documents and a total.
TEST_P(SalesWindows, AMembersRecordTellsThisYearFromWhatWasBefore) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30001', '张三', 3)");
    const int year = FormDM->BusinessDate.year();
    // The first of January is the edge: a document of that day this year must already count as
    // this year's.
    const auto at = [year](int yearsAgo) { return QDate(year - yearsAgo, 1, 1); };
    // Table and field names cannot be bound as parameters, so they are put into the text; the
    // values are bound.
    const auto add = [&](const char* table, const char* number, int yearsAgo, const char* field,
                         double amount) {
        run->execute(
            QString("insert into %1 (ID, RQ, DWBM, SH, %2) values (?, ?, '30001', 'T', ?)").arg(table, field),
            {number, at(yearsAgo), amount});
    };
    add("CZD_ZB", "C1", 1, "HJ", 300);
    add("CZD_ZB", "C2", 0, "HJ", 100);
    add("DFD_ZB", "D1", 0, "DXJF", 40);
    add("XSD_ZB", "S1", 0, "CZJE", 30);
    run->execute("update BM_WLDW set CARD_YE = 370 where BM = '30001'");
    EXPECT_EQ(consumptionOf("30001").documents.count(), 5);
    EXPECT_EQ(consumptionOf("30001").storedValue.last(),
              "当前余额：    370.00  (上年结转    300.00 + 本年发生     70.00)");

    // An opening balance dated this year still belongs to what was brought forward, and it adds no
    // row, so the count stays at five.
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q1', ?, 'T')", {at(0)});
    run->execute("insert into QCWLD_MX (ID, XH, DWBM, KXLX, YJS, EJS, WJS) values ('Q1', 1, '30001', "
                 "'会员充值', 300, 50, 250)");
    // This year's movement stays at 70, so 650 - 70 = 580 must come from before: 300 charged last
    // year, 250 from the opening balance and the 30 imported. The points went down by 40 this year
    // with nothing brought forward.
    run->execute("update BM_WLDW set CARD_YE = 650, SYJF = -40 where BM = '30001'"); // 30 were imported
    const Consumption record = consumptionOf("30001");
    EXPECT_EQ(record.documents.count(), 5);
    EXPECT_EQ(record.documents.at(4).number("CARD_XF"), 30);
    EXPECT_EQ(record.storedValue.last(), "当前余额：    650.00  (上年结转    580.00 + 本年发生     70.00)");
    EXPECT_EQ(record.points.last(), "剩余积分：    -40.00  (上年结转      0.00 + 本年发生    -40.00)");
}

TEST_P(SalesWindows, TheRecordOfPassersByIsThatOfOnesOwnShops) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('40009', '路人', 4), ('30009', '王五', 3)");
    // Customer and shop together make the slip number, such as 4000901, so the four slips don't
    // collide.
    for (const QString customer : {"40009", "30009"})
        for (const QString shop : {"01", "02"})
            run->execute("insert into XSD_ZB (ID, RQ, DWBM, BMBM, SH, YJS) values (?, ?, ?, ?, 'T', 10)",
                         {customer + shop, FormDM->BusinessDate, customer, shop});
    // From here on the employee is limited to shop 01. The passer-by's record shrinks to one sale,
    // while the member's still shows both shops.
    run->becomeEmployee("0007", {}, {}, "'01'");
    EXPECT_EQ(consumptionOf("40009").documents.sum("YJS"), 10 + 10) << "one sale and the total";
    EXPECT_EQ(consumptionOf("30009").documents.sum("YJS"), 20 + 20) << "a member's are all his own";
}

} // namespace
