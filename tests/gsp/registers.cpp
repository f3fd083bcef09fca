/*
 * Works the quality registers as a user does: it builds a list, triggers its actions by object
 * name, fills the dialog that opens inside dialogHook, and compares messages, grid rows and stored
 * rows. The fixture answers each message box with answer and keeps its text in said. Where no
 * window is needed, tests drive QualityRecord directly; there a field is first set and then
 * reported with changed, which lets the dependent fields follow. Expected numbers follow from the
 * rows inserted at the top of each test.
 */
#include "gsp/registers/registers.h"
#include "core/data/catalogue.h"
#include "core/data/limits.h"
#include "core/excel/excelreader.h"
#include "core/rules/login.h"
#include "core/rules/passwords.h"
#include "core/ui/choicebox.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "gsp/approvals/approvalwindows.h"
#include "gsp/frames/qualityform.h"
#include "gsp/frames/qualityprint.h"
#include "gsp/frames/signing.h"
#include "gsp/maintenance/maintenance.h"
#include "gsp/registers/library.h"
#include "gsp/windows.h"
#include "masterdata/dialogs.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRandomGenerator>
#include <QTest>
#include <QTimer>
#include <QToolButton>

namespace {

// Lists as a user works with them: buttons are pressed, boxes are typed into.
struct Registers : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        // The reply is read when a box opens, so a test can alter answer in the middle of a
        // dialog. A test that needs more than one fixed reply puts its own hook in place of this
        // one.
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return answer;
        };
    }
    void TearDown() override {
        // Both hooks are global and may refer to this fixture or to locals of the test that are
        // already gone, so they are cleared before the base class takes the database down.
        messageBoxHook = nullptr;
        dialogHook = nullptr;
        RunOnBothDatabases::TearDown();
    }

    static void press(QWidget& list, const char* command) { list.findChild<QAction*>(command)->trigger(); }
    static void click(QDialog& dialog, const char* button) {
        dialog.findChild<QPushButton*>(button)->click();
    }
    static void type(QWidget& window, const QString& box, const QString& text) {
        auto* control = window.findChild<QWidget*>(box);
        // A box may be a composite that hands its focus to an inner control, and that control may
        // be a combo box with an editor inside. Both steps are needed, in this order, to reach the
        // line edit. Setting the text doesn't end the entry; where that matters, a test calls
        // finishEntry or presses a button next.
        if (control->focusProxy())
            control = control->focusProxy();
        if (auto* combo = qobject_cast<QComboBox*>(control))
            control = combo->lineEdit();
        control->setFocus();
        qobject_cast<QLineEdit*>(control)->setText(text);
    }
    // As a user who has nothing to say fills in a new record.
    static void fillIn(QDialog& dialog) {
        // Only empty boxes are filled, and every form finishes its entry after each box. A code
        // may bring values for others, and these then count as filled and stay. The "1" used for
        // text matches the codes and names of addWhatRecordsName.
        for (auto* box : dialog.findChildren<QLineEdit*>()) {
            if (box->text().isEmpty() && !box->isReadOnly())
                box->setText(qobject_cast<DateBox*>(box) ? FormDM->BusinessDate.toString(Qt::ISODate) : "1");
            for (auto* boxes : dialog.findChildren<FieldForm*>())
                boxes->finishEntry(); // as leaving the box does
        }
        for (auto* box : dialog.findChildren<QPlainTextEdit*>())
            box->setPlainText("1");
        // Choice boxes with nothing chosen take their first entry; editable ones are left alone,
        // since their text is free.
        for (auto* box : dialog.findChildren<QComboBox*>())
            if (box->currentIndex() < 0 && !box->isEditable())
                box->setCurrentIndex(0);
        // Fetching rows comes last, when the boxes it may depend on are filled.
        if (dialog.findChild<QPushButton*>("btGetData"))
            click(dialog, "btGetData");
    }
    // The drug, the partner and the department's stock that a typed "1" leads to. One batch is on
    // sale (ZT 0) and one is stopped (ZT 1), so both a notice that stops and a notice that resumes
    // sales find a batch to name.
    void addWhatRecordsName() {
        run->execute("insert into BM_YP (BM, MC, TYMC, GG, JXMC, SCCJ, PZWH, JLDW, CCTJ) "
                     "values ('1', '1', '1', '1', '1', '1', '1', '1', '1')");
        run->execute("insert into BM_WLDW (BM, MC, DZ) values ('1', '1', '1')");
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, DWMC, KCSL, KYSL, ZT) values "
                     "('01', '0101', '1', 'B1', '2030-01-01', '1', 1, 1, 0), "
                     "('01', '0101', '1', 'B2', '2030-01-01', '1', 1, 1, 1)");
    }
    // This is the dataset that the grid itself shows: a row made current here is the one that the
    // list's edit and delete commands work on.
    static Dataset& rows(QWidget& list) { return *list.findChild<DataGrid*>("DBGridEh1")->dataset(); }

    void addCheck(const QString& name, const QString& day, const QString& department = "01") {
        run->execute("insert into GSP_YGJKJCJL (XM, JCRQ, BMBM) values (?, ?, ?)", {name, day, department});
    }

    // Messages in the order they appeared. Tests mostly take the last one off, so a later check
    // for an empty list proves that nothing else was said.
    QStringList said;
    QMessageBox::StandardButton answer = QMessageBox::Yes;
};
INSTANTIATE_ON_BOTH(Registers);

// What can be typed into a record, in an order that the seed decides; what the drug and the partner fill in
// stands behind them.
QList<QLineEdit*> typedBoxes(QDialog& dialog, QRandomGenerator& order) {
    QList<QLineEdit*> boxes = dialog.findChildren<QLineEdit*>();
    // The number of the record isn't typed at random, because in some dialogs entering a number
    // opens the record that bears it.
    boxes.removeIf([](const QLineEdit* box) { return box->isReadOnly() || box->objectName() == "ID"; });
    std::shuffle(boxes.begin(), boxes.end(), order);
    // Codes of the drug and the partner move to the front, and the shuffled order is kept within
    // both groups. Otherwise a value typed early could be replaced by what the code brings, and
    // the order would rightly be visible.
    std::ranges::stable_partition(boxes, [](const QLineEdit* box) {
        return QStringList{"YPBM", "DWBM"}.contains(box->objectName());
    });
    return boxes;
}

void enter(QDialog& dialog, QLineEdit& box, const QString& text) {
    box.setText(text);
    for (auto* boxes : dialog.findChildren<FieldForm*>())
        boxes->finishEntry(); // what is refused changes nothing
}

QString contentOf(const QDialog& dialog) {
    // Times of day are cut out, because two dialogs opened a minute apart would otherwise differ
    // without any entry being at fault.
    static const QRegularExpression now("\\d\\d:\\d\\d");
    QStringList texts;
    for (const auto* box : dialog.findChildren<QLineEdit*>())
        texts << box->objectName() + "=" + box->text();
    return texts.join(' ').remove(now);
}

// LAW_SEEDS=100 tries more than the usual few.
TEST_P(Registers, NeitherTheOrderOfEntryNorSecondThoughtsAreSeenInARecord) {
    // The registry of windows outlives a single test, so it is filled only once; a second
    // registration would list windows twice.
    if (windowEntries().isEmpty())
        registerGspWindows();
    addWhatRecordsName();
    int records = 0;
    for (const WindowEntry& entry : windowEntries()) {
        const std::unique_ptr<QWidget> list(entry.create(nullptr));
        auto* add = list->findChild<QAction*>("tbAdd");
        // Kept outside the hook, so that the content reached with the first seed is the measure
        // for all later seeds of the same window.
        QString first;
        // An unset variable reads as 0, so three seeds are tried; LAW_SEEDS=100 gives a hundred. A
        // window without an add command is passed over, and so is the library, whose command asks
        // for a file.
        for (int seed = 0;
             add && entry.key != "GSP_DOC" && seed < std::max(3, qEnvironmentVariableIntValue("LAW_SEEDS"));
             ++seed) {
            dialogHook = [&](QDialog& dialog) {
                // The hook sees every dialog that opens, including those that aren't records;
                // these are left as they are.
                if (!dynamic_cast<QualityForm*>(&dialog))
                    return;
                QRandomGenerator order(seed);
                const QList<QLineEdit*> boxes = typedBoxes(dialog, order);
                // For a date box the number means days before the business date, so each date is a
                // past one and none is refused for lying ahead.
                const auto textFor = [&](const QLineEdit* box, int number) {
                    return qobject_cast<const DateBox*>(box)
                               ? FormDM->BusinessDate.addDays(-number).toString(Qt::ISODate)
                               : QString::number(number);
                };
                // Codes get 1, which exists. Others get a number from 2 to 7 that depends only on
                // the name of the box, so it is the same for every seed and only the order of
                // entry varies.
                for (QLineEdit* box : boxes)
                    enter(dialog, *box,
                          textFor(box, box->objectName().endsWith("BM")
                                           ? 1
                                           : 2 + int(qHash(box->objectName()) % 6)));
                const QString content = contentOf(dialog);
                if (first.isEmpty())
                    first = content;
                EXPECT_EQ(content, first) << entry.key.toStdString();
                // Each box is changed to 9, a value the first round never uses, and then put back.
                // Whatever followed the change must have followed the way back as well.
                for (QLineEdit* box : boxes) {
                    const QString before = box->text();
                    enter(dialog, *box, textFor(box, 9));
                    enter(dialog, *box, before);
                    EXPECT_EQ(contentOf(dialog), content)
                        << (entry.key + " " + box->objectName()).toStdString();
                }
                ++records;
            };
            add->trigger();
        }
    }
    // Guards against a hook that never ran, which would let the test pass without checking a
    // thing. With three seeds a window, more than 90 records need at least 31 windows.
    EXPECT_GT(records, 90);
}

