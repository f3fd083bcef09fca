/*
 * Checks the medical insurance functions against a test double of the interface library. answer()
 * places the replies in the data folder, and the library's log in calls.txt shows which requests
 * went out and in what order. Reading a card fills the global insuranceCard; a sale is then
 * settled into a settlement row, and trades are confirmed or cancelled by their sequence. The
 * library stays started between calls, so the fixture resets the card and closes the interface
 * around each test.
 */
#include "exchange/insurance/insurance.h"
#include "exchange/insurance/settlementlists.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QStringConverter>

namespace {

class Insurance : public testing::Test {
protected:
    // insuranceCard is global and would otherwise carry a card over from the test before. The
    // cashier's name contains angle brackets so that requests show whether texts are escaped.
    Insurance() {
        installStandins();
        FormDM->InterfaceType = "银海";
        FormDM->DefaultCustomerCode = "40001";
        insuranceCard = {};
        header = headers.append();
        for (const auto& [field, value] : std::initializer_list<std::pair<const char*, QVariant>>{
                 {"ZHJ", 30}, {"JBRBM", "0007"}, {"JBRMC", "李<丽>"}, {"RQ", "2026-12-31 08:05:00"}})
            header.set(field, value);
    }
    // Without closing, the library would stay started and the next test's log would lack the
    // "init" it expects. The body runs before the members are destroyed, so the database in run
    // still exists here.
    ~Insurance() override { CloseInsurance(); }

    QString path(const QString& file) const { return FormDM->DataFolder + "/" + file; }
    QString calls() const { return QStringDecoder("GBK").decode(contentOf(path("calls.txt"))); }
    // Replies are written in GBK, the encoding that the requests declare, and calls() decodes the
    // log in the same way.
    void answer(const QString& file, const QString& text) {
        writeFile(path(file), QStringEncoder("GBK").encode(text));
    }

