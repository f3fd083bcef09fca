// What else changes the stock: a bottle breaks, a box turns up, the cool room is counted, tea is prepared,
// and a batch goes back to its supplier for less than it cost, which leaves a value to be cleared.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "purchase/returns/purchasereturn.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "stock/simplestock.h"

namespace {

const char storekeeper[] = "0006";

// Works on the base class, so that losses, counts, assemblies and adjustments can share one
// header. The storekeeper is only the handler in it; the user is the administrator under whom the
// event runs.
void beginIn(Document& document, const char* storehouse) {
    document.startNew();
    enterHeader(document, {{"BMBM", "01"}, {"CKBM", storehouse}, {"JBRBM", storekeeper}});
}

void breakBottle() {
    SimpleStockDocument loss(lossKind);
    beginIn(loss, "0101");
    enterLine(loss, "02020002", {{"SL", 1}, {"BSYY", "包装破损"}});
    audit(loss);
}

void findBox() {
    SimpleStockDocument overage(overageKind);
    beginIn(overage, "0101");
    enterLine(overage, "01020004", {{"SCPH", "A20459"}, {"SL", 1}});
    audit(overage);
}

void countCoolRoom() {
    Stocktaking count;
    beginIn(count, "0102");
    // The lines come from the book, so this has to precede the search for one of them.
    count.generateFromBook({});
    const Row line = count.lines.find({{"YPBM", "01090002"}});
    // One less than the book says: a ZMSL of 40 gives an SPSL of 39, so one piece is missing
    // however many were sold before.
    enterCells(count, line, {{"SPSL", line.number("ZMSL") - 1}});
    count.selectAll(true);
    audit(count);
}

void prepareTea() {
    Assembly assembly;
    beginIn(assembly, "0101");
    enterHeader(assembly, {{"YPBM", "030014"}, {"SL", 5}});
    audit(assembly);
}

void sendBatchBack() {
    PurchaseReturn back;
    // Doesn't use beginIn, because this header names a partner and no storehouse.
    back.startNew();
    enterHeader(
        back,
        {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", storekeeper}, {"JSFSBM", "02"}, {"BZ", "滞销退回"}});
    // 36 at 2.3 come to 82.8.
    enterLine(back, "01070002", {{"SL", 36}, {"DJ", 2.3}});
    audit(back);
}

// Enters no line itself: the storehouse in the header is all that it gives before the audit.
void clearResidues() {
    CostAdjustment adjustment;
    beginIn(adjustment, "0101");
    audit(adjustment);
}

void tell(Story& story) {
    story.daysAgo(33, "08:20", AdministratorCode, countCoolRoom);
    story.daysAgo(22, "08:20", AdministratorCode, breakBottle);
    story.daysAgo(17, "08:20", AdministratorCode, findBox);
    story.daysAgo(15, "08:20", AdministratorCode, prepareTea);
    story.daysAgo(9, "08:20", AdministratorCode, sendBatchBack);
    // Has to be later than the return nine days ago, whose leftover value it clears.
    story.daysAgo(3, "08:20", AdministratorCode, clearResidues);
}

const Chapter chapter("shelves", tell);

} // namespace
