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

// A report that answers this name is a register: its page has the answer above all columns with a caption.
inline const QString searchedFor = "查询条件";

// A form on A4: captioned values in groups, three side by side.
struct FormCell {
    QString caption, name;
    int span = 1; // 3 has a row for itself
};
struct FormGroup {
    QString title;
    QList<FormCell> cells;
};
enum class FormOf { Header, EachLine };
QString formTemplate(const QList<FormGroup>& groups, FormOf subject);
// An area that knows better than the columns of a table what its page shows.
void bringTemplate(const QString& code, std::function<QString()> make);

// A document with a few likely lines, to look at a template with.
Report sampleReport(const QString& code);
