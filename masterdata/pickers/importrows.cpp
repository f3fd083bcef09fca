#include "masterdata/pickers/importrows.h"

#include "core/excel/excelreader.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/pickers/importcolumns.h"

namespace {

// What a workbook may say for the codes of a column: the code, its name, or both as lists show them.
class Codes {
public:
    explicit Codes(const Column& column, const QList<Choice>& choices) : table_(tableOf(column)) {
        for (const Choice& choice : choices) {
            codes_.insert(plain(choice.value), choice.value);
            codes_.insert(plain(choice.text), choice.value);
        }
        if (table_.isEmpty())
            return;
        codes_.insert(plain(column.defaultValue), column.defaultValue); // "*" is above a tree
        const QString known = knownTable(table_, {"BM", "MC"}).name;
        const Dataset rows = FormDM->MainConnection->select("select BM, MC from " + known, {}, known);
        for (int i = 0; i < rows.count(); ++i)
            add(rows.at(i));
    }

    // A row of this workbook may be named by those that follow.
    void take(const RowView& row, const QString& table) {
        if (table == table_)
            add(row);
    }

    QString read(const QString& caption, const QString& text) const {
        if (text.isEmpty() || codes_.isEmpty())
            return text;
        const QString key = plain(text);
        if (const auto code = codes_.find(key); code != codes_.end())
            return *code;
        const QStringList named = names_.values(key);
        if (named.size() > 1)
            throw Failure(QString("[%1]有%2个叫[%3]，请填写编码！").arg(caption).arg(named.size()).arg(text));
        if (named.isEmpty())
            throw Failure(QString("[%1]的值[%2]不存在！").arg(caption, text));
        return named.first();
    }

private:
    static QString tableOf(const Column& column) {
        static const QRegularExpression code("^(BM_\\w+)(\\.BM)?( posted)?$");
        return code.match(column.names).captured(1);
    }
    static QString plain(const QString& text) {
        static const QRegularExpression blanks("\\s");
        return QString(text).remove(blanks).toUpper();
    }
    void add(const RowView& row) {
        const QString code = row.text("BM"), name = row.text("MC");
        codes_.insert(plain(code), code);
        codes_.insert(plain(code + name), code);
        names_.insert(plain(name), code);
    }

    QString table_;
    QHash<QString, QString> codes_;
    QMultiHash<QString, QString> names_;
};

// Other programs write amounts as "¥1,200.00", and quantities with their unit.
QString plainNumber(const QString& text, const Column& column, const Row& row) {
    static const QRegularExpression form(
        R"(^[¥￥]?(-?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)(%|元|天|个月|\p{Han})?$)",
        QRegularExpression::UseUnicodePropertiesOption);
    const QRegularExpressionMatch match =
        form.match(text.normalized(QString::NormalizationForm_KC).remove(' '));
    if (!match.hasMatch())
        return text;
    const QString unit = match.captured(2);
    if (column.type == FieldType::Int &&
        (unit.endsWith("月") || unit == "年")) // shelf lives are kept in days
        return QString::number(qRound(match.captured(1).toDouble() * 365 / (unit == "年" ? 1 : 12)));
    if (!unit.isEmpty() && !QStringList{"%", "元", "天"}.contains(unit)) {
        if (column.type != FieldType::Decimal || !row.has("JLDW") ||
            (!row.isEmpty("JLDW") && row.text("JLDW") != unit))
            return text;
        row.set("JLDW", unit);
    }
    return match.captured(1).remove(',');
}

// A cell as a user would type it. A Failure when the sheet has lost what it said.
QString entryOf(const QVariant& cell, const ImportField& field, const Row& row) {
    static const QRegularExpression exponent(R"(^\d(\.\d+)?E\+\d+$)"), lineBreak("\\s*[\\r\\n]+\\s*");
    if (cell.metaType() == QMetaType::fromType<CellFault>())
        throw Failure(cell.value<CellFault>().text);
    const Column& column = row.column(field.field);
    QString text = cellText(cell);
    if (column.isNumber())
        return plainNumber(text, column, row);
    if (!column.isText() || column.type == FieldType::Memo)
        return text;
    if ((cell.typeId() == QMetaType::Double && std::abs(cell.toDouble()) >= 1e15) ||
        exponent.match(text).hasMatch())
        throw Failure("Excel只记住数字的前15位，请把该列设为文本后重新填写");
    if (field.choices.isEmpty() && (column.defaultValue == "T" || column.defaultValue == "F"))
        return QStringList{"✓", "√", "是", "T", "1"}.contains(text) ? "T" : text.isEmpty() ? text : "F";
    return text.remove(lineBreak);
}

bool isSum(const QVariantList& cells) {
    static const QRegularExpression word(R"(^(本页|总)?(合|总|小|共)\s*计([:：(].*)?$)");
    return std::any_of(cells.begin(), cells.end(), [](const QVariant& cell) {
        return cell.typeId() == QMetaType::QString && word.match(cell.toString().trimmed()).hasMatch();
    });
}

QString keyOf(const RowView& row, const QStringList& key) {
    QStringList values;
    for (const QString& field : key)
        values << row.text(field).toUpper();
    return values.join('\n');
}

// Takes what the cells say into a row.
void fill(const Row& row, const QVariantList& cells, int line, const QList<ImportColumn>& columns,
          const QList<Codes>& codes) {
    for (int i = 0; i < columns.size(); ++i) {
        const auto& [field, cell] = columns[i];
        const Column& column = row.column(field.field);
        QString value;
        try {
            value = entryOf(cells.value(cell), field, row);
        } catch (const Failure& failure) {
            throw Failure(QString("[%1]单元格%2%3：%4")
                              .arg(field.caption, columnLetter(cell), QString::number(line), failure.text()));
        }
        value = readEntry(column, 4, field.caption, codes[i].read(field.caption, value));
        if (field.required && value.isEmpty())
            throw Failure(QString("[%1]没有填写！").arg(field.caption));
        if (value.isEmpty())
            continue;
        // A workbook computes with more decimals than a cell here takes.
        if (column.type == FieldType::Decimal)
            value = FormatNumber(FormDM->DecimalsOf(field.field), value.toDouble(), true);
        row.set(field.field, value);
    }
}

} // namespace

QString cellText(const QVariant& cell) {
    if (cell.metaType() == QMetaType::fromType<CellFault>())
        return cell.value<CellFault>().text;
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
                                       const CompleteRow& complete, const std::function<bool()>& step,
                                       const QStringList& key) {
    QList<Codes> codes;
    for (const ImportColumn& column : columns)
        codes << Codes(rows.column(column.field.field), column.field.choices);
    QSet<QString> before;
    for (int i = 0; i < rows.count() && !key.isEmpty(); ++i)
        before << keyOf(rows.at(i), key);

    // The good rows go into a copy, which takes the place of the rows only when all is read.
    Dataset all = rows;
    ImportResult result;
    for (int i = firstRow; i < sheet.size(); ++i) {
        if (!step())
            return std::nullopt;
        const bool isBlank = std::all_of(columns.begin(), columns.end(), [&](const ImportColumn& column) {
            return cellText(sheet[i].value(column.cell)).isEmpty();
        });
        if (isBlank || isSum(sheet[i]))
            continue;
        const Row row = all.append();
        try {
            fill(row, sheet[i], i + 1, columns, codes);
            if (complete)
                complete(row);
            for (Codes& known : codes)
                known.take(row, rows.table());
            if (before.contains(keyOf(row, key)))
                result.known.insert(row.id(), i + 1);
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
