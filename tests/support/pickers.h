#pragma once
#include "core/ui/dialogs.h"
#include "masterdata/pickers/picker.h"

#include <stdexcept>

// Takes the rows with these codes (batches, document numbers …) as the user would. Throws when a picker
// doesn't offer them:
//     dialogHook = [](QDialog& dialog) { answerPicker(dialog, {"01010003"}); };
inline void answerPicker(QDialog& dialog, const QStringList& keys) {
    auto* picker = dynamic_cast<Picker*>(&dialog);
    if (!picker || !picker->take(keys))
        throw std::logic_error("not offered by " + dialog.objectName().toStdString() + ": " +
                               keys.join(",").toStdString());
}
