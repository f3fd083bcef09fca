/*
 * Drives the till window with keys, clicks and scanned codes, and compares what it shows with what
 * the database then holds. The fixture lays in stock, opens a window and installs a hook that
 * answers dialogs; a test steers that hook through cash or puts its own in its place. Scanning
 * 6901 gives A1 at 12.00 and 6903 gives M1 at 2.00, on which the expected sums rest. A finished
 * sale gives way to a new one at once, so a number needed later is read before the key that ends
 * the sale.
 */
#include "core/ui/datagrid.h"
#include "counter/countersaleform.h"
#include "masterdata/dialogs.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"
#include "tests/support/printservice.h"
#include "tests/support/standins.h"

#include <QAction>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

// A1 lies in two batches of 3 and 5, so that 4 pieces cross from one to the other and 10 are more
// than there are; the 100 of M1 have an empty batch number. A test that needs a window made under
// other settings opens another and puts it into form, which the helpers then use.
struct Counter : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        // A skip in the base class leaves only the base's own SetUp; without this check the
        // inserts below would still run.
        if (IsSkipped())
            return;
        for (const auto& [drug, batch, quantity] :
             {std::tuple("A1", "B1", 3), std::tuple("A1", "B2", 5), std::tuple("M1", "", 100)})
            run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, "
                         "YXQZ) values ('01', '0101', '中心仓', ?, ?, ?, ?, ?, 1, 730, ?)",
                         {drug, batch, quantity, quantity, quantity, FormDM->BusinessDate.addYears(1)});
        run->execute("insert into BM_WLDW (BM, MC, JP, DWLX, SYZK, SYJG, SJ) values "
                     "('30001', '张三', 'ZS', 3, 90, '会员价', '13800000001')");
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        dialogHook = [this](QDialog& dialog) { pay(dialog); };
        show(form = new TFormXS_XSD_POS(nullptr));
        form->begin({});
    }
    void TearDown() override {
        // The hook holds the address of this fixture, and must be gone before the fixture is.
        dialogHook = nullptr;
        DocumentWindowTest::TearDown();
    }
    // Types what the customer gives in cash, and closes the payment dialog; without it, gives up.
    void pay(QDialog& dialog) {
        // Noted before the cash is looked at, so that a dialog that was given up is known too;
        // asked stays empty only as long as this hook has met no dialog.
        asked = dialog.objectName();
        if (cash.isEmpty())
            return;
        QTest::keyClicks(dialog.findChild<DataGrid*>(), cash);
        dialog.findChild<QPushButton*>("btOK")->click();
    }
    // A key that opens a dialog, which leaves no window active here.
    void command(Qt::Key key) {
        press(key);
        QApplication::setActiveWindow(form);
    }
    QString text(const char* box) { return form->findChild<QLineEdit*>(box)->text(); }
    // The column name is put into the text because only values can be bound. An empty result also
    // serves the tests as the sign that no such sale is stored.
    QString stored(const char* field, const QString& number) {
        return run->value(QString("select %1 from XSD_ZB where ID = ?").arg(field), {number}).toString();
    }

    TFormXS_XSD_POS* form = nullptr;
    QString cash, asked;
};
INSTANTIATE_ON_BOTH(Counter);

TEST_P(Counter, CustomersAreServedOneAfterTheOtherWithTheKeyboardAlone) {
    const QString first = text("Edit_ID");
    enter("6901");
    enter("+4");
    enter("6903");
    // 4 pieces at 12.00 and one at 2.00.
    EXPECT_EQ(text("DBEdit_YS"), "50.00");
    cash = "100";
    command(Qt::Key_F12);
    EXPECT_EQ(lastSaid(), "");
    EXPECT_EQ(stored("SH", first), "T");
    // These three boxes still tell of the sale just paid, 100 given for 50 and 50 back, while
    // Edit_ID has gone on to the next one.
    EXPECT_EQ(text("Edit_YS") + " " + text("Edit_SK") + " " + text("Edit_ZL"), "50.00 100.00 50.00");
    // The 4 pieces empty B1, which had 3, and take one from B2, which leaves 4 of its 5.
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 0);
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 4);

    EXPECT_NE(text("Edit_ID"), first);
    EXPECT_EQ(form->document().lines.count(), 1);
    enter("6901"); // the scanner goes on at once
    EXPECT_EQ(text("DBEdit_YS"), "12.00");
}

