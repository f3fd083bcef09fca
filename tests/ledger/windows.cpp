/*
 * Drives the ledger's windows as a user does, with keys, clicks and named widgets, and checks
 * focus, messages and what reached the database. Dialogs and message boxes are answered by
 * dialogHook and messageBoxHook, which must be set before the action that opens them. Many tests
 * change tables behind an open window to see whether it works with fresh data. Keys go to the
 * active window, so a window is shown or activated before it is typed into.
 */
#include "ledger/windows.h"

#include "core/ui/datagrid.h"
#include "core/ui/datebox.h"
#include "core/ui/messages.h"
#include "ledger/assets/assetcardform.h"
#include "ledger/assets/depreciation.h"
#include "ledger/assets/depreciationform.h"
#include "ledger/books/accountreports.h"
#include "ledger/books/voucherform.h"
#include "ledger/books/vouchergeneratorform.h"
#include "ledger/payroll/payrollform.h"
#include "masterdata/dialogs.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"

#include <QComboBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTimer>
#include <QTreeWidget>

#include <mutex>

namespace {

struct LedgerWindows : DocumentWindowTest {
    // Leaves a new voucher with summary, account and a debit of 300 typed and the focus on the
    // credit cell of the first line. Callers continue from there with the keyboard.
    TFormZW_Jzpz* beginRent() {
        auto* form = new TFormZW_Jzpz;
        show(form);
        press(Qt::Key_A, Qt::AltModifier);
        enter("rent");
        enter("5502");
        enter("300");
        return form;
    }
};
INSTANTIATE_ON_BOTH(LedgerWindows);

TEST_P(LedgerWindows, AVoucherIsEnteredWithTheKeyboardAlone) {
    TFormZW_Jzpz* form = beginRent();
    press(Qt::Key_Return); // no credit on this line
    press(Qt::Key_Return); // the same summary
    // Account 2121 belongs to partners, so entering it opens a picker in the middle of enter. The
    // hook has to be in place by then.
    dialogHook = [](QDialog& picker) { answerPicker(picker, {"10002"}); };
    enter("2121");
    dialogHook = nullptr;
    QApplication::setActiveWindow(form); // what a window manager does after a dialog
    // The balance fills in the missing credit of 300, by which the stored line is found below.
    press(Qt::Key_B, Qt::AltModifier);
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "审核通过成功！");
    EXPECT_EQ(run->value("select KMQC from JZPZ_MX where DFJE = 300").toString(),
              "应付账款 - 华康医药(10002)");

    // Taking the audit back must keep the voucher and only turn its mark to F.
    press(Qt::Key_F9, Qt::ShiftModifier);
    EXPECT_EQ(lastSaid(), "取消审核成功！");
    EXPECT_EQ(run->value("select SH from JZPZ_ZB").toString(), "F");
}

TEST_P(LedgerWindows, AttachedEquipmentIsChangedOnlyWhereItIsSeen) {
    run->execute("insert into FA_Type (BM, MC) values ('01', '设备')");
    run->execute(
        "insert into FA_Info (Code, TypeCode, AddMode, UseState, UseDept, FaSubCode, InDate, DepMode, "
        "InState) values ('A1', '01', '购入', '使用中', '总店', '1501', '2025-12-01', '不计提折旧', '在册')");
    run->execute("insert into FA_Attachment (FaCode, SN, Name) values ('A1', 1, '支架')");
    // The one message expected is that of a successful save, so a question or a refusal would fail
    // the test.
    messageBoxHook = [](const QString& text, QMessageBox::StandardButtons) {
        EXPECT_EQ(text, "保存成功！");
        return QMessageBox::Ok;
    };
    TFormFA_Change card(nullptr, AssetCard::Edit, "A1");
    // Sends the keys for removing and for saving whatever page is open, then counts what is left
    // in the table. The save is needed both times, since otherwise an unsaved removal would look
    // like none.
    const auto leftAfterRemoval = [&] {
        for (const Qt::Key key : {Qt::Key_R, Qt::Key_S})
            QTest::keyClick(&card, key, Qt::AltModifier);
        return run->value("select count(*) from FA_Attachment").toInt();
    };
    // The page with the attachments is hidden here, so the removal key must do nothing while the
    // save still works.
    EXPECT_EQ(leftAfterRemoval(), 1);
    card.findChild<QTabWidget*>()->setCurrentIndex(2);
    EXPECT_EQ(leftAfterRemoval(), 0);
}

