/*
 * Holds back keys that reach a native window which can't take them, and queues them again for the
 * window that gets the keyboard next. A filter on the application keeps every key while isKeeping_
 * is set, and otherwise those for a hidden window or those that follow keys still waiting. show
 * and take collect in the first way. awaitKeyboard, passOn or the timer soon_ then hands the keys
 * over in the order in which they were typed.
 */
#include "core/ui/typedahead.h"

#include <QApplication>
#include <QThread>
#include <QWidget>
#include <QWindow>

#include <qpa/qwindowsysteminterface.h>

namespace {

constexpr int patience = 500; // milliseconds until a desktop that gives no keyboard is given up

bool isOfMouse(QEvent::Type type) {
    return type == QEvent::MouseButtonPress || type == QEvent::MouseButtonRelease ||
           type == QEvent::MouseButtonDblClick || type == QEvent::Wheel;
}

} // namespace

TypedAhead& TypedAhead::watch() {
    // The constructor puts the filter on qApp, so the application must exist before the first
    // call. The object is never deleted.
    static auto* const typed = new TypedAhead;
    return *typed;
}

TypedAhead::TypedAhead() {
    soon_.setInterval(10);
    connect(&soon_, &QTimer::timeout, this, &TypedAhead::passOnSoon);
    qApp->installEventFilter(this);
}

bool TypedAhead::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    // A key passes the application's filter once for the native window and again for the widget.
    // Only the first is looked at, before Qt has chosen a widget.
    if (!watched->isWindowType())
        return false;
    if (isOpening_ && (isOfMouse(type) || type == QEvent::Close)) // the dialog is as good as there
        return true;
    const bool isKey = type == QEvent::KeyPress || type == QEvent::KeyRelease;
    // While soon_ runs, keys for a visible window are kept too: if "a" is waiting and "b" comes 5
    // ms later, "b" must not overtake it.
    if ((!isKey && type != QEvent::ShortcutOverride) ||
        (!isKeeping_ && !soon_.isActive() && static_cast<QWindow*>(watched)->isVisible()))
        return false;
    if (!isKey) { // it mustn't run a command of the window that it doesn't reach
        event->accept();
        return true;
    }
    if (static_cast<QWindow*>(watched)->type() == Qt::Popup &&
        static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) // it has closed that list
        return true;
    // Qt destroys the event after delivery, so a copy is kept. The timer is needed only when no
    // caller is collecting and will hand the keys on himself.
    keys_.emplace_back(static_cast<QKeyEvent*>(event)->clone());
    if (!isKeeping_ && !soon_.isActive()) {
        sinceKept_.start();
        soon_.start();
    }
    return true;
}

void TypedAhead::keep(bool isKeeping) {
    isKeeping_ = isKeeping;
    qApp->installEventFilter(this); // before all others
}

// For who doesn't wait for the keyboard himself.
void TypedAhead::passOnSoon() {
    QWindow* window = QGuiApplication::focusWindow();
    const bool isThere = window && window->isVisible();
    if (!isThere && sinceKept_.elapsed() < patience)
        return;
    // The timer must be off before the keys come back through the filter, or they would be kept
    // again. If no visible window has the keyboard after 500 ms, the keys are dropped, so that
    // they can't turn up in some later window.
    soon_.stop();
    if (const Keys keys = std::exchange(keys_, {}); isThere)
        passOn(keys, window);
}

void TypedAhead::passOn(const Keys& keys, QWindow* window) {
    for (const auto& key : keys)
        QWindowSystemInterface::handleKeyEvent<QWindowSystemInterface::AsynchronousDelivery>(
            window, key->timestamp(), key->type(), key->key(), key->modifiers(), key->text(),
            key->isAutoRepeat(), key->count());
}

void TypedAhead::show(QWidget* dialog) {
    // Sets both flags at once. What lies in the queue is then delivered while the filter keeps the
    // keys and drops clicks, wheel and close requests for the old windows.
    keep(isOpening_ = true);
    QWindowSystemInterface::sendWindowSystemEvents(QEventLoop::AllEvents);
    keep(isOpening_ = false);
    dialog->setAttribute(Qt::WA_ShowModal);
    dialog->show();
    awaitKeyboard(dialog);
}

void TypedAhead::awaitKeyboard(const QWidget* window) {
    // This method now hands over the keys itself. It waits at most 500 ms, and a window that is
    // visible by then gets them even if it isn't active yet.
    soon_.stop();
    QElapsedTimer waiting;
    waiting.start();
    const bool hasDesktop = QGuiApplication::platformName() != "offscreen";
    while (hasDesktop && window && window->isVisible() && !window->isActiveWindow() &&
           waiting.elapsed() < patience) {
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
        QThread::msleep(2);
    }
    if (window && window->isVisible()) {
        passOn(std::exchange(keys_, {}), window->windowHandle());
    } else if (!keys_.empty()) { // there may be another one
        sinceKept_.start();
        soon_.start();
    }
}

TypedAhead::Keys TypedAhead::take() {
    keep(true);
    // Brings the queued keys into keys_. Timers and other events run here as well, so the caller's
    // state may have changed when it returns.
    QCoreApplication::processEvents();
    keep(false);
    return std::exchange(keys_, {});
}
