/*
 * Fills, prices, checks and books a return of goods to a supplier. A drug reaches a line by
 * search, scanned code, typed cell or copied receipt; the line is then tied to a batch in stock,
 * which gives it its tax rate and its cost. Lines with LYID were copied from a receipt and keep
 * that receipt's tax and price. What those receipts say is held in receipts_, which has to be read
 * before a write-down is worked out or prices are compared. An audit first goes through ask, which
 * may refuse or put questions, while book writes the result.
 */
#include "purchase/returns/purchasereturn.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/goods/sellingprices.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"

PurchaseReturn::PurchaseReturn()
    : PurchaseDocument({.code = "THD",
                        .lines = drugLines(),
                        .totals = tradeTotals(),
                        .hasVoucher = true,
                        .settledByOthers = true,
                        .openWhenAudited = invoicedLater},
                       {.codes = "THD", .findings = "FH", .takesUnfit = true, .fromStock = true},
                       {.handler = "退货人", .sources = {{"RKD", "SL"}}, .buys = false}),
      PaymentLines(*this, {0, 1, 9}) {
    // These are members of this class, so they can be handed over only here, after both bases have
    // been built.
    remember(receipts_, writeDownTyped_);
}

void PurchaseReturn::fillNewHeader(const Row& header) {
    // F says that TJE is worked out; fieldChanged turns it to T once someone types the amount.
    header.set("TJSR", "F");
    takeUsualInvoiceKind();
    takeUsualMethod();
    PurchaseDocument::fillNewHeader(header);
}

void PurchaseReturn::takePartner(const RowView& supplier) {
    PurchaseDocument::takePartner(supplier);
    // The supplier's days of credit, which checkHeader adds to RQ to get SKQZ: with 30 the due
    // date lies thirty days after the document's.
    head().set("SKQX", supplier.value("XYTS"));
}

void PurchaseReturn::opened() {
    PurchaseDocument::opened();
    readReceipts();
}

void PurchaseReturn::readReceipts() {
    // Forgetting comes first so that the receipts are read afresh. Whether TJE was typed is then
    // found by asking receipts_, not from TJSR, so the reading has to precede it. An audited
    // document counts as not typed.
    receipts_.forget();
    receipts_.read(sourcesOf("RKD"));
    writeDownTyped_ = !isAudited() && receipts_.isTyped(head(), lines);
}

void PurchaseReturn::fieldChanged(const QString& field) {
    if (field == "TJE") {
        // From now on openAmountChanged leaves TJE alone. The flag is set before the base class
        // reacts, so a recalculation started there can't overwrite what was typed.
        writeDownTyped_ = true;
        head().set("TJSR", "T");
    }
    PurchaseDocument::fieldChanged(field);
}

void PurchaseReturn::openAmountChanged() {
    // Nothing is forgotten here, unlike in checkHeader. TJE is renewed before PaymentLines goes
    // on, so that it works with the current write-down.
    receipts_.read(sourcesOf("RKD"));
    if (!writeDownTyped_)
        head().set("TJE", receipts_.writeDown(lines));
    PaymentLines::openAmountChanged();
}

// --- lines. Expired and stopped batches are on offer: they are what goes back.

DrugSearch PurchaseReturn::drugSearch() const {
    return {.department = stockDepartment(), .offer = DrugSearch::InStockOrUnmanaged, .disabled = true};
}

void PurchaseReturn::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    fill(lineFor(entry), drug, {}, asker);
}

bool PurchaseReturn::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    const OutgoingPack pack = findOutgoingPack(
        code, entry == DrugEntry::Typed ? "AllocateWareHouseOut" : "SalesWareHouseOut", asker);
    if (pack.drug.isEmpty())
        return false;
    // If leaveCode deals with the code, it counts as taken and no line is begun.
    if (leaveCode(code, entry, pack.drug.at(0), pack.batch, "2"))
        return true;
    const Row line = lineFor(DrugEntry::SupervisionCode);
    fill(line, pack.drug.at(0), pack.batch, asker);
    // The code is added last, when the line already has its drug and batch.
    AppendSupervisionCode(head(), line, codes, goods.codes, code, "2");
    return true;
}