TEST_P(Counter, WhoSellsForAStoreThatSendsItsDocumentsIsToldWhenTheTillOpens) {
    EXPECT_EQ(lastSaid(), "");
    run->execute("insert into XSD_ZB (ID, BMBM, RQ, SH) values ('S1', '01', '2026-01-01', 'T')");
    run->execute("insert into JK_JSDJ (TableName, DJID) values ('XSD_ZB', 'S1')");
    // The window has been open since SetUp, which said nothing; beginning again must look at the
    // database anew and find the posted sale that is listed for sending.
    form->begin({});
    EXPECT_TRUE(lastSaid().contains("有自己的帐套"));
}

TEST_P(Counter, ADrugTypedAfterALineWasDeletedReplacesNoOther) {
    enter("6901");
    enter("6903");
    press(Qt::Key_E, Qt::ControlModifier);
    press(Qt::Key_Up);
    press(Qt::Key_D, Qt::ControlModifier);
    enter("6901");
    QStringList drugs;
    for (int i = 0; i < form->document().lines.count(); ++i)
        drugs << form->document().lines.at(i).text("YPBM");
    // The first A1 is gone and the new one comes after M1. Had it taken the place of the line that
    // was left, A1 would stand here alone.
    EXPECT_EQ(drugs, QStringList({"M1", "A1"}));
}

TEST_P(Counter, ADiscountThatOutlastsItsGoodsIsNamed) {
    enter("6901");
    // Returns the notice as it is after the deletion, or null where none has been made; hence the
    // plain truth test below, for a sale without a discount.
    const auto deleteLine = [this] {
        form->findChild<QPushButton*>("btDeleteLine")->click();
        return form->findChild<QLabel*>("Label_Notice");
    };
    EXPECT_FALSE(deleteLine());
    enter("6901");
    form->document().enter("ZDZK", "90", asker);
    const QLabel* notice = deleteLine();
    ASSERT_TRUE(notice);
    EXPECT_TRUE(notice->text().contains("90%"));
}

TEST_P(Counter, WhatNoPlaceTakesIsTheNextDrugOrItsQuantity) {
    enter("6901");
    enter("6903");
    auto* grid = form->findChild<DataGrid*>();
    // The events are worked off before anything is typed, so that a change of focus or of the
    // current line that the click has queued is done by then.
    const auto click = [grid](const QPoint& place) {
        QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, place);
        QApplication::processEvents();
    };
    // The focus is asked for anew at each key, because the first character may send it to another
    // box, where the rest has to go.
    const auto type = [](const char* quantity) {
        for (const char* key = quantity; *key; ++key)
            QTest::keyClick(QApplication::focusWidget(), *key);
        press(Qt::Key_Return);
    };
    const Dataset& lines = form->document().lines;
    click(grid->cellRect(0, "YPMC").center());
    type("+2");
    EXPECT_EQ(lines.at(0).number("XS"), 2) << "the clicked one";
    // The line keeps its quantity of 2 and its price of 12: what is typed here neither changes the
    // price nor slips through as a quantity.
    click(grid->cellRect(0, "DJ").center()); // where whoever may would change the price
    type("+2");
    EXPECT_EQ(lines.at(0).number("XS"), 2);
    EXPECT_EQ(lines.at(0).number("DJ"), 12);
    // The first line is still the current one and goes from 2 to 3, which makes 4 with the single
    // M1. From the button it goes on to 4, in all 5, and the scanned code then adds one piece
    // more, in all 6.
    click({20, grid->viewport()->height() - 40}); // below the lines
    type("+3");
    EXPECT_EQ(lines.sum("XS"), 4);
    form->findChild<QPushButton*>("btLD")->setFocus();
    type("+4");
    EXPECT_EQ(lines.sum("XS"), 5);
    form->findChild<QWidget*>("DBLookupComboboxEh_JBR")->setFocus();
    type("6901"); // nobody's number
    EXPECT_EQ(lines.sum("XS"), 6);
    form->findChild<QWidget*>("DBLookupComboboxEh_JBR")->setFocus();
    run->execute("update BM_YP set PZWH = '国药准字H20069001' where BM = 'M1'");
    // The number is found within the approval number just given to M1, yet no drug may be sold for
    // it, so the sum stays at 6.
    type("9001"); // mistyped, and part of an approval number
    EXPECT_EQ(lines.sum("XS"), 6);
}

