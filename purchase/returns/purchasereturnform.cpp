#include "purchase/returns/purchasereturnform.h"

#include "core/rules/context.h"
#include "documents/dialogs/dialogs.h"

static DocumentLayout describe() {
    DocumentLayout layout = purchaseLayout("THD", "库管岗");
    layout.header = {
        {partnerBox("供货商："), {.field = "RQ", .caption = "日期："}, invoiceKindBox(), remarkBox()},
        {departmentBox(),
         handlerBox("退货人："),
         termBox("SKQX", "收款期限(天)："),
         {.field = "PJHM", .caption = "票据号码："}}};
    layout.columns = purchaseColumns("SCPH SCRQ YXQZ JLDW SL", "-ZKJE JS SS -CKBM -CKMC HWBH");
    for (GridColumn& column : layout.columns) {
        if (column.field == "SCPH" || column.field == "SL")
            column.button = CellButton::WhenCurrent;
        else if (QStringList{"SCRQ", "YXQZ", "CKBM"}.contains(column.field)) // else the stock says them
            column.editable = FormDM->AllowNegativeStock;
        else if (column.field == "HWBH")
            column.editable = false;
    }
    layout.sums << "ZKJE";
    layout.footer = settlementBoxes("应收：", "本次现收：");
    layout.footer.last().last().caption = "复核人：";
    layout.amountField = "YJS";
    layout.reviewed = true;
    return layout;
}

TFormCG_THD::TFormCG_THD(QWidget* parent)
    : PurchaseForm(std::make_unique<PurchaseReturn>(), describe(), parent) {
    addLastPricesChoice("CheckBox_Price", {});
    refresh();
}

QStringList TFormCG_THD::pickDrugs() {
    return ChooseStockDrugs(this, {.department = goods().stockDepartment(), .documentKind = "THD"});
}

void TFormCG_THD::lineButton(const Row& line, const QString& field) {
    if (field != "SL" && field != "SCPH")
        return PurchaseForm::lineButton(line, field);
    goods().requireDrug(line);
    if (field == "SL")
        return enterCodes(line);
    if (line.text("CB") != "A")
        return;
    if (const auto chosen = ChooseBatch(this, goods().stockDepartment(), {}, line.text("YPBM"), "THD"))
        goods().takeBatch(line, chosen->batch, chosen->storehouse);
}

void TFormCG_THD::enterCodes(const Row& line) {
    if (!line.flag("JG"))
        return;
    if (line.text("CB") == "A" && line.isEmpty("SCPH"))
        throw CheckFailure("请先输入[生产批号]！", "SCPH", goods().lines.positionOf(line));
    const double before = line.number("SL");
    InputSupervisionCodesOut(this, "THD", goods().head(), line, goods().codes);
    if (line.number("SL") != before)
        goods().cellChanged(line, "SL");
}
