#include "gsp/registers/climatemonth.h"
#include "tests/support/run.h"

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

} // namespace
