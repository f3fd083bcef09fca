/*
 * Fills a text layout with the values of a report and gives the lines to a receipt printer as
 * bytes, or lays them out as one page to be painted. receiptOf() reads the layout through
 * settingsOf() and sends its lines through filled(), which places their parts with ColumnedLines.
 * Both ways out, PrintReceipt() and layOutReceipt(), start from the Receipt that it returns.
 * Widths are counted in GBK bytes throughout, so what is measured here is what the printer gets.
 */
#include "core/print/receipt.h"

#include "core/data/failure.h"
#include "core/device/cashdrawer.h"
#include "core/device/printer.h"
#include "core/print/formats.h"
#include "core/print/mustache.h"
#include "core/print/pages.h"
#include "core/rules/context.h"

#include <QPainter>
#include <QStringEncoder>

namespace {

// What drugs are written with and GBK lacks becomes the nearest text, or nothing.
QByteArray gbk(QString text) {
    static const std::pair<QChar, const char*> lacking[] = {{u'µ', "μ"},   {u'®', ""},    {u'™', ""},
                                                            {u'©', ""},    {u'²', "2"},   {u'³', "3"},
                                                            {u'½', "1/2"}, {u'¼', "1/4"}, {u'¾', "3/4"}};
    for (const auto& [character, nearest] : lacking)
        text.replace(character, QString::fromUtf8(nearest));
    QStringEncoder encoder("GBK");
    if (!encoder.isValid())
        throw Failure(QStringLiteral("系统缺少 GBK 编码！"));
    return encoder.encode(text);
}

// GBK holds an ASCII character in one byte and a Chinese one in two, which is the number of
// columns they take. Replacements count as they are printed: "½" goes out as "1/2" and takes
// three.
int columnsOf(const QString& text) {
    return int(gbk(text).size());
}

// Lines whose parts stand in columns. What doesn't find its place free begins a new line there: nothing is
// cut, and no number runs into the next.
class ColumnedLines {
public:
    // A field keeps a blank between itself and the field before.
    void add(const QString& text, int column, bool isField) {
        // After a field that ends at column 20, another field at 20 begins a new line and one at
        // 21 stays; a literal may stand at 20.
        if (const int used = columnsOf(lines_.last()); used > 0 && column < used + (isField && afterField_))
            lines_ << QString();
        lines_.last() += QString(column - columnsOf(lines_.last()), ' ') + text;
        afterField_ = isField;
    }
    const QStringList& lines() const { return lines_; }

private:
    // Starts with one empty line, so last() has something to return and an empty layout line still
    // prints as a blank one.
    QStringList lines_{QString()};
    bool afterField_ = false;
};

QStringList filled(const QString& line, const PageValues& values, const RowView& row) {
    static const QRegularExpression field(R"(\{\{\s*([^}:]+?)\s*(?::\s*([<>^])?(\d+)\s*)?\}\})");
    ColumnedLines result;
    // Position in the layout, which moves on by the declared widths however long the values are.
    // After a literal of 4 columns, a value of 12 in {{n:>6}} gets 4 blanks before it and stands
    // at 8, and column becomes 10.
    int column = 0;
    qsizetype end = 0;
    const auto addLiteral = [&](const QString& text) {
        if (!text.trimmed().isEmpty())
            result.add(text, column, false);
        column += columnsOf(text);
    };
    for (const auto& match : field.globalMatch(line)) {
        addLiteral(line.mid(end, match.capturedStart() - end));
        end = match.capturedEnd();
        QString text = values.text(match.captured(1), row).value_or(QString());
        // Printers take control characters for commands, down to opening the cash drawer.
        std::replace_if(
            text.begin(), text.end(), [](QChar c) { return c.category() == QChar::Other_Control; }, u' ');
        const int length = columnsOf(text), width = match.hasCaptured(3) ? match.captured(3).toInt() : length;
        const QString side = match.captured(2);
        // Negative when a value is longer than its field: 8 columns in a right-aligned 6 give -2,
        // so it starts two columns earlier if those are free, else add() puts it on a new line.
        const int before = side == u">" ? width - length : side == u"^" ? (width - length) / 2 : 0;
        if (!text.isEmpty())
            result.add(text, qMax(0, column + before), match.hasCaptured(3));
        column += width;
    }
    addLiteral(line.mid(end));
    return result.lines();
}

// Blanks at both ends of a value belong to the line, so this isn't read as a settings file.
QHash<QString, QString> settingsOf(const QString& layout) {
    // Keys are section and name in lower case, so "D1= x" under [Data] becomes "data/d1" with the
    // value " x". A name that comes twice keeps its last value.
    QHash<QString, QString> settings;
    QString section;
    for (QString line : layout.split('\n')) {
        if (line.endsWith('\r'))
            line.chop(1);
        const QString trimmed = line.trimmed();
        if (trimmed.startsWith('[') && trimmed.endsWith(']'))
            section = trimmed.mid(1, trimmed.size() - 2).toLower();
        else if (const auto equals = line.indexOf('='); equals > 0 && !trimmed.startsWith(';'))
            settings[section + '/' + line.left(equals).trimmed().toLower()] = line.mid(equals + 1);
    }
    return settings;
}

class ReceiptPages : public Pages {
public:
    explicit ReceiptPages(const Receipt& receipt) : receipt_(receipt) {
        for (const QString& line : receipt.lines)
            columns_ = qMax(columns_, columnsOf(line));
    }

