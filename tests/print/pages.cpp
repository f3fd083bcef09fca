/*
 * Checks how HTML and SVG templates, plain tables and barcodes turn into printable pages. A test
 * usually builds a Report or a Dataset, lays it out and reads the painted text back through
 * PaintedText as one string; where pictures matter, it paints into a QImage and looks at the
 * pixels instead. Rights are tested by changing who is logged in between two layouts, since the
 * same report then prints fewer or more values. Templates that can't be printed have to end in a
 * Failure, whose message some tests compare word for word.
 */
#include "core/data/failure.h"
#include "core/print/barcode.h"
#include "core/print/formats.h"
#include "core/print/layouts.h"
#include "core/print/tableprint.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "tests/print/painted.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <span>

namespace {

// GoogleTest makes a new fixture for each test, so each one gets its own TestRun.
struct PagesTest : testing::Test {
    TestRun run{Database::Engine::Sqlite};

    // One line per amount, in the given order; an empty list gives a report that has columns but
    // no lines.
    static Report reportOf(const QList<double>& amounts, const QString& name = "药") {
        Report report;
        report.lines = Dataset({{"XH", FieldType::Int, 0, "序号", {}},
                                {"YPMC", FieldType::Text, 0, "药品名称", {}},
                                {"HJ", FieldType::Decimal, 0, "合计", {}}});
        for (const double amount : amounts) {
            const Row line = report.lines.append();
            // The count is read after the append, so numbering starts at 1: amounts {10, 20} give
            // XH 1 and 2.
            line.set("XH", report.lines.count());
            line.set("YPMC", name);
            line.set("HJ", amount);
        }
        return report;
    }
};

// SQL_MX repeats its row for each line on the page, ManyPages prints only if there is more than
// one page, and LastPage only on the last. HEAD, SUB and END mark these parts so that the tests
// can find them in the painted text.
const QString listTemplate =
    "<style>@page { size: 100mm 100mm; margin: 5mm }</style><table><thead><tr><th>HEAD</th></tr></thead>"
    "{{#SQL_MX}}<tr><td>{{XH}}/{{YPMC}}</td></tr>{{/SQL_MX}}</table>"
    "{{#ManyPages}}<p>SUB={{CurrentXJ}}</p>{{/ManyPages}}{{#LastPage}}<p>END</p>{{/LastPage}}"
    "<footer>{{PAGE}}of{{PAGES}}</footer>";

} // namespace

TEST_F(PagesTest, EachPageHasItsHeadItsSumAndItsNumber) {
    // At most two lines go on a page, so five amounts make pages of 2, 2 and 1 lines. CurrentXJ
    // adds up the lines of its own page: 10 + 20 = 30, then 30 + 40 = 70, then 50.
    const auto pages = layOutHtml(listTemplate, reportOf({10, 20, 30, 40, 50}), 2);
    ASSERT_EQ(pages->count(), 3);
    EXPECT_EQ(PaintedText::of(*pages, 0), "HEAD 1/药 2/药 SUB=30.00 1of3");
    EXPECT_EQ(PaintedText::of(*pages, 1), "HEAD 3/药 4/药 SUB=70.00 2of3");
    EXPECT_EQ(PaintedText::of(*pages, 2), "HEAD 5/药 SUB=50.00 END 3of3");

    const auto single = layOutHtml(listTemplate, reportOf({10, 20}), 2);
    // Without a page number, PaintedText ends each page with a line break, which is why one is
    // expected here.
    EXPECT_EQ(PaintedText::of(*single), "HEAD 1/药 2/药 END 1of1\n") << "one page needs no sum of its own";
    // A report without lines still gets one page, with its head and its end.
    EXPECT_EQ(PaintedText::of(*layOutHtml(listTemplate, reportOf({}), 2)), "HEAD END 1of1\n");
}

