/*
 * Keeps the prices of a document's lines in step with its customer. Showing a customer loads his
 * row of BM_WLDW, from which a price column and a discount follow. Pricing a line combines these
 * with the drug's own prices, and a pass over the lines ends in allLinesChanged(). The pricing
 * reads customer_, priceColumn_ and discount_, so they have to be right before lines are repriced.
 * The rest fills and checks lines: drug data, business scope, the customer's approval and copying
 * from another document.
 */
#include "sales/customerdocument.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/sources.h"
#include "masterdata/lookup/gates.h"

CustomerDocument::CustomerDocument(Kind kind, Goods goods)
    : GoodsDocument(std::move(kind), std::move(goods)) {
    remember(customer_, priceColumn_, discount_, usualPrices_);
}

bool CustomerDocument::isMember() const {
    return customer() && customer().integer("DWLX") == 3;
}

void CustomerDocument::opened() {
    GoodsDocument::opened();
    // The keys hold department and drug but not the day, so prices kept from before could belong
    // to another date.
    usualPrices_.clear();
    discount_ = 100;
    showCustomer(head().text("DWBM"));
    // A typed discount goes before the customer's own: with SYZK 95 and ZDZK 90 it is 90, with
    // ZDZK 0 or 100 the 95 stays.
    if (typedDiscount() != 100)
        discount_ = typedDiscount();
}

double CustomerDocument::typedDiscount() const {
    const double typed = head().number("ZDZK");
    return typed != 0 ? typed : 100;
}

// Where the price is what a drug is sold at, only a discount that was typed lowers it.
static bool tracksListPrice() {
    return lineRules().salesPriceField.startsWith("YJ");
}

void CustomerDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field != "ZDZK")
        return;
    if (head().number("ZDZK") == 0) // is none
        head().set("ZDZK", 100);
    discount_ = head().number("ZDZK");
    if (discount_ == 100) // the customer's own holds again
        applyPriceLevel();
    // When a member with SYZK 95 has his typed discount set back to 100, his lines get ZK 95 where
    // the list price is tracked, and the typed 100 elsewhere.
    const double percent = tracksListPrice() ? discount_ : head().number("ZDZK");
    forPricedLines([&](const Row& line) {
        if (line.flag("DZ"))
            line.set("ZK", percent);
        refuse(CalcLineFromTrackedPrice("ZK_XS", line, lineRules()));
        // A member must not end up paying more than others: if the line now comes to 47 and the
        // usual amount is 45, it is priced anew.
        if (isMember() && snapped(usualAmount(line) - line.number("HJ")) < 0)
            priceLine(line);
    });
}

// False means that nothing was taken: no text, no choice among several matches, or a refusal by
// accepts(). No match at all throws. The checks come before takePartner(), so that a refused
// customer doesn't replace the former one.
bool CustomerDocument::enterPartner(const QString& text, bool typed, Asker& asker) {
    if (text.isEmpty())
        return false;
    const Dataset found = FindPartners(text, {.exact = !typed});
    if (found.isEmpty())
        throw Failure("无符合条件的客户！");
    const RowView chosen = found.count() == 1 ? found.at(0) : asker.pickPartner(found);
    if (!chosen)
        return false;
    requireSamePartner(chosen.text("BM"));
    if (!accepts(chosen, asker))
        return false;
    takePartner(chosen);
    return true;
}

bool CustomerDocument::showCustomer(const QString& code) {
    customer_.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {code});
    // Needed without a row, too: isMember() is then false and the price column follows the
    // header's LX.
    applyPriceLevel();
    return !customer_.isEmpty();
}

void CustomerDocument::takeType(const RowView& customer, const QString& former, const QString& usual) {
    if (!isNew() && customer.text("BM") == former)
        return;
    const bool mayKeep = !isNew() && mayChange(head().column("LX"));
    // DWLX 3 and above is retail in any case. For others a stored document keeps its type if the
    // user may change it; otherwise allowedType() decides.
    head().set("LX", customer.integer("DWLX") >= 3 ? "零售"
                     : mayKeep                     ? head().text("LX")
                                                   : allowedType(head(), usual));
}

