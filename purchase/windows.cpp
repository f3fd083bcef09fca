/*
 * Registers what purchasing adds to the program: the makers of three received kinds of document,
 * and five windows for the menu. Each window is entered through one lambda that derives its key,
 * caption and code from the document kind, so the calls below state just what differs.
 */
#include "purchase/windows.h"

#include "core/rules/documentkinds.h"
#include "core/ui/windows.h"
#include "documents/received.h"
#include "purchase/arrivals/arrivalform.h"
#include "purchase/goodsreceiptform.h"
#include "purchase/orders/purchaseorderform.h"
#include "purchase/returns/purchasereturnform.h"

static void registerReceivedKinds() {
    registerReceivedKind({"DHD", maker<PurchaseOrder>()});
    registerReceivedKind({"RKD", maker<GoodsReceipt>()});
    registerReceivedKind({"THD", maker<PurchaseReturn>()});
}

void registerPurchaseWindows() {
    registerReceivedKinds();
    // Counted up by each call of enter, so the order of the calls fixes the codes: DHD gets 2101,
    // SHD 2102, YSD 2103, RKD 2104 and THD 2105. A window put in between would shift those after
    // it.
    int code = 2101;
    const auto enter = [&](const QString& kind, const QString& key, const char* icon,
                           const std::function<QWidget*(QWidget*)>& create, const QString& review = {}) {
        const DocumentKind& names = documentKind(kind);
        // For DHD with the key D this gives "CG_DHD" and a caption that ends in "(&D)".
        registerWindow({.key = "CG_" + kind,
                        .caption = names.title + "(&" + key + ")",
                        .menu = "采购管理(&P)",
                        .code = code++,
                        .create = create,
                        .documents = names.header + "," + names.title,
                        .review = review,
                        .icon = icon});
    };
    enter(
        "DHD", "D", "view-financial-list", [](QWidget* parent) { return new TFormCG_DHD(parent); }, "审核");
    // Receiving and acceptance share one form class, which is told by the kind which of them it
    // is.
    enter("SHD", "S", "package", [](QWidget* parent) { return new ArrivalForm(receivingNoteKind, parent); });
    enter("YSD", "Y", "dialog-ok-apply",
          [](QWidget* parent) { return new ArrivalForm(acceptanceKind, parent); });
    enter("RKD", "R", "document-import", [](QWidget* parent) { return new TFormCG_RKD(parent); });
    enter(
        "THD", "T", "edit-undo", [](QWidget* parent) { return new TFormCG_THD(parent); }, "复核");
}
