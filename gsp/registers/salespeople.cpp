/*
 * Enters or clears the approver and the date together, on the row of GSP_RYZZ fetched by
 * rowAsSeen, within a single transaction.
 */
#include "gsp/registers/salespeople.h"

#include "core/rules/context.h"
#include "documents/lockedrows.h"

void approveSalesperson(const RowView& seen, bool approved) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Dataset stored = rowAsSeen(transaction, "GSP_RYZZ", seen);
        stored.at(0).set("SHR", approved ? FormDM->UserName : QString());
        stored.at(0).set("SHRQ", approved ? QVariant(FormDM->BusinessDate) : QVariant());
        stored.apply(transaction);
    });
}
