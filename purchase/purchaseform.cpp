#include "purchase/purchaseform.h"

#include "core/net/bridge.h"
#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "core/ui/dialogs.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "purchase/upstreampicker.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QMenu>

namespace {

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

DocumentLayout purchaseLayout(const QString& kind, const QString& posts) {
    DocumentLayout layout;
    layout.name = "TFormCG_" + kind;
    layout.caption = documentKind(kind).title;
    layout.sums = {"SL", "JE", "SE", "HJ", "JS", "SS"};
    layout.costColumns = "[YJ][YJ_HS][ZK][DJ][DJ_HS][JE][HJ]";
    layout.partners = "GHS";
    layout.balances = {"YUFYE", "YINFYE", "YINSYE"};
    layout.posts = posts;
    return layout;
}

QList<GridColumn> purchaseColumns(const QString& beforePrices, const QString& behindPrices) {
    static const QStringList onlyShown =
        QString("XH YPTM YPMC YPGG JXMC CDMC SCCJ PZWH JLDW ZKJE CKMC YDSL WDSL KCSL").split(' ');
    const QString all = "XH YPBM YPTM YPMC YPGG JXMC CDMC SCCJ -PZWH " + beforePrices +
                        " -YJ -YJ_HS -ZK DJ -DJ_HS JE -RT -SE -HJ " + behindPrices;
    QList<GridColumn> columns;
    for (const QString& name : all.split(' ')) {
        GridColumn column{.field = name.section('-', -1), .visible = !name.startsWith('-')};
        column.editable = !onlyShown.contains(column.field);
        column.cost = column.field == "SE" || column.field == "ZKJE"; // the price can be worked out from them
        if (column.field == "YPBM" || column.field == "CKBM")
            column.button = CellButton::WhenCurrent;
        if (column.field == "YXFL") {
            column.kind = CellKind::Pick;
            column.choices = choicesOf(LoadCodeList("BM_YXFL"), "MC", "MC");
        }
        columns << column;
    }
    return columns;
}

FieldBox termBox(const QString& field, const QString& caption) {
    return {.field = field,
            .caption = caption,
            .kind = FieldKind::Combo,
            .choices = choicesOf(QStringList{"30", "50", "100", "270", "360"}),
            .freeText = true};
}

QList<QList<FieldBox>> settlementBoxes(const QString& due, const QString& paidNow) {
    QList<FieldBox> first = {methodBox(), assignmentButton()};
    if (!FormDM->HideCost())
        first << FieldBox{.field = "ZHJ", .caption = "总合计：", .readOnly = true}
              << FieldBox{.field = "YJS", .caption = due, .readOnly = true};
    return {first, QList<FieldBox>{{.field = "TJE", .caption = "调减：", .readOnly = !hasOtherRight("JETJ")},
                                   {.field = "XJS", .caption = paidNow}} +
                       authorBoxes()};
}

PurchaseForm::PurchaseForm(std::unique_ptr<PurchaseDocument> document, const DocumentLayout& layout,
                           QWidget* parent)
    : GoodsForm(std::move(document), layout, parent) {
    const QList<CopySource> sources = purchase().sources();
    if (sources.size() == 1 && purchase().kind.settledByOthers) {
        commands()->add("tbCK", "edit-copy", "参考[&K]",
                        [this, sources] { edit([&] { copyFrom(sources[0]); }); });
        return;
    }
    references_ = addMenu("tbCK", "edit-copy", "参考[&K]");
    for (const CopySource& source : sources)
        addSource(references_, "PopupMenu1_" + source.kind, source.caption,
                  [this, source] { copyFrom(source); });
}

QMenu* PurchaseForm::addMenu(const QString& name, const QString& icon, const QString& text) {
    auto* menu = new QMenu(this);
    commands()->add(name, icon, text, [this, menu, name] {
        const QWidget* button = commands()->widgetForAction(findChild<QAction*>(name));
        menu->popup(button->mapToGlobal(button->rect().bottomLeft()));
    });
    return menu;
}

QAction* PurchaseForm::addSource(QMenu* menu, const QString& name, const QString& text,
                                 const std::function<void()>& run) {
    QAction* item = menu->addAction(text);
    item->setObjectName(name);
    connect(item, &QAction::triggered, this, [this, run] {
        edit([&] {
            requireFilled(purchase().head(), "BMBM", "部门");
            run();
        });
    });
    return item;
}

void PurchaseForm::copyFrom(const CopySource& source) {
    requireFilled(purchase().head(), "BMBM", "部门");
    const QString number = ChooseReferenceDocument(
        this, {.table = source.kind + "_ZB",
               .title = documentKind(source.kind).title,
               .department = purchase().stockDepartment(),
               .partner = source.summed ? QString() : purchase().head().text("DWBM"),
               .columns = {"RQ", "BMMC", "DWMC", "DCBMMC", "DCCKMC", "DRBMMC", "DRCKMC", "ZSL", "ZJE", "ZSE",
                           "ZHJ", "JBRMC", "DHDD", "LXR", "LXDH", "HTH", "ZDR", "SHR", "BZ"},
               .mode = source.once ? 4 : 0,
               .atCost = true});
    if (!number.isEmpty())
        purchase().copy(source, number);
}

void PurchaseForm::addUpstreamSources() {
    const auto tell = [this](const QString& label, const QStringList& unknown) {
        if (!unknown.isEmpty())
            ShowLongMessage(this, "提示：", label, unknown.join('\n'));
    };
    addSource(references_, "PopupMenu1_SK_CKD", "批发商上游企业出库单(&S)", [this, tell] {
        const UpstreamBill bill = ChooseWholesalerBill(this, purchase().stockDepartment());
        if (!bill.number.isEmpty())
            tell("未在[药品资料]中找到以下上游药品编码对应的药品信息：",
                 purchase().copyWholesalerLines(UpstreamGetBillLines(bill.number)));
    })->setEnabled(LoadUpstreamServiceUrl());
    addSource(references_, "PopupMenu1_UP_CKD", "电子监管网上游企业出库单(&U)", [this, tell] {
        const QVariant known = FormDM->MainConnection->value("select DWBH from BM_WLDW where BM = ?",
                                                             {purchase().head().text("DWBM")});
        const UpstreamBill bill = ChooseNetworkBill(this, known.toString());
        if (!bill.number.isEmpty())
            tell("未在[药品资料]中找到以下电子监管码对应的药品信息：",
                 purchase().copyNetworkCodes(BridgeGetBillCodes(bill.type, bill.number, bill.enterprise),
                                             bill.enterprise));
    });
}

void PurchaseForm::addImport() {
    QList<ImportField> fields = importFields;
    fields.removeIf([this](const ImportField& field) { return !purchase().lines.has(field.field); });
    commands()->add("tbImport", "document-import", "导入[&I]", [this, fields] { importLines(fields); });
}

void PurchaseForm::addLastPricesChoice(const QString& name, const QString& key) {
    addPriceChoice("使用当前供货商最近一次供货价格", name, key, purchase().lastSupplierPrices);
}

QCheckBox* PurchaseForm::addPriceChoice(const QString& text, const QString& name, const QString& key,
                                        bool& choice) {
    auto* box = new QCheckBox(text, this);
    box->setObjectName(name);
    choice = !key.isEmpty() && FormDM->DefaultIni.flag(code(), key, false);
    box->setChecked(choice);
    lineTools()->addWidget(box);
    connect(box, &QCheckBox::toggled, this, [this, key, &choice](bool on) {
        choice = on;
        perform({}, [&] {
            if (!key.isEmpty())
                FormDM->DefaultIni.set(code(), key, on);
            if (canEdit()) // the lines are priced anew for this supplier
                purchase().enterPartner(purchase().head().text("DWBM"), false, asker());
        });
        refresh();
    });
    return box;
}

void PurchaseForm::refresh() {
    GoodsForm::refresh();
    if (!purchase().isOpen() || !purchase().lines.has("CKBM"))
        return;
    const bool byLine = purchase().isAudited() || !purchase().places().hasStorehouse();
    for (const char* field : {"CKBM", "CKMC"})
        grid()->changeColumn(field, [&](GridColumn& column) { column.visible = byLine; });
}

QStringList PurchaseForm::pickDrugs() {
    return ChooseDrugs(this, {.supplier = purchase().head().text("DWBM")});
}

void PurchaseForm::runCommand(int command) {
    if (command == 406 && canEdit() && purchase().header.has("ZDZK"))
        return enterDiscount();
    GoodsForm::runCommand(command);
}
