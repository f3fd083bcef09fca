/*
 * Writes a dataset to a workbook with libxlsxwriter, from top to bottom: title, subject, captions,
 * rows. Sheet owns the book and keeps the next free row in row_, which each of these steps moves
 * on, so the order of the calls in Export() is the order on the page. Texts that hold days become
 * real dates, and in amount columns texts that hold numbers become numbers. The book is written
 * under a name ending in ".part" and takes its final name only after it was closed without an
 * error.
 */
#include "core/excel/excelwriter.h"

#include "core/data/failure.h"

#include <xlsxwriter.h>

#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>

namespace {

constexpr int maxTextLength = 32767; // what a cell takes

// Days that a query computes are texts in some databases.
QDateTime momentOf(const QString& text) {
    const bool isDay = text.size() == 10;
    // The length is checked first, so text[4] always exists. A text of fitting length that is no
    // date comes back invalid and is written as a text.
    if ((!isDay && text.size() != 19) || text[4] != u'-')
        return {};
    return QDateTime::fromString(isDay ? text + " 00:00:00" : text, "yyyy-MM-dd HH:mm:ss");
}

// "(1,200.00)" loses its comma and closing bracket, and the opening one becomes a minus:
// "-1200.00". What still isn't a number gives nullopt, and the cell keeps its text.
std::optional<double> amountOf(QString text) {
    bool isNumber = false;
    const double amount = text.remove(',').remove(')').replace('(', '-').toDouble(&isNumber);
    return isNumber ? std::optional(amount) : std::nullopt;
}

class Sheet {
public:
    // Members are initialised in the order of their declaration. cellFormat() uses book_, so book_
    // must stay declared before the formats.
    explicit Sheet(const QString& path)
        : book_(workbook_new(QFile::encodeName(path).constData())),
          sheet_(workbook_add_worksheet(book_, nullptr)), day_(cellFormat("yyyy-mm-dd")),
          moment_(cellFormat("yyyy-mm-dd hh:mm:ss")) {
        caption_ = cellFormat();
        format_set_bold(caption_);
        format_set_text_wrap(caption_);
        format_set_align(caption_, LXW_ALIGN_CENTER);
        format_set_bg_color(caption_, 0xE8EEF4);

        constexpr int a4 = 9; // printed as wide as the paper, over as many pages as it takes
        worksheet_set_paper(sheet_, a4);
        worksheet_set_landscape(sheet_);
        worksheet_set_margins(sheet_, 0.4, 0.4, 0.5, 0.6);
        worksheet_set_default_row(sheet_, 18, 0); // Chinese characters are taller than the usual row
        worksheet_fit_to_pages(sheet_, 1, 0);
        worksheet_set_footer(sheet_, "&R第&P页 共&N页");
    }
    // Only needed when an exception comes before close(), which leaves book_ null.
    ~Sheet() {
        if (book_)
            lxw_workbook_free(book_);
    }
    Sheet(const Sheet&) = delete;
    Sheet& operator=(const Sheet&) = delete;

    void title(const QString& text, int columns) {
        constexpr int titleSize = 18;
        lxw_format* format = workbook_add_format(book_);
        format_set_font_name(format, "黑体");
        format_set_font_size(format, titleSize);
        format_set_align(format, LXW_ALIGN_CENTER);
        format_set_align(format, LXW_ALIGN_VERTICAL_CENTER);
        merged(row_, 0, row_, columns - 1, text, format);
        worksheet_set_row(sheet_, row_, titleSize * 1.6, nullptr);
        ++row_;
    }

    void subject(const QString& text, int columns) {
        lxw_format* format = workbook_add_format(book_);
        format_set_text_wrap(format);
        format_set_align(format, LXW_ALIGN_VERTICAL_CENTER);
        merged(row_, 0, row_, columns - 1, text, format);
        ++row_;
    }

    // "Name", "Sum|Paid", "Sum|Due" take two rows: "Name" is merged over both, "Sum" over two
    // columns, with "Paid" and "Due" below it. If no caption has a "|", last equals row_ and there
    // is one row only.
    void captions(const QList<ExcelColumn>& columns) {
        const auto upper = [&](int column) { return columns[column].caption.section('|', 0, 0); };
        const auto lower = [&](int column) { return columns[column].caption.section('|', 1); };
        const bool twoLevels = std::any_of(columns.begin(), columns.end(), [](const ExcelColumn& column) {
            return column.caption.contains('|');
        });
        const int last = twoLevels ? row_ + 1 : row_;
        for (int from = 0, to; from < columns.size(); from = to + 1) {
            to = from;
            if (lower(from).isEmpty()) {
                merged(row_, from, last, from, upper(from), caption_);
                continue;
            }
            // Only neighbours are joined: the same upper caption further right starts a group of
            // its own.
            while (to + 1 < columns.size() && !lower(to + 1).isEmpty() && upper(to + 1) == upper(from))
                ++to;
            merged(row_, from, row_, to, upper(from), caption_);
            for (int column = from; column <= to; ++column)
                text(last, column, lower(column), caption_);
        }
        row_ = last + 1;
        worksheet_freeze_panes(sheet_, row_, 0);
        // Counted from row 0, so title and subject are repeated on each printed page along with
        // the captions.
        worksheet_repeat_rows(sheet_, 0, last);
    }

