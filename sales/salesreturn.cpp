/*
 * Takes back goods that were sold, either on lines copied from sales of kind XSD and tied to them
 * by LYID and LYXH, or on lines entered freely. Copying, scanning or choosing a drug makes lines,
 * and recalculateTotals then rereads the sales into sales_, adds or drops promotion lines, sets
 * copied lines to their share of what was paid and totals the document. The refund is worked out
 * from the same sales_ by refundAsPaid, on which points, proposals and payment checks rest.
 * Whatever changes the sources must therefore be followed by a fresh read of sales_ before shares
 * are asked for. Checks reread it before posting, and book stores the shares when the return is
 * audited.
 */
#include "sales/salesreturn.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/goods/incoming.h"
#include "documents/goods/packs.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "documents/sources.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/search.h"
#include "masterdata/lookup/supervision.h"
#include "sales/paidsales.h"
#include "sales/salepayment.h"
#include "sales/vouchers.h"

#include <cmath>

// --- header

void SalesReturn::fillNewHeader(const Row& header) {
    // TJSR tells whether the write-down TJE was typed. A new return starts with "F", so TJE
    // follows the copied sales until somebody types one.
    header.set("TJSR", "F");
    SalesDocument::fillNewHeader(header);
    // If no partner has exactly this code, the header stays without the default customer.
    const Dataset found = FindPartners(FormDM->DefaultCustomerCode, {.exact = true});
    if (!found.isEmpty())
        takePartner(found.at(0));
}

void SalesReturn::opened() {
    SalesDocument::opened();
    readSales();
}

void SalesReturn::posted(Posting posting) {
    SalesDocument::posted(posting);
    readSales();
}

// Forgetting first drops what was cached for the state before, so that sales_ matches the sources
// of the document as it now stands. An audited return never counts as having a typed write-down
// here.
void SalesReturn::readSales() {
    sales_.forget();
    sales_.read(sourcesOf("XSD"));
    writeDownTyped_ = !isAudited() && sales_.isTyped(head(), lines);
}

// The member and the header field must change together: the member steers openAmountChanged, the
// field is what the document keeps.
void SalesReturn::keepWriteDown(bool isTyped) {
    writeDownTyped_ = isTyped;
    head().set("TJSR", isTyped ? "T" : "F");
}

// A typed TJE is marked before the base handles the field, so that an openAmountChanged on the way
// can't replace it with the share of the sales.
void SalesReturn::fieldChanged(const QString& field) {
    if (field == "TJE")
        keepWriteDown(true);
    SalesDocument::fieldChanged(field);
    // Only an XJS entered away from the counter, with the method for several accounts, goes on to
    // propose a split.
    if (field != "XJS" || options.atCounter || !method() ||
        method().integer("LX") != int(PaidBy::SeveralAccounts))
        return;
    // What was paid in several ways goes back in the same ones.
    if (const Dataset ways = refundAsPaid();
        !ways.isEmpty() && snapped(ways.sum("JSJE") - head().number("XJS")) == 0)
        proposeRefund();
}

// Until someone types a write-down, each change takes it anew from the sales, in proportion to
// what comes back.
void SalesReturn::openAmountChanged() {
    if (!writeDownTyped_)
        head().set("TJE", sales_.writeDown(lines));
    PaymentLines::openAmountChanged();
}

// Each drug takes back the points that it brought, whatever the day or the customer would earn now.
double SalesReturn::points(double paidWithoutPoints) const {
    // Copied lines take their share of the sale's own BCJF; only the remainder is computed by the
    // base's rule. If all lines carry 50 points and copied ones 40, the base's points for the
    // money left are multiplied by 10 / 50 = 0.2. Rounding comes once, at the end.
    double all = 0, copied = 0;
    for (int i = 0; i < lines.count(); ++i) {
        all += pointsOf(lines.at(i));
        if (!lines.at(i).isEmpty("LYID"))
            copied += pointsOf(lines.at(i));
    }
    double points = sales_.share("BCJF", pointsOf, FormDM->PointsDecimals, lines);
    if (copied < all) { // something came back besides, for what is left of that money
        const double besides = std::max(0.0, paidWithoutPoints - paidInKind(refundAsPaid()));
        points += SalesDocument::points(besides) * (all - copied) / all;
    }
    return RoundDecimals(FormDM->PointsDecimals, points);
}

// The argument is an index into sales_.headers. What comes back of that sale, less its part of the
// write-down, is first cleared against what the customer never paid. With lines of 100, a
// write-down of 10, a WJS of 50 and 20 of it used by other returns, the result is 30; with a WJS
// of 200 it would be 90.
double SalesReturn::unpaidOf(int sale) const {
    const RowView header = sales_.headers.at(sale);
    double back = -sales_.writeDownOf(sale, lines, head().number("TJE"));
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).value("LYID") == header.value("ID"))
            back += lines.at(i).number("HJ");
    return std::clamp(header.number("WJS") - sales_.openOfReturns(header, "Z.WJS"), 0.0, std::max(0.0, back));
}

double SalesReturn::unpaid() const {
    double unpaid = 0;
    for (int i = 0; i < sales_.headers.count(); ++i)
        unpaid += unpaidOf(i);
    // The sum can't exceed YJS. The inner max keeps the upper bound from falling below zero, which
    // std::clamp doesn't allow.
    return std::clamp(RoundMoney(unpaid), 0.0, std::max(0.0, head().number("YJS")));
}

