// The storekeeper supplies the branch, opens a box of plasters, prepares a tea, and borrows from and lends to
// neighbours, who have had a part back.
#include "core/rules/context.h"
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "stock/assembly/assembly.h"
#include "stock/simplestock.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"

namespace {

const char storekeeper[] = "0006";
// The department, storehouse and handler that the storekeeper's documents share. They are joined
// with + to the fields of one document, so a change here reaches the unpacking, the assembly and
// all the loans, but not the transfer, which names both of its ends itself.
const Typed mainStorehouse = {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", storekeeper}};

void supplyTheBranch() {
    Transfer transfer;
    transfer.startNew();
    enterHeader(
        transfer,
        {{"DCBMBM", "01"}, {"DCCKBM", "0101"}, {"DRBMBM", "02"}, {"DRCKBM", "0201"}, {"JBRBM", storekeeper}});
    enterLine(transfer, "02010004", {{"SL", 12}});
    enterLine(transfer, "02010005", {{"SL", 6}});
    audit(transfer);
}

void openPlasters() {
    Unpacking unpacking;
    unpacking.startNew();
    enterHeader(unpacking, mainStorehouse + Typed{{"YPBM", "040006"}, {"SL", 1}});
    audit(unpacking);
}

void prepareTea() {
    Assembly assembly;
    assembly.startNew();
    enterHeader(assembly, mainStorehouse + Typed{{"YPBM", "030014"}, {"SL", 10}});
    // Saved without an audit, unlike the other documents here, so the tea is left as a prepared
    // document for somebody to deal with.
    assembly.save(SaveMode::Button);
}

// The type is 0 for a loan and 1 for its return.
void moveLoan(const SimpleStockKind& kind, const char* type, const char* drug, const char* batch,
              int quantity) {
    SimpleStockDocument loan(kind);
    loan.startNew();
    enterHeader(loan, Typed{{"LX", type}, {"DWBM", "2010001"}} + mainStorehouse);
    const Row line = enterLine(loan, drug, {{"SCPH", batch}, {"SL", quantity}});
    // Typing the batch may leave the expiry date empty. It is then read from the stock row of the
    // same batch and typed as ISO text, before the audit. The batch must be in stock in that case,
    // since at(0) takes the first row without looking whether there is one.
    if (line.isEmpty("YXQZ"))
        enterCells(
            loan, line,
            {{"YXQZ", FormDM->MainConnection->select("select YXQZ from KC_KCDTB where SCPH = ?", {batch})
                          .at(0)
                          .date("YXQZ")
                          .toString(Qt::ISODate)}});
    audit(loan);
}

void tell(Story& story) {
    story.atFirst([] {
        for (const char* group : {"收银员", "分店店员", "药师"})
            grantToGroup(group, "QX_DJ", {"CLD1", "CLD2", "CLD6"});
    });
    // Each return is dated after its loan and is smaller, so both loans stay partly open: 10
    // borrowed less 6 given back leaves 4, and 8 lent less 5 received leaves 3. Drug and batch are
    // the same in the loan and its return.
    story.daysAgo(14, "09:00", storekeeper, [] { moveLoan(otherInKind, "0", "02010005", "E20683", 10); });
    story.daysAgo(11, "09:00", storekeeper, [] { moveLoan(otherOutKind, "0", "01090004", "A20550", 8); });
    story.daysAgo(7, "09:00", storekeeper, [] { moveLoan(otherOutKind, "1", "02010005", "E20683", 6); });
    story.daysAgo(5, "09:00", storekeeper, [] { moveLoan(otherInKind, "1", "01090004", "A20550", 5); });
    story.daysAgo(4, "08:30", storekeeper, supplyTheBranch);
    story.daysAgo(2, "08:40", storekeeper, openPlasters);
    story.daysAgo(1, "16:20", storekeeper, prepareTea);
}

const Chapter chapter("moves", tell);

} // namespace