// A misspelt column in a description would show as an empty one.
TEST_P(Registers, EachShowsAllThatItsDialogStores) {
    if (windowEntries().isEmpty())
        registerGspWindows();
    addWhatRecordsName();
    // Set by the hook when a record dialog opened. Windows whose add command opens something else,
    // or nothing, are checked only for their columns.
    bool isUsual = false;
    // Columns that may be empty right after the first save, because a later approval or signature
    // fills them. The hook extends the list according to the buttons it finds in the dialog.
    QStringList signedLater = {"SHR", "SHRQ"};
    dialogHook = [&](QDialog& dialog) {
        isUsual = dynamic_cast<QualityForm*>(&dialog);
        if (!isUsual)
            return;
        for (auto* box : dialog.findChildren<QPlainTextEdit*>()) { // a pasted report stays whole
            box->setPlainText(QString(1000, u'字'));
            EXPECT_EQ(box->toPlainText().size(), 1000) << box->objectName().toStdString();
        }
        if (auto* item = dialog.findChild<QComboBox*>("XM"); dialog.objectName() == "TFormGSP_SJXGJL_Add") {
            item->setEditText("规格");
            signedLater << "YJ";
        }
        if (dialog.findChild<QWidget*>("btSign"))
            signedLater << "FZR";
        if (dialog.findChild<QWidget*>("btQZ1"))
            signedLater << QStringList{"QZ1", "QZ2", "QZ3", "RQ2", "RQ3"};
        fillIn(dialog);
        click(dialog, "btSave");
    };
    for (const WindowEntry& entry : windowEntries()) {
        const std::unique_ptr<QWidget> list(entry.create(nullptr));
        // Checked before anything is added: each column of the grid has to exist in the list's
        // data.
        for (const GridColumn& column : list->findChild<DataGrid*>("DBGridEh1")->columns())
            EXPECT_TRUE(rows(*list).has(column.field))
                << entry.caption.toStdString() << " " << column.field.toStdString();
        // This list is searched by a name and refuses to search without one.
        if (entry.key == "GSP_YGJKDA")
            type(*list, "Edit1", "1");
        // Reset for each window, since a hook that doesn't run would leave the values of the
        // window before.
        isUsual = false;
        signedLater = {"SHR", "SHRQ"};
        if (auto* add = list->findChild<QAction*>("tbAdd");
            add && entry.key != "GSP_DOC") // it asks for a file
            add->trigger();
        if (!isUsual)
            continue;
        EXPECT_EQ(said.takeLast(), "保存成功！") << entry.caption.toStdString();
        ASSERT_TRUE(rows(*list).current()) << entry.caption.toStdString();
        // The saved record has become the current row, so each column that the list shows must now
        // have a value or be one that is signed later.
        for (const GridColumn& column : list->findChild<DataGrid*>("DBGridEh1")->columns())
            EXPECT_TRUE(signedLater.contains(column.field) ||
                        !rows(*list).current().text(column.field).isEmpty())
                << entry.caption.toStdString() << " " << column.field.toStdString();
    }
}

TEST_P(Registers, NoRecordIsStoredWithoutTheDayThatItsListSearchesBy) {
    if (windowEntries().isEmpty())
        registerGspWindows();
    addWhatRecordsName();
    // With a machine, an instrument and a carrier to choose, the dialogs can be filled in
    // completely, and the refusal below can only be about the missing day.
    run->execute("insert into GSP_SBXX (BMBM, SBBH, SBMC) values ('01', '1', '1')");
    run->execute("insert into GSP_JLQJ (BMBM, QJBH, QJMC) values ('01', '1', '1')");
    run->execute("insert into GSP_CYDW (DWMC) values ('1')");
    for (const WindowEntry& entry : windowEntries()) {
        const std::unique_ptr<QWidget> list(entry.create(nullptr));
        auto* add = list->findChild<QAction*>("tbAdd");
        if (!add || !list->findChild<QWidget*>("PeriodFrom"))
            continue;
        dialogHook = [&](QDialog& dialog) {
            if (!dynamic_cast<QualityForm*>(&dialog))
                return;
            fillIn(dialog);
            // Filling in may have caused messages of its own. value(0) below yields an empty text
            // when nothing was said, so a record that is stored silently fails the check instead
            // of ending the run.
            said.clear();
            for (auto* box : dialog.findChildren<DateBox*>())
                box->clear();
            click(dialog, "btSave");
            EXPECT_TRUE(said.value(0).startsWith("请先填写[")) << entry.caption.toStdString();
        };
        add->trigger();
    }
}

TEST_P(Registers, AListHoldsItsPeriodAndTheUsersDepartments) {
    run->execute(
        "insert into BM_BM (BM, MC, FL, CC, QY_FLAG, LX) values ('0101', '柜台', '01', 1, 'T', '门店'), "
        "('02', '分店', '*', 0, 'T', '门店')");
    const QDate today = FormDM->BusinessDate;
    // Half past six in the evening of the period's last day: a bound compared with midnight would
    // lose these rows.
    for (const char* department : {"01", "0101", "02"})
        run->execute("insert into GSP_YSZGFWJL (BMBM, FWSJ) values (?, ?)",
                     {department, today.toString(Qt::ISODate) + " 18:30:00"});
    // Tomorrow lies outside the period; if it were found, 01 would appear twice in the results.
    run->execute("insert into GSP_YSZGFWJL (BMBM, FWSJ) values ('01', ?)", {today.addDays(1)});

    const auto found = [&](const QString& department) {
        QualityList list(duties);
        list.findChild<ChoiceBox*>("DBLookupComboboxEh_BM")->setValue(department);
        EXPECT_TRUE(rows(list).isEmpty()) << "nothing is searched before the user asks";
        press(list, "tbHZ");
        QStringList departments;
        for (int i = 0; i < rows(list).count(); ++i)
            departments << rows(list).at(i).text("BMBM");
        return departments.join(" ");
    };
    EXPECT_EQ(found("%"), "01 0101 02");
    EXPECT_EQ(found("01"), "01 0101") << "a department includes those below it";
    // Asking for all departments never reaches further than the rights: with '02' only that one is
    // left, and without any rights the list stays empty.
    run->becomeEmployee("0007", {}, {}, "'02'");
    EXPECT_EQ(found("%"), "02");
    run->becomeEmployee("0008");
    EXPECT_EQ(found("%"), "");
}

TEST_P(Registers, AListIsAskedForWhatItsColumnsHold) {
    const QDate today = FormDM->BusinessDate;
    run->execute("insert into BM_YP (BM, MC, YSSX) values ('A1', '阿莫西林', '一般药品')");
    // Each pair differs in the value that is asked for. Both orders even name the same partner
    // code, so only the name stored with the order can tell them apart.
    for (const char* which : {"甲", "乙"}) {
        run->execute("insert into GSP_YGPXJL (BMBM, XM, SKR, PXSJ) values ('01', '张三', ?, ?)",
                     {which, today});
        run->execute("insert into GSP_YHJL (BMBM, YPBM, SCPH, RQ) values ('01', 'A1', ?, ?)", {which, today});
        run->execute("insert into DHD_ZB (ID, BMBM, DWBM, DWMC, RQ, SH) values (?, '01', 'S1', ?, ?, 'T')",
                     {which, which, today});
        run->execute("insert into DHD_MX (ID, XH, YPBM, SL) values (?, 1, 'A1', 1)", {which});
    }
    struct Question {
        const QualityListKind& list;
        QString item, column;
    };
    for (const Question& question : {Question{trainings, "授课人", "SKR"},
                                     {maintenanceRecords, "产品批号", "SCPH"},
                                     {drugPurchases, "往来单位", "DWMC"}}) {
        dialogHook = [&](QDialog& dialog) {
            Dataset& asked = *dialog.findChild<DataGrid*>()->dataset();
            // The condition dialog is itself a grid with one row for each item; the wanted value
            // goes into the row of that caption.
            asked.find({{"MC", question.item}}).set("Z1", "乙");
            click(dialog, "btOK");
        };
        QualityList list(question.list);
        // The condition is entered first, because it is the next search that applies it.
        press(list, "tbTJ");
        press(list, "tbHZ");
        EXPECT_EQ(column(rows(list), question.column), "乙") << qPrintable(question.item);
    }
}

TEST_P(Registers, AWorkbookSaysWhatItsRowsWereSearchedBy) {
    QString file;
    QTimer whileItAsks;
    // Exporting waits in a modal file dialog, so nothing after the trigger runs until it closes.
    // The timer still fires in the dialog's own event loop, enters the name and accepts. When no
    // file dialog is open it does nothing.
    whileItAsks.callOnTimeout([&] {
        if (auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget())) {
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(file);
            // accept is protected in QFileDialog but public in its base class, hence the cast.
            static_cast<QDialog*>(dialog)->accept();
        }
    });
    whileItAsks.start(1);
    const auto headingOf = [&](QualityList& list) {
        file = FormDM->DataFolder + "/" + list.objectName() + FormDM->UserCode + ".xlsx";
        press(list, "tbDC");
        // The second row of the sheet holds the heading. What was searched by is its last part,
        // behind four spaces, and of that the piece after the last wide space.
        return readExcel(file).at(0).rows.at(1).at(0).toString().section("    ", -1).section("　", -1);
    };
    QualityList list(healthChecks);
    press(list, "tbHZ");
    // The box is changed after the search, while the rows still come from all departments; the
    // heading has to describe the rows and not the box.
    list.findChild<ChoiceBox*>("DBLookupComboboxEh_BM")->setValue("01"); // for the next search
    EXPECT_EQ(headingOf(list), "部门:全部");

    // Here the filter works as it is typed, without a search, and the heading must follow it too.
    QualityList approvals(supplierApprovals());
    type(approvals, "Edit_FilterContent", "惠民");
    EXPECT_EQ(headingOf(approvals), "过滤:惠民");

    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    QualityList supplied(suppliedDrugs);
    type(supplied, "Edit_YPBM", "A1");
    press(supplied, "tbHZ");
    EXPECT_EQ(headingOf(supplied), "品种:阿莫西林");

    run->execute(
        "insert into BM_BM (BM, MC, FL, CC, QY_FLAG, LX) values ('02', '分店', '*', 0, 'T', '门店')");
    run->becomeEmployee("0007", {}, {}, "'02'");
    run->execute("update BM_BM set QY_FLAG = 'F' where BM = '02'"); // its records remain
    QualityList ofBranch(healthChecks);
    press(ofBranch, "tbHZ");
    EXPECT_EQ(headingOf(ofBranch), "部门:分店");
}

