#pragma once
#include "core/print/report.h"

// The page that a document is printed on until somebody designs another: made from its columns, and an
// ordinary template from then on.
enum class Paper { Continuous, A4 };
QString documentTemplate(const QString& code, Paper paper = Paper::Continuous);

// Whether a page of the document takes a set number of lines and shows their sum; others take what fits.
bool hasPageSubtotals(const QString& code);

// The same for a report's lines, or for the fields of a single record.
QString reportTemplate(const Report& report);

// A document with a few likely lines, to look at a template with.
Report sampleReport(const QString& code);
