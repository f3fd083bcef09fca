/*
 * Takes stock rows into plans and records, then saves, approves, edits and removes them, partly
 * through the record classes and partly through the real dialogs. All cases share the stock that
 * SetUp writes, and nearly every expected count derives from its six rows. Dialogs are driven by
 * the global hooks dialogHook and messageBoxHook, which have to be set before a window opens. They
 * capture locals by reference, so each test resets them before it returns.
 */
#include "gsp/maintenance/maintenance.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/look.h"
#include "core/ui/messages.h"
#include "gsp/frames/qualityform.h"
#include "gsp/frames/qualitylist.h"
#include "gsp/maintenance/batchrows.h"
#include "gsp/registers/climateform.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QPushButton>
#include <QTest>

namespace {

// One drug with six stock rows in department 01. Most batches are named after the days they have
// left; "none" has no expiry and "past" ended yesterday. Batch "30" lies in two storehouses: a
// plan holds it as one line, a record as two rows.
struct Maintenance : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // A skip inside the base SetUp only leaves that function, so without this check the
        // inserts below would run without a database.
        if (IsSkipped())
            return;
        run->execute("insert into BM_YP (BM, MC, YXQX, JXQX, BYFS) values ('1', '甲', 730, 31, '重点养护')");
        // Expiry and age are counted from the connection's present day, so the boundary cases stay
        // on their boundaries whenever the tests run.
        const QDate today = FormDM->MainConnection->now().date();
        const auto add = [&](const char* storehouse, const char* batch, const QVariant& expiry, int age) {
            run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, RKRQ, KCSL) values ('01', ?, "
                         "'1', ?, ?, ?, 5)",
                         {storehouse, batch, expiry, today.addDays(-age)});
        };
        add("1", "none", QVariant(), 0);
        add("1", "past", today.addDays(-1), 91);
        add("1", "0", today, 90);
        add("1", "30", today.addDays(30), 0);
        add("2", "30", today.addDays(30), 0);
        add("1", "31", today.addDays(31), 0);
    }
    // Leaves an unsaved plan of two lines, batches "0" and "30": "past" and "31" lie outside the
    // 30 days, "none" has no date, and both storehouses of "30" share a line.
    static void fill(QualityRecord& plan) {
        plan.create();
        plan.head().set("BMBM", "01");
        BatchRows(plan.lines, "01").generate({.expiresWithin = 30});
    }
};
INSTANTIATE_ON_BOTH(Maintenance);

TEST_P(Maintenance, GeneratorsCountWholeDays) {
    // Here the horizon includes its last day: 30 is in, 31 is out, and what has already expired is
    // out too. Storage must be longer than the limit, so 91 days qualify and 90 don't. Nothing in
    // the stock was split, hence the last empty case. Rows come by expiry, with the missing one
    // first.
    const std::pair<BatchFilter, const char*> cases[] = {
        {{}, "none past 0 30 30 31"},
        {{.expiresWithin = 30}, "0 30 30"},
        {{.storedLongerThan = 90}, "none past"},
        {{.nearExpiry = true}, "0 30 30 31"},
        {{.splitOnly = true}, ""},
    };
    // A row without an arrival day has to count as stored long enough, otherwise opening stock
    // would never be looked at.
    run->execute("update KC_KCDTB set RKRQ = null where SCPH = 'none'"); // as opening stock
    for (const auto& [filter, expected] : cases) {
        Dataset rows = Dataset::ofTable("GSP_YHJL");
        BatchRows(rows, "01").generate(filter);
        EXPECT_EQ(column(rows, "SCPH"), expected);
    }
}

TEST_P(Maintenance, ARecordTakesEachStockRowOfAPlanOnce) {
    QualityRecord plan(displayCheckPlan);
    fill(plan);
    // Approving also stores a plan that was never saved; addPlan below reads its lines from the
    // table by this ID.
    plan.approve(true);
    Dataset rows = Dataset::ofTable("GSP_JCJL");
    rows.append();
    // A row that names no batch is refused. It stays in the dataset, yet the saved result further
    // down has only the three rows of the plan.
    EXPECT_THROW(saveBatchRecord(rows, "01", FormDM->BusinessDate, "JCR"), CheckFailure);
    run->execute("update KC_KCDTB set KCSL = -2 where SCPH = '0'");
    // The plan's two lines become three rows, because each storehouse that holds batch "30" gets
    // its own.
    BatchRows(rows, "01").addPlan("GSP_JCJH_MX", plan.head().text("ID"));
    saveBatchRecord(rows, "01", FormDM->BusinessDate, "JCR");
    EXPECT_EQ(column(rows, "SCPH"), "0 30 30");
    EXPECT_EQ(column(rows, "KCSL"), "0 5 5") << "more was sold than there was";
    EXPECT_EQ(count("GSP_JCJL where coalesce(HJWS,'') = ''"), 3);
}

