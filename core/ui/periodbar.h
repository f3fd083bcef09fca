#pragma once
#include "core/rules/periods.h"

#include <QWidget>

#include <functional>

class ChoiceBox;
class DateBox;

// "日期 [from] 至 [to] [本月 ▾]": the period that lists and reports look at, at first the business date.
class PeriodBar : public QWidget {
public:
    explicit PeriodBar(const QString& caption = "日期");

    Period period() const;
    void setPeriod(const Period& period); // fires nothing
    void choose(const QString& name);     // "本月" and the like; fires nothing
    Condition condition(const QString& column) const { return periodCondition(column, period()); }

    std::function<void()> changed; // by the user

private:
    void report();

    DateBox* from_;
    DateBox* to_;
    ChoiceBox* names_;
};