    int count() const override { return 1; }

    QPageLayout layout() const override {
        const QSizeF size(columns_ > 32 ? 80 : 58, (receipt_.lines.size() + 1) * lineHeight / unitsPerMm + 8);
        return QPageLayout(QPageSize(size, QPageSize::Millimeter), QPageLayout::Portrait,
                           QMarginsF(4, 4, 4, 4), QPageLayout::Millimeter);
    }

    // Each character stands in its printer columns, whatever the font's own widths are.
    void paint(QPainter& painter, int) const override {
        // Paper of 58 mm less its margins leaves 50 mm, about 189 units, so one of 32 columns is
        // 5.9 wide and the font, at two columns to a Chinese character, has 12 pixels.
        const double column = layout().paintRect(QPageLayout::Inch).width() * 96 / (columns_ > 32 ? 48 : 32);
        QFont font(QStringList{"Noto Sans Mono CJK SC", "NSimSun"});
        font.setPixelSize(qRound(column * 2));
        painter.setFont(font);
        painter.setPen(Qt::black);
        for (int i = 0; i < receipt_.lines.size(); ++i) {
            double x = 0;
            for (const QChar c : receipt_.lines[i]) {
                painter.drawText(QPointF(x, (i + 1) * lineHeight), QString(c));
                x += column * columnsOf(c);
            }
        }
    }

private:
    static constexpr double lineHeight = 15;
    const Receipt receipt_;
    int columns_ = 32;
};

} // namespace

void OpenCashDrawer() {
    const QHash<QString, QString> receipts = settingsOf(GetDocumentPrintFormat("XSD_POS").text);
    OpenCashDrawer({FormDM->QXFS, FormDM->QXBTL, FormDM->QXSTR, receipts.value("public/port").trimmed(),
                    receipts.value("public/printer").trimmed()});
}

Receipt receiptOf(const QString& layout, const Report& report) {
    const QHash<QString, QString> settings = settingsOf(layout);
    const auto setting = [&](const char* name) {
        return settings.value(QString("public/") + name).trimmed();
    };

    PageValues values(report, 0);
    // The whole document is one page here: with first at 0 and count covering the lines, the page
    // sum is that of the document.
    values.count = int(report.lines.count());
    Receipt receipt{setting("port"),
                    setting("printer"),
                    {},
                    setting("blanklines").toInt(),
                    setting("cutter").toInt() != 0};
    const auto add = [&](const QString& section, QChar letter, const RowView& row) {
        // A missing or unreadable Count is 0 and drops the section; a number up to Count that has
        // no line in the layout prints a blank one.
        const int count = settings.value(section + "/count").trimmed().toInt();
        for (int i = 1; i <= count; ++i) {
            // A line that begins with {{#name}} is left out while that is empty or 0.
            static const QRegularExpression onlyWith(R"(^\{\{#([^}]+)\}\})");
            const QString line = settings.value(section + '/' + letter + QString::number(i));
            const auto needed = onlyWith.match(line);
            if (!needed.hasMatch() || !isNothing(values.text(needed.captured(1), row).value_or(QString())))
                receipt.lines += filled(line.mid(needed.capturedLength()), values, row);
        }
    };
    add("title", 't', {});
    for (int i = 0; i < report.lines.count(); ++i)
        add("data", 'd', report.lines.at(i));
    add("footer", 'f', {});
    return receipt;
}

QByteArray Receipt::bytes() const {
    QByteArray bytes = "\x1b@"; // printers keep the settings of whoever printed before
    for (const QString& line : lines)
        bytes += gbk(line) + "\r\n";
    // These must precede the cut, so that the text has moved on before the paper is cut.
    bytes += QByteArray("\r\n").repeated(blankLines);
    if (cut)
        bytes += "\x1dV\x01";
    return bytes;
}

void PrintReceipt(const PrintFormat& format, const Report& report) {
    const Receipt receipt = receiptOf(format.text, report);
    for (int i = 0; i < format.copies; ++i)
        SendToPrinter(receipt.port, receipt.printer, receipt.bytes(), report.name());
}

// The pages keep their own Receipt, so the report may be gone when they are painted.
std::unique_ptr<Pages> layOutReceipt(const QString& text, const Report& report) {
    return std::make_unique<ReceiptPages>(receiptOf(text, report));
}