// The partner's own term is ignored. The number is in days, which checkHeader adds to RQ to get
// FKQZ.
void SalesReturn::takePaymentTerm(const RowView&) {
    head().set("FKQX", options.atCounter ? 1 : 30);
}

// --- lines

void SalesReturn::renewLines() {
    SalesDocument::renewLines();
    for (int i = 0; i < lines.count(); ++i) // the same batch may cost another shop more
        if (const Row line = lines.at(i); line.isEmpty("LYID") && !line.isEmpty("SCPH")) {
            // This cost stands only if the stock doesn't have the batch; otherwise enterBatch puts
            // that batch's cost in its place. Copied lines are passed over and keep the cost they
            // left with.
            line.set("CBJJ", GetDrugCost(line.text("YPBM")));
            enterBatch(line, line.text("SCPH"));
        }
    repriceLines();
}

// The order matters: promotion lines are found in the sales just read, they must be there or gone
// before shares are taken, and the base totals the amounts that takeShares has set.
void SalesReturn::recalculateTotals() {
    sales_.read(sourcesOf("XSD"));
    completeMoneyOff();
    takeShares();
    SalesDocument::recalculateTotals();
}

// A promotion's deduction is a sold line without quantity and with a negative amount. An empty
// view is none.
static bool isMoneyOff(const RowView& sold) {
    return sold && sold.number("SL") == 0 && sold.number("JE") < 0;
}

// What a promotion took off a drug comes back with it, and can't be left out.
void SalesReturn::completeMoneyOff() {
    // True while a line of the same sale and the same drug still returns more than nothing; a line
    // at zero doesn't count.
    const auto comesBack = [this](const RowView& sold) {
        for (int i = 0; i < lines.count(); ++i)
            if (const RowView line = lines.at(i); line.text("LYID") == sold.text("ID") &&
                                                  line.text("YPBM") == sold.text("YPBM") &&
                                                  line.number("SL") > 0)
                return true;
        return false;
    };
    // Copying a deduction may move the current line, so the user's place is remembered and
    // restored after each copy.
    const Row current = lines.current();
    for (int i = 0; i < sales_.lines.count(); ++i) {
        const RowView sold = sales_.lines.at(i);
        if (!isMoneyOff(sold))
            continue;
        const Row line = lines.find({{"LYID", sold.value("ID")}, {"LYXH", sold.value("XH")}});
        if (line && !comesBack(sold)) {
            // The line is untied and removed directly. removeLine would first enter a zero
            // quantity through keepAll, in the middle of this recalculation.
            untie(line);
            lines.remove(line);
        } else if (!line && comesBack(sold)) {
            const RowView sale = sales_.headers.find({{"ID", sold.value("ID")}});
            copyLine(sold, OwningDeptCode(sale.text("BMBM")) == stockDepartment());
            lines.setCurrent(current);
        }
    }
}

// The drug that a sold line came with, as a gift or as a part of a kit.
static QString cameWith(const RowView& sold) {
    // Empty means that the drug was bought for itself. A gift without SSYP but with a scheme in
    // ZPCX came with its own drug, as in "one more of the same free", and so returns its own code.
    if (!sold.isEmpty("SSYP"))
        return sold.text("SSYP");
    return sold.flag("ZP") && !sold.isEmpty("ZPCX") ? sold.text("YPBM") : QString();
}

// How many pieces of a drug that was sold with a promotion earn a gift; 0: nobody knows any more.
static double piecesPerGift(const RowView& sold) {
    const Dataset scheme = FormDM->MainConnection->select(
        "select MZSL, MZJE from BM_ZPCX where BM = ? and LX = '0'", {sold.value("ZPCX")}, "BM_ZPCX");
    // A scheme by quantity gives the pieces directly. One by amount is converted at the price
    // paid: with an MZJE of 100 and 4 pieces sold for 80, a gift takes 100 * 4 / 80 = 5 pieces.
    if (scheme.isEmpty() || scheme.at(0).number("MZSL") > 0)
        return scheme.isEmpty() ? 0 : scheme.at(0).number("MZSL");
    return sold.number("HJ") > 0 ? scheme.at(0).number("MZJE") * sold.number("SL") / sold.number("HJ") : 0;
}

