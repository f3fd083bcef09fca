/*
 * Turns an SVG template into labels on pages, one label for each line of the report. LabelPages
 * reads the size and the grid from the root element once; for each label that it paints, it fills
 * the template with the values of one line, sends the text through prepared() and renders the
 * result into its place on the sheet. prepared() copies the SVG token by token and hands texts
 * with a data-width to writeText() and images that name a barcode to writeBarcode(). A first run
 * in the constructor makes a broken template throw a Failure before anything is painted.
 */
#include "core/data/failure.h"
#include "core/print/barcode.h"
#include "core/print/formats.h"
#include "core/print/mustache.h"
#include "core/print/pages.h"

#include <QBuffer>
#include <QFontMetrics>
#include <QSvgRenderer>
#include <QXmlStreamReader>

namespace {

// A length without a unit counts as px at 96 to the inch, so "96" gives 25.4 mm. Text that doesn't
// fit the pattern leaves both captures empty and gives 0, which the callers take as missing.
double millimetres(const QString& length) {
    static const QRegularExpression form(R"(^\s*([\d.]+)\s*(mm|cm|in|px|pt)?\s*$)");
    const auto match = form.match(length);
    const QString unit = match.captured(2);
    return match.captured(1).toDouble() * (unit == u"cm"                     ? 10
                                           : unit == u"in"                   ? 25.4
                                           : unit == u"px" || unit.isEmpty() ? 25.4 / 96
                                           : unit == u"pt"                   ? 25.4 / 72
                                                                             : 1);
}

// Label printers have 203 dots to the inch. A module takes whole dots: else some bars get a dot more than
// others, and scanners fail. Since a printer blackens each dot that is touched, a bar is drawn one dot
// narrower. The bars take the height of the box; square codes stay square.
void writeBarcode(QXmlStreamWriter& writer, const Barcode& code, const QRectF& box, double unitsPerMm) {
    const double dot = unitsPerMm * 25.4 / 203;
    const bool isSquare = code.size.height() > 1;
    const double room = box.width() / qMax(1, code.size.width());
    double module = isSquare ? qMin(room, box.height() / code.size.height()) : room;
    // Rounded down, so the code never outgrows the box: 95 modules in 40 mm have 0.42 mm or 3.4
    // dots each and get 3. The 0.001 keeps a module of exactly whole dots from losing one to
    // floating point. Below two dots it stays as it is, since rounding could take up to half of
    // it.
    if (module >= 2 * dot)
        module = std::floor(module / dot + 0.001) * dot;
    // Bars stand in the middle of the room that the rounding left over; a square code starts at
    // the left edge of its box. Both start on a whole dot, else whole modules would still fall
    // between dots.
    const double x =
        std::round((box.x() + (isSquare ? 0 : box.width() - module * code.size.width()) / 2) / dot) * dot;
    // At most half a module is taken off, so that a bar of one module doesn't vanish where modules
    // are narrower than two dots.
    const double y = std::round(box.y() / dot) * dot, spread = qMin(dot, module * 0.5);
    QString path;
    for (const QRect& bar : code.bars)
        path += QStringLiteral("M%1 %2h%3v%4h-%3z")
                    .arg(x + bar.x() * module + spread / 2)
                    .arg(y + (isSquare ? bar.y() * module + spread / 2 : 0))
                    .arg(bar.width() * module - spread)
                    .arg(isSquare ? bar.height() * module - spread : box.height());
    // The tag stays open for attributes until the writer gets something else; prepared() relies on
    // this to add the transform.
    writer.writeEmptyElement("path");
    writer.writeAttribute("d", path);
    writer.writeAttribute("fill", "#000");
}

// A <text> with a data-width goes no further: its letters get smaller, down to half, and then it takes two
// lines.
void writeText(QXmlStreamWriter& writer, QXmlStreamReader& reader) {
    // Copied first, because reading the text moves the reader on to the end tag, where these are
    // gone.
    QXmlStreamAttributes attributes = reader.attributes();
    const QString text = reader.readElementText(QXmlStreamReader::IncludeChildElements);
    const auto number = [&](const char* name) { return attributes.value(name).toDouble(); };
    QFont font(attributes.value("font-family").toString());
    font.setPixelSize(100);
    font.setBold(attributes.value("font-weight") == u"bold");
    const QFontMetricsF metrics(font);
    // Letters are measured at 100 pixels, so the room is brought to that scale: a data-width of 30
    // at font-size 4 gives 750. The font-size must be a plain number on the element itself, as it
    // is the divisor.
    const double size = number("font-size"), most = number("data-width") * 100 / size;
    const auto fit = [&](const QString& line) {
        return qMin(1.0, most / qMax(1.0, metrics.horizontalAdvance(line)));
    };

    QStringList lines{text};
    double scale = fit(text);
    // A text 2000 wide in a room of 750 would need 0.375. It is cut at the first letter, from the
    // middle on, where the left part has half the width. Two parts of about 1000 would fit at
    // 0.75, but 0.5 is the limit, so both lines together are no higher than one at full size.
    if (scale < 0.5) {
        qsizetype half = text.size() / 2;
        while (half < text.size() &&
               metrics.horizontalAdvance(text.left(half)) < metrics.horizontalAdvance(text) / 2)
            ++half;
        lines = {text.left(half), text.mid(half)};
        scale = qMin(0.5, qMin(fit(lines[0]), fit(lines[1])));
    }
    for (int i = 0; i < lines.size(); ++i) {
        writer.writeStartElement("text");
        for (const QXmlStreamAttribute& attribute : std::as_const(attributes))
            if (attribute.name() != u"font-size" && attribute.name() != u"y")
                writer.writeAttribute(attribute);
        writer.writeAttribute("font-size", QString::number(size * scale));
        // The last line keeps the baseline of the template and the other stands above it: with y
        // 20, size 4 and scale 0.5 they lie at 18 and 20.
        writer.writeAttribute("y", QString::number(number("y") - (lines.size() - 1 - i) * size * scale));
        writer.writeCharacters(lines[i]);
        writer.writeEndElement();
    }
}

// Puts the bars and the pictures themselves in the place of their names, and long texts into their room.
QByteArray prepared(const QString& svg, const Report& report) {
    QByteArray result;
    QXmlStreamReader reader(svg);
    QXmlStreamWriter writer(&result);
    // Holds until the root tells better: a viewBox of "0 0 60 40" with a width of 60mm gives 1.
    // Barcodes need it to know how large a printer's dot is in the units of the drawing.
    double unitsPerMm = 96 / 25.4;
    while (!reader.atEnd()) {
        reader.readNext();
        if (reader.isStartElement() && reader.name() == u"svg") {
            const QStringList view = reader.attributes().value("viewBox").toString().split(' ');
            if (const double width = millimetres(reader.attributes().value("width").toString());
                view.size() == 4 && width > 0)
                unitsPerMm = view[2].toDouble() / width;
        }
        if (reader.isStartElement() && reader.name() == u"text" &&
            reader.attributes().hasAttribute("data-width")) {
            writeText(writer, reader);
            continue;
        }
        if (!reader.isStartElement() || reader.name() != u"image") {
            if (reader.tokenType() != QXmlStreamReader::Invalid &&
                reader.tokenType() != QXmlStreamReader::DTD)
                writer.writeCurrentToken(reader);
            continue;
        }
        const QXmlStreamAttributes attributes = reader.attributes();
        const QString xlink = "http://www.w3.org/1999/xlink";
        const QString source = (attributes.hasAttribute(xlink, "href") ? attributes.value(xlink, "href")
                                                                       : attributes.value("href"))
                                   .toString();
        const auto number = [&](const char* name) { return attributes.value(name).toDouble(); };
        const QRectF box(number("x"), number("y"), number("width"), number("height"));
        if (const auto code = barcodeOf(source)) {
            writeBarcode(writer, *code, box, unitsPerMm);
        } else {
            QByteArray png;
            QBuffer buffer(&png);
            pictureOf(source, report).save(&buffer, "PNG");
            writer.writeEmptyElement("image");
            writer.writeNamespace(xlink, "xlink"); // the only prefix that Qt reads
            for (const char* name : {"x", "y", "width", "height"})
                writer.writeAttribute(name, attributes.value(name).toString());
            writer.writeAttribute(xlink, "href", "data:image/png;base64," + png.toBase64());
        }
        // Goes into the tag that either branch has left open, so no other element or text may be
        // written in between.
        if (attributes.hasAttribute("transform"))
            writer.writeAttribute("transform", attributes.value("transform").toString());
        // Passes over children and the end tag, since writeEmptyElement() closes the element by
        // itself.
        reader.skipCurrentElement();
    }
    if (reader.hasError())
        throw Failure(
            QStringLiteral("打印格式第%1行有错误：%2").arg(reader.lineNumber()).arg(reader.errorString()));
    return result;
}

// One label for each line. The template's size is that of a label; with data-sheet="A4" (data-margin and
// data-gap in millimetres) as many as fit share a sheet, else each is a page.
class LabelPages : public Pages {
public:
    // Reads the root of the template before it is filled, so the size and the data attributes must
    // be plain values, not placeholders.
    LabelPages(const QString& text, const Report& report) : report_(report), mustache_(text) {
        QXmlStreamReader reader(text);
        reader.readNextStartElement();
        const QXmlStreamAttributes root = reader.attributes();
        label_ =
            QSizeF(millimetres(root.value("width").toString()), millimetres(root.value("height").toString()));
        if (reader.name() != u"svg" || label_.isEmpty())
            throw Failure(QStringLiteral("打印格式有错误：标签须为 <svg width=\"…mm\" height=\"…mm\">！"));

        const QString sheet = root.value("data-sheet").toString();
        if (sheet.isEmpty()) {
            layout_ =
                QPageLayout(QPageSize(label_, QPageSize::Millimeter), QPageLayout::Portrait, QMarginsF());
        } else {
            const double margin = root.value("data-margin").toDouble();
            gap_ = root.value("data-gap").toDouble();
            layout_ =
                QPageLayout(QPageSize(sheet == u"A5" ? QPageSize::A5 : QPageSize::A4), QPageLayout::Portrait,
                            QMarginsF(margin, margin, margin, margin), QPageLayout::Millimeter);
            const QSizeF area = layout_.paintRect(QPageLayout::Millimeter).size();
            // A row of n labels has n - 1 gaps, so one gap is added to the room: 190 mm with
            // labels of 60 and gaps of 2 give 192.01 / 62, thus 3. The 0.01 forgives rounding, and
            // a label larger than the sheet still gets one place.
            columns_ = qMax(1, int((area.width() + gap_ + 0.01) / (label_.width() + gap_)));
            rows_ = qMax(1, int((area.height() + gap_ + 0.01) / (label_.height() + gap_)));
        }
        PageValues values = valuesOf(0);
        // Faults are told now, not in the middle of a print.
        prepared(mustache_.fill(values, unknownNames), report_);
    }

