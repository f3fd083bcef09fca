#pragma once
#include "core/ui/fieldform.h"
#include "members/listform.h"

// Some of the account set's options. Only what was changed is written, and holds at once.
class OptionsRowForm : public ListForm {
public:
    OptionsRowForm(const QString& name, const QString& caption, const QList<QList<FieldBox>>& lines);

protected:
    bool hasUnsavedChanges() const override { return options.hasChanges(); }
    virtual void complete(const Row&) {} // before the save: what has no box

    Dataset options;
    FieldForm* boxes;
};
