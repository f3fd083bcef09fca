#pragma once
#include <QList>
#include <QString>

// What the system knows of one kind of document. None of the names can be derived from another: assembly
// documents lie in ASS_ZB but number with the transfers of money under ZZD, and the counter's sales are slips
// of kind XSD.
struct DocumentKind {
    enum Trait {
        FollowsWindow = 1,    // whoever may open its window may do everything with it
        SentByTill = 2,       // to the head office
        ChangedOnRequest = 4, // once it is audited
    };
    QString code;       // print format, rights and settings
    QString header;     // header table
    QString numberCode; // sequence that its numbers come from
    QString title;
    int traits = 0;
    QString further = {};        // an other right, without which it is neither begun nor audited
    QString atTill = {};         // what its rights cover, too
    QString department = "BMBM"; // whose it is: a transfer is that of the one who gives
    QString partner = "DWMC";    // with whom
};

// In the order in which lists show them.
const QList<DocumentKind>& documentKinds();
QList<DocumentKind> documentKindsWith(DocumentKind::Trait trait);
// Both fail for a kind that isn't one.
const DocumentKind& documentKind(const QString& code);
const DocumentKind& documentKindIn(const QString& header);
