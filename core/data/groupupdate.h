#pragma once

#include <QStringList>

class Database;
class RowView;
struct Column;
struct TableInfo;

// "cast(? as citext)": a server must be told what the values of a list are.
QString typedMark(const Column& column);

// Writes the same fields of several rows in one statement: to a server, the way there and back takes longer
// than the work. Neither key nor picture may be among the fields. A row is found by its key and by the stored
// values of these fields; the answer is how many were.
int updateGroup(Database& server, const TableInfo& table, const QStringList& fields,
                const QList<RowView>& rows);
