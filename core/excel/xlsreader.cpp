/*
 * Reads the cells of .xls files from raw bytes. Container puts the workbook's stream together from
 * its sectors, and XlsReader walks through the records of that stream: first the workbook's part
 * with sheet positions, styles and shared texts, then each sheet, whose cells go to the
 * SheetCollector. The workbook's part must come first, because cells refer to styles and texts by
 * number. Each access goes through Bytes, which checks it against the size, so damaged positions
 * and lengths end in a Failure.
 */
#include "core/data/failure.h"
#include "core/excel/cells.h"

#include <QStringDecoder>
#include <QtEndian>

#include <bit>

// The library that reads this format crashes and hangs on damaged files, so the few records that hold cells
// are read here.

namespace {

class Bytes {
public:
    explicit Bytes(QByteArray data) : data_(std::move(data)) {}

    qsizetype size() const { return data_.size(); }
    quint8 u8(qsizetype at) const { return get<quint8>(at); }
    quint16 u16(qsizetype at) const { return get<quint16>(at); }
    quint32 u32(qsizetype at) const { return get<quint32>(at); }
    double number(qsizetype at) const { return std::bit_cast<double>(get<quint64>(at)); }
    QByteArray slice(qsizetype at, qsizetype size) const {
        check(at, size);
        return data_.mid(at, size);
    }

private:
    template <typename T> T get(qsizetype at) const {
        check(at, sizeof(T));
        return qFromLittleEndian<T>(data_.constData() + at);
    }
    // Compares with size() - size instead of adding at and size, so large values from a file can't
    // overflow. If size exceeds the data, the difference is negative and every position is
    // refused.
    void check(qsizetype at, qsizetype size) const {
        if (at < 0 || size < 0 || at > data_.size() - size)
            throw Failure("内容不完整。");
    }

    QByteArray data_;
};

// The file holds streams in chains of sectors, small ones in chains of small sectors inside another stream.
class Container {
public:
    // Builds fat_, where entry n names the sector that follows sector n. With sectors of 512 bytes
    // each sector of the table holds 128 entries, so the link of sector 300 is entry 44 of the
    // table's third sector. The order of fatSectors must therefore be kept.
    explicit Container(const QByteArray& file) : file_(file) {
        // The header holds the size as a power of two: 9 means 512 bytes. The clamp keeps the
        // shift within an int, whatever the file says.
        sectorSize_ = 1 << std::clamp<int>(file_.u16(30), 7, 16);
        QList<quint32> fatSectors;
        for (int i = 0; i < 109; ++i)
            fatSectors.append(file_.u32(76 + 4 * i));
        // Files above 7 MB have more of this list in a chain of its own.
        quint32 sector = file_.u32(68);
        // The last entry of such a sector names the next one: 512 bytes hold 127 table sectors and
        // one link.
        const int perSector = sectorSize_ / 4 - 1;
        // A damaged chain may run in a circle; it ends after as many steps as the file has
        // sectors.
        for (qsizetype left = file_.size() / sectorSize_; sector < firstMark && left > 0; --left) {
            const Bytes more(sectorAt(sector));
            for (int i = 0; i < perSector; ++i)
                fatSectors.append(more.u32(4 * i));
            sector = more.u32(4 * perSector);
        }
        fatSectors.removeIf([](quint32 fatSector) { return fatSector >= firstMark; });
        refuseAbove(file_.size(), fatSectors.size() * sectorSize_); // the list may name one sector throughout
        for (const quint32 fatSector : std::as_const(fatSectors))
            append(fat_, sectorAt(fatSector));
    }

