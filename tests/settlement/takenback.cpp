// An unaudit takes back what is stored, and nothing that others have built on or counted since.
#include "members/value/documents.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "settlement/paymentdocument.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Compared as a whole: the refusal for a document whose stored state has moved on since it was
// opened.
const QString changed = "该单已被其他用户修改，请重新打开！";

// The tests share one reckoning: 40 of N1 at 3 each make a sale of 120, so returning 10 is worth
// 30 and returning 30 is worth 90.
struct TakenBack : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip inside the base's SetUp() returns only from there. Without this check the
        // statements below would still run for a skipped test.
        if (IsSkipped())
            return;
        FormDM->DefaultSettlementCode = "01";
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '仁和诊所', 2), "
                     "('20002', '青禾诊所', 2), ('30001', '张三', 3)");
    }
    // What isn't covered by `paid` stays owed by 20001. ASSERT_EQ returns only from this helper,
    // so after a failed audit the calling test still goes on.
    void sell(Sale& sale, const QString& paid = "0") {
        sale.startNew();
        sale.enterPartner("20001", false, asker);
        sale.enter("JSFSBM", "01", asker);
        sale.enterDrug("N1", DrugEntry::Picked, asker);
        type(sale, sale.lines.at(0), "XS", "40");
        sale.enter("SK", paid, asker);
        ASSERT_EQ(audit(sale), "");
    }
    // Leaves the payment neither saved nor audited, because one test needs it stored but open. The
    // sum is entered before allocate(), which spreads it over what is owed.
    void receive(PaymentDocument& payment, const QString& money) {
        payment.startNew();
        payment.enterPartner("20001", false, asker);
        payment.enter("JSFSBM", "01", asker);
        payment.enter("ZJE", money, asker);
        payment.allocate();
    }
    // What both clinics owe.
    QString owed() {
        // Each case yields null for all other partners, which sum() passes over. The cast to int
        // drops the decimals, so that the text reads "120 0" on either database.
        return run
            ->value("select cast(cast(sum(case BM when '20001' then YINSYE end) as int) as text) || ' ' || "
                    "cast(cast(sum(case BM when '20002' then YINSYE end) as int) as text) from BM_WLDW")
            .toString();
    }
};
INSTANTIATE_ON_BOTH(TakenBack);

TEST_P(TakenBack, WhatWasSettledForAWhileCountsNoMore) {
    Sale sale, shown;
    sell(sale);
    PaymentDocument payment(receiptKind);
    receive(payment, "50");
    ASSERT_EQ(audit(payment), "");
    // Opened while 50 of the 120 are settled, so this copy holds 70 as unsettled. It is kept
    // through the payment's unaudit, and its own audit must nevertheless post the full 120 again.
    shown.open(sale.number());
    EXPECT_EQ(shown.head().number("WJS"), 70);
    EXPECT_EQ(unaudit(shown), "该单已有其它相关结算记录，不能取消审核！");
    ASSERT_EQ(unaudit(payment), "");
    ASSERT_EQ(unaudit(shown), "");
    EXPECT_EQ(owed(), "0 0");
    ASSERT_EQ(audit(shown), "");
    EXPECT_EQ(owed(), "120 0");
}

TEST_P(TakenBack, AnotherCustomersDocumentIsntThisOnes) {
    Sale sale, other;
    sell(sale);
    PaymentDocument payment(receiptKind);
    receive(payment, "120");
    payment.save(SaveMode::Button);

    // A second copy of the same sale moves the debt to 20002, while `sale` and the saved payment
    // still know it as one of 20001. Both must then be refused without touching either balance.
    other.open(sale.number());
    ASSERT_EQ(unaudit(other), "");
    other.enterPartner("20002", false, asker);
    ASSERT_EQ(audit(other), "");
    EXPECT_EQ(owed(), "0 120");
    EXPECT_EQ(unaudit(sale), changed);
    EXPECT_TRUE(audit(payment).contains("不属于"));
    EXPECT_EQ(owed(), "0 120");
}

TEST_P(TakenBack, ReturnedGoodsArePaidBackAsTheyWerePaidByNow) {
    run->execute("update BM_WLDW set DWLX = 3, CARD_YE = 50, YUSYE = 50 where BM = '20001'");
    // The card is found by its LX, not by a fixed code. With 30 taken from it and 90 paid later by
    // "01", the 120 are settled in two ways.
    const QString card = run->value("select BM from BM_JSFS where LX = 2").toString();
    Sale sale;
    sell(sale, "0");
    ASSERT_EQ(unaudit(sale), "");
    sale.enter("JSFSBM", card, asker);
    sale.enter("SK", "30", asker);
    ASSERT_EQ(audit(sale), "");
    PaymentDocument payment(receiptKind);
    receive(payment, "90");
    ASSERT_EQ(audit(payment), "");

    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    // The proposal must follow both the sale's own settlement and the later payment: 30 to the
    // card and 90 to "01".
    back.proposeRefund();
    ASSERT_EQ(back.settlement.count(), 2);
    EXPECT_EQ(back.settlement.find({{"BM", card}}).number("JSJE"), 30);
    EXPECT_EQ(back.settlement.find({{"BM", "01"}}).number("JSJE"), 90);

    ASSERT_EQ(unaudit(payment), "") << "while the return is open";
    // With the payment taken back only the 30 from the card are still paid. Refunding 120 must
    // therefore fail for the other 90, although the return was begun when all was paid.
    back.enter("JSFSBM", card, asker);
    back.enter("XJS", "120", asker);
    EXPECT_TRUE(audit(back).contains("还有90元未收款"));
}

