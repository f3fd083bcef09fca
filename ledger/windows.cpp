/*
 * Registers the ledger's windows for the menu: books, fixed assets, payroll and attendance. An
 * entry has either a create function, which returns a new widget for a parent, or a run function,
 * which carries out a dialog or a task for an owner. The forms are built inside these functions,
 * so registering opens none of them. The codes are partly written out and partly counted up in
 * loops, so the ranges have to be kept apart by hand.
 */
#include "ledger/windows.h"

#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "ledger/assets/assetcardform.h"
#include "ledger/assets/assetlists.h"
#include "ledger/assets/depreciationform.h"
#include "ledger/attendance/attendanceform.h"
#include "ledger/books/accountreports.h"
#include "ledger/books/carryforwardform.h"
#include "ledger/books/statementreports.h"
#include "ledger/books/voucherform.h"
#include "ledger/books/vouchergeneratorform.h"
#include "ledger/books/voucherquery.h"
#include "ledger/payroll/payrollform.h"

namespace {

// Initialized at program start like other globals, so registerLedgerWindows() must not be called
// from the initializer of a global in another file.
const QString menu = "帐务管理(&Z)";

void registerBooks() {
    // The documents entry joins a table and its caption with a comma.
    registerWindow({.key = "ZW_JZPZ",
                    .caption = "登记记帐凭证(&D)",
                    .menu = menu,
                    .code = 8101,
                    .create = [](QWidget* parent) { return new TFormZW_Jzpz(parent); },
                    .documents = "JZPZ_ZB,记帐凭证",
                    .icon = "view-financial-account"});
    // The form is a temporary that lives until runDialog() has returned, so nothing has to delete
    // it.
    registerWindow({.key = "ZW_MakeJzpz",
                    .caption = "编制记帐凭证(&B)",
                    .menu = menu,
                    .code = 8102,
                    .run = [](QWidget* owner) { runDialog(TFormZW_MakeJzpz(owner)); },
                    .icon = "view-financial-transfer-reconcile"});
    registerWindow({.key = "ZW_JzpzQuery",
                    .caption = "凭证查询(&Q)",
                    .menu = menu,
                    .code = 8103,
                    .create = voucherQuery,
                    .icon = "edit-find"});
    registerWindow({.key = "ZW_JZ",
                    .caption = "结转损益(&J)",
                    .menu = menu,
                    .code = 8104,
                    .run = [](QWidget* owner) { runDialog(TFormZW_JZ(owner)); },
                    .icon = "view-financial-transfer-reconcile"});

    // Hides the Report of the print headers inside this function. It holds a pointer to the
    // function rather than a finished definition, so the definition is made when a window is
    // created.
    struct Report {
        QString key, caption;
        ReportDefinition (*definition)();
    };
    // Counted along the list: ZW_ZZ gets 8111 and ZW_ZCFZB 8116. An entry put in between would
    // shift the codes of those after it.
    int code = 8111;
    // The lambda below copies the function pointer into make, because the list and the loop's
    // reference no longer exist when a window is opened.
    for (const Report& report :
         {Report{"ZW_ZZ", "总账(&Z)", generalLedger}, Report{"ZW_MXZ", "明细账(&M)", subsidiaryLedger},
          Report{"ZW_KMYEB", "科目余额表(&Y)", accountBalanceTable},
          Report{"ZW_KMSSPHB", "科目试算平衡表(&S)", trialBalanceTable},
          Report{"ZW_LRB", "利润表(&L)", incomeStatementReport},
          Report{"ZW_ZCFZB", "资产负债表(&F)", balanceSheetReport}})
        registerWindow(
            {.key = report.key,
             .caption = report.caption,
             .menu = menu,
             .code = code++,
             .create = [make = report.definition](QWidget* parent) { return new ReportForm(make(), parent); },
             .icon = "view-financial-list"});
}

void registerAssets() {
    // The part after the slash puts these entries in a submenu of the ledger's menu.
    const QString assets = menu + "/固定资产(&A)";
    // The loop uses 8121 to 8123 and the next entry has 8124 written out, so a fourth action here
    // would need the later codes moved.
    int code = 8121;
    // The three entries share the key FA_Change and differ in caption, code and action. The action
    // is copied into the lambda, which outlives the loop.
    for (const auto& [caption, action] : {std::pair("固定资产增加(&A)", AssetCard::Add),
                                          {"固定资产减少(&C)", AssetCard::Reduce},
                                          {"固定资产修改(&M)", AssetCard::Edit}})
        registerWindow({.key = "FA_Change",
                        .caption = caption,
                        .menu = assets,
                        .code = code++,
                        .run =
                            [action = action](QWidget* owner) {
                                TFormFA_Change card(owner, action);
                                runDialog(card);
                            },
                        .icon = "document-edit"});
    registerWindow({.key = "FA_InputWork",
                    .caption = "月工作量输入(&W)",
                    .menu = assets,
                    .code = 8124,
                    .run = enterWorkVolumes,
                    .icon = "document-edit"});
    registerWindow({.key = "FA_Depreciation",
                    .caption = "固定资产折旧(&Z)",
                    .menu = assets,
                    .code = 8125,
                    .create = depreciationWindow,
                    .icon = "view-financial-transfer-reconcile"});
    // assetList() is called inside the lambda, so a window gets a definition made at the moment it
    // is opened.
    registerWindow({.key = "FA_List",
                    .caption = "固定资产清单(&L)",
                    .menu = assets,
                    .code = 8126,
                    .create = [](QWidget* parent) { return new ReportForm(assetList(), parent); },
                    .icon = "view-financial-list"});
    registerWindow({.key = "FA_Changes",
                    .caption = "固定资产变动情况(&B)",
                    .menu = assets,
                    .code = 8127,
                    .create = [](QWidget* parent) { return new ReportForm(assetChanges(), parent); },
                    .icon = "view-financial-list"});
}

} // namespace

void registerLedgerWindows() {
    registerBooks();
    registerAssets();
    // Made with new and handed its parent, which deletes it under Qt's rules of ownership. Unlike
    // the dialogs, it remains after the function has returned.
    registerWindow({.key = "GZ_Main",
                    .caption = "工资管理(&G)",
                    .menu = menu,
                    .code = 8131,
                    .create = [](QWidget* parent) { return new TFormGZ_Main(parent); },
                    .icon = "view-financial-list"});
    // Runs as a dialog, so the form is gone once it is closed. Its code follows that of the
    // payroll and has to stay outside the counted ranges above.
    registerWindow({.key = "KQ_Main",
                    .caption = "考勤管理(&K)",
                    .menu = menu,
                    .code = 8132,
                    .run = [](QWidget* owner) { runDialog(TFormKQ_Main(owner)); },
                    .icon = "view-calendar-day"});
}
