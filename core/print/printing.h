#pragma once
#include "core/print/formats.h"
#include "core/print/receipt.h"
#include "core/print/report.h"

class QWidget;

// Shows the report or prints it at once, as its format asks; receipts always go to their printer. Answers
// whether it was printed at once.
bool printReport(QWidget* owner, const PrintFormat& format, const Report& report);

// The window in which the user sets how a document ("DJ"), a report ("BB") or a quality record ("GSP") is
// printed. The report that the caller has open is what he sees his changes on. A Failure when he may not.
void DesignPrintFormat(QWidget* owner, const QString& kind, const QString& code,
                       const Report* report = nullptr);
