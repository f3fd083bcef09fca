#pragma once

#include <QStringList>
#include <QVariantList>

class Database;
class RowView;
struct Column;
struct TableInfo;

// A table that a server makes of lists, one for each column: however many rows there are, it is one statement
// with one text, which stays prepared.
class ServerList {
public:
    void add(const Column& column, const QVariantList& values);
    QString sql() const { return "unnest(" + marks_.join(", ") + ")"; }
    QVariantList values() const { return values_; }

private:
    QStringList marks_;
    QVariantList values_;
};

// What follows "in" where a statement names all these texts. A file takes many in groups; a
// server gets them in one list, for each statement has a long way there.
struct Listed {
    QString sql;
    QVariantList values;
};
QList<Listed> listed(const Database& database, const QVariantList& texts);
// Pairs of texts as a table K with column1 and column2, to be joined crosswise: a file finds rows by an index
// then, which it doesn't for pairs behind "in".
QList<Listed> listedPairs(const Database& database, const QList<QVariantList>& pairs);

// Writes the same fields of several rows in one statement: to a server, the way there and back takes longer
// than the work. Neither key nor picture may be among the fields. A row is found by its key and by the stored
// values of these fields; the answer is how many were.
int updateGroup(Database& server, const TableInfo& table, const QStringList& fields,
                const QList<RowView>& rows);