    // Finds the first directory entry with one of the names, in any case of letters, and returns
    // its content cut to the size noted there. The search starts at the second entry, since the
    // first describes the container itself and leads to the small sectors.
    QByteArray stream(const QStringList& names) const {
        const Bytes directory(chain(file_.u32(48)));
        for (qsizetype entry = 128; entry + 128 <= directory.size(); entry += 128) {
            // The length is in bytes and includes the closing zero: "Book" has 10, so 10 / 2 - 1
            // gives 4 characters. The clamp keeps the name within its 64 bytes.
            const int length = std::clamp(directory.u16(entry + 64) / 2 - 1, 0, 31);
            if (!names.contains(text(directory.slice(entry, 2 * length)), Qt::CaseInsensitive))
                continue;
            const quint32 first = directory.u32(entry + 116), size = directory.u32(entry + 120);
            // Streams below the size in the header lie in small sectors; read through the other
            // table, the same number would lead to foreign data.
            const QByteArray data = size < file_.u32(56) ? smallChain(first, directory) : chain(first);
            // Chains consist of whole sectors, so the rest after the stream's end is cut off. A
            // chain shorter than the stated size is refused.
            return Bytes(data).slice(0, size);
        }
        throw Failure("不是Excel文件，或文件有密码。");
    }

    static QString text(const QByteArray& utf16) {
        QStringDecoder decode(QStringDecoder::Utf16LE);
        return decode(utf16);
    }

private:
    static constexpr quint32 firstMark = 0xFFFFFFFA; // this and above end a chain

    QByteArray sectorAt(quint32 sector) const {
        // The header takes the place of one sector, so with 512 bytes sector 0 begins at 512. For
        // a sector beyond the file's end the size below turns negative, and slice() refuses it.
        const qsizetype at = (qsizetype(sector) + 1) * sectorSize_;
        return file_.slice(at,
                           std::min<qsizetype>(sectorSize_, file_.size() - at)); // the last one may be short
    }
    static void append(QList<quint32>& links, const QByteArray& sector) {
        const Bytes bytes(sector);
        for (qsizetype at = 0; at + 4 <= bytes.size(); at += 4)
            links.append(bytes.u32(at));
    }

    // Follows the links until an end mark. A circle is noticed once more data has come together
    // than the file holds; a link outside the table fails at once.
    QByteArray chain(quint32 sector) const {
        QByteArray data;
        while (sector < firstMark) {
            data += sectorAt(sector);
            if (sector >= fat_.size() || data.size() > file_.size())
                throw Failure("内容不完整。");
            sector = fat_[sector];
        }
        return data;
    }

    // Small sectors have a table of their own and lie in the stream of the first directory entry.
    // No header precedes them there, so number 5 begins at 5 * 64 = 320.
    QByteArray smallChain(quint32 sector, const Bytes& directory) const {
        constexpr int size = 64;
        const Bytes sectors(chain(directory.u32(116)));
        QList<quint32> links;
        append(links, chain(file_.u32(60)));
        QByteArray data;
        while (sector < firstMark) {
            data += sectors.slice(qsizetype(sector) * size, size);
            if (sector >= links.size() || data.size() > sectors.size())
                throw Failure("内容不完整。");
            sector = links[sector];
        }
        return data;
    }

    Bytes file_;
    int sectorSize_;
    QList<quint32> fat_;
};

class XlsReader {
public:
    XlsReader(const QByteArray& stream, SheetCollector& sheets) : stream_(stream), sheets_(sheets) {}

