/*
 * Plays a user at the editable grid with simulated keys and mouse clicks and checks what reaches
 * the rows behind it. The fixture binds three rows to a DataGrid; a test typically installs
 * callbacks, types or clicks, and then compares the log of changes, the rows and the current cell.
 * What is typed stays in the open cell until Enter, an arrow, a click elsewhere or the loss of
 * focus commits it. Only then does the changed callback run, and it may itself add rows, remove
 * them or move the cursor. Later tests store column layouts for a user and read them into other
 * grids.
 */
#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "tests/core/program.h"

#include <QAbstractItemView>
#include <QCalendarWidget>
#include <QClipboard>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QScrollBar>
#include <QSpinBox>
#include <QTest>
#include <QWidget>

namespace {

// Three rows with the codes A1 to A3 and an amount of 10. YPBM, SL, YXQZ, JG and CKBM take
// entries, and Enter visits them in this order; XH, YPMC and DJ only show.
struct Grid : UiProgram {
    Grid() : lines(Dataset::ofTable("RKD_MX")) {
        for (int i = 0; i < 3; ++i) {
            const Row row = lines.append();
            row.set("XH", i + 1);
            row.set("YPBM", QString("A%1").arg(i + 1));
            row.set("SL", 10);
            // In binary this is slightly less than 1.005, so ordinary rounding to two places would
            // show 1.00, where the test of the totals expects 1.01.
            row.set("DJ", 1.005);
        }
        lines.setCurrent(lines.at(0));
        grid.setDataset(&lines);
        grid.setColumns({{.field = "XH", .width = 40},
                         {.field = "YPBM", .width = 90, .editable = true, .button = CellButton::Always},
                         {.field = "YPMC", .width = 90},
                         {.field = "SL", .caption = "数量", .width = 60, .editable = true},
                         {.field = "YXQZ", .caption = "有效期至", .width = 90, .editable = true},
                         {.field = "JG", .width = 40, .editable = true, .kind = CellKind::Check},
                         {.field = "DJ", .caption = "单价", .width = 60},
                         {.field = "CKBM",
                          .width = 90,
                          .editable = true,
                          .kind = CellKind::Pick,
                          .choices = {{"0101", "0101 甲库"}, {"0102", "0102 乙库"}}}});
        grid.changed = [this](Row row, const QString& field) { log << field + "=" + row.text(field); };
        grid.resize(700, 300);
        show(grid);
    }
    // Both the text and Return go to the grid itself, even if a cell has an open editor by then.
    void type(const char* text) {
        QTest::keyClicks(&grid, text);
        QTest::keyClick(&grid, Qt::Key_Return);
    }
    void click(int position, const char* field, bool atRight = false) {
        const QRect cell = grid.cellRect(position, field);
        // A cell's button sits at its right edge, so five pixels inside that edge hit the button
        // and the centre hits the text.
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {},
                          atRight ? QPoint(cell.right() - 5, cell.center().y()) : cell.center());
    }

    // Declared before the grid, which points to it and is therefore destroyed first.
    Dataset lines;
    DataGrid grid;
    QStringList log;
};

TEST_F(Grid, UpAndDownButtonsCountAsIfTyped) {
    grid.changeColumn("SL", [](GridColumn& column) { column.button = CellButton::UpDown; });
    const QRect cell = grid.cellRect(0, "SL");
    // The upper half counts up and the lower half down. From 10 the last three clicks give 11, 10
    // and 9, each stored at once.
    for (const int y : {cell.top() + 3, cell.top() + 3, cell.bottom() - 3, cell.bottom() - 3})
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, {cell.right() - 5, y});
    EXPECT_EQ(log, (QStringList{"SL=11", "SL=10", "SL=9"})) << "the first click only goes to the cell";
}

TEST_F(Grid, AnOpenedWindowShowsTheCurrentCellAndIsntScrolledForNothing) {
    QWidget window;
    auto* box = new QLineEdit(&window);
    // The columns need 1200 pixels and the grid gets 950. SL ends at 900 and fits, so the left
    // edge must stay at 0 although the cell was focused before the grid had its size.
    auto* low = new DataGrid(&lines, {{.field = "XH", .width = 300},
                                      {.field = "YPMC", .width = 300},
                                      {.field = "SL", .width = 300},
                                      {.field = "DJ", .width = 300}});
    lines.setCurrentAt(2);
    low->focusCell("SL"); // before it has its place
    low->setParent(&window);
    low->setGeometry(0, 30, 950, 76);
    box->setFocus();
    show(window);
    EXPECT_TRUE(low->viewport()->rect().contains(low->cellRect(2, "SL")));
    EXPECT_EQ(low->cellRect(2, "XH").left(), 0);
}

