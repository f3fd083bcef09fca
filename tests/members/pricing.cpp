/*
 * Checks price adjustments, schemes, vouchers and label queues against three drugs that the
 * fixture puts into BM_YP. Some tests call the functions directly, others drive the real windows
 * by object name, key stroke and action; the outcome is then read from the tables with list() or
 * from a window's own dataset. Message boxes and dialogs are answered through the global
 * messageBoxHook and dialogHook, so a hook must be set before the action that raises the box, and
 * cleared before the locals it captures are gone. refusalOf() gives the text of a refusal, and an
 * empty text when there was none.
 */
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/search.h"
#include "members/labels/labelforms.h"
#include "members/labels/labelqueue.h"
#include "members/prices/pricelist.h"
#include "members/prices/pricemanager.h"
#include "members/promotions/promotionforms.h"
#include "members/promotions/schemes.h"
#include "members/vouchers/voucherbatch.h"
#include "members/vouchers/voucherforms.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

class Pricing : public RunOnBothDatabases {
protected:
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip in the base SetUp() only returns from that function, so it has to be asked for
        // here before anything is inserted. The tests lean on how the rows differ: 456 and 4560
        // are alike but for a final zero, 乙 has no PFJ, and A1 is not a number.
        if (!IsSkipped())
            run->execute("insert into BM_YP (BM, MC, PFJ, LSJ) values ('456', '甲', 10, 20), ('4560', '乙', "
                         "null, 5), ('A1', '丙', 1, 2)");
    }
    // Rows and cells both end up separated by one blank, so an empty cell shows as two blanks in a
    // row.
    static QString list(const QString& sql) {
        return linesOf(*FormDM->MainConnection, sql).replace('\n', ' ');
    }
    // Fills the head field by field through enter(), as typed text, and saves. The answer is the
    // refusal, or an empty text if the batch was stored. Only the first pair is spelled out, since
    // it gives the braced list its type.
    static QString issue(const char* name, const char* count, const char* first) {
        return refusalOf([&] {
            VoucherBatch batch;
            for (const auto& [field, text] :
                 {std::pair("MC", "券"), {"MZ", "5"}, {"PH", name}, {"SL", count}, {"QH", first}})
                batch.head().set(field, batch.enter(field, text));
            batch.save();
        });
    }
};

TEST_P(Pricing, AnAdjustmentIsWholeAndADepartmentKeepsItsOwn) {
    Dataset drugs = listedDrugs({}, "01");
    // PFJ comes with a valid 10 each time, so the absence of changes afterwards shows that a bad
    // LSJ stops the whole adjustment and not just its own column.
    for (const char* bad : {"x", "-101", "999999999999999"})
        EXPECT_NE(refusalOf([&] { adjustPrices(drugs, "PFJ", {{"PFJ", "10"}, {"LSJ", bad}}); }), "") << bad;
    EXPECT_FALSE(drugs.hasChanges());
    // A1 is hidden while prices are computed and so keeps its own. Before saving, the filter is
    // turned round and hides 456, which must be saved all the same.
    drugs.setFilter([](const RowView& drug) { return drug.text("BM") != "A1"; });
    adjustPrices(drugs, "PFJ", {{"PFJ", "10"}, {"LSJ", "20"}});
    drugs.setFilter([](const RowView& drug) { return drug.text("BM") == "A1"; });
    savePrices(drugs, "01");
    // PFJ goes from 10 to 11, and LSJ is taken from the raised PFJ: 11 * 1.2 = 13.2, not 12. 乙 has
    // no PFJ to compute from and gets no row.
    EXPECT_EQ(list("select YPBM, PFJ, LSJ from YP_Price"), "456 11 13.2") << "no other price differs";
    // Saving for department 01 writes to YP_Price only; the general prices in BM_YP stay.
    EXPECT_EQ(list("select LSJ from BM_YP order by BM"), "20 5 2");

    drugs = listedDrugs({});
    Dataset marked = drugs;
    // The copy is adjusted apart from the original. 乙 had an LSJ of 5 but has no PFJ, so computing
    // LSJ from PFJ would lose its price, and it is the one named.
    adjustPrices(marked, "PFJ", {{"LSJ", "10"}});
    EXPECT_EQ(drugsWithLostPrice(marked), QStringList("乙"));
    // Here the base is LSJ itself, less 10 percent: 20, 5 and 2 become 18, 4.5 and 1.8. That the
    // 20 was still there shows that the adjusted copy did not touch this dataset.
    adjustPrices(drugs, "LSJ", {{"LSJ", "-10"}});
    savePrices(drugs, {});
    EXPECT_EQ(list("select LSJ from BM_YP order by BM"), "18 4.5 1.8");

    // Both rows get the same code within one save, so the clash is between two unsaved changes.
    // Neither may be stored.
    for (int i = 0; i < 2; ++i)
        drugs.at(i).set("TM", "6901");
    EXPECT_EQ(refusalOf([&] { savePrices(drugs, {}); }), "条码[6901]已被[4560-乙]使用，不能用于[456-甲]！");
    EXPECT_EQ(list("select TM from BM_YP where TM <> ''"), "");
}

