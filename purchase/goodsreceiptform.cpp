#include "purchase/goodsreceiptform.h"

#include "core/rules/context.h"
#include "documents/dialogs/dialogs.h"

#include <QCheckBox>

namespace {

DocumentLayout describe() {
    DocumentLayout layout = purchaseLayout("RKD", "库管岗");
    layout.header = {
        {partnerBox("供货商："), {.field = "RQ", .caption = "日期："}, invoiceKindBox(), remarkBox()},
        {departmentBox(),
         handlerBox("入库人："),
         termBox("FKQX", "付款期限(天)："),
         {.field = "PJHM", .caption = "票据号码："}},
    };
    layout.columns =
        purchaseColumns("SCPH SCRQ YXQZ JLDW SL", "-ZKJE -PFJ -LSJ -HYJ JS SS -CKBM -CKMC HWBH -YXFL BZ");
    for (GridColumn& column : layout.columns) {
        if (sellingPrices.contains(column.field))
            column.times = "SL";
        if (column.field == "SL")
            column.button = CellButton::WhenCurrent;
    }
    layout.sums << "ZKJE" << sellingPrices;
    layout.footer = settlementBoxes("应付：", "本次现付：");
    layout.amountField = "YJS";
    layout.logged = true;
    return layout;
}

} // namespace

TFormCG_RKD::TFormCG_RKD(QWidget* parent)
    : PurchaseForm(std::make_unique<GoodsReceipt>(), describe(), parent) {
    addUpstreamSources();
    addImport();
    addLastPricesChoice("CheckBox_Price1", "DJ1");
    // With markups the selling prices follow from the purchase price.
    addPriceChoice("分部门填写售价", "CheckBox_Price2", "DJ2", receipt().pricesByDepartment)
        ->setVisible(!FormDM->JG_AUTO);
    refresh();
}

void TFormCG_RKD::lineButton(const Row& line, const QString& field) {
    if (field != "SL")
        return GoodsForm::lineButton(line, field);
    receipt().requireDrug(line);
    if (!line.flag("JG"))
        return;
    const double before = line.number("SL");
    InputSupervisionCodesIn(this, "RKD", "PurchaseWareHouseIn", receipt().head(), line, receipt().codes);
    if (line.number("SL") != before)
        receipt().cellChanged(line, "SL");
}

void TFormCG_RKD::runCommand(int command) {
    if (command == 405 && receipt().isAudited()) { // the codes can still be looked up
        if (const Row line = receipt().lines.current())
            lineButton(line, "SL");
        return;
    }
    PurchaseForm::runCommand(command);
}
