/*
 * Runs the grouped queries of a summing report and merges their results into one Dataset with a
 * row for each key. sumDocuments() is the way through: it gives each SumPass to a SumSheet, adds
 * the total row, then works out ratios and sorts. Within a pass, sumsOf() fetches the sums,
 * rowFor() finds or creates the row and fieldFor() the field that a sum goes into. Passes build on
 * each other, so one that only completes rows has to follow those that add them. The remaining
 * functions supply conditions and columns that reports share.
 */
#include "reports/sumsheet.h"

#include "core/rules/context.h"
#include "documents/lockedrows.h"

namespace {

// These names must match the aliases that sumsOf() selects from BM_YP, since rowFor() copies them
// by name.
const QStringList descriptions = {"YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"};

// Only the field is compared, so a key with another column but the field YPBM counts as well; its
// column must then yield drug codes, for it is joined to BM_YP.
bool isByDrug(const SumKey& key) {
    return key.field == byDrug.field;
}

// Each once, however many fields it goes into.
QStringList summedIn(const SumPass& pass) {
    // The order matters beyond this function: sumsOf() names a sum by its position here, and add()
    // looks it up by the same position. With M.SL and M.JE, they are SUM0 and SUM1.
    QStringList summed;
    for (const auto& sum : pass.sums + pass.takenOff)
        summed << sum.second;
    summed.removeDuplicates();
    return summed;
}

QString sumName(qsizetype place) {
    return "SUM" + QString::number(place);
}

// Groups are given as positions in the select list. With a name and a spread they are 1, 2 and 3;
// SPREADNAME comes fourth and stays out of the grouping, so it doesn't split a code into several
// rows.
Dataset sumsOf(const SumKey& key, const SumPass& pass, const Condition& drugs) {
    QStringList columns = {key.column + " as SUMKEY"}, groups = {"1"};
    const auto groupBy = [&](const QString& column) {
        columns << column;
        groups << QString::number(columns.size());
    };
    if (!key.nameColumn.isEmpty())
        groupBy(key.nameColumn + " as SUMNAME");
    if (pass.spread) {
        groupBy(pass.spread->code + " as SPREADKEY");
        columns << pass.spread->name + " as SPREADNAME";
    }
    const QStringList summed = summedIn(pass);
    for (qsizetype i = 0; i < summed.size(); ++i)
        columns << QString("sum(%1) as %2").arg(summed[i], sumName(i));
    const QString sql = "select " + columns.join(", ") + " from " + pass.tables + whereOf(pass.where) +
                        " group by " + groups.join(", ") +
                        (pass.having.isEmpty() ? "" : " having " + pass.having);
    // The condition on drugs isn't applied on this way out. For a completing pass that does no
    // harm, since rowFor() drops sums whose drug has no row.
    if (!isByDrug(key) || !pass.addsRows) // rows that are there have their descriptions
        return FormDM->MainConnection->selectMany(sql, pass.where.values);
    // Joined to the sums, not to each line, the drugs' records cost a third of the time.
    return FormDM->MainConnection->selectMany(
        "select S.*, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW from (" + sql +
            ") S join BM_YP Y on Y.BM = S.SUMKEY" + whereOf(drugs),
        pass.where.values + drugs.values);
}

// Where the whole isn't above 0 the field stays unset, which also avoids a division by zero. A
// part of 30 in a whole of 120 gives 25 with times at 100. The test for zero comes after rounding,
// so a tiny rate can be left out too.
void setRatio(const Row& row, const Ratio& ratio) {
    if (row.number(ratio.whole) <= 0)
        return;
    const double value = roundedRate(row.number(ratio.part) / row.number(ratio.whole) * ratio.times);
    if (value != 0 || ratio.showsZero)
        row.set(ratio.field, value);
}

} // namespace

// Sums are added to what the field already holds, across passes and across results that share a
// row. With a sign of -1, a sum of 40 lowers its field by 40, while 25 in takenOff raises its
// field by 25.
void SumSheet::add(const SumPass& pass, const Condition& drugs) {
    const QStringList summed = summedIn(pass);
    const Dataset found = sumsOf(key_, pass, drugs);
    for (int i = 0; i < found.count(); ++i) {
        const Row row = rowFor(pass, found.at(i));
        const auto take = [&](const Sums& sums, int sign) {
            for (const auto& [name, of] : sums) {
                const QString field = fieldFor(name, pass, found.at(i));
                row.set(field, row.number(field) + sign * found.at(i).number(sumName(summed.indexOf(of))));
            }
        };
        if (row) {
            take(pass.sums, pass.sign);
            take(pass.takenOff, -pass.sign);
        }
    }
}

