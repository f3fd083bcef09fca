#include "stock/storehouseform.h"

QStringList StorehouseForm::pickDrugs() {
    return ChooseStockDrugs(this, {.department = ours().stockDepartment(),
                                   .storehouse = ours().storehouse(),
                                   .documentKind = ours().kind.code});
}

void StorehouseForm::lineButton(const Row& line, const QString& field) {
    if (field != "SCPH")
        return GoodsForm::lineButton(line, field);
    ours().requireDrug(line);
    if (line.text("CB") != "A")
        return;
    if (const auto batch = ChooseBatch(this, ours().stockDepartment(), ours().storehouse(), line.text("YPBM"),
                                       ours().kind.code))
        ours().enter(line, field, batch->batch, asker());
}

FieldBox storehouseBox(const QString& caption, const QString& field) {
    return {.field = field, .caption = caption, .kind = FieldKind::Combo};
}

FieldBox shownBox(const QString& field, const QString& caption) {
    return {.field = field, .caption = caption, .readOnly = true};
}

QList<GridColumn> shownColumns(const QStringList& fields) {
    QList<GridColumn> columns;
    for (const QString& field : fields)
        columns << GridColumn{.field = field};
    return columns;
}

GridColumn typedColumn(const QString& field) {
    return {.field = field, .editable = true};
}

GridColumn pickedColumn(const QString& field) {
    return {.field = field, .editable = true, .button = CellButton::WhenCurrent};
}
