#pragma once
#include "core/data/dataset.h"
#include "core/data/failure.h"

#include <QDateTime>
#include <QHash>
#include <QSqlDatabase>
#include <QSqlQuery>

#include <functional>
#include <memory>

struct ServerAddress {
    QString host;
    int port = 5432;
    QString database;
    QString user;
    QString password;
};

// One connection to an account set. The same SQL text runs on both engines: identifiers unquoted, every value
// bound in the place of a "?".
class Database {
public:
    enum class Engine { Sqlite = 0, Postgres = 1 };

    static std::unique_ptr<Database> openFile(const QString& path);
    static std::unique_ptr<Database> openServer(const ServerAddress& address);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    Engine engine() const { return engine_; }

    // The columns get type and caption from the catalogue: from the given table, else from the name's usual
    // one.
    Dataset select(const QString& sql, const QVariantList& values = {}, const QString& table = {});
    // The same over many rows, as reports read them. PostgreSQL plans a statement that it sees often for any
    // values, which takes twice as long over a million lines: here it plans each time for these.
    Dataset selectMany(const QString& sql, const QVariantList& values = {}, const QString& table = {});
    // The first value of the first row; invalid without a row.
    QVariant value(const QString& sql, const QVariantList& values = {});
    // Answers the number of rows touched. A statement that meets a broken line fails, for it may have
    // arrived; the next one opens a new line.
    int execute(const QString& sql, const QVariantList& values = {});

    QDateTime now();
    // The same without asking: by this workstation's clock and its difference to the server's, as last noted.
    QDateTime clock() const;
    // For a statement that brings the server's time along, to be noted.
    QString serverTime() const;
    void noteTime(const QDateTime& serverTime);
    // Makes now() answer this moment, so that business of the past can be entered; with an invalid one the
    // clock runs again. Answers what was set before.
    QDateTime stopClock(const QDateTime& moment) { return std::exchange(stoppedClock_, moment); }

    QStringList tableNames();
    QStringList columnNames(const QString& table);
    QStringList indexNames();

    // What a "select" that locks its rows ends with. SQLite needs nothing: its writers begin by locking all.
    QString forUpdate() const {
        return engine_ == Engine::Postgres ? QStringLiteral(" for update") : QString();
    }

    // Runs the work in one transaction, and again when it met a lock. Any exception rolls back.
    void write(const std::function<void(class Transaction&)>& work);

private:
    friend class Transaction;
    Database(Engine engine, QSqlDatabase connection);
    void open();
    void reopen();
    void mendLine();
    QSqlQuery& run(const QString& sql, const QVariantList& values);
    void runDirect(const QString& sql);

    Engine engine_;
    QSqlDatabase connection_;
    QHash<QString, std::shared_ptr<QSqlQuery>> prepared_;
    std::vector<std::shared_ptr<QSqlQuery>> broken_; // PostgreSQL frees none within a failed transaction
    QDateTime stoppedClock_;
    qint64 serverIsAhead_ = 0; // milliseconds
    bool lineLost_ = false;
    bool inTransaction_ = false;
    bool failed_ = false; // a statement of the running transaction
};

// How many of the rows that are left one statement takes. Few different texts do for any number of rows, so
// that they stay prepared; what one customer buys needs only one.
inline int groupOf(qsizetype left) {
    return left >= 40 ? 40 : int(std::min<qsizetype>(left, 8));
}
template <class Item> QList<QList<Item>> inGroups(const QList<Item>& items) {
    QList<QList<Item>> groups;
    for (qsizetype first = 0; first < items.size(); first += groups.last().size())
        groups << items.mid(first, groupOf(items.size() - first));
    return groups;
}
// "(?, ?, ?)"
inline QString marksFor(qsizetype count) {
    return "(" + QStringList(count, "?").join(", ") + ")";
}

// Rolls back on every way out that isn't a commit; datasets under its protection then get their rows and
// marks back.
class Transaction {
public:
    explicit Transaction(Database& database);
    ~Transaction();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    Database& database() { return database_; }
    // Remembers the dataset as it is now.
    void protect(Dataset& dataset);
    void forget(Dataset& dataset);
    void commit();

private:
    void end();

    Database& database_;
    std::vector<std::pair<Dataset*, Dataset>> protected_;
    bool open_ = true;
};
