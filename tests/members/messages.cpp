#include "core/ui/messages.h"
#include "core/ui/choicebox.h"
#include "core/ui/datagrid.h"
#include "masterdata/pickers/grouptree.h"
#include "members/messages/gateway.h"
#include "members/messages/messageforms.h"
#include "members/messages/notices.h"
#include "standins/net/server.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QGroupBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>

namespace {

class Messages : public testing::Test {
protected:
    Messages() {
        // Both gateway addresses lead to the same server, so a test changes the provider by
        // ProviderType alone.
        for (const char* key : {"GatewayA", "GatewayB"})
            set(key, server.url());
        set("UserId", "7");
        set("Pwd", "se&cret");
    }
    ~Messages() override { messageBoxHook = nullptr; }
    static void set(const char* key, const QString& value) { FormDM->DefaultIni.set("SMS", key, value); }
    QStringList send(int count) {
        QStringList told;
        // A single message waits only 300 ms, which keeps the tests with a silent server short.
        // Batches get ten seconds, so that a slow machine doesn't fail them.
        SmsGateway(std::chrono::milliseconds(count > 1 ? 10000 : 300))
            .send(QStringList(count, "139&1"), "你好 a+b", {},
                  [&](const QString& text, int) { told << text; });
        return told;
    }
    // The whole file since the test began, so expectations grow with each message sent.
    QString kept() { return contentOf(server.folder().filePath("sms.txt")); }

