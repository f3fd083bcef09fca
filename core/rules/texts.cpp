/*
 * Checks and reshapes what users type, and derives the initials by which names are found. One
 * number pattern serves IsNumber, CheckDecimalText and, through IsNumber, both tests for the
 * bar-code box, so that they agree on what a number is. The Check functions stop at the first
 * fault and return its message. PinyinInitials reads a table that is built at its first call and
 * kept from then on.
 */
#include "core/rules/texts.h"

#include "core/rules/rounding.h"

#include <QDate>
#include <QRegularExpression>

#include <unicode/alphaindex.h>

namespace {

const QRegularExpression& numberPattern() {
    // The lookahead demands a digit at the start or right after the point: ".5" and "5." pass, "."
    // doesn't. Group 1 holds the whole digits without leading zeros, group 2 the decimals:
    // "007.50" gives "7" and "50". CheckDecimalText measures both.
    static const QRegularExpression pattern("^[+-]?(?=\\.?[0-9])0*([0-9]*)(?:\\.([0-9]*))?$");
    return pattern;
}

// Characters with several readings, as names of drugs and people have them.
const QString& usualReadings() {
    static const QString pairs = "参S长C重C藏Z术Z咳K咯K茄Q芎X蛤G调T弹T炔Q椎Z曾Z泊B脯F匙C伺S厦X辗Z傀K埔P";
    return pairs;
}

// Made for all characters at once: names are recomputed by the ten thousand.
QString initialsByCode() {
    // One place for every 16-bit code, so that any QChar can index it unchecked. A null character
    // means that no initial is known.
    QString initials(0x10000, QChar());
    UErrorCode status = U_ZERO_ERROR;
    icu::AlphabeticIndex letters(icu::Locale("zh"), status);
    const std::unique_ptr<icu::AlphabeticIndex::ImmutableIndex> index(letters.buildImmutableIndex(status));
    // If ICU gives no index, the loop is skipped and only the usual readings remain.
    for (int code = 0x4E00; index && code < 0xA000; code++) {
        const int bucket = index->getBucketIndex(icu::UnicodeString(UChar32(code)), status);
        const icu::UnicodeString& label = index->getBucket(bucket)->getLabel();
        if (label.length() == 1 && label[0] >= 'A' && label[0] <= 'Z')
            initials[code] = QChar(label[0]);
    }
    // Must follow the loop, as these readings overwrite what ICU chose.
    for (int i = 0; i < usualReadings().size(); i += 2)
        initials[usualReadings()[i].unicode()] = usualReadings()[i + 1];
    return initials;
}

} // namespace

bool IsNumber(const QString& text) {
    return numberPattern().match(text.trimmed()).hasMatch();
}

QString withoutFullWidth(const QString& text) {
    // KC turns full-width digits and letters into ASCII but leaves 。 alone, hence the replacement:
    // "１２。５" gives "12.5". If anything beyond ASCII remains, the text is no code and is only
    // trimmed.
    const QString plain = text.normalized(QString::NormalizationForm_KC).replace(u'。', u'.').trimmed();
    const bool isCode = std::ranges::all_of(plain, [](QChar letter) { return letter.unicode() < 128; });
    return isCode ? plain : text.trimmed();
}

bool looksLikeBarCode(const QString& text) {
    static const QRegularExpression barCode("^69\\d{11}$");
    return barCode.match(text).hasMatch();
}

bool looksLikeCode(const QString& text) {
    static const QRegularExpression code("^0\\d{5,}$");
    return code.match(text).hasMatch();
}

int TextToInt(const QString& text, int fallback) {
    bool valid = false;
    const int value = text.toInt(&valid);
    return valid ? value : fallback;
}

QString FileNameOf(QString title) {
    static const QRegularExpression forbidden(R"([\\/:*?"<>|])");
    return title.replace(forbidden, "-");
}

bool IsPlusNumberInput(const QString& text) {
    return text.startsWith('+') && text.size() <= 12 && IsNumber(text.mid(1));
}

bool IsDecimalInput(const QString& text) {
    return text.contains('.') && text.size() <= 12 && IsNumber(text);
}

QString PriceText(double price) {
    // 12.5 gives 12.50, while 0.125 keeps its three decimals. Forced, so that a price of 0 shows
    // as 0.00 instead of nothing.
    return price == RoundMoney(price) ? FormatNumber(2, price, true) : ShortestNumber(price);
}

QString CheckDecimalText(const QString& text, const QString& caption, int decimals) {
    if (text.isEmpty())
        return {};
    const QRegularExpressionMatch number = numberPattern().match(text.trimmed());
    if (!number.hasMatch())
        return QString("[%1]的值[%2]不是合法的数字！").arg(caption, text);
    // Whole digits and decimals share 12 places: with 4 decimals, 12345678 passes and 123456789 is
    // refused. Leading zeros aren't counted.
    if (number.capturedLength(1) > 12 - decimals)
        return QString("对于[%1]的值[%2],其整数部分超出允许范围！").arg(caption, text);
    // Zeros at the end do count: 1.50000 has five decimals.
    if (number.capturedLength(2) > decimals)
        return QString("对于[%1]的值[%2],其小数部分超出允许范围！").arg(caption, text);
    return {};
}

QString CheckIntegerText(const QString& text, const QString& caption) {
    bool valid = text.isEmpty();
    if (!valid)
        text.toInt(&valid);
    return valid ? QString() : QString("[%1]的值[%2]不是合法的整数！").arg(caption, text);
}

QString CheckIdNumber(const QString& text) {
    if (text.size() != 15 && text.size() != 18)
        return QString("身份证号不是15位或18位(%1, 实际位数:%2)").arg(text).arg(text.size());
    const bool isLong = text.size() == 18;
    const int century = isLong ? text.mid(6, 2).toInt() : 19;
    if (century < 18 || century > 20)
        return QString("身份证号码无效:18位证号的年份前两位必须在18-20之间(%1)").arg(text);
    // Both forms give year, month and day in two digits each; the long one has the century before
    // them, the short one is taken as 19.
    const QString date = text.mid(isLong ? 8 : 6, 6);
    const int year = century * 100 + date.left(2).toInt(), month = date.mid(2, 2).toInt();
    if (month < 1 || month > 12)
        return QString("身份证号码无效:月份必须在01-12之间(%1)").arg(text);
    if (!QDate::isValid(year, month, date.right(2).toInt()))
        return QString("身份证号码无效:日期无效,不能为零或超出当月最大值(%1)").arg(text);
    if (!isLong)
        return {};

    // GB 11643: each digit weighs 2 to the power of its place from the right.
    int sum = 0;
    // The first digit weighs 2^17 % 11 = 7, the seventeenth 2. The remainder of the sum picks the
    // check character: 0 gives 1, 1 gives 0, 2 gives a capital X.
    for (int i = 0; i < 17; i++)
        sum += text[i].digitValue() * ((1 << (17 - i)) % 11);
    if (text[17] != QString("10X98765432")[sum % 11])
        return QString("身份证号码无效:校验位(第18位)错:(%1)").arg(text);
    return {};
}

QString PinyinInitials(const QString& text, const QHash<QChar, QChar>& readings) {
    static const QString usual = initialsByCode();
    QString initials;
    for (const QChar character : text) {
        const QChar initial =
            character.unicode() < 0x80 ? character : readings.value(character, usual[character.unicode()]);
        // Characters without an initial, such as full-width brackets, drop out: "（12片）" gives
        // "12P".
        if (!initial.isNull())
            initials += initial;
    }
    return initials;
}