// Templates name the columns; the table around them, its sums and its spans follow.
TEST_F(PagesTest, NamedColumnsBecomeATableWithItsSums) {
    const QString text =
        "<style>@page { size: 200mm 200mm }</style><lines>"
        "<column name=\"XH\" width=\"10\">NO</column><column name=\"YPMC\" width=\"30\">NAME</column>"
        "<column name=\"HJ\" width=\"20\" align=\"right\" subtotal=\"CurrentXJ\" total=\"XXJE\">SUM</column>"
        "{{#DXJE}}<row>{{DXJE}}</row>{{/DXJE}}</lines>";
    Report report = reportOf({10, 20, 30});
    // XXJE and DXJE are taken from this field and not added up from the lines, so it is set to 10
    // + 20 + 30 by hand.
    report.amount = 60;
    const auto pages = layOutHtml(text, report, 2);
    ASSERT_EQ(pages->count(), 2);
    EXPECT_EQ(PaintedText::of(*pages, 0), "NO NAME SUM 1 药 10.00 2 药 20.00 本页小计 30.00");
    EXPECT_EQ(PaintedText::of(*pages, 1), "NO NAME SUM 3 药 30.00 本页小计 30.00 合 计 60.00 陆拾元整");

    run.becomeEmployee("0001"); // may not see costs
    // Only HJ demands a right. Without it the column goes together with its heading, its sums and
    // the amount in words.
    report.lines.describe([](Column& column) { column.see = column.name == "HJ" ? "SEE_CB" : ""; });
    EXPECT_EQ(PaintedText::of(*layOutHtml(text, report, 2), 1), "NO NAME 3 药");
    // A block of lines without its end, an end without its beginning, and a column that isn't
    // closed.
    for (const char* broken :
         {"<lines><column name='XH'>NO</column>", "<column name='XH'>NO</column></lines>",
          "<lines><column name='XH'>NO</lines>"})
        EXPECT_THROW(layOutHtml(broken, report), Failure) << broken;
}

// However long the texts are: every line is printed once, whole, and the sums are those of the lines above
// them.
TEST_F(PagesTest, NoLineIsLostWhenFewerFitThanAskedFor) {
    for (const int nameLength : {1, 40, 1000}) {
        // 60 lines can't fit on pages limited to 50, so there are at least two pages even with the
        // shortest name. That matters because SUB is left out on a single page, and the sum would
        // then be 0.
        QList<double> amounts(60, 1);
        const auto pages = layOutHtml(listTemplate, reportOf(amounts, QString(nameLength, u'长')), 50);
        QString text = PaintedText::of(*pages);
        double sum = 0;
        for (const auto& match : QRegularExpression("SUB=([\\d.]+)").globalMatch(text))
            sum += match.captured(1).toDouble();
        EXPECT_EQ(sum, 60) << nameLength;
        // A lower bound: lost characters fail it, repeated ones don't.
        EXPECT_GE(text.count(u'长'), 60 * nameLength) << nameLength;
        EXPECT_EQ(text.count("END"), 1) << nameLength;
        for (int line = 1; line <= 60 && nameLength <= 40; ++line)
            EXPECT_EQ(text.count(QRegularExpression(QString("\\b%1/").arg(line))), 1) << line;
    }
}

TEST_F(PagesTest, ValuesNeverBecomePartOfTheTemplate) {
    // Markup, an entity, a template name and a picture path in one value. Whichever of Mustache's
    // three ways of naming a field is used, they must come out as the characters they are.
    const QString hostile = "<b>x</b>&amp;{{TITLE}}<img src='/etc/passwd'>";
    for (const char* field : {"{{YPMC}}", "{{{YPMC}}}", "{{&YPMC}}"}) {
        const auto pages =
            layOutHtml(QString("{{#SQL_MX}}<p>") + field + "</p>{{/SQL_MX}}", reportOf({1}, hostile));
        // Blanks are taken out on both sides because PaintedText puts one behind each painted
        // piece, and where a text is split depends on the layout.
        EXPECT_EQ(PaintedText::of(*pages, 0).remove(' '), QString(hostile).remove(' ')) << field;
    }
    // XML 1.0 doesn't allow the character U+0001, not even as a reference, so a label that took
    // the value over unchanged couldn't be parsed.
    const auto label = layOutLabels("<svg xmlns='http://www.w3.org/2000/svg' width='90mm' height='40mm'>"
                                    "<text y='20'>{{YPMC}}</text></svg>",
                                    reportOf({1}, hostile + QChar(1)));
    EXPECT_TRUE(label->unknownNames.isEmpty());
    EXPECT_EQ(label->count(), 1);
}

