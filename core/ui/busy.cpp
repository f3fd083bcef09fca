/*
 * Shows the user that the program is working, by the hourglass or by a progress bar. Database work
 * reports through databasePulse to one shared Stretch, which times it; WaitCursor, NormalCursor
 * and Stretch all work on Qt's stack of override cursors, so each must take off just what it put
 * on. Progress holds a WaitCursor and moves only when its caller calls step.
 */
#include "core/ui/busy.h"

#include "core/data/hooks.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QThread>
#include <QTimer>
#include <QWindow>

#include <limits>

namespace {

// Work on the database since the program last listened to its user.
class Stretch {
public:
    // The first call starts the clock and a zero timer, which can't fire before events are handled
    // again. The hourglass therefore needs a later call, at least 200 ms on, within the same
    // stretch.
    void goOn() {
        if (!begun_.isValid()) {
            begun_.start();
            QTimer::singleShot(0, qApp, [this] { end(); });
        } else if (!isShown_ && begun_.elapsed() >= 200) {
            QApplication::setOverrideCursor(Qt::WaitCursor);
            isShown_ = true;
        }
    }
    void end() {
        begun_.invalidate();
        if (std::exchange(isShown_, false))
            QApplication::restoreOverrideCursor();
    }

private:
    QElapsedTimer begun_;
    bool isShown_ = false;
} stretch;

// A window that has just been shown would stay an empty frame during the next long step.
void waitUntilPainted(const QWidget& window) {
    const QDeadlineTimer patience(300);
    while (window.isVisible() && !window.windowHandle()->isExposed() && !patience.hasExpired()) {
        QThread::msleep(5);
        // Lets the window paint, but keeps clicks and keys from starting anything in the middle of
        // the work.
        QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    }
}

} // namespace

void showLongWorkByItself() {
    databasePulse = [] {
        // Cursors belong to the GUI thread; work in other threads is ignored.
        if (qApp && QThread::currentThread() == qApp->thread())
            stretch.goOn();
    };
}

WaitCursor::WaitCursor() {
    QApplication::setOverrideCursor(Qt::WaitCursor);
}
WaitCursor::~WaitCursor() {
    QApplication::restoreOverrideCursor();
}

NormalCursor::NormalCursor() {
    // Comes first, or the stretch's own hourglass would be counted in waiting_ and put back with
    // nobody to remove it.
    stretch.end();
    for (; QApplication::overrideCursor(); ++waiting_)
        QApplication::restoreOverrideCursor();
}

NormalCursor::~NormalCursor() {
    while (waiting_-- > 0)
        QApplication::setOverrideCursor(Qt::WaitCursor);
}

Progress::Progress(QWidget* owner, const QString& text, int steps)
    : dialog_(text, "取消", 0, std::max(steps, 1), owner) {
    dialog_.setWindowTitle("请稍候");
    dialog_.setWindowModality(Qt::WindowModal);
    // Keeps Qt from showing the dialog by its own estimate; step decides that.
    dialog_.setMinimumDuration(std::numeric_limits<int>::max());
    dialog_.setAutoClose(false);
    dialog_.setAutoReset(false);
    dialog_.setValue(0);
    sinceStart_.start();
    sinceShown_.start();
}

bool Progress::Bar::event(QEvent* event) {
    // Sent when another modal window opens; a later step shows the bar again.
    if (event->type() == QEvent::WindowBlocked)
        hide();
    return QProgressDialog::event(event);
}

bool Progress::step(int steps) {
    done_ += steps;
    // Showing each of a hundred thousand steps would take longer than the work.
    if (sinceStart_.elapsed() >= 1000 && sinceShown_.elapsed() >= 50) {
        const bool wasVisible = dialog_.isVisible();
        dialog_.setValue(std::min(done_, dialog_.maximum()));
        dialog_.show();
        if (!wasVisible)
            waitUntilPainted(dialog_);
        sinceShown_.restart();
    }
    return !dialog_.wasCanceled();
}
