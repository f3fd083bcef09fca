#pragma once
#include <QDate>
#include <QStringList>
#include <QVariant>

struct Period {
    QDate from, to; // both days belong to it
    bool operator==(const Period&) const = default;
};
// Before the first document of any account set.
inline const QDate theBeginning(1899, 1, 1);
// The ends of a period on paper. Where moments count, it goes from its first second to its last.
struct PeriodTexts {
    QString from, to;
};
PeriodTexts periodTexts(const Period& period, bool withTimes);

// The choices of a period box; the first one stands for none.
QStringList PeriodNames();
// The named period as seen from the business date; any other name leaves the present one.
Period ApplyPeriod(const QString& name, const QDate& businessDate, const Period& present);

struct Condition {
    QString sql;
    QVariantList values;

    Condition& operator+=(const Condition& other); // both must hold; an empty one always does
};
// Half open, so that it holds for columns with and without a time of day.
Condition periodCondition(const QString& column, const Period& period);
