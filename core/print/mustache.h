#pragma once
#include "core/print/report.h"

#include <QRegularExpression>

// Empty or 0: such a value leaves out what stands only with it.
bool isNothing(const QString& printed);

// Fills the {{fields}} of a template for one page. {{#SQL_MX}}…{{/SQL_MX}} stands once for each line,
// {{#LastPage}}…{{/LastPage}} and {{#ManyPages}}…{{/ManyPages}} where they hold; any other name opens its
// section when it is neither empty nor 0. Values are always escaped. A faulty template is a Failure.
class Mustache {
public:
    explicit Mustache(const QString& text);
    ~Mustache();
    QString fill(const PageValues& values, QStringList& unknownNames) const;

private:
    struct Parsed;
    std::unique_ptr<Parsed> parsed_;
};
