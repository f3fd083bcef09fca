/*
 * Sends a receipt straight to its printer, and lays any other report out as pages that go to the
 * usual printer, or into the preview when that is asked for or no usual printer is known.
 */
#include "core/print/printing.h"

#include "core/data/failure.h"
#include "core/print/pages.h"
#include "core/print/preview.h"

#include <QPrinter>
#include <QPrinterInfo>

bool printReport(QWidget* owner, const PrintFormat& format, const Report& report) {
    if (format.file.endsWith(u".mbf", Qt::CaseInsensitive)) {
        PrintReceipt(format, report);
        return true;
    }
    const auto pages = waitFor([&] { return layOut(format, report); });
    // Without a printer for such paper the user chooses one there, once.
    const QString usual = format.preview ? QString() : printerFor(*pages);
    // Checked before the branch below, since an empty name would otherwise open the preview on a
    // machine without a printer to choose there.
    if (!format.preview && QPrinterInfo::availablePrinterNames().isEmpty())
        throw Failure("没有可用的打印机，请先在操作系统中安装！");
    if (usual.isEmpty()) {
        showPreview(owner, *pages, report.title, format.copies);
        return false;
    }
    QPrinter printer(QPrinterInfo::printerInfo(usual), QPrinter::HighResolution);
    printer.setCopyCount(format.copies);
    printPages(*pages, printer);
    return true;
}
