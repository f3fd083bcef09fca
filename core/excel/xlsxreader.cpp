#include "core/data/failure.h"
#include "core/excel/cells.h"
#include "core/excel/ziparchive.h"

#include <QBuffer>
#include <QXmlStreamReader>

namespace {

// One part of the archive, read as XML.
class Part {
public:
    Part(ZipArchive& zip, const QString& name, SheetCollector& sheets) {
        const ZipArchive::Entry* entry = zip.find(name);
        if (!entry)
            throw Failure(QString("缺少[%1]。").arg(name));
        sheets.expect(entry->size);
        content_.open(QIODevice::ReadWrite);
        zip.unpack(*entry, content_);
        content_.seek(0);
        xml.setDevice(&content_);
    }

    // To the next start or end of an element; false at the end of the part.
    bool next() {
        for (;;) {
            switch (xml.readNext()) {
            case QXmlStreamReader::StartElement:
                refuseAbove(100, ++depth_); // each open element takes memory
                return true;
            case QXmlStreamReader::EndElement:
                --depth_;
                return true;
            case QXmlStreamReader::Invalid:
                throw Failure("内容不完整。");
            case QXmlStreamReader::DTD:
                throw Failure("含有不允许的内容。");
            case QXmlStreamReader::EndDocument:
                return false;
            default:
                break;
            }
        }
    }

    // Both go to the end of the element that has just begun.
    QString text() {
        --depth_;
        return xml.readElementText();
    }
    void skip() {
        for (const int inside = depth_; depth_ >= inside && next();) {
        }
    }

    bool starts(QStringView element) const { return xml.isStartElement() && xml.name() == element; }
    bool ends(QStringView element) const { return xml.isEndElement() && xml.name() == element; }

    // By the name without its prefix.
    QString attribute(QStringView name) const {
        for (const QXmlStreamAttribute& attribute : xml.attributes())
            if (attribute.name() == name)
                return attribute.value().toString();
        return {};
    }

    double progress() const { return double(content_.pos()) / double(content_.size()); }

    QXmlStreamReader xml;

private:
    QBuffer content_;
    int depth_ = 0;
};

// Control characters are written as _x000D_.
QString unescaped(QStringView text) {
    const auto isDigit = [](QChar c) { return c.unicode() < 128 && std::isxdigit(c.unicode()); };
    QString plain;
    plain.reserve(text.size());
    while (!text.isEmpty()) {
        const bool isEscape = text.size() >= 7 && text[0] == u'_' && text[1] == u'x' && text[6] == u'_' &&
                              std::all_of(text.begin() + 2, text.begin() + 6, isDigit);
        plain += isEscape ? QChar(text.mid(2, 4).toUShort(nullptr, 16)) : text[0];
        text = text.mid(isEscape ? 7 : 1);
    }
    return plain;
}

// The text of an element that may be split into runs; phonetic hints don't belong to it.
QString richText(Part& part, QStringView element) {
    QString text;
    while (part.next() && !part.ends(element)) {
        if (part.starts(u"t"))
            text += part.text();
        else if (part.starts(u"rPh"))
            part.skip();
    }
    return unescaped(text);
}

class XlsxReader {
public:
    XlsxReader(const QString& path, SheetCollector& sheets) : zip_(path), sheets_(sheets) {}

    void read() {
        const QList<std::pair<QString, QString>> sheets = sheetParts();
        if (zip_.find("xl/styles.xml"))
            readStyles();
        if (zip_.find("xl/sharedStrings.xml"))
            readTexts();
        for (qsizetype i = 0; i < sheets.size(); ++i) {
            sheets_.beginSheet(sheets[i].first);
            readSheet(sheets[i].second, double(i) / double(sheets.size()), 1.0 / double(sheets.size()));
        }
    }

private:
    static bool isTrue(QStringView attribute) { return attribute == u"1" || attribute == u"true"; }

    // Names and parts of the sheets, in the order of their tabs.
    QList<std::pair<QString, QString>> sheetParts() {
        QHash<QString, QString> targets;
        for (Part part(zip_, "xl/_rels/workbook.xml.rels", sheets_); part.next();) {
            if (!part.starts(u"Relationship") || !part.attribute(u"Type").endsWith(u"/worksheet"))
                continue;
            const QString target = part.attribute(u"Target");
            targets[part.attribute(u"Id")] =
                QDir::cleanPath(target.startsWith('/') ? target.mid(1) : "xl/" + target);
        }
        QList<std::pair<QString, QString>> sheets;
        for (Part part(zip_, "xl/workbook.xml", sheets_); part.next();) {
            if (part.starts(u"workbookPr"))
                countsFrom1904_ = isTrue(part.attribute(u"date1904"));
            else if (part.starts(u"calcPr"))
                isComputed_ = !isTrue(part.attribute(u"fullCalcOnLoad"));
            else if (part.starts(u"sheet") && targets.contains(part.attribute(u"id")))
                sheets.append({part.attribute(u"name"), targets[part.attribute(u"id")]});
        }
        return sheets;
    }

