/*
 * Takes purchased goods into stock, and teaches the drugs their supplier, cost and selling prices.
 * Entering a line stores the price in force beside the typed one, in a field ending in _OLD;
 * checks, questions and booking later compare the two. Before an audit, ask compares the lines
 * with prices, orders and acceptances and sends the user back to the first line he doesn't
 * confirm. Then book learns prices, moves the stock, settles orders and balances and makes the
 * derived documents. An unaudit leaves the learnt prices and marks the lines, so that a repeated
 * audit recognises its own earlier effect.
 */
#include "purchase/goodsreceipt.h"

#include "core/data/groupupdate.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/goods/sellingprices.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/rowsbykey.h"
#include "documents/sources.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "purchase/generated.h"

// A receipt can be copied from an order by its open quantity WDSL, from an acceptance by its
// accepted quantity HGSL, or from another receipt by its SL.
GoodsReceipt::GoodsReceipt()
    : PurchaseDocument({.code = "RKD",
                        .lines = drugLines(),
                        .totals = tradeTotals(),
                        .hasVoucher = true,
                        .settledByOthers = true,
                        .openWhenAudited = invoicedLater},
                       {.codes = "RKD", .offersNewDrugs = true},
                       {.handler = "入库人",
                        .sources = {{"DHD", "WDSL", true}, {"YSD", "HGSL", true}, {"RKD", "SL", false, true}},
                        .needsSupplier = true,
                        .step = "入库",
                        .stepBefore = "验收",
                        .sourceNames = "[采购验收单]"}),
      PaymentLines(*this, {0, 1, 9}) {}

// --- header

void GoodsReceipt::fillNewHeader(const Row& header) {
    // Prices for a department are preset only where markups don't set the prices (JG_AUTO) and the
    // user's last choice, which fieldChanged keeps under the same key, was to have them.
    header.set("BMSJ", !FormDM->JG_AUTO && FormDM->DefaultIni.flag("RKD", "DJ2", false) ? "T" : "F");
    takeUsualInvoiceKind();
    takeUsualMethod();
    PurchaseDocument::fillNewHeader(header);
}

void GoodsReceipt::takePartner(const RowView& supplier) {
    PurchaseDocument::takePartner(supplier);
    // Set after the base class has taken the supplier, so that these 30 days have the last word;
    // checkHeader turns them into the due date.
    head().set("FKQX", 30);
}

// Whoever audits it books the prices for whom they were typed.
QString GoodsReceipt::pricedDepartment() const {
    // Empty stands for the prices of the drug itself, which hold where no department has its own.
    // Callers pass it on as it is or test it with isEmpty.
    return head().flag("BMSJ") ? stockDepartment() : QString();
}

void GoodsReceipt::fieldChanged(const QString& field) {
    PurchaseDocument::fieldChanged(field);
    if (field != "BMSJ")
        return;
    FormDM->DefaultIni.keep("RKD", "DJ2", head().flag(field));
    // The old prices on the lines belonged to the other choice. Unless they follow, changedPrices
    // would compare what is typed with the wrong price.
    followSellingPrices(lines, pricedDepartment());
}

void GoodsReceipt::renewLines() {
    PurchaseDocument::renewLines();
    if (head().flag("BMSJ"))
        followSellingPrices(lines, pricedDepartment());
}

// --- lines

Document::Entry GoodsReceipt::enterCell(const Row& line, const QString& field, const QString& text,
                                        Asker& asker) {
    if (field == "YXFL") {
        // Runs before the update because the statement needs the drug's code. The change reaches
        // the drug at once, whether or not the receipt is ever saved.
        requireDrug(line);
        // The category belongs to the drug; the line only shows it.
        FormDM->MainConnection->execute("update BM_YP set YXFL = ? where BM = ?", {text, line.text("YPBM")});
    }
    return PurchaseDocument::enterCell(line, field, text, asker);
}

void GoodsReceipt::cellChanged(const Row& line, const QString& field) {
    // Notes the price in force at the moment of typing. If 12 is typed while 10 is in force, the
    // line holds 12 and 10, and that difference is what changedPrices reports.
    if (sellingPrices.contains(field))
        line.set(field + "_OLD", GetSellingPrice(pricedDepartment(), line.text("YPBM"), field));
    if (field == "SCPH") {
        // The shelf depends on storehouse, drug and batch together, so those must be on the line
        // before the batch is entered.
        line.set("HWBH",
                 DefaultShelf(stockDepartment(), line.text("CKBM"), line.text("YPBM"), line.text("SCPH")));
        giveBatchToCodes(line, codes);
    }
    PurchaseDocument::cellChanged(line, field);
}

