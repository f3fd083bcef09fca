/*
 * Shows chosen options of GG_XTBL as a form of boxes in a list window whose grid is hidden, and
 * saves them on command.
 */
#include "members/optionsrowform.h"

#include "core/rules/context.h"
#include "core/rules/sharedoptions.h"
#include "core/ui/forms.h"

#include <QBoxLayout>

OptionsRowForm::OptionsRowForm(const QString& name, const QString& caption,
                               const QList<QList<FieldBox>>& lines)
    : ListForm(name, caption, nullptr) {
    options.open(*FormDM->MainConnection, "GG_XTBL");
    boxes = new FieldForm(&options, lines);
    addCommand("btSave", "document-save", "保存[&S]", {}, [this] {
        saveBy([this] {
            // Runs inside saveBy and before the storing, so what a derived class sets here is
            // saved together with the boxes.
            complete(options.at(0));
            storeSharedOptions(options);
        });
    });
    addExit();
    grid->hide();
    column->addWidget(boxes);
    EnterAsTab(this);
}
