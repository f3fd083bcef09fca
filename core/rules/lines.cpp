/*
 * Brings a document line back into agreement after one of its fields has changed: prices with and
 * without tax, discount, amounts, packages and expiry dates. The purchase and sales entry points
 * wrap the row in a LineAmounts, which rounds what is written through it and holds the refusal to
 * return, and pass it to calcLine. That settles the prices first and the amounts after them. The
 * decimals and the leading price fields come in as LineRules, which lineRules reads from the
 * global FormDM.
 */
#include "core/rules/lines.h"

#include "core/data/limits.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

// A divisor of 0 gives 0 rather than infinity, as with a tax rate of -100 or with 0 doses.
double divided(double value, double by) {
    return by == 0 ? 0 : value / by;
}

// Rounds what it writes, each field to its own decimals.
class LineAmounts {
public:
    // The caption is what a refusal calls the field. ZK and SE have two decimals whatever the
    // settings say. A field missing from this table would be rounded to a whole number, because
    // value() then answers 0 decimals.
    LineAmounts(const Row& row, int quantityDecimals, int priceDecimals, int amountDecimals, bool isSale)
        : row_(row), isSale_(isSale), fields_{{"YJ", {"原价", priceDecimals}},
                                              {"YJ_HS", {"含税原价", priceDecimals}},
                                              {"DJ", {"单价", priceDecimals}},
                                              {"DJ_HS", {"含税单价", priceDecimals}},
                                              {"ZK", {"折扣", 2}},
                                              {"JE", {"金额", amountDecimals}},
                                              {"SE", {"税额", 2}},
                                              {"HJ", {"价税合计", amountDecimals}},
                                              {"SL", {"实际数量(数量×付数)", quantityDecimals}}} {}

    double operator[](QAnyStringView field) const { return row_.number(field); }

    // leastDecimals can only add decimals: 2 from the settings and 4 asked for make 4. The range
    // is tested after rounding, and a refused value is stored as 0, with which the calculation
    // goes on. A refusal already noted isn't replaced here.
    void set(const QString& field, double value, int leastDecimals = 0) {
        const auto [caption, decimals] = fields_.value(field);
        value = RoundDecimals(std::max(decimals, leastDecimals), value);
        const QString refusal = rangeRefusal(caption, value);
        if (refusal_.isEmpty())
            refusal_ = refusal;
        row_.set(field, refusal.isEmpty() ? value : 0.0);
    }

    // A price that follows from tax or amount. In whole cents, that of a gram would be far off, but what a
    // customer pays is paid in them.
    void derive(const QString& field, double price) {
        set(field, price, std::abs(price) < 1 && !(isSale_ && field.endsWith("_HS")) ? 4 : 0);
    }

    // A typed amount pays for what comes or goes; with the other sign the line would pay out.
    bool admits(const QString& typed) {
        refusal_ = signRefusal(row_, row_.column(typed), row_.number(typed));
        return refusal_.isEmpty();
    }
    const QString& refusal() const { return refusal_; }

private:
    Row row_;
    bool isSale_;
    QHash<QString, std::pair<QString, int>> fields_;
    QString refusal_;
};

// What is left after a subtraction is a decimal only up to its last bits.
void calcTax(LineAmounts& line) {
    line.set("SE", snapped(line["HJ"] - line["JE"]));
}

// Each amount is rounded from its own price and the tax is what lies between them, so JE + SE
// always meets HJ. With DJ 3.33, DJ_HS 3.76 and SL 10, JE is 33.30, HJ 37.60 and SE 4.30, though
// 13 % of 33.30 would be 4.33.
void calcAmounts(LineAmounts& line, bool isGift) {
    line.set("JE", isGift ? 0 : line["DJ"] * line["SL"]);
    line.set("HJ", isGift ? 0 : line["DJ_HS"] * line["SL"]);
    calcTax(line);
}

