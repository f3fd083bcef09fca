#include "counter/checkout.h"
#include "counter/heldsales.h"
#include "sales/salepayment.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

struct Checkout : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', '中心仓', 'M1', '', 100, 100, 100, 1)");
        run->execute(
            "insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30001', '张三', 3, 50, 50)");
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        sale.emplace();
        sale->options.atCounter = true;
        sale->startNew();
    }
    // Sells a packet of swabs for 2.00 that is paid like this; answers the refusal.
    QString sell(
        PaidBy::Kind kind, double amount, const std::function<void()>& meanwhile = [] {}) {
        posted = false;
        return refusalOf([&] {
            posted = checkOut(*sale, asker, [&] {
                meanwhile();
                SalePayment payment(*sale);
                const Row line = payment.lines.find({{"LX", int(kind)}});
                line.set("SK", amount);
                payment.amountChanged(line);
                payment.finish();
                return true;
            });
        });
    }
    // As another workstation sees it.
    QString stored(const QString& sql) { return run->set.connect()->value(sql, {sale->number()}).toString(); }

    std::optional<Sale> sale;
    bool posted = false;
};
INSTANTIATE_ON_BOTH(Checkout);

TEST_P(Checkout, ASaleIsStoredBeforeItIsPaidFor) {
    sale->enterScan("6903", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 5,
                   [&] {
                       EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "F");
                       EXPECT_EQ(stored("select YPBM from XSD_MX where ID = ?"), "M1");
                   }),
              "");
    EXPECT_TRUE(posted);
    EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "T");
    EXPECT_EQ(stored("select JSJE from XSD_JS where ID = ?").toDouble(), 2);
}

TEST_P(Checkout, WhatIsPaidStaysWithASaleThatCannotBePosted) {
    sale->enterScan("6903", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 2, [&] { run->execute("update KC_KCDTB set KYSL = 0 where YPBM = 'M1'"); }),
              "落单后，当前行药品的可用库存数量(0)将为负数！");
    EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "F");
    EXPECT_EQ(stored("select SK from XSD_ZB where ID = ?").toDouble(), 2);
    EXPECT_EQ(heldSales({}).count(), 1);

    run->execute("update KC_KCDTB set KYSL = 1 where YPBM = 'M1'");
    Sale again;
    again.options.atCounter = true;
    again.open(sale->number());
    EXPECT_TRUE(checkOut(again, asker, [] { return true; }));
}

TEST_P(Checkout, MembersPayWithACardThatIsTheirs) {
    ASSERT_TRUE(sale->enterPartner("30001", false, asker));
    sale->enterScan("6903", asker);
    run->execute("insert into HY_CARD (CARD, KHBM, STATE) values ('C1', '30001', '挂失')");
    EXPECT_EQ(sell(PaidBy::StoredValue, 2), "该会员卡号已挂失！");
    run->execute("update HY_CARD set STATE = '在用'");
    EXPECT_EQ(sell(PaidBy::StoredValue, 2), "");
    EXPECT_TRUE(posted);
    EXPECT_EQ(stored("select CARD_YE from BM_WLDW where BM = '30001' and ? <> ''").toDouble(), 48);
}

TEST_P(Checkout, ABuyerAtTwoTillsGetsWhatOneMayHave) {
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM = 'M1'");
    const auto takeTwo = [&](Sale& at) {
        at.head().set("SFZH", "110101199001011237");
        at.enterScan("6903", asker);
        at.enterScan("+2", asker);
    };
    Sale other;
    other.options.atCounter = true;
    other.startNew();
    takeTwo(other);
    takeTwo(*sale);
    const auto buyThere = [&] { return refusalOf([&] { checkOut(other, asker, [] { return true; }); }); };
    EXPECT_FALSE(checkOut(*sale, asker, [&] {
        EXPECT_TRUE(buyThere().contains("实际购买4"));
        return false;
    }));
    EXPECT_EQ(buyThere(), "") << "he didn't pay here";
    EXPECT_TRUE(sell(PaidBy::Cash, 4).contains("实际购买4"));
}

TEST_P(Checkout, ADebtIsAgreedTo) {
    sale->enterScan("6903", asker);
    asker.yes = false;
    EXPECT_EQ(sell(PaidBy::Cash, 0.5), "");
    EXPECT_FALSE(posted);
    EXPECT_EQ(asker.questions, QStringList{"有欠款，您确信要落单吗？"});
    asker.yes = true;
    EXPECT_EQ(sell(PaidBy::Cash, 0.5), "");
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = ?", {sale->head().text("DWBM")}).toDouble(),
              1.5);
}

} // namespace