// --- copies

void GoodsReceipt::lineCopied(const Row& line, const Source& source, const RowView& original) {
    // Only another receipt says in which storehouse the goods were put; for other sources an empty
    // code is passed.
    places_.complete(line, source.code == "RKD" ? original.text("CKBM") : QString());
}

void GoodsReceipt::pricePack(const Row& line, const RowView& drug) {
    // The discounted usual price is the fallback for a drug without an earlier purchase price
    // above zero.
    if (LastPurchasePrice(head(), line, number()) <= 0)
        priceAtDiscount(line, usualPrice(drug));
}

// --- checks

void GoodsReceipt::checkHeader() {
    const Row header = head();
    // Comes first, so that the checks below don't meet sources that no longer exist.
    forgetDeleted(*FormDM->MainConnection, lines, sources);
    // Worked out anew at each check, since date and term may both have changed: 1 March with 30
    // days gives 31 March.
    header.set("FKQZ", header.date("RQ").addDays(header.integer("FKQX")));
    PurchaseDocument::checkHeader();
    requireMethod();
}

void GoodsReceipt::checkLine(const RowView& line, SaveMode mode) {
    using enum LinePart;
    PurchaseDocument::checkLine(line, mode);
    // An expired batch may still be saved, so that work isn't lost, but it can't be audited.
    if (mode == SaveMode::BeforeAudit) {
        requireParts(lines, line, {Expiry});
        if (isPastExpiry(line))
            throw CheckFailure("当前行的药品已过期！！", "YXQZ", lines.positionOf(line));
    }
    // Batch and codes are needed on each save. Quantity and storehouse are waived for lines marked
    // N in CB.
    requireParts(lines, line, {Batch, Codes});
    if (line.text("CB") != "N")
        requireParts(lines, line, {Quantity, Storehouse});
}

// --- posting

QList<StockMove> GoodsReceipt::stockMoves(const RowView& line) const {
    const RowView header = head();
    StockMove move = incomingMove(stockDepartment(), line);
    // The stock record carries supplier, date and remark itself, as the line alone knows nothing
    // of the header.
    move.details += {{"DWBM", header.value("DWBM")},
                     {"DWMC", header.value("DWMC")},
                     {"RKRQ", header.value("RQ")},
                     {"BZ", line.value("BZ")}};
    return {move};
}

void GoodsReceipt::book(const Booking& booking) {
    // A received booking skips both this and the derived documents at the end; stock, orders and
    // balances are booked all the same.
    if (!booking.isReceived)
        booking.isAudit() ? learnPrices(booking) : keepPrices(booking);
    PurchaseDocument::book(booking);
    if (!booking.isAudit())
        forgetDates(booking, stockDepartment(), {}, lines);
    // Read before the derived documents are made, so that an audit doesn't deliver on the order it
    // is about to generate. That one has nothing open anyway.
    const QStringList orders = sourcesBehind(booking.database(), sources, "DHD");
    deliverOrdered(booking, purchaseOrdered, orders, lines);
    // The header has room for one order: the first is named, and without any the field becomes
    // empty.
    if (booking.isAudit())
        head().set("ID_DHD", orders.value(0));
    if (const double open = head().number("WJS"); open != 0)
        bookBalances(booking, head(), {{"YINFYE", open}}, "供货商");
    if (!booking.isReceived)
        bookGeneratedDocuments(booking, head(), lines, sources);
}

// An unaudit leaves the prices as they were learnt, so that the next audit has nothing to change.
void GoodsReceipt::keepPrices(const Booking& booking) {
    learnShelfLives(booking, lines);
    // Makes the typed price the old one as well. After 10 was changed to 12, the line then says 12
    // and 12, and changedPrices finds nothing to do at the next audit.
    for (const PriceChange& change : changedPrices(lines))
        lines.at(change.line).set(change.price + "_OLD", change.after);
    Dataset drugs = drugsOf(lines);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    // Marks the lines whose price the drug no longer has, because another delivery has set it
    // since. boughtSince reads the mark when this receipt is audited again.
    for (int i = 0; i < lines.count(); ++i)
        if (const Row drug = byCode.value(keyText({lines.at(i).value("YPBM")})))
            markOutpriced(lines.at(i), drug.number("JJ") != lines.at(i).number("DJ"));
}

