/*
 * Handles a customer's order from entry to delivery and keeps what is still open of it reserved in
 * stock. The open quantity WFSL links the parts: openLines derives it from the ordered and
 * delivered amounts, stockMoves books it, and reserve later overwrites the stock rows with its
 * sum. A reservation row is identified by department, an empty storehouse code, drug and order
 * number. Ending an order and delivering one both lock these rows first, then recompute WFSL, then
 * write the rows.
 */
#include "sales/orders/salesorder.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/places.h"

static QList<Document::Total> orderTotals() {
    QList<Document::Total> totals = tradeTotals();
    totals.removeIf([](const Document::Total& total) { return QString(total.header) == "ZZK"; });
    return totals;
}

SalesOrder::SalesOrder()
    : Order({.code = "XDD",
             .lines = drugLines(),
             .totals = orderTotals(),
             .hasVoucher = true,
             .settledByOthers = true,
             .openWhenAudited = {{"BZ", "ZZ"}, {}}},
            Goods{.fromStock = true}) {}

// --- what is open

static void openLines(Dataset& lines, const RowView& order) {
    // The dataset can hold lines of several orders, hence the comparison of ID. With SL 10 and
    // YFSL 4, WFSL becomes 6; with YFSL 12 it stops at 0, and an ended order (ZZ) has nothing
    // open.
    for (int i = 0; i < lines.count(); ++i)
        if (const Row line = lines.at(i); line.value("ID") == order.value("ID"))
            line.set("WFSL",
                     order.flag("ZZ") ? 0 : std::max(0.0, snapped(line.number("SL") - line.number("YFSL"))));
}

const char reservation[] = "预定"; // the name of its storehouse

static QList<QVariantList> reservations(Database& database, const RowView& order) {
    const QString department = OwningDeptCode(database, order.text("BMBM"));
    // Distinct, because two lines of the same drug share one reservation row; lines with CB 'N'
    // contribute no key.
    const Dataset drugs = database.select("select distinct YPBM from XDD_MX where ID = ? and CB <> 'N'",
                                          {order.value("ID")}, "XDD_MX");
    QList<QVariantList> keys;
    for (int i = 0; i < drugs.count(); ++i)
        keys << QVariantList{department, "", drugs.at(i).value("YPBM"), order.value("ID")};
    return keys;
}

// Whoever clears the stock of empty rows deletes those of delivered orders.
static Dataset lockedReservations(Transaction& transaction, const QList<QVariantList>& keys) {
    return lockedRows(transaction, "KC_KCDTB", keys, [](const Row& row) { row.set("CKMC", reservation); });
}

// What is open is reserved.
static void reserve(Transaction& transaction, Dataset& reserved, const Dataset& ordered) {
    for (int i = 0; i < reserved.count(); ++i) {
        const Row stock = reserved.at(i);
        // Adds up the lines of this order and drug: with 6 and 4 open, YDSL becomes 10 and KYSL
        // -10. Both are overwritten, not adjusted, so a repeated call gives the same result. The
        // negative KYSL makes a sum over all rows of the drug come out as the stock that is still
        // free.
        double open = 0;
        for (int j = 0; j < ordered.count(); ++j)
            if (ordered.at(j).text("ID") == stock.text("SCPH") &&
                ordered.at(j).text("YPBM") == stock.text("YPBM"))
                open += ordered.at(j).number("WFSL");
        stock.set("YDSL", open);
        stock.set("KYSL", 0 - open);
    }
    reserved.apply(transaction);
}

void SalesOrder::completeHeader() {
    openLines(lines, head());
    Order::completeHeader();
}

void SalesOrder::openFieldsChanged(Transaction& transaction, const Row& order, Dataset& stored) const {
    // Other changed fields, such as the remark, don't touch the reservation. If ZZ is cleared
    // again, the open quantities come back from SL and YFSL.
    if (order.value("ZZ") == order.stored("ZZ"))
        return;
    Dataset reserved = lockedReservations(transaction, reservations(transaction.database(), order));
    openLines(stored, order);
    reserve(transaction, reserved, stored);
}

// --- header

void SalesOrder::fillNewHeader(const Row& header) {
    header.set("LX", allowedType(header, type));
    takeUsualMethod();
    takePriceLevel();
    const Dataset usual = FindPartners(FormDM->DefaultCustomerCode, {.exact = true});
    if (!usual.isEmpty() && CheckCustomerGsp(usual.at(0).text("BM"), usual.at(0).integer("DWLX")).isEmpty())
        takePartner(usual.at(0));
}

bool SalesOrder::accepts(const RowView& customer, Asker&) {
    refuse(CheckCustomerGsp(customer.text("BM"), customer.integer("DWLX")));
    // The lines may already be there when the customer is changed, so their drugs have to fit the
    // scope of the new one.
    refuse(CheckScope(drugsOf(lines), customer.text("JYFW"), "客户"));
    return true;
}

