#include "reports/windows.h"

#include "core/ui/windows.h"
#include "reports/documentreports.h"
#include "reports/stockreports.h"

void registerReportWindows() {
    struct Entry {
        QString key, caption;
        ReportDefinition (*definition)();
        QString icon, toolbar = {};
    };
    struct Menu {
        QString name;
        int code; // of its first entry
        QList<Entry> entries;
    };
    const QList<Menu> menus = {
        {"采购报表",
         7101,
         {{"CG001", "采购订单汇总表", purchaseOrderSummary, "view-list-details"},
          {"CG002", "采购订单明细表", purchaseOrderDetail, "view-list-text"},
          {"CG101", "采购开单汇总表", purchaseSummary, "view-list-details"},
          {"CG102", "采购开单明细表", purchaseDetail, "view-list-text"}}},
        {"销售报表",
         7201,
         {{"XS001", "销售订单汇总表", salesOrderSummary, "view-list-details"},
          {"XS002", "销售订单明细表", salesOrderDetail, "view-list-text"},
          {"XS101", "销售开单汇总表", salesSummary, "view-list-details"},
          {"XS102", "销售开单明细表", salesDetail, "view-list-text"}}},
        {"库存报表",
         7301,
         {{"KC_KCMX", "药品库存明细表", stockDetail, "package-x-generic", "库存"},
          {"Kc002", "药品效期报警表", expiryAlarm, "appointment-reminder"},
          {"Kc003", "药品库存报警表", stockAlarm, "dialog-warning"}}},
    };
    for (const Menu& menu : menus) {
        int code = menu.code;
        for (const Entry& entry : menu.entries)
            registerWindow({.key = entry.key,
                            .caption = entry.caption,
                            .menu = "业务报表(&R)/" + menu.name,
                            .code = code++,
                            .create = [make = entry.definition](
                                          QWidget* parent) { return new ReportForm(make(), parent); },
                            .icon = entry.icon,
                            .toolbar = entry.toolbar});
    }
}
