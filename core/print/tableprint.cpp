/*
 * Prints a dataset as a table with title, header and footer over as many pages as it needs, down
 * and side by side. The constructor of TablePages settles what depends on the whole dataset: the
 * columns, then their widths and the scale, then the row and line at which each page begins.
 * paint() draws one page from these results and reads its texts again from the dataset. Pagination
 * and painting therefore have to get the same lines from wrapped(), which holds as long as
 * widths_, the font and the rows stay as they are.
 */
#include "core/print/tableprint.h"

#include "core/print/preview.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"

#include <QPainter>
#include <QTextLayout>

#include <numeric>

namespace {

constexpr double padding = 3, lineHeight = 16, em = 12, smallest = 0.65; // of the usual size

QFont fontOf(double size, bool bold = false) {
    QFont font(QStringList{"Noto Sans CJK SC", "Microsoft YaHei", "SimSun"});
    font.setPixelSize(qRound(size));
    font.setBold(bold);
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setStyleStrategy(QFont::PreferNoShaping); // else numbers after letters can't be searched in a PDF
    return font;
}

// More than the text can take, without asking the font: most cells of a table need no more than this.
double roughWidth(const QString& text) {
    // "12.50" counts 5 × 0.6 × 12 = 36 units. Too much only costs a real layout; too little would
    // let wrapped() pass a text that runs out of its cell.
    double width = 0;
    for (const QChar c : text)
        width += (c >= u'0' && c <= u'9') || c == u'.' || c == u'-' || c == u' ' ? 0.6 * em : em;
    return width;
}

bool isOfNumber(QChar c) {
    return c == u'-' || (c.unicode() < 128 && c.isLetterOrNumber());
}

// Bar codes, approval and telephone numbers are hard to read in two lines.
QString longestNumber(const QString& text) {
    qsizetype first = 0, longest = 0;
    // Runs one step past the end to close a number that the text ends with. "批号A12-3,4567" has the
    // runs A12-3 and 4567 and gives A12-3; of equally long ones the first wins.
    for (qsizetype from = 0, to = 0; to <= text.size(); ++to)
        if (to == text.size() || !isOfNumber(text[to])) {
            if (to - from > longest) {
                first = from;
                longest = to - from;
            }
            from = to + 1;
        }
    return text.mid(first, qMin(longest, 20));
}

// A table drawn straight from the dataset: its rows are only measured at first and each page is laid out when
// it is painted, so a hundred thousand rows open within seconds.
class TablePages : public Pages {
public:
    TablePages(const Dataset& dataset, const TablePrint& print) : rows_(dataset), print_(print) {
        layout_ = QPageLayout(QPageSize(print.paper == 8 ? QPageSize::A3 : QPageSize::A4),
                              print.landscape ? QPageLayout::Landscape : QPageLayout::Portrait,
                              QMarginsF(10, 10, 10, 8), QPageLayout::Millimeter);
        // A4 upright less its margins is 190 mm wide, about 718 units.
        area_ = layout_.paintRect(QPageLayout::Inch).size() * 96;
        if (!print.pageHeader.isEmpty())
            header_ = wrapped(print.pageHeader, area_.width());
        if (constexpr int most = 12; header_.size() > most) { // the table needs the room
            header_.resize(most);
            header_.last() += "……";
        }
        // The order matters: widths are measured for the chosen columns, and the page breaks need
        // the final widths, scale and header.
        chooseColumns();
        chooseWidths();
        paginate();
    }

