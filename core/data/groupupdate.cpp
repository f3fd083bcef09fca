#include "core/data/groupupdate.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"

namespace {

void append(QString& list, const QVariant& value) {
    const QVariant bound = bindable(value);
    if (bound.isNull()) {
        list += u"NULL";
        return;
    }
    QString text = bound.toString();
    if (text.contains(u'\\') || text.contains(u'"'))
        text.replace('\\', "\\\\").replace('"', "\\\"");
    list += u'"';
    list += text;
    list += u'"';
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
    QString list = "{";
    for (const QVariant& value : values) {
        if (list.size() > 1)
            list += u',';
        append(list, value);
    }
    marks_ << QString("cast(? as %1[])").arg(serverType(column));
    values_ << list + '}';
}

QList<Listed> listed(const Database& database, const QVariantList& texts) {
    QList<QVariantList> rows;
    for (const QVariant& text : texts)
        rows << QVariantList{text};
    return listed(database, rows);
}

QList<Listed> listed(const Database& database, const QList<QVariantList>& rows) {
    QSet<QStringList> known;
    QList<QVariantList> once;
    for (const QVariantList& row : rows) {
        QStringList texts;
        for (const QVariant& text : row)
            texts << text.toString();
        if (!known.contains(texts))
            once << row;
        known << texts;
    }
    QList<Listed> result;
    const qsizetype parts = once.isEmpty() ? 0 : once.first().size();
    // A server would take the parts of a row for texts that have upper and lower case.
    if (database.engine() == Database::Engine::Postgres && (once.size() > 8 || parts > 1)) {
        ServerList list;
        for (qsizetype part = 0; part < parts; ++part) {
            QVariantList texts;
            for (const QVariantList& row : std::as_const(once))
                texts << row[part];
            list.add({}, texts);
        }
        return {Listed{"(select * from " + list.sql() + ")", list.values()}};
    }
    for (const QList<QVariantList>& group : inGroups(once)) {
        Listed list;
        for (const QVariantList& row : group)
            list.values << row;
        list.sql = parts == 1 ? marksFor(group.size())
                              : "(values " + QStringList(group.size(), marksFor(parts)).join(", ") + ")";
        result << list;
    }
    return result;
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
