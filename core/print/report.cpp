/*
 * Finds the value behind a name in a template and turns it into the text that is printed.
 * PageValues::text() is the way in: it tests the user's rights, answers what belongs to the page,
 * then asks the window's own function and the row at hand. What is left goes to
 * GetDocumentReportValue(), which reads the document's datasets or lets lookUp() query the
 * database, and is remembered for the life of the PageValues. No value at all means an unknown
 * name, while an empty one means known but blank or withheld. The Report is held by reference and
 * must outlive its PageValues.
 */
#include "core/print/report.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"

namespace {

struct LookUp {
    const char* table;
    const char* key;   // column of the looked-up table
    const char* field; // what the document calls it
};

const LookUp lookUps[] = {
    {"BM_WLDW", "BM", "DWBM"}, {"BM_BM", "BM", "BMBM"},    {"BM_YP", "BM", "YPBM"},
    {"BM_YG", "BM", "JBRBM"},  {"CFD_ZB", "ID", "ID_CFD"},
};

bool sameName(const QString& one, QAnyStringView other) {
    return QAnyStringView::compare(one, other, Qt::CaseInsensitive) == 0;
}

bool isHeader(const Report& report, const QString& table) {
    return sameName(table, u"SQL_ZB") || sameName(table, report.header.table());
}

bool isLines(const Report& report, const QString& table) {
    return sameName(table, u"SQL_MX") || sameName(table, report.lines.table());
}

// Where the value of a name comes from; one without a name for what isn't stored.
Column columnOf(const Report& report, const QString& name) {
    // "SQL_MX.JE" splits into SQL_MX and JE. A bare name is sought in the lines before the header.
    const QString table = name.section(u'.', 0, -2), field = name.section(u'.', -1);
    if (table.isEmpty())
        return report.lines.has(field) ? report.lines.column(field) : report.header.column(field);
    if (isHeader(report, table))
        return report.header.column(field);
    if (isLines(report, table) || sameName(table, u"SUM"))
        return report.lines.column(field);
    const Column* column = Catalogue::instance().column(table, field);
    return column ? *column : Column();
}

// A document names its partner; how a member can be reached is for those who may see members.
bool mayReach(const QVariant& partner) {
    return hasOtherRight("HY_SEE") ||
           FormDM->MainConnection->value("select DWLX from BM_WLDW where BM = ?", {partner}).toInt() != 3;
}

// Before and after a posting a balance would tell the amount of a document.
bool seesAmounts(const RowView& header) {
    return std::ranges::all_of(QStringList{"YJS", "ZHJ", "ZJE"}, [&](const QString& amount) {
        return !header.has(amount) || maySee(header.column(amount));
    });
}

std::optional<QVariant> lookUp(const Report& report, const QString& table, const QString& field,
                               const RowView& line) {
    // The column's name goes into the SQL text below, so it is taken from the catalogue and not
    // from the template.
    const Column* column = Catalogue::instance().column(table, field);
    if (!column || column->type == FieldType::Blob)
        return {};
    Database& database = *FormDM->MainConnection;
    if (sameName(table, u"GG_XTBL"))
        return database.value("select " + column->name + " from GG_XTBL where ID=1");
    for (const LookUp& entry : lookUps) {
        if (!sameName(table, entry.table))
            continue;
        const RowView header = report.headerRow();
        // A line that carries the code itself goes before the header, so each line can show its
        // own employee or prescription.
        const RowView& row = line && line.has(entry.field) ? line : header;
        // A code that the user may not see withholds what it leads to.
        if (!row || row.isEmpty(entry.field) || !maySee(row.column(entry.field)))
            return QVariant();
        // Code and name of a partner pass this test; his other texts need the right to reach him,
        // and his numbers, below, the right to the document's amounts.
        if (sameName(table, u"BM_WLDW") && !column->isNumber() && !sameName(field, u"BM") &&
            !sameName(field, u"MC") && !mayReach(row.value(entry.field)))
            return QVariant();
        if (sameName(table, u"BM_WLDW") && column->isNumber() && header && !seesAmounts(header))
            return QVariant();
        return database.value("select " + column->name + " from " + entry.table + " where " + entry.key +
                                  "=?",
                              {row.value(entry.field)});
    }
    return {};
}

} // namespace

RowView Report::headerRow() const {
    // The result is an empty view when the header has no rows, so callers test it before they
    // read.
    const RowView current = header.current();
    return current || header.isEmpty() ? current : header.at(0);
}

QString Report::name() const {
    const RowView row = headerRow();
    return (title + " " + (row && row.has("ID") ? row.text("ID") : QString())).trimmed();
}

