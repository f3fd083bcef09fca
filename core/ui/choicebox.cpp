#include "core/ui/choicebox.h"

#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/messages.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QBoxLayout>
#include <QKeyEvent>
#include <QRadioButton>
#include <QStylePainter>

namespace {

constexpr int longestSearch = 2000; // milliseconds for the next key of a code

class EventFilter : public QObject {
public:
    EventFilter(QObject* parent, QEvent::Type type, std::function<bool(const QEvent&)> takes)
        : QObject(parent), type_(type), takes_(std::move(takes)) {}
    bool eventFilter(QObject*, QEvent* event) override { return event->type() == type_ && takes_(*event); }

private:
    const QEvent::Type type_;
    const std::function<bool(const QEvent&)> takes_;
};

} // namespace

ChoiceBox::ChoiceBox(QWidget* parent) : QComboBox(parent) {
    setInsertPolicy(NoInsert);
    setMaxVisibleItems(20);
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(4);
    const auto found = std::make_shared<int>(-1); // by what was typed last into the open list
    view()->installEventFilter(new EventFilter(this, QEvent::KeyPress, [this, found](const QEvent& event) {
        const auto& key = static_cast<const QKeyEvent&>(event);
        if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) { // takes what is marked, as Enter does
            *found = view()->currentIndex().row();
            hidePopup();
            // And goes on, once it is taken.
            QCoreApplication::postEvent(this, new QKeyEvent(key.type(), key.key(), key.modifiers()));
            return true;
        }
        if (key.modifiers() & Qt::AltModifier || key.key() == Qt::Key_Alt || key.key() == Qt::Key_Shift ||
            key.key() == Qt::Key_Control)
            return false;
        *found = -1;
        const int shown = currentIndex();
        if (!search(key))
            return false;
        view()->setCurrentIndex(model()->index(currentIndex(), modelColumn()));
        *found = currentIndex();
        setCurrentIndex(shown); // until the user takes what he has found
        return true;
    }));
    // A click elsewhere takes it, too; one on another entry comes first.
    view()->window()->installEventFilter(new EventFilter(this, QEvent::Hide, [this, found](const QEvent&) {
        sinceTyped_.invalidate(); // the next key begins a code
        const auto take = [this, found] {
            if (const int typed = std::exchange(*found, -1); typed >= 0) {
                setCurrentIndex(typed);
                finishEntry();
            }
        };
        // Posted, it comes before that click does, which is sent again.
        QMetaObject::invokeMethod(this, take, Qt::QueuedConnection);
        return false;
    }));
    connect(this, &QComboBox::activated, this, [this, found] {
        *found = -1;
        typed_.clear(); // he has chosen otherwise since
        if (!typing_)
            finishEntry();
    });
}

void ChoiceBox::setChoices(const QList<Choice>& choices) {
    clear();
    int widest = 0;
    for (const Choice& choice : choices) {
        addItem(choice.text, choice.value);
        widest = std::max(widest, fontMetrics().horizontalAdvance(choice.text));
    }
    view()->setMinimumWidth(std::min(widest + 40, 500));
    setValue(value_);
}

void ChoiceBox::setValue(const QString& value) {
    value_ = value;
    setCurrentIndex(findData(value, Qt::UserRole, Qt::MatchFixedString));
    if (isEditable() && currentIndex() < 0)
        setEditText(value);
}

// Qt's own text for an empty choice would choose the first one when it is taken away.
void ChoiceBox::setName(const QString& name) {
    name_ = name;
    update();
}

QString ChoiceBox::chosen() const {
    if (!isEditable())
        return currentIndex() < 0 ? value_ : currentData().toString();
    QString text = currentText();
    // The rest was proposed; but a name that is on file stays, also where a longer one begins like it.
    if (const QLineEdit* edit = lineEdit(); edit->selectionStart() > 0 && edit->selectionEnd() == text.size())
        if (const QString typed = text.left(edit->selectionStart());
            findText(typed, Qt::MatchFixedString) >= 0)
            text = typed;
    int index = findText(text, Qt::MatchFixedString);
    if (index < 0)
        index = findData(text, Qt::UserRole, Qt::MatchFixedString);
    return index < 0 ? text : itemData(index).toString();
}

