// Every entry of the table of windows, opened from the main window in the demonstration pharmacy.
#include "core/rules/documentkinds.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/look.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "demonstration/demonstration.h"
#include "exchange/insurance/insurance.h"
#include "gsp/frames/qualitylist.h"
#include "reportframe/reportform.h"
#include "shell/mainform.h"
#include "tests/shell/marks.h"
#include "tests/shell/program.h"
#include "tests/support/areas.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QAbstractButton>
#include <QClipboard>
#include <QLineEdit>
#include <QMdiArea>
#include <QMenu>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolBar>
#include <QToolButton>
#include <QTreeWidget>

namespace {

using Preparation = std::function<void(QWidget& window)>;

// Field and value are captured by copy, because the preparation runs long after this call has
// returned. The cast to a reference throws when the window is no report, so a wrong entry in the
// table is noticed.
Preparation asking(const QString& field, const QString& value) {
    return [=](QWidget& window) { dynamic_cast<ReportForm&>(window).ask(field, value); };
}

// Finds the account at any depth of the tree by the start of its text. Without a match value(0) is
// null, and no account is chosen.
void chooseCash(QWidget& window) {
    auto& accounts = find<QTreeWidget>(window, "tv_km");
    accounts.setCurrentItem(accounts.findItems("1001", Qt::MatchStartsWith | Qt::MatchRecursive).value(0));
}

// What some windows must be told before they look for anything, by their keys.
const QHash<QString, Preparation> preparations = {
    {"KC_TZ", asking("YPBM", "01020002")},
    {"XS_LXB", asking("YPBM", "01020002")},
    {"XS_GHSXSFX", asking("GHSBM", "10001")},
    {"GSP_JgmQuery", asking("CODE", "81990010100000000001")},
    {"GSP_YGJKDA", [](QWidget& window) { type(window, "Edit1", "黄丽"); }},
    {"ZW_ZZ", chooseCash},
    {"ZW_MXZ", chooseCash},
};

// The insurance's lists come from its own records.
void connectInsurance() {
    installStandins();
    FormDM->DefaultIni.set("Public", "InterfaceType", "银海");
    FormDM->LoadOptions();
    // Dated with the business day, so that it falls into the year up to that day, which is the
    // first period searched for rows.
    writeFile(FormDM->DataFolder + "/settled.txt",
              "10 7 " + FormDM->BusinessDate.toString(Qt::ISODate).toLatin1() + " 09:00:00\n");
}

// Gives the window this period, or its last day, and presses "汇总". False when it asks for no date.
bool search(QWidget& window, const Period& period) {
    const auto* from = window.findChild<DateBox*>("PeriodFrom");
    auto* day = window.findChild<DateBox*>("DateTimePicker1");
    // A window with a period takes both ends, one with a single date only the last day. The
    // commands are triggered in either case; the result tells only whether there was a date to
    // set.
    if (from)
        dynamic_cast<PeriodBar&>(*from->parentWidget()).setPeriod(period);
    else if (day)
        day->setDate(period.to);
    for (QAction* command : window.findChildren<QAction*>())
        if (command->text().startsWith("汇总["))
            command->trigger();
    return from || day;
}

Period yearUpTo(const QDate& day) {
    return {QDate(day.year(), 1, 1), day};
}

// The tab behind each cell keeps neighbours apart: "1" and "23" differ from "12" and "3". The grid
// must have a dataset.
QString cellsOf(const DataGrid& grid) {
    QString cells;
    for (int row = 0; row < grid.dataset()->count(); ++row)
        for (const GridColumn& column : grid.columns())
            cells += grid.cellText(row, column.field) + '\t';
    return cells;
}

// Totals and headings are there for any period, so the rows must differ from those of a year without
// business.
bool findsRows(QWidget& window, const DataGrid& grid) {
    // A window without a date can't be shown an empty year, so any row counts there.
    if (!search(window, yearUpTo(QDate(2001, 12, 31))))
        return !grid.dataset()->isEmpty();
    const QString ofNoBusiness = cellsOf(grid);
    const QDate today = FormDM->BusinessDate;
    // The last of the three is the end of the previous year: 1 March 2026 is day 60, and 60 days
    // earlier is 31 December 2025. The window is left at the first period with rows, and the
    // checks that follow see it like that.
    for (const QDate& end : {today, today.addDays(-1), today.addDays(-today.dayOfYear())})
        if (search(window, yearUpTo(end)); cellsOf(grid) != ofNoBusiness)
            return true;
    return false;
}

// Null for windows of other sorts, which callers take as the sign that no rows can be demanded of
// them.
const DataGrid* gridOfReportOrRegister(const QWidget& window) {
    if (const auto* report = qobject_cast<const ReportForm*>(&window))
        return report->grid();
    const auto* list = dynamic_cast<const QualityList*>(&window);
    return list ? list->grid() : nullptr;
}

void expectWholeTitles(const QWidget& window) {
    for (const DataGrid* grid : window.findChildren<DataGrid*>())
        for (const GridColumn& column : grid->columns()) {
            // Headings in groups are written "group|title"; only the part behind the last bar has
            // to fit into the column itself.
            const QString title = column.caption.section('|', -1);
            EXPECT_GE(column.width, grid->fontMetrics().horizontalAdvance(title) + 4) << qPrintable(title);
        }
}

// Who types or scans at once, and then once more, means it.
void expectScansInSearch(const QWidget& window) {
    auto* search = window.findChild<QLineEdit*>("Edit_FilterContent");
    if (!search)
        return;
    // The keys go to whatever has the focus, not to the field, so the test fails if the window
    // doesn't begin there. The second code must replace the first without being deleted by hand.
    // The empty one clears the filter, so that later checks see the whole list.
    for (const char* code : {"6990303000026", "01020004", ""}) {
        if (!*code)
            search->clear();
        for (const char* key = code; *key; ++key)
            QTest::keyClick(window.window()->focusWidget(), *key);
        EXPECT_EQ(search->text(), code);
        QTest::keyClick(*code ? window.window()->focusWidget() : search, Qt::Key_Return);
    }
}

void expectDistinctAltKeys(const QWidget& window) {
    QHash<QKeySequence, QString> taken;
    for (const QAbstractButton* button : window.findChildren<QAbstractButton*>()) {
        const auto* tool = qobject_cast<const QToolButton*>(button);
        // A tool button shows the text of its action, which is where its key is written.
        const QString text = tool && tool->defaultAction() ? tool->defaultAction()->text() : button->text();
        const QKeySequence key = QKeySequence::mnemonic(text);
        // Hidden buttons and those in other windows can't be reached by the same key press, so
        // they may share one.
        if (key.isEmpty() || !button->isVisibleTo(&window) || button->window() != window.window())
            continue;
        EXPECT_FALSE(taken.contains(key)) << qPrintable(taken[key] + " and " + text + " share a key");
        taken[key] = text;
    }
}

// Enter leads through all that can be entered before it reaches the button that stores it.
void expectSavingBehindEntries(const QWidget& dialog) {
    const QWidget* next = dialog.findChild<QAbstractButton*>("btSave");
    // The focus chain is a ring that comes back to the dialog, so what is met between the button
    // and the dialog lies behind the button. A dialog without btSave is passed over, as `next` is
    // null from the start.
    while (next && (next = next->nextInFocusChain()) != &dialog)
        if (next->isVisible() &&
            (qobject_cast<const DataGrid*>(next) || qobject_cast<const QLineEdit*>(next)))
            ADD_FAILURE() << qPrintable(dialog.objectName() + " " + next->objectName());
}

void expectDistinctLetters(const QMenu& menu) {
    QSet<QKeySequence> taken;
    for (const QAction* entry : menu.actions()) {
        const QKeySequence key = QKeySequence::mnemonic(entry->text());
        // Every entry needs a letter of its own; only separators may go without.
        EXPECT_TRUE(entry->isSeparator() || (!key.isEmpty() && !taken.contains(key)))
            << qPrintable(menu.title() + " " + entry->text());
        taken << key;
    }
}

// Looks at what the entry opens, be it a tab or a dialog, and closes it. False when nothing opens.
bool visit(TFormMain& main, const WindowEntry& entry, const std::function<void(QWidget&)>& look) {
    bool opened = false;
    const auto see = [&](QWidget* window) {
        if (!window)
            return;
        // Marked as opened before it is looked at, so `look` runs for one window per visit.
        // Whatever else turns up is only closed.
        if (!std::exchange(opened, true)) {
            QCoreApplication::processEvents();
            look(*window);
        }
        window->close();
    };
    // A dialog may keep openWindow() from returning until it is closed. The timer still runs in
    // the dialog's own event loop and looks at it from there.
    QTimer whileItBlocks;
    whileItBlocks.callOnTimeout([&] { see(QApplication::activeModalWidget()); });
    whileItBlocks.start(1);
    QWidget* tab = openWindow(&main, entry);
    whileItBlocks.stop();
    // Reached by tabs, and by dialogs that are still open although the call has returned.
    see(tab ? tab : QApplication::activeModalWidget());
    main.findChild<QMdiArea*>()->closeAllSubWindows();
    // Deferred deletions aren't carried out by processing events at this depth, so they are sent
    // explicitly. Otherwise closed windows would pile up and still be found while the next entry
    // is visited.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return opened;
}

void showNewestDocument(QWidget& window, const WindowEntry& entry) {
    auto* holder = dynamic_cast<DocumentHolder*>(&window);
    // The first of the names divided by commas. Entries whose first name is no head table are left
    // as they opened.
    const QString table = entry.documents.section(',', 0, 0);
    if (holder && table.endsWith("_ZB"))
        holder->showDocument(FormDM->MainConnection->value("select max(ID) from " + table).toString());
}

// But those that leave, reach a printer or another program, or take away what later windows need.
void pressButtons(QWidget& window, const std::function<void(QWidget&)>& look) {
    // "取消" is spared only as the whole text, so "取消审核" is pressed like any other command.
    static const QRegularExpression spared("退\\s*出|^取消$|确定|关闭|打\\s*印|阅览|停用|新增");
    // The window being tested may be a modal dialog itself and must not be closed as something
    // that a button opened.
    const QWidget* ownDialog = QApplication::activeModalWidget();
    const auto closeWhatOpened = [ownDialog, &look] {
        // A popup lies above any dialog, so it is taken first; the dialog below comes with the
        // next tick.
        QWidget* opened = QApplication::activePopupWidget();
        opened = opened ? opened : QApplication::activeModalWidget();
        if (!opened || opened == ownDialog)
            return;
        look(*opened);
        auto* dialog = qobject_cast<QDialog*>(opened);
        dialog ? dialog->done(QDialog::Rejected) : void(opened->close());
    };
    // click() doesn't return while a dialog blocks, so the timer has to look at the dialog and
    // dismiss it. What opens without blocking is caught by the call after the click.
    QTimer whileItBlocks;
    whileItBlocks.callOnTimeout(closeWhatOpened);
    whileItBlocks.start(1);
    const QList<QAbstractButton*> all = window.findChildren<QAbstractButton*>();
    // A click may rebuild parts of the window and delete buttons further down the list. The
    // guarded pointers become null then and are skipped.
    for (const QPointer<QAbstractButton>& button : QList<QPointer<QAbstractButton>>(all.begin(), all.end())) {
        // Checkable buttons choose a view and don't act; searchInAllWays() clicks those.
        if (!button || !button->isVisible() || button->isCheckable() || button->text().contains(spared))
            continue;
        SCOPED_TRACE(qPrintable(button->text()));
        button->click();
        QCoreApplication::processEvents();
        closeWhatOpened();
    }
}

// A list may be summed up otherwise, or have other columns then.
void searchInAllWays(QWidget& window, const std::function<void(QWidget&)>& look) {
    if (!gridOfReportOrRegister(window))
        return;
    const auto lookAgain = [&] {
        search(window, yearUpTo(FormDM->BusinessDate));
        look(window);
    };
    // Ten choices at most are tried for each list, counting down: with 25 entries from 9 to 0,
    // with 3 from 2 to 0. Each list thus ends on its first choice before the next one is tried.
    // Visibility is asked every time, because a choice may hide the list.
    for (auto* list : window.findChildren<ChoiceBox*>())
        for (int choice = std::min(list->count(), 10) - 1; choice >= 0 && list->isVisible(); --choice) {
            list->setCurrentIndex(choice); // the last one is "全部" in most of them
            list->finishEntry();
            lookAgain();
        }
    for (auto* button : window.findChildren<QAbstractButton*>())
        if (button->isCheckable() && button->isVisible() && !qobject_cast<QToolButton*>(button)) {
            // Each one is clicked once and stays as the click left it, so later ones are tried
            // together with those before.
            button->click();
            lookAgain();
        }
}

// As when nothing was copied since the computer started.
void pasteNothing(const QWidget& window) {
    // The clipboard takes ownership of the empty data.
    QApplication::clipboard()->setMimeData(new QMimeData);
    for (auto* text : window.findChildren<QPlainTextEdit*>())
        text->paste();
}

// Runs without anybody at the screen: the hook answers each message box itself. Boxes that offer
// only OK are kept as complaints for the tests to judge. Questions about leaving get a yes, so
// that windows close, and all others a no, so that nothing is confirmed by accident.
struct EveryWindow : RunOnBothDatabases {
    EveryWindow() {
        registerAreasOnce();
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons buttons) {
            if (buttons == QMessageBox::Ok)
                complaints << text;
            return text.contains("退出") ? QMessageBox::Yes : QMessageBox::No;
        };
    }
    ~EveryWindow() override {
        // The insurance is closed while the hook is still in place. The hook refers to this
        // fixture and has to be gone before the fixture is.
        CloseInsurance();
        messageBoxHook = nullptr;
    }

