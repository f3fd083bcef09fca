#include "counter/scanner.h"

#include "core/ui/forms.h"

#include <QApplication>
#include <QScopedValueRollback>

namespace {

constexpr int fewestDigits = 6;
constexpr int fastestHand = 50; // milliseconds from key to key
// A busy computer may interrupt the digits, and some scanners take a breath before Enter.
constexpr int longestStumble = 1000;
// From a scanner, the same digit twice looks like a key held down, which repeats more slowly.
constexpr int fastestRepeat = 10;

} // namespace

Scanner::Scanner(const QWidget* box, std::function<bool(const QString&)> scanned, QObject* heard)
    : box_(box), scanned_(std::move(scanned)) {
    timer_.setSingleShot(true);
    connect(&timer_, &QTimer::timeout, this, [this] {
        if (timer_.interval() > 0)
            timer_.start(0); // what came while the till was busy is delivered first
        else
            release(std::exchange(held_, {}));
    });
    heard->installEventFilter(this);
}

bool Scanner::eventFilter(QObject* watched, QEvent* event) {
    // An opened list takes Enter, and a shortcut its key, before the key press comes.
    if (event->type() == QEvent::ShortcutOverride && !releasing_ && !held_.empty()) {
        const auto& key = *static_cast<QKeyEvent*>(event);
        if (isEnter(key) && isScan())
            return true; // what is scanned chooses nothing there
        if (key.key() < Qt::Key_0 || key.key() > Qt::Key_9) {
            timer_.stop();
            release(std::exchange(held_, {}));
        }
    }
    const bool isKey = event->type() == QEvent::KeyPress;
    if (releasing_ || !watched->isWindowType() || (!isKey && event->type() != QEvent::MouseButtonPress))
        return false;
    if (held_.empty() && box_ && QApplication::focusWidget() == box_)
        return false;
    if (isKey && isDigit(*static_cast<QKeyEvent*>(event))) {
        hold(static_cast<QWindow*>(watched), *static_cast<QKeyEvent*>(event));
        return true;
    }
    const bool ended = isKey && isEnter(*static_cast<QKeyEvent*>(event)) && isScan();
    const Keys keys = std::exchange(held_, {});
    timer_.stop();
    QString code;
    for (const auto& key : keys)
        code += key->text();
    if (ended && scanned_(code))
        return true;
    release(keys);
    return false;
}

bool Scanner::isDigit(const QKeyEvent& key) const {
    const bool isQuickest = !held_.empty() && key.timestamp() - held_.back()->timestamp() <= fastestRepeat;
    return key.key() >= Qt::Key_0 && key.key() <= Qt::Key_9 && (!key.isAutoRepeat() || isQuickest) &&
           !(key.modifiers() & ~Qt::KeypadModifier);
}

void Scanner::hold(QWindow* window, const QKeyEvent& digit) {
    // By the keyboard's own clock: the till may have been busy while they came.
    if (!held_.empty() && int(digit.timestamp() - held_.back()->timestamp()) > patience())
        release(std::exchange(held_, {}));
    window_ = window;
    held_.emplace_back(digit.clone());
    if (const size_t count = held_.size(); count > 2 && quickDigits() < 2 && !isQuick(count - 1)) {
        Keys latest;
        std::move(held_.end() - 2, held_.end(), std::back_inserter(latest));
        held_.resize(count - 2);
        release(std::exchange(held_, std::move(latest))); // a hand's
    }
    timer_.start(patience());
}

bool Scanner::isQuick(size_t digit) const {
    return held_[digit]->timestamp() - held_[digit - 1]->timestamp() <= fastestHand;
}

int Scanner::quickDigits() const {
    int quick = 0;
    for (size_t i = 1; i < held_.size(); ++i)
        quick += isQuick(i);
    return quick;
}

int Scanner::patience() const {
    return quickDigits() > 1 ? longestStumble : 200;
}

bool Scanner::isScan() const {
    return held_.size() >= fewestDigits && 2 * quickDigits() >= int(held_.size()) - 1;
}

void Scanner::release(const Keys& keys) {
    const QScopedValueRollback once(releasing_, true);
    for (const auto& key : keys)
        if (window_)
            QCoreApplication::sendEvent(window_, key.get());
}