    void readStyles() {
        QHash<int, QString> codes;
        bool inCells = false;
        for (Part part(zip_, "xl/styles.xml", sheets_); part.next();) {
            if (part.starts(u"numFmt")) {
                codes[part.attribute(u"numFmtId").toInt()] = part.attribute(u"formatCode");
            } else if (part.xml.name() == u"cellXfs") {
                inCells = part.xml.isStartElement();
            } else if (inCells && part.starts(u"xf")) {
                const int id = part.attribute(u"numFmtId").toInt();
                styles_.append(NumberStyle(id, codes.value(id)));
            }
        }
    }

    void readTexts() {
        for (Part part(zip_, "xl/sharedStrings.xml", sheets_); part.next();)
            if (part.starts(u"si"))
                texts_.append(richText(part, u"si"));
    }

    void readSheet(const QString& name, double from, double share) {
        int row = -1, column = -1;
        for (Part part(zip_, name, sheets_); part.next();) {
            if (part.starts(u"row")) {
                const QString number = part.attribute(u"r");
                row = number.isEmpty() ? row + 1 : number.toInt() - 1;
                column = -1;
                if (isTrue(part.attribute(u"hidden")))
                    sheets_.hideRow(row);
                if (row % 256 == 0)
                    sheets_.progress(from + share * part.progress());
            } else if (part.starts(u"c")) {
                const QXmlStreamAttributes attributes = part.xml.attributes();
                column = columnOf(attributes.value(QLatin1String("r")), column + 1);
                sheets_.store(row, column, cell(part, attributes));
            } else if (part.starts(u"mergeCell")) {
                const QString cells = part.attribute(u"ref"), end = cells.section(':', 1);
                sheets_.merge(rowOf(cells.section(':', 0, 0)), rowOf(end), columnOf(cells, 0));
            }
        }
    }

    // "AB12" lies in column 27; cells without a place follow each other.
    static int columnOf(QStringView place, int following) {
        int column = 0;
        for (const QChar letter : place.left(3))
            if (letter >= u'A' && letter <= u'Z')
                column = column * 26 + (letter.unicode() - u'A' + 1);
        return column > 0 ? column - 1 : following;
    }

    static int rowOf(QString place) {
        static const QRegularExpression letters("^[A-Z]+");
        return place.remove(letters).toInt() - 1;
    }

    QVariant cell(Part& part, const QXmlStreamAttributes& attributes) {
        QString text;
        bool isFormula = false;
        while (part.next() && !part.ends(u"c")) {
            if (part.starts(u"v"))
                text = part.text();
            else if (part.starts(u"is"))
                text = richText(part, u"is");
            else if (part.starts(u"f"))
                isFormula = true;
        }
        const QStringView type = attributes.value(QLatin1String("t"));
        // Programs that don't compute leave nothing or 0.
        if (isFormula && type != u"str" && (text.isEmpty() || (text == u"0" && !isComputed_)))
            return QVariant::fromValue(notComputed());
        if (text.isEmpty())
            return {};

        if (type == u"s") {
            bool isNumber;
            const int index = text.toInt(&isNumber);
            if (!isNumber || index < 0 || index >= texts_.size())
                throw Failure("内容不完整。");
            return texts_[index].isEmpty() ? QVariant() : texts_[index];
        }
        if (type == u"b")
            return text == u"1";
        if (type == u"d")
            return QDateTime::fromString(text, Qt::ISODate);
        if (type == u"str")
            return unescaped(text);
        if (type == u"e")
            return QVariant::fromValue(CellFault{text});
        if (!type.isEmpty() && type != u"n")
            return text;

        bool isNumber;
        const double number = text.toDouble(&isNumber);
        if (!isNumber)
            throw Failure(QString("数字[%1]不正确。").arg(text.left(30)));
        return styles_.value(attributes.value(QLatin1String("s")).toInt()).cell(number, countsFrom1904_);
    }

    ZipArchive zip_;
    SheetCollector& sheets_;
    bool countsFrom1904_ = false;
    bool isComputed_ = true; // by the program that wrote it
    QList<NumberStyle> styles_;
    QStringList texts_;
};

} // namespace

void readXlsx(const QString& path, SheetCollector& sheets) {
    XlsxReader(path, sheets).read();
}