    int count() const override { return int(begins_.size() * firstColumns_.size()); }
    QPageLayout layout() const override { return layout_; }
    void paint(QPainter& painter, int page) const override;

private:
    void chooseColumns();
    void chooseWidths();
    void makeRoomForGroups(QList<double>& widths, const QFontMetricsF& bold) const;
    bool leaveOutEmptyColumns();
    // Pages needed side by side when the table shrinks to smallest: on 718 units a width of 1000
    // gives 0.91, so 1, and 1200 gives 1.09, so 2.
    double partsOf(double width) const { return std::ceil(smallest * width / area_.width()); }
    void splitColumns(double width);
    void paginate();
    QString text(int row, int column) const;
    // Some amounts are written as texts, "(12.00)".
    bool isAmount(const Column& column) const {
        return column.isNumber() || print_.decimals.contains(column.name);
    }
    QList<int> widestNumbers(const QString& field) const;
    QStringList linesOf(const QString& text, int column) const { return wrapped(text, widths_[column]); }
    static QStringList wrapped(const QString& text, double width, bool bold = false);
    int linesIn(int row) const;
    static double heightOf(int lines) { return lines * lineHeight + padding; }
    double headHeight() const;
    double top() const { return 34 + (header_.isEmpty() ? 0 : header_.size() * lineHeight + 4); }
    static void drawCell(QPainter& painter, const QRectF& cell, const QStringList& lines,
                         Qt::Alignment align);
    void paintHead(QPainter& painter, double y, int first, int end) const;

