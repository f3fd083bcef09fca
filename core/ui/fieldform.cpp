/*
 * Lays out captioned controls for the current row of a dataset and carries values both ways.
 * Changes of the dataset reach refresh() through the listener methods; typed texts go through
 * store(), reached by leaving a box, by Enter, by a control's own signal or by finishEntry().
 * There the text is read, put to entryRule, written to the row and reported to changed. Two
 * remembered texts in a box, loaded and shown, tell what the user typed from what the row
 * supplied. rows_ turns null when the dataset goes first, so later code has to test it.
 */
#include "core/ui/fieldform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/amountbox.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/forms.h"
#include "core/ui/leaving.h"
#include "core/ui/memobox.h"
#include "core/ui/messages.h"

#include <QAction>
#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QToolButton>

namespace {

// A QPlainTextEdit has no maximum length, so the text is checked after a change and cut at its
// end. setPlainText() emits textChanged again; that nested call finds the text short enough and
// returns. The cursor position is taken beforehand because the new text resets it: with a limit of
// 50, a paste that ends at 60 leaves the cursor at 50.
void limitLength(QPlainTextEdit* memo, int most) {
    QObject::connect(memo, &QPlainTextEdit::textChanged, memo, [memo, most] {
        const QString text = memo->toPlainText();
        if (text.size() <= most)
            return;
        QTextCursor cursor = memo->textCursor();
        const int position = std::min(cursor.position(), most);
        memo->setPlainText(text.left(most));
        cursor.setPosition(position);
        memo->setTextCursor(cursor);
    });
}

void paintLocked(QWidget* control, bool locked) {
    // Starting from the application's palette, not the control's own, lets unlocking restore the
    // usual colours.
    QPalette colours = QApplication::palette(control);
    if (locked) {
        colours.setColor(QPalette::Base, colours.color(QPalette::Window));
        // What can't be changed is still read all day.
        for (const QPalette::ColorRole role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText})
            colours.setColor(QPalette::Disabled, role, colours.color(QPalette::Active, role));
    }
    control->setPalette(colours);
}

} // namespace

void SetEditable(QLineEdit* edit, bool editable) {
    edit->setReadOnly(!editable);
    // Read-only stops typing alone; actions inside the edit could still be clicked.
    for (QAction* action : edit->actions())
        action->setVisible(editable);
    paintLocked(edit, !editable);
}

// A place takes two grid columns, one for the caption and one for the box. boxes_ is filled in the
// order of the form; then the controls made here get the event filter and their first values.
// Without a current row they start out empty and locked.
FieldForm::FieldForm(Dataset* rows, const QList<QList<FieldBox>>& lines, QWidget* parent)
    : QWidget(parent), rows_(rows) {
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(6);
    grid->setVerticalSpacing(3);

    for (int line = 0; line < lines.size(); ++line) {
        int place = 0;
        for (const FieldBox& is : lines[line]) {
            // place stays where it is, so the next box closes the gap.
            if (!maySee(rows_->column(is.field)))
                continue;
            Box box{
                .is = is, .data = rows_->column(is.field), .caption = is.caption, .loaded = {}, .shown = {}};
            if (box.data.name.isEmpty())
                box.data.name = is.field;
            if (box.caption.isEmpty())
                box.caption = box.data.caption;
            box.decimals = is.decimals >= 0 ? is.decimals : FormDM->DecimalsOf(is.field);
            box.control = is.widget ? is.widget : makeControl(box);
            if (!is.widget || !is.name.isEmpty())
                box.control->setObjectName(is.name.isEmpty() ? is.field : is.name);

            const bool isAlone = is.button.isEmpty() && is.nameField.isEmpty();
            QWidget* shown = isAlone ? box.control : withButtonAndName(box);
            if (is.kind != FieldKind::Check) {
                auto* caption = new QLabel(box.caption);
                if (box.caption.contains(u'&'))
                    caption->setBuddy(box.control);
                caption->setAlignment(Qt::AlignRight |
                                      (is.kind == FieldKind::Memo ? Qt::AlignTop : Qt::AlignVCenter));
                if (is.kind == FieldKind::Memo)
                    caption->setContentsMargins(0, 3, 0, 0); // level with the first line
                grid->addWidget(caption, line, 2 * place, is.lines, 1);
                box.places << caption;
            }
            box.places << shown;
            // A box of span 2 at place 1 has its caption in column 2 and covers columns 3 to 5;
            // the next place starts at column 6.
            grid->addWidget(shown, line, 2 * place + 1, is.lines, 2 * is.span - 1);
            // Names need the room that is left; codes, days and numbers don't.
            const int share = is.span > 1 ? 1 : !is.nameField.isEmpty() ? 5 : box.data.width > 50 ? 3 : 2;
            // Lines share the grid's columns, so the largest share asked for wins.
            grid->setColumnStretch(2 * place + 1, std::max(share, grid->columnStretch(2 * place + 1)));
            place += is.span;
            boxes_.push_back(std::move(box));
        }
    }
    for (Box& box : boxes_) {
        if (!box.is.widget)
            box.control->installEventFilter(this);
        if (box.is.lines > 1) // reached after the boxes of all lines that it stands beside
            setTabOrder(boxes_.back().control, box.control);
    }
    rows_->listen(this);
    refresh(true);
}

