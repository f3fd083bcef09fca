#include "stock/windows.h"

#include "core/ui/windows.h"
#include "stock/simplestockform.h"

void registerStockWindows() {
    struct Entry {
        const SimpleStockKind& kind;
        QString key, caption, mnemonic, icon;
        int code;
    };
    for (const Entry& entry :
         std::initializer_list<Entry>{{lossKind, "KC_BSD", "报损单", "(&S)", "edit-delete", 3103},
                                      {overageKind, "KC_BYD", "报溢单", "(&Y)", "list-add", 3104},
                                      {otherInKind, "KC_ORD", "其它入库单", "(&I)", "go-down", 3105},
                                      {otherOutKind, "KC_OCD", "其它出库单", "(&O)", "go-up", 3106}})
        registerWindow(
            {.key = entry.key,
             .caption = entry.caption + entry.mnemonic,
             .menu = "库存管理(&K)",
             .code = entry.code,
             .create = [kind = &entry.kind, name = "TForm" + entry.key, caption = entry.caption](
                           QWidget* parent) { return new SimpleStockForm(*kind, name, caption, parent); },
             .documents = entry.kind.code + "_ZB," + entry.caption,
             .icon = entry.icon});
}
