/*
 * Puts the questions of a document's rules to the user as dialogs over the owner's window. Nearly
 * every answer is passed on as the dialog gives it, so a cancelled one reaches the rules as an
 * empty row, an empty optional or an empty text.
 */
#include "documents/asker.h"

#include "core/ui/busy.h"
#include "core/ui/messages.h"
#include "masterdata/records/accountsform.h"

bool WindowAsker::confirm(const QString& question) {
    // Questions come in the middle of a step, while the pointer may show that the program is busy.
    // The object lasts until the answer is there.
    const NormalCursor arrow;
    return Confirm(owner_, question);
}
void WindowAsker::inform(const QString& text) {
    const NormalCursor arrow;
    MsgBox(owner_, text, "提示：", QMessageBox::Information);
}
RowView WindowAsker::pickDrug(const Dataset& found) {
    return PickDrugFromResults(owner_, found);
}
RowView WindowAsker::pickPartner(const Dataset& found) {
    return PickPartnerFromResults(owner_, found);
}
RowView WindowAsker::pickBatch(const Dataset& found) {
    return PickBatchFromResults(owner_, found);
}
std::optional<CodeName> WindowAsker::pickStorehouse(const QString& department) {
    return ChooseStorehouse(owner_, department);
}
QString WindowAsker::pickName(const QString& caption, const QString& table, const QString& text) {
    // A cancelled choice becomes an empty CodeName and so the name "".
    return ChooseCode(owner_, caption, table, text).value_or(CodeName()).name;
}
QString WindowAsker::addDrug(const QString& barCode) {
    // Without the colons the name would mean this method, which hides the function.
    return ::addDrug(owner_, barCode);
}
std::optional<Account> WindowAsker::pickAccount() {
    return ChooseAccount(owner_);
}
std::optional<CodeName> WindowAsker::pickItem(const QString& kind, const QString& current) {
    return ChooseAuxItem(owner_, kind, current);
}
