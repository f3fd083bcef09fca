#pragma once
#include <QString>

class Database;
class Transaction;

// The number the next document of a kind will get. Asked twice without a save it is the same.
QString NextDocumentNumber(const QString& kind);
// Makes a stored number count: the day's sequence only ever rises, and only by numbers of the user's own.
void SaveDocumentNumber(Transaction& transaction, const QString& kind, const QString& number);
// The same for a document that is about to be stored. Answers the next number when somebody has taken this
// one; further tills under the same login wait for theirs until the transaction ends.
QString ClaimDocumentNumber(Transaction& transaction, const QString& kind, const QString& number);

// Whether a text could be the number of a document that the program has numbered, on any day by anybody.
bool looksNumbered(const QString& text);

enum class Browse { Prior, Next };
// The nearest document the user may see; without one, the next step in his own numbers of the day. Answers
// the current number when there is nothing before it.
QString BrowseDocument(const QString& kind, const QString& current, Browse direction);
