/*
 * Checks the spreadsheet reader, the exporter and the unpacking helper on real files in a
 * temporary folder. For xlsx input, workbook() supplies XML parts, a test may alter them, zip()
 * packs them and readExcel gets the resulting path. Input in the old format comes from packed
 * samples or from bytes joined by hand, and reaches the reader through write(). Good files are
 * compared with expected rows of QVariant, while damaged or oversized ones have to end in a
 * Failure. The helpers reuse file names, so a file has to be read before the next one is made
 * under its name.
 */
#include "core/data/failure.h"
#include "core/excel/excelreader.h"
#include "core/excel/excelwriter.h"
#include "core/excel/ziparchive.h"
#include "tests/excel/files.h"
#include "tests/support/refusal.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>
#include <minizip/zip.h>

namespace {

using Parts = QList<std::pair<QByteArray, QByteArray>>;

// GoogleTest builds a new fixture for each test, and QTemporaryDir removes its folder when it is
// destroyed, so no files pass from one test to the next.
struct Excel : testing::Test {
    QString path(const QString& name) const { return folder.filePath(name); }
    // WriteOnly truncates, so a second call under the same name replaces the content. The QFile
    // closes as the function returns, which flushes the bytes before the caller can open the path.
    QString write(const QString& name, const QByteArray& content) const {
        QFile file(path(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return path(name);
    }
    // The archive is a.zip on every call and is created anew, so the path from an earlier call
    // then leads to the new content. Entry names go in unchanged, which lets tests pack names like
    // "../evil".
    QString zip(const Parts& parts) const {
        const zipFile file = zipOpen64(path("a.zip").toUtf8().constData(), APPEND_STATUS_CREATE);
        for (const auto& [name, content] : parts) {
            zipOpenNewFileInZip(file, name, nullptr, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, 6);
            zipWriteInFileInZip(file, content.constData(), unsigned(content.size()));
            zipCloseFileInZip(file);
        }
        zipClose(file, nullptr);
        return path("a.zip");
    }
    QTemporaryDir folder;
};

// qUncompress expects the length prefix that qCompress puts before the zlib data, so a new sample
// has to be packed with qCompress and not with a plain zlib tool.
QByteArray unpacked(const char* text) {
    return qUncompress(QByteArray::fromBase64(text));
}

// A workbook with one sheet, as other programs write it.
Parts workbook(const QByteArray& rows) {
    // Tests rely on the order: the workbook part is first and the sheet last. A cell's s attribute
    // counts the xf entries from 0: 1 is the year and month format, 2 a number format with a
    // quoted "day", 3 built-in format 22 (date and time), 4 is built-in 9 (percent) and 5 pads to
    // six digits. The shared texts are 0 for 甲 and 1 for 乙丙, whose two runs are joined while the
    // phonetic "yi" is left out.
    return {{"xl/workbook.xml",
             "<workbook xmlns:r='r'><sheets><sheet name='药品' r:id='r1'/></sheets></workbook>"},
            {"xl/_rels/workbook.xml.rels", "<Relationships><Relationship Id='r1' Type='http://x/worksheet' "
                                           "Target='/xl/worksheets/sheet1.xml'/></Relationships>"},
            {"xl/styles.xml",
             "<styleSheet><numFmts><numFmt numFmtId='164' formatCode='yyyy&quot;年&quot;m&quot;月&quot;'/>"
             "<numFmt numFmtId='165' formatCode='[Red]0.00&quot;day&quot;'/>"
             "<numFmt numFmtId='166' formatCode='000000'/></numFmts><cellXfs><xf numFmtId='0'/>"
             "<xf numFmtId='164'/><xf numFmtId='165'/><xf numFmtId='22'/><xf numFmtId='9'/><xf "
             "numFmtId='166'/></cellXfs></styleSheet>"},
            {"xl/SharedStrings.xml",
             "<sst><si><t>甲</t></si><si><r><t>乙</t></r><r><t>丙</t></r><rPh><t>yi</t></rPh></si></sst>"},
            {"xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + rows + "</sheetData></worksheet>"}};
}

TEST_F(Excel, AnExportedDatasetReadsBack) {
    Dataset lines({{"BM", FieldType::Text, 10, {}, {}},
                   {"SL", FieldType::Decimal, 0, {}, {}},
                   {"JE", FieldType::Decimal, 0, {}, {}},
                   {"YXQZ", FieldType::Date, 0, {}, {}},
                   {"SJ", FieldType::DateTime, 0, {}, {}},
                   {"RQ", FieldType::Text, 10, {}, {}},
                   {"YE", FieldType::Text, 20, {}, {}}});
    Row line = lines.append();
    line.set("BM", "000123");
    line.set("SL", 2.5);
    line.set("JE", 1234.5678);
    line.set("YXQZ", QDate(2027, 5, 31));
    line.set("SJ", QDateTime(QDate(2026, 5, 17), QTime(8, 30, 5)));
    line.set("RQ", "2026-05-17"); // as some queries answer it
    line.set("YE", "(1,200.50)");
    line = lines.append();
    // This row holds what must stay text: something that looks like a formula, a day that doesn't
    // exist and an amount that can't be parsed.
    line.set("BM", "=1+1 <&>");
    line.set("RQ", "2026-02-30");
    line.set("YE", "5x5");

    // A bar in a caption splits it over two heading rows, and neighbours with the same upper part
    // share it. The name ends in ".1" to show that .xlsx is appended and doesn't replace what
    // follows the dot.
    const TCovExcel excel{lines,
                          {{"BM", "编码"},
                           {"SL", "出库|数量"},
                           {"JE", "出库|金额"},
                           {"YXQZ", "有效期"},
                           {"SJ", "时间"},
                           {"RQ", "日期"},
                           {.field = "YE", .caption = "余额", .isAmount = true}},
                          path("单据.1"),
                          "销售单",
                          "部门：总店"};
    excel.Export();
    excel.Export(); // over the first one
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList{"单据.1.xlsx"});

    const QList<ExcelSheet> sheets = readExcel(path("单据.1.xlsx"));
    ASSERT_EQ(sheets.size(), 1);
    // Title and subtitle take a row each, then come two heading rows. A heading without a bar is
    // read back in both of them, but the cell to the right of 出库 stays empty. The text date in RQ
    // returns as a date, and "(1,200.50)" in the amount column as -1200.5, since brackets mean a
    // negative.
    const QList<QVariantList> expected{
        {"销售单"},
        {"部门：总店"},
        {"编码", "出库", {}, "有效期", "时间", "日期", "余额"},
        {"编码", "数量", "金额", "有效期", "时间", "日期", "余额"}, // merged with those above
        {"000123", 2.5, 1234.5678, QDate(2027, 5, 31), QDateTime(QDate(2026, 5, 17), QTime(8, 30, 5)),
         QDate(2026, 5, 17), -1200.5},
        {"=1+1 <&>", {}, {}, {}, {}, "2026-02-30", "5x5"}};
    EXPECT_EQ(sheets[0].rows, expected);
}

TEST_F(Excel, AFileThatCannotBeWrittenIsAFailure) {
    const Dataset none({{"BM", FieldType::Text, 10, {}, {}}});
    // The outer parentheses keep the preprocessor from splitting the braced lists at their commas
    // into several macro arguments.
    EXPECT_THROW((TCovExcel{none, {{"BM", "编码"}}, path("missing/a"), "a"}.Export()), Failure);
}

TEST_F(Excel, ReadsWhatOtherProgramsWrite) {
    // The first row is numbered 2, so an empty row comes before it, and B2 leaves column A empty.
    // Cells and rows without a reference follow the one before. The styled but empty XFD2 and the
    // empty last row 1048576 must not stretch the result.
    const QString file = zip(workbook(
        "<row r='2'><c r='B2' t='s'><v>1</v></c><c t='inlineStr'><is><t>丁</t></is></c>"
        "<c r='XFD2' s='1'/></row>"
        "<row><c s='1'><v>46159</v></c><c s='2'><v>46159</v></c>"
        "<c s='3'><v>46159.354224537</v></c><c t='str'><f>A1</f><v>a_x000D_b_x005F_x0041__x_x00G1_</v></c>"
        "<c><v>6901234567892</v></c><c t='b'><v>1</v></c></row>"
        "<row r='1048576'/>"));
    const QList<ExcelSheet> sheets = readExcel(file);
    ASSERT_EQ(sheets.size(), 1);
    EXPECT_EQ(sheets[0].name, "药品");
    // Serial 46159 is 2026-05-17, and the fraction .354224537 of 86,400 seconds is 30,605 seconds,
    // or 08:30:05. With style 2 the number stays a number, because the d in [Red] and in the
    // quoted "day" is no date code. _x005F_ stands for an underscore, and what follows it isn't
    // decoded a second time; _x00G1_ isn't hexadecimal and stays.
    const QList<QVariantList> expected{{},
                                       {{}, "乙丙", "丁"},
                                       {QDate(2026, 5, 17), 46159LL,
                                        QDateTime(QDate(2026, 5, 17), QTime(8, 30, 5)),
                                        "a\rb_x0041__x_x00G1_", 6901234567892LL, true}};
    EXPECT_EQ(sheets[0].rows, expected);
    // A barcode has to turn into text digit for digit, without an exponent.
    EXPECT_EQ(sheets[0].rows[2][4].toString(), "6901234567892");
}

TEST_F(Excel, WhatTheSheetShowsArrives) {
    Parts parts =
        workbook("<row><c s='4'><v>0.13</v></c><c s='5'><v>90002</v></c><c s='5'><v>-1.5</v></c>"
                 "<c s='1'><v>46143</v></c></row>"
                 "<row hidden='1'><c><v>1</v></c><c><v>2</v></c></row>"
                 "<row><c t='e'><f>A9</f><v>#N/A</v></c><c><f>A1*2</f></c><c><f>A1*0</f><v>0</v></c></row>"
                 "<row><c t='str'><f>A9</f><v></v></c><c r='C4' t='str'><v>感冒</v></c></row>"
                 "<row><c><v>1</v></c></row><row/><row><c><v>1</v></c></row>");
    // The merge covers the sheet's rows 4 to 7, which are indexes 3 to 6 in the result.
    parts.last().second.replace("</worksheet>",
                                "<mergeCells><mergeCell ref='C4:C7'/></mergeCells></worksheet>");
    const QVariant error = QVariant::fromValue(CellFault{"#N/A"});
    const ExcelSheet sheet = readExcel(zip(parts)).first();
    ASSERT_EQ(sheet.rows.size(), 7);
    // The percent and the padded code arrive as shown, but -1.5 doesn't suit the six-digit format
    // and stays a number. Serial 46143 is the first of May, so year and month are enough; the 17th
    // in the same format arrives as a full date in the test above.
    EXPECT_EQ(sheet.rows[0], QVariantList({"13%", "090002", -1.5, "2026-05"}));
    EXPECT_TRUE(sheet.rows[1].isEmpty());
    EXPECT_EQ(sheet.hidden, 1);
    EXPECT_EQ(sheet.rows[2][0], error);
    // A formula without a stored value is a fault and not an empty cell, so that a missing result
    // can't pass for no entry. A stored 0 counts as a result.
    EXPECT_TRUE(sheet.rows[2][1].value<CellFault>().text.contains("没有计算"));
    EXPECT_EQ(sheet.rows[2][2], 0LL);
    EXPECT_EQ(sheet.rows[4], QVariantList({1LL, {}, "感冒"}));
    EXPECT_TRUE(sheet.rows[5].isEmpty()) << "only rows with something in them belong to the category";
    EXPECT_EQ(sheet.rows[6].value(2), "感冒");

    // With fullCalcOnLoad the stored results can't be relied on, so the same 0 now has to arrive
    // as a fault.
    parts.first().second.replace("</workbook>", "<calcPr fullCalcOnLoad='1'/></workbook>");
    EXPECT_FALSE(readExcel(zip(parts)).first().rows[2][2].value<CellFault>().text.isEmpty())
        << "the program that wrote the 0 doesn't compute";
}

TEST_F(Excel, ReadsTheOldFormat) {
    const QList<ExcelSheet> sheets = readExcel(write("a.xls", unpacked(drugsXls)));
    ASSERT_EQ(sheets.size(), 3);
    // The long text has 5 × 2000 = 10,000 characters. "00123" is stored as text and keeps its
    // zeros, while the barcode is a whole number.
    const QList<QVariantList> expected{{"条码", "名称", "进价", "有效期", "录入时间", "停用"},
                                       {6901234567892LL, "阿莫西林胶囊", 12.35, QDate(2027, 5, 17),
                                        QDateTime(QDate(2026, 5, 17), QTime(8, 30, 5)), true},
                                       {"00123", QString("维生素C片").repeated(2000), 5LL}};
    EXPECT_EQ(sheets[0].rows, expected);
    EXPECT_TRUE(sheets[1].rows.isEmpty());
    EXPECT_EQ(sheets[2].name, "其他");
    EXPECT_EQ(sheets[2].rows.value(2), QVariantList({{}, "末尾"}));

    const QList<ExcelSheet> small = readExcel(write("b.xls", unpacked(smallXls)));
    ASSERT_EQ(small.size(), 1);
    EXPECT_EQ(small[0].rows, QList<QVariantList>({{"小文件", 7LL}}));
}

// Simple exports are a bare sheet whose texts are in the old code page.
TEST_F(Excel, ReadsABareSheet) {
    // The records are joined without a container around them, so the reader has to recognise the
    // bare stream by its beginning. 药品 is expected in the second column of the first row and 2.5
    // in the first column of the second.
    const QByteArray begin = QByteArray::fromHex("0908080000001000"
                                                 "00000000");
    const QByteArray label = QByteArray::fromHex("04020c00"
                                                 "0000"
                                                 "0100"
                                                 "0000"
                                                 "0400"
                                                 "d2a9c6b7"); // 药品
    const QByteArray number = QByteArray::fromHex("03020e00"
                                                  "0100"
                                                  "0000"
                                                  "0000"
                                                  "0000000000000440");
    const QList<ExcelSheet> sheets =
        readExcel(write("a.xls", begin + label + number + QByteArray::fromHex("0a000000")));
    ASSERT_EQ(sheets.size(), 1);
    EXPECT_EQ(sheets[0].rows, QList<QVariantList>({{{}, "药品"}, {2.5}}));
}

TEST_F(Excel, DamagedFilesAreFailures) {
    Parts withoutSheet = workbook("");
    withoutSheet.removeLast();
    // XFD is column 16,384, so 700 rows filled up to it would make 11,468,800 cells, although the
    // file holds just 700.
    QByteArray wideRows;
    for (int row = 0; row < 700; ++row)
        wideRows += "<row><c r='XFD1'><v>1</v></c></row>";
    // The shared texts end at index 1, so index 2 is missing. In "no sheet" the relationship still
    // names the part that was removed.
    const std::pair<const char*, Parts> cases[] = {
        {"no workbook", {{"a.txt", "a"}}},
        {"no sheet", withoutSheet},
        {"cut off", workbook("<row><c><v>1</v></c></row><row")},
        {"not a number", workbook("<row><c><v>1,5</v></c></row>")},
        {"text that isn't there", workbook("<row><c t='s'><v>2</v></c></row>")},
        {"row out of range", workbook("<row r='99999999'><c><v>1</v></c></row>")},
        {"more cells than memory", workbook(wideRows)},
        {"entities", {{"xl/_rels/workbook.xml.rels", "<!DOCTYPE a [<!ENTITY b 'b'>]><a>&b;</a>"}}},
    };
    for (const auto& [name, parts] : cases)
        EXPECT_THROW(readExcel(zip(parts)), Failure) << name;

    // A part that claims to unpack to 2 GB.
    QFile bomb(zip(workbook("")));
    ASSERT_TRUE(bomb.open(QIODevice::ReadWrite));
    QByteArray content = bomb.readAll();
    content.replace(content.indexOf("PK\1\2") + 24, 4, "\0\0\0\x7f");
    EXPECT_THROW(readExcel(write("bomb.xlsx", content)), Failure);

    EXPECT_THROW(readExcel(path("missing.xls")), Failure);
    // A web page under the name .xls is refused with advice to save it as .xlsx, which the user
    // can act on.
    const QString page = refusalOf([&] { readExcel(write("a.xls", "<html></html>")); });
    EXPECT_TRUE(page.contains("另存为.xlsx")) << page.toStdString();
}

TEST_F(Excel, SmallFilesThatWouldExhaustMemoryOrTimeAreRefused) {
    // The ending of the message is checked because several of these files are malformed as well:
    // the size limit has to stop them, not a later complaint about damage.
    const auto expectRefusal = [](const char* name, const QString& file) {
        const QString refusal = refusalOf([&] { readExcel(file); });
        EXPECT_TRUE(refusal.endsWith("内容过大。")) << name << ": " << refusal.toStdString();
    };
    // Repeats the sheet's entry in the workbook. The entries share one relationship, so one small
    // part is read many times: 20 times 1,048,576 rows is 20,971,520.
    const auto listed = [](int times, const QByteArray& rows) {
        Parts parts = workbook(rows);
        const QByteArray sheet = "<sheet name='药品' r:id='r1'/>";
        parts[0].second.replace(sheet, sheet.repeated(times));
        return parts;
    };
    expectRefusal("rows", zip(listed(20, "<row r='1048576'><c><v>1</v></c></row>")));
    expectRefusal("sheets", zip(listed(2000, "")));
    expectRefusal("depth", zip(workbook("<row><c>" + QByteArray("<a>").repeated(1000))));
    // 25 million blanks pack into very little, so the limit has to go by the unpacked size.
    expectRefusal("packing", zip(workbook(QByteArray(25'000'000, ' '))));
    // These are 1,400,000 characters of escapes that would decode to 200,000 letters.
    expectRefusal("text", zip(workbook("<row><c t='str'><v>" + QByteArray("_x0041_").repeated(200'000) +
                                       "</v></c></row>")));

    // Sectors of 64 KB. The header's list of allocation sectors names sector 0 throughout.
    QByteArray old(9 << 16, '\0');
    old.replace(0, 8, QByteArray::fromHex("d0cf11e0a1b11ae1"));
    old[30] = 16;
    old.replace(68, 4, QByteArray(4, '\xff'));
    expectRefusal("allocation table", write("a.xls", old));
}

TEST_F(Excel, NoDamageToTheOldFormatCrashes) {
    // The fixed seed gives the same damage on every run, so a crash can be repeated.
    std::mt19937 random(1);
    for (const char* sample : {drugsXls, smallXls}) {
        const QByteArray intact = unpacked(sample);
        for (int round = 0; round < 1000; ++round) {
            QByteArray damaged = intact;
            for (int i = 0; i < 3; ++i)
                damaged[qsizetype(random() % damaged.size())] = char(random() % 3 ? random() : 0xFF);
            // A damaged file may still be readable, so both a result and a Failure are fine.
            // Another type of exception would escape and fail the test.
            try {
                readExcel(write("a.xls", damaged));
            } catch (const Failure&) {
            }
        }
    }
}

TEST_F(Excel, TheUserCanStopReading) {
    const QString file = write("a.xls", unpacked(drugsXls));
    int calls = 0;
    // The callback answers true on its first call and false on its second. Reading then stops
    // without an exception, gives no sheets and doesn't call again.
    EXPECT_TRUE(readExcel(file, [&](int) { return ++calls < 2; }).isEmpty());
    EXPECT_EQ(calls, 2);
}

TEST_F(Excel, UnpacksIntoTheFolderOnly) {
    // The old text is longer than the new one, so a file that isn't truncated would keep its tail
    // and fail the comparison.
    write("old.txt", "longer than the new text");
    // A backslash separates folders, a name ending in a slash makes an empty folder, and ".." is
    // allowed as long as the path stays inside.
    UnzipToDir(zip({{"old.txt", "new"}, {"a\\b.txt", "b"}, {"empty/", ""}, {"x/../c.txt", "c"}}),
               folder.path());
    QFile old(path("old.txt"));
    ASSERT_TRUE(old.open(QIODevice::ReadOnly));
    EXPECT_EQ(old.readAll(), "new");
    for (const char* name : {"a/b.txt", "empty", "c.txt"})
        EXPECT_TRUE(QFileInfo::exists(path(name))) << name;

    // The good entry comes first, so refusing a name only when its turn comes would already have
    // written a file. The target is cleared in each round to keep an earlier round from affecting
    // the check.
    for (const char* name : {"../evil", "a/../../evil", "/tmp/evil", "..\\evil", "C:\\evil"}) {
        QDir(path("target")).removeRecursively();
        EXPECT_THROW(UnzipToDir(zip({{"good", "1"}, {name, "2"}}), path("target")), Failure) << name;
        EXPECT_FALSE(QFileInfo::exists(path("target/good"))) << "nothing is written before the refusal";
    }
}

} // namespace
