#include "core/data/groupupdate.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"

namespace {

QString element(const QVariant& value) {
    const QVariant bound = bindable(value);
    return bound.isNull() ? QStringLiteral("NULL")
                          : '"' + bound.toString().replace('\\', "\\\\").replace('"', "\\\"") + '"';
}

QString serverType(const Column& column) {
    return column.isText()                      ? "citext"
           : column.type == FieldType::Decimal  ? "numeric"
           : column.type == FieldType::Date     ? "date"
           : column.type == FieldType::DateTime ? "timestamp"
                                                : "integer";
}

} // namespace

void ServerList::add(const Column& column, const QVariantList& values) {
    QStringList elements;
    for (const QVariant& value : values)
        elements << element(value);
    marks_ << QString("cast(? as %1[])").arg(serverType(column));
    values_ << '{' + elements.join(',') + '}';
}

int updateGroup(Database& server, const TableInfo& table, const QStringList& fields,
                const QList<RowView>& rows) {
    ServerList list;
    QStringList names, assignments, conditions;
    const auto add = [&](const QString& name, const QString& field, auto valueOf) {
        QVariantList values;
        for (const RowView& row : rows)
            values << valueOf(row);
        names << name;
        list.add(*table.column(field), values);
    };
    for (const QString& part : table.key) {
        add(part, part, [&](const RowView& row) { return row.value(part); });
        conditions << QString("T.%1 = V.%1").arg(part);
    }
    for (const Column& column : table.columns)
        if (const QString& field = column.name; table.identifies(field) && !table.isKey(field) &&
                                                !fields.contains(field) && rows.first().has(field)) {
            add("old_" + field, field, [&](const RowView& row) { return row.value(field); });
            conditions << QString("T.%1 is not distinct from V.old_%1").arg(field);
        }
    for (const QString& field : fields) {
        add("new_" + field, field, [&](const RowView& row) { return row.value(field); });
        add("old_" + field, field, [&](const RowView& row) { return row.stored(field); });
        assignments << QString("%1 = V.new_%1").arg(field);
        conditions << QString("T.%1 is not distinct from V.old_%1").arg(field);
    }
    return server.execute(
        QString("update %1 T set %2 from %3 V (%4) where %5")
            .arg(table.name, assignments.join(", "), list.sql(), names.join(", "), conditions.join(" and ")),
        list.values());
}
