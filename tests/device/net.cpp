#include "core/net/bridge.h"
#include "core/net/http.h"
#include "core/rules/context.h"
#include "tests/support/refusal.h"
#include "tests/support/timing.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QJsonDocument>
#include <QSemaphore>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QThread>

#include <atomic>

namespace {

using namespace std::chrono_literals;

// Answers each request by what the test says, in a thread of its own since callers wait.
class Server {
public:
    using Answer = std::function<QByteArray(const QByteArray& request)>;

    Server(const QHostAddress& address, quint16 port, Answer answer)
        : thread_(QThread::create([=, this] {
              QTcpServer server;
              if (server.listen(address, port))
                  port_ = server.serverPort();
              started_.release();
              while (!stopped_) {
                  if (!server.waitForNewConnection(20))
                      continue;
                  const std::unique_ptr<QTcpSocket> socket(server.nextPendingConnection());
                  QByteArray request;
                  while (!isWhole(request) && socket->waitForReadyRead(1000))
                      request += socket->readAll();
                  const QByteArray reply = answer(request);
                  for (const char byte : reply) {
                      socket->write(&byte, 1);
                      if (reply.startsWith("slowly"))
                          QThread::msleep(50);
                      if (stopped_)
                          return;
                  }
                  while (reply.isEmpty() && !stopped_)
                      QThread::msleep(10);
                  socket->disconnectFromHost();
                  if (socket->state() != QAbstractSocket::UnconnectedState)
                      socket->waitForDisconnected(1000);
              }
          })) {
        thread_->start();
        started_.acquire();
        EXPECT_NE(port_, 0);
    }
    ~Server() {
        stopped_ = true;
        thread_->wait();
    }
    QNetworkRequest request(const QString& path) const {
        return QNetworkRequest(QUrl(QString("http://127.0.0.1:%1%2").arg(port_).arg(path)));
    }

private:
    static bool isWhole(const QByteArray& request) {
        const qsizetype body = request.indexOf("\r\n\r\n") + 4;
        static const QRegularExpression length("Content-Length: (\\d+)",
                                               QRegularExpression::CaseInsensitiveOption);
        return body > 3 && request.size() - body >= length.match(request).captured(1).toInt();
    }

    std::atomic<bool> stopped_ = false;
    QSemaphore started_;
    quint16 port_ = 0;
    std::unique_ptr<QThread> thread_;
};

// The server hangs up after each answer and says so, or a redirected client would ask on a dying line.
QByteArray answerWith(const QByteArray& status, const QByteArray& body = {}) {
    return "HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: " +
           QByteArray::number(body.size()) + "\r\n\r\n" + body;
}

QByteArray ok(const QByteArray& body) {
    return answerWith("200 OK", body);
}

TEST(Http, AnswersOrFailsInTime) {
    const Server server(QHostAddress::LocalHost, 0, [](const QByteArray& request) -> QByteArray {
        if (request.startsWith("GET /drops"))
            return "slowly, but never done, one byte after the other, as a broken line does";
        if (request.startsWith("GET /moved"))
            return answerWith("302 Found\r\nLocation: /there");
        if (request.startsWith("GET /circle"))
            return answerWith("302 Found\r\nLocation: /circle");
        if (request.startsWith("GET /error"))
            return answerWith("500 Error");
        return ok(request.left(request.indexOf(" HTTP")) + '|' +
                  request.mid(request.indexOf("\r\n\r\n") + 4));
    });
    EXPECT_EQ(httpGet(server.request("/a?b=c")), "GET /a?b=c|");
    EXPECT_EQ(httpGet(server.request("/moved")), "GET /there|");
    EXPECT_THROW(httpGet(server.request("/circle")), Failure);
    QNetworkRequest post = server.request("/a");
    post.setHeader(QNetworkRequest::ContentTypeHeader, "text/plain");
    EXPECT_EQ(httpPost(post, "药品"), "POST /a|药品");

    const QString error = refusalOf([&] { httpGet(server.request("/error?PASSWORD=secret")); });
    EXPECT_TRUE(error.contains("500") && !error.contains("secret")) << error.toStdString();
    EXPECT_THROW(httpGet(QNetworkRequest(QUrl("http://127.0.0.1:1/"))), Failure);
    EXPECT_LT(fastest([&] { EXPECT_THROW(httpGet(server.request("/drops"), 300ms), Failure); }), 1000);
}

TEST(Http, SilenceEndsWithTheTimeOut) {
    const Server server(QHostAddress::LocalHost, 0, [](const QByteArray&) { return QByteArray(); });
    EXPECT_LT(fastest([&] { EXPECT_THROW(httpGet(server.request("/"), 300ms), Failure); }), 1000);
}

struct Bridge : testing::Test {
    // The port is fixed; an address of its own keeps parallel runs apart.
    const QHostAddress address{0x7F000000u | (quint32(QCoreApplication::applicationPid()) & 0xFFFFFF)};
    QTemporaryDir folder;
    TFormDM context{folder.path()};
    QByteArray requests, reply;
    std::unique_ptr<Server> server;

