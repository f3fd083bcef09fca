#include "core/rules/context.h"
#include "reports/sales/salesreports.h"
#include "reports/sumsheet.h"

namespace {

struct Grouping {
    QString name, column;
};
const QList<Grouping> groupings = {
    {"经办人", "Z.JBRMC"}, {"制单人", "Z.ZDR"}, {"审核人", "Z.SHR"}, {"部门", "Z.BMMC"}};
const QList<std::pair<QString, int>> sources = {{"XSD", 1}, {"XTD", -1}, {"CZD", 1}, {"SKD", 1}};

// The usual methods, and behind them the others that money was ever taken by.
QList<GridColumn> methodColumns() {
    QStringList used;
    for (const auto& source : sources)
        used << "select BM from " + source.first + "_JS";
    const QString usual = "LX < 9 and QY_FLAG = 'T'";
    const Dataset methods = FormDM->MainConnection->select(
        QString(
            "select BM, MC from BM_JSFS where %1 or BM in (%2) order by case when %1 then 0 else 1 end, BM")
            .arg(usual, used.join(" union ")));
    QList<GridColumn> columns;
    for (int i = 0; i < methods.count(); ++i)
        columns << GridColumn{
            .field = "J" + methods.at(i).text("BM"), .caption = methods.at(i).text("MC"), .width = 100};
    return columns;
}

Dataset takingsOf(const QList<GridColumn>& columns, const ReportRequest& asked) {
    const Grouping& grouping = groupings[asked.value("Grouping").toInt()];
    const Condition where = auditedIn(asked);
    Dataset rows = emptyRows(columns);
    QStringList sums;
    for (const GridColumn& column : columns.mid(1))
        sums << column.field;
    QHash<QString, Row> byName;
    for (const auto& [kind, sign] : sources) {
        const Dataset found = FormDM->MainConnection->selectMany(
            QString(
                "select %1 as MC, J.BM, sum(J.JSJE) as JSJE from %2_ZB Z join %2_JS J on J.ID = Z.ID where ")
                    .arg(grouping.column, kind) +
                where.sql + " group by 1, 2",
            where.values);
        for (int i = 0; i < found.count(); ++i) {
            const RowView taken = found.at(i);
            Row& row = byName[taken.text("MC")];
            if (!row)
                row = rows.append();
            row.set("MC", taken.text("MC"));
            for (const QString& field : QStringList{"HJ", "J" + taken.text("BM")})
                if (sums.contains(field))
                    row.set(field, row.number(field) + sign * taken.number("JSJE"));
        }
    }
    addTotal(rows, sums, "MC", "合计");
    rows.sort("HJ");
    return rows;
}

void regroup(ReportForm& form, const QString& field) {
    if (field != "Grouping")
        return;
    const int chosen = form.request().value(field).toInt();
    form.clear();
    form.grid()->changeColumn("MC", [&](GridColumn& column) { column.caption = groupings[chosen].name; });
    FormDM->DefaultIni.set("XS109", "SumType", chosen == 0);
}

} // namespace

ReportDefinition salesTakings() {
    QList<Choice> choices;
    for (const Grouping& grouping : groupings)
        choices << Choice{QString::number(choices.size()), "按" + grouping.name + "汇总"};
    const int first = FormDM->DefaultIni.flag("XS109", "SumType", true) ? 0 : 1;
    ReportFilter grouping = choiceFilter("Grouping", "汇总方式：", choices);
    grouping.preset = QString::number(first);
    const QList<GridColumn> columns =
        QList<GridColumn>{{.field = "MC", .caption = groupings[first].name, .width = 140},
                          {.field = "HJ", .caption = "合计", .width = 110}} +
        methodColumns();
    return {.name = "TFormXS109",
            .caption = "销售收款明细表",
            .period = "今天",
            .filters = {{departmentFilter(), grouping}},
            .changed = regroup,
            .columns = columns,
            .rows = [columns](const ReportRequest& asked) { return takingsOf(columns, asked); },
            .periodWithTimes = true};
}
