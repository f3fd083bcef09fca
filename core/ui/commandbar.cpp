#include "core/ui/commandbar.h"

#include "core/rules/context.h"
#include "core/ui/correction.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"

#include <QAction>
#include <QApplication>
#include <QEvent>
#include <QKeyEvent>
#include <QMdiSubWindow>
#include <QPushButton>
#include <QToolButton>

// It may have been taken away since openWindow asked for it, and so may what the command asks for itself.
bool hasLostRight(QWidget* window) {
    const QString right = window->property("menuRight").toString(); // none in a dialog of another window
    if (right.isEmpty() && dynamic_cast<DocumentHolder*>(window))   // the document asks
        return false;
    FormDM->Renew();
    return !right.isEmpty() && LacksMenuRight(window, right, window->windowTitle());
}

CommandBar::CommandBar(QWidget* window) : QToolBar(window), window_(window) {
    setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    qApp->installEventFilter(this);
}

// A window's Alt keys go before those of the main menu, which has some of the same.
bool CommandBar::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
        return false;
    const auto* key = static_cast<QKeyEvent*>(event);
    auto* widget = qobject_cast<QWidget*>(watched);
    if (key->modifiers() != Qt::AltModifier || !widget ||
        (widget != window_ && !window_->isAncestorOf(widget)))
        return false;
    const QKeySequence pressed(key->keyCombination());
    // A button below may show the same key: while it can be pressed, it is what the user means.
    for (auto* button : window_->findChildren<QPushButton*>()) {
        if (button->shortcut() != pressed || !button->isEnabled() || !button->isVisible())
            continue;
        event->accept();
        if (event->type() == QEvent::KeyPress)
            button->click();
        return true;
    }
    for (QAction* action : actions()) {
        if (action->shortcut() != pressed || !action->isVisible()) // trigger() runs hidden ones, too
            continue;
        event->accept();
        if (event->type() == QEvent::KeyPress)
            action->trigger(); // does nothing when it is disabled
        return true;
    }
    return false;
}

QAction* CommandBar::add(const QString& name, const QString& icon, const QString& text,
                         std::function<void()> run) {
    auto* action = new QAction(QIcon::fromTheme(icon), text, this);
    action->setObjectName(name);
    action->setShortcut(QKeySequence::mnemonic(text));
    action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    const bool leaves = name.endsWith("Exit"); // then what is being typed no longer counts
    connect(action, &QAction::triggered, window_, [window = window_, leaves, run = std::move(run)] {
        forgetRefusal();
        const QPointer<QWidget> stays = window;
        if (leaves || finishEntry(window))
            attempt(window, {}, [&] {
                if (leaves || !hasLostRight(window))
                    run();
            });
        if (stays)
            leadToRefused(stays);
    });
    insertAction(findChild<QAction*>("tbExit"), action); // which stays the last one
    window_->addAction(action);
    return action;
}

QAction* CommandBar::addIcon(const QString& name, const QString& icon, const QString& text,
                             std::function<void()> run) {
    QAction* action = add(name, icon, text, std::move(run));
    static_cast<QToolButton*>(widgetForAction(action))->setToolButtonStyle(Qt::ToolButtonIconOnly);
    return action;
}

void closeWindow(QWidget* window) {
    auto* frame = qobject_cast<QMdiSubWindow*>(window->parentWidget());
    frame ? frame->close() : window->close();
}
