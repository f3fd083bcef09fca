/*
 * Builds the main window: a tabbed area whose first page is the navigator, with menus and a
 * toolbar made from the window entries. Menus, toolbar, links and reminders all lead to open,
 * which ends a pending entry before it opens the window. There is at most one page for each entry
 * key, and asking for it again brings it to the front. showUser brings rights, status bar and
 * navigator in line with the current user and account set, and so follows whatever may change
 * them. Leaving the program and changing the account set both close the pages first, and a page
 * that refuses stops them.
 */
#include "shell/mainform.h"

#include "core/data/failure.h"
#include "core/rules/context.h"
#include "core/rules/qualityreminders.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "session/loginform.h"
#include "session/passwordforms.h"
#include "session/program.h"
#include "shell/menus.h"
#include "shell/navigator.h"

#include <QCloseEvent>
#include <QLabel>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QStatusBar>
#include <QTabBar>
#include <QTimer>
#include <QToolBar>

#include <ranges>

namespace {

void backUp() {
    const WaitCursor cursor;
    QString name = FormDM->AccountSetName;
    // The account set's name becomes part of a file name, so whatever isn't a letter, digit,
    // underscore, dot or hyphen is replaced: "A/B 1" gives "A_B_1". Letters of other scripts stay
    // because of the Unicode option.
    name.replace(QRegularExpression("[^\\w.-]", QRegularExpression::UseUnicodePropertiesOption), "_");
    const QString file =
        QString("%1/Backup/%2-%3.db")
            .arg(FormDM->DataFolder, name, QDateTime::currentDateTime().toString("yyyyMMdd-HHmmss"));
    // Written under this name and renamed only when complete, so a backup that broke off is never
    // taken for a finished one.
    const QString unfinished = file + ".part";
    if (!QDir().mkpath(QFileInfo(file).path()))
        throw Failure("不能建立备份文件夹！");
    try {
        // Unlike a copied file this holds what other programs are writing at this moment either whole or not.
        FormDM->MainConnection->execute("vacuum into ?", {unfinished});
    } catch (...) {
        // The remains of a failed attempt are removed before the failure goes on to the caller.
        QFile::remove(unfinished);
        throw;
    }
    if (!QFile::rename(unfinished, file))
        throw Failure("不能保存备份文件[" + file + "]！");
}

// What has no letter of its own gets its number, and from the tenth on a letter.
void numberEntries(const QMenu& menu) {
    // Only entries that get a letter are counted; separators and entries with an ampersand use up
    // no number. In base 36 the 10th gets A and the 35th Z, and later ones stay as they are.
    int number = 0;
    for (QAction* entry : menu.actions())
        if (!entry->isSeparator() && !entry->text().contains('&') && ++number < 36)
            entry->setText(entry->text() + "(&" + QString::number(number, 36).toUpper() + ")");
}

// Ctrl+Tab in a dialog turns the dialog's pages, not those behind it.
class WindowArea : public QMdiArea {
protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        const auto* widget = qobject_cast<QWidget*>(watched);
        // False lets the event go on to the control in the other window, without the area acting
        // on it.
        if (widget && widget->window() != window())
            return false;
        return QMdiArea::eventFilter(watched, event);
    }
};