TEST_F(Grid, EnterWalksThroughTheEditableCellsAndStoresEachOnce) {
    int ends = 0;
    // Runs when Enter or Tab leaves the last editable cell of the last row.
    grid.pastEnd = [&] { ++ends; };
    grid.focusCell("YPBM");
    QGuiApplication::clipboard()->setText("B7\n"); // as a spreadsheet leaves it
    QTest::keyClick(&grid, Qt::Key_V, Qt::ControlModifier);
    QTest::keyClick(&grid, Qt::Key_Return);
    EXPECT_EQ(grid.currentField(), "SL");
    type("12.5");
    // Six digits are read as year, month and day: 261231 becomes 2026-12-31.
    type("261231");
    EXPECT_EQ(grid.currentField(), "JG");
    QTest::keyClick(&grid, Qt::Key_Space);
    QTest::keyClick(&grid, Qt::Key_Return);
    type("0102");
    EXPECT_EQ(log, QStringList({"YPBM=B7", "SL=12.5", "YXQZ=2026-12-31", "JG=T", "CKBM=0102"}));
    EXPECT_EQ(lines.positionOf(lines.current()), 1) << "the next row follows the last cell";
    EXPECT_EQ(grid.currentField(), "YPBM");

    log.clear();
    grid.edit();
    QTest::keyClick(&grid, Qt::Key_Return);
    EXPECT_EQ(log, QStringList()) << "a cell left with the text it had commits nothing";

    lines.setCurrent(lines.at(2));
    grid.focusCell("CKBM");
    QTest::keyClick(&grid, Qt::Key_Return);
    EXPECT_EQ(ends, 1);
    // This pastEnd only counts, so the cursor is still in the last cell.
    QTest::keyClicks(&grid, "0102");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_EQ(ends, 2) << "what is typed next would replace what was just entered";
}

TEST_F(Grid, EnterDoesntGoOnToWhatTheEntryHasAdded) {
    int ends = 0;
    grid.pastEnd = [&] { ++ends; };
    // An entered amount appends a row. From row 2, the last, Enter must not walk into that
    // addition but call pastEnd. From row 1 it goes on to row 2, which was there before.
    grid.changed = [this](Row, const QString& field) {
        if (field == "SL")
            lines.append().set("YPBM", "A3");
    };
    const auto typeRow = [&](int position) {
        QTest::keyClick(&grid, Qt::Key_End, Qt::ControlModifier);
        while (lines.positionOf(lines.current()) > position)
            QTest::keyClick(&grid, Qt::Key_Up);
        grid.focusCell("SL");
        type("40");
        grid.focusCell("CKBM");
        type("0102");
        return lines.positionOf(lines.current());
    };
    EXPECT_EQ(typeRow(2), 2) << "what is typed next would take its place";
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(typeRow(1), 2) << "corrected in between, the row below follows";
    EXPECT_EQ(ends, 1);
}

TEST_F(Grid, OnlyACodeThatTheUserHasGoneToIsReplacedByTyping) {
    // With beginsRow set, text typed where the user hasn't chosen a code starts a new row through
    // pastEnd instead of overwriting the code under the cursor. A click or the arrow keys count as
    // choosing; arriving by Enter, or because a row was removed, doesn't.
    grid.beginsRow = "YPBM";
    grid.pastEnd = [this] {
        lines.setCurrent(lines.append());
        grid.focusCell("YPBM");
    };
    const auto codes = [this] {
        QStringList all;
        for (int i = 0; i < lines.count(); ++i)
            all << lines.at(i).text("YPBM");
        return all;
    };
    // operator<< appends to this very list, so it grows along with the rows.
    QStringList expected = codes();
    click(0, "CKBM");
    type("0102"); // corrected, and on to the row below
    type("N1");
    EXPECT_EQ(codes(), expected << "N1");
    click(1, "YPBM");
    // Removing A2 brings another row under the cursor. N2 must not replace its code, as only A2
    // was chosen.
    lines.remove(lines.at(1));
    expected.removeAt(1);
    type("N2");
    EXPECT_EQ(codes(), expected << "N2");
    click(1, "YPBM");
    type("N3");
    expected[1] = "N3";
    EXPECT_EQ(codes(), expected);
    // From SL the first Left reaches YPMC and the second YPBM, so the code just entered is chosen
    // again and N4 replaces N3.
    for (int i = 0; i < 2; ++i) // back from the quantity
        QTest::keyClick(&grid, Qt::Key_Left);
    type("N4");
    expected[1] = "N4";
    EXPECT_EQ(codes(), expected);
    click(lines.count() - 1, "YPBM");
    grid.pastEnd();
    lines.remove(lines.current()); // not wanted after all
    type("N5");
    EXPECT_EQ(codes(), expected << "N5");
    // A cell that takes no entry passes the text on as the code of a new row.
    for (const char* takesNoText : {"XH", "YPMC", "DJ"}) {
        click(0, takesNoText);
        type(takesNoText);
        EXPECT_EQ(codes(), expected << takesNoText);
    }
    // The empty row appended here stays behind: the click lands right of the columns, whose widths
    // add up to 560 of 700 pixels, so N6 gets a row of its own.
    grid.pastEnd();
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, {},
                      {grid.viewport()->width() - 20, grid.cellRect(0, "YPBM").center().y()});
    type("N6"); // beside all cells nothing was chosen
    EXPECT_EQ(codes(), expected << ""
                                << "N6");
    lines.remove(lines.at(lines.count() - 2));
    expected.removeAt(expected.size() - 2);
    for (const char* last : {"YPBM", "SL"}) { // wherever he stands
        click(lines.count() - 1, last);
        // The 7 opens an editor, so Down has to go to the widget with the focus. With or without
        // an entry it leads past the last row here, and what follows becomes a new code.
        if (QString(last) == "SL")
            QTest::keyClicks(&grid, "7");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
        type(last);
        EXPECT_EQ(codes(), expected << last);
    }
    click(0, "SL");
    click(lines.count() - 1, "SL");
    // This time Down must not begin a row: an appended one, or an 8 taken as a code, would show up
    // in the list.
    QTest::keyClick(&grid, Qt::Key_Down); // held down to the last one, to correct it
    type("8");
    EXPECT_EQ(codes(), expected);
    click(1, "YPBM");
    // The second Up finds no row above and must not undo the choice of row 0.
    for (int i = 0; i < 2; ++i)
        QTest::keyClick(&grid, Qt::Key_Up);
    type("N8");
    expected[0] = "N8";
    EXPECT_EQ(codes(), expected);
}

