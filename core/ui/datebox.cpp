/*
 * A line edit for a day that holds two things: the text being typed and date_, the last day
 * accepted. finishEntry brings them together and runs on Enter, on leaving the box and after a
 * pick in the calendar. setDate alone writes date_, and only finishEntry tells listeners.
 */
#include "core/ui/datebox.h"

#include "core/ui/entry.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"

#include <QAction>
#include <QCalendarWidget>
#include <QIcon>
#include <QKeyEvent>
#include <QScreen>

DateBox::DateBox(QWidget* parent) : WholeBox(parent) {
    QAction* calendar = addAction(QIcon::fromTheme("view-calendar"), QLineEdit::TrailingPosition);
    connect(calendar, &QAction::triggered, this, &DateBox::showCalendar);
    setMaxLength(12);
    setMinimumWidth(fontMetrics().horizontalAdvance("2026-12-31") + 38);
}

void DateBox::setDate(QDate date) {
    date_ = date;
    setText(date.toString(Qt::ISODate));
}

bool DateBox::finishEntry() {
    const QString typed = text();
    if (typed == date_.toString(Qt::ISODate))
        return true;
    const QDate read = readDate(typed);
    const bool changed = read != date_ && (read.isValid() || typed.isEmpty());
    // The text is rewritten in each case. With 2026-12-31 held, 20261230 is taken and signalled,
    // 20261231 is only rewritten, and a text that is no day brings the old one back before the
    // message opens.
    setDate(changed ? read : date_);
    if (changed)
        emit dateChanged();
    if (read.isValid() || typed.isEmpty())
        return true;
    MsgBox(this, "[" + typed + "]不是合法的日期！");
    focusAgain(this);
    return false;
}

// Whoever comes to a day types another one in its place; what is already being typed goes on.
void DateBox::focusInEvent(QFocusEvent* event) {
    WholeBox::focusInEvent(event);
    if (event->reason() != Qt::MouseFocusReason && text() == date_.toString(Qt::ISODate))
        selectAll();
}

void DateBox::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    if (isLeaving(this, *event))
        finishEntry();
}

void DateBox::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Down && event->modifiers() == Qt::AltModifier)
        return showCalendar();
    if (isEnter(*event))
        finishEntry();
    QLineEdit::keyPressEvent(event);
}

void DateBox::showCalendar() {
    if (isReadOnly())
        return;
    auto* calendar = new QCalendarWidget(this);
    calendar->setWindowFlags(Qt::Popup);
    calendar->setAttribute(Qt::WA_DeleteOnClose);
    calendar->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
    calendar->setFirstDayOfWeek(Qt::Monday);
    // After this the text is empty or a day. Only when date_ is empty too does the calendar start
    // at today.
    if (!readDate(text()).isValid())
        setText(date_.toString(Qt::ISODate));
    calendar->setSelectedDate(text().isEmpty() ? QDate::currentDate() : readDate(text()));
    const auto pick = [this, calendar](QDate day) {
        setText(day.toString(Qt::ISODate));
        calendar->close();
        finishEntry();
    };
    connect(calendar, &QCalendarWidget::clicked, this, pick);
    connect(calendar, &QCalendarWidget::activated, this, pick);

    const QSize size = calendar->sizeHint();
    const QRect screen = this->screen()->availableGeometry();
    QPoint place = mapToGlobal(QPoint(0, height()));
    // No room below: with the box's lower edge at 1000, a height of 24 and a calendar of 200, it
    // goes to 776 and ends at the box's top.
    if (place.y() + size.height() > screen.bottom())
        place.ry() -= height() + size.height();
    // std::clamp needs its bounds in order; the max keeps them so when the calendar is wider than
    // the screen.
    place.setX(std::clamp(place.x(), screen.left(), std::max(screen.left(), screen.right() - size.width())));
    calendar->move(place);
    calendar->show();
    calendar->setFocus();
}