// A window that is hidden passes the keyboard on to its next control: whoever comes back goes on where he
// was.
class Page : public QMdiSubWindow {
public:
    Page() {
        connect(this, &QMdiSubWindow::windowStateChanged, this,
                [this](Qt::WindowStates, Qt::WindowStates now) {
                    if (now & Qt::WindowActive)
                        comeBack(now & Qt::WindowMaximized);
                });
    }

protected:
    void hideEvent(QHideEvent* event) override {
        // Only a page that holds the keyboard records anything. If it is hidden again without
        // having it, the earlier list survives.
        QWidget* focus = QApplication::focusWidget();
        if (focus && isAncestorOf(focus)) {
            left_.clear();
            // From the innermost control outwards up to the page, so that comeBack meets the
            // closest one first.
            for (QWidget* at = focus; at != this; at = at->parentWidget())
                if (at->focusPolicy() != Qt::NoFocus)
                    left_ << at;
        }
        QMdiSubWindow::hideEvent(event);
    }

private:
    // A page is also hidden when it loses its full size, before another one comes, and when it gets it again.
    void comeBack(bool isInPlace) {
        // A copy, because left_ may be cleared in the next step while the controls are still
        // needed.
        const QList<QPointer<QWidget>> controls = left_;
        if (isInPlace)
            left_.clear();
        // The first control that still exists and is visible gets the keyboard. A QPointer turns
        // null when its control is destroyed, so one deleted meanwhile is passed over.
        for (const QPointer<QWidget>& control : controls)
            if (control && control->isVisible()) { // a cell that was being typed has closed
                focusWhole(control);
                auto* text = qobject_cast<QLineEdit*>(control);
                // A plain text box in a field form gets the cursor at its end with nothing
                // selected, so that typing adds to the text instead of replacing it.
                if (text && !dynamic_cast<WholeBox*>(text) && qobject_cast<FieldForm*>(text->parentWidget()))
                    text->end(false); // a remark goes on
                return;
            }
    }

    QList<QPointer<QWidget>> left_; // the control and what it lies in
};

} // namespace

TFormMain::TFormMain() {
    setWindowTitle(productInfo().title);
    resize(1200, 780);

    area_ = new WindowArea;
    area_->setViewMode(QMdiArea::TabbedView);
    area_->setDocumentMode(true);
    area_->setTabsClosable(true);
    // The viewport is the parent of the subwindows, so it receives the ChildRemoved event by which
    // eventFilter notices a closed one.
    area_->viewport()->installEventFilter(this);
    setCentralWidget(area_);
    navigator_ = new Navigator([this](const QString& link) { followLink(link); });
    // Must be the first subwindow added: the home button and closeWindows take the first in the
    // list for the navigator.
    QMdiSubWindow* page = area_->addSubWindow(navigator_);
    page->showMaximized();
    if (auto* tabs = area_->findChild<QTabBar*>()) {
        tabs->setExpanding(false);
        // What is being typed may open a message or a list, which is to be seen with its window.
        connect(tabs, &QTabBar::tabBarClicked, this, [this] { finishEntry(this); });
        // The navigator's tab gets no close button. The style decides on which side that button
        // sits, so both are cleared.
        for (const auto side : {QTabBar::LeftSide, QTabBar::RightSide})
            tabs->setTabButton(0, side, nullptr);
    }

    changeAccountSet_ = new QAction(QIcon::fromTheme("system-switch-user"), "帐套切换(断网重连)(&R)", this);
    changePassword_ = new QAction(QIcon::fromTheme("document-encrypt"), "登录密码修改(&P)", this);
    lock_ = new QAction(QIcon::fromTheme("system-lock-screen"), "屏幕锁定(&L)", this);
    lock_->setShortcut(QKeySequence("Ctrl+Alt+L"));
    exit_ = new QAction(QIcon::fromTheme("application-exit"), "退出系统(&E)", this);
    connect(changeAccountSet_, &QAction::triggered, this, &TFormMain::changeAccountSet);
    connect(changePassword_, &QAction::triggered, this, [this] { runDialog(TFormChangePass(this)); });
    connect(lock_, &QAction::triggered, this, &TFormMain::lock);
    connect(exit_, &QAction::triggered, this, &TFormMain::close);

    // The four actions above must exist by now, as the menus take them in. The toolbar comes
    // second, because it goes through actions_, which buildMenus fills.
    buildMenus();
    buildToolbar();
    // The addresses of the members, so that the loop itself sets the four pointers that showUser
    // writes to afterwards.
    for (QLabel** panel : {&accountSet_, &user_, &computer_, &date_}) {
        *panel = new QLabel;
        (*panel)->setMinimumWidth(130);
        (*panel)->setIndent(6);
        statusBar()->addWidget(*panel);
    }
    user_->setObjectName("StatusPanel2");
    showUser();

    onNewDay(this, [this] { showUser(); });
    setWindowHost(this);
    WriteLog("进入[后台]");
    // Delayed, because the reminders may ask questions and open windows, which has to wait until
    // the constructor is done and events are being handled.
    QTimer::singleShot(100, this, &TFormMain::remindOfQualityWork);
}