TEST_F(Grid, WhatIsTypedOnANameGoesIntoItsRow) {
    // Names the column that receives what is typed on a cell without entry, so a 7 typed on YPMC
    // lands in SL of the clicked row.
    grid.typedInto = "SL";
    for (int i = 0; i < 3; ++i) {
        click(i, "YPMC");
        type("7");
    }
    EXPECT_EQ(log, QStringList({"SL=7", "SL=7", "SL=7"}));
}

TEST_F(Grid, ANumberOnANameCompletesItsRowBeforeItBeginsAnother) {
    grid.typedInto = "SL";
    grid.beginsRow = "YPBM";
    grid.pastEnd = [this] {
        lines.setCurrent(lines.append());
        grid.focusCell("YPBM");
    };
    // An amount of 0 leaves row 1 incomplete. B1 is no number and begins a row as its code; 7
    // fills the missing amount; by the time of the 8 the amount is there, so the 8 is a code
    // again.
    lines.at(1).set("SL", 0);
    const auto typed = [this](const char* text) {
        log.clear();
        click(1, "YPMC");
        type(text);
        return log.join(" ");
    };
    EXPECT_EQ(typed("B1"), "YPBM=B1");
    EXPECT_EQ(typed("7"), "SL=7");
    EXPECT_EQ(typed("8"), "YPBM=8");
    EXPECT_EQ(lines.at(1).text("YPBM") + lines.at(1).text("SL"), "A27");
}

TEST_F(Grid, RowsReadAnewKeepTheCurrentOneOrGoToItsSuccessor) {
    const auto readWithout = [this](const char* code) {
        // renew runs the reading and then finds the former row by its YPBM. Starting from A3 among
        // A1 to A4, it stays on A3 without A1, goes to A4 without A3, and back to A2 without A4.
        grid.renew(
            [&] {
                Dataset read = lines;
                read.remove(read.find({{"YPBM", code}}));
                // The new rows stand on their first one, so the right row can only come from
                // renew.
                read.setCurrent(read.at(0));
                lines = read;
            },
            {"YPBM"});
        return lines.current().text("YPBM");
    };
    lines.append().set("YPBM", "A4");
    lines.setCurrent(lines.at(2));
    EXPECT_EQ(readWithout("A1"), "A3");
    EXPECT_EQ(readWithout("A3"), "A4");
    EXPECT_EQ(readWithout("A4"), "A2") << "the last one's neighbour";
}

TEST_F(Grid, AWordOfAnInputMethodArrivesWhole) {
    grid.focusCell("YPBM");
    QInputMethodEvent begun("zhong", {}), done;
    done.setCommitString("中");
    QCoreApplication::sendEvent(&grid, &begun);
    EXPECT_TRUE(grid.hasFocus()) << "a change of focus would end it";
    QCoreApplication::sendEvent(&grid, &done);
    EXPECT_TRUE(grid.hasFocus()) << "or it would come again";
    // Lets work that was put off until after the event run, and then Return goes to whichever
    // widget has the focus.
    QCoreApplication::processEvents();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(log, QStringList("YPBM=中"));
}