    void SetUp() override {
        context.DrugCodeServerAddr = address.toString();
        context.DrugCodeInterfaceType = "2";
        server = std::make_unique<Server>(address, 9118, [this](const QByteArray& request) {
            requests = request;
            return ok(reply);
        });
    }
    QJsonObject sent() const {
        return QJsonDocument::fromJson(requests.mid(requests.indexOf("\r\n\r\n") + 4)).object();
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
    for (const char* answer : {R"({"code":0,"message":{"scph":"B1","scrq":"2026-05-17","yxqz":"20280516"}})",
                               R"({"code":"0","message":"{\"scph\":\"B1\",\"scrq\":\"2026/05/17 00:00:00\",)"
                               R"(\"yxqz\":\"2028-05-16\"}"})"}) {
        reply = answer;
        const std::optional<BridgeBatch> batch =
            BridgeGetBatchInfo("81234567890123456789", "SalesWareHouseOut");
        ASSERT_TRUE(batch);
        EXPECT_EQ(batch->batch, "B1");
        EXPECT_EQ(batch->produced, QDate(2026, 5, 17));
        EXPECT_EQ(batch->expires, QDate(2028, 5, 16));
    }
    EXPECT_TRUE(requests.startsWith("POST /webService/Download "));
    EXPECT_EQ(sent(), QJsonObject({{"action", "Get_YPXX"},
                                   {"SoftType", "2"},
                                   {"drugCode", "81234567890123456789"},
                                   {"dataType", "SalesWareHouseOut"}}));
}

TEST_F(Bridge, RefusalsAndSilenceAreToldApart) {
    const auto ask = [] { BridgeGetBatchInfo("8", "PurchaseWareHouseIn"); };
    reply = R"({"code":3,"message":"没有该码"})";
    EXPECT_EQ(refusalOf(ask), "没有该码");
    reply = "<html>";
    EXPECT_TRUE(refusalOf(ask).contains("无法识别"));
    server.reset();
    EXPECT_EQ(refusalOf(ask), "网络不通或<<中国药品电子监管网数据交换平台>>未启动！");
}

TEST_F(Bridge, ListsUpstreamBillsAndTheirCodes) {
    Dataset bills({{"RQ", FieldType::Text, 15, {}, {}},
                   {"LX", FieldType::Text, 15, {}, {}},
                   {"ID", FieldType::Text, 30, {}, {}},
                   {"InoutId", FieldType::Text, 30, {}, {}},
                   {"EntName", FieldType::Text, 50, {}, {}},
                   {"EntId", FieldType::Text, 50, {}, {}}});
    reply = R"({"code":0,"message":[{"billType":"201","billId":77,"storeInOutDate":"2026-05-17",)"
            R"("entStoreInoutId":"CK1","entSendName":"某公司","refEntId":"E9"}]})";
    BridgeGetUpstreamBills(QDate(2026, 5, 1), QDate(2026, 5, 31), "E9", bills);
    ASSERT_EQ(bills.count(), 1);
    EXPECT_EQ(bills.at(0).text("ID"), "77");
    EXPECT_EQ(bills.at(0).text("EntName"), "某公司");

    reply = R"({"code":0,"message":[{"code":"8123","prodName":"阿莫西林"}]})";
    const QJsonArray codes = BridgeGetBillCodes("201", "77", "E9");
    ASSERT_EQ(codes.size(), 1);
    EXPECT_EQ(codes[0]["prodName"].toString(), "阿莫西林");
}

} // namespace