TFormMain::~TFormMain() {
    // Takes back what the constructor set, so that the host doesn't remain a form that is gone.
    setWindowHost(nullptr);
}

void TFormMain::buildMenus() {
    const QStringList tops = topMenus();
    for (const QString& top : tops) {
        QHash<QString, QMenu*> menus; // by their path
        // Makes the menus above a path first: "A/B/C" asks for "A/B", which asks for "A", and only
        // "A" goes into the menu bar. It calls itself, hence the std::function with a name.
        const std::function<QMenu*(const QString&)> menuOf = [&](const QString& path) {
            QMenu*& menu = menus[path];
            if (!menu)
                menu = path.contains('/') ? menuOf(path.section('/', 0, -2))->addMenu(path.section('/', -1))
                                          : menuBar()->addMenu(path);
            return menu;
        };
        for (const WindowEntry& entry : windowEntries()) {
            // Entries of the till are left out, and those of other top menus wait for their own
            // turn, which keeps the order of topMenus.
            if (entry.till || entry.menu.section('/', 0, 0) != top)
                continue;
            QAction* action = menuOf(entry.menu)->addAction(QIcon::fromTheme(entry.icon), entry.caption);
            action->setObjectName(entry.key);
            // The key is how buildToolbar finds the entry again and how showUser asks whether it
            // may be opened.
            action->setData(entry.key);
            connect(action, &QAction::triggered, this, [this, entry] { open(entry); });
            actions_ << action;
        }
        // The last top menu also takes the actions for account set, password, lock and exit.
        // menuOf creates it if no entry has done so.
        if (top == tops.last()) {
            QMenu* menu = menuOf(top);
            menu->addSeparator();
            menu->addActions({changeAccountSet_, changePassword_, lock_});
            menu->addSeparator();
            menu->addAction(exit_);
        }
    }
    // Only now are all entries in place, those of submenus included. The window menu is added
    // afterwards and so isn't numbered; its fixed entries bring their own letters.
    for (const QMenu* menu : menuBar()->findChildren<QMenu*>())
        numberEntries(*menu);
    windows_ = menuBar()->addMenu("窗口(&N)");
    const auto add = [this](const QString& text, const char* keys, auto run) {
        auto* action = new QAction(text, this);
        action->setShortcut(QKeySequence(keys));
        connect(action, &QAction::triggered, this, run);
        addAction(action); // the key works while the menu is still empty
        windowActions_ << action;
    };
    add("下一个窗口(&N)", "Ctrl+Tab", [this] { turnTo(1); });
    add("上一个窗口(&P)", "Ctrl+Shift+Tab", [this] { turnTo(-1); });
    add("关闭当前窗口(&C)", "Ctrl+F4", [this] {
        if (QMdiSubWindow* current = area_->currentSubWindow()) // not before the first one is opened
            current->close();
    });
    add("关闭全部窗口(&A)", "Ctrl+Shift+F4", &TFormMain::closeWindows);
    connect(windows_, &QMenu::aboutToShow, this, &TFormMain::listWindows);
}

void TFormMain::buildToolbar() {
    QToolBar* bar = addToolBar("工具栏");
    bar->setObjectName("ToolBar1");
    bar->setMovable(false);
    bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    bar->setContextMenuPolicy(Qt::PreventContextMenu);
    // Many tabs push the navigator's out of sight.
    bar->addAction(QIcon::fromTheme("go-home"), "导航",
                   [this] { area_->setActiveSubWindow(area_->subWindowList().first()); });
    // In the order of the menus; an entry without a toolbar text gets no button.
    for (QAction* action : std::as_const(actions_)) {
        const WindowEntry* entry = windowEntry(action->data().toString());
        if (entry->toolbar.isEmpty())
            continue;
        action->setIconText(entry->toolbar);
        bar->addAction(action);
        // The name takes the part of the key after its last underscore, so a key "A_B" gives
        // "TB_B".
        bar->widgetForAction(action)->setObjectName("TB_" + entry->key.section('_', -1));
    }
    if (!bar->actions().isEmpty())
        bar->addSeparator();
    // The toolbar shows this shorter text, while the menus keep the full one with its letter.
    changeAccountSet_->setIconText("切换帐套");
    lock_->setIconText("锁屏");
    exit_->setIconText("退出");
    bar->addActions({changeAccountSet_, lock_, exit_});
}

