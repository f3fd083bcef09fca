// Workstations whose documents want the same rows, in opposite orders.
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "stock/transfer/transfer.h"
#include "tests/faults/pharmacy.h"

namespace {

// Rounds 0, 3 and 6 are taken back by post(), so each worker leaves 6 of its 9 documents audited.
// The counts in the tests below rest on this.
const int rounds = 9;
const QStringList drugs = {"01020002", "02010002"};
const Typed customer = {{"DWBM", "2010001"}, {"BMBM", "01"}, {"JBRBM", "0001"}, {"JSFSBM", "02"}};
const Typed supplier = {{"DWBM", "10001"}, {"BMBM", "01"}, {"JBRBM", "0001"}, {"JSFSBM", "02"}};

// Audits the document, and in each third round takes it back, so that locks are taken in both
// directions of posting.
void post(Document& document, int round) {
    AgreeingAsker asker;
    audit(document);
    if (round % 3 == 0)
        document.post(Posting::Unaudit, asker);
}

// Moves one of each drug between departments 01 and 02. The flag serves as an index too: forth
// enters drugs[0] first, back enters drugs[1] first, so two workers reach for the same stock rows
// in opposite orders.
void transfer(bool back, int round) {
    const QString from = back ? "02" : "01", to = back ? "01" : "02";
    Transfer transfer;
    transfer.startNew();
    enterHeader(transfer, {{"DCBMBM", from},
                           {"DCCKBM", from + "01"},
                           {"DRBMBM", to},
                           {"DRCKBM", to + "01"},
                           {"JBRBM", back ? "0010" : "0006"}});
    enterLine(transfer, drugs[back], {{"SCPH", "QC1"}, {"SL", 1}});
    enterLine(transfer, drugs[!back], {{"SCPH", "QC1"}, {"SL", 1}});
    post(transfer, round);
}

// There must be exactly one order of the kind, since no condition says which is meant.
QString onlyOrder(const QString& kind) {
    return FormDM->MainConnection->value("select ID from " + kind + "_ZB").toString();
}

// Delivers one of each drug on the sales order. Workers share that order, so they compete for its
// lines as well as for the stock.
void deliver(int round) {
    AgreeingAsker asker;
    Sale sale;
    sale.startNew();
    enterHeader(sale, customer);
    sale.copyLines("XDD", onlyOrder("XDD"), asker);
    for (int i = 0; i < sale.lines.count(); ++i)
        enterCells(sale, sale.lines.at(i), {{"XS", 1}});
    post(sale, round);
}

// Receives one of each drug on the purchase order. Batch and expiry are entered here for each line
// copied from it.
void receive(int round) {
    GoodsReceipt receipt;
    receipt.startNew();
    enterHeader(receipt, supplier);
    receipt.copyDocument({"DHD", "WDSL", true}, onlyOrder("DHD"));
    for (int i = 0; i < receipt.lines.count(); ++i)
        enterCells(receipt, receipt.lines.at(i),
                   {{"SCPH", "QC1"}, {"YXQZ", FormDM->BusinessDate.addYears(2)}, {"SL", 1}});
    post(receipt, round);
}

// Runs in a process of its own. The third word is the employee number and the fourth the task;
// anything but deliver and receive is a transfer. The first refusal ends the rounds and becomes
// the answer, an empty one means all went well.
const Worker crossing("crossing", [](const QStringList& words) {
    const Workstation workstation(words);
    // Connecting comes before the wait, so that the workers begin their rounds together and really
    // meet.
    Worker::awaitOthers();
    return refusalOf([task = words[3]] {
        for (int round = 0; round < rounds; ++round)
            if (task == "deliver")
                deliver(round);
            else if (task == "receive")
                receive(round);
            else
                transfer(task == "back", round);
    });
});

struct Crossing : Pharmacy {
    // Gives each task its own employee, 0001 onwards, and expects all answers to be empty before
    // it checks the books.
    void runTogether(const QStringList& tasks) {
        QList<QStringList> words;
        for (const QString& task : tasks)
            words << (addressOf(run->set) << QString("000%1").arg(words.size() + 1) << task);
        EXPECT_EQ(crossing.runTogether(words).join(""), "");
        awaitServer();
        if (GetParam() == Database::Engine::Postgres) { // one is tried again, but has cost a second
            EXPECT_EQ(run->value("select deadlocks from pg_stat_database where datname = current_database()")
                          .toInt(),
                      0);
        }
        expectSoundBooks();
    }
    // Orders 20 of each drug, more than the 12 that two workers take.
    template <class Order> void order(const Typed& header) {
        Order order;
        order.startNew();
        enterHeader(order, header);
        for (const QString& drug : drugs)
            enterLine(order, drug, {{"SL", 20}});
        audit(order);
    }
};
INSTANTIATE_ON_BOTH(Crossing);

TEST_P(Crossing, TransfersInOppositeDirectionsAllArrive) {
    // Department 02 needs stock of its own first, or the transfers back would have nothing to
    // take.
    Transfer supply;
    supply.startNew();
    enterHeader(
        supply,
        {{"DCBMBM", "01"}, {"DCCKBM", "0101"}, {"DRBMBM", "02"}, {"DRCKBM", "0201"}, {"JBRBM", "0006"}});
    for (const QString& drug : drugs)
        enterLine(supply, drug, {{"SCPH", "QC1"}, {"SL", 50}});
    audit(supply);

    runTogether({"forth", "back", "forth", "back"});
    // The supply and 6 remaining transfers from each of 4 workers make 25. Twelve of each drug
    // went either way, so the 50 are unchanged.
    EXPECT_EQ(count("DBD_ZB where SH = 'T'"), 1 + 4 * 6);
    EXPECT_EQ(count("KC_KCDTB where BMBM = '02' and SCPH = 'QC1' and KCSL = 50"), 2);
}

TEST_P(Crossing, EveryDeliveryOfOneOrderCounts) {
    order<SalesOrder>(customer);
    order<PurchaseOrder>(supplier);
    runTogether({"deliver", "receive", "deliver", "receive"});
    // Two workers with 6 documents of one piece each give 12 of 20 and leave 8. A lost update
    // would show as a smaller first figure.
    EXPECT_EQ(count("XDD_MX where YFSL = 12 and WFSL = 8"), 2);
    EXPECT_EQ(count("KC_KCDTB where YDSL = 8"), 2);
    EXPECT_EQ(count("DHD_MX where YDSL = 12 and WDSL = 8"), 2);
}

} // namespace