TEST_P(Registers, RecordsAreEnteredEditedAndDeleted) {
    const QString today = FormDM->BusinessDate.toString(Qt::ISODate);
    for (const char* name : {"张三", "李四", "王五"})
        addCheck(name, today);
    QualityList list(healthChecks);
    press(list, "tbHZ");
    // Starts in the middle of three records, so there is a neighbour on both sides and the place
    // to return to can be told from the first row.
    rows(list).setCurrent(rows(list).at(1));

    answer = QMessageBox::No;
    dialogHook = [&](QDialog& dialog) {
        auto* last = dialog.findChild<QLineEdit*>("BZ");
        last->setFocus();
        // goOn moves the focus on as the Enter key does.
        goOn(last);
        EXPECT_EQ(dialog.focusWidget()->objectName(), "btSave") << "behind the last box";
        // From the second record this reaches the first, where the button switches itself off. No
        // question appears, since nothing had been edited.
        click(dialog, "btPrior");
        EXPECT_FALSE(dialog.findChild<QPushButton*>("btPrior")->isEnabled());
        EXPECT_TRUE(said.isEmpty()) << "nothing was changed";
        type(dialog, "XM", "");
        // The name was cleared, so leaving the record asks. With No the dialog stays on the same
        // record, and the save that follows is refused for the empty name.
        click(dialog, "btNext");
        EXPECT_EQ(said.takeLast(), "数据还没有保存，您确信要退出吗？");
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "请先填写[姓名]！");
        type(dialog, "XM", "张三丰");
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "保存成功！");
        click(dialog, "btExit");
    };
    press(list, "tbEdit");
    EXPECT_TRUE(said.isEmpty());
    // The rows were inserted without a user, so the name of the present one shows that saving
    // stamps the record.
    EXPECT_EQ(rows(list).at(0).text("XM") + rows(list).at(0).text("CZY"), "张三丰管理员");
    EXPECT_EQ(rows(list).current().text("XM"), "李四") << "where editing began";

    // With No all three records stay; with Yes the current one goes from the list and from the
    // table.
    press(list, "tbDelete");
    EXPECT_EQ(rows(list).count(), 3);
    answer = QMessageBox::Yes;
    press(list, "tbDelete");
    EXPECT_EQ(rows(list).count(), 2);
    EXPECT_EQ(run->value("select count(*) from GSP_YGJKJCJL where XM = '李四'").toInt(), 0);
}

TEST_P(Registers, AHealthFileHoldsAllChecksOfOneEmployee) {
    const int year = FormDM->BusinessDate.year();
    // Three checks of which one counts: the second belongs to a longer name that merely begins the
    // same way, and the third lies a day before this year. The first is in a department that the
    // employee has no right to, and is found all the same.
    addCheck("张三", QString("%1-01-01").arg(year), "09");
    addCheck("张三丰", QString("%1-01-01").arg(year));
    addCheck("张三", QString("%1-12-31").arg(year - 1));
    run->becomeEmployee("0008");
    QualityList list(healthFile);
    // Without a name the file would mix the checks of many people, so the search is refused.
    press(list, "tbHZ");
    EXPECT_EQ(said.takeLast(), "请先填写[姓名]！");
    type(list, "Edit1", "张三");
    press(list, "tbHZ");
    EXPECT_EQ(rows(list).count(), 1) << "in a department that he may not see otherwise";
    run->execute("insert into BM_YG (BM, MC) values ('77', '张弓')");
    // The table of former names ties employee 77 to the name the old check was stored under, so
    // asking for the present name still finds it.
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YG.77', '张三')"); // was called so
    type(list, "Edit1", "张弓");
    press(list, "tbHZ");
    EXPECT_EQ(rows(list).count(), 1);
}

TEST_P(Registers, ARecordIsFoundByThePresentNamesOfWhatItNames) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '羟氨苄青霉素')");
    run->execute("insert into BM_YG (BM, MC) values ('77', '张弓')");
    // The records keep the names they were written with. Here the drug and the employee have since
    // been renamed, and only the former names lead from the present ones to the records.
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YP.A1', '阿莫西林'), ('BM_YG.77', '张三')");
    // The second record bears the same old drug name under another code and has another clerk, so
    // a search by the former name alone would find one row too many.
    run->execute("insert into GSP_BHGYPCLJL (BMBM, YPBM, YPMC, CLRQ, JBR) values "
                 "('01', 'A1', '阿莫西林', ?, '张三'), ('01', 'A2', '阿莫西林', ?, '李四')",
                 {FormDM->BusinessDate, FormDM->BusinessDate});
    QualityList list(unfitDrugs);
    const std::array<QString, 2> names[] = {{"药品名称", "羟氨苄"}, {"经办人", "张弓"}};
    for (const auto& [item, name] : names) {
        dialogHook = [&](QDialog& dialog) {
            dialog.findChild<DataGrid*>()->dataset()->find({{"MC", item}}).set("Z1", name);
            click(dialog, "btOK");
        };
        press(list, "tbTJ");
        press(list, "tbHZ");
        EXPECT_EQ(rows(list).count(), 1) << item.toStdString();
    }
}

TEST_P(Registers, TheNextRecordDoesntTakeThePlaceOfTheOneJustSaved) {
    const auto names = [this] { return run->value("select min(XM) from GSP_YGPXJL").toString(); };
    dialogHook = [&](QDialog& dialog) {
        // Returns how many messages the save caused: 1 is either the result or a question answered
        // with No, 2 is a question answered with Yes followed by the result.
        const auto save = [&](const char* field, const QString& text) {
            type(dialog, field, text);
            said.clear();
            click(dialog, "btSave");
            return said.size();
        };
        EXPECT_EQ(save("XM", "张三"), 1);
        // A field filled in later completes the same record, so no question is asked. A different
        // name makes it look like the next record, and then it is.
        EXPECT_EQ(save("KSCJ", "95"), 1) << "this was still missing";
        answer = QMessageBox::No;
        // Refusing leaves the stored name as it was; after Yes the same row carries the new one.
        EXPECT_EQ(save("XM", "李四"), 1);
        EXPECT_EQ(names(), "张三");
        answer = QMessageBox::Yes;
        EXPECT_EQ(save("XM", "李四"), 2) << "the name was wrong";
        EXPECT_EQ(names(), "李四");
    };
    QualityList list(trainings);
    press(list, "tbAdd");

    run->execute("insert into GSP_CYDW (DWMC) values ('一号物流')");
    QualityRecord note(*transports.record);
    note.create();
    for (const char* field : {"FHDZ", "DWBM", "SHDW", "SHDZ", "JSY", "CPH"})
        note.head().set(field, "1");
    note.head().set("DWID", run->value("select ID from GSP_CYDW"));
    note.save();
    note.head().set("SHDZ", "2");
    EXPECT_TRUE(note.replacesSaved()) << "nor does the next note";
    // Opening a stored note starts afresh: the same change that counted as another note after a
    // save is now an ordinary correction.
    note.open(note.head().text("ID"));
    note.head().set("SHDZ", "2");
    EXPECT_FALSE(note.replacesSaved()) << "it was opened to be changed";
}

TEST_P(Registers, ARecordTakesOverWhatItsDrugSays) {
    run->execute(
        "insert into BM_YP (BM, MC, JP, GG, QY_FLAG) values ('A1', '阿莫西林', 'AMXL', '24粒', 'T'), "
        "('A2', '阿司匹林', 'ASPL', '30片', 'F')");
    dialogHook = [&](QDialog& dialog) {
        const RowView& record = static_cast<QualityForm&>(dialog).record();
        // Joins code, name and pack size of the record with the last message, so one comparison
        // shows both what was taken over and how the save ended.
        const auto enter = [&](const QString& text) {
            type(dialog, "YPBM", text);
            click(dialog, "btSave");
            return record.text("YPBM") + record.text("YPMC") + record.text("YPGG") + said.takeLast();
        };
        // Part of a name is enough to find the drug. A search without a match and an emptied box
        // both leave the drug as it was, and initials typed in small letters find the second one.
        EXPECT_EQ(enter("西林"), "A1阿莫西林24粒保存成功！");
        EXPECT_EQ(enter("维生素"), "A1阿莫西林24粒无符合条件的药品！");
        EXPECT_EQ(enter(""), "A1阿莫西林24粒保存成功！");
        EXPECT_EQ(enter("aspl"), "A2阿司匹林30片保存成功！") << "out of use, but somebody brings it back";
        type(dialog, "SL", "0");
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "[数量]不能为零！");
        auto* code = dialog.findChild<QLineEdit*>("YPBM");
        // The focus goes elsewhere first, so that the click enters the box anew. Its old content
        // has to be replaced by the next key and not extended.
        dialog.findChild<QLineEdit*>("SL")->setFocus();
        QTest::mouseClick(code, Qt::LeftButton);
        QTest::keyClicks(code, "A1");
        EXPECT_EQ(code->text(), "A1") << "the next code joined the last";
    };
    QualityList list(recoveries);
    press(list, "tbAdd");
}

