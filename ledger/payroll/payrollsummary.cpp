/*
 * Defines a report on the net pay of a year, either with a row for each employee and a column for
 * each month, or with a row for each month. The chosen kind selects both the columns and the
 * query. columnsOf() serves the grid as well as the functions that build the rows, so the field
 * names of both agree. Both queries require SH = 'T', so months that are not audited are left out.
 */
#include "ledger/payroll/payrollsummary.h"

#include "core/rules/context.h"
#include "ledger/monthbar.h"

namespace {

const QString byEmployee = "分人汇总表", byMonth = "分月汇总表";

QList<GridColumn> columnsOf(const QString& kind) {
    if (kind == byMonth)
        return {{.field = "YF", .caption = "月份", .width = 70},
                {.field = "ZJE", .caption = "实发工资", .width = 120}};
    QList<GridColumn> columns = {{.field = "BM", .caption = "编码", .width = 60},
                                 {.field = "MC", .caption = "姓名", .width = 80}};
    // The names L1 to L12 have no leading zero, because payOfEmployees() forms them from YF as it
    // is stored.
    for (int month = 1; month <= 12; ++month)
        columns << GridColumn{
            .field = QString("L%1").arg(month), .caption = QString("%1月").arg(month), .width = 88};
    return columns << GridColumn{.field = "HJ", .caption = "合计", .width = 100};
}

Dataset payOfEmployees(const QString& year) {
    const Dataset pay =
        FormDM->MainConnection->select("select M.BM, M.MC, M.YF, M.SFGZ from GZ_ZB Z, GZ_MX M where Z.ND = "
                                       "M.ND and Z.YF = M.YF and Z.ND = ? and Z.SH = 'T' order by M.BM, M.MC",
                                       {year}, "GZ_MX");
    Dataset rows = emptyRows(columnsOf(byEmployee));
    Row row;
    for (int i = 0; i < pay.count(); ++i) {
        const RowView line = pay.at(i);
        // Relies on the query's order by BM and MC: a change in either begins a new row. An
        // employee whose name differs between months therefore gets a row for each name.
        if (!row || row.text("BM") != line.text("BM") || row.text("MC") != line.text("MC"))
            (row = rows.append()).copyFrom(line, {"BM", "MC"});
        // The month picks the cell, so "3" goes to L3, while HJ grows with the lines: 5000 in
        // January and 5200 in February make 10200.
        row.set("L" + line.text("YF"), line.number("SFGZ"));
        row.set("HJ", row.number("HJ") + line.number("SFGZ"));
    }
    QStringList sums;
    // Skips BM and MC, which are no amounts. A further text column at the front would have to
    // raise this number.
    for (const GridColumn& column : columnsOf(byEmployee).mid(2))
        sums << column.field;
    addTotal(rows, sums, "MC", "合计");
    return rows;
}

Dataset payOfMonths(const QString& year) {
    // As text, month 10 would come before month 2, hence the cast in the order.
    const Dataset months = FormDM->MainConnection->select(
        "select YF, ZJE from GZ_ZB where ND = ? and SH = 'T' order by cast(YF as integer)", {year}, "GZ_ZB");
    Dataset rows = emptyRows(columnsOf(byMonth));
    for (int i = 0; i < months.count(); ++i)
        rows.append().copyFrom(months.at(i));
    addTotal(rows, {"ZJE"}, "YF", "合计");
    return rows;
}

} // namespace

ReportDefinition payrollSummary() {
    return {.name = "TFormGZ_HZB",
            .caption = "工资汇总表",
            .filters = {{{.box = {.field = "Kind",
                                  .caption = "报表类型：",
                                  .kind = FieldKind::Radio,
                                  .choices = choicesOf({byEmployee, byMonth})},
                          .preset = byEmployee},
                         {.box = {.field = "ND", .caption = "年度：", .name = "Edit_ND", .width = 60},
                          .preset = FormDM->BusinessDate.toString("yyyy")}}},
            .changed =
                [](ReportForm& form, const QString& field) {
                    // Another year keeps the same columns; only the kind changes them.
                    if (field != "Kind")
                        return;
                    const QList<GridColumn> columns = columnsOf(form.request().value(field));
                    // The old rows have the fields of the other kind, so they are replaced by
                    // empty ones that fit before the grid gets its new columns.
                    form.clear();
                    form.rows() = emptyRows(columns);
                    form.grid()->setColumns(columns);
                },
            .columns = columnsOf(byEmployee),
            .rows =
                [](const ReportRequest& asked) {
                    // Goes through a number and back, so the query gets the year as plain digits,
                    // the form in which ND is stored.
                    const QString year = QString::number(readYear(asked.value("ND")));
                    return asked.value("Kind") == byMonth ? payOfMonths(year) : payOfEmployees(year);
                },
            .title = [](const ReportRequest& asked) { return FormDM->CompanyName + asked.value("Kind"); },
            .header = [](const ReportRequest& asked) { return "年度：" + asked.value("ND"); }};
}