void TFormMain::listWindows() {
    // Made anew whenever the menu opens, so titles and the check mark are current. Clearing
    // deletes the entries the menu made itself; windowActions_ belong to the form and outlive it.
    windows_->clear();
    windows_->addActions(windowActions_);
    windows_->addSeparator();
    const QMdiSubWindow* active = area_->currentSubWindow();
    for (QMdiSubWindow* window : area_->subWindowList()) {
        QAction* action = windows_->addAction(window->windowTitle(), this,
                                              [this, window] { area_->setActiveSubWindow(window); });
        action->setCheckable(true);
        action->setChecked(window == active);
    }
}

// After a closed tab comes the one before it.
bool TFormMain::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::ChildRemoved)
        return false;
    const QList<QMdiSubWindow*> windows = area_->subWindowList();
    // Null for a child of the viewport that is no subwindow, which is then ignored.
    auto* closed = qobject_cast<QMdiSubWindow*>(static_cast<QChildEvent*>(event)->child());
    const QMdiSubWindow* current = area_->currentSubWindow();
    if (closed)
        dropSecondClick();
    // Closing the window at index 3 makes the one at index 2 active, and max keeps the result from
    // falling below 0. If a window in the background is closed, the active one stays.
    if (closed && (!current || current == closed)) // none: it is inactive already
        area_->setActiveSubWindow(windows[std::max<qsizetype>(0, windows.indexOf(closed) - 1)]);
    // The event is only watched, so the area still gets it.
    return false;
}

// The neighbour of the active tab; behind the last one comes the first.
void TFormMain::turnTo(int direction) {
    finishEntry(this);
    const QList<QMdiSubWindow*> windows = area_->subWindowList();
    const qsizetype now = windows.indexOf(area_->currentSubWindow());
    // Adding the size keeps the sum from going negative: of three windows, one step back from 0
    // gives (0 - 1 + 3) % 3 = 2, and one step on from 2 gives 0. The navigator stays open, so the
    // size isn't 0.
    area_->setActiveSubWindow(windows[(now + direction + windows.size()) % windows.size()]);
}

void TFormMain::open(const WindowEntry& entry) {
    // An entry still being typed is ended while its own window is in front, before another one
    // covers it.
    finishEntry(this);
    if (!openWindow(this, entry))
        showUser(); // a dialog may have changed options, rights or, at a shift handover, the user
}

QWidget* TFormMain::showWindow(const WindowEntry& entry) {
    // One place for each key. The pointer turns null when the page is deleted, so the next call
    // makes a new window, while an open one is just brought to the front.
    QPointer<QMdiSubWindow>& child = open_[entry.key];
    if (!child) {
        const WaitCursor cursor;
        QWidget* window = entry.create(this);
        if (isVisible())
            fitInto(window, area_->viewport()->size());
        child = new Page;
        // Read before setWidget gives the window a new parent, and set again right after it.
        QWidget* beginning = window->focusWidget(); // which Qt forgets with the parent
        child->setWidget(window);
        if (beginning)
            beginning->setFocus();
        area_->addSubWindow(child);
        // Closing must delete the page, not merely hide it, or open_ would go on leading to the
        // closed window.
        child->setAttribute(Qt::WA_DeleteOnClose);
        child->setWindowIcon(QIcon::fromTheme(entry.icon));
        // If the window inside is destroyed on its own, its empty page goes too.
        connect(window, &QObject::destroyed, child, &QObject::deleteLater);
        child->showMaximized();
        // After a message at its start this window isn't active yet, and the area passes the keyboard to
        // nobody.
        if (!isActiveWindow())
            (window->focusWidget() ? window->focusWidget() : window)->setFocus();
    }
    area_->setActiveSubWindow(child);
    if (auto* box = dynamic_cast<WholeBox*>(child->widget()->focusWidget()))
        box->expectAnother();
    return child->widget();
}