    void rows(const Dataset& dataset, const QList<ExcelColumn>& columns) {
        // row_ already includes the lines above. The check comes before the first row, so a
        // dataset that is too long fails at once.
        if (row_ + dataset.count() > LXW_ROW_MAX)
            throw Failure(QString("一张Excel表最多只能有%1行！").arg(LXW_ROW_MAX));
        QList<Column> fields;
        QList<lxw_format*> formats;
        for (int i = 0; i < columns.size(); ++i) {
            fields.append(dataset.column(columns[i].field));
            // One format for each column, not for each cell: every call adds another format to the
            // book, which keeps it until the end.
            formats.append(formatOf(fields[i], columns[i]));
            if (columns[i].width > 0)
                worksheet_set_column_pixels(sheet_, i, i, columns[i].width, nullptr);
        }
        for (int position = 0; position < dataset.count(); ++position, ++row_)
            for (int i = 0; i < fields.size(); ++i)
                cell(i, dataset.at(position), fields[i], formats[i], columns[i].isAmount);
    }

    // workbook_close() frees the book even when it fails, so book_ must be null by then, or the
    // destructor would free it again.
    lxw_error close() { return workbook_close(std::exchange(book_, nullptr)); }

private:
    lxw_format* cellFormat(const char* numbers = nullptr) {
        lxw_format* format = workbook_add_format(book_);
        format_set_border(format, LXW_BORDER_THIN);
        format_set_align(format, LXW_ALIGN_VERTICAL_CENTER);
        if (numbers)
            format_set_num_format(format, numbers);
        return format;
    }

    // Two decimals give "0.00", none give "0". Other columns, such as whole numbers that aren't
    // amounts, get a format with borders but no number code.
    lxw_format* formatOf(const Column& field, const ExcelColumn& column) {
        if (field.type != FieldType::Decimal && !(column.isAmount && column.decimals > 0))
            return cellFormat();
        return cellFormat(column.decimals > 0 ? ("0." + std::string(column.decimals, '0')).c_str() : "0");
    }

    // Empty fields are written as blank cells, because a cell that isn't written would have no
    // border. Dates take day_ or moment_ in place of the column's format.
    void cell(int column, const RowView& row, const Column& field, lxw_format* format, bool isAmount) {
        if (row.isEmpty(field.name) || field.type == FieldType::Blob)
            worksheet_write_blank(sheet_, row_, column, format);
        else if (field.isNumber())
            worksheet_write_number(sheet_, row_, column, snapped(row.number(field.name)), format);
        else if (field.isDate())
            moment(column, row.moment(field.name), field.type == FieldType::Date);
        else
            text(column, row.text(field.name), format, isAmount);
    }

    // Without isAmount a text is never read as a number, so a code like "00123" keeps its zeros.
    void text(int column, const QString& written, lxw_format* format, bool isAmount) {
        if (const QDateTime when = momentOf(written); when.isValid())
            moment(column, when, written.size() == 10);
        else if (const auto amount = isAmount ? amountOf(written) : std::nullopt)
            worksheet_write_number(sheet_, row_, column, *amount, format);
        else
            text(row_, column, written, format);
    }

    void moment(int column, const QDateTime& when, bool isDay) {
        const QDate day = when.date();
        const QTime time = when.time();
        lxw_datetime value{day.year(),  day.month(),   day.day(),
                           time.hour(), time.minute(), double(time.second())};
        worksheet_write_datetime(sheet_, row_, column, &value, isDay ? day_ : moment_);
    }

    // A text above the limit is cut, because the library would refuse it whole and leave the cell
    // empty.
    void text(int row, int column, const QString& text, lxw_format* format) {
        worksheet_write_string(sheet_, row, column, text.left(maxTextLength).toUtf8().constData(), format);
    }

    // The library doesn't merge a single cell, so that case is written as a plain text. It arises
    // with one column, or with captions of one level.
    void merged(int row, int column, int lastRow, int lastColumn, const QString& caption,
                lxw_format* format) {
        if (row == lastRow && column == lastColumn)
            text(row, column, caption, format);
        else
            worksheet_merge_range(sheet_, row, column, lastRow, lastColumn, caption.toUtf8().constData(),
                                  format);
    }

    lxw_workbook* book_;
    lxw_worksheet* sheet_;
    lxw_format *day_, *moment_, *caption_;
    int row_ = 0;
};

QString reason(int error) {
    switch (error) {
    case EACCES:
    case EPERM:
    case EROFS:
        return "没有写入权限。";
    case ENOENT:
        return "文件夹不存在。";
    case ENOSPC:
    case EDQUOT:
        return "磁盘已满。";
    default:
        return qt_error_string(error);
    }
}

} // namespace

void TCovExcel::Export() const {
    // The unfinished file lies in the same folder, so the rename stays within one file system and
    // replaces an older file in one step. Whatever fails when closing or renaming, failed()
    // removes the unfinished file and the older one stays as it was.
    const QString path = FileName.endsWith(".xlsx", Qt::CaseInsensitive) ? FileName : FileName + ".xlsx";
    const QString unfinished = path + ".part";
    const auto failed = [&](const QString& reason) {
        QFile::remove(unfinished);
        return Failure(QString("不能写入文件[%1]！原因：%2").arg(path, reason));
    };

    Sheet sheet(unfinished);
    if (!Title.isEmpty())
        sheet.title(Title, int(Columns.size()));
    if (!Subject.isEmpty())
        sheet.subject(Subject, int(Columns.size()));
    sheet.captions(Columns);
    sheet.rows(DataSet, Columns);
    // Not every error of the library sets errno; a value left from an earlier call would name the
    // wrong cause.
    errno = 0;
    // reason(errno) is worked out before failed() runs, whose removal of the file could change
    // errno. If the system reported nothing, the library's own text is shown.
    if (const lxw_error error = sheet.close(); error != LXW_NO_ERROR)
        throw failed(errno ? reason(errno) : QString(lxw_strerror(error)));

    std::error_code error;
    std::filesystem::rename(unfinished.toStdU16String(), path.toStdU16String(), error);
    if (error)
        throw failed(reason(error.value()));
}
