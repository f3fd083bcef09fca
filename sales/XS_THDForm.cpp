/*
 * Edits a sales return on top of OfficeForm, which gets a SalesReturn document and the layout made
 * by describe(). Lines come from chosen drugs, from supervision codes or from an earlier sale that
 * copySale() takes over. The form runs the dialogs and passes their results on; the document does
 * the copying and recalculates the changed line.
 */
#include "sales/XS_THDForm.h"

#include "masterdata/dialogs.h"

namespace {

DocumentLayout describe() {
    DocumentLayout layout = officeLayout({.field = "FKQX", .caption = "付款期限(天)："}, "应付：");
    layout.name = "TFormXS_THD";
    layout.caption = "销售退货单";
    for (GridColumn& column : layout.columns) // the batch may be one that was never here
        if (QStringList{"SCRQ", "YXQZ", "CKBM", "HWBH"}.contains(column.field))
            column.editable = true;
    // Of these four boxes the cash amount XJS can be typed into; the others are for display.
    layout.footer << QList<FieldBox>{{.field = "XJS", .caption = "本次现付：", .name = "DBEdit_XF"},
                                     {.field = "WJS", .caption = "未付：", .readOnly = true},
                                     {.field = "ZDR", .caption = "制单人：", .readOnly = true},
                                     {.field = "SHR", .caption = "审核人：", .readOnly = true}};
    return layout;
}

} // namespace

TFormXS_THD::TFormXS_THD(QWidget* parent) : OfficeForm(std::make_unique<SalesReturn>(), describe(), parent) {
    commands()->add("tbCK", "edit-copy", "参考[&K]", [this] {
        copySale();
        grid()->focusCell("XS"); // often not all of it comes back
    });
    refresh();
}

QStringList TFormXS_THD::pickDrugs() {
    return ChooseDrugs(this);
}

// Each code stands for one pack.
void TFormXS_THD::enterCodes(const Row& line) {
    // Kept to see whether the dialog changed the quantity. If not, the line stays as it is and
    // nothing is recalculated.
    const double before = line.number("SL");
    InputSupervisionCodesIn(this, "XTD", "ReturnWareHouseIn", salesReturn().head(), line,
                            salesReturn().codes);
    if (line.number("SL") == before)
        return;
    // SL is the quantity for all doses, XS that for one: 6 packs with 2 doses give XS = 3. The
    // number of doses must not be zero. cellChanged then treats XS as if it had been typed.
    line.set("XS", line.number("SL") / salesReturn().doses());
    salesReturn().cellChanged(line, "XS");
}

void TFormXS_THD::assignPayment() {
    AssignSettlement(this, salesReturn().head(), salesReturn().settlement, salesReturn().methods());
}

// Does nothing while the document can't be edited. The department has to be filled in before the
// list opens, as the list is narrowed to the stock department and the customer of this return.
void TFormXS_THD::copySale() {
    if (!canEdit())
        return;
    perform({}, [this] {
        requireFilled(salesReturn().head(), "BMBM", "部门");
        const QString number =
            ChooseReferenceDocument(this, {.table = "XSD_ZB",
                                           .title = "销售出库单",
                                           .department = salesReturn().stockDepartment(),
                                           .partner = salesReturn().head().text("DWBM"),
                                           .columns = {"ID", "RQ", "BMMC", "DWMC", "ZSL", "ZJE", "ZSE", "ZHJ",
                                                       "JBRMC", "ZDR", "SHR", "BZ"}});
        // An empty number means that no sale was chosen, and the return keeps its lines.
        if (!number.isEmpty())
            salesReturn().copySale(number);
    });
    refresh();
}
