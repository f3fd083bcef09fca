/*
 * Finds what a drug costs or sells for: from the last document with the same partner, from the
 * tables of drugs and departments, or from a running promotion. A price of 0 counts as none, and
 * the fallbacks rest on that. lastPrice serves purchases and sales alike, filling the line and
 * answering the tracked price. followPurchasePrice and followTaxRate compare a record's present
 * values with its stored ones, so they belong before it is saved. SellingPrices reads everything
 * in its constructor and then answers from that one row.
 */
#include "masterdata/lookup/prices.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

// Gifts say nothing about it, nor does what was taken back.
double lastPrice(const QString& kind, const QString& trackedField, const RowView& document, const Row& line,
                 const QString& itself, const QString& condition, const QString& latest) {
    // The same list is selected and copied into the line. The tracked field has to be one of
    // these, as it is read from the selected row.
    static const QStringList prices = {"YJ", "YJ_HS", "ZK", "DJ", "DJ_HS", "RT"};
    // The newest day wins, then the caller's order, then the last line of the document. The
    // document's own number is left out so that it doesn't find its own prices. The caller's
    // condition stands after an "and", so it can't be empty; purchases pass "1 = 1".
    const Dataset last = FormDM->MainConnection->select(
        QString(
            "select M.%1 from %2_MX M, %2_ZB Z where Z.ID = M.ID and M.YPBM = ? and Z.DWBM = ? "
            "and Z.ID <> ? and M.SL > 0 and M.%3 > 0 and M.DJ > 0 and %4 order by Z.RQ desc, %5, M.XH desc "
            "limit 1")
            .arg(prices.join(", M."), kind, trackedField, condition, latest),
        {line.text("YPBM"), document.text("DWBM"), itself}, kind + "_MX");
    if (last.isEmpty())
        return 0;
    line.copyFrom(last.at(0), prices);
    return last.at(0).number(trackedField);
}

// Only decimal columns that the catalogue knows get through, and the answer is the catalogue's
// spelling, ready to be joined into a query.
QString priceColumn(const QString& table, const QString& name) {
    const Column* column = Catalogue::instance().column(table, name);
    if (!column || column->type != FieldType::Decimal)
        throw Failure(QString("[%1]不是价格列！").arg(name));
    return column->name;
}

} // namespace

// Within one day a line whose DJ equals the drug's JJ comes first, as false sorts before true.
// With JJ 5, a receipt at 5 goes before one at 6 even if the latter has the higher ID.
double LastPurchasePrice(const RowView& document, const Row& line, const QString& itself) {
    // Numbers of one day sort by employee, but the last receipt has taught the drug its price.
    return lastPrice("RKD", FormDM->PurchasePriceField, document, line, itself, "1 = 1",
                     "M.DJ <> (select JJ from BM_YP where BM = M.YPBM), Z.ID desc");
}

// Gifts are marked by ZP here and left out; sales of one day go by the higher ID.
double LastSalePrice(const RowView& document, const Row& line, const QString& itself) {
    return lastPrice("XSD", FormDM->SalesPriceField, document, line, itself, "M.ZP <> 'T'", "Z.ID desc");
}

double taxRateOf(const RowView& drug) {
    return drug.number("RT") != 0 ? drug.number("RT") : FormDM->DefaultTaxRate;
}

// A stored GZJ of 0 means there is no tracked price to follow. With JJ 10 and a rate of 13, a
// tracked field with tax gets 11.3 and one without gets 10.
void followPurchasePrice(const Row& drug) {
    if (drug.stored("GZJ").toDouble() == 0)
        return;
    const double tax = FormDM->PurchasePriceField.endsWith("_HS") ? taxRateOf(drug) : 0;
    drug.set("GZJ", RoundDecimals(4, drug.number("JJ") * (1 + tax / 100)));
}

void followTaxRate(const Row& drug) {
    // A changed purchase price settles the matter, and the new rate is already used in there.
    if (drug.number("JJ") != drug.stored("JJ").toDouble())
        return followPurchasePrice(drug);
    const double tracked = drug.stored("GZJ").toDouble(), own = drug.stored("RT").toDouble();
    // A tracked price that includes tax is what was paid, so a new rate doesn't change it.
    if (tracked == 0 || FormDM->PurchasePriceField.endsWith("_HS"))
        return;
    const double before = own != 0 ? own : FormDM->DefaultTaxRate;
    // Takes the old tax on and the new one off: 100 at 13 % is 113, and at 9 % that leaves
    // 103.6697. It starts from the stored values, so repeated calls don't add up.
    drug.set("GZJ", RoundDecimals(4, tracked * (1 + before / 100) / (1 + taxRateOf(drug) / 100)));
}

