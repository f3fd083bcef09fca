#include "purchase/goodsreceiptform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QPushButton>

namespace {

DocumentLayout describe() {
    DocumentLayout layout;
    layout.name = "TFormCG_RKD";
    layout.caption = "采购入库单";
    layout.header = {
        {partnerBox("供货商："), {.field = "RQ", .caption = "日期："}, invoiceKindBox(), remarkBox()},
        {departmentBox(),
         handlerBox("入库人："),
         {.field = "FKQX",
          .caption = "付款期限(天)：",
          .kind = FieldKind::Combo,
          .choices = choicesOf(QStringList{"30", "50", "100", "270", "360"}),
          .freeText = true},
         {.field = "PJHM", .caption = "票据号码："}},
    };
    layout.columns = {
        {.field = "XH"},
        {.field = "YPBM", .editable = true, .button = CellButton::WhenCurrent},
        {.field = "YPTM"},
        {.field = "YPMC"},
        {.field = "YPGG"},
        {.field = "JXMC"},
        {.field = "CDMC"},
        {.field = "SCCJ"},
        {.field = "PZWH", .visible = false},
        {.field = "SCPH", .editable = true},
        {.field = "SCRQ", .editable = true},
        {.field = "YXQZ", .editable = true},
        {.field = "JLDW"},
        {.field = "SL", .editable = true, .button = CellButton::WhenCurrent},
        {.field = "YJ", .editable = true, .visible = false},
        {.field = "YJ_HS", .editable = true, .visible = false},
        {.field = "ZK", .editable = true, .visible = false},
        {.field = "DJ", .editable = true},
        {.field = "DJ_HS", .editable = true, .visible = false},
        {.field = "JE", .editable = true},
        {.field = "RT", .editable = true, .visible = false},
        {.field = "SE", .editable = true, .visible = false},
        {.field = "HJ", .editable = true, .visible = false},
        {.field = "ZKJE", .visible = false},
        {.field = "PFJ", .editable = true, .times = "SL", .visible = false},
        {.field = "LSJ", .editable = true, .times = "SL", .visible = false},
        {.field = "HYJ", .editable = true, .times = "SL", .visible = false},
        {.field = "JS", .editable = true},
        {.field = "SS", .editable = true},
        {.field = "CKBM", .editable = true, .button = CellButton::WhenCurrent, .visible = false},
        {.field = "CKMC", .visible = false},
        {.field = "HWBH", .editable = true},
        {.field = "YXFL",
         .editable = true,
         .kind = CellKind::Pick,
         .choices = choicesOf(LoadCodeList("BM_YXFL"), "MC", "MC"),
         .visible = false},
        {.field = "BZ", .editable = true},
    };
    layout.sums = {"SL", "JE", "SE", "HJ", "ZKJE", "PFJ", "LSJ", "HYJ", "JS", "SS"};
    layout.costColumns = "[YJ][YJ_HS][ZK][DJ][DJ_HS][JE][HJ]";
    const bool seesAmounts = !FormDM->HideCost();
    layout.footer = {{methodBox(), assignmentButton()}};
    if (seesAmounts)
        layout.footer[0] << FieldBox{.field = "ZHJ", .caption = "总合计：", .readOnly = true}
                         << FieldBox{.field = "YJS", .caption = "应付：", .readOnly = true};
    layout.footer << QList<FieldBox>{{.field = "TJE",
                                      .caption = "调减：",
                                      .readOnly = !hasOtherRight("JETJ")},
                                     {.field = "XJS", .caption = "本次现付："}} +
                         authorBoxes();
    layout.amountField = "YJS";
    layout.partners = "GHS";
    layout.balances = {"YUFYE", "YINFYE", "YINSYE"};
    layout.posts = "库管岗";
    layout.logged = true;
    return layout;
}

// What a workbook may bring for a line.
const QList<ImportField> importFields = {{"YPBM", "药品编码", false, "BM_YP"},
                                         {"YPTM", "药品条码"},
                                         {"YPMC", "药品名称"},
                                         {"YPGG", "规格"},
                                         {"SCPH", "生产批号"},
                                         {"SCRQ", "生产日期"},
                                         {"YXQZ", "有效期至"},
                                         {"SL", "数量"},
                                         {"JS", "件数"},
                                         {"SS", "散数"},
                                         {"DJ", "单价"},
                                         {"DJ_HS", "含税单价"},
                                         {"JE", "金额"},
                                         {"RT", "税率"},
                                         {"SE", "税额"},
                                         {"HJ", "价税合计"},
                                         {"PFJ", "批发价"},
                                         {"LSJ", "零售价"},
                                         {"HYJ", "会员价"},
                                         {"CKBM", "仓库编码"},
                                         {"HWBH", "货位编号"},
                                         {"BZ", "备注"}};

} // namespace

TFormCG_RKD::TFormCG_RKD(QWidget* parent) : GoodsForm(std::make_unique<GoodsReceipt>(), describe(), parent) {
    commands()->add("tbImport", "document-import", "导入[&I]", [this] { importLines(importFields); });
    addPriceChoice("使用当前供货商最近一次供货价格", "CheckBox_Price1", "DJ1",
                   &GoodsReceipt::lastSupplierPrices);
    // With markups the selling prices follow from the purchase price.
    addPriceChoice("分部门填写售价", "CheckBox_Price2", "DJ2", &GoodsReceipt::pricesByDepartment)
        ->setVisible(!FormDM->JG_AUTO);
    refresh();
}

QCheckBox* TFormCG_RKD::addPriceChoice(const QString& text, const QString& name, const QString& key,
                                       bool GoodsReceipt::*choice) {
    auto* box = new QCheckBox(text, this);
    box->setObjectName(name);
    box->setChecked(FormDM->DefaultIni.flag("RKD", key, false));
    receipt().*choice = box->isChecked();
    lineTools()->addWidget(box);
    connect(box, &QCheckBox::toggled, this, [=, this](bool on) {
        receipt().*choice = on;
        perform({}, [&] {
            FormDM->DefaultIni.set("RKD", key, on);
            if (canEdit()) // the lines are priced anew for this supplier
                receipt().enterPartner(receipt().head().text("DWBM"), false, asker());
        });
        refresh();
    });
    return box;
}

void TFormCG_RKD::refresh() {
    GoodsForm::refresh();
    if (!receipt().isOpen())
        return;
    const bool byLine = receipt().isAudited() || !receipt().places().hasStorehouse();
    for (const char* field : {"CKBM", "CKMC"})
        grid()->changeColumn(field, [&](GridColumn& column) { column.visible = byLine; });
}

QStringList TFormCG_RKD::pickDrugs() {
    return ChooseDrugs(this, {.supplier = receipt().head().text("DWBM")});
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
    if (command == 406 && canEdit())
        return enterDiscount();
    GoodsForm::runCommand(command);
}