TEST_P(TakenBack, EachSaleIsPaidBackAsFarAsItWasPaid) {
    Sale paid, open;
    sell(paid, "120");
    sell(open);
    // Returns `quantity` of every line of the given sales, refunds `now` in cash and gives the
    // refusal, or "" when audited. A refused return uses up nothing, so the 10 and the 30 of each
    // sale still fit into the 40 sold.
    const auto bringBack = [this](const QList<Sale*>& sales, const char* quantity, const QString& now) {
        SalesReturn back;
        back.startNew();
        for (const Sale* sale : sales)
            back.copySale(sale->number());
        for (int i = 0; i < back.lines.count(); ++i)
            type(back, back.lines.at(i), "XS", quantity);
        back.enter("JSFSBM", "01", asker);
        back.enter("XJS", now, asker);
        return audit(back);
    };
    // Ten of each sale are worth 60, but only the 30 from the paid one may be refunded. One more
    // is refused, though the paid sale received 120 in all.
    EXPECT_TRUE(bringBack({&paid, &open}, "10", "31").contains("还有30元未收款"));
    EXPECT_EQ(bringBack({&paid, &open}, "10", "30"), "");
    EXPECT_TRUE(bringBack({&open}, "30", "1").contains("还有90元未收款"));
    EXPECT_EQ(bringBack({&paid}, "30", "90"), "");
}

TEST_P(TakenBack, AReturnOfTwoSalesTakesEachOnesOwnWriteDown) {
    Sale written, whole;
    sell(written);
    ASSERT_EQ(unaudit(written), "");
    written.enter("TJE", "8", asker);
    ASSERT_EQ(audit(written), "");
    sell(whole);
    // Written down by 8, the first sale is worth 112, so 20 of its 40 bring 56; 20 of the other
    // bring 60, together 116. The second round returns the last 20 of the first sale, again for
    // 56.
    for (const auto& [sales, due] : {std::pair(QList{&written, &whole}, 116), {QList{&written}, 56}}) {
        SalesReturn back;
        back.startNew();
        for (const Sale* sale : sales)
            back.copySale(sale->number());
        for (int i = 0; i < back.lines.count(); ++i)
            type(back, back.lines.at(i), "XS", "20");
        EXPECT_EQ(audit(back), "");
        EXPECT_EQ(back.head().number("YJS"), due);
    }
}

TEST_P(TakenBack, WhatWasForgivenIsntPaidBack) {
    Sale sale;
    sell(sale);
    // Gives the amount due for the return, which stays audited, so each call leaves less of the
    // sale for the next. EXPECT_EQ is used because ASSERT_EQ can't stand in a function that
    // returns a value.
    const auto bringBack = [&](const char* quantity) {
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        type(back, back.lines.at(0), "XS", quantity);
        EXPECT_EQ(audit(back), "");
        return back.head().number("YJS");
    };
    EXPECT_EQ(bringBack("10"), 30);
    PaymentDocument payment(receiptKind);
    payment.startNew();
    payment.enterPartner("20001", false, asker);
    payment.enter("JSFSBM", "01", asker);
    payment.enter("ZJE", "111", asker);
    payment.enter("TJE", "9", asker);
    payment.allocate();
    ASSERT_EQ(audit(payment), "");
    // After 10 went back for 30, the sale is worth 90, less the 9 forgiven 81. Ten of the
    // remaining 30 bring 27 and the last 20 bring 54; all three returns add up to the 111
    // received.
    EXPECT_EQ(bringBack("10"), 27) << "a third of what was left of it";
    EXPECT_EQ(bringBack("20"), 54);

    sale.open(sale.number());
    sale.enter("PJHM", "07654321", asker);
    sale.save(SaveMode::Button);
    EXPECT_EQ(run->value("select PJHM from XSD_ZB"), "07654321") << "an invoice is written when all is paid";
}

TEST_P(TakenBack, ASpentTopUpStays) {
    TopUp topUp;
    topUp.startNew();
    topUp.enter("DWBM", "30001", asker);
    topUp.enter("LXBM", topUp.types.at(0).text("BM"), asker);
    topUp.head().set("JE", 50);
    topUp.head().set("HJ", 50);
    ASSERT_EQ(audit(topUp), "");
    // Written straight into the partner's row, as if 30 of the 50 had been spent. Taking back 50
    // would then leave the card at -20.
    run->execute("update BM_WLDW set CARD_XF = 30, CARD_YE = 20 where BM = '30001'");
    EXPECT_TRUE(unaudit(topUp).contains("余额只有20"));
    run->execute("update BM_WLDW set CARD_XF = 0, CARD_YE = 50 where BM = '30001'");
    PaymentDocument repayment(receiptKind);
    repayment.startNew();
    repayment.enterPartner("30001", false, asker);
    repayment.enter("BJ", "T", asker);
    repayment.enter("ZJE", "-20", asker);
    EXPECT_TRUE(audit(repayment).contains("储值卡余额除外：0.00")) << "the card would still pay";
    EXPECT_EQ(unaudit(topUp), "");
}

TEST_P(TakenBack, MoneyThatWasHandedOverStaysAsItWas) {
    Sale sale;
    sell(sale, "120");
    // Marks the only sale in the table as belonging to a shift that was handed over. Unauditing
    // stays possible, but neither removal nor another amount or settlement method is; the same 120
    // by "01" is accepted again.
    run->execute("update XSD_ZB set ID_JBD = 'J1'");
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_TRUE(refusalOf([&] { sale.remove(); }).contains("已交班"));
    sale.enter("SK", "100", asker);
    EXPECT_TRUE(audit(sale).contains("已交班"));
    sale.enter("JSFSBM", "02", asker);
    sale.enter("SK", "120", asker);
    EXPECT_TRUE(audit(sale).contains("已交班"));
    sale.enter("JSFSBM", "01", asker);
    sale.enter("SK", "120", asker);
    EXPECT_EQ(audit(sale), "");
}

} // namespace
