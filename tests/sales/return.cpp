/*
 * Checks sales returns end to end against a test database: a sale is entered and audited, a return
 * copies it or is scanned freely, its lines and refund are edited, and auditing it must either
 * post or answer with an exact refusal text. The fixture supplies one customer with a prepaid
 * balance, one batch in stock and a default way of settlement. Amounts, points, balances and stock
 * are compared as figures, so the expected numbers depend on the prices of the seeded drugs: code
 * 6901 costs 12, 6902 costs 9 and 6903 costs 2. Tests about corrected sales save the return first,
 * then reopen the sale underneath it.
 */
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

namespace {

struct Returns : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip raised in the base SetUp only returns from that function, so without this check
        // the inserts below would still run.
        if (IsSkipped())
            return;
        run->execute("insert into BM_WLDW (BM, MC, JP, DWLX, SYZK, SYJG, CARD_YE, YUSYE) values "
                     "('30001', '张三', 'ZS', 3, 100, '零售价', 50, 50)");
        // The stock amount fits the unit cost, 10 × 8.5 = 85. That cost differs on purpose from
        // the drug's own purchase price of 8, so a test can tell which of the two was used.
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', 'A1', 'B1', 10, 10, 85, 8.5, 730, ?)",
            {FormDM->BusinessDate.addDays(300)});
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    // Gives the customer's six figures as one string in the order of the select. After a purchase
    // of 24 with 20 taken from the balance it reads "24 24 30 30 4 0": turnover, points, both
    // balances, then what he owes and what is owed to him.
    static QString figures() {
        return linesOf(*FormDM->MainConnection,
                       "select LJXF, LJJF, CARD_YE, YUSYE, YINSYE, YINFYE from BM_WLDW where BM = '30001'");
    }
    // Somebody begins a return, and then the sale is corrected.
    void saveReturn(SalesReturn& back, Sale& sale) {
        // The fatal assertions need a function that returns void, hence the two documents come in
        // by reference. A failure here ends only this helper, and the calling test goes on. The
        // sale must be audited before it is copied, and at the end it is open for changes while
        // the saved return still refers to it.
        ASSERT_EQ(audit(sale), "");
        back.startNew();
        back.copySale(sale.number());
        back.save(SaveMode::Button);
        ASSERT_EQ(unaudit(sale), "");
    }
};
INSTANTIATE_ON_BOTH(Returns);

// A gift line follows the number of doses like any other: one piece times 3 doses gives 3.
TEST_P(Returns, EachDoseHasItsGifts) {
    SalesReturn back;
    back.startNew();
    back.enterScan("6903", asker);
    type(back, back.lines.at(0), "ZP", "T");
    back.enter("FS", "3", asker);
    EXPECT_EQ(back.lines.at(0).number("SL"), 3);
}

TEST_P(Returns, APieceThatWasGivenAwayMakesTheNextOneNoGift) {
    SalesReturn back;
    back.options.mergesRepeated = true;
    back.startNew();
    back.enterScan("6903", asker);
    type(back, back.lines.at(0), "ZP", "T");
    for (int piece = 0; piece < 2; ++piece)
        back.enterScan("6903", asker);
    // The second and third scan merge with each other but not with the gift, which leaves one gift
    // line and one line of 2 pieces at 2 each, so 4 is due.
    ASSERT_EQ(back.lines.count(), 2);
    EXPECT_EQ(back.head().number("YJS"), 4);
}

