/*
 * Makes the sales windows known to the rest of the program. One call registers the document kinds
 * that can be received, sets the hook that opens the replenishment, and enters the windows with
 * their captions, codes and ways to create them. Nothing is opened here: the entries hold
 * functions that build a form when they are called.
 */
#include "sales/windows.h"

#include "core/ui/windows.h"
#include "documents/received.h"
#include "masterdata/dialogs.h"
#include "sales/orders/salesorderform.h"
#include "sales/prescriptions/listforms.h"
#include "sales/prescriptions/soldform.h"
#include "sales/replenishment/replenishmentform.h"
#include "sales/salesreturnform.h"
#include "sales/salesslipform.h"

// Ties a document code to a maker for its class. The codes are the stems of the table names used
// below, as XSD is of XSD_ZB, so the two must stay in step.
static void registerReceivedKinds() {
    registerReceivedKind({"XDD", maker<SalesOrder>()});
    registerReceivedKind({"XSD", maker<Sale>()});
    registerReceivedKind({"XTD", maker<SalesReturn>()});
}

void registerSalesWindows() {
    registerReceivedKinds();
    const QString menu = "销售管理(&S)";
    // A function is assigned here, not called.
    openReplenishment = showKeptReplenishment;
    // The text joins a table and a title with a comma, as the documents fields below do.
    registerDocumentDialog("BHD_ZB,销售补货单", showReplenishment);
    // The fields are named initialisers and must keep the order in which the struct declares them;
    // one that is left out takes its default. The letter behind & should differ from those of the
    // other entries in this menu, or the key no longer picks one of them directly.
    registerWindow({.key = "XS_DHD",
                    .caption = "销售订货单(&D)",
                    .menu = menu,
                    .code = 2203,
                    .create = [](QWidget* parent) { return new TFormXS_DHD(parent); },
                    .documents = "XDD_ZB,销售订货单",
                    .review = "审核",
                    .icon = "document-edit"});
    registerWindow({.key = "XS_XSD",
                    .caption = "销售出库单(&C)",
                    .menu = menu,
                    .code = 2204,
                    .create = [](QWidget* parent) { return new TFormXS_XSD(parent); },
                    .documents = "XSD_ZB,销售出库单",
                    .review = "复核",
                    .icon = "document-export",
                    .toolbar = "销售出库"});
    // The title in documents is the caption without its key letter; a new name has to be changed
    // in both.
    registerWindow({.key = "XS_THD",
                    .caption = "销售退货单(&R)",
                    .menu = menu,
                    .code = 2205,
                    .create = [](QWidget* parent) { return new TFormXS_THD(parent); },
                    .documents = "XTD_ZB,销售退货单",
                    .review = "验收",
                    .icon = "edit-undo"});
    // This entry and the next name no documents and no review, and pass a ready function instead
    // of a lambda.
    registerWindow({.key = "XS_CF_BDCF",
                    .caption = "处方登记(&F)",
                    .menu = menu,
                    .code = 2206,
                    .create = newPrescriptionSalesList,
                    .icon = "document-preview"});
    registerWindow({.key = "XS_CF_Manager",
                    .caption = "远程审方(&Y)",
                    .menu = menu,
                    .code = 2207,
                    .create = newReviewList,
                    .icon = "dialog-ok-apply"});
}
