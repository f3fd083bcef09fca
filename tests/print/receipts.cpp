/*
 * Checks receipts, which are printed as lines of fixed-width characters and not as painted pages.
 * receiptOf fills the sections of a layout from a report and yields the port and the lines;
 * bytes() encodes lines for the printer, and PrintReceipt sends them to the port. Widths are
 * counted in columns, of which a Chinese character takes two, and they decide when a value moves
 * to the next line.
 */
#include "core/print/formats.h"
#include "core/print/layouts.h"
#include "core/print/receipt.h"
#include "tests/support/run.h"

namespace {

struct Receipts : testing::Test {
    TestRun run{Database::Engine::Sqlite};
};

// Count says how many entries of a section are used, so T2 is left out. After the colon stand the
// alignment, left if none is given, and the width in columns.
const char* const layout = R"([Public]
Port = COM3
BlankLines=2
Cutter=1
[Title]
Count=1
T1={{GG_XTBL.DWMC:^12}}|
T2=not counted
[Data]
Count=2
D1={{YPMC:8}}|{{SL:>7}}
D2=  {{DJ:>3}}
[Footer]
Count=1
F1={{RECORDCOUNT}}
)";

} // namespace

TEST_F(Receipts, FieldsKeepTheirColumns) {
    run.execute("update GG_XTBL set DWMC='康民'");
    Report report = sampleReport("XSD_POS");
    report.lines.at(0).set("YPMC", "五个汉字长");
    while (report.lines.count() > 2)
        report.lines.remove(report.lines.at(2));
    // The escape character begins printer commands, so it has to come out as a blank. A, 药, the
    // blank and p take 5 of 8 columns and are followed by 3 blanks.
    report.lines.at(1).set("YPMC", "A药\x1bp");

    const Receipt receipt = receiptOf(layout, report);
    EXPECT_EQ(receipt.port, "COM3");
    // 康民 takes 4 of 12 columns and gets 4 blanks on each side. The long name needs 10 where it has
    // 8, so the rest of its line goes below, at its usual place. 12.50 is wider than its 3 columns
    // and uses up the two blanks before it.
    EXPECT_EQ(receipt.lines, QStringList({"    康民    |", "五个汉字长", "        |  10.00", "12.50",
                                          "A药 p   |  10.00", "12.50", "2"}))
        << "what is longer goes on in the next line";
}

TEST_F(Receipts, NothingIsCutAndNoNumberRunsIntoTheNext) {
    Report report = sampleReport("XSD_POS");
    const Row line = report.lines.at(0);
    while (report.lines.count() > 1)
        report.lines.remove(report.lines.at(1));
    const auto printed = [&](const QString& batch, double quantity, double amount) {
        line.set("SCPH", batch);
        line.set("SL", quantity);
        line.set("HJ", amount);
        return receiptOf("[Data]\nCount=1\nD1={{SCPH:<10}}{{SL:>8}}{{HJ:>8}}\n", report).lines;
    };
    EXPECT_EQ(printed("A20401", 2, 5), QStringList{"A20401        2.00    5.00"});
    EXPECT_EQ(printed("20261225A00123", 2, 5), QStringList({"20261225A00123", "              2.00    5.00"}));
    // 10067.99 fills its 8 columns exactly and would touch the 2.00 before it, so it moves down.
    // Its right edge stays at 10 + 8 + 8 = 26, as does that of the wider number below.
    EXPECT_EQ(printed("A20401", 2, 10067.99),
              QStringList({"A20401        2.00", "                  10067.99"}));
    EXPECT_EQ(printed("A20401", 2, 1234567.5),
              QStringList({"A20401        2.00", "                1234567.50"}));
}

TEST_F(Receipts, CharactersThatThePrinterHasNotBecomeTheNearestOnes) {
    const Receipt receipt{{}, {}, {"维生素® 100µg ½"}};
    // ® is dropped, µ becomes the Greek letter that GBK has, and ½ is written as 1/2.
    EXPECT_EQ(receipt.bytes(), "\x1b@\xce\xac\xc9\xfa\xcb\xd8 100\xa6\xccg 1/2\r\n");
}

