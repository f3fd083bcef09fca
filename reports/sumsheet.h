#pragma once
#include "reportframe/reportform.h"

// emptyRows() with some fields of another type than their names suggest.
Dataset typedRows(const QList<GridColumn>& columns, const QHash<QString, FieldType>& types);

// One query of a report, whose sums are added to its fields or taken off them.
struct SumPass {
    QString tables;
    Condition where;
    QList<std::pair<QString, QString>> sums; // field, what is summed
    int sign = 1;
};

// Rows that several passes fill: one for each value of a key.
class SumSheet {
public:
    SumSheet(Dataset& rows, const QString& keyField) : rows_(rows), keyField_(keyField) {}

    void add(const QString& key, const SumPass& pass);
    // A row for each drug, with its descriptions. The condition is one on the drug's record Y.
    void addByDrug(const SumPass& pass, const Condition& drugs);

private:
    void take(const Dataset& found, const SumPass& pass, const QStringList& descriptions);

    Dataset& rows_;
    const QString keyField_;
    QHash<QString, Row> byKey_;
};

QString linesOf(const QString& kind); // headers Z with their lines M
// The audited headers Z of the period and the department.
Condition auditedIn(const ReportRequest& asked);
// The columns that describe a drug, and then these.
QList<GridColumn> drugsWith(const QList<GridColumn>& amounts);
