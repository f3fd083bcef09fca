/*
 * Tests the monthly sheet of temperature, humidity and weather, first as bare data and then in its
 * window. A month has one row per day, and each half of the day keeps the name of whoever recorded
 * it. The window adds rules that depend on the calendar and on colleagues working on the same
 * sheet. The clock is therefore stopped and moved on by hand where the day matters.
 */
#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/messages.h"
#include "gsp/registers/climateform.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QLineEdit>
#include <QTest>

namespace {

struct Climate : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Climate);

TEST_P(Climate, AMonthIsWrittenDayByDay) {
    ClimateMonth month;
    // 2028 is a leap year, so February has 29 rows.
    month.open("01", 2028, 2);
    EXPECT_EQ(month.rows.count(), 29);
    EXPECT_FALSE(month.isChanged()) << "the days alone are nothing to save";

    const Row day = month.rows.at(4);
    day.set("XW_KN_WD", "21");
    // Called after a value is set, to note who recorded that half of the day. A name already there
    // is kept when someone else adds a reading.
    month.entered(day, "XW_KN_WD");
    EXPECT_EQ(day.text("SW_JLR") + day.text("XW_JLR"), "管理员") << "of the afternoon alone";
    run->becomeEmployee("0007");
    month.entered(day, "XW_KN_SD");
    EXPECT_EQ(day.text("XW_JLR"), "管理员") << "he began it";
    month.save();
    EXPECT_FALSE(month.isChanged());

    ClimateMonth again, next;
    next.open("01", 2028, 3);
    // Saves March without a reading; its 31 days are stored even so, and they are what is left
    // after February is removed.
    next.save();
    again.open("01", 2028, 2);
    EXPECT_EQ(again.rows.at(4).text("XW_KN_WD"), "21");
    again.remove();
    EXPECT_EQ(again.rows.count(), 29);
    EXPECT_EQ(run->value("select count(*) from GSP_WSDJLB").toInt(), 31) << "other months stay";
}

TEST_P(Climate, NobodyReadsTomorrowsThermometer) {
    ClimateForm form;
    auto* grid = form.findChild<DataGrid*>("DBGridEh1");
    // Shows the month in the year asked for and answers what the entry rule says to a text on its
    // first day. A whole year's distance keeps the result the same on whatever day the test runs.
    const auto refusal = [&](int yearsAhead, const QString& text) {
        form.findChild<ChoiceBox*>("ComboBox1")
            ->setValue(QString::number(FormDM->BusinessDate.year() + yearsAhead));
        form.findChild<QAction*>("tbHZ")->trigger();
        return refusalOf([&] { grid->entryRule(grid->dataset()->at(0), "SW_KN_WD", text); });
    };
    EXPECT_EQ(refusal(1, "18"), "[日期]不能晚于今天！");
    EXPECT_EQ(refusal(1, ""), "") << "mistakes of before can go";
    EXPECT_EQ(refusal(-1, "18"), "");

    form.show();
    QApplication::setActiveWindow(&form);
    auto* year = form.findChild<ChoiceBox*>("ComboBox1");
    grid->setFocus();
    // The click must select the old year, so that the typed one replaces it.
    QTest::mouseClick(year->lineEdit(), Qt::LeftButton, {}, year->lineEdit()->rect().center());
    QTest::keyClicks(year->lineEdit(), "2024");
    EXPECT_EQ(year->currentText(), "2024") << "in place of the other";
}

TEST_P(Climate, ASheetLeftOpenFollowsItsColleaguesAndTheCalendar) {
    // Has to come before the window is built, as the sheet it shows first is that of the current
    // month.
    FormDM->MainConnection->stopClock({QDate(2030, 1, 30), QTime(17, 0)});
    FormDM->FollowClock();
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Ok; };
    ClimateForm form;
    auto* grid = form.findChild<DataGrid*>("DBGridEh1");
    const auto press = [&](const char* command) { form.findChild<QAction*>(command)->trigger(); };
    press("tbHZ");
    ClimateMonth colleague;
    // A colleague stores the 3rd while the window holds the month without it. Saving the 30th from
    // the window must keep his entry and show both.
    colleague.open("01", 2030, 1);
    colleague.rows.at(2).set("SW_TQZK", "雨");
    colleague.save();
    grid->dataset()->at(29).set("XW_TQZK", "晴");
    press("tbSave");
    EXPECT_EQ(grid->dataset()->at(2).text("SW_TQZK") + grid->dataset()->at(29).text("XW_TQZK"), "雨晴");
    EXPECT_EQ(grid->dataset()->current().integer("R"), 30);

    // Moves the clock to the morning of that day, waits until the program has noticed, and answers
    // the chosen month and the day of the current row.
    const auto nextMorning = [&](const QDate& day) {
        FormDM->MainConnection->stopClock({day, QTime(8, 0)});
        EXPECT_TRUE(QTest::qWaitFor([&] { return FormDM->BusinessDate == day; }));
        return QString("%1 %2")
            .arg(form.findChild<ChoiceRow*>("RadioGroup1")->value())
            .arg(grid->dataset()->current().integer("R"));
    };
    EXPECT_EQ(nextMorning({2030, 1, 31}), "1 31") << "not over yesterday's readings";
    // The choice has moved on to February while the grid still shows January, hence 2 beside 31.
    // Entries are refused until the new month is shown.
    EXPECT_EQ(nextMorning({2030, 2, 1}), "2 31");
    EXPECT_EQ(refusalOf([&] { grid->entryRule(grid->dataset()->at(0), "SW_KN_WD", "18"); }),
              "所选的部门或月份还没有显示，请先[汇总]！");
    // The hook is shared by the whole test program and would answer the message boxes of later
    // tests.
    messageBoxHook = nullptr;
}

} // namespace