    // The first record decides about everything after it: its version tells how texts are stored,
    // and its type whether a workbook or a lone sheet follows. If there is no record at all,
    // record_ is empty and u16() throws.
    void read() {
        at_ = 0;
        next();
        unicode_ = record_.u16(0) >= 0x0600;
        // Simple exports are a lone sheet without a workbook around it.
        if (record_.u16(2) == 0x0010) {
            sheets_.beginSheet("Sheet1");
            readSheet(0, 1);
            return;
        }
        readWorkbook();
        for (qsizetype i = 0; i < starts_.size(); ++i) {
            sheets_.beginSheet(names_[i]);
            // Positions come from the workbook's part. Each must point to a Begin record, which
            // next() consumes here, so that readSheet() starts inside the sheet.
            at_ = starts_[i];
            if (!next() || id_ != Begin)
                throw Failure("内容不完整。");
            readSheet(double(i) / double(starts_.size()), 1.0 / double(starts_.size()));
        }
    }

private:
    enum Record : quint16 {
        Formula = 0x0006,
        End = 0x000A,
        DateMode = 0x0022,
        Password = 0x002F,
        Continue = 0x003C,
        SheetInfo = 0x0085,
        MultipleShortNumbers = 0x00BD,
        RichLabel = 0x00D6,
        CellFormat = 0x00E0,
        SharedTexts = 0x00FC,
        SharedLabel = 0x00FD,
        MergedCells = 0x00E5,
        Number = 0x0203,
        Label = 0x0204,
        Truth = 0x0205,
        FormulaText = 0x0207,
        RowInfo = 0x0208,
        ShortNumber = 0x027E,
        NumberFormat = 0x041E,
        Begin = 0x0809,
    };

    // A record is its id, the length of its content and the content. Afterwards at_ stands at the
    // next header, which readSharedTexts() relies on to look ahead. Fewer than 4 bytes left mean
    // the end; a content that is cut short throws.
    bool next() {
        if (at_ + 4 > stream_.size())
            return false;
        id_ = stream_.u16(at_);
        record_ = Bytes(stream_.slice(at_ + 4, stream_.u16(at_ + 2)));
        at_ += 4 + record_.size();
        return true;
    }

    // Collects what the cells refer to, up to the End of the workbook's part. starts_ and names_
    // grow together, so that the same index belongs to one sheet.
    void readWorkbook() {
        QHash<int, QString> formats;
        QList<int> cellFormats;
        while (next() && id_ != End) {
            if (id_ == Password) {
                throw Failure("文件有密码。");
            } else if (id_ == DateMode) {
                countsFrom1904_ = record_.u16(0) == 1;
            } else if (id_ == SheetInfo && record_.u8(5) == 0) { // no charts, no macros
                starts_.append(record_.u32(0));
                names_.append(text(7, record_.u8(6)));
            } else if (id_ == NumberFormat) {
                formats[record_.u16(0)] = unicode_ ? text(4, record_.u16(2)) : text(3, record_.u8(2));
            } else if (id_ == CellFormat) {
                cellFormats.append(record_.u16(2));
            } else if (id_ == SharedTexts) {
                readSharedTexts();
            }
        }
        // Done after the loop, when all codes are known, wherever they stood. The order of
        // cellFormats must stay, as cells name their style by its position in it.
        for (const int format : cellFormats)
            styles_.append(NumberStyle(format, formats.value(format)));
    }

    // Characters in the current record. Before Unicode they were in the code page of the system.
    QString text(qsizetype at, qsizetype length) const {
        if (!unicode_)
            return QStringDecoder("GBK")(record_.slice(at, length));
        // The first byte is a mark: with its lowest bit set each character takes two bytes,
        // otherwise one, which Latin-1 maps to the same code. The length counts characters, not
        // bytes.
        if (record_.u8(at) & 1)
            return Container::text(record_.slice(at + 1, 2 * length));
        return QString::fromLatin1(record_.slice(at + 1, length));
    }