// Follows one sale of 2 × 12 = 24 there and back. 20 is paid from the stored balance and 4 stays
// owed, which makes the rules for refunding by another way, in part or not at all all come into
// play.
TEST_P(Returns, ASaleComesBackAsItWentOut) {
    run->execute("update BM_YP set JF_FLAG = 'T' where BM = 'A1'");
    const QString before = figures();
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enterScan("+2", asker);
    sale.head().set("JSFSBM", run->value("select BM from BM_JSFS where LX = 2").toString());
    sale.fieldChanged("JSFSBM");
    sale.head().set("SK", 20);
    sale.fieldChanged("SK");
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('0007', '王芳', '01')");
    sale.enter("JBRBM", "0007", asker);
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(figures(), "24 24 30 30 4 0");

    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    EXPECT_EQ(back.head().number("YJS"), 24);
    // The cost comes from the batch that was sold, so the stock amount can return to exactly 85
    // further down.
    EXPECT_EQ(back.lines.at(0).number("CBJJ"), 8.5);
    EXPECT_EQ(back.head().text("JBRBM"), "0007") << "whose commission it was";
    back.head().set("JSFSBM", sale.head().text("JSFSBM"));
    back.fieldChanged("JSFSBM");
    back.head().set("XJS", 25);
    back.fieldChanged("XJS");
    // 25 is more than the 24 that is due back.
    EXPECT_EQ(audit(back), "[本次现付]不能大于[应付]！");
    back.enter("JSFSBM", FormDM->DefaultSettlementCode, asker);
    back.enter("XJS", "20", asker);
    // Money that came from the stored balance may not leave as cash, so changing the way of
    // settlement to the default one is refused even though the amount of 20 is right.
    EXPECT_EQ(audit(back), "用储值卡、代金券或积分支付的20元不能退成现金！");
    back.enter("JSFSBM", sale.head().text("JSFSBM"), asker);
    back.enter("XJS", "0", asker);
    EXPECT_EQ(audit(back), "用储值卡、代金券或积分支付的20元应按原方式退还，不能欠款！")
        << "4 were never paid";
    type(back, back.lines.at(0), "JE", "23");
    EXPECT_EQ(back.head().number("YJS"), 23) << "less was agreed on";
    type(back, back.lines.at(0), "XS", "1");
    // The typed amount of 23 for 2 pieces has become a price of 11.5, and a change of quantity
    // keeps that price.
    EXPECT_EQ(back.head().number("YJS"), 11.5);
    type(back, back.lines.at(0), "XS", "2");
    type(back, back.lines.at(0), "DJ", "13");
    back.enter("XJS", "22", asker);
    // The limit is what the sale charged for the line: 2 × 13 = 26 exceeds 24. Less than that may
    // be agreed on, more may not.
    EXPECT_EQ(audit(back), "[阿莫西林胶囊]的退货金额(26)大于销售金额(24)！");
    type(back, back.lines.at(0), "DJ", "12");
    back.head().set("XJS", 20);
    back.fieldChanged("XJS");
    ASSERT_EQ(audit(back), "");
    // The return is worth 24 and only 20 is refunded, so 4 becomes owed to the customer. It isn't
    // set off against the 4 that he still owes from the sale.
    EXPECT_EQ(figures(), "0 0 50 50 4 4") << "what was owed and what is owed back stand side by side";
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 10);
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 85);

    // The return has to be undone before the sale it was copied from. Afterwards each figure must
    // be what it was before the sale.
    ASSERT_EQ(unaudit(back), "");
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_EQ(figures(), before);
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 85);
}

TEST_P(Returns, WhatWasAgreedOnBeforeStaysWhenASaleIsCopied) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    SalesReturn back;
    back.startNew();
    back.enterScan("6903", asker);
    type(back, back.lines.at(0), "DJ_HS", "0.5");
    back.copySale(sale.number());
    // The scanned line keeps its typed 0.5 beside the copied 12. Copying must not price lines anew
    // that are already there when no customer's terms have to be dropped.
    EXPECT_EQ(back.head().number("YJS"), 12.5);
}

// Both rounds bring the line of 6903 from 2 down to 1, once by the customer's 50 percent and once
// by the wholesale price. The copied sale names no customer, so these terms must go.
TEST_P(Returns, TermsOfWhoeverWasNamedBeforeEndWithTheCopy) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
    run->execute("update BM_YP set DZ_FLAG = 'T', PFJ = 1");
    run->execute("update BM_WLDW set SYZK = 50 where BM = '30001'");
    FormDM->SalesPriceField = "YJ";
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    for (const auto& [former, type] : {std::pair("30001", "零售"), {"20001", "批发"}}) {
        SalesReturn back;
        back.startNew();
        back.enterPartner(former, false, asker);
        back.enter("LX", type, asker);
        back.enterScan("6903", asker);
        EXPECT_EQ(back.head().number("YJS"), 1);
        back.copySale(sale.number());
        back.enterScan("6902", asker);
        // The first line is back at its full 2, the copied one brings 12, and what is scanned
        // afterwards costs its full 9.
        EXPECT_EQ(back.head().number("YJS"), 2 + 12 + 9) << former;
        EXPECT_EQ(back.head().text("LX"), "零售");
    }
}