    QStringList complaints;
};
INSTANTIATE_ON_BOTH(EveryWindow);

// Visits the table twice with the same main window. First every window must open, find rows and
// keep to the rules for keys and widths without complaint; then an employee without any menu right
// must be refused by each entry.
TEST_P(EveryWindow, OpensAndFindsRowsButNotWithoutItsRight) {
    makeDemonstration();
    connectInsurance();
    applyLook(*qApp); // with its font and spacing
    TFormMain main;
    main.resize(1024, 768);
    main.show();
    for (const QMenu* menu : main.findChildren<QMenu*>())
        expectDistinctLetters(*menu);
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create && !entry.run) // a menu of the launcher
            continue;
        SCOPED_TRACE(qPrintable(entry.key + " " + entry.caption));
        EXPECT_TRUE(visit(main, entry, [&](QWidget& window) {
            // Comes first, because the steps after it may move the focus away from where the
            // window begins.
            expectScansInSearch(window);
            if (preparations.contains(entry.key))
                preparations[entry.key](window);
            const DataGrid* grid = gridOfReportOrRegister(window);
            if (grid)
                EXPECT_TRUE(findsRows(window, *grid)) << "demonstration/history enters nothing that it shows";
            else
                search(window, yearUpTo(FormDM->BusinessDate));
            expectDistinctAltKeys(window);
            expectWholeTitles(window);
            const auto* scroller = window.findChild<QScrollArea*>({}, Qt::FindDirectChildrenOnly);
            // Only tabs are held to this, as a dialog has a size of its own.
            EXPECT_FALSE(!window.isWindow() && scroller && scroller->horizontalScrollBar()->maximum() > 0)
                << "wider than a small screen";
        }));
        // Emptied with each entry, so that a message is charged to the window which caused it.
        EXPECT_EQ(std::exchange(complaints, {}).join('\n'), "");
    }

    run->becomeEmployee("0099", "'-'");
    // Entries that only open a menu aren't passed over this time, since they too must refuse.
    for (const WindowEntry& entry : windowEntries()) {
        SCOPED_TRACE(qPrintable(entry.key));
        EXPECT_FALSE(visit(main, entry, [](QWidget&) {}));
        EXPECT_TRUE(std::exchange(complaints, {}).value(0).startsWith("对不起，您没有["));
    }
}

