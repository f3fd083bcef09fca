#pragma once
#include "reportframe/reportform.h"

// One amount of a report over documents and their returns.
struct SumColumn {
    enum Source { Issues, Returns, Net };

    QString field, caption;
    Source source = Issues;
    QStringList of = {}; // the columns of the document lines that it sums up
};

// What the audited documents of a period come to, for each group or for each drug.
struct IssuesAndReturns {
    QString issues, returns = {}; // "XSD", "XTD"
    bool ofPartners = false;      // only documents of partners that are on file
    QStringList groupings = {};   // to choose from; without any there is a row for each drug
    QList<SumColumn> columns;
    bool hasMargin = false; // XSMLL, the share of XSML in SXJE; and rows can be ranked
    bool hasStock = false;  // KCSL, what the department has of the drug now
};

// The columns, filters and rows that follow from it. What the window is called, and the rest, is left to say.
ReportDefinition documentReport(const IssuesAndReturns& is);
