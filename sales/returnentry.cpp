/*
 * Helpers for entering returned goods: the grid's columns, the scanning of supervision codes and
 * the copying of an earlier sale. They work on the SalesReturn that the calling window passes in.
 */
#include "sales/returnentry.h"

#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "sales/salesform.h"

QList<GridColumn> returnColumns() {
    QList<GridColumn> columns = salesColumns();
    for (GridColumn& column : columns)
        if (QStringList{"SCRQ", "YXQZ", "CKBM", "HWBH"}.contains(column.field))
            column.editable = true;
    return columns;
}

void enterReturnedCodes(QWidget* owner, SalesReturn& goods, const Row& line) {
    const double before = line.number("SL");
    InputSupervisionCodesIn(owner, goods.kind.code, "ReturnWareHouseIn", goods.head(), line, goods.codes);
    // Without a change in quantity, a price or amount that was typed isn't calculated again.
    if (line.number("SL") == before)
        return;
    // The codes change the total SL, while XS is the quantity per dose: 6 packs for 3 doses give
    // 2. cellChanged() then treats XS as if it had been typed.
    line.set("XS", line.number("SL") / goods.doses());
    goods.cellChanged(line, "XS");
}

void copyChosenSale(QWidget* owner, SalesReturn& goods) {
    requireFilled(goods.head(), "BMBM", "部门");
    const QString number = ChooseReferenceDocument(owner, {.table = "XSD_ZB",
                                                           .title = "销售出库单",
                                                           .department = goods.stockDepartment(),
                                                           .partner = goods.head().text("DWBM"),
                                                           .columns = referenceColumns(),
                                                           .mode = goods.options.atCounter ? 2 : 0});
    // An empty number means nothing was chosen, and the return stays as it is.
    if (!number.isEmpty())
        goods.copySale(number);
}
