#include "core/ui/messages.h"

#include "core/data/column.h"
#include "core/data/doubt.h"
#include "core/rules/rights.h"
#include "core/ui/busy.h"
#include "core/ui/correction.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/question.h"
#include "core/ui/typedahead.h"

#include <QAbstractButton>
#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QMenu>
#include <QPointer>
#include <QTimer>

namespace {

constexpr int pause = 400; // milliseconds; who types on is quicker

// Whether a text was being typed when a question appeared.
class Typing : public QObject {
public:
    static Typing& watch() {
        static auto* const typing = new Typing;
        return *typing;
    }
    void forget() { sinceText_.invalidate(); }
    bool isUnderWay() const { return sinceText_.isValid() && sinceText_.elapsed() < pause; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::MouseButtonPress)
            forget(); // the hand has left the keyboard
        if (event->type() != QEvent::KeyPress || !watched->isWindowType())
            return false;
        const bool isCommand = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        isText(*static_cast<QKeyEvent*>(event)) && !isCommand ? sinceText_.start() : forget();
        return false;
    }

private:
    Typing() { qApp->installEventFilter(this); }

    QElapsedTimer sinceText_;
};

// A scanner types digits and Enter whatever is on the screen, and a user in a hurry types on. Neither answers
// a question, and what was typed meanwhile must not pass unnoticed. A letter that begins what is typed
// answers at once: what follows it is for the next window.
class ScanGuard : public QObject {
public:
    // Where a letter would throw entries away, it counts only when no other follows.
    explicit ScanGuard(bool loses) : loses_(loses), scanning_(Typing::watch().isUnderWay()) {
        sinceKey_.start();
    }

    // What was typed before the box could be read answers it only as a lone letter, by who knew that it would
    // come; of the rest, text is what a scanner or a hurried user goes on with.
    bool isAnsweredBy(const TypedAhead::Keys& keys, const QMessageBox& box) {
        QList<const QKeyEvent*> pressed;
        for (const auto& key : keys)
            if (key->type() == QEvent::KeyPress)
                pressed << key.get();
        if (pressed.isEmpty())
            return false;
        const bool isLone =
            pressed.size() == 1 || !isText(*pressed[1]) || !pressed[1]->text().front().isLetter();
        const QList<QAbstractButton*> buttons = box.buttons();
        if (!scanning_ && isLone &&
            std::any_of(buttons.begin(), buttons.end(), [&](auto* b) { return isFor(b, *pressed[0]); }))
            return true;
        scanning_ = isText(*pressed.last());
        sinceKey_.start();
        return false;
    }

    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress)
            return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        if (isEnter(key)) // after a while it is an answer
            return std::exchange(scanning_, false) && sinceKey_.elapsed() < 3 * pause;
        const bool isSpace = key.key() == Qt::Key_Space; // which ends a word in pinyin
        if (!isText(key) && !isSpace)
            return scanning_ = false;
        const bool typesOn = scanning_ && sinceKey_.elapsed() < pause;
        sinceKey_.start();
        if (!typesOn && isSpace)
            return false;
        scanning_ = true;
        const int letter = ++letters_;
        // Qt would show the button pressed for a moment, and an Enter meanwhile would press the preset one.
        for (QAbstractButton* button :
             static_cast<QWidget*>(watched)->window()->findChildren<QAbstractButton*>())
            if (!typesOn && isFor(button, key))
                loses_ ? QTimer::singleShot(pause * 2 / 3, this,
                                            [this, button, letter] {
                                                if (letter == letters_)
                                                    button->click();
                                            })
                       : button->click();
        return true;
    }

private:
    static bool isFor(const QAbstractButton* button, const QKeyEvent& key) {
        return isText(key) && !button->shortcut().isEmpty() && button->shortcut()[0].key() == key.key();
    }

    const bool loses_;
    QElapsedTimer sinceKey_;
    int letters_ = 0;
    bool scanning_ = false;
};

QMessageBox::StandardButton show(QMessageBox& box, QMessageBox::StandardButton preset,
                                 const QList<std::pair<QMessageBox::StandardButton, QString>>& names) {
    const NormalCursor cursor;
    box.setTextFormat(Qt::PlainText);
    for (const auto& [which, name] : names)
        if (QAbstractButton* button = box.button(which))
            button->setText(name);
    ScanGuard guard(box.text().endsWith("您确信要放弃吗？"));
    for (QAbstractButton* button : box.buttons())
        button->installEventFilter(&guard);
    if (preset != QMessageBox::NoButton)
        box.setDefaultButton(preset);
    QStringList lines = box.text().split('\n');      // as many as leave the buttons on the screen
    const qsizetype spare = 800 - box.text().size(); // characters that the box wraps into them
    for (QString& line : lines)
        if (const qsizetype most = std::max<qsizetype>(240, line.size() + spare); line.size() > most)
            line = line.left(most - 90) + "……(中间略)……" + line.right(60);
    if (lines.size() > 25)
        lines = lines.first(16) << QString("……(共%1行)").arg(lines.size()) << lines.last(6);
    box.setText(lines.join('\n'));
    const QPointer<QWidget> below = QApplication::activeWindow();
    TypedAhead& typed = TypedAhead::watch();
    if (below) { // else the user is in another program
        typed.show(&box);
        // Whoever knows that it went well presses Enter and goes on before a slow server has answered.
        const bool isNotice = box.icon() == QMessageBox::Information && box.buttons().size() == 1;
        if (!isNotice)
            if (const TypedAhead::Keys keys = typed.take(); guard.isAnsweredBy(keys, box))
                typed.passOn(keys, box.windowHandle());
    }
    if (box.isVisible() || !below)
        box.exec();
    const auto answer = box.standardButton(box.clickedButton());
    Typing::watch().forget(); // the letter that answered begins no text
    typed.awaitKeyboard(below);
    return answer;
}

} // namespace

