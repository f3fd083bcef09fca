/*
 * Turns typing, Enter and the choice of a field into calls of changed, while the text keeps the
 * keyboard and the list gets the keys that move up and down. Unless waitsForEnter holds, each
 * change of the text starts a short timer, and report runs when it ends. report notes the text it
 * was run for, by which Enter can tell a new search from a repeated one. Once shown with a list,
 * the row also filters keys around that list and leads typed characters back to the text.
 */
#include "core/ui/searchrow.h"

#include "core/rules/context.h"
#include "core/rules/texts.h"
#include "core/ui/amountbox.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QTreeWidget>

SearchRow::SearchRow(const QStringList& fields, const QString& caption)
    : waitsForEnter([] { return FormDM->ForcePage; }), field_(new QComboBox), text_(new WholeBox),
      row_(new QHBoxLayout(this)) {
    field_->setObjectName("ComboBox_FilterItems");
    field_->setFocusPolicy(Qt::ClickFocus);
    field_->addItems(fields);
    connect(field_, &QComboBox::activated, this, [this] {
        if (newFieldEmptiesText)
            setText({});
        report();
        focusWhole(text_);
    });

    text_->setObjectName("Edit_FilterContent");
    text_->setClearButtonEnabled(true);
    text_->setMaximumWidth(320);
    connect(text_, &QLineEdit::returnPressed, this, [this] {
        // After "abc" was sought and Down pressed, Enter leaves the list alone. With "abcd" in the
        // text, or without an arrow key since the search, it searches.
        if (!isChosen_ || sought_ != text_->text()) // else the list would begin at its first row again
            report();
        text_->selectAll(); // the next scan takes its place
    });
    // Each change starts the 120 ms anew: keys at 0, 80 and 160 ms give one search, at 280 ms.
    typing_.setSingleShot(true);
    typing_.setInterval(120);
    connect(&typing_, &QTimer::timeout, this, &SearchRow::report);
    connect(text_, &QLineEdit::textChanged, this, [this] {
        if (!waitsForEnter())
            typing_.start();
    });

    row_->setContentsMargins(0, 0, 0, 0);
    row_->addWidget(new QLabel(caption));
    row_->addWidget(field_);
    row_->addWidget(text_, 1);
    row_->addStretch();
    setFocusProxy(text_);
    searched();
}

void SearchRow::setFields(const QStringList& fields) {
    // Fires nothing because only activated is connected, which Qt emits for a choice by the user
    // and not for changes by code.
    field_->clear();
    field_->addItems(fields);
}

QString SearchRow::field() const {
    return field_->currentText();
}

QString SearchRow::text() const {
    return withoutFullWidth(text_->text());
}

void SearchRow::setText(const QString& text) {
    text_->setText(text);
    text_->expectAnother();
    sought_ = text_->text();
    // Must come after setText on the box, whose textChanged may just have started the timer; else
    // a search would follow that nobody asked for.
    typing_.stop();
}

void SearchRow::setSearch(const QString& field, const QString& text) {
    field_->setCurrentText(field);
    setText(text);
}

void SearchRow::addWidget(QWidget* widget) {
    // The last item is the stretch from the constructor; the widget goes in front of it and so
    // stays beside the text.
    row_->insertWidget(row_->count() - 1, widget);
}

void SearchRow::searched() {
    typing_.stop();
    text_->setPlaceholderText(waitsForEnter() ? "按回车键查找" : "查找");
}

void SearchRow::finishEntry() {
    // A search that still waits for its pause is made now, so that the command that follows works
    // on what was typed.
    if (typing_.isActive())
        report();
    text_->expectAnother();
}

void SearchRow::report() {
    isChosen_ = false;
    // The state is settled before changed runs, so a callback that sets the text or calls searched
    // isn't overwritten afterwards.
    sought_ = text_->text();
    typing_.stop();
    if (changed)
        attempt(this, {}, changed);
}

void SearchRow::keyPressEvent(QKeyEvent* event) {
    static const QList<int> moves = {Qt::Key_Up, Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown};
    if (!list || !text_->hasFocus() || !moves.contains(event->key()))
        return QWidget::keyPressEvent(event);
    isChosen_ = true;
    QCoreApplication::sendEvent(list, event);
}

void SearchRow::showEvent(QShowEvent* event) {
    if (list) {
        // Being shown repeatedly adds nothing, since Qt keeps a filter object once per watched
        // object. The climb ends below an MDI sub-window, or else with the window itself, so trees
        // in other sub-windows are not touched.
        list->parentWidget()->installEventFilter(this); // which gets the keys that it has no use for
        for (QWidget* above = parentWidget(); above && !above->inherits("QMdiSubWindow");
             above = above->isWindow() ? nullptr : above->parentWidget())
            for (auto* tree : above->findChildren<QTreeWidget*>())
                tree->installEventFilter(this);
    }
    QWidget::showEvent(event);
}

// What is typed on the list, or on a tree or button that was clicked beside it, is the next search.
bool SearchRow::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress)
        return false;
    const bool isBeside =
        qobject_cast<QTreeWidget*>(watched) || qobject_cast<QAbstractButton*>(QApplication::focusWidget());
    // When something else holds the keyboard, such as an entry field under the same parent, its
    // keys are left to it.
    if (!isBeside && !list->hasFocus()) // from the list comes what its cells can't take
        return false;
    if (!isText(*static_cast<QKeyEvent*>(event)))
        return false;
    // The whole text is selected before the key is sent, so the first character replaces the old
    // search instead of being added to it.
    text_->setFocus();
    text_->selectAll();
    QCoreApplication::sendEvent(text_, event);
    return true;
}