    const Dataset rows_;
    const TablePrint print_;
    QPageLayout layout_;
    QSizeF area_;
    QStringList header_; // its lines
    QList<Column> columns_;
    QList<double> widths_; // in the table's own units, which scale_ turns into those of the page
    double scale_ = 1;
    double headLines_ = 1, groupLines_ = 0;
    struct Begin {
        int row = 0, line = 0; // of a text that didn't end on the page before
    };
    std::vector<Begin> begins_;        // of the pages below each other
    std::vector<int> firstColumns_{0}; // of those side by side
};

void TablePages::chooseColumns() {
    // Without a wish for columns those with a caption are taken; wished ones need none. The rights
    // are asked of the dataset's column, not of the one passed in.
    const bool all = print_.columns.isEmpty();
    for (const Column& column : all ? rows_.columns() : print_.columns)
        if (rows_.has(column.name) && column.type != FieldType::Blob && !(all && column.caption.isEmpty()) &&
            maySee(rows_.column(column.name)))
            columns_.append(column);
}

QString TablePages::text(int row, int column) const {
    const Column& shown = columns_[column];
    const QVariant value = rows_.at(row).value(shown.name);
    QString text = value.typeId() == QMetaType::Double && print_.decimals.contains(shown.name)
                       ? FormatNumber(print_.decimals[shown.name], value.toDouble(), true)
                       : printedText(value, shown.name);
    if (shown.width == 1 && (text == u"T" || text == u"F"))
        text = text == u"T" ? "✓" : "";
    return text;
}

// Numbers never wrap, so their column is as wide as the widest of all.
QList<int> TablePages::widestNumbers(const QString& field) const {
    // The widest number is the least, because of its minus sign, or the greatest: of -1000, 5 and
    // 300 the rows of -1000 and 300 are returned, and just these are measured.
    int least = 0, greatest = 0;
    double leastValue = 0, greatestValue = 0;
    for (int row = 0; row < rows_.count(); ++row) {
        const double value = rows_.at(row).number(field);
        if (row == 0 || value < leastValue)
            leastValue = rows_.at(least = row).number(field);
        if (row == 0 || value > greatestValue)
            greatestValue = rows_.at(greatest = row).number(field);
    }
    return rows_.isEmpty() ? QList<int>() : QList<int>{least, greatest};
}

bool TablePages::leaveOutEmptyColumns() {
    const auto isFilled = [this](const Column& column) {
        for (int row = 0; row < rows_.count(); ++row)
            if (!rows_.at(row).isEmpty(column.name))
                return true;
        return false;
    };
    // A form that holds nothing but its days is printed to be filled in by hand.
    if (std::count_if(columns_.begin(), columns_.end(), isFilled) < 2)
        return false;
    // True only if a column went. After that the rest is filled or kept for handwriting, so
    // chooseWidths(), which starts again on true, does so at most once.
    return columns_.removeIf([&](const Column& column) {
        return !(print_.isFilledByHand && print_.isFilledByHand(column)) && !isFilled(column);
    }) > 0;
}

// A table that would become too small to read goes on on the next page, in equal parts.
void TablePages::splitColumns(double width) {
    // A width of 1500 on a page of 718 makes 2 parts of 750.
    const double part = width / partsOf(width);
    double used = 0, widest = 0;
    for (int i = 0; i < widths_.size(); ++i) {
        // Columns aren't cut, so a page may grow beyond its part, and the widest page sets the
        // scale for the whole table: at 800 it is 718 / 800 = 0.9.
        if (used >= part) {
            firstColumns_.push_back(i);
            used = 0;
        }
        used += widths_[i];
        widest = qMax(widest, used);
    }
    scale_ = qMin(1.0, area_.width() / widest);
}

// The columns of a group are together as wide as its caption.
void TablePages::makeRoomForGroups(QList<double>& widths, const QFontMetricsF& bold) const {
    for (int first = 0, end = 0; first < columns_.size(); first = end) {
        // Captions read "group|column". One without a bar is passed over below, where the bar is
        // asked for.
        const QString group = columns_[first].caption.section('|', 0, 0) + '|';
        for (end = first + 1; end < columns_.size() && columns_[end].caption.startsWith(group);)
            ++end;
        const double width = std::accumulate(widths.begin() + first, widths.begin() + end, 0.0),
                     needed = bold.horizontalAdvance(group.chopped(1)) + 2 * padding + 1;
        // Two columns of 40 and 60 under a caption that needs 150 become 60 and 90.
        for (int i = first; i < end && width < needed && columns_[i].caption.startsWith(group); ++i)
            widths[i] *= needed / width;
    }
}

void TablePages::chooseWidths() {
    const QFontMetricsF metrics(fontOf(em)), bold(fontOf(em, true));
    // least is the narrowest that keeps numbers whole, widths_ what the contents wish for up to 20
    // em, and roomy is least except for columns with a very long text, which keep their wish.
    QList<double> least, roomy;
    QList<int> sample(qMin(int(rows_.count()), 500));
    std::iota(sample.begin(), sample.end(), 0);
    for (int i = 0; i < columns_.size(); ++i) {
        const QString caption = columns_[i].caption.section('|', -1);
        // Long captions take two lines rather than room from the rows.
        double width = bold.horizontalAdvance(caption);
        // A caption of 100 units asks for 100 / 2 + 12 = 62, one of 60 for 48.
        if (width > 4 * em)
            width = qMax(4 * em, width / 2 + em);
        double whole = 5 * em;
        bool isLong = false; // a few letters to the line would take pages
        for (const int row : columns_[i].isNumber() ? widestNumbers(columns_[i].name) : sample) {
            const QString content = text(row, i);
            width = qMax(width, metrics.horizontalAdvance(content));
            whole = qMax(whole, metrics.horizontalAdvance(longestNumber(content)));
            isLong = isLong || content.size() > 200;
        }
        least.append((columns_[i].isText() ? qMin(width, whole) : width) + 2 * padding + 1);
        widths_.append(qMin(width, 20 * em) + 2 * padding + 1);
        roomy.append(isLong ? widths_.last() : least.last());
    }
    for (QList<double>* widths : {&least, &roomy, &widths_})
        makeRoomForGroups(*widths, bold);
    const double wanted = std::accumulate(widths_.begin(), widths_.end(), 0.0);
    const double needed = std::accumulate(least.begin(), least.end(), 0.0);
    if (wanted <= area_.width()) {
        const double stretch = qMin(1.6, area_.width() / wanted);
        for (double& width : widths_)
            width *= stretch;
    } else if (needed <= area_.width()) {
        // Texts give way in the measure in which they can.
        const double share = (area_.width() - needed) / (wanted - needed);
        for (int i = 0; i < widths_.size(); ++i)
            widths_[i] = least[i] + (widths_[i] - least[i]) * share;
    } else if (!rows_.isEmpty() && leaveOutEmptyColumns()) { // rather than making everything smaller
        widths_.clear();
        return chooseWidths();
    } else {
        const double more = std::accumulate(roomy.begin(), roomy.end(), 0.0);
        // Long texts keep their wish as long as that needs no further page to the side.
        const bool costsNothing = partsOf(more) == partsOf(needed);
        widths_ = costsNothing ? roomy : least;
        splitColumns(costsNothing ? more : needed);
    }
    for (int i = 0; i < columns_.size(); ++i) {
        const QString caption = columns_[i].caption;
        headLines_ = qMax(headLines_, double(wrapped(caption.section('|', -1), widths_[i], true).size()));
        if (caption.contains('|'))
            groupLines_ = 1;
    }
}

QStringList TablePages::wrapped(const QString& text, double width, bool bold) {
    const double room = width - 2 * padding;
    if (roughWidth(text) <= room && !text.contains('\n'))
        return {text};
    QStringList lines;
    const QFont font = fontOf(em, bold);
    for (const QString& paragraph : text.split('\n')) {
        // Lines are broken at the unscaled font size; paint() scales the finished table, so the
        // breaks don't depend on scale_.
        QTextLayout layout(paragraph, font);
        QTextOption option;
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        layout.beginLayout();
        for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            // The half unit takes up rounding, or a text that set the width of its own column
            // could break in it.
            line.setLineWidth(room + 0.5);
            lines.append(paragraph.mid(line.textStart(), line.textLength()));
        }
        layout.endLayout();
    }
    return lines;
}