FieldForm::~FieldForm() {
    // The dataset may have been destroyed before the form.
    if (rows_)
        rows_->unlisten(this);
    // A box that loses the focus with its window has nobody to tell any more.
    for (const Box& box : boxes_)
        if (!box.is.widget)
            box.control->disconnect(this);
}

QWidget* FieldForm::withButtonAndName(Box& box) {
    auto* all = new QWidget;
    auto* row = new QHBoxLayout(all);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(2);
    row->addWidget(box.control, 1);
    if (!box.is.button.isEmpty()) {
        auto* button = new QToolButton;
        button->setText(box.is.buttonText);
        button->setObjectName(box.is.button);
        button->setFocusPolicy(Qt::NoFocus);
        // Captures the field and not the box, which is moved into boxes_ later. The button takes
        // no focus, so a click leaves the cursor where the user is typing.
        connect(button, &QToolButton::clicked, this, [this, field = box.is.field] { pressButton(field); });
        row->addWidget(button);
        box.button = button;
    }
    if (!box.is.nameField.isEmpty()) {
        box.name = new QLineEdit;
        box.name->setObjectName(box.is.nameField);
        box.name->setFocusPolicy(Qt::ClickFocus);
        box.name->setMinimumWidth(16 * fontMetrics().horizontalAdvance('0'));
        SetEditable(box.name, false);
        row->addWidget(box.name, 3);
    }
    return all;
}

