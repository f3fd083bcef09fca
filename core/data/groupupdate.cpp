/*
 * Puts many values or rows into one SQL statement. Values go column by column into Postgres array
 * literals, each bound to one mark, and unnest() makes rows of them again. The lookups first drop
 * repeated texts, then take such arrays or plain marks in groups, depending on the engine; the
 * group update uses arrays alone. Marks, values and column names match only by position, so they
 * have to be added in the same order.
 */
#include "core/data/groupupdate.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"

namespace {

// Adds one element to an array literal. NULL without quotes means no value; everything else is
// quoted, so that the text NULL stays a text and a comma inside a text doesn't split it.
void append(QString& list, const QVariant& value) {
    const QVariant bound = bindable(value);
    if (bound.isNull()) {
        list += u"NULL";
        return;
    }
    QString text = bound.toString();
    // Backslashes come first, or those put before the quotes would be doubled again.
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
        // The brace alone has length 1 and even an empty text adds two quotes, so an empty text
        // and a null give {"",NULL}.
        if (list.size() > 1)
            list += u',';
        append(list, value);
    }
    marks_ << QString("cast(? as %1[])").arg(serverType(column));
    values_ << list + '}';
}

namespace {

QList<QVariantList> withoutRepetitions(const QList<QVariantList>& rows) {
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
    return once;
}

// Turns rows into columns: (a, 1) and (b, 2) become the lists a, b and 1, 2. It needs at least one
// row, and the first tells how many values each has.
ServerList listOf(const QList<QVariantList>& rows) {
    ServerList list;
    for (qsizetype part = 0; part < rows.first().size(); ++part) {
        QVariantList texts;
        for (const QVariantList& row : rows)
            texts << row[part];
        list.add({}, texts);
    }
    return list;
}

} // namespace

QList<Listed> listed(const Database& database, const QVariantList& texts) {
    QList<QVariantList> rows;
    for (const QVariant& text : texts)
        rows << QVariantList{text};
    // Comes before the grouping, or one text could stand in two groups and find its rows twice.
    rows = withoutRepetitions(rows);
    if (database.engine() == Database::Engine::Postgres && rows.size() > 8) {
        const ServerList list = listOf(rows);
        return {Listed{"(select " + list.sql() + ")", list.values()}};
    }
    QList<Listed> result;
    for (const QList<QVariantList>& group : inGroups(rows)) {
        Listed list{marksFor(group.size()), {}};
        for (const QVariantList& text : group)
            list.values << text;
        result << list;
    }
    return result;
}

QList<Listed> listedPairs(const Database& database, const QList<QVariantList>& pairs) {
    const QList<QVariantList> rows = withoutRepetitions(pairs);
    QList<Listed> result;
    if (database.engine() == Database::Engine::Postgres && !rows.isEmpty()) {
        const ServerList list = listOf(rows);
        return {Listed{list.sql() + " K (column1, column2)", list.values()}};
    }
    for (const QList<QVariantList>& group : inGroups(rows)) {
        Listed list{"(values " + QStringList(group.size(), marksFor(2)).join(", ") + ") K", {}};
        for (const QVariantList& pair : group)
            list.values << pair;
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
    // Other identifying columns are compared too, unless the key or the fields cover them already
    // or the rows lack them.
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
        // Two nulls count as equal here; with = a row whose stored value is null would never be
        // found.
        conditions << QString("T.%1 is not distinct from V.old_%1").arg(field);
    }
    // With key id and field price, V has the columns id, new_price and old_price: three marks,
    // whether for 2 rows or 200. An answer below the number of rows means that some no longer
    // matched.
    return server.execute(
        QString("update %1 T set %2 from %3 V (%4) where %5")
            .arg(table.name, assignments.join(", "), list.sql(), names.join(", "), conditions.join(" and ")),
        list.values());
}
