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

void Sale::applyPromotions(const QString& drug) {
    if (drug.isEmpty())
        return;
    const Row current = lines.current();
    applyGift(drug);
    applySpendTiers();
    applyKit(drug);
    if (current && lines.positionOf(current) >= 0)
        lines.setCurrent(current);
}

void Sale::allLinesChanged() {
    QStringList drugs;
    for (int i = 0; i < lines.count(); ++i)
        if (!isPricedByPromotion(lines.at(i)) && !drugs.contains(lines.at(i).text("YPBM")))
            drugs << lines.at(i).text("YPBM");
    for (const QString& drug : drugs)
        applyPromotions(drug);
    recalculateTotals();
}

void Sale::applyGift(const QString& drug) {
    double quantity = 0, amount = 0;
    RowView sold;
    for (int i = 0; i < lines.count(); ++i) {
        const RowView line = lines.at(i);
        if (line.text("YPBM") != drug || line.flag("ZP"))
            continue;
        sold = line;
        quantity += line.number("SL");
        amount += line.number("HJ");
    }
    const RowView scheme =
        sold && !sold.isEmpty("ZPCX") ? schemes_.find({{"BM", sold.text("ZPCX")}, {"LX", "0"}}) : RowView();
    const double wantedQuantity = scheme ? scheme.number("MZSL") : 0;
    const double wantedAmount = scheme ? scheme.number("MZJE") : 0;
    double times = 0;
    if (wantedQuantity > 0 && quantity >= wantedQuantity)
        times = RoundDecimals(0, quantity / wantedQuantity);
    else if (wantedAmount > 0 && amount >= wantedAmount)
        times = RoundDecimals(0, amount / wantedAmount);
    if (times == 0)
        return removeGifts(drug);
    if (scheme.number("ZSSL") > 0 || scheme.number("ZSJE") > 0 || scheme.number("ZSZK") > 0)
        giveSameDrug(sold, scheme, times, amount);
    else
        giveOtherDrug(drug, scheme, times);
}

void Sale::removeGifts(const QString& drug) {
    for (int i = lines.count() - 1; i >= 0; --i)
        if (lines.at(i).text("YPBM") == drug && isPricedByPromotion(lines.at(i)) &&
            lines.at(i).isEmpty("SSYP"))
            lines.remove(lines.at(i));
}

void Sale::giveSameDrug(const RowView& sold, const RowView& scheme, double times, double amount) {
    Row gift = lines.find({{"YPBM", sold.text("YPBM")}, {"ZP", "T"}, {"ZPCX", sold.text("ZPCX")}});
    if (!gift) {
        gift = appendCopy(sold);
        gift.set("ZP", "T");
        proposeBatch(gift);
    }
    const double pieces = RoundDecimals(FormDM->QtyDecimals, scheme.number("ZSSL") * times);
    gift.set("XS", pieces);
    gift.set("SL", RoundDecimals(FormDM->QtyDecimals, pieces * doses()));
    CalcSalesLinePackages("XS", gift, rules_, doses());
    double off = 0;
    if (pieces > 0)
        takeStock(gift, saleableBatches(gift));
    else if (scheme.number("ZSZK") > 0)
        off = scheme.number("ZSZK") *
              (scheme.flag("YQFB") ? sold.number("DJ_HS") * scheme.number("MZSL") * times : amount);
    else
        off = scheme.number("ZSJE") * times;
    off = RoundDecimals(FormDM->AmountDecimals, off);
    gift.set("JE", -off);
    gift.set("SE", 0);
    gift.set("HJ", -off);
}

// Answers the line of a drug that came with another one, made anew when there is none.
Row Sale::lineBesides(const QString& owner, const QString& drug) {
    if (const Row line = lines.find({{"YPBM", drug}, {"SSYP", owner}}))
        return line;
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
    gift.set(rules_.salesPriceField, GetDrugPrice(priceColumn_, gift.text("YPBM")));
    gift.set("XS", RoundDecimals(FormDM->QtyDecimals, times * scheme.number("ZPSL")));
    gift.set("SL", RoundDecimals(FormDM->QtyDecimals, gift.number("XS") * doses()));
    refuse(CalcLineFromTrackedPrice("SJ", gift, rules_));
    CalcSalesLinePackages("XS", gift, rules_, doses());
    takeStock(gift, saleableBatches(gift));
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
        line.set("XS", RoundDecimals(FormDM->QtyDecimals, quantity * parts.at(i).number("KBSL")));
        line.set("SL", RoundDecimals(FormDM->QtyDecimals, line.number("XS") * doses()));
        line.set("YJ", QVariant());
        line.set("YJ_HS", QVariant());
        priceLine(line, markup_);
        CalcSalesLinePackages("XS", line, rules_, doses());
        takeStock(line, saleableBatches(line));
    }
}

// The more is spent on the drugs of a scheme, the more is taken off the whole sale.
void Sale::applySpendTiers() {
    double off = 0;
    for (int i = 0; i < schemes_.count(); ++i) {
        const RowView scheme = schemes_.at(i);
        if (scheme.text("LX") != "1")
            continue;
        double spent = 0;
        for (int j = 0; j < lines.count(); ++j)
            if (lines.at(j).text("ZPCX") == scheme.text("BM"))
                spent += lines.at(j).number("JE");
        for (const char* tier : {"3", "2", "1"}) {
            const double from = scheme.number(QString("JE") + tier);
            if (from <= 0 || snapped(spent) < from)
                continue;
            off += scheme.number(QString("ZS") + tier);
            break;
        }
    }
    head().set("TJE", off);
}
