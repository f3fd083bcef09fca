/*
 * Turns each <lines> block of a template into an HTML table whose mustache tags are still to be
 * filled in. withLinesTables finds the blocks; tableOf reads the column tags of a block into a
 * list, from which headOf, cell and sumRow write the parts of the table. Whatever depends on the
 * page stays in the text as a section such as {{#LastPage}}, so this step belongs before the
 * filling of the template. columnTag works the other way round and writes such a tag for a column
 * of data.
 */
#include "core/print/linestable.h"

#include "core/data/failure.h"

#include <QRegularExpression>

namespace {

struct PrintedColumn {
    QString name, caption, align, subtotal, total;
    double width;
};

// An absent attribute gives an empty string, which the callers take as the default: align becomes
// left, width becomes the least share, and a sum stays out.
QString attribute(const QString& tag, const char* name) {
    const QRegularExpression pattern(QString(R"re(\b%1\s*=\s*["']([^"']*)["'])re").arg(name));
    return pattern.match(tag).captured(1).trimmed();
}

// Without a field the cell is still written, but empty, so that a row of sums keeps its later
// cells under the right columns.
QString cell(const PrintedColumn& column, const QString& field) {
    const QString align = column.align.isEmpty() ? "left" : column.align;
    return QString("<td align=\"%1\"%2>%3</td>")
        .arg(align, align == u"left" ? "" : " style=\"white-space: nowrap\"", // numbers and days stay whole
             field.isEmpty() ? QString() : "{{" + field + "}}");
}

// The caption stands over the columns before the first sum, each sum in its own column.
QString sumRow(const QList<PrintedColumn>& columns, const QString& caption, QString PrintedColumn::*sum) {
    // With three columns of which only the last has a sum, first becomes 2: the caption spans two
    // columns and one sum follows.
    qsizetype first = 0;
    while (first < columns.size() && (columns[first].*sum).isEmpty())
        ++first;
    // No sum at all, or one in the very first column, leaves no place for the caption, and then
    // the whole row is left out.
    if (first == 0 || first == columns.size())
        return {};
    QString row = QString("<tr><td colspan=\"%1\" align=\"center\">%2</td>").arg(first).arg(caption);
    for (qsizetype i = first; i < columns.size(); ++i)
        row += cell(columns[i], columns[i].*sum);
    return row + "</tr>";
}

QString groupOf(const PrintedColumn& column) {
    return column.caption.contains('|') ? column.caption.section('|', 0, 0) : QString();
}

// Columns that follow each other share the first part of a caption such as "上午|温度".
QString headOf(const QList<PrintedColumn>& columns, double shares) {
    // The width becomes a percentage of all shares: 30 of 120 is written as 25.00%.
    const auto title = [&](const QString& text, double width, const QString& span) {
        return QString("<th width=\"%1%\"%2>%3</th>").arg(100 * width / shares, 0, 'f', 2).arg(span, text);
    };
    // A single grouped caption is enough to give the head two rows; ungrouped columns then span
    // both.
    const bool hasGroups = std::any_of(columns.begin(), columns.end(), [](const PrintedColumn& column) {
        return !groupOf(column).isEmpty();
    });
    QString upper, lower;
    for (qsizetype i = 0; i < columns.size();) {
        const QString group = groupOf(columns[i]);
        if (group.isEmpty()) {
            upper += title(columns[i].caption, columns[i].width, hasGroups ? " rowspan=\"2\"" : "");
            ++i;
            continue;
        }
        const qsizetype first = i;
        double width = 0;
        // The loop moves i on to the first column outside the group and adds up the widths for the
        // upper cell. Only neighbours are joined: the same group name after another column starts
        // a cell of its own.
        for (; i < columns.size() && groupOf(columns[i]) == group; width += columns[i++].width)
            lower += title(columns[i].caption.section('|', 1), columns[i].width, {});
        upper += title(group, width, QString(" colspan=\"%1\"").arg(i - first));
    }
    return "<tr>" + upper + "</tr>" + (hasGroups ? "<tr>" + lower + "</tr>" : QString());
}

