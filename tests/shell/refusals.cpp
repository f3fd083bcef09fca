// Whoever is refused because something is missing stands on it, whole: what he types next is just that. In
// every window that the table of windows offers, and in the dialogs that its buttons open.
#include "core/ui/amountbox.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/look.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "shell/mainform.h"
#include "tests/support/areas.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QFormLayout>
#include <QMdiArea>
#include <QPlainTextEdit>
#include <QTest>
#include <QTimer>
#include <QToolBar>
#include <QVBoxLayout>

namespace {

// Keeps what follows the last bar of a caption and drops bracketed additions, ampersands, colons
// and spaces, so that "登录名称：" on a label and "登录名称" in a message compare as equal.
QString plain(const QString& caption) {
    static const QRegularExpression extra(R"(\(.*\)|[&：:\s])");
    return caption.section('|', -1).remove(extra);
}

// Runs what may open dialogs, and looks into each.
void visit(const std::function<void()>& command, const std::function<void(QDialog&)>& look = {}) {
    // A visit can run inside the look of another one, when a dialog's own save button is pressed.
    // The dialog that was already open then has to survive, or the inner timer would reject the
    // very window under test.
    const QWidget* own = QApplication::activeModalWidget();
    QTimer whileItBlocks;
    // The command may block in a dialog's own event loop, so the looking is done from a timer of
    // zero length, which that loop keeps serving.
    whileItBlocks.callOnTimeout([&] {
        // A popup lies over the dialogs and is closed first; the dialog beneath gets its turn at
        // the next tick.
        if (QWidget* popup = QApplication::activePopupWidget())
            return void(popup->close());
        auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!dialog || dialog == own)
            return;
        if (look && !dialog->inherits("QFileDialog"))
            look(*dialog);
        // Ends the dialog's loop, and only with that does the command return.
        dialog->done(QDialog::Rejected);
    });
    whileItBlocks.start(0);
    command();
    QCoreApplication::processEvents();
}

// Actions of the tool bars come before push buttons, and save() relies on this order when it takes
// the first one. Hidden and disabled commands are left out. The pointers are guarded because
// running one command may destroy the owner of the next.
QList<QPointer<QObject>> commandsOf(const QWidget& window, const QRegularExpression& named) {
    QList<QPointer<QObject>> commands;
    for (const QToolBar* bar : window.findChildren<QToolBar*>())
        for (QAction* action : bar->actions())
            if (action->isEnabled() && action->isVisible() && action->text().contains(named))
                commands << action;
    for (QPushButton* button : window.findChildren<QPushButton*>())
        if (button->isEnabled() && button->isVisible() && button->text().contains(named))
            commands << button;
    return commands;
}

// Whatever isn't a QPushButton is taken for a QAction, which holds for the two kinds that
// commandsOf gathers.
void press(QObject* command) {
    auto* button = qobject_cast<QPushButton*>(command);
    button ? button->click() : static_cast<QAction*>(command)->trigger();
}

// What stands before a box on the screen, or above it.
QString captionOf(const QWidget& window, const QWidget& box) {
    const QRect at(box.mapTo(&window, QPoint()), box.size());
    QString caption;
    // Larger than any score in a window 900 pixels high, where a label above reaches at most about
    // 90000.
    int nearest = 1 << 20;
    for (const QLabel* label : window.findChildren<QLabel*>()) {
        const QPoint is = label->mapTo(&window, label->rect().center());
        const bool isBefore = is.x() < at.left() && is.y() >= at.top() && is.y() <= at.bottom();
        // A label in the same row scores its distance in pixels, one above a hundred times its
        // distance. With one centred 60 pixels to the left (60) and one centred 12 pixels above
        // (1200), the left one wins. Labels below the box, or right of it in its row, come out at
        // zero or less and drop out.
        const int distance = isBefore ? at.left() - is.x() : (at.top() - is.y()) * 100;
        if (label->isVisible() && distance > 0 && distance < nearest) {
            nearest = distance;
            caption = label->text();
        }
    }
    return plain(caption);
}

