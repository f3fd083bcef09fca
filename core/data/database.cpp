#include "core/data/database.h"

#include "core/data/catalogue.h"
#include "core/data/doubt.h"
#include "core/data/hooks.h"
#include "core/data/origins.h"
#include "core/data/serverwatch.h"

#include <QCache>
#include <QScopeGuard>
#include <QSqlError>
#include <QSqlField>
#include <QSqlRecord>
#include <QThread>
#include <QTimeZone>

#include <atomic>
#include <cmath>
#include <malloc.h>

namespace {

QString nextConnectionName() {
    static std::atomic<int> count = 0;
    return QStringLiteral("connection%1").arg(++count);
}

DatabaseFailure::Kind kindOf(Database::Engine engine, const QSqlError& error) {
    const QString code = error.nativeErrorCode();
    if (engine == Database::Engine::Sqlite) {
        switch (code.toInt() & 0xff) {
        case 5: // busy
        case 6: // locked
            return DatabaseFailure::Busy;
        case 8:  // read-only
        case 10: // input or output
        case 13: // full
        case 14: // can't open
            return DatabaseFailure::Unwritable;
        case 11: // corrupt
        case 26: // not a database
            return DatabaseFailure::Damaged;
        default:
            return code == u"1555" || code == u"2067" || code == u"19" ? DatabaseFailure::Duplicate
                                                                       : DatabaseFailure::Other;
        }
    }
    // A server that answers gives a code; without one the line is gone.
    if (code.isEmpty() || code.startsWith(u"08") || code.startsWith(u"57P"))
        return DatabaseFailure::ConnectionLost;
    // The last one: a table has got columns since the statement was prepared.
    if (code == u"40P01" || code == u"40001" || code == u"55P03" || code == u"0A000")
        return DatabaseFailure::Busy;
    if (code == u"53100" || code == u"25006" || code.startsWith(u"58"))
        return DatabaseFailure::Unwritable;
    return code == u"23505"           ? DatabaseFailure::Duplicate
           : code.startsWith(u"XX00") ? DatabaseFailure::Damaged
                                      : DatabaseFailure::Other;
}

const QString commitText = QStringLiteral("commit");
const QString nothingIsLost = QStringLiteral("窗口中的内容没有丢失。程序会自动重新连接，请稍后再试！");

// With `stores`, the statement ended with the storing of something: a line that broke leaves that in doubt.
[[noreturn]] void fail(Database::Engine engine, const QSqlError& error, bool stores) {
    const DatabaseFailure::Kind kind = kindOf(engine, error);
    const QString reason = error.databaseText().isEmpty() ? error.driverText() : error.databaseText();
    switch (kind) {
    case DatabaseFailure::Busy:
        throw DatabaseFailure(kind, QStringLiteral("数据正被其他用户使用，请稍后再试！"));
    case DatabaseFailure::ConnectionLost:
        qWarning("%s", qUtf8Printable(reason));
        if (stores)
            throw LostCommit(
                QStringLiteral("与数据库的连接已断开！\n不能确定是否已经保存，请在重新连接后核对！"));
        throw DatabaseFailure(kind, QStringLiteral("与数据库的连接已断开！\n") + nothingIsLost);
    case DatabaseFailure::Unwritable:
        throw DatabaseFailure(kind,
                              QStringLiteral("数据不能写入，请检查磁盘的剩余空间和文件的权限！\n") + reason);
    case DatabaseFailure::Damaged:
        throw DatabaseFailure(kind, QStringLiteral("数据文件已损坏，请用备份恢复！\n") + reason);
    case DatabaseFailure::Duplicate:
        throw DatabaseFailure(
            kind, QStringLiteral("相同编号的数据已存在，可能由其他用户刚刚保存，请重新打开后再试！"));
    default:
        throw DatabaseFailure(kind, reason);
    }
}

FieldType typeOf(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::Int:
    case QMetaType::LongLong:
    case QMetaType::UInt:
    case QMetaType::ULongLong:
        return FieldType::Int;
    case QMetaType::Double:
        return FieldType::Decimal;
    case QMetaType::QDate:
        return FieldType::Date;
    case QMetaType::QDateTime:
        return FieldType::DateTime;
    case QMetaType::QByteArray:
        return FieldType::Blob;
    default:
        return FieldType::Text;
    }
}