void PurchaseReturn::fill(const Row& line, const RowView& drug, const QString& batch, Asker& asker) {
    beginLine(line, drug);
    // The first batch on offer is taken. If there is none, the line goes on with an empty stock
    // row. The batch has to be set before the price, because pricing looks up the stock by the
    // line's own storehouse, drug and batch number.
    const Dataset batches = batches_.offered(line, {.batch = batch, .ownOnly = true}, asker);
    const RowView stock = batches.isEmpty() ? RowView() : batches.at(0);
    takeStock(line, stock);
    priceLine(line, expectedPrice(drug));
    recalculateTotals();
}

// What was paid for a batch, by tax rates, this supplier's and the latest first.
static Dataset paidFor(const RowView& line, const QString& supplier = {}) {
    // Each row sums one tax rate over receipts whose SH is T, a missing rate counting as 0. If
    // this supplier brought the batch at 9 and another one later at 13, the row for 9 still comes
    // first. Since M.JE > 0, each sum of JE is above zero and taxFactor can divide by it.
    return FormDM->MainConnection->select(
        "select coalesce(M.RT, 0) as RT, sum(M.JE) as JE, sum(M.HJ) as HJ from RKD_MX M join RKD_ZB Z on "
        "Z.ID = M.ID where M.YPBM = ? and M.SCPH = ? and M.JE > 0 and Z.SH = 'T' group by coalesce(M.RT, 0) "
        "order by max(case when Z.DWBM = ? then 1 else 0 end) desc, max(Z.RQ) desc, max(Z.ID) desc",
        {line.text("YPBM"), line.text("SCPH"), supplier}, "RKD_MX");
}

// An empty stock row is allowed and leaves the line without a batch in stock. A line that wasn't
// copied gets the rate at which the batch was received, and keeps the one it has if no receipt is
// found.
void PurchaseReturn::takeStock(const Row& line, const RowView& stock) {
    setBatch(line, stock);
    places_.complete(line);
    if (!line.isEmpty("LYID")) // it has the tax of its receipt
        return;
    if (const Dataset paid = paidFor(line, head().text("DWBM")); !paid.isEmpty())
        line.set("RT", paid.at(0).value("RT")); // the drug's rate may have changed since
}

Dataset PurchaseReturn::stockOf(const RowView& line) const {
    // The whole key has to match, storehouse included, so a batch that lies elsewhere isn't found;
    // lineCopied therefore has a second search.
    return keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                     {{stockDepartment(), line.value("CKBM"), line.value("YPBM"), line.value("SCPH")}});
}

// A batch's cost has no tax in it, and is no price where the correction of a receipt has left it below zero.
// What was copied is paid back as it was paid.
void PurchaseReturn::priceAtCost(const Row& line, const RowView& stock) {
    if (!line.isEmpty("LYID"))
        return;
    // A copy of the rules, changed for this calculation alone: a price field "DJ_HS" becomes "DJ",
    // so the cost is entered as a price without tax.
    LineRules net = lineRules();
    net.purchasePriceField.remove("_HS");
    line.set("ZK", head().number("ZDZK")); // the cost has its purchase's discount in it
    // Emptied so that nothing from the line's earlier pricing remains beside the new price.
    for (const char* former : {"YJ", "YJ_HS"})
        line.set(former, QVariant());
    const double cost = costOf(stock, line.text("YPBM"), true);
    // A cost of zero is kept; just a negative one gives way to the drug's JJ.
    line.set(net.purchasePriceField, cost < 0 ? GetDrugPrice("JJ", line.text("YPBM")) : cost);
    // This has to come before priceQuantity, which compares the line's DJ with the cost.
    refuse(CalcLineFromTrackedPrice("JJ", line, net));
    refuse(priceQuantity(line));
}

