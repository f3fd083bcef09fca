/*
 * Checks how a cashier's takings are counted and handed to the next one, first on the documents
 * and then through the windows. sell(), takeBack() and topUp() leave posted documents; a Shift
 * sums up those of the user that bear no handover yet, and handOver() stores the handover and
 * writes its number into their ID_JBD, so that the next Shift doesn't count them. A Shift counts
 * when it is made, so the order of making it and selling matters. The current user, the options
 * and the connection are shared through FormDM.
 */
#include "core/print/formats.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/messages.h"
#include "counter/checkout.h"
#include "counter/handoverform.h"
#include "counter/heldsales.h"
#include "counter/shiftlists.h"
#include "reportframe/reportform.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/standins.h"

#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

// Called by the fixture and also by each worker, which doesn't go through SetUp().
void setOptions() {
    FormDM->SalesPriceField = "YJ";
    FormDM->DefaultSettlementCode =
        FormDM->MainConnection->value("select BM from BM_JSFS where LX = 0").toString();
}

// Runs meanwhile after a question is put and before it is answered, so a test can change the
// database in the middle of a check-out. meanwhile has to be set, since calling an empty
// std::function throws.
struct SlowAsker : ScriptedAsker {
    std::function<void()> meanwhile;
    bool confirm(const QString& question) override {
        meanwhile();
        return ScriptedAsker::confirm(question);
    }
};

// So many swabs for 2.00 each, paid like this and in cash for the rest.
QString sell(
    int quantity, PaidBy::Kind kind = PaidBy::Cash, double amount = 0,
    const std::function<void()>& meanwhile = [] {}) {
    SlowAsker asker;
    asker.meanwhile = meanwhile;
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    // Stored value belongs to a member, so the member must be on the sale before anything is paid
    // with it.
    if (kind == PaidBy::StoredValue)
        sale.enterPartner("30001", false, asker);
    sale.enterScan("6903", asker);
    // The plus sign sets the quantity of the line just scanned: "+10" makes it 10, not 11.
    sale.enterScan("+" + QString::number(quantity), asker);
    EXPECT_TRUE(checkOut(sale, asker, [&] {
        SalePayment payment(sale);
        // due() is read once, before the loop changes anything. sell(5, PaidBy::StoredValue, 4)
        // splits 10.00 into 4 and 6. With the defaults both parts are cash, and the whole amount
        // written second replaces the 0 written first.
        for (const auto& [method, part] :
             {std::pair(kind, amount), std::pair(PaidBy::Cash, payment.due() - amount)}) {
            const Row line = payment.lines.find({{"LX", int(method)}});
            line.set("SK", part);
            payment.amountChanged(line);
        }
        payment.finish();
        return true;
    }));
    return sale.number();
}

struct Shifts : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        // 100 pieces worth 100, so a swab costs 1 and sells for 2; the drug list's cost and margin
        // follow from this.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', '中心仓', 'M1', '', 100, 100, 100, 1)");
        run->execute(
            "insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30001', '张三', 3, 50, 50)");
        // The receiver has few rights, so the tests can see them replace those of the cashier.
        run->execute("insert into BM_YG (BM, ID, MC, DLMC, MM, QY_FLAG, BMBM, QX_CD, QX_QT) values "
                     "('0002', '0002', '李梅', 'li', '', 'T', '01', '''QT_XS''', '''ChangeBillRQ''')");
        setOptions();
    }
    QString takeBack(const QString& sold) {
        SalesReturn back;
        back.startNew();
        back.copySale(sold);
        // Pays the whole sum back in cash; fieldChanged() must follow, because setting a field of
        // the header doesn't itself tell the document.
        back.head().set("XJS", back.head().number("YJS"));
        back.fieldChanged("XJS");
        EXPECT_EQ(audit(back), "");
        return back.number();
    }
    // Writes a posted top-up straight into the tables, in the name of the current user and with
    // one settlement line in cash.
    void topUp(const QString& number, double amount) {
        run->execute("insert into CZD_ZB (ID, RQ, SHR, SH, JE) values (?, ?, ?, 'T', ?)",
                     {number, FormDM->BusinessDate, FormDM->UserName, amount});
        run->execute("insert into CZD_JS (ID, XH, BM, MC, LX, JSJE) select ?, 1, BM, MC, LX, ? from BM_JSFS "
                     "where LX = 0",
                     {number, amount});
    }
    // Null gives "-" and zero gives "0", so a figure that doesn't apply is told from one that came
    // to nothing.
    static QString figures(const RowView& row, const QStringList& fields) {
        QStringList texts;
        for (const QString& field : fields)
            texts << (row.value(field).isNull() ? "-" : QString::number(row.number(field)));
        return texts.join(' ');
    }
    // Empty as long as the document hasn't been handed over. The table's name becomes part of the
    // SQL, so pass only names written in the tests.
    QString handoverOf(const QString& table, const QString& number) {
        return run->value("select ID_JBD from " + table + " where ID = ?", {number}).toString();
    }
};
INSTANTIATE_ON_BOTH(Shifts);