QString ChoiceBox::unknown() const {
    return sinceTyped_.isValid() && findText(typed_, Qt::MatchStartsWith) < 0 ? typed_ : QString();
}

bool tellUnknown(ChoiceBox* list) {
    const QString typed = list->unknown();
    if (!typed.isEmpty())
        list->finishEntry(); // the next key begins anew
    return WarnIf(list, !typed.isEmpty(), "没有" + quoted(list, typed) + "这一项！");
}

void ChoiceBox::finishEntry() {
    sinceTyped_.invalidate();
    const QString now = chosen();
    if (now == value_)
        return;
    setValue(now);
    emit valueChanged();
}

void ChoiceBox::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab)
        return event->ignore(); // comes here with Ctrl alone, which turns the pages around the box
    const bool enter = isEnter(*event);
    if (enter && tellUnknown(this))
        return;
    if (enter)
        finishEntry();
    if (search(*event))
        return;
    typing_ = true;
    QComboBox::keyPressEvent(event);
    typing_ = false;
    if (enter)
        event->ignore(); // the window moves on to the next box
}

// Qt goes on from the next entry: "01" typed over 01 would choose 0101.
bool ChoiceBox::search(const QKeyEvent& event) {
    const QString text = event.text();
    const bool erases = event.key() == Qt::Key_Backspace;
    if (isEditable() || (!erases && (text.isEmpty() || !text[0].isLetterOrNumber())))
        return false;
    if (!sinceTyped_.isValid() || sinceTyped_.elapsed() >= longestSearch)
        typed_.clear();
    typed_ = erases ? typed_.chopped(std::min<qsizetype>(1, typed_.size())) : typed_ + text;
    sinceTyped_.start();
    const int found = typed_.isEmpty() ? -1 : int(findText(typed_, Qt::MatchStartsWith));
    // What fitted until the last key isn't what is meant.
    setCurrentIndex(found >= 0 ? found : findData(value_, Qt::UserRole, Qt::MatchFixedString));
    return true;
}

void ChoiceBox::focusOutEvent(QFocusEvent* event) {
    if (isEditable() && isLeaving(this, *event))
        finishEntry(); // Qt takes away the selection, which tells what was only proposed
    QComboBox::focusOutEvent(event);
    if (isLeaving(this, *event))
        finishEntry();
}

// A wheel that turns over a form must scroll it, not change a document.
void ChoiceBox::wheelEvent(QWheelEvent* event) {
    event->ignore();
}

void ChoiceBox::paintEvent(QPaintEvent* event) {
    if (isEditable())
        return QComboBox::paintEvent(event);
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    // Lists indent their names by level; the closed box has no use for that.
    option.currentText = (currentIndex() < 0 ? value_ + ' ' + name_ : currentText()).simplified();
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}

ChoiceRow::ChoiceRow(const QList<Choice>& choices, Qt::Orientation orientation) {
    auto* row = new QBoxLayout(
        orientation == Qt::Horizontal ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom, this);
    row->setContentsMargins(0, 0, 0, 0);
    for (const Choice& choice : choices) {
        auto* button = new QRadioButton(choice.text);
        connect(button, &QRadioButton::clicked, this, &ChoiceRow::valueChanged);
        row->addWidget(button);
        buttons_.append({choice.value, button});
    }
    setValue(choices.value(0).value);
    row->addStretch();
}

QString ChoiceRow::value() const {
    for (const auto& [value, button] : buttons_)
        if (button->isChecked())
            return value;
    return {};
}

void ChoiceRow::setValue(const QString& wanted) {
    for (const auto& [value, button] : buttons_)
        if (value == wanted) {
            button->setChecked(true);
            setFocusProxy(button);
        }
}