TEST_P(Counter, WhoMayNotSeeTheStockChoosesABatchWithoutIt) {
    FormDM->DefaultIni.set("Public", "PH_Auto", true);
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6'", "'01'");
    QList<bool> shown;
    // Notes whether the stock column is to be seen and then picks B2, so that the dialog closes
    // and the loop can go on.
    dialogHook = [&](QDialog& dialog) {
        shown << dialog.findChild<DataGrid*>()->isShown("KYSL");
        answerPicker(dialog, {"B2"});
    };
    // Both scans happen in the same window and the same sale, so the right has to be looked up
    // whenever the dialog opens, not once when the window does.
    for (const char* rights : {"", "'POS_SEE_KCSL'"}) {
        FormDM->OtherRights = rights;
        enter("6901");
        QApplication::setActiveWindow(form);
    }
    EXPECT_EQ(shown, QList({false, true}));
}

TEST_P(Counter, ARightThatIsTakenAwayIsGoneWithTheNextSale) {
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6'", "'01'");
    // The rights are changed in the employee's row alone. That the boxes follow shows that begin()
    // reads them again, in a window that stays open.
    const auto areOpen = [&](const QString& rights) {
        run->execute("update BM_YG set QX_QT = ? where BM = '0007'", {rights});
        form->begin({});
        return std::pair(!form->findChild<QLineEdit*>("DBEdit_DW")->isReadOnly(),
                         form->findChild<QWidget*>("DBLookupComboboxEh_JBR")->isEnabled());
    };
    EXPECT_EQ(areOpen("'HY_SG''POS_ChangeYYY'"), std::pair(true, true));
    EXPECT_EQ(areOpen(""), std::pair(false, false));
}

TEST_P(Counter, WhereTheTillNumbersNothingANumberIsTyped) {
    FormDM->DefaultIni.set("POS", "DH", false);
    // Made after the setting was changed, so that it holds from the beginning, also for what a
    // window reads while it is being built.
    show(form = new TFormXS_XSD_POS(nullptr));
    form->begin({});
    auto* number = form->findChild<QLineEdit*>("Edit_ID");
    number->setFocus();
    QTest::keyClicks(number, "2612");
    EXPECT_EQ(number->text(), "2612");
}

TEST_P(Counter, AReceiptIsOfferedUntilThePrinterWorks) {
    PrintService service;
    FormDM->DefaultIni.set("POS", "DY", true);
    cash = "100";
    const auto sell = [&] {
        enter("6903");
        command(Qt::Key_F12);
        return lastSaid();
    };
    service.setState("system default destination: POS\nprinter POS disabled since Sat -\n\tout of paper\n");
    // Two sales with the same broken printer: the first failure must not keep the second customer
    // from being offered a receipt.
    for (int customer = 0; customer < 2; ++customer)
        EXPECT_TRUE(sell().contains("要再次打印吗"));
    service.setState("system default destination: POS\nprinter POS is idle.  enabled since Sat\n");
    // Read before the sale, since afterwards the box shows the number of the next customer, which
    // the print job wouldn't have.
    const QString number = text("Edit_ID");
    EXPECT_EQ(sell(), "");
    EXPECT_TRUE(service.arguments().contains(number.toUtf8())) << "the print queue names it";
}

TEST_P(Counter, ASaleWaitsWhileAnotherCustomerIsServed) {
    // With nothing on it there is no sale to hold, so the key only brings a message. The focus is
    // then put back by hand, or the code wouldn't reach its box.
    press(Qt::Key_F10);
    EXPECT_EQ(lastSaid(), "还没有填写药品明细呢！");
    form->findChild<QLineEdit*>("Edit_Codebar")->setFocus();
    enter("6901");
    const QString held = text("Edit_ID");
    press(Qt::Key_F10);
    EXPECT_EQ(stored("SH", held), "F");
    EXPECT_NE(text("Edit_ID"), held);

    dialogHook = [&](QDialog& dialog) { answerPicker(dialog, {held}); };
    // The held sale now bears another name. Whoever takes it up becomes its ZDR, as the check
    // after F11 shows.
    run->execute("update XSD_ZB set ZDR = '别人'");
    FormDM->DefaultIni.set("Public", "LIMIT_CZY", false);
    command(Qt::Key_F11);
    EXPECT_EQ(text("Edit_ID"), held);
    EXPECT_EQ(form->document().head().text("ZDR"), FormDM->UserName);
    // The picker's answer would be of no use to the payment dialog, so the paying hook returns
    // before F12.
    dialogHook = [this](QDialog& dialog) { pay(dialog); };
    cash = "12";
    command(Qt::Key_F12);
    EXPECT_EQ(stored("SH", held), "T");
}