// Who keeps some of a drug keeps what comes with so many.
void SalesReturn::bringBackWith(const RowView& line) {
    // Only a drug bought for itself moves others. Changing a gift or a part of a kit stops here,
    // which also keeps the adjustments below from setting off further ones.
    const RowView changed = sales_.lineOf(line);
    if (!changed || !cameWith(changed).isEmpty())
        return;
    QList<std::pair<RowView, Row>> given; // as it was sold, and as it comes back
    double bought = 0, kept = 0;
    for (int i = 0; i < sales_.lines.count(); ++i) {
        const RowView sold = sales_.lines.at(i);
        // Sold lines without quantity are left to completeMoneyOff.
        if (sold.value("ID") != changed.value("ID") || sold.number("SL") == 0)
            continue;
        const Row back = lines.find({{"LYID", sold.value("ID")}, {"LYXH", sold.value("XH")}});
        if (cameWith(sold) == changed.text("YPBM")) {
            given << std::pair(sold, back);
        } else if (sold.text("YPBM") == changed.text("YPBM") && cameWith(sold).isEmpty()) {
            // The same drug may stand on several lines of the sale, so bought and kept are summed
            // over all of them, not just the changed one. What earlier returns took is already
            // gone from leftToReturn.
            bought += sold.number("SL");
            kept += leftToReturn(sold) - (back ? back.number("SL") : 0);
        }
    }
    if (given.isEmpty() || bought <= 0)
        return;
    kept = std::max(0.0, kept);
    // Gifts go by whole steps of the scheme. With 10 bought and 5 pieces per gift, 2 were earned;
    // if 5 pieces are kept, 1 of 2 stays and the share is 0.5. Without a known step the share is
    // simply kept / bought.
    const double each = piecesPerGift(changed),
                 earned = each > 0 ? RoundDecimals(0, snapped(bought / each)) : 0;
    const double giftsKept = earned > 0 ? RoundDecimals(0, snapped(kept / each)) / earned : kept / bought;
    QHash<QString, double> before; // on other lines of the same
    for (const auto& [sold, back] : given) {
        const bool isGift = sold.flag("ZP");
        const int decimals = isGift ? 0 : FormDM->QtyDecimals;
        const double share = isGift ? giftsKept : kept / bought;
        double& all = before[sold.text("YPBM")];
        // Rounding runs over the total so far, and each line gets the difference between two
        // totals. Two gift lines of 1 piece with half kept thus keep 1 piece together, whichever
        // way the first half is rounded.
        double keeps = -RoundDecimals(decimals, snapped(all * share));
        all += sold.number("SL");
        keeps += RoundDecimals(decimals, snapped(all * share));
        const double comesBack = std::max(0.0, snapped(leftToReturn(sold) - keeps));
        // A gift line that was taken off the return is not put back here, and one that already has
        // the right quantity is left alone.
        if (!back || back.number("SL") == comesBack)
            continue;
        // XS is the quantity of one dose, so the pieces are divided by the doses before price and
        // packages are worked out from it.
        back.set("XS", comesBack / doses());
        refuse(priceQuantity(back));
        CalcSalesLinePackages("XS", back, lineRules(), doses());
    }
    recalculateTotals();
}

// Their lines stay until the return is saved, for a gift may also come back alone.
void SalesReturn::leaveOutKept() {
    // Runs backwards because removing a line shifts those behind it. Only lines at zero that were
    // sold with a quantity and came with another drug are dropped.
    for (int i = lines.count() - 1; i >= 0; --i)
        if (const RowView sold = sales_.lineOf(lines.at(i));
            sold && sold.number("SL") != 0 && lines.at(i).number("SL") == 0 && !cameWith(sold).isEmpty())
            removeLine(lines.at(i));
}

// A drug whose line is deleted, or gets another one, stays with the customer.
void SalesReturn::keepAll(const Row& line) {
    // Zero is entered in XS, the field after which cellChanged calls bringBackWith, while the line
    // is still tied to its sale. Lines without a sale have nothing to give back and pass through.
    if (!isAudited() && line && !line.isEmpty("LYID"))
        enterAsItIs(line, "XS", "0");
}

void SalesReturn::removeLine(const Row& line) {
    // Must come first: once the line is gone, its gifts could no longer be matched to it.
    keepAll(line);
    SalesDocument::removeLine(line);
}

// As long as both price and gift flag are those of the sale, takeShares owns the amounts and
// requirePaid allows for rounding.
static bool keepsPrice(const RowView& line, const RowView& sold) {
    return line.value("DJ") == sold.value("DJ") && line.flag("ZP") == sold.flag("ZP");
}

// A copied line gives back what was paid for it, unless somebody changes its price or gives it away.
void SalesReturn::takeShares() {
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const RowView sold = sales_.lineOf(line);
        if (!sold || !keepsPrice(line, sold))
            continue;
        // Net and total are each taken from the sale, and the tax is their difference, so the
        // three always agree. A net share of 88.50 in a total of 100 leaves a tax of 11.50.
        for (const char* amount : {"JE", "HJ"})
            line.set(amount, sales_.share(sold, amount, lines));
        line.set("SE", line.number("HJ") - line.number("JE"));
    }
}

// A typed amount makes a price of its own.
void SalesReturn::cellChanged(const Row& line, const QString& field) {
    // The derived price differs from the sold one, and so keeps takeShares from overwriting the
    // typed amount. With 4 pieces, a JE of 10 and an SE of 1.3, DJ becomes 2.5 and DJ_HS 2.825. A
    // zero quantity is excluded because it divides.
    if (const double quantity = line.number("SL"); field == "JE" && !line.isEmpty("LYID") && quantity != 0) {
        const double net = line.number("JE"), taxed = net + line.number("SE");
        line.set("DJ", RoundDecimals(FormDM->PriceDecimals, net / quantity));
        line.set("DJ_HS", RoundDecimals(FormDM->PriceDecimals, taxed / quantity));
    }
    if (field == "SCPH")
        giveBatchToCodes(line, codes);
    SalesDocument::cellChanged(line, field);
    // Follows the base, because bringBackWith reads the quantity SL, not the field that was typed.
    if (field == "XS" || field == "JS" || field == "SS")
        bringBackWith(line);
}

