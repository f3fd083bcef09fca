#pragma once
#include "documents/lockedrows.h"

// As a query would order them, however a click on a title has sorted them.
inline void sortBy(Dataset& rows, const QString& order) {
    const QStringList fields = order.split(", ");
    for (auto field = fields.rbegin(); field != fields.rend(); ++field)
        rows.sort(*field);
}

// Finds rows by the keyText() of one field, where a search for each of thousands of lines would take too
// long.
inline QHash<QString, Row> rowsByKey(Dataset& rows, const char* field) {
    QHash<QString, Row> found;
    for (int i = 0; i < rows.count(); ++i)
        found.insert(keyText({rows.at(i).text(field)}), rows.at(i));
    return found;
}