    // Rounded up: 25 lines at 24 to the sheet make 2 pages.
    int count() const override {
        const int perSheet = columns_ * rows_;
        return qMax(1, (int(report_.lines.count()) + perSheet - 1) / perSheet);
    }

    QPageLayout layout() const override { return layout_; }

    void paint(QPainter& painter, int page) const override {
        const int perSheet = columns_ * rows_;
        // Pages count from 0. A report without lines still gets one label, painted with index 0,
        // for which valuesOf() leaves the label's row at its default.
        const int end = qMin((page + 1) * perSheet, qMax(1, int(report_.lines.count())));
        for (int i = page * perSheet; i < end; ++i) {
            QStringList unknown;
            QSvgRenderer renderer(prepared(mustache_.fill(valuesOf(i), unknown), report_));
            const int place = i % perSheet;
            renderer.render(&painter, QRectF(place % columns_ * (label_.width() + gap_) * unitsPerMm,
                                             place / columns_ * (label_.height() + gap_) * unitsPerMm,
                                             label_.width() * unitsPerMm, label_.height() * unitsPerMm));
        }
    }

private:
    PageValues valuesOf(int line) const {
        PageValues values(report_, 1);
        values.first = line;
        if (!report_.lines.isEmpty())
            values.label = report_.lines.at(line);
        return values;
    }

    const Report report_;
    const Mustache mustache_;
    QSizeF label_;
    double gap_ = 0;
    int columns_ = 1, rows_ = 1;
    QPageLayout layout_;
};

} // namespace

std::unique_ptr<Pages> layOutLabels(const QString& text, const Report& report) {
    return std::make_unique<LabelPages>(text, report);
}
