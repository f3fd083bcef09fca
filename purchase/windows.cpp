#include "purchase/windows.h"

#include "core/ui/windows.h"
#include "purchase/arrivals/arrivalform.h"
#include "purchase/goodsreceiptform.h"
#include "purchase/orders/purchaseorderform.h"
#include "purchase/returns/purchasereturnform.h"

void registerPurchaseWindows() {
    registerWindow({.key = "CG_DHD",
                    .caption = "采购订货单(&D)",
                    .menu = "采购管理(&P)",
                    .code = 2101,
                    .create = [](QWidget* parent) { return new TFormCG_DHD(parent); },
                    .documents = "DHD_ZB,采购订货单",
                    .review = {"审核", true},
                    .icon = "document-new"});
    registerWindow({.key = "CG_SHD",
                    .caption = "采购收货单(&S)",
                    .menu = "采购管理(&P)",
                    .code = 2102,
                    .create = [](QWidget* parent) { return new TFormCG_SHD(parent); },
                    .documents = "SHD_ZB,采购收货单",
                    .icon = "document-edit"});
    registerWindow({.key = "CG_YSD",
                    .caption = "采购验收单(&Y)",
                    .menu = "采购管理(&P)",
                    .code = 2103,
                    .create = [](QWidget* parent) { return new TFormCG_YSD(parent); },
                    .documents = "YSD_ZB,采购验收单",
                    .icon = "document-edit"});
    registerWindow({.key = "CG_RKD",
                    .caption = "采购入库单(&R)",
                    .menu = "采购管理(&P)",
                    .code = 2104,
                    .create = [](QWidget* parent) { return new TFormCG_RKD(parent); },
                    .documents = "RKD_ZB,采购入库单",
                    .icon = "document-import"});
    registerWindow({.key = "CG_THD",
                    .caption = "采购退货单(&T)",
                    .menu = "采购管理(&P)",
                    .code = 2105,
                    .create = [](QWidget* parent) { return new TFormCG_THD(parent); },
                    .documents = "THD_ZB,采购退货单",
                    .review = {"复核", true},
                    .icon = "edit-undo"});
}