// The rights without which each column of a query is hidden.
QStringList rightsToSee(const QString& sql, const QString& table, const QSqlRecord& columns) {
    thread_local QCache<QString, QStringList> known(1000); // many are asked again and again
    QStringList* rights = known.object(sql);
    if (!rights || rights->size() != columns.count()) {
        rights = new QStringList;
        const Origins origins(sql);
        for (int i = 0; i < columns.count(); ++i) {
            const QString name = columns.fieldName(i);
            const Column* own = origins.reads(table) ? Catalogue::instance().column(table, name) : nullptr;
            *rights << (own && !origins.computes(name) ? own->see : origins.rightsToSee(name));
        }
        known.insert(sql, rights);
    }
    return *rights;
}

// Nothing for a computed column of SQLite: its first value tells the type.
std::optional<Column> described(const QSqlField& field, Database::Engine engine) {
    const Column found{field.name(), typeOf(QVariant(field.metaType()))};
    // A computed number may have got the name of some table's text: as one it would be sorted wrongly.
    if (const Column* known = Catalogue::instance().usual(field.name());
        known && !(known->isText() && found.isNumber()))
        return *known;
    if (engine == Database::Engine::Postgres)
        return found;
    return {};
}

// Where the server may stand: by the lookup and, as that may be out of order, where it answered last.
QStringList addressesOf(const QString& host) {
    if (!lookUpHost || host.isEmpty())
        return {host};
    const QString last = lastHost ? lastHost(host, {}) : QString();
    try {
        const QString present = lookUpHost(host);
        return last.isEmpty() || last == present ? QStringList{present} : QStringList{present, last};
    } catch (const Failure& failure) {
        if (last.isEmpty())
            throw DatabaseFailure(DatabaseFailure::ConnectionLost,
                                  QStringLiteral("数据库链接失败！\n") + failure.text());
        return {last};
    }
}

bool isFraction(const QVariant& value) {
    return value.typeId() == QMetaType::Double && value.toDouble() != std::trunc(value.toDouble());
}

void pulse() {
    if (databasePulse)
        databasePulse();
}

// What the user can do about a connection that was refused. Anything else is told as the server says it.
QString refusalToConnect(const QString& said) {
    static const std::pair<const char*, const char*> known[] = {
        {"password authentication failed", "用户名或密码不正确，请核对！"},
        {"no password supplied", "还没有填写密码！"},
        {"role \"", "用户名或密码不正确，请核对！"},
        {"does not exist", "服务器上没有这个数据库，请核对它的名称！"},
        {"no pg_hba.conf entry", "服务器不接受本机的连接，请在它的pg_hba.conf中加入本机的地址！"},
        {"Connection refused", "服务器没有运行，或者端口不正确，请核对地址和端口！"},
        {"timeout expired", "服务器没有应答，请检查网络和服务器！"},
        {"server closed the connection", "服务器没有应答，请检查网络和服务器！"},
        {"No route to host", "服务器没有应答，请检查网络和服务器！"},
        {"unreachable", "服务器没有应答，请检查网络和服务器！"},
        {"could not translate host name", "找不到服务器，请核对它的名称！"},
        {"starting up", "服务器正在启动，请稍后再试！"},
        {"too many clients", "服务器的连接数已满，请稍后再试！"}};
    for (const auto& [part, text] : known)
        if (said.contains(QLatin1String(part)))
            return QString::fromUtf8(text);
    return said;
}

// Equal texts of a result take their memory once.
class SharedTexts {
public:
    void append(QList<QString>& column, const QString& text) {
        if (text.isEmpty())
            column << text;
        else if (!column.isEmpty() && column.constLast() == text)
            column << QString(column.constLast());
        else if (const auto known = texts_.constFind(text); known != texts_.cend())
            column << *known;
        else // beyond so many, most are different ones
            column << (texts_.size() < 20000 ? *texts_.insert(text) : text);
    }

private:
    QSet<QString> texts_;
};

} // namespace

Database::Database(Engine engine, QSqlDatabase connection)
    : engine_(engine), connection_(std::move(connection)) {}

Database::~Database() {
    broken_.clear();
    prepared_.clear();
    const QString name = connection_.connectionName();
    connection_.close();
    connection_ = QSqlDatabase();
    QSqlDatabase::removeDatabase(name);
}