TEST_P(Counter, WhatAnotherTillHasPostedGivesWayToTheNextCustomer) {
    enter("6901");
    const QString held = text("Edit_ID");
    press(Qt::Key_F10);
    form->begin(held);
    // Changed behind the window's back, which still shows the sale as open. F10 has to notice it
    // in the database, and may neither hold the sale nor keep its lines for the next number.
    run->execute("update XSD_ZB set SH = 'T' where ID = ?", {held});
    press(Qt::Key_F10);
    EXPECT_TRUE(lastSaid().contains("已在别处落单"));
    EXPECT_NE(text("Edit_ID"), held);
    EXPECT_EQ(form->document().lines.sum("SL"), 0);
}

TEST_P(Counter, APriceIsShownWholeHoweverLongTheName) {
    run->execute("update BM_YP set MC = '阿莫西林克拉维酸钾分散片（儿童用草莓味）' where BM = 'A1'");
    enter("6901");
    auto* label = form->findChild<QLabel*>("Label_YPMC");
    ASSERT_TRUE(label->text().endsWith("￥12.00"));
    // Half the width the text needs, so that something must be left out. The price stands at the
    // end, which is why only a cut in the middle keeps it whole.
    label->resize(label->fontMetrics().horizontalAdvance(label->text()) / 2, label->height());
    const QImage shown = label->grab().toImage();
    // The picture to expect comes from the same label with a text already shortened to fit.
    // Pictures are compared because text() tells nothing of what is left out in painting.
    label->setText(label->fontMetrics().elidedText(label->text(), Qt::ElideMiddle, label->width()));
    EXPECT_EQ(shown, label->grab().toImage());
}

TEST_P(Counter, AQuantityThatIsAsItWasHoldsUpNoPayment) {
    const QString number = text("Edit_ID");
    enter("6901");
    // Typed without Return, so the entry is still open when F12 comes. It asks for the one piece
    // that is there already, and must not stand in the way of paying.
    QTest::keyClicks(QApplication::focusWidget(), "+1");
    cash = "12";
    command(Qt::Key_F12);
    EXPECT_EQ(stored("SH", number), "T");
}

TEST_P(Counter, WhoFetchesMoreMoneyPaysAllWhenHeComesBack) {
    // Each round pays 5 of 12 and then puts the sale aside in the way it is given. The 5 count
    // only while the customer is there: afterwards the sale is unposted, its cash is 0, no row is
    // left in XSD_JS, and the notice names the sale and the 5 to be handed back.
    const auto waitsUnpaid = [&](const std::function<void()>& putAside) {
        const QString number = text("Edit_ID");
        enter("6901");
        cash = "5";
        command(Qt::Key_F12);
        EXPECT_EQ(stored("XJS", number).toDouble(), 5) << "while he stands there";
        putAside();
        EXPECT_EQ(stored("SH", number), "F");
        EXPECT_EQ(stored("XJS", number).toDouble(), 0);
        EXPECT_EQ(run->value("select count(*) from XSD_JS where ID = ?", {number}).toInt(), 0);
        const auto* notice = form->findChild<QLabel*>("Label_Notice");
        EXPECT_TRUE(notice && notice->text().contains(number) &&
                    notice->text().contains("请把已收的5元退还顾客"));
    };
    waitsUnpaid([&] { press(Qt::Key_F10); });
    waitsUnpaid([&] { // at the second attempt
        // Without its table the payment can't be taken back, so the first F10 fails with a
        // message. The sale and its 5 must survive that, or the second F10 would have nothing to
        // undo and to name.
        run->execute("alter table XSD_JS rename to away");
        press(Qt::Key_F10);
        EXPECT_NE(lastSaid(), "");
        run->execute("alter table away rename to XSD_JS");
        QApplication::setActiveWindow(form);
        press(Qt::Key_F10);
    });
    waitsUnpaid([&] { EXPECT_TRUE(form->mayDropDocument()); });
}