std::function<QMessageBox::StandardButton(const QString&, QMessageBox::StandardButtons)> messageBoxHook;

void watchTyping() {
    Typing::watch();
}

void endTyping() {
    Typing::watch().forget();
}

static int shown = 0;

int shownMessages() {
    return shown;
}

QMessageBox::StandardButton MsgBox(QWidget* owner, const QString& text, const QString& caption,
                                   QMessageBox::Icon icon, QMessageBox::StandardButtons buttons,
                                   QMessageBox::StandardButton preset) {
    if (Silence::isKept())
        return QMessageBox::NoButton;
    ++shown;
    if (icon == QMessageBox::Warning && buttons == QMessageBox::Ok)
        noteRefusal(text);
    QMessageBox::StandardButton answer = QMessageBox::NoButton;
    if (messageBoxHook) {
        answer = messageBoxHook(text, buttons);
    } else {
        QMessageBox box(icon, caption, text, buttons, owner);
        answer = show(box, preset,
                      {{QMessageBox::Ok, "确定"},
                       {QMessageBox::Cancel, "取消"},
                       {QMessageBox::Yes, "是(&Y)"},
                       {QMessageBox::No, "否(&N)"}});
    }
    if (answer == QMessageBox::No) // he will mend what he was asked about
        noteRefusal(text, true);
    return answer;
}

bool OfferSaving(QWidget* owner, const QString& question, const std::function<bool()>& save) {
    const auto answer = MsgBox(owner, question, "提示：", QMessageBox::Question,
                               QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::Yes);
    return answer == QMessageBox::No || (answer == QMessageBox::Yes && save());
}

QMessageBox::StandardButton AskOneOfThree(QWidget* owner, const QString& question, const QString& yes,
                                          const QString& no, const QString& cancel) {
    const QMessageBox::StandardButtons buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel;
    if (Silence::isKept())
        return QMessageBox::Cancel;
    if (messageBoxHook)
        return messageBoxHook(question, buttons);
    QMessageBox box(QMessageBox::Question, "提示：", question, buttons, owner);
    return show(box, QMessageBox::Cancel,
                {{QMessageBox::Yes, yes}, {QMessageBox::No, no}, {QMessageBox::Cancel, cancel}});
}

bool Confirm(QWidget* owner, const QString& question, bool presetYes) {
    return MsgBox(owner, question, "提示：", QMessageBox::Question, QMessageBox::Yes | QMessageBox::No,
                  presetYes ? QMessageBox::Yes : QMessageBox::No) == QMessageBox::Yes;
}

bool attempt(QWidget* owner, const QString& prefix, const std::function<void()>& action) {
    QString reason;
    bool hasFailed = true;
    try {
        action();
        return true;
    } catch (const Failure& failure) {
        reason = failure.text();
        hasFailed = !isInDoubt(failure);
    } catch (const std::exception& error) {
        reason = QString::fromUtf8(error.what());
    }
    // Outside of the handler: what the action held (cursor, transaction) is released before the user reads.
    MsgBox(owner, prefix.isEmpty() || !hasFailed ? reason : prefix + "原因：" + reason);
    return false;
}

bool attemptChecked(QWidget* owner, const QString& prefix, const std::function<void()>& action,
                    const std::function<void(const CheckFailure&)>& goTo) {
    bool done = false;
    attempt(owner, prefix, [&] {
        try {
            action();
            done = true;
        } catch (const CheckFailure& failure) {
            MsgBox(owner, failure.text());
            goTo(failure);
        }
    });
    return done;
}

bool CheckFilled(QWidget* owner, const QString& value, const QString& caption) {
    return WarnIf(owner, value.isEmpty(), "请先填写[" + caption + "]！");
}

bool WarnIf(QWidget* owner, bool condition, const QString& text) {
    if (condition)
        MsgBox(owner, text);
    return condition;
}

bool LacksRight(QWidget* owner, const QString& key) {
    if (hasOtherRight(key))
        return false;
    if (owner)
        MsgBox(owner, otherRefusal(key));
    return true;
}

bool LacksMenuRight(QWidget* owner, const QString& key, const QString& title) {
    const QString refusal = menuRefusal(key, title);
    return WarnIf(owner, !refusal.isEmpty(), refusal);
}

bool LacksDocumentRight(QWidget* owner, const QString& code, const QString& action) {
    const QString refusal = documentRefusal(code, action);
    return WarnIf(owner, !refusal.isEmpty(), refusal);
}