    TestRun run{Database::Engine::Sqlite};
    StandinServer server;
};

TEST_F(Messages, EachKindSendsInItsOwnBatches) {
    // 250 numbers go out as 100 + 100 + 50 for kind 0 and as 200 + 50 for kind 1, so the last
    // batch is the third or the second. The balance falls from 10000 to 9750 and then to 9500, as
    // both kinds draw on the same account.
    const std::tuple<const char*, const char*, const char*> kinds[] = {
        {"0", "恭喜你第3次成功发送50条短信！", "到目前为止,您还剩余短信9750条。"},
        {"1", "恭喜你第2次成功发送50条短信！", "到目前为止,您还剩余短信9500条。"}};
    for (const auto& [kind, last, balance] : kinds) {
        set("ProviderType", kind);
        set("UserId", "7");
        EXPECT_EQ(send(250).last(), last);
        EXPECT_EQ(SmsGateway().balance(), balance);
        set("UserId", "refuse");
        // One answer for 250 numbers: after the first refusal no further batch is tried.
        EXPECT_EQ(send(250), QStringList{"不好意思，验证失败"});
    }
    // Twice 250; the refused ones never reach the file.
    EXPECT_EQ(kept().count("139&1\t你好 a+b\n"), 500);
    EXPECT_EQ(server.requests().first().field("PASSWORD"), "se&cret");
}

TEST_F(Messages, AFailureNeverShowsThePassword) {
    for (const auto& [key, value] :
         {std::pair<const char*, QString>("UserId", "silent"), {"GatewayA", server.url("/nowhere")}}) {
        set(key, value);
        const QString refusal = refusalOf([&] { send(1); });
        EXPECT_NE(refusal, "");
        // Looks for the tail only, as it stays readable even where the ampersand has been escaped.
        EXPECT_FALSE(refusal.contains("cret")) << qPrintable(refusal);
    }
    set("GatewayA", "");
    // Without an address the message names the setting that has to be filled in.
    EXPECT_TRUE(refusalOf([&] { send(1); }).contains("[SMS] GatewayA"));
}

TEST_F(Messages, NobodyIsToldThatTheyFailedWhenOnlyTheAnswerIsMissing) {
    // The server got the request but gave no answer, so the text must leave open whether it was
    // sent; plain failure would invite sending it twice.
    messageBoxHook = [&](const QString& text, auto) {
        EXPECT_TRUE(text.startsWith("短信网关没有应答，短信可能已经发出")) << qPrintable(text);
        return QMessageBox::Ok;
    };
    set("UserId", "silent");
    for (const char* kind : {"0", "1"}) {
        set("ProviderType", kind);
        EXPECT_FALSE(attempt(nullptr, "提交数据失败！", [&] { send(1); }));
    }
}

TEST_F(Messages, NoticesGoToMobilesOfMembers) {
    set("SendWay1", "1");
    set("Content1", "[会员姓氏][会员称谓][卡号尾号] [充值金额] [充值余额] [消费金额]");
    QStringList boxes;
    messageBoxHook = [&](const QString& text, auto) {
        boxes << text;
        return QMessageBox::Yes;
    };
    run.execute("insert into BM_WLDW (BM, MC, DWLX, XB, CARD_YE) values ('3010001', '王芳', 3, '女', 562.5)");
    Dataset topUp = Dataset::ofTable("CZD_ZB");
    topUp.append().set("DWBM", "3010001");
    topUp.at(0).set("HJ", 550);
    // Only the last is accepted: the others are empty, of an unaccepted range, and one digit
    // short. None of them raises a message box.
    for (const char* mobile : {"", "17000000000", "1390000000", "13900000000"}) {
        run.execute("update BM_WLDW set SJ = ?", {mobile});
        SendTopUpNotice(nullptr, topUp.at(0));
    }
    // Surname and title come from name and sex, 0001 from the end of the member's code since no
    // card is given. The sale amount has no value in a top-up, so its placeholder stays as
    // written.
    const QString sent = "13900000000\t王女士0001 550 562.5 [消费金额]\n";
    EXPECT_EQ(kept(), sent);
    EXPECT_EQ(boxes, QStringList()) << "a till goes on without a word";
    set("SendWay1", "2");
    SendTopUpNotice(nullptr, topUp.at(0));
    EXPECT_EQ(kept(), sent + sent);
    // Way 2 shows two boxes for one notice, where way 1 showed none.
    EXPECT_EQ(boxes.size(), 2);
    set("SendWay1", "0");
    SendTopUpNotice(nullptr, topUp.at(0));
    EXPECT_EQ(kept(), sent + sent) << "from now on, not from the next start";

    set("SendWay2", "1");
    set("Content2", "[卡号尾号] [消费金额]");
    Dataset sale = Dataset::ofTable("XSD_ZB");
    // Only the member is copied; the top-up's amount must not get into the sale.
    sale.append().copyFrom(topUp.at(0), {"DWBM"});
    sale.at(0).set("ZJE", 100); // and 13 of tax
    sale.at(0).set("YJS", 113);
    // With a card number given, the ending is its 0021 and not the member's 0001. The amount is
    // 113, what was paid with tax.
    SendConsumeNotice(nullptr, sale.at(0), "88000021");
    EXPECT_EQ(kept(), sent + sent + "13900000000\t0021 113\n");
}

TEST_F(Messages, GreetingsGoToWhoeverHasHisBirthdayNow) {
    const QDate today = FormDM->BusinessDate;
    for (const int ahead : {0, 1})
        run.execute("insert into BM_WLDW (BM, MC, DWLX, LB, SR) values (?, ?, 3, '301', ?)",
                    {QString("301%1").arg(ahead), ahead ? "明天" : "今天",
                     today.addDays(ahead).toString("1980-MM-dd")});
    const std::unique_ptr<QWidget> window(bulkMessageWindow(nullptr));
    const Dataset& shown = *window->findChild<DataGrid*>("DBGridEh1")->dataset();
    static_cast<GroupTree*>(window->findChild<QTreeWidget*>("tv_lb"))->openGroup("6.*");
    EXPECT_EQ(column(shown, "MC"), "今天");
    // Nothing is clicked after the clock moves on, so the open window has to notice the new day by
    // itself. qWaitFor keeps events running until it does.
    FormDM->MainConnection->stopClock({today.addDays(1), QTime(8, 0)});
    EXPECT_TRUE(QTest::qWaitFor([&] { return column(shown, "MC") == "明天"; }));
}

TEST_F(Messages, WhoMaySendNoMoreSendsNothing) {
    run.becomeEmployee("0007", "'FZ_SendSMS'");
    const std::unique_ptr<QWidget> window(bulkMessageWindow(nullptr));
    window->setProperty("menuRight", "FZ_SendSMS"); // as openWindow does
    window->findChild<QPlainTextEdit*>("Memo1")->setPlainText("你好");
    QString said;
    messageBoxHook = [&](const QString& text, auto) {
        said = text;
        return QMessageBox::Yes;
    };
    // The first round proves that the button sends. In the second the right is gone from the
    // database while the window stays open, so it must be looked up at the click.
    for (const auto& [menus, sent] : {std::pair("'FZ_SendSMS'", true), {"'FZ_HY'", false}}) {
        run.execute("update BM_YG set QX_CD = ? where BM = '0007'", {menus});
        // Added in both rounds, so that an empty list can't be the reason why nothing is sent.
        window->findChild<QListWidget*>("tv2")->addItem("13900000000");
        const QString before = kept();
        window->findChild<QPushButton*>("btSend")->click();
        EXPECT_EQ(kept() != before, sent) << said.toStdString();
    }
}

TEST_F(Messages, WhoHasBoughtADrugIsKnownByWhatWasSold) {
    run.execute(
        "insert into BM_WLDW (BM, MC, DWLX, LB) values ('3011', '买过', 3, '301'), ('3012', '看过', 3, "
        "'301')");
    // Both documents hold the same article, but only S1 has SH set to T, so the member of S2 must
    // not be found.
    run.execute("insert into XSD_ZB (ID, DWBM, SH) values ('S1', '3011', 'T'), ('S2', '3012', 'F')");
    run.execute("insert into XSD_MX (ID, XH, YPMC) values ('S1', 1, '棉签'), ('S2', 1, '棉签')");
    const std::unique_ptr<QWidget> window(bulkMessageWindow(nullptr));
    static_cast<GroupTree*>(window->findChild<QTreeWidget*>("tv_lb"))->openGroup("3.*");
    auto* conditions = window->findChild<QGroupBox*>();
    conditions->findChild<ChoiceBox*>()->setValue("YPMC");
    conditions->findChild<QLineEdit*>()->setText("棉签");
    window->findChild<QPushButton*>("BitBtn1")->click();
    EXPECT_EQ(column(*window->findChild<DataGrid*>("DBGridEh1")->dataset(), "MC"), "买过");
}

} // namespace
