/*
 * Handles two documents with one class: adjustments, which change selling prices when audited, and
 * promotions, which hold prices for a period. Both take their drugs singly or by category and show
 * the current prices of the department they apply to, read again whenever that scope changes. For
 * an adjustment each price has a partner field ending in _OLD, and the difference between the two
 * is what gets booked. ask() puts its warnings before posting, and book() writes prices for
 * adjustments only.
 */
#include "stock/prices/pricedocument.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/prices.h"

// The last value is isPromotion, on which the class branches throughout; the one before it is the
// caption used when the handler is missing.
const PriceKind adjustmentKind{"TJD", "调价单", "调价人", false},
    promotionKind{"CXD", "促销单", "经办人", true};

// until_ is worked out from from_, so from_ has to be declared first in the class.
PriceDocument::PriceDocument(const PriceKind& kind)
    : GoodsDocument({.code = kind.code, .lines = drugLines()}, {}), is(kind), from_(FormDM->BusinessDate),
      until_(from_.addDays(30)) {}

// Remembers the period of the promotion shown, and fillNewHeader() offers it for the next new one.
void PriceDocument::opened() {
    GoodsDocument::opened();
    if (is.isPromotion && !isNew()) {
        from_ = head().date("SSSJ1");
        until_ = head().date("SSSJ2");
    }
    if (!isNew() && !isAudited()) // the draft may be old
        followSellingPrices(lines, pricedDepartment());
}

void PriceDocument::fillNewHeader(const Row& header) {
    setDepartment(OwningDeptCode(FormDM->UserDeptCode)); // sections have no prices of their own
    setHandler(FormDM->UserCode);
    if (is.isPromotion) {
        // If the remembered period ended yesterday, the new one runs from today for 30 days; a
        // period still running or yet to come is offered unchanged.
        if (until_ < FormDM->BusinessDate) { // that of the one shown last is over
            from_ = FormDM->BusinessDate;
            until_ = from_.addDays(30);
        }
        header.set("SSSJ1", from_);
        header.set("SSSJ2", until_);
    } else {
        header.set("LX", FormDM->DefaultIni.text("TJD", "LX", "0") == "0" ? "0" : "1");
    }
}

void PriceDocument::fieldChanged(const QString& field) {
    GoodsDocument::fieldChanged(field);
    if (field == "SSSJ1" || field == "SSSJ2")
        (field == "SSSJ1" ? from_ : until_) = head().date(field);
    if (field == "LX")
        FormDM->DefaultIni.keep("TJD", "LX", head().text("LX"));
    // The base class has already handled the field, so the name set here for "%" is the one that
    // stays.
    if (field == "BMBM" && department() == "%")
        head().set("BMMC", "全部");
    if (field == "LX" || field == "BMBM")
        followSellingPrices(lines, pricedDepartment());
}

// An empty result stands for all departments. A promotion says so with department "%", an
// adjustment with any LX other than "1".
QString PriceDocument::pricedDepartment() const {
    const bool isOne = is.isPromotion ? department() != "%" : head().text("LX") == "1";
    return isOne ? stockDepartment() : QString();
}

void PriceDocument::takeDrug(const RowView& drug, DrugEntry entry, Asker&) {
    const Row line = lineFor(entry);
    describe(line, drug);
    line.set("JJ", drug.value("JJ"));
    takeSellingPrices(line, drug, pricedDepartment());
}

void PriceDocument::addCategory(const QString& category, Asker& asker) {
    Dataset drugs;
    drugs.open(*FormDM->MainConnection, "BM_YP", "QY_FLAG = 'T' and DZ_FLAG = 'T' and LB like ? escape '!'",
               {category == "%" ? category : beginningWith(category)}, "LB, BM");
    // Tidying can change the number of lines, so it has to come before first is taken.
    tidyLines();
    const int first = lines.count();
    for (int i = 0; i < drugs.count(); ++i)
        if (const Row line = addLineOf(drugs.at(i), asker)) {
            line.set("JJ", drugs.at(i).value("JJ"));
            takeSellingPrices(line, drugs.at(i), {});
        }
    // Brings the department's prices to the new lines in one go, starting at first, so the lines
    // that were there before keep what was typed.
    followSellingPrices(lines, pricedDepartment(), first);
    ensureLine();
    goToLine(0);
}

