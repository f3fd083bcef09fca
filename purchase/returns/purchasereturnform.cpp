/*
 * Describes the window of the purchase return and connects its lists to the document. The layout
 * and a new PurchaseReturn go to the base class first, then the constructor adds its command and
 * price choice. Later, drugs and batches picked in dialogs are passed back to the document, which
 * fills and prices the lines.
 */
#include "purchase/returns/purchasereturnform.h"

#include "core/rules/context.h"
#include "documents/dialogs/dialogs.h"

static DocumentLayout describe() {
    DocumentLayout layout =
        purchaseLayout("THD", "库管岗", "SCPH SCRQ YXQZ JLDW SL prices -ZKJE JS SS -CKBM -CKMC =HWBH");
    addSettlementBoxes(layout, "退货人", "收");
    // Has to follow addSettlementBoxes, which sets up the footer, because it renames the last box
    // of the second row.
    layout.footer[1].last().caption = "复核人：";
    layout.column("SCPH").button = CellButton::WhenCurrent;
    for (const char* field : {"SCRQ", "YXQZ", "CKBM"}) // else they are those of a batch in stock
        layout.column(field).editable = FormDM->AllowNegativeStock;
    layout.reviewed = true;
    return layout;
}

TFormCG_THD::TFormCG_THD(QWidget* parent)
    : PurchaseForm(std::make_unique<PurchaseReturn>(), describe(), parent) {
    commands()->add("tbCK", "edit-copy", "参考[&K]",
                    [this] { edit([this] { copy(goods().terms.sources.first()); }); });
    addLastPriceChoice("CheckBox_Price", {});
    refresh();
}

QStringList TFormCG_THD::pickDrugs() {
    // As in the document's drugSearch, disabled is set, so expired and stopped batches can be
    // picked too.
    return ChooseStockDrugs(
        this, {.department = goods().stockDepartment(), .documentKind = "THD", .disabled = true});
}

void TFormCG_THD::lineButton(const Row& line, const QString& field) {
    if (field != "SCPH" && field != "SL")
        return PurchaseForm::lineButton(line, field);
    // The list below is for the line's YPBM, so a drug must be there first.
    goods().requireDrug(line);
    if (field == "SCPH" && line.text("CB") == "A") {
        // If the user cancels, there is no batch and the line stays as it was.
        if (const auto batch = ChooseBatch(this, goods().stockDepartment(), {}, line.text("YPBM"), "THD"))
            goods().chooseBatch(line, batch->batch, batch->storehouse);
    } else if (field == "SL" && line.flag("JG")) {
        enterOutgoingCodes(line);
    }
}
