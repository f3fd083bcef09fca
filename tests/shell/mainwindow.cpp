/*
 * A real TFormMain is run with two small windows registered for the suite, Stock and Orders, to
 * check how tabs open, close and keep the cursor, and how rights and options are stored and
 * obeyed. Entries are triggered by object name or through followLink(), and the results are read
 * from the MDI area, the collected boxes and the database. Rights are often changed directly in
 * BM_YG while a form is open, to show that they are read again. Stock's static flags outlive its
 * windows, so a test that sets hasEdits has to clear it.
 */
#include "core/rules/login.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "ledger/books/carryforward.h"
#include "shell/mainform.h"
#include "shell/optionsform.h"
#include "shell/rightsform.h"
#include "tests/shell/program.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QTabBar>
#include <QTreeWidget>

namespace {

// A window that stays open and may refuse to close.
struct Stock : QWidget {
    Stock() { setWindowTitle("库存"); }
    // Visibility is noted at the moment of the question, since afterwards the window may be gone.
    // An event that is not accepted keeps the window open.
    void closeEvent(QCloseEvent* event) override {
        wasInSight = isVisible();
        event->setAccepted(!hasEdits);
    }
    // Static, so that a test can set them without holding the window, and read wasInSight after it
    // has been deleted.
    static inline bool hasEdits = false, wasInSight = false;
};

// Offers four places for the cursor, three boxes and a grid. The grid gets one current row, so
// that a digit typed into it has a cell to go to.
struct Orders : QWidget {
    Orders() {
        auto* row = new QHBoxLayout(this);
        // The layout belongs to this window, so adding a box makes the window its parent, which
        // deletes it.
        for (QLineEdit* box : boxes)
            row->addWidget(box);
        row->addWidget(lines = new DataGrid(&rows, {{.field = "SL", .editable = true}}));
        rows.append();
        rows.setCurrent(rows.at(0));
    }
    QLineEdit* boxes[3] = {new QLineEdit, new QLineEdit, new QLineEdit};
    Dataset rows{{{.name = "SL", .type = FieldType::Decimal}}};
    DataGrid* lines;
};

struct MainWindow : LoggedIn {
    static void SetUpTestSuite() {
        // The registry outlives the suite, which may be set up more than once when tests are
        // repeated. TEST_Stock is registered last, so finding it means that both entries are
        // there.
        if (windowEntry("TEST_Stock"))
            return;
        registerWindow({
            .key = "TEST_Orders",
            .caption = "订单",
            .menu = "库存管理(&K)/明细",
            .create = [](QWidget*) { return new Orders; },
        });
        // The code is what a link refers to, as in ShowForm1234. Messages show the caption without
        // its access key, as [库存].
        registerWindow({.key = "TEST_Stock",
                        .caption = "库存(&K)",
                        .menu = "库存管理(&K)/明细",
                        .code = 1234,
                        .create = [](QWidget*) { return new Stock; },
                        .toolbar = "库存"});
    }
};

// The navigator is a subwindow too, so 1 means that nothing else is open.
int openWindows(TFormMain& form) {
    return int(form.findChild<QMdiArea*>()->subWindowList().size());
}

TEST_F(MainWindow, WindowsOpenOnceAndKeepTheirTab) {
    TFormMain form;
    form.show();
    auto* tabs = form.findChild<QMdiArea*>()->findChild<QTabBar*>();
    EXPECT_EQ(tabs->tabText(0), "业务导航");
    form.findChild<QAction*>("TEST_Stock")->trigger();
    form.followLink("http://x/ShowForm1234");
    // The navigator and one Stock: the link found the window that the action had opened.
    ASSERT_EQ(openWindows(form), 2);
    auto* stock = form.findChild<QMdiArea*>()->activeSubWindow();
    form.findChild<QAction*>("TEST_Orders")->trigger();
    form.findChild<QMdiArea*>()->activeSubWindow()->close();
    EXPECT_EQ(form.findChild<QMdiArea*>()->activeSubWindow(), stock) << "the tab before";
    stock->widget()->setWindowTitle("库存 - 01");
    EXPECT_EQ(tabs->tabText(1), "库存 - 01");

    Stock::hasEdits = true;
    // Orders now covers Stock, so Stock must be brought to the front before it is asked to close.
    // Orders gives way and Stock refuses, which leaves two windows.
    form.findChild<QAction*>("TEST_Orders")->trigger();
    form.changeAccountSet(); // not while a window holds on to its rows
    EXPECT_EQ(openWindows(form), 2);
    EXPECT_TRUE(Stock::wasInSight) << "whoever is asked sees what he may lose";
    Stock::hasEdits = false;
    stock->close();
    EXPECT_EQ(openWindows(form), 1);
    // This asks every subwindow, the navigator included, so the navigator itself has to refuse.
    form.findChild<QMdiArea*>()->closeAllSubWindows();
    EXPECT_EQ(openWindows(form), 1) << "the navigator stays";
}

TEST_F(MainWindow, WithoutAnOpenWindowThereIsNothingToClose) {
    TFormMain form;
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    const QList<QAction*> actions = form.actions();
    // Looked up by its shortcut among the form's own actions. With the navigator as the active tab
    // it must leave that tab open.
    const auto close = std::ranges::find(actions, QKeySequence("Ctrl+F4"), &QAction::shortcut);
    ASSERT_NE(close, actions.end());
    (*close)->trigger();
    EXPECT_EQ(openWindows(form), 1) << "the navigator";
}

TEST_F(MainWindow, TheCursorIsWhereItWasWhenSomebodyComesBack) {
    TFormMain form;
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    form.findChild<QAction*>("TEST_Orders")->trigger();
    auto* area = form.findChild<QMdiArea*>();
    const auto* orders = dynamic_cast<Orders*>(area->activeSubWindow()->widget());
    auto* tabs = area->findChild<QTabBar*>();
    // Box 1 comes first because a window that simply put the cursor in its first box would pass
    // with 0. Each round starts from a different box than the last.
    for (int box : {1, 0, 2}) {
        orders->boxes[box]->setFocus();
        tabs->setCurrentIndex(0);
        tabs->setCurrentIndex(1);
        EXPECT_EQ(QApplication::focusWidget(), orders->boxes[box]) << box;
    }
    orders->lines->setFocus();
    // The digit opens an editor in the cell. Leaving the tab has to store the 7 and close the
    // editor, so the focus returns to the grid itself.
    QTest::keyClicks(orders->lines, "7");
    tabs->setCurrentIndex(0);
    tabs->setCurrentIndex(1);
    EXPECT_EQ(orders->rows.at(0).number("SL"), 7);
    EXPECT_EQ(QApplication::focusWidget(), orders->lines) << "the cell has closed";

    bool isInSight = false;
    // Runs while the value is being stored, which is when a question to the user could appear. The
    // window must still be in front then, and the tab may change only afterwards.
    orders->lines->changed = [&](const Row&, const QString&) {
        isInSight = area->currentSubWindow()->isMaximized() && tabs->isVisible();
    };
    QTest::keyClicks(orders->lines, "8");
    QTest::mouseClick(tabs, Qt::LeftButton, {}, tabs->tabRect(0).center());
    EXPECT_EQ(tabs->currentIndex(), 0);
    EXPECT_TRUE(isInSight) << "what it leads to may ask the user";
}

TEST_F(MainWindow, EntriesThatShareARightOpenTheirOwnWindows) {
    TFormMain form;
    QStringList titles;
    dialogHook = [&](QDialog& dialog) { titles << dialog.windowTitle(); };
    // Several actions bear the same object name because they share one right, so they are fetched
    // as a list. The link adds the fourth title through its own code.
    for (QAction* action : form.findChildren<QAction*>("FA_Change"))
        action->trigger();
    form.followLink("ShowForm8122");
    // The hook refers to the local titles and would outlive them, so it is removed before the test
    // ends.
    dialogHook = nullptr;
    EXPECT_EQ(titles.join(' '), "固定资产增加 固定资产减少 固定资产修改 固定资产减少");
}

TEST_F(MainWindow, TheSumsOfWagesStandInATabBesideThem) {
    become("'GZ_Main'");
    TFormMain form;
    form.show();
    form.findChild<QAction*>("GZ_Main")->trigger();
    for (int press = 1; press <= 2; ++press)
        form.findChild<QAction*>("tbReport")->trigger();
    // The navigator, the wages and one tab of sums, although the button was pressed twice.
    EXPECT_EQ(openWindows(form), 3) << "once";
    EXPECT_EQ(form.findChild<QMdiArea*>()->activeSubWindow()->widget()->windowTitle(), "工资汇总表");
}

TEST_F(MainWindow, WithoutARightNothingOpens) {
    become("'QT_XS'");
    TFormMain form;
    form.show();
    EXPECT_FALSE(form.findChild<QAction*>("TEST_Stock")->isEnabled());
    EXPECT_FALSE(form.findChild<QAction*>("SetupQX")->isEnabled());
    for (const QLabel* label : form.findChildren<QLabel*>())
        EXPECT_FALSE(label->text().contains("ShowForm"));
    // The disabled entry does not stop a link, so followLink() has to check the right itself.
    form.followLink("ShowForm1234");
    EXPECT_EQ(openWindows(form), 1);
    // value(0) gives an empty text if no message came, which fails the check instead of crashing.
    EXPECT_TRUE(boxes.value(0).startsWith("对不起，您没有[库存]操作权限！"));
    EXPECT_EQ(find<QLabel>(form, "StatusPanel2").text(), "操作员:李梅");
}

TEST_F(MainWindow, AWithdrawnRightHoldsFromTheNextWindowOn) {
    become("'TEST_Stock'");
    TFormMain form;
    form.show();
    // The value is bound, so its quotes need no doubling. The form was built while the right still
    // held, and the refusal shows that opening a window looks it up again.
    FormDM->MainConnection->execute("update BM_YG set QX_CD = ?", {"'-'"});
    form.followLink("ShowForm1234");
    EXPECT_EQ(openWindows(form), 1);
    EXPECT_TRUE(boxes.value(0).startsWith("对不起，您没有[库存]操作权限！"));
}

TEST_F(MainWindow, AHandoverLeavesNothingOfTheOperatorBefore) {
    TFormMain form;
    form.show();
    form.findChild<QAction*>("TEST_Stock")->trigger();
    Stock::hasEdits = true;
    Script user({in<TFormXS_JBD>([](TFormXS_JBD& shift) {
        // A window opened with a dialog as parent becomes modal. The pointer deletes it at the end
        // of this step, before the dialog goes.
        const std::unique_ptr<QWidget> orders(openWindow(&shift, *windowEntry("TEST_Orders")));
        EXPECT_TRUE(orders->isModal()) << "a tab behind the dialog would be out of reach";
        // Stock refuses to close, so this first handover must stop before it writes a record. Once
        // hasEdits is cleared, the same call goes through.
        handOver(shift, "0001", "secret");
        EXPECT_EQ(FormDM->MainConnection->value("select count(*) from JBD_ZB").toInt(), 0)
            << "not while a window holds on to its rows";
        Stock::hasEdits = false;
        handOver(shift, "0001", "secret");
        shift.reject();
    })});
    form.findChild<QAction*>("XS_JBD")->trigger();
    EXPECT_EQ(openWindows(form), 1);
    // The entries follow the rights of the new operator, and the tab opened by the one before is
    // gone.
    EXPECT_FALSE(form.findChild<QAction*>("TEST_Stock")->isEnabled());
    EXPECT_EQ(find<QLabel>(form, "StatusPanel2").text(), "操作员:李梅");
}

TEST_F(MainWindow, OptionsAreStoredWhereTheyAreRead) {
    const auto save = [](TFormZT_Option& form) {
        form.show();
        confirm(form);
    };
    {
        TFormZT_Option form;
        // Fields are named after the place they are stored in: table and column, or section and
        // key of the settings file.
        type(form, "GG_XTBL DZ", "和平路1号");
        // Not a number, so the save is refused with one message, and the valid address beside it
        // is not stored either.
        type(form, "GG_TB_XS 数量", "many");
        save(form);
        EXPECT_EQ(boxes.size(), 1);
        EXPECT_EQ(FormDM->CompanyAddress, "") << "all or nothing";
        type(form, "GG_TB_XS 数量", "3");
        type(form, "[Public] Birthdy_Alert_Days", "-5");
        save(form);
        EXPECT_EQ(boxes.last(), "[会员生日提前提醒天数]只能是0到3660！");
        type(form, "[Public] Birthdy_Alert_Days", "5");
        // Meanwhile somebody else changes another option.
        Database::openFile(path("set0.db"))->execute("update GG_XTBL set DH = '123'");
        // Only what was changed in the form may be written: storing every field would put the
        // phone number read at the start back over 123. The new number also shows up in FormDM, so
        // the options are loaded again after the save.
        save(form);
    }
    EXPECT_EQ(FormDM->CompanyAddress, "和平路1号");
    EXPECT_EQ(FormDM->CompanyPhone, "123");
    EXPECT_EQ(FormDM->QtyDecimals, 3);
    EXPECT_EQ(IniFile(path("Default.ini")).text("Public", "Birthdy_Alert_Days"), "5");
    // A fresh form shows what was stored. Rejecting it untouched asks nothing, but an emptied
    // field counts as a change.
    TFormZT_Option again;
    EXPECT_EQ(find<QLineEdit>(again, "GG_XTBL DZ").text(), "和平路1号");
    boxes.clear();
    again.reject();
    EXPECT_EQ(boxes, QStringList()) << "nothing was entered";
    type(again, "GG_XTBL DZ", "");
    again.reject();
    EXPECT_EQ(boxes, QStringList("数据还没有保存，您确信要退出吗？"));
}

TEST_F(MainWindow, OptionsThatChangePricesAreAskedAbout) {
    FormDM->MainConnection->execute(
        "insert into BM_YP (BM, MC, JLDW, LSJ, QY_FLAG) values ('A', '甘草', 'g', 0.09, 'T')");
    TFormZT_Option form;
    type(form, "GG_XTBL JD", "0");
    form.show();
    confirm(form);
    // The question names the unit, name and price of the row inserted above, so the items were
    // checked against the new setting.
    EXPECT_TRUE(boxes.value(0).startsWith("1g[甘草]的售价是0.09元"));
}

// Some functions of the till stand in a menu of the back office, too.
QTreeWidgetItem* tillFunction(const QTreeWidget& menus, const QString& caption) {
    // The same caption can stand under several menus, so the parent decides. Entries at the top
    // have no parent and are passed over.
    for (QTreeWidgetItem* item : menus.findItems(caption, Qt::MatchExactly | Qt::MatchRecursive))
        if (item->parent() && item->parent()->text(0) == "前台")
            return item;
    // Names the caption that was not found, where a null pointer would crash the caller.
    throw std::runtime_error("no such function: " + caption.toStdString());
}

TEST_F(MainWindow, RightsKeepWhatNoPageOffers) {
    // The column is put into the text because SQL cannot bind a name, only a value.
    const auto stored = [](const char* column) {
        return FormDM->MainConnection->value(QString("select %1 from BM_YG where BM = '0001'").arg(column))
            .toString();
    };
    FormDM->MainConnection->execute("update BM_YG set QX_CD = '''QT_XS'',''LATER''', QX_QT = '''SEE_CB'''");
    {
        TFormSetupQX form;
        auto& menus = find<QTreeWidget>(form, "menus");
        tillFunction(menus, "前台销售")->setCheckState(0, Qt::Unchecked);
        tillFunction(menus, "前台退货")->setCheckState(0, Qt::Checked);
        find<QTreeWidget>(form, "documents").topLevelItem(3)->setCheckState(6, Qt::Checked);
        click(form, "btSave");
        // QT_XS was unchecked and QT_TH checked, while LATER, which no page shows, has to survive
        // the save.
        EXPECT_EQ(stored("QX_CD"), "'QT_TH','LATER'");
        EXPECT_EQ(stored("QX_DJ"), "'RKD6'");
        EXPECT_EQ(stored("QX_QT"), "'SEE_CB'");
    }
    FormDM->MainConnection->execute("update BM_YG set QX_CD = '''QT_XS'''");
    TFormSetupQX form;
    tillFunction(find<QTreeWidget>(form, "menus"), "前台销售")->setCheckState(0, Qt::Unchecked);
    click(form, "btSave");
    EXPECT_EQ(stored("QX_CD"), "'-'") << "an empty text would open every menu";
}

TEST_F(MainWindow, RightsAreSavedForWhoeverIsMarked) {
    Database& database = *FormDM->MainConnection;
    const auto menusOf = [&](const QString& code) {
        return database.value("select QX_CD from BM_YG where BM = ?", {code}).toString();
    };
    database.execute("insert into BM_YG (BM, MC, BMBM, QX_CD) values ('0002', '王芳', '01', ?)", {"'-'"});
    TFormSetupQX form;
    auto& holders = find<QTreeWidget>(form, "holders");
    // Employees hang below a group at the top level, so both are children of its first entry.
    QTreeWidgetItem *first = holders.topLevelItem(0)->child(0), *second = holders.topLevelItem(0)->child(1);

    // With the table away, the rights of the second employee cannot be read. The error must end in
    // a message and not leave the selection handler as an exception.
    database.execute("alter table BM_YG rename to AWAY");
    EXPECT_NO_THROW(holders.setCurrentItem(second));
    database.execute("alter table AWAY rename to BM_YG");
    // The mark may return to the first employee only once events are processed, and the table has
    // to be back by then.
    QCoreApplication::processEvents();
    EXPECT_EQ(boxes.size(), 1);
    EXPECT_EQ(holders.selectedItems(), QList{first});
    tillFunction(find<QTreeWidget>(form, "menus"), "前台退货")->setCheckState(0, Qt::Checked);
    click(form, "btSave");
    EXPECT_TRUE(menusOf("0001").contains("'QT_TH'"));
    // The save went to the employee who is marked, not to the one whose rights failed to load.
    EXPECT_EQ(menusOf("0002"), "'-'");

    holders.setCurrentItem(second);
    // The update now matches no row. SQL does not treat that as an error, so the form has to
    // notice it and report the failure.
    database.execute("delete from BM_YG where BM = '0002'");
    click(form, "btSave");
    EXPECT_TRUE(boxes.last().startsWith("保存失败！"));
}

TEST_F(MainWindow, WhoHasMoneyToHandOverKeepsTheRightToUnlessAsked) {
    Database& database = *FormDM->MainConnection;
    database.execute("update BM_YG set QX_CD = ? where BM = '0001'", {"'QT_XS','QT_JB'"});
    // An open sale: it carries the employee's name and has no ID_JBD yet.
    database.execute("insert into XSD_ZB (ID, SH, SHR) select 'sold', 'T', MC from BM_YG where BM = '0001'");
    database.execute("insert into XSD_JS (ID, XH, BM) values ('sold', 1, '01')");
    const HeldRights rights("BM_YG", "0001");
    EXPECT_EQ(rights.doubtAbout({"'QT_JB'", "", "", ""}), "");
    // Dropping QT_JB raises the doubt, while the list above that kept it did not.
    EXPECT_TRUE(rights.doubtAbout({"'QT_XS'", "", "", ""}).contains("还有没有交班的单据"));
    // Marks the sale as handed over. The same HeldRights object then answers differently, so it
    // looks at the sales on each call.
    database.execute("update XSD_ZB set ID_JBD = 'J1'");
    EXPECT_EQ(rights.doubtAbout({"'QT_XS'", "", "", ""}), "");
}

TEST_F(MainWindow, WhoHasNoRightsToGiveOpensNobodyElses) {
    FormDM->MainConnection->execute(
        "insert into BM_YG (BM, MC, BMBM, QY_FLAG) values ('0002', '王芳', '01', 'F')");
    // 0001 is in use, 0002 is switched off by QY_FLAG and 0000 does not exist. For the last two
    // the form must mark nobody, rather than fall back to the first employee.
    for (const auto& [employee, shown] : {std::pair("0001", "0001"), {"0002", ""}, {"0000", ""}}) {
        TFormSetupQX form(nullptr, employee);
        const QTreeWidgetItem* marked = find<QTreeWidget>(form, "holders").currentItem();
        // The code is the part of the entry's text after the last space.
        EXPECT_EQ(marked ? marked->text(0).section(' ', -1) : QString(), shown);
        EXPECT_EQ(find<QTreeWidget>(form, "menus").isEnabled(), marked != nullptr);
    }
}

} // namespace