TEST_F(Grid, WhatIsPickedReplacesOnlyACodeThatTheUserHasGoneTo) {
    grid.beginsRow = "YPBM";
    grid.pastEnd = [this] {
        lines.setCurrent(lines.append());
        grid.focusCell("YPBM");
    };
    QString picked;
    grid.buttonPressed = [&](Row row, const QString& field) { row.set(field, picked); };
    // Puts the cursor on the code by program, which isn't the user's choice, so the picked code
    // has to go into a new row. If nothing is picked, that row must not remain.
    const auto pick = [&](const QString& code) {
        picked = code;
        grid.setCurrentField("YPBM");
        grid.pressButton();
        QStringList all;
        for (int i = 0; i < lines.count(); ++i)
            all << lines.at(i).text("YPBM");
        return all.join(" ");
    };
    grid.focusCell("YPBM");
    EXPECT_EQ(pick("N1"), "A1 A2 A3 N1");
    EXPECT_EQ(pick(""), "A1 A2 A3 N1") << "nothing was picked";
    EXPECT_EQ(lines.current().text("YPBM"), "N1");
    picked = "N2";
    // A click on the button does choose the row, so N2 replaces A2.
    click(1, "YPBM", true);
    EXPECT_EQ(pick("N3"), "A1 N2 A3 N1 N3") << "what was picked for the chosen one stays";
    grid.changeColumn("YPBM", [](GridColumn& column) { column.visible = false; });
    grid.setCurrentField("YPBM");
    EXPECT_EQ(pick("N4"), "A1 N2 A3 N1 N3 N4") << "by its hot key";
}

TEST_F(Grid, ADoubleClickMeansTheRowThatWasClickedAlsoWhenItIsCutOff) {
    while (lines.count() < 40)
        lines.append().set("YPBM", QString("A%1").arg(lines.count()));
    QString opened;
    grid.activated = [&](Row row, const QString&) { opened = row.text("YPBM"); };
    grid.setReadOnly(true);
    const int bottom = grid.viewport()->height() - 1;
    int position = 0;
    // Finds the first row that reaches the lower edge of the view. Clicking it may scroll and
    // bring a different row under the pointer, yet the double click must still mean the row first
    // hit.
    while (grid.cellRect(position, "DJ").bottom() < bottom)
        ++position;
    const QPoint at(grid.cellRect(position, "DJ").center().x(), grid.cellRect(position, "DJ").top() + 1);
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, at);
    QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, at);
    EXPECT_EQ(opened, lines.at(position).text("YPBM"));
}

TEST_F(Grid, AClickOpensNoCellThatTheUserHasLeft) {
    grid.focusCell("SL");
    for (int i = 0; i < 2; ++i)
        click(0, "SL");
    lines.remove(lines.at(0));
    // The wait outlasts the double-click interval, so an opening that the second click had put off
    // would have happened by then.
    QTest::qWait(QApplication::doubleClickInterval() + 50);
    EXPECT_FALSE(grid.findChild<QLineEdit*>()) << "the row that moved up would be typed over";
}

TEST_F(Grid, ACountThatAgreesIsACountToo) {
    // Reports an entry even when it equals the stored value: typing 10 over 10 counts, opening the
    // cell and pressing Enter doesn't.
    grid.changeColumn("SL", [](GridColumn& column) { column.takesSame = true; });
    grid.focusCell("SL");
    type("10");
    click(1, "SL");
    grid.edit();
    QTest::keyClick(&grid, Qt::Key_Return);
    EXPECT_EQ(log, QStringList("SL=10")) << "the second was only looked at";
}

TEST_F(Grid, WhatFollowsTheCurrentRowHearsOfTheOneThatATitleBringsToTheTop) {
    QString followed;
    grid.moved = [&] { followed = lines.current().text("YPBM"); };
    grid.setReadOnly(true);
    grid.setSortable(true);
    for (int i = 0; i < 2; ++i) // up, then down
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, grid.titleRect("YPBM").center());
    EXPECT_EQ(followed, "A3");
    EXPECT_EQ(lines.current().text("YPBM"), "A3");
}

TEST_F(Grid, ABoxScannedIntoAnAmountGetsItsOwnRowAndAmount) {
    grid.beginsRow = "YPBM";
    grid.pastEnd = [this] {
        lines.setCurrent(lines.append());
        grid.focusCell("YPBM");
    };
    click(0, "SL");
    // Thirteen digits typed on an amount are taken for a code. They begin row 3, Enter leads on to
    // its SL, and the 3 goes there.
    type("6901234567890");
    type("3");
    ASSERT_EQ(lines.count(), 4);
    EXPECT_EQ(lines.at(3).text("YPBM") + " " + lines.at(3).text("SL"), "6901234567890 3");
}

TEST_F(Grid, ADoubleClickThatBeganElsewhereOpensNothing) {
    int opened = 0;
    grid.activated = [&](Row, const QString&) { ++opened; };
    const auto doubleClick = [this] {
        QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, grid.cellRect(1, "YPMC").center());
    };
    // No click on this cell came before, so the double click can't have begun here.
    doubleClick();
    EXPECT_EQ(opened, 0);
    click(1, "YPMC");
    doubleClick();
    EXPECT_EQ(opened, 1);
}