double GetDrugPrice(const QString& column, const QString& drug) {
    return FormDM->MainConnection
        ->value("select " + priceColumn("BM_YP", column) + " from BM_YP where BM = ?", {drug})
        .toDouble();
}

double GetDrugCost(const QString& drug) {
    const double price = GetDrugPrice("JJ", drug);
    if (price != 0)
        return price;
    // The least of them, as stores may have got it at a higher price.
    return FormDM->MainConnection
        ->value("select min(CBJJ) from KC_KCDTB where YPBM = ? and KCSL > 0 and CBJJ > 0", {drug})
        .toDouble();
}

double GetDeptDrugPrice(const QString& department, const QString& drug, const QString& column) {
    return FormDM->MainConnection
        ->value("select " + priceColumn("YP_Price", column) + " from YP_Price where BMBM = ? and YPBM = ?",
                {department, drug})
        .toDouble();
}

// Promotions aren't considered here, as they are in SellingPrices::of.
double GetSellingPrice(const QString& department, const QString& drug, const QString& column) {
    const double own = GetDeptDrugPrice(department, drug, column);
    return own != 0 ? own : GetDrugPrice(column, drug);
}

// Both question marks take the department. The alias Z must be the promotion's head in the query
// that uses this.
Condition promotionsFor(const QString& department) {
    return {"(Z.BMBM in ('%', ?) or Z.BMBM in (select BM from BM_BM where FL = ? and LX = '科室'))",
            {department, department}};
}

SellingPrices::SellingPrices(const QString& department, const QString& drug, const QDate& day) {
    const Condition promotions = promotionsFor(department);
    QStringList own, prices;
    for (const Column& price : Catalogue::instance().table("YP_Price")->columns)
        if (price.type == FieldType::Decimal) {
            // LSJ becomes "Y.LSJ, P.LSJ as own_LSJ, C.LSJ as promotion_LSJ". Each decimal column
            // of YP_Price must therefore exist in BM_YP and CXD_MX too.
            own << "M." + price.name;
            prices << QString("Y.%1, P.%1 as own_%1, C.%1 as promotion_%1").arg(price.name);
        }
    // The left joins keep the drug's row when it has no department price or promotion. A promotion
    // counts on its first and last day as well. The values follow the question marks: department,
    // drug, the day twice, those of the promotion condition, and the drug again.
    found_ = FormDM->MainConnection->select(
        QString("select Y.DZ_FLAG, Y.JF_FLAG, %1 from BM_YP Y "
                "left join YP_Price P on P.YPBM = Y.BM and P.BMBM = ? "
                "left join (select %2 from CXD_MX M join CXD_ZB Z on Z.ID = M.ID where M.YPBM = ? and "
                "Z.SH = 'T' and Z.SSSJ1 <= ? and Z.SSSJ2 >= ? and %3 "
                "order by Z.RQ desc, Z.ID desc, M.XH limit 1) C on 1 = 1 where Y.BM = ?")
            .arg(prices.join(", "), own.join(", "), promotions.sql),
        QVariantList{department, drug, day, day} + promotions.values + QVariantList{drug}, "BM_YP");
}

SellingPrices::Price SellingPrices::of(const QString& column) const {
    if (found_.isEmpty())
        return {};
    const RowView prices = found_.at(0);
    if (const double price = prices.number("promotion_" + column); price > 0)
        return {price, true};
    for (const QString& field : {"own_" + column, column})
        if (const double price = prices.number(field); price != 0)
            return {price};
    // Asks once more for the retail price, which may then come from a promotion. A drug's own HYJ
    // of 8 still goes before a promotion that only sets LSJ to 7, since it is found first.
    return column == "LSJ" ? Price() : of("LSJ");
}

// A drug that wasn't found allows nothing.
bool SellingPrices::allows(const QString& flag) const {
    return !found_.isEmpty() && found_.at(0).flag(flag);
}

// A ZK of 0 or null counts as 100, so among 95, 0 and 90 the level with 0 is chosen. Equal ones go
// by the lower code.
QString DefaultMemberLevel() {
    return FormDM->MainConnection
        ->value("select BM from BM_HYJB where QY_FLAG = 'T' order by coalesce(nullif(ZK, 0), 100) desc, BM "
                "limit 1")
        .toString();
}