// A piece of a drug that the copied sale still has to get back comes out of that, as it was paid.
bool SalesReturn::bringBackPiece(const RowView& drug) {
    // Tries the sold lines in their order and uses the first with room. If a line has 6 left to
    // return and 5 are already on this return, the room is 1. False means that no copied sale can
    // take the piece and that nothing was changed.
    sales_.read(sourcesOf("XSD"));
    for (int i = 0; i < sales_.lines.count(); ++i) {
        const RowView sold = sales_.lines.at(i);
        if (sold.value("YPBM") != drug.value("BM") || !cameWith(sold).isEmpty())
            continue;
        Row line = lines.find({{"LYID", sold.value("ID")}, {"LYXH", sold.value("XH")}});
        const double there = line ? line.number("SL") : 0, room = snapped(leftToReturn(sold) - there);
        if (room <= 0)
            continue;
        if (!line) {
            const RowView sale = sales_.headers.find({{"ID", sold.value("ID")}});
            copyLine(sold, OwningDeptCode(sale.text("BMBM")) == stockDepartment());
            line = lines.find({{"LYID", sold.value("ID")}, {"LYXH", sold.value("XH")}});
        }
        lines.setCurrent(line);
        // A line just copied holds everything that was left, but there is still 0 for it, so this
        // cuts it down to one piece. A room of 0.5 adds only 0.5.
        enterAsItIs(line, "XS", ShortestNumber((there + std::min(1.0, room)) / doses()));
        recalculateTotals();
        return true;
    }
    return false;
}

void SalesReturn::takeDrug(const RowView& drug, DrugEntry entry, Asker& asker) {
    // Choosing a drug on a filled line replaces that line's drug, so the copied sales aren't
    // searched. A scan never replaces anything.
    const bool isReplaced =
        entry != DrugEntry::Scanned && lines.current() && !lines.current().isEmpty("YPBM");
    if (!isReplaced && bringBackPiece(drug))
        return;
    if (const Row repeated = repeatedLine(drug, entry)) {
        lines.setCurrent(repeated);
        enter(repeated, "XS", ShortestNumber(repeated.number("XS") + 1), asker);
        return;
    }
    // Runs before beginLine overwrites the line, while its tie to the sale can still bring the
    // gifts into step.
    if (entry == DrugEntry::Picked || entry == DrugEntry::Typed)
        keepAll(lines.current());
    const Row line = lineFor(entry);
    beginLine(line, drug);
    line.set("CBJJ", GetDrugCost(drug.text("BM")));
    places_.complete(line);
    priceLine(line);
    recalculateTotals();
}

// A piece that nobody gets money for makes the next one no gift.
Row SalesReturn::repeatedLine(const RowView& drug, DrugEntry entry) {
    const bool scanned = entry == DrugEntry::Scanned || entry == DrugEntry::SupervisionCode;
    // An empty row means that a line of its own is needed, as for any drug that was picked or
    // typed.
    for (int i = 0; i < lines.count() && options.mergesRepeated && scanned; ++i)
        if (const Row line = lines.at(i);
            line.text("YPBM") == drug.text("BM") && line.flag("ZP") == drug.flag("ZP_FLAG"))
            return line;
    return {};
}

// The copied line that the pack had left with.
Row SalesReturn::lineOfPack(const QString& code) {
    // Only audited sales count. A line is passed over once it has as many packs as pieces, so
    // further codes go on to the next line of the same sale and UID.
    const Dataset sold = FormDM->MainConnection->select(
        "select DJID, UID from JG_JGDTB where CODE = ? and DJLX = 'XSD' and SH = 'T'", {code}, "JG_JGDTB");
    for (int i = 0; i < lines.count(); ++i) {
        const Row line = lines.at(i);
        const RowView original = sales_.lineOf(line);
        if (original && sold.find({{"DJID", original.value("ID")}, {"UID", original.value("UID")}}) &&
            packsOf(line) < line.number("SL"))
            return line;
    }
    return {};
}

bool SalesReturn::takeCode(const QString& code, DrugEntry entry, Asker& asker) {
    // Checked before any line is touched, so a refused pack leaves the return as it was.
    requirePack(*FormDM->MainConnection, code, true, stockDepartment(), kind.code);
    if (const Row copied = lineOfPack(code)) {
        lines.setCurrent(copied);
        AppendSupervisionCode(head(), copied, codes, kind.code, code, "1");
        return true;
    }
    // Both facts must be noted before enterDrug. Afterwards they tell a new line, appended or put
    // in the empty current one, from an existing line that merely got one more piece.
    const int before = lines.count();
    const bool wasEmpty = lines.current() && lines.current().isEmpty("YPBM");
    if (!enterDrug(code, DrugEntry::SupervisionCode, asker))
        return false;
    AppendSupervisionCode(head(), lines.current(), codes, kind.code, code, "1");
    if (lines.count() > before || wasEmpty) // another pack of a line may be of another batch
        takePlatformBatch(code, entry == DrugEntry::Typed ? "PurchaseWareHouseIn" : "ReturnWareHouseIn");
    return true;
}

void SalesReturn::takeBatch(const Row& line, const RowView& stock) {
    setBatch(line, stock);
    giveBatchToCodes(line, codes);
    places_.complete(line);
    line.set("CBJJ", costOf(stock, line.text("YPBM"), true));
    recalculateTotals();
}

void SalesReturn::chooseBatch(const Row& line, const QString& batch, const QString& storehouse) {
    // If this exact stock row no longer exists, the line stays unchanged.
    const Dataset stock = keyedRows(*FormDM->MainConnection, "KC_KCDTB",
                                    {{stockDepartment(), storehouse, line.text("YPBM"), batch}});
    if (!stock.isEmpty())
        takeBatch(line, stock.at(0));
}