TEST_F(PagesTest, EachPhotoOfAPrescriptionFollowsItsLinesWholeOnAPageOfItsOwn) {
    Report report = sampleReport("CFD");
    const QString format = documentTemplate("CFD");
    // Laid out first without photos, to count the pages that the lines alone need.
    const auto plain = layOutHtml(format, report);
    EXPECT_FALSE(PaintedText::of(*plain).contains("图像"));

    for (const auto& [name, size] : {std::pair("Picture2", QSize(900, 3000)), {"Picture5", {3000, 900}}}) {
        QImage photo(size, QImage::Format_RGB32);
        photo.fill(Qt::red);
        // The rectangle reaches past the image, so only the last 90 by 90 pixels turn blue. The
        // temporary painter is gone at the end of the statement, before the photo is put into the
        // report.
        QPainter(&photo).fillRect(QRect(QPoint(size.width() - 90, size.height() - 90), size), Qt::blue);
        report.pictures[name] = photo;
    }
    const auto pages = layOutHtml(format, report);
    ASSERT_EQ(pages->count(), plain->count() + 2);
    // The pages of the photos come behind those of the lines, and each repeats the ID of the
    // prescription.
    for (int page = plain->count(); page < pages->count(); ++page) {
        EXPECT_TRUE(PaintedText::of(*pages, page).contains(report.headerRow().text("ID")));
        QImage paper(pages->layout().paintRectPixels(96).size(), QImage::Format_RGB32);
        paper.fill(Qt::white);
        QPainter painter(&paper);
        pages->paint(painter, page);
        // RGB32 takes four bytes per pixel, so the rows have no padding and the whole image can be
        // read as one run of pixels.
        const std::span pixels(reinterpret_cast<const QRgb*>(paper.constBits()),
                               size_t(paper.sizeInBytes() / 4));
        // More than 50000 red pixels, roughly 224 by 224, show that the photo isn't printed tiny.
        // Some blue shows that its lower right corner wasn't cut off, whether the photo is tall or
        // wide.
        EXPECT_GT(std::ranges::count(pixels, qRgb(255, 0, 0)), 50000);
        EXPECT_GT(std::ranges::count(pixels, qRgb(0, 0, 255)), 0) << "its far corner";
    }
}

TEST_F(PagesTest, PicturesComeFromTheReportAndTheFolderOfTemplates) {
    QImage red(20, 20, QImage::Format_RGB32);
    red.fill(Qt::red);
    // QImage::save doesn't create folders, so this has to come first.
    QDir().mkpath(FormDM->DataFolder + "/templates");
    ASSERT_TRUE(red.save(FormDM->DataFolder + "/templates/logo.png"));
    ASSERT_TRUE(red.save(FormDM->DataFolder + "/private.png"));
    Report report = reportOf({1});
    report.pictures["P1"] = red;
    // The two that must show are a picture of the report and a file in the folder of templates. P2
    // isn't in the report, and the last three lead to private.png, which exists, so a missing file
    // can't be why they stay blank.
    for (const auto& [source, isShown] : {std::pair<QString, bool>("picture:P1", true),
                                          {"logo.png", true},
                                          {"picture:P2", false},
                                          {"../private.png", false},
                                          {FormDM->DataFolder + "/private.png", false},
                                          {"file://" + FormDM->DataFolder + "/private.png", false}}) {
        const QString html = "<img width='50' height='50' src='" + source + "'>";
        const QString svg = "<svg xmlns='http://www.w3.org/2000/svg' width='50px' height='50px'>"
                            "<image width='50' height='50' href='" +
                            source + "'/></svg>";
        // HTML and SVG have to agree on which sources they accept.
        std::unique_ptr<Pages> both[] = {layOutHtml(html, report), layOutLabels(svg, report)};
        for (const auto& pages : both) {
            QImage paper(300, 300, QImage::Format_RGB32);
            paper.fill(Qt::white);
            QPainter painter(&paper);
            pages->paint(painter, 0);
            // This is a point in the middle of the 50 by 50 picture. The paper is white, so red
            // can come only from the picture.
            EXPECT_EQ(paper.pixelColor(25, 25) == Qt::red, isShown) << source.toStdString();
        }
    }
}

