/*
 * Runs payByMobile() against small shell scripts that take the place of the payment program. The
 * request goes out as an XML file in a shared folder and the reply comes back as another one. The
 * sale hears through a callback that a request is open, paid or refused, and an open request has
 * to outlive any doubt about its end. The later tests check that a reply which comes late is
 * booked to the sale it was meant for, or at least told.
 */
#include "counter/mobilepayment.h"
#include "core/data/doubt.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QThread>
#include <QXmlStreamReader>

namespace {

class MobilePayments : public testing::Test {
protected:
    MobilePayments() {
        installStandins();
        FormDM->UserCode = "0007";
        header = headers.append();
        // The angle brackets and the ampersand would break the XML if they were written unescaped.
        header.set("ZY", "销售<出库> & 零售");
        header.set("BMBM", "0101");
    }
    QString folder() const { return FormDM->DataFolder + "/Ali_Wx_Pay/"; }
    // Answers the refusal. What the sale kept of it stands in `kept`.
    QString pay(const QString& sale, const QString& code, MobileService service = MobileService::WeChatPay) {
        header.set("ID", sale);
        kept.clear();
        return refusalOf([&] {
            payByMobile({service, header, 12.5, [&] { return std::optional(code); },
                         [this](PaymentServices::Request request) {
                             kept += QString(request == PaymentServices::Open   ? "open "
                                             : request == PaymentServices::Paid ? "paid "
                                                                                : "refused ");
                         }});
        });
    }
    void replaceProgram(const QByteArray& script) {
        // Changes to the folder first, so that the scripts can name the request and reply files
        // without a path.
        writeFile(folder() + "Ali_Wx_Pay.exe", "#!/bin/sh\ncd " + folder().toUtf8() + "\n" + script);
    }
    void storeSale(const QString& number, int requested) {
        // A sale of 20 on which nothing is paid yet. A requested kind other than 0 leaves a
        // request of 12.5 open on it; 0 means that none is.
        run.execute("insert into XSD_ZB (ID, SH, YJS, WJS, QQLX, QQJE) values (?, 'F', 20, 20, ?, ?)",
                    {number, requested, requested ? 12.5 : 0});
        run.execute("insert into XSD_JS (ID, XH, LX) values (?, 1, 6)", {number});
    }
    double stored(const char* field, const QString& number) {
        return run.value(QString("select %1 from XSD_ZB where ID = ?").arg(field), {number}).toDouble();
    }

    // Members are built in this order, so the database is there before headers is made from one of
    // its tables.
    TestRun run{Database::Engine::Sqlite};
    Dataset headers = Dataset::ofTable("XSD_ZB");
    Row header;
    QString kept;
};

TEST_F(MobilePayments, TheProgramGetsItsRequest) {
    const auto request = [&](MobileService service, const QString& file) {
        pay("2612310007010001", "1", service);
        QXmlStreamReader xml(contentOf(folder() + file));
        // Flattens the file to names and texts in their order, so one comparison covers the
        // fields, their order and, because the reader decodes them, the escaping.
        QString text;
        while (!xml.atEnd())
            if (xml.readNext() == QXmlStreamReader::StartElement)
                text += xml.name().toString() + ' ';
            else if (xml.isCharacters() && !xml.isWhitespace())
                text += xml.text().toString() + ' ';
        return text;
    };
    EXPECT_EQ(request(MobileService::Alipay, "AliPayIn.xml"),
              "AliPayIn out_trade_no 2612310007010001 auth_code 1 total_amount 12.5 subject 条码支付 "
              "body 销售<出库> & 零售 operator_id 0007 store_id 0101 ");
    EXPECT_EQ(request(MobileService::WeChatPay, "WxPayIn.xml"),
              "WxPayIn out_trade_no 2612310007010001 auth_code 1 total_fee 12.5 body 销售<出库> & 零售 ");
}

TEST_F(MobilePayments, TheSaleKeepsTheRequestUntilItsEndIsKnown) {
    // An empty code ends it before anything is sent, so no request is left open.
    EXPECT_EQ(pay("1", ""), "");
    EXPECT_EQ(kept, "") << "the cashier gave up";
    const QString unknown = "没有收到支付结果，请核对顾客是否已经付款！";
    // Just a complete reply with a clear code settles the request. The fourth one breaks off after
    // a 0 that would mean paid, and still counts as unknown.
    const std::tuple<const char*, QString, const char*> replies[] = {
        {"<o><retCode>1</retCode><retMessage>余额不足</retMessage></o>", "余额不足", "open refused "},
        {"<o><retCode>0</retCode></o>", "", "open paid "},
        {"<o><retCode></retCode></o>", unknown, "open "},
        {"<o><retCode>0</ret", unknown, "open "},
        {"", unknown, "open "},
    };
    for (const auto& [reply, refusal, states] : replies) {
        writeFile(folder() + "answer", reply);
        replaceProgram("cp answer WxPayOut.xml\n");
        EXPECT_EQ(pay("1", "2"), refusal) << reply;
        EXPECT_EQ(kept, states) << reply;
    }
    replaceProgram("exit\n");
    EXPECT_EQ(pay("1", "2"), unknown) << "no reply, and no old one in its place";
}

// Its till went down, but the program goes on: what it says then is about the sale that it was started for.
TEST_F(MobilePayments, ALateReplyCountsForItsOwnSale) {
    storeSale("1", 6);
    storeSale("2", 0);
    // The ampersand lets the program return at once while its reply comes a second later, so the
    // first call finds none.
    replaceProgram("(sleep 1; echo '<o><retCode>0</retCode></o>' >WxPayOut.xml) &\n");
    EXPECT_TRUE(pay("1", "2").contains("请核对顾客是否已经付款"));
    // Sale 2 has to wait while the request of sale 1 is open, or both would share the same files.
    EXPECT_TRUE(pay("2", "2").contains("还没有结束"));
    EXPECT_EQ(kept, "") << "nothing was asked for";
    QThread::msleep(1500);
    replaceProgram("exit\n");
    // This call first books the late reply to sale 1, where 20 - 12.5 = 7.5 remain, and then sends
    // its own request, which gets no reply.
    EXPECT_TRUE(pay("2", "2").contains("请核对顾客是否已经付款"));
    EXPECT_EQ(stored("XJS", "1"), 12.5);
    EXPECT_EQ(stored("WJS", "1"), 7.5);
    EXPECT_EQ(stored("QQJE", "1"), 0);
    EXPECT_EQ(stored("XJS", "2"), 0);
}

TEST_F(MobilePayments, MoneyThatNoSaleHasIsTold) {
    storeSale("1", 0); // the cashier said that the customer hadn't paid
    // No sale has a request open, so the number and the amount can be learnt from the request file
    // alone.
    writeFile(folder() + "WxPayIn.xml", "<i><out_trade_no>1</out_trade_no><total_fee>12.5</total_fee></i>");
    writeFile(folder() + "WxPayOut.xml", "<o><retCode>0</retCode></o>");
    EXPECT_TRUE(learnMobilePayments().contains("[1]的顾客已用[微信支付]付款12.5元"));
    EXPECT_EQ(learnMobilePayments(), "") << "once";
}

} // namespace
