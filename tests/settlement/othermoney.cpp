/*
 * Tests how money moves outside of plain payments: transfers between own accounts, other income,
 * write-offs of open documents against each other, and prepaid costs with their amortisation. A
 * test fills the tables through the fixture's helpers, enters a document as a user would and
 * audits it; the text that comes back is empty on success and otherwise the refusal. What is still
 * open is kept in the database (WJS, WTX), so several document objects can compete for the same
 * amount. Taking back has to go in the reverse order of auditing, and several tests check just
 * that.
 */
#include "settlement/accountforms.h"
#include "settlement/amortisation.h"
#include "settlement/moneytransfer.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoffform.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/refusal.h"

#include <QComboBox>
#include <QPushButton>

namespace {

struct OtherMoney : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        // A skip in the base SetUp() ends only that function, so this one has to ask before it
        // touches the database.
        if (IsSkipped())
            return;
        FormDM->DefaultSettlementCode = "01";
        // 1301001 lies below 1301, as its ID path says. The amortisation tests need both, to see
        // that an account and its sub-account are kept apart.
        run->execute("insert into BM_KM (ID, BM, MC, QC, FL, CC) "
                     "values ('1301,1301001', '1301001', '房租', '待摊费用 - 房租', '1301', 1)");
    }
    void addLine(AccountDocument& document, const QString& account, const QString& amount) {
        const Row line = document.appendLine();
        type(document, line, "KMBM", account);
        // The name of the amount column is taken from the kind of the document, so the helper
        // serves income and prepaid costs alike.
        type(document, line, document.is.amount, amount);
    }
    // Writes audited sales that are still wholly open, numbered S1, S2 and so on through all calls
    // of one test. The partner's balance in BM_WLDW is left alone, so a test that reads it sees
    // only what its own documents have moved.
    void sales(const QList<double>& amounts) {
        for (const double amount : amounts)
            run->execute("insert into XSD_ZB (ID, RQ, DWBM, BMBM, YJS, WJS, SH) values (?, ?, '10002', '01', "
                         "?, ?, 'T')",
                         {QString("S%1").arg(++sold), FormDM->BusinessDate, amount, amount});
    }
    // Receives money that belongs to no document yet; BJ = T marks it so. The ASSERT leaves only
    // this helper, not the test that called it.
    void advance(const QString& amount) {
        PaymentDocument receipt(receiptKind);
        receipt.startNew();
        receipt.enter("BJ", "T", asker);
        receipt.enter("DWBM", "10002", asker);
        receipt.enter("ZJE", amount, asker);
        ASSERT_EQ(audit(receipt), "");
    }
    void begin(Document& writeOff, int type) {
        writeOff.startNew();
        writeOff.enter("DWBM", "10002", asker);
        writeOff.enter("LX", QString::number(type), asker);
    }
    // The amounts of both lists of a write-off in one row, the upper list first.
    static QList<double> amounts(const Dataset& lines) {
        QList<double> all;
        for (int i = 0; i < lines.count(); ++i)
            all << lines.at(i).number("XJS");
        return all;
    }
    double number(const QString& sql) { return run->value(sql).toDouble(); }

    int sold = 0;
};
INSTANTIATE_ON_BOTH(OtherMoney);

TEST_P(OtherMoney, ATransferNeedsTwoOfTheOwnAccountsAndAnAmount) {
    MoneyTransfer transfer;
    transfer.startNew();
    EXPECT_FALSE(transfer.enter("ZC_KMBM", "5502", asker)) << "no money lies there";
    // The steps build on each other in one document: each entry mends what the audit before it
    // refused, and the audit then names the next thing that is wrong. The last one shows that a
    // negative amount is accepted and only zero is refused.
    const struct {
        const char *field, *text, *refusal;
    } steps[] = {{"ZC_KMBM", "1001", "请先填写[收款帐户]！"},
                 {"ZR_KMBM", "1001", "[付款帐户]与[收款款帐户]不能相同！"},
                 {"ZR_KMBM", "1002", "[金额]不能为零！"},
                 {"JE", "-5", ""}};
    for (const auto& step : steps) {
        transfer.enter(step.field, step.text, asker);
        EXPECT_EQ(audit(transfer), step.refusal);
    }
    EXPECT_EQ(run->value("select ZY || ZR_KM1BM from ZZD_ZB").toString(), "转帐[现金=>银行存款]1002");
}