// Of the receipts Z: what a store has bought teaches its head office no price.
static const QString isOwn =
    " and not exists (select 1 from JK_JSDJ J where J.TableName = 'RKD_ZB' and J.DJID = Z.ID)";

// A receipt that is audited late, or corrected, says nothing about today's prices. Of two on one day, that
// one came last whose price the drug had when the other was taken back, else the one with the higher number.
// One that was dated ahead by mistake holds up no prices until its day.
QSet<QString> GoodsReceipt::boughtSince(Database& database) const {
    const QDate nextDay = head().date("RQ").addDays(1);
    // Others of the same day count only if this receipt was booked before. For one of the 10th
    // that never was, both bounds are the 11th, and receipts of the 10th don't hold up its prices.
    QDate sameDay = nextDay;
    QVariantList delivered;
    QSet<QString> outpriced;
    for (int i = 0; i < lines.count(); ++i) {
        delivered << lines.at(i).value("YPBM");
        if (isOutpriced(lines.at(i)))
            outpriced << lines.at(i).text("YPBM");
        if (wasBooked(lines.at(i)))
            sameDay = head().date("RQ");
    }
    // A cheap way out for the usual case: without another audited receipt from that day on, the
    // grouped query below isn't needed.
    if (!database
             .value("select 1 from RKD_ZB where RQ >= ? and SH = 'T' and ID <> ? limit 1",
                    {sameDay, number()})
             .isValid())
        return {};
    QSet<QString> drugs;
    for (const Listed& list : listed(database, delivered)) {
        // Later days count at whatever price; the same day counts only where the drug still has
        // that line's price. The upper bound is the day after the business date, exclusive, so
        // that today's receipts are included even if RQ holds a time.
        const Dataset since = database.select(
            "select M.YPBM, max(Z.ID) as ID, max(Z.RQ) as RQ from RKD_MX M join RKD_ZB Z on Z.ID = M.ID "
            "join BM_YP Y on Y.BM = M.YPBM where M.YPBM in " +
                list.sql +
                " and M.DJ > 0 and M.SL > 0 and Z.SH = 'T' and Z.ID <> ? and Z.RQ < ? and (Z.RQ >= ? or "
                "(Z.RQ >= ? and M.DJ = Y.JJ))" +
                isOwn + " group by M.YPBM",
            list.values + QVariantList{number(), FormDM->BusinessDate.addDays(1), nextDay, sameDay},
            "RKD_ZB");
        // A later day decides by itself. On the same day the other receipt wins with a higher
        // number, or if this line was marked as outpriced when it was taken back.
        for (int i = 0; i < since.count(); ++i)
            if (const RowView last = since.at(i); last.date("RQ") >= nextDay || last.text("ID") > number() ||
                                                  outpriced.contains(last.text("YPBM")))
                drugs << last.text("YPBM");
    }
    return drugs;
}

void GoodsReceipt::learnPrices(const Booking& booking) const {
    const QSet<QString> since = boughtSince(booking.database());
    QSet<QString> markedUp; // what is typed for these counts for nothing
    OtherDeliveries others(booking.database(), lines);
    changeDrugs(booking, lines, [&](const Row& drug, const RowView& line) {
        // The shelf life is learnt from late receipts too; only the prices are held back for drugs
        // bought since.
        learnShelfLife(booking, others, drug, line);
        if (!since.contains(drug.text("BM")))
            learnPrice(drug, line);
        // Asked after learnPrice, for the drug as this audit leaves it. The key joins code and
        // field just as the filter below does.
        for (const QString& price : sellingPrices)
            if (isMarkedUp(drug, price))
                markedUp << line.text("YPBM") + price;
    });
    QList<PriceChange> changes = changedPrices(lines);
    // Holds the lines with the prices in force now, which may differ from those noted when the
    // user typed.
    Dataset now = changes.isEmpty() ? Dataset() : lines;
    followSellingPrices(now, pricedDepartment());
    // Drops a typed price if a markup rules it, if the line has no old price to compare with, or
    // if it is already in force. With 10 noted and 12 typed, nothing is booked if another delivery
    // has made it 12 meanwhile.
    changes.removeIf([&](const PriceChange& change) {
        const QString before = change.price + "_OLD"; // lines of earlier versions don't know it
        return markedUp.contains(change.drug + change.price) || lines.at(change.line).isEmpty(before) ||
               now.at(change.line).number(before) == change.after; // another delivery has brought it
    });
    changeSellingPrices(booking.transaction, pricedDepartment(), changes);
}

