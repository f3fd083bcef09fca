/*
 * Sums the lines of issues and, where a report has them, of returns into one set of rows, either
 * by a grouping the user picks or by drug. A run turns the request into a key and a condition,
 * lets the database sum one kind of document at a time, and merges the results in memory by code.
 * Issues go first, because returns look for the rows that issues have made. An empty list of
 * groupings in DocumentSums switches the key, the query, the columns and the filters to the form
 * by drug.
 */
#include "reports/documentsums.h"

#include "core/rules/context.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/places.h"

namespace {

// The code is the SQL expression that identifies a group and the label the one for its name.
// Without a label the code itself is shown. A join starts with a space, since totals() appends it
// directly to the tables.
struct Grouping {
    QString name, code, label = {};
    QString join = {};
};
// The "Y." in this text is also what makes totals() join BM_YP ahead of it.
const QString categories = " join BM_YPLB L on L.BM = Y.LB";
// The aliases are those that totals() sets up. 单位类别 reads W.LB, so it can be offered only by a
// report with ofPartners, which brings in W. The dates are cut from text: "2024-03-05 14:20" gives
// 2024-03-05 with ten characters and 2024-03 with seven.
const QList<Grouping> groupings = {
    {"部门", "Z.BMBM", "Z.BMMC"},
    {"仓库", "M.CKBM", "M.CKMC"},
    {"日期", "substr(cast(Z.RQ as text), 1, 10)"},
    {"年月", "substr(cast(Z.RQ as text), 1, 7)"},
    {"供货商", "Z.DWBM", "Z.DWMC"},
    {"客户", "Z.DWBM", "Z.DWMC"},
    {"经办人", "Z.JBRBM", "Z.JBRMC"},
    {"类别", "L.BM", "L.MC", categories},
    {"药品类别", "L.BM", "L.MC", categories},
    {"单位类别", "D.BM", "D.MC", " join BM_DWLB D on D.BM = W.LB"},
};

// Serves both as the preset of the choice and as the first caption of BM, so that the two agree
// before the user changes anything.
const QString usualGrouping = "日期";

// The reference points into the constant list above, so callers may keep it. A request without a
// known grouping ends in the message.
const Grouping& groupingOf(const ReportRequest& asked) {
    for (const Grouping& grouping : groupings)
        if (grouping.name == asked.value("Grouping"))
            return grouping;
    throw Failure("请选择汇总方式！");
}

// What tells the rows apart: the columns that the lines are grouped by, and the fields of the report that
// follow from them.
struct Key {
    // Columns pair with fields by position, but may be fewer: by drug there are six fields and one
    // column, and the other five come from the outer query in totals().
    QStringList fields, columns;
    QString join = {};
};

Key keyOf(const DocumentSums& is, const ReportRequest& asked) {
    if (is.groupings.isEmpty())
        return {{"YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"}, {"Y.BM"}};
    const Grouping& grouping = groupingOf(asked);
    // The query groups by the storehouse without its department, so storehouses of the same code
    // and name in two departments would share a row.
    if (grouping.name == "仓库" && !asked.isLimited("BMBM"))
        throw Failure("请选择[部门]！");
    if (grouping.label.isEmpty())
        return {{"BM"}, {grouping.code}};
    return {{"BM", "MC"}, {grouping.code, grouping.label}, grouping.join};
}

// Whatever part refers to the drug carries "Y." in its text, which totals() searches for when it
// decides whether to join the drugs.
Condition conditionOf(const DocumentSums& is, const ReportRequest& asked) {
    Condition where{"Z.SH = 'T'", {}};
    where += periodCondition("Z.RQ", asked.period);
    where += asked.conditions;
    where += inDepartments(asked, "Z.BMBM");
    where += withAllBelow(asked, "LB", "Y.LB");
    where += sameAs(asked, "YXFL", "Y.YXFL");
    // Applies where the rows are drugs. A sum by a grouping takes in the drugs that this would
    // leave out.
    if (is.groupings.isEmpty())
        where += visibleDrugs("Y.BJ");
    return where;
}

// The documents are given as the prefix of their two tables: "XSD" reads XSD_ZB as Z and XSD_MX as
// M.
Dataset totals(const DocumentSums& is, const QString& documents, const ReportRequest& asked) {
    const Key key = keyOf(is, asked);
    QStringList columns, places;
    for (qsizetype i = 0; i < key.columns.size(); ++i) {
        columns << key.columns[i] + " as " + key.fields[i];
        // The grouping refers to the selected columns by position, "group by 1, 2", so the key has
        // to stay in front of the sums.
        places << QString::number(i + 1);
    }
    QStringList summed;
    for (const SumColumn& column : is.columns)
        summed += column.of;
    // Several report columns can draw on the same field of the lines. It is selected once, and
    // add() reads it by name as often as needed.
    summed.removeDuplicates();
    for (const QString& column : std::as_const(summed))
        columns << QString("sum(M.%1) as %1").arg(column);

    const Condition where = conditionOf(is, asked);
    QString tables = QString("%1_ZB Z join %1_MX M on M.ID = Z.ID").arg(documents);
    if (is.ofPartners)
        tables += " join BM_WLDW W on W.BM = Z.DWBM";
    // A drug that was sold is never deleted: without a question about it, a million look-ups are saved.
    if ((columns.join(' ') + key.join + where.sql).contains("Y."))
        tables += " join BM_YP Y on Y.BM = M.YPBM";
    // One call of arg fills in the five pieces together, so a percent sign with a digit inside one
    // of them is not mistaken for a place to fill.
    QString sql = QString("select %1 from %2%3 where %4 group by %5")
                      .arg(columns.join(", "), tables, key.join, where.sql, places.join(", "));
    if (is.groupings.isEmpty()) // a million lines are sorted twice as fast by the code alone
        sql = "select S.*, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW from (" + sql +
              ") S join BM_YP Y on Y.BM = S.YPBM";
    return FormDM->MainConnection->selectMany(sql, where.values, documents + "_MX");
}

// A code can have had several names. Each has a row of its own, and returns go to the first one.
class Rows {
public:
    // Keeps a reference to the dataset, which therefore has to outlive this object.
    Rows(Dataset& rows, const QStringList& key) : rows_(rows), key_(key) {}