// As if it were done at another workstation.
TEST_P(Shifts, WhoIsRenamedMeanwhileStillHandsOverWhatHeTook) {
    // Changes the staff table only; the name that FormDM holds for the user isn't touched here.
    const auto rename = [](const QString& name) {
        Dataset staff;
        staff.open(*FormDM->MainConnection, "BM_YG", "BM = ?", {FormDM->UserCode});
        staff.at(0).set("MC", name);
        FormDM->MainConnection->write([&](Transaction& transaction) { staff.apply(transaction); });
    };
    Sale held;
    // Begun under the old name and stored only after the first renaming, so both moments are
    // covered.
    held.startNew();
    held.enterScan("6903", asker);
    const QString sold = sell(10);
    run->execute("update KC_KCDTB set KCJE = 1000, CBJJ = 10"); // more than the price, which is asked about
    // The cost of 10 against a price of 2 brings up the question, and the renaming happens while
    // it waits for its answer.
    const QString paid = sell(5, PaidBy::Cash, 0, [&] { rename("黄莉"); });
    held.store();
    Shift shift;
    // 10 and 5 swabs at 2.00 make 20 + 10; the held sale is not among the takings but must be
    // found as the user's own.
    EXPECT_EQ(shift.head().number("YYJE"), 30);
    EXPECT_TRUE(heldSales({.ofUser = true}).find({{"ID", held.number()}}));
    // Renamed once more between count and handover: both sales must still be stamped, and the
    // handover bears the latest name.
    rename("黄立");
    shift.handOver("0002");
    for (const QString& number : {sold, paid})
        EXPECT_EQ(handoverOf("XSD_ZB", number), shift.head().text("ID"));
    EXPECT_EQ(run->value("select JBR from JBD_ZB").toString(), "黄立");
}

TEST_P(Shifts, TheFiguresAreThoseOfTheDocuments) {
    run->execute("update BM_YG set CSJE = 100 where BM = ?", {FormDM->UserCode});
    sell(10);
    sell(5, PaidBy::StoredValue, 4);
    const QString back = takeBack(sell(3));
    topUp("C1", 50);

    Shift shift;
    const QStringList amounts = {"SL", "SXJ", "TXJ", "YJS", "EJS", "WJS", "TJE"};
    const Dataset& documents = shift.figures.documents;
    // Three sales of 20, 10 and 6 make 36. Cash is 32, because 4 of the second came from stored
    // value.
    EXPECT_EQ(figures(documents.at(0), amounts), "3 32 - 36 36 - -");
    EXPECT_EQ(figures(documents.at(1), amounts), "1 - 6 6 6 - -");
    EXPECT_EQ(figures(documents.at(2), amounts), "1 50 - - - - -");
    // The takings in cash are 32 - 6 + 50 = 76, and with the 100 that lay in the drawer 176.
    EXPECT_EQ(figures(shift.head(), {"CSJE", "YYJE", "QXJE", "BBYE", "WJS1"}), "100 76 176 - -");
    const Dataset& settlement = shift.figures.settlement;
    ASSERT_EQ(settlement.count(), 2);
    // Cash received is 32 from sales and 50 from the top-up, less 6 given back. The sum over both
    // ways of paying is 76 + 4 = 80.
    EXPECT_EQ(figures(settlement.find({{"BM", FormDM->DefaultSettlementCode}}), {"SK", "TK", "YE"}),
              "82 6 76");
    EXPECT_EQ(settlement.sum("YE"), 80);
    EXPECT_FALSE(shift.takesInitialCash());

    // What stays in the drawer must lie between 0 and the 176 that are there; one value falls
    // below and one just above.
    for (const double kept : {-50, 177}) {
        shift.handover.current().set("BBYE", kept);
        EXPECT_THROW(shift.handOver("0002"), Failure) << kept;
    }
    shift.handover.current().set("BBYE", 120);
    shift.handOver("0002");
    const QString number = shift.head().text("ID");
    EXPECT_EQ(handoverOf("XTD_ZB", back), number);
    EXPECT_EQ(handoverOf("CZD_ZB", "C1"), number);
    EXPECT_EQ(run->value("select sum(YE) from JBD_MX where ID = ?", {number}).toDouble(), 80);
    EXPECT_TRUE(run->value("select SJ from JBD_ZB where ID = ? and GBR = '李梅'", {number}).isValid());
    // The figure includes the opening cash, as in 100 + 76 above, so 0 shows that this too has
    // left the old cashier.
    EXPECT_EQ(Shift().head().number("QXJE"), 0) << "nothing is counted twice";

    EXPECT_TRUE(hasOtherRight("SEE_CB"));
    // Only this call changes the user: the right checked just before is gone afterwards, and the
    // 120 left in the drawer are the receiver's opening cash.
    shift.letReceiverIn("前台");
    EXPECT_EQ(Shift().head().number("CSJE"), 120);
    EXPECT_FALSE(hasOtherRight("SEE_CB"));
    EXPECT_TRUE(hasOtherRight("ChangeBillRQ"));
    EXPECT_EQ(menuRefusal("QT_XS", ""), "");
    EXPECT_NE(menuRefusal("XS_JBD", ""), "");
    // Leaving is logged under the name of the old user and entering under that of the new one, so
    // the change of user falls between the two entries.
    EXPECT_EQ(run->value("select CZYMC from GG_LOG where CONTENT = '退出[前台]-交班'").toString(), "管理员");
    EXPECT_EQ(run->value("select CZYMC from GG_LOG where CONTENT = '进入[前台]-接班'").toString(), "李梅");
}

