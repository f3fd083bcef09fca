/*
 * Runs hand-written SQL over a second connection to the database of an account set. The callers'
 * work goes through run, which keeps one prepared statement for each SQL text and binds new values
 * at every call. Callers frame their statements with begin and commit, and a failed step throws
 * Failure.
 */
#include "benchmark/bare.h"

#include "core/rules/context.h"

#include <QSqlError>

namespace {

const QString connectionName = "bare";

void require(bool done, const QSqlError& error) {
    if (!done)
        throw Failure(error.text());
}

} // namespace

Bare::Bare(const AccountSet& set) : engine_(set.engine) {
    const bool isFile = engine_ == Database::Engine::Sqlite;
    connection_ = QSqlDatabase::addDatabase(isFile ? "QSQLITE" : "QPSQL", connectionName);
    connection_.setDatabaseName(isFile ? FormDM->DataFolder + "/" + set.file : set.server.database);
    connection_.setHostName(set.server.host);
    connection_.setPort(set.server.port);
    connection_.setUserName(set.server.user);
    connection_.setPassword(set.server.password);
    require(connection_.open(), connection_.lastError());
    if (isFile)
        run("pragma synchronous = full");
}

Bare::~Bare() {
    // Qt wants no query or handle left on a connection that is removed, so the statements go
    // first, then the handle, then the name.
    prepared_.clear();
    connection_ = {};
    QSqlDatabase::removeDatabase(connectionName);
}

void Bare::begin() {
    QSqlQuery query(connection_);
    // SQLite takes the write lock at once this way, not at the first write.
    require(query.exec(engine_ == Database::Engine::Sqlite ? "begin immediate" : "begin"), query.lastError());
}

void Bare::commit() {
    QSqlQuery query(connection_);
    require(query.exec("commit"), query.lastError());
}

int Bare::run(const QString& sql, const QVariantList& values) {
    std::shared_ptr<QSqlQuery>& query = prepared_[sql];
    if (!query) {
        query = std::make_shared<QSqlQuery>(connection_);
        query->setForwardOnly(true);
        require(query->prepare(sql), query->lastError());
    }
    for (int i = 0; i < values.size(); ++i)
        query->bindValue(i, bindable(values[i]));
    require(query->exec(), query->lastError());
    int rows = query->numRowsAffected();
    // A select has no affected rows to report, so its rows are counted as they are fetched, which
    // also makes the database deliver them all.
    if (query->isSelect())
        for (rows = 0; query->next(); ++rows) {
        }
    query->finish();
    return rows;
}

void Bare::insertDocumentRow(const RowView& row, const QStringList& columns, const QString& table,
                             const QString& number) {
    QVariantList values;
    for (const QString& column : columns)
        values << (column == "ID" ? number : row.value(column));
    // Names can't be bound, so they go into the text. Equal columns give equal text, and so the
    // rows of a table share one prepared statement.
    run(QString("insert into %1 (%2) values (%3)")
            .arg(table, columns.join(", "), QStringList(columns.size(), "?").join(", ")),
        values);
}

QStringList columnNames(const Dataset& dataset) {
    QStringList names;
    for (const Column& column : dataset.columns())
        names << column.name;
    return names;
}