std::unique_ptr<Database> Database::openFile(const QString& path) {
    std::unique_ptr<Database> database(new Database(
        Engine::Sqlite, QSqlDatabase::addDatabase(QStringLiteral("QSQLITE"), nextConnectionName())));
    database->connection_.setDatabaseName(path);
    database->connection_.setConnectOptions(QStringLiteral("QSQLITE_BUSY_TIMEOUT=5000"));
    database->open();
    return database;
}

std::unique_ptr<Database> Database::openServer(const ServerAddress& address) {
    std::unique_ptr<Database> database(new Database(
        Engine::Postgres, QSqlDatabase::addDatabase(QStringLiteral("QPSQL"), nextConnectionName())));
    QSqlDatabase& connection = database->connection_;
    connection.setHostName(address.host);
    connection.setPort(address.port);
    connection.setDatabaseName(address.database);
    connection.setUserName(address.user);
    connection.setPassword(address.password);
    // A pulled cable is noticed in seconds, not in the hours that TCP would wait.
    connection.setConnectOptions(QStringLiteral("connect_timeout=5;tcp_user_timeout=8000;keepalives_idle=5;"
                                                "keepalives_interval=2;keepalives_count=3"));
    database->open();
    return database;
}

void Database::open() {
    // The name stays for the next time: a line often breaks because its address has changed.
    const QString host = connection_.hostName();
    const QScopeGuard keepName([&] { connection_.setHostName(host); });
    const QStringList addresses = addressesOf(host);
    const bool isOpen = std::ranges::any_of(addresses, [&](const QString& address) {
        connection_.setHostName(address);
        return connection_.open();
    });
    if (isOpen && lastHost && connection_.hostName() != host)
        lastHost(host, connection_.hostName());
    if (!isOpen)
        throw DatabaseFailure(DatabaseFailure::ConnectionLost,
                              QStringLiteral("连接数据库失败！\n") +
                                  refusalToConnect(connection_.lastError().databaseText().simplified()));
    if (engine_ == Engine::Sqlite) {
        runDirect(QStringLiteral("pragma journal_mode = wal"));
        runDirect(QStringLiteral("pragma synchronous = full"));
    } else {
        runDirect(
            QStringLiteral("set time zone '%1'").arg(QString::fromLatin1(QTimeZone::systemTimeZoneId())));
        runDirect(QStringLiteral("set lock_timeout = '5s'"));
        runDirect(QStringLiteral("set client_min_messages = warning"));
        // With the presets, compiling a statement takes longer than running it, a month's report reads all
        // years rather than use an index, and a sum over years is left to one processor. Codes are compared
        // without case, of which the planner knows no order: it takes merged joins for half as long as they
        // are. And what a workstation that lost its line was posting would stay locked for two hours.
        for (const char* setting :
             {"jit = off", "random_page_cost = 1.1", "parallel_tuple_cost = 0.01", "enable_mergejoin = off",
              "tcp_keepalives_idle = 5", "tcp_keepalives_interval = 2", "tcp_keepalives_count = 3",
              "tcp_user_timeout = 8000"})
            runDirect(QStringLiteral("set ") + setting);
    }
}

void Database::reopen() {
    broken_.clear();
    prepared_.clear();
    connection_.close();
    lineLost_ = false;
    try {
        open();
    } catch (const DatabaseFailure& failure) {
        lineLost_ = true;
        qWarning("%s", qUtf8Printable(failure.text()));
        throw DatabaseFailure(failure.kind, QStringLiteral("重连数据库发生错误：\n") + nothingIsLost);
    }
}

// Never within a transaction: what is left of it would be stored without what went before.
void Database::mendLine() {
    if (lineLost_ && !inTransaction_)
        reopen();
}

void Database::runDirect(const QString& sql) {
    mendLine();
    const WatchedStatement watched(connection_);
    QSqlQuery query(connection_);
    if (query.exec(sql))
        return;
    lineLost_ = kindOf(engine_, query.lastError()) == DatabaseFailure::ConnectionLost;
    fail(engine_, query.lastError(), sql == commitText);
}

