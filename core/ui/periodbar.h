#pragma once
#include "core/rules/periods.h"

#include <QWidget>

#include <functional>

class ChoiceBox;
class DateBox;

// "日期 [from] 至 [to] [本月 ▾]": the period that lists and reports look at, at first today. Until the user
// enters days, it moves on when a day ends.
class PeriodBar : public QWidget {
public:
    explicit PeriodBar(const QString& caption = "日期");

    Period period() const;
    void setPeriod(const Period& period); // fires nothing
    void choose(const QString& name);     // "本月" and the like; fires nothing
    // The same without showing the name.
    void begin(const QString& name);
    Condition condition(const QString& column) const { return periodCondition(column, period()); }

    std::function<void()> changed; // by the user
    std::function<void()> movedOn; // to other days, by the clock

private:
    void report();

    QString moving_; // the name of the period that goes on with the days; empty: the days are fixed
    DateBox* from_;
    DateBox* to_;
    ChoiceBox* names_;
};