// What the line cost, as it is tracked now: the usual tax rate may have changed since it was bought.
static double priceToday(const RowView& line, const RowView& drug) {
    // The first two letters of the cost field lead to its taxed counterpart, ending in _HS. At 13
    // percent, 113 with tax is tracked as 100; where taxed cost is tracked, the divisor is 1.
    const QString field = lineRules().purchasePriceField;
    const double tax = lineRules().tracksTaxedCost() ? 0 : taxRateOf(drug);
    return line.number(field.left(2) + "_HS") / (1 + tax / 100);
}

void GoodsReceipt::learnPrice(const Row& drug, const RowView& line) const {
    if (line.number("SL") <= 0) // it takes an older one back
        return;
    // Set before the price is looked at, so even a gift makes its supplier the drug's latest.
    drug.set("GHSBM", head().text("DWBM"));
    drug.set("GHSMC", head().text("DWMC"));
    const double price = line.number(lineRules().purchasePriceField);
    if (price <= 0 || line.number("DJ") <= 0) // a gift teaches no price
        return;
    // The stored value, not the current one: if a drug stands on two lines, the first has already
    // changed the row, and both must be judged by the price from before.
    const double known = drug.stored("GZJ").toDouble();
    const auto rounded = [](double value) { return RoundDecimals(FormDM->PriceDecimals, value); };
    // At two decimals 0.0234 and 0.0211 would both be 0.02 and pass for the same price; at four
    // they differ.
    const int decimals = known < 1 ? 4 : FormDM->PriceDecimals; // those of a gram differ by less
    // Tells a repeated audit from a new price. Only a line that was booked before can be known,
    // and then either the exact price or the rounded one at today's tax rate must match. The
    // stored cost is kept in that case, so that auditing again doesn't shift it by a rounding
    // difference.
    const bool isKnown =
        wasBooked(line) &&
        (known == price || RoundDecimals(decimals, known) == RoundDecimals(decimals, priceToday(line, drug)));
    drug.set("GZJ", isKnown ? known : price);
    drug.set("JJ", line.number("DJ"));
    if (!FormDM->JG_AUTO)
        return;
    // A cost of 8 with a markup of 25 gives 10, rounded to the price decimals. Without a markup
    // the selling price is left alone.
    for (const auto& [markup, selling] : markups)
        if (drug.number(markup) != 0) // an adjustment since then stays
            drug.set(selling,
                     isKnown ? drug.stored(selling) : rounded(price * (1 + drug.number(markup) / 100)));
}

// They stay, so that the next audit has nothing to change; but the drug may have been the wrong one.
QStringList GoodsReceipt::drugsKeepingPrices() const {
    QVariantList delivered;
    QSet<QString> taught;
    QStringList names;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        delivered << line.value("YPBM");
        // Drug and price together, because the drug counts below only if its present price is one
        // that this receipt has.
        taught << keyText({line.value("YPBM"), line.number("DJ")});
    }
    for (const Listed& list : listed(*FormDM->MainConnection, delivered)) {
        // Finds drugs whose price differs from that of the latest other audited receipt, or, where
        // there is none, from the latest entry in QCKCD_MX. If neither exists the difference is
        // null, and the drug isn't selected. With 10 on the receipt before and 12 on this one, a
        // drug still at 12 is named.
        const Dataset changed = FormDM->MainConnection->select(
            "select BM, MC, JJ from BM_YP Y where BM in " + list.sql +
                " and round(JJ - coalesce((select M.DJ from RKD_MX M join RKD_ZB Z on Z.ID = M.ID where "
                "M.YPBM = Y.BM "
                "and M.SL > 0 and M.DJ > 0 and Z.SH = 'T' and Z.ID <> ?" +
                isOwn +
                " order by Z.RQ desc, Z.ID desc, M.XH limit 1), (select M.DJ from QCKCD_MX M join "
                "QCKCD_ZB Z on Z.ID = M.ID where M.YPBM = Y.BM and M.DJ > 0 and Z.SH = 'T' "
                "order by Z.RQ desc, Z.ID desc, M.XH limit 1)), 4) <> 0",
            list.values + QVariantList{number()}, "BM_YP");
        for (int i = 0; i < changed.count(); ++i)
            if (const RowView drug = changed.at(i);
                taught.contains(keyText({drug.value("BM"), drug.number("JJ")})))
                names << drug.text("MC");
    }
    // Selling prices are named only while the typed one is still in force. This has to run before
    // the unaudit is booked, since keepPrices then overwrites the old prices on the lines.
    for (const PriceChange& change : changedPrices(lines))
        if (GetSellingPrice(pricedDepartment(), change.drug, change.price) == change.after)
            names << lines.at(change.line).text("YPMC");
    names.removeDuplicates();
    return names;
}

