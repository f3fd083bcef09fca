#include "masterdata/pickers/importrows.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/lists.h"

namespace {

// Codes of a table by what a workbook may call them: the code itself, or a name that no other code has.
QHash<QString, QString> codesOf(const QString& table) {
    QHash<QString, QString> codes;
    if (table.isEmpty())
        return codes;
    const QString known = knownTable(table, {"BM", "MC"}).name;
    const Dataset rows = FormDM->MainConnection->select("select BM, MC from " + known, {}, known);
    for (int i = 0; i < rows.count(); ++i) {
        const QString name = rows.at(i).text("MC").toUpper();
        codes.insert(name, codes.contains(name) ? QString() : rows.at(i).text("BM"));
    }
    for (int i = 0; i < rows.count(); ++i)
        codes.insert(rows.at(i).text("BM").toUpper(), rows.at(i).text("BM"));
    return codes;
}

} // namespace

QString cellText(const QVariant& cell) {
    switch (cell.typeId()) {
    case QMetaType::Double: // amounts that a formula left have sixteen digits
        return ShortestNumber(cell.toDouble());
    case QMetaType::Bool:
        return cell.toBool() ? "T" : "F";
    case QMetaType::QDate:
    case QMetaType::QDateTime:
        return cell.toDate().toString(Qt::ISODate);
    default:
        return cell.toString().trimmed();
    }
}

std::optional<ImportResult> importRows(const QList<QVariantList>& sheet, int firstRow,
                                       const QList<ImportColumn>& columns, Dataset& rows,
                                       const CompleteRow& complete, const std::function<bool()>& step) {
    QList<QHash<QString, QString>> codes;
    for (const ImportColumn& column : columns)
        codes << codesOf(column.field.table);

    // The good rows go into a copy, which takes the place of the rows only when all is read.
    Dataset all = rows;
    ImportResult result;
    for (int i = firstRow; i < sheet.size(); ++i) {
        if (!step())
            return std::nullopt;
        QStringList values;
        for (const ImportColumn& column : columns)
            values << cellText(sheet[i].value(column.cell));
        if (values.join("").isEmpty())
            continue;
        const Row row = all.append();
        try {
            for (int k = 0; k < columns.size(); ++k) {
                const ImportField& field = columns[k].field;
                QString value = values[k];
                if (!field.table.isEmpty() && !value.isEmpty()) {
                    value = codes[k].value(value.toUpper());
                    if (value.isEmpty())
                        throw Failure(QString("[%1]的值[%2]不存在！").arg(field.caption, values[k]));
                }
                value = readEntry(rows.column(field.field), 4, field.caption, value);
                if (field.required && value.isEmpty())
                    throw Failure(QString("[%1]没有填写！").arg(field.caption));
                if (value.isEmpty())
                    continue;
                // A workbook computes with more decimals than a cell here takes.
                if (rows.column(field.field).type == FieldType::Decimal)
                    value = FormatNumber(FormDM->DecimalsOf(field.field), value.toDouble(), true);
                row.set(field.field, value);
            }
            if (complete)
                complete(row);
            ++result.added;
        } catch (const DatabaseFailure&) {
            throw;
        } catch (const Failure& failure) {
            all.remove(row);
            result.refused.append({i + 1, failure.text()});
        }
    }
    rows = all;
    return result;
}
