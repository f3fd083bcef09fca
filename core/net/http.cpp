/*
 * Sends an HTTP request over a plain or TLS socket and hands back the body of the answer, or
 * throws. httpGet and httpPost pack the request into an Exchange, and answerOf runs that in a
 * thread of its own while the caller waits. There ask() opens one connection per address and
 * collects the bytes in a Reply, which tells when the answer is whole; follow() sets the next
 * address until no redirect is left. The outcome stays in the Exchange and is read after the
 * thread has ended, so it needs no lock.
 */
#include "core/net/http.h"

#include "core/data/doubt.h"

#include <QDeadlineTimer>
#include <QEventLoop>
#include <QNetworkRequest>
#include <QSslSocket>
#include <QThread>
#include <QTimer>

namespace {

// What a server has sent so far.
class Reply {
public:
    void add(const QByteArray& bytes) { bytes_ += bytes; }
    bool hasHead() const { return headSize() > 0; }
    // The first line is split at its blanks: "HTTP/1.1 302 Found" gives 302.
    int status() const { return bytes_.mid(0, bytes_.indexOf('\r')).split(' ').value(1).toInt(); }
    // Up to the length that it names; else the server hangs up at the end.
    bool isWhole(bool hasHungUp) const {
        // A stated length decides alone: after a head of 100 bytes with length 20 the answer is
        // whole from 120 bytes on, and an earlier hang-up doesn't make it so.
        const QByteArray length = header("content-length");
        if (!hasHead() || !length.isEmpty())
            return hasHead() && bytes_.size() - headSize() >= length.toLongLong();
        // The look at the last bytes is cheap and comes first, since this runs whenever data
        // arrive and chunks() walks the whole body.
        return isChunked() ? bytes_.endsWith("\r\n\r\n") && chunks() : hasHungUp;
    }
    // The name must be given in lower case; the first line that has it counts.
    QByteArray header(const QByteArray& name) const {
        for (const QByteArray& line : bytes_.left(headSize()).split('\n'))
            if (const qsizetype colon = line.indexOf(':'); line.left(colon).toLower() == name)
                return line.mid(colon + 1).trimmed();
        return {};
    }
    QByteArray body() const { return isChunked() ? chunks().value_or(QByteArray()) : bytes_.mid(headSize()); }

private:
    std::optional<QByteArray> chunks() const { // none until the last one is there
        const QByteArray body = bytes_.mid(headSize());
        QByteArray whole;
        for (qsizetype at = 0;;) { // each with its size in front
            const qsizetype end = body.indexOf('\n', at) + 1;
            bool isSize = false;
            // Hexadecimal, so 1a is 26. What follows a semicolon is an extension and is cut off.
            const int size = body.mid(at, end - at).split(';').first().trimmed().toInt(&isSize, 16);
            if (end == 0 || !isSize || size < 0 || end + size > body.size())
                return {};
            if (size == 0)
                return whole;
            whole += body.mid(end, size);
            // The 2 skips the line end behind the data: a size line of 3 bytes and 5 bytes of data
            // put the next size at 10.
            at = end + size + 2;
        }
    }
    // Without the blank line this is -1 + 0, which hasHead() takes as no head yet.
    qsizetype headSize() const { return bytes_.indexOf("\r\n\r\n") + 4 * bytes_.contains("\r\n\r\n"); }
    bool isChunked() const { return header("transfer-encoding").toLower() == "chunked"; }

    QByteArray bytes_;
};

// A request with what it is redirected to. Qt's own client sends it again when the line breaks before the
// answer: the other side would have an order or a message twice.
struct Exchange {
    QNetworkRequest request;
    std::optional<QByteArray> body; // sent by POST
    QByteArray answer = {};
    QString error = {};
    bool hasArrived = false; // perhaps, though nothing came back
    int redirects = 0;

