/*
 * Enters the report windows in the application's window registry, each with its key, caption, menu
 * place, code and icon. A table groups them by menu, and a double loop turns each entry into one
 * registerWindow call. Nothing is built at that time: an entry holds a pointer to the function
 * that makes its ReportDefinition, and this is called when the window is created.
 */
#include "reports/windows.h"

#include "core/ui/windows.h"
#include "reports/documentreports.h"
#include "reports/finder.h"
#include "reports/money/moneyreports.h"
#include "reports/movements.h"
#include "reports/sales/salesreports.h"
#include "reports/stock/drugledger.h"
#include "reports/stock/stockreports.h"

void registerReportWindows() {
    // The definition is a function and not a finished report, since making one may query the
    // database, as the transfer reports do for their departments. Each window thus starts with
    // fresh lists.
    struct Entry {
        QString key, caption;
        ReportDefinition (*definition)();
        QString icon, toolbar = {};
    };
    // The entries are numbered on from the code in their order: CG001 gets 7101, CG002 7102 and
    // CX_LSZ_CG 7106. An entry put in the middle shifts the codes behind it, one at the end
    // doesn't. The menus start 100 apart, so more than 100 entries would run into the next one.
    struct Menu {
        QString name;
        int code; // of its first entry
        QList<Entry> entries;
    };
    // A menu without a name puts its entries straight under 业务报表, as the last one does. A fifth
    // value in an entry is its toolbar text, which the stock detail has.
    const QList<Menu> menus = {
        {"采购报表",
         7101,
         {{"CG001", "采购订单汇总表", purchaseOrderSummary, "view-list-details"},
          {"CG002", "采购订单明细表", purchaseOrderDetail, "view-list-text"},
          {"CG101", "采购开单汇总表", purchaseSummary, "view-list-details"},
          {"CG102", "采购开单明细表", purchaseDetail, "view-list-text"},
          {"CG103", "药品进价分析表", purchasePrices, "view-list-text"},
          {"CX_LSZ_CG", "药品采购流水帐", purchaseJournal, "view-list-text"}}},
        {"销售报表",
         7201,
         {{"XS001", "销售订单汇总表", salesOrderSummary, "view-list-details"},
          {"XS002", "销售订单明细表", salesOrderDetail, "view-list-text"},
          {"XS101", "销售开单汇总表", salesSummary, "view-list-details"},
          {"XS102", "销售开单明细表", salesDetail, "view-list-text"},
          {"XS_CFMXB", "处方销售明细表", prescriptionSales, "view-list-text"},
          {"XS_GHSXSFX", "供货商销售分析表", supplierSales, "view-list-text"},
          {"XS_ZX", "滞销药品明细表", slowMovers, "view-list-text"},
          {"XS_LXB", "药品销售流向表", salesFlow, "view-list-text"},
          {"XS_TC", "员工提成明细表", staffCommissions, "view-list-details"},
          {"XS_KD_RBB", "销售开单日报表", salesByHour, "view-list-details"},
          {"XS_SK_MXB", "销售收款明细表", salesTakings, "view-list-details"},
          {"XS_KLFXB", "销售客流分析表", customerFlow, "view-list-details"},
          {"CX_LSZ_XS", "药品销售流水帐", salesJournal, "view-list-text"}}},
        {"库存报表",
         7301,
         {{"KC_KCMX", "药品库存明细表", stockDetail, "package-x-generic", "库存"},
          {"Kc001", "药品库存汇总表", stockSummary, "view-list-details"},
          {"Kc002", "药品效期报警表", expiryAlarm, "appointment-reminder"},
          {"Kc003", "药品库存报警表", stockAlarm, "dialog-warning"},
          {"Kc005", "药品库存分析表", stockAnalysis, "view-list-details"},
          {"KC_ZJBDB", "药品增减变动表", stockChanges, "view-list-details"},
          {"KC_TZ", "药品进销存台帐", drugLedger, "view-list-text"},
          {"KC_JRMXB", "借入药品明细表", borrowedDrugs, "view-list-text"},
          {"KC_JCMXB", "借出药品明细表", lentDrugs, "view-list-text"},
          {"KC_DCHZB", "调出药品汇总表", sentSummary, "view-list-details"},
          {"KC_DCMXB", "调出药品明细表", sentDetail, "view-list-text"},
          {"KC_DRHZB", "调入药品汇总表", receivedSummary, "view-list-details"},
          {"KC_DRMXB", "调入药品明细表", receivedDetail, "view-list-text"}}},
        {"结算报表",
         7401,
         {{"JS_SFKHZB", "收款付款情况汇总表", receiptsAndPayments, "view-list-details"},
          {"JS_SFKMXB", "收款付款情况明细表", receiptsAndPaymentsByMethod, "view-list-details"},
          {"JS_SFKFXB", "收款付款情况分析表", receiptsAndPaymentsByDocument, "view-list-text"},
          {"JS103", "应收应付账款明细表", partnerBalances, "view-financial-list"},
          {"JS106", "应收应付账款分析表", balanceAnalysis, "view-list-text"},
          {"JS108", "未结清业务单据清册", unsettledDocuments, "view-list-text"}}},
        {"", 7501, {{"CX_FindDJ", "业务单据查找(&F)", documentFinder, "edit-find"}}},
    };
    for (const Menu& menu : menus) {
        int code = menu.code;
        // The create function keeps a copy of the pointer, not a reference to the entry, because
        // the table is gone once registration is over.
        for (const Entry& entry : menu.entries)
            registerWindow(
                {.key = entry.key,
                 .caption = entry.caption,
                 .menu = menu.name.isEmpty() ? QString("业务报表(&R)") : "业务报表(&R)/" + menu.name,
                 .code = code++,
                 .create = [make =
                                entry.definition](QWidget* parent) { return new ReportForm(make(), parent); },
                 .icon = entry.icon,
                 .toolbar = entry.toolbar});
    }
}
