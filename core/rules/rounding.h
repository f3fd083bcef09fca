#pragma once
#include <QString>

// Halves go away from zero, on the value as it is written in decimals: 1.005 gives 1.01. With 0 decimals the
// value is cut to a whole number.
double RoundDecimals(int decimals, double value);
inline double RoundMoney(double value) {
    return RoundDecimals(2, value);
}

// "" when a rounded value is short enough for boxes and prints, else the refusal to show.
QString rangeRefusal(const QString& caption, double value);

// With this many decimals; nothing for 0 unless forced.
QString FormatNumber(int decimals, double value, bool force = false);

// With as few digits as it needs: 12.5.
QString ShortestNumber(double value);

// Capital numerals: 12.05 gives 壹拾贰元零伍分.
QString AmountInWords(double amount);

// In printer columns, of which a Chinese character takes two.
int printedWidth(const QString& text);
// Padded on the right to such a width.
QString FitText(const QString& text, int width);
