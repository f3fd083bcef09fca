// The drugs in stock that sold no more than a quantity. Returns don't count, nor do stock rows below zero.
#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// Turns the relation and the limit into a condition on the summed sales X. A drug without sales
// has null there, as X is joined from the left. "=" reads that null as 0, so it matches a limit of
// 0 but not of 5; the other relations let it through at whatever limit. Rounding to 4 places keeps
// a sum such as 0.1 + 0.2 equal to 0.3. A relation that is neither "=" nor "<" works as "<=".
Condition soldLittle(const ReportRequest& asked) {
    const QString relation = asked.value("Relation");
    const QVariantList limit = {asked.value("XL").toDouble()};
    if (relation == "=")
        return {"round(coalesce(X.XS_SL, 0), 4) = ?", limit};
    return {QString("(X.XS_SL is null or round(X.XS_SL, 4) %1 ?)").arg(relation == "<" ? "<" : "<="), limit};
}

QList<GridColumn> columns() {
    return drugsWith({quantityColumn("XS_SL", "销售数量"), quantityColumn("KC_SL", "库存数量"),
                      atCost(amountColumn("KC_JE", "库存金额"))});
}

Dataset slowDrugs(const ReportRequest& asked) {
    requireOrder(asked.period); // or all would be slow
    // Rows below zero are left out before the sum: with 10 in one row and -3 in another, the drug
    // counts as 10, not 7.
    Condition held{"KCSL > 0", {}};
    held += inStockOfDepartments(asked, "BMBM");
    const Condition sold = auditedIn(asked);
    Condition where = soldLittle(asked);
    where += drugsAsked(asked);
    const QString stock = "select YPBM, sum(KCSL) as KC_SL, sum(KCJE) as KC_JE from KC_KCDTB where " +
                          held.sql + " group by YPBM";
    const QString sales = "select M.YPBM, sum(M.SL) as XS_SL from " + linesOf("XSD") + " where " + sold.sql +
                          " group by M.YPBM";
    // Stock is joined inside and sales from the left: a drug without stock drops out, one without
    // sales stays. The values follow the order of the marks in the joined text: stock, sales, then
    // the outer condition.
    const Dataset found = FormDM->MainConnection->selectMany(
        "select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, X.XS_SL, K.KC_SL, K.KC_JE "
        "from BM_YP Y join (" +
            stock + ") K on K.YPBM = Y.BM left join (" + sales + ") X on X.YPBM = Y.BM where " + where.sql +
            " order by Y.LB, Y.BM",
        held.values + sold.values + where.values);
    Dataset rows = emptyRows(columns());
    for (int i = 0; i < found.count(); ++i)
        rows.append().copyFrom(found.at(i));
    return rows;
}

} // namespace

ReportDefinition slowMovers() {
    ReportFilter supplier = supplierFilter();
    supplier.box.span = 2;
    // With the presets "<=" and 0, the report starts with the drugs in stock that had no sales in
    // the period.
    ReportFilter relation = radioFilter("Relation", "销量：", choicesOf(QStringList{"=", "<", "<="}));
    relation.preset = "<=";
    const ReportFilter limit{.box = {.field = "XL", .caption = "数量：", .name = "Edit_XL"},
                             .preset = "0",
                             .type = FieldType::Decimal};
    return {.name = "TFormXS105",
            .caption = "滞销药品明细表",
            .period = "近一个月", // on a single day nearly everything is slow
            .filters = {{departmentFilter(), drugCategoryFilter()}, {supplier, relation, limit}},
            .columns = columns(),
            .rows = slowDrugs,
            .sortable = true,
            .hint = picturesHint,
            .activated = showsDrugPictures,
            .landscape = true,
            .titleAlign = titleCentred};
}