// Refusals are in Chinese; what a database or the library throws at a faulty statement is not.
TEST_P(EveryWindow, SurvivesItsButtons) {
    makeDemonstration();
    TFormMain main;
    main.show();
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create && !entry.run)
            continue;
        SCOPED_TRACE(qPrintable(entry.key + " " + entry.caption));
        visit(main, entry, [&](QWidget& window) {
            // With a document and a period shown, the buttons have something to act on and don't
            // just refuse an empty window.
            showNewestDocument(window, entry);
            search(window, yearUpTo(FormDM->BusinessDate));
            pasteNothing(window);
            pressButtons(window, [](const QWidget& opened) {
                pasteNothing(opened);
                expectDistinctAltKeys(opened);
                expectSavingBehindEntries(opened);
            });
        });
        // Two words of small Latin letters in a row, as in "no such column", betray a technical
        // message. Codes in capitals within a Chinese refusal don't match.
        EXPECT_EQ(std::exchange(complaints, {}).filter(QRegularExpression("[a-z]{2} [a-z]{2}")).join('\n'),
                  "");
    }
}

// What the finder and the ledgers list is opened from there; loose pieces and what is lacking are the till's.
TEST_P(EveryWindow, OfTheirWorkIsOpenToTheStaffOfTheDemonstration) {
    makeDemonstration();
    const Dataset staff = FormDM->MainConnection->select("select BM from BM_YG");
    for (int i = 0; i < staff.count(); ++i) {
        becomeUser(staff.at(i).text("BM"));
        SCOPED_TRACE(qPrintable(FormDM->UserCode));
        // Whoever may use the finder must get into every window whose documents he may see. The
        // right is made from the first table's name: "SKD_ZB" gives "SKD1".
        if (menuRefusal("CX_FindDJ", {}).isEmpty())
            for (const WindowEntry& entry : windowEntries())
                if (holdsRight(FormDM->DocumentRights, entry.documents.section("_ZB", 0, 0) + "1"))
                    EXPECT_EQ(menuRefusal(entry.key, entry.caption), "");
        if (!FormDM->IsAdministrator() && tillRefusal("QT_XS", {}).isEmpty())
            for (const char* right : {"CLD2", "CLD6", "BHD2"})
                EXPECT_TRUE(holdsRight(FormDM->DocumentRights, right)) << right;
    }
}

