/*
 * Plays the work in the storehouses: transfers and their arrival, losses and overages, loans,
 * counts, cost adjustments, unpacking, assembly and price changes. Each function fills its
 * document from random choices and audits it, except for the arrival, which takes a transfer
 * through its steps by number. Kinds that differ only in their settings share a function that
 * returns the business for one kind. Those kinds are held by reference and must outlive the list
 * that stockWork() returns.
 */
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "stock/prices/pricedocument.h"
#include "stock/simplestock.h"
#include "stock/transfer/arrival.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"
#include "tests/support/pharmacy/work.h"

namespace {

void transfer(Hands& hands) {
    auto& transfer = hands.start<Transfer>();
    static const std::array<QString, 3> ways[] = {
        {"0101", "0201", "0006"}, {"0201", "0101", "0010"}, {"0101", "0102", "0006"}};
    // The draw is -1, 0, 1 or 2, and -1 becomes 0, so the first way comes up in two cases of four.
    const auto& [from, to, by] = ways[std::max(0, hands.any(-1, 2))]; // mostly from the shop to the branch
    // The first two digits of a storehouse are its department: 0201 belongs to 02.
    enterHeader(
        transfer,
        {{"DCBMBM", from.left(2)}, {"DCCKBM", from}, {"DRBMBM", to.left(2)}, {"DRCKBM", to}, {"JBRBM", by}});
    // The third drug can be one of the two fixed ones, so a transfer may hold the same drug on two
    // lines.
    for (const QString& drug : {QString("01020002"), QString("02010002"), hands.oneOf(drugs)})
        enterLine(transfer, drug, {{"SL", hands.any(1, 8)}});
    audit(hands, transfer);
}

void acceptTransfer(Hands& hands) {
    const QString number = hands.valueOf("select ID from DBD_ZB where SH = 'T' and YS <> 'T' order by ID");
    takeArrivalStep(receiptStep, true, number);
    takeArrivalStep(acceptanceStep, true, number);
    // In one case of three the acceptance is taken back and then given again, which runs the same
    // step in both directions.
    if (hands.oneIn(3))
        for (const bool confirm : {false, true})
            takeArrivalStep(acceptanceStep, confirm, number);
}

auto moveSimply(const SimpleStockKind& kind) {
    return [&kind](Hands& hands) {
        auto& document = hands.start<SimpleStockDocument>(kind);
        enterHeader(document, inStorehouse(hands));
        enterDrugs(hands, document, 4);
        // Goods that come in need a batch to be named; those that leave are taken from batches
        // already there.
        if (!kind.leavesStock)
            enterBatches(hands, document);
        audit(hands, document);
    };
}

// A loan, or the return of one that is open.
auto lend(const SimpleStockKind& kind) {
    return [&kind](Hands& hands) {
        // Goods that leave can return something borrowed, so JRSL is asked; goods that come in can
        // return something lent, so JCSL is. The query runs before the new document is started.
        const Dataset open = FormDM->MainConnection->select(
            QString("select YPBM, SCPH from KC_KCDTB where CKBM = '0101' and %1 > 0 order by YPBM, SCPH")
                .arg(kind.leavesStock ? "JRSL" : "JCSL"));
        // With nothing open it is a new loan, written as LX 0; a return is LX 1.
        const bool comesBack = !open.isEmpty() && hands.oneIn(2);
        auto& document = hands.start<SimpleStockDocument>(kind);
        enterHeader(document, Typed{{"LX", int(comesBack)}, {"DWBM", clinics[0]}} + inStorehouse(hands));
        // A return names the very batch that is open, so it is left out when batches are entered
        // below.
        if (comesBack)
            enterBatch(document, enterLine(document, open.at(0).text("YPBM")), open.at(0).text("SCPH"));
        else
            enterDrugs(hands, document, 4);
        if (!comesBack && !kind.leavesStock)
            enterBatches(hands, document);
        audit(hands, document);
    };
}

void count(Hands& hands) {
    auto& count = hands.start<Stocktaking>();
    enterHeader(count, inStorehouse(hands));
    const Row line = enterLine(count, hands.oneOf(drugs));
    // Counts two more or one less than the books say, but never below zero: with 0 in the books,
    // one less stays 0 and there is no difference.
    enterCells(count, line, {{"SPSL", std::max(0, line.integer("ZMSL") + (hands.oneIn(2) ? 2 : -1))}});
    count.selectAll(true);
    audit(hands, count);
}

// A batch goes back whole for less than it cost, which leaves a value on nothing.
void adjustCost(Hands& hands) {
    // The drawn number makes it unlikely that the batch has other stock, which would keep it from
    // being emptied below.
    const QString batch = QString("R%1").arg(hands.any(1, 99999));
    auto& receipt = startPurchase<GoodsReceipt>(hands);
    enterBatch(receipt, enterLine(receipt, "01070001", {{"CKBM", "0101"}, {"SL", 5}, {"DJ", 4}}), batch);
    audit(hands, receipt);
    auto& back = startPurchase<PurchaseReturn>(hands);
    const Row line = enterLine(back, "01070001");
    back.chooseBatch(line, batch, "0101");
    // Five came in at 4.00 and leave at 3.70, so 20.00 went in and 18.50 goes out. That leaves
    // 1.50 on a quantity of zero for the adjustment to find, so both audits must come before it.
    enterCells(back, line, {{"SL", 5}, {"DJ", 3.7}});
    audit(hands, back);
    auto& adjustment = hands.start<CostAdjustment>();
    enterHeader(adjustment, inMainStorehouse);
    audit(hands, adjustment);
}

void unpack(Hands& hands) {
    auto& unpacking = hands.start<Unpacking>();
    // Storehouse and goods go in together, as unpacking is described by its header alone.
    enterHeader(unpacking, inMainStorehouse + Typed{{"YPBM", "01020004"}, {"SL", hands.any(1, 3)}});
    audit(hands, unpacking);
}

void assemble(Hands& hands) {
    auto& assembly = hands.start<Assembly>();
    enterHeader(assembly, inMainStorehouse + Typed{{"YPBM", "030014"},
                                                   {"SL", hands.any(1, 7)},
                                                   {"SCPH", "T1"},
                                                   {"FY", hands.money(9)}});
    audit(hands, assembly);
}

auto changePrices(const PriceKind& kind) {
    return [&kind](Hands& hands) {
        auto& prices = hands.start<PriceDocument>(kind);
        enterHeader(prices, inShop);
        const Row line = enterLine(prices, hands.oneOf(drugs));
        // The new price builds on the LSJ that the line received with the drug, so the drug has to
        // be entered first.
        enterCells(prices, line, {{"LSJ", RoundMoney(line.number("LSJ") + hands.money(2))}});
        audit(hands, prices);
    };
}

} // namespace

QList<Business> stockWork() {
    return {
        {"DBD", 10, transfer},
        {"arrival of a DBD", 6, acceptTransfer},
        {"BSD", 4, moveSimply(lossKind)},
        {"BYD", 4, moveSimply(overageKind)},
        {"ORD", 5, lend(otherInKind)},
        {"OCD", 5, lend(otherOutKind)},
        {"PDD", 5, count},
        {"TZD", 3, adjustCost},
        {"CLD", 4, unpack},
        {"ASS", 4, assemble},
        {"TJD", 3, changePrices(adjustmentKind)},
        {"CXD", 3, changePrices(promotionKind)},
    };
}