TEST_P(Returns, PointsThatWereSpentAreAskedFor) {
    run->execute("update BM_YP set JF_FLAG = 'T' where BM = 'A1'");
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enter("JSFSBM", FormDM->DefaultSettlementCode, asker);
    sale.enter("SK", "12", asker);
    ASSERT_EQ(audit(sale), "");
    for (const int spent : {0, 7}) {
        // The sale brought 12 points. With none spent 12 are left, which just covers taking them
        // back; with 7 spent only 5 are left, and 5 − 12 = −7.
        run->execute("update BM_WLDW set SYJF = LJJF - ? where BM = '30001'", {spent});
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        // Answering no turns each question into a stop, so the result of post shows whether
        // something was asked.
        asker.yes = false;
        back.post(Posting::Audit, asker);
        EXPECT_TRUE(asker.questions.last().contains(spent ? "[剩余积分]不足" : "还有12元没有退还"));
        back.enter("XJS", "12", asker);
        asker.questions.clear();
        EXPECT_EQ(back.post(Posting::Audit, asker), spent == 0);
        EXPECT_EQ(asker.questions.join(""),
                  spent ? "[张三]的[剩余积分]不足，扣回12分后为-7分，您确信要退货吗？" : "");
        // Only the round without spent points gets audited. It must be undone here, or the next
        // round would find the sale already returned.
        if (back.isAudited())
            ASSERT_EQ(unaudit(back), "");
    }

    FormDM->PointsPerCashUnit = 10;
    // Rewrites the payment of the audited sale as 11 in money and 1 paid with 10 points, the sum
    // of 12 staying the same.
    run->execute("update XSD_JS set JSJE = 11 where ID = ?", {sale.number()});
    run->execute(
        "insert into XSD_JS (ID, XH, BM, MC, LX, JSJE, DXJF) select ?, 2, BM, MC, LX, 1, 10 from BM_JSFS "
        "where LX = 8",
        {sale.number()});
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    asker.questions.clear();
    back.check(SaveMode::BeforeAudit);
    EXPECT_TRUE(back.askAboutStock(asker));
    // The last round left the customer 5 points. The 10 that he paid with come back to him in the
    // same return, and 5 + 10 covers the 12 to be taken off, so nothing needs asking.
    EXPECT_EQ(asker.questions.join(""), "");

    // A rate of 0 switches payment with points off. The refund must still carry the 10 points of
    // the sale and may not be worked out from today's rate.
    FormDM->PointsPerCashUnit = 0;
    back.proposeRefund();
    back.check(SaveMode::BeforeAudit);
    EXPECT_EQ(back.head().number("DXJF"), 10) << "they go back, though they pay for nothing any more";
}

TEST_P(Returns, ABatchThatWasNeverHereGetsAShelf) {
    SalesReturn back;
    back.options.atCounter = true;
    back.options.mergesRepeated = true;
    back.startNew();
    back.enterScan("6901", asker);
    back.enterScan("6901", asker);
    ASSERT_EQ(back.lines.count(), 1);
    const Row line = back.lines.at(0);
    // Scanning for a return doesn't pick a batch, though B1 is in stock: which one came back has
    // to be read off the pack.
    EXPECT_EQ(audit(back), "当前行的[生产批号]还没有填写呢！");
    type(back, line, "YXQZ", FormDM->BusinessDate.addDays(100).toString(Qt::ISODate));
    type(back, line, "SCPH", "NEW");
    ASSERT_EQ(audit(back), "");
    // Auditing creates the stock row for the new batch with both pieces, and the day of business
    // becomes its date of receipt. No earlier batch lends its cost of 8.5.
    EXPECT_EQ(stock("A1", "NEW").number("KYSL"), 2);
    EXPECT_EQ(stock("A1", "NEW").number("CBJJ"), 8) << "the drug's purchase price";
    EXPECT_EQ(stock("A1", "NEW").date("RKRQ"), FormDM->BusinessDate);
}

TEST_P(Returns, WhatIsScannedComesOutOfTheCopiedSale) {
    Sale sale;
    sale.startNew();
    // Makes two lines of the same drug, one of 3 pieces and one of a single piece. Only the first
    // gets the price of 3.
    for (const char* text : {"6901", "+3", "6901"})
        sale.enterScan(text, asker);
    type(sale, sale.lines.at(0), "DJ", "3"); // not what it costs today
    ASSERT_EQ(audit(sale), "");
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    // The second line stays on the return, so exactly the 3 pieces of the removed one are free to
    // be scanned again.
    back.removeLine(back.lines.at(0));
    for (const double pieces : {1, 2, 3}) {
        back.enterScan("6901", asker);
        const RowView line = back.lines.current();
        EXPECT_EQ(line.number("SL"), pieces);
        EXPECT_EQ(line.number("DJ"), 3);
        // The reference to the sale is what limits quantity and price later, so a scanned piece
        // must get it back along with the old price.
        EXPECT_EQ(line.value("LYID"), sale.number());
    }
    back.enterScan("6901", asker);
    EXPECT_TRUE(back.lines.current().isEmpty("LYID")) << "the sale had no more";
}