QSqlQuery& Database::run(const QString& sql, const QVariantList& values) {
    pulse();
    for (bool again : {true, false}) {
        mendLine();
        const WatchedStatement watched(connection_);
        // Qt's driver crashes when a table in a file has got columns that the statement doesn't know yet.
        if (engine_ == Engine::Sqlite && (sql.contains(u"select *") || sql.contains(u".*"))) {
            QSqlQuery(connection_).exec(QStringLiteral("select 1 from sqlite_master limit 1"));
            prepared_.remove(sql);
        }
        std::shared_ptr<QSqlQuery>& query = prepared_[sql];
        bool done = bool(query);
        if (!query) {
            query = std::make_shared<QSqlQuery>(connection_);
            query->setForwardOnly(true);
            done = query->prepare(sql);
        }
        if (done) {
            for (int i = 0; i < values.size(); ++i)
                query->bindValue(i, bindable(values[i]));
            done = query->exec();
        }
        if (done)
            return *query;

        const QSqlError error = query->lastError();
        query->finish();
        broken_.push_back(query);
        prepared_.remove(sql);
        const bool isOutdated = error.nativeErrorCode() == u"0A000";
        if (isOutdated) { // as are the others, by the update of another workstation
            std::ranges::copy(std::as_const(prepared_), std::back_inserter(broken_));
            prepared_.clear();
        }
        if (!inTransaction_)
            broken_.clear();
        failed_ = inTransaction_;
        lineLost_ = kindOf(engine_, error) == DatabaseFailure::ConnectionLost;
        // Reading may simply be repeated on a new line; anything else could then happen twice.
        const bool isReading =
            sql.startsWith(u"select", Qt::CaseInsensitive) || sql.startsWith(u"with ", Qt::CaseInsensitive);
        if (!(isOutdated || (lineLost_ && isReading)) || inTransaction_ || !again)
            fail(engine_, error, !inTransaction_ && !isReading);
    }
    Q_UNREACHABLE();
}

Dataset Database::select(const QString& sql, const QVariantList& values, const QString& table) {
    QSqlQuery& query = run(sql, values);
    const WatchedStatement watched(connection_); // its rows come one by one
    const QSqlRecord record = query.record();
    Dataset result;
    std::vector<bool> undecided(record.count());
    QStringList rights; // asked for only when a column isn't the table's own
    const bool computes = sql.contains(u" as ");
    for (int i = 0; i < record.count(); ++i) {
        const QString name = record.fieldName(i);
        const Column* own = Catalogue::instance().column(table, name);
        if (own && !computes) {
            result.addColumn(*own);
            continue;
        }
        std::optional<Column> column = own ? *own : described(record.field(i), engine_);
        undecided[i] = !column;
        if (!column)
            column = Column{name};
        if (rights.isEmpty())
            rights = rightsToSee(sql, table, record);
        column->see = rights[i];
        result.addColumn(*column);
    }
    if (result.columns().size() != record.count())
        throw Failure(QStringLiteral("查询中有重名的列：") + sql);

    Dataset::Data& data = result.data_;
    SharedTexts texts;
    int row = 0;
    for (; query.next(); ++row) {
        if (row % 1024 == 0)
            pulse();
        for (int i = 0; i < record.count(); ++i) {
            const QVariant value = query.value(i);
            if (undecided[i] && !value.isNull()) {
                data.columns[i].type = typeOf(value);
                data.cells[i] = {};
                for (int before = 0; before < row; ++before)
                    result.appendDefaults(data.cells[i], data.columns[i]);
                undecided[i] = false;
            }
            // Computed columns may begin with a whole number, such as the 0 of an empty sum.
            if (data.columns[i].type == FieldType::Int && isFraction(value))
                data.columns[i].type = FieldType::Decimal;
            if (data.columns[i].isText()) {
                texts.append(data.cells[i].texts, value.toString());
                continue;
            }
            result.appendDefaults(data.cells[i], Column{{}, data.columns[i].type});
            if (!value.isNull())
                result.store(row, i, value);
        }
        data.states << Dataset::Stored;
        data.order << row;
    }
    query.finish();
    result.current_ = row ? 0 : -1;
    return result;
}

Dataset Database::selectMany(const QString& sql, const QVariantList& values, const QString& table) {
    Dataset result = select(sql, values, table);
    prepared_.remove(sql);
    malloc_trim(0); // what the driver needed for so many rows would stay with the program
    return result;
}

QVariant Database::value(const QString& sql, const QVariantList& values) {
    QSqlQuery& query = run(sql, values);
    const QVariant result = query.next() ? query.value(0) : QVariant();
    query.finish();
    return result;
}

