#pragma once
#include "core/rules/context.h"

#include <functional>
#include <map>
#include <vector>

// What happened in a pharmacy, told in any order and played in that of time. What has the same day and time
// is played in the order in which it was told.
class Story {
public:
    using Action = std::function<void()>;
    using Teller = std::function<void(Story&)>;

    Story();
    QDate today() const { return now_.date(); }

    // The action runs with the employee as user, with his rights, and with the clock at that time ("09:30").
    // A time of today that is still to come is taken as now.
    void daysAgo(int days, const QString& time, const QString& employee, Action action);
    void on(const QDate& day, const QString& time, const QString& employee, Action action);
    // On the last day of each month that is over, from that of the first event on. The day's business ends by
    // 22:00; what must be in the month's books comes before 23:00, the closing itself after it.
    void everyMonthEnd(const QString& time, const QString& employee, Action action);

    // As the administrator: before all events, on the day of the first, for master data, rights and options;
    // and behind them all, now.
    void atFirst(Action action);
    void atLast(Action action);

    void add(const QString& chapter, const Teller& tell);
    // The first action that fails ends it, with a Failure that names chapter, moment and employee.
    void play() const;

private:
    struct Event {
        QDate day;
        QTime time;
        QString employee, chapter;
        Action action;
    };
    Event eventOf(const QDate& day, const QString& time, const QString& employee, Action action) const;
    std::vector<Event> inOrder() const;

    const QDateTime now_;
    QString chapter_;
    std::vector<Event> first_, dated_, monthly_, last_;
};

// One area's part of the history. A file in history/ defines one, and nothing else needs to name it:
//     const Chapter chapter("stock", tell);
// Chapters are told in the order of their names.
struct Chapter {
    Chapter(const QString& name, Story::Teller tell);
    static const std::multimap<QString, Story::Teller>& all();
};
