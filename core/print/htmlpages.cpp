/*
 * Turns an HTML template and a report into pages by means of QTextDocument. The constructor reads
 * the paper from the template, then paginate() asks fill() how many lines each page takes, and
 * fill() finds out by laying out trial pages with layOut(). Just the ranges of lines are kept, not
 * the documents: paint() lays out the wanted sheet again, now with its real page number and the
 * total. The trials and the painting share values_, which layOut() sets anew before it fills the
 * template.
 */
#include "core/data/failure.h"
#include "core/print/barcode.h"
#include "core/print/formats.h"
#include "core/print/linestable.h"
#include "core/print/mustache.h"
#include "core/print/pages.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QTextBlock>

namespace {

// What a browser would read too: "@page { size: A4 landscape; margin: 10mm 8mm }".
QPageLayout pageLayoutOf(const QString& text) {
    // A number without a unit counts as millimetres.
    static const QRegularExpression rule(R"(@page\s*\{([^}]*)\})"), size(R"(size\s*:([^;]*))"),
        margin(R"(margin\s*:([^;]*))"), length(R"(([\d.]+)\s*(mm|cm|in)?)");
    // Without an @page rule this is empty, and the defaults below apply: A4 upright with margins
    // of 10 mm.
    const QString style = rule.match(text).captured(1);
    const auto lengths = [&](const QString& value) {
        QList<double> found;
        for (const auto& match : length.globalMatch(value)) {
            const QString unit = match.captured(2);
            // Everything becomes millimetres: "2.1cm" gives 21, "1in" gives 25.4.
            found.append(match.captured(1).toDouble() * (unit == u"cm" ? 10 : unit == u"in" ? 25.4 : 1));
        }
        return found;
    };

    const QString paper = size.match(style).captured(1);
    QPageSize pageSize(QPageSize::A4);
    static const std::pair<const char*, QPageSize::PageSizeId> named[] = {
        {"A3", QPageSize::A3}, {"A5", QPageSize::A5}, {"B5", QPageSize::B5}};
    bool isNamed = paper.contains(u"A4", Qt::CaseInsensitive);
    for (const auto& [name, id] : named)
        if (paper.contains(QLatin1String(name), Qt::CaseInsensitive)) {
            pageSize = QPageSize(id);
            isNamed = true;
        }
    auto orientation = paper.contains(u"landscape") ? QPageLayout::Landscape : QPageLayout::Portrait;
    // Two measures count only when no paper is named, and both must exceed 20 mm. "241mm 140mm"
    // gives a sheet 241 wide and 140 high.
    if (const auto sides = lengths(paper); !isNamed && sides.size() == 2 && sides[0] > 20 && sides[1] > 20) {
        // As it goes through the printer: turned by a quarter, forms and labels would come out sideways.
        pageSize = QPageSize(QSizeF(sides[0], sides[1]), QPageSize::Millimeter);
        orientation = QPageLayout::Portrait;
    }

    QList<double> edges = lengths(margin.match(style).captured(1));
    if (edges.isEmpty())
        edges = {10};
    // The order of CSS, where a missing side takes the value of the opposite one: "10mm 8mm" gives
    // 10 above and below, 8 on the right and left. QMarginsF below wants the left side first.
    const double top = edges[0], right = edges.value(1, top), bottom = edges.value(2, top),
                 left = edges.value(3, right);
    return QPageLayout(pageSize, orientation, QMarginsF(left, top, right, bottom), QPageLayout::Millimeter);
}

// Answers the document's requests for images from the report and the templates. It keeps a
// reference, so the report must live as long as the document does.
class Document : public QTextDocument {
public:
    explicit Document(const Report& report) : report_(report) {}

private:
    QVariant loadResource(int type, const QUrl& url) override {
        if (type != QTextDocument::ImageResource)
            return {};
        // The URL arrives encoded; pictureOf() needs the source as the template wrote it, with its
        // spaces and Chinese characters.
        return pictureOf(QUrl::fromPercentEncoding(url.toEncoded()), report_);
    }