// The money lies in the drawer of whoever took it.
TEST_P(Shifts, ACorrectionLeavesTheCashWhereItIs) {
    const QString number = sell(10);
    const QString cashier = FormDM->UserCode;
    // Another employee takes back the posting and posts again; the 20 must not move to him.
    run->becomeEmployee("0003", {}, "'XSD1','XSD2','XSD6','XSD7'", "'01'", "'SEE_ALL_DJ'");
    Sale sale;
    sale.open(number);
    ASSERT_EQ(unaudit(sale), "");
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(Shift().head().number("YYJE"), 0);
    becomeUser(cashier);
    EXPECT_EQ(Shift().head().number("YYJE"), 20);
}

TEST_P(Shifts, WhatComesInAfterTheCountIsNeverStampedUncounted) {
    const QString counted = sell(1);
    Shift shift;
    const QString late = sell(2);
    // The late sale came after the count, so handing over is refused as a whole: no stamp, no
    // handover, but a fresh count of 2 + 4 = 6. The second attempt then agrees with the documents
    // and goes through.
    EXPECT_EQ(refusalOf([&] { shift.handOver("0002"); }), "汇总之后单据又有变化，请核对后重新交班！");
    EXPECT_EQ(handoverOf("XSD_ZB", counted) + handoverOf("XSD_ZB", late), "");
    EXPECT_EQ(run->value("select count(*) from JBD_ZB").toInt(), 0);
    EXPECT_EQ(shift.head().number("YYJE"), 6) << "it was counted again";
    shift.handOver("0002");
    EXPECT_EQ(handoverOf("XSD_ZB", late), shift.head().text("ID"));
}

// Three tills sell under one name while a fourth hands over, again and again.
const Worker busyTill("shift", [](const QStringList& words) {
    const WorkerRun run(words);
    FormDM->UserCode = FormDM->UserNo = words[2]; // each till has numbers of its own
    setOptions();
    // All workers wait here so that selling and handing over really overlap.
    Worker::awaitOthers();
    if (words[2] == "0009") {
        // Only a handover that succeeds counts towards the ten. A refusal because sales came in
        // meanwhile is expected and tried again with a new Shift; any other refusal ends the
        // worker and becomes its result.
        for (int done = 0; done < 10;) {
            const QString refusal = refusalOf([] { Shift().handOver("0002"); });
            if (!refusal.isEmpty() && !refusal.contains("请核对后重新交班"))
                return refusal;
            done += refusal.isEmpty();
        }
        return QString();
    }
    return refusalOf([] {
        for (int i = 0; i < 20; ++i)
            sell(1);
    });
});