// Their markups renew the usual prices, but departments go on selling at those of their own.
QStringList GoodsReceipt::drugsWithOwnPrices() const {
    Dataset drugs = drugsOf(lines);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    const QSet<QString> since = boughtSince(*FormDM->MainConnection);
    // Tries out on the loaded rows what the audit would teach, without applying them to the
    // database. Going backwards lets the first line of a drug have the last word.
    for (int i = lines.count() - 1; i >= 0; --i)
        if (const Row drug = byCode.value(keyText({lines.at(i).text("YPBM")}));
            drug && !since.contains(drug.text("BM")))
            learnPrice(drug, lines.at(i));
    QList<PriceChange> changes;
    // A value that differs from its stored one is a selling price the markup would renew. No
    // single line stands behind it, hence the -1.
    for (int i = 0; i < drugs.count(); ++i)
        for (const RowView drug = drugs.at(i); const QString& price : sellingPrices)
            if (drug.value(price) != drug.stored(price))
                changes << PriceChange{-1, drug.text("BM"), price, drug.stored(price).toDouble(),
                                       drug.number(price)};
    QStringList names;
    for (const auto& [department, drug] : keptByDepartments(changes))
        names << drug;
    names.removeDuplicates();
    return names;
}

// What is typed for marked-up prices counts for nothing.
QList<PriceChange> GoodsReceipt::typedPrices() const {
    Dataset drugs = drugsOf(lines);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    QList<PriceChange> changes = changedPrices(lines);
    // A drug that can't be found is left out as well, since nobody can say whether it has a
    // markup.
    changes.removeIf([&](const PriceChange& change) {
        const Row drug = byCode.value(keyText({change.drug}));
        return !drug || isMarkedUp(drug, change.price);
    });
    return changes;
}

// Suppliers' workbooks say 0 where they propose no retail price, and tills would give the drugs away.
StockQuestion GoodsReceipt::questionAboutLostPrices() const {
    Concerned lost;
    for (const PriceChange& change : typedPrices())
        if (change.price == "LSJ" && change.after == 0 &&
            pricedDepartment().isEmpty()) // else the drug's counts
            lost.add(lines.at(change.line), change.line);
    return {lostPriceQuestion(lost.names), lost.first};
}

// Whoever takes goods in may see neither cost nor selling prices. What nobody has priced would be owed to no
// supplier, and tills would give it away.
QList<StockQuestion> GoodsReceipt::questionsAboutUnpriced() const {
    Dataset drugs = drugsOf(lines);
    const QHash<QString, Row> byCode = rowsByKey(drugs, "BM");
    OtherDeliveries others(*FormDM->MainConnection, lines);
    Concerned free, unpriced;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const Row drug = byCode.value(keyText({line.text("YPBM")}));
        if (!drug || line.number("SL") <= 0)
            continue;
        // Goods without a price are asked about only if the drug has no cost either; a gift of a
        // drug bought before passes without a question.
        if (line.number("DJ") == 0 && drug.number("GZJ") == 0 && drug.number("JJ") == 0)
            free.add(line, i);
        // A markup, a price on the line or one in force is enough, and a single selling price will
        // do for the drug.
        const auto isPriced = [&](const QString& price) {
            return isMarkedUp(drug, price) || (line.has(price) && line.number(price) != 0) ||
                   GetSellingPrice(pricedDepartment(), drug.text("BM"), price) != 0;
        };
        if (std::ranges::none_of(sellingPrices, isPriced) && !others.brought(drug))
            unpriced.add(line, i);
    }
    return {{priceQuestion(free.names, "没有进价，审核后不计应付款"), free.first, Amends::Price},
            {priceQuestion(unpriced.names, "还没有售价，前台将按0元销售"), unpriced.first}};
}

