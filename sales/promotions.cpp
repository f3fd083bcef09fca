#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "masterdata/lookup/prices.h"
#include "sales/sale.h"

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
            lines.remove(lines.at(i));
    for (const QString& drug : std::as_const(drugs))
        if (promoted.contains(drug)) {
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

void Sale::applyGift(const QString& drug) {
    double quantity = 0, amount = 0;
    RowView sold;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        if (line.text("YPBM") != drug || line.flag("ZP") || !line.isEmpty("SSYP"))
            continue;
        sold = line;
        quantity += line.number("SL");
        amount += line.number("HJ");
    }
    const RowView scheme =
        sold && !sold.isEmpty("ZPCX") ? schemes_.find({{"BM", sold.text("ZPCX")}, {"LX", "0"}}) : RowView();
    const double wantedQuantity = scheme ? scheme.number("MZSL") : 0;
    const double wantedAmount = scheme ? scheme.number("MZJE") : 0;
    double times = 0, discounted = amount;
    if (wantedQuantity > 0 && quantity >= wantedQuantity) {
        times = RoundDecimals(0, quantity / wantedQuantity);
        if (scheme.flag("YQFB"))
            discounted = sold.number("DJ_HS") * wantedQuantity * times;
    } else if (wantedAmount > 0 && amount >= wantedAmount) {
        times = RoundDecimals(0, amount / wantedAmount);
        if (scheme.flag("YQFB"))
            discounted = wantedAmount * times;
    }
    if (times == 0)
        return removeGifts(drug);
    const double off =
        scheme.number("ZSZK") > 0 ? scheme.number("ZSZK") * discounted : scheme.number("ZSJE") * times;
    if (scheme.number("ZSSL") > 0 || off > 0)
        giveSameDrug(sold, scheme.number("ZSSL") * times, std::min(off, amount));
    else
        giveOtherDrug(drug, scheme, times);
}

void Sale::removeGifts(const QString& drug) {
    for (int i = lines.count() - 1; i >= 0; --i)
        if (isPricedByPromotion(lines.at(i)) && givenWith(lines.at(i)) == drug)
            lines.remove(lines.at(i));
}

// More pieces, or else money off.
void Sale::giveSameDrug(const RowView& sold, double pieces, double off) {
    Row gift = lines.find({{"YPBM", sold.text("YPBM")}, {"ZP", "T"}, {"ZPCX", sold.text("ZPCX")}});
    if (!gift && declined_.contains({sold.text("YPBM"), sold.text("YPBM")}))
        return;
    if (!gift) {
        gift = appendCopy(sold);
        gift.set("ZP", "T");
        proposeBatch(gift);
    }
    setGivenQuantity(gift, pieces);
    off = pieces > 0 ? 0 : RoundDecimals(FormDM->AmountDecimals, off);
    gift.set("JE", -off);
    gift.set("SE", 0);
    gift.set("HJ", -off);
}

void Sale::setGivenQuantity(const Row& line, double quantity) {
    line.set("XS", RoundDecimals(FormDM->QtyDecimals, quantity));
    line.set("SL", RoundDecimals(FormDM->QtyDecimals, line.number("XS") * doses()));
    CalcSalesLinePackages("XS", line, lineRules(), doses());
    // A batch that somebody chose stays while it has enough.
    const Dataset batches = quantity > 0 ? saleableBatches(line) : Dataset();
    const RowView chosen = batchOfLine(batches, line);
    if (quantity > 0 && !(chosen && chosen.number("KYSL") >= line.number("SL")))
        takeStock(line, batches);
}

// Answers the line of a drug that comes with another one, made anew when there is none. No line when the
// customer doesn't want it.
Row Sale::lineBesides(const QString& owner, const QString& drug) {
    if (const Row line = lines.find({{"YPBM", drug}, {"SSYP", owner}}))
        return line;
    if (declined_.contains({owner, drug}))
        return {};
    const Dataset found = keyedRows(*FormDM->MainConnection, "BM_YP", {{drug}});
    if (found.isEmpty())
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

// A kit's parts follow the quantity of the drug that they belong to, at prices of their own.
void Sale::applyKit(const QString& drug) {
    const RowView sold = lines.find({{"YPBM", drug}, {"KB", "T"}, {"ZP", "F"}});
    if (!sold)
        return;
    double quantity = 0;
    for (int i = 0; i < lines.count(); ++i)
        if (lines.at(i).text("YPBM") == drug)
            quantity += lines.at(i).number("SL");
    const Dataset parts = FormDM->MainConnection->select(
        "select KBBM, KBSL from YP_KB where YPBM = ? order by XH", {drug}, "YP_KB");
    for (int i = 0; i < parts.count(); ++i) {
        const Row line = lineBesides(drug, parts.at(i).text("KBBM"));
        if (!line)
            continue;
        const double before = line.isEmpty("YJ") ? 0 : line.number("XS"); // a new one has no price yet
        setGivenQuantity(line, quantity * parts.at(i).number("KBSL"));
        if (line.number("XS") == before)
            continue;
        priceLine(line);
    }
}

// What somebody typed besides stays, until the last drug is gone.
void Sale::applySpendTiers() {
    const double off = spendTiersOff(), typed = lines.sum("HJ") > 0 ? head().number("TJE") - tiersOff_ : 0;
    head().set("TJE", off + typed);
    tiersOff_ = off;
}

// The more is spent on the drugs of a scheme, the more is taken off the whole sale.
double Sale::spendTiersOff() const {
    double off = 0;
    for (int i = 0; i < schemes_.count(); ++i) {
        const RowView scheme = schemes_.at(i);
        if (scheme.text("LX") != "1")
            continue;
        double spent = 0;
        for (int j = 0; j < lines.count(); ++j)
            if (lines.at(j).text("ZPCX") == scheme.text("BM"))
                spent += lines.at(j).number("HJ");
        for (const char* tier : {"3", "2", "1"}) {
            const double from = scheme.number(QString("JE") + tier);
            if (from <= 0 || snapped(spent) < from)
                continue;
            off += std::min(spent, scheme.number(QString("ZS") + tier));
            break;
        }
    }
    return off;
}