// Whoever reckons with taxed prices keeps them when the tax changes.
void calcLine(const QString& changed, LineAmounts& line, bool keepsTaxed, bool isGift) {
    const bool isAmount = QStringList{"JE", "SE", "HJ"}.contains(changed);
    // A typed amount that is turned down doesn't stay on the line: JE, HJ and SE are reckoned
    // again from the prices as they stand.
    if (!line.admits(changed) || (isGift && isAmount)) // a gift costs nothing, whatever is typed
        return calcAmounts(line, isGift);
    // A typed price finer than those that follow from it would turn the difference into tax.
    if (QStringList{"YJ", "YJ_HS", "DJ", "DJ_HS", "ZK", "JE", "SE", "HJ"}.contains(changed))
        line.set(changed, line[changed]);

    // Percentages become factors: RT 13 gives 1.13, ZK 80 gives 0.8. Both are read once, so a ZK
    // that is set further down doesn't affect this pass.
    const double tax = 1 + line["RT"] / 100, discount = line["ZK"] / 100;
    // Works back from the discounted price to the list price: DJ_HS 8 at ZK 80 gives YJ_HS 10.
    // DJ_HS must be set before the call. Without a positive discount the list prices stay as they
    // are.
    const auto setListPrices = [&] {
        if (discount <= 0)
            return;
        line.derive("YJ_HS", line["DJ_HS"] / discount);
        line.derive("YJ", divided(line["YJ_HS"], tax));
    };

    if (changed == "YJ") {
        // With two price decimals, YJ 0.80 at RT 13 gives 0.904 on a purchase line, but 0.90 on a
        // sales line.
        line.derive("YJ_HS", line["YJ"] * tax);
        line.set("DJ", line["YJ"] * discount);
        line.derive("DJ_HS", line["DJ"] * tax);
    } else if (changed == "DJ") {
        line.derive("DJ_HS", line["DJ"] * tax);
        // The discount gives way to the typed price: DJ 9 against YJ 10 makes ZK 90. With no list
        // price the discount holds and supplies one: DJ 9 at ZK 90 makes YJ 10.
        if (line["YJ"] != 0)
            line.set("ZK", line["DJ"] / line["YJ"] * 100);
        else if (discount > 0)
            line.set("YJ", line["DJ"] / discount);
        line.derive("YJ_HS", line["YJ"] * tax);
    } else if (changed == "YJ_HS") {
        // The mirror of the YJ case, led by the taxed side: YJ_HS 11.30 at RT 13 and ZK 50 gives
        // YJ 10, DJ_HS 5.65 and DJ 5.
        line.derive("YJ", divided(line["YJ_HS"], tax));
        line.set("DJ_HS", line["YJ_HS"] * discount);
        line.derive("DJ", divided(line["DJ_HS"], tax));
    } else if (changed == "DJ_HS") {
        line.derive("DJ", divided(line["DJ_HS"], tax));
        // The discount must compare two taxed or two untaxed prices; mixing them would count the
        // tax as part of the discount.
        const double list = keepsTaxed ? line["YJ_HS"] : line["YJ"];
        if (list != 0)
            line.set("ZK", (keepsTaxed ? line["DJ_HS"] : line["DJ"]) / list * 100);
        else
            setListPrices();
    } else if (changed == "ZK") {
        // Reached only when the untaxed list price leads or YJ_HS is 0; otherwise changedPrice has
        // already turned ZK into YJ_HS.
        line.set("DJ", line["YJ"] * discount);
        line.derive("DJ_HS", line["DJ"] * tax);
    } else if (changed == "RT" && keepsTaxed) {
        // The taxed prices stand and the untaxed ones move: DJ_HS 11.30 gives DJ 10 at RT 13, but
        // 11.30 at RT 0.
        line.derive("YJ", divided(line["YJ_HS"], tax));
        line.derive("DJ", divided(line["DJ_HS"], tax));
    } else if (changed == "RT") {
        line.derive("YJ_HS", line["YJ"] * tax);
        line.derive("DJ_HS", line["DJ"] * tax);
    } else if (changed == "HJ") {
        // The unit price follows from the typed total, but the total isn't reckoned back: HJ 20
        // for SL 3 gives DJ_HS 6.67, and 3 times that would turn 20 into 20.01. With SL 0 the
        // prices stay and only JE and SE follow.
        if (line["SL"] != 0) {
            line.derive("DJ_HS", line["HJ"] / line["SL"]);
            line.derive("DJ", divided(line["DJ_HS"], tax));
            setListPrices();
        }
        line.set("JE", divided(line["HJ"], tax));
        calcTax(line);
    }

    // Typed JE or SE leaves the prices alone. Any other field but HJ ends in calcAmounts, also SL,
    // which has no case above.
    if (changed == "JE" || changed == "SE") {
        line.set("HJ", line["JE"] + line["SE"]);
        // With 0 amount decimals, JE 10 and SE 1.30 add up to HJ 11, so SE has to become 1.
        calcTax(line); // a sum may have fewer decimals
    } else if (changed != "HJ") {
        calcAmounts(line, isGift);
    }
}