TEST_F(PagesTest, FieldsComeFromTheDocumentAndWhatItNames) {
    run.execute("insert into BM_WLDW (BM, MC, DWLX, DZ, JWBS, YINFYE) values ('G1', '甲公司', 1, '一号路', "
                "'高血压', 70)");
    run.execute("insert into BM_YP (BM, MC, JJ, GHSMC) values ('Y1', '阿莫西林', 3, '甲公司')");
    run.becomeEmployee("0001"); // may not see costs
    run.execute("update BM_YG set MM='geheim' where BM='0001'");
    FormDM->CompanyName = "康民";

    Report report;
    report.title = "入库单";
    // The words for 12.05 contain 零 because there are no tenths between the 12 and the 5
    // hundredths.
    report.amount = 12.05;
    report.header = namingPartners(Dataset::ofTable("RKD_ZB"));
    const Row header = report.header.append();
    header.set("DWBM", "G1");
    header.set("JBRBM", "0001");
    header.set("RQ", QDateTime(QDate(2026, 6, 1), QTime(0, 0)));
    header.set("BZ", "一\n二");
    report.lines = Dataset::ofTable("RKD_MX");
    report.lines.append().set("YPBM", "Y1");
    // Real amounts, so that the empty texts expected for ZJE, YJS and JE come from the missing
    // right and not from a missing value.
    header.set("ZJE", 5);
    header.set("YJS", 5);
    report.lines.at(0).set("JE", 5);
    // With SL as the summed field, the total may be printed in figures and in words. With JE,
    // further down, it is a cost and is withheld.
    report.sumField = "SL";
    // Returning nullopt leaves a name to the report's own data, so only HYKH is answered here.
    report.value = [](const QString& name, const RowView&) {
        return name == u"HYKH" ? std::optional<QVariant>("K9") : std::nullopt;
    };

    // A text means that the name is known and may be printed, an empty one that it is accepted but
    // has nothing to show this employee, and nullptr that it isn't accepted at all. Case doesn't
    // matter, as sql_zb.dwbm shows.
    const std::pair<const char*, const char*> cases[] = {
        {"TITLE", "康民入库单"},
        {"DXJE", "壹拾贰元零伍分"},
        {"XXJE", "12.05"},
        {"RECORDCOUNT", "1"},
        {"SQL_ZB.RQ", "2026-06-01"},
        {"sql_zb.dwbm", "G1"},
        {"BM_WLDW.DZ", "一号路"},
        {"SQL_ZB.ZHJ", ""},
        {"SQL_ZB.ZJE", ""},
        {"SQL_ZB.YJS", ""},
        {"SUM.JE", ""},
        {"BM_YP.GHSMC", ""},
        {"BM_WLDW.JWBS", ""},
        {"BM_WLDW.YINFYE", ""}, // twice it would tell what was bought in between
        {"BM_YG.MM", ""},
        {"GG_XTBL.AdminPassword", ""},
        {"HYKH", "K9"},
        {"BM_YP.JJ", ""},
        {"BM_YP.MC; drop table BM_YP", nullptr},
        {"GG_LOG.CONTENT", nullptr},
        {"SQL_ZB.NIX", nullptr},
    };
    const PageValues values(report, 0);
    for (const auto& [name, expected] : cases) {
        const auto text = values.text(name);
        // QString counts null and empty as equal, so whether there is an answer has to be compared
        // apart from its text.
        EXPECT_EQ(text.has_value(), expected != nullptr) << name;
        EXPECT_EQ(text.value_or(QString()), QString(expected)) << name;
    }
    // With a line given, the names of BM_YP lead to the product whose code is in its YPBM.
    EXPECT_EQ(values.text("BM_YP.MC", report.lines.at(0)), QString("阿莫西林"));
    EXPECT_EQ(values.text("JE", report.lines.at(0)), QString());
    report.sumField = "JE";
    // The object was made before sumField changed and still follows the change, so it reads the
    // report at the time of the call and the report has to outlive it.
    EXPECT_EQ(values.text("DXJE"), QString()) << "the amount in words is a cost as well";
    logInAsAdministrator();
    EXPECT_EQ(PageValues(report, 0).text("JE", report.lines.at(0)), QString("5.00"));
}

// The balance on the card is printed for an employee who gets only an empty text for SJ of the
// same member.
TEST_F(PagesTest, AMembersBalanceIsPrintedAlsoByWhoMayNotReachHim) {
    run.execute(
        "insert into BM_WLDW (BM, MC, DWLX, SJ, CARD_YE) values ('M1', '张三', 3, '13800000001', 50)");
    Report report;
    report.header = namingPartners(Dataset::ofTable("XSD_ZB"));
    report.header.append().set("DWBM", "M1");
    run.becomeEmployee("0001");
    EXPECT_EQ(PageValues(report, 0).text("BM_WLDW.CARD_YE"), QString("50.00"));
    EXPECT_EQ(PageValues(report, 0).text("BM_WLDW.SJ"), QString());
}