TEST_P(OtherMoney, ANewDocumentOffersTheAccountsThatWereEnteredMeanwhile) {
    const auto enterAccount = [&](const QString& above, const QString& code) {
        run->execute("insert into BM_KM (ID, BM, MC, QC, FL, CC) values (?, ?, '新', '新', ?, 1)",
                     {above + "," + code, code, above});
        press(Qt::Key_A, Qt::AltModifier);
    };
    auto* transfer = new TFormJS_ZZD;
    show(transfer);
    // The document is started once before the account exists, so that the lists of choices are
    // already filled without it. Only the second start, inside enterAccount(), can bring it in.
    press(Qt::Key_A, Qt::AltModifier);
    enterAccount("1002", "1002009");
    EXPECT_GE(transfer->findChild<QComboBox*>("ZC_KMBM")->findText("1002009", Qt::MatchStartsWith), 0);
    EXPECT_TRUE(transfer->document().enter("ZC_KMBM", "1002009", asker));

    auto* income = new AccountForm(incomeKind);
    show(income);
    press(Qt::Key_A, Qt::AltModifier);
    enterAccount("5301", "5301009");
    const QList<GridColumn> columns = income->findChild<DataGrid*>("DBGridEh1")->columns();
    EXPECT_TRUE(std::ranges::any_of(columns, [](const GridColumn& column) {
        return std::ranges::any_of(column.choices, [](const Choice& is) { return is.value == "5301009"; });
    }));
}

TEST_P(OtherMoney, APartlySettledIncomeCanOnlyBeAuditedAgain) {
    AccountDocument income(incomeKind);
    income.startNew();
    addLine(income, "5301", "100");
    // One yuan of the 100 stays open, and an open amount needs a partner who owes it. At the other
    // end 100.01 would be more than the whole document.
    income.enter("XJS", "99", asker);
    EXPECT_EQ(audit(income), "请先填写[往来单位]！") << "who owes the rest?";
    income.enter("DWBM", "10002", asker);
    income.enter("XJS", "100.01", asker);
    EXPECT_EQ(audit(income), "[本次现收]不能大于[应收金额]！");
    income.enter("XJS", "10", asker);
    income.save(SaveMode::Button);
    income.open(income.number());
    EXPECT_FALSE(income.hasUnsavedChanges());
    ASSERT_EQ(audit(income), "");
    EXPECT_EQ(number("select JSJE from SRD_JS"), 10);

    // Of the 100, 10 were received at once and 30 come with this receipt, which leaves 60. The
    // income object was loaded before that and knows nothing of it.
    PaymentDocument receipt(receiptKind);
    receipt.startNew();
    receipt.enter("DWBM", "10002", asker);
    receipt.enter("ZJE", "30", asker);
    receipt.allocate();
    ASSERT_EQ(audit(receipt), "");
    const QString owed = "select YINSYE from BM_WLDW where BM = '10002'";
    ASSERT_EQ(unaudit(income), "") << "in a window that hasn't seen the receipt";
    EXPECT_EQ(number(owed), 0);

    // Once another document has settled a part, the income may be taken back, but neither its
    // lines, its partner, the money received nor its existence may change. Otherwise the 30 would
    // be set against something else than what was paid. Auditing it again therefore leads back to
    // 60.
    const QString settled = "该单已有其它相关结算记录，不能修改！";
    EXPECT_EQ(refusalOf([&] { type(income, income.lines.at(0), "JE", "5"); }), settled);
    EXPECT_EQ(refusalOf([&] { income.removeLine(income.lines.at(0)); }), settled);
    EXPECT_EQ(refusalOf([&] { income.enter("XJS", "0", asker); }), settled);
    EXPECT_EQ(refusalOf([&] { income.enter("DWBM", "", asker); }), settled);
    EXPECT_EQ(refusalOf([&] { income.remove(); }), "该单已有其它相关结算记录，不能删除！");
    ASSERT_EQ(audit(income), "");
    EXPECT_EQ(number(owed), 60);
}