    // Members are built in the order of declaration, so the test database exists before the
    // datasets are made and outlives them.
    TestRun run{Database::Engine::Sqlite};
    Dataset headers = Dataset::ofTable("XSD_ZB"), lines = Dataset::ofTable("XSD_MX");
    Row header;
};

TEST_F(Insurance, ASaleIsSentAndItsSettlementRead) {
    // Only drug 01 gets an insurance code. Drug 02 has none and has to be sent under the general
    // code for 自费药品, drugs the customer pays for alone.
    run.execute("insert into YB_YPXX (YbCode, YbName, YdCode) values ('XA02', '奥美拉唑', '01')");
    for (const char* drug : {"01", "02"}) {
        const Row line = lines.append();
        line.set("XH", lines.count());
        line.set("YPBM", drug);
        line.set("YPMC", "A&B");
        line.set("YPGG", "20mg");
        line.set("SL", 1.5);
        line.set("DJ_HS", 10);
        line.set("HJ", 15);
    }
    InsuranceReadCard();
    Dataset settlements = Dataset::ofTable("YB_JSXX");
    const Row settlement = settlements.append();
    QString known;
    // The callback runs after the person's data is in the settlement row but before request 48
    // goes out, so the caller can save the row while nothing has been charged yet.
    InsuranceSettleSale(header, lines, settlement, [&] {
        known = settlement.text("PersonName");
        EXPECT_FALSE(calls().contains("\n48 ")) << "it is kept before anybody is asked";
    });
    EXPECT_EQ(known, "张三");
    // The two shares add up to the sale's total of 30: 21 + 9.
    EXPECT_EQ(settlement.number("GRZF"), 21);
    EXPECT_EQ(settlement.number("ZFZF"), 9);
    EXPECT_EQ(settlement.text("PersonName") + settlement.text("SettlementNumber"), "张三S1");
    EXPECT_EQ(insuranceCard.accountBalance, 479);

    // Builds the expected XML of one sale line. The drug's own code appears twice, and the insured
    // code and name come between the two groups of fields.
    auto row = [](const QString& number, const QString& drug, const QString& insured) {
        return "<row><yka105>" + number + "</yka105><ykd125>" + drug +
               "</ykd125><ykd126>A&amp;B</ykd126><yka266>" + drug + "</yka266><yka268>A&amp;B</yka268>" +
               insured +
               "<aka074>20mg</aka074><akc226>1.5</akc226><akc225>10</akc225><yka315>15</yka315>"
               "<yka097></yka097><yka098></yka098><ykd102></ykd102><yka099></yka099><yka100></yka100>"
               "<yka101></yka101><ykd106></ykd106><yka102></yka102><yke123>2026-12-31 08:05:00</yke123>"
               "<ykc141>李&lt;丽&gt;</ykc141><aae036>2026-12-31 08:05:00</aae036><aae013></aae013>"
               "<ykd007></ykd007></row>";
    };
    const QString declaration = "<?xml version=\"1.0\" encoding=\"GBK\" standalone=\"yes\" ?>";
    // The whole log is compared, so the order of the fields, the empty elements and the number of
    // calls matter too. Here the library is started once, the card is read with 03 and the sale is
    // settled with 48.
    EXPECT_EQ(calls(),
              "init\n03 " + declaration + "<input></input>\n48 " + declaration +
                  "<input><akc190></akc190><aac001>420100001</aac001><ykc173></ykc173><yka026></yka026>"
                  "<hisfyze>30</hisfyze><aka130>10</aka130><yka110></yka110><aae013></aae013>"
                  "<aae011>0007</aae011><ykc141>李&lt;丽&gt;</ykc141><aae036>2026-12-31 08:05:00</aae036>"
                  "<yab003>4201</yab003><dataset>" +
                  row("1", "01", "<yka002>XA02</yka002><yka003>奥美拉唑</yka003>") +
                  row("2", "02", "<yka002>1240000000000000000</yka002><yka003>自费药品</yka003>") +
                  "</dataset></input>\n");
}

TEST_F(Insurance, TheCardFindsItsMember) {
    InsuredMember member = InsuranceReadCard();
    // A card that no member has yet leads to the default customer, with an empty card number. Once
    // HY_CARD links 800001 to customer 3001, the same card finds both.
    EXPECT_EQ(member.code + "/" + member.cardNumber, "40001/");
    EXPECT_EQ(insuranceCard.personName, "张三");
    run.execute("insert into HY_CARD (CARD, KHBM) values ('800001', '3001')");
    member = InsuranceReadCard();
    EXPECT_EQ(member.code + "/" + member.cardNumber, "3001/800001");
}

TEST_F(Insurance, ASettlementWhoseAnswerIsLostIsFoundInTheListOfTheCentre) {
    InsuranceReadCard();
    header.set("RQ", FormDM->BusinessDate);
    header.set("QQJE", 30);
    Dataset settlements = Dataset::ofTable("YB_JSXX");
    const Row settlement = settlements.append();
    // The reply breaks off inside a tag, so the centre may have settled although the result can't
    // be read. The message therefore sends the user to check with the centre, and the sequence T1
    // has to stay in the row.
    answer("48.xml", "<output><akc190>V1</akc1");
    EXPECT_TRUE(refusalOf([&] {
                    InsuranceSettleSale(header, lines, settlement, [] {});
                }).contains("请与医保中心核对"));
    EXPECT_EQ(settlement.text("BusinessSequence"), "T1");
    header.set("ZHJ", 42); // the customer has taken one more drug
    // The total is now 42 but QQJE is still 30, and the settlement is found all the same, so a
    // changed total must not rule it out.
    EXPECT_TRUE(findSettlement(header, settlement));
    EXPECT_EQ(settlement.number("GRZF"), 21);
    // Once a stored settlement uses visit V1, the centre's entry is taken and must not be given to
    // this sale as well.
    run.execute("insert into YB_JSXX (DJLX, DJID, VisitNumber) values ('XSD', '1', 'V1')");
    EXPECT_FALSE(findSettlement(header, settlement)) << "it is another sale's";
}

TEST_F(Insurance, ADamagedReplyChangesNothing) {
    InsuranceReadCard();
    // The replies are a blank, one that lacks fields and one with a text in ykc194. The last two
    // carry another person's code, so the card may be replaced only after the whole reply has been
    // read and found good.
    for (const char* reply :
         {"", "<output><aac001>9</aac001></output>",
          "<output><aac001>9</aac001><aac003/><yac005/><akc021/><aab004/><ykc194>x</ykc194></output>"}) {
        answer("03.xml", reply[0] ? reply : " ");
        EXPECT_NE(refusalOf([] { InsuranceReadCard(); }), "") << reply;
        EXPECT_EQ(insuranceCard.personCode, "420100001");
    }
}

TEST_F(Insurance, AFailedStartIsTriedAgain) {
    answer("refusal.txt", "网络不通");
    // The second round shows that a failed start isn't remembered as a success: it tries again and
    // reports the same reason.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(refusalOf([] { InsuranceReadCard(); }), "医保接口初始化失败!网络不通");
    QFile::remove(path("refusal.txt"));
    InsuranceReadCard();
    // The library is running by now, so the same refusal hits the request and not the start. That
    // leaves three starts in the log: two failed and one good.
    answer("refusal.txt", "余额不足");
    EXPECT_EQ(refusalOf([] { InsuranceReadCard(); }), "业务方法调用失败!余额不足");
    EXPECT_EQ(calls().count("init"), 3);
}

TEST_F(Insurance, WithoutItsPartsItSaysWhatIsMissing) {
    FormDM->InterfaceType = "无";
    EXPECT_EQ(refusalOf([] { InsuranceReadCard(); }), "请在[系统维护-帐套选项-其它]中设置[医保接口类型]！");
    // Cancelling without an interface has to return quietly, since an exception here would fail
    // the test.
    InsuranceCancelTrade("B1");
    FormDM->InterfaceType = "银海";
    writeFile(path("yhinterface.ini"), "[readcard]\nls_yab003_cb=42010000\n"); // no blank: no code
    EXPECT_EQ(refusalOf([] { InsuranceReadCard(); }), "读取医保分中心失败!");
    // Installing again brings back the ini file, so the missing library is the sole cause of the
    // next refusal.
    installStandins();
    QFile::remove(path("yinhai.hb.interface.so"));
    EXPECT_EQ(refusalOf([] { InsuranceReadCard(); }), "打开医保接口失败！");
    // None of these attempts may have reached the library.
    EXPECT_EQ(calls(), "");
}

TEST_F(Insurance, TradesAreTakenBackAndCleared) {
    Dataset settlements = Dataset::ofTable("YB_JSXX");
    const Row settlement = settlements.append();
    settlement.set("VisitNumber", "V1");
    settlement.set("PersonCode", "P1");
    settlement.set("SettlementNumber", "S1");
    // Taking a settlement back is a trade of its own: visit, person and settlement number come
    // from the stored row, the cashier from the sale. The returned trade carries the sequence that
    // confirming and cancelling need.
    const InsuranceTrade trade = InsuranceCancelSettlement(settlement, header);
    InsuranceConfirmTrade(trade);
    InsuranceCancelTrade(trade.sequence);
    EXPECT_TRUE(calls().contains("<input><akc190>V1</akc190><yab003>4201</yab003><aka130>31</aka130>"
                                 "<aac001>P1</aac001><yka103>S1</yka103><aae011>0007</aae011>"));
    EXPECT_TRUE(calls().endsWith("\nconfirm B1 C1\ncancel B1\n"));

    EXPECT_TRUE(GetUncertainTrades().isEmpty());
    // The second entry has an empty settlement number and still has to be listed, because its
    // sequence is enough to cancel it.
    answer("uncertain.xml",
           "<o><r><yke014>B7</yke014><yke015>S7</yke015></r><r><yke014>B8</yke014><yke015/></r></o>");
    const QList<UncertainTrade> trades = GetUncertainTrades();
    ASSERT_EQ(trades.size(), 2);
    EXPECT_EQ(trades[0].sequence + trades[0].settlementNumber + trades[1].sequence, "B7S7B8");
}

} // namespace