TEST_F(Grid, TabStaysWhereTheEntryHasLed) {
    // Tab would normally go from YPBM to SL. As the handler has already moved on while the entry
    // was stored, Tab must not add a step of its own.
    grid.changed = [this](Row, const QString&) { grid.setCurrentField("YXQZ"); };
    grid.focusCell("YPBM");
    QTest::keyClicks(&grid, "M1");
    QTest::keyClick(&grid, Qt::Key_Tab);
    EXPECT_EQ(grid.currentField(), "YXQZ");
}

TEST_F(Grid, AClickGoesToItsRowThoughTheEntryBeforeTakesAnotherAway) {
    grid.changed = [this](Row, const QString&) { lines.remove(lines.at(1)); };
    const Row clicked = lines.at(2);
    // The fourth row fills position 2 again once the handler has removed row 1. Going by position,
    // the click would end in this new row instead of the one that was hit.
    lines.append();
    grid.focusCell("SL");
    QTest::keyClicks(&grid, "3");
    click(2, "SL");
    EXPECT_TRUE(lines.current() == clicked);
    type("5");
    // Storing the 5 makes the handler remove this very row, by now at position 1; the Row handle
    // still shows what was stored.
    EXPECT_EQ(clicked.number("SL"), 5);
    EXPECT_EQ(lines.at(0).number("SL"), 3);
}

TEST_F(Grid, AWrongDayIsRefusedOnceByAClickOrEnterAndNeverByEscape) {
    QStringList said;
    // The hook is global, so it is put back however the test ends. It refers to said, which is
    // declared first and therefore outlives it.
    const QScopeGuard reset([before = messageBoxHook] { messageBoxHook = before; });
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said << text;
        return QMessageBox::Ok;
    };
    const QString refusal = "[有效期至]的值[20280230]不是合法的日期！";
    const auto typeDay = [&] {
        grid.focusCell("YXQZ");
        QTest::keyClicks(&grid, "20280230");
    };
    typeDay();
    click(2, "SL");
    EXPECT_EQ(said, QStringList(refusal));
    typeDay();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(said, QStringList({refusal, refusal}));
    typeDay();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(said.size(), 2);
}

TEST_F(Grid, ADoubleClickReplacesTheWholeNumberInAnOpenCell) {
    lines.current().set("SL", 150.75);
    grid.focusCell("SL");
    grid.edit();
    auto* box = grid.findChild<QLineEdit*>();
    const QPoint place(box->width() - 6, box->height() / 2);
    // A line edit selects by words on a double click, which may leave part of 150.75 standing.
    // Here 50 has to replace all of it, and the release must not undo the selection.
    QTest::mouseDClick(box, Qt::LeftButton, {}, place);
    QTest::mouseRelease(box, Qt::LeftButton, {}, place);
    QTest::keyClicks(box, "50");
    QTest::keyClick(box, Qt::Key_Return);
    EXPECT_EQ(log, QStringList({"SL=50"}));
}

TEST_F(Grid, TheEntryRuleAcceptsReplacesOrRefuses) {
    // There are three outcomes: refused leaves the row as it is, a thrown Failure also shows its
    // text, and a returned value is stored in place of the one typed, as 99 becomes A99.
    grid.entryRule = [](Row, const QString& field, const QString& text) -> EntryResult {
        if (field == "YPBM" && text == "x")
            return refused;
        if (text == "stop")
            throw Failure("没有这个药品！");
        return field == "YPBM" ? QVariant("A" + text) : QVariant(text);
    };
    grid.focusCell("YPBM");
    type("x");
    EXPECT_EQ(lines.at(0).text("YPBM"), "A1");
    EXPECT_EQ(grid.currentField(), "YPBM") << "a refused cell keeps the user";
    // Typing after the refusal must begin afresh: if x were kept, the rule would get xstop and
    // accept it.
    type("stop");
    EXPECT_EQ(boxes, QStringList("没有这个药品！"));
    type("99");
    EXPECT_EQ(lines.at(0).text("YPBM"), "A99");
    EXPECT_EQ(log, QStringList("YPBM=A99"));

    // The rule lets this pass as text; the check for a number then turns it down, and the 10
    // stays.
    type("12,5");
    EXPECT_EQ(boxes.last(), "[数量]的值[12,5]不是合法的数字！");
    EXPECT_EQ(lines.at(0).number("SL"), 10);
}

TEST_F(Grid, AHandlerThatGoesElsewhereIsNotOvertaken) {
    grid.changed = [this](Row, const QString&) {
        // The cursor is already in the new row when Enter would take its own step, and it has to
        // stay there.
        const Row row = lines.append();
        lines.setCurrent(row);
        grid.focusCell("SL");
    };
    grid.focusCell("YPBM");
    type("B7");
    EXPECT_EQ(lines.positionOf(lines.current()), 3);
    EXPECT_EQ(grid.currentField(), "SL");
}

