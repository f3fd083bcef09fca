/*
 * Prints bar codes as a label printer with coarse dots would and has an outside program, zbarimg,
 * read them back. Each code gets a page of its own, each page is painted finely and reduced to
 * printer dots, and the codes read must be the same in the same order.
 */
#include "core/print/formats.h"
#include "core/print/pages.h"
#include "tests/support/run.h"

#include <QPainter>
#include <QProcess>

namespace {

constexpr double dotsPerMm = 203 / 25.4;

// The dots of a label printer: each that a bar touches becomes black. Pages seldom begin exactly on one.
QImage printed(const Pages& pages, int page) {
    constexpr int fine = 20; // across the bars
    // At 203 dots to the inch a millimetre is about 7.99 dots, so a width of 40 mm gives 320.
    const QSize size = (pages.layout().fullRect(QPageLayout::Millimeter).size() * dotsPerMm).toSize();
    QImage image(size.width() * fine, size.height(), QImage::Format_Grayscale8);
    image.fill(Qt::white);
    QPainter painter(&image);
    // Shifts the page by 0.3 of a dot, which is 6 fine pixels. It comes before scale(), so it is
    // measured in pixels and not in page units.
    painter.translate(0.3 * fine, 0);
    painter.scale(dotsPerMm * fine / unitsPerMm, dotsPerMm / unitsPerMm);
    pages.paint(painter, page);
    painter.end();
    QImage dots(size, QImage::Format_Grayscale8);
    dots.fill(Qt::white);
    // Twenty fine pixels make one dot: pixels 40 to 59 all fall on dot 2, and a single dark one
    // blackens it.
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.constScanLine(y)[x] < 128)
                dots.scanLine(y)[x / fine] = 0;
    return dots;
}

TEST(BarCodes, AreReadBackFromTheDotsOfALabelPrinter) {
    TestRun run(Database::Engine::Sqlite);
    Report report{.lines = Dataset::ofTable("YP_TMDY")};
    QStringList codes;
    for (int i = 0; i < 60; ++i) {
        const QString body = QString::number(699000000000 + i * 30300007LL);
        // The check digit of EAN-13, with weights 1 and 3 in turn. For 699000000000 the sum is 6 +
        // 27 + 9 = 42, which gives 8. The outer remainder turns a 10 into 0.
        int sum = 0;
        for (int place = 0; place < 12; ++place)
            sum += body[place].digitValue() * (place % 2 ? 3 : 1);
        codes << body + QString::number((10 - sum % 10) % 10);
    }
    codes << "A-2061"
          << "ZY00017"; // Code 128
    for (const QString& code : codes)
        report.lines.append().set("YPTM", code);

    const auto pages = layOut(GetDocumentPrintFormat("YPTM"), report);
    ASSERT_EQ(pages->count(), codes.size());
    QStringList arguments{"--raw", "--quiet"};
    for (int page = 0; page < pages->count(); ++page) {
        arguments << QString("%1/%2.png").arg(FormDM->DataFolder).arg(page, 3, 10, QChar('0'));
        ASSERT_TRUE(printed(*pages, page).save(arguments.last()));
    }
    QProcess reader;
    reader.start("zbarimg", arguments);
    // This also fails if zbarimg isn't installed, and errorString() then says so.
    ASSERT_TRUE(reader.waitForFinished(60000)) << qPrintable(reader.errorString());
    EXPECT_EQ(QString(reader.readAllStandardOutput()).split('\n', Qt::SkipEmptyParts), codes);
}

} // namespace