TEST_P(OtherMoney, AnAccountThatHasGoneTakesNoMoney) {
    AccountDocument income(incomeKind);
    income.startNew();
    income.enter("DWBM", "10002", asker);
    addLine(income, "5301", "100");
    // The account was valid when the line was typed, so only a fresh look at the table during the
    // audit can notice that it has gone.
    run->execute("delete from BM_KM where BM = '5301'");
    EXPECT_EQ(audit(income), "[科目编码]的值[5301]不存在！");
}

TEST_P(OtherMoney, AnAdvanceIsSetAgainstSalesOnce) {
    sales({300, 400, 50});
    advance("500");
    // Both write-offs are filled while the advance is still open, each starting from a different
    // list. The result is the same: the 500 cover 300 of S1 and 200 of S2, and nothing is left for
    // S3.
    WriteOff first, second;
    for (WriteOff* writeOff : {&first, &second}) {
        begin(*writeOff, 0);
        EXPECT_EQ(audit(*writeOff), "还没有填写[本次核销金额]呢！");
        writeOff->AutoAllocateWriteOff(writeOff == &first ? 1 : 2);
        EXPECT_EQ(amounts(writeOff->lines), (QList<double>{500, 300, 200, 0}));
    }
    // The two lists have to agree to the cent; 499.99 against 500 is refused.
    type(first, first.lines.at(0), "XJS", "499.99");
    EXPECT_EQ(audit(first), "[本次核销金额]不平！");
    EXPECT_EQ(first.lines.count(), 4) << "nothing is dropped by a refusal";
    type(first, first.lines.at(0), "XJS", "500");
    ASSERT_EQ(audit(first), "");
    EXPECT_EQ(number("select WJS from XSD_ZB where ID = 'S2'"), 200);
    EXPECT_EQ(number("select YUSYE from BM_WLDW where BM = '10002'"), 0);

    // The first write-off has used up the advance, so the same 500 no longer fit. The amounts
    // typed stay in the document, and it passes unchanged as soon as the first one is taken back.
    EXPECT_EQ(audit(second), "当前行的[本次核销金额]大于[未结算金额]！");
    EXPECT_EQ(second.total(2), 500);
    ASSERT_EQ(unaudit(first), "");
    EXPECT_EQ(audit(second), "");
}

TEST_P(OtherMoney, AnAdvanceThatWasPaidBackIsOpenNoMore) {
    // The second advance is negative, money handed back to the customer. The write-off sets the
    // two against each other, after which neither is open; taking it back must restore the -500
    // with its sign.
    for (const char* money : {"500", "-500"}) {
        advance(money);
    }
    WriteOff writeOff;
    begin(writeOff, 0);
    writeOff.AutoAllocateWriteOff(1);
    ASSERT_EQ(audit(writeOff), "");
    EXPECT_EQ(number("select count(*) from SKD_ZB where WJS <> 0"), 0);
    ASSERT_EQ(unaudit(writeOff), "");
    EXPECT_EQ(number("select min(WJS) from SKD_ZB"), -500);
}

TEST_P(OtherMoney, NegativeDocumentsAreSetAgainstPositiveOnes) {
    sales({60, -100, 10});
    WriteOff writeOff;
    begin(writeOff, 3);
    writeOff.AutoAllocateWriteOff(2);
    // The sales of 60 and 10 are set against 70 of the -100, which stands in the last line.
    EXPECT_EQ(amounts(writeOff.lines), (QList<double>{60, 0, 10, -70}));
    type(writeOff, writeOff.lines.at(2), "XJS", "");
    // An amount must have the sign of what is open in its line: -50 does not fit an open 60. With
    // 50 the last line follows to -50 without being typed, which leaves -50 of S2 open.
    type(writeOff, writeOff.lines.at(0), "XJS", "-50");
    EXPECT_EQ(audit(writeOff), "当前行的[本次核销金额]与[未结算金额]正负不同！");
    type(writeOff, writeOff.lines.at(0), "XJS", "50");
    ASSERT_EQ(audit(writeOff), "");
    EXPECT_EQ(number("select WJS from XSD_ZB where ID = 'S2'"), -50);
    // Both sides belong to the same balance, so what is taken from one is given to the other and
    // the balance does not move.
    EXPECT_EQ(number("select coalesce(YINSYE, 0) from BM_WLDW where BM = '10002'"), 0);
}

