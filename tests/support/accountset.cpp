/*
 * Gives every test a database of its own by copying a template, so that the catalogue's tables and
 * starting rows are created once and not per test. For SQLite the template is a file per process;
 * for PostgreSQL it is a database shared by the processes of a run and guarded by a lock file. The
 * constructor copies, connect opens a new connection per call, and the destructor drops what the
 * server holds.
 */
#include "tests/support/accountset.h"

#include "core/data/catalogue.h"

#include <QCoreApplication>
#include <QLockFile>
#include <QTemporaryDir>

namespace {

QString templateFile() {
    // Static, so the folder lasts until the program ends.
    static QTemporaryDir folder;
    static const QString path = [] {
        const QString file = folder.filePath(QStringLiteral("template.db"));
        Catalogue::instance().create(*Database::openFile(file));
        return file;
    }();
    return path;
}

// The test programs of one run share the server, so the first one makes the template for all.
QString serverTemplate() {
    static const QString name = [] {
        const QString name = QStringLiteral("starting_rows");
        // Named after the port, so runs against different servers do not wait for each other. It
        // is released when the lambda returns.
        QLockFile lock(QDir::temp().filePath(
            QStringLiteral("ledgerwell-template-%1.lock").arg(qEnvironmentVariable("PGPORT"))));
        lock.lock();
        auto server = Database::openServer(testServer(QStringLiteral("postgres")));
        if (server->value(QStringLiteral("select count(*) from pg_database where datname = ?"), {name})
                .toInt() == 0) {
            // Built under another name and renamed last, so starting_rows is never half filled.
            // PostgreSQL accepts a different encoding and collation with template0.
            server->execute(QStringLiteral("create database preparing template template0 encoding 'UTF8' "
                                           "lc_collate 'C' lc_ctype 'C'"));
            // This connection ends with the statement; the rename would fail while it was open.
            Catalogue::instance().create(*Database::openServer(testServer(QStringLiteral("preparing"))));
            server->execute(QStringLiteral("alter database preparing rename to ") + name);
        }
        return name;
    }();
    return name;
}

} // namespace

ServerAddress testServer(const QString& database) {
    return {qEnvironmentVariable("PGHOST"), qEnvironmentVariableIntValue("PGPORT"), database,
            qEnvironmentVariable("PGUSER"), qEnvironmentVariable("PGPASSWORD")};
}

TestAccountSet::TestAccountSet(Database::Engine engine) : engine_(engine) {
    if (engine == Database::Engine::Sqlite) {
        // name_ stays empty here, which tells the destructor that there is nothing to drop.
        QFile::copy(templateFile(), file());
        return;
    }
    static int count = 0;
    // Process and counter keep parallel programs apart: test_4711_2 is the second set of process
    // 4711.
    name_ = QStringLiteral("test_%1_%2").arg(QCoreApplication::applicationPid()).arg(++count);
    const QString origin = serverTemplate();
    // Copied as files: else each of its pages goes through the log, which took most of a run's time.
    Database::openServer(testServer(QStringLiteral("postgres")))
        ->execute(QStringLiteral("create database %1 template %2 strategy file_copy").arg(name_, origin));
}

TestAccountSet::~TestAccountSet() {
    // Force ends connections that are still open, which would otherwise block the drop.
    if (!name_.isEmpty())
        Database::openServer(testServer(QStringLiteral("postgres")))
            ->execute(QStringLiteral("drop database %1 with (force)").arg(name_));
}

ServerAddress TestAccountSet::server() const {
    return testServer(name_);
}

std::unique_ptr<Database> TestAccountSet::connect() const {
    return engine_ == Database::Engine::Sqlite ? Database::openFile(file()) : Database::openServer(server());
}