QWidget* FieldForm::makeControl(Box& box) {
    const FieldBox& is = box.is;
    // The box is appended to boxes_ right after its control is made, so the present size is its
    // index. A reference would dangle: the box is moved, and the vector may grow.
    const auto commit = [this, index = boxes_.size()] { store(boxes_[index]); };
    const int letter = fontMetrics().horizontalAdvance('0');

    if (is.kind == FieldKind::Check) {
        auto* check = new QCheckBox(box.caption);
        // clicked comes from the user, unlike toggled, so show() can set the check without storing
        // it.
        connect(check, &QCheckBox::clicked, this, commit);
        return check;
    }
    if (is.kind == FieldKind::Combo) {
        auto* combo = new ChoiceBox;
        combo->setEditable(is.freeText);
        if (is.freeText)
            combo->setLineEdit(new WholeBox); // a batch typed after a click would join the one proposed
        // Length and completer belong to the line edit, so they are set after it has been put in.
        if (is.freeText && box.data.width > 0)
            combo->lineEdit()->setMaxLength(box.data.width);
        if (is.freeText && box.data.names.isEmpty()) // only a name on file may be typed by its beginning
            combo->setCompleter(nullptr);
        combo->setChoices(is.list ? is.list() : is.choices);
        combo->setMinimumWidth(is.width > 0 ? is.width : 12 * letter);
        connect(combo, &ChoiceBox::valueChanged, this, commit);
        return combo;
    }
    if (is.kind == FieldKind::Radio) {
        auto* row = new ChoiceRow(is.choices);
        connect(row, &ChoiceRow::valueChanged, this, commit);
        return row;
    }
    if (is.kind == FieldKind::Memo) {
        // Memos and line edits other than a DateBox have no signal connected here: eventFilter()
        // stores them on leaving and on Enter.
        auto* memo = new MemoBox;
        memo->setTabChangesFocus(true);
        memo->setToolTip("Ctrl+Enter 换行");
        memo->setFixedHeight(2 * fontMetrics().height() + 12);
        if (box.data.width > 0)
            limitLength(memo, box.data.width);
        return memo;
    }

    if (box.data.isDate() && is.kind != FieldKind::Time) {
        auto* date = new DateBox;
        connect(date, &DateBox::dateChanged, this, commit);
        return date;
    }
    const bool isNumber = box.data.isNumber() && is.kind != FieldKind::Time;
    // Of what is named beside it, or one that is given or scanned.
    static const QStringList codes = {"BM", "YPBM", "TM", "SCPH"};
    const bool isCode = !is.nameField.isEmpty() || codes.contains(is.field);
    // A day or an identity number that is there leaves no room for another one; a filter is typed anew.
    const bool isFull =
        box.data.type == FieldType::Text && (box.data.width <= 10 || is.field.startsWith("SFZ"));
    auto* edit = isNumber                                         ? new AmountBox
                 : isCode || isFull || is.kind == FieldKind::Time ? new WholeBox
                                                                  : new QLineEdit;
    // A column 2 characters wide still gets room for 6, one of 200 gets 24.
    int characters = std::clamp(box.data.shown > 0 ? box.data.shown : box.data.width, 6, 24);
    if (is.kind == FieldKind::Time) {
        edit->setMaxLength(5);
    } else if (isNumber) {
        edit->setInputMethodHints(Qt::ImhFormattedNumbersOnly);
        edit->setMaxLength(14);
        characters = 10;
    } else if (box.data.width > 0) {
        edit->setMaxLength(box.data.width);
    }
    edit->setMinimumWidth(is.width > 0 ? is.width : characters * letter + 10);
    return edit;
}

// --- showing

void FieldForm::rowChanged(int position) {
    if (rows_->current() && rows_->at(position) == rows_->current())
        refresh(false);
}

void FieldForm::datasetDestroyed() {
    rows_ = nullptr;
}

// A text that is being typed survives changes of other fields.
void FieldForm::refresh(bool otherRow) {
    // A box is shown anew for another row, when its text is untouched, or when its own value
    // changed in the row. With 10 shown and 12 being typed, a new price elsewhere leaves the 12; a
    // new quantity in the row replaces it. Otherwise just the name beside it is renewed. Locks
    // depend on whether there is a current row, so they follow another row.
    for (Box& box : boxes_)
        if (otherRow || textOf(box) == box.shown || rowText(box) != box.loaded)
            show(box);
        else
            showName(box);
    if (otherRow)
        updateLocks();
}

void FieldForm::show(Box& box) {
    if (box.is.widget)
        return;
    const QString text = box.loaded = rowText(box);
    if (auto* edit = qobject_cast<DateBox*>(box.control))
        edit->setDate(readDate(text));
    else if (auto* edit = qobject_cast<QLineEdit*>(box.control)) {
        // Setting the same text again would still move the cursor and drop the undo history.
        if (edit->text() != text)
            edit->setText(text);
        if (!edit->hasFocus())
            edit->setCursorPosition(0);
        else if (dynamic_cast<WholeBox*>(edit))
            edit->selectAll(); // what is typed next takes its place
    } else if (auto* memo = qobject_cast<QPlainTextEdit*>(box.control)) {
        if (memo->toPlainText() != text)
            memo->setPlainText(text);
    } else if (auto* check = qobject_cast<QCheckBox*>(box.control))
        check->setChecked(text == "T");
    else if (auto* row = qobject_cast<ChoiceRow*>(box.control))
        row->setValue(text);
    else if (auto* combo = qobject_cast<ChoiceBox*>(box.control))
        combo->setValue(text);
    // Read back from the control, which may hold the value in another form than the row. Compared
    // with the raw row text, an untouched box could pass for a typed one.
    box.shown = textOf(box);
    showName(box);
}

