/*
 * Defines two reports over the attendance table KQ_JL, one listing its records and one counting
 * them by employee. Both get their rows through recordsAsked(), which turns the request into
 * conditions and takes the columns and the closing clause from its caller. The list of statuses
 * feeds the filter of the first and the counted columns of the second.
 */
#include "ledger/attendance/attendancereports.h"

#include "core/rules/context.h"

namespace {

// With the column that counts each.
const QList<Choice> statuses = {{"ZCCS", "正常"}, {"CDCS", "迟到"}, {"ZTCS", "早退"},
                                {"JBCS", "加班"}, {"KGCS", "旷工"}, {"QJCS", "请假"}};

// The ending is glued directly to the conditions, so it must begin with a space. Filter values
// travel as bound values, apart from the SQL text.
Dataset recordsAsked(const ReportRequest& asked, const QString& columns, const QString& ending) {
    Condition where = periodCondition("RQ", asked.period);
    where += inDepartments(asked, "BMBM");
    where += sameAs(asked, "YGBM", "YGBM");
    where += sameAs(asked, "QDZT", "QDZT");
    return FormDM->MainConnection->selectMany("select " + columns + " from KQ_JL where " + where.sql + ending,
                                              where.values, "KQ_JL");
}

} // namespace

ReportDefinition attendanceRecords() {
    QStringList names;
    // These texts are compared with QDZT as stored, so they must stay the same as those that
    // recordSign() writes.
    for (const Choice& status : statuses)
        names << status.text;
    ReportFilter status = textFilter("QDZT", "签到状态", names);
    status.box.kind = FieldKind::Radio;
    status.box.span = 4;

    QList<GridColumn> columns = {{"RQ", "日期"},       {"BMMC", "部门", 90}, {"YGMC", "员工", 80},
                                 {"BCMC", "班次", 70}, {"QDLX", "签到类型"}, {"QDSF", "签到时间", 75},
                                 {"QDZT", "签到状态"}};
    // Gives two columns for each kind, hours and minutes: ZD becomes ZD_H and ZD_M, the fields
    // that signing fills.
    for (const auto& [fields, title] :
         {std::pair<QString, QString>("ZD", "早到"), {"CD", "迟到"}, {"ZT", "早退"}, {"JB", "加班"}})
        columns << GridColumn{fields + "_H", title + "|小时", 45}
                << GridColumn{fields + "_M", title + "|分钟", 45};
    columns << QList<GridColumn>{{"QJSY", "请假事由", 110}, {"BZ", "备注", 140}, {"CZYMC", "操作员", 80}};
    return {.name = "TFormKQ_MXB",
            .caption = "考勤记录",
            .period = "今天",
            .filters = {{departmentFilter(), employeeFilter("YGBM", "员工：")}, {status}},
            .columns = columns,
            .rows =
                [](const ReportRequest& asked) {
                    // Cuts hours and minutes out of the timestamp's text: from 2024-03-05
                    // 08:31:22, five characters from the twelfth are 08:31.
                    return recordsAsked(asked, "KQ_JL.*, substr(cast(QDSJ as text), 12, 5) as QDSF",
                                        " order by RQ, BMBM, YGBM, QDSJ");
                },
            .periodCaption = "日期:",
            .landscape = true};
}

ReportDefinition attendanceSummary() {
    QList<GridColumn> columns = {{"BMMC", "部门", 140}, {"YGBM", "员工编码"}, {"YGMC", "员工姓名", 100}};
    // Used for both selecting and grouping, as the two must agree. Records keep the department of
    // their time, so an employee who moved within the period gets a row for each department.
    const QString employee = "BMBM, BMMC, YGBM, YGMC";
    QString counted = employee;
    for (const Choice& status : statuses) {
        columns << GridColumn{
            .field = status.value, .caption = status.text + "次数", .width = 80, .decimals = 0};
        // There is no else branch, so a status that didn't occur sums to null and not to 0.
        counted += QString(", sum(case when QDZT = '%1' then 1 end) as %2").arg(status.text, status.value);
    }
    return {.name = "TFormKQ_HZB",
            .caption = "考勤汇总表",
            .period = "今天",
            .filters = {{departmentFilter()}},
            .columns = columns,
            .rows =
                [=](const ReportRequest& asked) {
                    return recordsAsked(asked, counted, " group by " + employee + " order by BMBM, YGBM");
                },
            .periodCaption = "日期:",
            .landscape = true};
}
