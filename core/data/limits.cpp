/*
 * Parses the limit text of a column into flags, a range and the names of other fields, and words
 * the refusal for a value that breaks them. Each distinct text of the catalogue is parsed once,
 * and columns with the same text share the result through Limits::of. A row is tested for a
 * missing value first, then against another field, then by the tests for a single number or text.
 * An empty string means no objection.
 */
#include "core/data/limits.h"

#include "core/data/catalogue.h"
#include "core/data/dataset.h"

namespace {

QString about(const QString& caption, const QString& refusal) {
    return QStringLiteral("[%1]%2！").arg(caption.section(u'|', -1), refusal);
}

QString shown(double number) {
    return number == 0 ? QStringLiteral("零") : QString::number(number);
}

// An empty other field sets no bound; dates are compared as moments and the rest as numbers.
bool isAbove(const RowView& row, const Column& column, const QString& other) {
    if (row.isEmpty(other))
        return false;
    return column.isDate() ? row.moment(column.name) > row.moment(other)
                           : row.number(column.name) > row.number(other);
}

// The range may lie on either side of zero: an end of -5 admits -3 but not 2, and an end of 0
// admits 0 alone.
bool isBetween(double number, double end) {
    return std::min(0.0, end) <= number && number <= std::max(0.0, end);
}

} // namespace

Limits::Limits(const QString& text) {
    for (const QString& part : text.split(u' ', Qt::SkipEmptyParts)) {
        isSoon |= part == u"soon";
        isUntil |= part == u"until";
        isPast |= part == u"past";
        isFilled |= part == u"filled";
        isPlain |= part == u"plain";
        isRecounted |= part == u"recounted";
        if (part.startsWith(u'~'))
            sign = part.mid(1);
        // Starts with 0, so the test above has missed it; it fills sign as well, so that
        // signRefusal works for it.
        if (part.startsWith(QStringLiteral("0~"))) {
            isBetween = true;
            other = sign = part.mid(2);
        }
        const QStringList ends = part.split(QStringLiteral(".."));
        if (ends.size() != 2)
            continue;
        if (!ends[0].isEmpty())
            least = ends[0].toDouble();
        // An upper end that isn't a number is the name of a field, which leaves most infinite.
        bool isNumber = false;
        const double end = ends[1].toDouble(&isNumber);
        if (isNumber)
            most = end;
        else
            other = ends[1];
    }
}

const Limits& Limits::of(const Column& column) {
    // Never changed once built, so the references handed out stay valid.
    static const QHash<QString, Limits> all = [] {
        QHash<QString, Limits> byText;
        for (const TableInfo& table : Catalogue::instance().tables())
            for (const Column& known : table.columns)
                if (!byText.contains(known.limits))
                    byText.insert(known.limits, Limits(known.limits));
        return byText;
    }();
    static const Limits none;
    const auto found = all.constFind(column.limits);
    return found == all.cend() ? none : *found;
}

QString limitRefusal(const Column& column, const QString& caption, const QString& text) {
    static const QRegularExpression digit("\\d");
    // 2024-2-30 is refused, but a text without digits passes.
    if (!Limits::of(column).isUntil || !text.contains(digit) || QDate::fromString(text, "yyyy-M-d").isValid())
        return {};
    return about(caption, QStringLiteral("的值[%1]不是合法的日期").arg(text));
}

QString limitRefusal(const Column& column, const QString& caption, double number) {
    const Limits& limits = Limits::of(column);
    if (number < limits.least)
        return about(caption, QStringLiteral("不能小于") + shown(limits.least));
    if (number > limits.most)
        return about(caption, QStringLiteral("不能大于") + shown(limits.most));
    return {};
}

QString limitRefusal(const RowView& row, const Column& column) {
    const Limits& limits = Limits::of(column);
    const QString& field = column.name;
    // Has to precede the return for empty fields, or a required value could be left out.
    if (limits.isFilled && row.text(field).trimmed().isEmpty())
        return QStringLiteral("请先填写[%1]！").arg(column.caption.section(u'|', -1));
    if (row.isEmpty(field))
        return {};
    if (row.has(limits.other)) {
        const QString other = row.column(limits.other).caption.section(u'|', -1);
        if (limits.isBetween && !isBetween(row.number(field), row.number(limits.other)))
            return about(column.caption, QStringLiteral("必须在零和[%1]之间").arg(other));
        if (!limits.isBetween && isAbove(row, column, limits.other))
            return about(column.caption,
                         QStringLiteral("不能%1[%2]").arg(column.isDate() ? u"晚于" : u"大于", other));
    }
    return column.isNumber() ? limitRefusal(column, column.caption, row.number(field))
                             : limitRefusal(column, column.caption, row.text(field));
}

QString signRefusal(const RowView& row, const Column& column, double amount) {
    const double sign = row.number(Limits::of(column).sign);
    // Zero passes with either sign; -5 against a sign field of 1 gives -5 and is refused.
    if (amount * sign >= 0)
        return {};
    return about(column.caption, sign > 0 ? QStringLiteral("不能小于零") : QStringLiteral("不能大于零"));
}