    const Report& report_;
};

// <appendix picture="name">caption</appendix> is a page behind the last line, where the report has that
// picture.
const QRegularExpression appendix(R"re(<appendix picture="([^"]+)">(.*?)</appendix>)re",
                                  QRegularExpression::DotMatchesEverythingOption);

class HtmlPages : public Pages {
public:
    // Members are initialised in the order of their declaration, and these depend on it: values_
    // needs report_, mustache_ needs values_, and area_ needs layout_. The appendices come after
    // paginate(), so they stand last and still count in the total that paint() passes on.
    HtmlPages(const QString& text, const Report& report, int rows)
        : report_(report), values_(report_, rows), mustache_(withLinesTables(text, values_)),
          layout_(pageLayoutOf(text)), area_(layout_.paintRect(QPageLayout::Millimeter).size() * unitsPerMm) {
        paginate();
        addAppendices(text);
    }

    int count() const override { return count_; }
    QPageLayout layout() const override { return layout_; }
    void paint(QPainter& painter, int page) const override;

private:
    // The lines that are laid out together. That is one page, unless a single line is longer than that.
    struct Sheet {
        int first, count, pages;
        QString picture = {}; // of an appendix, which has no lines
    };
    struct LaidOut {
        std::unique_ptr<QTextDocument> body, footer;
        double used = 0;   // height of the body
        double height = 0; // of the area left for it
    };

    LaidOut layOut(const Sheet& sheet, int page, int pages) const;
    Sheet fill(int first, int usual) const;
    void paginate();
    void addAppendices(const QString& text);

    // A copy, since paint() lays out pages long after the constructor and the documents refer to
    // this report.
    const Report report_;
    mutable PageValues values_;
    const Mustache mustache_;
    const QPageLayout layout_;
    const QSizeF area_;
    mutable QStringList unknown_;
    // Measured once, at the first trial that needs it; negative means not yet.
    mutable double emptyHeight_ = -1; // of a page without lines
    std::vector<Sheet> sheets_;
    int count_ = 0;
};

// Each table within a table multiplies the time of the layout: some twenty of them never end.
void refuseDeepNesting(const QString& html) {
    constexpr int deepestTable = 6, deepest = 200;
    // Quoted attribute values are taken whole, so a ">" inside them doesn't end the tag. Comments
    // match first and leave the name empty, so tags within them aren't counted.
    static const QRegularExpression tag(R"(<!--.*?-->|<\s*(/?)(\w+)(?:"[^"]*"|'[^']*'|[^>"'])*+)",
                                        QRegularExpression::DotMatchesEverythingOption);
    // These are often left unclosed; counted, a long list of rows would look like deep nesting.
    static const QStringList needNoEnd{"", "br", "hr", "img", "p", "tr", "td", "th", "li", "dt", "dd", "col"};
    QHash<QString, int> open;
    int depth = 0;
    for (const auto& match : tag.globalMatch(html)) {
        const QString name = match.captured(2).toLower();
        const int step = match.capturedLength(1) == 0 ? 1 : -1;
        // An end without a beginning is passed over, or surplus closing tags would push the count
        // below zero and hide real depth later.
        if (needNoEnd.contains(name) || open.value(name) + step < 0)
            continue;
        open[name] += step;
        depth += step;
        // Six tables within each other pass, the seventh is refused.
        if (depth > deepest || open.value("table") > deepestTable)
            throw Failure("打印格式有错误：嵌套的层数太多！");
    }
}

std::unique_ptr<QTextDocument> documentOf(const QString& html, const QSizeF& size, const Report& report) {
    static const QImage device = [] {
        QImage image(1, 1, QImage::Format_RGB32); // lays out alike for screen, printer and file
        image.setDotsPerMeterX(qRound(96 / 0.0254));
        image.setDotsPerMeterY(qRound(96 / 0.0254));
        return image;
    }();
    // Must come before setHtml(), which would already start the costly work.
    refuseDeepNesting(html);
    auto document = std::make_unique<Document>(report);
    document->setUndoRedoEnabled(false);
    // The document keeps just the pointer, which is why the image is static.
    document->documentLayout()->setPaintDevice(const_cast<QImage*>(&device));
    document->setUseDesignMetrics(true);
    // Qt's own margin would take room that the margins of the page already leave.
    document->setDocumentMargin(0);
    QFont font(QStringList{"Noto Sans CJK SC", "Microsoft YaHei", "SimSun"}, 9);
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setStyleStrategy(QFont::PreferNoShaping); // else numbers after letters can't be searched in a PDF
    document->setDefaultFont(font);
    document->setPageSize(size);
    document->setHtml(html);
    return document;
}