// The sale stays in the shift of whoever sold it; the rest of its cash lies in this drawer.
TEST_P(Counter, WhoTakesMoreForAnotherCashiersSaleIsToldWhoseItIs) {
    // The name is kept because becomeEmployee() later puts someone else at the till, while the
    // messages must go on naming the first cashier.
    const QString number = text("Edit_ID"), cashier = FormDM->UserName;
    enter("6901");
    cash = "12";
    command(Qt::Key_F12);
    // Reopens the posted sale through an object of its own, loads it into the window, changes the
    // quantity and pays again. What is given is the cash for the whole new quantity, not the
    // difference.
    const auto correct = [&](const QString& quantity, const QString& given) {
        Sale sale;
        sale.open(number);
        EXPECT_EQ(unaudit(sale), "");
        form->begin(number);
        enter(quantity);
        cash = given;
        command(Qt::Key_F12);
        EXPECT_EQ(stored("SH", number), "T");
        return lastSaid();
    };
    EXPECT_FALSE(correct("+2", "24").contains("交班")) << "his own";
    EXPECT_FALSE(correct("+1", "12").contains("交班"));
    const auto* notice = form->findChild<QLabel*>("Label_Notice");
    // From 2 pieces to 1 the cash falls from 24 to 12, so 12 go back to the customer.
    EXPECT_TRUE(notice && notice->text() == "请退还顾客12元(现金12)！");
    correct("+2", "24");
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6','XSD7'", "'01'", "'SEE_ALL_DJ'");
    // Another cashier raises the sale from 24 to 36, which are 12 too many in his drawer; going
    // down to 12 afterwards, he has paid out 24 that he must get back.
    EXPECT_EQ(correct("+3", "36"), "该单的现金计入[" + cashier + "]的交班，多收的12元请交给他！");
    EXPECT_EQ(correct("+1", "12"), "该单的现金计入[" + cashier + "]的交班，退还顾客的24元请向他收回！");
}

TEST_P(Counter, PiecesThatWereLackingTakeAnOpenedPackage) {
    // Opens a package without a dialog: each call lays 100 pieces of A1 into a new batch, B3
    // first, since the counter starts at 2 and is raised before use. The function is shared by the
    // whole program, so the usual one is put back at the end.
    const auto usual = std::exchange(unpackQuickly, [this, opened = 2](auto...) mutable {
        const QString batch = QString("B%1").arg(++opened);
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, YXQX, YXQZ) "
                     "values ('01', '0101', '中心仓', 'A1', ?, 100, 100, 730, ?)",
                     {batch, FormDM->BusinessDate.addYears(1)});
        return Unpacked{"M1", "A1", batch};
    });
    show(form = new TFormXS_XSD_POS(nullptr));
    form->begin({});
    enter("6901");
    enter("+10");  // of which 8 are there
    enter("6903"); // the package
    auto* unpack = form->findChild<QAction*>("tbCL");
    unpack->trigger();
    // Before, there were 3 and 5 from the batches, 2 lacking and the package, 11 in all. The
    // opened pieces fill the 2, and the package leaves the sale. No line with an empty batch may
    // remain, neither for lacking pieces nor for the package.
    EXPECT_EQ(form->document().lines.sum("SL"), 10);
    EXPECT_FALSE(form->document().lines.find({{"SCPH", ""}}));
    unpack->trigger(); // for further ones
    EXPECT_EQ(form->document().lines.sum("SL"), 11);

    // Who works in the lines goes on with their number.
    auto* grid = form->findChild<DataGrid*>();
    enter("6903");
    grid->focusCell("YPMC");
    unpack->trigger();
    EXPECT_TRUE(grid->hasFocus());
    // The key opens an editor inside the grid, which is why Return goes to that. The new line's
    // single piece becomes 7, and with the 11 from before that makes 18.
    QTest::keyClicks(grid, "7");
    QTest::keyClick(grid->findChild<QLineEdit*>(), Qt::Key_Return);
    EXPECT_EQ(form->document().lines.sum("SL"), 18);
    unpackQuickly = usual;
}