TEST_P(LedgerWindows, TheNextAssetBeginsWithItsName) {
    TFormFA_Change card(nullptr, AssetCard::Add);
    card.show();
    QApplication::setActiveWindow(&card);
    // The second round matters: the card was left on another page, and the name can take the focus
    // only if that page is left again.
    for (const char* code : {"A1", "A2"}) {
        card.findChild<QLineEdit*>("Edit_Code")->setFocus();
        card.findChild<QLineEdit*>("Edit_Code")->selectAll();
        enter(code);
        EXPECT_EQ(QApplication::focusWidget()->objectName(), "Name") << code;
        // A widget on a hidden page cannot have the focus, so the next code must bring back the
        // first page.
        card.findChild<QTabWidget*>()->setCurrentIndex(1); // where the card ends
    }
}

TEST_P(LedgerWindows, DepreciationIsAuditedWithTheWorkThatIsSeen) {
    run->execute("insert into FA_Info (Code, Name, InDate, DepMode, OrgValue, LifeSpan, PerValue, InState) "
                 "values ('A1', '车', '2020-01-01', '工作量法', 1000, 100, 10, '在册')");
    // The window is opened before the month is generated, so its grid knows nothing of the figures
    // stored next.
    const std::unique_ptr<QWidget> form(depreciationWindow(nullptr));
    const Depreciation month(FormDM->BusinessDate); // in another window
    month.generate();
    Dataset rows = month.stored();
    // 7 units of work at 10 each give the 70 expected in the grid and in the asset.
    Depreciation::enterWork(rows.at(0), 7);
    month.saveWork(rows);
    const auto* grid = form->findChild<DataGrid*>("DBGridEh1");
    QStringList seen;
    // Reads the cell while the question stands. The grid must have been loaded again before
    // asking, or the user would agree to figures not seen. The list also shows that the question
    // came once.
    messageBoxHook = [&](const QString&, QMessageBox::StandardButtons) {
        seen << grid->cellText(0, "CurDepValue");
        return QMessageBox::Yes;
    };
    form->findChild<QAction*>("tbAduit")->trigger();
    EXPECT_EQ(seen, QStringList("70.00"));
    EXPECT_EQ(run->value("select AccDepValue from FA_Info").toDouble(), 70);
}

TEST_P(LedgerWindows, CellsLeftEmptyAskWhatBelongsInThem) {
    auto* form = new TFormZW_Jzpz;
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    QStringList asked;
    // The hook notes the title and gives no answer, so the cells stay empty.
    dialogHook = [&](QDialog& dialog) { asked << dialog.windowTitle(); };
    // Starting from the blank summary, each Return moves one cell on: account, debit, credit.
    // Leaving the summary and the account opens a picker, leaving the debit does not.
    for (const char* field : {"KMBM", "JFJE", "DFJE"}) {
        QApplication::setActiveWindow(form); // what a window manager does after a dialog
        press(Qt::Key_Return);
        EXPECT_EQ(form->findChild<DataGrid*>("DBGridEh1")->currentField(), field);
    }
    dialogHook = nullptr;
    EXPECT_EQ(asked, (QStringList{"<<摘要>>选择", "会计科目"}))
        << "once each, and an answer isn't needed to go on";
}

