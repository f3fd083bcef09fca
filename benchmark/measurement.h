#pragma once
#include "core/rules/accountsets.h"

#include <map>

// What one file measures, as the administrator of the open account set. Nothing else needs to name it:
//     const Measurement measurement("grid", measure);
// They run in the order of their names.
struct Measurement {
    enum Occasion { Always, WhenNamed };
    struct Subject {
        std::function<void(const AccountSet& set)> run;
        Occasion occasion;
    };
    Measurement(const QString& name, std::function<void(const AccountSet& set)> run,
                Occasion occasion = Always);
    static const std::multimap<QString, Subject>& all();
};

// One line of the result.
void print(const char* name, double measured, double limit, const char* unit, const QString& note = {});

double milliseconds(const std::function<void()>& act);
double median(QList<double> values);
// The median of some rounds, each until the screen shows its result. What comes between them isn't timed.
double usualWait(int rounds, const std::function<void()>& act, const std::function<void()>& between = {});

// One line for several waits that have the same limit: the longest counts, and the three longest are named.
class Slowest {
public:
    void add(const QString& name, double milliseconds) { waits_.emplace(milliseconds, name); }
    void time(const QString& name, const std::function<void()>& act) { add(name, usualWait(1, act)); }
    void print(const char* name, double limitSeconds) const;

private:
    std::multimap<double, QString, std::greater<>> waits_;
};

// Those of the user's department that are sold without questions, the fullest batch first.
QStringList bestStockedDrugs(int count);
QStringList bestSellingDrugs(int count);
