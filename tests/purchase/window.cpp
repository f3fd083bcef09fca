/*
 * Works the purchase windows through simulated keys, mouse clicks and direct calls, then checks
 * what was said, where the focus landed and what the document or the tables hold. The fixture
 * shows a receipt window unless the base set-up has skipped the test, and some tests show a second
 * window beside it. Shortcuts go in through press and finished fields through enter, while steps
 * that only prepare a case go straight to the document. lastSaid hands out the messages from the
 * latest backwards, so the order of reading them matters.
 */
#include "core/rules/login.h"
#include "core/ui/datagrid.h"
#include "core/ui/windows.h"
#include "purchase/arrivals/arrivalform.h"
#include "purchase/goodsreceiptform.h"
#include "purchase/windows.h"
#include "tests/support/documents/windowtest.h"

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>

namespace {

struct ReceiptWindow : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        // A skip in the base set-up only returns from that function, so it has to be asked for
        // here before a window is built.
        if (!IsSkipped())
            show(form = new TFormCG_RKD);
    }
    TFormCG_RKD* form = nullptr;
};
INSTANTIATE_ON_BOTH(ReceiptWindow);

TEST_P(ReceiptWindow, ADeliveryIsTakenInWithTheKeyboardAlone) {
    GoodsDocument& receipt = form->document();
    auto* grid = form->findChild<DataGrid*>();
    // Without defaults the supplier and the settlement stay empty, and the refusals for both can
    // be provoked further down.
    FormDM->DefaultSupplierCode.clear();
    FormDM->DefaultSettlementCode.clear();
    press(Qt::Key_A, Qt::AltModifier);
    enter("AMXL");
    EXPECT_EQ(lastSaid(), "请先填写[供货商]！");
    enter("nobody");
    EXPECT_EQ(lastSaid(), "无符合条件的供货商！");
    enter("HKYY");
    EXPECT_EQ(receipt.head().text("DWMC"), "华康医药") << "in the place of the refused text";

    // Return in a choice that takes the focus by click has to lead back to the grid, or somebody
    // without a mouse would be stuck there.
    for (QCheckBox* choice : form->findChildren<QCheckBox*>())
        if (choice->focusPolicy() == Qt::ClickFocus && choice->isVisible()) {
            choice->setFocus();
            press(Qt::Key_Return);
            EXPECT_TRUE(grid->hasFocus()) << choice->text().toStdString();
        }

    press(Qt::Key_E, Qt::ControlModifier);
    enter("nothing");
    EXPECT_EQ(lastSaid(), "无符合条件的药品,您打算现在添加吗?");
    EXPECT_EQ(grid->currentField(), "YPBM") << "to try again";
    const QDate made = FormDM->BusinessDate.addDays(-100);
    // One text for each cell the cursor stops at. The empty one leaves the expiry to be worked out
    // from the production date, 730 days later; 3 at 6.1 then make 18.30.
    for (const QString& text : QStringList{"AMXL", "B1", made.toString("yyyyMMdd"), "", "3", "6.1"})
        enter(text);
    EXPECT_EQ(receipt.lines.current().date("YXQZ"), made.addDays(730));
    EXPECT_EQ(grid->footerText("JE"), "18.30");
    grid->changeColumn("LSJ", [](GridColumn& column) { column.visible = true; });
    // The footer is quantity times price: 36.00 for 3 pieces is 12 each, where a plain sum of the
    // column would show 12.
    EXPECT_EQ(grid->footerText("LSJ"), "36.00") << "what it will sell for";
    grid->pastEnd();
    EXPECT_EQ(form->findChild<QLabel*>("Label_YPMC")->text(), "") << "of the line above";

    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "请先填写[结算方式]！");
    enter("01");
    // A second document takes the same number and is saved first, so the one in the window has to
    // find another number when it is audited.
    GoodsReceipt theirs;
    theirs.open(receipt.number());
    theirs.enterPartner("10002", false, asker);
    theirs.enter("JSFSBM", "01", asker);
    theirs.enterDrug("N1", DrugEntry::Picked, asker);
    theirs.save(SaveMode::Button);
    press(Qt::Key_F9);
    // Two messages are read here, the later one first: the success, and before it the notice that
    // the number was already in use.
    ASSERT_EQ(lastSaid(), "审核通过成功！");
    EXPECT_TRUE(lastSaid().contains("已被使用"));
    EXPECT_EQ(form->findChild<QLineEdit*>("Edit_ID")->text(), receipt.number());
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 3);

    // A voucher number in PZH marks the receipt as booked, which blocks taking the audit back
    // until the field is empty again.
    run->execute("update RKD_ZB set PZH = '记-1' where ID = ?", {receipt.number()});
    press(Qt::Key_F9, Qt::ShiftModifier);
    EXPECT_EQ(lastSaid(), "该单已记帐，取消审核前，请先反记帐(编制)！");
    run->execute("update RKD_ZB set PZH = '' where ID = ?", {receipt.number()});
    // The table was changed behind the window's back, so the document is read again before the
    // next try.
    form->showDocument(receipt.number());
    press(Qt::Key_F9, Qt::ShiftModifier);
    EXPECT_EQ(lastSaid(), "取消审核成功！");

    press(Qt::Key_D, Qt::ControlModifier);
    EXPECT_EQ(receipt.lines.count(), 1) << "an empty one to go on with";
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(lastSaid(), "还没有填写药品明细呢！");
    form->showDocument(receipt.number());
    grid->focusCell("SL");
    // No Return follows, so the 4 is still in the cell's editor when the window is asked to close.
    QTest::keyClicks(QApplication::focusWidget(), "4");
    EXPECT_FALSE(form->close());
    EXPECT_EQ(lastSaid(), "数据还没有保存，您确信要退出吗？") << "for what was still being typed";
}

