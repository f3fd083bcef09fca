#include "reports/windows.h"

#include "core/ui/windows.h"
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
        {"库存报表", 7301, {{"KC_KCMX", "药品库存明细表", stockDetail, "package-x-generic", "库存"}}},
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