void FieldForm::showName(Box& box) {
    const RowView row = std::as_const(*rows_).current();
    // For a field such as DWBM the name comes from DWMC in the same row.
    if (auto* combo = qobject_cast<ChoiceBox*>(box.control); combo && box.is.field.endsWith("BM")) {
        const QString name = box.is.field.chopped(2) + "MC"; // also of what isn't on offer to this user
        combo->setName(row && row.has(name) ? row.text(name) : QString());
    }
    if (!box.name)
        return;
    box.name->setText(row && row.has(box.is.nameField) ? row.text(box.is.nameField) : QString());
    box.name->setCursorPosition(0);
}

QString FieldForm::rowText(const Box& box) const {
    const RowView row = std::as_const(*rows_).current();
    if (!row || !row.has(box.is.field))
        return {};
    return box.is.kind == FieldKind::Time ? row.moment(box.is.field).toString("HH:mm")
                                          : shownText(row, box.data, box.decimals);
}

QString FieldForm::textOf(const Box& box) const {
    // Equals the shown text, which show() never sets for such a widget, so store() finds nothing
    // to write.
    if (box.is.widget)
        return {};
    if (const auto* edit = qobject_cast<const QLineEdit*>(box.control))
        return edit->text();
    if (const auto* memo = qobject_cast<const QPlainTextEdit*>(box.control))
        return memo->toPlainText();
    if (const auto* check = qobject_cast<const QCheckBox*>(box.control))
        return check->isChecked() ? "T" : "F";
    if (const auto* row = qobject_cast<const ChoiceRow*>(box.control))
        return row->value();
    // What makeControl() builds besides the kinds tested above is a ChoiceBox; a new kind of
    // control needs its own test before this cast.
    return static_cast<const ChoiceBox*>(box.control)->chosen();
}

// --- what may be changed

void FieldForm::updateLocks() {
    const auto isGiven = [](const QString& right) { return right.isEmpty() || hasOtherRight(right); };
    for (Box& box : boxes_) {
        if (!maySee(box.data)) // any more
            setShown(box.is.field, false);
        if (box.is.widget)
            continue;
        const bool open = (editable_ || stillOpen_.contains(box.is.field)) && rows_ && rows_->current() &&
                          !box.is.readOnly && mayChange(box.data) && isGiven(box.is.changedWith);
        const bool typed = open && !box.is.pickedOnly && isGiven(box.is.typedWith);
        // box.open starts without a value, so the first pass sets the control; later ones touch
        // just what changed.
        if (box.open == std::pair(open, typed))
            continue;
        box.open = {open, typed};
        if (auto* edit = qobject_cast<QLineEdit*>(box.control)) {
            SetEditable(edit, typed);
            edit->setFocusPolicy(typed ? Qt::StrongFocus : Qt::ClickFocus); // Enter and Tab pass over it
        } else {
            // A read-only memo can still be scrolled and copied from, which a disabled one could
            // not.
            if (auto* memo = qobject_cast<QPlainTextEdit*>(box.control))
                memo->setReadOnly(!open);
            else
                box.control->setEnabled(open);
            paintLocked(box.control, !open);
        }
        if (box.button)
            box.button->setEnabled(open);
    }
}

void FieldForm::setEditable(bool editable, const QStringList& stillOpen) {
    stillOpen_ = stillOpen;
    editable_ = editable;
    updateLocks();
}

