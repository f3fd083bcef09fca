/*
 * Plays the buying side of the pharmacy: orders, receipts with and without an order, inspected
 * deliveries and returns to the supplier. Each function draws its choices from the Hands it is
 * given, fills one or more documents and audits them. Later business finds its source through
 * queries on what earlier business left in the tables, so the functions are linked by the database
 * and not by calls. purchases() hands them out as a list.
 */
#include "masterdata/lookup/supervision.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "tests/support/pharmacy/work.h"

namespace {

void orderGoods(Hands& hands) {
    auto& order = startPurchase<PurchaseOrder>(hands);
    enterDrugs(hands, order, 40);
    enterHeader(order, {{"YJS", hands.oneIn(2) ? hands.money(30) : 0}});
    audit(hands, order);
}

// The join gives a row for each line that is still open, hence the distinct. The fixed order keeps
// a pick from the rows dependent on the seed alone.
const char openOrders[] = "select distinct Z.ID from DHD_ZB Z join DHD_MX M on M.ID = Z.ID where "
                          "Z.SH = 'T' and M.WDSL > 0 order by Z.ID";

void receiveOrdered(Hands& hands) {
    const QString order = hands.valueOf(openOrders);
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"DHD", "WDSL", true}, order);
    enterCells(receipt, receipt.lines.at(0), {{"SL", hands.any(1, 20)}});
    for (int i = receipt.lines.count() - 1; i > 0; --i)
        if (receipt.lines.at(i).number("SL") == 0)
            receipt.removeLine(receipt.lines.at(i));
    enterBatches(hands, receipt);
    payAtOnce(hands, receipt);
    audit(hands, receipt);
}

void receiveGoods(Hands& hands) {
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    enterDrugs(hands, receipt, 60);
    enterCells(receipt, receipt.lines.at(0), {{"DJ", hands.oneIn(5) ? 0 : hands.money(4)}}); // some are free
    if (hands.oneIn(4))
        enterCells(receipt, receipt.lines.at(0), {{"CKBM", "0102"}});
    if (hands.oneIn(4))
        enterDrugs(hands, receipt, 30, promoted.first(3));
    if (hands.oneIn(5))
        enterCells(receipt, receipt.lines.at(0), {{"RT", hands.oneIn(2) ? 3 : 9}});
    if (hands.oneIn(5))
        enterHeader(receipt, {{"ZDZK", hands.any(70, 100)}});
    // This row is kept because the supervision code at the end is attached to it.
    const Row pack = enterLine(receipt, supervised, {{"SL", 1}});
    enterBatches(hands, receipt);
    // Entered after the batches, since a service isn't kept in stock and has no batch to be given.
    enterLine(receipt, service, {{"SL", 2}, {"DJ", 1.2}});
    // The code has 20 digits: the fixed seven and the drawn number filled up with zeros to 13. A
    // draw of 42 gives 81234560000000000042.
    AppendSupervisionCode(receipt.head(), pack, receipt.codes, "RKD",
                          QString("8123456%1").arg(hands.random.generate(), 13, 10, QChar('0')), "1");
    payAtOnce(hands, receipt);
    audit(hands, receipt);
}

void inspectDelivery(Hands& hands) {
    auto& note = startPurchase<Arrival>(hands, receivingNoteKind);
    if (hands.oneIn(2))
        note.copyDocument(receivingNoteKind.terms.sources.first(), hands.valueOf(openOrders));
    else
        enterDrugs(hands, note, 30);
    enterBatches(hands, note);
    audit(hands, note);
    // Three documents follow one another, each copied from the number of the one before, so the
    // audits have to stay in this order.
    auto& acceptance = startPurchase<Arrival>(hands, acceptanceKind);
    acceptance.copyDocument(acceptanceKind.terms.sources.last(), note.number());
    // The quantity in HGSL is drawn from 0 up to the delivered SL, so a delivery can fail as a
    // whole. The receipt below copies by HGSL and not by SL.
    if (const Row line = acceptance.lines.at(0); hands.oneIn(2)) // damaged on the way
        enterCells(acceptance, line, {{"HGSL", hands.any(0, line.integer("SL"))}, {"YSJL", "不合格"}});
    audit(hands, acceptance);
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"YSD", "HGSL", true}, acceptance.number());
    audit(hands, receipt);
}

// The same goods a second time: refused, unless the first receipt was taken back.
void receiveAgain(Hands& hands) {
    const QString acceptance = hands.valueOf("select ID from YSD_ZB where SH = 'T' order by ID");
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    receipt.copyDocument({"YSD", "HGSL", true}, acceptance);
    audit(hands, receipt);
}

void returnToSupplier(Hands& hands) {
    auto& back = startPurchase<PurchaseReturn>(hands);
    // Either goes back to an audited receipt, with 1 to 3 of its first line, or names drugs
    // without any source document.
    if (hands.oneIn(2)) {
        const QString receipt = hands.valueOf("select ID from RKD_ZB where SH = 'T' order by ID");
        back.copyDocument({"RKD", "SL"}, receipt);
        enterCells(back, back.lines.at(0), {{"SL", hands.any(1, 3)}});
    } else {
        enterDrugs(hands, back, 6);
    }
    payAtOnce(hands, back);
    audit(hands, back);
}

} // namespace

QList<Business> purchases() {
    return {
        {"DHD", 6, orderGoods},      {"RKD of an order", 6, receiveOrdered}, {"RKD", 10, receiveGoods},
        {"SHD", 3, inspectDelivery}, {"RKD of a used YSD", 3, receiveAgain}, {"THD", 6, returnToSupplier},
    };
}
