/*
 * Takes a report from its template to paper or to a PDF. layOut chooses the engine by the ending
 * of the template's file name and answers the finished Pages. printPages and savePdf both draw
 * them through paintPages, one on a printer and the other into a file. printerFor and
 * rememberPrinter read and write the chosen printer under a key made from the size of the paper.
 */
#include "core/print/pages.h"

#include "core/data/failure.h"
#include "core/device/printer.h"
#include "core/print/formats.h"
#include "core/print/pdftext.h"
#include "core/rules/context.h"

#include <QFileInfo>
#include <QLibrary>
#include <QPainter>
#include <QPdfWriter>
#include <QPrinter>
#include <QPrinterInfo>
#include <QProgressDialog>

static std::unique_ptr<Pages> layOutAs(const PrintFormat& format, const Report& report) {
    if (format.file.isEmpty())
        throw Failure(QStringLiteral("还没有设置打印格式！"));
    // The case of the ending doesn't matter: "A.HTML" is laid out like "a.html".
    const QString ending = QFileInfo(format.file).suffix().toLower();
    if (ending == u"html")
        return layOutHtml(format.text, report, format.rows);
    if (ending == u"svg")
        return layOutLabels(format.text, report);
    if (ending == u"mbf")
        return layOutReceipt(format.text, report);
    throw Failure(QStringLiteral("不能使用打印格式[%1]：只支持 .html、.svg 和 .mbf 文件！").arg(format.file));
}

std::unique_ptr<Pages> layOut(const PrintFormat& format, const Report& report) {
    auto pages = layOutAs(format, report);
    pages->name = report.name();
    return pages;
}

static void paintPages(const Pages& pages, QPagedPaintDevice& device, const QString& name, int from = 1,
                       int to = INT_MAX, PaperOf paper = PaperOf::Pages) {
    QPageLayout layout = pages.layout();
    // Margins and size are read before the layout is changed below, since the pages were laid out
    // for these.
    const QMarginsF margins = layout.margins(QPageLayout::Inch);
    const QSizeF wanted = layout.fullRect(QPageLayout::Inch).size();
    layout.setMode(QPageLayout::FullPageMode); // the template's margins hold, not the driver's
    if (paper == PaperOf::Printer)
        layout.setPageSize(device.pageLayout().pageSize());
    // The device needs the layout before the painter begins, for that already opens the first
    // page.
    device.setPageLayout(layout);
    QPainter painter;
    if (!painter.begin(&device))
        throw Failure(QString("不能写入[%1]！").arg(name));
    // A printer without such paper takes its own: the page gets smaller rather than cut.
    const QSizeF given = device.pageLayout().fullRect(QPageLayout::Inch).size();
    // A4 pages on A5 paper: 148/210 and 210/297 give about 0.705 and 0.707, and the smaller one
    // makes both sides fit. Larger paper never enlarges the page.
    const double fit = qMin(1.0, qMin(given.width() / wanted.width(), given.height() / wanted.height()));
    // Pages are painted in 96 units to the inch: at 600 dots per inch and full size a unit is 6.25
    // dots.
    const double unit = fit * device.logicalDpiX() / 96;
    const int last = qMin(to, pages.count());
    // The end is one past the last page, so that the dialog doesn't reach its maximum and close
    // while that page is still being painted.
    QProgressDialog progress("正在打印……", "取消", from, last + 1);
    progress.setWindowModality(Qt::ApplicationModal);
    progress.setMinimumDuration(1000);
    for (int page = from; page <= last; ++page) {
        progress.setValue(page);
        if (progress.wasCanceled())
            throw Failure(QString("打印已取消，只打印前%1页！").arg(page - from));
        if (page > from)
            device.newPage();
        // Without save and restore the scale and the margins would add up from page to page.
        painter.save();
        painter.scale(unit, unit);
        painter.translate(margins.left() * 96, margins.top() * 96);
        // A print range counts from 1, paint from 0.
        pages.paint(painter, page - 1);
        painter.restore();
    }
}

// What the print service said last to this thread: Qt keeps it to itself.
static QString lastRefusal() {
    // Codes up to this one mean success in CUPS. If the library or one of its functions can't be
    // found, no refusal is reported.
    constexpr int lastSuccess = 0xff;
    static QLibrary library("cups", 2);
    static const auto code = reinterpret_cast<int (*)()>(library.resolve("cupsLastError"));
    static const auto text = reinterpret_cast<const char* (*)()>(library.resolve("cupsLastErrorString"));
    return code && text && code() > lastSuccess ? QString::fromUtf8(text()) : QString();
}

static bool printsReceiptsOnly(const QPrinterInfo& printer) {
    return printer.makeAndModel().contains(u"Raw");
}

void printPages(const Pages& pages, QPrinter& printer, PaperOf paper) {
    const QString file = printer.outputFileName();
    if (file.isEmpty()) {
        WorkingPrinter(printer.printerName());
        if (printsReceiptsOnly(QPrinterInfo(printer)))
            throw Failure(QString("打印机[%1]只能打印小票，请选择其他打印机！").arg(printer.printerName()));
    }
    printer.setDocName(pages.name);
    // A printer without a chosen range answers 0 for both ends: printing then starts at 1 and runs
    // to the last page.
    paintPages(pages, printer, file.isEmpty() ? printer.printerName() : file, qMax(1, printer.fromPage()),
               printer.toPage() > 0 ? printer.toPage() : INT_MAX, paper);
    // The painter has ended with paintPages, so the job has been handed over by now. A print into
    // a file has nothing to ask for.
    if (const QString refusal = file.isEmpty() ? lastRefusal() : QString(); !refusal.isEmpty())
        throw Failure(QString("打印机[%1]不能打印：%2").arg(printer.printerName(), refusal));
}

// "241x140", whichever way round.
static QString sizeOf(const Pages& pages) {
    // Rounded to whole millimetres, with the longer side first, so that small differences from
    // converting units don't make a new key.
    const QSizeF size = pages.layout().fullRect(QPageLayout::Millimeter).size();
    return QString("%1x%2")
        .arg(qRound(qMax(size.width(), size.height())))
        .arg(qRound(qMin(size.width(), size.height())));
}

QString printerFor(const Pages& pages) {
    AwaitPrintService();
    const QString chosen = FormDM->PrintFormatIni.text("Printers", sizeOf(pages));
    // The first printer that exists decides. If it prints receipts only, the answer is empty and
    // the default printer is not tried in its place.
    for (const QPrinterInfo& printer : {QPrinterInfo::printerInfo(chosen), QPrinterInfo::defaultPrinter()})
        if (!printer.isNull())
            return printsReceiptsOnly(printer) ? QString() : printer.printerName();
    return {};
}

void rememberPrinter(const Pages& pages, const QString& printer) {
    if (FormDM->PrintFormatIni.text("Printers", sizeOf(pages)) != printer)
        FormDM->PrintFormatIni.set("Printers", sizeOf(pages), printer);
}

void savePdf(const Pages& pages, const QString& file) {
    QPdfWriter writer(file); // asks no printer
    writer.setResolution(600);
    // When this returns the painter has ended and the PDF is written out; only then can the next
    // step read and change it.
    paintPages(pages, writer, file);
    nameUsualCharacters(file);
}
