/*
 * Sends synthetic key events to the counter's sale and return windows and checks where a scanned
 * code ends up. scan() sends digits 2 ms apart and hand() 120 ms apart, measured by the timestamps
 * in the events, so the difference between scanner and hand doesn't depend on the computer's load.
 * Both aim at the native window of the active modal dialog, or else of the form, and leave it to
 * that window to pass each key on. open() has to come first, because the helpers share the static
 * form. The tests then compare the document's lines, the focus, field texts and stored rows.
 */
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "counter/counterreturnform.h"
#include "counter/countersaleform.h"
#include "members/value/valueforms.h"
#include "sales/buyeridentity.h"
#include "tests/support/documents/windowtest.h"

#include <QAbstractItemView>
#include <QPlainTextEdit>

namespace {

// Of 8, 13 and 20 digits. Only the first has the same digit twice in a row, so only it makes
// scan() send a repeated key.
const QStringList codes = {"06900234", "0690123456789", "06901234567890123456"}; // of M1

// The keys come through the window, as those of a real keyboard do.
struct ScannerTest : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        // A skip in the base SetUp() only leaves that function, so without this return the lines
        // below would go on with a test that isn't to run.
        if (IsSkipped())
            return;
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        // All three codes lead to the same drug, so a test may change the code with each scan and
        // still expect M1.
        for (const QString& code : codes)
            run->execute("insert into YP_YPDM (YPTM, YPBM) values (?, 'M1')", {code});
        // Enough stock for the dozens of scans that a single test makes.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                     "('01', '0101', 'M1', '', 1000, 1000)");
    }
    void TearDown() override {
        // A hook set by a test would otherwise still stand when the next one begins.
        dialogHook = nullptr;
        DocumentWindowTest::TearDown();
    }
    void open(CounterForm* window) {
        form = window;
        show(form);
        // Begins without a document number; NoKeyLosesWhatWasScanned passes one to look at a
        // stored sale.
        form->begin({});
    }
    // At the pace of the keyboard's own clock, however busy this computer is.
    static void key(int key, int delay = 2, bool repeats = false) {
        // A modal dialog takes the keys before the form does, as it would with a real keyboard, so
        // scan() also works from within a dialog.
        QWidget* dialog = QApplication::activeModalWidget();
        QWindow* window = (dialog ? dialog : form)->windowHandle();
        // The clock moves on before the press, and press and release bear the same time. It is
        // never set back, so timestamps don't run backwards from one test to the next.
        clock += delay;
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            // A digit's key code is also its character, such as 0x30 for '0', but Key_Return lies
            // outside the characters and needs '\r' as its text.
            QKeyEvent event(type, key, Qt::NoModifier, QString(QChar(key == Qt::Key_Return ? '\r' : key)),
                            repeats);
            event.setTimestamp(clock);
            QCoreApplication::sendEvent(window, &event);
        }
    }
    static void scan(const QString& code, int pause = 0) {
        for (int i = 0; i < code.size(); ++i) // the same digit twice may look like a key held down
            key(code[i].unicode(), 2, i > 0 && code[i] == code[i - 1]);
        // The pause passes twice, in real time so that timers can fire, and on the clock of the
        // keys. With 0 the Return bears the time of the last digit; with 100 it comes 100 ms
        // later.
        QTest::qWait(pause);
        key(Qt::Key_Return, pause);
        // Work that the Return has put in the queue must be done before a test looks at the
        // result.
        QCoreApplication::processEvents();
    }
    static void hand(const QString& digits) {
        // Four digits take 480 ms here, against 8 ms in scan().
        for (const QChar digit : digits)
            key(digit.unicode(), 120);
        key(Qt::Key_Return, 120);
        QCoreApplication::processEvents();
    }
    static Dataset& lines() { return form->document().lines; }
    // Asks for the focus within the form, which Qt remembers even while another window is active.
    static bool isReady() { return form->focusWidget()->objectName() == "Edit_Codebar"; }
    // What the first line and the header hold besides their sums.
    static QStringList kept() {
        // Needs at least one line. Digits that land in a cell of the first line or in one of these
        // header fields make the result differ from the one taken before the scan.
        QStringList values{form->document().number(), form->document().head().text("BZ"),
                           form->document().head().text("DWBM"), form->document().head().text("BMBM")};
        for (const Column& column : lines().columns())
            values << lines().at(0).text(column.name);
        return values;
    }

    static inline CounterForm* form = nullptr;
    static inline quint64 clock = 0; // milliseconds
};
INSTANTIATE_ON_BOTH(ScannerTest);