// Sets the chosen price to the purchase price plus a percentage: a JJ of 10 with 25 per cent gives
// 12.5.
void PriceDocument::markUp(const QString& price, double percent) {
    if (!hasOtherRight("SEE_CB")) // with 0 per cent he would read every purchase price
        refuse(otherRefusal("SEE_CB"));
    // Written as a negation so that a value that isn't a number is refused as well.
    if (!(percent >= -100))
        throw Failure("售价不能为负数！");
    // All prices are worked out and checked before the first is set, so a refusal leaves the
    // document unchanged.
    QList<double> prices;
    for (int i = 0; i < lines.count(); ++i) {
        prices << RoundDecimals(FormDM->PriceDecimals, lines.at(i).number("JJ") * (percent / 100 + 1));
        refuse(rangeRefusal(lines.column(price).caption, prices.last()));
    }
    for (int i = 0; i < lines.count(); ++i)
        lines.at(i).set(price, prices[i]);
}

void PriceDocument::cellChanged(const Row& line, const QString& field) {
    GoodsDocument::cellChanged(line, field);
    // Reads the old price again at each edit, because ask() and the booking go by the difference
    // from it.
    if (!is.isPromotion && sellingPrices.contains(field)) // others may have changed it since
        line.set(field + "_OLD", GetSellingPrice(pricedDepartment(), line.text("YPBM"), field));
}

void PriceDocument::checkHeader() {
    requireFilled(head(), "BMBM", "部门");
    requireFilled(head(), "JBRBM", is.handler);
    if (!is.isPromotion)
        return;
    requireFilled(head(), "SSSJ1", "生效日期");
    requireFilled(head(), "SSSJ2", "生效日期");
}

// Where only the retail price was lowered, members would pay more than others. Below a drug's lowest price no
// till sells it.
bool PriceDocument::ask(Posting posting, Asker& asker) {
    if (is.isPromotion && posting == Posting::Audit) // its window may have stood open
        followSellingPrices(lines, pricedDepartment());
    const bool isForAll = !is.isPromotion && pricedDepartment().isEmpty();
    QStringList lost, dearer, twice;
    QHash<QString, double> firstOf; // by drug and price
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const double retail = line.number("LSJ");
        for (const QString& price : sellingPrices) {
            if (!line.has(price) || (!is.isPromotion && line.number(price) == line.number(price + "_OLD")))
                continue; // an adjustment leaves such a price alone
            const double first = firstOf.value(line.text("YPBM") + price, line.number(price));
            firstOf.insert(line.text("YPBM") + price, first);
            if (first != line.number(price) && !twice.contains(line.text("YPMC")))
                twice << line.text("YPMC");
        }
        // Concerns adjustments for all departments that bring a retail price down to 0.
        if (isForAll && retail == 0 && line.number("LSJ_OLD") != 0)
            lost << line.text("YPMC");
        if (!changedPrices(line).isEmpty() && retail > 0 && line.number("HYJ") > retail)
            dearer << line.text("YPMC");
    }
    QStringList held;
    if (!is.isPromotion && posting == Posting::Audit)
        held = heldByPromotions(pricedDepartment(), changedPrices(lines));
    // The questions come one after another, with empty ones skipped, and the first no ends the
    // posting.
    if (posting == Posting::Audit)
        for (const QString& question :
             {priceQuestion(twice, "在本单中不止一行，以第一行的售价为准"), lostPriceQuestion(lost),
              priceQuestion(dearer, "的会员价高于零售价"), tooLowQuestion(changedPrices(lines)).text,
              priceQuestion(held, "正在促销，结束前仍按促销单中的价格销售")})
            if (!question.isEmpty() && !asker.confirm(question))
                return false;
    if (isForAll && posting == Posting::Audit)
        tellKeptPrices(changedPrices(lines), asker);
    return GoodsDocument::ask(posting, asker);
}

// Promotions change no stored prices here, and received documents are passed over too.
void PriceDocument::book(const Booking& booking) {
    if (is.isPromotion || booking.isReceived)
        return;
    QList<PriceChange> changes = changedPrices(lines);
    // Undoing an audit is the same change turned round: 10 to 12 becomes 12 to 10. The extra text
    // in the call below points the user to a new adjustment.
    if (!booking.isAudit())
        for (PriceChange& change : changes)
            std::swap(change.before, change.after);
    if (booking.isAudit())
        changeSellingPrices(booking.transaction, pricedDepartment(), changes);
    else
        changeSellingPrices(booking.transaction, pricedDepartment(), changes, "请另开调价单更正！");
}
