/*
 * Enters the windows for external data in their menu, and the data interface in the one for system
 * maintenance. Each gets a key, a caption, a code and a function that is run or creates its
 * widget.
 */
#include "exchange/windows.h"

#include "core/ui/windows.h"
#include "exchange/catalogues/catalogueforms.h"
#include "exchange/headoffice/interfaceform.h"
#include "exchange/insurance/settlementlists.h"
#include "exchange/supervision/codequery.h"
#include "exchange/supervision/exportform.h"

void registerExchangeWindows() {
    const QString menu = "外部数据(&W)";
    // Codes follow the order of the calls: SK_YPXX gets 9801, YB_MXB 9806 and YB_BQD 9807. An
    // entry put in between shifts the codes of those after it.
    int code = 9801;
    const auto enter = [&](const char* key, const char* caption, const char* icon,
                           const std::function<QWidget*(QWidget*)>& create) {
        registerWindow(
            {.key = key, .caption = caption, .menu = menu, .code = code++, .create = create, .icon = icon});
    };
    const auto report = [](ReportDefinition (*make)()) {
        // Copies the pointer make, because this function outlives the call of report. The
        // definition is built anew for each window.
        return [make](QWidget* parent) { return new ReportForm(make(), parent); };
    };
    enter("SK_YPXX", "时空软件药品信息表", "view-list-details", wholesalerCatalogueWindow);
    enter("GSP_Export", "电子监管码上传", "cloud-upload",
          [](QWidget* parent) { return new TFormGSP_Export(parent); });
    enter("GSP_JgmQuery", "电子监管码查询", "edit-find", report(supervisionCodeQuery));
    enter("YB_YPXX", "医保药品信息表", "view-list-details", insuranceCatalogueWindow);
    enter("YB_HZB", "医保结算汇总表", "view-list-details", report(insuranceSummary));
    enter("YB_MXB", "医保结算明细表", "view-list-text", report(insuranceDetail));
    registerWindow({.key = "YB_BQD",
                    .caption = "不确定交易处理",
                    .menu = menu,
                    .code = code,
                    .run = showUncertainTrades,
                    .icon = "dialog-warning"});
    registerWindow({.key = "XT_JK",
                    .caption = "数据接口",
                    .menu = "系统维护(&X)",
                    .code = 9903,
                    .create = [](QWidget* parent) { return new TFormZT_JK(parent); },
                    .icon = "document-swap",
                    .toolbar = "数据接口"});
}