TEST_F(Grid, LeavingTheGridStoresTheOpenCell) {
    QWidget window;
    QLineEdit other(&window);
    grid.setParent(&window);
    show(window);
    grid.focusCell("SL");
    QTest::keyClicks(&grid, "7");
    EXPECT_EQ(lines.at(0).number("SL"), 10);
    other.setFocus();
    EXPECT_EQ(lines.at(0).number("SL"), 7);
    EXPECT_EQ(log.size(), 1);
    // The grid is a member of the fixture. Left as a child of window, it would be deleted by that
    // too, so it has to be released first.
    grid.setParent(nullptr);
}

TEST_F(Grid, ListsAndCalendarsDropDownFromCells) {
    grid.focusCell("CKBM");
    QTest::keyClick(&grid, Qt::Key_Down, Qt::AltModifier);
    auto* list = grid.findChild<QComboBox*>();
    ASSERT_TRUE(list && list->view()->isVisible());
    // The cell is empty and the list starts on its first entry, so one step down gives 0102.
    QTest::keyClick(list->view(), Qt::Key_Down);
    QTest::keyClick(list->view(), Qt::Key_Return);

    lines.current().set("YXQZ", QDate(2028, 2, 10));
    grid.focusCell("YXQZ");
    QTest::keyClick(&grid, Qt::Key_Down, Qt::AltModifier);
    auto* calendar = grid.findChild<QCalendarWidget*>();
    ASSERT_TRUE(calendar && calendar->isVisible());
    emit calendar->clicked(QDate(2028, 2, 29));
    EXPECT_EQ(log, QStringList({"CKBM=0102", "YXQZ=2028-02-29"}));
    EXPECT_TRUE(grid.hasFocus());
}

TEST_F(Grid, WhatIsTypedIntoAListStaysWhenTheArrowsLeaveIt) {
    grid.changeColumn("YPMC", [](GridColumn& column) {
        // Free text allows values outside the list. After typing, Down stores exactly the text, so
        // s isn't completed to sunny or snow, and goes one row down.
        column.editable = column.freeText = true;
        column.kind = CellKind::Pick;
        column.choices = choicesOf({"sunny", "rain", "snow"});
    });
    grid.focusCell("YPMC");
    for (const char* typed : {"rain", "s"}) {
        QTest::keyClicks(&grid, typed);
        QTest::keyClick(&grid, Qt::Key_Down);
    }
    EXPECT_EQ(log, QStringList({"YPMC=rain", "YPMC=s"}));
    EXPECT_EQ(lines.positionOf(lines.current()), 2);
    grid.edit();
    QTest::keyClick(&grid, Qt::Key_Down);
    QTest::keyClick(&grid, Qt::Key_Return);
    EXPECT_EQ(log.last(), "YPMC=sunny") << "where nothing was typed they choose";
}

TEST_F(Grid, KeysThatACellHasNoUseForReachTheWindow) {
    // Receives the keys that neither the editor nor the grid has accepted, since Qt passes an
    // ignored key event on to the parent.
    struct Window : QWidget {
        void keyPressEvent(QKeyEvent* event) override { key = event->key(); }
        int key = 0;
    } window;
    grid.setParent(&window);
    show(window);
    grid.focusCell("SL");
    grid.edit();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_F5);
    EXPECT_EQ(window.key, Qt::Key_F5);
    grid.setParent(nullptr);
}

TEST_F(Grid, TotalsFollowEveryChange) {
    grid.setFooter("YPMC", {"SL"});
    EXPECT_EQ(grid.footerText("YPMC"), "合计(记录:3)");
    EXPECT_EQ(grid.footerText("SL"), "30.00");
    grid.focusCell("SL");
    // 0.5, 10 and 10 make 20.50, and without the last row 10.50. The two empty rows count as
    // records, 4 in all, but add nothing to the sum.
    type("0.5");
    EXPECT_EQ(grid.footerText("SL"), "20.50");
    lines.remove(lines.at(2));
    lines.append();
    lines.append();
    EXPECT_EQ(grid.footerText("YPMC"), "合计(记录:4)");
    EXPECT_EQ(grid.footerText("SL"), "10.50");
    EXPECT_EQ(grid.cellText(0, "DJ"), "1.01") << "halves go away from zero";
}

TEST_F(Grid, SumsAreNamedEvenWithoutTheColumnOfTheirName) {
    grid.setFooter("YPMC", {"SL"});
    // A hidden YPMC can't carry the label, so its neighbour YPBM takes it over until YPMC is shown
    // again.
    grid.changeColumn("YPMC", [](GridColumn& column) { column.visible = false; });
    EXPECT_EQ(grid.footerText("YPBM"), "合计(记录:3)");
    grid.changeColumn("YPMC", [](GridColumn& column) { column.visible = true; });
    EXPECT_EQ(grid.footerText("YPBM"), "");
    EXPECT_EQ(grid.footerText("YPMC"), "合计(记录:3)");
}