// From the first cell on, where entry begins.
TEST_P(ReceiptWindow, ScanFollowsScanIntoTheLines) {
    // Keeps the end of each code from its fourth character on and puts twelve digits before it:
    // 6904 becomes 6901234567894, as long as a real barcode.
    run->execute("update BM_YP set TM = '690123456789' || substr(TM, 4)");
    GoodsDocument& receipt = form->document();
    press(Qt::Key_A, Qt::AltModifier);
    receipt.enter("DWBM", "10002", asker);
    auto* grid = form->findChild<DataGrid*>();
    grid->focusCell("YPBM");
    // The cursor waits in SCPH after a scan, so the second and third codes arrive there. They must
    // open new lines and not become batches, and the first code coming again gets a line of its
    // own.
    for (const char* code : {"6901234567891", "6901234567892", "6901234567891"})
        enter(code);
    ASSERT_EQ(receipt.lines.count(), 3) << lastSaid().toStdString();
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(receipt.lines.at(i).text("SCPH"), "");
    EXPECT_EQ(receipt.lines.at(1).text("YPTM"), "6901234567892");
    EXPECT_EQ(grid->currentField(), "SCPH");
    enter("20261001");
    EXPECT_EQ(receipt.lines.at(2).text("SCPH"), "20261001") << "a batch that is called like a day";
}

TEST_P(ReceiptWindow, SortedLinesArePostedLikeOthers) {
    // Another test may have registered the windows already, so this is done only when the entry is
    // not found.
    if (!windowEntry("CG_DHD"))
        registerPurchaseWindows();
    auto* window = dynamic_cast<DocumentForm*>(windowEntry("CG_DHD")->create(nullptr));
    show(window);
    auto& order = dynamic_cast<GoodsDocument&>(window->document());
    order.startNew();
    order.enter("DWBM", "10002", asker);
    for (const char* code : {"6904", "6903"})
        order.enterScan(code, asker);
    ASSERT_EQ(audit(order), "");
    window->showDocument(order.number());
    const auto* grid = window->findChild<DataGrid*>();
    const QString first = grid->cellText(0, "YPBM");
    // The first click may sort the lines into the order they already have; the second then turns
    // it round. The lambda fails if the first row is still the same, since the test would prove
    // nothing.
    const auto sortByAClick = [&] {
        for (int click = 0; click < 2 && grid->cellText(0, "YPBM") == first; ++click)
            QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->titleRect("YPBM").center());
        ASSERT_NE(grid->cellText(0, "YPBM"), first);
    };
    sortByAClick();
    window->pressUnaudit();
    EXPECT_EQ(lastSaid(), "取消审核成功！");
    window->review(order.number(), "审核"); // he can change nothing, either
    sortByAClick();
    window->pressAudit();
    EXPECT_EQ(lastSaid(), "审核通过成功！");
}