// Turned by a quarter, a needle or label printer would write them sideways.
TEST_F(PagesTest, FormsAndLabelsRunThroughThePrinterAsTheyAre) {
    // 241 by 140 mm is wider than tall, which would suggest landscape. The size has to stay as
    // given, and portrait means that nothing is turned.
    const std::unique_ptr<Pages> both[] = {
        layOutHtml("<style>@page { size: 241mm 140mm }</style>", reportOf({1})),
        layOutLabels("<svg xmlns='http://www.w3.org/2000/svg' width='241mm' height='140mm'/>",
                     reportOf({1}))};
    for (const auto& pages : both) {
        EXPECT_EQ(pages->layout().orientation(), QPageLayout::Portrait);
        EXPECT_EQ(pages->layout().pageSize().size(QPageSize::Millimeter), QSizeF(241, 140));
    }
    // The folder doesn't exist, so the file can't be written, and that must not pass in silence.
    EXPECT_THROW(savePdf(*both[0], FormDM->DataFolder + "/nowhere/a.pdf"), Failure);
}

// The font has other shapes for digits behind letters, and one shape for 大 and its radical: readers don't
// know what those mean.
TEST_F(PagesTest, WhatIsPrintedCanBeFoundInAPdf) {
    const Report report = reportOf({1}, "H7大胶");
    // Both layouts are saved under the same name, so savePdf also has to replace a file that is
    // already there.
    for (const auto& pages :
         {layOutHtml("{{#SQL_MX}}{{YPMC}}{{/SQL_MX}}", report), layOutTable(report.lines, {.title = "T"})}) {
        const QString file = FormDM->DataFolder + "/a.pdf";
        savePdf(*pages, file);
        QFile pdf(file);
        ASSERT_TRUE(pdf.open(QIODevice::ReadOnly));
        const QByteArray content = pdf.readAll();
        // The UTF-16 codes of 7, 大 and 胶, in the form in which a PDF's ToUnicode map writes them.
        // They are searched for in the raw bytes, so the map has to be stored uncompressed.
        for (const char* named : {"<0037>", "<5927>", "<80F6>"})
            EXPECT_TRUE(content.contains(named)) << named;
    }
}

// What can't be broken isn't, which takes the paper that the report is made for.
TEST_F(PagesTest, AFirstFormatOfAReportKeepsItsNumbersWhole) {
    Report report;
    report.value = [](const QString& name, const RowView&) {
        return name == searchedFor ? std::optional<QVariant>("今天") : std::nullopt;
    };
    QList<Column> columns;
    // Every fourth column, with i = 0, 4, 8 and 12, holds a long number and the rest hold names,
    // which is why the number is expected four times.
    for (int i = 0; i < 16; ++i)
        columns << Column{.name = QString("A%1").arg(i), .caption = i % 4 ? "名称" : "单号"};
    report.lines = Dataset(columns);
    const Row line = report.lines.append();
    for (int i = 0; i < 16; ++i)
        line.set(columns[i].name, i % 4 ? "江州惠民医药有限公司" : "2612170000100001");
    for (const bool onA3 : {false, true}) {
        report.onA3 = onA3;
        const QString format = reportTemplate(report);
        EXPECT_TRUE(format.contains(onA3 ? "size: A3 landscape" : "size: A4 landscape"));
        // A number broken over two rows would be painted in two pieces with a blank between them,
        // and the count would fall below 4.
        EXPECT_EQ(PaintedText::of(*layOutHtml(format, report)).count("2612170000100001"), 4);
    }
}

TEST_F(PagesTest, TheDaysOfAMonthFitOnAPage) {
    Report report;
    report.value = [](const QString& name, const RowView&) {
        return name == searchedFor ? std::optional<QVariant>("2026-12") : std::nullopt;
    };
    report.lines =
        Dataset({Column{.name = "A", .caption = "日期"}, Column{.name = "B", .caption = "上午|温度"},
                 Column{.name = "C", .caption = "上午|湿度"}});
    // 31 days is the longest month, so the shorter ones need no test of their own.
    for (int day = 1; day <= 31; ++day)
        report.lines.append().set("A", QString::number(day));
    EXPECT_EQ(layOutHtml(reportTemplate(report), report)->count(), 1);
}