QString CustomerDocument::allowedType(const RowView& header, const QString& usual) {
    return mayChange(header.column("LX")) ? usual : "零售";
}

// Sets discount_ for members only, where SYZK 0 counts as 100. For others it keeps its value,
// which is why opened() and takePriceLevel() put 100 there first.
void CustomerDocument::applyPriceLevel() {
    if (isMember()) {
        discount_ = customer().number("SYZK") == 0 ? 100 : customer().number("SYZK");
        priceColumn_ = PriceColumn(customer().text("SYJG"));
    } else {
        priceColumn_ = head().text("LX") == "批发" ? "PFJ" : "LSJ";
    }
}

void CustomerDocument::takePriceLevel() {
    discount_ = 100;
    // Has to precede the repricing, which reads the typed discount from the header.
    head().set("ZDZK", 100);
    applyPriceLevel();
    repriceLines();
}

// --- prices

QString CustomerDocument::typedPrice() const {
    return lineRules().tracksTaxedPrice() ? "DJ_HS" : "DJ";
}

// Lines without a drug, and those that followsCustomer() excludes, are passed over. The step must
// not remove lines, since the loop goes by position. Totals follow once, after the last line.
void CustomerDocument::forPricedLines(const std::function<void(const Row&)>& step) {
    for (int i = 0; i < lines.count(); ++i)
        if (!lines.at(i).isEmpty("YPBM") && followsCustomer(lines.at(i)))
            step(lines.at(i));
    allLinesChanged();
}

void CustomerDocument::repriceLines() {
    forPricedLines([&](const Row& line) { priceLine(line); });
}

void CustomerDocument::priceLine(const Row& line) {
    takePrice(line, {stockDepartment(), line.text("YPBM"), priceDay()}, priceColumn_, discount_);
}

// Prices a copy in a dataset of its own, so that the line itself stays as it is. The prices are
// fetched once for each department and drug, then taken from usualPrices_.
double CustomerDocument::usualAmount(const RowView& line) const {
    const QString drug = line.text("YPBM"), key = stockDepartment() + ' ' + drug;
    auto prices = usualPrices_.constFind(key);
    if (prices == usualPrices_.cend())
        prices = usualPrices_.insert(key, {stockDepartment(), drug, priceDay()});
    Dataset copy = Dataset::ofTable(lines.table());
    const Row usual = copy.append();
    usual.copyFrom(line);
    takePrice(usual, *prices, "LSJ", usualDiscount());
    return usual.number("HJ");
}

void CustomerDocument::takePrice(const Row& line, const SellingPrices& prices, const QString& column,
                                 double discount) const {
    using Price = SellingPrices::Price;
    const bool isDiscounted = prices.allows("DZ_FLAG"), isListPrice = tracksListPrice();
    // Drugs that allow no discount and promotion prices stay at 100 percent. The discount passed
    // in counts only where the list price is tracked.
    const auto percentOf = [&](const Price& price, double discount) {
        return !isDiscounted || price.isPromotion ? 100 : isListPrice ? discount : typedDiscount();
    };
    Price price = prices.of(column);
    double percent = percentOf(price, discount);
    if (isMember()) { // never more than others pay
        const Price usual = prices.of("LSJ");
        const double usualPercent = percentOf(usual, usualDiscount());
        // 18 at 95 percent gives 1710, a usual promotion price of 16 at 100 gives 1600, so the
        // latter is taken. Price and percent change together, because the flags below depend on
        // which price won. A usual price of 0 is none.
        if (usual.amount > 0 && usual.amount * usualPercent < price.amount * percent)
            std::tie(price, percent) = std::tuple(usual, usualPercent);
    }
    if (price.amount == 0 && line.number(typedPrice()) != 0) // what has no price costs what was typed
        return;
    // Neither discount nor points come on top of a promotion's price.
    line.set("DZ", isDiscounted && !price.isPromotion ? "T" : "F");
    line.set("JF", prices.allows("JF_FLAG") && !price.isPromotion ? "T" : "F");
    // Cleared before the sales price is stored, as that may go into one of these two fields.
    for (const char* former : {"YJ", "YJ_HS"})
        line.set(former, QVariant());
    line.set("ZK", percent);
    // For 20 with 10 percent markup and ZK 90, a list price field gets 22 and leaves the discount
    // to ZK; another field gets 19.8.
    line.set(lineRules().salesPriceField,
             price.amount * (1 + markup() / 100) * (isListPrice ? 1 : percent / 100));
    refuse(CalcLineFromTrackedPrice("SJ", line, lineRules()));
}