TEST_P(OtherMoney, BothListsOfAWriteOffAreTypedIntoAndARefusalLeadsToItsLine) {
    sales({30, 40});
    advance("100");
    auto* form = new TFormJS_HXD;
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    enter("10002");
    auto* lower = form->findChild<DataGrid*>("DBGridEh2");
    lower->focusCell("XJS");
    // This is more than the 30 that the first sale has open, but typing does not refuse it; the
    // audit does.
    enter("35");
    EXPECT_EQ(lower->footerText("XJS"), "35.00");
    auto* upper = form->findChild<DataGrid*>("DBGridEh1");
    upper->focusCell("XJS");
    enter("35");
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "当前行的[本次核销金额]大于[未结算金额]！");
    // No cell is focused here before typing. The refusal itself must have put the cursor on the
    // amount of the first sale, or the 30 would land elsewhere.
    enter("30");
    EXPECT_EQ(upper->footerText("XJS"), "30.00") << "its only line follows";
    press(Qt::Key_F9);
    EXPECT_EQ(lastSaid(), "审核通过成功！");
}

TEST_P(OtherMoney, AnotherListOfAWriteOffBeginsAtItsTop) {
    sales({30, 40});
    for (const char* number : {"R1", "R2"})
        run->execute("insert into RKD_ZB (ID, RQ, DWBM, BMBM, YJS, WJS, SH) values (?, ?, '10002', '01', "
                     "50, 50, 'T')",
                     {number, FormDM->BusinessDate});
    auto* form = new TFormJS_HXD;
    show(form);
    press(Qt::Key_A, Qt::AltModifier);
    enter("10002");
    auto* lower = form->findChild<DataGrid*>("DBGridEh2");
    const auto marked = [&] { return lower->dataset()->current().text("DJID"); };
    lower->dataset()->setCurrentAt(1);
    ASSERT_EQ(marked(), "S2");
    // The new slip comes before the two others, so S2 moves from the second place to the third.
    // The list must hold on to the document and not to the position.
    run->execute("insert into XSD_ZB (ID, RQ, DWBM, BMBM, YJS, WJS, SH) values ('S0', '2020-01-01', '10002', "
                 "'01', 10, 10, 'T')");
    form->findChild<QPushButton*>("tbRefresh2")->click();
    EXPECT_EQ(marked(), "S2") << "an amount typed now is meant for it";
    // S2 was the last line, so the mark goes to its neighbour S1 and not back to the top, where S0
    // is.
    form->findChild<QPushButton*>("btDeleteLine2")->click();
    EXPECT_EQ(marked(), "S1");
    form->findChild<QComboBox*>("ComboBox1")->setFocus();
    // Another kind of write-off puts other documents into the lower list. The place in the old one
    // means nothing there, so the first line is marked.
    press(Qt::Key_Down);
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_EQ(marked(), "R1");
}

