#include "ledger/windows.h"

#include "core/ui/windows.h"
#include "ledger/books/accountreports.h"
#include "ledger/books/carryforwardform.h"
#include "ledger/books/statementreports.h"
#include "ledger/books/voucherform.h"
#include "ledger/books/vouchergeneratorform.h"
#include "ledger/books/voucherquery.h"

void registerLedgerWindows() {
    const QString menu = "帐务管理(&Z)";
    registerWindow({.key = "ZW_JZPZ",
                    .caption = "登记记帐凭证(&D)",
                    .menu = menu,
                    .code = 8101,
                    .create = [](QWidget* parent) { return new TFormZW_Jzpz(parent); },
                    .documents = "JZPZ_ZB,记帐凭证",
                    .icon = "view-financial-account"});
    registerWindow({.key = "ZW_MakeJzpz",
                    .caption = "编制记帐凭证(&B)",
                    .menu = menu,
                    .code = 8102,
                    .run = [](QWidget* owner) { TFormZW_MakeJzpz(owner).exec(); },
                    .icon = "view-financial-transfer"});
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
                    .run = [](QWidget* owner) { TFormZW_JZ(owner).exec(); },
                    .icon = "view-financial-transfer"});

    struct Report {
        QString key, caption;
        ReportDefinition (*definition)();
    };
    int code = 8111;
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
