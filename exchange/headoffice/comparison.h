#pragma once
#include "exchange/headoffice/side.h"

// What both sides have of the same documents. Keys in the answers are those of keyText().

// Lines first, then payment lines.
QStringList partsOf(const QString& headerTable);

// Of documents that both have: the numbers of those that say something else there.
QSet<QString> differingDocuments(ExchangeSide& from, ExchangeSide& to, const QString& table,
                                 const QVariantList& numbers);

// A new partner comes with his balances. What is in them but not on the other side would count again when it
// follows, and what is there alone would be missing. Answers what keeps whom waiting.
QHash<QString, QString> documentsToCome(ExchangeSide& from, ExchangeSide& to, const QVariantList& codes);
