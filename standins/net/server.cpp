/*
 * Reads HTTP requests from TCP connections, picks a handler by the path and sends back its reply
 * at the pace the reply asks for. Services enter a shared list as they are constructed, and a
 * server copies their answers when it is built, so a service made later doesn't reach it.
 * Listeners and sockets live in the server's own thread, where incoming bytes go through
 * requestIn, replyTo and send. The mutex guards the answers and the recorded requests, which
 * callers reach from other threads.
 */
#include "standins/net/server.h"

#include <QCoreApplication>
#include <QJsonDocument>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

#include <stdexcept>

namespace {

QList<const StandinService*>& services() {
    // Made on first use, because services are constructed before main in several files, whose
    // order isn't fixed.
    static QList<const StandinService*> services;
    return services;
}

// Nothing while a part of it is still on its way.
std::optional<StandinRequest> requestIn(const QByteArray& bytes) {
    const qsizetype end = bytes.indexOf("\r\n\r\n");
    if (end < 0)
        return {};
    // The "\r" stays at the end of each line. Trimming takes it off the header values, and on the
    // request line it clings to the last word, which isn't used.
    QList<QByteArray> lines = bytes.left(end).split('\n');
    const QList<QByteArray> words = lines.takeFirst().split(' ');
    const QByteArray target = words.value(1);
    StandinRequest request{.method = words.value(0), .path = target.split('?').first()};
    // For "/Balance.asp?CORPID=a" the path has 12 bytes and the query starts at 13. Without a "?"
    // this lies past the end and gives an empty query.
    request.query = target.mid(request.path.size() + 1);
    for (const QByteArray& line : std::as_const(lines)) {
        const qsizetype colon = line.indexOf(':');
        request.headers.insert(line.left(colon).toLower(), line.mid(colon + 1).trimmed());
    }
    request.body = bytes.mid(end + 4);
    // Without the header the length reads as 0, and the request is complete at the blank line.
    if (request.body.size() < request.headers.value("content-length").toInt())
        return {};
    return request;
}

// It hangs up after each answer and says so, or a redirected client would ask on a dying line.
QByteArray bytesOf(const StandinReply& reply) {
    return "HTTP/1.1 " + QByteArray::number(reply.status) + (reply.status == 200 ? " OK" : " Other") +
           (reply.location.isEmpty() ? QByteArray() : "\r\nLocation: " + reply.location) +
           "\r\nConnection: close\r\nContent-Length: " + QByteArray::number(reply.body.size()) + "\r\n\r\n" +
           reply.body;
}

// Sends a byte every 50 ms, so 100 bytes take about five seconds, and hangs up when none are left.
// The timer belongs to the socket, so the chain ends if the client leaves and the socket is
// deleted.
void drip(QTcpSocket* socket, const QByteArray& bytes) {
    if (bytes.isEmpty())
        return socket->disconnectFromHost();
    socket->write(bytes.left(1));
    QTimer::singleShot(50, socket, [=] { drip(socket, bytes.mid(1)); });
}

// Never matches no branch on purpose: the connection stays open without a byte. Hanging up after a
// write still lets the waiting bytes go out first.
void send(QTcpSocket* socket, const StandinReply& reply) {
    if (reply.pace == StandinReply::ByteByByte) {
        drip(socket, bytesOf(reply));
    } else if (reply.pace == StandinReply::AtOnce) {
        socket->write(bytesOf(reply));
        socket->disconnectFromHost();
    } else if (reply.pace == StandinReply::HangUp) {
        socket->disconnectFromHost();
    }
}

} // namespace

QJsonObject StandinRequest::json() const {
    return QJsonDocument::fromJson(body).object();
}

// The query goes before the body and the first match wins. A "+" becomes a blank before the
// percent signs are decoded, so that a "%2B" stays a plus. A missing field looks like an empty
// one.
QByteArray StandinRequest::field(const QByteArray& name) const {
    for (const QByteArray& pair : query.split('&') + body.split('&'))
        if (pair.startsWith(name + '='))
            return QByteArray::fromPercentEncoding(pair.mid(name.size() + 1).replace('+', ' '));
    return {};
}

// The file's presence is what refuses, even if it is empty. It is read at each request, so it can
// come and go while the server runs.
std::optional<QString> StandinRequest::refusal() const {
    QFile file(folder.filePath("refusal.txt"));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    return QString::fromUtf8(file.readAll()).trimmed();
}