// What everybody may see, as marksIn() names it.
const QRegularExpression seenByAll(QStringList{
    "^\\S+ \\S+ (print SQL_ZB\\.)?(DWMC|ZY): ", // a document names its partner,
    "^\\S+ \\S+ print BM_WLDW\\.MC: ",
    "^CG_DHD QFileDialog ",
    "^(GSP_|\\S+ TFormXS_CF_).*[商员]甲", // a register and a prescription do,
    "^ZW_MXZ \\S+ DBGridEh1\\.ZY: ",      // and the books quote the document
    "^(JS106|JS108) ",                    // what is owed,
    "^ZW_(KMYEB|KMSSPHB|LRB|ZCFZB) ",     // and the balances of whole accounts
    "^XS_TC .*TC_HJ: ",
}
                                       .join("|"));

// Costs, suppliers and members are marked in all tables; then somebody who may see none of them looks into
// every window, presses its buttons, and reads what it would print.
TEST_P(EveryWindow, ShowsNothingThatItsUserMayNotSee) {
    makeDemonstration();
    markSecrets();
    run->becomeEmployee("0099", allMenus(), allDocuments(), "'01','0101','02'", rightsThatShowNothing());
    TFormMain main;
    main.show();
    QStringList seen;
    const auto visitAll =
        [&](const std::function<void(QWidget&, const std::function<void(QWidget&)>&)>& use) {
            for (const WindowEntry& entry : windowEntries()) {
                if (!entry.create && !entry.run)
                    continue;
                const auto look = [&](QWidget& window) { seen += marksIn(window, entry.key); };
                visit(main, entry, [&](QWidget& window) {
                    attempt(nullptr, {}, [&] { // he isn't offered every supplier
                        if (preparations.contains(entry.key))
                            preparations[entry.key](window);
                    });
                    showNewestDocument(window, entry);
                    search(window, yearUpTo(FormDM->BusinessDate));
                    // Read before and after, since using the window may replace what it first
                    // showed.
                    look(window);
                    use(window, look);
                    look(window);
                });
            }
        };
    visitAll(searchInAllWays); // while all documents are audited
    visitAll(pressButtons);
    seen.removeIf([](const QString& mark) { return mark.contains(seenByAll); });
    seen.removeDuplicates();
    EXPECT_EQ(seen.join('\n'), "");
}

