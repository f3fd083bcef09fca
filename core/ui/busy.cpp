#include "core/ui/busy.h"

#include <QApplication>

WaitCursor::WaitCursor() {
    QApplication::setOverrideCursor(Qt::WaitCursor);
}
WaitCursor::~WaitCursor() {
    QApplication::restoreOverrideCursor();
}

NormalCursor::NormalCursor() {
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
    dialog_.setMinimumDuration(1000);
    dialog_.setAutoClose(false);
    dialog_.setAutoReset(false);
    dialog_.setValue(0);
    sinceStart_.start();
    sinceShown_.start();
}

bool Progress::step(int steps) {
    done_ += steps;
    // Showing each of a hundred thousand steps would take longer than the work.
    if (sinceStart_.elapsed() >= 1000 && sinceShown_.elapsed() >= 50) {
        dialog_.setValue(std::min(done_, dialog_.maximum()));
        sinceShown_.restart();
    }
    return !dialog_.wasCanceled();
}
