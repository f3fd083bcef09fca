/*
 * Builds the receipt's window: describe lays out columns and boxes, the constructor adds the
 * commands and the BMSJ check box, and refresh brings that box in line with the document. Changes
 * go to the GoodsReceipt, which does the calculating; the form only passes them on. The button in
 * a quantity cell opens the entry of supervision codes, which may change the quantity.
 */
#include "purchase/goodsreceiptform.h"

#include "core/rules/context.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/lists.h"

#include <QCheckBox>

static DocumentLayout describe() {
    DocumentLayout layout =
        purchaseLayout("RKD", "库管岗",
                       "SCPH SCRQ YXQZ JLDW SL prices -ZKJE -PFJ -LSJ -HYJ JS SS -CKBM -CKMC HWBH -YXFL BZ");
    addSettlementBoxes(layout, "入库人", "付");
    for (const char* price : {"PFJ", "LSJ", "HYJ"}) { // what it will sell for
        layout.column(price).times = "SL";
        layout.column(price).takesSame = true; // the drug may have another price by now
        layout.sums << price;
    }
    layout.column("YXFL").kind = CellKind::Pick;
    layout.column("YXFL").choices = choicesOf(LoadCodeList("BM_YXFL"), "MC", "MC");
    layout.logged = true;
    return layout;
}

TFormCG_RKD::TFormCG_RKD(QWidget* parent)
    : PurchaseForm(std::make_unique<GoodsReceipt>(), describe(), parent) {
    addImport();
    addUpstreamCopies(addCopies());
    addLastPriceChoice("CheckBox_Price1", "DJ1");
    pricesByDepartment_ = new QCheckBox(receipt().header.column("BMSJ").caption, this);
    pricesByDepartment_->setObjectName("CheckBox_Price2");
    pricesByDepartment_->setFocusPolicy(Qt::NoFocus);
    pricesByDepartment_->setVisible(!FormDM->JG_AUTO); // else they follow from the purchase price
    lineTools()->addWidget(pricesByDepartment_);
    // clicked fires only for the user, not for setChecked, so refresh can set the box without
    // entering BMSJ a second time.
    connect(pricesByDepartment_, &QCheckBox::clicked, this,
            [this](bool on) { edit([&] { receipt().enter("BMSJ", on ? "T" : "F", asker()); }); });
    // Comes last because refresh uses pricesByDepartment_, which has to exist by then.
    refresh();
}

void TFormCG_RKD::refresh() {
    PurchaseForm::refresh();
    pricesByDepartment_->setEnabled(canEdit());
    // isOpen is asked first, so the header is read only while a document is open.
    pricesByDepartment_->setChecked(receipt().isOpen() && receipt().head().flag("BMSJ"));
}

void TFormCG_RKD::lineButton(const Row& line, const QString& field) {
    if (field != "SL")
        return PurchaseForm::lineButton(line, field);
    receipt().requireDrug(line);
    if (!line.flag("JG"))
        return;
    // The code entry gets the line itself and can write SL without passing through the receipt.
    // Comparing before and after shows whether it did; cellChanged then lets the receipt follow up
    // the new quantity, and an unchanged one triggers nothing.
    const double before = line.number("SL");
    InputSupervisionCodesIn(this, "RKD", "PurchaseWareHouseIn", receipt().head(), line, receipt().codes);
    if (line.number("SL") != before)
        receipt().cellChanged(line, "SL");
}