TEST_P(Registers, AQuantityThatIsTypedBeforeTheDrugStays) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林'), ('A2', '阿司匹林')");
    dialogHook = [](QDialog& dialog) {
        // Ends the entry of one box and returns the quantity that stands in the record afterwards.
        const auto quantityAfter = [&](const char* box, const QString& text) {
            enter(dialog, *dialog.findChild<QLineEdit*>(box), text);
            return static_cast<QualityForm&>(dialog).record().number("SL");
        };
        EXPECT_EQ(quantityAfter("SL", "8"), 8);
        // The first drug keeps the 8 that was typed ahead of it. Changing to a second drug starts
        // again with 1, because the 8 belonged to the first.
        EXPECT_EQ(quantityAfter("YPBM", "A1"), 8);
        EXPECT_EQ(quantityAfter("YPBM", "A2"), 1) << "it was that of another drug";
    };
    QualityList list(destructions);
    press(list, "tbAdd");
}

TEST_P(Registers, ZeroDegreesAreATemperature) {
    QualityRecord sample(*climateSamples.record);
    sample.create();
    for (const char* field : {"DeviceName", "Measure", "Recorder"})
        sample.head().set(field, "无");
    // A new sample has no temperature yet, and this isn't the same as 0: the empty field is
    // refused, while a zero typed on purpose is accepted.
    EXPECT_EQ(refusalOf([&] { sample.save(); }), "请先填写[温度]！");
    sample.head().set("Temperature", 0);
    sample.head().set("Humid", 0);
    EXPECT_EQ(refusalOf([&] { sample.save(); }), "");
}

TEST_P(Registers, ARefusalThatChangesIsSignedAnew) {
    QualityRecord report(rejectionReport);
    report.create();
    const Row head = report.head();
    const auto signers = [&] { return head.text("QZ1") + "," + head.text("QZ2") + "," + head.text("QZ3"); };
    // Two of three steps are signed. Changing the third opinion touches neither signature, but
    // changing the quantity clears both, as it alters what they signed.
    signStep(head, 1, "李四");
    signStep(head, 2, FormDM->UserName);
    report.changed("YJ3");
    EXPECT_EQ(signers(), "李四," + FormDM->UserName + ",");
    report.changed("SL");
    EXPECT_EQ(signers(), ",,") << "he signs after her";
}

TEST_P(Registers, DaysFollowEachOther) {
    const struct {
        const char *table, *earlier, *later;
    } pairs[] = {{"SHD_ZB", "QYSJ", "DHSJ"},
                 {"GSP_YPBLFYBG", "BLFY_FSRQ", "YY_BGRQ"},
                 {"GSP_KJYWJCJL", "JCRQ", "FCRQ"},
                 {"GSP_BHGYPCLJL", "SCRQ", "YXQZ"},
                 {"GSP_BHGYPCLJL", "GJRQ", "CLRQ"}};
    for (const auto& [table, earlier, later] : pairs) {
        // The rows are never stored; only the rule between two dates of a record is asked.
        Dataset records = Dataset::ofTable(table);
        const Row record = records.append();
        record.set(earlier, FormDM->BusinessDate);
        const auto refusal = [&] { return limitRefusal(record, record.column(earlier)); };
        // As long as the later day is missing, the earlier one has nothing to be compared with and
        // is accepted.
        EXPECT_EQ(refusal(), "") << table;
        // One day too early is enough for the refusal, which is reported for the earlier field
        // although the later one was set last.
        record.set(later, FormDM->BusinessDate.addDays(-1));
        EXPECT_TRUE(refusal().contains("不能晚于")) << table;
    }
}

TEST_P(Registers, OnlyPlansAndNoticesLieAhead) {
    // The tables whose required days may lie in the future. A new GSP_ table with such a day joins
    // the loop below by itself and fails there until it either refuses tomorrow or is entered
    // here.
    const QStringList ahead = {"GSP_YGPXJHYLB", "GSP_YHJH_ZB", "GSP_JCJH_ZB",
                               "GSP_TSTZD",     "GSP_JTTZD",   "GSP_YSD"};
    const QString tomorrow = FormDM->BusinessDate.addDays(1).toString(Qt::ISODate);
    const auto refusal = [&](const Column& day) {
        return refusalOf([&] { readEntry(day, 0, "日期", tomorrow); });
    };
    // Goes through the whole catalogue, but only date columns that must be filled are checked:
    // tomorrow has to be accepted just where the table stands in the list above.
    for (const TableInfo& table : Catalogue::instance().tables())
        for (const Column& column : table.columns)
            if (table.name.startsWith("GSP_") && column.isDate() && Limits::of(column).isFilled)
                EXPECT_EQ(refusal(column).isEmpty(), ahead.contains(table.name))
                    << qPrintable(table.name + "." + column.name);
    // These days aren't reached by the loop or deserve a check by name, two of them because their
    // tables have another prefix.
    for (const auto& [table, day] : {std::pair("SHD_ZB", "DHSJ"), {"YSD_MX", "DHRQ"}, {"GSP_SBSYJL", "TZSJ"}})
        EXPECT_EQ(refusal(Dataset::ofTable(table).column(day)), "[日期]不能晚于今天！") << table;
}

TEST_P(Registers, OnlyTheSignerChangesWhatHeSigned) {
    run->execute("insert into BM_YG (BM, MC, DLMC, BMBM, GW, MM, QY_FLAG) "
                 "values ('0011', '赵主任', 'zhao', '01', '负责人', ?, 'T')",
                 {hashPassword("secret")});
    dialogHook = [](QDialog& dialog) {
        // The signing window opens while the outer dialog's hook is still running, and it calls
        // the same hook again. This branch answers it with the password and returns before the
        // fields of the record are touched.
        if (dialog.objectName() == "TFormSign") {
            type(dialog, "Edit1", "secret");
            return dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
        }
        type(dialog, "BSZS", "3");
        type(dialog, "BSZE", "60");
        dialog.findChild<QToolButton*>("btSign")->click();
        const auto signer = [&] { return dialog.findChild<QLineEdit*>("FZR")->text(); };
        EXPECT_EQ(signer(), "赵主任");
        // The signature belongs to the values it was given for. A changed number clears it as soon
        // as the entry is finished, so it has to be signed again.
        type(dialog, "BSZS", "300");
        dialog.findChild<FieldForm*>()->finishEntry();
        EXPECT_EQ(signer(), "") << "he signed for 3";
        auto* reason = dialog.findChild<QPlainTextEdit*>("BSYY");
        // The reason still has the focus when the sign button is pressed. Its text must be taken
        // over before the signature, as the saved row is expected to keep the signer.
        reason->setFocus();
        reason->setPlainText("破损");
        dialog.findChild<QToolButton*>("btSign")->click();
        click(dialog, "btSave");
        EXPECT_FALSE(dialog.findChild<QPushButton*>("btSave")->isEnabled());
    };
    QualityList list(lossApprovals);
    press(list, "tbAdd");
    EXPECT_EQ(rows(list).at(0).text("FZR"), "赵主任");

    // Opens the current record and reports whether it could be saved. The user who entered it
    // can't change it once another has signed; the signer can.
    const auto canSave = [&] {
        bool can = false;
        dialogHook = [&](QDialog& dialog) { can = dialog.findChild<QPushButton*>("btSave")->isEnabled(); };
        press(list, "tbEdit");
        return can;
    };
    EXPECT_FALSE(canSave());
    // Switches to the signer and gives him the department, then searches again so that the list is
    // his.
    becomeUser("0011");
    FormDM->DeptRights = "'01'";
    press(list, "tbHZ");
    EXPECT_TRUE(canSave());
}

TEST_P(Registers, AnotherCarrierHasOtherDrivers) {
    run->execute("insert into GSP_CYDW (DWMC) values ('一号物流'), ('二号物流')");
    run->execute("insert into GSP_SJXX (DWID, XM) select ID, '张三' from GSP_CYDW where DWMC = '一号物流'");
    QualityRecord note(*transports.record);
    note.create();
    // Setting the field alone changes nothing else; it is changed that clears the driver and the
    // plate of the carrier chosen before.
    const auto choose = [&](const char* carrier) {
        note.head().set("DWID", run->value("select ID from GSP_CYDW where DWMC = ?", {carrier}));
        note.changed("DWID");
    };
    choose("一号物流");
    note.head().set("JSY", "张三");
    note.head().set("CPH", "江A0001");
    choose("二号物流");
    EXPECT_EQ(note.head().text("JSY") + note.head().text("CPH"), "");
}

TEST_P(Registers, ARepairBelongsToAMachineAndItsDepartment) {
    run->execute(
        "insert into BM_BM (BM, MC, FL, CC, QY_FLAG, LX) values ('02', '分店', '*', 0, 'T', '门店')");
    run->execute("insert into GSP_SBXX (BMBM, BMMC, SBBH, SBMC) values ('01', '本店', 'K1', '空调'), "
                 "('02', '分店', 'L1', '冷藏柜')");
    QualityList list(machines);
    press(list, "tbHZ");
    rows(list).setCurrent(rows(list).at(1));
    // Making a row current moves only the position in the data. The grid has to report the move
    // before the tables below show what belongs to the other machine.
    list.grid()->moved();
    const auto& repairs = *list.findChild<DataGrid*>("DBGridEh3");
    // Hides the fixture's press for the rest of this test: the commands for repairs hang on their
    // own grid and not on the list.
    const auto press = [&](const char* command) { repairs.findChild<QAction*>(command)->trigger(); };

    dialogHook = [&](QDialog& dialog) {
        const RowView& repair = static_cast<QualityForm&>(dialog).record();
        // A new repair starts with the machine that is current in the list, here the second one
        // with its department.
        EXPECT_EQ(repair.text("BMMC") + repair.text("SBMC"), "分店冷藏柜");
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "保存成功！");

        auto* department = dialog.findChild<ChoiceBox*>("DBLookupComboboxEh_BM");
        // The machine chosen before belongs to the other department, so it is dropped and the save
        // refused until one is chosen. The box then offers only the machine of 01.
        department->setCurrentIndex(department->findData("01"));
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "请先选择[设备]！") << "the machine is the other department's";
        auto* machine = dialog.findChild<ChoiceBox*>("SBID");
        EXPECT_EQ(machine->count(), 1);
        machine->setCurrentIndex(0);
        click(dialog, "btSave");
        EXPECT_EQ(repair.text("BMMC") + repair.text("SBMC"), "本店空调");
    };
    press("PopupMenu_ADD");
    // The list still stands on the second machine, and the repair now belongs to the first, so it
    // appears only after moving there.
    EXPECT_TRUE(repairs.dataset()->isEmpty()) << "it has moved to the other machine";
    rows(list).setCurrent(rows(list).at(0));
    list.grid()->moved();
    EXPECT_EQ(repairs.dataset()->count(), 1);
    press("PopupMenu_DELETE");
    EXPECT_EQ(run->value("select count(*) from GSP_SBJXWHJL").toInt(), 0);
}