void TFormMain::followLink(const QString& link) {
    static const QRegularExpression form("ShowForm(\\d{4})");
    // "ShowForm" with four digits names the window by number. Any other link captures nothing,
    // which converts to 0, and without an entry for the number nothing happens.
    const WindowEntry* entry = windowEntry(form.match(link).captured(1).toInt());
    if (entry)
        open(*entry);
}

void TFormMain::showUser() {
    // Rights may differ after a change of user or account set, so each menu action is asked about
    // again; the toolbar shares these actions and follows.
    for (QAction* action : std::as_const(actions_))
        action->setEnabled(mayOpen(action->data().toString()));
    accountSet_->setText(FormDM->AccountSetName);
    user_->setText("操作员:" + FormDM->UserName);
    computer_->setText(FormDM->ComputerName);
    date_->setText("业务日期:" + FormDM->BusinessDate.toString("yyyy-MM-dd"));
    navigator_->refresh();
}

bool TFormMain::closeWindows() {
    const QMdiSubWindow* navigator = area_->subWindowList().first(); // stays
    // From the front, and each in sight, as it may ask whether it may lose something.
    for (QMdiSubWindow* page : area_->subWindowList(QMdiArea::ActivationHistoryOrder) | std::views::reverse) {
        if (page == navigator)
            continue;
        area_->setActiveSubWindow(page);
        // One refusal ends the whole, and the pages closed before it stay closed. Callers must not
        // go on after false.
        if (!page->close())
            return false;
    }
    return true;
}

void TFormMain::lock() {
    TFormLockScreen(this).exec();
}

void TFormMain::changeAccountSet() {
    // Their rows belong to the present account set and user.
    if (!closeWindows())
        return;
    // The pages are closed by now even if the user cancels here; only a completed change needs the
    // new user shown and logged.
    if (runDialog(TFormChangeZT(this))) {
        showUser();
        WriteLog("进入[后台]");
    }
}

void TFormMain::closeEvent(QCloseEvent* event) {
    // Refused from the start, so that each early return below keeps the program open; only the
    // last line lets it close.
    event->ignore();
    bool withBackup = false;
    // The backup is offered for SQLite alone, as backUp relies on its "vacuum into" statement.
    // Other engines just ask for confirmation.
    if (FormDM->MainConnection->engine() == Database::Engine::Sqlite) {
        const auto answer = MsgBox(
            this, "退出时备份数据吗(是-备份；否-不备份；取消-不退出)?", "提示：", QMessageBox::Question,
            QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::Yes);
        // Whatever isn't a clear yes or no, such as closing the question, means staying.
        if (answer != QMessageBox::Yes && answer != QMessageBox::No)
            return;
        withBackup = answer == QMessageBox::Yes;
    } else if (!Confirm(this, "您确认要退出系统吗?", true)) {
        return;
    }
    // The pages go first, so that what they still save on closing is in the backup. If a page
    // refuses, no backup is made, and if the backup fails, the program stays open.
    if (!closeWindows() || (withBackup && !attempt(this, "备份失败！", backUp)))
        return;
    event->accept();
}

// Days of the month on which quality work is due.
void TFormMain::remindOfQualityWork() {
    // The question comes last, so it appears only if the user may open the window, the reminder is
    // switched on and the business date falls on its day. With day 25 set, it is asked on the 25th
    // only. Reminders are off until their flag is set.
    for (const QualityReminder& reminder : qualityReminders)
        if (mayOpen(reminder.window) && FormDM->DefaultIni.flag("GSP", reminder.flag, false) &&
            FormDM->DefaultIni.integer("GSP", reminder.day, reminder.preset) == FormDM->BusinessDate.day() &&
            Confirm(this, reminder.question))
            open(*windowEntry(reminder.window));
}
