#pragma once
#include "core/rules/accountsets.h"

#include <QSqlDatabase>
#include <QSqlQuery>

#include <memory>

// SQL by hand on a connection of its own, each statement prepared once: the least that a database can take
// for some rows, which the engine's work is compared with.
class Bare {
public:
    explicit Bare(const AccountSet& set);
    ~Bare();
    Bare(const Bare&) = delete;
    Bare& operator=(const Bare&) = delete;

    void begin();
    void commit();
    int run(const QString& sql, const QVariantList& values = {}); // rows read or touched
    // The row as it stands in a dataset, under another number.
    void insertDocumentRow(const RowView& row, const QStringList& columns, const QString& table,
                           const QString& number);

private:
    Database::Engine engine_;
    QSqlDatabase connection_;
    QHash<QString, std::shared_ptr<QSqlQuery>> prepared_;
};

QStringList columnNames(const Dataset& dataset);
