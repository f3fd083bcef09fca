#pragma once
#include <QDate>
#include <QString>

// The lunar date as "yyyymmdd": members may give their birthday in the lunar calendar. A day in a leap month
// bears the number of the month before it. Empty outside 1901-01-01 to 2051-02-10.
QString SolarToLunarDate(const QDate& date);

struct LunarMonth {
    int regular;
    int leap; // days of the leap month that follows, 0 when none does
};
LunarMonth LunarMonthDays(int year, int month);
int LunarLeapMonth(int year); // the month that a leap month follows, 0 when the year has none
int LunarYearDays(int year);
