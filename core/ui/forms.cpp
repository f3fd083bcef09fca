#include "core/ui/forms.h"

#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/fieldform.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"
#include "core/ui/searchrow.h"

#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMdiSubWindow>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>

namespace {

class EnterFilter : public QObject {
public:
    EnterFilter(QWidget* window, const QList<QWidget*>& except) : QObject(window), except_(except) {
        connect(qApp, &QApplication::focusChanged, this, [this] { typed_.clear(); });
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Show &&
            except_.isEmpty()) // a dialog's own would take the Enter of a scan
            for (auto* button : static_cast<QWidget*>(watched)->findChildren<QPushButton*>())
                button->setAutoDefault(false);
        if (event->type() != QEvent::KeyPress)
            return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        // The key comes here when the focused control had no use for it.
        QWidget* focus = QApplication::focusWidget();
        if (!isEnter(key)) {
            if (isText(key) && !qobject_cast<DataGrid*>(focus)) // which tells by itself
                typed_ += key.text();
            return false;
        }
        const QString typed = std::exchange(typed_, {}); // it was meant for another place
        if (!focus || focus == watched || except_.contains(focus))
            return false;
        if (tellLost(focus, typed))
            return true;
        if (auto* button = qobject_cast<QAbstractButton*>(focus); button && !button->isCheckable()) {
            if (typed.isEmpty() && !key.isAutoRepeat()) // held down, it only moves on
                button->click();
            return true;
        }
        goOn(focus);
        return true;
    }

private:
    const QList<QWidget*> except_;
    QString typed_; // that the focused control had no use for
};

// QLineEdit says editingFinished when the user turns to another program, and not again when he comes back and
// leaves the box.
class EnteredFilter : public QObject {
public:
    EnteredFilter(QLineEdit* box, std::function<void()> run) : QObject(box), box_(box), run_(std::move(run)) {
        box->installEventFilter(this);
        connect(box, &QLineEdit::textEdited, this, [this] { isTyped_ = true; });
        connect(box, &QLineEdit::returnPressed, this, &EnteredFilter::finish);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::FocusOut && isTyped_ &&
            isLeaving(box_, *static_cast<QFocusEvent*>(event)))
            finish();
        return false;
    }

private:
    void finish() {
        isTyped_ = false; // a message takes the focus, too
        run_();
    }

    const QLineEdit* const box_;
    const std::function<void()> run_;
    bool isTyped_ = false;
};

} // namespace

bool isEnter(const QKeyEvent& event) {
    return event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
}

bool isText(const QKeyEvent& event) {
    const QString text = event.text();
    return !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) &&
           !text.trimmed().isEmpty() && text.at(0).isPrint();
}

bool isAmount(const QString& typed) {
    return !typed.isEmpty() && (typed.at(0).isDigit() || typed.at(0) == '.');
}

// Also one that was never shown. The frame of a window on the desk closes after what is in it.
static bool isWindowOpen(const QWidget* box) {
    while (!box->isWindow() && !qobject_cast<const QMdiSubWindow*>(box->parentWidget()))
        box = box->parentWidget();
    return box->isVisible() || !box->testAttribute(Qt::WA_WState_ExplicitShowHide);
}

bool isLeaving(const QWidget* box, const QFocusEvent& event) {
    if (QApplication::activePopupWidget()) // a list that a key opens takes the focus for no reason that it
                                           // names
        return false;
    return isWindowOpen(box) && event.reason() != Qt::PopupFocusReason &&
           event.reason() != Qt::ActiveWindowFocusReason && event.reason() != Qt::MenuBarFocusReason;
}

void whenEntered(QLineEdit* box, const std::function<void()>& run) {
    new EnteredFilter(box, run);
}

QString quoted(const QWidget* owner, const QString& typed) {
    const QList<QLineEdit*> boxes = owner->window()->findChildren<QLineEdit*>();
    const bool mayBePassword = std::any_of(boxes.begin(), boxes.end(), [](const QLineEdit* box) {
        return box->echoMode() != QLineEdit::Normal && box->isVisible();
    });
    return mayBePassword ? QString() : "[" + typed + "]";
}

bool tellLost(QWidget* owner, const QString& typed) {
    return WarnIf(owner, typed.size() > 1, quoted(owner, typed) + "没有录入，光标所在的位置不能输入！");
}

void goOn(QWidget* from) {
    struct Chain : QWidget { // lets others follow it
        static void follow(QWidget* widget) { (widget->*&Chain::focusNextPrevChild)(true); }
    };
    // Also right after a dialog, when the window isn't active again.
    const QWidget *window = from->window(), *start = window->focusWidget(), *next = nullptr;
    do {
        Chain::follow(from);
        next = window->focusWidget();
    } while (next && next != start && next->focusPolicy() == Qt::TabFocus);
}

