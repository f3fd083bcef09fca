/*
 * Stands between a database client and the server on PGPORT as a relay on the loopback address,
 * and cuts the line at a chosen commit. One thread accepts and relays a single connection at a
 * time, while the fields for silence, breaking and the commits left steer it. Once broken, it
 * closes each new connection straight away, so reconnecting fails too.
 */
#include "tests/faults/unreliableline.h"

#include <QByteArray>

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

sockaddr_in localAddress(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// The end of the connection and an error both give an empty array, on which relay stops.
QByteArray receive(int socket) {
    QByteArray bytes(65536, Qt::Uninitialized);
    bytes.resize(std::max<ssize_t>(recv(socket, bytes.data(), size_t(bytes.size()), 0), 0));
    return bytes;
}

void forward(int socket, const QByteArray& bytes) {
    // send may take only part of the bytes. MSG_NOSIGNAL keeps a closed peer from killing the
    // process with SIGPIPE.
    for (qsizetype sent = 0; sent < bytes.size();) {
        const ssize_t count = send(socket, bytes.data() + sent, size_t(bytes.size() - sent), MSG_NOSIGNAL);
        if (count <= 0)
            return;
        sent += count;
    }
}

bool isReadable(int socket) {
    pollfd waiting{socket, POLLIN, 0};
    return poll(&waiting, 1, 20) > 0;
}

} // namespace

// Port 0 lets the system pick a free one, which getsockname reads back before the thread starts.
UnreliableLine::UnreliableLine() : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = localAddress(0);
    socklen_t size = sizeof address;
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 8);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
}

UnreliableLine::~UnreliableLine() {
    // The loops wait at most 20 ms at a time and so notice this soon; the listener may close only
    // after the thread that polls it has ended.
    ending_ = true;
    thread_.join();
    close(listener_);
}

void UnreliableLine::serve() {
    while (!ending_) {
        if (!isReadable(listener_))
            continue;
        const int client = accept(listener_, nullptr, nullptr);
        const int server = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in address = localAddress(qEnvironmentVariableIntValue("PGPORT"));
        if (!broken_ && connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
            relay(client, server);
        close(client);
        close(server);
    }
}

void UnreliableLine::relay(int client, int server) {
    while (!ending_ && !broken_) {
        pollfd sides[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
        // While silent, nothing is read and both connections stay open, so the client just waits.
        if (silent_ || poll(sides, 2, 20) <= 0) {
            usleep(silent_ ? 20000 : 0);
            continue;
        }
        if (sides[1].revents) {
            const QByteArray answer = receive(server);
            if (answer.isEmpty())
                return;
            forward(client, answer);
        }
        if (!sides[0].revents)
            continue;
        const QByteArray question = receive(client);
        if (question.isEmpty())
            return;
        // Q opens a simple query in the PostgreSQL protocol. With commitsLeft_ at 2, the first
        // commit passes and the second breaks the line.
        const bool breaks = question.startsWith('Q') && question.contains("commit") && commitsLeft_ > 0 &&
                            --commitsLeft_ == 0;
        // Undelivered, the commit never reaches the server; delivered, it does, but its answer is
        // dropped, and the client sees the same loss either way.
        if (!breaks || delivered_)
            forward(server, question);
        if (breaks && delivered_)
            receive(server); // it has stored everything
        if (breaks)
            broken_ = true;
    }
}