// As finder and ledgers open documents and have them audited.
TEST_P(ReceiptWindow, ADocumentIsAuditedForOthersOnlyWhenItIsTheOneShown) {
    // Hands out the test's own window whatever entry is asked for, so opening a document by its
    // kind ends up in form.
    struct Host : WindowHost {
        QWidget* window;
        QWidget* showWindow(const WindowEntry&) override { return window; }
        bool closeWindows() override { return true; }
    } host;
    host.window = form;
    // The host lives on this test's stack and has to be taken away at the end. The checks in
    // between are EXPECTs, which do not leave the test early.
    setWindowHost(&host);
    if (!windowEntry("CG_RKD"))
        registerPurchaseWindows();

    GoodsReceipt receipt;
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    receipt.head().set("JSFSBM", "01");
    receipt.enterDrug("N1", DrugEntry::Picked, asker);
    receipt.save(SaveMode::Button);
    // Reads SH from the table and not from the window, so only an audit that was really stored
    // counts.
    const auto stateAfter = [&](const char* key, DocumentAction action) {
        OpenDocumentByKind(form, key, receipt.number(), action);
        return run->value("select SH from RKD_ZB where ID = ?", {receipt.number()}).toString();
    };
    run->becomeEmployee("0042", "'CG_RKD'", "'RKD1''RKD2''RKD6''RKD7'");
    EXPECT_EQ(stateAfter("RKD_ZB", DocumentAction::Audit), "F") << "he may not see it";
    logInAsAdministrator();
    // The focus is put into the number field on purpose: after the document is opened, a typed 1
    // must not end up in its number.
    form->findChild<QLineEdit*>("Edit_ID")->setFocus();
    EXPECT_EQ(stateAfter("RKD_ZB", DocumentAction::Open), "F");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_1);
    EXPECT_EQ(form->documentNumber(), receipt.number()) << "what is typed next is no other number";
    form->showDocument(receipt.number());
    EXPECT_EQ(stateAfter("RKD_ZB", DocumentAction::Audit), "T");
    EXPECT_EQ(stateAfter("采购入库单", DocumentAction::Audit), "T") << "the button is disabled now";
    EXPECT_EQ(stateAfter("采购入库单", DocumentAction::Unaudit), "F");
    OpenDocumentByKind(form, "RKD_ZB", "3001010000100001");
    EXPECT_EQ(lastSaid(), "单据[3001010000100001]已被删除！") << "instead of a new one under its number";
    setWindowHost(nullptr);
}

TEST_P(ReceiptWindow, TemperaturesLeadToTheGoods) {
    auto* note = new ArrivalForm(receivingNoteKind);
    show(note);
    press(Qt::Key_A, Qt::AltModifier);
    note->document().enterPartner("10002", false, asker);
    note->findChild<QLineEdit*>("Edit_WD1")->setFocus();
    // Return carries the cursor from one temperature to the other and on to the drug, so the new
    // line starts with 4 and 6.
    for (const char* text : {"4", "6", "AMXL"})
        enter(text);
    const RowView line = note->document().lines.at(0);
    EXPECT_EQ(line.text("YPBM"), "A1");
    EXPECT_EQ(line.number("QYWD"), 4);
    EXPECT_EQ(line.number("DHWD"), 6);

    auto* arrival = note->findChild<QLineEdit*>("Edit_WD2");
    arrival->setFocus();
    arrival->selectAll();
    // Typed without Return, so saving has to take the 7 from the field and pass it on to the line.
    QTest::keyClicks(arrival, "7");
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(note->document().lines.at(0).number("DHWD"), 7);
}