int Database::execute(const QString& sql, const QVariantList& values) {
    // PostgreSQL's driver prepares no DDL, and SQLite needs none prepared.
    static const QRegularExpression ddl(
        QStringLiteral("^\\s*(create|alter|drop|comment|set|lock|pragma|vacuum|analyze)\\b"),
        QRegularExpression::CaseInsensitiveOption);
    if (values.isEmpty() && ddl.match(sql).hasMatch()) {
        runDirect(sql);
        return 0;
    }
    QSqlQuery& query = run(sql, values);
    const int touched = query.numRowsAffected();
    query.finish();
    return touched;
}

QDateTime Database::now() {
    if (engine_ == Engine::Postgres && !stoppedClock_.isValid())
        noteTime(value(QStringLiteral("select ") + serverTime()).toDateTime());
    return clock();
}

QDateTime Database::clock() const {
    return stoppedClock_.isValid() ? stoppedClock_ : QDateTime::currentDateTime().addMSecs(serverIsAhead_);
}

QString Database::serverTime() const {
    return engine_ == Engine::Postgres ? QStringLiteral("cast(clock_timestamp() as timestamp)")
                                       : QStringLiteral("strftime('%Y-%m-%dT%H:%M:%f', 'now', 'localtime')");
}

void Database::noteTime(const QDateTime& serverTime) {
    serverIsAhead_ = QDateTime::currentDateTime().msecsTo(serverTime);
}

QStringList Database::tableNames() {
    return connection_.tables();
}

QStringList Database::columnNames(const QString& table) {
    // PostgreSQL keeps unquoted names in lower case.
    const QSqlRecord record = connection_.record(engine_ == Engine::Postgres ? table.toLower() : table);
    QStringList names;
    for (int i = 0; i < record.count(); ++i)
        names << record.fieldName(i);
    return names;
}

QStringList Database::indexNames() {
    const Dataset found = select(
        engine_ == Engine::Sqlite ? QStringLiteral("select name from sqlite_master where type = 'index'")
                                  : QStringLiteral("select cast(indexname as text) as name from pg_indexes "
                                                   "where schemaname = current_schema()"));
    QStringList names;
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("name");
    return names;
}

void Database::write(const std::function<void(Transaction&)>& work) {
    if (beforeWriting)
        beforeWriting(*this);
    for (int tries = 1;; ++tries) {
        try {
            Transaction transaction(*this);
            work(transaction);
            transaction.commit();
            return;
        } catch (const DatabaseFailure& failure) {
            if (failure.kind != DatabaseFailure::Busy || tries == 3)
                throw;
        }
        QThread::msleep(20 + QRandomGenerator::global()->bounded(80));
    }
}

// --- transactions

Transaction::Transaction(Database& database) : database_(database) {
    if (database.inTransaction_)
        throw Failure(QStringLiteral("上一个事务还没有结束！"));
    const QString begin = database.engine_ == Database::Engine::Sqlite ? QStringLiteral("begin immediate")
                                                                       : QStringLiteral("begin");
    database.mendLine(); // outside the try, or a server that stays away would be waited for twice
    try {
        database.runDirect(begin);
    } catch (const DatabaseFailure& failure) {
        if (failure.kind != DatabaseFailure::ConnectionLost)
            throw;
        database.runDirect(begin);
    }
    database.inTransaction_ = true;
    database.failed_ = false;
}

void Transaction::protect(Dataset& dataset) {
    if (dataset.protectedBy_)
        return;
    protected_.emplace_back(&dataset, dataset);
    dataset.protectedBy_ = this;
}

void Transaction::forget(Dataset& dataset) {
    std::erase_if(protected_, [&](const auto& entry) { return entry.first == &dataset; });
}

void Transaction::end() {
    open_ = false;
    database_.inTransaction_ = false;
    database_.broken_.clear();
    for (auto& [dataset, saved] : protected_)
        dataset->protectedBy_ = nullptr;
}

void Transaction::commit() {
    // PostgreSQL would answer the commit of a failed transaction with a silent rollback.
    if (database_.failed_)
        throw Failure(QStringLiteral("数据没有保存：事务中有语句执行失败！"));
    database_.runDirect(commitText);
    end();
}

Transaction::~Transaction() {
    if (!open_)
        return;
    QSqlQuery(database_.connection_).exec(QStringLiteral("rollback"));
    end();
    for (auto& [dataset, saved] : protected_)
        dataset->restore(saved);
}
