#include "reports/money/documentrows.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"

QList<GridColumn> documentColumns(const QList<GridColumn>& more) {
    return QList<GridColumn>{{.field = "RQ", .caption = "单据日期"},
                             {.field = "LX", .caption = "单据类型", .width = 125},
                             {.field = "ID", .caption = "单据编号", .width = 140}} +
           more;
}

Dataset emptyMoneyRows(const QList<GridColumn>& columns) {
    Dataset rows;
    for (const GridColumn& is : columns)
        rows.addColumn({.name = is.field,
                        .type = is.field == "RQ"   ? FieldType::Date
                                : is.decimals >= 0 ? FieldType::Decimal
                                                   : FieldType::Text,
                        .caption = is.caption});
    rows.addColumn({.name = "SORT", .type = FieldType::Int});
    return rows;
}

void addDocuments(Dataset& rows, int rank, const QString& title, const QString& select,
                  const Condition& where, const QString& behind) {
    const Dataset found =
        FormDM->MainConnection->selectMany(select + " where " + where.sql + behind, where.values);
    QStringList hidden; // some may see the suppliers alone, some the members
    for (const Column& column : found.columns())
        if (column.see != "SEE_CB" && !maySee(column))
            hidden << column.name;
    for (int i = 0; i < found.count(); ++i) {
        const Row row = rows.append();
        row.copyFrom(found.at(i));
        for (const QString& field : std::as_const(hidden))
            row.set(field, {});
        row.set("RQ", found.at(i).date("RQ"));
        row.set("SORT", rank);
        row.set("LX", title.isEmpty() ? found.at(i).text("DJLX") : title);
    }
}

void sortByDate(Dataset& rows) {
    for (const char* field : {"ID", "SORT", "RQ"})
        rows.sort(field);
}
