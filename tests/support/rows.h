#pragma once
#include "core/rules/context.h"

// In the open account set: count("XSD_ZB where SH = 'T'").
inline int count(const QString& from, const QVariantList& values = {}) {
    return FormDM->MainConnection->value("select count(*) from " + from, values).toInt();
}

// The values of one column, joined, in the order of the rows.
inline QString column(const Dataset& rows, const QString& field, QChar between = ' ') {
    QStringList values;
    for (int i = 0; i < rows.count(); ++i)
        values << rows.at(i).text(field);
    return values.join(between);
}

// A line for each row, with blanks between its values.
inline QString linesOf(Database& database, const QString& sql) {
    const Dataset rows = database.select(sql);
    QStringList lines;
    for (int i = 0; i < rows.count(); ++i) {
        const RowView row = rows.at(i);
        QStringList values;
        for (const Column& column : rows.columns())
            values << (column.isNumber() ? QString::number(row.number(column.name) + 0.0, 'g', 14)
                                         : row.text(column.name));
        lines << values.join(' ');
    }
    return lines.join('\n');
}
