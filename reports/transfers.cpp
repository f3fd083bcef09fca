// What audited transfers moved between departments. It has left the sender at once, and reaches the receiver
// when he accepts it.
#include "core/rules/context.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "reports/movements.h"
#include "reports/stock/movements.h"

namespace {

// The value is the prefix of both the filter names and the columns of DBD_ZB, the text that of the
// captions: "DC" gives DCBMBM and DCCKBM, "DR" gives DRBMBM and DRCKBM. Code below relies on
// filter and column having the same name.
const Choice sides[] = {{"DC", "调出"}, {"DR", "调入"}};

// An SQL expression, not a date. The period condition and the RQ column of detail() both take it
// from here, so the day shown is the day that was asked for.
QString dayOf(const QString& ownSide) {
    return ownSide == "DR" ? dayOfArrival : "Z.RQ";
}

// Only the user's own side is held to his departments.
Condition transferred(const QString& ownSide, const ReportRequest& asked) {
    // The receiving side also demands Z.YS = 'T'. A transfer with SH = 'T' and YS still 'F'
    // therefore counts in the sent reports and is absent from the received ones.
    Condition where{ownSide == "DR" ? "Z.SH = 'T' and Z.YS = 'T'" : "Z.SH = 'T'", {}};
    where += periodCondition(dayOf(ownSide), asked.period);
    // With ownSide "DC", Z.DCBMBM goes through ofOwnDepartments and Z.DRBMBM through withAllBelow;
    // with "DR" it is the other way round. The storehouses are compared alike on both sides.
    for (const Choice& side : sides) {
        const QString department = side.value + "BMBM", storehouse = side.value + "CKBM";
        where += side.value == ownSide ? ofOwnDepartments("Z." + department, asked.value(department))
                                       : withAllBelow(asked, department, "Z." + department);
        where += sameAs(asked, storehouse, "Z." + storehouse);
    }
    where += withAllBelow(asked, "LB", "Y.LB");
    where += visibleDrugs("Y.BJ");
    return where;
}

// Z is the head of a transfer, M its lines, Y the drug, and transferred() writes its conditions
// with these aliases. The text ends in "where", so a condition has to follow. The inner join drops
// lines whose drug isn't in BM_YP.
const QString lines = " from DBD_ZB Z join DBD_MX M on M.ID = Z.ID join BM_YP Y on Y.BM = M.YPBM where ";

// What the summary and the detail have in common. Columns and rows are still absent from the
// result, and the caller has to set them.
ReportDefinition transferReport(const QString& ownSide, const QString& number, const QString& caption) {
    QList<ReportFilter> places;
    for (const Choice& side : sides) {
        ReportFilter storehouse = storehouseFilter();
        // The whole box is replaced to give it the name and caption of its side. The choices that
        // storehouseFilter() put there are read before the assignment and so survive it.
        storehouse.box = {.field = side.value + "CKBM",
                          .caption = side.text + "仓库：",
                          .kind = FieldKind::Combo,
                          .choices = storehouse.box.choices};
        // Also the name of the department filter made below. The two must agree, or the storehouse
        // would follow a filter that doesn't exist.
        storehouse.follows = side.value + "BMBM";
        const bool isOwn = side.value == ownSide;
        ReportFilter department = choiceFilter(storehouse.follows, side.text + "部门：",
                                               choicesOf(LoadDepartmentList({.ofUser = isOwn, .all = true})));
        // Matches ofOwnDepartments in transferred(): the own side offers the user's departments,
        // the other side isn't restricted to them.
        if (isOwn)
            department.all = ownDepartments();
        places << department << storehouse;
    }
    return {.name = "TFormKc" + number,
            .caption = caption,
            .printCode = "KC" + number,
            .period = "今天",
            .filters = {{drugCategoryFilter()}, places},
            .hint = "双击－显示药品图例(片) ",
            .activated = showsDrugPictures,
            .variables = filterNames({{"调出部门", "DCBMBM"},
                                      {"调出仓库", "DCCKBM"},
                                      {"调入部门", "DRBMBM"},
                                      {"调入仓库", "DRCKBM"}})};
}

// One row for each drug, with a total below.
ReportDefinition summary(const QString& ownSide, const QString& number, const QString& caption) {
    ReportDefinition report = transferReport(ownSide, number, caption);
    report.columns =
        drugColumns() +
        QList<GridColumn>{{.field = "DBSL", .caption = "调拨数量", .decimals = FormDM->QtyDecimals},
                          {.field = "DBJE", .caption = "调拨金额", .right = "SEE_CB"},
                          {.field = "DBCB", .caption = "调拨成本"},
                          {.field = "DBCE", .caption = "调拨差额"}};
    // Both captures are copies, because the function runs when rows are asked for, long after this
    // report variable is gone.
    report.rows = [ownSide, columns = report.columns](const ReportRequest& asked) {
        const Condition where = transferred(ownSide, asked);
        // Name, specification and maker come from Y, not from the lines, so a drug whose lines
        // carry differing names still makes one row.
        const Dataset found = FormDM->MainConnection->selectMany(
            "select Y.BM as YPBM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, sum(M.SL) as DBSL, "
            "sum(M.JE) as DBJE, sum(M.DBCB) as DBCB, "
            "sum(M.DBCE) as DBCE" +
                lines + where.sql + " group by Y.BM, Y.MC, Y.GG, Y.JXMC, Y.SCCJ, Y.JLDW order by Y.BM",
            where.values);
        Dataset rows = emptyRows(columns);
        for (int i = 0; i < found.count(); ++i)
            rows.append().copyFrom(found.at(i));
        // After the loop, so that the total takes in the copied rows.
        addTotal(rows, {"DBSL", "DBJE", "DBCB", "DBCE"}, "YPMC", "合  计");
        return rows;
    };
    return report;
}

// One row for each line of a transfer, with name and maker as the line itself has them in M.
ReportDefinition detail(const QString& ownSide, const QString& number, const QString& caption) {
    ReportDefinition report = transferReport(ownSide, number, caption);
    // A further group behind the drug category and the places. The document number is asked for as
    // DJID and compared with Z.ID below.
    report.filters << QList<ReportFilter>{
        drugFilter("药品名称："), {.box = {.field = "DJID", .caption = "单据号码：", .name = "Edit_ID"}}};
    report.columns = {{.field = "RQ", .caption = "单据日期", .width = 95},
                      {.field = "ID", .caption = "单据编号", .width = 140}};
    for (const char* field : {"YPBM", "YPMC", "YPGG", "JXMC", "SCCJ", "SCPH", "YXQZ", "JLDW"})
        report.columns << GridColumn{.field = field};
    report.columns << GridColumn{.field = "SL", .caption = "数量"};
    for (const char* field : {"DJ", "JE", "DCBMMC", "DRBMMC", "JBRMC", "ZDR", "SHR"})
        report.columns << GridColumn{.field = field};
    report.ownLayout = true;
    report.countField = "ID";
    report.sums = {"SL", "JE"};
    report.rows = [ownSide](const ReportRequest& asked) {
        Condition where = transferred(ownSide, asked);
        where += sameAs(asked, "DJID", "Z.ID");
        where += sameAs(asked, "YPBM", "M.YPBM");
        // date() cuts off the time of day. Sorting by Z.ID and then M.XH keeps the lines of a
        // transfer together and in their own order.
        return FormDM->MainConnection->selectMany("select Z.ID, date(" + dayOf(ownSide) +
                                                      ") as RQ, M.YPBM, M.YPMC, M.YPGG, M.JXMC, "
                                                      "M.SCCJ, M.SCPH, M.YXQZ, M.JLDW, M.SL, M.DJ, M.JE, "
                                                      "Z.DCBMMC, Z.DRBMMC, Z.JBRMC, Z.ZDR, Z.SHR" +
                                                      lines + where.sql + " order by Z.ID, M.XH",
                                                  where.values, "DBD_MX");
    };
    return report;
}

} // namespace

// Registered in the menu as KC_DCHZB, while the report is named TFormKc106 and prints as KC106.
ReportDefinition sentSummary() {
    return summary("DC", "106", "调出药品汇总表");
}

ReportDefinition sentDetail() {
    return detail("DC", "107", "调出药品明细表");
}

// The same summary seen from the receiver: "DR" changes the audit condition, the day and the side
// that is held to the user's departments.
ReportDefinition receivedSummary() {
    return summary("DR", "108", "调入药品汇总表");
}

ReportDefinition receivedDetail() {
    return detail("DR", "109", "调入药品明细表");
}
