// What somebody types next, wherever a command of any window has left the cursor: it takes the place of what
// the box holds, or he is told that nothing took it.
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "documents/documentform.h"
#include "shell/mainform.h"
#include "tests/shell/program.h"
#include "tests/support/areas.h"
#include "tests/support/run.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAction>
#include <QLineEdit>
#include <QMdiArea>
#include <QPlainTextEdit>
#include <QToolBar>

namespace {

// Where there is nothing to enter.
const QRegularExpression withoutEntry("TFormChart|TFormShowPicture");

// Trees and plain lists look for what is typed, and long texts are continued.
bool takesLetters(const QWidget& widget) {
    return qobject_cast<const QAbstractItemView*>(&widget) || qobject_cast<const QPlainTextEdit*>(&widget);
}

// Runs a command, types "87" wherever the cursor is left, and notes in `faults` what went wrong
// instead of stopping. The hooks do the same in the dialogs that a command opens.
struct TypedNext : testing::Test {
    TypedNext() {
        registerAreasOnce();
        // Built here and not as a plain member, because the areas have to be registered first. The
        // lines below already use its FormDM.
        run.emplace(Database::Engine::Sqlite);
        // In the first days of a month nearly all documents are booked, and none of those can be corrected.
        FormDM->MainConnection->stopClock({QDate(2026, 12, 20), QTime(12, 0)});
        makeDemonstration();
        // Agrees to everything, so that commands run through to their end. The texts are kept
        // because type() accepts keys that went nowhere if a message said so.
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons buttons) {
            said << text;
            return buttons & QMessageBox::Yes ? QMessageBox::Yes : QMessageBox::Ok;
        };
        inputValueHook = [](const QString&, const QString&) { return std::nullopt; };
        // A dialog is tried once for each command that opens it. The same dialog after another
        // command is a new step, as the cursor may stand elsewhere.
        dialogHook = [this](QDialog& dialog) {
            const QString step = during + " > " + dialog.objectName();
            if (!seen.contains(step) && !step.contains(withoutEntry))
                type(dialog, step);
            seen << step;
        };
        // Gets a blocked command going again. A popup comes before the dialog under it; dialogs
        // are rejected, anything else is closed.
        whileItBlocks.callOnTimeout([] {
            QWidget* opened = QApplication::activePopupWidget();
            opened = opened ? opened : QApplication::activeModalWidget();
            auto* dialog = qobject_cast<QDialog*>(opened);
            dialog ? dialog->done(QDialog::Rejected) : opened ? void(opened->close()) : void();
        });
    }
    ~TypedNext() override {
        messageBoxHook = nullptr;
        inputValueHook = nullptr;
        dialogHook = nullptr;
    }

    void type(QWidget& window, const QString& step) {
        if (!window.isActiveWindow())
            QApplication::setActiveWindow(&window);
        QCoreApplication::processEvents();
        // Asked anew each time, since a key may move the focus, for instance into the editor of a
        // cell.
        const auto at = [&] { return window.focusWidget() ? window.focusWidget() : &window; };
        const QString place = at()->objectName();
        const auto* list = qobject_cast<const ChoiceBox*>(at());
        const QString chosen = list ? list->chosen() : QString();
        said.clear();
        for (const char key : {'8', '7'})
            QTest::keyClick(at(), key);
        QWidget* focus = at();
        const auto* open = qobject_cast<QComboBox*>(focus);
        if (auto* box = open ? open->lineEdit() : qobject_cast<QLineEdit*>(focus);
            box && !box->isReadOnly()) {
            // A box that held "12" must now hold "87"; "1287" means that its content wasn't
            // selected.
            if (box->text() != "87")
                faults << step + ": joins " + box->text();
            // The editor of a grid's cell lies two levels below the grid. Escape drops the entry
            // there, while an ordinary box is undone and selected again, so that the next step
            // finds it as it was.
            if (qobject_cast<DataGrid*>(focus->parentWidget()->parentWidget()))
                return QTest::keyClick(focus, Qt::Key_Escape);
            box->undo();
            box->selectAll();
        } else if (!takesLetters(*focus) && (!list || list->chosen() == chosen)) {
            QTest::keyClick(focus, Qt::Key_Return);
            if (said.isEmpty())
                faults << step + ": lost at " + place + " " + focus->metaObject()->className();
        }
    }