void FieldForm::setReadOnly(const QString& field, bool readOnly) {
    for (Box& box : boxes_)
        if (box.is.field.compare(field, Qt::CaseInsensitive) == 0)
            box.is.readOnly = readOnly;
    updateLocks();
}

void FieldForm::setShown(const QString& field, bool shown) {
    for (const Box& box : boxes_)
        if (box.is.field.compare(field, Qt::CaseInsensitive) == 0)
            for (QWidget* place : box.places)
                place->setVisible(shown);
}

// Does nothing for a field without a ChoiceBox; a Radio row keeps the choices it was built with.
void FieldForm::setChoices(const QString& field, const QList<Choice>& choices) {
    if (auto* combo = qobject_cast<ChoiceBox*>(box(field)))
        combo->setChoices(choices);
}

void FieldForm::renewLists() {
    for (const Box& box : boxes_)
        if (box.is.list)
            setChoices(box.is.field, box.is.list());
}

// When a day and a time share a field, the first of them in the form is returned. An empty field
// finds nothing, so a box without one can't be reached this way.
QWidget* FieldForm::box(const QString& field) const {
    for (const Box& box : boxes_)
        if (!box.is.field.isEmpty() && box.is.field.compare(field, Qt::CaseInsensitive) == 0)
            return box.control;
    return nullptr;
}

// Lists and buttons show that they have the focus only after Tab, unless they are told.
void FieldForm::frameFocus() {
    window()->setAttribute(Qt::WA_KeyboardFocusChange);
}

void FieldForm::focusBox(const QString& field) {
    QWidget* control = box(field);
    if (!control)
        return;
    frameFocus();
    focusWhole(control);
}

// --- entry

bool FieldForm::finishEntry() {
    // Stops at the first refusal, with the focus sent back there. Boxes before it are stored
    // already; those behind it keep their typed text.
    for (Box& box : boxes_)
        if (!store(box))
            return false;
    return true;
}

QString FieldForm::readBox(const Box& box, const RowView& row, const QString& text) const {
    const QString caption = QString(box.caption).remove("：");
    const bool hasTimeBox = std::any_of(boxes_.begin(), boxes_.end(), [&](const Box& other) {
        return other.is.kind == FieldKind::Time && other.is.field == box.is.field;
    });
    if (!hasTimeBox)
        return readEntry(box.data, box.decimals, caption, text);
    // What is typed into one of both leaves the other as it is.
    QDateTime moment = row.moment(box.is.field);
    // From 2026-03-05 18:30, the day 2026-03-06 gives 2026-03-06 18:30, and the time 830 gives
    // 2026-03-05 08:30. A time without a day takes the business date, a day without a time
    // midnight. An empty time is refused, as readTime() finds no digits.
    if (box.is.kind != FieldKind::Time)
        moment.setDate(readDate(readEntry(box.data, box.decimals, caption, text)));
    else if (const QTime time = readTime(text); time.isValid())
        moment = QDateTime(moment.isValid() ? moment.date() : FormDM->BusinessDate, time);
    else
        throw Failure(QString("[%1]的值[%2]不是合法的时间！").arg(caption, text));
    return bindable(moment).toString();
}

void FieldForm::leave(Box& box) {
    store(box);
    if (auto* edit = qobject_cast<QLineEdit*>(box.control))
        edit->setCursorPosition(0); // a long text shows how it begins
}

// Returns false when the text was refused, and true also when there was nothing to store. Say a
// time box shows 18:30 and 25:00 is typed: shown becomes 25:00, readBox() throws, show() puts
// 18:30 back from the row, the focus returns to the box and the answer is false. A rule that
// answers with nothing takes the same way without a Failure.
bool FieldForm::store(Box& box) {
    if (auto* date = qobject_cast<DateBox*>(box.control)) {
        const QSignalBlocker once(date); // it would come here again
        if (!date->finishEntry())
            return false;
    }
    const QString text = textOf(box);
    if (text == box.shown || !rows_ || !rows_->current())
        return true;
    box.shown = text; // a message takes the focus, and leaving the box must not store it again
    bool accepted = false;
    const Row row = rows_->current();
    attempt(this, {}, [&] {
        const QString read = readBox(box, row, text);
        const EntryResult value = entryRule ? entryRule(row, box.is.field, read) : EntryResult(read);
        if (!value)
            return;
        row.set(box.is.field, *value);
        // Set before changed runs: if that handler throws a Failure, the value is in the row by
        // then and counts as accepted.
        accepted = true;
        if (changed)
            changed(box.is.field);
    });
    // A handler may have destroyed the dataset meanwhile. Showing again replaces the typed text
    // with the stored form, or with the old value.
    if (rows_)
        show(box);
    if (!accepted)
        focusAgain(box.control);
    return accepted;
}

