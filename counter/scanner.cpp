#include "counter/scanner.h"

#include "core/ui/forms.h"

#include <QApplication>
#include <QScopedValueRollback>

namespace {

constexpr int fewestDigits = 6;
constexpr int fastestHand = 50;    // milliseconds from key to key
constexpr int longestGap = 100;    // when a slow scanner or a busy till stumbles
constexpr int pauseForEnter = 500; // some scanners take a breath before it

bool isDigit(const QKeyEvent& key) {
    return key.key() >= Qt::Key_0 && key.key() <= Qt::Key_9 && !key.isAutoRepeat() &&
           !(key.modifiers() & ~Qt::KeypadModifier);
}

} // namespace

Scanner::Scanner(std::function<bool(const QString&)> scanned) : scanned_(std::move(scanned)) {
    patience_.setSingleShot(true);
    connect(&patience_, &QTimer::timeout, this, [this] {
        if (patience_.interval() > 0)
            patience_.start(0); // what came while the till was busy is delivered first
        else
            release(std::exchange(held_, {}));
    });
    qApp->installEventFilter(this);
}

bool Scanner::eventFilter(QObject* watched, QEvent* event) {
    const bool isKey = event->type() == QEvent::KeyPress;
    if (releasing_ || !watched->isWindowType() || (!isKey && event->type() != QEvent::MouseButtonPress))
        return false;
    if (isKey && isDigit(*static_cast<QKeyEvent*>(event))) {
        hold(static_cast<QWindow*>(watched), *static_cast<QKeyEvent*>(event));
        return true;
    }
    const bool ended = isKey && isEnter(*static_cast<QKeyEvent*>(event)) && isScan();
    const Keys keys = std::exchange(held_, {});
    patience_.stop();
    QString code;
    for (const auto& key : keys)
        code += key->text();
    if (ended && scanned_(code))
        return true;
    release(keys);
    return false;
}

void Scanner::hold(QWindow* window, const QKeyEvent& digit) {
    // By the keyboard's own clock: the till may have been busy while they came.
    if (!held_.empty() && digit.timestamp() - held_.back()->timestamp() > longestGap)
        release(std::exchange(held_, {}));
    window_ = window;
    held_.emplace_back(digit.clone());
    patience_.start(isScan() ? pauseForEnter : longestGap);
}

bool Scanner::isScan() const {
    return held_.size() >= fewestDigits &&
           held_.back()->timestamp() - held_.front()->timestamp() <= (held_.size() - 1) * fastestHand;
}

void Scanner::release(const Keys& keys) {
    const QScopedValueRollback once(releasing_, true);
    for (const auto& key : keys)
        if (window_)
            QCoreApplication::sendEvent(window_, key.get());
}