TEST_P(OtherMoney, APrepaidLineIsAmortisedNoFurtherThanItGoes) {
    AccountDocument rent(prepaidKind);
    rent.startNew();
    // Two lines of one account are refused in a document. An account and its own sub-account are
    // two different ones, so changing the second line to 1301 is enough.
    addLine(rent, "1301001", "300");
    addLine(rent, "1301001", "200");
    EXPECT_EQ(audit(rent), "该单中有重复的[费用(科目)编码]！");
    type(rent, rent.lines.at(1), "KMBM", "1301");
    ASSERT_EQ(audit(rent), "");
    EXPECT_EQ(number("select JSJE from FSD_JS"), 500);

    Amortisation first, second, empty;
    empty.startNew();
    empty.enter("KMBM", "5502", asker);
    EXPECT_EQ(audit(empty), "还没有填写[本次摊销金额]呢！");
    type(empty, empty.lines.at(1), "XTX", "200.01");
    EXPECT_EQ(audit(empty), "当前行的[本次摊销金额]大于[未摊销金额]！");
    EXPECT_EQ(empty.lines.count(), 2) << "nothing is dropped by a refusal";
    // Both months enter 150 of the 200 before either is audited. Only 50 are left after the first,
    // so the second is refused and its line shows the new rest.
    for (Amortisation* month : {&first, &second}) {
        month->startNew();
        month->enter("KMBM", "5502", asker);
        type(*month, month->lines.at(1), "XTX", "150");
    }
    ASSERT_EQ(audit(first), "");
    EXPECT_EQ(first.head().text("ZY"), "待摊费用摊销[待摊费用]");
    EXPECT_EQ(audit(second), "当前行的[本次摊销金额]大于[未摊销金额]！");
    EXPECT_EQ(second.lines.at(1).number("WTX"), 50) << "what is left now";
    EXPECT_EQ(number("select WTX from FSD_MX where KMBM = '1301'"), 50);
    EXPECT_EQ(amortisationsOf(rent.lines.at(1)).sum("XTX"), 150);
    EXPECT_TRUE(amortisationsOf(rent.lines.at(0)).isEmpty()) << "the sub-account is another line";

    Amortisation back;
    back.startNew();
    back.enter("KMBM", "5502", asker);
    // A negative amount takes amortisation back: 150 less 20 makes 130. Undoing the first month
    // would now return 150 of those 130, so the correction has to be undone first.
    type(back, back.lines.at(1), "XTX", "-20");
    ASSERT_EQ(audit(back), "");
    EXPECT_NE(unaudit(first), "") << "a part of it was taken back";
    ASSERT_EQ(unaudit(back), "");
    EXPECT_EQ(unaudit(rent), "该单已有其它相关摊销记录，不能取消审核！");
    ASSERT_EQ(unaudit(first), "");
    EXPECT_EQ(number("select sum(WTX) from FSD_MX"), 500);
    ASSERT_EQ(unaudit(rent), "");
    // The line in the second month still points to the rent document. As that is no longer
    // audited, there is nothing to amortise.
    EXPECT_EQ(audit(second), "当前行的单据[" + rent.number() + "]已不存在或未审核！");
}

TEST_P(OtherMoney, ARefundOfPrepaidRentIsAmortisedToo) {
    for (const char* amount : {"300", "-90"}) {
        AccountDocument rent(prepaidKind);
        rent.startNew();
        addLine(rent, "1301001", amount);
        ASSERT_EQ(audit(rent), "");
    }
    Amortisation month;
    month.startNew();
    month.enter("KMBM", "5502", asker);
    ASSERT_EQ(month.lines.count(), 2);
    // On a negative line the signs are turned round: -30 would amortise the refund, while 30 takes
    // amortisation back, and none has been booked yet. The other limit is -90, so -91 is too much.
    type(month, month.lines.at(1), "XTX", "30");
    EXPECT_EQ(audit(month), "当前行冲回的[本次摊销金额]大于[已摊销金额]！");
    type(month, month.lines.at(1), "XTX", "-91");
    EXPECT_EQ(audit(month), "当前行的[本次摊销金额]大于[未摊销金额]！");
    type(month, month.lines.at(1), "XTX", "-90");
    ASSERT_EQ(audit(month), "");
    EXPECT_EQ(number("select sum(WTX) from FSD_MX"), 300);

    ASSERT_EQ(unaudit(month), "");
    EXPECT_FALSE(month.hasUnsavedChanges());
    // The first audit used only the refund. Taken back, the document offers the 300 again beside
    // it, so that an amount can still be added.
    ASSERT_EQ(month.lines.count(), 2) << "the one that was forgotten";
    type(month, month.lines.at(0), "XTX", "100");
    // The total is 100 less 90. Of the open 300 and -90 the audit then leaves 200 and 0.
    EXPECT_EQ(month.head().number("ZJE"), 10);
    ASSERT_EQ(audit(month), "");
    EXPECT_EQ(number("select sum(WTX) from FSD_MX"), 200);
    EXPECT_EQ(number("select sum(XTX) from TXD_MX"), 10);
}

} // namespace