// Registers and prescriptions are kept of patients, whoever they are.
TEST_P(EveryWindow, LetsMembersTelephonesOutOnlyWithWhoeverMayExportMembers) {
    makeDemonstration();
    // One value for all members that occurs nowhere else, so any grid showing a member's telephone
    // is recognised by its text.
    run->execute("update BM_WLDW set SJ = '139-MEMBER' where DWLX = 3");
    // Every right there is, but for the one being tested. With A, HY_DY_DC and B in the table the
    // list becomes 'A','B'.
    QString rights = "'" + column(FormDM->MainConnection->select("select ZJF from GG_QX"), "ZJF") + "'";
    run->becomeEmployee("0099", allMenus(), allDocuments(), "'01','0101','02'",
                        rights.replace(" ", "','").remove("'HY_DY_DC',"));
    TFormMain main;
    main.show();
    QStringList asked;
    for (const WindowEntry& entry : windowEntries()) {
        if ((!entry.create && !entry.run) || entry.key.startsWith("GSP_"))
            continue;
        visit(main, entry, [&](QWidget& window) {
            if (preparations.contains(entry.key))
                preparations[entry.key](window);
            if (auto* report = qobject_cast<ReportForm*>(&window); report && entry.key == "JS103")
                report->ask("DWLX", "%");
            search(window, yearUpTo(FormDM->BusinessDate));
            const auto grids = window.findChildren<DataGrid*>();
            // Windows that show no member's telephone may print and export freely and aren't
            // judged.
            if (std::ranges::none_of(grids, [](const DataGrid* grid) {
                    return grid->dataset() && cellsOf(*grid).contains("139-MEMBER");
                }))
                return;
            QTimer whileItBlocks; // with the dialog that shouldn't have come
            whileItBlocks.callOnTimeout([&] {
                if (QWidget* dialog = QApplication::activeModalWidget(); dialog && dialog != &window)
                    dialog->close();
            });
            whileItBlocks.start(1);
            for (QAction* command : window.findChildren<QAction*>())
                if (command->text().contains(QRegularExpression("^(导出|打印)\\["))) {
                    // Cleared so that the first complaint is the answer to this very command.
                    complaints.clear();
                    command->trigger();
                    EXPECT_TRUE(complaints.value(0).contains("[打印导出会员权]"))
                        << qPrintable(entry.key + " " + command->text());
                    asked << entry.key;
                }
        });
    }
    asked.removeDuplicates();
    // Windows without such a grid are passed over silently, so a test that found none would pass.
    // These three must have been among those asked.
    EXPECT_TRUE(asked.contains("XS_LXB") && asked.contains("JS103") && asked.contains("FZ_HY"))
        << qPrintable(asked.join(' '));
}

