#include "settlement/windows.h"

#include "core/ui/windows.h"
#include "settlement/paymentform.h"

void registerSettlementWindows() {
    struct Entry {
        const PaymentKind& kind;
        QString key, caption, mnemonic, icon;
        int code;
    };
    for (const Entry& entry : std::initializer_list<Entry>{
             {receiptKind, "JS_SKD", "收款单", "(&S)", "view-categories-incomes", 5101},
             {paymentKind, "JS_FKD", "付款单", "(&F)", "view-categories-expenditures", 5102}})
        registerWindow(
            {.key = entry.key,
             .caption = entry.caption + entry.mnemonic,
             .menu = "结算管理(&J)",
             .code = entry.code,
             .create = [kind = &entry.kind, name = "TForm" + entry.key, caption = entry.caption](
                           QWidget* parent) { return new PaymentForm(*kind, name, caption, parent); },
             .documents = entry.kind.code + "_ZB," + entry.caption,
             .icon = entry.icon});
}
