/*
 * Registers the stock windows under their menus and tells the program how to make the stock
 * documents it receives. registerStockWindows() is the one entry point and calls the static
 * helpers, which group the windows by subject. A registration ties a key, a menu place and a code
 * to a function that creates the form. Two function variables are also set here, through which
 * other code reaches the unpacking dialogs.
 */
#include "stock/windows.h"

#include "core/ui/windows.h"
#include "documents/received.h"
#include "masterdata/records/recordwindows.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "stock/forms.h"
#include "stock/opening/opening.h"
#include "stock/prices/pricedocument.h"
#include "stock/simplestockform.h"
#include "stock/transfer/arrival.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"

// Shared by the windows outside the opening group, so that they land in one menu; a differing text
// would name another.
static const QString stockMenu = "库存管理(&K)";

// Just the transfer itself names documents; the two arrival windows are steps on the way of a
// transfer.
static void registerTransfers() {
    registerWindow({.key = "KC_DBD",
                    .caption = "调拨单(&D)",
                    .menu = stockMenu,
                    .code = 3101,
                    .create = transferForm,
                    .documents = "DBD_ZB,DCD,DRD,调拨单",
                    .review = "复核",
                    .icon = "go-next"});
    // Receipt and acceptance use one form, told apart by the step. The lambda binds that step,
    // because create is called with the parent alone.
    registerWindow({.key = "KC_DRSH",
                    .caption = "调入收货(&H)",
                    .menu = stockMenu,
                    .code = 3111,
                    .create = [](QWidget* parent) { return arrivalForm(receiptStep, parent); },
                    .icon = "go-down"});
    registerWindow({.key = "KC_DRYS",
                    .caption = "调入验收(&A)",
                    .menu = stockMenu,
                    .code = 3112,
                    .create = [](QWidget* parent) { return arrivalForm(acceptanceStep, parent); },
                    .icon = "dialog-ok"});
}

// Unpacking and assembly can pass their form functions directly as create, since these take just
// the parent.
static void registerRepacking() {
    registerWindow({.key = "KC_CLD",
                    .caption = "拆零单(&C)",
                    .menu = stockMenu,
                    .code = 3108,
                    .create = unpackingForm,
                    .documents = "CLD_ZB,拆零单",
                    .icon = "edit-cut"});
    registerWindow({.key = "KC_ZZD",
                    .caption = "组装单(&Z)",
                    .menu = stockMenu,
                    .code = 3109,
                    .create = assemblyForm,
                    .documents = "ASS_ZB,组装单",
                    .icon = "edit-copy"});
    // Until these assignments have run, callers of the two variables don't reach the functions in
    // this module, so registration has to come before any use.
    showDrugSplit = showUnpackingDefinition;
    unpackQuickly = showQuickUnpacking;
}

// Opening balances go under system maintenance instead of the stock menu. Of the three, the drug
// stock alone is kept as a document and names its table; partners and accounts have none to list.
static void registerOpening() {
    const QString menu = "系统维护(&X)/期初建帐";
    registerWindow({.key = "ZT_YPKC",
                    .caption = "期初药品库存",
                    .menu = menu,
                    .code = 9921,
                    .create = openingStockForm,
                    .documents = "QCKCD_ZB,期初库存单",
                    .icon = "document-edit"});
    registerWindow({.key = "ZT_WLYE",
                    .caption = "期初往来余额",
                    .menu = menu,
                    .code = 9922,
                    .create = openingPartnersForm,
                    .icon = "document-edit"});
    registerWindow({.key = "ZT_KMYE",
                    .caption = "期初科目余额",
                    .menu = menu,
                    .code = 9923,
                    .create = openingAccountsForm,
                    .icon = "document-edit"});
}

