#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/gates.h"
#include "masterdata/lookup/prices.h"
#include "masterdata/lookup/supervision.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"

// A promotion gives more of the same drug, some other drug, or money off. Its lines are marked as gifts;
// those of another drug name the drug that they came with in SSYP.

bool Sale::isPricedByPromotion(const RowView& line) const {
    return line.flag("ZP") && (!line.isEmpty("ZPCX") || !line.isEmpty("SSYP"));
}

// The drug that a line came with: as a gift, as money off or as a part of a kit.
QString Sale::givenWith(const RowView& line) const {
    if (!line.isEmpty("SSYP"))
        return line.text("SSYP");
    return isPricedByPromotion(line) ? line.text("YPBM") : QString();
}

// Of a drug, or of all that promotions count.
Sale::Bought Sale::boughtOf(const QString& drug) const {
    Bought bought;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        if (!givenWith(line).isEmpty() || (drug.isEmpty() ? line.isEmpty("ZPCX") : line.text("YPBM") != drug))
            continue;
        bought.first += line.number("SL");
        bought.second += line.number("HJ");
    }
    return bought;
}

// Everything that promotions add is worked out anew from the lines that somebody entered.
void Sale::applyPromotions() {
    const Row current = lines.current();
    QStringList drugs;
    QSet<QString> promoted;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const QString drug = line.text("YPBM");
        if (!givenWith(line).isEmpty())
            continue;
        if (!drugs.contains(drug))
            drugs << drug;
        if (!line.isEmpty("ZPCX") || line.flag("KB"))
            promoted << drug;
    }
    for (int i = lines.count() - 1; i >= 0; --i)
        if (const QString owner = givenWith(lines.at(i)); drugs.contains(owner))
            promoted << owner;
        else if (!owner.isEmpty())
            dropGiven(lines.at(i));
    declined_.removeIf([&](const auto& given) { return !drugs.contains(given.first); });
    // What came with the others has been agreed, and perhaps taken home.
    stored_.removeIf([this](const std::pair<const QString&, Bought&>& before) {
        return before.second != boughtOf(before.first);
    });
    for (int i = 0; i < lines.count() && !stored_.contains({}); ++i)
        lines.at(i).set("CXTJ", QVariant()); // it was noted of other goods
    for (const QString& drug : std::as_const(drugs))
        if (promoted.contains(drug) && !stored_.contains(drug)) {
            applyGift(drug);
            applyKit(drug);
        }
    applySpendTiers();
    if (current && lines.positionOf(current) >= 0)
        lines.setCurrent(current);
}

void Sale::allLinesChanged() {
    applyPromotions();
    recalculateTotals();
}

// Off an amount. Lower prices may miss what others get; whoever has them still pays no more than they do.
double Sale::takenOff(const QList<RowView>& bought, const std::function<double(double)>& off) const {
    double spent = 0, usual = 0;
    for (const RowView& line : bought) {
        const double amount = line.number("HJ");
        spent += amount;
        usual += isMember() && followsCustomer(line) ? std::max(amount, usualAmount(line)) : amount;
    }
    return std::max(off(spent), snapped(spent - usual + off(usual)));
}

void Sale::applyGift(const QString& drug) {
    double quantity = 0, amount = 0;
    QList<RowView> bought;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        if (line.text("YPBM") != drug || line.flag("ZP") || !line.isEmpty("SSYP") ||
            line.isEmpty("ZPCX")) // it was copied
            continue;
        bought << line;
        quantity += line.number("SL");
        amount += line.number("HJ");
    }
    const RowView sold = bought.isEmpty() ? RowView() : bought.last();
    const RowView scheme = sold ? schemes_.find({{"BM", sold.text("ZPCX")}, {"LX", "0"}}) : RowView();
    if (!scheme)
        return removeGifts(drug);
    const double wantedQuantity = scheme.number("MZSL"), wantedAmount = scheme.number("MZJE");
    const auto offFor = [&](double times, double wanted, double spent) {
        if (times == 0 || scheme.number("ZSSL") > 0)
            return 0.0;
        const double discounted = scheme.flag("YQFB") ? wanted * times : spent;
        return std::min(spent, scheme.number("ZSZK") > 0 ? scheme.number("ZSZK") * discounted
                                                         : scheme.number("ZSJE") * times);
    };
    double times = 0, off = 0;
    if (wantedQuantity > 0 && quantity >= wantedQuantity) {
        times = RoundDecimals(0, quantity / wantedQuantity);
        off = offFor(times, sold.number("DJ_HS") * wantedQuantity, amount);
    } else if (wantedAmount > 0) {
        times = RoundDecimals(0, amount / wantedAmount);
        off = takenOff(bought, [&](double spent) {
            return offFor(RoundDecimals(0, spent / wantedAmount), wantedAmount, spent);
        });
    }
    const double pieces = scheme.number("ZSSL") * times;
    if (pieces > 0 || off > 0)
        giveSameDrug(sold, pieces, off);
    else if (times * scheme.number("ZPSL") > 0)
        giveOtherDrug(drug, scheme, times);
    else
        removeGifts(drug);
}