TEST_P(Registers, WhatBelongsToAMachineStaysSorted) {
    run->execute("insert into GSP_SBXX (BMBM, BMMC, SBBH, SBMC) values ('01', '本店', 'K1', '空调')");
    for (const char* reason : {"3", "1", "2"})
        run->execute("insert into GSP_SBSYJL (SBID, JLRQ, SYYY) select ID, '2026-06-01', ? from GSP_SBXX",
                     {reason});
    QualityList list(machines);
    // The window must be shown for the title to have a place that the mouse can click on.
    list.show();
    press(list, "tbHZ");
    auto* uses = list.findChild<DataGrid*>("DBGridEh2");
    QTest::mouseClick(uses->viewport(), Qt::LeftButton, {}, uses->titleRect("SYYY").center());
    ASSERT_EQ(column(*uses->dataset(), "SYYY"), "1 2 3");
    // The dialog opens and ends without a change. Returning from it reads the rows again, and they
    // must keep the order the click gave them instead of falling back to 3 1 2.
    dialogHook = [](QDialog&) {};
    uses->findChild<QAction*>("PopupMenu_EDIT")->trigger();
    EXPECT_EQ(column(*uses->dataset(), "SYYY"), "1 2 3");
}

TEST_P(Registers, AMachineStopsAfterItBegan) {
    run->execute("insert into GSP_SBXX (BMBM, BMMC, SBBH, SBMC) values ('01', '本店', 'K1', '空调')");
    QualityRecord use(*machineUses.record);
    use.create();
    use.head().set("SBID", run->value("select ID from GSP_SBXX"));
    // A new use already has its start. Ending a minute before it is refused, while ending at the
    // very same moment is allowed.
    use.head().set("TZSJ", use.head().moment("KSSJ").addSecs(-60));
    EXPECT_EQ(refusalOf([&] { use.save(); }), "[开始时间]不能晚于[停止时间]！");
    use.head().set("TZSJ", use.head().moment("KSSJ"));
    use.save();
}

TEST_P(Registers, PurchasesAreReadFromAuditedOrders) {
    const struct {
        const char *code, *kind, *mark;
        int quantity;
    } drugs[] = {{"A1", "一般药品", "", 1},
                 {"A2", "特殊药品", "", 1},
                 {"A3", "一般药品", "*", 1},
                 {"A4", "一般药品", "", 0},
                 {"H1", "中药饮片", "", 1}};
    // One audited order and one that isn't, both in the last second of the day, which still
    // belongs to the period.
    for (const char* audited : {"T", "F"})
        run->execute("insert into DHD_ZB (ID, RQ, BMBM, SH) values (?, ?, '01', ?)",
                     {audited, FormDM->BusinessDate.toString(Qt::ISODate) + " 23:59:59", audited});
    int line = 0;
    // Each drug stands in both orders. A1 and A2 are expected among the drugs and H1 among the
    // herbal pieces; A3 drops out for its mark and A4 for its quantity of 0. A name that came
    // twice would betray the order that isn't audited.
    for (const auto& [code, kind, mark, quantity] : drugs) {
        run->execute("insert into BM_YP (BM, MC, YSSX, BJ) values (?, ?, ?, ?)", {code, code, kind, mark});
        for (const char* order : {"T", "F"})
            run->execute("insert into DHD_MX (ID, XH, YPBM, YPMC, SL, DJ) values (?, ?, ?, ?, ?, 2)",
                         {order, ++line, code, code, quantity});
    }
    const auto found = [](const QualityListKind& kind) {
        QualityList list(kind);
        press(list, "tbHZ");
        QStringList names;
        for (int i = 0; i < rows(list).count(); ++i)
            names << rows(list).at(i).text("YPMC");
        // Adds whether the column DJ is shown: the same list hides it from an employee who has
        // only a department and no further rights.
        return names.join(" ") + (list.grid()->isShown("DJ") ? "" : " without cost");
    };
    EXPECT_EQ(found(drugPurchases), "A1 A2");
    EXPECT_EQ(found(herbalPiecePurchases), "H1");
    run->becomeEmployee("0007", {}, {}, "'01'");
    EXPECT_EQ(found(herbalPiecePurchases), "H1 without cost");
}

TEST_P(Registers, TransfersHideTheirCostAmongSales) {
    run->execute("insert into BM_YG (BM, MC, QY_FLAG) values ('0011', '赵', 'T')");
    becomeUser("0011");
    QualityList list(outboundReviews);
    press(list, "tbHZ");
    EXPECT_TRUE(list.grid()->isShown("DJ"));
    // The box only prepares the next search; once that has brought the transfers in, the column
    // disappears even for a user who sees it among sales.
    list.findChild<QCheckBox*>("CheckBox1")->click();
    press(list, "tbHZ");
    EXPECT_FALSE(list.grid()->isShown("DJ"));
}

TEST_P(Registers, AnApprovedNoticeStopsABatchInTheWholeDepartment) {
    run->execute("insert into BM_YP (BM, MC, JP, CB_FLAG) values ('A1', '阿莫西林', 'AMXL', 'A')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, DWMC, KCSL, KYSL, YXQZ) values "
                 "('01', '0101', 'A1', 'B1', '华东医药', 4, 4, '2030-01-01'), "
                 "('01', '0102', 'A1', 'B1', '康健医药', 2, 2, '2030-01-01'), "
                 "('01', '0101', 'A1', 'B2', '华东医药', 9, 9, '2031-01-01')");
    // Sums KYSL over the stopped rows: 4 + 2 = 6 means batch B1 in both storehouses, while a
    // stopped B2 would add 9.
    const auto stopped = [&] { return run->value("select sum(KYSL) from KC_KCDTB where ZT = 1").toInt(); };
    QString number;
    dialogHook = [&](QDialog& dialog) {
        type(dialog, "YPBM", "amxl");
        // Approving saves first, so the missing reason is reported here, and the notice is stored
        // and approved by a single button the second time.
        click(dialog, "btOK");
        EXPECT_EQ(said.takeLast(), "请先填写[停售原因]！");
        type(dialog, "TSYY", "抽检不合格");
        click(dialog, "btOK");
        EXPECT_EQ(said.takeLast(), "审核通过成功！");
        const RowView notice = static_cast<QualityForm&>(dialog).record();
        // The same batch came from two suppliers, one in each storehouse; the notice names both
        // and adds up their quantities.
        EXPECT_EQ(notice.text("GHQY"), "华东医药、康健医药");
        EXPECT_EQ(notice.number("SL"), 6);
        EXPECT_FALSE(dialog.findChild<QPushButton*>("btSave")->isEnabled());
    };
    QualityList stops(saleStops);
    press(stops, "tbAdd");
    EXPECT_EQ(stopped(), 6) << "the batch that expires first, in both storehouses";
    number = rows(stops).current().text("ID");

    dialogHook = [&](QDialog& dialog) {
        type(dialog, "YPBM", "amxl");
        // The typed code isn't taken over until a button ends the entry, so no batch is offered
        // yet. After that it is only B1, because B2 was never stopped.
        EXPECT_EQ(dialog.findChild<ChoiceBox*>("SCPH")->count(), 0);
        click(dialog, "btSave");
        EXPECT_EQ(dialog.findChild<ChoiceBox*>("SCPH")->count(), 1)
            << "only what is stopped can be sold again";
        click(dialog, "btOK");
    };
    QualityList resumptions(saleResumptions);
    press(resumptions, "tbAdd");
    EXPECT_EQ(stopped(), 0);

    // Withdrawing the resumption puts the earlier stop back into force, and the message tells the
    // user so.
    dialogHook = [](QDialog& dialog) { click(dialog, "btNotOK"); };
    press(resumptions, "tbEdit");
    EXPECT_EQ(said.takeLast(), "取消审核成功！该批号现为停售状态。");
    EXPECT_EQ(stopped(), 6);
    EXPECT_EQ(run->value("select SH from GSP_JTTZD").toString(), "F");
    // The dialog begins with a new number. Typing that of the stored notice opens it in place of
    // the new one, so the button that withdraws acts on the approved stop and the batch is free
    // again.
    dialogHook = [&](QDialog& dialog) {
        EXPECT_NE(static_cast<QualityForm&>(dialog).record().text("ID"), number);
        type(dialog, "ID", number);
        dialog.findChild<FieldForm*>()->finishEntry();
        click(dialog, "btNotOK");
        EXPECT_FALSE(dialog.findChild<QPushButton*>("btNotOK")->isEnabled()) << "typing its number opened it";
    };
    press(stops, "tbAdd");
    EXPECT_EQ(stopped(), 0);
}