// Who sees no prices can't notice that the order has been corrected since he copied it, nor that he takes in
// at one price, or free, what the order has at another.
StockQuestion GoodsReceipt::questionAboutOrderedPrices() const {
    if (hasOtherRight("SEE_CB"))
        return {{}, -1};
    Database& database = *FormDM->MainConnection;
    const Dataset delivered = tracedToOrders(database, lines);
    const Dataset ordered = linesOfEach(database, "DHD_MX", sourcesBehind(database, sources, "DHD"));
    // Drug and price form the key, so that a drug ordered at two prices is balanced separately for
    // each.
    const auto atPrice = [](const RowView& line) { return keyText({line.value("YPBM"), line.number("DJ")}); };
    QHash<QString, double> open;
    for (int i = 0; i < ordered.count(); ++i)
        open[atPrice(ordered.at(i))] += ordered.at(i).number("WDSL");
    // Goes below zero where more comes in than the order has at that price. With 10 open at 5 and
    // 10 at 6, taking in 12 at 5 leaves -2 and 10.
    for (int i = 0; i < delivered.count(); ++i)
        open[atPrice(delivered.at(i))] -= delivered.at(i).number("SL");
    QSet<QString> lacking;
    // Drugs of which something is still open at some price. In that example the 10 at 6 put the
    // drug here, so the 2 too many at 5 are probably those.
    for (int i = 0; i < ordered.count(); ++i)
        if (snapped(open[atPrice(ordered.at(i))]) > 0)
            lacking << ordered.at(i).text("YPBM");
    Concerned others;
    Amends by = Amends::Unknown;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = delivered.at(i),
                      known = ordered.find({{"ID", line.value("LYID")}, {"XH", line.value("LYXH")}});
        // Only lines traced to an order line of the same drug can be compared; a line whose drug
        // was exchanged says nothing about the price.
        if (!known || line.text("LYLX") != "DHD" || known.value("YPBM") != line.value("YPBM"))
            continue;
        // Either the order line has another price than the delivery, or the delivery takes more at
        // its price than is open while the drug is still lacking at another.
        const bool isCorrected = known.number("DJ") != line.number("DJ"),
                   takesOthers = snapped(open[atPrice(line)]) < 0 && lacking.contains(known.text("YPBM"));
        if (!isCorrected && !takesOthers)
            continue;
        // Decided by the first line reported, since that is where the user is sent: a different
        // quantity helps if only the split between prices is wrong.
        if (others.names.isEmpty() && !isCorrected)
            by = Amends::Quantity;
        others.add(line, i);
    }
    return {priceQuestion(others.names, "的进价与订货单中的不同"), others.first, by};
}

// What was rejected lies there, too, and is easily typed in again.
static const Ordered accepted{"YSD_MX", "", "", "HGSL", "验收合格数量"};

// A batch that is corrected here was written down wrongly before, too.
bool GoodsReceipt::acceptsOtherBatches(Asker& asker) {
    Database& database = *FormDM->MainConnection;
    QStringList others;
    int first = -1;
    for (const QString kind : {"DHD", "SHD", "YSD"}) {
        for (const QString& number : sourcesBehind(database, sources, kind)) {
            const Dataset note = keyedRows(database, kind + "_ZB", {{number}});
            if (!note.isEmpty() && note.at(0).value("DWBM") != head().value("DWBM"))
                others << QString("%1(%2)的供货商是[%3]")
                              .arg(documentKind(kind).title, number, note.at(0).text("DWMC"));
        }
        Dataset before = linesOfEach(database, kind + "_MX", sourcesOf(kind));
        // Notes without a batch, such as generated orders, have nothing to contradict.
        before.setFilter([](const RowView& line) { return !line.isEmpty("SCPH"); });
        for (int i = 0; i < lines.count(); ++i) {
            // One line with the same drug and batch is enough to agree. Otherwise the first known
            // batch of the drug is shown as the differing one; a drug missing from the note raises
            // no question.
            const RowView line = lines.at(i), known = before.find({{"YPBM", line.value("YPBM")}});
            if (!known || before.find({{"YPBM", line.value("YPBM")}, {"SCPH", line.value("SCPH")}}))
                continue;
            others << QString("[%1]的批号[%2]在%3(%4)中是[%5]")
                          .arg(line.text("YPMC"), line.text("SCPH"), documentKind(kind).title,
                               known.text("ID"), known.text("SCPH"));
            // Keeps the line of the first difference in batches. It stays -1 if only suppliers
            // differ, and the cursor then goes to the supplier instead of a batch.
            first = first < 0 ? i : first;
        }
    }
    if (others.isEmpty() || asker.confirm(others.join("\n") + "\n应先取消其审核并更正，您确信要继续吗？"))
        return true;
    goToLine(first);
    continuesAt = first < 0 ? "DWBM" : "SCPH";
    return false;
}

