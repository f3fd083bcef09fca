#include "core/net/http.h"

#include "core/data/doubt.h"

#include <QEventLoop>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QThread>
#include <QTimer>

namespace {

// Qt's own texts show the whole address, which may hold a password.
QString trouble(const QNetworkReply& reply) {
    const QString host = reply.request().url().host();
    const int status = reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (status >= 400)
        return QString("服务器[%1]报告错误%2！").arg(host).arg(status);
    return QString("不能连接服务器[%1]！").arg(host);
}

// A request with what it is redirected to.
struct Exchange {
    QNetworkRequest request;
    std::optional<QByteArray> body; // sent by POST
    QByteArray answer = {};
    QString error = {};
    bool hasArrived = false; // perhaps, though nothing came back
    int redirects = 0;

    void run(std::chrono::milliseconds timeout);

private:
    bool ask(QEventLoop& loop); // false when there is nothing more to ask
    bool follow(const QNetworkReply& reply);
};

void Exchange::run(std::chrono::milliseconds timeout) {
    QEventLoop loop;
    // Qt's time-out begins anew with each byte.
    QTimer::singleShot(timeout, &loop, &QEventLoop::quit);
    while (ask(loop)) {
    }
}

bool Exchange::ask(QEventLoop& loop) {
    QNetworkAccessManager manager;
    QNetworkReply* reply = body ? manager.post(request, *body) : manager.get(request);
    QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
    if (!reply->isFinished())
        loop.exec();
    if (!reply->isFinished() || reply->error() != QNetworkReply::NoError) {
        error = reply->isFinished() ? trouble(*reply)
                                    : QString("服务器[%1]没有应答！").arg(reply->request().url().host());
        hasArrived = body && reply->error() != QNetworkReply::ConnectionRefusedError &&
                     reply->error() != QNetworkReply::HostNotFoundError &&
                     reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt() < 400;
    } else if (reply->attribute(QNetworkRequest::RedirectionTargetAttribute).isValid()) {
        return follow(*reply);
    } else {
        answer = reply->readAll();
    }
    return false;
}

// Qt itself asks on the same line, and waits for ever when the server is closing that.
bool Exchange::follow(const QNetworkReply& reply) {
    const QUrl url =
        reply.url().resolved(reply.attribute(QNetworkRequest::RedirectionTargetAttribute).toUrl());
    const bool isSafe = url.scheme() == "https" || (url.scheme() == "http" && reply.url().scheme() == "http");
    if (!isSafe || ++redirects == 10) {
        error = QString("不能连接服务器[%1]！").arg(url.host());
        return false;
    }
    if (reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt() < 307)
        body.reset();
    request.setUrl(url);
    return true;
}

// In a thread, whose loop runs no events of the program.
QByteArray answerOf(Exchange exchange, std::chrono::milliseconds timeout) {
    exchange.request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                                  QNetworkRequest::ManualRedirectPolicy);
    const std::unique_ptr<QThread> thread(QThread::create([&] { exchange.run(timeout); }));
    thread->start();
    thread->wait();
    if (exchange.hasArrived)
        throw LostAnswer(exchange.error);
    if (!exchange.error.isEmpty())
        throw Failure(exchange.error);
    return exchange.answer;
}

} // namespace

QByteArray httpGet(const QNetworkRequest& request, std::chrono::milliseconds timeout) {
    return answerOf({request, {}}, timeout);
}

QByteArray httpPost(const QNetworkRequest& request, const QByteArray& body,
                    std::chrono::milliseconds timeout) {
    return answerOf({request, body}, timeout);
}