    // The texts run on through the following records. Where the characters of a text are cut, the rest begins
    // with a new mark that tells whether they take one or two bytes.
    void readSharedTexts() {
        const qsizetype count = record_.u32(4);
        qsizetype at = 8;
        // Moves on to the next record when the current one is used up, and tells whether it did.
        // Anything but a Continue record at that point means that texts are missing.
        const auto more = [&] {
            if (at < record_.size())
                return false;
            if (stream_.u16(at_) != Continue || !next())
                throw Failure("内容不完整。");
            at = 0;
            return true;
        };
        // Fonts and phonetic hints may be cut anywhere as well, but their rest has no new mark, so
        // bytes are simply counted off.
        const auto skip = [&](qsizetype bytes) {
            while (bytes > 0) {
                more();
                const qsizetype here = std::min(bytes, record_.size() - at);
                at += here;
                bytes -= here;
            }
        };
        // A count that is too high does no harm to memory: each text takes at least 3 bytes, so
        // the records run out first and more() throws.
        while (texts_.size() < count) {
            more();
            qsizetype length = record_.u16(at);
            quint8 mark = record_.u8(at + 2);
            at += 3;
            qsizetype extras = 0;
            if (mark & 8) { // fonts inside the text
                extras += 4 * record_.u16(at);
                at += 2;
            }
            if (mark & 4) { // phonetic hints
                extras += record_.u32(at);
                at += 4;
            }
            QString text;
            while (length > 0) {
                // A text of 10 characters cut after 6 goes on with a new mark and 4 characters.
                // The mark may differ from the first, so width is worked out anew in each round.
                if (more())
                    mark = record_.u8(at++);
                const int width = mark & 1 ? 2 : 1;
                // Zero when a single byte is left for a character of two: the loop would never
                // end, so this is a Failure.
                const qsizetype here = std::min(length, (record_.size() - at) / width);
                if (here == 0)
                    throw Failure("内容不完整。");
                const QByteArray characters = record_.slice(at, here * width);
                text += width == 2 ? Container::text(characters) : QString::fromLatin1(characters);
                at += here * width;
                length -= here;
            }
            skip(extras);
            texts_.append(text);
        }
    }

    // Reads records until the End that belongs to the sheet's Begin. from and share place this
    // sheet within the progress of the whole file. row and column outlive a round, because the
    // text of a formula comes in a later record that doesn't repeat them.
    void readSheet(double from, double share) {
        const qsizetype start = at_;
        int depth = 1, row = 0, column = 0;
        for (int count = 0; depth > 0 && next(); ++count) {
            if (count % 4096 == 0)
                sheets_.progress(from + share * double(at_ - start) / double(stream_.size() - start));
            // Records of an embedded part have the same ids as those of the sheet; without the
            // depth its cells would be mixed in, and its End would finish the sheet too early.
            if (id_ == Begin || id_ == End) { // charts lie inside the sheet
                depth += id_ == Begin ? 1 : -1;
                continue;
            }
            if (depth > 1)
                continue;
            // Belongs to the formula read last, for which cell() gave nothing. The text goes to
            // the same row and column.
            if (id_ == FormulaText) {
                sheets_.store(row, column, textCell(text(2, record_.u16(0))));
                continue;
            }
            if (id_ == RowInfo && record_.u16(12) & 0x20)
                sheets_.hideRow(record_.u16(0));
            // Each range takes 8 bytes after a count: first row, last row, first column, last
            // column. A text merged over several columns stays in the first one.
            if (id_ == MergedCells)
                for (qsizetype at = 2; at + 8 <= record_.size(); at += 8)
                    sheets_.merge(record_.u16(at), record_.u16(at + 2), record_.u16(at + 4));
            if (!holdsCell())
                continue;
            row = record_.u16(0);
            column = record_.u16(2);
            if (id_ == MultipleShortNumbers) {
                // Each entry has 6 bytes, a style and a number, and 2 bytes with the last column
                // close the record. That is why 8 must be left: three numbers make 24 bytes, read
                // at 4, 10 and 16.
                for (qsizetype at = 4; at + 8 <= record_.size(); at += 6)
                    sheets_.store(row, column++, number(shortNumber(record_.u32(at + 2)), record_.u16(at)));
            } else {
                sheets_.store(row, column, cell());
            }
        }
        // Several sheets may name the same position, so each reading is charged to the budget,
        // even if the bytes were read before.
        sheets_.expect(at_ - start);
    }

    bool holdsCell() const {
        switch (id_) {
        case Formula:
        case MultipleShortNumbers:
        case RichLabel:
        case SharedLabel:
        case Number:
        case Label:
        case Truth:
        case ShortNumber:
            return true;
        default:
            return false;
        }
    }