    Row append(const RowView& found) {
        const Row row = rows_.append();
        row.copyFrom(found, key_);
        // A key of one field is a grouping without a label. MC is then not part of the query and
        // is filled from the code.
        if (key_.size() == 1) // days are called what they are
            row.set("MC", found.text(key_.first()));
        if (const QString code = codeOf(found); !byCode_.contains(code))
            byCode_.insert(code, row);
        return row;
    }
    // An unknown code gives an empty Row, which tests as false. Callers rely on that.
    Row at(const RowView& found) const { return byCode_.value(codeOf(found)); }

private:
    // The first field of the key is the code, YPBM or BM. Upper case lets a01 and A01 meet in one
    // entry.
    QString codeOf(const RowView& found) const { return found.text(key_.first()).toUpper(); }

    Dataset& rows_;
    const QStringList key_;
    QHash<QString, Row> byCode_;
};

void add(const Row& row, const RowView& found, const QList<SumColumn>& columns, SumColumn::Source source) {
    for (const SumColumn& column : columns) {
        if (column.source != source && column.source != SumColumn::Net)
            continue;
        // A net column takes both sources, returns with a minus: 10 issued and 3 returned leave 7.
        // Other columns skip the source that is not theirs.
        const int sign = column.source == SumColumn::Net && source == SumColumn::Returns ? -1 : 1;
        for (const QString& of : column.of)
            row.set(column.field, row.number(column.field) + sign * found.number(of));
    }
}

void addDocuments(Rows& rows, const DocumentSums& is, const ReportRequest& asked, SumColumn::Source source) {
    const bool areReturns = source == SumColumn::Returns;
    const Dataset found = totals(is, areReturns ? is.returns : is.issues, asked);
    for (int i = 0; i < found.count(); ++i) {
        // Issues append a row for whatever was found. A return without a matching issue gets a row
        // too, and a second name of its code then joins that row, as the look-up precedes each
        // append.
        const Row known = areReturns ? rows.at(found.at(i)) : Row();
        add(known ? known : rows.append(found.at(i)), found.at(i), is.columns, source);
    }
}

// Fits reports by drug, as the query yields no code but YPBM. Drugs in stock that have no row yet
// are passed over.
void addStock(const Rows& rows, const ReportRequest& asked) {
    ReportRequest owner = asked;
    // Stock is looked up under the department that owns it, which can differ from the one asked
    // for.
    if (asked.isLimited("BMBM"))
        owner.values["BMBM"] = OwningDeptCode(asked.value("BMBM"));
    const Condition where = inDepartments(owner, "BMBM", Departments::Alone);
    const Dataset stock = FormDM->MainConnection->select(
        "select YPBM, sum(KYSL) as KYSL from KC_KCDTB" + (where.sql.isEmpty() ? "" : " where " + where.sql) +
            " group by YPBM having round(sum(KYSL), 4) <> 0",
        where.values, "KC_KCDTB");
    for (int i = 0; i < stock.count(); ++i)
        if (const Row row = rows.at(stock.at(i)))
            row.set("KCSL", stock.at(i).number("KYSL"));
}

// Also defines the fields of the result, so a field that is set on a row has to be listed here,
// even if it is hidden like MC.
QList<GridColumn> gridColumns(const DocumentSums& is) {
    QList<GridColumn> columns;
    if (is.groupings.isEmpty())
        columns = {{.field = "YPBM", .width = 90},
                   {.field = "YPMC", .width = 170},
                   {.field = "YPGG"},
                   {.field = "JXMC"},
                   {.field = "SCCJ"},
                   {.field = "JLDW"}};
    else
        columns = {{.field = "BM", .caption = usualGrouping, .width = 110},
                   {.field = "MC", .width = 170, .visible = false}};
    for (const SumColumn& column : is.columns)
        columns << GridColumn{.field = column.field, .caption = column.caption, .width = 90};
    if (is.hasMargin)
        columns << GridColumn{.field = "XSMLL", .caption = "实际销售|毛利率(%)", .width = 80, .decimals = 2};
    if (is.hasStock)
        columns << GridColumn{.field = "KCSL", .caption = "库存数量", .width = 80};
    if (is.hasMargin)
        columns << GridColumn{.field = "IsMC", .caption = "名次", .width = 50};
    return columns;
}

// The titles say what the rows are grouped by.
void showGrouping(DataGrid& grid, const ReportRequest& asked) {
    const Grouping& grouping = groupingOf(asked);
    // For 部门 the titles become 部门编码 and 部门名称. For 日期 the one title is 日期 and MC is hidden.
    const bool named = !grouping.label.isEmpty();
    grid.changeColumn("BM",
                      [&](GridColumn& column) { column.caption = grouping.name + (named ? "编码" : ""); });
    grid.changeColumn("MC", [&](GridColumn& column) {
        column.caption = grouping.name + "名称";
        column.visible = named;
    });
}

} // namespace