Document::Entry SalesReturn::enterBatch(const Row& line, const QString& batch) {
    const Dataset stock = batches_.stockOf(line, batch);
    // A batch that the stock doesn't know is accepted as typed. The dates are cleared only when it
    // replaces a different one: going from "a12" to "A12" keeps them.
    if (!stock.isEmpty())
        takeBatch(line, stock.at(0));
    else if (!line.isEmpty("SCPH") && line.text("SCPH").compare(batch, Qt::CaseInsensitive) != 0)
        for (const char* date : {"SCRQ", "YXQZ"}) // were the former batch's
            line.set(date, QVariant());
    return batch;
}

// --- copy of a sale

void SalesReturn::copySale(const QString& number) {
    requireFilled(head(), "BMBM", "部门");
    Database& database = *FormDM->MainConnection;
    const Dataset found = keyedRows(database, "XSD_ZB", {{number}});
    if (found.isEmpty())
        throw Failure("该单已被其他用户删除！");
    const RowView sale = found.at(0);
    const Dataset sold = database.select("select * from XSD_MX where ID = ? order by XH", {number}, "XSD_MX");
    // Chosen again, it brings what was taken off this return.
    const auto isCopied = [&](const RowView& line) {
        return bool(lines.find({{"LYLX", "XSD"}, {"LYID", number}, {"LYXH", line.value("XH")}}));
    };
    double left = 0, missing = 0;
    for (int i = 0; i < sold.count(); ++i) {
        // An open quantity below zero counts as nothing, so it can't hide what other lines have
        // left. With 5 and 3 left and only the first line on this return, left is 8 and missing 3,
        // and the copy goes on. The two sums tell a sale that was fully returned from one that is
        // already copied here.
        const double open = std::max(0.0, leftToReturn(sold.at(i)));
        left += open;
        missing += isCopied(sold.at(i)) ? 0 : open;
    }
    if (left == 0)
        throw Failure("该销售出库单已全部退货！");
    if (missing == 0)
        throw Failure("该销售出库单已引用！");
    requireSamePartner(sale.text("DWBM"));
    // Noted before the header is overwritten, for takeType needs the former partner and the
    // comparison below decides whether prices change.
    const QString former = head().text("DWBM");
    head().copyFrom(sale, {"DWBM", "DWMC"});
    if (!showCustomer(sale.text("DWBM")))
        throw Failure("参考单据中的客户不存在！");
    if (sale.text("DWBM") != former) { // the lines that were typed are his, too
        memberCard.clear();
        takeType(customer(), former, options.type);
        takePriceLevel();
    }

    const bool sameDepartment = OwningDeptCode(sale.text("BMBM")) == stockDepartment();
    // Only the first sale sets department and handler. The test must stand before copyLine, which
    // ties the lines to their source.
    if (sameDepartment && sourcesOf("XSD").isEmpty()) { // whose turnover and commission go back, too
        setDepartment(sale.text("BMBM"));
        setHandler(sale.text("JBRBM"));
    }
    const int first = placeOfNext();
    // Lines without quantity come along although nothing is left to return on them, since they
    // carry a promotion's deduction.
    for (int i = 0; i < sold.count(); ++i)
        if (!isCopied(sold.at(i)) && (sold.at(i).number("SL") == 0 || leftToReturn(sold.at(i)) > 0))
            copyLine(sold.at(i), sameDepartment);
    // A write-down typed before no longer fits the larger return, so it is taken from the sales
    // again.
    keepWriteDown(false);
    goToLine(first);
    // Reads the sale just tied into sales_, where bringBackWith looks up the lines. The loop below
    // asks for the count each time, because those calls may add or remove lines.
    recalculateTotals();
    for (int i = first; i < lines.count(); ++i) // a drug that had been taken off brings its gifts again
        bringBackWith(lines.at(i));
    if (!options.atCounter)
        takeMethodOf(sale);
}

// As it was paid, by now.
void SalesReturn::takeMethodOf(const RowView& sale) {
    // Several ways lead to the method for several accounts, one way to its own method, and none to
    // the method of the sale. If that method no longer exists, the header keeps the one it has.
    const Dataset ways = refundAsPaid();
    const QVariant only = ways.isEmpty() ? sale.value("JSFSBM") : ways.at(0).value("BM");
    const RowView method = ways.count() > 1 ? methods().find({{"LX", int(PaidBy::SeveralAccounts)}})
                                            : methods().find({{"BM", only}});
    if (!method)
        return;
    head().set("JSFSBM", method.value("BM"));
    fieldChanged("JSFSBM");
}

void SalesReturn::copyLine(const RowView& sold, bool sameDepartment) {
    const Row line = lineFor(DrugEntry::Scanned);
    tie(line, "XSD", sold);
    // Copies the figures of the whole sold line; the quantity is cut to what is left just below.
    line.copyFrom(sold,
                  {"YPBM", "YPTM",  "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "PZWH", "SCPH", "SCRQ",  "YXQX",
                   "YXQZ", "JLDW",  "MJSL", "JFGZ", "XS",   "SL",   "JS",   "SS",   "YJ",   "YJ_HS", "ZK",
                   "DJ",   "DJ_HS", "JE",   "RT",   "SE",   "HJ",   "CBJJ", "ZP",   "DZ",   "JF",    "CB"});
    const double left = leftToReturn(sold);
    line.set("XS", left / doses()); // the return may have other doses
    // A line that comes back whole keeps the sold amounts untouched. Otherwise they are
    // recalculated: of 10 sold with 4 returned, 6 are left, which for 2 doses is an XS of 3.
    if (left != sold.number("SL")) {
        refuse(CalcSalesLineAmounts("XS", line, lineRules(), doses()));
        CalcSalesLinePackages("XS", line, lineRules(), doses());
    }
    // What a promotion added left without a code. At the counter nobody has the time to scan the packs again.
    const bool isAdded = sold.flag("ZP") && (sold.number("SL") == 0 || sold.isEmpty("UID"));
    // Without JG, checkLine doesn't ask for a supervision code.
    if (!isAdded && !options.atCounter)
        line.set("JG", sold.value("JG"));
    // The sale's storehouse belongs to its own department, so it is taken only for the same one
    // and only if none is set already.
    if (!places_.hasStorehouse() && sameDepartment)
        line.copyFrom(sold, {"CKBM", "CKMC"});
    places_.complete(line);
}