TEST_P(ScannerTest, AScanBeginsTheSaleThatTheServerRefused) {
    open(new TFormXS_XSD_POS(nullptr));
    // With the document closed and a button focused, neither an open sale nor the code field is
    // there to take the digits; the scan has to begin the sale itself.
    form->document().close();
    form->findChild<QPushButton*>("btTC")->setFocus();
    scan(codes[0]);
    ASSERT_EQ(lines().count(), 1);
    EXPECT_EQ(lines().at(0).text("YPBM"), "M1");
}

// A scan from each place that takes the focus, and from each cell, closed and open.
TEST_P(ScannerTest, WhereverTheCursorIsAScanAddsItsDrug) {
    for (const bool isSale : {true, false}) {
        // The two windows are different classes, so one pointer is cast to the common base to give
        // the conditional a single type.
        open(isSale ? static_cast<CounterForm*>(new TFormXS_XSD_POS(nullptr)) : new TFormXS_THD_POS(nullptr));
        scan(codes[0]);
        ASSERT_EQ(lines().sum("XS"), 1);
        const QStringList before = kept();
        int scans = 1;
        const auto expectAdded = [&](const QString& place) {
            // Code and pause change at different rates: the first call takes codes[1] with 100 ms,
            // the next codes[2] with none, the third codes[0] with 100 ms. Six calls go through
            // all six pairs.
            const QString& code = codes[scans % 3];
            scan(code, scans % 2 ? 100 : 0);
            ++scans;
            // Each scan adds one piece, so the sum equals the number of scans, the one before the
            // loops included.
            EXPECT_EQ(lines().sum("XS"), scans) << place.toStdString();
            EXPECT_EQ(lines().at(lines().count() - 1).text("YPBM"), "M1") << place.toStdString();
            EXPECT_EQ(kept(), before) << place.toStdString();
            EXPECT_TRUE(isReady()) << place.toStdString();
            EXPECT_EQ(lastSaid(), "") << place.toStdString();
        };
        // Visibility is asked when a widget's turn comes, not beforehand, because the scans before
        // it may have changed the window.
        for (auto* widget : form->findChildren<QWidget*>())
            if (widget->isVisible() && widget->isEnabled() && widget->focusPolicy() & Qt::TabFocus) {
                widget->setFocus();
                expectAdded(widget->objectName());
            }
        auto* grid = form->findChild<DataGrid*>();
        for (const GridColumn& column : grid->columns())
            for (const bool isOpen : {false, true})
                if (column.editable && grid->isShown(column.field)) {
                    // A scan can leave another line current. Going back to the first makes sure
                    // that digits swallowed by a cell change the line that kept() compares.
                    lines().setCurrent(lines().at(0));
                    grid->focusCell(column.field);
                    if (isOpen)
                        grid->edit();
                    expectAdded(column.field);
                }
        // Without this the test would pass even if the loops found hardly any place to scan from.
        EXPECT_GT(scans, 20);
    }
}

TEST_P(ScannerTest, OnceTheSalesmanIsChosenADrugIsScannedAndNothingPosted) {
    FormDM->DefaultIni.set("POS", "BX", true);
    open(new TFormXS_XSD_POS(nullptr));
    // The option is on only while the window opens and begins; at the scan it is off again, so its
    // effect has to come from the opening.
    FormDM->DefaultIni.set("POS", "BX", false);
    form->findChild<QWidget*>("DBLookupComboboxEh_JBR")->setFocus();
    scan(codes[0]);
    QCoreApplication::processEvents();
    EXPECT_TRUE(isReady());
}

