#pragma once
#include "core/print/report.h"

#include <QPageLayout>
#include <QStringList>

class QPainter;
class QPrinter;

struct PrintFormat;

constexpr double unitsPerMm = 96 / 25.4;

// A finished print: what the preview shows and a printer gets.
class Pages {
public:
    virtual ~Pages() = default;
    virtual int count() const = 0;
    virtual QPageLayout layout() const = 0;
    // Paints into the area inside the margins, 96 units to the inch.
    virtual void paint(QPainter& painter, int page) const = 0;

    QStringList unknownNames; // in the template
    QString name;             // of the print job, and of a saved file
};

// Lays the report out with the template's engine: .html, .svg or .mbf. Any other is a Failure.
std::unique_ptr<Pages> layOut(const PrintFormat& format, const Report& report);
std::unique_ptr<Pages> layOutHtml(const QString& text, const Report& report, int rows = 0);
std::unique_ptr<Pages> layOutLabels(const QString& text, const Report& report);
std::unique_ptr<Pages> layOutReceipt(const QString& text, const Report& report);

// What a template names as the source of a picture: "barcode:…" or "qrcode:…" with a text, "picture:…" with a
// name of the report's pictures, "data:…", or a file in the folder of templates. Anything else stays empty.
QImage pictureOf(const QString& source, const Report& report);

// Returns once the print service has taken the job; else a Failure with its reason. A paper that the user has
// chosen for the printer holds: the pages get smaller rather than cut.
enum class PaperOf { Pages, Printer };
void printPages(const Pages& pages, QPrinter& printer, PaperOf paper = PaperOf::Pages);

// The printer that somebody chose on this workstation for paper of this size, else the system's default one;
// "" when there is none or it prints receipts only.
QString printerFor(const Pages& pages);
void rememberPrinter(const Pages& pages, const QString& printer);
void savePdf(const Pages& pages, const QString& file);