TEST_P(Returns, EachPackIsKnownByItsCode) {
    FormDM->DrugCodeServerAddr = "127.255.255.254"; // where nobody answers, not even a stand-in
    // The drug is recognised by the first seven digits of the code on the pack, and the rest tells
    // one pack from another.
    run->execute("update BM_YP set ID = '8123456', JG_FLAG = 'T' where BM = 'A1'");
    SalesReturn back;
    back.options.atCounter = true;
    back.options.mergesRepeated = true;
    back.startNew();
    back.enterScan("81234560000000000001", asker);
    back.enterScan("81234560000000000002", asker);
    EXPECT_EQ(refusalOf([&] { back.enterScan("81234560000000000002", asker); }),
              "该电子监管码重复(已扫过)！");
    ASSERT_EQ(back.lines.count(), 1);
    EXPECT_EQ(back.lines.at(0).number("XS"), 2);
    EXPECT_EQ(back.codes.count(), 2);
    // Code rows belong to their line through its UID, even where two scans were merged into one
    // line.
    EXPECT_EQ(back.codes.at(1).text("UID"), back.lines.at(0).text("UID"));
    type(back, back.lines.at(0), "SCPH", "B9");
    EXPECT_EQ(back.codes.at(1).text("SCPH"), "B9") << "by it the pack is found when it is sold again";
    type(back, back.lines.at(0), "XS", "1");
    // Lowering the quantity doesn't drop a code by itself, as nobody can tell which pack is meant.
    // Two codes against a quantity of 1 are refused at the audit.
    EXPECT_TRUE(audit(back).contains("多于数量(1)")) << "the other one stays with the customer";
}

TEST_P(Returns, NoMoreIsPaidBackThanWasPaid) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+2", asker);
    sale.enter("TJE", "4", asker);
    ASSERT_EQ(audit(sale), "");

    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    // 24 less the write-down of 4. For one of the two pieces half of it applies, 12 − 2 = 10.
    EXPECT_EQ(back.head().number("YJS"), 20);
    type(back, back.lines.at(0), "XS", "1");
    EXPECT_EQ(back.head().number("YJS"), 10);
    back.enter("TJE", "1", asker);
    type(back, back.lines.at(0), "XS", "2");
    // Once a write-down is typed it is no longer shared out by quantity: 24 − 1 = 23. The audit
    // then compares it with the 4 that the sale was reduced by.
    EXPECT_EQ(back.head().number("YJS"), 23) << "a typed write-down stays";
    EXPECT_TRUE(audit(back).contains("调减了4元")) << "only 20 were paid";

    back.startNew();
    back.enterScan("6903", asker);
    back.copySale(sale.number());
    back.removeLine(back.lines.at(1));
    // Only the 6903 for 2 is left. A write-down that outlived its copied line would make this
    // less.
    EXPECT_EQ(back.head().number("YJS"), 2) << "what was written down stays with its sale";
}

TEST_P(Returns, MoneyGoesBackFromTheAccountThatItsWayHasNow) {
    FormDM->DefaultSettlementCode = "02";
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enter("SK", "12", asker);
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(sale.settlement.at(0).text("KMBM"), "1002");
    // Moves the way of settlement to another account after the sale was posted. The refund must
    // take name and account from the table as it is now, and only the amount of 12 from the sale.
    run->execute("update BM_JSFS set KM2BM = '1002001', KMBM = '1002001', MC = '工行' where BM = '02'");
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    back.proposeRefund();
    const RowView money = std::as_const(back.settlement).at(0);
    EXPECT_EQ(money.text("MC") + money.text("KMBM") + " " + money.text("JSJE"), "工行1002001 12");
}