    // Cell records share their first 6 bytes: row, column, style. What follows depends on the id.
    QVariant cell() const {
        const int style = record_.u16(4);
        switch (id_) {
        case Number:
            return number(record_.number(6), style);
        case ShortNumber:
            return number(shortNumber(record_.u32(6)), style);
        case SharedLabel:
            // The number comes from the file, and texts_ may hold fewer entries.
            if (record_.u32(6) >= texts_.size())
                throw Failure("内容不完整。");
            return textCell(texts_[record_.u32(6)]);
        case Label:
        case RichLabel:
            return textCell(text(8, record_.u16(6)));
        case Truth:
            // The second byte tells whether the first is an error's code or a flag.
            return record_.u8(7) ? fault(record_.u8(6)) : record_.u8(6) != 0;
        default: // a formula's last result; a text follows in the next record
            // The result is a double in bytes 6 to 13. If its upper two bytes are 0xFFFF it isn't
            // a number, and byte 6 tells the kind: 1 is a flag and 2 an error, each with its value
            // in byte 8. Otherwise the cell stays empty unless a FormulaText record follows.
            if (record_.u16(12) != 0xFFFF)
                return number(record_.number(6), style);
            if (record_.u8(6) == 2)
                return fault(record_.u8(8));
            return record_.u8(6) == 1 ? record_.u8(8) != 0 : QVariant();
        }
    }

    // Codes outside the table are shown as "#N/A".
    static QVariant fault(quint8 code) {
        static const QHash<int, QString> texts = {{0x00, "#NULL!"}, {0x07, "#DIV/0!"}, {0x0F, "#VALUE!"},
                                                  {0x17, "#REF!"},  {0x1D, "#NAME?"},  {0x24, "#NUM!"}};
        return QVariant::fromValue(CellFault{texts.value(code, "#N/A")});
    }

    // An empty text becomes nothing, so store() skips it and it can't lengthen a row.
    static QVariant textCell(const QString& text) { return text.isEmpty() ? QVariant() : text; }

    // A style number that the list doesn't have gives the default NumberStyle, which shows the
    // plain number.
    QVariant number(double value, int style) const {
        return styles_.value(style).cell(value, countsFrom1904_);
    }

    // 30 bits of a whole number or of a double, and whether it was multiplied by 100.
    static double shortNumber(quint32 bits) {
        // Bit 1 marks a whole number, bit 0 the factor: 49383 is 12345 * 4 + 3, so it gives 12345
        // / 100 = 123.45. The signed shift keeps negative numbers negative. Without bit 1 the
        // upper 30 bits are those of a double whose other bits are zero.
        const double value =
            bits & 2 ? double(qint32(bits) >> 2) : std::bit_cast<double>(quint64(bits & ~quint32(3)) << 32);
        return bits & 1 ? value / 100 : value;
    }

    Bytes stream_;
    SheetCollector& sheets_;
    qsizetype at_ = 0;
    quint16 id_ = 0;
    Bytes record_{{}};
    bool unicode_ = true;
    bool countsFrom1904_ = false;
    QList<qsizetype> starts_;
    QStringList names_;
    QList<NumberStyle> styles_;
    QStringList texts_;
};

} // namespace

void readXls(const QByteArray& file, SheetCollector& sheets) {
    // A file without a container must begin with the id of a Begin record, 0x0809, whose lower
    // byte comes first.
    const bool isContainer = file.startsWith(QByteArray::fromHex("d0cf11e0a1b11ae1"));
    // Many suppliers' sites deliver a web page or a text under this name.
    if (!isContainer && !file.startsWith(QByteArray::fromHex("0908")))
        throw Failure("不是Excel文件，请在Excel中打开后另存为.xlsx。");
    // Without a container the file itself is the stream, and read() finds out whether it holds a
    // workbook or a lone sheet.
    XlsReader(isContainer ? Container(file).stream({"Workbook", "Book"}) : file, sheets).read();
}
