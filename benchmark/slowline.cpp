/*
 * Listens on a free local port and passes the bytes between each caller and the real server,
 * holding them back for half the round trip in each direction. Sockets and timers live in a thread
 * of their own, so they go on working while the caller's thread blocks for its answer.
 */
#include "benchmark/slowline.h"

#include <QQueue>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTimer>

namespace {

// Hands on what comes, each piece after the same while.
void forward(QTcpSocket* from, QTcpSocket* to, std::chrono::milliseconds delay,
             const std::function<void()>& seen) {
    // Each timer sends the head of the queue, not a piece of its own, so the bytes keep their
    // order whichever timer fires first.
    const auto pieces = std::make_shared<QQueue<QByteArray>>();
    QObject::connect(from, &QTcpSocket::readyRead, to, [=] {
        seen();
        pieces->enqueue(from->readAll());
        QTimer::singleShot(delay, Qt::PreciseTimer, to, [=] { to->write(pieces->dequeue()); });
    });
    QObject::connect(from, &QTcpSocket::disconnected, to, &QTcpSocket::disconnectFromHost);
}

} // namespace

SlowLine::SlowLine(const ServerAddress& server, std::chrono::milliseconds thereAndBack) : address_(server) {
    auto* listener = new QTcpServer(inThread_);
    if (!listener->listen(QHostAddress::LocalHost))
        throw Failure(listener->errorString());
    address_.host = "127.0.0.1";
    address_.port = listener->serverPort();
    QObject::connect(listener, &QTcpServer::newConnection, listener, [=, this] {
        QTcpSocket* near = listener->nextPendingConnection();
        auto* far = new QTcpSocket(near);
        const auto isAnswered = std::make_shared<bool>(true);
        // Only the first piece after an answer counts: a question sent in three pieces adds one.
        forward(near, far, thereAndBack / 2, [=, this] { questions_ += std::exchange(*isAnswered, false); });
        forward(far, near, thereAndBack / 2, [=] { *isAnswered = true; });
        far->connectToHost(server.host, server.port);
        for (QTcpSocket* end : {near, far})
            end->setSocketOption(QAbstractSocket::LowDelayOption, 1);
    });
    // Moves the listener along as its child. This must come before the thread starts to serve
    // callers.
    inThread_->moveToThread(&thread_);
    QObject::connect(&thread_, &QThread::finished, inThread_, &QObject::deleteLater);
    thread_.start();
}

SlowLine::~SlowLine() {
    // The thread must have ended before the members it uses are destroyed.
    thread_.quit();
    thread_.wait();
}
