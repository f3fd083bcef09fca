#include "core/rules/context.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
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
    month.open("01", 2028, 2);
    EXPECT_EQ(month.rows.count(), 29);
    EXPECT_FALSE(month.isChanged()) << "the days alone are nothing to save";

    const Row day = month.rows.at(4);
    day.set("XW_KN_WD", "21");
    month.entered(day, "XW_KN_WD");
    EXPECT_EQ(day.text("SW_JLR") + day.text("XW_JLR"), "管理员") << "of the afternoon alone";
    run->becomeEmployee("0007");
    month.entered(day, "XW_KN_SD");
    EXPECT_EQ(day.text("XW_JLR"), "管理员") << "he began it";
    month.save();
    EXPECT_FALSE(month.isChanged());

    ClimateMonth again, next;
    next.open("01", 2028, 3);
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
    QTest::mouseClick(year->lineEdit(), Qt::LeftButton, {}, year->lineEdit()->rect().center());
    QTest::keyClicks(year->lineEdit(), "2024");
    EXPECT_EQ(year->currentText(), "2024") << "in place of the other";
}

} // namespace