// With the codes of its packs, which are for sale again.
void Sale::dropGiven(const Row& line) {
    DeleteLineSupervisionCodes(lines, line, codes);
    lines.remove(line);
}

void Sale::removeGifts(const QString& drug) {
    for (int i = lines.count() - 1; i >= 0; --i)
        if (isPricedByPromotion(lines.at(i)) && givenWith(lines.at(i)) == drug)
            dropGiven(lines.at(i));
}

// More pieces, or else money off.
void Sale::giveSameDrug(const RowView& sold, double pieces, double off) {
    Row gift = lines.find({{"YPBM", sold.text("YPBM")}, {"ZP", "T"}, {"ZPCX", sold.text("ZPCX")}});
    if (!gift && declined_.contains({sold.text("YPBM"), sold.text("YPBM")}))
        return;
    if (!gift) {
        gift = appendCopy(sold);
        gift.set("UID", QVariant()); // the packs that were scanned are the other line's
        gift.set("ZP", "T");
        proposeBatch(gift);
    }
    gift.copyFrom(sold, {"JF", "DZ"}); // another customer's price may have other terms
    if (pieces <= 0)
        placeMoneyOff(gift, sold);
    setGivenQuantity(gift, pieces);
    off = pieces > 0 ? 0 : RoundDecimals(FormDM->AmountDecimals, off);
    gift.set("JE", -off);
    gift.set("SE", 0);
    gift.set("HJ", -off);
}

// For all doses together. Answers whether it is another one than before, which may have come from several
// batches and then has as many lines.
bool Sale::setGivenQuantity(const Row& line, double quantity) {
    QList<Row> others;
    double before = line.number("SL");
    for (int i = 0; i < lines.count(); ++i)
        if (const Row other = lines.at(i); !(other == line) && other.text("YPBM") == line.text("YPBM") &&
                                           other.flag("ZP") == line.flag("ZP") &&
                                           givenWith(other) == givenWith(line)) {
            others << other;
            before += other.number("SL");
        }
    quantity = RoundDecimals(FormDM->QtyDecimals, quantity);
    const bool isOther = snapped(before - quantity) != 0;
    if (!isOther && !others.isEmpty())
        return false;
    const bool isChosen = keepsBatch(line) && !wasBooked(line);
    for (const Row& other : std::as_const(others))
        dropGiven(other);
    line.set("SL", quantity);
    line.set("XS", line.number("SL") / doses());
    CalcSalesLinePackages("XS", line, lineRules(), doses());
    if (quantity <= 0)
        return isOther;
    if (isChosen && (!isOther || FormDM->AllowNegativeStock)) // its packs say so, or it hasn't come in yet
        return isOther;
    // A batch that somebody chose, or that was posted, stays while it has enough.
    const Dataset own = keepsBatch(line) ? saleableBatches(line) : Dataset();
    const RowView chosen = batchOfLine(own, line);
    if (!chosen || chosen.number("KYSL") < line.number("SL")) {
        proposeBatch(line);
        takeStock(line, saleableBatches(line));
    }
    return isOther;
}

// Answers the line of a drug that comes with another one, made anew when there is none. No line when the
// customer doesn't want it or may not have it, or it is out of use.
Row Sale::lineBesides(const QString& owner, const QString& drug) {
    if (const Row line = lines.find({{"YPBM", drug}, {"SSYP", owner}}))
        return line;
    if (declined_.contains({owner, drug}))
        return {};
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_YP", {{drug}});
    if (found.isEmpty() || !found.at(0).flag("QY_FLAG") ||
        (customer() && !isInScope(found.at(0), customer().text("JYFW"))))
        return {};
    const Row line = appendLine();
    beginLine(line, found.at(0));
    line.set("ZPCX", "");
    line.set("SSYP", owner);
    takeStock(line, saleableBatches(line));
    return line;
}

