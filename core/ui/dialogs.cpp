/*
 * Runs modal dialogs and builds the common ones. InputValue goes through runDialog, which answers
 * at once under Silence, hands the dialog to a hook, or shows it and lets waiting keys act before
 * exec(). ShowLongMessage runs its dialog by itself. The hooks are asked before a dialog waits for
 * the user, and the buttons of addButton and addExitButton run their work through attempt.
 */
#include "core/ui/dialogs.h"

#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/typedahead.h"

#include <QAbstractButton>
#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPointer>
#include <QPushButton>
#include <QScreen>

std::function<void(QDialog&)> dialogHook;

static constexpr QSize frame(12, 36); // that the desktop puts around a window

namespace {

// Of what was typed ahead, an Enter before any other key was one too many: it would take the first row
// unseen.
class FirstEnters : public QObject {
public:
    FirstEnters() { qApp->installEventFilter(this); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        // A key reaches the window before the widget with the focus, so testing windows counts
        // each press once and early enough to stop it.
        if (event->type() != QEvent::KeyPress || !watched->isWindowType())
            return false;
        // Once set, it stays: of Enter, Enter, A, Enter the first two are swallowed, and A and the
        // last Enter go through.
        isMeant_ = isMeant_ || !isEnter(*static_cast<QKeyEvent*>(event));
        return !isMeant_;
    }

private:
    bool isMeant_ = false;
};

} // namespace

bool runDialog(QDialog& dialog) {
    if (Silence::isKept())
        return false;
    if (dialogHook) {
        dialog.show();
        dialogHook(dialog);
        return dialog.result() == QDialog::Accepted;
    }
    const NormalCursor cursor;
    fitInto(&dialog, dialog.screen()->availableSize() - frame);
    // Taken before the dialog shows, which could become the active window itself; a QPointer, as
    // the window may be gone by the time awaitKeyboard gets it.
    const QPointer<QWidget> below = QApplication::activeWindow();
    if (below) { // else the user is in another program
        TypedAhead::watch().show(&dialog);
        // Lives just for this processEvents, so an Enter pressed later works as usual.
        const FirstEnters refused;
        QCoreApplication::processEvents();
    }
    // The suggestions of a dialog for files may outlast it, and under them no window gets the keyboard.
    QObject::connect(&dialog, &QDialog::finished, &dialog, [] {
        if (QWidget* list = QApplication::activePopupWidget())
            list->close();
    });
    // Keys handled above may have ended the dialog, and exec() would open it again. Without below
    // it was not shown yet, so being invisible says nothing.
    const bool isDone = below && !dialog.isVisible(); // by these keys
    const bool isAccepted = (isDone ? dialog.result() : dialog.exec()) == QDialog::Accepted;
    TypedAhead::watch().awaitKeyboard(below);
    return isAccepted;
}

std::function<std::optional<QString>(const QString&, const QString&)> inputValueHook;

static QPushButton* newButton(QBoxLayout* row, const QString& name, const QString& text) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    row->addWidget(button);
    return button;
}

QPushButton* addButton(QBoxLayout* row, const QString& name, const QString& text,
                       const std::function<void()>& run) {
    QPushButton* button = newButton(row, name, text);
    QObject::connect(button, &QPushButton::clicked, button, [button, run] {
        // If an entry in the window is refused, run is not called.
        if (finishEntry(button->window())) // pressed by its key, it leaves the focus where it is
            attempt(button->window(), {}, run);
    });
    return button;
}

QPushButton* addExitButton(QBoxLayout* row, const QString& name, const QString& text,
                           const std::function<void()>& leave) {
    QPushButton* button = newButton(row, name, text);
    button->setFocusPolicy(Qt::TabFocus); // a click takes no box its focus, either
    QObject::connect(button, &QPushButton::clicked, button,
                     [button, leave] { attempt(button->window(), {}, leave); });
    return button;
}

QWidget* okAndCancel(QDialog* dialog, const std::function<void()>& ok) {
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setText("确定");
    buttons->button(QDialogButtonBox::Cancel)->setText("取消");
    // OK only calls ok; the dialog stays open until that accepts it, so ok can refuse.
    QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, ok);
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    return buttons;
}

std::optional<QString> InputValue(QWidget* owner, const QString& caption, const QString& prompt,
                                  const QString& value, InputMode mode) {
    if (inputValueHook)
        return inputValueHook(caption, value);

    const NormalCursor cursor;
    QDialog dialog(owner);
    dialog.setWindowTitle(caption);
    // The start value decides the kind of box: a number gets a WholeBox, whatever is typed later.
    auto* box = IsNumber(value) ? new WholeBox(value) : new QLineEdit(value);
    box->setMinimumWidth(260);
    focusWhole(box);
    if (IsNumber(value))
        box->setInputMethodHints(Qt::ImhFormattedNumbersOnly);
    if (mode == InputMode::Masked)
        box->setEchoMode(QLineEdit::Password);
    auto* buttons = okAndCancel(&dialog, [&dialog] { dialog.accept(); });
    // Only the button goes. Escape still rejects the dialog, so callers must be ready for an empty
    // answer in this mode, too.
    if (mode == InputMode::NoCancel)
        static_cast<QDialogButtonBox*>(buttons)->button(QDialogButtonBox::Cancel)->hide();
    // The layout gives the widgets to the dialog, which deletes them; box can be read below
    // because dialog still lives.
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(new QLabel(prompt));
    layout->addWidget(box);
    layout->addWidget(buttons);
    if (!runDialog(dialog))
        return std::nullopt;
    // A masked text is returned exactly as typed; other input goes through withoutFullWidth first.
    return mode == InputMode::Masked ? box->text() : withoutFullWidth(box->text());
}

void ShowLongMessage(QWidget* owner, const QString& caption, const QString& label, const QString& text) {
    if (messageBoxHook) {
        messageBoxHook(text, QMessageBox::Ok);
        return;
    }
    const NormalCursor cursor;
    QDialog dialog(owner);
    dialog.setObjectName("TFormShowMessage");
    dialog.setWindowTitle(caption);
    auto* box = new QPlainTextEdit(text);
    box->setReadOnly(true);
    auto* close = new QPushButton("确定");
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::accept);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(new QLabel(label));
    layout->addWidget(box);
    layout->addWidget(close, 0, Qt::AlignRight);
    dialog.resize(560, 380);
    // Goes past runDialog, so dialogHook does not see this dialog; tests meet it through
    // messageBoxHook above.
    dialog.exec();
}
