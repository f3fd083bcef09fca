/*
 * Gathers what the chapters tell and plays it as one sequence of events. Chapter objects register
 * their tellers in a map; add lets a teller put its events into four lists, which inOrder merges
 * by day and time for play. The present is read once, when the story is made, so that all days are
 * counted from the same moment even if playing takes long.
 */
#include "demonstration/story.h"

#include "core/rules/context.h"
#include "demonstration/acting.h"

namespace {

// A static inside the function exists from the first call on. Chapters in other source files
// register while the program starts, in no fixed order among files, and might otherwise meet a map
// that isn't constructed yet.
std::multimap<QString, Story::Teller>& chapters() {
    static std::multimap<QString, Story::Teller> chapters;
    return chapters;
}

QDate endOfMonth(const QDate& day) {
    return {day.year(), day.month(), day.daysInMonth()};
}

} // namespace

Chapter::Chapter(const QString& name, Story::Teller tell) {
    chapters().emplace(name, std::move(tell));
}

const std::multimap<QString, Story::Teller>& Chapter::all() {
    return chapters();
}

Story::Story() : now_(FormDM->MainConnection->now()) {}

void Story::add(const QString& chapter, const Teller& tell) {
    // Set before the telling, because each event copies it for the message of a failure.
    chapter_ = chapter;
    tell(*this);
}

Story::Event Story::eventOf(const QDate& day, const QString& time, const QString& employee,
                            Action action) const {
    const QTime clock = QTime::fromString(time, "H:mm");
    // Checked while telling, so a wrong date stops the story before anything is played. A later
    // hour of today passes; play cuts it down to now.
    if (!day.isValid() || day > today() || !clock.isValid())
        throw Failure(
            QString("演示数据[%1]的时间[%2 %3]无效！").arg(chapter_, day.toString(Qt::ISODate), time));
    return {day, clock, employee, chapter_, std::move(action)};
}

void Story::daysAgo(int days, const QString& time, const QString& employee, Action action) {
    on(today().addDays(-days), time, employee, std::move(action));
}

void Story::on(const QDate& day, const QString& time, const QString& employee, Action action) {
    dated_.push_back(eventOf(day, time, employee, std::move(action)));
}

void Story::everyMonthEnd(const QString& time, const QString& employee, Action action) {
    // Today only fills the place of the day; inOrder puts in each month's end.
    monthly_.push_back(eventOf(today(), time, employee, std::move(action)));
}

void Story::atFirst(Action action) {
    first_.push_back({today(), QTime(0, 0), AdministratorCode, chapter_, std::move(action)});
}

void Story::atLast(Action action) {
    last_.push_back({today(), now_.time(), AdministratorCode, chapter_, std::move(action)});
}

std::vector<Story::Event> Story::inOrder() const {
    QDate beginning = today();
    for (const Event& event : dated_)
        beginning = std::min(beginning, event.day);

    std::vector<Event> events = first_;
    // They have the time 0:00 and stand in front, so the stable sort keeps them before all else on
    // the first day.
    for (Event& event : events)
        event.day = beginning;
    events.insert(events.end(), dated_.begin(), dated_.end());
    // From 20 January to 15 March this gives 31 January and the end of February. The month of
    // today is left out even on its last day, as it isn't over.
    for (Event event : monthly_)
        for (event.day = endOfMonth(beginning); event.day < today();
             event.day = endOfMonth(event.day.addDays(1)))
            events.push_back(event);
    std::stable_sort(events.begin(), events.end(), [](const Event& one, const Event& other) {
        return std::tie(one.day, one.time) < std::tie(other.day, other.time);
    });
    // Added after the sorting, so that they follow even events of today with a later hour.
    events.insert(events.end(), last_.begin(), last_.end());
    return events;
}

void Story::play() const {
    for (const Event& event : inOrder()) {
        const QDateTime moment = std::min(QDateTime(event.day, event.time), now_);
        try {
            actAs(event.employee, moment, event.action);
        } catch (const Failure& failure) {
            throw Failure(
                QString("演示数据[%1]，%2，员工[%3]：%4")
                    .arg(event.chapter, moment.toString("yyyy-MM-dd HH:mm"), event.employee, failure.text()));
        }
    }
    FormDM->LoadOptions(); // events may have changed them
}
