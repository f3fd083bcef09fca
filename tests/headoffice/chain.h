#pragma once
#include "exchange/headoffice/sending.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

// A head office that begins as a copy of the open account set, which is its store.
class HeadOffice {
public:
    explicit HeadOffice(Database::Engine engine);

    // These answer what wasn't done.
    QString upload(const BusinessRequest& request);
    QString receiveByFile(const BusinessRequest& request);
    // With the head office as the open account set.
    void work(const std::function<void()>& action);
    // "" or the refusal
    QString unaudit(const QString& table, const QString& number, bool removes = false);

    const TestAccountSet set;
    std::unique_ptr<Database> database;
    QStringList log;
    const SendingWatch watch{[this](const QString& line) { log << line; }};
};

QList<ExchangeTable> allOf(TableGroup group);

// For a process of its own: sends once the others are ready, from the store at the first address to the head
// office at the second. "sent", with what wasn't done.
QString sendWithOthers(const QStringList& addresses);
