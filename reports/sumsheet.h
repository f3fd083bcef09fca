#pragma once
#include "core/rules/names.h"
#include "reportframe/reportform.h"

using Sums = QList<std::pair<QString, QString>>; // field, what is summed

// Spreads a sum over a column for each code: the field's name followed by the code. One that the rows lack is
// added, under the code's name.
struct SumSpread {
    QString field, code, name;
};

// One query of a report, whose sums are added to its fields or taken off them.
struct SumPass {
    QString tables;
    Condition where;
    Sums sums;
    int sign = 1;
    Sums takenOff = {}; // these have the other sign
    QString having = {};
    bool addsRows = true; // else it only completes those of earlier passes
    std::optional<SumSpread> spread = {};
};

// What tells the rows apart: the code with the name, for many are sold to under the code of passers-by.
// Without a column for it, the code is the name.
struct SumKey {
    QString field, column;
    QString nameField = {}, nameColumn = {};
    QString records = {}; // the table of those that documents name so
};
// Of the lines M. Its rows get the drugs' descriptions.
inline const SumKey byDrug{"YPBM", "M.YPBM"};

// Rows that several passes fill: one for each value of a key.
class SumSheet {
public:
    explicit SumSheet(Dataset& rows, const SumKey& key = byDrug)
        : rows_(rows), key_(key), names_(key.records) {}

    // The condition is one on the record Y of a drug, for rows by drug.
    void add(const SumPass& pass, const Condition& drugs = {});
    const QStringList& summedFields() const { return summed_; }

private:
    Row rowFor(const SumPass& pass, const RowView& found);
    QString fieldFor(const QString& field, const SumPass& pass, const RowView& found);

    Dataset& rows_;
    const SumKey key_;
    const PresentNames names_;
    QHash<QString, Row> byKey_;
    QStringList summed_;
};

// Of each row and of the total, where the whole is above 0.
struct Ratio {
    QString field, part, whole;
    int times = 100;
    bool showsZero = true;
};

// A report that sums documents: its passes, a total row, ratios. The rows are in the order of their key.
struct DocumentSums {
    SumKey key = byDrug;
    QList<SumPass> passes;
    Condition drugs = {};
    QString totalField = "YPMC", totalName = "合  计";
    QStringList withoutTotal = {}; // summed fields that keep their zeros and are empty in the total row
    QList<Ratio> ratios = {};
};
Dataset sumDocuments(Dataset rows, const DocumentSums& is);

QString whereOf(const Condition& condition); // " where …"; nothing for an empty one
QString linesOf(const QString& kind);        // headers Z with their lines M
inline const QString withDrugs = " join BM_YP Y on Y.BM = M.YPBM";
inline const QString dayOfDocument = "substr(cast(Z.RQ as text), 1, 10)";
inline const QString monthOfDocument = "substr(cast(Z.RQ as text), 1, 7)";
// Those of headers Z.
inline const SumKey byDay{"BM", dayOfDocument, "MC"}, byMonth{"BM", monthOfDocument, "MC"},
    byDepartment{"BM", "Z.BMBM", "MC", "Z.BMMC", "BM_BM"},
    byPartner{"BM", "Z.DWBM", "MC", "Z.DWMC", "BM_WLDW"},
    byHandler{"BM", "Z.JBRBM", "MC", "Z.JBRMC", "BM_YG"}, byMaker{"BM", "Z.ZDR", "MC", {}, "BM_YG"},
    byAuditor{"BM", "Z.SHR", "MC", {}, "BM_YG"};
// The audited headers Z of the period and the department.
Condition auditedIn(const ReportRequest& asked);
// The drugs Y that the user may see, of the category and the supplier that he asks for.
Condition drugsAsked(const ReportRequest& asked);

// The columns that describe a drug, and then these.
QList<GridColumn> drugsWith(const QList<GridColumn>& amounts);
GridColumn quantityColumn(const QString& field, const QString& caption);
GridColumn amountColumn(const QString& field, const QString& caption);
GridColumn rateColumn(const QString& field, const QString& caption);
GridColumn rankColumn();
GridColumn atCost(GridColumn column); // what the report makes of costs
inline const QString picturesHint = "双击－显示药品图例(片)";