// Purchase amounts have two decimals, whatever rules.amountDecimals says.
LineAmounts purchaseLine(const Row& line, const LineRules& rules) {
    return {line, rules.quantityDecimals, rules.priceDecimals, 2, false};
}

LineAmounts salesLine(const Row& line, const LineRules& rules) {
    return {line, rules.quantityDecimals, rules.priceDecimals, rules.amountDecimals, true};
}

// A discount is taken off the list price that is tracked: the other one is rounded.
QString changedPrice(const QString& changed, const LineAmounts& line, bool tracksTaxed) {
    return changed == "ZK" && tracksTaxed && line["YJ_HS"] != 0 ? "YJ_HS" : changed;
}

// Whole packages of a size, and the whole units left over.
void setPackages(const Row& line, double quantity, double size) {
    // 23 units in packages of 10 make JS 2 and SS 3. Both callers rule out a size of 0 before they
    // get here.
    const double packages = RoundDecimals(0, quantity / size);
    line.set("JS", packages);
    line.set("SS", RoundDecimals(0, quantity - packages * size));
}

} // namespace

QString CalcPurchaseLineAmounts(const QString& changed, const Row& row, const LineRules& rules) {
    // WDSL is SL less YDSL, say 10 - 4 = 6. After that the change counts as one of SL, since SL_DH
    // is no name that calcLine knows.
    if (changed == "SL_DH")
        row.set("WDSL", row.number("SL") - row.number("YDSL"));
    LineAmounts line = purchaseLine(row, rules);
    const bool taxed = rules.tracksTaxedCost();
    calcLine(changed == "SL_DH" ? "SL" : changedPrice(changed, line, taxed), line, taxed, false);
    return line.refusal();
}

QString CalcSalesLineAmounts(const QString& changed, const Row& row, const LineRules& rules, double doses) {
    LineAmounts line = salesLine(row, rules);
    // SL has to be there before calcLine multiplies by it: XS 3 with 7 doses makes 21.
    if (changed == "XS")
        line.set("SL", row.number("XS") * doses);
    else if (changed == "SL_XD")
        row.set("WFSL", row.number("SL"));
    // Sales pass true, so a new tax rate never moves their taxed prices, whichever price is
    // tracked. The ZP flag brings the amounts to 0 and leaves the prices.
    calcLine(changed == "SL_XD" ? "SL" : changedPrice(changed, line, rules.tracksTaxedPrice()), line, true,
             row.flag("ZP"));
    return line.refusal();
}

LineRules lineRules() {
    return {.quantityDecimals = FormDM->QtyDecimals,
            .priceDecimals = FormDM->PriceDecimals,
            .amountDecimals = FormDM->AmountDecimals,
            .purchasePriceField = FormDM->PurchasePriceField,
            .salesPriceField = FormDM->SalesPriceField};
}

LineRules lineRules(double price) {
    LineRules rules = lineRules();
    // A price of 0.08 gets at least four decimals, one of 1 or more keeps the setting.
    if (price < 1)
        rules.priceDecimals = std::max(rules.priceDecimals, 4);
    return rules;
}

