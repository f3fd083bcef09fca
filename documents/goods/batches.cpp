#include "documents/goods/batches.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/asker.h"
#include "documents/goods/stockposting.h"
#include "masterdata/lookup/prices.h"

Dataset availableBatches(Database& database, const QString& department, const QString& storehouse,
                         const QString& drug) {
    QString sql = "select * from KC_KCDTB where BMBM = ? and YPBM = ? and KYSL > 0 and CKBM <> ''";
    QVariantList values{department, drug};
    if (!storehouse.isEmpty()) {
        sql += " and CKBM = ?";
        values << storehouse;
    }
    return database.select(sql + " order by YXQZ nulls first, SCPH, CKBM", values, "KC_KCDTB");
}

bool isExpired(const RowView& stock) {
    return stock.date("YXQZ").isValid() && stock.date("YXQZ") < FormDM->BusinessDate;
}

RowView batchOfLine(const Dataset& batches, const RowView& line) {
    Dataset::Key key{{"SCPH", line.text("SCPH")}};
    if (line.has("CKBM"))
        key << std::pair<QString, QVariant>("CKBM", line.text("CKBM"));
    return batches.find(key);
}

double onShelf(const RowView& stock) {
    return stock.number("KCSL") - stock.number("JCSL") + stock.number("JRSL");
}

// A loan may have been given back from another batch: what is left of the borrowed one is one's own then.
static double borrowed(const RowView& stock) {
    const double here = std::max(0.0, stock.number("JRSL"));
    if (here == 0)
        return 0;
    const double owed = FormDM->MainConnection
                            ->value("select sum(JRSL) from KC_KCDTB where BMBM = ? and YPBM = ?",
                                    {stock.value("BMBM"), stock.value("YPBM")})
                            .toDouble();
    return std::clamp(snapped(owed), 0.0, here);
}

double available(const RowView& stock, bool ownOnly) {
    return stock.number("KYSL") - (ownOnly ? borrowed(stock) : 0);
}

static double knownCost(const RowView& stock) {
    const double cost = stock.number("CBJJ"), quantity = stock.number("KCSL");
    if (quantity <= 0 && (stock.number("JRSL") > 0 || stock.number("JCSL") < 0)) // loans have none
        return GetDrugCost(stock.text("YPBM"));
    if (cost != 0 || quantity >= 0)
        return cost;
    // A batch that was sold before it was delivered has no average yet. Afterwards its value also holds what
    // the delivery cost more or less than was thought.
    return stock.isEmpty("RKRQ") ? averageCost(stock.number("KCJE"), quantity)
                                 : GetDrugCost(stock.text("YPBM"));
}

double costOf(const RowView& stock, const QString& drug, bool orPrice) {
    const double cost = stock ? knownCost(stock) : 0;
    const bool isKnown = cost != 0 || (stock && stock.number("KCSL") > 0);
    return isKnown || !orPrice ? cost : GetDrugCost(drug);
}

bool offerBatches(Dataset& batches, Asker& asker) {
    if (batches.count() <= 1 || !FormDM->DefaultIni.flag("Public", "PH_Auto", false))
        return false;
    const RowView chosen = asker.pickBatch(batches);
    if (chosen)
        batches.setFilter([id = chosen.id()](const RowView& row) { return row.id() == id; });
    return bool(chosen);
}

QList<BatchShare> allocateBatches(const Dataset& batches, double quantity, int quantityDecimals) {
    QList<BatchShare> shares;
    for (int i = 0; i < batches.count() && quantity > 0; ++i) {
        const double share = std::min(quantity, batches.at(i).number("KYSL"));
        shares << BatchShare{batches.at(i), share};
        // Rounded each time, or a residue of the subtraction would ask for one more batch.
        quantity = RoundDecimals(quantityDecimals, quantity - share);
    }
    if (quantity > 0)
        shares << BatchShare{{}, quantity};
    return shares;
}
