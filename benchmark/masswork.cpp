// What one button does to thousands of rows.
#include "benchmark/bare.h"
#include "benchmark/measurement.h"
#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "demonstration/acting.h"
#include "gsp/maintenance/batchrows.h"
#include "members/labels/labelqueue.h"
#include "members/prices/pricelist.h"
#include "members/vouchers/voucherbatch.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/proposals.h"
#include "purchase/orders/purchaseorderform.h"
#include "stock/transfer/transfer.h"

#include <QTest>

#include <thread>

namespace {

// Stops the run when there is too little to work on, as a short time over a few rows would pass
// for a good result.
void requireRows(const Dataset& rows, int least, const QString& what) {
    if (rows.count() < least)
        throw Failure(QString("%1: only %2 rows instead of %3.").arg(what).arg(rows.count()).arg(least));
}

// The smallest category of drugs of which the main storehouse has so many batches.
QString categoryWith(int batches) {
    // Counts the batches by category first, then adds them up for every category whose code is the
    // beginning of theirs: 01 gets those of 0101 and 0102 as well. The ascending order takes the
    // smallest sum that still reaches the number.
    return FormDM->MainConnection
        ->value("select L.BM from BM_YPLB L join (select Y.LB, count(*) as SL from KC_KCDTB K join BM_YP Y "
                "on Y.BM = K.YPBM where K.CKBM = '0101' group by Y.LB) S on S.LB like L.BM || '%' "
                "group by L.BM having sum(S.SL) >= ? order by sum(S.SL) limit 1",
                {batches})
        .toString();
}

void proposeOrders() {
    Slowest slowest;
    const QDate today = FormDM->BusinessDate;
    slowest.time("by limits", [] { proposeByLimits({}); });
    // The row checks for the model and the sales run within the timed action, but only compare a
    // count.
    slowest.time("by model", [&] {
        requireRows(proposeByModel({}, {today.addYears(-1), today}, 10), 1000, "Proposal by model");
    });
    slowest.time("by sales", [] { requireRows(proposeBySales({}, 30, 1000), 1000, "Proposal by sales"); });
    slowest.print("order proposal over 50,000 drugs, slowest", 5);
}

// Beside the lines stands what a buyer wants to know of the drug, which takes longest for those that sell
// best.
void moveThroughOrder() {
    const QStringList drugs = bestSellingDrugs(10);
    TFormCG_DHD form;
    // The form lives on the stack, so Qt must not delete it when it closes.
    form.setAttribute(Qt::WA_DeleteOnClose, false);
    form.resize(1366, 768);
    form.show();
    GoodsDocument& order = form.document();
    order.startNew();
    for (const QString& drug : drugs)
        order.appendLine().set("YPBM", drug);
    order.lines.setCurrent(order.lines.at(0));
    auto* grid = form.findChild<DataGrid*>("DBGridEh1");
    // Ten lines take nine steps, since the first is current at the start. Each round goes one line
    // further and so shows another drug; nothing moves back between them.
    print("next line of an order, with its side panel",
          usualWait(drugs.count() - 1, [&] { QTest::keyClick(grid, Qt::Key_Down); }), 50, "ms");
    // Proves that the key presses reached the grid. Had one been lost, the position would be below
    // 9 and the times would be those of doing nothing.
    if (order.lines.positionOf(order.lines.current()) != drugs.count() - 1)
        throw Failure("The order didn't move to its last line.");
}

void copyDelivery() {
    Database& database = *FormDM->MainConnection;
    // Takes the supplier with the most orders, and of those the five with the lowest numbers.
    const Dataset orders = database.select( // a delivery has one supplier
        "select ID from DHD_ZB where DWBM = (select DWBM from DHD_ZB group by DWBM order by count(*) desc "
        "limit 1) "
        "order by ID limit 5");
    GoodsReceipt receipt;
    // Every round starts a new receipt, otherwise the lines of the rounds would pile up. The
    // receipt of the last round is left for the row check below.
    const double wait = usualWait(3, [&] {
        receipt.startNew();
        for (int i = 0; i < orders.count(); ++i)
            receipt.copyDocument({"DHD", "SL"}, orders.at(i).text("ID"));
    });
    requireRows(receipt.lines, 500, "Copied orders");
    print("copying 500 lines into a receipt", wait / 1000, 1, "s");
}

// How long a till waits at most that sells of this batch all the while.
double longestWait(const AccountSet& set, const QVariantList& batch, const std::function<void()>& act) {
    // The flag is atomic because both threads use it at the same time. The longest wait needs no
    // such care: only the till writes it, and it is read after the join.
    std::atomic<bool> isOver = false;
    double longest = 0;
    std::thread till([&] {
        Bare bare(set);
        while (!isOver) {
            longest = std::max(longest, milliseconds([&] {
                                   // Sets the quantity to itself: the stock stays the same, yet
                                   // the update needs the lock on the row and so waits while
                                   // another transaction holds it.
                                   bare.run("update KC_KCDTB set KYSL = KYSL where BMBM = ? and CKBM = ? and "
                                            "YPBM = ? and SCPH = ?",
                                            batch);
                               }));
            // A short pause, so that the till doesn't keep the row busy without a break.
            QThread::msleep(1);
        }
    });
    act();
    isOver = true;
    till.join();
    return longest;
}

// Times the steps of one large transfer, then on a server repeats audit and unaudit while a till
// updates a batch of it. The first unaudit is needed for this too, as it lets the same document be
// audited again.
void transferAll(const AccountSet& set) {
    Slowest slowest;
    AgreeingAsker asker;
    Transfer transfer;
    transfer.startNew();
    enterHeader(
        transfer,
        {{"DCBMBM", "01"}, {"DCCKBM", "0101"}, {"DRBMBM", "02"}, {"DRCKBM", "0201"}, {"JBRBM", "0006"}});
    const QString category = categoryWith(5000);
    slowest.time("fill", [&] { transfer.addCategory(category, asker); });
    requireRows(transfer.lines, 5000, "Transfer");
    // The category can have more than 5,000 batches. The surplus goes from the end, so that each
    // run saves and posts the same number of lines; the totals are recalculated afterwards because
    // they still include the removed ones.
    while (transfer.lines.count() > 5000)
        transfer.lines.remove(transfer.lines.at(transfer.lines.count() - 1));
    transfer.recalculateTotals();
    slowest.time("save", [&] { transfer.save(SaveMode::Button); });
    slowest.time("audit", [&] { audit(transfer); });
    slowest.time("unaudit", [&] { transfer.post(Posting::Unaudit, asker); });
    slowest.print("transfer of 5,000 batches, slowest step", 3);
    if (set.engine != Database::Engine::Postgres) // a file is for one computer
        return;
    Slowest waits;
    const RowView first = transfer.lines.at(0);
    // The values stand in the order of the till's where clause. Department and storehouse are
    // those the transfer takes from, so till and transfer meet at the same stock row.
    const QVariantList batch = {"01", "0101", first.value("YPBM"), first.value("SCPH")};
    // Audit must come before unaudit here as well. The time added is the till's longest wait, not
    // that of the posting itself.
    waits.add("audit", longestWait(set, batch, [&] { audit(transfer); }));
    waits.add("unaudit", longestWait(set, batch, [&] { transfer.post(Posting::Unaudit, asker); }));
    waits.print("a till's wait for such a transfer", 0.3);
}

// Copies up to fifty orders of one supplier into a single receipt and times its save, audit and
// unaudit. Fewer than 5,000 lines stop it before anything is saved.
void deliverAll() {
    Database& database = *FormDM->MainConnection;
    const Dataset orders = database.select( // a delivery has one supplier
        "select ID from DHD_ZB where DWBM = (select DWBM from DHD_ZB group by DWBM order by count(*) desc "
        "limit 1) order by ID limit 50");
    Slowest slowest;
    AgreeingAsker asker;
    GoodsReceipt receipt;
    receipt.startNew();
    for (int i = 0; i < orders.count(); ++i)
        receipt.copyDocument({"DHD", "SL"}, orders.at(i).text("ID"));
    requireRows(receipt.lines, 5000, "Delivery");
    enterHeader(receipt, {{"JSFSBM", "01"}});
    // Each line gets a batch number of its own, D0, D1 and so on, so no two lines name the same
    // batch even when they have the same drug. The dates put every batch between one year after
    // its making and two years before its expiry.
    for (int i = 0; i < receipt.lines.count(); ++i) {
        const Row line = receipt.lines.at(i);
        line.set("SCPH", QString("D%1").arg(i));
        line.set("SCRQ", FormDM->BusinessDate.addYears(-1));
        line.set("YXQZ", FormDM->BusinessDate.addYears(2));
    }
    slowest.time("save", [&] { receipt.save(SaveMode::Button); });
    slowest.time("audit", [&] { audit(receipt); });
    slowest.time("unaudit", [&] { receipt.post(Posting::Unaudit, asker); });
    slowest.print("delivery of 5,000 batches, slowest step", 3);
}

// Each list is checked for its size right after it was filled, before the next step works on it.
// The limit of five seconds holds for the slowest step, not for their sum.
void changeWholeLists() {
    Slowest slowest;
    Dataset drugs;
    slowest.time("list 50,000 prices", [&] { drugs = listedDrugs({}); });
    requireRows(drugs, 50'000, "Price list");
    slowest.time("adjust them", [&] {
        // The number is drawn from 0 to 999, so repeated runs seldom enter the same one.
        adjustPrices(drugs, "LSJ", {{"P5", QString::number(QRandomGenerator::global()->bounded(1000))}});
    });
    slowest.time("save them", [&] { savePrices(drugs, {}); });

    LabelQueue tags("YP_JQDY");
    tags.department = "01";
    slowest.time("50,000 price tags", [&] {
        tags.addFromStock("", false);
        tags.save();
    });
    requireRows(tags.rows, 50'000, "Price tags");
    tags.clear();

    VoucherBatch batch;
    // Makes nine digits from the clock: a remainder of 2345 gives 12345 and then 123450000. The
    // four zeros leave room for 10,000 numbers before the start that the next second would give.
    // The starts repeat after 10,000 seconds.
    const QString first = QString::number(QDateTime::currentSecsSinceEpoch() % 10'000 + 10'000) + "0000";
    for (const auto& [field, value] :
         Typed{{"PH", first}, {"MC", "代金券"}, {"MZ", 5}, {"SL", 10'000}, {"QH", first}})
        batch.head().set(field, batch.enter(field, value.toString()));
    slowest.time("10,000 cash vouchers", [&] { batch.save(); });

    Dataset record = Dataset::ofTable("GSP_YHJL");
    const QString category = categoryWith(20'000);
    slowest.time("maintenance of 20,000 batches",
                 [&] { BatchRows(record, "01").generate({.category = category}); });
    requireRows(record, 20'000, "Maintenance record");
    // Cuts the record to exactly 20,000 rows, so that the time to save it can be compared between
    // runs.
    while (record.count() > 20'000)
        record.remove(record.at(record.count() - 1));
    slowest.time("save it", [&] { saveBatchRecord(record, "01", FormDM->BusinessDate, "YHR"); });
    slowest.print("prices, tags, vouchers, maintenance, slowest", 5);
}

// Only the transfer needs the account set itself, to know the engine and to let its till work on
// the same data.
void measure(const AccountSet& set) {
    proposeOrders();
    moveThroughOrder();
    copyDelivery();
    transferAll(set);
    deliverAll();
    changeWholeLists();
}

const Measurement measurement("masswork", measure);

} // namespace
