#pragma once
#include <QDir>
#include <QHostAddress>
#include <QJsonObject>
#include <QMutex>
#include <QTemporaryDir>
#include <QThread>

#include <functional>

class QTcpSocket;

struct StandinRequest {
    QByteArray method, path, query;        // the query as it was sent, without its "?"
    QHash<QByteArray, QByteArray> headers; // by their names in lower case
    QByteArray body;
    QDir folder; // of the server: for what a service keeps, and for files that tell it how to behave

    QJsonObject json() const;
    // The bytes of a field of the query or of a posted form, in whatever encoding the client used.
    QByteArray field(const QByteArray& name) const;
    std::optional<QString> refusal() const; // the text of a refusal.txt in the folder
    // Adds a line to a file in the folder.
    void keep(const QString& file, const QByteArray& line) const;
};

struct StandinReply {
    QByteArray body = {};
    int status = 200;
    QByteArray location = {}; // of a redirection
    enum Pace { AtOnce, ByteByByte, Never, HangUp } pace = AtOnce;

    static StandinReply json(const QJsonObject& object);
};

using StandinHandler = std::function<StandinReply(const StandinRequest&)>;
using StandinAnswers = QHash<QByteArray, StandinHandler>; // by path

// What one outside service answers. A file in this folder defines one, and nothing else needs to name it:
//     const StandinService service("bridge", 9118, {{"/webService/Upload", upload}});
struct StandinService {
    StandinService(const char* name, quint16 port, StandinAnswers answers);
    static const QList<const StandinService*>& all();
    static QList<quint16> ports();

    const char* const name;
    const quint16 port; // where its clients look for it
    const StandinAnswers answers;
};

// Answers for all services, on each of its ports. It has a thread of its own, since callers wait for it;
// handlers run there, one at a time.
class StandinServer {
public:
    // Port 0 is any free one. Without a folder it has a temporary one. Throws when a port is taken.
    explicit StandinServer(const QHostAddress& address = QHostAddress::LocalHost,
                           const QList<quint16>& ports = {0}, const QString& folder = {});
    ~StandinServer();

    // For clients whose port is fixed: an address in 127.0.0.0/8 that keeps tests running side by side apart.
    static QHostAddress addressOfThisProcess();

    QString url(const QString& path = {}) const; // on the first port
    const QDir& folder() const { return folder_; }
    void answer(const QByteArray& path, StandinHandler handler); // in the place of a service's own
    QList<StandinRequest> requests() const;                      // so far

private:
    void listen(quint16 port);
    void serve(QTcpSocket* socket);
    StandinReply replyTo(const StandinRequest& request);

    const QHostAddress address_;
    quint16 firstPort_ = 0;
    const std::unique_ptr<QTemporaryDir> temporary_;
    const QDir folder_;
    QThread thread_;
    QObject* const inThread_; // owns the sockets

    mutable QMutex mutex_;
    StandinAnswers answers_;
    QList<StandinRequest> requests_;
};
