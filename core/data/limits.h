#pragma once
#include "core/data/column.h"

#include <limits>

class RowView;

// What a column may hold. The text that columns.tsv has for it names one or more of these, separated by
// blanks:
//   0..100   a number in this range; either side may be missing
//   ..YXQZ   not more, or not later, than another field of the row
//   0~ZHJ    between 0 and another field of the row, also when that one is negative
//   ~SL      typed, an amount has the sign of this field, as with 0~; what is computed may differ
//   soon     no day behind the end of next year
//   until    a day, or a text without digits such as 长期
//   past     no day after today
//   filled   a value, and not only blanks
//   recounted  a sum that is reckoned anew before it matters: two users may change it at once
//   plain    a code, a number or a batch: what the input method writes in full width is meant as ASCII
struct Limits {
    explicit Limits(const QString& text = {});
    static const Limits& of(const Column& column);

    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();
    QString other;          // the field that ends the range
    bool isBetween = false; // 0 and that field
    QString sign;           // the field that has it
    bool isSoon = false, isPast = false, isUntil = false, isFilled = false, isPlain = false,
         isRecounted = false;
};

// "" or the refusal to show for a text that the column can't hold.
QString limitRefusal(const Column& column, const QString& caption, const QString& text);

// The same for a number, whatever else its row says.
QString limitRefusal(const Column& column, const QString& caption, double number);
// The same for what the row holds now, measured by its other fields too.
QString limitRefusal(const RowView& row, const Column& column);
// The same for an amount typed into the row, by its sign alone.
QString signRefusal(const RowView& row, const Column& column, double amount);