TEST_P(Registers, ApprovingTheNextNoticeDoesntReplaceTheOneJustSaved) {
    run->execute("insert into BM_YP (BM, MC, CB_FLAG) values ('A1', '阿莫西林', 'A'), ('A2', '布洛芬', 'A')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A1', 'B1', 4, 4), ('01', '0101', 'A2', 'B2', 2, 2)");
    dialogHook = [&](QDialog& dialog) {
        const auto stop = [&](const QString& drug) {
            type(dialog, "YPBM", drug);
            dialog.findChild<FieldForm*>()->finishEntry();
        };
        stop("A1");
        type(dialog, "TSYY", "抽检不合格");
        click(dialog, "btSave");
        EXPECT_EQ(said.takeLast(), "保存成功！");
        answer = QMessageBox::No;
        stop("A2");
        // Approving would first save, and the record now names another drug. With No neither
        // happens, and the only stored notice still names the first drug.
        click(dialog, "btOK");
        EXPECT_EQ(run->value("select YPBM from GSP_TSTZD").toString(), "A1");
        answer = QMessageBox::Yes;
        stop("A1");
        // Back on the first drug it is the stored notice again, so approving, withdrawing and
        // approving run through with just their three results and no question.
        said.clear();
        click(dialog, "btOK");
        click(dialog, "btNotOK");
        click(dialog, "btOK");
        EXPECT_EQ(said, QStringList({"审核通过成功！", "取消审核成功！", "审核通过成功！"}))
            << "it's the same";
    };
    QualityList stops(saleStops);
    press(stops, "tbAdd");
}

TEST_P(Registers, WhoWorksForAShopOpensTheNoticesOfItsSections) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '西药柜', '01', '科室')");
    run->execute("insert into GSP_TSTZD (ID, BMBM) values ('N1', '0101'), ('N2', '02')");
    run->becomeEmployee("0007", {}, {}, "'01'");
    QualityRecord notice(*saleStops.record);
    notice.create();
    // Rights to the shop include the section below it, so its notice opens by number; the one of
    // department 02 is refused.
    EXPECT_EQ(refusalOf([&] { notice.openNumber("N1"); }), "");
    EXPECT_EQ(notice.head().text("BMBM"), "0101");
    const QString refused = "您没有该单据所属部门的权限！";
    EXPECT_EQ(refusalOf([&] { notice.openNumber("N2"); }), refused);
    // open itself doesn't ask for rights, as lists may show the notices of all. Saving and
    // removing therefore check for themselves.
    notice.open("N2"); // from a list that shows those of all
    EXPECT_EQ(refusalOf([&] { notice.save(); }), refused);
    EXPECT_EQ(refusalOf([&] { QualityRecord::remove(notice.kind, notice.head()); }), refused);
}

TEST_P(Registers, ARecordShowsItsShopAlsoOnceThatIsClosed) {
    run->execute("insert into BM_BM (BM, MC, FL, CC, QY_FLAG) values ('02', '东湖店', '*', 0, 'F')");
    const QString today = FormDM->BusinessDate.toString(Qt::ISODate);
    addCheck("王芳", today, "02");
    addCheck("李四", today, "01");
    QualityList list(healthChecks);
    press(list, "tbHZ");
    QStringList shown;
    dialogHook = [&](QDialog& dialog) {
        const auto* department = dialog.findChild<ChoiceBox*>("DBLookupComboboxEh_BM");
        // Each round notes the department and then moves. The first move finds nothing before the
        // first record, so 02 is noted twice; after the second move it is 01. The closed shop must
        // appear by name although it can't be chosen any more.
        for (const char* move : {"btPrior", "btNext", "btPrior"}) {
            shown << department->currentText();
            click(dialog, move);
        }
    };
    press(list, "tbEdit");
    EXPECT_EQ(shown.join(","), "02 东湖店,02 东湖店,01 本店");
}

TEST_P(Registers, AQualityFileIsFoundByItsPack) {
    run->execute("insert into BM_YP (BM, MC, TM, LB) values ('A1', '阿莫西林', '6901339924484', '01'), "
                 "('A2', '甲', '', '01')");
    run->execute("insert into GSP_ZLDA (YPBM) values ('A1'), ('A2')");
    QualityList files(qualityFiles());
    press(files, "tbHZ");
    // What is typed is the number on the pack, which stands with the drug and not in the file
    // itself. The second file, whose drug has no such number, is left out.
    type(files, "Edit_FilterContent", "6901339924484");
    EXPECT_EQ(column(rows(files), "YPMC"), "阿莫西林");
}

TEST_P(Registers, APaperNamesThePartnersOfTheRowsThatItShows) {
    QualityList list(outboundReviews);
    press(list, "tbHZ");
    list.findChild<QCheckBox*>("CheckBox1")->click();
    // The caption follows the rows and not the box: it changes with the search that brings the
    // transfers, stays through another search, and changes back the same way.
    EXPECT_EQ(list.grid()->caption("DWMC"), "购货单位") << "until the transfers are shown";
    press(list, "tbHZ");
    EXPECT_EQ(list.grid()->caption("DWMC"), "配送门店");
    press(list, "tbHZ");
    EXPECT_EQ(list.grid()->caption("DWMC"), "配送门店");
    list.findChild<QCheckBox*>("CheckBox1")->click();
    press(list, "tbHZ");
    EXPECT_EQ(list.grid()->caption("DWMC"), "购货单位");
}

TEST_P(Registers, WhatIsWrittenOnThePaperHasItsColumn) {
    // Name, type and length are the same for all four, so the caption alone decides. In a caption
    // with two levels the part below the bar counts as well.
    for (const auto& [caption, byHand] :
         {std::pair("复核人", true), {"处理意见", true}, {"业务部门|签字日期", true}, {"备注", false}})
        EXPECT_EQ(isFilledByHand({"X", FieldType::Text, 20, caption}), byHand) << caption;
}

TEST_P(Registers, ANoticeKeepsItsNumber) {
    run->execute("insert into GSP_YSD (ID, RQ) values ('N1', ?)", {FormDM->BusinessDate});
    dialogHook = [](QDialog& dialog) {
        type(dialog, "ID", " ");
        // A blank number isn't refused but replaced by the old one, in the record and in the box.
        // Otherwise the record could lose the key it is stored under.
        EXPECT_TRUE(dialog.findChild<FieldForm*>()->finishEntry());
        EXPECT_EQ(static_cast<QualityForm&>(dialog).record().text("ID"), "N1");
        EXPECT_EQ(dialog.findChild<QLineEdit*>("ID")->text(), "N1");
    };
    QualityList list(transports);
    press(list, "tbHZ");
    press(list, "tbEdit");
}

TEST_P(Registers, ANoticeNamesItsMakerWhoeverApprovesIt) {
    run->execute("insert into GSP_CYDW (DWMC) values ('一号物流')");
    run->execute("insert into GSP_YSD (ID, RQ, CZY, FHDZ, DWBM, SHDW, SHDZ, DWID, CYDW, JSY, CPH) select "
                 "'N1', ?, '李四', '本店', 'S1', '诊所', '诊所', ID, DWMC, '张三', '江A0001' from GSP_CYDW",
                 {FormDM->BusinessDate});
    QualityRecord note(*transports.record);
    note.open("N1");
    // Approval enters the present user as approver only. The maker was somebody else and has to
    // stay, although approving stores the note as well.
    note.approve(true);
    EXPECT_EQ(run->value("select CZY from GSP_YSD"), "李四");
    EXPECT_EQ(run->value("select SHR from GSP_YSD"), FormDM->UserName);
}

TEST_P(Registers, ASoldOutDrugCanBeStoppedBeforeItComesBack) {
    run->execute(
        "insert into BM_YP (BM, MC, JP) values ('A1', '阿莫西林', 'AMXL'), ('A2', '阿莫西林片', 'AMXLP')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A2', 'B1', 4, 4)");
    QualityRecord notice(*saleStops.record);
    notice.create();
    notice.head().set("BMBM", "01");
    // Both drugs match these initials, but only the second has stock, so it alone is offered. The
    // exact code of the first still finds it, which allows stopping a drug before its next
    // delivery.
    EXPECT_EQ(column(notice.findDrugs("AMXL", false), "BM"), "A2") << "what is there comes first";
    EXPECT_EQ(column(notice.findDrugs("A1", false), "BM"), "A1");
    run->execute("update BM_YP set QY_FLAG = 'F'");
    // Being out of use normally hides a drug, but not while there is stock of it that might have
    // to be stopped.
    EXPECT_EQ(column(notice.findDrugs("A2", false), "BM"), "A2") << "no longer bought, but on the shelf";
    run->execute("update BM_YP set QY_FLAG = 'T'");

    // Stock below zero still names a batch that was there, so the notice finds B1 and can be
    // approved.
    run->execute("update KC_KCDTB set KCSL = -2, KYSL = -2");
    notice.takeDrug(notice.findDrugs("A2", true).at(0));
    notice.changed("YPBM");
    EXPECT_EQ(notice.head().text("SCPH"), "B1");
    notice.head().set("TSYY", "召回");
    EXPECT_EQ(refusalOf([&] { notice.approve(true); }), "") << "though more was sold than there was";
}