TEST_P(Returns, CentsThatWereRoundedOffStayOff) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    // 12 − 0.02 = 11.98. The reduction belongs to the return, not to the sale, so neither opening
    // the slip nor undoing its audit may work it out again. The second round covers a slip that
    // was audited before.
    back.enter("TJE", "0.02", asker);
    back.save(SaveMode::Button);
    for (const char* time : {"first", "corrected"}) {
        back.open(back.number());
        ASSERT_EQ(audit(back), "") << time;
        EXPECT_EQ(back.head().number("YJS"), 11.98) << time;
        ASSERT_EQ(unaudit(back), "");
    }
}

TEST_P(Returns, PayBackNoMoreThanTheirCorrectedSaleHasCost) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+3", asker);
    type(sale, sale.lines.at(0), "JE", "20");
    SalesReturn back;
    saveReturn(back, sale);
    type(sale, sale.lines.at(0), "JE", "10");
    ASSERT_EQ(audit(sale), "");
    back.open(back.number());
    // The saved return still holds the 20 from before the correction, and the audit measures it
    // against the sale as it stands now.
    EXPECT_EQ(audit(back), "[阿莫西林胶囊]的退货金额(20)大于销售金额(10)！");
    // Typing the same quantity again is enough to fetch the amount anew from the corrected sale.
    type(back, back.lines.at(0), "XS", "3");
    EXPECT_EQ(audit(back), "");
}

TEST_P(Returns, APartOfASaleIsTakenBackByWhomeverIsAtTheTill) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("6904", asker);
    ASSERT_EQ(audit(sale), "");
    // From here on another employee is at work. Taking a copied line off the return must not be
    // refused to him.
    run->becomeEmployee("0042", {}, "'XTD1','XTD2','XTD6'", "'01'");
    SalesReturn back;
    back.options.atCounter = true;
    back.startNew();
    back.copySale(sale.number());
    back.removeLine(back.lines.at(0));
    EXPECT_EQ(back.lines.count(), 1);
}

TEST_P(Returns, AnotherBatchHasDatesOfItsOwn) {
    SalesReturn back;
    back.startNew();
    back.enterScan("6901", asker);
    // The order matters: B1 is in stock and fills in its expiry date, and the unknown B7 must then
    // clear it, or the date of one batch would be kept for another.
    for (const char* batch : {"B1", "B7"}) {
        type(back, back.lines.at(0), "SCPH", batch);
        EXPECT_EQ(back.lines.at(0).isEmpty("YXQZ"), QString(batch) == "B7");
    }
}

TEST_P(Returns, WhatAnotherOneHasBoughtIsHis) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所甲', 2), ('20002', '诊所乙', 2)");
    Sale sale;
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    sale.enterScan("6901", asker);
    sale.enter("TJE", "2", asker);
    SalesReturn back;
    saveReturn(back, sale);
    // The corrected sale now belongs to another customer and has no write-down any more, so it
    // costs 12 and not 10.
    sale.enterPartner("20002", false, asker);
    sale.enter("TJE", "0", asker);
    ASSERT_EQ(audit(sale), "");

    back.open(back.number());
    EXPECT_TRUE(audit(back).contains("诊所乙"));
    EXPECT_TRUE(back.enterPartner("20002", false, asker));
    EXPECT_EQ(audit(back), "");
    // The saved return had taken over the write-down of 2. Accepting the new customer also brings
    // the amounts up to date with the sale.
    EXPECT_EQ(back.head().number("YJS"), 12) << "all that he paid";
    EXPECT_EQ(run->value("select sum(YINFYE) from BM_WLDW where BM = '20001'").toDouble(), 0);
}

TEST_P(Returns, ASaleThatWasCorrectedIsCopiedAnew) {
    // With one price for all drugs the amounts can't give the change away; the audit has to notice
    // that the line holds another drug.
    run->execute("update BM_YP set LSJ = 12");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values ('01', '0101', 'M1', '', 9, 9)");
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("6903", asker);
    SalesReturn back;
    saveReturn(back, sale);
    sale.removeLine(sale.lines.at(0));
    ASSERT_EQ(audit(sale), "");
    EXPECT_TRUE(audit(back).contains("已有改动")) << "its first line is another drug now";
}

