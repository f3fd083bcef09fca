#include "core/net/http.h"

#include "core/data/failure.h"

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

QByteArray answerOf(std::chrono::milliseconds timeout,
                    const std::function<QNetworkReply*(QNetworkAccessManager&)>& send) {
    QByteArray answer;
    QString error;
    const std::unique_ptr<QThread> thread(QThread::create([&] {
        QNetworkAccessManager manager;
        QNetworkReply* reply = send(manager);
        QEventLoop loop;
        QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
        // Qt's time-out begins anew with each byte.
        QTimer::singleShot(timeout, &loop, &QEventLoop::quit);
        if (!reply->isFinished())
            loop.exec();
        if (!reply->isFinished())
            error = QString("服务器[%1]没有应答！").arg(reply->request().url().host());
        else if (reply->error() != QNetworkReply::NoError)
            error = trouble(*reply);
        else
            answer = reply->readAll();
    }));
    thread->start();
    thread->wait();
    if (!error.isEmpty())
        throw Failure(error);
    return answer;
}

} // namespace

QByteArray httpGet(const QNetworkRequest& request, std::chrono::milliseconds timeout) {
    return answerOf(timeout, [&](QNetworkAccessManager& manager) { return manager.get(request); });
}

QByteArray httpPost(const QNetworkRequest& request, const QByteArray& body,
                    std::chrono::milliseconds timeout) {
    return answerOf(timeout, [&](QNetworkAccessManager& manager) { return manager.post(request, body); });
}