// Price adjustment and promotion share priceForm and differ in the kind bound by their lambdas, as
// the arrival steps do.
static void registerAdjustments() {
    registerWindow({.key = "KC_PDD",
                    .caption = "盘点单(&P)",
                    .menu = stockMenu,
                    .code = 3107,
                    .create = stocktakingForm,
                    .documents = "PDD_ZB,盘点单",
                    .icon = "document-edit"});
    // This document is listed under two titles, the caption and a shorter one, so both must stay
    // in the list.
    registerWindow({.key = "KC_TZD",
                    .caption = "库存成本差额调整单(&T)",
                    .menu = stockMenu,
                    .code = 3102,
                    .create = costAdjustmentForm,
                    .documents = "TZD_ZB,库存成本差额调整单,库存调整单",
                    .icon = "document-edit"});
    registerWindow({.key = "KC_TJD",
                    .caption = "调价单(&J)",
                    .menu = stockMenu,
                    .code = 3113,
                    .create = [](QWidget* parent) { return priceForm(adjustmentKind, parent); },
                    .documents = "TJD_ZB,调价单",
                    .icon = "document-edit"});
    registerWindow({.key = "KC_CXD",
                    .caption = "促销单(&X)",
                    .menu = stockMenu,
                    .code = 3114,
                    .create = [](QWidget* parent) { return priceForm(promotionKind, parent); },
                    .documents = "CXD_ZB,促销单",
                    .icon = "document-edit"});
}

// The first value is the code by which a received document finds its maker. Losses, overages and
// other movements are one class with four kinds, so the kind must match the code. Unpacking is
// made without a department and is therefore never the quick one.
static void registerReceivedKinds() {
    // The transfer alone gives a third value, a field name, besides its code and maker.
    registerReceivedKind({"DBD", maker<Transfer>(), "YSRQ"});
    registerReceivedKind({"BSD", maker<SimpleStockDocument>(lossKind)});
    registerReceivedKind({"BYD", maker<SimpleStockDocument>(overageKind)});
    registerReceivedKind({"ORD", maker<SimpleStockDocument>(otherInKind)});
    registerReceivedKind({"OCD", maker<SimpleStockDocument>(otherOutKind)});
    registerReceivedKind({"PDD", maker<Stocktaking>()});
    registerReceivedKind({"TZD", maker<CostAdjustment>()});
    registerReceivedKind({"CLD", maker<Unpacking>()});
    registerReceivedKind({"ASS", maker<Assembly>()});
}

// The four simple documents differ just in data, so they are registered from a table instead of by
// a helper of their own.
void registerStockWindows() {
    registerReceivedKinds();
    registerTransfers();
    struct Entry {
        // Held by reference, so the kind must outlive the entry; the lambda below relies on this
        // too.
        const SimpleStockKind& kind;
        QString key, caption, mnemonic, icon;
        int code;
    };
    // The entries are gone after the loop while create is called much later. The lambda therefore
    // copies the texts and keeps the address of the kind itself, not of the entry. From KC_BSD
    // come the form name TFormKC_BSD and the menu caption 报损单(&S); the form and the document list
    // get the caption without its mnemonic.
    for (const Entry& entry :
         std::initializer_list<Entry>{{lossKind, "KC_BSD", "报损单", "(&S)", "edit-delete", 3103},
                                      {overageKind, "KC_BYD", "报溢单", "(&Y)", "list-add", 3104},
                                      {otherInKind, "KC_ORD", "其它入库单", "(&I)", "go-down", 3105},
                                      {otherOutKind, "KC_OCD", "其它出库单", "(&O)", "go-up", 3106}})
        registerWindow(
            {.key = entry.key,
             .caption = entry.caption + entry.mnemonic,
             .menu = stockMenu,
             .code = entry.code,
             .create = [kind = &entry.kind, name = "TForm" + entry.key, caption = entry.caption](
                           QWidget* parent) { return new SimpleStockForm(*kind, name, caption, parent); },
             .documents = entry.kind.code + "_ZB," + entry.caption,
             .icon = entry.icon});
    registerRepacking();
    registerAdjustments();
    registerOpening();
}