// A disabled button does nothing, also when Alt+Down calls for it. The box's own half-typed text
// is dropped first; otherwise finishing the entry would store or refuse it before the pick.
void FieldForm::pressButton(const QString& field) {
    for (Box& box : boxes_)
        if (box.button && box.button->isEnabled() && box.is.field.compare(field, Qt::CaseInsensitive) == 0) {
            if (box.data.type != FieldType::Memo) // such a text is completed, not replaced
                show(box);
            if (buttonPressed && ::finishEntry(window())) { // what is typed elsewhere counts
                // A locked edit has ClickFocus and is left out; so is a press that came while the
                // focus was outside this form.
                if (isAncestorOf(window()->focusWidget()) && box.control->focusPolicy() == Qt::StrongFocus)
                    focusWhole(box.control); // Enter goes on from here
                attempt(this, {}, [&] { buttonPressed(box.is.field); });
            }
        }
}

// Sees key presses and focus losses of the controls made here. True ends an event, so a handled
// Enter reaches neither the control nor the window: a memo gets no line break and no default
// button is pressed.
bool FieldForm::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::FocusOut)
        return false;
    const auto found =
        std::find_if(boxes_.begin(), boxes_.end(), [&](const Box& box) { return box.control == watched; });
    if (found == boxes_.end())
        return false;
    static QString lost; // typed into a box that takes none; only one has the cursor
    if (event->type() == QEvent::FocusOut) {
        lost.clear();
        // Checks, lists and radio rows store their value by signal instead.
        const bool isTyped = found->is.kind == FieldKind::Memo || qobject_cast<QLineEdit*>(found->control);
        if (isTyped && isLeaving(found->control, *static_cast<QFocusEvent*>(event)))
            leave(*found);
        return false;
    }
    const auto* key = static_cast<QKeyEvent*>(event);
    if (key->key() == Qt::Key_Down && key->modifiers() == Qt::AltModifier && found->button) {
        pressButton(found->is.field);
        return true;
    }
    const bool enter = isEnter(*key);
    const auto* edit = qobject_cast<QLineEdit*>(watched);
    if (isText(*key) &&
        (edit ? edit->isReadOnly() : qobject_cast<QCheckBox*>(watched) || qobject_cast<ChoiceRow*>(watched)))
        lost += key->text();
    // Has to come before the test below, which lets Enter with Ctrl go by.
    if (auto* memo = qobject_cast<QPlainTextEdit*>(watched);
        memo && enter && key->modifiers() == Qt::ControlModifier && !memo->isReadOnly()) {
        memo->insertPlainText("\n");
        return true;
    }
    // Enter on the number pad carries KeypadModifier, which must not count as a modifier here.
    if (!enter || (key->modifiers() & ~Qt::KeypadModifier))
        return false;
    // exchange() empties the text as it is handed over, so a second Enter isn't held up by it.
    if (tellLost(found->control, std::exchange(lost, {})))
        return true;
    if (auto* list = qobject_cast<ChoiceBox*>(found->control); list && tellUnknown(list))
        return true;
    const QWidget* focus = window()->focusWidget();
    frameFocus();
    // Handlers run by store() may move the focus themselves. It then differs from the one noted
    // before, and goOn() must not move it further.
    if (!store(*found) || window()->focusWidget() != focus)
        return true;
    goOn(this);
    return true;
}