// --- lines

void CustomerDocument::requireHeaderForDrugs() const {
    requireFilled(head(), "BMBM", "部门");
}

void CustomerDocument::describe(const Row& line, const RowView& drug) const {
    // Compared while YPBM still names the former drug, whose prices must not stay on the line.
    if (line.text("YPBM") != drug.text("BM"))
        for (const char* price : {"YJ", "YJ_HS", "DJ", "DJ_HS"})
            line.set(price, QVariant());
    GoodsDocument::describe(line, drug);
    line.set("JFGZ", drug.value("JFGZ"));
    for (const char* flag : {"JF", "ZP", "DZ"})
        line.set(flag, drug.text(QString(flag) + "_FLAG"));
    line.set("RT", drug.number("RT") == 0 && FormDM->DefaultTaxRate > 0 ? FormDM->DefaultTaxRate
                                                                        : drug.number("RT"));
}

void CustomerDocument::requireInScope(const RowView& drug) const {
    const auto scopeNow = [this] { // it may have been extended since he was chosen
        return FormDM->MainConnection
            ->value("select JYFW from BM_WLDW where BM = ?", {customer().value("BM")})
            .toString();
    };
    // The database is asked only if the scope loaded with the customer refuses the drug. Without a
    // customer nothing is checked.
    if (customer() && !isInScope(drug, customer().text("JYFW")) && !isInScope(drug, scopeNow()))
        throw Failure("该药品不属于当前客户的经营范围！");
}

// What was posted once may be corrected. Passers-by have no licence.
void CustomerDocument::requireApproved() const {
    // A missing customer counts as type 4, which needs no check.
    if (const int type = customer() ? customer().integer("DWLX") : 4; type != 4 && head().isEmpty("SHR"))
        refuse(CheckCustomerGsp(customer().text("BM"), type));
}

void CustomerDocument::copyEachLine(const QString& code, const QString& number, Asker& asker,
                                    const std::function<void(const Row&, const RowView&)>& fill,
                                    const QString& quantity) {
    Dataset originals;
    // Code and quantity become part of the statement, so they have to be names of a table and a
    // column; only the number is bound.
    originals.open(*FormDM->MainConnection, code + "_MX", "ID = ? and " + quantity + " > 0", {number}, "XH");
    leaveOutCopied(originals, lines, code);
    const Dataset drugs = drugsOf(originals);
    // Noted before lines are added, to return to the first copied one at the end.
    const int first = placeOfNext();
    QStringList refusals;
    for (int i = 0; i < originals.count(); ++i) {
        const RowView original = originals.at(i), drug = drugs.find({{"BM", original.text("YPBM")}});
        try {
            if (!drug)
                throw Failure("[药品资料]中没有该药品！");
            if (const Row line = addLineOf(drug, asker))
                fill(line, original);
        } catch (const DatabaseFailure&) {
            // Caught ahead of Failure, so that a database error ends the copying instead of being
            // listed as one drug's refusal.
            throw;
        } catch (const Failure& failure) {
            refusals << original.text("YPMC") + "：" + failure.text();
        }
    }
    goToLine(first);
    recalculateTotals();
    if (!refusals.isEmpty())
        asker.inform(refusals.join('\n'));
}