// Keeps the last refusal in `refusal`, so that save() can compare the places it names with the
// place where the cursor stands. emptyEach() provokes the refusals by clearing one entry after the
// other.
struct Refusals : testing::Test {
    Refusals() {
        registerAreasOnce();
        applyLook(*qApp);
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons buttons) {
            // A box that offers nothing but OK counts as a refusal. Everything else is a question:
            // it gets No and leaves `refusal` as it was, except that a question about leaving gets
            // Yes, so that it can't hold a window open.
            if (buttons != QMessageBox::Ok)
                return text.contains("退出") ? QMessageBox::Yes : QMessageBox::No;
            refusal = text;
            return QMessageBox::Ok;
        };
    }
    // The hook holds `this` and must not outlive the fixture.
    ~Refusals() override { messageBoxHook = nullptr; }

    // The place that takes what is typed next: its caption, and " joined" if that would join what is there.
    static QString placeIn(const QWidget& window) {
        // For a window inside the main form this asks the main form, whose focus may be in quite
        // another part of it; hence the check that follows.
        const QWidget* focus = window.window()->focusWidget();
        if (!focus || !window.isAncestorOf(focus))
            return "none";
        if (const auto* grid = qobject_cast<const DataGrid*>(focus))
            return plain(grid->caption(grid->currentField()));
        const auto* list = qobject_cast<const QComboBox*>(focus);
        const auto* text = list ? list->lineEdit() : qobject_cast<const QLineEdit*>(focus);
        // Text that isn't selected as a whole would stay beside what is typed: "li" with only "i"
        // selected is " joined". An empty box passes, since its selection and its text are both
        // empty, and so does a list that has no line to write in.
        return captionOf(window, *focus) + (text && text->selectedText() != text->text() ? " joined" : "");
    }

    // Names of places that the user sees in the window.
    QStringList namedIn(const QWidget& window) const {
        // Brackets also hold contents, such as a drug's name. Just those that equal a visible
        // label or the title of a shown, editable column are returned.
        static const QRegularExpression bracketed(R"(\[([^\[\]]+)\])");
        QStringList names;
        for (auto found = bracketed.globalMatch(refusal); found.hasNext();) {
            const QString name = plain(found.next().captured(1));
            const auto isCaption = [&](const QLabel* label) {
                return label->isVisible() && plain(label->text()) == name;
            };
            const auto isTitle = [&](const DataGrid* grid) {
                return std::ranges::any_of(grid->columns(), [&](const GridColumn& column) {
                    return column.editable && grid->isShown(column.field) &&
                           plain(grid->caption(column.field)) == name;
                });
            };
            if (std::ranges::any_of(window.findChildren<QLabel*>(), isCaption) ||
                std::ranges::any_of(window.findChildren<DataGrid*>(), isTitle))
                names << name;
        }
        return names;
    }

    // Presses the first command for saving and checks where a refusal leads. Without such a
    // command, after a success that closes the window, or when the message names no visible place,
    // there is nothing to check and `led` doesn't grow.
    void save(QWidget& window) {
        static const QRegularExpression saves("^(保\\s*存|确\\s*定)");
        const QList<QPointer<QObject>> commands = commandsOf(window, saves);
        refusal.clear();
        if (!commands.isEmpty())
            visit([&] { press(commands.first()); });
        const QStringList names = window.isVisible() ? namedIn(window) : QStringList();
        if (names.isEmpty())
            return;
        ++led;
        // The suffix " joined" contains a space, which plain() removes from names. A box whose old
        // text isn't wholly selected therefore fails too, even if it is the right one.
        EXPECT_TRUE(names.contains(placeIn(window))) << qPrintable(refusal + " leads to " + placeIn(window));
    }

    // Each box and cell in turn is emptied, and the record saved from another place.
    void emptyEach(QWidget& window) {
        // Collected before anything is changed, as boxes with an empty column name and grids with
        // one pair for each editable column. Empty boxes and grids without rows have nothing to
        // take away.
        QList<std::pair<QPointer<QWidget>, QString>> places;
        for (auto* box : window.findChildren<QLineEdit*>())
            if (box->isVisible() && !box->isReadOnly() && !box->text().isEmpty())
                places << std::pair(box, QString());
        for (auto* grid : window.findChildren<DataGrid*>())
            for (const GridColumn& column : grid->columns())
                if (grid->isVisible() && column.editable && grid->isShown(column.field) && grid->dataset() &&
                    !grid->dataset()->isEmpty())
                    places << std::pair(grid, column.field);
        for (const auto& [box, column] : places) {
            if (!box || !window.isVisible())
                return;
            auto* grid = qobject_cast<DataGrid*>(box);
            auto* text = qobject_cast<QLineEdit*>(box);
            const QString before = text ? text->text() : grid->dataset()->current().text(column);
            // Empties the place and pastes the text, which brings in Chinese as well as digits.
            // The focus is asked for again at each key, as the one before may have moved it, and
            // visit() clears away any dialog that this raises.
            const auto type = [&](const QString& typed) {
                visit([&] {
                    grid ? grid->focusCell(column) : focusWhole(box);
                    QTest::keyClick(window.window()->focusWidget(), Qt::Key_Delete);
                    QApplication::clipboard()->setText(typed);
                    if (!typed.isEmpty())
                        QTest::keyClick(window.window()->focusWidget(), Qt::Key_V, Qt::ControlModifier);
                    finishEntry(&window);
                });
            };
            type({});
            // Saving from another widget shows that the refusal moves the cursor, and not that it
            // merely stayed.
            const auto other =
                std::ranges::find_if(places, [&](const auto& place) { return place.first != box; });
            if (other != places.end() && other->first)
                other->first->setFocus();
            save(window);
            // Puts the content back, so that only one entry is missing at a time.
            if (box && window.isVisible())
                type(before);
        }
    }

    TestRun run{Database::Engine::Sqlite};
    QString refusal;
    // The number of refusals whose place was checked. Without it the long test would also pass if
    // no message named anything.
    int led = 0;
};