void SalesOrder::takePartner(const RowView& customer) {
    // Read before the base class puts the new customer into the header. The price level comes
    // last, when customer and type are settled.
    const QString former = head().text("DWBM");
    CustomerDocument::takePartner(customer);
    takeType(customer, former, type);
    showCustomer(customer.text("BM"));
    takePriceLevel();
}

void SalesOrder::fieldChanged(const QString& field) {
    CustomerDocument::fieldChanged(field);
    if (field != "LX")
        return;
    type = head().text("LX");
    takePriceLevel();
}

// --- lines

bool SalesOrder::admits(const RowView& drug, Asker&) {
    if (!drug.flag("QY_FLAG"))
        throw Failure("[" + drug.text("MC") + "]已停用！");
    requireInScope(drug);
    return true;
}

void SalesOrder::describe(const Row& line, const RowView& drug) const {
    CustomerDocument::describe(line, drug);
    line.set("DJ_LSJ", drug.value("LSJ"));
    line.set("DJ_ZDJ", drug.value("ZDJ"));
}

void SalesOrder::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    // The sum includes the negative KYSL of reservation rows: with 100 in store and 10 reserved it
    // shows 90. The price then has to be set before setQuantity works out the amounts.
    line.set("KYSL",
             FormDM->MainConnection->value("select sum(KYSL) from KC_KCDTB where BMBM = ? and YPBM = ?",
                                           {stockDepartment(), drug.text("BM")}));
    priceLine(line);
    setQuantity(line, 1);
    recalculateTotals();
}

void SalesOrder::setQuantity(const Row& line, double quantity) const {
    line.set("SL", quantity);
    CalcLinePackages("SL", line);
    refuse(CalcSalesLineAmounts("SL_XD", line, lineRules()));
}

Document::Entry SalesOrder::enterCell(const Row& line, const QString& field, const QString& text,
                                      Asker& asker) {
    if (field == "ZK" && !line.flag("DZ"))
        throw Failure("该药品不允许打折！");
    return CustomerDocument::enterCell(line, field, text, asker);
}

void SalesOrder::cellChanged(const Row& line, const QString& field) {
    static const QStringList quantities = {"SL", "JS", "SS", "ZP"};
    static const QStringList amounts = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "JE", "RT", "SE", "HJ"};
    const bool isQuantity = quantities.contains(field);
    if (!isQuantity && !amounts.contains(field))
        return;
    if (isQuantity)
        CalcLinePackages(field, line);
    // Whichever quantity was typed, the amounts are worked out under SL_XD, after CalcLinePackages
    // has got the actual field. The refusal waits until the totals are renewed, so they fit the
    // line when it is reported.
    const QString refusal = CalcSalesLineAmounts(isQuantity ? "SL_XD" : field, line, lineRules());
    recalculateTotals();
    refuse(refusal);
}

void SalesOrder::copyLines(const QString& code, const QString& number, Asker& asker) {
    copyEachLine(code, number, asker, [&](const Row& line, const RowView& original) {
        // Prices are carried over from another sales order if the user may change DJ; otherwise,
        // and for purchase orders, the line is priced anew.
        const bool keepsPrices = code == kind.code && mayChange(line.column("DJ"));
        if (!keepsPrices && original.flag("ZP") && !line.flag("ZP")) // what was given away isn't sold
            return lines.remove(line);
        if (keepsPrices)
            line.copyFrom(original,
                          {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "DJ_LSJ", "DJ_ZDJ", "RT", "JF", "ZP", "DZ"});
        else
            priceLine(line);
        // Setting the quantity recalculates the amounts, so the original JE, SE and HJ are copied
        // after it; the other way round they would be overwritten.
        setQuantity(line, original.number("SL"));
        if (keepsPrices)
            line.copyFrom(original, {"JE", "SE", "HJ"});
    });
}

Dataset SalesOrder::lastSalesOf(const QString& drug) const {
    // Without a drug the limit is 0: the query returns no rows but still has its columns, which
    // the form needs for its grid.
    return FormDM->MainConnection->select(
        "select Z.RQ, Z.ID, M.SL, M.DJ, M.DJ_HS, M.JE, M.SE, M.HJ, Z.JBRMC, Z.BZ from XSD_MX M "
        "join XSD_ZB Z on Z.ID = M.ID where M.YPBM = ? and Z.DWBM = ? order by Z.RQ desc, Z.ID desc limit ?",
        {drug, isOpen() ? head().text("DWBM") : QString(), drug.isEmpty() ? 0 : 10}, "XSD_ZB");
}

// --- checks and posting

void SalesOrder::checkHeader() {
    requireFilled(head(), "DWBM", "客户");
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", "业务员");
    requireMethod();
    checkAdvance("预收");
}

