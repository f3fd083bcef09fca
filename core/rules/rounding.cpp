/*
 * Rounds amounts and turns them into text for boxes, prints and Chinese numerals. Rounding goes
 * through scaledUp, which works on the absolute value; its callers cut the result and put the sign
 * back, so that negative values mirror positive ones. Nothing here keeps state.
 */
#include "core/rules/rounding.h"

#include "core/data/column.h"

#include <QLocale>

#include <cmath>
#include <limits>

namespace {

// A product such as 1.1 * 1.15 lies a few bits below the decimal that it stands for.
double scaledUp(int decimals, double value) {
    return std::abs(value) * std::pow(10.0, decimals) * (1 + 4 * std::numeric_limits<double>::epsilon());
}

// 1.005 * 100 comes out just below 100.5; scaledUp lifts it over, so that adding 0.5 and cutting
// gives 101, hence 1.01. Zero is returned plain, as copysign would let -0.001 print as -0.00.
double rounded(int decimals, double value) {
    const double whole = std::floor(scaledUp(decimals, value) + 0.5);
    return whole == 0 ? 0 : std::copysign(whole / std::pow(10.0, decimals), value);
}

QString wholeInWords(qint64 number) {
    static const QString digits = "零壹贰叁肆伍陆柒捌玖";
    static const std::pair<qint64, QString> units[] = {
        {100000000, "亿"}, {10000, "万"}, {1000, "仟"}, {100, "佰"}, {10, "拾"}};
    for (const auto& [size, name] : units) {
        if (number < size)
            continue;
        const qint64 rest = number % size;
        const QString words = wholeInWords(number / size) + name;
        if (rest == 0)
            return words;
        // 10050 leaves 50 after 壹万; that is below 1000, so one 零 stands for the skipped places:
        // 壹万零伍拾.
        return words + (rest < size / 10 ? "零" : "") + wholeInWords(rest);
    }
    return digits.mid(number, 1);
}

} // namespace

double RoundDecimals(int decimals, double value) {
    if (decimals > 0)
        return rounded(decimals, value);
    const double whole = std::floor(scaledUp(0, value));
    return whole == 0 ? 0 : std::copysign(whole, value);
}

QString rangeRefusal(const QString& caption, double value) {
    const QString text = ShortestNumber(value);
    if (std::isfinite(value) && text.size() <= (text.contains('.') ? 12 : 10))
        return {};
    return QString("[%1]的值[%2]超出允许范围！").arg(caption, text);
}

QString FormatNumber(int decimals, double value, bool force) {
    // Whether it counts as zero is judged at four decimals, however many are printed: with two,
    // 0.004 gives 0.00 and 0.00001 gives nothing.
    if (!force && rounded(4, value) == 0)
        return {};
    return QString::number(rounded(decimals, value), 'f', decimals);
}

QString ShortestNumber(double value) {
    return QString::number(snapped(value), 'f', QLocale::FloatingPointShortest);
}

QString AmountInWords(double amount) {
    // Whole cents keep binary fractions out of the digits: 12.05 becomes 1205, then 12, 0 and 5.
    const qint64 cents = std::llround(std::abs(RoundMoney(amount)) * 100);
    if (cents == 0)
        return "零元整";
    const qint64 yuan = cents / 100;
    const int jiao = cents / 10 % 10, fen = cents % 10;
    QString words = amount < 0 ? "负" : "";
    if (yuan > 0)
        words += wholeInWords(yuan) + "元";
    if (jiao > 0)
        words += wholeInWords(jiao) + "角";
    else if (yuan > 0 && fen > 0)
        words += "零";
    return words + (fen > 0 ? wholeInWords(fen) + "分" : "整");
}

int printedWidth(const QString& text) {
    int width = 0;
    for (const QChar character : text)
        width += character.unicode() < 0x80 ? 1 : 2;
    return width;
}

QString FitText(const QString& text, int width) {
    return text + QString(std::max(0, width - printedWidth(text)), ' ');
}