TEST_F(Grid, TheMouseTicksPressesButtonsAndSorts) {
    QString pressed;
    grid.buttonPressed = [&](Row row, const QString& field) { pressed = field + row.text("XH"); };
    click(1, "JG");
    EXPECT_TRUE(lines.at(1).flag("JG"));
    click(2, "YPBM", true);
    EXPECT_EQ(pressed, "YPBM3");
    EXPECT_EQ(lines.current().integer("XH"), 3);

    const auto clickTitle = [&] {
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, grid.titleRect("XH").center());
        return lines.at(0).integer("XH");
    };
    clickTitle();
    EXPECT_EQ(clickTitle(), 1) << "the lines of a document stay in their order";
    grid.setReadOnly(true);
    EXPECT_EQ(clickTitle(), 1);
    EXPECT_EQ(clickTitle(), 3);
    EXPECT_EQ(lines.current().integer("XH"), 3);
    click(1, "JG");
    type("9");
    EXPECT_TRUE(lines.at(1).flag("JG"));
    EXPECT_EQ(log.size(), 1) << "a read-only grid takes nothing";
}

TEST_F(Grid, TheTitleThatSortsStaysInSight) {
    DataGrid wide(&lines, {{.field = "XH", .width = 400}, {.field = "YPBM", .width = 400}});
    wide.resize(450, 200);
    show(wide);
    // YPBM begins at 400, so after scrolling by 300 its title is in view. Sorting changes the
    // current row, and going to that must not scroll the view back sideways.
    wide.horizontalScrollBar()->setValue(300);
    const QPoint title = wide.titleRect("YPBM").center();
    QTest::mouseClick(wide.viewport(), Qt::LeftButton, {}, title);
    QTest::mouseClick(wide.viewport(), Qt::LeftButton, {}, title);
    EXPECT_EQ(wide.titleRect("YPBM").center(), title);
    EXPECT_EQ(lines.at(0).text("YPBM"), "A3");
}

TEST_F(Grid, EachUserKeepsHisOwnLayout) {
    LoadGridLayout(&grid, "RKD");
    // EditGridLayout blocks in its dialog, so these steps are queued beforehand and run once the
    // dialog's event loop has started.
    QTimer::singleShot(0, [] {
        QWidget* dialog = QApplication::activeModalWidget();
        auto* list = dialog->findChild<DataGrid*>("DBGridEh1");
        // The list has a row for each column of the grid: row 2 is YPMC and row 1 YPBM. Return
        // leads from the new name to the tick for showing, which Space takes away.
        list->dataset()->setCurrent(list->dataset()->at(2));
        list->focusCell("DisplayName_New");
        QTest::keyClicks(list, "Drug");
        QTest::keyClick(list, Qt::Key_Return);
        QTest::keyClick(list, Qt::Key_Space);
        list->dataset()->setCurrent(list->dataset()->at(1));
        list->focusCell("DisplayWidth");
        // No Enter follows the 133, so pressing OK has to store the open cell.
        QTest::keyClicks(list, "133");
        dialog->findChild<QSpinBox*>("LS")->setValue(2);
        QTest::mouseClick(dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok),
                          Qt::LeftButton);
    });
    EditGridLayout(&grid);
    // In a later version, other columns stand in other places.
    const auto reload = [this](int pixels = 13) {
        // The layout has to find its columns by field, as YPMC and YPBM stand elsewhere here. SL
        // keeps the 61 given here, because the user never changed its width in the other grid.
        DataGrid other(&lines,
                       {{.field = "XH"}, {.field = "YPMC"}, {.field = "SL", .width = 61}, {.field = "YPBM"}});
        LoadGridLayout(&other, "RKD");
        QFont larger = other.font();
        larger.setPixelSize(pixels);
        other.setFont(larger);
        return QString("%1 %2 %3 %4 %5")
            .arg(other.caption("YPMC"))
            .arg(other.isShown("YPMC"))
            .arg(other.columns().at(3).width / other.digitWidth())
            .arg(other.columns().at(2).width)
            .arg(other.frozenColumns());
    };
    EXPECT_FALSE(grid.isShown("YPMC"));
    // The width is compared in digits and not in pixels, so the same number comes out with a font
    // of 13 pixels and one of 26.
    const QString own = QString("Drug 0 %1 61 2").arg(133 / grid.digitWidth());
    EXPECT_EQ(reload(), own);
    EXPECT_EQ(reload(26), own) << "the till's font grows with the screen";
    run.becomeEmployee("0102");
    EXPECT_EQ(reload().first(6), "药品名称 1");
}

