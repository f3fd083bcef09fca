#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"

struct TableInfo;

// One of the two databases of an exchange. Another version of the program may have made it, so it can lack
// tables and columns; every name in its statements is the catalogue's.
class ExchangeSide {
public:
    explicit ExchangeSide(Database& database);

    Database& database;
    const bool isFile;

    bool has(const QString& table) const { return tables_.contains(table, Qt::CaseInsensitive); }
    // With all columns of the catalogue, pictures too; those that this side lacks have their defaults.
    Dataset rows(const QString& table, const Condition& where = {}, const QString& order = {});
    // Those whose key begins with one of the values; with `fields`, only these of them.
    Dataset rowsOf(const QString& table, const QVariantList& keys, const QStringList& fields = {});

    void provide(const QString& table); // a file gets it; an account set must have it
    void insert(const QString& table, const QList<Row>& rows);
    // These take the place of all rows that are there. Whoever names one that stays finds it meanwhile.
    void replace(const QString& table, const QList<Row>& rows, const std::function<void(double)>& progress);

private:
    QStringList columnsOf(const QString& table);
    void removeOthers(const TableInfo& table, const QList<Row>& rows);
    void write(const QString& table, const QList<Row>& rows, const QString& ending);

    QStringList tables_;
    QHash<QString, QStringList> columns_;
};

// As long as it lives, a database is read as it was at one moment, and nobody who writes to it waits.
class Snapshot {
public:
    explicit Snapshot(Database& database);
    ~Snapshot();

private:
    Database& database_;
    std::optional<Transaction> transaction_;
};

QList<Row> allRows(Dataset& rows);
QHash<QString, QList<Row>> groupedBy(Dataset& rows, const QString& field); // by its keyText()