// As large as the caption leaves room for.
QString appendixOf(const QString& html, const QString& name, const QSizeF& area, const Report& report) {
    QString caption;
    for (const auto& match : appendix.globalMatch(html))
        if (match.captured(1) == name)
            caption = "<div>" + match.captured(2) + "</div>";
    constexpr double slack = 12; // a picture stands on a line of text, which reaches below it
    // The caption is laid out by itself to learn its height, as it may run over several lines.
    const QSizeF room(area.width(),
                      area.height() - documentOf(caption, area, report)->size().height() - slack);
    // Small pictures are enlarged too: 300 by 600 in a room of 700 by 900 becomes 450 by 900.
    const QSizeF size = QSizeF(report.pictures.value(name).size()).scaled(room, Qt::KeepAspectRatio);
    // Cutting off the fraction keeps the picture within the room. The caption stays outside arg(),
    // and the name goes in last, so a percent sign in either isn't taken for a placeholder.
    return caption + QString(R"(<div align="center"><img width="%1" height="%2" src="picture:%3"></div>)")
                         .arg(int(size.width()))
                         .arg(int(size.height()))
                         .arg(name);
}

// Lays out one sheet with the given page number and total. The footer is a document of its own,
// and what it leaves of the area becomes the page height of the body.
HtmlPages::LaidOut HtmlPages::layOut(const Sheet& sheet, int page, int pages) const {
    values_.first = sheet.first;
    values_.count = sheet.count;
    values_.page = page;
    values_.pages = pages;
    QString html = mustache_.fill(values_, unknown_);
    static const QRegularExpression emptyRow(R"(<tr>\s*</tr>)"); // all of its fields are
    html.remove(emptyRow);

    LaidOut result;
    result.height = area_.height();
    static const QRegularExpression footer("<footer>(.*)</footer>",
                                           QRegularExpression::DotMatchesEverythingOption),
        style("<style.*</style>", QRegularExpression::DotMatchesEverythingOption);
    if (const auto match = footer.match(html); match.hasMatch()) {
        // The styles are repeated here because the footer no longer shares the head of the page.
        result.footer = documentOf("<html><head>" + style.match(html).captured() + "</head><body>" +
                                       match.captured(1) + "</body></html>",
                                   area_, report_);
        result.height -= result.footer->size().height();
        html.remove(match.capturedStart(), match.capturedLength());
    }
    // Checked before the body is made: a footer of 120 units in an area of 100 would leave a
    // height of -20.
    if (area_.width() <= 0 || result.height <= 0)
        throw Failure("打印格式有错误：页边距和页脚太大，没有留出打印内容的位置！");
    const QSizeF room(area_.width(), result.height);
    result.body = documentOf(sheet.picture.isEmpty() ? html.remove(appendix)
                                                     : appendixOf(html, sheet.picture, room, report_),
                             room, report_);
    const auto* layout = result.body->documentLayout();
    // The end of the last block shows how much of the page is taken; fill() estimates from it how
    // many more lines go in.
    result.used = layout->blockBoundingRect(result.body->lastBlock()).bottom();
    return result;
}

// As many lines as the page takes, beginning with the number that the page before had.
HtmlPages::Sheet HtmlPages::fill(int first, int usual) const {
    const int left = report_.lines.count() - first;
    // With rows set to 0 only the remaining lines limit the page.
    const int most = qMin(left, values_.rows > 0 ? values_.rows : left);
    const auto tryOut = [&](int count) {
        const Sheet sheet{first, count, 1};
        // The real numbers aren't known during the trials, so a page that holds the whole report
        // is laid out as 1 of 1 and any other as 1 of 2.
        return layOut(sheet, 1, first == 0 && count == left ? 1 : 2);
    };
    // A report without lines still gets its sheet, and a long heading may spread over several
    // pages.
    if (most == 0)
        return {first, 0, tryOut(0).body->pageCount()};

    // Through the whole search "fitting" lines fit and "tooMany" don't, and the next trial lies
    // between them. At the start 0 is taken to fit, and one more than allowed is taken not to.
    int fitting = 0, tooMany = most + 1, next = qMin(most, usual);
    while (tooMany - fitting > 1) {
        const LaidOut tried = tryOut(next);
        if (tried.body->pageCount() > 1) {
            tooMany = next;
            next = (fitting + tooMany) / 2;
            continue;
        }
        fitting = next;
        if (fitting == most)
            break;
        if (emptyHeight_ < 0)
            emptyHeight_ = tryOut(0).used;
        // Estimates instead of halving: 25 lines use 600, the empty page 100, so a line takes 20.
        // If the page has 760, 8 more should fit and 33 are tried next. At least 1 per line avoids
        // a division by zero.
        const double rowHeight = qMax(1.0, (tried.used - emptyHeight_) / fitting);
        const int more = int((tried.height - tried.used) / rowHeight);
        // What is left is less than an average line, so further trials aren't worth their time.
        if (more <= 0)
            break;
        // Stays below a number that has already failed, else the same trial could repeat forever.
        next = qMin(fitting + more, tooMany - 1);
    }
    // Not even one line fits on a page. It gets a sheet of several pages to itself, so that
    // paginate() still moves on.
    if (fitting == 0)
        return {first, 1, tryOut(1).body->pageCount()};
    return {first, fitting, 1};
}

