// What was borrowed from other pharmacies or lent to them, and how much of it hasn't come back.
#include "core/rules/context.h"
#include "reports/movements.h"
#include "reports/sumsheet.h"

namespace {

// The number makes up both the window's name and the condition list: 101 gives TFormKc101 and
// KC_101.
struct Loans {
    QString number, caption;
    QString loans, settlements; // the documents whose kinds 0 and 1 these are
    QString takenOver;          // the loans of the opening stock
    // loanRows reaches these by position, 0 to 4, so their order is fixed: another order would put
    // sums under the wrong captions without any error.
    QList<Choice> amounts;      // loans and settlements of the period, both up to its end, and the rest
};

// Three queries, for loans, settlements and opening stock, are merged into one row for each drug.
Dataset loanRows(const Loans& is, const QList<GridColumn>& columns, const ReportRequest& asked) {
    // The day after the period is the open end, so documents with a time on the last day still
    // count. There is no beginning here, because the cumulative amounts reach back to the first
    // document.
    Condition where{"Z.SH = 'T' and Z.RQ < ?", {asked.period.to.addDays(1)}};
    where += inDepartments(asked, "Z.BMBM");
    where += withAllBelow(asked, "LB", "Y.LB");
    where += visibleDrugs("Y.BJ");
    where += asked.conditions;
    const Condition period = periodCondition("Z.RQ", asked.period);

    // Finds the row that an earlier query made for the same drug, so that loans and settlements
    // meet in it.
    QHash<QString, Row> rowOf;
    Dataset rows = emptyRows(columns);
    // A negative ofPeriod means that there is no column for the period's share.
    const auto add = [&](const QString& kind, const QString& quantity, const QString& limit, int ofPeriod,
                         int cumulative) {
        // One query yields both the sum up to the period's end and, through the case, the part
        // within the period. The case comes before the where in the text, so the period's values
        // must be bound first.
        const Dataset found = FormDM->MainConnection->select(
            QString("select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, sum(M.%1) as "
                    "SL, sum(case when %2 then M.%1 else 0 end) as ZSL "
                    "from %3_ZB Z join %3_MX M on M.ID = Z.ID join BM_YP Y on Y.BM = M.YPBM where %4 and ")
                    .arg(quantity, period.sql, kind, limit) +
                where.sql + " group by Y.BM, Y.MC, Y.GG, Y.JXMC, Y.SCCJ, Y.JLDW",
            period.values + where.values);
        for (int i = 0; i < found.count(); ++i) {
            const RowView drug = found.at(i);
            Row& row = rowOf[drug.text("YPBM")];
            // A new entry in the hash is an empty Row. The first query that meets the drug appends
            // a real one and copies its description.
            if (!row) {
                row = rows.append();
                row.copyFrom(drug);
            }
            const auto raise = [&](int column, double by) {
                row.set(is.amounts[column].value, row.number(is.amounts[column].value) + by);
            };
            if (ofPeriod >= 0)
                raise(ofPeriod, drug.number("ZSL"));
            raise(cumulative, drug.number("SL"));
            // The rest rises with loans and falls with settlements: 10 borrowed and 4 given back
            // leave 6.
            raise(4, kind == is.settlements ? -drug.number("SL") : drug.number("SL"));
        }
    };
    add(is.loans, "SL", "Z.LX = '0'", 0, 2);
    add(is.settlements, "SL", "Z.LX = '1'", 1, 3);
    // The opening stock counts only in the cumulative amount and the rest, even when its document
    // falls within the period. Its quantity is in a column of its own, and lines with zero there
    // are left out.
    add("QCKCD", is.takenOver, "M." + is.takenOver + " <> 0", -1, 2);

    QStringList sums;
    for (const Choice& amount : is.amounts)
        sums << amount.value;
    addTotal(rows, sums, "YPMC", "合  计");
    rows.sort("YPBM");
    return rows;
}

// The same columns serve the grid and the empty rows, so the amounts find their fields.
ReportDefinition loans(const Loans& is) {
    QList<GridColumn> columns = drugColumns();
    for (const Choice& amount : is.amounts)
        columns << quantityColumn(amount.value, amount.text);
    return {.name = "TFormKc" + is.number,
            .caption = is.caption,
            .conditionList = "KC_" + is.number,
            .period = "今天",
            .filters = {{departmentFilter(), drugCategoryFilter()}},
            .columns = columns,
            .rows = [is, columns](const ReportRequest& asked) { return loanRows(is, columns, asked); },
            .hint = picturesHint,
            .activated = showsDrugPictures};
}

} // namespace

ReportDefinition borrowedDrugs() {
    return loans({"101",
                  "借入药品明细表",
                  "ORD",
                  "OCD",
                  "JRSL",
                  {{"BQJR", "本期借入"},
                   {"BQGH", "本期归还"},
                   {"LJJR", "累计借入"},
                   {"LJGH", "累计归还"},
                   {"LJWH", "尚未归还"}}});
}

// Reads the same two tables as borrowedDrugs with their parts exchanged: here OCD holds the loans
// and ORD the settlements.
ReportDefinition lentDrugs() {
    return loans({"102",
                  "借出药品明细表",
                  "OCD",
                  "ORD",
                  "JCSL",
                  {{"BQJC", "本期借出"},
                   {"BQSH", "本期收回"},
                   {"LJJC", "累计借出"},
                   {"LJSH", "累计收回"},
                   {"LJWS", "尚未收回"}}});
}
