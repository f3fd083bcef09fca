/*
 * Runs a window's commands by the keys stored in GG_KEY_HOT, and lets the user change those keys.
 * HotKeys filters the events of the whole application, picks out key presses within its window,
 * turns them into the stored numbers and looks up the command in keys_. Before most commands it
 * finishes the entry being typed. HotKeyEditor works on rows of its own, so edit() reads keys_
 * again after they were saved.
 */
#include "core/ui/hotkeys.h"

#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>

namespace {

// Pairs a Qt key with its number in the table. Where two Qt keys share a number, the first pair
// decides how it is shown: 13 is read back as Return.
struct KeyNumber {
    int qt;
    int stored;
};
// The account set keeps the numbers that Windows gives its keys. Letters and digits have the same in both.
constexpr KeyNumber keyNumbers[] = {
    {Qt::Key_Backspace, 8},     {Qt::Key_Tab, 9},         {Qt::Key_Return, 13},
    {Qt::Key_Enter, 13},        {Qt::Key_Pause, 19},      {Qt::Key_Escape, 27},
    {Qt::Key_Space, 32},        {Qt::Key_PageUp, 33},     {Qt::Key_PageDown, 34},
    {Qt::Key_End, 35},          {Qt::Key_Home, 36},       {Qt::Key_Left, 37},
    {Qt::Key_Up, 38},           {Qt::Key_Right, 39},      {Qt::Key_Down, 40},
    {Qt::Key_Insert, 45},       {Qt::Key_Delete, 46},     {Qt::Key_Semicolon, 186},
    {Qt::Key_Equal, 187},       {Qt::Key_Comma, 188},     {Qt::Key_Minus, 189},
    {Qt::Key_Period, 190},      {Qt::Key_Slash, 191},     {Qt::Key_QuoteLeft, 192},
    {Qt::Key_BracketLeft, 219}, {Qt::Key_Backslash, 220}, {Qt::Key_BracketRight, 221},
    {Qt::Key_Apostrophe, 222},
};
// Keys of the number pad, which Qt tells from those of the main block by KeypadModifier alone:
// minus is 109 here and 189 there.
constexpr KeyNumber keypadNumbers[] = {
    {Qt::Key_Asterisk, 106}, {Qt::Key_Plus, 107},  {Qt::Key_Minus, 109},
    {Qt::Key_Period, 110},   {Qt::Key_Slash, 111},
};

// Returns 0 for a key without a number, such as Ctrl pressed by itself; callers take that as no
// hot key.
int storedNumber(int key, Qt::KeyboardModifiers modifiers) {
    if (modifiers & Qt::KeypadModifier) {
        // Keypad 5 gives 96 + 5 = 101. Other keypad keys not listed above, such as its Enter, go
        // on to the common table.
        if (key >= Qt::Key_0 && key <= Qt::Key_9)
            return 96 + key - Qt::Key_0;
        for (const KeyNumber& number : keypadNumbers)
            if (number.qt == key)
                return number.stored;
    }
    if ((key >= Qt::Key_0 && key <= Qt::Key_9) || (key >= Qt::Key_A && key <= Qt::Key_Z))
        return key;
    // F1 is 112, so F5 is 116.
    if (key >= Qt::Key_F1 && key <= Qt::Key_F24)
        return 112 + key - Qt::Key_F1;
    for (const KeyNumber& number : keyNumbers)
        if (number.qt == key)
            return number.stored;
    return 0;
}

// Adds up Alt 1, Ctrl 2 and Shift 4, so Ctrl+Shift is 6. Other modifiers are left out, or a key of
// the number pad would never match.
int storedModifiers(Qt::KeyboardModifiers modifiers) {
    return (modifiers & Qt::AltModifier ? 1 : 0) + (modifiers & Qt::ControlModifier ? 2 : 0) +
           (modifiers & Qt::ShiftModifier ? 4 : 0);
}

// The way back from the stored numbers to a text for the user: modifiers 2 and number 116 give
// "Ctrl+F5". Number 0 means no key and gives an empty text.
QString keyText(int modifiers, int number) {
    if (number == 0)
        return {};
    QString text = QString(modifiers & 2 ? "Ctrl+" : "") + (modifiers & 1 ? "Alt+" : "") +
                   (modifiers & 4 ? "Shift+" : "");
    if (number >= 96 && number <= 105)
        return text + "小键盘" + QString::number(number - 96);
    // The Qt codes of these five keys are also their characters, so QChar(key.qt) gives the sign
    // itself.
    for (const KeyNumber& key : keypadNumbers)
        if (key.stored == number)
            return text + "小键盘" + QChar(key.qt);
    // Letters and digits pass through unchanged; the loop below replaces numbers that Qt knows by
    // another code.
    int key = number >= 112 && number <= 135 ? Qt::Key_F1 + number - 112 : number;
    for (const KeyNumber& known : keyNumbers)
        if (known.stored == number) {
            key = known.qt;
            break;
        }
    return text + QKeySequence(key).toString();
}

Dataset commandsOf(const QString& code) {
    Dataset rows;
    rows.open(*FormDM->MainConnection, "GG_KEY_HOT", {}, {}, "MOD_VALUE, KEY_VALUE, XH");
    // RANGE lists window codes separated by commas. Splitting it compares whole codes, so "RKD"
    // doesn't match "RKD2". The filter only hides the other commands, and holderOf() needs them.
    rows.setFilter([code](const RowView& row) { return row.text("RANGE").split(',').contains(code); });
    return rows;
}

class HotKeyEditor : public QDialog {
public:
    HotKeyEditor(QWidget* owner, const QString& code) : QDialog(owner), rows_(commandsOf(code)) {
        setObjectName("EditHotKeys");
        setWindowTitle("热键设置");
        // Exists for display: save() writes the two numbers, not this text.
        rows_.addColumn(
            {.name = "KEY_TEXT", .type = FieldType::Text, .width = 0, .caption = "热键", .defaultValue = {}});
        rows_.sort("XH");
        for (int i = 0; i < rows_.count(); ++i)
            showKey(rows_.at(i));
        if (!rows_.isEmpty())
            rows_.setCurrent(rows_.at(0));

        list_ = new DataGrid(&rows_, {{.field = "XH", .caption = "命令号", .width = 56},
                                      {.field = "MC", .caption = "命令", .width = 200},
                                      {.field = "KEY_TEXT", .caption = "热键", .width = 140}});
        // Sees the keys before the list does, so that a combination is recorded instead of acting
        // on the list.
        list_->installEventFilter(this);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(new QLabel("选中命令，按下新的热键；按 Delete 取消热键。"));
        layout->addWidget(list_);
        layout->addWidget(okAndCancel(this, [this] { save(); }));
        resize(440, 520);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != list_ ||
            (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride))
            return QDialog::eventFilter(watched, event);
        // ShortcutOverride comes before KeyPress. Accepting it makes Qt deliver the key as an
        // ordinary press instead of running a shortcut; the press then sets the key.
        const auto* key = static_cast<QKeyEvent*>(event);
        const int number = storedNumber(key->key(), key->modifiers());
        const int modifiers = storedModifiers(key->modifiers());
        // The keys that move in the list and leave the dialog.
        const bool plain =
            modifiers == 0 && (number == 9 || number == 13 || number == 27 || (number >= 33 && number <= 40));
        // False leaves the event to the list and the dialog. With a modifier even these keys can
        // be assigned, such as Ctrl+Home.
        if (number == 0 || plain)
            return false;
        event->accept();
        if (event->type() == QEvent::KeyPress)
            setKey(number == 46 && modifiers == 0 ? 0 : number, modifiers);
        return true;
    }

private:
    void showKey(const Row& row) {
        row.set("KEY_TEXT", keyText(row.integer("MOD_VALUE"), row.integer("KEY_VALUE")));
    }