int TablePages::linesIn(int row) const {
    qsizetype lines = 1;
    for (int i = 0; i < columns_.size(); ++i)
        if (columns_[i].isText())
            lines = qMax(lines, linesOf(text(row, i), i).size());
    return int(lines);
}

double TablePages::headHeight() const {
    return (headLines_ + groupLines_) * lineHeight + 2 * padding;
}

void TablePages::paginate() {
    // Title, header and 24 units for the footer are in page units, the table in its own, hence the
    // division. On A4 upright at scale 0.8 and without a header: (1054 - 34 - 24) / 0.8 = 1245,
    // less a head of 22 leaves 1223, and most is 76.
    const double room = (area_.height() - top() - 24) / scale_ - headHeight();
    const int most = int((room - padding) / lineHeight);
    double used = 0;
    begins_.push_back({});
    for (int row = 0; row < rows_.count(); ++row) {
        const int lines = linesIn(row);
        // A row that doesn't fit moves to the next page as a whole; used > 0 keeps one at the top
        // of a page from leaving an empty page behind.
        if (used + heightOf(lines) > room && used > 0) {
            begins_.push_back({row});
            used = 0;
        }
        int line = 0;
        for (; lines - line > most; line += most)
            begins_.push_back({row, line + most});
        used += heightOf(lines - line);
    }
}

void TablePages::drawCell(QPainter& painter, const QRectF& cell, const QStringList& lines,
                          Qt::Alignment align) {
    painter.drawRect(cell);
    double y = cell.top() + (cell.height() - lines.size() * lineHeight) / 2;
    for (const QString& line : lines) {
        painter.drawText(QRectF(cell.left() + padding, y, cell.width() - 2 * padding, lineHeight),
                         int(align | Qt::AlignVCenter) | Qt::TextDontClip | Qt::TextSingleLine, line);
        y += lineHeight;
    }
}

void TablePages::paintHead(QPainter& painter, double y, int first, int end) const {
    painter.setFont(fontOf(em, true));
    const double group = groupLines_ * (lineHeight + padding);
    double x = 0;
    for (int i = first; i < end;) {
        const QString caption = columns_[i].caption;
        if (!caption.contains('|')) {
            drawCell(painter, QRectF(x, y, widths_[i], headHeight()), wrapped(caption, widths_[i], true),
                     Qt::AlignHCenter);
            x += widths_[i++];
            continue;
        }
        const QString shared = caption.section('|', 0, 0);
        const double left = x;
        // end stops a group at the edge of the page, so its caption is drawn again over the
        // columns that follow on the next one.
        for (;
             i < end && columns_[i].caption.section('|', 0, 0) == shared && columns_[i].caption.contains('|');
             x += widths_[i++])
            drawCell(painter, QRectF(x, y + group, widths_[i], headHeight() - group),
                     wrapped(columns_[i].caption.section('|', 1), widths_[i], true), Qt::AlignHCenter);
        drawCell(painter, QRectF(left, y, x - left, group), {shared}, Qt::AlignHCenter);
    }
}