TEST_P(Maintenance, AnApprovedPlanIsOnlyRead) {
    QualityRecord plan(maintenancePlan);
    fill(plan);
    plan.approve(true);
    // Sorting an approved plan is only another view of it: it must not count as a change, and
    // after the approval is withdrawn the lines are numbered 1 and 2 in order.
    plan.lines.sort("SCPH", true);
    EXPECT_FALSE(plan.isChanged());
    plan.approve(false);
    EXPECT_EQ(column(plan.lines, "XH"), "1 2");
    EXPECT_FALSE(plan.isChanged());
}

TEST_P(Maintenance, ThePlanOfTheNextShopDoesntReplaceTheOneJustSaved) {
    QualityRecord plan(maintenancePlan);
    fill(plan);
    plan.save();
    EXPECT_FALSE(plan.replacesSaved());
    // A saved plan that gets another department is taken for a different plan, so saving it would
    // overwrite the first. This flag is what tells the two cases apart.
    plan.head().set("BMBM", "02");
    EXPECT_TRUE(plan.replacesSaved());
}

TEST_P(Maintenance, APlanAsksBeforeItsDrugsGoWithTheirDepartment) {
    run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
    // The message hook reads this variable whenever a box opens, so changing it inside the dialog
    // hook changes the next reply.
    QMessageBox::StandardButton answer = QMessageBox::No;
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons) { return answer; };
    dialogHook = [&](QDialog& dialog) {
        auto* department = dialog.findChild<ChoiceBox*>("DBLookupComboboxEh_BM");
        auto* rows = dialog.findChild<DataGrid*>("DBGridEh1")->dataset();
        // finishEntry stands for leaving the box; the question is asked then and not by the change
        // of index.
        const auto choose = [&] {
            department->setCurrentIndex(department->findData("02"));
            department->finishEntry();
            return rows->count();
        };
        dialog.findChild<QPushButton*>("btGetData")->click();
        // With No the five lines stay (six stock rows, batch "30" counted once) and the box
        // returns to 01. With Yes only one row is left.
        EXPECT_EQ(choose(), 5);
        EXPECT_EQ(department->value(), "01");
        answer = QMessageBox::Yes;
        EXPECT_EQ(choose(), 1);
    };
    runDialog(*maintenancePlans.dialog(nullptr, nullptr));
    dialogHook = nullptr;
    messageBoxHook = nullptr;
}

// It has no stock, and no thermometer, of its own.
TEST_P(Maintenance, WhoWorksForASectionBeginsWithItsShop) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '西药柜', '01', '科室')");
    // The user belongs to the section but has the rights of the shop, so new plans, the climate
    // window and new records start with 01.
    FormDM->UserDeptCode = "0101";
    QualityRecord plan(maintenancePlan);
    plan.create();
    EXPECT_EQ(plan.head().text("BMBM"), "01");
    EXPECT_EQ(ClimateForm().findChild<ChoiceBox*>("DBLookupComboboxEh_BM")->value(), "01");
    dialogHook = [](QDialog& dialog) {
        EXPECT_EQ(dialog.findChild<ChoiceBox*>("DBLookupComboboxEh_BM")->value(), "01");
    };
    maintenanceRecords.add(nullptr);
    dialogHook = nullptr;

    // Now the rights cover the section alone. A plan of the shop would be hidden from its own
    // maker, so the start is 0101, while fetching stock still has to reach the six rows of the
    // shop.
    run->becomeEmployee("0042", {}, {}, "'0101'");
    FormDM->UserDeptCode = "0101";
    plan.create();
    EXPECT_EQ(plan.head().text("BMBM"), "0101") << "he wouldn't find a plan of the shop again";
    int found = 0;
    dialogHook = [&](QDialog& dialog) {
        dialog.findChild<QPushButton*>("btGetData")->click();
        found = dialog.findChild<DataGrid*>()->dataset()->count();
    };
    maintenanceRecords.add(nullptr);
    dialogHook = nullptr;
    EXPECT_EQ(found, 6) << "but its stock lies there";
}

