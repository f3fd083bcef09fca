#include "core/data/doubt.h"
#include "core/net/bridge.h"
#include "core/net/http.h"
#include "core/rules/context.h"
#include "standins/net/server.h"
#include "tests/support/refusal.h"
#include "tests/support/standins.h"

#include <gtest/gtest.h>

#include <QJsonDocument>
#include <QTcpServer>
#include <QTcpSocket>
#include <QThread>

namespace {

using namespace std::chrono_literals;

struct Http : testing::Test {
    // The reply is captured by copy, so it outlives the call and is given each time the path is
    // asked for.
    void answer(const QByteArray& path, const StandinReply& reply) {
        server.answer(path, [reply](const StandinRequest&) { return reply; });
    }
    QNetworkRequest request(const QString& path) const { return QNetworkRequest(server.url(path)); }
    StandinServer server;
};

TEST_F(Http, AnswersOrFails) {
    server.answer("/echo", [](const StandinRequest& asked) {
        return StandinReply{asked.method + '|' + asked.query + '|' + asked.body};
    });
    // Redirections are followed with the query of the new address. One that leads back to itself
    // must end in a failure and not go on for ever.
    answer("/moved", {.status = 302, .location = "/echo?there"});
    answer("/circle", {.status = 302, .location = "/circle"});
    answer("/error", {.status = 500});
    EXPECT_EQ(httpGet(request("/echo?b=c")), "GET|b=c|");
    EXPECT_EQ(httpGet(request("/moved")), "GET|there|");
    EXPECT_THROW(httpGet(request("/circle")), Failure);
    QNetworkRequest post = request("/echo");
    post.setHeader(QNetworkRequest::ContentTypeHeader, "text/plain");
    // Six bytes, 100,000 times, which is far more than one packet holds.
    const QByteArray inManyPackets = QByteArray("药品").repeated(100'000);
    // Compared outside EXPECT_EQ, which would print all 600,000 bytes on a failure.
    EXPECT_TRUE(httpPost(post, inManyPackets) == "POST||" + inManyPackets);
    // The escapes are GBK bytes and must arrive unchanged. A plus sign stands for a space and %2B
    // for a plus sign.
    httpPost(post, "id=1&text=%D2%A9+a%2Bb");
    EXPECT_EQ(server.requests().last().field("text"), "\xD2\xA9 a+b");

    // Messages are shown to users, so the query with its password must not appear in them, though
    // the status must.
    const QString error = refusalOf([&] { httpGet(request("/error?PASSWORD=secret")); });
    EXPECT_TRUE(error.contains("500") && !error.contains("secret")) << error.toStdString();
    EXPECT_THROW(httpGet(QNetworkRequest(QUrl("http://127.0.0.1:1/"))), Failure);
}

// The dripping answer would be whole after some seconds, if each byte began the wait anew.
TEST_F(Http, SilenceAndDrippingEndWithTheTimeOut) {
    // One server stays silent and the other sends a byte now and then. For both, the 300 ms count
    // from the request to the whole answer.
    for (const auto pace : {StandinReply::Never, StandinReply::ByteByByte}) {
        answer("/", {.pace = pace});
        EXPECT_EQ(refusalOf([&] { httpGet(request("/"), 300ms); }), "服务器[127.0.0.1]没有应答！");
    }
}

// An order must not arrive twice because the line broke before the answer.
TEST_F(Http, WhatGetsNoAnswerIsSentOnce) {
    answer("/", {.pace = StandinReply::HangUp});
    // LostAnswer tells the caller that the order may have arrived all the same, so repeating it
    // has to be a decision.
    EXPECT_THROW(httpPost(request("/"), "order"), LostAnswer);
    EXPECT_THROW(httpGet(request("/?text=message")), Failure);
    // One request for each of the two calls, so neither was sent again on its own.
    EXPECT_EQ(server.requests().size(), 2);
}

TEST_F(Http, AnswersMayComeInChunks) {
    // A bare socket, so the test decides the exact chunks.
    QTcpServer listener;
    ASSERT_TRUE(listener.listen(QHostAddress::LocalHost));
    // The client needs its own thread because both sides wait for each other: this one for the
    // connection, that one for the answer.
    std::unique_ptr<QThread> thread(QThread::create([port = listener.serverPort()] {
        EXPECT_EQ(httpGet(QNetworkRequest(QString("http://127.0.0.1:%1").arg(port))), "medicine");
    }));
    thread->start();
    ASSERT_TRUE(listener.waitForNewConnection(10000));
    QTcpSocket* socket = listener.nextPendingConnection();
    ASSERT_TRUE(socket->waitForReadyRead(10000));
    // Two chunks of four bytes make "medicine". The second carries an extension after the
    // semicolon, which must be ignored, and the chunk of size zero ends the answer.
    socket->write(
        "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nmedi\r\n4;x\r\ncine\r\n0\r\n\r\n");
    socket->waitForBytesWritten(10000);
    // The connection stays open here, so the client has to stop at the last chunk and not wait for
    // the end of the stream.
    thread->wait(); // without a hang-up
}

struct Bridge : testing::Test {
    const QHostAddress address = StandinServer::addressOfThisProcess();
    QTemporaryDir folder;
    TFormDM context{folder.path()};
    // Optional, so that a test can shut the service down in the middle.
    std::optional<StandinServer> server{std::in_place, address, StandinService::ports()};
    // The caller provides the columns, and BridgeGetUpstreamBills fills them from the fields of
    // the reply.
    Dataset bills{{{"RQ", FieldType::Text, 15, {}, {}},
                   {"LX", FieldType::Text, 15, {}, {}},
                   {"ID", FieldType::Text, 30, {}, {}},
                   {"InoutId", FieldType::Text, 30, {}, {}},
                   {"EntName", FieldType::Text, 50, {}, {}},
                   {"EntId", FieldType::Text, 50, {}, {}}}};

    void SetUp() override {
        context.DrugCodeServerAddr = address.toString();
        context.DrugCodeInterfaceType = "2";
    }
    void reply(const QByteArray& body) {
        server->answer("/webService/Download", [body](const StandinRequest&) { return StandinReply{body}; });
    }
};

TEST_F(Bridge, TheAddressComesFromTheSetting) {
    const std::pair<const char*, const char*> cases[] = {
        {"无", ""},
        {"localhost(本机)", "http://localhost:9118/webService"},
        {"127.0.0.1(本机)", "http://127.0.0.1:9118/webService"},
        {"HTTP://Shop", "HTTP://Shop:9118/webService"},
    };
    for (const auto& [host, url] : cases)
        EXPECT_EQ(BridgeBaseUrl(host), url) << host;
    EXPECT_EQ(BridgeBaseUrl(), "http://" + address.toString() + ":9118/webService");
    context.DrugCodeServerAddr = "无";
    EXPECT_EQ(BridgeBaseUrl(), "");
    EXPECT_FALSE(BridgeGetBatchInfo("8", "PurchaseWareHouseIn")) << "nobody is asked";
}

TEST_F(Bridge, TellsTheBatchOfACode) {
    // Two forms of the same reply. The code may be a number or a text, and the message an object
    // or a text that contains one. Dates come with hyphens, with slashes and a time, or as eight
    // digits.
    for (const char* answer : {R"({"code":0,"message":{"scph":"B1","scrq":"2026-05-17","yxqz":"20280516"}})",
                               R"({"code":"0","message":"{\"scph\":\"B1\",\"scrq\":\"2026/05/17 00:00:00\",)"
                               R"(\"yxqz\":\"2028-05-16\"}"})"}) {
        reply(answer);
        const std::optional<BridgeBatch> batch =
            BridgeGetBatchInfo("81234567890123456789", "SalesWareHouseOut");
        ASSERT_TRUE(batch);
        EXPECT_EQ(batch->batch, "B1");
        EXPECT_EQ(batch->produced, QDate(2026, 5, 17));
        EXPECT_EQ(batch->expires, QDate(2028, 5, 16));
    }
    EXPECT_EQ(server->requests().last().method, "POST");
    // The whole request is compared, so a field added or dropped by mistake is noticed.
    EXPECT_EQ(server->requests().last().json(), QJsonObject({{"action", "Get_YPXX"},
                                                             {"SoftType", "2"},
                                                             {"drugCode", "81234567890123456789"},
                                                             {"dataType", "SalesWareHouseOut"}}));
}

TEST_F(Bridge, RefusalsAndSilenceAreToldApart) {
    const auto ask = [] { BridgeGetBatchInfo("8", "PurchaseWareHouseIn"); };
    // A refusal by the service is passed on in its own words.
    reply(R"({"code":3,"message":"没有该码"})");
    EXPECT_EQ(refusalOf(ask), "没有该码");
    reply("<html>");
    EXPECT_TRUE(refusalOf(ask).contains("无法识别"));
    // With the server gone there is no reply at all, and the message speaks of the network
    // instead.
    server.reset();
    EXPECT_EQ(refusalOf(ask), "网络不通或<<中国药品电子监管网数据交换平台>>未启动！");
}

TEST_F(Bridge, ListsUpstreamBillsAndTheirCodes) {
    // The number of the bill comes as 77 without quotes and has to be stored as text.
    reply(R"({"code":0,"message":[{"billType":"201","billId":77,"storeInOutDate":"2026-05-17",)"
          R"("entStoreInoutId":"CK1","entSendName":"某公司","refEntId":"E9"}]})");
    BridgeGetUpstreamBills(QDate(2026, 5, 1), QDate(2026, 5, 31), "E9", bills);
    ASSERT_EQ(bills.count(), 1);
    EXPECT_EQ(bills.at(0).text("ID"), "77");
    EXPECT_EQ(bills.at(0).text("EntName"), "某公司");

    reply(R"({"code":0,"message":[{"code":"8123","prodName":"阿莫西林"}]})");
    const QJsonArray codes = BridgeGetBillCodes("201", "77", "E9");
    ASSERT_EQ(codes.size(), 1);
    EXPECT_EQ(codes[0]["prodName"].toString(), "阿莫西林");
}

TEST_F(Bridge, TheStandInLeadsFromABillToItsCodesAndTheirBatch) {
    const QDate today = QDate::currentDate();
    // No bill of E9 may remain: after both calls there is just the one found for E10001.
    BridgeGetUpstreamBills(today.addDays(-7), today, "E9", bills);
    BridgeGetUpstreamBills(today.addDays(-7), today.addDays(1), "E10001", bills);
    ASSERT_EQ(bills.count(), 1);
    const RowView bill = bills.at(0);
    // The values of the bill found before are handed on, so this fails if a column was filled from
    // the wrong field.
    const QJsonArray codes = BridgeGetBillCodes(bill.text("LX"), bill.text("ID"), bill.text("EntId"));
    const QString code = codes[0]["code"].toString();
    EXPECT_TRUE(IsSupervisionCode(code));
    const BridgeBatch batch = BridgeGetBatchInfo(code, "PurchaseWareHouseIn").value();
    EXPECT_EQ(batch.batch, codes[0]["produceBatchNo"].toString());
    EXPECT_GT(batch.expires, today);
    EXPECT_EQ(refusalOf([] { BridgeGetBatchInfo("8", "PurchaseWareHouseIn"); }), "没有该监管码的信息！");
}

TEST_F(Bridge, TheStandInKeepsUploadsUntilItIsToldToRefuse) {
    EXPECT_TRUE(UploadAccepted(BridgeUpload(BridgeBaseUrl(), {{"bill", "1"}}).code));
    writeFile(server->folder().filePath("refusal.txt"), "证书过期\n");
    const BridgeReply refused = BridgeUpload(BridgeBaseUrl(), {{"bill", "2"}});
    EXPECT_FALSE(UploadAccepted(refused.code));
    EXPECT_EQ(refused.message, "证书过期");
    // Only the accepted upload was kept.
    EXPECT_EQ(contentOf(server->folder().filePath("bridge.txt")), "{\"bill\":\"1\"}\n");
}

} // namespace