TEST_F(PagesTest, ATemplateThatCannotBePrintedIsRefused) {
    const Report report = reportOf({1});
    // Endings that stand for no layout, a section left open, margins larger than the paper, a
    // footer whose letters are about 317 mm high, broken XML, and a root that isn't svg.
    for (const auto& [file, text] : {std::pair("a.frf", "x"),
                                     {"a.rmf", "x"},
                                     {"a", "x"},
                                     {"a.html", "{{#SQL_MX}} open"},
                                     {"a.html", "<style>@page { margin: 999mm }</style>x"},
                                     {"a.html", "x<footer><p style='font-size: 900pt'>y</p></footer>"},
                                     {"a.svg", "<svg width='9mm' height='9mm'><text></svg>"},
                                     {"a.svg", "<html/>"}})
        EXPECT_THROW(layOut({file, text, true, 7, 1}, report), Failure) << file << text;
    // The same trailing values are accepted here, so the refusals above come from the name or the
    // text. The ending is compared without regard to case.
    EXPECT_EQ(layOut({"A.HTML", "<p>x</p>", true, 7, 1}, report)->count(), 1);
}

TEST_F(PagesTest, WhoeverForgetsOneOfTwoMarksIsToldWhich) {
    // In the third case {{^XH}} stays open and {{/HJ}} has no beginning; the message names the
    // closing one.
    for (const auto& [text, reason] : {std::pair("{{#SQL_MX}}x", "{{#SQL_MX}} 没有用 {{/SQL_MX}} 结束！"),
                                       {"x{{/XH}}", "{{/XH}} 之前没有对应的 {{#XH}}！"},
                                       {"{{^XH}}x{{/HJ}}", "{{/HJ}} 之前没有对应的 {{#HJ}}！"},
                                       {"x{{XH", "{{ 没有用 }} 结束！"}})
        EXPECT_EQ(refusalOf([&] { layOutHtml(text, reportOf({1})); }), QString("打印格式有错误：") + reason);
}