TEST_P(Maintenance, TwoWorkstationsNeverWriteOverEachOther) {
    QualityRecord first(maintenancePlan), second(maintenancePlan);
    fill(first);
    fill(second);
    first.save();
    second.save();
    EXPECT_EQ(count("GSP_YHJH_ZB"), 2);
    // From here both objects hold the same stored plan, and the first still believes it is open
    // for changes.
    second.open(first.head().value("ID"));
    second.approve(true);
    first.lines.remove(first.lines.at(0));
    // The approval made elsewhere has to stop this save. The line removed in memory stays removed,
    // but the table keeps two plans of two lines each.
    EXPECT_THROW(first.save(), Failure);
    EXPECT_EQ(first.lines.count(), 1) << "a batch in two storehouses is one line";
    EXPECT_EQ(count("GSP_YHJH_MX"), 4);
    EXPECT_THROW(QualityRecord::remove(maintenancePlan, second.head()), Failure) << "it is approved";
    second.approve(false);
    QualityRecord::remove(maintenancePlan, second.head());
    // Removing a plan takes its own two lines along and leaves those of the other plan.
    EXPECT_EQ(count("GSP_YHJH_MX"), 2);
}

TEST_P(Maintenance, AKeyVarietyOfADepartmentBelowIsNotGeneratedAgain) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('0101', '中药柜', '01'), ('02', '分店', '*')");
    // The section goes first, so the drug already stands below 01 and isn't entered again for it.
    // The repeated 02 adds nothing either, which leaves one entry for 0101 and one for 02.
    for (const char* department : {"0101", "01", "02", "02"})
        generateKeyVarieties(department);
    EXPECT_EQ(count("GSP_ZDYHPZ"), 2);
    EXPECT_EQ(count("GSP_ZDYHPZ where BMBM = '01'"), 0);
}

TEST_P(Maintenance, KeyVarietiesOfASectionAreThoseOfItsShop) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '西药柜', '01', '科室')");
    // This 0101 is marked as a section, unlike the one in the test before. Its key varieties
    // therefore have to be found when rows are generated for 01, and all six stock rows follow.
    generateKeyVarieties("0101");
    Dataset rows = Dataset::ofTable("GSP_YHJL");
    BatchRows(rows, "01").generate({.keyVarieties = BatchFilter::OfDepartment});
    EXPECT_EQ(rows.count(), 6);
}

TEST_P(Maintenance, WhatIsTypedRightAfterAButtonsKeyGoesWhereTheButtonLeads) {
    applyLook(*qApp);
    dialogHook = [](QDialog& dialog) {
        const Dataset* rows = dialog.findChild<DataGrid*>("DBGridEh1")->dataset();
        // The focused widget is looked up anew for each key, as real typing would go wherever the
        // focus has just moved.
        const auto type = [](const char* text) {
            QTest::keyClicks(QApplication::focusWidget(), text);
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        };
        // Without an active window no widget has the focus and the keys would have no target. A
        // failed assertion only leaves this lambda, so the test goes on behind add.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
        type("1");
        ASSERT_EQ(rows->count(), 6);
        // Alt+A presses the button by its shortcut. The next "1" has to land in the entry that the
        // button leads to and bring the drug's six rows once more; if the focus lagged behind, it
        // would overwrite a quantity in the grid.
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_A, Qt::AltModifier);
        type("1");
        EXPECT_EQ(rows->count(), 12);
        EXPECT_EQ(rows->at(0).number("KCSL"), 5) << "it was typed over the quantity before";
    };
    maintenanceRecords.add(nullptr);
    dialogHook = nullptr;
}