// Flushing puts the line in the file before the client has its reply, and brings out a write error
// in time to throw.
void StandinRequest::keep(const QString& file, const QByteArray& line) const {
    QFile kept(folder.filePath(file));
    if (!kept.open(QIODevice::Append) || kept.write(line + '\n') < 0 || !kept.flush())
        throw std::runtime_error("Can't write " + kept.fileName().toStdString());
}

StandinReply StandinReply::json(const QJsonObject& object) {
    return {QJsonDocument(object).toJson(QJsonDocument::Compact)};
}

// The list keeps the address of the service, so a service must outlive its use by servers, as a
// static one does.
StandinService::StandinService(const char* name, quint16 port, StandinAnswers answers)
    : name(name), port(port), answers(std::move(answers)) {
    services() << this;
}

const QList<const StandinService*>& StandinService::all() {
    return services();
}

QList<quint16> StandinService::ports() {
    QList<quint16> ports;
    for (const StandinService* service : all())
        if (!ports.contains(service->port))
            ports << service->port;
    return ports;
}

StandinServer::StandinServer(const QHostAddress& address, const QList<quint16>& ports, const QString& folder)
    : address_(address), temporary_(folder.isEmpty() ? new QTemporaryDir : nullptr),
      folder_(temporary_ ? temporary_->path() : folder), inThread_(new QObject) {
    for (const StandinService* service : StandinService::all())
        answers_.insert(service->answers);
    // Listening before the thread starts lets a taken port throw to the caller. The destructor
    // doesn't run then, so the object and the listeners it owns are deleted here.
    try {
        for (const quint16 port : ports)
            listen(port);
    } catch (...) {
        delete inThread_;
        throw;
    }
    // The listeners are its children and move along.
    inThread_->moveToThread(&thread_);
    QObject::connect(&thread_, &QThread::finished, inThread_, &QObject::deleteLater);
    thread_.start();
}

StandinServer::~StandinServer() {
    thread_.quit();
    // The thread uses the members, so it must have ended before they are destroyed.
    thread_.wait();
}

// The low 24 bits of the process id fill the last three parts: 4660 is 0x1234 and gives
// 127.0.18.52.
QHostAddress StandinServer::addressOfThisProcess() {
    return QHostAddress(0x7F000000u | (quint32(QCoreApplication::applicationPid()) & 0xFFFFFF));
}

QString StandinServer::url(const QString& path) const {
    return QString("http://%1:%2").arg(address_.toString()).arg(firstPort_) + path;
}

void StandinServer::answer(const QByteArray& path, StandinHandler handler) {
    const QMutexLocker lock(&mutex_);
    answers_.insert(path, std::move(handler));
}

QList<StandinRequest> StandinServer::requests() const {
    const QMutexLocker lock(&mutex_);
    return requests_;
}

void StandinServer::listen(quint16 port) {
    auto* listener = new QTcpServer(inThread_);
    if (!listener->listen(address_, port))
        throw std::runtime_error(QString("Port %1: %2").arg(port).arg(listener->errorString()).toStdString());
    // Asked of the listener, since for port 0 the system has chosen the number.
    if (firstPort_ == 0)
        firstPort_ = listener->serverPort();
    QObject::connect(listener, &QTcpServer::newConnection, listener, [this, listener] {
        while (QTcpSocket* socket = listener->nextPendingConnection())
            serve(socket);
    });
}

void StandinServer::serve(QTcpSocket* socket) {
    QObject::connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
    QObject::connect(socket, &QTcpSocket::readyRead, socket, [this, socket] {
        // Peeking leaves the bytes in place, so a request in pieces is read again from its start
        // when more arrives. Once it is complete, they are taken out, or the next bytes would have
        // it answered twice.
        std::optional<StandinRequest> request = requestIn(socket->peek(socket->bytesAvailable()));
        if (!request)
            return;
        socket->readAll();
        request->folder.setPath(folder_.path());
        send(socket, replyTo(*request));
    });
}

// The lock is held while the handler runs, so a handler must not call answer() or requests() on
// this server: it would wait for itself. Requests are recorded first, so those that end in 404 or
// 500 count too.
StandinReply StandinServer::replyTo(const StandinRequest& request) try {
    const QMutexLocker lock(&mutex_);
    requests_ << request;
    const StandinHandler handler = answers_.value(request.path);
    return handler ? handler(request) : StandinReply{.status = 404};
} catch (const std::exception& error) {
    return {error.what(), 500};
}