TEST_F(Receipts, ThePrinterGetsGbkAsOftenAsAsked) {
    const QString port = FormDM->DataFolder + "/paper";
    PrintReceipt({"x.mbf", QString(layout).replace("COM3", "FILE:" + port), false, 7, 2},
                 sampleReport("XSD_POS"));
    QFile paper(port);
    ASSERT_TRUE(paper.open(QIODevice::ReadOnly));
    const QByteArray printed = paper.readAll();
    EXPECT_EQ(printed.count("\x1b@"), 2);
    EXPECT_TRUE(printed.contains("\xb0\xa2\xc4\xaa")) << "阿莫";
    // The end of the last line, two empty lines for BlankLines=2, then the cut that Cutter=1 asks
    // for.
    EXPECT_TRUE(printed.endsWith("9\r\n\r\n\r\n\x1dV\x01"));
}

// The layouts that the program brings: no line is wider than the paper.
TEST_F(Receipts, TheProgramsOwnLayoutsFitThePaper) {
    run.execute("update GG_XTBL set DWMC='康民大药房', DZ='人民路18号', DH='0571-88886666'");
    for (const char* code : {"XSD_POS", "XTD_POS", "JBD", "CZD", "DFD"}) {
        const PrintFormats formats("DJ", code);
        for (const QString& name : formats.names().filter(".mbf")) {
            const int width = name.contains("80") ? 48 : 32;
            for (const QString& line : receiptOf(formats.text(name), sampleReport(code)).lines) {
                int columns = 0;
                // Characters from 0x80 on count as two columns, as Chinese ones do on the paper.
                for (const QChar c : line)
                    columns += c.unicode() < 0x80 ? 1 : 2;
                EXPECT_LE(columns, width) << name.toStdString() << line.toStdString();
            }
        }
    }
}

TEST_F(Receipts, ALineCanDependOnAnAmount) {
    Report report = sampleReport("XSD_POS");
    report.lines.at(0).set("SL", 0);
    report.lines.at(1).set("SL", 1050);
    while (report.lines.count() > 2)
        report.lines.remove(report.lines.at(2));
    // SL is 0 in the first row, so its line is left out whole and not printed blank.
    EXPECT_EQ(receiptOf("[Data]\nCount=1\nD1={{#SL}}数量{{SL}}\n", report).lines, QStringList{"数量1050.00"});
}

TEST_F(Receipts, AMemberReadsWhatHeHasLeft) {
    for (const auto& [code, left] : {std::pair("CZD", "卡内余额："), {"DFD", "剩余积分："}}) {
        const PrintFormats formats("DJ", code);
        for (const QString& name : formats.names().filter(".mbf"))
            EXPECT_EQ(receiptOf(formats.text(name), sampleReport(code)).lines.filter(left).size(), 1)
                << name.toStdString();
    }
}

TEST_F(Receipts, TheTillNamesWhatIsStillOpenAndLeavesOutWhatThereIsNot) {
    for (const char* code : {"XSD_POS", "XTD_POS"}) {
        const PrintFormats formats("DJ", code);
        for (const QString& name : formats.names().filter(".mbf")) {
            Report report = sampleReport(code);
            const auto printed = [&](double open, double points) {
                report.header.at(0).set("WJS", open);
                report.header.at(0).set("BCJF", points);
                report.header.at(0).set("CZJE", points); // what went off the card, or back
                return receiptOf(formats.text(name), report)
                    .lines.filter(QRegularExpression("未结算|积分|卡内余额"));
            };
            const QStringList all = printed(15.22, 8);
            // An ASSERT, because all[0] is read next and must exist.
            ASSERT_EQ(all.size(), 3) << name.toStdString();
            EXPECT_TRUE(all[0].startsWith("未结算：") && all[0].endsWith(" 15.22")) << all[0].toStdString();
            EXPECT_EQ(printed(0, 0), QStringList()) << name.toStdString();
        }
    }
}
