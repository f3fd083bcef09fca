// What was sold on prescriptions, by drug. Returns aren't taken off.
#include "core/rules/context.h"
#include "core/rules/names.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

// The leading empty name lets the user set the box back to no choice. Only where.values are bound;
// table, order and where.sql go into the statement as they are, so they must come from code and
// never from typed text.
QList<Choice> namesIn(const QString& table, const Condition& where, const QString& order) {
    const Dataset found = FormDM->MainConnection->select(
        "select MC from " + table + " where " + where.sql + " order by " + order, where.values);
    QStringList names = {""};
    for (int i = 0; i < found.count(); ++i)
        names << found.at(i).text("MC");
    return choicesOf(names);
}

QList<Choice> terms(const QString& kind) {
    return namesIn("BM_CF", {"BM = ?", {kind}}, "XH");
}

// Also those who have left: their prescriptions are still there.
void offerStaff(ReportForm& form) {
    for (const auto& [field, post] : {std::pair("CFYS", "处方开据岗"), {"TPRY", "处方调配岗"}}) {
        Condition where = anyContains({"GW"}, post);
        where += sameAs(form.request(), "BMBM", "BMBM");
        // The list depends on the department now chosen, so it must be offered again whenever BMBM
        // changes; the definition below does so from changed as well as at opening.
        form.offer(field, namesIn("BM_YG", where, "BMBM, BM"));
    }
}

// A prescription names its people as they were called then. Doctors of other houses are no employees.
Condition signedBy(const ReportRequest& asked, const QString& field) {
    // Among namesakes the one with the highest QY_FLAG is taken. Without a name asked for, no
    // query is run and the code stays empty.
    const QString employee =
        asked.isLimited(field)
            ? FormDM->MainConnection
                  ->value("select BM from BM_YG where MC = ? order by QY_FLAG desc limit 1",
                          {asked.value(field)})
                  .toString()
            : QString();
    // With no employee of that name, the name on the prescription itself is compared, which is how
    // outside doctors are found. Otherwise the match goes by the employee's code, so names borne
    // earlier count as well.
    return employee.isEmpty() ? sameAs(asked, field, "C." + field) : isNameOf("C." + field, employee);
}

DocumentSums prescribed(const ReportRequest& asked) {
    Condition where = auditedIn(asked);
    for (const char* person : {"CFYS", "SFYS", "TPRY"})
        where += signedBy(asked, person);
    for (const QString field : {"CFLX", "CFLY"})
        where += sameAs(asked, field, "C." + field);
    // The inner join drops sales that carry no prescription, since their ID_CFD finds no row in
    // CFD_ZB.
    return {.passes = {{linesOf("XSD") + " join CFD_ZB C on C.ID = Z.ID_CFD",
                        where,
                        {{"XSSL", "M.SL"}, {"XSJE", "M.JE"}, {"XSCB", "M.XSCB"}, {"XSML", "M.XSML"}}}},
            .drugs = drugsAsked(asked),
            .ratios = {{"XSMLL", "XSML", "XSJE"}}};
}

} // namespace

ReportDefinition prescriptionSales() {
    // The rows function below keeps its own copy of this list, since it runs after this function
    // has returned.
    const QList<GridColumn> columns =
        drugsWith({quantityColumn("XSSL", "销售数量"), amountColumn("XSJE", "销售金额"),
                   amountColumn("XSCB", "销售成本"), amountColumn("XSML", "销售毛利"),
                   atCost(rateColumn("XSMLL", "销售毛利率(%)"))});
    return {
        .name = "TFormXS103",
        .caption = "处方销售明细表",
        .printCode = "XS103",
        .period = "今天",
        .filters = {{departmentFilter(), drugCategoryFilter()},
                    {typedFilter("CFYS", "处方医师："), typedFilter("SFYS", "审方药师："),
                     typedFilter("TPRY", "调配人员："), typedFilter("CFLX", "处方类型：", terms("LX"))},
                    {typedFilter("CFLY", "处方来源：", terms("LY"))}},
        .changed =
            [](ReportForm& form, const QString& field) {
                if (field == "BMBM")
                    offerStaff(form);
            },
        .opened = offerStaff,
        .columns = columns,
        .rows =
            [=](const ReportRequest& asked) { return sumDocuments(emptyRows(columns), prescribed(asked)); },
        .hint = picturesHint,
        .activated = showsDrugPictures,
        .periodCaption = "开单日期:",
        .periodWithTimes = true};
}