TEST_P(ScannerTest, TheSalesmanIsChosenFromTheOpenListBeforeAnythingIsPosted) {
    FormDM->DefaultIni.set("POS", "BX", true);
    open(new TFormXS_XSD_POS(nullptr));
    FormDM->DefaultIni.set("POS", "BX", false);
    scan(codes[0]);
    auto* salesmen = form->findChild<QComboBox*>("DBLookupComboboxEh_JBR");
    salesmen->setFocus();
    salesmen->showPopup();
    // Lets a focus change that is waiting in the queue happen now, so that the check below would
    // notice it.
    QCoreApplication::processEvents();
    EXPECT_EQ(form->focusWidget(), salesmen);
    salesmen->hidePopup();
}

TEST_P(ScannerTest, AMembersCardIsScannedWhereTheCustomerStands) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('880002', '王建国', 3)");
    for (const bool isSale : {true, false}) {
        open(isSale ? static_cast<CounterForm*>(new TFormXS_XSD_POS(nullptr)) : new TFormXS_THD_POS(nullptr));
        scan(codes[0]);
        auto* customer = form->findChild<QLineEdit*>("DBEdit_DW");
        customer->setFocus();
        // With nothing selected the digits can't just replace the field's text, and the customer
        // must be found all the same.
        customer->deselect();
        scan("880002");
        EXPECT_EQ(form->document().head().text("DWMC"), "王建国") << lastSaid().toStdString();
        // The card's number was not taken for a drug: the quantity is still that of the first
        // scan.
        EXPECT_EQ(lines().sum("XS"), 1);
        EXPECT_TRUE(isReady());
    }
}

TEST_P(ScannerTest, WhatAHandTypesGoesWhereTheCursorIs) {
    open(new TFormXS_XSD_POS(nullptr));
    scan(codes[0]);
    form->findChild<DataGrid*>()->focusCell("XS");
    // Slow digits stay in the quantity cell, and its Return leads back to the code field. There
    // the slow 6903 counts as a code and adds one piece, 12 + 1 = 13.
    hand("12");
    EXPECT_EQ(lines().sum("XS"), 12);
    EXPECT_TRUE(isReady());
    hand("6903");
    EXPECT_EQ(lines().sum("XS"), 13);
}

TEST_P(ScannerTest, ACodeTypedIntoAnOpenedListCounts) {
    open(new TFormXS_XSD_POS(nullptr));
    auto* list = new ChoiceBox(form);
    list->setChoices({{"01", "01 现金"}, {"02", "02 存款"}});
    list->setValue("02");
    list->show();
    list->setFocus();
    list->showPopup();
    // An open list is a window of its own, so the keys go there and not to the form.
    QWindow* opened = list->view()->window()->windowHandle();
    // At 60 ms a key this is typing, so 0, 1 and Return move the choice from 02 to 01.
    for (const auto key : {Qt::Key_0, Qt::Key_1, Qt::Key_Return})
        QTest::keyClick(opened, key, {}, 60);
    QCoreApplication::processEvents();
    EXPECT_EQ(list->value(), "01");
}

TEST_P(ScannerTest, AScanChoosesNothingInAnOpenedList) {
    open(new TFormXS_XSD_POS(nullptr));
    auto* list = new ChoiceBox(form);
    list->setChoices({{"0000", "0000 管理员"}, {"0004", "0004 黄丽"}});
    list->show();
    list->showPopup();
    list->view()->setCurrentIndex(list->model()->index(0, 0)); // as the mouse marks it
    QWindow* opened = list->view()->window()->windowHandle();
    // No delay is given, so the digits follow at once. The Return after them would choose the
    // marked first row if it reached the list; instead the value stays empty and the drug is on
    // the sale.
    for (const QChar digit : codes[0])
        QTest::keyClick(opened, Qt::Key(digit.unicode()));
    QTest::keyClick(opened, Qt::Key_Return);
    QCoreApplication::processEvents();
    EXPECT_EQ(list->value(), "");
    EXPECT_EQ(lines().at(0).text("YPBM"), "M1");
}