// A picture of all documents to compare before and after: every column of each head table as text,
// ordered by ID so that equal contents give equal text. The code in front tells the kinds apart.
// Lines of documents aren't part of it.
QString storedDocuments() {
    QStringList all;
    for (const DocumentKind& kind : documentKinds())
        if (holdsRight(allDocuments(), kind.code + "2"))
            all << linesOf(*FormDM->MainConnection,
                           QString("select '%1', * from %2 order by ID").arg(kind.code, kind.header));
    return all.join('\n');
}

// He may open one window and only look at documents there, and says yes to whatever he is asked.
TEST_P(EveryWindow, AllowsNothingThatItsUserHasNoRightFor) {
    makeDemonstration();
    // Takes the place of the fixture's cautious answers: no question may be what keeps a change
    // from happening, only the missing right.
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    // Of 'SKD1','SKD2','SKD3' only 'SKD1' is left.
    const QString onlySeen = allDocuments().remove(QRegularExpression("'\\w+[2-7]',?"));
    const Dataset others = FormDM->MainConnection->select("select ZJF from GG_QX");
    run->becomeEmployee("0099", {}, onlySeen, "'01','0101','02'",
                        "'" + column(others, "ZJF").replace(" ", "''") + "'");
    TFormMain main;
    main.show();
    QHash<QString, QString> keys; // of windows, by their names
    QList<std::pair<QString, QString>> opened;
    const QString documents = storedDocuments();
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create && !entry.run)
            continue;
        SCOPED_TRACE(qPrintable(entry.key + " " + entry.caption));
        // The right is moved along from entry to entry, so that in each window he holds the right
        // for that one alone.
        run->execute("update BM_YG set QX_CD = ? where BM = '0099'", {"'" + entry.key + "'"});
        visit(main, entry, [&](QWidget& window) {
            if (!window.objectName().isEmpty())
                keys[window.objectName()] = entry.key;
            showNewestDocument(window, entry);
            search(window, yearUpTo(FormDM->BusinessDate));
            pressButtons(window, [&](const QWidget& dialog) {
                if (entry.key != "SPZX") // documents are approved there
                    opened << std::pair(dialog.objectName(), entry.key);
            });
        });
        // Ends the test at the first difference. Every later entry would be compared with the same
        // picture and fail too, hiding which window did it.
        ASSERT_EQ(storedDocuments(), documents);
    }
    // Done last, when the names of all windows are known. A dialog that is itself a window of the
    // table must belong to the entry it was opened from; one with an unknown name gets its own key
    // as the default and passes.
    for (const auto& [name, key] : std::as_const(opened))
        EXPECT_EQ(keys.value(name, key), key);
}