    // Gives the current command a key, or none when number is 0. Nothing reaches the database
    // before save().
    void setKey(int number, int modifiers) {
        const Row row = rows_.current();
        if (!row)
            return;
        const QString key = "[" + keyText(modifiers, number) + "]";
        // Shift doesn't count, as it still types: Shift+A is refused, while Shift+F5 and Alt+A are
        // accepted.
        const bool types =
            !(modifiers & 3) && (number < 112 || number > 135); // neither Ctrl, Alt nor F1 to F24
        if (number != 0 && WarnIf(this, types, key + "用于录入，请使用功能键，或与Ctrl、Alt组合的键！"))
            return;
        const QString holder = number == 0 ? QString() : holderOf(number, modifiers);
        if (WarnIf(this, !holder.isEmpty(), key + "已经是[" + holder + "]的热键！"))
            return;
        // No key is stored as null with modifiers 0.
        row.set("KEY_VALUE", number == 0 ? QVariant() : QVariant(number));
        row.set("MOD_VALUE", number == 0 ? 0 : modifiers);
        showKey(row);
    }

    // One command serves many windows, so the key must be free in all of them.
    QString holderOf(int number, int modifiers) const {
        // A command for "RKD,CKD" collides with one for "CKD,XSD", because both work in CKD.
        const RowView current = rows_.current();
        const QStringList windows = current.text("RANGE").split(',', Qt::SkipEmptyParts);
        // Takes a copy with a filter of its own, so the list keeps showing this window's commands.
        // Keys changed in the dialog but not yet saved count as well.
        Dataset all = rows_;
        all.setFilter([&](const RowView& other) {
            const QStringList others = other.text("RANGE").split(',');
            return other.id() != current.id() && other.integer("KEY_VALUE") == number &&
                   other.integer("MOD_VALUE") == modifiers &&
                   std::ranges::any_of(windows,
                                       [&](const QString& window) { return others.contains(window); });
        });
        return all.isEmpty() ? QString() : all.at(0).text("MC");
    }