QString Report::summed() const {
    return !sumField.isEmpty() ? sumField : lines.has("HJ") ? "HJ" : "JE";
}

std::optional<QVariant> GetDocumentReportValue(const Report& report, const QString& name,
                                               const RowView& line) {
    // The rights to the document's own columns are tested by PageValues::text() before it asks
    // here.
    if (const auto dot = name.indexOf('.'); dot > 0) {
        const QString table = name.left(dot), field = name.mid(dot + 1);
        const bool ofHeader = isHeader(report, table);
        if (ofHeader || isLines(report, table)) {
            // Without a line given, a name of the lines is known but blank; a header name takes
            // the header row whichever line is at hand.
            const RowView row = ofHeader ? report.headerRow() : line;
            const Dataset& dataset = ofHeader ? report.header : report.lines;
            if (!dataset.has(field))
                return {};
            // Who took an audit back hasn't approved the document.
            if (sameName(field, u"SHR") && row && row.has("SH") && !row.flag("SH"))
                return QVariant();
            return row ? row.value(field) : QVariant();
        }
        if (sameName(table, u"SUM") && report.lines.has(field))
            return report.lines.sum(field);
        return lookUp(report, table, field, line);
    }
    if (sameName(name, u"TITLE"))
        return FormDM->CompanyName + report.title;
    if (sameName(name, u"DXJE"))
        return AmountInWords(report.amount);
    if (sameName(name, u"XXJE"))
        return report.amount;
    if (sameName(name, u"NOW"))
        return QDateTime::currentDateTime();
    if (sameName(name, u"CZYBM"))
        return FormDM->UserCode;
    if (sameName(name, u"RECORDCOUNT"))
        return report.lines.count();
    return {};
}

QString printedText(const QVariant& value, const QString& field) {
    switch (value.typeId()) {
    case QMetaType::Double:
        return FormatNumber(FormDM->DecimalsOf(field), value.toDouble(), true);
    case QMetaType::QDate:
        return value.toDate().toString(Qt::ISODate);
    case QMetaType::QDateTime: {
        const QDateTime moment = value.toDateTime();
        // A moment at midnight exactly counts as a mere day and loses its time.
        return moment.toString(moment.time() == QTime(0, 0) ? u"yyyy-MM-dd" : u"yyyy-MM-dd HH:mm:ss");
    }
    default:
        return value.toString();
    }
}

PageValues::PageValues(const Report& report, int rows) : rows(rows), report_(report) {}

double PageValues::pageSum() const {
    const QString field = report_.summed();
    double sum = 0;
    for (int i = first; i < first + count; ++i)
        sum += report_.lines.at(i).number(field);
    return snapped(sum);
}

bool PageValues::isHidden(const QString& name) const {
    static const QStringList secret{"MM", "AdminPassword", "Fingerprint"};
    // Just the last part of the name is compared, so a field on either list is hidden in whatever
    // table it stands; those above are hidden from everybody.
    const QString field = name.section(u'.', -1);
    return secret.contains(field, Qt::CaseInsensitive) ||
           report_.leftOut.contains(field, Qt::CaseInsensitive) || !maySee(columnOf(report_, name));
}

std::optional<QString> PageValues::text(const QString& name, RowView line) const {
    if (!line)
        line = label;
    const QString field = name.mid(name.lastIndexOf('.') + 1);
    // These are computed and have no column to ask the rights of, so that of the summed field
    // decides.
    const bool isAmount = sameName(name, u"CurrentXJ") || sameName(name, u"DXJE") || sameName(name, u"XXJE");
    if (isHidden(isAmount ? report_.summed() : name))
        return QString();
    if (sameName(name, u"PAGE"))
        return QString::number(page);
    if (sameName(name, u"PAGES"))
        return QString::number(pages);
    if (sameName(name, u"AllRows"))
        return QString::number(rows);
    if (sameName(name, u"CurrentXJ"))
        return printedText(pageSum(), report_.summed());
    if (report_.value)
        if (const auto own = report_.value(name, line))
            return printedText(*own, field);
    if (line && line.has(name)) {
        const bool isPrice = label && line.column(name).type == FieldType::Decimal;
        return isPrice ? PriceText(line.number(name)) : printedText(line.value(name), field);
    }

    // The rest may ask the database.
    const QString key = line ? name + ' ' + QString::number(line.id()) : name;
    auto known = lookedUp_.find(key);
    if (known == lookedUp_.end()) {
        const auto value = GetDocumentReportValue(report_, name, line);
        // Unknown names are remembered as well, so they aren't sought again.
        known = lookedUp_.insert(key, value ? std::optional(printedText(*value, field)) : std::nullopt);
    }
    return *known;
}