TEST_P(Registers, ABatchIsSoldAgainWhenNoNoticeStopsIt) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL) values ('01', '0101', 'A1', 'B1', 4)");
    const auto isStopped = [&] { return run->value("select ZT from KC_KCDTB").toInt() == 1; };
    // Makes and approves a notice for the same batch, dated some days back. The dates give the
    // notices their order, although all are written within one test.
    const auto approved = [](const QualityListKind& list, int daysAgo) {
        auto notice = std::make_unique<QualityRecord>(*list.record);
        notice->create();
        const Row head = notice->head();
        head.set("BMBM", "01");
        head.set("YPBM", "A1");
        head.set("SCPH", "B1");
        head.set("RQ", FormDM->BusinessDate.addDays(-daysAgo));
        // Only notices that stop a sale have a reason, and they aren't accepted without one.
        if (head.has("TSYY"))
            head.set("TSYY", "召回");
        notice->approve(true);
        return notice;
    };
    const auto recall = approved(saleStops, 9), complaint = approved(saleStops, 8);
    // Two stops are in force, so withdrawing one leaves the batch stopped by the other.
    complaint->approve(false);
    EXPECT_TRUE(isStopped()) << "by the recall";
    EXPECT_EQ(complaint->head().text("SHR"), "") << "nobody approves it any more";
    // The returned record is dropped at once; the approval lies in the database and doesn't depend
    // on the object.
    approved(saleResumptions, 7);
    EXPECT_FALSE(isStopped());
    const auto mistake = approved(saleStops, 1);
    EXPECT_TRUE(isStopped());
    // What is left is the stop of nine days ago and the resumption of seven days ago. The later
    // one decides, so the withdrawn mistake doesn't bring the old recall back.
    mistake->approve(false);
    EXPECT_FALSE(isStopped()) << "the recall is over";
    const auto needless = approved(saleResumptions, 0);
    // Withdrawing a resumption returns to the state before it, and that was already on sale thanks
    // to the earlier resumption.
    needless->approve(false);
    EXPECT_FALSE(isStopped()) << "nobody had stopped it again";
}

TEST_P(Registers, WhatBelongsToAStoppedBatchIsOfferedWithIt) {
    run->execute(
        "insert into BM_BM (BM, MC, FL, CC, QY_FLAG, LX) values ('02', '分店', '*', 0, 'T', '门店')");
    run->execute("insert into BM_YP (BM, MC, CB_FLAG) values ('A1', '阿莫西林', 'A'), ('A2', '阿莫西林(粒)', "
                 "'A'), ('K1', '礼包', 'A')");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values ('01', '0101', 'A1', 'B1', "
        "4, 4), ('02', '0201', 'A1', 'B1', 4, 4), ('01', '0101', 'A2', 'B1', 100, 100), "
        "('01', '0101', 'K1', 'S1', 3, 3), ('01', '0101', 'A2', 'B9', 100, 100)");
    // Batch B1 of A1 was split into B1 of A2, and it went into the pack K1 as batch S1. Both
    // therefore follow it, and so does the same batch in the other shop; batch B9 of A2 has
    // nothing to do with it.
    run->execute("insert into CLD_ZB (ID, BMBM, YPBM, SCPH, SH) values ('1', '01', 'A1', 'B1', 'T')");
    run->execute("insert into CLD_MX (ID, XH, YPBM, SCPH) values ('1', 1, 'A2', 'B1')");
    run->execute("insert into ASS_ZB (ID, BMBM, YPBM, SCPH, SH) values ('1', '01', 'K1', 'S1', 'T')");
    run->execute("insert into ASS_MX (ID, XH, YPBM, SCPH) values ('1', 1, 'A1', 'B1')");
    // Approves a notice for the drug A1 through the dialog, agrees to whatever is asked, and
    // returns how many stock rows are stopped afterwards.
    const auto approve = [&](const QualityListKind& kind) {
        dialogHook = [&](QDialog& dialog) {
            type(dialog, "YPBM", "A1");
            dialog.findChild<FieldForm*>()->finishEntry();
            if (dialog.findChild<QWidget*>("TSYY"))
                type(dialog, "TSYY", "召回");
            click(dialog, "btOK");
        };
        QualityList list(kind);
        press(list, "tbAdd");
        return run->value("select count(*) from KC_KCDTB where ZT = 1").toInt();
    };
    // Four rows: A1 in both shops, the split batch and the pack. Each gets a notice of its own
    // with the same reason.
    EXPECT_EQ(approve(saleStops), 4);
    EXPECT_EQ(run->value("select count(*) from GSP_TSTZD where SH = 'T' and TSYY = '召回'").toInt(), 4);
    EXPECT_EQ(approve(saleResumptions), 0);

    // Makes the database refuse a second notice for the pack; the one from the round before is
    // already there. The hook removes the index when the question comes again, so the repeated
    // attempt succeeds and all four rows are stopped.
    run->execute("create unique index refusal on GSP_TSTZD (YPBM) where YPBM = 'K1'");
    int asked = 0;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        // Only questions about related batches are counted, as the counter stands behind the
        // comparison of the text.
        if (text.startsWith("同批号") && ++asked == 2)
            run->execute("drop index refusal");
        return QMessageBox::Yes;
    };
    EXPECT_EQ(approve(saleStops), 4);
    EXPECT_EQ(asked, 2) << "what was left is named";

    run->execute("update KC_KCDTB set ZT = 0");
    run->execute("delete from GSP_TSTZD");
    // This employee has rights in 01 alone. Three rows can be stopped, and the one in the other
    // shop has to be named for somebody who may do it.
    run->becomeEmployee("0042", {}, "'TSTZD2''TSTZD6'", "'01'");
    QString told;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        told += text;
        return QMessageBox::Yes;
    };
    EXPECT_EQ(approve(saleStops), 3);
    EXPECT_TRUE(told.contains("请通知有权限的人员：\n分店：阿莫西林 B1")) << "who may not stop it there";
}

TEST_P(Registers, ARecallKnowsItsBatch) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, DWMC, KCSL, YXQZ) values "
                 "('01', '0101', 'A1', 'B1', '华东医药', 4, '2030-01-01'), "
                 "('01', '0102', 'A1', 'B1', '康健医药', 2, '2030-01-01')");
    // Sale 3 isn't audited and must be missing from every figure. Sale 4 is of the product that
    // the batch was split into.
    run->execute("insert into XSD_ZB (ID, RQ, BMBM, DWMC, SH) values ('1', '2026-06-01', '01', '诊所', 'T'), "
                 "('2', '2026-06-03', '01', '王芳', 'T'), ('3', '2026-06-03', '01', '李四', 'F'), "
                 "('4', '2026-06-04', '01', '张三', 'T')");
    run->execute("insert into CLD_ZB (ID, YPBM, SCPH, SH) values ('1', 'A1', 'B1', 'T')");
    run->execute("insert into CLD_MX (ID, XH, YPBM, SCPH) values ('1', 1, 'A2', 'P1')");
    run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values ('1', 1, 'A1', 'B1', 5), "
                 "('2', 1, 'A1', 'B1', 1), ('2', 2, 'A1', 'B2', 9), ('3', 1, 'A1', 'B1', 9), "
                 "('4', 1, 'A2', 'P1', 20)");
    run->execute("insert into XTD_ZB (ID, RQ, BMBM, DWMC, SH) values ('1', '2026-06-09', '01', '诊所', 'T')");
    run->execute("insert into XTD_MX (ID, XH, YPBM, SCPH, SL) values ('1', 1, 'A1', 'B1', 2)");
    QualityRecord recall(*recalls.record);
    recall.create();
    const Row head = recall.head();
    EXPECT_TRUE(head.isEmpty("YXQZ")) << "nothing ends today";
    head.set("BMBM", "01");
    head.set("YPBM", "A1");
    // Enters a batch, lets the record look it up and joins the six fields it fills. A field left
    // empty shows as two spaces side by side.
    const auto known = [&](const char* batch) {
        head.set("SCPH", batch);
        recall.changed("SCPH");
        QStringList texts;
        for (const char* field : {"YXQZ", "SL", "XSSL", "XSRQ", "GMR", "WZHSL"})
            texts << head.text(field);
        return texts.join(" ");
    };
    // Stock is 4 + 2 = 6 and sold were 5 + 1 = 6; after the 2 that came back 4 are still out. The
    // buyer of the split product is named last, but his 20 pieces and his day don't enter the
    // figures, which are those of the batch itself.
    EXPECT_EQ(known("B1"), "2030-01-01 6 6 2026-06-01至2026-06-03 诊所、王芳、张三 4");
    // An unknown batch clears the sales and the expiry that came from the batch before, but keeps
    // the quantity.
    EXPECT_EQ(known("B7"), " 6    ") << "what was typed stays";
    // Now the expiry is entered by hand. Unlike one that was looked up, it survives the change to
    // another unknown batch.
    head.set("YXQZ", "2031-01-01");
    EXPECT_EQ(known("B8"), "2031-01-01 6    ") << "also when its batch is corrected";
    head.set("SL", 3);
    recall.changed("SL");
    // The quantity was reported as changed by the user, so the 6 in stock doesn't replace his 3,
    // while the expiry comes from the known batch again.
    EXPECT_EQ(known("B1").section(' ', 0, 1), "2030-01-01 3");

    // Whoever bought it is called, however many they are.
    QStringList buyers;
    // 89 buyers, each with a smaller quantity than the one before, so that their order is the same
    // by quantity as by entry.
    for (int i = 10; i < 99; ++i) {
        buyers << QString("江州第%1诊所").arg(i);
        run->execute("insert into XSD_ZB (ID, RQ, BMBM, DWMC, SH) values (?, '2026-07-01', '01', ?, 'T')",
                     {i, buyers.last()});
        run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values (?, 1, 'A1', 'B3', ?)",
                     {i, 200 - i});
    }
    head.set("SCPH", "B3");
    recall.changed("SCPH");
    for (const char* field : {"YPMC", "TYMC", "BZGG", "PZWH", "ZHYY"})
        head.set(field, "x");
    recall.save();
    // 89 names of 7 characters and 88 separators make 711 characters, and the stored text must
    // hold them all without being cut.
    EXPECT_EQ(run->value("select GMR from GSP_YPZHJL").toString(), buyers.join("、"));
}