TEST_P(Returns, WhatASavedSlipWasCopiedFromStays) {
    run->execute("update BM_YP set YXQX = 0");
    SalesOrder order;
    Sale sale;
    SalesReturn back;
    order.startNew();
    order.enterScan("6901", asker);
    ASSERT_EQ(audit(order), "");
    sale.startNew();
    sale.copyLines("XDD", order.number(), asker);
    sale.save(SaveMode::Button);
    // True if the refusals name the number of the copy and the document can still be audited
    // afterwards. It returns a value, so it can't use the fatal assertions and leaves the check to
    // its caller.
    const auto isKept = [&](Document& document, const Document& copy) {
        const QString refusal = unaudit(document) + refusalOf([&] { document.remove(); });
        return refusal.contains(copy.number()) && audit(document).isEmpty();
    };
    EXPECT_TRUE(isKept(order, sale));
    ASSERT_EQ(audit(sale), "");
    back.startNew();
    back.copySale(sale.number());
    back.save(SaveMode::Button);
    EXPECT_TRUE(isKept(sale, back));
    EXPECT_EQ(audit(back), "");
}

TEST_P(Returns, APartTakesItsShareOfAllThatTheSaleHad) {
    run->execute("update BM_YP set JF_FLAG = 'T' where BM = 'A1'");
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enterScan("+5", asker);
    // Builds a discount line by hand: no pieces, marked as a gift, with an amount of −10. These
    // fields are written directly, so the totals have to be recalculated before the write-down is
    // entered.
    const Row moneyOff = sale.appendCopy(sale.lines.at(0));
    for (const char* none : {"XS", "SL", "JS", "SS", "SE"})
        moneyOff.set(none, 0);
    moneyOff.set("ZP", "T");
    moneyOff.set("JE", -10);
    moneyOff.set("HJ", -10);
    sale.recalculateTotals();
    sale.enter("TJE", "5", asker);
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().number("YJS"), 5 * 12 - 10 - 5);
    run->execute("update XSD_ZB set BCJF = 100"); // a day of double points

    SalesReturn first, second;
    first.startNew();
    first.copySale(sale.number());
    type(first, first.lines.at(0), "XS", "1");
    // One piece of five takes a fifth of everything: 12, −10 / 5 and −5 / 5, which is 9.
    EXPECT_EQ(first.head().number("YJS"), 12 - 2 - 1);
    run->execute("update BM_YP set LSJ = 99");
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYZK, SYJG) values ('30002', '李四', 3, 50, '零售价')");
    // A change of customer would also apply his half price and today's price of 99. The refusal
    // must leave the amount at 9.
    EXPECT_TRUE(refusalOf([&] { first.enterPartner("30002", false, asker); }).contains("不能更换"))
        << "her points go back, too";
    EXPECT_EQ(first.head().number("YJS"), 12 - 2 - 1);
    first.save(SaveMode::Button);
    first.open(first.number());
    ASSERT_EQ(audit(first), "");
    // A fifth of the 100 points that the sale has now, not the 9 that the amount alone would
    // bring.
    EXPECT_EQ(first.head().number("BCJF"), 20);

    second.startNew();
    second.copySale(sale.number());
    // The audited first return has used up one piece, so copying the sale again offers the
    // remaining 4 and what is left of the 45.
    EXPECT_EQ(second.lines.at(0).number("XS"), 4);
    EXPECT_EQ(second.head().number("YJS"), 45 - 9);
    second.removeLine(second.lines.at(1));
    EXPECT_EQ(second.head().number("YJS"), 45 - 9) << "money off can't be left out";
    second.removeLine(second.lines.at(0));
    EXPECT_EQ(second.head().number("YJS"), 0) << "money off goes with its drug";
}

TEST_P(Returns, GoodsBesidesASalePaidWithPointsTakeBackAllOfTheirs) {
    FormDM->PointsPerCashUnit = 10;
    run->execute("update BM_YP set JF_FLAG = 'T'");
    run->execute("update BM_WLDW set LJJF = 500, SYJF = 500 where BM = '30001'");
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    SalePayment payment(sale);
    payment.payWithPoints();
    payment.finish();
    ASSERT_EQ(audit(sale), "");
    // A sale paid wholly with points brings no new ones, so the points taken back below can only
    // come from the additional goods.
    ASSERT_EQ(sale.head().number("BCJF"), 0);

    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    back.enterScan("6902", asker); // for 9
    back.proposeRefund();
    back.checkSettlement();
    // The 12 was paid with 12 × 10 = 120 points, which go back in full. The 9 points for the extra
    // goods are counted in full too, and aren't scaled down because the rest was paid with points.
    EXPECT_EQ(back.head().number("DXJF"), 120);
    EXPECT_EQ(back.head().number("BCJF"), 9);
}

