/*
 * Turns the lines of a spreadsheet into rows of a dataset, by a list that says which cell feeds
 * which field. importRows prepares one Codes for each column, then fill carries a cell through
 * entryOf, which undoes what spreadsheets do to values, through Codes::read, which turns names
 * into codes, and through readEntry into the row. A Failure on that path costs only its own row
 * and is kept with its line, while a DatabaseFailure ends the import. Cells are taken in the order
 * of the columns and some steps look at the row as filled so far, so that order matters.
 */
#include "masterdata/pickers/importrows.h"

#include "core/excel/excelreader.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/entry.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/pickers/importcolumns.h"

namespace {

// What a workbook may say for the codes of a column: the code, its name, or both as lists show them.
class Codes {
public:
    // The codes come from the column's choices, from a BM_ table that it refers to, or from both.
    // With neither, codes_ stays empty and read passes texts on unchecked.
    explicit Codes(const Column& column, const QList<Choice>& choices)
        : table_(tableOf(column)), isDrug_(column.name == "YPBM") {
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

    // A code wins over a name, so a text that is both is read as the code. A name counts only when
    // a single row bears it.
    QString read(const QString& caption, const QString& text) const {
        if (text.isEmpty() || codes_.isEmpty())
            return text;
        const QString key = plain(text);
        if (const auto code = codes_.find(key); code != codes_.end())
            return *code;
        const QStringList named = names_.values(key);
        if (named.size() > 1)
            throw Failure(QString("[%1]有%2个叫[%3]，请填写编码！").arg(caption).arg(named.size()).arg(text));
        if (named.isEmpty() && isDrug_)
            return text; // maybe a supplier's own: the document goes by the bar code then, or refuses it
        if (named.isEmpty())
            throw Failure(QString("[%1]的值[%2]不存在！").arg(caption, text));
        return named.first();
    }

private:
    // Takes "BM_XX" out of "BM_XX", "BM_XX.BM" or "BM_XX posted". Anything else gives an empty
    // string, which means no table.
    static QString tableOf(const Column& column) {
        static const QRegularExpression code("^(BM_\\w+)(\\.BM)?( posted)?$");
        return code.match(column.names).captured(1);
    }
    // Stored keys and looked-up texts both pass through here, so "ab 12" finds "AB12".
    static QString plain(const QString& text) {
        static const QRegularExpression blanks("\\s");
        return QString(text).remove(blanks).toUpper();
    }
    // A shared name keeps all its codes in names_, so that read can see that it is ambiguous.
    void add(const RowView& row) {
        const QString code = row.text("BM"), name = row.text("MC");
        codes_.insert(plain(code), code);
        codes_.insert(plain(code + name), code);
        names_.insert(plain(name), code);
    }

    QString table_;
    bool isDrug_;
    QHash<QString, QString> codes_;
    QMultiHash<QString, QString> names_;
};

// Of 13% many write 0.13, of 95% 0.95 or 9.5.
double percentage(double number, bool isDiscount) {
    // Without isDiscount 0.13 gives 13 and 1 stays 1; with it 1 gives 100, 9.5 gives 95, and 95
    // stays.
    if (std::abs(number) < 1 || (isDiscount && number == 1))
        return 100 * number;
    return isDiscount && number <= 10 ? 10 * number : number;
}

// The unit must end the title, but for 数 and a closing bracket: "保质期(月)" gives "月" and "天数" gives
// "天".
QString unitIn(const QString& title) {
    static const QRegularExpression unit("(天|个?月|年)数?\\)?$");
    return unit.match(title).captured(1);
}

// Other programs write amounts as "¥1,200.00", and quantities with their unit.
QString plainNumber(const QString& text, const Column& column, const QString& title, const Row& row) {
    // Commas must part groups of three: "1,200.00" is read as 1200, while "1,20" doesn't match and
    // goes back as it was. A single Chinese character such as 盒 may follow as the unit.
    static const QRegularExpression form(
        R"(^[¥￥]?(-?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)(%|元|天|个月|\p{Han})?$)",
        QRegularExpression::UseUnicodePropertiesOption);
    const QRegularExpressionMatch match =
        form.match(text.normalized(QString::NormalizationForm_KC).remove(' '));
    if (!match.hasMatch())
        return text;
    const double number = match.captured(1).remove(',').toDouble();
    const bool isInteger = column.type == FieldType::Int;
    // A unit in the cell goes before one in the title, which is consulted for whole numbers only.
    const QString own = match.captured(2), unit = own.isEmpty() && isInteger ? unitIn(title) : own;
    // 2年 and 24个月 both give 730; 18个月 gives 547.5, rounded to 548.
    if (isInteger && (unit.endsWith("月") || unit == "年")) // shelf lives are kept in days
        return QString::number(qRound(number * 365 / (unit == "年" ? 1 : 12)));
    // A bare 36 would fit days as well as months and is refused, while 61 and more pass as days.
    if (column.name == "YXQX" && unit.isEmpty() && number > 0 && number <= 60)
        throw Failure(QString("不知是%1天还是%1个月，请在标题中注明，例如[保质期(月)]").arg(number));
    // Any other unit needs a decimal column and a row with JLDW, which it fills when empty. If
    // JLDW already says something else, the text goes on unchanged to readEntry. A filled JLDW
    // column further right is read later and replaces what is set here.
    if (!unit.isEmpty() && !QStringList{"%", "元", "天"}.contains(unit)) {
        if (column.type != FieldType::Decimal || !row.has("JLDW") ||
            (!row.isEmpty("JLDW") && row.text("JLDW") != unit))
            return text;
        row.set("JLDW", unit);
    }
    static const QRegularExpression rates("税率|折扣|加价率"); // a commission may well be 0.5%
    // A % in the cell or the title shows that the number is a percentage already: 0.5% stays 0.5,
    // while a bare 0.5 under 税率 becomes 50.
    const bool mayBeFraction = column.caption.contains(rates) && unit != "%" && !title.contains('%');
    return ShortestNumber(mayBeFraction ? percentage(number, column.caption.contains("折扣")) : number);
}

// A cell as a user would type it. A Failure when the sheet has lost what it said.
QString entryOf(const QVariant& cell, const ImportColumn& from, const Row& row) {
    static const QRegularExpression exponent(R"(^\d(\.\d+)?E\+\d+$)"), lineBreak("\\s*[\\r\\n]+\\s*"),
        writtenDay("^\\d{4}年\\d{1,2}月\\d{1,2}日$");
    if (cell.metaType() == QMetaType::fromType<CellFault>())
        throw Failure(cell.value<CellFault>().text);
    const Column& column = row.column(from.field.field);
    const QString text = cellText(cell);
    // Such a date is no length of time, so the cell counts as empty.
    if (column.name == "YXQX" && readDate(text).isValid()) // many lists call a batch's last day 有效期
        return {};
    // The title is normalized like the cell, so that full-width brackets and percent signs are
    // recognized.
    if (column.isNumber())
        return plainNumber(text, column, from.title.normalized(QString::NormalizationForm_KC), row);
    // A number cell with 2024.1 may have been typed as 2024.10, so January and October can't be
    // told apart. The message uses replace, because arg would take %10 for place marker ten.
    if (column.isDate() && cell.typeId() == QMetaType::Double && text.size() == 6 && text.endsWith(".1"))
        throw Failure(QString("Excel把%10和%1都记成%1，请把该列设为文本后重新填写").replace("%1", text));
    // Dates are left to readEntry, and a memo keeps its line breaks.
    if (!column.isText() || column.type == FieldType::Memo)
        return text;
    // 1e15 is the first number with sixteen digits, so a code of thirteen passes. The pattern
    // catches long codes that had already become text such as 6.9E+12.
    if ((cell.typeId() == QMetaType::Double && std::abs(cell.toDouble()) >= 1e15) ||
        exponent.match(text).hasMatch())
        throw Failure("Excel只记住数字的前15位，请把该列设为文本后重新填写");
    // Yes-or-no columns: 是 gives T, an empty cell stays empty so that fill skips it, and any other
    // text gives F.
    if (from.field.choices.isEmpty() && (column.defaultValue == "T" || column.defaultValue == "F"))
        return QStringList{"✓", "√", "是", "T", "1", "Y", "YES", "TRUE", "启用", "允许"}.contains(
                   text.toUpper())
                   ? "T"
               : text.isEmpty() ? text
                                : "F";
    if (writtenDay.match(text).hasMatch() && readDate(text).isValid()) // too long for a birthday's cell
        return readDate(text).toString(Qt::ISODate);
    // A name wrapped over two lines is joined without a blank between the parts.
    return QString(text).remove(lineBreak);
}

// One text cell with such a word is enough. "合 计" and "本页小计：120" match, but "合计表" doesn't, so a
// name that merely begins that way is kept.
bool isSum(const QVariantList& cells) {
    static const QRegularExpression word(R"(^(本页|总)?(合|总|小|共)\s*计([:：(].*)?$)");
    return std::any_of(cells.begin(), cells.end(), [](const QVariant& cell) {
        return cell.typeId() == QMetaType::QString && word.match(cell.toString().trimmed()).hasMatch();
    });
}

// The line break keeps the fields apart: "A" with "BC" and "AB" with "C" give different keys.
QString keyOf(const RowView& row, const QStringList& key) {
    QStringList values;
    for (const QString& field : key)
        values << row.text(field).toUpper();
    return values.join('\n');
}

// Receipts propose a drug's purchase price as they track prices: without tax, unless that was chosen.
void takeOutTax(const Row& drug, const QList<ImportColumn>& columns) {
    // 不含税 and 未含税 contain 含税 too, which the look-behind rules out.
    const auto isTaxed = [](const ImportColumn& column) {
        static const QRegularExpression taxed("(?<![不未])含税");
        return column.field.field == "JJ" && column.title.contains(taxed);
    };
    if (!std::ranges::any_of(columns, isTaxed) || drug.isEmpty("JJ") ||
        FormDM->PurchasePriceField.endsWith("_HS"))
        return;
    // Needs the filled row, since the tax rate may stand in a column after the price. At 13
    // percent, 113 becomes 100.
    drug.set("JJ",
             FormatNumber(FormDM->DecimalsOf("JJ"), drug.number("JJ") / (1 + taxRateOf(drug) / 100), true));
}

// A workbook computes with more decimals than a cell here takes, and a price per gram needs more.
QString shortened(const QString& exact, const ImportField& field, QMap<QString, QString>& coarse) {
    // Notes a loss instead of throwing, because fill may still forgive it. With two decimals 0.004
    // becomes 0.00, off by more than a hundredth of itself, and is noted; 12.345 moves by about
    // 0.005 and passes.
    const double before = exact.toDouble();
    const QString after = FormatNumber(FormDM->DecimalsOf(field.field), before, true);
    if (FormDM->fieldDecimals.contains(field.field) &&
        std::abs(after.toDouble() - before) > std::abs(before) / 100)
        coarse[field.field] = QString("[%1]的值[%2]会变成%3，请先在[帐套选项]中增加小数位数！")
                                  .arg(field.caption, exact, after);
    return after;
}

// Takes what the cells say into a row.
void fill(const Row& row, const QVariantList& cells, int line, const QList<ImportColumn>& columns,
          const QList<Codes>& codes) {
    QMap<QString, QString> coarse; // refusals, by field
    for (int i = 0; i < columns.size(); ++i) {
        const ImportField& field = columns[i].field;
        const int cell = columns[i].cell;
        const Column& column = row.column(field.field);
        QString value;
        try {
            // A line that is shorter than the others yields an invalid cell here, which reads as
            // empty.
            value = entryOf(cells.value(cell), columns[i], row);
        } catch (const Failure& failure) {
            // What entryOf refuses is a matter of the sheet, so the message gets the cell's
            // address, such as C5.
            throw Failure(QString("[%1]单元格%2%3：%4")
                              .arg(field.caption, columnLetter(cell), QString::number(line), failure.text()));
        }
        value = readEntry(column, 4, field.caption, codes[i].read(field.caption, value));
        if (field.required && value.isEmpty())
            throw Failure(QString("[%1]没有填写！").arg(field.caption));
        // An empty cell overwrites nothing: the row keeps what it holds already, such as a unit
        // taken from a quantity.
        if (value.isEmpty())
            continue;
        row.set(field.field, column.type == FieldType::Decimal ? shortened(value, field, coarse) : value);
    }
    const auto says = [&](const char* amount) { return row.has(amount) && !row.isEmpty(amount); };
    // With JE or HJ filled, losses in fields that start with DJ are forgiven. This waits until the
    // loop is over, as the amount may stand in a later column.
    if (says("JE") || says("HJ"))
        coarse.removeIf([](const auto& refusal) { return refusal.key().startsWith("DJ"); });
    // The map is sorted by field, so this is the refusal with the lowest field name, not that of
    // the leftmost column.
    if (!coarse.isEmpty())
        throw Failure(coarse.first());
    takeOutTax(row, columns);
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
        // Drops the time of day.
        return cell.toDate().toString(Qt::ISODate);
    default:
        return cell.toString().trimmed();
    }
}

std::optional<ImportResult> importRows(const QList<QVariantList>& sheet, int firstRow,
                                       const QList<ImportColumn>& columns, Dataset& rows,
                                       const CompleteRow& complete, const std::function<bool()>& step,
                                       const QStringList& key) {
    // In the same order as the columns, because fill uses one index for both.
    QList<Codes> codes;
    for (const ImportColumn& column : columns)
        codes << Codes(rows.column(column.field.field), column.field.choices);
    // The loop below doesn't extend this set, so two equal lines of the sheet don't make each
    // other known. Without a key it stays empty and no row is reported as known.
    QSet<QString> before;
    for (int i = 0; i < rows.count() && !key.isEmpty(); ++i)
        before << keyOf(rows.at(i), key);

    // The good rows go into a copy, which takes the place of the rows only when all is read.
    Dataset all = rows;
    ImportResult result;
    for (int i = firstRow; i < sheet.size(); ++i) {
        if (!step())
            return std::nullopt;
        // Only the imported columns count here, while isSum looks at the whole line, since its
        // word may stand in a column that isn't imported.
        const bool isBlank = std::all_of(columns.begin(), columns.end(), [&](const ImportColumn& column) {
            const QString text = cellText(sheet[i].value(column.cell));
            return text.isEmpty() || text == "0"; // of a formula that was copied on
        });
        if (isBlank || isSum(sheet[i]))
            continue;
        const Row row = all.append();
        try {
            fill(row, sheet[i], i + 1, columns, codes);
            if (complete)
                complete(row);
            // Comes after complete, so that a row refused there doesn't lend its code to later
            // ones.
            for (Codes& known : codes)
                known.take(row, rows.table());
            if (before.contains(keyOf(row, key)))
                result.known.insert(row.id(), i + 1);
            ++result.added;
        } catch (const DatabaseFailure&) {
            // Leaves `rows` as they were, for only the copy has changed.
            throw;
        } catch (const Failure& failure) {
            // The row was appended before it was filled, so a refused one has to be taken out
            // again.
            all.remove(row);
            result.refused.append({i + 1, failure.text()});
        }
    }
    rows = all;
    return result;
}