TEST_P(Shifts, NoSaleIsLostOrCountedTwiceWhileOthersGoOnSelling) {
    QList<QStringList> tills;
    for (const char* number : {"0006", "0007", "0008", "0009"})
        tills << (addressOf(run->set) << number);
    EXPECT_EQ(busyTill.runTogether(tills), QStringList({"", "", "", ""}));
    // Takes up the sales that came in after the last handover of the fourth till.
    Shift().handOver("0002");
    const auto sum = [&](const char* sql) { return run->value(sql).toDouble(); };
    // Three tills with 20 sales of one swab each make 60 sales and 120 in cash. A lost sale would
    // make the sums smaller, one counted twice larger, and one without a stamp shows in the last
    // count.
    EXPECT_EQ(sum("select sum(SL1) from JBD_ZB"), 60);
    EXPECT_EQ(sum("select sum(XJ1) from JBD_ZB"), 120);
    EXPECT_EQ(sum("select count(*) from XSD_ZB where ID_JBD = ''"), 0);
}

TEST_P(Shifts, HeldSalesGoWithAllThatIsTheirsUnlessTheyArePaid) {
    const auto hold = [&] {
        Sale sale;
        sale.startNew();
        sale.enterScan("6903", asker);
        sale.store();
        // Gives the held sale a settlement line in cash, so that deleting it has rows to remove in
        // three tables.
        run->execute("insert into XSD_JS (ID, XH, LX, SK) values (?, 9, 0, 2)", {sale.number()});
        return sale.number();
    };
    const QString posted = sell(1), held = hold(), paid = hold(), insured = hold(), cutOff = hold(),
                  another = hold();
    EXPECT_EQ(beingCorrected(), "");
    Sale corrected;
    corrected.open(posted);
    ASSERT_EQ(unaudit(corrected), "");
    EXPECT_EQ(beingCorrected(), "[销售出库单" + posted + "]正在更正，其收付款没有计入本班");
    // Each of three held sales now bears a trace of payment in a different place: this one in its
    // header, the next in its settlement line, the third in YB_JSXX. The fourth gets another
    // maker, and the last only cash.
    run->execute("update XSD_ZB set QQLX = 6, QQJE = 2 where ID = ?", {cutOff});
    run->execute("update XSD_JS set LX = 6 where ID = ?", {paid});
    run->execute("insert into YB_JSXX (DJLX, DJID) values ('XSD', ?)", {insured});
    run->execute("update XSD_ZB set ZDR = '别人' where ID = ?", {another});
    run->execute("update XSD_ZB set XJS = 2 where ID = ?", {held}); // on a slip of the office
    EXPECT_TRUE(unfinishedPayments().startsWith("有3张挂单的付款没有完成"));
    // With true the cash on the sale in held counts as well, 3 + 1 = 4.
    EXPECT_TRUE(unfinishedPayments(true).startsWith("有4张挂单的付款没有完成")) << "it lies in the drawer";
    // The 3 can't be the number deleted, since of six sales five remain below; it matches the
    // three whose payments are unfinished.
    EXPECT_EQ(deleteHeldSales(), 3);
    for (const char* table : {"XSD_ZB", "XSD_MX", "XSD_JS"}) {
        const Dataset left =
            FormDM->MainConnection->select(QString("select distinct ID from %1 order by ID").arg(table));
        EXPECT_EQ(left.count(), 5) << table;
        EXPECT_FALSE(left.find({{"ID", held}})) << table;
    }
}

// --- windows

struct ShiftWindows : Shifts {
    void SetUp() override {
        Shifts::SetUp();
        // Notes each message and answers Yes, so no box waits for a click. The lambda holds this
        // fixture, so TearDown() has to clear it.
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Yes;
        };
    }
    void TearDown() override {
        messageBoxHook = nullptr;
        Shifts::TearDown();
    }
    // A list that was opened over everything else, with its rows read.
    static std::unique_ptr<ReportForm> opened(void (*show)(QWidget* owner)) {
        show(nullptr);
        // Finds the list among the top-level windows, since show() returns nothing. The first one
        // found is taken, so an earlier list must be destroyed before the next is opened. The
        // caller owns the result.
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* form = qobject_cast<ReportForm*>(window)) {
                form->run();
                return std::unique_ptr<ReportForm>(form);
            }
        throw std::runtime_error("no list");
    }
    static QString shown(const ReportForm& form, int row, const QStringList& fields) {
        QStringList texts;
        for (const QString& field : fields)
            texts << form.grid()->cellText(row, field);
        return texts.join('|');
    }
    QStringList said;
};
INSTANTIATE_ON_BOTH(ShiftWindows);

