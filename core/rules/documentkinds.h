#pragma once
#include <QString>

// The names of one kind of document. None of them can be derived from another: assembly documents lie in
// ASS_ZB but number with the transfers of money under ZZD, and the counter's sales are slips of kind XSD.
struct DocumentKind {
    QString code;       // print format, rights and settings
    QString header;     // header table
    QString numberCode; // sequence that its numbers come from
    QString title;
    QString further = {}; // an other right, without which it is neither begun nor audited
};

// Fails for a kind that isn't one.
const DocumentKind& documentKind(const QString& code);
