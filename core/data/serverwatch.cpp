/*
 * A background thread asks the server whether it still answers once a registered statement has run
 * for five seconds, and shuts the statement's socket if no response comes. WatchedStatement
 * registers its connection with the single Watch when it is built and takes it out when it is
 * destroyed, so it has to live around the execution. Callers and thread share the map of
 * statements, which is touched only under the mutex; the question itself is asked without it, so
 * that nobody waits for the network.
 */
#include "core/data/serverwatch.h"

#include <QLibrary>
#include <QSqlDatabase>
#include <QSqlDriver>

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include <sys/socket.h>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The thread looks once a second, so the first question goes out about five to six seconds after
// the begin.
constexpr auto moment = 5s;
const char* const patience = "3"; // seconds, for the question whether it answers

// Of the library that Qt's driver has loaded.
class Client {
public:
    using Connection = const void*;

    // The functions are called through these pointers without another test, so a connection is
    // only watched when all four were found.
    bool isComplete() const { return socket_ && host_ && port_ && ping_; }
    // Copies both texts, because the pointers belong to the connection, which may be closed once
    // the lock is released.
    std::pair<QByteArray, QByteArray> addressOf(Connection connection) const {
        return {host_(connection), port_(connection)};
    }
    // Only "no response" counts as silence: a server that rejects the connection has still
    // answered.
    bool answers(const std::pair<QByteArray, QByteArray>& address) const {
        constexpr int noResponse = 2;
        const char* const names[] = {"host", "port", "connect_timeout", nullptr};
        const char* const values[] = {address.first, address.second, patience, nullptr};
        return ping_(names, values, 0) != noResponse;
    }
    // The socket is shut down but not closed: the descriptor stays the library's own, and a read
    // that waits on it returns.
    void cut(Connection connection) const { ::shutdown(socket_(connection), SHUT_RDWR); }

private:
    template <class Function> Function* find(const char* name) {
        return reinterpret_cast<Function*>(library_.resolve(name));
    }
    // Must stand before the four pointers, whose initialisers already use it.
    QLibrary library_{"pq", 5};
    int (*socket_)(Connection) = find<int(Connection)>("PQsocket");
    char* (*host_)(Connection) = find<char*(Connection)>("PQhost");
    char* (*port_)(Connection) = find<char*(Connection)>("PQport");
    int (*ping_)(const char* const*, const char* const*,
                 int) = find<int(const char* const*, const char* const*, int)>("PQpingParams");
};

struct Statement {
    Client::Connection connection;
    Clock::time_point begin;
};

class Watch {
public:
    Watch() : thread_([this](const std::stop_token& end) { run(end); }) {}

    int add(Statement statement) {
        const std::lock_guard lock(mutex_);
        statements_.emplace(++last_, std::move(statement));
        return last_;
    }
    void remove(int number) {
        const std::lock_guard lock(mutex_);
        statements_.erase(number);
    }
    bool isPossible() const { return client_.isComplete(); }

private:
    void run(const std::stop_token& end) {
        std::unique_lock lock(mutex_);
        while (!end.stop_requested()) {
            // The condition is never true, so this wait ends after a second or when the thread is
            // told to stop.
            wake_.wait_for(lock, end, 1s, [] { return false; });
            // The numbers grow with time: the first is the oldest.
            if (statements_.empty() || Clock::now() - statements_.begin()->second.begin < moment)
                continue;
            const int number = statements_.begin()->first;
            const auto address = client_.addressOf(statements_.begin()->second.connection);
            lock.unlock();
            const bool answers = client_.answers(address);
            lock.lock();
            // The statement may have ended during the question. If its number is still there, the
            // held lock keeps remove() waiting, so the connection can't go away before it is cut.
            if (const auto left = statements_.find(number); left != statements_.end()) {
                if (!answers)
                    client_.cut(left->second.connection);
                // Starts the five seconds anew, so a long report is asked about repeatedly but not
                // every second.
                left->second.begin = Clock::now();
            }
        }
    }

    const Client client_;
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::map<int, Statement> statements_;
    int last_ = 0;
    // Comes last so that the thread starts after the other members exist and is stopped and joined
    // before they are destroyed.
    std::jthread thread_;
};

Watch& watch() {
    static Watch watch;
    return watch;
}

} // namespace

WatchedStatement::WatchedStatement(const QSqlDatabase& connection) {
    if (connection.driverName() != QStringLiteral("QPSQL") || !watch().isPossible())
        return;
    const QVariant handle = connection.driver()->handle();
    // The variant holds the connection pointer, so its data is a pointer to that pointer. For a
    // null one number_ stays 0 and the destructor has nothing to remove.
    if (const auto line = *static_cast<const Client::Connection*>(handle.constData()))
        number_ = watch().add({line, Clock::now()});
}

WatchedStatement::~WatchedStatement() {
    if (number_)
        watch().remove(number_);
}
