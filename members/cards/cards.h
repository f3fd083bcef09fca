#pragma once
#include "core/data/dataset.h"

// Member cards: rows of HY_CARD.

// What was typed or swiped, as a card number: a magnetic stripe reads ";12345?".
QString cardNumberOf(const QString& text);

// The one row of a card that can be used today; a Failure says why there is none.
Dataset usableCard(const QString& number);
// A Failure when the card has expired or isn't in use.
void checkCard(const RowView& card);

// The card that stands for a member who is known by his code: "" when he has none, a Failure when none of
// them can be used.
QString usableCardOf(const QString& member);
Dataset usableCardsOf(const QString& member); // none when he has none
QString shownCardOf(const QString& member);   // on papers and in messages: "" when none is in use
void removeCards(const QStringList& numbers);

// A card without a password is opened by an empty text.
bool cardPasswordMatches(const QString& number, const QString& password);
void setCardPassword(const QString& number, const QString& password);