TEST_P(Counter, APackageThatCameWithAnotherDrugStaysWhenOneIsOpened) {
    const auto usual = std::exchange(unpackQuickly, [](auto...) { return Unpacked{"M1", "A1", "B2"}; });
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    // Each N1 brings two M1 with it, so one scan makes two lines. Opening an M1 adds the pieces as
    // a third and must leave those 2 alone, as they belong to N1.
    run->execute("insert into YP_KB (YPBM, XH, KBBM, KBSL) values ('N1', 1, 'M1', 2)");
    show(form = new TFormXS_XSD_POS(nullptr));
    form->begin({});
    Dataset& lines = form->document().lines;
    enter("6904");
    lines.setCurrent(lines.find({{"YPBM", "M1"}}));
    form->findChild<QAction*>("tbCL")->trigger();
    ASSERT_EQ(lines.count(), 3);
    EXPECT_EQ(lines.find({{"YPBM", "M1"}}).number("XS"), 2);
    unpackQuickly = usual;
}

TEST_P(Counter, ThePiecesOfAPrescribedPackageAreWhatWasPrescribed) {
    const auto usual = std::exchange(unpackQuickly, [](auto...) { return Unpacked{"M1", "A1", "B2"}; });
    for (const char* sql : {"update BM_YP set YPLX = '处方药'", "update GG_XTBL set CF_NEED = 'T'",
                            "insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM) values ('M1', 'A1', 4)",
                            "insert into CFD_ZB (ID, XM, SFZT) values ('P1', '李四', '4')",
                            "insert into CFD_MX (ID, XH, YPBM, SL) values ('P1', 1, 'M1', 1)"})
        run->execute(sql);
    FormDM->Renew();
    show(form = new TFormXS_XSD_POS(nullptr));
    form->begin({});
    // The cast is to a reference, so a document of another kind would end the test with an
    // exception rather than go on with a null pointer.
    auto& sale = dynamic_cast<Sale&>(form->document());
    sale.takePrescription("P1", asker);
    form->findChild<QAction*>("tbCL")->trigger();
    ASSERT_EQ(sale.lines.count(), 1);
    EXPECT_EQ(sale.lines.at(0).text("YPBM") + sale.lines.at(0).text("SCPH"), "A1B2");
    EXPECT_EQ(sale.head().text("ID_CFD") + sale.head().text("DWMC"), "P1李四");
    // One M1 was prescribed and splits into 4 of A1, so 4 pieces are allowed and the fifth is
    // refused.
    enter("+4");
    EXPECT_EQ(sale.lines.sum("SL"), 4);
    enter("+5");
    EXPECT_TRUE(lastSaid().contains("大于处方数量(4)"));

    // Some of the pieces were on the sale already, and lacking.
    run->execute("update GG_XTBL set CF_NEED = 'F'");
    form->begin({});
    sale.takePrescription("P1", asker);
    enter("6901");
    enter("+10");
    // The prescribed package is the first line and has to be current, for that is the one to be
    // opened. Its single unit leaves the sum of 11, and the pieces go into the 10 already asked
    // for.
    sale.lines.setCurrent(sale.lines.at(0));
    form->findChild<QAction*>("tbCL")->trigger();
    EXPECT_EQ(sale.lines.sum("SL"), 10);
    EXPECT_EQ(sale.head().text("ID_CFD"), "P1");
    unpackQuickly = usual;
}

TEST_P(Counter, ARefusedQuantityLeavesTheSaleAsItWas) {
    enter("6901");
    enter("+4"); // from two batches
    enter("+999999999");
    EXPECT_TRUE(lastSaid().contains("超出允许范围"));
    EXPECT_EQ(form->document().lines.count(), 2);
    EXPECT_EQ(form->document().lines.sum("SL"), 4);
    EXPECT_EQ(text("DBEdit_YS"), "48.00");
    // The whole drug is set to 2, over both batches; were only the current line changed, the other
    // batch's pieces would be counted on top.
    enter("+2");
    EXPECT_EQ(form->document().lines.sum("SL"), 2);
}