// Whoever pays or says who he is isn't disturbed: what he said stays, nothing is pressed, and the cashier is
// told.
TEST_P(ScannerTest, AScanIsNoPaymentAndNoName) {
    open(new TFormXS_XSD_POS(nullptr));
    scan(codes[0]);
    int dialogs = 0;
    // No hook may answer the dialogs here; they have to stay open until the Escape below.
    dialogHook = nullptr;
    const auto whileOpen = [&](const std::function<void()>& open, const std::function<void(QWidget*)>& act) {
        // open() doesn't return while its dialog is up, so the action is scheduled beforehand and
        // runs inside the dialog's event loop. The Escape at its end closes the dialog and lets
        // open() return.
        QTimer::singleShot(50, form, [&, act] {
            QWidget* dialog = QApplication::activeModalWidget();
            // A failure here leaves only this lambda; the missing dialog also shows in the count
            // at the end.
            ASSERT_TRUE(dialog);
            ++dialogs;
            act(dialog);
            QTest::keyClick(dialog, Qt::Key_Escape);
        });
        open();
    };
    const auto pay = [] { QTest::keyClick(form, Qt::Key_F12); };
    whileOpen(pay, [&](QWidget* dialog) {
        for (const char* place : {"SK", "PH"}) {
            dialog->findChild<DataGrid*>()->focusCell(place);
            scan(codes[1]);
        }
        // With the focus on OK the scan's Return would press it and close the dialog, which is why
        // the dialog must still be visible.
        dialog->findChild<QPushButton*>("btOK")->setFocus();
        scan(codes[0]);
        EXPECT_TRUE(dialog->isVisible());
        EXPECT_EQ(dialog->findChild<DataGrid*>()->dataset()->sum("SK"), 0);
        // The two scans before used codes[1], so the notice must be about the latest scan.
        EXPECT_TRUE(dialog->findChild<QLabel*>("Label_Notice")->text().contains(codes[0]));
    });
    const auto askDoses = [] { QTest::keyClick(form, Qt::Key_F8); };
    whileOpen(askDoses, [&](QWidget* dialog) {
        scan(codes[0]);
        EXPECT_EQ(dialog->findChild<QLineEdit*>()->text(), "1");
    });
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30001', '张三', 3)");
    const auto topUp = [] { topUpMember(form, "30001"); };
    whileOpen(topUp, [&](QWidget* dialog) {
        // If the focus were elsewhere, the unchanged amount below would prove nothing.
        ASSERT_EQ(dialog->focusWidget(), dialog->findChild<FieldForm*>()->box("JE"));
        scan(codes[0]);
        EXPECT_EQ(dialog->findChild<QLineEdit*>("JE")->text(), "0.00");
    });
    const auto askBuyer = [] { AskBuyer(form, "30001", "甲", "2盒"); };
    whileOpen(askBuyer, [&](QWidget* dialog) {
        scan(codes[0]);
        EXPECT_EQ(dialog->findChild<QLineEdit*>("Edit_XM")->text(), "张三");
        EXPECT_TRUE(dialog->findChild<QLabel*>("Label_Notice"));
        auto* number = dialog->findChild<QLineEdit*>("Edit_SFZH");
        number->setFocus();
        // As fast as a drug's code, but kept: here the field decides, not the speed.
        scan("110101199003077432");
        EXPECT_EQ(number->text(), "110101199003077432") << "from a card reader";
    });
    const auto lookAtDrug = [] { QTest::keyClick(form, Qt::Key_T, Qt::ControlModifier); };
    whileOpen(lookAtDrug, [&](QWidget* dialog) {
        auto* notes = dialog->findChild<QPlainTextEdit*>("YT");
        notes->setFocus();
        scan(codes[0]);
        // A Return that got through would also show, as a line break.
        EXPECT_EQ(notes->toPlainText(), "");
    });
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'M1', 'X1', 9, 9), ('01', '0101', 'A1', 'X1', 9, 9)");
    // One code for two drugs, while the row above gives M1 a second batch; each makes a scan open
    // a dialog of choices.
    run->execute("insert into YP_YPDM (YPTM, YPBM) values ('06900999', 'A1'), ('06900999', 'M1')");
    FormDM->DefaultIni.set("Public", "PH_Auto", true);
    for (const QString& code : {codes[1], QString("06900999")}) // of two batches, of two drugs
        whileOpen([&] { scan(code); },
                  [&](QWidget* dialog) {
                      scan(codes[0]);
                      EXPECT_EQ(dialog->findChild<QLineEdit*>("Edit1")->text(), "") << code.toStdString();
                      EXPECT_TRUE(dialog->findChild<QLabel*>("Label_Notice")) << code.toStdString();
                  });
    FormDM->DefaultIni.set("Public", "PH_Auto", false);
    // Five dialogs opened one by one and two in the loop.
    EXPECT_EQ(dialogs, 7);
    EXPECT_TRUE(isReady());
    // The dialogs took ten scans and two more opened the last of them, yet the sale has only grown
    // from 1 to 2.
    EXPECT_EQ(lines().sum("XS"), 2);
}

