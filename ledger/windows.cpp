#include "ledger/windows.h"

#include "core/ui/windows.h"
#include "ledger/ZW_JzpzForm.h"
#include "ledger/ZW_MakeJzpzForm.h"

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
}
