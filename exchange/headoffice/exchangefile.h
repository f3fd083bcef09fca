#pragma once
#include "core/data/database.h"

#include <QTemporaryDir>

// An exchange file is a SQLite file that is marked as one and carries a checksum. While [JK] FilePassword is
// set, it is encrypted as a whole.

// The file appears once it is complete, and takes the place of nothing but another exchange file.
void writeExchangeFile(const QString& path, const std::function<void(Database&)>& fill);

// One that somebody has handed over. It is refused unless it is whole and every value fits its column; what
// is read afterwards is a private copy.
class ExchangeFile {
public:
    explicit ExchangeFile(const QString& path);
    Database& database() { return *database_; }
    QDateTime exported() const { return exported_; }

private:
    QTemporaryDir folder_;
    std::unique_ptr<Database> database_;
    QDateTime exported_;
};

bool isExchangeFile(Database& database);
