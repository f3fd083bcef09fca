#pragma once
#include "documents/lockedrows.h"

// As a query would order them, however a click on a title has sorted them.
inline void sortBy(Dataset& rows, const QString& order) {
    const QStringList fields = order.split(", ");
    for (auto field = fields.rbegin(); field != fields.rend(); ++field)
        rows.sort(*field);
}

// Finds rows by the keyText() of these fields, where a search for each of thousands of lines would take too
// long.
inline QHash<QString, Row> rowsByKey(Dataset& rows, std::initializer_list<const char*> fields) {
    QHash<QString, Row> found;
    for (int i = 0; i < rows.count(); ++i) {
        QVariantList key;
        for (const char* field : fields)
            key << rows.at(i).value(field);
        found.insert(keyText(key), rows.at(i));
    }
    return found;
}
inline QHash<QString, Row> rowsByKey(Dataset& rows, const char* field) {
    return rowsByKey(rows, {field});
}
