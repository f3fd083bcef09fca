#pragma once
#include "core/print/report.h"

class QWidget;
class SalesDocument;
struct PrintFormat;

// Gives the templates of a sale the names that only sales know: goods with and without discount (KDZ, BDZ),
// the member's card (HYKH), amounts by drug category (SFXM…, "HJ#01") and by settlement method ("JSFS#01"),
// and what the medical insurance has settled ("YB#GRZF").
void addSaleValues(Report& report, const SalesDocument& sale);

// The lines of one drug category with their own sums.
Report partOf(const Report& sale, const QString& category);
// Prints the lines of each drug category by themselves, as the user chooses.
void printByCategory(QWidget* owner, const PrintFormat& format, const Report& report);
