#include "core/print/printing.h"

#include "core/print/pages.h"
#include "core/print/preview.h"

bool printReport(QWidget* owner, const PrintFormat& format, const Report& report) {
    if (format.file.endsWith(u".mbf", Qt::CaseInsensitive)) {
        PrintReceipt(format, report);
        return true;
    }
    const auto pages = waitFor([&] { return layOut(format, report); });
    if (format.preview)
        showPreview(owner, *pages, report.title, format.copies);
    else
        printPages(*pages, format.copies);
    return !format.preview;
}
