/*
 * Brings the windows of the single areas into one table through one call. registerAreas() runs the
 * register function of one area after the other; the option and rights windows are entered here,
 * each with a caption, a menu, a code and a function that runs the dialog on its owner. On the way
 * the hooks showRights, showPurchases and populateDemonstration are pointed at their functions.
 */
#include "programs/areas.h"

#include "core/ui/dialogs.h"
#include "core/ui/windows.h"
#include "counter/windows.h"
#include "demonstration/demonstration.h"
#include "documents/approvalcentre.h"
#include "exchange/windows.h"
#include "gsp/approvals/approvalwindows.h"
#include "gsp/windows.h"
#include "ledger/windows.h"
#include "masterdata/records/recordwindows.h"
#include "masterdata/windows.h"
#include "members/windows.h"
#include "pos/functions.h"
#include "purchase/windows.h"
#include "reports/windows.h"
#include "sales/consumption.h"
#include "sales/windows.h"
#include "session/program.h"
#include "settlement/windows.h"
#include "shell/optionsform.h"
#include "shell/rightsform.h"
#include "stock/windows.h"

namespace {

void registerSystemWindows() {
    const QString menu = "系统维护(&X)";
    registerWindow({.key = "ZT_Option",
                    .caption = "帐套选项(&O)",
                    .menu = menu,
                    .code = 9901,
                    .run = [](QWidget* owner) { runDialog(TFormZT_Option(owner)); },
                    .icon = "configure"});
    registerWindow({.key = "SetupQX",
                    .caption = "权限设置(&Q)",
                    .menu = menu,
                    .code = 9902,
                    .run = [](QWidget* owner) { runDialog(TFormSetupQX(owner)); },
                    .icon = "user-group-properties"});
    // The same form as in the menu, but opened with an employee, whom the menu entry has no way to
    // name.
    showRights = [](QWidget* owner, const QString& employee) { runDialog(TFormSetupQX(owner, employee)); };
}

} // namespace

void registerAreas() {
    registerMasterdataWindows();
    registerPurchaseWindows();
    registerStockWindows();
    registerSettlementWindows();
    registerSalesWindows();
    registerMemberWindows();
    // Set in time for every window, as both main functions make their first form only after
    // registerAreas().
    showPurchases = ShowConsumption;
    registerApprovalCentre();
    registerCounterWindows();
    registerReportWindows();
    registerLedgerWindows();
    registerApprovalWindows();
    registerGspWindows();
    registerExchangeWindows();
    registerSystemWindows();
    registerTillFunctions();
    populateDemonstration = makeDemonstration;
}