TEST_P(LedgerWindows, AnAssistantEntersEarlierPapers) {
    // Set before the form is made, so that it opens under these rights.
    FormDM->OtherRights = "'-'";
    TFormZW_Jzpz* form = beginRent();
    form->findChild<DateBox*>("DateTimePicker_RQ")->setFocus();
    enter("2026-01-31");
    // Balancing adds the line for the credit of 300 and leads to its account, so the next text
    // typed is taken as that account.
    press(Qt::Key_B, Qt::AltModifier);
    enter("1001");
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(run->value("select RQ from JZPZ_ZB").toDate(), QDate(2026, 1, 31));
    EXPECT_EQ(run->value("select DFJE from JZPZ_MX where KMBM = '1001'").toInt(), 300);
}

TEST_P(LedgerWindows, ANewNumberLeadsToTheSummary) {
    auto* form = new TFormZW_Jzpz;
    show(form);
    form->findChild<QWidget*>("Edit_ID")->setFocus();
    // No voucher has this number, so a new one begins and the focus goes to the grid.
    enter("77");
    EXPECT_EQ(form->findChild<DataGrid*>("DBGridEh1")->currentField(), "ZY");
}

TEST_P(LedgerWindows, VouchersAreMadeWithinTheMonth) {
    // A single document of 2 March yields a single voucher, so the counts below are 0 or 1.
    run->execute("insert into BYD_ZB (ID, RQ, SH, ZJE) values ('1', '2026-03-02', 'T', 5)");
    run->execute("update GG_XTBL set QYBJ = 'T', QYND = 2026, DQYF = 3");
    QStringList said;
    // The hook refers to this variable, so changing it later changes the answer without a new
    // hook.
    QMessageBox::StandardButton answer = QMessageBox::No;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said << text;
        return answer;
    };
    TFormZW_MakeJzpz form;
    auto* day = form.findChild<DateBox*>("DateTimePicker_rq1");
    const auto click = [&](const char* name) { form.findChild<QPushButton*>(name)->click(); };
    const auto vouchers = [&] { return run->value("select count(*) from JZPZ_ZB").toInt(); };
    // The business date depends on the run. Before March the first day of the period is offered,
    // otherwise the last.
    EXPECT_EQ(day->date(), FormDM->BusinessDate < QDate(2026, 3, 1) ? QDate(2026, 3, 1) : QDate(2026, 3, 31));
    // One day past the period: the day is refused, and the message is the first and only one so
    // far.
    day->setDate({2026, 4, 1});
    click("btJG");
    EXPECT_EQ(said,
              QStringList("当前会计期间是2026年3月。\n\n[编制日期]应该介于2026-03-01至2026-03-31之间。"));
    day->setDate({2026, 3, 31});
    // One button clears the choice of kinds and BitBtn1 further down restores it. Without that the
    // later clicks would make nothing for the wrong reason.
    click("BitBtn2");
    click("btJG");
    EXPECT_EQ(vouchers(), 0) << "no kind is chosen";
    click("BitBtn1");
    day->setFocus();
    // 31 February cannot be read as a date. The first click must not go ahead with some other day
    // that the user has not seen; by the second the box shows a valid one again.
    day->setText("2026-02-31");
    click("btJG");
    EXPECT_EQ(vouchers(), 0) << "there is no such day";
    click("btJG");
    EXPECT_EQ(vouchers(), 1);
    // The day for withdrawing follows the day just used, so both buttons speak of the same
    // vouchers.
    EXPECT_EQ(form.findChild<DateBox*>("DateTimePicker_rq2")->date(), QDate(2026, 3, 31));
    // With the period at April, a voucher of March may no longer be withdrawn. The period is set
    // back afterwards so that the next click gets as far as the question.
    run->execute("update GG_XTBL set DQYF = 4");
    click("btFJG");
    EXPECT_EQ(vouchers(), 1) << "the month is closed";
    run->execute("update GG_XTBL set DQYF = 3");
    click("btFJG");
    EXPECT_EQ(vouchers(), 1);
    EXPECT_EQ(said.last(), "您确信要反编制[2026-03-31]的记帐凭证吗?");
    answer = QMessageBox::Yes;
    // The Return below needs an active window to go to. After the withdrawal it must not press the
    // button that makes vouchers, which would bring the count back to 1.
    form.show();
    form.activateWindow();
    click("btFJG");
    press(Qt::Key_Return);
    EXPECT_EQ(vouchers(), 0) << "nor does Enter make them again";
    EXPECT_EQ(said.size(), 5);
    run->execute("update GG_XTBL set QYBJ = 'F'");
    // The number of messages stays at 5, so not even the question is asked when there is no
    // voucher.
    click("btFJG");
    EXPECT_EQ(said.size(), 5) << "nothing is left to withdraw";
}

