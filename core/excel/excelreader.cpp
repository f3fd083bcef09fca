/*
 * Opens an Excel file, tells its format by the first two bytes and hands it to the reader of that
 * format. What the reader finds goes into one SheetCollector, which leaves out empty and hidden
 * cells, lengthens rows as needed and refuses amounts above its limits. NumberStyle turns raw
 * numbers into the dates, times, percentages or zero-filled texts that a sheet shows. In the end
 * readExcel() puts the file's name into a reader's Failure, or returns no sheets after
 * ReadStopped.
 */
#include "core/excel/excelreader.h"

#include "core/data/failure.h"
#include "core/excel/cells.h"

#include <cmath>

void refuseAbove(qint64 limit, qint64 amount) {
    if (amount < 0 || amount > limit) // a size from a file may have overflowed
        throw Failure("内容过大。");
}

// Real sheets unpack to some twenty times their size.
SheetCollector::SheetCollector(qint64 fileSize, const ReadProgress& progress)
    : progress_(progress), bytesLeft_(std::min<qint64>(500'000'000, 20'000'000 + 60 * fileSize)) {}

// One budget serves the whole file: 20 MB plus 60 times its size, at most 500 MB. A file of 1 MB
// may thus claim 80 MB over all calls together.
void SheetCollector::expect(qint64 bytes) {
    refuseAbove(bytesLeft_, bytes);
    bytesLeft_ -= bytes;
}

void SheetCollector::beginSheet(const QString& name) {
    sheets_.append({name, {}});
    refuseAbove(1000, sheets_.size());
    hidden_.clear();
}

void SheetCollector::hideRow(int row) {
    refuseAbove(3'000'000, hidden_.size());
    hidden_ << row;
}

