/*
 * Lists the top menus, those with a fixed place first, and asks the rules whether a window may
 * open.
 */
#include "shell/menus.h"

#include "core/rules/rights.h"
#include "core/ui/windows.h"

QStringList topMenus() {
    QStringList menus = {"基础资料(&B)", "采购管理(&P)", "库存管理(&K)", "销售管理(&S)",
                         "结算管理(&J)", "辅助管理(&F)", "业务报表(&R)", "帐务管理(&Z)",
                         "GSP管理(&G)",  "外部数据(&W)", "系统维护(&X)"};
    // A menu outside the fixed list goes before the last, so 系统维护 stays at the end.
    for (const WindowEntry& entry : windowEntries())
        if (const QString menu = entry.menu.section('/', 0, 0); !entry.till && !menus.contains(menu))
            menus.insert(menus.size() - 1, menu);
    return menus;
}

bool mayOpen(const QString& key) {
    return menuRefusal(key, {}).isEmpty();
}