TEST_P(Counter, NothingIsLostWhenTheSaleCannotBePosted) {
    const QString number = text("Edit_ID");
    enter("6901");
    // The batches are stopped after the scan, so only the check at F12 can find it. It has to come
    // before the payment dialog, which is why asked is still empty.
    run->execute("update KC_KCDTB set ZT = 1 where YPBM = 'A1'");
    command(Qt::Key_F12);
    EXPECT_TRUE(lastSaid().contains("当前行的药品已经停售！"));
    EXPECT_EQ(asked, "") << "nobody pays for what isn't sold";
    run->execute("update KC_KCDTB set ZT = 0 where YPBM = 'A1'");

    cash = "5";
    command(Qt::Key_F12);
    EXPECT_EQ(lastSaid(), "有欠款，您确信要落单吗？");
    // Unposted, but with the 5 stored. Only the first character of the amount is compared, so the
    // decimals a database may add don't matter.
    EXPECT_EQ(stored("SH", number) + stored("SK", number).left(1), "F5");
    EXPECT_EQ(text("Edit_ID"), number);
    // The same debt of 7 is now put to an employee with other rights, and the question turns into
    // a plain refusal.
    run->becomeEmployee("0007", {}, "'XSD1''XSD2''XSD6'", "'01'");
    command(Qt::Key_F12);
    EXPECT_EQ(lastSaid(), "有欠款，不能销售！");
}

TEST_P(Counter, WhatTheCustomerDoesntWantAfterAllIsntStored) {
    // Otherwise closing would delete the window, and the question whether it is visible would
    // reach into freed memory.
    form->setAttribute(Qt::WA_DeleteOnClose, false);
    const QString number = text("Edit_ID");
    enter("6901");
    // No cash is set, so the dialog is given up; by then the sale is already stored as unposted,
    // and Escape has a row to remove.
    command(Qt::Key_F12);
    EXPECT_EQ(stored("SH", number), "F");
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    press(Qt::Key_Escape);
    EXPECT_FALSE(form->isVisible());
    EXPECT_EQ(stored("SH", number), "");
}

TEST_P(Counter, WhoeverLeavesReadsThatHisSaleIsHeld) {
    form->setAttribute(Qt::WA_DeleteOnClose, false);
    const QString number = text("Edit_ID");
    enter("6901");
    command(Qt::Key_F12);
    form->close();
    EXPECT_EQ(stored("SH", number), "F");
    QString told; // by what the window doesn't take with it
    // A label that belonged to the window would vanish with it, so only labels without a parent
    // count, and only visible ones.
    for (const QWidget* window : QApplication::topLevelWidgets())
        if (const auto* label = qobject_cast<const QLabel*>(window); label && !label->parent())
            told += label->isVisible() ? label->text() : "";
    EXPECT_TRUE(told.contains(number));
}

TEST_P(Counter, AHeldSaleStaysWhenItIsTakenUpAgain) {
    form->setAttribute(Qt::WA_DeleteOnClose, false);
    enter("6901");
    const QString other = text("Edit_ID");
    press(Qt::Key_F10);
    enter("6901");
    const QString held = text("Edit_ID");
    // The second sale was never put aside with F10. Picking the first one must store it, or the
    // second round couldn't find it in the list.
    for (const QString& number : {other, held}) {
        dialogHook = [&](QDialog& dialog) { answerPicker(dialog, {number}); };
        command(Qt::Key_F11);
        EXPECT_EQ(text("Edit_ID"), number);
    }
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    press(Qt::Key_Escape);
    EXPECT_FALSE(form->isVisible());
    // The same key and the same answer remove a sale that was never held; this one had been put
    // aside before, and remains.
    EXPECT_EQ(stored("SH", held), "F");
}

