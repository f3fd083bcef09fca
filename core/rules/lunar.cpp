/*
 * Turns a solar date into a lunar one by counting days: the distance from 1901-01-01 is used up
 * first by whole lunar years, then by months, and what remains gives the day. One packed number
 * per year holds the lengths. The functions build on each other, from a single month to a month
 * with its leap month and on to the year. They share nothing but the constant table, so no order
 * of calls is needed.
 */
#include "core/rules/lunar.h"

namespace {

const int firstYear = 1901;
// Each year's month lengths and, as the last digit, the month that a leap month follows. Of the other sixteen
// bits the highest is the first month of the year, leap month counted in; a set bit is a month of 30 days.
const quint32 years[] = {
    0x4AE00, 0xA5700, 0x52685, 0xD2600, 0xD9500, 0x6AA84, 0x56A00, 0x9AD00, 0x4AE82, 0x4AE00, // 1901
    0xA4D86, 0xA4D00, 0xD2500, 0xD5285, 0xB5400, 0xD6A00, 0x96D02, 0x95B00, 0x49B87, 0x49700, // 1911
    0xA4B00, 0xB2585, 0x6A500, 0x6D400, 0xADA84, 0x2B600, 0x95700, 0x49782, 0x49700, 0x64B06, // 1921
    0xD4A00, 0xEA500, 0x6D485, 0x5AD00, 0x2B600, 0x93703, 0x92E00, 0xC9687, 0xC9500, 0xD4A00, // 1931
    0xDA506, 0xB5500, 0x56A00, 0xAAD84, 0x25D00, 0x92D00, 0xC9582, 0xA9500, 0xB4A87, 0x6CA00, // 1941
    0xB5500, 0x55A85, 0x4DA00, 0xA5B00, 0x52B83, 0x52B00, 0xA9508, 0xE9500, 0x6AA00, 0xAD506, // 1951
    0xAB500, 0x4B600, 0xA5704, 0xA5700, 0x52600, 0xE9303, 0xD9500, 0x5AA87, 0x56A00, 0x96D00, // 1961
    0x4AE85, 0x4AD00, 0xA4D00, 0xD2684, 0xD2500, 0xD5288, 0xB5400, 0xB6A00, 0x96D06, 0x95B00, // 1971
    0x49B00, 0xA4B84, 0xA4B00, 0xB258A, 0x6A500, 0x6D400, 0xADA06, 0xAB600, 0x95700, 0x49785, // 1981
    0x49700, 0x64B00, 0x6A503, 0xEA500, 0x6B288, 0x5AC00, 0xAB600, 0x93685, 0x92E00, 0xC9600, // 1991
    0xD4A84, 0xD4A00, 0xDA500, 0x5AA82, 0x56A00, 0xAAD87, 0x25D00, 0x92D00, 0xC9585, 0xA9500, // 2001
    0xB4A00, 0xB5504, 0xAD500, 0x55A89, 0x4BA00, 0xA5B00, 0x52B86, 0x52B00, 0xA9300, 0x74A84, // 2011
    0x6AA00, 0xAD500, 0x4DA82, 0x4B600, 0xA5706, 0xA4E00, 0xD2600, 0xE9305, 0xD5300, 0x5AA00, // 2021
    0x6B503, 0x96D00, 0x4AE8B, 0x4AD00, 0xA4D00, 0xD2586, 0xD2500, 0xD5200, 0xDAA05, 0xB5A00, // 2031
    0x56D00, 0x4AD82, 0x49B00, 0xA4B87, 0xA4B00, 0xAA500, 0xB5285, 0x6D200, 0xADA00, 0x55B03, // 2041
};
const int lastYear = firstYear + int(std::size(years)) - 1;

// Positions count from 1 with the leap month included: position 1 reads bit 19, position 13 bit 7.
// The year must lie in the table, as nothing checks it here.
int daysOf(int year, int position) {
    return years[year - firstYear] & (1u << (20 - position)) ? 30 : 29;
}

} // namespace

int LunarLeapMonth(int year) {
    return year < firstYear || year > lastYear ? 0 : years[year - firstYear] & 0xF;
}

LunarMonth LunarMonthDays(int year, int month) {
    if (year < firstYear || year > lastYear)
        return {30, 0};
    const int leap = LunarLeapMonth(year);
    // Months after the leap month stand one position further on. 1903 holds 0x52685, so the leap
    // month follows month 5: month 5 is read at position 5 (29 days), its leap month at 6 (29) and
    // month 6 at 7 (30).
    const bool moved = leap > 0 && month > leap;
    return {daysOf(year, month + moved), month == leap ? daysOf(year, month + 1) : 0};
}

int LunarYearDays(int year) {
    int days = 0;
    for (int month = 1; month <= 12; month++)
        days += LunarMonthDays(year, month).regular + LunarMonthDays(year, month).leap;
    return days;
}

QString SolarToLunarDate(const QDate& date) {
    const auto written = [](int year, int month, int day) {
        return QString::asprintf("%04d%02d%02d", year, month, day);
    };
    // daysTo gives 0 for an invalid date, which would pass for 1901-01-01 if isValid weren't asked
    // as well.
    qint64 days = QDate(1901, 1, 1).daysTo(date);
    if (!date.isValid() || days < 0)
        return {};
    // The end of lunar 1900, which the table doesn't have.
    if (days <= 48)
        return days > 18 ? written(1900, 12, int(days) - 18) : written(1900, 11, int(days) + 11);

    // Day 49 is 1901-02-19, the first day of lunar 1901.
    days -= 49;
    int year = firstYear;
    // The year is tested first: past the table LunarYearDays would answer 12 times 30 days instead
    // of failing.
    while (year <= lastYear && days >= LunarYearDays(year))
        days -= LunarYearDays(year++);
    if (year > lastYear)
        return {};
    int month = 1;
    // Fewer days are left than the year has, so the loop ends by month 12. With 59 days left in
    // 2023, month 1 takes 29 and month 2 takes 30; the remaining 0 falls into the leap month,
    // which gives 20230201.
    for (;; month++) {
        const LunarMonth length = LunarMonthDays(year, month);
        if (days < length.regular)
            break;
        days -= length.regular;
        if (days < length.leap)
            break;
        days -= length.leap;
    }
    return written(year, month, int(days) + 1);
}