void SheetCollector::store(int row, int column, const QVariant& value) {
    if (row < 0 || row >= 1'048'576 || column < 0 || column >= 16'384)
        throw Failure("行号或列号不正确。");
    // Formatted but empty cells often reach to the sheet's end.
    if (!value.isValid())
        return;
    // The count rises when the row differs from that of the last hidden cell, so the cells of a
    // row must come together. Hidden rows without values aren't counted.
    if (hidden_.contains(row)) {
        sheets_.last().hidden += std::exchange(lastHidden_, row) != row;
        return;
    }
    if (value.typeId() == QMetaType::QString)
        refuseAbove(100'000, value.toString().size());
    QList<QVariantList>& rows = sheets_.last().rows;
    if (rows.size() <= row) {
        // Rows are counted over all sheets, gaps included: with 10 rows held, a cell in row 14
        // adds 5. The check stands before resize(), or a single far cell could claim the memory
        // first.
        rows_ += row + 1 - rows.size();
        refuseAbove(3'000'000, rows_);
        rows.resize(row + 1);
    }
    QVariantList& cells = rows[row];
    if (cells.size() <= column) {
        // Likewise with the gaps to the left: a lone cell in column 99 counts as 100.
        cells_ += column + 1 - cells.size();
        refuseAbove(10'000'000, cells_);
        cells.resize(column + 1);
    }
    cells[column] = value;
}

// Copies a text down its column, but only into empty places of rows that hold cells. Rows without
// any, hidden ones among them, stay empty, and the sheet doesn't grow. Numbers and dates aren't
// copied, so a merged amount can't be added up twice.
void SheetCollector::merge(int firstRow, int lastRow, int column) {
    QList<QVariantList>& rows = sheets_.last().rows;
    if (firstRow < 0 || column < 0)
        return;
    const QVariant value = rows.value(firstRow).value(column);
    for (int row = firstRow + 1; value.typeId() == QMetaType::QString && row <= lastRow && row < rows.size();
         ++row)
        if (!rows[row].isEmpty() && !rows[row].value(column).isValid())
            store(row, column, value);
}

void SheetCollector::progress(double part) const {
    if (progress_ && !progress_(int(100 * part)))
        throw ReadStopped();
}

// Below 1e15 a double holds every whole number exactly, so nothing is lost in qint64. NaN fails
// the comparison and stays a double.
static QVariant numberCell(double number) {
    // Bar codes are whole numbers of 13 and more digits: as such they turn into the text that the sheet
    // shows.
    if (std::abs(number) < 1e15 && number == std::trunc(number))
        return qint64(number);
    return number;
}

// A serial counts days, with the time as its fraction: 45000.5 is 45000 days after 1899-12-30 and
// 43200 seconds, which makes 2023-03-15 12:00. Rounding to seconds comes before the split, so that
// a fraction just short of midnight carries over into the next day. Less than one day is a time
// alone.
static QVariant momentCell(double serial, bool countsFrom1904) {
    constexpr double lastDay = 2'958'465; // 9999-12-31
    // Negated as a whole so that NaN, which fails both comparisons, ends here too and never
    // reaches the rounding.
    if (!(serial >= 0 && serial <= lastDay))
        return numberCell(serial);
    const qint64 seconds = std::llround(serial * 86400);
    const QDate first = countsFrom1904 ? QDate(1904, 1, 1) : QDate(1899, 12, 30);
    const QDate day = first.addDays(seconds / 86400);
    const QTime time = QTime(0, 0).addSecs(int(seconds % 86400));
    if (seconds < 86400)
        return time;
    return seconds % 86400 == 0 ? QVariant(day) : QDateTime(day, time);
}

NumberStyle::NumberStyle(int id, QString code)
    : isMoment((id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 47) ||
               (id >= 50 && id <= 58)),
      isPercent(id == 9 || id == 10) {
    // What is shown as it stands, colours and conditions say nothing; [h], [mm] and the like are times.
    static const QRegularExpression literal(R"("[^"]*"|\\.|_.|\*.|\[(?!(h+|m+|s+)\])[^\]]*\])",
                                            QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression letters("[ymdhs]", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression month("^[^dhs]*(y[^dhs]*m|m[^dhs]*y)[^dhs]*$",
                                          QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression zeros("^00+$");
    code.truncate(255); // no real one is longer, and each style asks again
    // Must come before the search for letters: the d in "[Red]0" would otherwise make a date of a
    // plain number.
    code.remove(literal);
    isMoment |= code.contains(letters);
    isMonth = code.isEmpty() ? QList<int>{17, 27, 36, 50, 52, 57}.contains(id) : month.match(code).hasMatch();
    isPercent |= code.contains('%');
    // Only a code of two or more zeros and nothing else counts: "000000" gives 6, "0.00" gives 0.
    digits = zeros.match(code).hasMatch() ? int(code.size()) : 0;
}

QVariant NumberStyle::cell(double number, bool countsFrom1904) const {
    if (isMoment) {
        const QVariant moment = momentCell(number, countsFrom1904);
        // Excel makes the month's first day of a typed "2028-12".
        const bool wasMonth = isMonth && moment.typeId() == QMetaType::QDate && moment.toDate().day() == 1;
        return wasMonth ? moment.toDate().toString("yyyy-MM") : moment;
    }
    if (isPercent)
        return QString::number(100 * number, 'g', 12) + '%';
    const QVariant value = numberCell(number);
    // With six digits 123 becomes "000123". A longer number keeps all its digits, and a negative
    // one stays a number.
    if (digits > 0 && number >= 0 && value.typeId() == QMetaType::LongLong)
        return value.toString().rightJustified(digits, '0');
    return value;
}

CellFault notComputed() {
    return {"公式还没有计算，请在Excel中打开并保存一次"};
}

QList<ExcelSheet> readExcel(const QString& path, const ReadProgress& progress) {
    const auto failure = [&](const QString& reason) {
        return Failure(QString("不能读取Excel文件[%1]！原因：%2").arg(QFileInfo(path).fileName(), reason));
    };
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        throw failure(file.exists() ? "没有读取权限。" : "文件不存在。");
    SheetCollector sheets(file.size(), progress);
    try {
        // Zip archives, and so .xlsx files, begin with "PK". peek() leaves the position at the
        // start, so readAll() below still gets the whole file.
        if (file.peek(2) == "PK") {
            readXlsx(path, sheets);
        } else {
            sheets.expect(file.size());
            readXls(file.readAll(), sheets);
        }
    } catch (const ReadStopped&) {
        return {};
    } catch (const Failure& reason) {
        throw failure(reason.text());
    }
    return sheets.sheets();
}