// Goods that go back at cost take what they are worth along: prices are rounded, those of a gram by much.
QString PurchaseReturn::priceQuantity(const Row& line) {
    // The base class works out the amounts from the rounded price, and they are replaced below if
    // that price is the cost. With four price decimals, a cost of 0.01234 gives DJ 0.0123; for
    // 10000 pieces that would be 123.00, but JE becomes 123.40.
    const QString refusal = PurchaseDocument::priceQuantity(line);
    const Dataset stock = stockOf(line);
    const double cost = stock.isEmpty() ? 0 : stock.at(0).number("CBJJ");
    // The base's amounts stay if there is no stock or no cost, if the line was copied, or if DJ is
    // no longer the rounded cost, as after typing another price.
    if (cost == 0 || !line.isEmpty("LYID") || line.number("DJ") != RoundDecimals(FormDM->PriceDecimals, cost))
        return refusal;
    line.set("JE", RoundMoney(cost * line.number("SL")));
    line.set("HJ", RoundMoney(line.number("JE") * taxFactor(line)));
    // Tax is the difference of the two rounded amounts, so JE and SE add up to HJ.
    line.set("SE", snapped(line.number("HJ") - line.number("JE")));
    if (line.number("SL") != 0)
        line.set("DJ_HS", RoundDecimals(FormDM->PriceDecimals, line.number("HJ") / line.number("SL")));
    return refusal;
}

// As much tax comes back as was paid for the batch, however its supplier rounded.
double PurchaseReturn::taxFactor(const RowView& line) {
    // Receipts from all suppliers count here, but only at the line's own rate. If 100.00 without
    // tax was 112.98 with it at rate 13, the factor is 1.1298, not 1.13. Without such a receipt
    // the plain rate is used.
    const Dataset all = paidFor(line);
    const RowView paid = all.find({{"RT", line.number("RT")}});
    return paid ? paid.number("HJ") / paid.number("JE") : 1 + line.number("RT") / 100;
}

// What is in stock goes back at what it cost, whatever the drug costs today.
void PurchaseReturn::priceAtDiscount(const Row& line, double price) {
    // The given price stands if the batch isn't in stock, and also on a copied line, which
    // priceAtCost leaves untouched.
    PurchaseDocument::priceAtDiscount(line, price);
    if (const Dataset stock = stockOf(line); !stock.isEmpty())
        priceAtCost(line, stock.at(0));
}

void PurchaseReturn::chooseBatch(const Row& line, const QString& batch, const QString& storehouse) {
    const Dataset stock = keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                                    {{stockDepartment(), storehouse, line.text("YPBM"), batch}});
    const RowView row = stock.isEmpty() ? RowView() : stock.at(0);
    takeStock(line, row);
    // Without stock the row has no number to give, so the one chosen is written after takeStock.
    // It must be there before priceAtCost, which looks up the stock by it again.
    line.set("SCPH", row ? row.text("SCPH") : batch);
    keepBatch(line);
    priceAtCost(line, row);
    recalculateTotals();
}

Document::Entry PurchaseReturn::enterCell(const Row& line, const QString& field, const QString& text,
                                          Asker& asker) {
    if (field == "SCPH" || field == "SL")
        requireDrug(line);
    if (field == "SCPH" && line.text("CB") == "A") {
        const Dataset stock = batches_.stockOf(line, text);
        // The first storehouse found with this batch is taken. If none has it, the storehouse
        // stays empty and the number is kept as typed.
        chooseBatch(line, text, stock.isEmpty() ? QString() : stock.at(0).text("CKBM"));
        return line.value("SCPH");
    }
    // Each share gets its own batch and cost before its quantity, as the amounts follow from both.
    // If 10 is shared as 6 and 4, the two lines may differ in price.
    const auto take = [this](const Row& target, const BatchShare& share) {
        takeStock(target, share.batch);
        priceAtCost(target, share.batch);
        setQuantity(target, share.quantity);
    };
    // When enterQuantity declines, the quantity is entered below like any other cell.
    if (field == "SL" && batches_.enterQuantity(line, text.toDouble(), {.ownOnly = true}, take))
        return line.value("SL");
    return PurchaseDocument::enterCell(line, field, text, asker);
}