TEST_F(Refusals, LeadToWhatIsMissing) {
    makeDemonstration();
    TFormMain main;
    main.resize(1280, 900);
    main.show();
    QApplication::setActiveWindow(&main);
    static const QRegularExpression begins("^(新增|增加|添加)"), opens("^(修改|编辑|汇总)");
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create && !entry.run)
            continue;
        SCOPED_TRACE(qPrintable(entry.key + " " + entry.caption));
        const auto tryDialog = [&](QDialog& dialog) {
            save(dialog);
            emptyEach(dialog);
        };
        QWidget* window = nullptr;
        // Some entries block in a dialog before openWindow returns; those are tried by tryDialog
        // while `window` is still null.
        visit([&] { window = openWindow(&main, entry); }, tryDialog);
        if (window) {
            if (entry.documents.isEmpty()) {
                for (const QPointer<QObject>& command : commandsOf(*window, opens))
                    visit([&] { press(command); }, tryDialog);
                emptyEach(*window);
            }
            for (const QPointer<QObject>& command : commandsOf(*window, begins))
                visit([&] { press(command); }, tryDialog);
            save(*window);
            window->close();
        }
        main.findChild<QMdiArea*>()->closeAllSubWindows();
        // closeAllSubWindows leaves deletions to the event loop, and processEvents doesn't carry
        // them out here. Unless they are sent, windows of earlier entries would stay alive beside
        // the next one.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    EXPECT_GT(led, 100);
}

// What stands in brackets may also be the content.
TEST_F(Refusals, NameTheirBoxByItsContentToo) {
    // Without the hook a real QMessageBox opens. The timer has to be set before the click, which
    // blocks until the box is accepted.
    messageBoxHook = nullptr;
    QDialog dialog;
    auto* rows = new QFormLayout(&dialog);
    auto *name = new QLineEdit("li"), *remark = new QLineEdit;
    auto* button = new QPushButton("保存");
    rows->addRow("登录名称：", name);
    rows->addRow("备注：", remark);
    rows->addRow(button);
    QObject::connect(button, &QPushButton::clicked, [&] { MsgBox(&dialog, "登录名称[li]已被使用！"); });
    dialog.show();
    remark->setFocus();
    QTimer::singleShot(0, [] { qobject_cast<QMessageBox*>(QApplication::activeModalWidget())->accept(); });
    button->click();
    EXPECT_EQ(dialog.focusWidget(), name);
    EXPECT_EQ(name->selectedText(), "li");
}

// Also of a line, and after a question that was answered with no.
TEST_F(Refusals, NameALineByWhatItShows) {
    Dataset lines(
        {{"YPMC", FieldType::Text, 20}, {"SL", FieldType::Decimal, 8}, {"DJ", FieldType::Decimal, 8}});
    for (const char* drug : {"创可贴", "板蓝根颗粒", "藿香正气水", "布洛芬", "布洛芬"})
        lines.append().set("YPMC", drug);
    // Tells the two lines of 布洛芬 apart: a message with "数量(7)" means this one, while one without a
    // figure fits both and so leads only to the name.
    lines.at(4).set("SL", 7); // of another strength
    QDialog dialog;
    auto* grid = new DataGrid(&lines, {{.field = "YPMC", .caption = "药品名称"},
                                       {.field = "SL", .caption = "数量|(3付)", .editable = true},
                                       {.field = "DJ", .caption = "单价", .editable = true}});
    auto* button = new QPushButton("审核通过");
    (new QVBoxLayout(&dialog))->addWidget(grid);
    dialog.layout()->addWidget(button);
    grid->beginsRow = "YPMC";
    QString question;
    QObject::connect(button, &QPushButton::clicked, [&] { Confirm(&dialog, question); });
    dialog.show();
    // Each text comes with the column expected: the first caption that follows the name, or the
    // name itself if no caption occurs or the line is in doubt. So "单价高于数量" leads to DJ, not to
    // SL.
    for (const auto& [text, cell] :
         {std::pair("[板蓝根颗粒]的退货数量(20)大于可退数量(10)，您确信要继续吗？", "SL"),
          {"[藿香正气水]的单价高于数量，您确信要继续吗？", "DJ"},
          {"[创可贴]还没有售价，您确信要继续吗？", "YPMC"},
          {"[布洛芬]的单价高于数量，您确信要继续吗？", "YPMC"}, // which of the two?
          {"[布洛芬]的数量(7)大于未交数量(5)，您确信要继续吗？", "SL"}}) {
        // Each round begins in the price column, so in four of the five the cursor has to change
        // its column.
        grid->focusCell("DJ");
        question = text;
        button->click();
        EXPECT_TRUE(question.startsWith("[" + lines.current().text("YPMC") + "]")) << text;
        EXPECT_EQ(grid->currentField(), cell);
    }
    EXPECT_EQ(lines.current().number("SL"), 7);
}

} // namespace
