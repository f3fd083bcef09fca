#include "reports/sumsheet.h"

#include "core/rules/context.h"

namespace {

QString statementOf(const QString& key, const SumPass& pass) {
    QStringList columns = {key + " as SUMKEY"};
    for (const auto& [field, summed] : pass.sums)
        columns << QString("sum(%1) as %2").arg(summed, field);
    return QString("select %1 from %2%3 group by 1")
        .arg(columns.join(", "), pass.tables, pass.where.sql.isEmpty() ? "" : " where " + pass.where.sql);
}

} // namespace

Dataset typedRows(const QList<GridColumn>& columns, const QHash<QString, FieldType>& types) {
    const Dataset usual = emptyRows(columns);
    Dataset rows;
    for (const Column& column : usual.columns()) {
        Column own{.name = column.name, .type = types.value(column.name)};
        own.caption = column.caption;
        rows.addColumn(types.contains(column.name) ? own : column);
    }
    return rows;
}

void SumSheet::add(const QString& key, const SumPass& pass) {
    take(FormDM->MainConnection->selectMany(statementOf(key, pass), pass.where.values), pass, {});
}

// Joined to the sums, not to each line, the drugs' records cost a third of the time.
void SumSheet::addByDrug(const SumPass& pass, const Condition& drugs) {
    const QString sql = "select S.*, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW from (" +
                        statementOf("M.YPBM", pass) + ") S join BM_YP Y on Y.BM = S.SUMKEY" +
                        (drugs.sql.isEmpty() ? "" : " where " + drugs.sql);
    take(FormDM->MainConnection->selectMany(sql, pass.where.values + drugs.values), pass,
         {"YPMC", "YPGG", "JXMC", "SCCJ", "JLDW"});
}

void SumSheet::take(const Dataset& found, const SumPass& pass, const QStringList& descriptions) {
    for (int i = 0; i < found.count(); ++i) {
        const RowView sums = found.at(i);
        Row& row = byKey_[sums.text("SUMKEY")];
        if (!row) {
            row = rows_.append();
            row.set(keyField_, sums.text("SUMKEY"));
            for (const QString& field : descriptions)
                row.set(field, sums.text(field));
        }
        for (const auto& sum : pass.sums)
            row.set(sum.first, row.number(sum.first) + pass.sign * sums.number(sum.first));
    }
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

QList<GridColumn> drugsWith(const QList<GridColumn>& amounts) {
    return QList<GridColumn>{{.field = "YPBM", .width = 90},
                             {.field = "YPMC", .width = 170},
                             {.field = "YPGG"},
                             {.field = "JXMC"},
                             {.field = "SCCJ"},
                             {.field = "JLDW"}} +
           amounts;
}