TEST_P(Pricing, TypedPricesAndSchemesAreOfferedForSavingBeforeOthersTakeTheirPlace) {
    QStringList asked;
    // Only boxes that offer No are counted, as those are the questions; plain notices are answered
    // as well but leave no trace in asked.
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons buttons) {
        if (buttons & QMessageBox::No)
            asked << text;
        return QMessageBox::Yes;
    };
    // Qt emits activated only when a user chooses, not for setCurrentIndex(), so the signal is
    // sent by hand after the index has changed.
    const auto chooseNextDepartment = [](QWidget& window, const char* name) {
        auto* box = window.findChild<ChoiceBox*>(name);
        box->setCurrentIndex(1);
        emit box->activated(1);
    };
    const std::unique_ptr<QWidget> window(priceManager(nullptr));
    // Setting the cell alone does not pass for typing; changed() tells the grid about it, as an
    // edit would.
    const auto type = [grid = window->findChild<DataGrid*>()](double price) {
        const Row drug = grid->dataset()->at(0);
        drug.set("LSJ", price);
        grid->changed(drug, "LSJ");
    };
    // No department is chosen yet, so the 21 belongs to BM_YP and must be saved there although the
    // box already shows the next one. The 22 is typed under that department and goes to YP_Price.
    type(21);
    chooseNextDepartment(*window, "ComboBox_BM");
    EXPECT_EQ(asked, QStringList("数据没有保存，现在保存吗？"));
    EXPECT_EQ(list("select LSJ from BM_YP where BM = '456'"), "21");
    type(22);
    window->findChild<QAction*>("btHZ")->trigger();
    EXPECT_EQ(list("select LSJ from YP_Price"), "22");
    EXPECT_EQ(asked.size(), 2);
    type(23);
    window->findChild<QLineEdit*>("Edit_LSJ")->setText("30");
    // btSave stores the 23 without a question, btAdjust then computes new prices from the 30
    // percent, and btHZ may replace those unasked. The count therefore stays at 2.
    for (const char* command : {"btSave", "btAdjust", "btHZ"})
        window->findChild<QAction*>(command)->trigger();
    EXPECT_EQ(asked.size(), 2) << "what was only computed may go";

    // The same rule for schemes: a new row is named, another department is chosen, and the third
    // question, answered with Yes, brings the row into BM_ZPCX.
    dialogHook = [&](QDialog& dialog) {
        dialog.findChild<QAction*>("tbAdd")->trigger();
        dialog.findChild<DataGrid*>()->dataset()->current().set("MC", "满减");
        chooseNextDepartment(dialog, "ComboBox_BM");
    };
    editSchemes(nullptr);
    dialogHook = nullptr;
    messageBoxHook = nullptr;
    EXPECT_EQ(asked.size(), 3);
    EXPECT_EQ(list("select MC from BM_ZPCX"), "满减");
}