void TablePages::paint(QPainter& painter, int page) const {
    painter.save();
    painter.setPen(QPen(Qt::black, 0.6));
    int size = 20;
    // Tried from 20 down to 9, which stays even if the title is still too wide.
    do { // a partner's name may be as long as the line
        painter.setFont(fontOf(size, true));
    } while (painter.fontMetrics().horizontalAdvance(print_.title) > area_.width() && --size > 8);
    painter.drawText(QRectF(0, 0, area_.width(), 30),
                     print_.titleAlign == 0 ? Qt::AlignLeft : Qt::AlignHCenter, print_.title);
    painter.setFont(fontOf(em));
    for (int i = 0; i < header_.size(); ++i)
        painter.drawText(QRectF(0, 32 + i * lineHeight, area_.width(), 20), Qt::AlignLeft, header_[i]);
    const QString footer = (print_.pageFooter.isEmpty() ? QString() : print_.pageFooter + "    ") +
                           QStringLiteral("第%1页").arg(page + 1);
    painter.drawText(QRectF(0, area_.height() - 18, area_.width(), 18), Qt::AlignRight | Qt::AlignBottom,
                     footer);
    if (const QString& company = FormDM->CompanyName; !(print_.title + print_.pageHeader).contains(company))
        painter.drawText(QRectF(0, area_.height() - 18, area_.width(), 18), Qt::AlignLeft | Qt::AlignBottom,
                         company);

    // Pages run sideways before they run down: with 2 parts, page 3, counted from 0, is part 1 of
    // block 1.
    const size_t parts = firstColumns_.size(), part = page % parts, block = page / parts;
    const int first = firstColumns_[part],
              last = part + 1 < parts ? firstColumns_[part + 1] : int(columns_.size());
    const double width = std::accumulate(widths_.begin() + first, widths_.begin() + last, 0.0) * scale_;
    painter.translate((area_.width() - width) / 2, top());
    painter.scale(scale_, scale_);
    paintHead(painter, 0, first, last);
    painter.setFont(fontOf(em));
    double y = headHeight();
    const Begin begin = begins_[block],
                end = block + 1 < begins_.size() ? begins_[block + 1] : Begin{rows_.count()};
    // The row at which the next page begins belongs here too if it goes on there in the middle,
    // that is with end.line above 0.
    for (int row = begin.row; row < end.row + (end.line > 0); ++row) {
        const int line = row == begin.row ? begin.line : 0,
                  lines = (row == end.row ? end.line : linesIn(row)) - line;
        double x = 0;
        for (int i = first; i < last; x += widths_[i++]) {
            const QString content = text(row, i);
            drawCell(painter, QRectF(x, y, widths_[i], heightOf(lines)),
                     (columns_[i].isText() ? linesOf(content, i) : QStringList{content}).mid(line, lines),
                     isAmount(columns_[i]) ? Qt::AlignRight
                     : content == u"✓"     ? Qt::AlignHCenter
                                           : Qt::AlignLeft);
        }
        y += heightOf(lines);
    }
    painter.restore();
}

} // namespace

std::unique_ptr<Pages> layOutTable(const Dataset& dataset, const TablePrint& print) {
    return std::make_unique<TablePages>(dataset, print);
}

void PrintDataSet(QWidget* owner, const Dataset& dataset, const TablePrint& print) {
    // The pages live until showPreview() returns, as the temporary that owns them lasts to the end
    // of the statement.
    showPreview(owner, *waitFor([&] { return layOutTable(dataset, print); }), print.title);
}