// --- how the money goes back

Dataset SalesReturn::stillPaid() const {
    Dataset paid = ::stillPaid(sourcesOf("XSD"), methods());
    // The insured part is subtracted as a sum in refundAsPaid; left in here, it would be handed
    // out a second time.
    if (insured != 0)
        paid.setFilter([](const RowView& payment) { return payment.integer("LX") != PaidBy::InsuranceCard; });
    return paid;
}

// What each sale had goes back as that one was paid.
Dataset SalesReturn::refundAsPaid() const {
    // The rows have the form of the settlement but are only a proposal; nothing here changes the
    // document. A return without sales gives an empty set.
    Dataset ways = Dataset::ofTable("XTD_JS");
    if (sourcesOf("XSD").isEmpty())
        return ways;
    QList<std::pair<QString, double>> parts;
    double all = 0, worth = 0;
    const double writeDown = sales_.writeDown(lines);
    for (int sale = 0; sale < sales_.headers.count(); ++sale) {
        const QString number = sales_.headers.at(sale).text("ID");
        double value = -sales_.writeDownOf(sale, lines, writeDown);
        for (int i = 0; i < lines.count(); ++i)
            if (lines.at(i).text("LYID") == number)
                value += lines.at(i).number("HJ");
        worth += value;
        // What was never paid for this sale gets no refund, so it weighs less when the money is
        // divided.
        value -= unpaidOf(sale);
        all += value;
        parts.emplace_back(number, value);
    }
    const Dataset paid = stillPaid();
    // The money to divide is what the copied lines are worth, at most YJS, without the unpaid and
    // the insured part.
    double left = RoundMoney(std::min(worth, head().number("YJS")) - unpaid() - insured);
    for (const auto& [sale, value] : std::as_const(parts)) {
        // Each sale takes its part of what remains, and both remainders shrink after it, so the
        // last one absorbs the rounding. With values of 30 and 70 and 90 to divide, the first gets
        // 27 and the second 63 * 70 / 70 = 63.
        const double share = all > 0 ? RoundMoney(left * value / all) : 0;
        for (const auto& [place, amount] : spreadPayment(paid, sale, share))
            payBack(ways, paid.at(place), amount);
        all -= value;
        left -= share;
    }
    return ways;
}