    void save() {
        const bool saved = attempt(this, "保存失败！", [this] {
            // One transaction for all rows, so that a failure doesn't leave half of the keys
            // changed.
            FormDM->MainConnection->write([this](Transaction& transaction) {
                for (int i = 0; i < rows_.count(); ++i)
                    if (const RowView row = rows_.at(i); row.isChanged())
                        transaction.database().execute(
                            "update GG_KEY_HOT set MOD_VALUE = ?, KEY_VALUE = ? where XH = ? and RANGE = ?",
                            {row.value("MOD_VALUE"), row.value("KEY_VALUE"), row.value("XH"),
                             row.value("RANGE")});
            });
        });
        if (saved)
            accept();
    }

    // The commands of this window, with the keys as edited so far.
    Dataset rows_;
    DataGrid* list_;
};

} // namespace

// Belongs to the window and goes with it; Qt then drops the event filter too. `run` gets the
// number of the command, and `picks` tells which commands run without finishing the entry first.
HotKeys::HotKeys(QWidget* window, const QString& code, std::function<void(int)> run,
                 std::function<bool(int)> picks)
    : QObject(window), window_(window), code_(code), run_(std::move(run)), picks_(std::move(picks)),
      keys_(commandsOf(code)) {
    // On the application, because the key goes to whichever control has the focus, not to the
    // window.
    qApp->installEventFilter(this);
}

void HotKeys::edit() {
    // After a cancel the keys in use stay as they are.
    if (runDialog(HotKeyEditor(window_->window(), code_)))
        keys_ = commandsOf(code_);
}

// Returns 0 when the key has no command. Keys without a number end early and never reach the
// search.
int HotKeys::commandOf(const QKeyEvent& key) const {
    const int number = storedNumber(key.key(), key.modifiers());
    if (number == 0)
        return 0;
    const RowView row = keys_.find({{"KEY_VALUE", number}, {"MOD_VALUE", storedModifiers(key.modifiers())}});
    return row ? row.integer("XH") : 0;
}

// The key's text for a command, empty when the command is unknown or has no key.
QString HotKeys::keyOf(int command) const {
    const RowView row = keys_.find({{"XH", command}});
    return row ? keyText(row.integer("MOD_VALUE"), row.integer("KEY_VALUE")) : QString();
}

bool HotKeys::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
        return false;
    auto* widget = qobject_cast<QWidget*>(watched);
    // isAncestorOf() stops at the border of a window, so keys pressed in a dialog above this one
    // aren't taken.
    if (!widget || (widget != window_ && !window_->isAncestorOf(widget)))
        return false;
    const int command = commandOf(*static_cast<QKeyEvent*>(event));
    if (command == 0)
        return false;
    // Claims the key at ShortcutOverride already, so that no shortcut of Qt takes it; the command
    // itself waits for the KeyPress and so runs once.
    event->accept();
    // If the entry is refused the command doesn't run, since it would work without what was typed.
    // The key is still used up and doesn't reach the control.
    if (event->type() == QEvent::KeyPress && (picks_(command) || finishEntry(window_)))
        attempt(window_, {}, [&] { run_(command); });
    return true;
}
