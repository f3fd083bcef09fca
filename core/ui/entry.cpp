/*
 * Turns typed or copied texts into values a column can hold, and stored values back into texts to
 * show. readEntry() cleans a text, sends it by column type through the date, number or length
 * checks and the column's limits, and throws a Failure at the first check that fails. readDate()
 * shares readDay() with it. Days leave both readEntry() and shownText() in ISO form, so what is
 * shown can be read again.
 */
#include "core/ui/entry.h"

#include "core/data/failure.h"
#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/periods.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"

#include <QRegularExpression>

QList<Choice> choicesOf(const QStringList& texts) {
    QList<Choice> choices;
    for (const QString& text : texts)
        choices.append({text, text});
    return choices;
}

QList<Choice> choicesOf(const Dataset& rows, const QString& code, const QString& name) {
    QList<Choice> choices;
    for (int i = 0; i < rows.count(); ++i) {
        const QString value = rows.at(i).text(code);
        const QString text = rows.at(i).text(name);
        choices.append({value, value == "%" || value == text ? text : value + " " + text});
    }
    return choices;
}

// Packs name the month alone: what is good until then is good to its end, what was made then may be as old as
// its beginning.
static QDate readDay(const QString& text, bool isEndOfMonth) {
    static const QRegularExpression apart(R"(^(\d{4}|\d{2})[-./年 ](\d{1,2})[-./月 ](\d{1,2})日?$)");
    static const QRegularExpression together(R"(^(\d{4}|\d{2})(\d{2})(\d{2})$)");
    // Workbooks add the beginning of the day.
    static const QRegularExpression month(R"(^(\d{4})(?|[-./年 ](\d{1,2})|(\d{2}))月?$)"),
        midnight("[ T]0?0:00(:00)?$");
    const QString plain =
        text.normalized(QString::NormalizationForm_KC).trimmed().replace("。", ".").remove(midnight);
    QRegularExpressionMatch match = apart.match(plain);
    if (!match.hasMatch())
        match = together.match(plain);
    // Six digits may be a day or a month. 202612 first reads as 20-26-12, which is no valid date,
    // and falls through to the month pattern below; 261231 is taken here as 2026-12-31.
    const int year = match.captured(1).toInt();
    const QDate day(year < 100 ? 2000 + year : year, match.captured(2).toInt(), match.captured(3).toInt());
    if (match.hasMatch() && day >= theBeginning) // 1027 is a slip of the finger
        return day;
    match = month.match(plain);
    const QDate first(match.captured(1).toInt(), match.captured(2).toInt(), 1);
    // An invalid QDate sorts before a valid one, so this also catches texts that matched nothing
    // and months such as 13.
    if (first < theBeginning)
        return {};
    return isEndOfMonth ? first.addMonths(1).addDays(-1) : first;
}

QDate readDate(const QString& text) {
    return readDay(text, true);
}

QTime readTime(const QString& text) {
    static const QRegularExpression form(R"(^(\d{1,2}):?(\d{2})$)");
    const QRegularExpressionMatch match =
        form.match(text.normalized(QString::NormalizationForm_KC).trimmed());
    // 830 works by backtracking: two digits for the hour leave one for the minutes, so the hour
    // gives one back. 25:00 fits the pattern but makes an invalid QTime.
    return match.hasMatch() ? QTime(match.captured(1).toInt(), match.captured(2).toInt()) : QTime();
}

QString readEntry(const Column& column, int decimals, const QString& caption, const QString& text) {
    const Limits& limits = Limits::of(column);
    QString plain = text;
    if (limits.isFilled) // names that differ by a blank look alike
        plain = text.trimmed();
    // Typed while the Chinese input method writes full-width characters, these are meant as such.
    if (!column.isText() || limits.isPlain)
        plain = text.normalized(QString::NormalizationForm_KC).trimmed().replace("。", ".");
    if (column.isText()) {
        // Such a text column may hold words as well: 261231 becomes 2026-12-31, while what is no
        // date stays as typed. The width is checked afterwards, so these six characters count as
        // ten.
        const QDate until = limits.isUntil ? readDate(plain) : QDate();
        const QString read = until.isValid() ? until.toString(Qt::ISODate) : plain;
        if (column.width > 0 && read.size() > column.width)
            throw Failure(QString("[%1]最多%2个字符！").arg(caption).arg(column.width));
        if (const QString refusal = limitRefusal(column, caption, read); !refusal.isEmpty())
            throw Failure(refusal);
        return read;
    }
    // Empty clears a number or a day and skips the checks below.
    if (plain.isEmpty())
        return plain;

    if (column.isDate()) {
        // A month alone becomes its last day, or its first where the day must be past, since its
        // last could still lie ahead.
        const QDate date = readDay(plain, !limits.isPast);
        if (!date.isValid())
            throw Failure(QString("[%1]的值[%2]不是合法的日期！").arg(caption, text));
        if (limits.isSoon && date.year() > FormDM->BusinessDate.year() + 1)
            throw Failure(QString("[%1]不能晚于明年年底！").arg(caption));
        if (limits.isPast && date > FormDM->BusinessDate)
            throw Failure(QString("[%1]不能晚于今天！").arg(caption));
        return date.toString(Qt::ISODate);
    }

    if (looksLikeCode(plain))
        throw Failure(QString("[%1]的值[%2]不是合法的数字！").arg(caption, text));
    static const QRegularExpression copied(
        R"(^¥?([+-]?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)$)"); // from a workbook
    // ¥1,234.50 becomes 1234.50. 1,23 doesn't match, as a comma needs three digits after it, and
    // goes unchanged to the checks below.
    if (const auto amount = copied.match(plain); amount.hasMatch())
        plain = amount.captured(1).remove(',');
    QString refusal = column.type == FieldType::Decimal ? CheckDecimalText(plain, caption, decimals)
                                                        : CheckIntegerText(plain, caption);
    if (refusal.isEmpty())
        refusal = limitRefusal(column, caption, plain.toDouble());
    if (!refusal.isEmpty())
        throw Failure(refusal);
    return plain;
}

QString shownText(const RowView& row, const Column& column, int decimals, bool withTime) {
    switch (column.type) {
    case FieldType::Decimal:
        // An empty amount stays blank instead of showing as zero.
        return row.isEmpty(column.name) ? QString() : FormatNumber(decimals, row.number(column.name), true);
    case FieldType::Date:
        return row.date(column.name).toString(Qt::ISODate);
    case FieldType::DateTime:
        return withTime ? row.moment(column.name).toString("yyyy-MM-dd HH:mm:ss")
                        : row.date(column.name).toString(Qt::ISODate);
    case FieldType::Blob:
        return {};
    default:
        return row.text(column.name);
    }
}
