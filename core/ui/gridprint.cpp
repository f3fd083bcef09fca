/*
 * Turns what a grid shows into a Dataset of its own, which can be printed without the grid.
 * shownTable copies the visible columns and replaces codes and flags by what the user reads,
 * tableWithFooter adds the totals as a last row, and PrintGrid hands that to the preview along
 * with the decimals from ownDecimals.
 */
#include "core/ui/gridprint.h"

#include "core/print/tableprint.h"
#include "core/ui/datagrid.h"

Dataset shownTable(const DataGrid& grid) {
    const Dataset& rows = *grid.dataset();
    QList<Column> columns;
    QStringList names, ticks;
    for (const GridColumn& column : grid.columns()) {
        // A column may also have no field in the dataset, and then there is nothing to copy.
        if (!grid.isShown(column.field) || !rows.has(column.field))
            continue;
        Column is = rows.column(column.field);
        is.name = column.field; // PostgreSQL has small letters for what a query calculates
        is.caption = grid.caption(column.field);
        is.see.clear();          // the grid has asked
        is.defaultValue.clear(); // a row of totals begins empty
        if (column.kind == CellKind::Pick) {
            // The cell will hold the name instead of the code, so the column must take text even
            // where the code is a number.
            is.type = FieldType::Text;
            names << column.field;
        } else if (column.kind == CellKind::Check) {
            ticks << column.field;
        } else if (is.type == FieldType::DateTime && column.kind != CellKind::Moment) {
            // The time of day is kept just for columns of the kind Moment.
            is.type = FieldType::Date;
        }
        columns << is;
    }
    Dataset table(columns);
    for (int i = 0; i < rows.count(); ++i) {
        const Row row = table.append();
        // Copies the raw values first; the two loops below then overwrite those that read
        // differently in the grid.
        row.copyFrom(rows.at(i));
        for (const QString& field : std::as_const(names))
            row.set(field, grid.cellText(i, field).trimmed());
        for (const QString& field : std::as_const(ticks))
            row.set(field, row.flag(field) ? "✓" : "");
    }
    return table;
}

Dataset tableWithFooter(const DataGrid& grid) {
    Dataset table = shownTable(grid);
    Row last;
    QStringList words; // of columns that hold no text
    for (const Column& column : QList(table.columns())) {
        QString text = grid.footerText(column.name);
        if (text.isEmpty())
            continue;
        // The row is added with the first footer text, so a grid without any gets no empty last
        // row.
        if (!last)
            last = table.append();
        bool isNumber = false;
        // "1,234.50" is stored as 1234.5, since a number column can't take the separators.
        const double number = QString(text).remove(',').toDouble(&isNumber);
        if (column.isText())
            last.set(column.name, text);
        else if (isNumber)
            last.set(column.name, number);
        else
            words << text;
    }
    // Puts each left-over word into the first text column whose footer is still empty; words
    // beyond those columns are dropped. Words exist only if the row does, so `last` is asked after
    // them.
    for (const Column& column : QList(table.columns()))
        if (!words.isEmpty() && column.isText() && last.isEmpty(column.name))
            last.set(column.name, words.takeFirst());
    return table;
}

QHash<QString, int> ownDecimals(const DataGrid& grid) {
    QHash<QString, int> decimals;
    // Negative decimals mean that the column sets none of its own.
    for (const GridColumn& column : grid.columns())
        if (column.decimals >= 0 &&
            (column.alignedAsNumber || std::as_const(grid).dataset()->column(column.field).isNumber()))
            decimals.insert(column.field, column.decimals);
    return decimals;
}

void PrintGrid(QWidget* owner, const DataGrid& grid, const QString& title, const QString& subject) {
    PrintDataSet(owner, tableWithFooter(grid),
                 {.title = title, .pageHeader = subject, .landscape = true, .decimals = ownDecimals(grid)});
}