QString CalcLineFromTrackedPrice(const QString& kind, const Row& row, const LineRules& rules) {
    // Naming the tracked price as the changed one makes it lead, and the other prices follow from
    // it.
    if (kind == "JJ")
        return CalcPurchaseLineAmounts(rules.purchasePriceField, row, rules);
    if (kind == "SJ")
        return CalcSalesLineAmounts(rules.salesPriceField, row, rules);
    // A ZK of 0 would bring DJ to 0, so SL is named instead: the prices stay and only the amounts
    // are reckoned.
    const QString changed = row.number("ZK") != 0 ? "ZK" : "SL";
    return kind == "ZK_XS" ? CalcSalesLineAmounts(changed, row, rules)
                           : CalcPurchaseLineAmounts(changed, row, rules);
}

// Writes quantities only; the amounts still need a CalcPurchaseLineAmounts or its sales
// counterpart. With MJSL 10, JS 3 gives SL 30 and drops the loose units, and SS 4 beside it gives
// 34. Without a size everything counts as loose.
void CalcLinePackages(const QString& changed, const Row& line) {
    const double size = line.number("MJSL"), quantity = line.number("SL");
    if (changed == "JS") {
        line.set("SS", 0);
        line.set("SL", line.number("JS") * size);
    } else if (changed == "SS") {
        line.set("SL", line.number("JS") * size + line.number("SS"));
    } else if (size != 0) {
        setPackages(line, quantity, size);
    } else {
        line.set("JS", 0);
        line.set("SS", quantity);
    }
}

void CalcSalesLinePackages(const QString& changed, const Row& line, const LineRules& rules, double doses) {
    const double size = line.number("MJSL");
    // Packages give the total, while XS is the share of one dose: 3 packages of 10 over 5 doses
    // make XS 6. SL isn't touched here; it follows once CalcSalesLineAmounts is called with XS.
    const auto setQuantity = [&](double total) {
        line.set("XS", RoundDecimals(rules.quantityDecimals, divided(total, doses)));
    };
    if (changed == "JS") {
        if (size <= 0)
            return;
        line.set("SS", 0);
        setQuantity(line.number("JS") * size);
    } else if (changed == "SS") {
        setQuantity(line.number("JS") * size + line.number("SS"));
    } else if (size != 0) {
        setPackages(line, line.number("XS") * doses, size);
    } else {
        line.set("JS", 0);
        line.set("SS", line.number("SL"));
    }
}

void CompleteExpiryDates(const Row& line, const QString& changed) {
    const int shelfLife = line.integer("YXQX");
    const QDate made = line.date("SCRQ"), expires = line.date("YXQZ");
    if (shelfLife <= 0)
        return;
    // Only an empty date is filled, so one that was entered is never overwritten. A production
    // date must not lie after the business date: with 30 days of shelf life and expiry 100 days
    // ahead it would be 70 days off, so SCRQ stays empty.
    if (changed == "SCRQ" && made.isValid() && !expires.isValid())
        line.set("YXQZ", made.addDays(shelfLife));
    else if (changed == "YXQZ" && expires.isValid() && !made.isValid() &&
             expires.addDays(-shelfLife) <= FormDM->BusinessDate)
        line.set("SCRQ", expires.addDays(-shelfLife));
}

QStringList PriceNameList(bool withCost) {
    const QStringList names = {"批发价", "零售价", "会员价", "售价一",
                               "售价二", "售价三", "售价四", "售价五"};
    return withCost ? QStringList("成本价") + names : names;
}

QString PriceColumn(const QString& name, const QString& fallback) {
    // Must keep the order of PriceNameList(true), as the position links the two: 会员价 is at 3,
    // hence HYJ. An unknown name has position -1 and gets the fallback, or LSJ without one.
    static const QStringList columns = {"CBJJ", "PFJ", "LSJ", "HYJ", "P1", "P2", "P3", "P4", "P5"};
    return columns.value(PriceNameList(true).indexOf(name), fallback.isEmpty() ? "LSJ" : fallback);
}

QStringList InvoiceKindList() {
    return {"收据", "普通发票", "增值税发票"};
}