    void press(const std::function<void()>& command, const QString& step) {
        // Set before the command runs, because dialogHook builds its step from it. The timer runs
        // only during the command, so it can't close what type() opens later.
        during = step;
        whileItBlocks.start(1);
        command();
        QCoreApplication::processEvents();
        whileItBlocks.stop();
    }

    void expectNotOnNumber(QWidget& window, const QString& step) {
        if (window.focusWidget() && window.focusWidget()->objectName() == "Edit_ID")
            faults << step + ": begins with the number";
    }

    // From a new one on, and from the audit of a stored one back to its correction, and to its end.
    void tryDocument(TFormMain& main, DocumentForm& form, const QString& key) {
        // A reference, so the conditions below see the state after each command.
        const Document& document = form.document();
        press([&] { form.startNew(); }, key + " 新增");
        expectNotOnNumber(main, during);
        type(main, during);
        press([&] { form.startNew(); }, key);
        const Dataset found = FormDM->MainConnection->select("select ID from " + document.header.table() +
                                                             " where SH = 'T' order by ID desc limit 20");
        // The blank document from startNew is itself open and not audited, so `i == 0` forces at
        // least one stored one to be shown. After that it goes on until one can be corrected,
        // through 20 at most.
        for (int i = 0; i < found.count() && (!document.isOpen() || document.isAudited() || i == 0); ++i)
            press(
                [&] {
                    form.showDocument(found.at(i).text("ID"));
                    form.pressUnaudit();
                },
                key + " 取消审核");
        if (!document.isOpen() || document.isAudited())
            return;
        ++corrected;
        expectNotOnNumber(main, during);
        type(main, during);
        // Deleting comes last, as it takes away the document that the others work on. A form that
        // lacks one of these names does nothing, and the typing is checked all the same.
        for (const char* command : {"tbSave", "btOK", "btNotOK", "tbDelete"}) {
            press(
                [&] {
                    if (auto* action = form.findChild<QAction*>(command))
                        action->trigger();
                    else if (auto* button = form.findChild<QAbstractButton*>(command))
                        button->click();
                },
                key + " " + command);
            type(main, during);
        }
    }

    void tryCommands(TFormMain& main, QWidget& window, const QString& key) {
        // Leaves out what would end the window, print or deal with files, and by the empty pattern
        // also actions without a text, such as separators.
        static const QRegularExpression spared("退\\s*出|打\\s*印|格式|导出|导入|表栏|热键|^$");
        for (const auto* bar : window.findChildren<QToolBar*>())
            for (QAction* command : bar->actions())
                if (command->isVisible() && command->isEnabled() && !command->text().contains(spared)) {
                    press([&] { command->trigger(); }, key + " " + command->text());
                    type(main, during);
                }
    }

    std::optional<TestRun> run;
    QStringList said, seen, faults;
    QString during;
    QTimer whileItBlocks;
    int corrected = 0;
};

TEST_F(TypedNext, TakesThePlaceOfWhatWasThereOrIsRefusedAloud) {
    TFormMain main;
    main.resize(1280, 900);
    main.show();
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create || entry.till || entry.key.startsWith("TEST_")) // of other tests
            continue;
        QWidget* window = nullptr;
        press([&] { window = openWindow(&main, entry); }, entry.key);
        if (!window)
            continue;
        type(main, entry.key);
        if (auto* form = dynamic_cast<DocumentForm*>(window))
            tryDocument(main, *form, entry.key);
        else
            tryCommands(main, *window, entry.key);
        main.findChild<QMdiArea*>()->closeAllSubWindows();
        // Carries out the deletions that closing has only scheduled, so that each entry starts
        // without the windows of the last.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // Compared as one text, so a failure lists all the faults of all windows at once.
    EXPECT_EQ(faults.join('\n').toStdString(), "");
    // Guards against a run in which hardly any stored document could be reopened and the
    // corrections went untested.
    EXPECT_GE(corrected, 20);
}

} // namespace