TEST_P(Pricing, EnterLeadsFromOnePercentageToTheNext) {
    const std::unique_ptr<QWidget> window(priceManager(nullptr));
    // Key strokes go to whatever has the focus, and focusWidget() is null unless the window is
    // shown and active.
    window->show();
    QApplication::setActiveWindow(window.get());
    auto* retail = window->findChild<QLineEdit*>("Edit_LSJ");
    retail->setFocus();
    // The second number is sent to the widget that Return has led to, so the 50 arrives in
    // Edit_HYJ only if the focus really moved there.
    for (const char* percentage : {"60", "50"}) {
        QTest::keyClicks(QApplication::focusWidget(), percentage);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(retail->text(), "60");
    EXPECT_EQ(window->findChild<QLineEdit*>("Edit_HYJ")->text(), "50");
}

TEST_P(Pricing, WhatIsTypedAfterSavingIsTheNextSearch) {
    // The guard clears the hook however the test ends; the second hook holds a reference to a
    // local and must not outlive it.
    const QScopeGuard reset([] { messageBoxHook = nullptr; });
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Ok; };
    const std::unique_ptr<QWidget> window(priceManager(nullptr));
    window->show();
    QApplication::setActiveWindow(window.get());
    window->findChild<DataGrid*>()->focusCell("LSJ");
    window->findChild<QAction*>("btSave")->trigger();
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "Edit_FilterContent");

    QString said;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Ok;
    };
    // Nothing stands in the percentage fields, so the adjustment has to stop with this message
    // instead of computing with nothing.
    window->findChild<QAction*>("btAdjust")->trigger();
    EXPECT_EQ(said, "请先填写[调价幅度]！") << "no price was changed";
}

TEST_P(Pricing, DrugsFollowTheirScheme) {
    SchemeRows schemes;
    // Saving gives the new schemes their codes, ALL01 and ALL02, which is why they are saved
    // before drugs are added.
    const Row first = schemes.append(), second = schemes.append();
    schemes.save();
    addToScheme("ALL", first.text("BM"), {"456"});
    // 456 is already in ALL01 and is added again; it must still have a single row in the end.
    addToScheme("ALL", "ALL01", {"456", "A1"});
    addToScheme("ALL", "ALL02", {"4560"});
    // Both changes are saved together. The new code X has to reach the drugs of the first scheme,
    // and 4560 has to leave along with the second scheme.
    first.set("BM", "X");
    schemes.remove(second);
    schemes.save();
    EXPECT_EQ(list("select YPBM, ZPCX from YP_ZPCX order by YPBM"), "456 X A1 X");
    removeFromSchemes("ALL", {"A1"});
    EXPECT_EQ(list("select YPBM from YP_ZPCX"), "456");
}

TEST(DiscountDays, AreStoredAsTheCounterReadsThem) {
    // The full-width comma counts as a separator, blanks are dropped and 01 loses its zero. Days
    // run from 1 to 31, and a range such as 1-5 is refused rather than spread out.
    EXPECT_EQ(daysOfMonth("01， 15,31"), "1,15,31");
    for (const char* bad : {"32", "0", "1-5", "五"})
        EXPECT_THROW(daysOfMonth(bad), Failure) << bad;
}

// The cases build on each other, so their order matters. Numbers get as many digits as the last
// one of the batch: three from 0098 end at 100 and become 098, 099 and 100. The last case is
// accepted because a single 99 stays 99, which is not 099. Two from 9999999999 would end at
// 10000000000, which has 11 digits. B is refused three times before it is stored, so a refusal
// must not use up the batch number.
TEST_P(Pricing, VoucherNumbersAreGivenOnce) {
    const char* const cases[][4] = {{"A", "3", "0098", ""},
                                    {"B", "5", "100", "代金券编号(100)已存在！"},
                                    {"A", "1", "7", "该批号已经使用！"},
                                    {"", "1", "7", "请先填写[批号]！"},
                                    {"B", "1", "1.5", "[起止号码]必须为数字！"},
                                    {"B", "2", "9999999999", "[截止号码]不能超过10位！"},
                                    {"B", "1", "99", ""}};
    for (const auto& [name, count, first, refusal] : cases)
        EXPECT_EQ(issue(name, count, first), refusal) << first;
    // One used voucher is enough to protect the whole batch; B has none and goes with its number
    // 99.
    run->execute("update DJQ_MX set ZT = 1 where HM = '099'");
    EXPECT_EQ(refusalOf([] { removeBatch("A"); }), "该代金券已有使用记录，不能删除！");
    removeBatch("B");
    EXPECT_EQ(list("select HM from DJQ_MX order by HM"), "098 099 100");
}