TEST_P(Maintenance, RecordsDontBecomeThoseOfAnotherDayUnasked) {
    const QDate today = FormDM->BusinessDate, before = today.addMonths(-1);
    const auto recorded = [&](const QDate& day) {
        return run->value("select count(*) from GSP_YHJL where RQ = ?", {day}).toInt();
    };
    int questions = 0;
    QMessageBox::StandardButton answer = QMessageBox::No;
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons buttons) {
        // Only boxes that offer No are questions; plain messages such as a successful save aren't
        // counted.
        questions += buttons.testFlag(QMessageBox::No);
        return answer;
    };
    QualityList list(maintenanceRecords);
    dialogHook = [&](QDialog& dialog) {
        const auto saveFor = [&](const QDate& day) {
            dialog.findChild<DateBox*>()->setText(day.toString(Qt::ISODate));
            dialog.findChild<QPushButton*>("btSave")->click();
        };
        dialog.findChild<QPushButton*>("btGetData")->click();
        // Saving twice for the same day changes the same records and asks nothing. Only the move
        // to today asks, once answered with No, which leaves the six rows of the earlier day, and
        // once with Yes.
        saveFor(before);
        saveFor(before);
        EXPECT_EQ(questions, 0);
        saveFor(today);
        EXPECT_EQ(recorded(before), 6);
        answer = QMessageBox::Yes;
        saveFor(today);
        EXPECT_EQ(recorded(today), 6) << "the day was wrong";
    };
    list.findChild<QAction*>("tbAdd")->trigger();
    EXPECT_EQ(questions, 2);
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}

TEST_P(Maintenance, ATrackedBatchDoesntTakeThePlaceOfTheOneJustSavedUnasked) {
    int questions = 0;
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons buttons) {
        questions += buttons.testFlag(QMessageBox::No);
        return QMessageBox::No;
    };
    QualityList list(expiryTracking);
    dialogHook = [&](QDialog& dialog) {
        auto* save = dialog.findChild<QPushButton*>("btSave");
        dialog.findChild<QPushButton*>("btGetData")->click();
        save->click();
        // The row is a handle into the grid's dataset, so setting a field here is the same as
        // editing the cell.
        const Row saved = dialog.findChild<DataGrid*>()->dataset()->at(0);
        saved.set("CS", "退货");
        save->click();
        EXPECT_EQ(questions, 0);
        // Another batch makes it another record. The question is answered with No, so the table
        // keeps batch "0" together with the measure from the second save.
        saved.set("SCPH", "past");
        save->click();
    };
    list.findChild<QAction*>("tbAdd")->trigger();
    EXPECT_EQ(questions, 1);
    EXPECT_EQ(run->value("select SCPH from GSP_JXQYPGZJL where CS = '退货'"), "0");
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}

TEST_P(Maintenance, RecordsStayWhenTheirWindowGoesOnWithAnotherDepartment) {
    run->execute(
        "insert into BM_BM (BM, MC, FL, CC, QY_FLAG, LX) values ('02', '分店', '*', 0, 'T', '门店')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('02', '0201', '1', 'B2', 5)");
    // Every question gets Yes, so the counts below can't be explained by a refused save.
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    const auto goOnWith = [](QDialog& dialog, const char* department) {
        auto* box = dialog.findChild<ChoiceBox*>("DBLookupComboboxEh_BM");
        box->setCurrentIndex(box->findData(department));
        box->finishEntry();
    };
    const auto save = [](QDialog& dialog) { dialog.findChild<QPushButton*>("btSave")->click(); };
    QualityList list(maintenanceRecords);
    dialogHook = [&](QDialog& dialog) {
        // While adding, a change of department begins new records: the six of 01 must survive the
        // save for 02, whose stock is the one batch B2.
        for (const char* department : {"01", "02"}) {
            goOnWith(dialog, department);
            dialog.findChild<QPushButton*>("btGetData")->click();
            save(dialog);
        }
    };
    list.findChild<QAction*>("tbAdd")->trigger();
    EXPECT_EQ(count("GSP_YHJL where BMBM = '01'"), 6);
    EXPECT_EQ(count("GSP_YHJL where BMBM = '02'"), 1);

    // While editing, the same change means a correction: the record that is open moves to 01
    // instead of being joined by a second one.
    dialogHook = [&](QDialog& dialog) {
        goOnWith(dialog, "01");
        save(dialog);
    };
    list.findChild<QAction*>("tbEdit")->trigger();
    EXPECT_EQ(count("GSP_YHJL where BMBM = '01' and SCPH = 'B2'"), 1) << "it had named the wrong one";
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}

} // namespace
