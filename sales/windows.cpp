#include "sales/windows.h"

#include "core/ui/windows.h"
#include "sales/salesreturnform.h"
#include "sales/salesslipform.h"

void registerSalesWindows() {
    const QString menu = "销售管理(&S)";
    registerWindow({.key = "XS_XSD",
                    .caption = "销售出库单(&C)",
                    .menu = menu,
                    .code = 2204,
                    .create = [](QWidget* parent) { return new TFormXS_XSD(parent); },
                    .documents = "XSD_ZB,销售出库单",
                    .review = {"复核"},
                    .icon = "document-export",
                    .toolbar = "销售出库"});
    registerWindow({.key = "XS_THD",
                    .caption = "销售退货单(&R)",
                    .menu = menu,
                    .code = 2205,
                    .create = [](QWidget* parent) { return new TFormXS_THD(parent); },
                    .documents = "XTD_ZB,销售退货单",
                    .review = {"验收"},
                    .icon = "edit-undo"});
}