TEST_F(PagesTest, SectionsThatWouldExhaustTheProgramAreRefused) {
    // Depth 2 gives begin, begin, x, end, end.
    const auto nested = [](int depth, const QString& begin, const QString& end) {
        return begin.repeated(depth) + "x" + end.repeated(depth);
    };
    const auto refusal = [](const QString& text) {
        return refusalOf([&] { layOut({"a.html", text, true, 7, 1}, reportOf({1, 2})); });
    };
    // Lines inside lines are refused at depth two already, also with blanks in the mark, another
    // section between or changed delimiters: n levels over two lines would print 2^n texts. The
    // others are about depth. {{{/ManyPages}}} only names a value, and the end of the table stands
    // in a comment, so neither closes anything.
    for (const QString& text : {
             nested(2, "{{#SQL_MX}}", "{{/SQL_MX}}"),
             nested(2, "{{ # SQL_MX }}{{#XH}}", "{{/XH}}{{/SQL_MX}}"),
             "{{=[ ]=}}" + nested(2, "[#SQL_MX]", "[/SQL_MX]"),
             nested(100, "{{^ManyPages}}{{{/ManyPages}}}", "{{/ManyPages}}"),
             nested(50'000, "{{#LastPage}}", "{{/LastPage}}"),
             nested(25, "<TABLE><tr><td><!-- </table> -->", ""),
             nested(50'000, "<div>", "</div>"),
         })
        ASSERT_TRUE(refusal(text).startsWith("打印格式有错误：")) << text.left(60).toStdString();
    // Fifty sections one after another and eight inside each other are accepted, so the limit is
    // on depth and not on number. refusalOf gives an empty text if nothing is thrown.
    EXPECT_EQ(refusal(nested(1, "{{#SQL_MX}}", "{{/SQL_MX}}").repeated(50) +
                      nested(8, "{{#LastPage}}", "{{/LastPage}}")),
              "");
}

// Each document can be printed before anybody has designed a page for it.
TEST_F(PagesTest, EveryDocumentHasAPage) {
    const Dataset documents = FormDM->MainConnection->select("select ShortName from GG_PZ");
    // Without this, an empty table would let the loop pass with nothing checked.
    ASSERT_GT(documents.count(), 30);
    for (int i = 0; i < documents.count(); ++i) {
        const QString code = documents.at(i).text("ShortName");
        if (QStringList{"WXD", "LLD", "GBD", "GFD", "KBD", "KFD"}.contains(code))
            continue; // other programs enter them; here they are only booked
        const PrintFormat format = GetDocumentPrintFormat(code);
        const auto pages = layOut(format, sampleReport(code));
        // Joined, so that a failure lists the names themselves.
        EXPECT_EQ(pages->unknownNames.join(','), "") << code.toStdString();
        EXPECT_GE(pages->count(), 1) << code.toStdString();
        // PaintedText ignores paths, so such a page would give it no text to count.
        if (!format.file.endsWith(".svg")) { // those paint their texts as outlines
            EXPECT_GE(PaintedText::of(*pages, 0).size(), 10) << code.toStdString();
        }
    }
}

TEST_F(PagesTest, TheCustomersPaperSaysWhatIsStillOpen) {
    for (const char* code : {"XSD", "XTD"})
        for (const double open : {721.5, 0.0}) {
            Report report = sampleReport(code);
            report.header.at(0).set("WJS", open);
            const QString text = PaintedText::of(*layOut(GetDocumentPrintFormat(code), report));
            // This checks the exact amount; the next check also rules out a label with 0.00 when
            // nothing is open.
            EXPECT_EQ(text.contains("未结算：721.50"), open > 0) << text.toStdString();
            EXPECT_EQ(text.contains("未结算"), open > 0) << code;
        }
}

TEST_F(PagesTest, APrescriptionSaysHowItsPatientIsReached) {
    Report report = sampleReport("CFD");
    report.header.at(0).set("DH", "13800138000");
    const QString text = PaintedText::of(*layOut(GetDocumentPrintFormat("CFD"), report));
    EXPECT_TRUE(text.contains("联系电话：13800138000")) << text.toStdString();
    // A label whose value is empty has to go as well.
    EXPECT_FALSE(text.contains("家庭住址")) << "nobody knows it";
}

TEST_F(PagesTest, LabelsShareASheet) {
    const QString svg = "<svg xmlns='http://www.w3.org/2000/svg' width='60mm' height='40mm' %1>"
                        "<image href='barcode:{{XH}}' width='100' height='50'/></svg>";
    const Report report = reportOf(QList<double>(50, 1));
    EXPECT_EQ(layOutLabels(svg.arg(""), report)->count(), 50);
    // A4 less 5 mm on each side leaves 200 by 287 mm. Three labels take 3 × 60 + 2 × 2 = 184
    // across and six take 6 × 40 + 5 × 2 = 250 down, while a fourth (246) or a seventh (292)
    // wouldn't fit. That makes 18 a sheet, so 50 labels need 3 sheets.
    EXPECT_EQ(layOutLabels(svg.arg("data-sheet='A4' data-margin='5' data-gap='2'"), report)->count(),
              3); // 3 by 6
}

TEST(Barcodes, ShopCodesAreEan13AndTheRestCode128) {
    // The check digit fits: 2 + 4 + 6 = 12 at the odd places and 3 × 5 = 15 at the even ones give
    // 27, and 3 is missing to 30. An EAN-13 symbol has 95 modules, to which 20 are added.
    EXPECT_EQ(barcodeOf("barcode:2045600000003")->size.width(), 95 + 20);
    EXPECT_NE(barcodeOf("barcode:2045600000004")->size.width(), 95 + 20)
        << "a wrong check digit is printed as it is";
    EXPECT_FALSE(barcodeOf("barcode:ABC-1")->bars.isEmpty());
    // Nothing to encode gives a barcode without bars and no Failure, unlike a text that the bars
    // can't hold.
    EXPECT_TRUE(barcodeOf("barcode:")->bars.isEmpty());
    // The smallest QR code has 21 modules a side.
    EXPECT_GT(barcodeOf("qrcode:阿莫西林")->size.height(), 20);
    EXPECT_THROW(barcodeOf("barcode:阿莫西林"), Failure);
    // Without one of the two prefixes there is no barcode, so a caller can tell that this is a
    // plain file name.
    EXPECT_FALSE(barcodeOf("logo.png"));
}

TEST_F(PagesTest, ATableShowsEveryRowOnce) {
    Report report = reportOf(QList<double>(200, 1), "名称");
    report.lines.at(5).set("YPMC", QString(6000, u'长'));
    report.lines.at(7).set("HJ", -1234567.891);
    const auto pages = layOutTable(report.lines, {.title = "库存表", .pageFooter = "制表"});
    const QString text = PaintedText::of(*pages);
    EXPECT_GT(pages->count(), 3);
    EXPECT_EQ(text.count("药品名称"), pages->count());
    // The heading 药品名称 contains 名称 too, once on each page, so the pages are subtracted. 200 rows
    // less the one with the long text make 199.
    EXPECT_EQ(text.count("名称") - pages->count(), 199);
    EXPECT_EQ(text.count(u'长'), 6000);
    // With fewer than 3000 of the 6000 characters on a page, the row has to be split over at least
    // three pages.
    for (int page = 0; page < pages->count(); ++page)
        EXPECT_LT(PaintedText::of(*pages, page).count(u'长'), 3000) << "the rest would be off the paper";
    EXPECT_TRUE(text.contains("-1234567.89"));
    // The painted text has its runs of blanks collapsed, so the expected footer is simplified in
    // the same way.
    EXPECT_TRUE(text.contains(QString("制表    第%1页").arg(pages->count()).simplified()));
}

TEST_F(PagesTest, ALongHeadingLeavesRoomForItsTable) {
    const Report report = reportOf(QList<double>(20, 1), "名称");
    const auto pages = layOutTable(report.lines, {.title = "库存表", .pageHeader = QString(2500, u'店')});
    const QString first = PaintedText::of(*pages, 0);
    EXPECT_EQ(pages->count(), 1);
    // 20 rows and the one heading 药品名称. The page header of 2500 characters is cut and ends in ……,
    // which leaves the rows their room.
    EXPECT_EQ(first.count("名称"), 21);
    EXPECT_TRUE(first.contains("店……"));
}

TEST_F(PagesTest, AFormToFillInByHandKeepsItsColumns) {
    QList<Column> columns = {{"R", FieldType::Int, 0, "日期"}};
    // Two-digit numbers keep the names in order when they are compared as strings, and no caption
    // is part of another.
    for (int i = 10; i < 40; ++i)
        columns << Column{QString("C%1").arg(i), FieldType::Text, 20, QString("温度%1").arg(i)};
    Dataset days(columns);
    const Row first = days.append();
    first.set("R", 1);
    TablePrint print{.title = "记录"};
    // It captures by reference and lays out anew, so each call sees the latest changes to days and
    // print.
    const auto columnsLeft = [&] { return PaintedText::of(*layOutTable(days, print)).count("温度"); };
    EXPECT_EQ(columnsLeft(), 30);
    first.set("C10", "17");
    // As soon as one of these columns has a value, the empty ones are left out, and only C10 stays
    // of the thirty.
    EXPECT_EQ(columnsLeft(), 1);
    print.isFilledByHand = [](const Column& column) { return column.name > "C37"; };
    // C10 stays because of its value, C38 and C39 because their names come after C37.
    EXPECT_EQ(columnsLeft(), 3) << "those to be signed";
    first.set("C10", "");
    // An empty text counts as no value, so the form is blank again and keeps all thirty.
    EXPECT_EQ(columnsLeft(), 30);
}

TEST_F(PagesTest, ALongListOfBuyersTakesNoPagesOfItsOwn) {
    QList<Column> columns{{"GMR", FieldType::Memo, 0, "购买人"}};
    for (int i = 10; i < 26; ++i)
        columns << Column{QString("C%1").arg(i), FieldType::Text, 20, QString("栏%1").arg(i)};
    Dataset rows(columns);
    const Row row = rows.append();
    // as_const keeps the loop from detaching the QList, which a non-const one does while its data
    // is shared.
    for (const Column& column : std::as_const(columns))
        row.set(column.name, "value-" + column.name);
    // The page count with short values is the measure for the long list.
    const int usual = layOutTable(rows, {.title = "召回", .landscape = true})->count();
    row.set("GMR", QString(600, u'王'));
    EXPECT_LE(layOutTable(rows, {.title = "召回", .landscape = true})->count(), usual + 1);

    // This leaves out GMR and takes the next seven columns, so 7 × 300 = 2100 characters have to
    // share one landscape page.
    Dataset findings(columns.mid(1, 7));
    const Row assessed = findings.append();
    for (const Column& column : findings.columns())
        assessed.set(column.name, QString(300, u'查'));
    EXPECT_EQ(layOutTable(findings, {.title = "考核", .landscape = true})->count(), 1) << "side by side";
}

TEST_F(PagesTest, ATableThatIsTooWideGoesOnOnTheNextPage) {
    QList<Column> columns;
    for (int i = 10; i < 50; ++i)
        columns << Column{QString("C%1").arg(i), FieldType::Text, 20, QString("栏%1").arg(i)};
    Dataset rows(columns);
    const Row row = rows.append();
    for (const Column& column : std::as_const(columns))
        row.set(column.name, "value-" + column.name);
    const auto pages = layOutTable(rows, {.title = "清单"});
    const QString text = PaintedText::of(*pages);
    EXPECT_GT(pages->count(), 1);
    // Caption and value are each expected once over the pages together, 1 + 1 = 2, so a column is
    // neither dropped nor repeated.
    for (const Column& column : std::as_const(columns))
        EXPECT_EQ(text.count(column.caption) + text.count("value-" + column.name), 2);
}