TEST_P(Pricing, AnInStoreCodeFindsOneDrug) {
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('01', '456', 19)");
    LabelQueue queue("YP_TMDY");
    queue.department = "01";
    for (const char* drug : {"456", "4560", "A1"})
        queue.describe(queue.rows.append(), drug);
    // Filled up with zeros, 456 and 4560 give the same twelve digits 204560000000. The check digit
    // is 3, as 2+4+6 plus three times 5 is 27, and 30 is the next multiple of ten. The first drug
    // in the queue gets the code and the second is reported without one.
    EXPECT_EQ(queue.generateBarCodes(),
              QStringList{"条码[2045600000003]已被[456-甲]使用，不能用于[4560-乙]！"});
    EXPECT_EQ(FindDrugs("2045600000003", {.by = DrugSearch::BarCode}).count(), 1);
    queue.rows.at(0).set("SL", 3);
    queue.rows.at(1).set("SL", 0);
    queue.save();
    // 456 takes its price of 19 from department 01, the others fall back on BM_YP. 4560 has an
    // empty code, and the label of A1 carries the drug's own code.
    EXPECT_EQ(list("select YPTM, LSJ from YP_TMDY order by XH"), "2045600000003 19  5 A1 2");
    // Three copies, none and one: a row whose SL is not set counts once.
    EXPECT_EQ(queue.copies().count(), 4);

    run->execute("update YP_Price set LSJ = 21 where YPBM = '456'");
    run->execute("update BM_YP set LSJ = 20, TM = '6901' where BM = '456'");
    // renew() fetches price and code again but leaves the number of copies that was typed.
    queue.renew();
    EXPECT_EQ(queue.rows.at(0).number("LSJ"), 21);
    EXPECT_EQ(queue.rows.at(0).text("YPTM"), "6901") << "the other code finds nothing any more";
    EXPECT_EQ(queue.rows.at(0).number("SL"), 3);
    queue.department = "02";
    queue.renew();
    EXPECT_EQ(queue.rows.at(0).number("LSJ"), 20) << "which has no price of its own";

    LabelQueue tags("YP_JQDY");
    // The two calls together may give each drug one row: three, as many as BM_YP has.
    tags.addFromStock({}, true);
    tags.addFromStock({}, false);
    EXPECT_EQ(tags.rows.count(), 3);
}

// The queue is given no department here. The user's section 0101 has 01 in FL, and the price of 01
// is 19, where BM_YP would give 20.
TEST_P(Pricing, WhoWorksForASectionPrintsThePricesOfItsShop) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '西药柜', '01', '科室')");
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('01', '456', 19)");
    FormDM->UserDeptCode = "0101";
    LabelQueue tags("YP_JQDY");
    tags.describe(tags.rows.append(), "456");
    EXPECT_EQ(tags.rows.at(0).number("LSJ"), 19);
}

TEST_P(Pricing, ABarCodeFindsItsDrugInWhicheverCellOfANewLabelItIsScanned) {
    run->execute("update BM_YP set TM = '6901' where BM = 'A1'");
    for (const char* field : {"YPBM", "YPTM"}) {
        // Each field gets a new window, since the first scan fills in the label.
        const std::unique_ptr<QWidget> window(barCodeLabelWindow(nullptr));
        const auto* grid = window->findChild<DataGrid*>();
        const Row label = grid->dataset()->at(0);
        grid->entryRule(label, field, "6901");
        EXPECT_EQ(label.text("YPBM") + label.text("YPMC"), "A1丙") << field;
    }
}

TEST_P(Pricing, TheNumberOfLabelsBecomesNoBarCode) {
    const std::unique_ptr<QWidget> window(barCodeLabelWindow(nullptr));
    window->show();
    QApplication::setActiveWindow(window.get());
    auto* grid = window->findChild<DataGrid*>();
    grid->focusCell("YPBM");
    // Return after the drug leads to SL, so the 5 is a number of copies. The empty TM shows that
    // it was not stored as a bar code of A1.
    for (const char* text : {"A1", "5"}) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    EXPECT_EQ(grid->dataset()->at(0).number("SL"), 5);
    EXPECT_EQ(list("select TM from BM_YP where TM <> ''"), "");
}

