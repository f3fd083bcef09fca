/*
 * Registers the counter's sale, return and handover windows with the program, and opens the two
 * cashier screens. Both screens take the same way: a new form goes to show(), which makes it a
 * maximized modal window and then has it begin with the given document number.
 */
#include "counter/windows.h"

#include "core/ui/dialogs.h"
#include "core/ui/typedahead.h"
#include "core/ui/windows.h"
#include "counter/counterreturnform.h"
#include "counter/countersaleform.h"
#include "counter/handoverform.h"
#include "counter/shiftlists.h"

namespace {

// Flag, modality and state are set before the form is shown, because Qt hides a visible widget
// when its window flags change and applies a new modality only at the next show.
void show(CounterForm* form, const QString& number) {
    // The form has an owner, and without this flag Qt could draw it inside the owner as a child.
    form->setWindowFlag(Qt::Window);
    form->setWindowModality(Qt::ApplicationModal);
    form->setWindowState(Qt::WindowMaximized);
    TypedAhead::watch().show(form);
    form->begin(number);
}

} // namespace

void registerCounterWindows() {
    registerWindow({.key = "XS_XSD_POS",
                    .caption = "前台销售(&X)",
                    .menu = "销售管理(&S)",
                    .code = 4107,
                    .run = [](QWidget* owner) { showCounterSale(owner); },
                    .icon = "view-barcode",
                    .toolbar = "前台销售"});
    registerWindow({.key = "XS_THD_POS",
                    .caption = "前台退货(&T)",
                    .menu = "销售管理(&S)",
                    .code = 4108,
                    .run = [](QWidget* owner) { showCounterReturn(owner); },
                    .icon = "edit-undo"});
    registerWindow({.key = "XS_JBD",
                    .caption = "前台交班(&J)",
                    .menu = "销售管理(&S)",
                    .code = 4109,
                    .run = [](QWidget* owner) { runDialog(TFormXS_JBD(owner, "后台")); },
                    .icon = "system-switch-user"});
    registerDocumentDialog("JBD_ZB,交(接)班单", showHandoverSettlement);
}

void showCounterSale(QWidget* owner, const QString& number) {
    show(new TFormXS_XSD_POS(owner), number);
}

void showCounterReturn(QWidget* owner, const QString& number) {
    show(new TFormXS_THD_POS(owner), number);
}