TEST_F(Grid, ADraggedColumnStaysAsWideAsItWasMade) {
    LoadGridLayout(&grid, "RKD");
    // Takes hold of the right border of YPBM. 90 and 50 make about 140 pixels, and only this width
    // is stored: SL keeps the 61 of the new grid and doesn't get the 60 of the old one.
    const QPoint border = grid.titleRect("YPBM").bottomRight();
    QTest::mousePress(grid.viewport(), Qt::LeftButton, {}, border);
    QTest::mouseMove(grid.viewport(), border + QPoint(50, 0));
    QTest::mouseRelease(grid.viewport(), Qt::LeftButton, {}, border + QPoint(50, 0));
    DataGrid other(&lines, {{.field = "YPBM"}, {.field = "SL", .width = 61}});
    LoadGridLayout(&other, "RKD");
    EXPECT_EQ(other.columns().at(0).width, grid.columns().at(1).width);
    EXPECT_GT(other.columns().at(0).width, 130);
    EXPECT_EQ(other.columns().at(1).width, 61);
}

TEST_F(Grid, AnOldLayoutIsReadByTheNumbersOfItsColumnsOnce) {
    // The number 2 means the second column, YPBM, and 99 matches none and is passed over. The name
    // is taken over, but the width of 999 isn't.
    FormDM->MainConnection->execute(
        "insert into GG_TB_GS (CZYBM, BBName, XH, DisplayWidth, AllowDisplay, DisplayName_New) values "
        "(?, 'RKD', 2, 999, 'T', 'Code'), (?, 'RKD', 99, 9, 'F', 'Gone')",
        {FormDM->UserCode, FormDM->UserCode});
    LoadGridLayout(&grid, "RKD");
    EXPECT_EQ(grid.caption("YPBM"), "Code");
    EXPECT_EQ(grid.columns().at(1).width, 90);
    // YPBM comes first here and still gets its name, so the first load must have stored the layout
    // by field; by number, the name would have gone to SL.
    DataGrid other(&lines, {{.field = "YPBM"}, {.field = "SL"}});
    LoadGridLayout(&other, "RKD");
    EXPECT_EQ(other.caption("YPBM"), "Code");
}

TEST_F(Grid, PrintsAndExportsWhatItShows) {
    lines.at(0).set("CKBM", "0102");
    lines.at(0).set("JG", "T");
    grid.changeColumn("YPMC", [](GridColumn& column) { column.visible = false; });
    // Takes what is displayed and not what is stored: 0102 becomes its text from the choices and T
    // a tick mark. Fields that the grid has no column for, such as LSJ, are left out like the
    // hidden ones.
    const Dataset table = shownTable(grid);
    EXPECT_FALSE(table.has("YPMC"));
    EXPECT_FALSE(table.has("LSJ"));
    EXPECT_EQ(table.column("SL").caption, "数量");
    EXPECT_EQ(table.at(0).text("CKBM"), "0102 乙库");
    EXPECT_EQ(table.at(0).text("JG"), "✓");
    EXPECT_EQ(table.at(1).text("JG"), "");
}

TEST_F(Grid, ColumnsFitWhatTheyShowLater) {
    Dataset rows;
    DataGrid report(&rows, {{.field = "RQ"}, {.field = "YPMC"}});
    LoadGridLayout(&report, "BB");
    const int before = report.columns().at(0).width;
    // Assigning fills the same Dataset object that the grid points to, so the columns, which were
    // given no width, can adapt to their new content.
    rows = FormDM->MainConnection->select("select RQ, ID as YPMC from RKD_ZB", {}, "RKD_ZB");
    EXPECT_GT(report.columns().at(0).width, before);
    EXPECT_GE(report.columns().at(0).width, report.fontMetrics().horizontalAdvance("2026-12-31"));
}

TEST_F(Grid, WhatIsBeingTypedBelongsToItsRowAlone) {
    const Row first = lines.at(0);
    grid.focusCell("SL");
    QTest::keyClicks(&grid, "7");
    // Reversing the order moves the row from position 0 to 2 while its cell is open; the 7 has to
    // follow it.
    lines.sort("YPBM", true);
    EXPECT_TRUE(grid.finishEntry());
    EXPECT_EQ(first.number("SL"), 7);

    QTest::keyClicks(&grid, "8");
    lines = Dataset(lines); // another document, whose rows have the same numbers
    EXPECT_TRUE(grid.finishEntry());
    // 10, 10 and 7: the 8 belonged to a row that is gone and is dropped. In a row of the copy it
    // would have made the sum 28 or 25.
    EXPECT_EQ(lines.sum("SL"), 27);
}

TEST_F(Grid, ItsRowsMayDieFirst) {
    auto rows = std::make_unique<Dataset>(lines);
    grid.setDataset(rows.get());
    grid.focusCell("SL");
    QTest::keyClicks(&grid, "7");
    // The rows go while a cell is open, so the grid has to learn of it and let go of its pointer
    // before the next key or repaint uses it.
    rows.reset();
    QTest::keyClick(&grid, Qt::Key_Down);
    grid.repaint();
    EXPECT_EQ(grid.dataset(), nullptr);
}

} // namespace
