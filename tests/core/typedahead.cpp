/*
 * Checks where keys end up that were typed before the window they are meant for was open. Keys are
 * queued as window system events, then a step opens a dialog whose event loop receives them, and
 * the line edit in the main window shows what was left over. A timer closes a dialog that no key
 * has answered, so that a test cannot hang in it. Popups of lists are covered too, since they are
 * windows of their own that come and go between two keys.
 */
#include "core/ui/typedahead.h"

#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "tests/core/program.h"

#include <QAbstractItemView>
#include <QDialog>
#include <QLineEdit>
#include <QTest>
#include <QTimer>
#include <QVBoxLayout>

#include <gtest/gtest.h>
#include <qpa/qwindowsysteminterface.h>

namespace {

// As from the desktop: the keys wait until the program listens again.
void type(const QWidget& window, const QList<int>& keys) {
    // Static, so that time goes on rising from one call to the next: each press or release comes
    // 60 ms after the event before it.
    static ulong clock = 1000;
    for (const int key : keys)
        for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            // Key codes below Key_Escape are characters and give their own lower-case text; Return
            // needs its carriage return, and other keys carry none.
            const QString text = key < Qt::Key_Escape    ? QString(QChar(key)).toLower()
                                 : key == Qt::Key_Return ? "\r"
                                                         : "";
            // Asynchronous delivery only queues the event. Handled at once, the keys would reach
            // the window below before the dialog exists.
            QWindowSystemInterface::handleKeyEvent<QWindowSystemInterface::AsynchronousDelivery>(
                window.windowHandle(), clock += 60, type, key, Qt::NoModifier, text);
        }
}

struct TypedAheadOfWindows : UiProgram {
    TypedAheadOfWindows() {
        // Real message boxes have to open here, so the answering hook of the base is taken out
        // again.
        messageBoxHook = nullptr;
        watchTyping();
        auto* column = new QVBoxLayout(&window);
        column->addWidget(&box);
        box.setFocus();
        show(window);
    }
    // Whoever runs a step by a key types on before its window is there. What nobody answers is closed later.
    QString typeWhile(const QList<int>& keys, const std::function<void()>& step) {
        // F12 plays the key that starts the step. It is processed by itself first, so that the
        // keys after it are still queued when step runs.
        type(window, {Qt::Key_F12});
        QCoreApplication::processEvents();
        type(window, keys);
        // Fires inside the event loop of a dialog that is still open; without it step would never
        // return. The flag stayed then tells that the keys had not answered.
        QTimer::singleShot(150, &window, [this] {
            stayed = QApplication::activeModalWidget();
            if (stayed)
                QApplication::activeModalWidget()->close();
        });
        step();
        // Longer than the 150 ms of the timer, so that it has fired even if step returned at once,
        // and leftover keys have reached the box.
        QTest::qWait(200);
        return box.text();
    }

    bool stayed = false;
    QWidget window;
    QLineEdit box;
};

TEST_F(TypedAheadOfWindows, KeysGoToTheDialogAndWhatFollowsItsEndToTheWindowBelow) {
    QString amount;
    EXPECT_EQ(typeWhile({Qt::Key_Return, Qt::Key_2, Qt::Key_0, Qt::Key_Return, Qt::Key_A, Qt::Key_B},
                        [&] { amount = InputValue(&window, "收款", "金额：", {}).value_or("-"); }),
              "ab");
    EXPECT_EQ(amount, "20") << "without the first Enter";
}

TEST_F(TypedAheadOfWindows, ALoneLetterAnswersAndWhatFollowsGoesOn) {
    QString amount;
    typeWhile({Qt::Key_Y, Qt::Key_2, Qt::Key_0, Qt::Key_Return}, [&] {
        const bool isSold = Confirm(&window, "还有85天后即将过期，您确信要销售吗？");
        QApplication::setActiveWindow(&window); // as a desktop does
        if (isSold)
            amount = InputValue(&window, "收款", "金额：", {}).value_or("-");
    });
    EXPECT_EQ(amount, "20");
}

TEST_F(TypedAheadOfWindows, EscClosesTheListAlone) {
    QDialog dialog(&window);
    auto* column = new QVBoxLayout(&dialog);
    auto* list = new ChoiceBox;
    column->addWidget(list);
    list->setChoices({{"1", "一"}, {"2", "二"}});
    show(dialog);
    // The first Escape goes to the open list and must leave the dialog visible; the second goes to
    // the dialog itself and closes it.
    for (const bool isListOpen : {true, false}) {
        if (isListOpen)
            list->showPopup();
        type(isListOpen ? *list->view()->window() : dialog, {Qt::Key_Escape});
        QTest::qWait(50);
        EXPECT_FALSE(list->view()->isVisible());
        EXPECT_EQ(dialog.isVisible(), isListOpen);
    }
}

TEST_F(TypedAheadOfWindows, ATextKeepsItsOrderWhileAListCloses) {
    QWidget list(&window, Qt::Popup);
    show(list);
    list.hide();
    QApplication::setActiveWindow(&window); // as a desktop does
    // The key is addressed to the popup already hidden, and still has to arrive in the box ahead
    // of the two sent to the window.
    type(list, {Qt::Key_A});
    type(window, {Qt::Key_B, Qt::Key_C});
    QTest::qWait(100);
    EXPECT_EQ(box.text(), "abc");
}

TEST_F(TypedAheadOfWindows, EnterInTheListOfACellGoesOnByOne) {
    Dataset lines = Dataset::ofTable("RKD_MX");
    lines.setCurrent(lines.append());
    DataGrid grid(&lines, {{.field = "YPMC",
                            .editable = true,
                            .kind = CellKind::Pick,
                            .choices = choicesOf(QStringList{"晴", "雨"})},
                           {.field = "SL", .editable = true},
                           {.field = "DJ", .editable = true}});
    show(grid);
    grid.focusCell("YPMC");
    QTest::keyClick(&grid, Qt::Key_Down, Qt::AltModifier);
    const auto* list = grid.findChild<ChoiceBox*>();
    ASSERT_TRUE(list && list->view()->isVisible());
    // One Return has to serve both the list and the grid: it takes the choice and moves from YPMC
    // to SL. Counted twice, it would end up in DJ.
    type(*list->view()->window(), {Qt::Key_Down, Qt::Key_Return});
    QTest::qWait(100);
    EXPECT_FALSE(lines.at(0).isEmpty("YPMC"));
    EXPECT_EQ(grid.currentField(), "SL");
}

TEST_F(TypedAheadOfWindows, NothingElseAnswersUnseen) {
    for (const QList<int>& keys :
         {QList<int>{Qt::Key_Return}, QList<int>{Qt::Key_Y, Qt::Key_X, Qt::Key_Return},
          QList<int>{Qt::Key_6, Qt::Key_9, Qt::Key_Return}, QList<int>{Qt::Key_Escape}}) {
        // The box is closed by the timer, not by a key, and that counts as no. Y followed by
        // another letter is no longer a lone letter, so it does not answer either.
        typeWhile(keys, [&] { EXPECT_FALSE(Confirm(&window, "您确信要删除吗？", true)); });
        EXPECT_TRUE(stayed) << keys.front();
    }
}

} // namespace
