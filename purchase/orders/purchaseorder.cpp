/*
 * Implements the order to a supplier: its defaults, the ways of filling its lines in bulk, the
 * checks and the booking. Proposals and the sums of other documents both go through addProposed,
 * which settles what to do with drugs already listed before addDrugs writes the lines. The
 * delivery date last shown or entered is remembered for the next new order. Each line splits its
 * quantity SL into YDSL, delivered, and WDSL, still open; rewind sets both afresh and book can add
 * deliveries that came earlier.
 */
#include "purchase/orders/purchaseorder.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "documents/goods/listed.h"
#include "documents/openquantities.h"
#include "masterdata/lookup/gates.h"

PurchaseOrder::PurchaseOrder()
    : Order({.code = "DHD",
             .lines = drugLines(),
             .totals = totalsWithoutDiscount(),
             .hasVoucher = true,
             .settledByOthers = true,
             .openWhenAudited = {{"BZ", "ZZ"}, {"KCSL"}}},
            Goods{.offersNewDrugs = true},
            Terms{.handler = "采购人", .sources = {{"DHD", "SL", false, true}}}),
      delivery_(FormDM->BusinessDate.addDays(30)) {}

void PurchaseOrder::fillNewHeader(const Row& header) {
    // The remembered date serves only while it isn't past. If it is 1 March and the business date
    // is 5 March, the order gets 4 April; a date equal to the business date is kept.
    header.set("JHRQ", delivery_ < FormDM->BusinessDate ? FormDM->BusinessDate.addDays(30) : delivery_);
    header.set("DHDD", FormDM->DefaultIni.text("DHD", "DHDD"));
    takeUsualMethod();
    PurchaseDocument::fillNewHeader(header);
}

void PurchaseOrder::opened() {
    PurchaseDocument::opened();
    if (!head().isEmpty("JHRQ"))
        delivery_ = head().date("JHRQ");
}

void PurchaseOrder::fieldChanged(const QString& field) {
    PurchaseDocument::fieldChanged(field);
    // Clearing the date doesn't forget the remembered one, so the next new order still has a date
    // to begin with.
    if (field == "JHRQ" && !head().isEmpty(field))
        delivery_ = head().date(field);
    else if (field == "DHDD")
        FormDM->DefaultIni.keep("DHD", "DHDD", head().text(field));
}

void PurchaseOrder::takePartner(const RowView& supplier) {
    PurchaseDocument::takePartner(supplier);
    head().set("LXR", supplier.text("LXR"));
    // Trimming removes the blank that is left over when the supplier has only one of the two
    // numbers.
    head().set("LXDH", (supplier.text("DH") + " " + supplier.text("SJ")).trimmed());
}

void PurchaseOrder::addProposed(const Dataset& drugs, Asker& asker) {
    addDrugs(notListed(lines, drugs, "BM", asker));
}

void PurchaseOrder::addDrugs(const Dataset& drugs) {
    if (drugs.isEmpty()) // the user stays where he was
        return;
    addAll([&] {
        for (int i = 0; i < drugs.count(); ++i) {
            // Each line gets its drug first, then the price, and the quantity last, when there is
            // a priced line to apply it to.
            const Row line = lineFor(DrugEntry::Scanned);
            beginLine(line, drugs.at(i));
            priceAtDiscount(line, expectedPrice(drugs.at(i)));
            setQuantity(line, drugs.at(i).number("DHSL"));
        }
    });
}

// Lines of the same drug become one: 3 and 5 are ordered as 8. The code becomes part of a table
// name and has to be a document code; the number is bound as a value.
void PurchaseOrder::addSumsOf(const QString& code, const QString& number, Asker& asker) {
    const Dataset drugs = FormDM->MainConnection->select(
        "select Y.*, M.DHSL from BM_YP Y join (select YPBM, sum(SL) as DHSL from " + code +
            "_MX where ID = ? group by YPBM) M on M.YPBM = Y.BM order by Y.LB, Y.BM",
        {number}, "BM_YP");
    addProposed(drugs, asker);
}

void PurchaseOrder::markWholesalerStock() {
    // All answers are collected before the first line is written, so an exception on the way
    // leaves KCSL untouched. A line without a drug gets a null, which keeps the list as long as
    // the lines and their positions equal.
    QList<QVariant> stock;
    for (int i = 0; i < lines.count(); ++i)
        stock << (lines.at(i).isEmpty("YPBM") ? QVariant() : UpstreamDrugStock(lines.at(i).text("YPBM")));
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set("KCSL", stock[i]);
}

void PurchaseOrder::checkHeader() {
    PurchaseDocument::checkHeader();
    requireMethod();
    checkAdvance("预付");
}

// It may have waited until the supplier's licence had ended. What was ordered once may be corrected.
bool PurchaseOrder::ask(Posting posting, Asker& asker) {
    // The supplier is checked only while SHR is empty; with an auditor entered, an audit goes
    // straight on to the questions of the base class.
    if (posting == Posting::Audit && head().isEmpty("SHR"))
        refuse(CheckSupplierGsp(head().text("DWBM"), true));
    return Order::ask(posting, asker);
}

// One that a receipt has generated is delivered from the start.
void PurchaseOrder::rewind(const DocumentCopy& copy) const {
    Order::rewind(copy);
    for (const Row& line : copy.lines) {
        // For a line of 12, an order with ID_RKD gets 12 delivered and 0 open, any other 0
        // delivered and 12 open.
        line.set("YDSL", copy.header.isEmpty("ID_RKD") ? 0 : line.number("SL"));
        line.set("WDSL", line.number("SL") - line.number("YDSL"));
    }
}

void PurchaseOrder::book(const Booking& booking) {
    // Receipts for this order may be there before its audit is booked here; their quantities are
    // then counted as delivered afterwards. An order with ID_RKD is passed over, since rewind sets
    // it delivered in full and counting again would double it.
    if (booking.isReceived && booking.isAudit() && head().isEmpty("ID_RKD"))
        if (const Dataset received = earlierDeliveries(booking.database(), "RKD", number());
            !received.isEmpty())
            deliverOrdered(booking, purchaseOrdered, {number()}, received);
    // Stands outside the conditions above, so the advance is booked whether or not there were
    // deliveries to catch up on.
    bookAdvance(booking, "YUFYE", "供货商");
}
