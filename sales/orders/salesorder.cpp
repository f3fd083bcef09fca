#include "sales/orders/salesorder.h"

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
             .openWhenAudited = {{"BZ"}, {}}},
            Goods{.fromStock = true}) {}

// --- header

void SalesOrder::fillNewHeader(const Row& header) {
    header.set("LX", type);
    takeUsualMethod();
    takePriceLevel();
    const Dataset usual = FindPartners(FormDM->DefaultCustomerCode, {.exact = true});
    if (!usual.isEmpty() && CheckCustomerGsp(usual.at(0).text("BM"), usual.at(0).integer("DWLX")).isEmpty())
        takePartner(usual.at(0));
}

bool SalesOrder::accepts(const RowView& customer, Asker&) {
    refuse(CheckCustomerGsp(customer.text("BM"), customer.integer("DWLX")));
    refuse(CheckScope(drugsOf(lines), customer.text("JYFW"), "客户"));
    return true;
}

void SalesOrder::takePartner(const RowView& customer) {
    CustomerDocument::takePartner(customer);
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
    const QString refusal = CalcSalesLineAmounts(isQuantity ? "SL_XD" : field, line, lineRules());
    recalculateTotals();
    refuse(refusal);
}

void SalesOrder::copyLines(const QString& code, const QString& number, Asker& asker) {
    copyEachLine(code, number, asker, [&](const Row& line, const RowView& original) {
        const bool keepsPrices = code == kind.code && mayChange(line.column("DJ"));
        if (keepsPrices)
            line.copyFrom(original,
                          {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "DJ_LSJ", "DJ_ZDJ", "RT", "JF", "ZP", "DZ"});
        else
            priceLine(line);
        setQuantity(line, original.number("SL"));
        if (keepsPrices)
            line.copyFrom(original, {"JE", "SE", "HJ"});
    });
}

Dataset SalesOrder::lastSalesOf(const QString& drug) const {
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
    StockMove move{stockDepartment(), "", "预定", line.text("YPBM"), number()};
    move.reserved = line.number("SL");
    move.available = -move.reserved;
    move.guarded = false; // more can be ordered than there is
    return {move};
}

void SalesOrder::rewind(const DocumentCopy& copy) const {
    Order::rewind(copy);
    for (const Row& line : copy.lines) {
        line.set("YFSL", 0);
        line.set("WFSL", line.number("SL"));
    }
}

// A store's till sends its sales, but no orders: those come later, from the back office.
static void countEarlierDeliveries(const Booking& booking, const QString& order) {
    const Dataset sold = booking.database().select(
        "select M.YPBM, M.SL, M.LYLX, M.LYID, M.LYXH from XSD_ZB Z join XSD_MX M on M.ID = Z.ID where Z.ID_DHD = ? and Z.SH = 'T'",
        {order}, "XSD_MX");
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

bool acceptReserved(Asker& asker, const QString& department, const QStringList& orders, const Dataset& sold) {
    QMap<QString, double> quantities;
    for (int i = 0; i < sold.count(); ++i)
        quantities[sold.at(i).text("YPBM")] += sold.at(i).number("SL");
    const QVariantList drugs(quantities.keyBegin(), quantities.keyEnd());
    QStringList shortages;
    for (const QVariantList& group : inGroups(drugs)) {
        const Dataset rows = FormDM->MainConnection->select(
            "select R.YPBM, sum(R.YDSL) as YDSL, (select sum(KYSL) from KC_KCDTB where BMBM = R.BMBM and "
            "YPBM = R.YPBM and CKBM <> '') as KYSL from KC_KCDTB R where R.BMBM = ? and R.CKBM = '' and "
            "R.YPBM in " +
                marksFor(group.size()) + " and R.SCPH not in " +
                marksFor(std::max<qsizetype>(1, orders.size())) +
                " group by R.BMBM, R.YPBM having sum(R.YDSL) > 0",
            QVariantList{department} + group +
                (orders.isEmpty() ? QVariantList{""} : QVariantList(orders.begin(), orders.end())),
            "KC_KCDTB");
        for (int i = 0; i < rows.count(); ++i) {
            const RowView stock = rows.at(i);
            const QString drug = stock.text("YPBM");
            const double left = snapped(stock.number("KYSL") - quantities.value(drug));
            if (quantities.value(drug) > 0 && left < stock.number("YDSL"))
                shortages << QString("[%1]已被预订%2，本次销售后只剩%3")
                                 .arg(sold.find({{"YPBM", drug}}).text("YPMC"),
                                      ShortestNumber(stock.number("YDSL")), ShortestNumber(left));
        }
    }
    return shortages.isEmpty() || asker.confirm(shortages.join("\n") + "，您确信要销售吗？");
}

// What is reserved is what is open.
void deliverSalesOrders(const Booking& booking, const QStringList& orders, const Dataset& sold) {
    Database& database = booking.database();
    QStringList audited;
    QList<QVariantList> keys;
    for (const QString& order : orders) {
        const Dataset header = lockedRows(booking.transaction, "XDD_ZB", {{order}});
        if (header.isEmpty() || !header.at(0).flag("SH"))
            continue;
        audited << order;
        const QString department = OwningDeptCode(database, header.at(0).text("BMBM"));
        for (int i = 0; i < sold.count(); ++i)
            keys << QVariantList{department, "", sold.at(i).value("YPBM"), order};
    }
    if (audited.isEmpty())
        return;
    Dataset reserved = lockedRows(booking.transaction, "KC_KCDTB", keys);
    const Dataset ordered = deliverOrdered(booking, salesOrdered, audited, sold);
    for (int i = 0; i < reserved.count(); ++i) {
        const Row stock = reserved.at(i);
        double open = 0;
        for (int j = 0; j < ordered.count(); ++j)
            if (ordered.at(j).text("ID") == stock.text("SCPH") &&
                ordered.at(j).text("YPBM") == stock.text("YPBM"))
                open += ordered.at(j).number("WFSL");
        stock.set("YDSL", open);
        stock.set("KYSL", 0 - open);
    }
    reserved.apply(booking.transaction);
}