TEST_P(ShiftWindows, TheReceiverProvesWhoHeIsAndIsTheUserOnceTheWindowCloses) {
    ChangeEmployeePassword("0002", "secret");
    PrintFormats formats("DJ", "JBD");
    const QString paper = FormDM->DataFolder + "/paper", name = "交班.mbf";
    // Sends the print to a file in the test's data folder, where the handover's slip can be read
    // afterwards.
    const QString text = formats.text(formats.names().first()).replace("Port=", "Port=FILE:" + paper);
    formats.choose({.file = name, .text = text, .preview = false});
    sell(10);

    TFormXS_JBD form(nullptr, "前台");
    form.show();
    const auto press = [&](const char* button) { form.findChild<QPushButton*>(button)->click(); };
    // Pressed first without a receiver and then without his password; both are refused in turn,
    // and no handover may have been stored.
    press("btJB");
    form.findChild<ChoiceBox*>("DBLookupComboboxEh_GBR")->setValue("0002");
    press("btJB");
    EXPECT_EQ(said, QStringList({"请先填写[接班人]！", "[密码]错,请重新填写!"}));
    EXPECT_EQ(run->value("select count(*) from JBD_ZB").toInt(), 0);
    form.findChild<QLineEdit*>("Edit_Password")->setText("secret");
    const auto* documents = form.findChild<DataGrid*>("DBGridEh1");
    QTest::mouseClick(documents->viewport(), Qt::LeftButton, {}, documents->titleRect("MC").center());
    press("btJB");
    EXPECT_EQ(said.last(), "交(接)班成功！");
    EXPECT_TRUE(contentOf(paper).contains("20.00"));
    // The user changes only when the window closes, not at the handover. Escape then counts as
    // Accepted, because the handover has been made.
    EXPECT_EQ(FormDM->UserName, "管理员");
    QTest::keyClick(&form, Qt::Key_Escape);
    EXPECT_EQ(form.result(), QDialog::Accepted);
    EXPECT_EQ(FormDM->UserName, "李梅");
}

TEST_P(ShiftWindows, TheDrugListNetsWhatCameBack) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('02', '0201', '分店仓', 'M1', '', 7, 7, 7, 1)");
    sell(10);
    takeBack(sell(4));
    const QStringList fields = {"YPMC", "XSSL", "THSL", "SXSL", "SXJE", "XSCB", "XSMLL", "KCSL"};
    auto list = opened(showShiftDrugs);
    ASSERT_EQ(list->rows().count(), 2);
    // 14 sold less 4 returned leave 10 for 20.00 at a cost of 10.00, a margin of 50 percent. The
    // stock is 100 - 10 = 90 here and 7 in the other department.
    EXPECT_EQ(shown(*list, 0, fields), "棉签|14.00|4.00|10.00|20.00|10.00|50.00|97.00");
    EXPECT_EQ(shown(*list, 1, fields), "合  计|14.00|4.00|10.00|20.00|10.00|50.00|");

    // With the sales stamped only the return is left, so the net figures turn negative and the
    // margin stays empty.
    run->execute("update XSD_ZB set ID_JBD = 'J'");
    list->run();
    EXPECT_EQ(shown(*list, 0, fields), "棉签||4.00|-4.00|-8.00|-4.00||97.00");

    run->execute("insert into BM_BM (BM, MC, FL, LX, QY_FLAG) values ('0101', '柜台', '01', '科室', 'T')");
    run->execute("update BM_YG set BMBM = '0101', QX_QT = '''POS_SEE_KCSL''' where BM = '0002'");
    // Makes the return the receiver's own, so that his list has a row to show.
    run->execute("update XTD_ZB set SHR = '李梅', SKR = '李梅'");
    becomeUser("0002");
    // Destroys the old list first, because opened() takes the first one it finds.
    list.reset();
    list = opened(showShiftDrugs);
    // Only the 90 of department 01 count, not the 7 of 02, though the user now belongs to 0101,
    // which has no stock of its own.
    EXPECT_EQ(shown(*list, 0, {"KCSL"}), "90.00") << "the stock of the department above";
    EXPECT_FALSE(list->grid()->isShown("XSML") || list->grid()->isShown("XSMLL"));
}

TEST_P(ShiftWindows, TheDocumentListKeepsWhatWasHandedOverToday) {
    const QString sold = sell(1);
    Shift().handOver("0002");
    sell(2);
    auto list = opened(showShiftDocuments);
    // Only the sale made after the handover is listed at first; asking for the handed-over ones
    // too brings the first sale back, and the footer shows 2 + 4 = 6.00.
    EXPECT_EQ(list->rows().count(), 1);
    list->ask("Shift", "1");
    list->run();
    EXPECT_EQ(shown(*list, 0, {"ID"}), sold);
    EXPECT_EQ(list->grid()->footerText("YJS"), "6.00");
    list->ask("WJS", "T");
    list->run();
    EXPECT_EQ(list->rows().count(), 0);
}

} // namespace
