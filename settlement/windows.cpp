/*
 * Makes the settlement documents known to the rest of the program: as kinds that can be received,
 * as windows in the menu and, for transfers, as a dialog. registerSettlementWindows is the entry
 * point and does all of it in one call. Several kinds share a class and differ only in the
 * constant passed to it, as receipt and payment do.
 */
#include "settlement/windows.h"

#include "core/rules/documentkinds.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "documents/received.h"
#include "settlement/accountforms.h"
#include "settlement/amortisation.h"
#include "settlement/paymentform.h"
#include "settlement/writeoffform.h"

static void showTransfer(QWidget* owner, const QString& number) {
    if (LacksMenuRight(owner, "JS_ZZD", "转帐单"))
        return;
    // Lives on the stack, so the form is gone as soon as showInDialog returns.
    TFormJS_ZZD form;
    showInDialog(owner, form, number);
}

static void registerReceivedKinds() {
    registerReceivedKind({"SKD", maker<PaymentDocument>(receiptKind)});
    registerReceivedKind({"FKD", maker<PaymentDocument>(paymentKind)});
    registerReceivedKind({"HXD", maker<WriteOff>()});
    registerReceivedKind({"SRD", maker<AccountDocument>(incomeKind)});
    registerReceivedKind({"ZCD", maker<AccountDocument>(expenseKind)});
    registerReceivedKind({"FSD", maker<AccountDocument>(prepaidKind)});
    registerReceivedKind({"TXD", maker<Amortisation>()});
}

void registerSettlementWindows() {
    registerReceivedKinds();
    const QString menu = "结算管理(&J)";
    // Derives key, caption and document entry from the kind: SKD gives the key JS_SKD, and its
    // title gets (&S) appended. It captures menu by reference and is used only within this
    // function.
    const auto enter = [&](int code, const QString& kind, const QString& mnemonic, const QString& icon,
                           const std::function<QWidget*(QWidget*)>& create) {
        const DocumentKind& names = documentKind(kind);
        registerWindow({.key = "JS_" + kind,
                        .caption = names.title + "(&" + mnemonic + ")",
                        .menu = menu,
                        .code = code,
                        .create = create,
                        .documents = names.header + "," + names.title,
                        .icon = icon});
    };
    const QString in = "view-categories-incomes", out = "view-categories-expenditures";
    enter(5101, "SKD", "S", in,
          [](QWidget* parent) { return new PaymentForm(receiptKind, "TFormJS_SKD", "收款单", parent); });
    enter(5102, "FKD", "F", out,
          [](QWidget* parent) { return new PaymentForm(paymentKind, "TFormJS_FKD", "付款单", parent); });
    enter(5103, "HXD", "H", "view-financial-list", [](QWidget* parent) { return new TFormJS_HXD(parent); });
    enter(5104, "SRD", "R", in, [](QWidget* parent) { return new AccountForm(incomeKind, parent); });
    enter(5105, "ZCD", "C", out, [](QWidget* parent) { return new AccountForm(expenseKind, parent); });
    // Registered without enter, which fills .create: a transfer is shown by a function that checks
    // the right and runs the dialog itself, so it needs .run.
    registerWindow({.key = "JS_ZZD",
                    .caption = "转帐单(&Z)",
                    .menu = menu,
                    .code = 5106,
                    .run = [](QWidget* owner) { showTransfer(owner, {}); },
                    .icon = "view-bank"});
    // The same function serves here with the number it is given, where the menu entry passes an
    // empty one.
    registerDocumentDialog("ZZD_ZB,转帐单,取现、存款、转帐单", showTransfer);
    enter(5107, "FSD", "D", out, [](QWidget* parent) { return new AccountForm(prepaidKind, parent); });
    enter(5108, "TXD", "T", "view-calendar-month", [](QWidget* parent) { return new TFormJS_TXD(parent); });
}