TEST_P(ScannerTest, NoKeyLosesWhatWasScanned) {
    open(new TFormXS_XSD_POS(nullptr));
    const auto stored = [&](const QString& number) {
        return run->value("select sum(SL) from XSD_MX where ID = ?", {number}).toDouble();
    };
    const QString first = form->document().number();
    scan(codes[0]);
    // No Return follows, so F10 itself has to take up the waiting code: one scanned and one typed
    // piece make 2.
    QTest::keyClicks(form->findChild<QLineEdit*>("Edit_Codebar"), "6903");
    press(Qt::Key_F10);
    EXPECT_EQ(stored(first), 2) << "typed without Enter";
    EXPECT_EQ(form->findChild<QLineEdit*>("Edit_Codebar")->text(), "");

    const QString second = form->document().number();
    scan(codes[0]);
    // Leaving the unfinished second sale must store it first, since its piece is then looked for
    // in the database.
    press(Qt::Key_Up, Qt::ControlModifier);
    EXPECT_EQ(form->document().number(), first);
    EXPECT_EQ(stored(second), 1) << "it waits while another sale is shown";
    EXPECT_TRUE(form->findChild<QLabel*>("Label_Notice")->text().contains(second));
    dialogHook = [](QDialog& dialog) { dialog.reject(); };
    press(Qt::Key_F2);
    // The sum is that of the first sale, which is still shown after the dialog was rejected.
    EXPECT_EQ(lines().sum("XS"), 2) << "nothing was picked";

    // Marks the sale as posted directly in the database. When it is then shown, a scan must begin
    // a new sale with one piece and not add to this one.
    run->execute("update XSD_ZB set SH = 'T' where ID = ?", {second});
    form->begin(second);
    scan(codes[0]);
    EXPECT_NE(form->document().number(), second) << "an old sale was looked at";
    EXPECT_EQ(lines().sum("XS"), 1);
}

// A drug gives way to another one only when the cashier may take it off the sale.
TEST_P(ScannerTest, ACashierWithoutTheRightReplacesNoDrug) {
    run->becomeEmployee("0007", {}, "'XSD1''XSD2''XSD6'");
    open(new TFormXS_XSD_POS(nullptr));
    scan(codes[0]);
    auto* grid = form->findChild<DataGrid*>();
    // The rectangle of the cell is relative to the viewport, so the click has to go there and not
    // to the grid.
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->cellRect(0, "YPBM").center());
    enter("N1");
    EXPECT_TRUE(lastSaid().contains("前台删除药品"));
    EXPECT_EQ(lines().at(0).text("YPBM"), "M1");
}

} // namespace