void Sale::giveOtherDrug(const QString& drug, const RowView& scheme, double times) {
    const Row gift = lineBesides(drug, scheme.text("ZPBM"));
    if (!gift)
        return;
    gift.set("JF", "F");
    gift.set("ZP", "T");
    gift.set("DZ", "F");
    gift.set("ZK", 100);
    gift.set(lineRules().salesPriceField, GetDrugPrice(priceColumn_, gift.text("YPBM")));
    setGivenQuantity(gift, times * scheme.number("ZPSL"));
    refuse(CalcLineFromTrackedPrice("SJ", gift, lineRules()));
}

static Dataset partsOf(const QString& drug) {
    return FormDM->MainConnection->select("select KBBM, KBSL from YP_KB where YPBM = ? order by XH", {drug},
                                          "YP_KB");
}

// A part that a stored sale lacks was left by the customer.
void Sale::learnDeclined() {
    declined_.clear();
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        const QString drug = line.text("YPBM");
        const Dataset parts = line.flag("KB") && !line.flag("ZP") ? partsOf(drug) : Dataset();
        for (int j = 0; j < parts.count(); ++j)
            if (const QString part = parts.at(j).text("KBBM"); !lines.find({{"YPBM", part}, {"SSYP", drug}}))
                declined_ << std::pair(drug, part);
    }
}

// A kit's parts follow the quantity of the drug that they belong to, and keep prices of their own.
void Sale::applyKit(const QString& drug) {
    // What is left of a drug may be copied. An empty line has none.
    const bool isCopied = !drug.isEmpty() && !lines.find({{"YPBM", drug}, {"KB", "T"}});
    for (int i = lines.count() - 1; i >= 0 && isCopied; --i)
        if (lines.at(i).text("SSYP") == drug && !isPricedByPromotion(lines.at(i)))
            dropGiven(lines.at(i));
    const RowView sold = lines.find({{"YPBM", drug}, {"KB", "T"}, {"ZP", "F"}});
    if (!sold)
        return;
    double quantity = 0; // without parts of others, or two kits would feed each other
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i);
            line.text("YPBM") == drug && line.flag("KB") && line.isEmpty("SSYP"))
            quantity += line.number("SL");
    const Dataset parts = partsOf(drug);
    for (int i = 0; i < parts.count(); ++i) {
        const Row line = parts.at(i).number("KBSL") > 0 // else nobody has said how many
                             ? lineBesides(drug, parts.at(i).text("KBBM"))
                             : Row();
        if (!line)
            continue;
        const bool isOther = setGivenQuantity(line, quantity * parts.at(i).number("KBSL"));
        if (line.isEmpty("YJ")) // it is new
            priceLine(line);
        else if (isOther)
            refuse(priceQuantity(line));
    }
}

bool Sale::hasAgreedGoods() const {
    for (const auto& [drug, quantity] : agreed_.goods.asKeyValueRange())
        if (snapped(boughtOf(drug).first - quantity) < 0)
            return false;
    return true;
}

// What somebody typed besides stays, until the last drug is gone. It was agreed for all the goods that he
// saw: whoever may type none himself gives it with all of them, or not at all.
void Sale::applySpendTiers() {
    const double off = stored_.contains({}) ? tiersOff_ : spendTiersOff();
    double typed = head().number("TJE") - tiersOff_;
    if (lines.sum("HJ") <= 0) {
        typed = 0;
        agreed_ = {};
    } else if (options.atCounter && agreed_.amount > 0 && insurance.isEmpty() &&
               !mayChange(head().column("TJE"))) {
        typed = hasAgreedGoods() ? agreed_.amount : 0;
    }
    head().set("TJE", std::max(0.0, off + typed)); // somebody may have typed less than they gave
    tiersOff_ = off;
}

static double tierOff(const RowView& scheme, double spent) {
    for (const char* tier : {"3", "2", "1"})
        if (const double from = scheme.number(QString("JE") + tier); from > 0 && snapped(spent) >= from)
            return std::min(spent, scheme.number(QString("ZS") + tier));
    return 0;
}

