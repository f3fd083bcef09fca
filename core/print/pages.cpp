#include "core/print/pages.h"

#include "core/data/failure.h"
#include "core/print/formats.h"

#include <QFileInfo>
#include <QPainter>
#include <QPrinter>
#include <QPrinterInfo>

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

void printPages(const Pages& pages, QPrinter& printer) {
    const QPageLayout layout = pages.layout();
    printer.setPageLayout(layout);
    printer.setFullPage(true); // the template's margins hold, not the driver's
    QPainter painter;
    if (!painter.begin(&printer))
        throw Failure(
            QStringLiteral("不能写入[%1]！")
                .arg(printer.outputFileName().isEmpty() ? printer.printerName() : printer.outputFileName()));
    const double unit = printer.resolution() / 96.0;
    const QMarginsF margins = layout.margins(QPageLayout::Inch);
    const int from = printer.fromPage() > 0 ? printer.fromPage() : 1;
    const int to = printer.toPage() > 0 ? qMin(printer.toPage(), pages.count()) : pages.count();
    for (int page = from; page <= to; ++page) {
        if (page > from)
            printer.newPage();
        painter.save();
        painter.scale(unit, unit);
        painter.translate(margins.left() * 96, margins.top() * 96);
        pages.paint(painter, page - 1);
        painter.restore();
    }
}

void printPages(const Pages& pages, int copies) {
    const QPrinterInfo info = QPrinterInfo::defaultPrinter();
    if (info.isNull())
        throw Failure(QStringLiteral("没有可用的打印机，请先在操作系统中安装！"));
    QPrinter printer(info, QPrinter::HighResolution);
    printer.setCopyCount(copies);
    printPages(pages, printer);
}

void savePdf(const Pages& pages, const QString& file) {
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFormat(QPrinter::PdfFormat);
    printer.setOutputFileName(file);
    printPages(pages, printer);
}