QString tableOf(QString lines, int padding, const PageValues& values) {
    static const QRegularExpression tag(R"(<column\b([^>]*)>(.*?)</column>\s*)",
                                        QRegularExpression::DotMatchesEverythingOption);
    QList<PrintedColumn> columns;
    double shares = 0;
    for (const auto& match : tag.globalMatch(lines)) {
        const QString given = match.captured(1);
        // A missing, unreadable or tiny width counts as 4, so no column shrinks to nothing and the
        // sum of shares is above 0 as soon as there is a column.
        const PrintedColumn column{
            attribute(given, "name"),  match.captured(2),
            attribute(given, "align"), attribute(given, "subtotal"),
            attribute(given, "total"), qMax(4.0, attribute(given, "width").toDouble())};
        // Hidden columns drop out before the shares are added up, so the others spread over the
        // full width.
        if (values.isHidden(column.name))
            continue;
        columns.append(column);
        shares += column.width;
    }
    QString line;
    for (const PrintedColumn& column : std::as_const(columns))
        line += cell(column, column.name);
    // Once the column tags are removed, only the further rows remain. Their colspan counts the
    // visible columns, which is why this comes after the loop above.
    const QString further = lines.remove(tag)
                                .replace("<row>", QString("<tr><td colspan=\"%1\">").arg(columns.size()))
                                .replace("</row>", "</td></tr>");
    // An advance settles no lines: their sum of 0 would seem to be its amount.
    const QString totals = values.report().lines.isEmpty()
                               ? QString()
                               : sumRow(columns, "合&nbsp;&nbsp;计", &PrintedColumn::total);
    // The sums stand behind the section of the lines, or they would be repeated with each line.
    return QString("<table class=\"lines\" width=\"100%\" border=\"1\" cellspacing=\"0\" cellpadding=\"%1\">")
               .arg(padding) +
           "<thead>" + headOf(columns, shares) + "</thead>{{#SQL_MX}}<tr>" + line +
           "</tr>{{/SQL_MX}}{{#ManyPages}}" + sumRow(columns, "本页小计", &PrintedColumn::subtotal) +
           "{{/ManyPages}}{{#LastPage}}" + totals + further + "{{/LastPage}}</table>";
}

} // namespace

QString withLinesTables(const QString& html, const PageValues& values) {
    static const QRegularExpression block("<lines( dense)?>(.*?)</lines>",
                                          QRegularExpression::DotMatchesEverythingOption);
    QString result;
    qsizetype end = 0;
    for (const auto& match : block.globalMatch(html)) {
        result += html.mid(end, match.capturedStart() - end) +
                  tableOf(match.captured(2), match.hasCaptured(1) ? 1 : 2, values);
        end = match.capturedEnd();
    }
    result += html.mid(end);
    // A tag that is left over was not part of a complete block. "<lines  dense>" with two spaces,
    // for example, doesn't fit the pattern and ends here as well.
    if (result.contains("<lines") || result.contains("</lines>") || result.contains("<column"))
        throw Failure("打印格式有错误：各栏 <column> 须写在 <lines> 与 </lines> 之间！");
    return result;
}

// One and a half millimetres for each character and one to spare: 20 characters give 31.
int millimetresOf(const Column& column) {
    return column.usualCharacters() * 3 / 2 + 1;
}

// Decimals go to the right; other values that aren't text, and texts of 1 to 10 characters, to the
// middle; the rest to the left. A text with width 0 counts as long.
QString columnTag(const Column& column, int width, const QString& sums) {
    const bool isShort = !column.isText() || (column.width > 0 && column.width <= 10);
    return QString("<column name=\"%1\" width=\"%2\" align=\"%3\"%4>%5</column>\n")
        .arg(column.name)
        .arg(width > 0 ? width : millimetresOf(column))
        .arg(column.type == FieldType::Decimal ? "right"
             : isShort                         ? "center"
                                               : "left",
             sums, column.caption);
}