// An acceptance serves one receipt: what that leaves out could never come in.
bool GoodsReceipt::leavesNothingBehind(Asker& asker) {
    const Dataset passed = linesOfEach(*FormDM->MainConnection, "YSD_MX", sourcesOf("YSD"));
    // Summed by drug, since the receipt may split or join the accepted lines: 60 and 40 accepted,
    // with 90 taken in, leave 10.
    QHash<QString, double> left;
    for (int i = 0; i < passed.count(); ++i)
        left[passed.at(i).text("YPBM")] += passed.at(i).number("HGSL");
    for (int i = 0; i < lines.count(); ++i)
        left[lines.at(i).text("YPBM")] -= lines.at(i).number("SL");
    QStringList missing, drugs;
    // take removes the entry, so a drug on several accepted lines is reported once; the next take
    // yields 0. snapped keeps a tiny remainder of the subtraction from counting as goods.
    for (int i = 0; i < passed.count(); ++i)
        if (const double more = snapped(left.take(passed.at(i).text("YPBM"))); more > 0) {
            missing << "[" + passed.at(i).text("YPMC") + "]还有" + ShortestNumber(more) + "没有入库";
            drugs << passed.at(i).text("YPBM");
        }
    if (missing.isEmpty() ||
        asker.confirm(missing.join("\n") + "，审核后不能再引用该验收单，您确信要继续吗？"))
        return true;
    goOnWithQuantityOf(drugs.first());
    return false;
}

bool GoodsReceipt::ask(Posting posting, Asker& asker) {
    Database& database = *FormDM->MainConnection;
    if (posting == Posting::Unaudit) {
        // The usual questions come first here, and the prices are gathered while the receipt is
        // still booked. The notice changes nothing about the answer.
        const bool isAgreed = PurchaseDocument::ask(posting, asker);
        if (const QStringList kept = isAgreed ? drugsKeepingPrices() : QStringList(); !kept.isEmpty())
            asker.inform("取消审核后，以下药品的进价和售价不会还原，请核对：\n\n" + kept.join("、"));
        return isAgreed;
    }
    // Gathered before the first one is put, then asked in turn. Empty texts are skipped, and the
    // first refusal ends the posting with the cursor on the line concerned.
    QList<StockQuestion> questions{questionAboutLostPrices(), tooLowQuestion(typedPrices())};
    questions << questionsAboutUnpriced() << questionAboutOrderedPrices();
    for (const StockQuestion& question : std::as_const(questions)) {
        if (question.text.isEmpty() || asker.confirm(question.text))
            continue;
        goToLine(question.line);
        continuesAt = question.by == Amends::Unknown ? "YPBM" : amended(question.by); // prices may be hidden
        return false;
    }
    if (!acceptsOtherBatches(asker) || !leavesNothingBehind(asker))
        return false;
    // The acceptance is checked before the order, and the first refusal skips the rest; declined
    // then names the drug whose quantity is to be corrected.
    if (QString declined;
        !acceptExcess(asker, accepted, sourcesOf("YSD"), lines, declined) ||
        !acceptExcess(asker, purchaseOrdered, sourcesBehind(database, sources, "DHD"), lines, declined)) {
        goOnWithQuantityOf(declined);
        return false;
    }
    if (!PurchaseDocument::ask(posting, asker))
        return false;
    // Told only after everything has been agreed to, so nobody reads about price changes of an
    // audit that he then calls off.
    const QStringList kept = FormDM->JG_AUTO ? drugsWithOwnPrices() : QStringList();
    if (!kept.isEmpty())
        asker.inform("以下药品的售价按加价率更新，但有部门另定了售价，这些部门的售价不变：\n\n" +
                     kept.join("、"));
    if (pricedDepartment().isEmpty())
        tellKeptPrices(typedPrices(), asker);
    return true;
}