// Answers an empty Row when the pass may not add one and the key is new; add() then skips the
// result. Only rows made here are known to byKey_, so any that the Dataset held beforehand are not
// found.
Row SumSheet::rowFor(const SumPass& pass, const RowView& found) {
    QString code = found.text("SUMKEY"), name;
    if (key_.nameColumn.isEmpty())
        name = code = names_.of(code);
    else
        name = names_.of(found.text("SUMNAME"), code);
    const QString key = keyText({code, name});
    if (byKey_.contains(key) || !pass.addsRows)
        return byKey_.value(key);
    const Row row = rows_.append();
    row.set(key_.field, code);
    if (!key_.nameField.isEmpty())
        row.set(key_.nameField, name);
    // Descriptions are present in found because a pass that gets this far adds rows, and sumsOf()
    // joins the drugs' records for just those.
    if (isByDrug(key_))
        row.copyFrom(found, descriptions);
    byKey_.insert(key, row);
    return row;
}

// A spread field "SL" with the SPREADKEY "01" becomes "SL01", and its column is created when first
// needed, captioned with the code if the name is empty. Other fields keep their names.
QString SumSheet::fieldFor(const QString& name, const SumPass& pass, const RowView& found) {
    const bool isSpread = pass.spread && name == pass.spread->field;
    const QString field = isSpread ? name + found.text("SPREADKEY") : name;
    if (isSpread && !rows_.has(field)) {
        Column column{.name = field, .type = FieldType::Decimal};
        column.caption = found.text(found.isEmpty("SPREADNAME") ? "SPREADKEY" : "SPREADNAME");
        rows_.addColumn(column);
    }
    if (!summed_.contains(field))
        summed_ << field;
    return field;
}

Dataset sumDocuments(Dataset rows, const DocumentSums& is) {
    SumSheet sheet(rows, is.key);
    for (const SumPass& pass : is.passes)
        sheet.add(pass, is.drugs);
    QStringList totalled = sheet.summedFields();
    totalled.removeIf([&](const QString& field) { return is.withoutTotal.contains(field); });
    // Ratios come after the total row so that it gets one from its own sums: 10 of 100 and 30 of
    // 100 make 20 in total, not 40.
    addTotal(rows, totalled, is.totalField, is.totalName);
    for (int i = 0; i < rows.count(); ++i)
        for (const Ratio& ratio : is.ratios)
            setRatio(rows.at(i), ratio);
    rows.sort(is.key.field);
    return rows;
}

QString whereOf(const Condition& condition) {
    return condition.sql.isEmpty() ? QString() : " where " + condition.sql;
}

QString linesOf(const QString& kind) {
    return QString("%1_ZB Z join %1_MX M on M.ID = Z.ID").arg(kind);
}

Condition auditedIn(const ReportRequest& asked) {
    Condition where{"Z.SH = 'T'", {}};
    where += periodCondition("Z.RQ", asked.period);
    where += inDepartments(asked, "Z.BMBM");
    return where;
}

// All tests are on Y, so a query that uses them must have BM_YP under that alias, as sumsOf() and
// withDrugs provide.
Condition drugsAsked(const ReportRequest& asked) {
    Condition drugs = visibleDrugs("Y.BJ");
    drugs += withAllBelow(asked, "LB", "Y.LB");
    drugs += sameAs(asked, "YXFL", "Y.YXFL");
    drugs += sameAs(asked, "GHSBM", "Y.GHSBM");
    return drugs;
}

QList<GridColumn> drugsWith(const QList<GridColumn>& amounts) {
    return QList<GridColumn>{{.field = "YPBM", .width = 90},
                             {.field = "YPMC", .width = 170},
                             {.field = "YPGG"},
                             {.field = "JXMC"},
                             {.field = "SCCJ"},
                             {.field = "JLDW"}} +
           amounts;
}

// The decimals are read from the settings at the moment of the call and stay fixed in the column
// afterwards.
GridColumn quantityColumn(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .width = 80, .decimals = FormDM->QtyDecimals};
}

GridColumn amountColumn(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .width = 95, .decimals = 2};
}

GridColumn rateColumn(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .decimals = 2};
}

GridColumn rankColumn() {
    return {.field = "IsMC", .caption = "名次", .width = 50};
}

// Works on a copy, so it can wrap another helper, as in atCost(amountColumn(...)); a right that
// the column already had is replaced.
GridColumn atCost(GridColumn column) {
    column.right = "SEE_CB";
    return column;
}
