#pragma once
#include "core/data/database.h"

// What tells one key from another, regardless of case.
QString keyText(const QVariantList& key);

// The rows of a table with these keys, locked until the transaction ends; apply() writes them back. Whoever
// needs several tables locks them in this order, so that nobody waits in a circle: drugs, stock rows, order
// lines, partner, card, vouchers. Rows that don't exist are made first when `create` fills in what they begin
// with, else left out.
Dataset lockedRows(Transaction& transaction, const QString& table, const QList<QVariantList>& keys,
                   const std::function<void(const Row& row)>& create = {});

// Changes such rows and stores them. What becomes of many is worked out before they are locked. `change` then
// gets those once more that somebody else has changed meanwhile, without the others: `areAll` is false.
void changeRows(Transaction& transaction, const QString& table, const QList<QVariantList>& keys,
                const std::function<void(const Row& row)>& create,
                const std::function<void(Dataset& rows, bool areAll)>& change);

// The row as the user sees it in a list or a dialog, locked: what he decides holds for what he has seen.
// Refused when somebody else has changed or deleted it since. With fields, only those count.
Dataset rowAsSeen(Transaction& transaction, const QString& table, const RowView& seen,
                  const QStringList& fields = {});

// All lines of a document, such as an order that another one delivers.
Dataset lockedLines(Transaction& transaction, const QString& table, const QString& document);

// The same without a lock, for a look ahead. Keys may hold other fields than the table's own.
Dataset keyedRows(Database& database, const QString& table, const QList<QVariantList>& keys,
                  const QStringList& fields = {});
// The lines of several documents, one after the other.
Dataset linesOfEach(Database& database, const QString& table, const QStringList& documents);
