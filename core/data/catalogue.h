#pragma once
#include "core/data/column.h"

#include <QHash>
#include <QList>
#include <QStringList>

class Database;

// Of the programs, and of the account sets that they have made or upgraded.
inline constexpr char ProgramVersion[] = "Ver16.0928";

struct TableInfo {
    QString name;
    QString title;
    // document, lines, settlement, master, stock, member, ledger, quality, exchange, system or log
    QString kind;
    QStringList key;
    QList<QStringList> indexes; // a first entry "unique" makes the index one
    QList<Column> columns;

    const Column* column(QAnyStringView name) const;
    bool isKey(const QString& column) const { return key.contains(column, Qt::CaseInsensitive); }
    // Lines are numbered anew when one is deleted: only with what it is about a number means the same line.
    bool identifies(const QString& column) const {
        return isKey(column) ||
               (kind == "lines" &&
                QStringList({"YPBM", "SCPH", "KMBM", "DJID", "DWBM"}).contains(column, Qt::CaseInsensitive));
    }
};

// The schema of an account set, the same for both engines: what creates and upgrades databases and what knows
// each column's type, width and caption. Names that come from data may enter an SQL text only when they are
// found here.
class Catalogue {
public:
    static const Catalogue& instance();

    const QList<TableInfo>& tables() const { return tables_; }
    const TableInfo* table(QAnyStringView name) const;
    const Column* column(const QString& table, QAnyStringView name) const;
    // The column of this name where all tables agree on its type.
    const Column* usual(QAnyStringView name) const;

    // Gives an empty database all tables and starting rows, in one transaction with what `fill` adds.
    void create(Database& database, const std::function<void()>& fill = {}) const;
    // Adds the tables, columns, indexes and starting rows that an older account set lacks. Takes nothing
    // away.
    void upgrade(Database& database) const;
    bool isCurrent(Database& database) const;

    void createTable(Database& database, const TableInfo& table) const;

private:
    Catalogue();
    QString definition(Database& database, const Column& column, bool isKey) const;
    void addRows(Database& database, bool onlySystem) const;
    void addIndexes(Database& database) const;
    void describe(Database& database) const;

    QList<TableInfo> tables_;
    QHash<QString, int> byName_;
    QHash<QString, Column> usual_;
    QString fingerprint_;
};

// Writes rows given as "table, JSON object, …" lines; a row whose key exists is left alone or gets the new
// values.
enum class Existing { Keep, Change };
void insertRows(Database& database, const QByteArray& lines, Existing existing,
                const std::function<QString(const QString&)>& translate = {});