// Documents ask for rights of their own.
TEST_P(EveryWindow, DoesNothingForWhoeverHasLostItsRight) {
    makeDemonstration();
    run->becomeEmployee("0099", {});
    const auto give = [this](const QString& menu) {
        run->execute("update BM_YG set QX_CD = ? where BM = '0099'", {"'" + menu + "'"});
    };
    TFormMain main;
    main.show();
    int refused = 0;
    for (const WindowEntry& entry : windowEntries()) {
        if (!entry.create || !entry.documents.isEmpty())
            continue;
        SCOPED_TRACE(qPrintable(entry.key + " " + entry.caption));
        give(entry.key);
        visit(main, entry, [&](QWidget& window) {
            give("-");
            complaints.clear();
            for (const QToolBar* bar : window.findChildren<QToolBar*>())
                for (QAction* command : bar->actions()) {
                    // Separators have no text, a disabled command can't be triggered, and leaving
                    // must remain possible without any right.
                    if (command->text().isEmpty() || !command->isEnabled() ||
                        command->objectName().endsWith("Exit"))
                        continue;
                    command->trigger();
                    EXPECT_TRUE(std::exchange(complaints, {}).value(0).startsWith("对不起，您没有["))
                        << qPrintable(command->text());
                    ++refused;
                }
        });
    }
    // Guards against passing because hardly any command was found and tried.
    EXPECT_GT(refused, 400);
}

} // namespace
