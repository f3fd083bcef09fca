#include "core/ui/gridprint.h"

#include "core/print/tableprint.h"
#include "core/ui/datagrid.h"

// Its visible columns under their titles, with names where it shows names for codes.
static Dataset shownTable(const DataGrid& grid) {
    const Dataset& rows = *grid.dataset();
    QList<Column> columns;
    QStringList asShown;
    for (const GridColumn& column : grid.columns()) {
        if (!grid.isShown(column.field) || !rows.has(column.field))
            continue;
        Column is = rows.column(column.field);
        is.caption = grid.caption(column.field);
        if (column.kind == CellKind::Pick) {
            is.type = FieldType::Text;
            asShown << column.field;
        }
        columns << is;
    }
    Dataset table(columns);
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = table.append();
        row.copyFrom(rows.at(i));
        for (const QString& field : std::as_const(asShown))
            row.set(field, grid.cellText(i, field).trimmed());
    }
    return table;
}

void PrintGrid(QWidget* owner, const DataGrid& grid, const QString& title) {
    PrintDataSet(owner, shownTable(grid), {.title = title, .landscape = true});
}