TEST_P(LedgerWindows, ALedgerShowsTheAccountChosenInTheTree) {
    run->execute("insert into JZPZ_ZB (ID, RQ, SH) values ('1', ?, 'T')", {FormDM->BusinessDate});
    // Two lines on the same account: 5 for partner 10002 and 7 for none. Together they make 12, so
    // a balance of 5 proves that the partner was singled out.
    run->execute(
        "insert into JZPZ_MX (ID, XH, KM1BM, KM2BM, KMBM, DWBM, JFJE) values "
        "('1', 1, '1131', '113110002', '113110002', '10002', 5), ('1', 2, '1131', '', '1131', '', 7)");
    ReportForm form(subsidiaryLedger());
    auto* tree = form.findChild<QTreeWidget*>("tv_km");
    // The account is looked up by its text, so the test does not depend on its place in the tree.
    // The iterator yields null at the end.
    for (QTreeWidgetItemIterator item(tree); *item; ++item)
        if ((*item)->text(0) == "1131.应收账款")
            tree->setCurrentItem(*item);
    form.run();
    EXPECT_EQ(form.rows().count(), 5);
    dialogHook = [](QDialog& picker) { answerPicker(picker, {"10002"}); };
    // The signal is sent directly in place of a double click. It opens the picker, and the partner
    // chosen there narrows the next run.
    emit tree->itemDoubleClicked(tree->currentItem(), 0);
    dialogHook = nullptr;
    form.run();
    EXPECT_EQ(form.rows().at(2).number("YE"), 5) << "only this partner's";

    static std::once_flag once; // the table of windows outlives a test
    std::call_once(once, registerLedgerWindows);
    QString said;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Ok;
    };
    // The report still shows the line of a voucher that is gone. The button has to look for the
    // voucher and say so.
    run->execute("delete from JZPZ_ZB");
    form.grid()->buttonPressed(form.rows().at(1), "PZH");
    EXPECT_EQ(said, "单据[1]已被删除！") << "its button leads to the voucher";
    // Choosing another account drops the partner from the request and empties the grid. Old rows
    // under a new account would be misleading until the next run.
    tree->setCurrentItem(tree->topLevelItem(0)->child(0));
    EXPECT_EQ(form.request().value("FZBM"), "") << "another account, another item";
    EXPECT_EQ(form.rows().count(), 0) << "nor the rows of the one before";
}

TEST_P(LedgerWindows, AClickOpensAClassOfAccounts) {
    ReportForm form(subsidiaryLedger());
    form.show();
    auto* tree = form.findChild<QTreeWidget*>("tv_km");
    const QTreeWidgetItem* debts = tree->topLevelItem(1);
    // The place can be worked out only once the form is shown. It stays right after the first
    // click because the item opens downwards.
    const QPoint place = tree->visualItemRect(debts).center();
    QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, place);
    EXPECT_TRUE(debts->isExpanded());
    EXPECT_GT(debts->childCount(), 0);
    // A Qt tree by default toggles an item on a double click, which would close again what the
    // first click has opened.
    QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, place);
    EXPECT_TRUE(debts->isExpanded()) << "whoever clicks twice sees them, too";
}