TEST_P(Counter, ASaleWhoseNumberAnotherTillTookShowsItsNewOneAtOnce) {
    form->setAttribute(Qt::WA_DeleteOnClose, false);
    const QString taken = text("Edit_ID");
    enter("6901");
    // The number is shown from the start but isn't stored yet, so another till can still take it;
    // the sale has to find a new one when it is saved.
    run->execute("insert into XSD_ZB (ID) values (?)", {taken});
    cash = "100";
    QStringList shown, said;
    dialogHook = [&](QDialog& dialog) {
        shown << text("Edit_ID");
        // Stopped only now, while the customer pays: the check before the dialog has passed, and
        // the posting after it must fail. That brings the two messages whose moments are noted in
        // shown.
        run->execute("update KC_KCDTB set ZT = 1 where YPBM = 'A1'");
        pay(dialog);
    };
    messageBoxHook = [&](const QString& message, QMessageBox::StandardButtons) {
        shown << text("Edit_ID");
        said << message;
        return QMessageBox::Ok;
    };
    command(Qt::Key_F12);
    const QString number = run->value("select ID from XSD_ZB where ID <> ?", {taken}).toString();
    EXPECT_EQ(stored("SH", number), "F");
    EXPECT_EQ(shown, QStringList(3, number)) << "while he pays, at the refusal and at the notice";
    EXPECT_TRUE(said.last().contains("本单已改用单号[" + number + "]"));
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    press(Qt::Key_Escape);
    EXPECT_EQ(stored("SH", number), "") << "the customer doesn't want it";
}

TEST_P(Counter, TwoTillsOfOneCashierDontHoldEachOtherUp) {
    const QString taken = text("Edit_ID");
    enter("6901");
    run->execute("insert into XSD_ZB (ID) values (?)", {taken});
    cash = "100";
    command(Qt::Key_F12);
    // Here the posting succeeds under the new number, and unlike after a refusal the change of
    // number isn't worth a message.
    EXPECT_EQ(run->value("select SH from XSD_ZB where ID <> ?", {taken}), "T");
    EXPECT_EQ(lastSaid(), "");
}

TEST_P(Counter, WhoNumbersSalesHimselfStaysInTheBoxUntilHeHas) {
    FormDM->DefaultIni.set("POS", "DH", false);
    show(form = new TFormXS_XSD_POS(nullptr));
    form->begin({});
    // An empty entry must not move on to the drugs. The scanned code is then taken for a number,
    // which the till asks about before it starts a sale under it, and the box is empty again
    // afterwards.
    enter("");
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "Edit_ID");
    enter("6901");
    EXPECT_TRUE(lastSaid().contains("以此单号新增单据吗")) << "a drug was scanned too early";
    EXPECT_EQ(text("Edit_ID"), "");
}

// The till went down while the payment program was collecting.
TEST_P(Counter, MoneyFromAPhoneIsFoundAgain) {
    enter("6901");
    const QString number = text("Edit_ID");
    press(Qt::Key_F10);
    const QString method = run->value("select BM from BM_JSFS where LX = 6").toString();
    // Puts the sale back to where the till stopped: 10 requested, and a payment row that has no
    // amount yet. Older rows are deleted first, because showing the sale has already dealt with
    // them once.
    const auto request = [&] {
        run->execute("update XSD_ZB set QQLX = 6, QQJE = 10 where ID = ?", {number});
        run->execute("delete from XSD_JS where ID = ?", {number});
        run->execute("insert into XSD_JS (ID, XH, BM, LX) values (?, 1, ?, 6)", {number, method});
    };
    request();
    form->showDocument(number);
    EXPECT_TRUE(lastSaid().contains("请核对顾客是否已经付款")) << "on every till";
    EXPECT_EQ(stored("WJS", number).toDouble(), 12);
    request();
    QDir(FormDM->DataFolder).mkdir("Ali_Wx_Pay");
    // The request must name this sale and its amount, and the answer must report success, for the
    // money to be credited without asking. Of the 12 to pay, 10 are then settled and 2 remain
    // open.
    writeFile(FormDM->DataFolder + "/Ali_Wx_Pay/WxPayIn.xml",
              "<In><out_trade_no>" + number.toUtf8() + "</out_trade_no><total_fee>10</total_fee></In>");
    writeFile(FormDM->DataFolder + "/Ali_Wx_Pay/WxPayOut.xml", "<Out><retCode>0</retCode></Out>");
    form->showDocument(number);
    EXPECT_EQ(lastSaid(), "");
    EXPECT_EQ(stored("WJS", number).toDouble(), 2);
    EXPECT_EQ(run->value("select JSJE from XSD_JS where ID = ? and LX = 6", {number}).toDouble(), 10);
}

} // namespace
