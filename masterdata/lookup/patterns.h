#pragma once
#include <QString>

// Values for "column like ? escape '!'": what a user types is looked for as it stands, also "%" and "_".
inline QString escapedPattern(QString text) {
    return text.replace("!", "!!").replace("%", "!%").replace("_", "!_");
}
inline QString containing(const QString& text) {
    return "%" + escapedPattern(text) + "%";
}
inline QString beginningWith(const QString& text) {
    return escapedPattern(text) + "%";
}