TEST_P(LedgerWindows, WhoHasLostThePayrollAuditsNoWages) {
    run->becomeEmployee("0099", "'GZ_Main'");
    TFormGZ_Main form(nullptr);
    form.setProperty("menuRight", "GZ_Main"); // as openWindow does
    auto* audit = form.findChild<QPushButton*>("btOK");
    QString said;
    messageBoxHook = [&](const QString& text, QMessageBox::StandardButtons) {
        said = text;
        return QMessageBox::Ok;
    };
    // With the right in place the audit gets as far as the amount, which is zero. That shows the
    // later refusal comes from the right alone.
    audit->click();
    EXPECT_EQ(said, "本月实发工资为零,审核不能通过！");
    // The right is taken away in the table while the window is open, so it must be read again at
    // the click and not remembered.
    run->execute("update BM_YG set QX_CD = '-' where BM = '0099'");
    audit->click();
    EXPECT_TRUE(said.startsWith("对不起，您没有[工资管理]")) << qPrintable(said);
}

TEST_P(LedgerWindows, ARefusedPaymentOfWagesKeepsItsAccount) {
    const QDate today = FormDM->BusinessDate;
    // The wages count as audited and unpaid with a total of 9, so the payment gets as far as
    // looking for its accounts. The month is written without a leading zero: 3, not 03.
    run->execute("insert into GZ_ZB (ND, YF, SH, JT, ZJE) values (?, ?, 'T', 'T', 9)",
                 {today.toString("yyyy"), today.toString("M")});
    // Without this setting the payment is refused with the message checked below.
    run->execute("delete from GG_KM where KMMC like '%应付工资'");
    messageBoxHook = [](const QString& text, QMessageBox::StandardButtons) {
        EXPECT_TRUE(text.contains("请先在[帐套选项]中设置记帐科目[应付工资]")) << qPrintable(text);
        return QMessageBox::Ok;
    };
    TFormGZ_Main form(nullptr);
    auto* account = form.findChild<QComboBox*>("ComboBox_Account");
    account->setCurrentIndex(1);
    form.findChild<QPushButton*>("btZF")->click();
    // A refusal must not reset the choice, or a second try could pay from another account
    // unnoticed.
    EXPECT_EQ(account->currentIndex(), 1);
}

TEST_P(LedgerWindows, WagesOfTheMonthThatWasLeftAreNotAudited) {
    const QDate today = FormDM->BusinessDate;
    run->execute("delete from GZ_XM");
    run->execute("insert into GZ_XM (XH, XM, LM) values (1, '工资', 'F1')");
    // Only the current month has wages, in a single row worth 9.
    run->execute("insert into GZ_MX (ND, YF, BM, MC, SFGZ, YFXMHJ, F1) values (?, ?, '1', '甲', 9, 9, 9)",
                 {today.toString("yyyy"), today.toString("M")});
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Ok; };
    TFormGZ_Main form(nullptr);
    form.show();
    QApplication::setActiveWindow(&form);
    auto* month = form.findChild<QSpinBox*>("Edit_Month");
    auto* audit = form.findChild<QPushButton*>("btOK");
    const auto audited = [&] { return run->value("select count(*) from GZ_ZB where SH = 'T'").toInt(); };
    month->setFocus();
    month->selectAll();
    // Types a month other than the current one, 2 in January and 1 otherwise. No Return follows,
    // so the box may not have reported the change yet.
    QTest::keyClicks(month, today.month() == 1 ? "2" : "1");
    // click does not move the focus, just as a shortcut does not, so the month box gets no chance
    // to finish on losing it. The window must take the typed month into account by itself.
    audit->click(); // by its key
    EXPECT_EQ(audited(), 0);
    // Back on the month with wages, the same button audits them, so the 0 before was not due to
    // the data.
    month->setValue(today.month());
    audit->click();
    EXPECT_EQ(audited(), 1);
    EXPECT_EQ(form.report().amount, 9) << "in words on paper";
}