TEST_P(Pricing, WhoKeepsTheMakersCodesStillGetsThoseThatAreMissing) {
    run->execute("update BM_YP set TM = '6901' where BM = 'A1'");
    LabelQueue queue("YP_TMDY");
    for (const char* drug : {"456", "A1"})
        queue.describe(queue.rows.append(), drug);
    // With false, a code that is already there stays: A1 keeps 6901, and only 456 receives a made
    // one.
    EXPECT_TRUE(queue.generateBarCodes(false).isEmpty());
    EXPECT_EQ(list("select TM from BM_YP where TM <> '' order by BM"), "2045600000003 6901");
}

TEST_P(Pricing, NumbersOfLabelsAreTypedOneBelowTheOther) {
    const std::unique_ptr<QWidget> window(barCodeLabelWindow(nullptr));
    window->show();
    QApplication::setActiveWindow(window.get());
    auto* grid = window->findChild<DataGrid*>();
    const auto enter = [](const QString& text) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    };
    // In new rows Return goes from the number to the drug of the next row, which fills two labels.
    // Back on the first SL, where a row already follows, Return has to go straight down, so the 6
    // lands in the second row.
    for (const char* text : {"A1", "1", "456", "1"})
        enter(text);
    grid->dataset()->setCurrent(grid->dataset()->at(0));
    grid->focusCell("SL");
    enter("5");
    enter("6");
    EXPECT_EQ(grid->dataset()->at(0).number("SL"), 5);
    EXPECT_EQ(grid->dataset()->at(1).number("SL"), 6);
}

TEST_P(Pricing, LinesOfAReceiptAreTickedWithTheKeyboard) {
    run->execute("insert into RKD_ZB (ID, SH) values ('R1', 'T')");
    run->execute("insert into RKD_MX (ID, XH, YPBM, SL) values ('R1', 1, '456', 4)");
    const std::unique_ptr<QWidget> window(barCodeLabelWindow(nullptr));
    QString said;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Ok;
    };
    // The click below runs this hook before it returns, so it must be set first. OK without a
    // ticked line only gives the message and leaves the dialog usable; the space bar then ticks
    // the line, and the second OK brings its SL of 4 to the label.
    dialogHook = [&](QDialog& dialog) {
        QApplication::setActiveWindow(&dialog);
        dialog.findChild<QLineEdit*>()->setFocus();
        QTest::keyClicks(QApplication::focusWidget(), "R1");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        dialog.findChild<QAction*>("btOK")->trigger();
        EXPECT_EQ(said, "还没有选择药品呢！");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space);
        dialog.findChild<QAction*>("btOK")->trigger();
    };
    window->findChild<QPushButton*>("btReference")->click();
    dialogHook = nullptr;
    messageBoxHook = nullptr;
    EXPECT_EQ(window->findChild<DataGrid*>()->dataset()->at(0).number("SL"), 4);
}

TEST_P(Pricing, DeletingTwoVouchersTakesTwoNeighbours) {
    // The character is turned into its number, so the batches start at 65, 66, 67 and 68 and do
    // not clash.
    for (const char* name : {"A", "B", "C", "D"})
        ASSERT_EQ(issue(name, "1", qPrintable(QString::number(name[0]))), "");
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    const std::unique_ptr<QWidget> window(cashVoucherWindow(nullptr));
    window->findChild<QAction*>("tbHZ")->trigger();
    Dataset& batches = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
    // With B current, the first deletion must leave C current, not A or D, for the second one to
    // take.
    batches.setCurrent(batches.at(1));
    for (int i = 0; i < 2; ++i)
        window->findChild<QAction*>("tbDelete")->trigger();
    messageBoxHook = nullptr;
    EXPECT_EQ(list("select PH from DJQ_ZB order by PH"), "A D");
}

// Tests written with TEST_P run only for parameters that are instantiated.
INSTANTIATE_ON_BOTH(Pricing);

} // namespace
