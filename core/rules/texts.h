#pragma once
#include <QHash>
#include <QString>
#include <QVariant>

// Plain decimal numbers only: neither "1e5" nor "nan" is something a user means by a number.
bool IsNumber(const QString& text);
int TextToInt(const QString& text, int fallback);

// A code or number that was typed while the input method wrote in full width, as it is meant; other texts
// stay.
QString withoutFullWidth(const QString& text);

// What is scanned or typed for another thing than the field asks for: a pack's bar code, also of a drug that
// nobody has entered yet, and a code, as no amount begins with a zero and more digits.
bool looksLikeBarCode(const QString& text);
bool looksLikeCode(const QString& text);

// As a proposal for a file: without the characters that no file's name may have.
QString FileNameOf(QString title);

// What a user types into the bar-code box to change the line: "+3" a quantity, "12.5" a price. Longer texts
// are codes.
bool IsPlusNumberInput(const QString& text);
bool IsDecimalInput(const QString& text);

// A price as customers read it: with two decimals, or as many as it has.
QString PriceText(double price);

// These answer "" or the refusal to show. An empty text is valid.
QString CheckDecimalText(const QString& text, const QString& caption, int decimals = 4);
QString CheckIntegerText(const QString& text, const QString& caption);

// Checks a resident's identity number; answers "" or the first fault.
QString CheckIdNumber(const QString& text);

// The first letters by which users find a name: 阿莫西林 gives AMXL. ASCII stays as it is; the given
// readings, by character, go before the program's own.
QString PinyinInitials(const QString& text, const QHash<QChar, QChar>& readings = {});
