#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"

// A store marks in JK_FSDJ what its head office has. So every document goes once, however late it was
// audited, and what is unaudited or deleted afterwards can be named.

// Before the first sending: what the head office has already is marked, and with it all that is older than
// both that and the first day to send, for there the head office began with the store's stock and balances.
// Answers how many documents were left out like this. A file has no head office to ask.
int beginMarks(Database& store, Database* headOffice, const QDate& firstDay);

// Holds for rows that haven't gone as they are now. With the day of a file, what went by file counts too, but
// not for two months: a new file may have taken the place of one that nobody had received.
Condition notMarked(const QString& table, const QDate& fileDay = {});

// Holds for rows that first went on these days. A head office that went back to a backup lacks them, whatever
// their own day.
Condition markedDuring(const QString& table, const Period& period);

struct SentRow {
    SentRow(const QString& table, const RowView& row);
    QString table, key, department;
    QVariant day;
};
void mark(Database& store, const QList<SentRow>& rows, bool byFile);
