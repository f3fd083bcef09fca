#pragma once
#include <QString>
#include <QVariant>

enum class FieldType { Text, Memo, Int, Decimal, Date, DateTime, Blob, Auto };

struct Column {
    QString name;
    FieldType type = FieldType::Text;
    int width = 0; // characters a text takes; 0 is any number
    QString caption;
    QString defaultValue;
    QString limits;      // what it may hold, as columns.tsv writes it
    QString see, change; // the other rights without which it is hidden, or shown but not changed
    QString names;       // the table whose codes it holds
    int shown = 0;       // characters that mostly do, where the longest text would take much more

    bool isText() const { return type == FieldType::Text || type == FieldType::Memo; }
    bool isDate() const { return type == FieldType::Date || type == FieldType::DateTime; }
    bool isNumber() const {
        return type == FieldType::Int || type == FieldType::Decimal || type == FieldType::Auto;
    }
    int usualCharacters() const; // that its values mostly take, on the screen and on paper
};

// Four decimals is what the databases store: everything in memory is snapped to them, so that sums and
// comparisons on both sides agree.
double snapped(double value);

// The form in which a value is bound: days "yyyy-MM-dd", moments "yyyy-MM-dd HH:mm:ss", flags "T" and "F",
// a null text "".
QVariant bindable(const QVariant& value);
