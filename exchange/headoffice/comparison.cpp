/*
 * Compares the documents that two sides of an exchange hold, reading both databases and changing
 * neither. differingDocuments() compares the content of given documents, header and parts alike,
 * while documentsToCome() compares only which audited numbers each partner has. The Catalogue
 * decides which tables and columns take part, and keyText() makes the keys under which both sides'
 * rows meet.
 */
#include "exchange/headoffice/comparison.h"

#include "core/data/catalogue.h"
#include "core/rules/documentkinds.h"
#include "documents/lockedrows.h"
#include "documents/received.h"

namespace {

// What a document says, whatever has been settled, delivered or booked of it since: whom and what it names,
// and these.
QStringList contentOf(const TableInfo& table) {
    static const QSet<QString> said = {"ID",   "RQ",   "ZHJ",  "ZJE",  "HJ",  "JE",  "DXJF", "YYJE", "LX",
                                       "SCPH", "SL",   "XSCB", "DBCB", "XJS", "XTX", "BCJF", "CZJE", "DTX",
                                       "SCRQ", "YXQZ", "JSJE", "TJE",  "YSE", "YFE", "DJID", "KMBM", "SFZH"};
    QStringList fields;
    // A column counts if it is listed above, or if its names entry is filled and has no dot.
    // Differences in other columns go unnoticed, so a new column that belongs to the content may
    // have to be added to the list.
    for (const Column& column : table.columns)
        if (said.contains(column.name) || (!column.names.isEmpty() && !column.names.contains('.')))
            fields << column.name;
    return fields;
}

bool saysTheSame(const RowView& known, const RowView& copy, const QStringList& content) {
    return std::ranges::all_of(content, [&](const QString& field) {
        // A field that one side lacks can't be compared and counts as the same. The others are
        // compared by type, so that 5 and 5.0 in a number column don't count as a difference.
        if (!known.has(field) || !copy.has(field))
            return true;
        if (known.column(field).isDate())
            return known.date(field) == copy.date(field);
        return known.column(field).isNumber() ? known.number(field) == copy.number(field)
                                              : known.text(field) == copy.text(field);
    });
}

// The numbers of audited documents, by partner.
QHash<QString, QSet<QString>> documentsOfPartners(ExchangeSide& side, const QString& table,
                                                  const QVariantList& codes) {
    QHash<QString, QSet<QString>> numbers;
    // A side without the table gets no groups and so counts as having no documents.
    for (const QVariantList& group : side.has(table) ? inGroups(codes) : QList<QVariantList>()) {
        const Dataset found = side.database.select(
            "select ID, DWBM from " + table + " where SH = 'T' and DWBM in " + marksFor(group.size()), group,
            table);
        for (int i = 0; i < found.count(); ++i)
            numbers[keyText({found.at(i).value("DWBM")})] << keyText({found.at(i).value("ID")});
    }
    return numbers;
}

} // namespace

QStringList partsOf(const QString& headerTable) {
    QStringList parts;
    // The last two letters of the header's name are exchanged: ABZB would lead to ABMX and ABJS.
    // Names that the catalogue doesn't know are left out.
    for (const char* ending : {"MX", "JS"})
        if (const TableInfo* part = Catalogue::instance().table(headerTable.chopped(2) + ending))
            parts << part->name;
    return parts;
}

QSet<QString> differingDocuments(ExchangeSide& from, ExchangeSide& to, const QString& table,
                                 const QVariantList& numbers) {
    QSet<QString> found;
    for (const QString& part : QStringList{table} + partsOf(table)) {
        // A part that one side doesn't have at all makes no document differ.
        if (!from.has(part) || !to.has(part))
            continue;
        const QStringList content = contentOf(*Catalogue::instance().table(part));
        const auto isSame = [&](const RowView& row, const RowView& copy) {
            return saysTheSame(row, copy, content);
        };
        Dataset copied = from.rowsOf(part, numbers, content), present = to.rowsOf(part, numbers, content);
        const auto copies = groupedBy(copied, "ID"), known = groupedBy(present, "ID");
        // Rows are compared pairwise in the order they were read, and their count must agree:
        // three lines against two differ even if the first two match. A number without rows on
        // either side is equal.
        for (const QVariant& number : numbers)
            if (const QString key = keyText({number});
                !std::ranges::equal(known.value(key), copies.value(key), isSame))
                found << key;
    }
    return found;
}

QHash<QString, QString> documentsToCome(ExchangeSide& from, ExchangeSide& to, const QVariantList& codes) {
    QHash<QString, QString> titles;
    for (const TableInfo& table : Catalogue::instance().tables()) {
        const ReceivedKind* kind = table.column("DWBM") ? receivedKind(table.name) : nullptr;
        if (!kind || codes.isEmpty())
            continue;
        const auto here = documentsOfPartners(from, table.name, codes),
                   there = documentsOfPartners(to, table.name, codes);
        // A surplus on either side counts: numbers 1 and 2 here against 1 there keep the partner
        // waiting. Partners without documents on both sides compare as two empty sets. If several
        // tables differ, the title of the last one remains.
        for (const QVariant& code : codes)
            if (const QString key = keyText({code}); here.value(key) != there.value(key))
                titles.insert(key, documentKind(kind->code).title);
    }
    return titles;
}
