#include "core/data/groupupdate.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"

QString typedMark(const Column& column) {
    return column.isText()                      ? "cast(? as citext)"
           : column.type == FieldType::Decimal  ? "cast(? as numeric)"
           : column.type == FieldType::Date     ? "cast(? as date)"
           : column.type == FieldType::DateTime ? "cast(? as timestamp)"
                                                : "cast(? as integer)";
}

int updateGroup(Database& server, const TableInfo& table, const QStringList& fields,
                const QList<RowView>& rows) {
    QStringList names, marks, assignments, conditions;
    for (const QString& part : table.key) {
        names << part;
        marks << typedMark(*table.column(part));
        conditions << QString("T.%1 = V.%1").arg(part);
    }
    for (const QString& field : fields) {
        names << "new_" + field << "old_" + field;
        marks << QStringList(2, typedMark(*table.column(field)));
        assignments << QString("%1 = V.new_%1").arg(field);
        conditions << QString("T.%1 is not distinct from V.old_%1").arg(field);
    }
    QVariantList values;
    for (const RowView& row : rows) {
        for (const QString& part : table.key)
            values << row.value(part);
        for (const QString& field : fields)
            values << row.value(field) << row.stored(field);
    }
    return server.execute(QString("update %1 T set %2 from (values %3) V (%4) where %5")
                              .arg(table.name, assignments.join(", "),
                                   QStringList(rows.size(), "(" + marks.join(", ") + ")").join(", "),
                                   names.join(", "), conditions.join(" and ")),
                          values);
}