TEST_P(LedgerWindows, AMonthOrYearTypedAfterAClickTakesThePlaceOfTheOther) {
    TFormGZ_Main form(nullptr);
    form.show();
    QApplication::setActiveWindow(&form);
    // No message is expected here, so one that appears fails the test and is answered to keep it
    // from blocking.
    messageBoxHook = [](const QString& text, QMessageBox::StandardButtons) {
        ADD_FAILURE() << text.toStdString();
        return QMessageBox::Ok;
    };
    // Nothing is selected by the test itself: the click has to select the old text. Otherwise the
    // new digits would be put among the old ones, such as 12 next to 1.
    const auto typeOver = [](QLineEdit* box, const QString& text) {
        QTest::mouseClick(box, Qt::LeftButton, {}, box->rect().center());
        QTest::keyClicks(box, text);
        QTest::keyClick(box, Qt::Key_Return);
    };
    auto* month = form.findChild<QSpinBox*>("Edit_Month");
    month->setValue(1);
    // The spin box holds its text in an inner line edit, and that is what a user's click hits.
    typeOver(month->findChild<QLineEdit*>(), "12");
    EXPECT_EQ(month->value(), 12);
    auto* year = form.findChild<QLineEdit*>("Edit_Year");
    typeOver(year, "2025");
    EXPECT_EQ(year->text(), "2025");
}

TEST_P(LedgerWindows, WagesTypedRowByRowLeaveTheEmployeesAlone) {
    run->execute("delete from GZ_XM");
    run->execute("insert into GZ_XM (XH, XM, LM) values (1, '工资', 'F1')");
    run->execute("insert into BM_YG (BM, MC) values ('0101', '甲'), ('0102', '乙')");
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Ok; };
    TFormGZ_Main form(nullptr);
    form.show();
    QApplication::setActiveWindow(&form);
    // Each round adds a row and types code and wage, so the second addition leaves the first row
    // behind unsaved by hand.
    for (const char* code : {"0101", "0102"}) {
        form.findChild<QAction*>("tbAdd")->trigger();
        enter(code);
        enter("3000");
    }
    form.findChild<QAction*>("tbSave")->trigger();
    auto* grid = form.findChild<DataGrid*>("DBGridEh1");
    EXPECT_EQ(grid->dataset()->current().text("BM"), "0102") << "saved in between";
    // Back to the first row to type down the column of wages. After 5000 the focus is in the kind
    // of expense, and Tab leads from there to the wage of the next row.
    grid->dataset()->setCurrent(grid->dataset()->at(0));
    grid->focusCell("F1");
    enter("5000");
    press(Qt::Key_Tab); // behind the kind of expense
    enter("4000");
    form.findChild<QAction*>("tbSave")->trigger();
    // The names show that the typing did not touch the employees, the wages that each number
    // landed in its own row.
    for (const auto& [code, name, wage] : {std::tuple("0101", "甲", 5000), {"0102", "乙", 4000}}) {
        EXPECT_EQ(run->value("select MC from GZ_MX where BM = ?", {code}).toString(), name);
        EXPECT_EQ(run->value("select F1 from GZ_MX where BM = ?", {code}).toDouble(), wage);
    }
}

TEST_P(LedgerWindows, AFormatOfWagesBeginsWithTheirMonthAndSums) {
    run->execute("insert into GZ_XM (XH, XM, LM) values (1, '工资', 'F1')");
    TFormGZ_Main form(nullptr);
    QString proposed;
    // trigger below does not return while the designer is open. The timer has to be set first, so
    // that it fires inside the dialog's own event loop, reads the text and closes it.
    QTimer::singleShot(0, [&] {
        QWidget* designer = QApplication::activeModalWidget();
        proposed = designer->findChild<QPlainTextEdit*>("MemoText")->toPlainText();
        designer->close();
    });
    form.findChild<QAction*>("tbPrintFormat")->trigger();
    // The proposed layout must have the chosen month, the employee's code, a heading for the wage
    // item inserted above, and a total of the wages paid.
    for (const char* part : {"{{查询条件}}", "员工编码", "{{F1标题}}", "total=\"SUM.SFGZ\""})
        EXPECT_TRUE(proposed.contains(part)) << part;
}

} // namespace