void HtmlPages::paginate() {
    int first = 0, usual = values_.rows > 0 ? values_.rows : 25;
    // The body runs at least once, so an empty report still has a page. While lines remain, fill()
    // takes at least one, which ends the loop.
    do {
        const Sheet sheet = fill(first, usual);
        sheets_.push_back(sheet);
        count_ += sheet.pages;
        first += sheet.count;
        // The next page probably holds about as many lines, so starting there saves trials.
        usual = qMax(1, sheet.count);
    } while (first < report_.lines.count());
    unknownNames = unknown_;
}

void HtmlPages::addAppendices(const QString& text) {
    for (const auto& match : appendix.globalMatch(text))
        if (!report_.pictures.value(match.captured(1)).isNull()) {
            // No lines belong to it, so it begins behind the last one. Where the report lacks the
            // picture there is no page at all.
            sheets_.push_back({report_.lines.count(), 0, 1, match.captured(1)});
            ++count_;
        }
}

void HtmlPages::paint(QPainter& painter, int page) const {
    int before = 0;
    auto sheet = sheets_.begin();
    // Pages count from 0 and must be below count(). With sheets of 1, 3 and 1 pages, page 2 ends
    // at the second sheet with "before" at 1, so it is that sheet's second page.
    while (before + sheet->pages <= page)
        before += (sheet++)->pages;

    const LaidOut laidOut = layOut(*sheet, page + 1, count_);
    QAbstractTextDocumentLayout::PaintContext context;
    context.palette.setColor(QPalette::Text, Qt::black);
    painter.save();
    if (!sheet->picture.isEmpty()) // bar codes need their hard edges
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // A sheet of several pages is one tall document: this is the band of the wanted page, moved up
    // to the top of the paper.
    context.clip = QRectF(0, (page - before) * laidOut.height, area_.width(), laidOut.height);
    painter.translate(0, -context.clip.top());
    // One unit more on each side, so that borders lying right on the edge aren't cut in half.
    painter.setClipRect(context.clip.adjusted(-1, -1, 1, 1));
    laidOut.body->documentLayout()->draw(&painter, context);
    painter.restore();
    if (laidOut.footer) {
        painter.save();
        // Drawn after restore(), since the clip of the body would cut it off. It stands right
        // below the body's area, at the same height even on a page that is half empty.
        painter.translate(0, laidOut.height);
        // The context is used again, and the band of the body doesn't apply to the footer.
        context.clip = QRectF();
        laidOut.footer->documentLayout()->draw(&painter, context);
        painter.restore();
    }
}

} // namespace

QImage pictureOf(const QString& source, const Report& report) {
    // Bar codes are asked first; what isn't one is told apart by its prefix, and a source without
    // a prefix is a file in the folder of templates.
    if (const auto barcode = barcodeOf(source))
        return barcode->image();
    QImage picture;
    // The image format is recognised from the bytes themselves; the media type before the comma
    // isn't used.
    if (source.startsWith(u"data:"))
        picture.loadFromData(QByteArray::fromBase64(source.section(',', 1).toLatin1()));
    else if (source.startsWith(u"picture:"))
        picture = report.pictures.value(source.section(':', 1));
    else
        picture.load(templatePicture(source));
    // Without an answer Qt would look for a file of that name itself.
    return picture.isNull() ? Barcode().image() : picture;
}

// The pages are counted in the constructor, so count() and the unknown names are settled on
// return, and a template that leaves no room throws here.
std::unique_ptr<Pages> layOutHtml(const QString& text, const Report& report, int rows) {
    return std::make_unique<HtmlPages>(text, report, rows);
}
