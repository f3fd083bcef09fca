/*
 * Drives the entry controls with key presses, clicks and focus changes, then checks what reached
 * the dataset row behind them, which callbacks fired and which messages were shown. Tests on the
 * Form fixture share one form bound to one dataset, with a log of what its changed callback
 * reported; the others build their own windows on UiProgram. Refusals are compared through the
 * inherited list boxes. Where a real message box is wanted, messageBoxHook is cleared and a timer
 * is set first, because the call that opens the box doesn't return until it is answered.
 */
#include "core/ui/fieldform.h"
#include "core/data/catalogue.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/entry.h"
#include "core/ui/forms.h"
#include "core/ui/hotkeys.h"
#include "core/ui/leaving.h"
#include "core/ui/periodbar.h"
#include "tests/core/program.h"

#include <QAbstractItemView>
#include <QBoxLayout>
#include <QClipboard>
#include <QDialogButtonBox>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QTest>
#include <QToolButton>

namespace {

// Runs readEntry on typed texts without a form. Full-width characters become plain ones in
// numbers, days and some texts, but a drug's name in BM_YP keeps them. A month alone means its
// last day for YXQZ and its first for SCRQ, so 2028.05 gives 2028-05-31 and 2025.05 gives
// 2025-05-01.
TEST_F(UiProgram, TypedTextsBecomeValuesOrSayWhyNot) {
    // Fetches a column with the catalogue's own rules, such as its lower limit. The name has to
    // exist there, since the result is dereferenced at once. The columns made by hand below have
    // little more than a type and a width.
    const auto known = [](const char* table, const char* name) -> const Column& {
        return *Catalogue::instance().column(table, name);
    };
    const Column amount{"JE", FieldType::Decimal, 0, "", ""}, count{"XH", FieldType::Int, 0, "", ""},
        day{"RQ", FieldType::DateTime, 0, "", ""}, code{"BM", FieldType::Text, 4, "", ""};
    const struct {
        // A reference, so the columns have to outlive the table.
        const Column& column;
        const char* typed;
        const char* read; // or what the user is told
    } cases[] = {
        {day, "20261231", "2026-12-31"},
        {day, "2026-12-31", "2026-12-31"},
        {day, "26.12.31", "2026-12-31"},
        {day, "2026年2月3日", "2026-02-03"},
        {day, "２０２６．１．５", "2026-01-05"},
        {day, "", ""},
        {day, "2026-02-30", "[栏]的值[2026-02-30]不是合法的日期！"},
        {day, "31.12.2026", "[栏]的值[31.12.2026]不是合法的日期！"},
        {amount, " -12.5 ", "-12.5"},
        {amount, "１２。５", "12.5"},
        {amount, "￥1,200.50", "1200.50"},
        {amount, "1,5", "[栏]的值[1,5]不是合法的数字！"},
        {amount, ".5", ".5"},
        {amount, "1e3", "[栏]的值[1e3]不是合法的数字！"},
        {amount, ".", "[栏]的值[.]不是合法的数字！"},
        {amount, "nan", "[栏]的值[nan]不是合法的数字！"},
        {amount, "12345678901", "对于[栏]的值[12345678901],其整数部分超出允许范围！"},
        {amount, "1.234", "对于[栏]的值[1.234],其小数部分超出允许范围！"},
        {count, "12", "12"},
        {count, "1.5", "[栏]的值[1.5]不是合法的整数！"},
        {code, " a b", " a b"},
        {code, "12345", "[栏]最多4个字符！"},
        {known("BM_YP", "LSJ"), "-3", "[栏]不能小于零！"},
        {known("BM_YP", "FD1"), "-100", "-100"},
        {known("BM_YP", "FD1"), "-101", "[栏]不能小于-100！"},
        {known("RKD_MX", "RT"), "1300", "[栏]不能大于100！"},
        {known("RKD_MX", "SL"), "-2", "-2"},
        {known("RKD_MX", "SCPH"), "Ｂ１－７ ", "B1-7"},
        {known("BM_YP", "MC"), "Ｂ１－７ ", "Ｂ１－７"},
        {known("BM_YG", "DLMC"), "ｌｉ ", "li"},
        {known("RKD_ZB", "RQ"), "991231", "[栏]不能晚于明年年底！"},
        {known("RKD_ZB", "RQ"), "1027-02-03", "[栏]的值[1027-02-03]不是合法的日期！"},
        {known("RKD_MX", "YXQZ"), "991231", "2099-12-31"},
        {known("RKD_MX", "YXQZ"), "2028.05", "2028-05-31"},
        {known("RKD_MX", "SCRQ"), "2025.05", "2025-05-01"},
        {known("BM_YP", "PWXQ"), "20301231", "2030-12-31"},
        {known("BM_YP", "PWXQ"), "长期", "长期"},
        {known("BM_YP", "PWXQ"), "2025-02-30", "[栏]的值[2025-02-30]不是合法的日期！"},
    };
    for (const auto& [column, typed, expected] : cases) {
        QString read;
        try {
            // The caption 栏 is what the messages quote. With 2 as second argument 1200.50 passes,
            // while 1.234 is refused for its decimals.
            read = readEntry(column, 2, "栏", typed);
        } catch (const Failure& failure) {
            // A refusal takes the place of the value, so one expected text per row covers both
            // outcomes.
            read = failure.text();
        }
        EXPECT_EQ(read, expected) << typed;
    }
}

// Gives a test a visible form on a fresh receipt row, with a code box that has a button and a name
// beside it, a day, a combo, an amount, radio buttons and a memo. Tests reach the boxes by field
// name through find and read the stored values from head.
struct Form : UiProgram {
    Form() : head(Dataset::ofTable("RKD_ZB")) {
        // The row is there before the form is built, as a form without a current row is read-only.
        head.setCurrent(head.append());
        form.emplace(
            &head,
            QList<QList<FieldBox>>{
                {{.field = "DWBM", .caption = "供应商", .button = "btTS", .nameField = "DWMC"},
                 {.field = "RQ"},
                 {.field = "BMBM",
                  .kind = FieldKind::Combo,
                  .choices = {{"0101", "0101 一店"}, {"0102", "0102 二店"}}}},
                {{.field = "XJS", .caption = "现付"},
                 {.field = "PJLX", .kind = FieldKind::Radio, .choices = {{"0", "收据"}, {"1", "发票"}}},
                 {.field = "BZ", .kind = FieldKind::Memo}},
            });
        // The value is read back from the row, not taken from the box, so a log entry also proves
        // that it was stored before the callback ran.
        form->changed = [this](const QString& field) { log << field + "=" + head.current().text(field); };
        show(*form);
    }
    // Gives null when no child has both this name and this type, so a wrong type here shows up as
    // a crash and not as a failed comparison.
    template <class Control> Control* find(const char* name) { return form->findChild<Control*>(name); }

