#include "counter/mobilepayment.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QXmlStreamReader>

namespace {

// A sale of 20.00 of which 7.50 are paid in cash.
struct Sale {
    explicit Sale(const QString& number) {
        header = headers.append();
        header.set("ID", number);
        header.set("YJS", 20);
        header.set("ZY", "销售<出库> & 零售");
        header.set("BMBM", "0101");
        for (const int kind : {0, 5, 6})
            settlement.append().set("LX", kind);
        settlement.at(0).set("SK", 7.5);
    }
    double paid(MobileService service) { return settlement.find({{"LX", int(service)}}).number("SK"); }
    bool pay(MobileService service, const QString& code) {
        return payByMobile(service, header, settlement,
                           {.askCode = [code] { return std::optional(code); }, .save = [this] { ++saved; }});
    }

    Dataset headers = Dataset::ofTable("XSD_ZB"), settlement = Dataset::ofTable("XSD_JS");
    Row header;
    int saved = 0;
};

class MobilePayment : public testing::Test {
protected:
    MobilePayment() {
        installStandins();
        FormDM->UserCode = "0007";
    }
    QString folder() const { return FormDM->DataFolder + "/Ali_Wx_Pay/"; }
    // What the payment program was asked for: it never answers the code "1".
    QString request(MobileService service, const QString& file) {
        Sale sale("2612310007010001");
        EXPECT_NE(refusalOf([&] { sale.pay(service, "1"); }), "");
        QXmlStreamReader xml(contentOf(folder() + file));
        QString text;
        while (!xml.atEnd())
            if (xml.readNext() == QXmlStreamReader::StartElement)
                text += xml.name().toString() + ' ';
            else if (xml.isCharacters() && !xml.isWhitespace())
                text += xml.text().toString() + ' ';
        return text;
    }
    TestRun run{Database::Engine::Sqlite};
};

TEST_F(MobilePayment, WhatIsOpenIsAskedFor) {
    EXPECT_EQ(request(MobileService::Alipay, "AliPayIn.xml"),
              "AliPayIn out_trade_no 2612310007010001 auth_code 1 total_amount 12.5 subject 条码支付 "
              "body 销售<出库> & 零售 operator_id 0007 store_id 0101 ");
    EXPECT_EQ(request(MobileService::WeChatPay, "WxPayIn.xml"),
              "WxPayIn out_trade_no 2612310007010001 auth_code 1 total_fee 12.5 body 销售<出库> & 零售 ");
}

TEST_F(MobilePayment, MoneyIsStoredWithItsLineAtOnce) {
    Sale sale("1");
    EXPECT_FALSE(sale.pay(MobileService::Alipay, "")); // the cashier gave up
    EXPECT_EQ(refusalOf([&] { sale.pay(MobileService::Alipay, "0"); }), "余额不足");
    EXPECT_EQ(sale.paid(MobileService::Alipay), 0);
    EXPECT_EQ(sale.saved, 1);

    EXPECT_TRUE(sale.pay(MobileService::WeChatPay, "28763443825664394"));
    EXPECT_EQ(sale.paid(MobileService::WeChatPay), 12.5);
    EXPECT_EQ(sale.saved, 3);
    EXPECT_EQ(refusalOf([&] { sale.pay(MobileService::WeChatPay, "2"); }), "已支付成功，不能重复支付！");
    EXPECT_NE(refusalOf([&] { sale.pay(MobileService::Alipay, "2"); }), ""); // nothing is open any more
    EXPECT_EQ(recoverMobilePayments(sale.header, sale.settlement, [] { FAIL(); }), "");
}

TEST_F(MobilePayment, AnOldReplyAnswersForNoOtherSale) {
    writeFile(folder() + "AliPayOut.xml", "<AliPayOut><retCode>0</retCode></AliPayOut>");
    Sale sale("1");
    EXPECT_EQ(refusalOf([&] { sale.pay(MobileService::Alipay, "1"); }),
              "支付失败,请安装.net Framework4.0及以上版本");
    EXPECT_EQ(sale.paid(MobileService::Alipay), 0);
}

TEST_F(MobilePayment, MoneyTakenWhileTheTillWentDownIsFound) {
    // Paid, but the till goes down before it is stored; another customer pays before anybody looks.
    Sale lost("1");
    int saves = 0;
    EXPECT_THROW(payByMobile(MobileService::Alipay, lost.header, lost.settlement,
                             {.askCode = [] { return std::optional<QString>("2"); },
                              .save =
                                  [&] {
                                      if (++saves == 2)
                                          throw Failure("");
                                  }}),
                 Failure);
    EXPECT_NE(refusalOf([&] { Sale("2").pay(MobileService::Alipay, "1"); }), ""); // ends without a reply
    EXPECT_TRUE(Sale("3").pay(MobileService::Alipay, "2"));

    Sale opened("1");
    opened.settlement.remove(opened.settlement.at(1)); // the line wasn't stored either
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(recoverMobilePayments(opened.header, opened.settlement, [&] { ++opened.saved; }), "");
        EXPECT_EQ(opened.paid(MobileService::Alipay), 12.5);
        EXPECT_EQ(opened.saved, 1);
    }

    Sale unanswered("2");
    EXPECT_EQ(recoverMobilePayments(unanswered.header, unanswered.settlement, [] { FAIL(); }),
              "本单发起过[支付宝支付]12.5元，但没有收到支付结果，请核对顾客是否已经付款！");
}

} // namespace