Dataset sumDocuments(const DocumentSums& is, const ReportRequest& asked) {
    const QStringList key = keyOf(is, asked).fields;
    Dataset result = emptyRows(gridColumns(is));
    Rows rows(result, key);
    addDocuments(rows, is, asked, SumColumn::Issues);
    if (!is.returns.isEmpty())
        addDocuments(rows, is, asked, SumColumn::Returns);
    if (is.hasStock)
        addStock(rows, asked);

    QStringList sums;
    for (const SumColumn& column : is.columns)
        sums << column.field;
    if (is.groupings.isEmpty())
        addTotal(result, sums, "YPMC", "合  计");
    else
        addTotal(result, sums, key.last(), "合计");
    // Runs after the total is added, so that it gets its margin from the summed amounts: profits
    // of 30 on 100 and 10 on 300 make 40 on 400, 10 percent, not the mean of the two rates. Needs
    // XSML and SXJE among the columns.
    for (int i = 0; i < result.count() && is.hasMargin; ++i)
        if (const Row row = result.at(i); row.number("SXJE") > 0)
            row.set("XSMLL", percentage(row.number("XSML"), row.number("SXJE")));
    result.sort(key.first());
    return result;
}

// The report description is captured by value, because the definition is used long after the
// argument may be gone.
ReportDefinition documentReport(const DocumentSums& is) {
    ReportDefinition report{
        .period = "今天",
        .columns = gridColumns(is),
        .rows = [is](const ReportRequest& asked) { return sumDocuments(is, asked); },
    };
    if (is.groupings.isEmpty()) {
        report.filters = {{departmentFilter(), drugCategoryFilter()}};
        report.frozenColumns = 2;
        report.hint = "双击－显示药品图例(片)";
        report.activated = showsDrugPictures;
        return report;
    }
    ReportFilter grouping = choiceFilter("Grouping", "汇总方式：", choicesOf(is.groupings));
    grouping.box.name = "ComboBox1";
    grouping.preset = usualGrouping;
    report.filters = {{departmentFilter(), grouping}};
    // Rows summed by the former grouping would stand under wrong titles, so they are cleared
    // before the titles change.
    report.changed = [](ReportForm& form, const QString& field) {
        if (field != "Grouping")
            return;
        form.clear();
        showGrouping(*form.grid(), form.request());
        if (form.request().value(field) == "年月")
            form.period()->choose("上旬");
    };
    report.changingTitles = {{"BM", "编码标题"}, {"MC", "名称标题"}};
    // Takes the grouping of the last run, not the one now chosen, so that it fits the rows shown.
    report.variables = [](const ReportForm& form) {
        return QVariantMap{{"名称", form.asked().value("Grouping")}};
    };
    return report;
}