TEST_P(Returns, EachDrugTakesBackThePointsThatItBrought) {
    run->execute("update BM_YP set JF_FLAG = 'T', JFGZ = case BM when 'M1' then '2-100' else '' end");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values ('01', '0101', 'M1', '', 9, 9)");
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enterScan("6903", asker);
    ASSERT_EQ(audit(sale), "");
    // 12 for A1 by its price and 100 for M1 by its own rule.
    EXPECT_EQ(sale.head().number("BCJF"), 112);
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    back.removeLine(back.lines.at(0));
    // Copying the same sale again brings back just the line that was removed. Once nothing of it
    // is missing, the next attempt is refused.
    back.copySale(sale.number());
    EXPECT_EQ(back.head().number("YJS"), sale.head().number("YJS")) << "it was taken off by mistake";
    EXPECT_EQ(refusalOf([&] { back.copySale(sale.number()); }), "该销售出库单已引用！");
    // The line that was brought back need not be the first, so it is looked up by its drug.
    back.removeLine(back.lines.find({{"YPBM", "A1"}}));
    ASSERT_EQ(audit(back), "");
    // Sharing the 112 points by money would give 112 × 2 / 14 = 16. Each line has to take back
    // what it brought itself.
    EXPECT_EQ(back.head().number("BCJF"), 100);
}

// Else its turnover stays too high, and that of the shop becomes too low.
TEST_P(Returns, GoodsComeBackToTheSectionThatSoldThem) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '诊室', '01', '科室')");
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('0007', '王芳', '0101')");
    Sale sale;
    sale.startNew();
    sale.enter("BMBM", "0101", asker);
    sale.enter("JBRBM", "0007", asker);
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    for (const bool atCounter : {false, true}) {
        SalesReturn back;
        back.options.atCounter = atCounter;
        back.startNew();
        back.copySale(sale.number());
        EXPECT_EQ(back.head().text("BMMC"), "诊室");
        EXPECT_EQ(back.head().text("JBRMC"), "王芳");
        // This 0101 is the storehouse of the stock row from the fixture. The section inserted
        // above has the same code in another table.
        EXPECT_EQ(back.lines.at(0).text("CKBM"), "0101") << "the storehouse of both";
        back.startNew();
        EXPECT_EQ(back.head().text("BMBM"), "01") << "the next goods are somebody else's";
    }
}

// Amounts that no part divides evenly: a cent, or a point's hundredth, is neither kept nor given away.
TEST_P(Returns, PartsAddUpToWhatWasPaid) {
    run->execute("update BM_YP set JF_FLAG = 'T' where BM = 'A1'");
    // Three pieces in three ways of splitting, because the rounding falls on another part each
    // time.
    for (const QStringList& parts : {QStringList{"1", "1", "1"}, {"2", "1"}, {"1", "2"}}) {
        Sale sale;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        sale.enterScan("+3", asker);
        // One cent less than 3 × 12, so the payment is 35.99 − 10 − 5 = 20.99. Rounding a third of
        // it three times would give 3 × 7.00 = 21.00.
        sale.lines.at(0).set("JE", 35.99);
        sale.lines.at(0).set("HJ", 35.99);
        const Row moneyOff = sale.appendCopy(sale.lines.at(0));
        for (const char* none : {"XS", "SL", "JS", "SS", "SE"})
            moneyOff.set(none, 0);
        moneyOff.set("ZP", "T");
        moneyOff.set("JE", -10);
        moneyOff.set("HJ", -10);
        sale.recalculateTotals();
        sale.enter("TJE", "5", asker);
        ASSERT_EQ(audit(sale), "");
        run->execute("update XSD_ZB set BCJF = 20 where ID = ?", {sale.number()});
        double paidBack = 0, points = 0;
        for (const QString& part : parts) {
            SalesReturn back;
            back.startNew();
            back.copySale(sale.number());
            type(back, back.lines.at(0), "XS", part);
            // Each part has to be audited before the next one copies the sale, since the last part
            // takes what the others have left over.
            ASSERT_EQ(audit(back), "");
            paidBack += back.head().number("YJS");
            points += back.head().number("BCJF");
        }
        // Rounds away the binary noise of adding doubles, so that the exact comparison tests the
        // cents and not the addition.
        EXPECT_EQ(snapped(paidBack), 20.99) << parts.join("+").toStdString();
        EXPECT_EQ(snapped(points), 20) << parts.join("+").toStdString();
    }
}

} // namespace
