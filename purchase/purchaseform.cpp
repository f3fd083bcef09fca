/*
 * Builds the windows in which purchase documents are edited, on top of GoodsForm. Two free
 * functions first describe a window as data: its columns, then the header and footer boxes of
 * kinds that are settled in money. PurchaseForm adds the commands to that and leaves the rules to
 * the PurchaseDocument behind it. Each copy command takes the same path: the document tests the
 * kind of source, the user chooses a number, and the document adds the lines. A refusal is thrown
 * before anything is chosen, and an empty choice changes nothing.
 */
#include "purchase/purchaseform.h"

#include "core/net/bridge.h"
#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "core/ui/dialogs.h"
#include "documents/dialogs/dialogs.h"
#include "documents/paymentlines.h"
#include "documents/sources.h"
#include "purchase/upstreampickers.h"

#include <QAction>

// Columns come as words parted by single spaces: a "-" hides one, a "=" makes it read-only, and
// the word "prices" stands for the whole price group. "-BZ=" would give the field BZ, hidden and
// not editable.
DocumentLayout purchaseLayout(const QString& code, const QString& posts, const QString& columns) {
    // These stay read-only even without a "=".
    static const QStringList shownOnly = {"XH",   "YPTM", "YPMC", "YPGG", "JXMC", "CDMC",
                                          "SCCJ", "PZWH", "JLDW", "ZKJE", "CKMC"};
    static const QStringList summed = {"SL", "JE", "SE", "HJ", "ZKJE", "JS", "SS", "YDSL", "WDSL"};
    DocumentLayout layout{
        .name = "TFormCG_" + code, .caption = documentKind(code).title, .partners = "GHS", .posts = posts};
    // The space at the end keeps PZWH apart from the first of the caller's columns. Which prices
    // show depends on the tracked cost: DJ_HS and HJ if it is taxed, else DJ and JE.
    const QString drug = "XH YPBM YPTM YPMC YPGG JXMC CDMC SCCJ -PZWH ",
                  prices = lineRules().tracksTaxedCost() ? "-YJ -YJ_HS -ZK -DJ DJ_HS -JE -RT -SE HJ"
                                                         : "-YJ -YJ_HS -ZK DJ -DJ_HS JE -RT -SE -HJ";
    for (const QString& named : QString(drug + columns).replace("prices", prices).split(' ')) {
        const QString field = QString(named).remove('-').remove('=');
        layout.columns << GridColumn{.field = field,
                                     .editable = !named.contains('=') && !shownOnly.contains(field),
                                     .button = field == "ZK"                        ? CellButton::UpDown
                                               : field == "YPBM" || field == "CKBM" ? CellButton::WhenCurrent
                                                                                    : CellButton::None,
                                     .visible = !named.contains('-')};
        // Hidden columns are summed, too.
        if (summed.contains(field))
            layout.sums << field;
    }
    return layout;
}

// The word is put into captions and picks the field of the term: "付" gives FKQX and "付款期限(天)：",
// anything else SKQX. The layout must already have an SL column, so this comes after
// purchaseLayout.
void addSettlementBoxes(DocumentLayout& layout, const QString& handler, const QString& word) {
    const FieldBox term{.field = word == "付" ? "FKQX" : "SKQX",
                        .caption = word + "款期限(天)：",
                        .kind = FieldKind::Combo,
                        .choices = choicesOf(QStringList{"30", "50", "100", "270", "360"}),
                        .freeText = true};
    layout.header = {
        {partnerBox("供货商："), {.field = "RQ", .caption = "日期："}, invoiceKindBox(), remarkBox()},
        {departmentBox(), handlerBox(handler + "："), term, {.field = "PJHM", .caption = "票据号码："}}};
    layout.footer = {{methodBox(),
                      assignmentButton(),
                      {.field = "ZHJ", .caption = "总合计：", .readOnly = true},
                      {.field = "YJS", .caption = "应" + word + "：", .readOnly = true}},
                     QList<FieldBox>{{.field = "TJE", .caption = "调减："},
                                     {.field = "XJS", .caption = "本次现" + word + "："}} +
                         authorBoxes()};
    layout.column("SL").button = CellButton::WhenCurrent; // its supervision codes
    layout.amountField = "YJS";
    layout.balances = {"YUFYE", "YINFYE", "YINSYE"};
}

PurchaseForm::PurchaseForm(std::unique_ptr<PurchaseDocument> document, const DocumentLayout& layout,
                           QWidget* parent)
    : GoodsForm(std::move(document), layout, parent) {}

// Storehouses are shown where lines may differ in them.
void PurchaseForm::refresh() {
    GoodsForm::refresh();
    if (!purchase().isOpen() || !purchase().lines.has("CKBM"))
        return;
    // While the header names a storehouse, the two columns would only repeat it; an audited
    // document shows them in any case.
    const bool byLine = purchase().isAudited() || !purchase().places().hasStorehouse();
    for (const char* field : {"CKBM", "CKMC"})
        grid()->changeColumn(field, [&](GridColumn& column) { column.visible = byLine; });
}

QStringList PurchaseForm::pickDrugs() {
    return ChooseDrugs(this, {.supplier = purchase().head().text("DWBM")});
}

// Only for kinds whose document is also a PaymentLines: the cast to a reference throws
// std::bad_cast for others.
bool PurchaseForm::assignPayment() {
    auto& payment = dynamic_cast<PaymentLines&>(document());
    return AssignSettlement(this, document().head(), payment.settlement, payment.methods());
}

// When the document can't be edited, 406 goes to the base class like other commands.
void PurchaseForm::runCommand(int command) {
    if (command == 406 && canEdit())
        enterDiscount();
    else
        GoodsForm::runCommand(command);
}