QList<StockMove> SalesOrder::stockMoves(const RowView& line) const {
    // These values must match the keys of reservations, or later deliveries would adjust a
    // different row. With WFSL 6, 6 is reserved and -6 available.
    StockMove move{stockDepartment(), "", reservation, line.text("YPBM"), number()};
    move.reserved = line.number("WFSL");
    move.available = -move.reserved;
    move.guarded = false; // more can be ordered than there is
    return {move};
}

bool SalesOrder::ask(Posting posting, Asker& asker) {
    if (posting == Posting::Audit)
        requireApproved();
    return Order::ask(posting, asker);
}

void SalesOrder::rewind(const DocumentCopy& copy) const {
    Order::rewind(copy);
    for (const Row& line : copy.lines) {
        // The copy returns to the state before any delivery: all of SL is open, or nothing if the
        // order was ended.
        line.set("YFSL", 0);
        line.set("WFSL", copy.header.flag("ZZ") ? 0 : line.number("SL"));
    }
}

// A store's till sends its sales, but no orders: those come later, from the back office.
static void countEarlierDeliveries(const Booking& booking, const QString& order) {
    const Dataset sold = earlierDeliveries(booking.database(), "XSD", order);
    if (!sold.isEmpty())
        deliverSalesOrders(booking, {order}, sold);
}

void SalesOrder::book(const Booking& booking) {
    CustomerDocument::book(booking);
    if (booking.isReceived && booking.isAudit())
        countEarlierDeliveries(booking, number());
    bookAdvance(booking, "YUSYE", "客户");
}

// --- delivery

bool acceptReserved(Asker& asker, const QString& department, const QStringList& orders, const Dataset& sold,
                    QString& declined) {
    QMap<QString, double> quantities;
    for (int i = 0; i < sold.count(); ++i)
        quantities[sold.at(i).text("YPBM")] += sold.at(i).number("SL");
    const QVariantList drugs(quantities.keyBegin(), quantities.keyEnd());
    QStringList shortages;
    for (const Listed& list : listed(*FormDM->MainConnection, drugs)) {
        // Adds up what orders other than those being delivered have reserved; KYSL here leaves out
        // the reservation rows. The list needs at least one mark, because "not in ()" isn't valid
        // SQL.
        const Dataset rows = FormDM->MainConnection->select(
            "select R.YPBM, sum(R.YDSL) as YDSL, (select sum(KYSL) from KC_KCDTB where BMBM = R.BMBM and "
            "YPBM = R.YPBM and CKBM <> '') as KYSL from KC_KCDTB R where R.BMBM = ? and R.CKBM = '' and "
            "R.YPBM in " +
                list.sql + " and R.SCPH not in " + marksFor(std::max<qsizetype>(1, orders.size())) +
                " group by R.BMBM, R.YPBM having sum(R.YDSL) > 0",
            QVariantList{department} + list.values +
                (orders.isEmpty() ? QVariantList{""} : QVariantList(orders.begin(), orders.end())),
            "KC_KCDTB");
        for (int i = 0; i < rows.count(); ++i) {
            const RowView stock = rows.at(i);
            const QString drug = stock.text("YPBM");
            const double left = snapped(stock.number("KYSL") - quantities.value(drug));
            // With 100 available and 30 reserved, selling 70 leaves 30 and passes; selling 80
            // leaves 20 and is asked about. declined gets the first such drug before the question,
            // so it has a meaning only when the result is false.
            if (quantities.value(drug) <= 0 || left >= stock.number("YDSL"))
                continue;
            if (shortages.isEmpty())
                declined = drug;
            shortages << QString("[%1]已被预订%2，本次销售后只剩%3")
                             .arg(sold.find({{"YPBM", drug}}).text("YPMC"),
                                  ShortestNumber(stock.number("YDSL")), ShortestNumber(left));
        }
    }
    return shortages.isEmpty() || asker.confirm(shortages.join("\n") + "，您确信要销售吗？");
}

void deliverSalesOrders(const Booking& booking, const QStringList& orders, const Dataset& sold) {
    Dataset audited = Dataset::ofTable("XDD_ZB");
    QStringList numbers;
    QList<QVariantList> keys;
    for (const QString& order : orders) {
        const Dataset header = lockedRows(booking.transaction, "XDD_ZB", {{order}});
        if (header.isEmpty() || !header.at(0).flag("SH"))
            continue;
        audited.addStored(header);
        numbers << order;
        keys += reservations(booking.database(), header.at(0));
    }
    if (audited.isEmpty())
        return;
    Dataset reserved = lockedReservations(booking.transaction, keys);
    Dataset ordered = deliverOrdered(booking, salesOrdered, numbers, sold);
    // ZZ belongs to the header, so this runs per order: a delivery against an ended one leaves
    // WFSL at 0. If 4 of 10 are delivered, 6 stay open and the stock row drops to YDSL 6 and KYSL
    // -6.
    for (int i = 0; i < audited.count(); ++i)
        openLines(ordered, audited.at(i));
    ordered.apply(booking.transaction);
    reserve(booking.transaction, reserved, ordered);
}