    Dataset head;
    // Declared after head and so destroyed before it, while the dataset it points to still exists.
    // It is optional because it can be built only once the row has been appended.
    std::optional<FieldForm> form;
    QStringList log;
};

// Walks through the form with the keyboard from the first field to the memo. Each value has to
// appear in the log once, in the order the fields were left.
TEST_F(Form, WhatTheUserLeavesIsStoredOnceAndEnterGoesOn) {
    form->focusBox("DWBM");
    QTest::keyClicks(find<QLineEdit>("DWBM"), "10023");
    QTest::keyClick(find<QLineEdit>("DWBM"), Qt::Key_Return);
    ASSERT_EQ(QApplication::focusWidget(), find<DateBox>("RQ"));
    QTest::keyClicks(find<DateBox>("RQ"), "261231");
    QTest::keyClick(find<DateBox>("RQ"), Qt::Key_Return);
    auto* department = find<QComboBox>("BMBM");
    ASSERT_EQ(QApplication::focusWidget(), department);
    // Nothing is chosen at first, so two presses pass 0101 and stop at 0102. The log must not grow
    // until Enter takes the entry.
    QTest::keyClick(department, Qt::Key_Down);
    QTest::keyClick(department, Qt::Key_Down);
    EXPECT_EQ(log.size(), 2) << "passing over an entry chooses nothing";
    QTest::keyClick(department, Qt::Key_Return);
    QTest::keyClicks(find<QLineEdit>("XJS"), "12.5");
    QTest::keyClick(find<QLineEdit>("XJS"), Qt::Key_Return);
    // Enter has moved on to the radio buttons, where the arrow key chooses the second one and
    // gives PJLX=1.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Right);
    form->focusBox("BZ");
    QTest::keyClicks(find<QPlainTextEdit>("BZ"), "ok");
    // With Ctrl, Enter belongs to the memo and starts a new line, which is why the stored text
    // ends in one.
    QTest::keyClick(find<QPlainTextEdit>("BZ"), Qt::Key_Return, Qt::ControlModifier);
    EXPECT_TRUE(finishEntry(&*form)) << "as the save button does, which takes no focus";
    EXPECT_EQ(log, QStringList({"DWBM=10023", "RQ=2026-12-31 00:00:00", "BMBM=0102", "XJS=12.5", "PJLX=1",
                                "BZ=ok\n"}));
    EXPECT_EQ(find<QLineEdit>("XJS")->text(), "12.50");

    // With the log emptied, Enter in a box that wasn't changed must add nothing: it moves on
    // without storing the same value again.
    log.clear();
    QTest::keyClick(find<QLineEdit>("DWBM"), Qt::Key_Return);
    EXPECT_EQ(log, QStringList());
}

TEST_F(Form, NothingCopiedIsNothingPasted) {
    // Mime data without any format, as on an empty clipboard. The clipboard takes ownership of the
    // object.
    QApplication::clipboard()->setMimeData(new QMimeData);
    auto* memo = find<QPlainTextEdit>("BZ");
    QTest::keyClicks(memo, "ok");
    QTest::keyClick(memo, Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(memo->toPlainText(), "ok");
    // The counterpart: with a text on the clipboard the same keys do paste, so the first check
    // didn't pass merely because pasting is dead.
    QApplication::clipboard()->setText(" 2");
    QTest::keyClick(memo, Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(memo->toPlainText(), "ok 2");
}

// Two boxes share the field RQ, one for its day and one for its time. Storing either must keep the
// other half of the moment.
TEST_F(Form, DayAndTimeOfAMomentAreTypedEachForItself) {
    head.current().set("RQ", "2026-12-01 09:15:30");
    // Both boxes would go by the same field name, so they get names of their own to be found by.
    FieldForm moment(&head,
                     {{{.field = "RQ", .caption = "时间：", .name = "day"},
                       {.field = "RQ", .caption = "时间：", .kind = FieldKind::Time, .name = "time"}}});
    // Fills a box without the keyboard, stores it and returns the whole moment from the row, so
    // that a lost half would show.
    const auto enter = [&](const char* box, const char* typed) {
        moment.findChild<QLineEdit*>(box)->setText(typed);
        moment.finishEntry();
        return head.current().text("RQ");
    };
    EXPECT_EQ(enter("day", "20261231"), "2026-12-31 09:15:30");
    // Four digits are hours and minutes. The seconds, 30 before, become 00 because a typed time
    // replaces the whole time.
    EXPECT_EQ(enter("time", "1830"), "2026-12-31 18:30:00");
    EXPECT_EQ(enter("time", "8:05"), "2026-12-31 08:05:00");
    // There is no hour 25, so the row keeps 08:05. The message quotes the caption without its
    // colon.
    EXPECT_EQ(enter("time", "25:00"), "2026-12-31 08:05:00");
    EXPECT_EQ(boxes, QStringList("[时间]的值[25:00]不是合法的时间！"));

    moment.setVisible(true);
    QApplication::setActiveWindow(&moment);
    auto* time = moment.findChild<QLineEdit*>("time");
    // The box still shows a time when it is clicked. Unless the click selects it, 07:30 would be
    // inserted into the old text and refused.
    QTest::mouseClick(time, Qt::LeftButton, {}, time->rect().center());
    QTest::keyClicks(time, "07:30");
    QTest::keyClick(time, Qt::Key_Return);
    EXPECT_EQ(head.current().text("RQ"), "2026-12-31 07:30:00") << "in place of the time that filled the box";
}

// Values set by the program must show up in the boxes without calling changed, which reports only
// what the user enters. Otherwise loading a record would look like typing.
TEST_F(Form, ItFollowsTheRowAndFiresNothing) {
    head.current().set("DWBM", "7");
    head.current().set("DWMC", "康健医药");
    head.current().set("RQ", QDate(2026, 12, 1));
    head.current().set("BMBM", "0101");
    EXPECT_EQ(find<QLineEdit>("DWBM")->text(), "7");
    EXPECT_EQ(find<QLineEdit>("DWMC")->text(), "康健医药");
    EXPECT_EQ(find<DateBox>("RQ")->text(), "2026-12-01");
    EXPECT_EQ(find<QComboBox>("BMBM")->currentText(), "0101 一店");

    // Another row becomes current, so the name of the earlier one has to disappear from the box.
    head.setCurrent(head.append());
    EXPECT_EQ(find<QLineEdit>("DWMC")->text(), "");
    EXPECT_TRUE(find<QLineEdit>("DWBM")->isEnabled());
    head.current().set("BMMC", "旧店");
    EXPECT_EQ(find<QComboBox>("BMBM")->currentIndex(), -1) << "it isn't on offer any more";
    head.close();
    EXPECT_EQ(find<QComboBox>("BMBM")->currentIndex(), -1);
    EXPECT_TRUE(find<QLineEdit>("DWBM")->isReadOnly()) << "without a row there is nothing to type into";
    EXPECT_EQ(log, QStringList());
}

TEST_F(Form, WhatIsPickedTakesThePlaceOfWhatIsTyped) {
    // Stands for a pick from a list: it writes the code and the name straight into the row while
    // kj is still unfinished in the box.
    form->buttonPressed = [this](const QString& field) {
        head.current().set(field, "10023");
        head.current().set("DWMC", "康健医药");
    };
    form->focusBox("DWBM");
    QTest::keyClicks(find<QLineEdit>("DWBM"), "kj");
    // Alt+Down in the box works like a click on its button.
    QTest::keyClick(find<QLineEdit>("DWBM"), Qt::Key_Down, Qt::AltModifier);
    // The picked code has already replaced kj, so there is nothing left to store or look up, and
    // the log stays empty.
    EXPECT_TRUE(finishEntry(&*form));
    EXPECT_EQ(find<QLineEdit>("DWBM")->text() + find<QLineEdit>("DWMC")->text(), "10023康健医药");
    EXPECT_EQ(log, QStringList());

    // The 8 is still only in the box. A form that refilled all boxes at any change of the row
    // would wipe it out here.
    QTest::keyClicks(find<QLineEdit>("XJS"), "8");
    head.current().set("DWMC", "其它");
    EXPECT_EQ(find<QLineEdit>("XJS")->text(), "8") << "another field's change leaves it alone";
    EXPECT_EQ(find<QLineEdit>("DWMC")->text(), "其它");
}

TEST_F(Form, ButtonsKnowWhatIsBeingTyped) {
    double known = 0;
    // Reads the row and not the box, so it finds the number only if the form stored it before the
    // button's handler ran.
    const auto look = [&] { known = head.current().number("XJS"); };
    form->buttonPressed = [&](const QString&) { look(); };
    auto* row = new QHBoxLayout;
    // Relies on the form using a grid layout; the row number just has to lie below the fields.
    static_cast<QGridLayout*>(form->layout())->addLayout(row, 9, 0);
    QPushButton* command = addButton(row, "btSave", "保存(&S)", look);
    form->focusBox("XJS");
    // Covers a field's own button and a command button. The numbers differ, so the second round
    // can't pass on the 8 left by the first.
    for (const auto& [typed, press] :
         {std::pair<const char*, std::function<void()>>("8", [&] { find<QToolButton>("btTS")->click(); }),
          {"9", [&] { command->click(); }}}) {
        find<QLineEdit>("XJS")->selectAll();
        QTest::keyClicks(find<QLineEdit>("XJS"), typed);
        press(); // which takes no focus, like a button's key
        EXPECT_EQ(known, QString(typed).toDouble());
    }
}

// Tries three ways of leaving with three unfinished entries: a number with a letter in it, the
// 31st of November, and a number box outside the form. Checking any of them would bring up a
// message, which is pointless for a window that is being given up.
TEST_F(Form, WhoLeavesHearsNothingOfWhatHeWasTyping) {
    using Leaving = std::function<void(QWidget&)>;
    const Leaving escape = [](QWidget&window) { QTest::keyClick(window.focusWidget(), Qt::Key_Escape); },
                  press = [](QWidget&window) {
                      auto* row = new QHBoxLayout;
                      static_cast<QBoxLayout*>(window.layout())->addLayout(row);
                      addExitButton(row, "btExit", "退出(&E)", [&] { window.close(); })->click();
                  };
    QMdiArea desk;
    show(desk);
    for (const auto& [leave, onDesk] : {std::pair(escape, false),
                                        {press, false},
                                        {Leaving([](QWidget& window) { closeWindow(&window); }), true}})
        for (const auto& [field, typed] : {std::pair("XJS", "5x"), {"RQ", "20261131"}, {"Edit_ID", "12"}}) {
            // A guarded pointer, since closing may already have deleted the window. It is then
            // null, which both the check after leaving and the delete allow for.
            QPointer<QWidget> window = onDesk ? new QWidget : new QDialog;
            auto* form = new FieldForm(&head, {{{.field = "XJS"}, {.field = "RQ"}, {.field = "BZ"}}});
            auto* number = new QLineEdit;
            // Would leave a message in boxes if leaving the window counted as entering the number.
            whenEntered(number, [this] { boxes << "no such number"; });
            auto* column = new QVBoxLayout(window);
            column->addWidget(form);
            column->addWidget(number);
            onDesk ? desk.addSubWindow(window)->show() : show(*window);
            // Edit_ID is no field of the form, so box gives null and the separate number box is
            // used.
            QWidget* box = form->box(field) ? form->box(field) : number;
            box->setFocus();
            QTest::keyClicks(box, typed);
            leave(*window);
            EXPECT_FALSE(window && window->isVisible());
            delete window;
        }
    EXPECT_EQ(boxes, QStringList());
}

TEST_F(Form, ATypedNumberCountsOnceItsBoxIsLeftForAnother) {
    QMdiSubWindow frame;
    auto* window = new QWidget;
    // Lives on the stack although window is its parent. It is declared after frame, so it is
    // destroyed first and has left its parent before frame deletes window.
    QLineEdit number(window);
    frame.setWidget(window);
    int entered = 0;
    whenEntered(&number, [&] { ++entered; });
    // Sends the event by hand so that the reason can be chosen, and returns the running count, not
    // whether this very call counted.
    const auto leave = [&](Qt::FocusReason reason) {
        QFocusEvent event(QEvent::FocusOut, reason);
        QApplication::sendEvent(&number, &event);
        return entered;
    };
    show(frame);
    // Nothing has been typed yet, so leaving isn't an entry.
    EXPECT_EQ(leave(Qt::TabFocusReason), 0);
    QTest::keyClicks(&number, "12");
    EXPECT_EQ(leave(Qt::ActiveWindowFocusReason), 0) << "he looks something up in another program";
    EXPECT_EQ(leave(Qt::TabFocusReason), 1);
    // Still 1, because the same 12 must not count twice when the box is merely passed again.
    EXPECT_EQ(leave(Qt::TabFocusReason), 1);
    // Enter is a request in itself and counts even though the text is unchanged.
    QTest::keyClick(&number, Qt::Key_Return);
    EXPECT_EQ(entered, 2);
    // New text is waiting, yet the count stays at 2, since a box in a hidden window is being
    // closed and not left for another.
    QTest::keyClicks(&number, "3");
    window->hide(); // as a frame that is closed does first
    EXPECT_EQ(leave(Qt::TabFocusReason), 2);
}

TEST_F(Form, TheFirstClickOnAnAmountSelectsItAndTheNextOneGoesToADigit) {
    auto* box = find<QLineEdit>("XJS");
    // Amounts stand at the right of the box, so a click near its left edge would put the cursor
    // before the first digit.
    const auto click = [&] {
        QTest::mouseClick(box, Qt::LeftButton, {}, QPoint(6, box->height() / 2)); // left of the number
    };
    const auto type = [&](const QString& text) {
        QTest::keyClicks(box, text);
        QTest::keyClick(box, Qt::Key_Return);
        return head.current().number("XJS");
    };
    // The first click has to select the amount whether or not Tab brought the focus beforehand. If
    // it only set the cursor, 5 typed before 0.00 would be stored as 50.
    for (const bool byTab : {false, true}) {
        head.current().set("XJS", 0);
        form->focusBox("BZ");
        if (byTab)
            box->setFocus(Qt::TabFocusReason);
        click();
        EXPECT_EQ(type("5"), 5) << byTab;
    }
    form->focusBox("BZ");
    click();
    // The second click drops the selection and puts the cursor before 5.00, so typing 1 gives
    // 15.00.
    click();
    EXPECT_EQ(type("1"), 15);
}

TEST_F(Form, TheFirstClickAfterARefusalSelectsTheAmount) {
    auto* box = find<QLineEdit>("XJS");
    head.current().set("XJS", 0);
    // An empty result refuses the entry without a message of its own; otherwise the text is
    // accepted as it is.
    form->entryRule = [](const Row&, const QString&, const QString& text) {
        return text.toDouble() > 100 ? EntryResult() : EntryResult(text);
    };
    form->focusBox("XJS");
    QTest::keyClicks(box, "999");
    QTest::keyClick(box, Qt::Key_Return);
    QCoreApplication::processEvents(); // the focus comes back
    EXPECT_EQ(box->selectedText(), "0.00");
    // What Qt sends when a closed message box hands the focus back to the window. That must not
    // use up the first click.
    QFocusEvent messageClosed(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(box, &messageClosed);
    // Has to select the old amount again. With a mere cursor before 0.00, typing 3 would store 30.
    QTest::mouseClick(box, Qt::LeftButton, {}, QPoint(6, box->height() / 2));
    QTest::keyClicks(box, "3");
    QTest::keyClick(box, Qt::Key_Return);
    EXPECT_EQ(head.current().number("XJS"), 3);
}

// A click into the middle of a day or of a term with free text must select the whole, so that
// typing replaces it without deleting first.
TEST_F(UiProgram, WhatIsTypedAfterAClickTakesThePlaceOfADayOrATerm) {
    Dataset receipt = Dataset::ofTable("RKD_ZB");
    receipt.setCurrent(receipt.append());
    FieldForm form(&receipt, {{{.field = "RQ"},
                               {.field = "FKQX",
                                .kind = FieldKind::Combo,
                                .choices = choicesOf(QStringList{"30", "360"}),
                                .freeText = true}}});
    receipt.current().set("RQ", QDate(2026, 12, 28));
    receipt.current().set("FKQX", 360);
    show(form);
    for (const auto& [field, typed] : {std::pair("RQ", "20261201"), {"FKQX", "45"}}) {
        QWidget* box = form.box(field);
        auto* combo = qobject_cast<QComboBox*>(box);
        // An editable combo has its text in an inner line edit, and that is where a user's click
        // lands.
        QTest::mouseClick(combo ? combo->lineEdit() : box, Qt::LeftButton, {}, QPoint(12, box->height() / 2));
        QTest::keyClicks(box, typed);
        EXPECT_TRUE(form.finishEntry());
    }
    EXPECT_EQ(receipt.current().date("RQ"), QDate(2026, 12, 1));
    // 45 isn't among the choices and is stored because the box takes free text.
    EXPECT_EQ(receipt.current().integer("FKQX"), 45);
}

TEST_F(UiProgram, WhatIsTypedAfterAClickTakesThePlaceOfABatch) {
    Dataset recall = Dataset::ofTable("GSP_YPZHJL");
    recall.setCurrent(recall.append());
    // The old and the new batch look alike, so characters inserted into F20704 instead of
    // replacing it would give a longer number that is easily overlooked.
    recall.current().set("SCPH", "F20704");
    FieldForm form(&recall, {{{.field = "ZHRQ"}, {.field = "SCPH"}}});
    show(form);
    QWidget* box = form.box("SCPH");
    QTest::mouseClick(box, Qt::LeftButton, {}, QPoint(12, box->height() / 2));
    QTest::keyClicks(box, "F20963");
    EXPECT_TRUE(form.finishEntry());
    EXPECT_EQ(recall.current().text("SCPH"), "F20963");
}

TEST_F(Form, WhatIsTypedAfterAClickTakesThePlaceOfACode) {
    auto* box = find<QLineEdit>("DWBM");
    form->focusBox("DWBM");
    QTest::keyClicks(box, "10001"); // also when it was typed just now
    QTest::keyClick(box, Qt::Key_Return);
    form->focusBox("BZ");
    // The click comes back to a code entered a moment ago. Without a selection hm would end up
    // inside 10001.
    QTest::mouseClick(box, Qt::LeftButton, {}, box->rect().center());
    QTest::keyClicks(box, "hm");
    QTest::keyClick(box, Qt::Key_Return);
    // Asks for the last entry through value, which gives an empty string for an index outside the
    // list and so fails plainly if nothing was logged.
    EXPECT_EQ(log.value(log.size() - 1), "DWBM=hm");
}

TEST_F(Form, WhatIsTypedAfterAnotherRecordCameTakesThePlaceOfItsAmount) {
    form->focusBox("XJS");
    QTest::keyClicks(find<QLineEdit>("XJS"), "100");
    EXPECT_TRUE(form->finishEntry());
    // The record changes while the focus stays in the amount box. No focus event comes to select
    // the new 2.00, so the form has to see to it that the next key replaces it.
    head.setCurrent(head.append());
    head.current().set("XJS", 2);
    QTest::keyClicks(find<QLineEdit>("XJS"), "5");
    EXPECT_TRUE(form->finishEntry());
    EXPECT_EQ(head.current().number("XJS"), 5);
}

TEST_F(Form, ADoubleClickReplacesTheWholeAmount) {
    auto* box = find<QLineEdit>("XJS");
    // Replacing only the cents of 150.75 would give 150.50, and replacing only the part before the
    // point 50.75. Both places have to give 50.
    for (const int fromRight : {6, 40}) { // on its cents, and before its point
        head.current().set("XJS", 150.75);
        const QPoint place(box->width() - fromRight, box->height() / 2);
        QTest::mouseDClick(box, Qt::LeftButton, {}, place);
        QTest::mouseRelease(box, Qt::LeftButton, {}, place);
        QTest::keyClicks(box, "50");
        QTest::keyClick(box, Qt::Key_Return);
        EXPECT_EQ(head.current().number("XJS"), 50) << fromRight;
    }
}

// Goes through refusals by the field type, by the form's rule and by the date box. After each the
// row keeps its old value and nothing is reported as changed.
TEST_F(Form, RefusedEntriesGiveWayToTheOldValue) {
    head.current().set("XJS", 5);
    // A rule can refuse by throwing, and the text of the Failure is what the user is shown. Other
    // fields pass their text on unchanged.
    form->entryRule = [](Row, const QString& field, const QString& text) -> EntryResult {
        if (field == "DWBM")
            throw Failure("没有这个供应商！");
        return QVariant(text);
    };
    form->focusBox("XJS");
    QTest::keyClicks(find<QLineEdit>("XJS"), "5x");
    QTest::keyClick(find<QLineEdit>("XJS"), Qt::Key_Return);
    EXPECT_EQ(find<QLineEdit>("XJS")->text(), "5.00");
    // The focus returns to the refused box through the event loop, so the typing that follows has
    // to wait for it.
    QCoreApplication::processEvents();
    QTest::keyClicks(find<QLineEdit>("XJS"), "6x");
    QTest::keyClick(find<QLineEdit>("XJS"), Qt::Key_Tab);
    QCoreApplication::processEvents();
    EXPECT_EQ(QApplication::focusWidget(), find<QLineEdit>("XJS")) << "where the right value goes";
    form->focusBox("DWBM");
    QTest::keyClicks(find<QLineEdit>("DWBM"), "1");
    // A false result tells a caller such as a save button to stop, because the entry was refused.
    EXPECT_FALSE(finishEntry(&*form));
    form->focusBox("RQ");
    QTest::keyClicks(find<DateBox>("RQ"), "x");
    EXPECT_FALSE(finishEntry(&*form));
    QTest::keyClicks(find<DateBox>("RQ"), "20991231");
    EXPECT_FALSE(finishEntry(&*form)) << "it is a day, but none for this box";
    // The date box itself refuses x and quotes the text alone, while the limit on the day belongs
    // to the column and names it. RQ was given no caption in the fixture, yet its message has one.
    EXPECT_EQ(boxes,
              QStringList({"[现付]的值[5x]不是合法的数字！", "[现付]的值[6x]不是合法的数字！",
                           "没有这个供应商！", "[x]不是合法的日期！", "[单据日期]不能晚于明年年底！"}));
    EXPECT_EQ(log, QStringList());
}

// The button is clicked once before and once after locking, so a count of 1 shows both that it
// works and that the lock stops it.
TEST_F(Form, ALockedFormTakesNothing) {
    int pressed = 0;
    form->buttonPressed = [&](const QString&) { ++pressed; };
    find<QToolButton>("btTS")->click();
    form->setEditable(false);
    find<QToolButton>("btTS")->click();
    QTest::keyClicks(find<QLineEdit>("DWBM"), "1");
    QTest::keyClicks(find<QPlainTextEdit>("BZ"), "1");
    QTest::keyClick(find<QComboBox>("BMBM"), Qt::Key_Down);
    // Nothing could be typed, so there is nothing to refuse and the caller may go on.
    EXPECT_TRUE(finishEntry(&*form));
    EXPECT_EQ(log, QStringList());
    EXPECT_EQ(pressed, 1);
    form->setEditable(true);
    // Unlocked again, the box takes text up to the width of the column and drops the rest of the
    // 60 digits.
    QTest::keyClicks(find<QLineEdit>("DWBM"), QString(60, '1'));
    EXPECT_EQ(find<QLineEdit>("DWBM")->text().size(), head.column("DWBM").width);
}

// Completing a beginning suits names on file, so Be becomes Best Ltd. for SCCJ. In the other
// fields a shorter text is a value in its own right: 10 must not turn into 100, nor X-ray into the
// longer entry.
TEST_F(UiProgram, OnlyANameOnFileIsTypedByItsBeginning) {
    const struct {
        const char *table, *field;
        QStringList offered;
        const char *typed, *stored;
    } cases[] = {
        {"RKD_ZB", "FKQX", {"30", "100"}, "10", "10"},
        {"GSP_TSTZD", "SCPH", {"2306012", "230601"}, "230601", "230601"},
        {"GSP_YGJKJCJL", "JCXM", {"X-ray, blood"}, "X-ray", "X-ray"},
        {"BM_YP", "SCCJ", {"Ace", "Best Ltd."}, "Be", "Best Ltd."},
    };
    for (const auto& is : cases) {
        Dataset head = Dataset::ofTable(is.table);
        head.setCurrent(head.append());
        FieldForm form(&head, {{{.field = is.field,
                                 .kind = FieldKind::Combo,
                                 .choices = choicesOf(is.offered),
                                 .freeText = true}}});
        show(form);
        head.current().set(is.field, is.offered.first()); // proposed
        // Takes the focus away first, so that the click below counts as entering the box and its
        // proposal gives way to the typing.
        form.findChild<ChoiceBox*>()->clearFocus();
        auto* box = form.findChild<QLineEdit*>();
        QTest::mouseClick(box, Qt::LeftButton, {}, box->rect().center());
        QTest::keyClicks(box, is.typed);
        QTest::keyClick(box, Qt::Key_Return);
        EXPECT_EQ(head.current().text(is.field), is.stored);
    }
}

// Codes are typed into a list that isn't editable. 01 is also the beginning of 0101, so the box
// has to gather the keys into one code instead of jumping to the next match.
TEST_F(UiProgram, ATypedCodeIsFoundWhateverIsChosen) {
    ChoiceBox box;
    box.setChoices({{"01", "01 总店"}, {"0101", "0101 中医诊室"}, {"02", "02 东湖店"}});
    show(box);
    box.setFocus();
    // Includes a code typed while it is already chosen, where a search that starts behind the
    // current entry would move on to another one.
    for (const char* code : {"01", "01", "0101", "0101", "02", "01"}) {
        QTest::keyClicks(&box, code);
        QTest::keyClick(&box, Qt::Key_Return);
        EXPECT_EQ(box.value(), code);
    }
    // Waits 500 ms before each key, as a slow typist does; both keys must still make one code.
    QTest::keyClicks(&box, "02", {}, 500);
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(box.value(), "02") << "also when each key has to be found first";
    QTest::keyClicks(&box, "03");
    // Takes back the 3, so that the 1 completes 01.
    QTest::keyClick(&box, Qt::Key_Backspace);
    QTest::keyClicks(&box, "1");
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(box.value(), "01") << "corrected while it was typed";
    QTest::keyClicks(&box, "02");
    QTest::keyClick(&box, Qt::Key_Return);
    // 0109 begins with an existing code but is none itself, so the choice made before has to stay.
    QTest::keyClicks(&box, "0109");
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(box.value(), "02") << "no other code takes the place of one that there isn't";
    box.setValue("02");
    box.showPopup();
    // While the list is open, typing moves its highlight to row 0, but the box keeps entry 2 as
    // its value.
    QTest::keyClicks(box.view(), "01");
    EXPECT_EQ(box.view()->currentIndex().row(), 0) << "also in the opened list";
    EXPECT_EQ(box.currentIndex(), 2) << "until it is taken";
    // Presses outside the opened list, which closes it, and lets the event loop finish whatever
    // follows from that.
    const auto clickElsewhere = [&] {
        QTest::mousePress(box.view()->window(), Qt::LeftButton, {}, QPoint(-50, -50));
        QCoreApplication::processEvents();
    };
    // A code typed into the open list is taken when a click elsewhere closes it.
    clickElsewhere();
    EXPECT_EQ(box.value(), "01") << "as when the list isn't open";
    box.showPopup();
    QTest::keyClicks(box.view(), "02");
    // Escape gives up the typed 02, so the value from before the list was opened remains.
    QTest::keyClick(box.view(), Qt::Key_Escape);
    QCoreApplication::processEvents();
    EXPECT_EQ(box.value(), "01");
    box.showPopup();
    clickElsewhere();
    EXPECT_EQ(box.value(), "01") << "nothing was typed";
    box.showPopup();
    QTest::keyClicks(box.view(), "02");
    // Tab takes the highlighted entry, unlike Escape.
    QTest::keyClick(box.view(), Qt::Key_Tab);
    QCoreApplication::processEvents();
    EXPECT_EQ(box.value(), "02");
}

TEST_F(UiProgram, ATypedNameStaysWhereALongerOneBeginsLikeIt) {
    ChoiceBox box;
    box.setEditable(true);
    // Hana comes first on purpose: a search by beginning would find it for Han, although Han is an
    // entry itself.
    box.setChoices(choicesOf({"Hana", "Han"}));
    show(box);
    box.setFocus();
    for (const char* name : {"Han", "Hana"}) {
        box.lineEdit()->selectAll();
        QTest::keyClicks(&box, name);
        QTest::keyClick(&box, Qt::Key_Return);
        EXPECT_EQ(box.value(), name);
    }
    box.lineEdit()->selectAll();
    QTest::keyClicks(&box, "Han");
    // Losing the focus must keep the shorter name too, not only Enter as in the loop above.
    box.clearFocus();
    EXPECT_EQ(box.value(), "Han") << "left by a click";
}

// A scanner types its digits and then Enter. That Enter belongs to the digits and must not press
// the button that happens to have the focus; the next one, with nothing typed before it, does.
TEST_F(UiProgram, AScanPressesNoButton) {
    QWidget window;
    auto* row = new QHBoxLayout(&window);
    int pressed = 0;
    QPushButton* button = addButton(row, "bt", "审核", [&] { ++pressed; });
    EnterAsTab(&window);
    show(window);
    button->setFocus();
    QTest::keyClicks(button, "6901234567892");
    QTest::keyClick(button, Qt::Key_Return);
    EXPECT_EQ(pressed, 0);
    QTest::keyClick(button, Qt::Key_Return);
    EXPECT_EQ(pressed, 1);
}

TEST_F(Form, WhatMayOnlyBePickedIsNeitherTypedNorPickedInALockedForm) {
    int pressed = 0;
    FieldForm picked(&head, {{{.field = "DWBM", .button = "btPick", .pickedOnly = true}}});
    picked.buttonPressed = [&](const QString&) { ++pressed; };
    show(picked);
    QTest::keyClicks(picked.box("DWBM"), "1");
    EXPECT_TRUE(picked.finishEntry());
    EXPECT_EQ(head.current().text("DWBM"), "");
    // One click while the form is editable and one while it is locked, so a count of 1 means that
    // only the first got through.
    for (const bool editable : {true, false}) {
        picked.setEditable(editable);
        picked.findChild<QToolButton*>("btPick")->click();
    }
    EXPECT_EQ(pressed, 1);
}

// A new bar shows the business date alone. Choosing a name sets both days, and typing a day turns
// the period into one without that name.
TEST_F(UiProgram, APeriodIsChosenOrTyped) {
    FormDM->BusinessDate = QDate(2026, 12, 26);
    PeriodBar bar;
    int changes = 0;
    bar.changed = [&] { ++changes; };
    show(bar);
    EXPECT_EQ(bar.period(), (Period{QDate(2026, 12, 26), QDate(2026, 12, 26)}));
    auto* names = bar.findChild<ChoiceBox*>("PeriodName");
    names->setFocus();
    names->showPopup();
    // End goes to the last name, last year, which seen from December 2026 is the whole of 2025.
    QTest::keyClick(names->view(), Qt::Key_End);
    QTest::keyClick(names->view(), Qt::Key_Return);
    EXPECT_EQ(bar.period(), (Period{QDate(2025, 1, 1), QDate(2025, 12, 31)}));
    auto* to = bar.findChild<DateBox*>("PeriodTo");
    to->selectAll();
    QTest::keyClicks(to, "250630");
    QTest::keyClick(to, Qt::Key_Return);
    // One change for the chosen name and one for the typed day; setting two days at once must not
    // count twice.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(names->value(), PeriodNames().first()) << "it is no longer last year";
    const Condition condition = bar.condition("RQ");
    EXPECT_EQ(condition.sql, "RQ >= ? and RQ < ?");
    // The end is the day after 30 June, so that moments during that day are still found.
    EXPECT_EQ(condition.values, QVariantList({QDate(2025, 1, 1), QDate(2025, 7, 1)}));
}

TEST_F(UiProgram, APeriodMovesOnAtMidnightUnlessItsDaysWereTyped) {
    // Stops the connection's clock at noon of the given day, so that the test can turn the day
    // without waiting for midnight.
    const auto setClock = [](const QDate& day) { FormDM->MainConnection->stopClock({day, QTime(12, 0)}); };
    const QDate eve(2026, 12, 31), newYear(2027, 1, 1);
    setClock(eve);
    FormDM->FollowClock();
    PeriodBar today, month, typed;
    int changes = 0;
    today.changed = [&] { ++changes; };
    month.choose("本月");
    // The same days as the bar left alone, but set explicitly. That difference decides which of
    // the two moves on.
    typed.setPeriod({eve, eve});
    setClock(newYear);
    // The bars follow on their own a little later, so the test waits for both. The month of 31
    // December began on the 1st and now begins on 1 January.
    EXPECT_TRUE(QTest::qWaitFor([&] { return changes == 1 && month.period().from == newYear; }));
    EXPECT_EQ(today.period(), (Period{newYear, newYear}));
    EXPECT_EQ(month.findChild<ChoiceBox*>("PeriodName")->value(), "本月");
    EXPECT_EQ(typed.period(), (Period{eve, eve}));
}

TEST_F(UiProgram, EnterGoesOnAndPressesButtons) {
    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    QLineEdit first, second;
    EnterAsTab(&window);
    QPushButton search("查询");
    int searches = 0;
    QObject::connect(&search, &QPushButton::clicked, [&] { ++searches; });
    for (QWidget* control : std::initializer_list<QWidget*>{&first, &second, &search})
        layout->addWidget(control);
    show(window);
    first.setFocus();
    // The first two presses go from box to box and on to the button, and the third one presses it.
    for (int i = 0; i < 3; ++i)
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(searches, 1);
    // A key event marked as a repeat, as from a key held down. It must not start a second search.
    QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier, "\r", true);
    QCoreApplication::sendEvent(&search, &held);
    EXPECT_EQ(searches, 1);
}

// Passed to HotKeys as its last argument by the two tests below. It is true for command 402 alone,
// the one that F2 runs there.
bool picksDrugs(int command) {
    return command == 402;
}

TEST_F(UiProgram, HotKeysRunBeforeTheFocusedBoxSeesThem) {
    QWidget window;
    QLineEdit box(&window);
    QList<int> commands;
    HotKeys keys(
        &window, "RKD", [&](int command) { commands << command; }, picksDrugs);
    show(window);
    box.setFocus();
    QTest::keyClick(&box, Qt::Key_F2);
    QTest::keyClick(&box, Qt::Key_E, Qt::ControlModifier);
    QTest::keyClick(&box, Qt::Key_E);
    // F2 and Ctrl+E became commands and left no trace in the box, while the plain letter got
    // through to it.
    EXPECT_EQ(commands, QList<int>({402, 361}));
    EXPECT_EQ(box.text(), "e");
    EXPECT_EQ(HotKeys(&window, "XSD_POS", {}, {}).keyOf(402), "F2");
    // The name of the form has to match as a whole: XSD_PO is just the beginning of a known name
    // and has no keys.
    EXPECT_EQ(HotKeys(&window, "XSD_PO", {}, {}).keyOf(402), "");
}

TEST_F(UiProgram, HotKeysAreChosenByPressingThem) {
    // Set before edit opens its dialog, which blocks until it is closed. The timer fires inside
    // the dialog's own event loop and works it from there.
    QTimer::singleShot(0, [this] {
        QWidget* dialog = QApplication::activeModalWidget();
        auto* list = dialog->findChild<DataGrid*>();
        list->dataset()->setCurrent(list->dataset()->find({{"XH", 352}}));
        // A key that is taken or needed for typing is refused with a message. takeLast removes
        // that message, so the next check sees a new one.
        QTest::keyClick(list, Qt::Key_F2);
        EXPECT_EQ(boxes.takeLast(), "[F2]已经是[选择药品]的热键！");
        QTest::keyClick(list, Qt::Key_7);
        EXPECT_EQ(boxes.takeLast(), "[7]用于录入，请使用功能键，或与Ctrl、Alt组合的键！");
        // Free and usable, so command 352 gets this key without any message.
        QTest::keyClick(list, Qt::Key_B, Qt::ControlModifier | Qt::AltModifier);
        list->dataset()->setCurrent(list->dataset()->find({{"XH", 402}}));
        QTest::keyClick(list, Qt::Key_F12);
        EXPECT_EQ(boxes.takeLast(), "[F12]已经是[落单]的热键！") << "the command serves the till, too";
        // Leaves command 402 without a key, which is why F2 does nothing further down.
        QTest::keyClick(list, Qt::Key_Delete);
        QTest::mouseClick(dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok),
                          Qt::LeftButton);
    });
    QWidget window;
    QList<int> commands;
    HotKeys keys(
        &window, "RKD", [&](int command) { commands << command; }, picksDrugs);
    keys.edit();
    show(window);
    // Ctrl+B without Alt isn't the chosen key and F2 was taken away, so the one command that runs
    // is 352.
    QTest::keyClick(&window, Qt::Key_B, Qt::ControlModifier);
    QTest::keyClick(&window, Qt::Key_F2);
    QTest::keyClick(&window, Qt::Key_B, Qt::ControlModifier | Qt::AltModifier);
    EXPECT_EQ(commands, QList<int>{352});
}

TEST_F(UiProgram, AWindowThatIsTooLargeScrolls) {
    QWidget window;
    auto* column = new QVBoxLayout(&window);
    auto* wide = new QLineEdit;
    wide->setMinimumWidth(900);
    auto* last = new QLineEdit;
    column->addWidget(wide);
    column->addWidget(last, 0, Qt::AlignRight);
    last->setFocus();
    fitInto(&window, {1000, 700});
    EXPECT_EQ(window.layout(), column);
    // Still without a scroll area: the minimum of 900 gives way before the window starts to
    // scroll.
    fitInto(&window, {700, 700});
    EXPECT_EQ(window.layout(), column) << "its fields have become narrower";
    // Sets the minimum again, as the call before lowered it.
    wide->setMinimumWidth(900);
    fitInto(&window, {300, 400});
    show(window);
    EXPECT_LE(window.width(), 300);
    EXPECT_EQ(window.findChild<QScrollArea*>()->verticalScrollBar()->maximum(), 0) << "there is room below";
    // The focus has to survive the move of the controls into the scroll area.
    EXPECT_EQ(window.focusWidget(), last);
    // Going back and forth by keyboard must scroll sideways, since the last box stands at the
    // right, outside a view 300 wide.
    QTest::keyClick(last, Qt::Key_Backtab);
    QTest::keyClick(wide, Qt::Key_Tab);
    EXPECT_FALSE(last->visibleRegion().isEmpty()) << "it follows the keyboard";
}

TEST_F(UiProgram, ABoxGoesWithTheRightToSeeIt) {
    Dataset receipts = Dataset::ofTable("RKD_ZB");
    receipts.setCurrent(receipts.append());
    FieldForm form(&receipts, {{{.field = "BZ"}, {.field = "ZHJ"}}});
    show(form);
    EXPECT_TRUE(form.box("ZHJ")->isVisible());
    // Becomes an employee who may not see this field. The form asks for the right again in
    // setEditable, so a form that is already open adapts.
    run.becomeEmployee("0102");
    form.setEditable(true); // as for each new document
    EXPECT_FALSE(form.box("ZHJ")->isVisible());
    EXPECT_TRUE(form.box("BZ")->isVisible());
}

TEST_F(UiProgram, RefusalsAreShownAndStopTheCaller) {
    // The Lacks functions and CheckFilled return true when the caller has to stop. attempt is the
    // other way round and returns false after a failure.
    QWidget window;
    EXPECT_FALSE(LacksRight(&window, "SEE_CB"));
    run.becomeEmployee("0102", "'CG_RKD'", "'RKD1'");
    EXPECT_FALSE(LacksMenuRight(&window, "CG_RKD", "采购入库单"));
    EXPECT_FALSE(LacksDocumentRight(&window, "RKD", "See"));
    EXPECT_TRUE(LacksRight(nullptr, "SEE_CB"));
    EXPECT_EQ(boxes, QStringList()) << "without an owner it only answers";
    EXPECT_TRUE(LacksRight(&window, "SEE_CB"));
    EXPECT_TRUE(LacksMenuRight(&window, "CG_THD", "采购退货单"));
    EXPECT_TRUE(LacksDocumentRight(&window, "RKD", "OK"));
    EXPECT_TRUE(CheckFilled(&window, "", "部门"));
    // A blank counts as filled, as the text isn't trimmed first.
    EXPECT_FALSE(CheckFilled(&window, " ", "部门"));
    EXPECT_FALSE(attempt(&window, "保存失败！", [] { throw Failure("库存不足"); }));
    // Stops here if the count is wrong, because the lines below index into the list.
    ASSERT_EQ(boxes.size(), 5);
    EXPECT_TRUE(boxes[0].endsWith("]！\n\n请在[系统维护->权限设置->其它]中设置！")) << boxes[0].toStdString();
    EXPECT_EQ(boxes[1], "对不起，您没有[采购退货单]操作权限！\n\n请在[系统维护->权限设置->菜单]中设置！");
    EXPECT_EQ(boxes[2], "对不起，您没有该单据的[审核权]！\n\n请在[系统维护->权限设置->单据]中设置！");
    EXPECT_EQ(boxes.mid(3), QStringList({"请先填写[部门]！", "保存失败！原因：库存不足"}));
}

// Someone types the password while the list of names still has the focus. The message about an
// unknown name may quote the text only if the password box would show it as well.
TEST_F(UiProgram, APasswordTypedTooEarlyIsNotRead) {
    QWidget window;
    auto* column = new QVBoxLayout(&window);
    auto* names = new ChoiceBox;
    names->addItem("林秀琴");
    auto* password = new QLineEdit;
    column->addWidget(names);
    column->addWidget(password);
    show(window);
    names->setFocus();
    // The round with a readable box proves that the message does quote the text otherwise; without
    // it the second round could pass for the wrong reason.
    for (const auto echo : {QLineEdit::Normal, QLineEdit::Password}) {
        password->setEchoMode(echo);
        QTest::keyClicks(names, "secret");
        QTest::keyClick(names, Qt::Key_Return);
        EXPECT_EQ(boxes.takeLast().contains("secret"), echo == QLineEdit::Normal);
    }
}

TEST_F(UiProgram, AScannerAnswersNoQuestion) {
    // Without the hook a real message box opens instead of an entry in boxes.
    messageBoxHook = nullptr;
    QTimer::singleShot(0, [] {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        QTest::keyClicks(box->defaultButton(), "6901");
        // Ends the scanned digits and is ignored, so the question stays open. The second Enter is
        // a deliberate one and takes the default button, which is yes here.
        QTest::keyClick(box->defaultButton(), Qt::Key_Return);
        EXPECT_TRUE(box->isVisible());
        QTest::keyClick(box->defaultButton(), Qt::Key_Return);
        EXPECT_FALSE(box->isVisible());
    });
    EXPECT_TRUE(Confirm(nullptr, "?", true));
}

TEST_F(UiProgram, TextAnswersNoQuestionAndALetterDoesAtOnce) {
    messageBoxHook = nullptr;
    // Has to run before the first key, so that typing begun before the question opened is known
    // when the question appears.
    watchTyping();
    QLineEdit name;
    show(name);
    // Returns whether the typed text by itself closed the question, not what the answer was.
    const auto ask = [&](const char* before, const char* typed) { // what is typed before and once it is there
        bool isAnswered = false;
        // Sends the keys to the native window, so they pass through the application like real
        // ones.
        for (const char* key = before; *key; ++key)
            QTest::keyClick(name.windowHandle(), *key);
        QTimer::singleShot(0, [&] {
            auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            QTest::keyClicks(box->defaultButton(), typed);
            isAnswered = !box->isVisible();
            // Twice, since the first Enter after a text may be taken as its end. A question left
            // open would keep Confirm from returning.
            QTest::keyClick(box->defaultButton(), Qt::Key_Return);
            QTest::keyClick(box->defaultButton(), Qt::Key_Return);
        });
        Confirm(nullptr, "?", true);
        return isAnswered;
    };
    // A single letter is a shortcut and answers at once. Within a longer text, or after one begun
    // earlier, the same letter must not.
    EXPECT_TRUE(ask("", "n"));
    EXPECT_FALSE(ask("", "toubaonan ")) << "in pinyin";
    EXPECT_FALSE(ask("abc", "ny")) << "begun before";
}

TEST_F(UiProgram, TheFirstEnterClosesAMessageAboutWhatWasLeftByAClick) {
    messageBoxHook = nullptr;
    watchTyping();
    QLineEdit name;
    show(name);
    for (const bool byClick : {true, false}) { // else it may be a scanner's
        for (const char key : {'6', '9', '0', '1'})
            QTest::keyClick(name.windowHandle(), key);
        // The click shows that a person is at work, so the digits before it are no scan whose
        // Enter is still to come.
        if (byClick)
            QTest::mouseClick(name.windowHandle(), Qt::LeftButton, {}, QPoint(5, 5));
        bool isClosed = false;
        QTimer::singleShot(0, [&] {
            auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            QAbstractButton* ok = box->button(QMessageBox::Ok);
            QTest::keyClick(ok, Qt::Key_Return);
            isClosed = !box->isVisible();
            // Closes the message in the round without a click, where the first Enter was ignored.
            // Otherwise MsgBox would not return.
            QTest::keyClick(ok, Qt::Key_Return);
        });
        MsgBox(nullptr, "!");
        EXPECT_EQ(isClosed, byClick);
    }
}

} // namespace
