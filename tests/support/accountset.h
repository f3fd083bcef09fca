#pragma once
#include "core/data/database.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

// So that a failed comparison of texts can be read.
inline void PrintTo(const QString& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}

// A database of the server that ./test starts.
ServerAddress testServer(const QString& database);

// A new account set with the starting rows, gone again with the object.
class TestAccountSet {
public:
    explicit TestAccountSet(Database::Engine engine);
    ~TestAccountSet();

    // Each call is a workstation of its own.
    std::unique_ptr<Database> connect() const;
    QString file() const { return folder_.filePath(QStringLiteral("set.db")); }
    ServerAddress server() const;

private:
    Database::Engine engine_;
    QTemporaryDir folder_;
    QString name_;
};

// For suites that run on both databases: INSTANTIATE_ON_BOTH(Suite).
class OnBothDatabases : public testing::TestWithParam<Database::Engine> {
protected:
    void SetUp() override {
        if (GetParam() == Database::Engine::Postgres && !qEnvironmentVariableIsSet("PGHOST"))
            GTEST_SKIP() << "needs a PostgreSQL server: run it through ./test";
    }
};

#define INSTANTIATE_ON_BOTH(suite)                                                                           \
    INSTANTIATE_TEST_SUITE_P(                                                                                \
        , suite, testing::Values(Database::Engine::Sqlite, Database::Engine::Postgres),                      \
        [](const auto& info) { return info.param == Database::Engine::Sqlite ? "Sqlite" : "Postgres"; })
