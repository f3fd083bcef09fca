#pragma once
#include "core/rules/accountsets.h"

#include <map>

// What one file measures, as the administrator of the open account set. Nothing else needs to name it:
//     const Measurement measurement("grid", measure);
// They run in the order of their names.
struct Measurement {
    using Run = std::function<void(const AccountSet& set)>;
    Measurement(const QString& name, Run run);
    static const std::multimap<QString, Run>& all();
};

// One line of the result.
void print(const char* name, double measured, double limit, const char* unit, const QString& note = {});

double milliseconds(const std::function<void()>& act);
double median(QList<double> values);
// The median of some rounds, each until the screen shows its result. What comes between them isn't timed.
double usualWait(int rounds, const std::function<void()>& act, const std::function<void()>& between = {});