// Payments by the same method, even from different sales, are gathered in one row. If the method
// is gone, the names and accounts of the old payment are used.
void SalesReturn::payBack(Dataset& ways, const RowView& payment, double share) const {
    if (share <= 0)
        return;
    Row way = ways.find({{"BM", payment.value("BM")}});
    if (!way) {
        way = ways.append();
        const RowView method = methods().find({{"BM", payment.value("BM")}}); // with its present account
        way.copyFrom(method ? method : payment,
                     {"BM", "MC", "KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "LX"});
        way.set("ID", number());
        way.set("XH", ways.count());
    }
    way.set("JSJE", way.number("JSJE") + share);
    way.set("DXJF", way.number("DXJF") + pointsIn(payment, share));
}

void SalesReturn::proposeRefund() {
    const Dataset proposed = refundAsPaid();
    // Replaces the whole settlement, including rows that were entered by hand.
    settlement.removeAll();
    for (int i = 0; i < proposed.count(); ++i)
        settlement.append().copyFrom(proposed.at(i));
}

// As many as it took to pay so much, whatever they are worth by now.
double SalesReturn::pointsWorth(double amount) const {
    const Dataset ways = refundAsPaid();
    // An amount equal to the proposed one gets exactly its points. Any other is in proportion: if
    // 1000 points had paid 10, an amount of 4 gives 400, and 15 gives no more than 1000.
    if (const RowView asPaid = ways.find({{"LX", int(PaidBy::Points)}});
        asPaid && snapped(amount - asPaid.number("JSJE")) == 0)
        return asPaid.number("DXJF");
    if (sourcesOf("XSD").isEmpty())
        return 0;
    Dataset paid = stillPaid();
    paid.setFilter([](const RowView& payment) { return payment.integer("LX") == PaidBy::Points; });
    const double all = paid.sum("JSJE");
    return all > 0 ? RoundDecimals(FormDM->PointsDecimals, paid.sum("DXJF") * std::min(1.0, amount / all))
                   : 0;
}

// What can't be paid back in money. Returns that were posted since have moved the shares: a correction may
// pay back as it did, while the sales have so much money left.
double SalesReturn::owedInKind() const {
    const Dataset back = refundAsPaid();
    const double all = back.sum("JSJE"), inKind = snapped(all - moneyIn(back));
    // For a return that was posted before, the bound is what the sales still hold in money. With
    // 100 going back, 30 of it in kind, and 80 in money still there, only 20 are required in kind.
    return inKind == 0 || head().isEmpty("SHR") ? inKind : std::max(0.0, snapped(all - moneyIn(stillPaid())));
}

void SalesReturn::checkSettlement() {
    // The points are set from the amount before the base checks the settlement, so both fit
    // together there.
    if (const Row byPoints = settlement.find({{"LX", int(PaidBy::Points)}}))
        byPoints.set("DXJF", pointsWorth(byPoints.number("JSJE")));
    SalesDocument::checkSettlement();
    if (!head().isEmpty("ID_JBD")) // what a shift has handed over stays as it was
        return;
    const double other = owedInKind();
    // Money may fill only what the part in kind leaves. With a YJS of 100 and 30 in kind, 70 in
    // money passes and 80 is refused.
    if (other > 0 && snapped(moneyIn(settlement) + other - head().number("YJS")) > 0)
        throw CheckFailure("用储值卡、代金券或积分支付的" + ShortestNumber(other) + "元不能退成现金！");
}

// What stays open is paid in money one day.
bool SalesReturn::authorize(Asker& asker) {
    // back is what the settlement returns in kind. If 30 are due that way and only 20 are entered,
    // the rest would stay open, and the return is refused before the base is asked.
    const double other = owedInKind(), back = settlement.sum("JSJE") - moneyIn(settlement);
    if (head().isEmpty("ID_JBD") && snapped(other - back) > 0)
        throw CheckFailure("用储值卡、代金券或积分支付的" + ShortestNumber(snapped(other)) +
                               "元应按原方式退还，不能欠款！",
                           "XJS");
    return SalesDocument::authorize(asker);
}

// --- checks and posting

// What a shift has paid back stays returned, also while its return is being corrected.
static QString beingCorrected(const QString& sale) {
    // Finds an unaudited return of this sale that already belongs to a handed-over shift; an empty
    // string means there is none.
    return FormDM->MainConnection
        ->value("select Z.ID from GG_DJLY L, XTD_ZB Z where L.DJLX = 'XTD' and L.LYLX = 'XSD' and L.LYID = ? "
                "and Z.ID = L.DJID and Z.SH = 'F' and Z.ID_JBD <> ''",
                {sale})
        .toString();
}

// Whoever may change prices may give back less, never more.
void SalesReturn::requirePaid() const {
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i), sold = sales_.lineOf(line);
        if (!sold)
            continue;
        // Other returns move the shares by their rounding.
        const double rounding = keepsPrice(line, sold) ? 5 * std::pow(10, -FormDM->AmountDecimals) : 0;
        if (const double paid = sales_.share(sold, "HJ", lines);
            snapped(line.number("HJ") - paid - rounding) > 0)
            throw LineRefusal("[" + line.text("YPMC") + "]的退货金额(" + ShortestNumber(line.number("HJ")) +
                                  ")大于销售金额(" + ShortestNumber(paid) + ")！",
                              i);
    }
    // The customer had this deduction already, so the return must carry at least that much: with a
    // share of 10, a TJE of 8 is refused.
    if (const double off = sales_.writeDown(lines); snapped(off - head().number("TJE")) > 0)
        throw Failure("原销售出库单调减了" + ShortestNumber(off) + "元，[调减]不能小于该金额！");
}

void SalesReturn::checkBeforePayment() const {
    requireReturnable(*FormDM->MainConnection, "XSD", lines);
    // A handed-over return is still checked for quantities, but its money is no longer compared
    // with the sales.
    if (head().isEmpty("ID_JBD")) {
        requirePaid();
        for (const QString& sale : sourcesOf("XSD"))
            if (const QString other = beingCorrected(sale); !other.isEmpty())
                throw Failure("退货单[" + other + "]的退款已交班，正在更正，请先审核该单！");
    }
    if (options.atCounter) // which tells the insurance, too
        return;
    for (const QString& sale : sourcesOf("XSD"))
        if (!keyedRows(*FormDM->MainConnection, "YB_JSXX", {{"XSD", sale}}).isEmpty())
            throw Failure("销售出库单[" + sale + "]由医保结算，请在[前台退货]中办理退货！");
}

// Audited again, it could only ask the insurance once more.
void SalesReturn::checkUnaudit(Database& database, const RowView& storedHeader) const {
    // Looks for the insurance record of the return itself, whereas checkBeforePayment looks for
    // those of the sales.
    SalesDocument::checkUnaudit(database, storedHeader);
    if (!keyedRows(database, "YB_JSXX", {{kind.code, storedHeader.value("ID")}}).isEmpty())
        throw CheckFailure("医保已按该单退费，不能取消审核！", {});
}

void SalesReturn::checkHeader() {
    const Row header = head();
    // Comes before the sales are read and the amounts compared, as dropping lines may change both.
    leaveOutKept();
    sales_.forget(); // they may have been paid meanwhile
    sales_.read(sourcesOf("XSD"));
    if (header.isEmpty("ID_JBD"))
        openAmountChanged();
    if (options.atCounter && header.isEmpty("SHR")) // one that was posted stays on its day
        header.set("RQ", FormDM->MainConnection->clock());
    // Set after RQ, which may just have moved to the present time.
    header.set("FKQZ", header.date("RQ").addDays(header.integer("FKQX")));
    SalesDocument::checkHeader();
    if (!options.atCounter && header.number("WJS") < 0)
        throw CheckFailure("[本次现付]不能大于[应付]！", "XJS");
    // The unpaid part is cleared against the debt, not paid out. Of 100 due with 30 never paid by
    // the customer, at most 70 may go back now, so at least 30 must stay in WJS.
    if (const double open = options.atCounter ? 0 : unpaid(); open > 0 && header.number("WJS") < open)
        throw CheckFailure("所退药品还有" + ShortestNumber(open) + "元未收款，[本次现付]不能大于已收的金额！",
                           "XJS");
}

