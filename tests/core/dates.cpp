/*
 * Checks the date rules against tables of worked cases: named periods as seen from a business
 * date, dates read from typed or printed text, and the lunar calendar. A row holds an input beside
 * its expected result, and the text streamed after an expectation names the row that failed. Days
 * are written as ISO text, and an empty string stands for no date.
 */
#include "core/rules/lunar.h"
#include "core/rules/periods.h"
#include "core/ui/entry.h"

#include <gtest/gtest.h>

TEST(Periods, AreSeenFromTheBusinessDate) {
    const Period present{QDate(2000, 1, 1), QDate(2000, 1, 2)};
    // A current period ends at the business date: on Monday 2024-04-01 this week is that one day.
    // The thirds of a month are whole, even when they lie ahead, as 下旬 does on the 15th. The last
    // row gives back the period passed in.
    const struct {
        const char *name, *today, *from, *to;
    } cases[] = {
        {"今天", "2024-03-31", "2024-03-31", "2024-03-31"},
        {"昨天", "2024-03-01", "2024-02-29", "2024-02-29"},
        {"前天", "2024-03-01", "2024-02-28", "2024-02-28"},
        {"本周", "2024-03-31", "2024-03-25", "2024-03-31"},
        {"本周", "2024-04-01", "2024-04-01", "2024-04-01"},
        {"上周", "2024-03-31", "2024-03-18", "2024-03-24"},
        {"本月", "2024-03-31", "2024-03-01", "2024-03-31"},
        {"上月", "2024-03-31", "2024-02-01", "2024-02-29"},
        {"上旬", "2024-02-15", "2024-02-01", "2024-02-10"},
        {"中旬", "2024-02-15", "2024-02-11", "2024-02-20"},
        {"下旬", "2024-02-15", "2024-02-21", "2024-02-29"},
        {"近七天", "2024-03-05", "2024-02-27", "2024-03-05"},
        {"近一个月", "2024-03-31", "2024-03-01", "2024-03-31"},
        {"今年", "2024-03-31", "2024-01-01", "2024-03-31"},
        {"去年", "2024-02-29", "2023-01-01", "2023-12-31"},
        {"时段选择", "2024-03-31", "2000-01-01", "2000-01-02"},
    };
    const auto day = [](const char* text) { return QDate::fromString(text, Qt::ISODate); };
    for (const auto& c : cases) {
        ASSERT_TRUE(PeriodNames().contains(c.name));
        EXPECT_EQ(ApplyPeriod(c.name, day(c.today), present), (Period{day(c.from), day(c.to)})) << c.name;
    }

    // The end is the day after the last one, so that moments during 29 February still match.
    const Condition condition = periodCondition("RQ", {QDate(2024, 2, 1), QDate(2024, 2, 29)});
    EXPECT_EQ(condition.sql, "RQ >= ? and RQ < ?");
    EXPECT_EQ(condition.values, (QVariantList{QDate(2024, 2, 1), QDate(2024, 3, 1)}));
}

TEST(Dates, AreReadAsPacksAndWorkbooksWriteThem) {
    // A month without a day gives its last day. Six digits can be a year and month or a short
    // date: 202802 has no month 28, so it is February 2028, while 201205 is 5 December 2020.
    const std::pair<const char*, const char*> cases[] = {
        {"2028-05", "2028-05-31"},
        {"2028年05月", "2028-05-31"},
        {"202802", "2028-02-29"},
        {"201205", "2020-12-05"},
        {"2028-02-03 00:00", "2028-02-03"},
        {"26.1.2", "2026-01-02"},
        {"２０２８０２０３", "2028-02-03"},
        {"20261", ""},
        {"2028-13", ""},
        {"2028-02-30", ""},
        {"", ""},
    };
    for (const auto& [text, day] : cases)
        EXPECT_EQ(readDate(text).toString(Qt::ISODate), day) << text;
}

TEST(LunarDates, AgreeWithPublishedCalendars) {
    // The result is year, month and day as eight digits. The table covers both ends of the
    // supported range, beyond which the answer is empty.
    const std::pair<const char*, const char*> cases[] = {
        {"1901-01-01", "19001111"}, {"1901-01-20", "19001201"}, {"1901-02-18", "19001230"},
        {"1901-02-19", "19010101"}, {"2000-01-01", "19991125"}, {"2024-02-10", "20240101"},
        {"2025-04-28", "20250401"}, {"2025-07-25", "20250601"}, {"2023-02-20", "20230201"},
        {"2023-03-22", "20230201"}, // the first days of a month and of its leap month
        {"2033-12-22", "20331101"}, {"2034-02-19", "20340101"}, {"2051-02-10", "20501229"},
        {"1900-12-31", ""},         {"2051-02-11", ""},         {"", ""},
    };
    for (const auto& [solar, lunar] : cases)
        EXPECT_EQ(SolarToLunarDate(QDate::fromString(solar, Qt::ISODate)), lunar) << solar;

    EXPECT_EQ(LunarLeapMonth(2033), 11);
    EXPECT_EQ(LunarMonthDays(1900, 3).regular, 30);
    // With its leap month 2023 has thirteen months, hence 384 days.
    EXPECT_EQ(LunarYearDays(2023), 384);
}