TEST_P(ReceiptWindow, NoToAPriceThatIsHiddenLeadsToTheDrug) {
    // With both prices at zero the drug has none to propose, which brings up the question about
    // it.
    run->execute("update BM_YP set JJ = 0, GZJ = 0");
    run->becomeEmployee("0100", "'CG_RKD'", "'RKD1''RKD2''RKD6'");
    press(Qt::Key_A, Qt::AltModifier);
    GoodsDocument& receipt = form->document();
    receipt.enterPartner("10002", false, asker);
    receipt.enter("JSFSBM", "01", asker);
    receipt.enterDrug("A1", DrugEntry::Picked, asker);
    receipt.enter(receipt.lines.at(0), "SCPH", "B1", asker);
    receipt.lines.at(0).set("YXQZ", FormDM->BusinessDate.addYears(1));
    auto* grid = form->findChild<DataGrid*>();
    grid->focusCell("SL");
    press(Qt::Key_T, Qt::AltModifier);
    EXPECT_TRUE(lastSaid().contains("没有进价"));
    // The price cell is hidden from this employee and cannot take the cursor, so it goes to the
    // drug of the same line.
    EXPECT_EQ(grid->currentField(), "YPBM");
}

TEST_P(ReceiptWindow, ATooHighAcceptedQuantityIsWhatIsTypedNext) {
    auto* acceptance = new ArrivalForm(acceptanceKind);
    show(acceptance);
    press(Qt::Key_A, Qt::AltModifier);
    acceptance->document().enterPartner("10002", false, asker);
    acceptance->document().enterDrug("A1", DrugEntry::Picked, asker);
    // A Row stands for the line in the document itself, so it also shows what is typed in the
    // window later.
    const Row line = acceptance->document().lines.at(0);
    // The accepted 21 exceeds the delivered 20 by one. The 18 typed after the refusal must land in
    // HGSL and leave SL alone.
    for (const auto& [field, value] : {std::pair("SL", "20"), {"HGSL", "21"}, {"SCPH", "B1"}})
        acceptance->document().enter(line, field, value, asker);
    line.set("YXQZ", FormDM->BusinessDate.addYears(1));
    press(Qt::Key_T, Qt::AltModifier);
    enter("18");
    EXPECT_EQ(line.number("HGSL"), 18);
    EXPECT_EQ(line.number("SL"), 20);
}

TEST_P(ReceiptWindow, FiveHundredLinesAreSavedAuditedAndOpened) {
    press(Qt::Key_A, Qt::AltModifier);
    GoodsDocument& receipt = form->document();
    receipt.head().set("JSFSBM", "01");
    receipt.enterDrug("A1", DrugEntry::Picked, asker);
    receipt.lines.current().set("YXQZ", FormDM->BusinessDate.addYears(1));
    const Row pattern = receipt.lines.current();
    for (int i = 1; i < 500; ++i) {
        const Row line = receipt.appendLine();
        line.copyFrom(pattern);
        line.set("SCPH", "B" + QString::number(i));
    }
    // Renamed last, since the copies are taken from it. The batches then run from B0 to B499
    // without a duplicate.
    pattern.set("SCPH", "B0");

    form->findChild<DataGrid*>()->focusCell("SL");
    enter("2");
    press(Qt::Key_S, Qt::AltModifier);
    // Changes every line, so the second save has all 500 to write and not just the one typed in.
    for (int i = 0; i < receipt.lines.count(); ++i)
        receipt.lines.at(i).set("SL", receipt.lines.at(i).number("SL") + 1);
    press(Qt::Key_S, Qt::AltModifier);
    EXPECT_EQ(lastSaid(), "保存成功！");
    press(Qt::Key_F9);
    press(Qt::Key_F9, Qt::ShiftModifier);
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "审核通过成功！");
    form->showDocument(receipt.number());
    EXPECT_EQ(receipt.lines.count(), 500);
}

} // namespace
