/*
 * Fits the goods window to documents about one storehouse: its pickers get that storehouse, the
 * department that keeps its stock and the price column of the document, and a batch chosen with
 * the button is entered through the document. The free functions at the end are short ways to
 * describe fields and columns.
 */
#include "stock/storehouseform.h"

QString StorehouseForm::shownPrice() {
    const QString price = ours().priceColumn();
    return price == "CBJJ" ? QString() : price;
}

RowView StorehouseForm::StockAsker::pickDrug(const Dataset& found) {
    QStringList columns;
    if (const QString price = static_cast<StorehouseForm*>(owner_)->shownPrice(); !price.isEmpty())
        columns << price;
    // Stock is shown where the search brought a quantity and the window lets the user see it.
    if (found.has("SL") && static_cast<StorehouseForm*>(owner_)->seesStock())
        columns << "SL";
    return PickDrugFromResults(owner_, found, columns);
}

QStringList StorehouseForm::pickDrugs() {
    return ChooseStockDrugs(this, {.department = ours().stockDepartment(),
                                   .storehouse = ours().storehouse(),
                                   .priceColumn = shownPrice(),
                                   .documentKind = ours().kind.code,
                                   .disabled = true});
}

void StorehouseForm::lineButton(const Row& line, const QString& field) {
    if (field == "SL" && line.flag("JG"))
        return enterOutgoingCodes(line);
    if (field != "SCPH")
        return GoodsForm::lineButton(line, field);
    ours().requireDrug(line);
    if (line.text("CB") != "A")
        return;
    // The batch goes through enter() as a typed one would, so that the document can react to it;
    // without a choice the line stays as it is.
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
