/*
 * Turns the choice of a period into dates, and dates into texts or SQL conditions. Condition keeps
 * a piece of SQL together with the values for its marks, so that pieces can be joined without
 * losing their order.
 */
#include "core/rules/periods.h"

// Apart from the first, these texts are the keys in ApplyPeriod and must match them exactly; a
// name missing there would leave the period unchanged.
QStringList PeriodNames() {
    return {"时段选择", "今天", "昨天", "前天",   "本周",     "上周", "本月", "上月",
            "上旬",     "中旬", "下旬", "近七天", "近一个月", "今年", "去年"};
}

Period ApplyPeriod(const QString& name, const QDate& businessDate, const Period& present) {
    const QDate day = businessDate;
    // dayOfWeek runs from 1 for Monday to 7 for Sunday: a Wednesday goes back 2 days, a Sunday 6.
    const QDate monday = day.addDays(1 - day.dayOfWeek());
    const QDate month(day.year(), day.month(), 1);
    const QDate year(day.year(), 1, 1);
    const QHash<QString, Period> periods = {
        {"今天", {day, day}},
        {"昨天", {day.addDays(-1), day.addDays(-1)}},
        {"前天", {day.addDays(-2), day.addDays(-2)}},
        {"本周", {monday, day}},
        {"上周", {monday.addDays(-7), monday.addDays(-1)}},
        {"本月", {month, day}},
        {"上月", {month.addMonths(-1), month.addDays(-1)}},
        {"上旬", {month, month.addDays(9)}},
        {"中旬", {month.addDays(10), month.addDays(19)}},
        {"下旬", {month.addDays(20), month.addMonths(1).addDays(-1)}},
        {"近七天", {day.addDays(-7), day}},
        {"近一个月", {day.addDays(-30), day}},
        {"今年", {year, day}},
        {"去年", {year.addYears(-1), year.addDays(-1)}},
    };
    return periods.value(name, present);
}

PeriodTexts periodTexts(const Period& period, bool withTimes) {
    return {period.from.toString(Qt::ISODate) + (withTimes ? " 00:00:00" : ""),
            period.to.toString(Qt::ISODate) + (withTimes ? " 23:59:59" : "")};
}

Condition& Condition::operator+=(const Condition& other) {
    if (!other.sql.isEmpty()) {
        // The brackets keep an "or" in the added piece together. What already stands on the left
        // gets none, so a condition that begins with an "or" of its own must bring them.
        sql += (sql.isEmpty() ? "(" : " and (") + other.sql + ")";
        values += other.values;
    }
    return *this;
}

Condition periodCondition(const QString& column, const Period& period) {
    // For 1 to 31 March it asks for less than 1 April, so a moment on the evening of the 31st
    // still counts.
    return {column + " >= ? and " + column + " < ?", {period.from, period.to.addDays(1)}};
}
