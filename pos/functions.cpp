/*
 * Registers the till's functions in the shared table of windows, marked with till = true, so that
 * a key leads to a caption, a right and the dialog to run.
 */
#include "pos/functions.h"

#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "counter/handoverform.h"
#include "counter/windows.h"
#include "exchange/headoffice/exchangeform.h"
#include "members/list/memberform.h"
#include "pos/parametersform.h"
#include "session/passwordforms.h"

void registerTillFunctions() {
    const auto add = [](const QString& key, const QString& caption,
                        const std::function<void(QWidget*)>& run = {}) {
        registerWindow({.key = key, .caption = caption, .run = run, .till = true});
    };
    add("QT_XS", "前台销售", [](QWidget* owner) { showCounterSale(owner); });
    add("QT_TH", "前台退货", [](QWidget* owner) { showCounterReturn(owner); });
    add("QT_JB", "前台交班", [](QWidget* owner) { runDialog(TFormXS_JBD(owner, "前台")); });
    // Has no run: the launcher answers this one with a menu of its own and uses the entry for the
    // right.
    add("QT_XSMX", "销售明细");
    add("QT_HYGL", "会员管理", showMembersAtTill);
    add("QT_XGMM", "修改密码", [](QWidget* owner) { runDialog(TFormChangePass(owner)); });
    add("QT_SCXZ", "上传下载", showStoreExchange);
    add("QT_CSPZ", "参数配置", [](QWidget* owner) { runDialog(TFormSetupPosCS(owner)); });
}