// The batch that was received goes back as it lies now, else from where it was put.
void PurchaseReturn::lineCopied(const Row& line, const Source&, const RowView& original) {
    if (!line.isEmpty("SCPH"))
        keepBatch(line);
    // The receipt's storehouse is used only if the document has none of its own and places_ still
    // finds it.
    if (!places_.hasStorehouse() && places_.find(original.text("CKBM")))
        line.copyFrom(original, {"CKBM", "CKMC"});
    const auto lies = [](const Dataset& stock) { return !stock.isEmpty() && stock.at(0).number("KYSL") > 0; };
    // The line's own storehouse is tried first, then any that stockOf of batches_ gives for the
    // number. If nothing available is found, the line keeps what was copied. No price is set,
    // since copied lines keep theirs.
    Dataset stock = stockOf(line);
    if (!lies(stock))
        stock = batches_.stockOf(line, line.text("SCPH"));
    if (lies(stock))
        setBatch(line, stock.at(0));
}

// --- checks and posting

void PurchaseReturn::checkHeader() {
    receipts_.forget(); // they may have been paid meanwhile
    // Reads the receipts again and renews TJE, unless it was typed, before the base class checks
    // the header.
    openAmountChanged();
    head().set("SKQZ", head().date("RQ").addDays(head().integer("SKQX")));
    PurchaseDocument::checkHeader();
    requireMethod();
}

void PurchaseReturn::checkLine(const RowView& line, SaveMode mode) {
    // Of several faults the last one is reported.
    PurchaseDocument::checkLine(line, mode);
    using enum LinePart;
    requireParts(lines, line, {StockedExpiry, Codes, Batch});
    if (line.text("CB") != "N")
        requireParts(lines, line, {Quantity, Storehouse});
}

QList<StockMove> PurchaseReturn::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    // Goods leave, so all is negative: 5 pieces for 61.70 give -5 on hand, -5 available and a
    // value of -61.70. The value is JE, which has no tax in it, like the cost of the stock.
    move.onHand = move.available = -line.number("SL");
    move.value = -line.number("JE");
    move.ownOnly = true; // what is borrowed goes back as a loan
    for (const char* field : {"SCRQ", "YXQX", "YXQZ"})
        move.details.emplaceBack(field, line.value(field));
    return {move};
}

// A new document begins with the usual supplier, who may have brought nothing of the batch, or less of it.
bool PurchaseReturn::acceptsSupplier(Asker& asker) {
    const auto batchOf = [](const RowView& line) { return keyText({line.text("YPBM"), line.text("SCPH")}); };
    QVariantList drugs;
    QHash<QString, double> returned;
    for (int i = 0; i < lines.count(); ++i) {
        drugs << lines.at(i).value("YPBM");
        // Lines of the same batch are added up: 6 and 5 are compared as 11.
        returned[batchOf(lines.at(i))] += lines.at(i).number("SL");
    }
    QHash<QString, QHash<QString, double>> suppliers; // and how much they haven't got back
    for (const Listed& list : listed(*FormDM->MainConnection, drugs)) {
        // Receipts less returns, by batch and supplier, counting documents whose SH is T. The
        // numbers are assigned below, not added, so reading a drug twice would do no harm.
        const Dataset received = FormDM->MainConnection->select(
            "select T.YPBM, T.SCPH, T.DWBM, sum(T.SL) as SL from (select M.YPBM, M.SCPH, Z.DWBM, M.SL from "
            "RKD_MX M join RKD_ZB Z on Z.ID = M.ID where Z.SH = 'T' and M.SCPH <> '' union all select "
            "M.YPBM, M.SCPH, Z.DWBM, -M.SL from THD_MX M join THD_ZB Z on Z.ID = M.ID where Z.SH = 'T' and "
            "M.SCPH <> '') T where T.YPBM in " +
                list.sql + " group by T.YPBM, T.SCPH, T.DWBM",
            list.values, "RKD_MX");
        for (int i = 0; i < received.count(); ++i)
            suppliers[batchOf(received.at(i))][received.at(i).text("DWBM")] = received.at(i).number("SL");
    }
    const QString supplied = "[" + head().text("DWMC") + "]供货的，";
    QStringList others;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const auto known = suppliers.value(batchOf(line));
        const QString text = "[" + line.text("YPMC") + "]的批号[" + line.text("SCPH") + "]";
        const double brought = known.value(head().text("DWBM"));
        // A batch that nobody is known to have brought raises no question. One that others brought
        // does, and so does a shortfall when several suppliers are known: with 11 going back and 8
        // left of this supplier's, the user is told of 8. If he is the sole one known, a shortfall
        // passes.
        if (!known.isEmpty() && !known.contains(head().text("DWBM")))
            others << text + "不是" + supplied;
        else if (known.size() > 1 && snapped(returned.value(batchOf(line)) - brought) > 0)
            others << text + "只有" + ShortestNumber(std::max(0.0, brought)) + line.text("JLDW") + "是" +
                          supplied;
    }
    others.removeDuplicates();
    if (others.isEmpty() || asker.confirm(others.join("\n") + "\n您确信要退给该供货商吗？"))
        return true;
    continuesAt = "DWBM";
    return false;
}