    void run(std::chrono::milliseconds timeout) {
        // One deadline covers the redirects too, so they can't stretch the time-out.
        const QDeadlineTimer deadline(timeout);
        while (ask(deadline)) {
        }
    }

private:
    bool ask(const QDeadlineTimer& deadline); // false when there is nothing more to ask
    bool follow(const QByteArray& location, int status);
    QByteArray bytes() const;
};

bool Exchange::ask(const QDeadlineTimer& deadline) {
    const QUrl url = request.url();
    const bool isSafe = url.scheme() == "https";
    QSslSocket socket;
    QEventLoop loop;
    Reply reply;
    bool isSent = false;
    // With TLS the request has to wait for the handshake. Once it is written, a missing answer
    // leaves open whether the server has acted, and isSent records that.
    QObject::connect(&socket, isSafe ? &QSslSocket::encrypted : &QSslSocket::connected, [&] {
        socket.write(bytes());
        isSent = true;
    });
    QObject::connect(&socket, &QSslSocket::readyRead, [&] {
        reply.add(socket.readAll());
        if (reply.isWhole(false))
            loop.quit();
    });
    QObject::connect(&socket, &QSslSocket::errorOccurred, &loop, &QEventLoop::quit); // also a hang-up
    QTimer::singleShot(std::max<qint64>(0, deadline.remainingTime()), &loop, &QEventLoop::quit);
    if (isSafe)
        socket.connectToHostEncrypted(url.host(), quint16(url.port(443)));
    else
        socket.connectToHost(url.host(), quint16(url.port(80)));
    loop.exec();

    // A hang-up completes an answer that states no length; a time-out doesn't, as more might have
    // followed.
    if (!reply.isWhole(socket.error() == QAbstractSocket::RemoteHostClosedError)) {
        error = isSent || deadline.hasExpired() ? QString("服务器[%1]没有应答！").arg(url.host())
                                                : QString("不能连接服务器[%1]！").arg(url.host());
        hasArrived = isSent;
    } else if (reply.status() >= 400) {
        error = QString("服务器[%1]报告错误%2！").arg(url.host()).arg(reply.status());
    } else if (reply.status() >= 300) {
        return follow(reply.header("location"), reply.status());
    } else {
        answer = reply.body();
    }
    return false;
}

QByteArray Exchange::bytes() const {
    const QUrl url = request.url();
    // An address without a path still needs a slash: ?a=1 is asked for as /?a=1.
    const QByteArray path = url.toEncoded(QUrl::RemoveScheme | QUrl::RemoveAuthority | QUrl::RemoveFragment);
    QByteArray bytes =
        (body ? "POST " : "GET ") + (path.startsWith('/') ? path : '/' + path) +
        " HTTP/1.1\r\nHost: " + url.adjusted(QUrl::RemoveUserInfo).authority(QUrl::FullyEncoded).toLatin1() +
        "\r\nConnection: close\r\n";
    for (const QByteArray& name : request.rawHeaderList())
        bytes += name + ": " + request.rawHeader(name) + "\r\n";
    if (!request.hasRawHeader("User-Agent"))
        bytes += "User-Agent: Mozilla/5.0\r\n";
    // An empty body is still a POST and states the length 0.
    if (body)
        bytes += "Content-Length: " + QByteArray::number(body->size()) + "\r\n";
    return bytes + "\r\n" + body.value_or(QByteArray());
}

bool Exchange::follow(const QByteArray& location, int status) {
    const QUrl from = request.url(), url = from.resolved(QUrl::fromEncoded(location));
    // From https it goes on to https alone. The tenth redirect is refused, so a circle ends.
    const bool isSafe = url.scheme() == "https" || (url.scheme() == "http" && from.scheme() == "http");
    if (location.isEmpty() || !isSafe || ++redirects == 10) {
        error = QString("不能连接服务器[%1]！").arg(url.host());
        return false;
    }
    // After 301, 302 or 303 it goes on as a GET; 307 and 308 repeat the POST with its body.
    if (status < 307)
        body.reset();
    request.setUrl(url);
    return true;
}

// In a thread, whose loop runs no events of the program.
QByteArray answerOf(Exchange exchange, std::chrono::milliseconds timeout) {
    // The lambda refers to the local exchange, which stays alive because wait() returns only when
    // the thread is done.
    const std::unique_ptr<QThread> thread(QThread::create([&] { exchange.run(timeout); }));
    thread->start();
    thread->wait();
    // Tested first, because error is set in this case as well.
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
