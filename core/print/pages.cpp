#include "core/print/pages.h"

#include "core/data/failure.h"
#include "core/print/formats.h"

#include <QFileInfo>
#include <QPainter>
#include <QPdfWriter>
#include <QPrinter>
#include <QPrinterInfo>
#include <QSemaphore>

#include <thread>

std::unique_ptr<Pages> layOut(const PrintFormat& format, const Report& report) {
    if (format.file.isEmpty())
        throw Failure(QStringLiteral("还没有设置打印格式！"));
    const QString ending = QFileInfo(format.file).suffix().toLower();
    if (ending == u"html")
        return layOutHtml(format.text, report, format.rows);
    if (ending == u"svg")
        return layOutLabels(format.text, report);
    if (ending == u"mbf")
        return layOutReceipt(format.text, report);
    throw Failure(QStringLiteral("不能使用打印格式[%1]：只支持 .html、.svg 和 .mbf 文件！").arg(format.file));
}

static void paintPages(const Pages& pages, QPagedPaintDevice& device, const QString& name, int from = 1,
                       int to = INT_MAX) {
    QPageLayout layout = pages.layout();
    const QMarginsF margins = layout.margins(QPageLayout::Inch);
    const QSizeF wanted = layout.fullRect(QPageLayout::Inch).size();
    layout.setMode(QPageLayout::FullPageMode); // the template's margins hold, not the driver's
    device.setPageLayout(layout);
    QPainter painter;
    if (!painter.begin(&device))
        throw Failure(QString("不能写入[%1]！").arg(name));
    // A printer without such paper takes its own: the page gets smaller rather than cut.
    const QSizeF given = device.pageLayout().fullRect(QPageLayout::Inch).size();
    const double fit = qMin(1.0, qMin(given.width() / wanted.width(), given.height() / wanted.height()));
    const double unit = fit * device.logicalDpiX() / 96;
    for (int page = from; page <= qMin(to, pages.count()); ++page) {
        if (page > from)
            device.newPage();
        painter.save();
        painter.scale(unit, unit);
        painter.translate(margins.left() * 96, margins.top() * 96);
        pages.paint(painter, page - 1);
        painter.restore();
    }
}

void printPages(const Pages& pages, QPrinter& printer) {
    paintPages(pages, printer,
               printer.outputFileName().isEmpty() ? printer.printerName() : printer.outputFileName(),
               qMax(1, printer.fromPage()), printer.toPage() > 0 ? printer.toPage() : INT_MAX);
}

void printPages(const Pages& pages, int copies) {
    awaitPrinters();
    const QPrinterInfo info = QPrinterInfo::defaultPrinter();
    if (info.isNull())
        throw Failure(QStringLiteral("没有可用的打印机，请先在操作系统中安装！"));
    QPrinter printer(info, QPrinter::HighResolution);
    printer.setCopyCount(copies);
    printPages(pages, printer);
}

void awaitPrinters() {
    const auto answered = std::make_shared<QSemaphore>();
    std::thread([answered] {
        QPrinterInfo::defaultPrinterName();
        answered->release();
    }).detach();
    if (!answered->tryAcquire(1, 5000))
        throw Failure("打印服务没有响应，请检查打印机和网络！");
}

void savePdf(const Pages& pages, const QString& file) {
    QPdfWriter writer(file); // asks no printer
    writer.setResolution(600);
    paintPages(pages, writer, file);
}