// What another shop has sent may cost more here than its supplier ever got.
static bool costsMoreThanPaid(const RowView& line) {
    // The highest unit price among the receipts. The factor 1.0 prevents a division of whole
    // numbers, and M.SL > 0 a division by zero.
    const double paid =
        FormDM->MainConnection
            ->value("select max(1.0 * M.JE / M.SL) from RKD_MX M join RKD_ZB Z on Z.ID = M.ID "
                    "where M.YPBM = ? and M.SCPH = ? and M.SL > 0 and Z.SH = 'T'",
                    {line.text("YPBM"), line.text("SCPH")})
            .toDouble();
    // Without a receipt paid is 0 and nothing is asked. With 12.50 paid, a DJ of 12.505 passes and
    // 12.52 doesn't.
    return paid > 0 && line.number("DJ") > paid + 0.01;
}

// Their receipt may have been corrected since they were copied.
bool PurchaseReturn::acceptsPrices(Asker& asker) {
    receipts_.forget();
    receipts_.read(sourcesOf("RKD"));
    Concerned others;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i), received = receipts_.lineOf(line);
        // A line found in the receipts must have exactly their price, lower or higher; for the
        // others only a price above what was paid is questioned.
        if (received ? line.number("DJ") != received.number("DJ") : costsMoreThanPaid(line))
            others.add(line, i);
    }
    if (others.names.isEmpty() || asker.confirm(priceQuestion(others.names, "的单价与原采购入库单中的不同")))
        return true;
    goToLine(others.first);
    continuesAt = typedPrice();
    return false;
}

bool PurchaseReturn::ask(Posting posting, Asker& asker) {
    if (posting == Posting::Audit) {
        // Comes before the questions, so that nobody answers them for lines that can't be
        // returned. After a no to the first question the second isn't put.
        requireReturnable(*FormDM->MainConnection, "RKD", lines);
        if (!acceptsSupplier(asker) || !acceptsPrices(asker))
            return false;
    }
    return PurchaseDocument::ask(posting, asker);
}

void PurchaseReturn::book(const Booking& booking) {
    // The shares of TJE are kept on an audit made here, not on one that was received.
    if (booking.isAudit() && !booking.isReceived)
        receipts_.keepShares(sources, lines, head().number("TJE"));
    PurchaseDocument::book(booking);
    bookReturned(booking, "RKD", lines);
    // What is still open goes to the supplier's YINSYE; a return settled in full leaves that
    // balance alone.
    if (const double open = head().number("WJS"); open != 0)
        bookBalances(booking, head(), {{"YINSYE", open}}, "供货商");
}