// An empty key makes a choice that starts switched off and isn't remembered.
QCheckBox* PurchaseForm::addChoice(const QString& text, const QString& name, const QString& key,
                                   const std::function<void(bool)>& set) {
    auto* box = new QCheckBox(text, this);
    box->setObjectName(name);
    box->setFocusPolicy(Qt::NoFocus);
    // The remembered state is applied directly, before the signal is connected, so restoring it
    // neither writes it back nor refreshes the form.
    box->setChecked(!key.isEmpty() && FormDM->DefaultIni.flag(code(), key, false));
    set(box->isChecked());
    lineTools()->addWidget(box);
    // The key and the function are captured as copies, because the box outlives this call.
    connect(box, &QCheckBox::toggled, this, [=, this](bool on) {
        if (!key.isEmpty())
            FormDM->DefaultIni.keep(code(), key, on);
        perform({}, [&] { set(on); });
        refresh();
    });
    return box;
}

void PurchaseForm::addLastPriceChoice(const QString& name, const QString& key) {
    // The flag has to be set first, as repriceLines reads it and returns at once when it is off.
    // Switching the choice off therefore leaves the prices on the lines as they are.
    addChoice("使用当前供货商最近一次供货价格", name, key, [this](bool on) {
        purchase().lastSupplierPrices = on;
        if (canEdit())
            purchase().repriceLines();
    });
}

void PurchaseForm::addImport() {
    // A row needn't fill all of these: takeImported works out SL from JS and SS where it is 0, and
    // priceImported starts from whichever price or amount has a value.
    commands()->add("tbImport", "document-import", "导入[&I]", [this] {
        importLines("SCPH SCRQ YXQZ SL JS SS DJ DJ_HS JE RT SE HJ PFJ LSJ HYJ CKBM HWBH QYWD DHWD BZ");
    });
}

// --- copies

QMenu* PurchaseForm::addCopies() {
    // The letters follow "&" in the menu texts, so DHD ends in "(&D)". A source without an entry
    // here gets no letter.
    static const QHash<QString, QString> keys = {{"DHD", "D"}, {"SHD", "S"}, {"YSD", "Y"}, {"RKD", "R"}};
    QMenu* menu = addCommandMenu("tbCK", "edit-copy", "参考[&K]");
    for (const PurchaseDocument::Source& source : purchase().terms.sources)
        addMenuItem(menu, "PopupMenu1_" + source.code,
                    documentKind(source.code).title + "(&" + keys[source.code] + ")",
                    [this, source] { copy(source); });
    return menu;
}

void PurchaseForm::addUpstreamCopies(QMenu* menu) {
    // Whether the item is enabled is settled once, as the menu is built.
    addMenuItem(menu, "PopupMenu1_SK_CKD", "时空软件上游企业出库单(&K)", [this] {
        copyFromWholesaler();
    })->setEnabled(LoadUpstreamServiceUrl());
    addMenuItem(menu, "PopupMenu1_UP_CKD", "电子监管网上游企业出库单(&U)", [this] { copyFromNetwork(); });
}

// Answers the chosen number, or an empty text. The department is required first because the list
// is narrowed by the stock department.
QString PurchaseForm::chooseDocument(const QString& code, bool once, bool ofSupplier) {
    requireFilled(purchase().head(), "BMBM", "部门");
    return ChooseReferenceDocument(
        this,
        {.table = code + "_ZB",
         .title = documentKind(code).title,
         .department = purchase().stockDepartment(),
         .partner = ofSupplier ? purchase().head().text("DWBM") : QString(),
         .columns = {"ID",  "RQ",  "BMMC",  "DCBMMC", "DCCKMC", "DRBMMC", "DRCKMC", "DWMC", "ZSL", "ZJE",
                     "ZSE", "ZHJ", "JBRMC", "DHDD",   "LXR",    "LXDH",   "HTH",    "ZDR",  "SHR", "BZ"},
         .mode = once ? 4 : 0});
}

void PurchaseForm::copy(const PurchaseDocument::Source& source) {
    purchase().requireSource(source.code);
    if (const QString number = chooseDocument(source.code, source.once); !number.isEmpty())
        purchase().copyDocument(source, number, &asker());
}

void PurchaseForm::copyFromWholesaler() {
    // Where the quality rules hold, a bill passes only if the step before is "采购".
    purchase().requireSource(wholesalerBill);
    requireFilled(purchase().head(), "BMBM", "部门");
    const QString number = chooseWholesalerBill(this, purchase().stockDepartment());
    if (number.isEmpty())
        return;
    // The answer names only what no drug was found for; the message comes after the copying, not
    // instead of it.
    if (const QString unknown = purchase().copyWholesalerLines(UpstreamGetBillLines(number), number);
        !unknown.isEmpty())
        ShowLongMessage(this, "提示：", "未在[药品资料]中找到以下商品对应的药品信息：", unknown);
}

void PurchaseForm::copyFromNetwork() {
    purchase().requireSource(networkBill);
    requireFilled(purchase().head(), "BMBM", "部门");
    // Without a supplier in the header the query finds no DWBH, and the dialog gets an empty text.
    const auto bill = chooseNetworkBill(
        this, FormDM->MainConnection
                  ->value("select DWBH from BM_WLDW where BM = ?", {purchase().head().text("DWBM")})
                  .toString());
    if (!bill)
        return;
    if (const QString unknown = purchase().copyNetworkCodes(
            BridgeGetBillCodes(bill->type, bill->id, bill->enterprise), bill->enterprise, bill->id);
        !unknown.isEmpty())
        ShowLongMessage(this, "提示：", "未在[药品资料]中找到以下电子监管码对应的药品信息：", unknown);
}
