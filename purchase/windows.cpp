#include "purchase/windows.h"

#include "core/ui/windows.h"
#include "purchase/goodsreceiptform.h"

void registerPurchaseWindows() {
    registerWindow({.key = "CG_RKD",
                    .caption = "采购入库单(&R)",
                    .menu = "采购管理(&P)",
                    .code = 2104,
                    .create = [](QWidget* parent) { return new TFormCG_RKD(parent); },
                    .documents = "RKD_ZB,采购入库单",
                    .icon = "document-import"});
}