TEST_P(Registers, ARecallForgetsTheSalesOfAnotherShop) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, YXQZ) values "
                 "('01', '0101', 'A1', 'B1', 4, '2030-01-01'), ('02', '0201', 'A1', 'B1', 2, '2030-01-01')");
    run->execute("insert into XSD_ZB (ID, RQ, BMBM, DWMC, SH) values ('1', '2026-06-01', '01', '诊所', 'T')");
    run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values ('1', 1, 'A1', 'B1', 5)");
    // This shop lies below 01 but is a shop of its own, so its sale of 3 doesn't belong to a
    // recall in 01.
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0108', '分店', '01', '门店')");
    run->execute("insert into XSD_ZB (ID, RQ, BMBM, DWMC, SH) values ('2', '2026-06-02', '0108', '甲', 'T')");
    run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values ('2', 1, 'A1', 'B1', 3)");
    // The piece was brought back in the other shop, but the line names sale 1 as its origin. It
    // therefore counts for 01: of 5 sold 4 are still out.
    run->execute("insert into XTD_ZB (ID, RQ, BMBM, SH) values ('3', '2026-06-09', '0108', 'T')");
    run->execute("insert into XTD_MX (ID, XH, YPBM, SCPH, SL, LYID) values ('3', 1, 'A1', 'B1', 1, '1')");
    QualityRecord recall(*recalls.record);
    recall.create();
    recall.head().set("YPBM", "A1");
    recall.head().set("SCPH", "B1");
    const auto knownIn = [&](const char* department) {
        recall.head().set("BMBM", department);
        recall.changed("BMBM");
        QStringList texts;
        for (const char* field : {"YXQZ", "SL", "XSSL", "XSRQ", "GMR", "WZHSL"})
            texts << recall.head().text(field);
        return texts.join(" ");
    };
    EXPECT_EQ(knownIn("01"), "2030-01-01 4 5 2026-06-01 诊所 4");
    // 02 has stock of the batch but no sale, so everything known about the sales in 01 has to go,
    // and it returns with the change back to 01.
    EXPECT_EQ(knownIn("02"), "2030-01-01 2    ");
    EXPECT_EQ(knownIn("01"), "2030-01-01 4 5 2026-06-01 诊所 4");
    // No stock and no sales here, so even the quantity is cleared, but the expiry belongs to the
    // batch and stays. It goes only when the batch changes below.
    EXPECT_EQ(knownIn("03"), "2030-01-01     ") << "which never had the batch";
    recall.head().set("SCPH", "B2");
    recall.changed("SCPH");
    EXPECT_TRUE(recall.head().isEmpty("YXQZ"));
}

TEST_P(Registers, WhatIsOnTheShelfWasNeitherFetchedBackNorDestroyed) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'A1', 'B1', 41)");
    for (const QualityListKind* list : {&retrievals, &destructions}) {
        QualityRecord record(*list->record);
        record.create();
        record.head().set("BMBM", "01");
        record.takeDrug(record.findDrugs("A1", true).at(0));
        record.head().set("SCPH", "B1");
        record.changed("SCPH");
        // 41 pieces lie in stock, but that says nothing about how many were fetched back or
        // destroyed, so the record begins with 1 and leaves the number to the user.
        EXPECT_EQ(record.head().number("SL"), 1) << list->caption.toStdString();
    }
}

TEST_P(Registers, WhatBuyersBroughtBackHasBeenFetchedBack) {
    run->execute("insert into BM_YP (BM, MC) values ('A1', '阿莫西林')");
    run->execute("insert into XSD_ZB (ID, RQ, BMBM, DWMC, SH) values ('1', '2026-06-01', '01', '诊所', 'T')");
    run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values ('1', 1, 'A1', 'B1', 3), "
                 "('1', 2, 'A1', 'B2', 5)");
    run->execute("insert into XTD_ZB (ID, RQ, BMBM, SH) values ('2', '2026-06-09', '01', 'T')");
    run->execute("insert into XTD_MX (ID, XH, YPBM, SCPH, SL) values ('2', 1, 'A1', 'B1', 2)");
    QualityRecord record(*retrievals.record);
    record.create();
    const Row head = record.head();
    head.set("BMBM", "01");
    record.takeDrug(record.findDrugs("A1", true).at(0));
    // Returns what was sold, what was fetched back and what is still out, in this order, after the
    // batch has been looked up.
    const auto known = [&](const char* batch) {
        head.set("SCPH", batch);
        record.changed("SCPH");
        return QList<double>{head.number("XSSL"), head.number("SL"), head.number("WZHSL")};
    };
    // Of 3 sold the buyers returned 2, which leaves 1. Of the other batch nothing came back: all 5
    // are out, and the quantity stays at its start of 1.
    EXPECT_EQ(known("B1"), QList<double>({3, 2, 1}));
    EXPECT_EQ(known("B2"), QList<double>({5, 1, 5})) << "none of it, so far";
    head.set("SL", 4);
    record.changed("SL");
    // A counted quantity isn't overwritten by the returns on record, and what is still out keeps
    // following the returns, 3 - 2 = 1, not the typed 4.
    EXPECT_EQ(known("B1"), QList<double>({3, 4, 1})) << "it was counted";
}

TEST_P(Registers, ASuppliersPeopleAreFoundAndApproved) {
    run->execute("insert into BM_WLDW (BM, MC, JP, DWLX) values ('S1', '华东医药', 'HDYY', 1), "
                 "('S2', '康健医药', 'KJYY', 1)");
    run->execute("insert into GSP_RYZZ (DWBM, DWMC, XM) values ('S1', '华东医药', '钱进'), ('S2', "
                 "'康健医药', '孙立')");
    QualityList list(salespeople);
    // The supplier is found by initials in small letters, and only his person remains in the list.
    type(list, "Edit_WLDW", "kjyy");
    press(list, "tbHZ");
    ASSERT_EQ(rows(list).count(), 1);
    auto* audit = list.findChild<QAction*>("btAudit");
    // One command both approves and withdraws, and its text tells which comes next. Withdrawing
    // asks first, so two messages follow where approving gave one, and the day of approval is
    // cleared again.
    audit->trigger();
    EXPECT_EQ(said.takeLast(), "审核成功！");
    EXPECT_EQ(rows(list).at(0).text("SHR"), "管理员");
    EXPECT_EQ(rows(list).at(0).date("SHRQ"), FormDM->BusinessDate);
    EXPECT_EQ(audit->text(), "取消审核[&Q]");
    audit->trigger();
    EXPECT_EQ(said, QStringList({"您确信要取消审核吗?", "取消审核成功！"}));
    EXPECT_TRUE(rows(list).at(0).isEmpty("SHRQ"));

    dialogHook = [&](QDialog& dialog) {
        type(dialog, "DBEdit_DW", "S1");
        // The button is pressed to end the entry of the supplier; after that the box offers the
        // people registered for him.
        click(dialog, "btSave");
        EXPECT_EQ(dialog.findChild<ChoiceBox*>("GHRY")->itemText(0), "钱进");
    };
    QualityList drugs(suppliedDrugs);
    press(drugs, "tbAdd");

    dialogHook = [&](QDialog& dialog) {
        const auto choose = [&](const char* supplier) {
            type(dialog, "DBEdit_DW", supplier);
            click(dialog, "btSave");
        };
        const auto* person = dialog.findChild<ChoiceBox*>("GHRY");
        choose("S1");
        type(dialog, "GHRY", "钱进");
        // Entering the same supplier once more isn't a change and keeps the person. Another
        // supplier clears the box, since the person doesn't sell for him.
        choose("S1");
        EXPECT_EQ(person->currentText(), "钱进");
        choose("S2");
        EXPECT_EQ(person->currentText(), "") << "who sells for another supplier";
    };
    press(drugs, "tbAdd");
}

TEST_P(Registers, TheLibraryKeepsFilesUntilTheyAreRemoved) {
    const QVariant id = storeDocument("制度.txt", "x");
    EXPECT_EQ(documentContent(id), QByteArray("x"));
    EXPECT_EQ(run->value("select Author || DocName from GSP_DOC").toString(), "管理员制度.txt");
    removeDocument(id);
    // A removed document yields empty content rather than an error.
    EXPECT_EQ(documentContent(id), "");
}

TEST_P(Registers, ADocumentOfTheLibraryLeavesItsFolderNowhere) {
    QFile outside(FormDM->DataFolder + "/Default.ini.txt");
    // The name is written straight into the table, as if it had come from elsewhere with a path in
    // it.
    run->execute("insert into GSP_DOC (DocName, Content) values ('../Default.ini.txt', ?)",
                 {QByteArray("x")});
    QualityList list(documentLibrary);
    ASSERT_EQ(rows(list).count(), 1) << "it is shown at once";
    press(list, "tbEdit");
    // Opening the document writes it to disk. Only the last part of the name is used, so the file
    // lies in the Document folder and none appears one level above.
    EXPECT_FALSE(outside.exists());
    EXPECT_TRUE(QFile::exists(FormDM->DataFolder + "/Document/Default.ini.txt"));
}

TEST_P(Registers, APharmacistOnDutyIsKnownByName) {
    run->execute("insert into GSP_YSXX (XM, XB, NL, SFZH) values ('王芳', '女', '41', '330106')");
    dialogHook = [&](QDialog& dialog) {
        const auto& duty = static_cast<QualityForm&>(dialog);
        type(dialog, "XM", "王芳");
        click(dialog, "btSave");
        // A registered name brings three fields along. The unregistered one that follows has to
        // empty them, or the record would describe the pharmacist entered before.
        EXPECT_EQ(duty.record().text("XB") + duty.record().text("NL") + duty.record().text("SFZH"),
                  "女41330106");
        type(dialog, "XM", "李四");
        click(dialog, "btSave");
        EXPECT_EQ(duty.record().text("XB") + duty.record().text("NL") + duty.record().text("SFZH"), "");
    };
    QualityList list(duties);
    press(list, "tbAdd");
}

} // namespace