// The more is spent on the drugs of a scheme, the more is taken off the whole sale.
double Sale::spendTiersOff() const {
    double off = 0;
    for (int i = 0; i < schemes_.count(); ++i) {
        const RowView scheme = schemes_.at(i);
        if (scheme.text("LX") != "1")
            continue;
        QList<RowView> bought;
        for (int j = 0; j < lines.count(); ++j)
            if (lines.at(j).text("ZPCX") == scheme.text("BM"))
                bought << lines.at(j);
        off += takenOff(bought, [&](double spent) { return tierOff(scheme, spent); });
    }
    return off;
}

// What each scheme took off a sale, as a part of what its drugs cost. Somebody may have typed less than they
// gave.
static QMap<QString, double> takenOffBy(const Dataset& schemes, const RowView& sale, const Dataset& lines) {
    QMap<QString, double> spent, usual; // a member's lower price misses no tier
    for (int i = 0; i < lines.count(); ++i)
        if (const RowView line = lines.at(i); !line.isEmpty("ZPCX")) {
            const QString scheme = line.text("ZPCX");
            const double amount = line.number("HJ"), quantity = line.number("SL");
            spent[scheme] += amount;
            usual[scheme] +=
                std::max({amount, line.number("YJ_HS") * quantity, line.number("DJ_LSJ") * quantity});
        }
    double left = sale.number("TJE");
    QMap<QString, double> rates;
    for (const bool isMissed : {false, true}) // what lower prices would have missed comes last
        for (int i = 0; i < schemes.count(); ++i) {
            const QString scheme = schemes.at(i).text("BM");
            if (schemes.at(i).text("LX") != "1" || !spent.contains(scheme))
                continue;
            const double now = spent[scheme], list = usual[scheme], plain = tierOff(schemes.at(i), now),
                         missed = std::max(0.0, now - list + tierOff(schemes.at(i), list) - plain),
                         off = std::min(left, isMissed ? missed : plain);
            left = snapped(left - off);
            rates[scheme] += off > 0 ? off / now : 0;
        }
    return rates;
}

// Next month the schemes say something else, also when the sale is corrected then: what was noted stays.
void Sale::noteTakenOff() {
    if (const double noted = lines.sum("CXTJ"); noted > 0 && noted < head().number("TJE") + 0.005)
        return;
    const QMap<QString, double> rates = takenOffBy(schemes_, head(), lines);
    for (int i = 0; i < lines.count(); ++i)
        if (const Row line = lines.at(i); head().number("TJE") > 0 && !line.isEmpty("ZPCX"))
            line.set("CXTJ", RoundDecimals(4, line.number("HJ") * rates.value(line.text("ZPCX"))));
        else
            line.set("CXTJ", QVariant());
}

Originals::PartOfLine writtenDownOn(const RowView& sale, const Dataset& lines, double later) {
    Dataset own = lines;
    own.setFilter([id = sale.value("ID")](const RowView& line) { return line.value("ID") == id; });
    QStringList codes;
    bool isNoted = false;
    for (int i = 0; i < own.count(); ++i) {
        isNoted |= !own.at(i).isEmpty("CXTJ");
        if (const QString scheme = own.at(i).text("ZPCX"); !scheme.isEmpty())
            codes << scheme;
    }
    const double off = sale.number("TJE"), all = own.sum("HJ");
    if (off <= 0 || all <= 0 || codes.isEmpty())
        return Originals::byAmount(sale, lines, later);
    QMap<QString, double> rates;
    if (!isNoted) // an older sale
        rates = takenOffBy(FormDM->MainConnection->select(
                               "select * from BM_ZPCX where BM in " + marksFor(codes.size()) + " order by BM",
                               QVariantList(codes.begin(), codes.end()), "BM_ZPCX"),
                           sale, own);
    const auto byScheme = [rates, isNoted](const RowView& line) {
        return isNoted ? line.number("CXTJ") : line.number("HJ") * rates.value(line.text("ZPCX"));
    };
    double left = off;
    for (int i = 0; i < own.count(); ++i)
        left -= byScheme(own.at(i));
    return [byScheme, rest = (left + later) / all](const RowView& line) {
        return byScheme(line) + line.number("HJ") * rest;
    };
}