void EnterAsTab(QWidget* window, const QList<QWidget*>& except) {
    window->installEventFilter(new EnterFilter(window, except));
}

void focusAgain(QWidget* box) {
    forgetRefusal();
    const auto focus = [box] {
        if (box->isVisible())
            focusWhole(box);
    };
    QMetaObject::invokeMethod(box, focus, Qt::QueuedConnection);
}

// A box that a window has made for itself: whoever hears that it was left stores it, or says why not.
static bool finishPlainBox(QWidget* box) {
    const int before = shownMessages();
    if (auto* number = qobject_cast<QAbstractSpinBox*>(box)) {
        number->interpretText();
        emit number->editingFinished();
    } else if (auto* text = qobject_cast<QLineEdit*>(box); text && text->isModified()) {
        emit text->editingFinished();
    }
    return shownMessages() == before;
}

bool finishEntry(QWidget* window) {
    QWidget* focus = window->focusWidget();
    for (QWidget* widget = focus; widget; widget = widget->isWindow() ? nullptr : widget->parentWidget()) {
        if (auto* grid = qobject_cast<DataGrid*>(widget))
            return grid->finishEntry();
        if (auto* form = qobject_cast<FieldForm*>(widget); form && !form->finishEntry())
            return false;
        // Nobody waits for other rows who closes the window, and those that he has changed must not go.
        if (auto* search = dynamic_cast<SearchRow*>(widget); search && !Silence::isKept())
            search->finishEntry();
    }
    // Also one that stands in a form without being its own, as those of a period do.
    auto* date = qobject_cast<DateBox*>(focus);
    if (auto* choice = qobject_cast<ChoiceBox*>(focus))
        choice->finishEntry();
    const bool isDone = date ? date->finishEntry() : Silence::isKept() || finishPlainBox(focus);
    // What is typed after a command is another entry.
    if (auto* whole = dynamic_cast<WholeBox*>(focus); whole && isDone && !Silence::isKept())
        whole->expectAnother();
    return isDone;
}

void finishSilently(QWidget* window) {
    const Silence silence;
    finishEntry(window);
}

// Long fields give up a third of their room before a window has to scroll. An amount keeps its own.
static void narrowFields(QWidget* window) {
    const int amount = window->fontMetrics().horizontalAdvance("-12345678.00") + 10;
    for (QWidget* field : window->findChildren<QWidget*>()) {
        const bool isChoice = qobject_cast<QComboBox*>(field); // its list is as wide as it needs
        const int width = field->minimumWidth(), least = isChoice ? amount * 2 / 3 : amount;
        if (width > least && width < field->maximumWidth() && (isChoice || qobject_cast<QLineEdit*>(field)))
            field->setMinimumWidth(std::max(least, width * 2 / 3));
    }
}

void fitInto(QWidget* window, const QSize& room) {
    if (window->minimumSizeHint().width() > room.width())
        narrowFields(window);
    const QSize needed = window->minimumSizeHint().expandedTo(window->minimumSize()),
                wanted = window->testAttribute(Qt::WA_Resized) ? window->size() : window->sizeHint();
    QLayout* layout = window->layout();
    if (!layout || needed.boundedTo(room) == needed)
        return;
    QWidget* focus = window->focusWidget();
    auto* scroller = new QScrollArea(window);
    auto* content = new QWidget(scroller);
    content->setLayout(layout); // with all that it holds
    scroller->setFrameShape(QFrame::NoFrame);
    scroller->setWidgetResizable(true);
    scroller->setWidget(content);
    auto* around = new QVBoxLayout(window);
    around->setContentsMargins(0, 0, 0, 0);
    around->addWidget(scroller);
    window->setMinimumSize(0, 0);
    const int bar = window->style()->pixelMetric(QStyle::PM_ScrollBarExtent);
    const QSize bars(needed.height() > room.height() ? bar : 0, needed.width() > room.width() ? bar : 0);
    window->resize((wanted + bars).boundedTo(room));
    if (focus)
        focus->setFocus();
}

void centre(QWidget* window) {
    const QWidget* owner = window->parentWidget();
    const QRect area = owner ? owner->window()->geometry() : window->screen()->availableGeometry();
    const QSize left = area.size() - window->size();
    window->move(area.topLeft() + QPoint(std::max(0, left.width() / 2), std::max(0, left.height() / 2)));
}
