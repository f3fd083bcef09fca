#include "core/data/failure.h"
#include "core/print/barcode.h"
#include "core/print/formats.h"
#include "core/print/mustache.h"
#include "core/print/pages.h"

#include <QBuffer>
#include <QSvgRenderer>
#include <QXmlStreamReader>

namespace {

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

// The bars stretch over the whole box, square codes stay square.
void writeBarcode(QXmlStreamWriter& writer, const Barcode& code, const QRectF& box) {
    const double x = box.width() / qMax(1, code.size.width());
    const double y =
        code.size.height() == 1 ? box.height() : qMin(x, box.height() / qMax(1, code.size.height()));
    QString path;
    for (const QRect& bar : code.bars)
        path += QStringLiteral("M%1 %2h%3v%4h-%3z")
                    .arg(box.x() + bar.x() * (code.size.height() == 1 ? x : y))
                    .arg(box.y() + bar.y() * y)
                    .arg(bar.width() * (code.size.height() == 1 ? x : y))
                    .arg(bar.height() * y);
    writer.writeEmptyElement("path");
    writer.writeAttribute("d", path);
    writer.writeAttribute("fill", "#000");
}

// Puts the bars and the pictures themselves in the place of their names.
QByteArray withPictures(const QString& svg, const Report& report) {
    QByteArray result;
    QXmlStreamReader reader(svg);
    QXmlStreamWriter writer(&result);
    while (!reader.atEnd()) {
        reader.readNext();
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
            writeBarcode(writer, *code, box);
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
        if (attributes.hasAttribute("transform"))
            writer.writeAttribute("transform", attributes.value("transform").toString());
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
            columns_ = qMax(1, int((area.width() + gap_ + 0.01) / (label_.width() + gap_)));
            rows_ = qMax(1, int((area.height() + gap_ + 0.01) / (label_.height() + gap_)));
        }
        PageValues values = valuesOf(0);
        // Faults are told now, not in the middle of a print.
        withPictures(mustache_.fill(values, unknownNames), report_);
    }

    int count() const override {
        const int perSheet = columns_ * rows_;
        return qMax(1, (int(report_.lines.count()) + perSheet - 1) / perSheet);
    }

    QPageLayout layout() const override { return layout_; }

    void paint(QPainter& painter, int page) const override {
        const int perSheet = columns_ * rows_;
        const int end = qMin((page + 1) * perSheet, qMax(1, int(report_.lines.count())));
        for (int i = page * perSheet; i < end; ++i) {
            QStringList unknown;
            QSvgRenderer renderer(withPictures(mustache_.fill(valuesOf(i), unknown), report_));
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