void SalesReturn::checkLine(const RowView& line, SaveMode mode) {
    const bool inStock = line.text("CB") != "N";
    // Of several faults the last one is reported.
    SalesDocument::checkLine(line, mode);
    if (line.text("CB") == "A" && line.isEmpty("SCPH")) // which brings its date
        throw missingInLine(line, "SCPH", "生产批号");
    if (lacksStockedExpiry(line))
        throw missingInLine(line, "YXQZ", "有效期至");
    if (line.flag("JG") && line.isEmpty("UID") && FormDM->SupervisionCodeRequired)
        throw missingInLine(line, "XS", "电子监管码");
    // A zero quantity is accepted only for gifts and for lines with CB "N"; a drug that doesn't
    // come back must lose its line.
    if (inStock && !line.flag("ZP") && line.number("SL") == 0)
        throw missingInLine(line, "XS", "数量");
    if (inStock && line.isEmpty("CKBM"))
        throw missingInLine(line, "CKBM", "仓库");
}

QList<StockMove> SalesReturn::stockMoves(const RowView& line) const {
    StockMove move{stockDepartment(), line.text("CKBM"), line.text("CKMC"), line.text("YPBM"),
                   line.text("SCPH")};
    // Returned goods raise both quantities by SL, and the value by XSCB.
    move.onHand = move.available = line.number("SL");
    move.value = line.number("XSCB");
    for (const char* field : {"SCRQ", "YXQX", "YXQZ", "HWBH"})
        move.details.emplaceBack(field, line.value(field));
    move.details.emplaceBack("RKRQ", head().value("RQ"));
    // A stop of the shop that sold it comes along; without its sale, any may have.
    const RowView sale = sales_.headers.find({{"ID", line.value("LYID")}});
    move.origin = sale ? OwningDeptCode(sale.text("BMBM")) : QString("%");
    move.guarded = !options.atCounter;
    return {move};
}

// Members and passers-by get their money at once.
bool SalesReturn::acceptOwed(Asker& asker) const {
    // Takes out what merely cancels the customer's own debt: of a WJS of 50 with 30 unpaid, 20 are
    // really owed to him.
    const double owed = snapped(head().number("WJS") - unpaid());
    return owed <= 0 || !customer() || customer().integer("DWLX") < 3 ||
           asker.confirm("[" + head().text("DWMC") + "]还有" + ShortestNumber(owed) +
                         "元没有退还，您确信要审核吗？");
}

bool SalesReturn::ask(Posting posting, Asker& asker) {
    if (!SalesDocument::ask(posting, asker))
        return false;
    const bool isAgreed = posting == Posting::Unaudit || acceptOwed(asker);
    // After a "no" the user is led back to the amount that would settle it.
    if (!isAgreed)
        continuesAt = "XJS";
    return isAgreed;
}

// Of what was paid with them.
double SalesReturn::pointsBack() const {
    const Dataset ways = refundAsPaid();
    const RowView byPoints = ways.find({{"LX", int(PaidBy::Points)}});
    return byPoints ? byPoints.number("DXJF") : 0;
}

// A member may have spent the points that he gives back.
bool SalesReturn::askAboutStock(Asker& asker) {
    // With 100 points, 150 to take and 30 coming back, -20 would be left, so the user is asked.
    // Others than members count as 0 and are never asked. A refusal also skips the base's question
    // about stock.
    const double taken = head().number("BCJF"),
                 left = isMember() ? customer().number("SYJF") - taken + pointsBack() : 0;
    return (snapped(left) >= 0 || taken <= 0 ||
            asker.confirm("[" + head().text("DWMC") + "]的[剩余积分]不足，扣回" + ShortestNumber(taken) +
                          "分后为" + ShortestNumber(snapped(left)) + "分，您确信要退货吗？")) &&
           SalesDocument::askAboutStock(asker);
}

// Every sale that was read must have its row among the sources, which here gets its share and the
// WJS that this return clears for it.
void SalesReturn::keepShares() {
    sales_.keepShares(sources, lines, head().number("TJE"));
    for (int i = 0; i < sales_.headers.count(); ++i)
        sources.find({{"LYLX", "XSD"}, {"LYID", sales_.headers.at(i).value("ID")}}).set("WJS", unpaidOf(i));
}

void SalesReturn::book(const Booking& booking) {
    keepHandedOver(booking);
    // The shares are put into the sources before the base books, and only on an audit that isn't a
    // received booking.
    if (booking.isAudit() && !booking.isReceived)
        keepShares();
    // Taking an audit back claims the prescriptions of the sales again.
    if (!booking.isAudit() && !booking.isReceived)
        for (const QString& sale : sourcesOf("XSD"))
            reclaimPrescription(booking.transaction, sale, number());
    SalesDocument::book(booking);
    // The returned quantities and the customer's account are booked in every case, while vouchers,
    // like shares and prescriptions, are left alone for a received booking.
    bookReturned(booking, "XSD", lines);
    if (!booking.isReceived)
        returnVouchers(booking, withReturnedTogether(sourcesOf("XSD")), settlement);
    postToCustomer(booking, "YINFYE", MemberSale::Reverse);
}
