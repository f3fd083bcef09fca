#include "core/print/receipt.h"

#include "core/data/failure.h"
#include "core/device/printer.h"
#include "core/print/formats.h"
#include "core/print/pages.h"

#include <QPainter>
#include <QStringEncoder>

namespace {

QByteArray gbk(const QString& text) {
    QStringEncoder encoder("GBK");
    if (!encoder.isValid())
        throw Failure(QStringLiteral("系统缺少 GBK 编码！"));
    return encoder.encode(text);
}

int columnsOf(const QString& text) {
    return int(gbk(text).size());
}

QString fitted(QString text, QChar side, int width, bool isNumber) {
    while (!isNumber && columnsOf(text) > width)
        text.chop(text.size() > 1 && text.back().isLowSurrogate() ? 2 : 1);
    const int room = qMax(0, width - columnsOf(text));
    const int before = side == u'>' ? room : side == u'^' ? room / 2 : 0;
    return QString(before, ' ') + text + QString(room - before, ' ');
}

QString filled(const QString& line, const PageValues& values, const RowView& row) {
    static const QRegularExpression field(R"(\{\{\s*([^}:]+?)\s*(?::\s*([<>^])?(\d+)\s*)?\}\})");
    QString result;
    qsizetype end = 0;
    for (const auto& match : field.globalMatch(line)) {
        result += line.mid(end, match.capturedStart() - end);
        end = match.capturedEnd();
        QString text = values.text(match.captured(1), row).value_or(QString());
        // Printers take control characters for commands, down to opening the cash drawer.
        std::replace_if(
            text.begin(), text.end(), [](QChar c) { return c.category() == QChar::Other_Control; }, u' ');
        if (match.hasCaptured(3)) {
            bool isNumber = false;
            text.toDouble(&isNumber);
            const QString side = match.captured(2);
            text = fitted(text, side.isEmpty() ? u'<' : side[0], match.captured(3).toInt(), isNumber);
        }
        result += text;
    }
    return result + line.mid(end);
}

// Blanks at both ends of a value belong to the line, so this isn't read as a settings file.
QHash<QString, QString> settingsOf(const QString& layout) {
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

Receipt receiptOf(const QString& layout, const Report& report) {
    const QHash<QString, QString> settings = settingsOf(layout);
    const auto setting = [&](const char* name) {
        return settings.value(QString("public/") + name).trimmed();
    };

    PageValues values(report, 0);
    values.count = int(report.lines.count());
    Receipt receipt{setting("port"),
                    setting("printer"),
                    {},
                    setting("blanklines").toInt(),
                    setting("cutter").toInt() != 0};
    const auto add = [&](const QString& section, QChar letter, const RowView& row) {
        const int count = settings.value(section + "/count").trimmed().toInt();
        for (int i = 1; i <= count; ++i) {
            // A line that begins with {{#amount}} is left out while that amount is 0.
            static const QRegularExpression onlyWith(R"(^\{\{#([^}]+)\}\})");
            const QString line = settings.value(section + '/' + letter + QString::number(i));
            const auto needed = onlyWith.match(line);
            if (!needed.hasMatch() ||
                values.text(needed.captured(1), row).value_or(QString()).toDouble() != 0)
                receipt.lines.append(filled(line.mid(needed.capturedLength()), values, row));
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
    bytes += QByteArray("\r\n").repeated(blankLines);
    if (cut)
        bytes += "\x1dV\x01";
    return bytes;
}

void PrintReceipt(const PrintFormat& format, const Report& report) {
    const Receipt receipt = receiptOf(format.text, report);
    for (int i = 0; i < format.copies; ++i)
        SendToPrinter(receipt.port, receipt.printer, receipt.bytes());
}

std::unique_ptr<Pages> layOutReceipt(const QString& text, const Report& report) {
    return std::make_unique<ReceiptPages>(receiptOf(text, report));
}
