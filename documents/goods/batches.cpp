#include "documents/goods/batches.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/asker.h"

Dataset availableBatches(Database& database, const QString& department, const QString& storehouse,
                         const QString& drug) {
    QString sql = "select * from KC_KCDTB where BMBM = ? and YPBM = ? and KYSL > 0 and CKBM <> ''";
    QVariantList values{department, drug};
    if (!storehouse.isEmpty()) {
        sql += " and CKBM = ?";
        values << storehouse;
    }
    return database.select(sql + " order by YXQZ nulls first, SCPH", values, "KC_KCDTB");
}

bool isExpired(const RowView& stock) {
    return stock.integer("YXQX") > 0 && stock.date("YXQZ").isValid() &&
           stock.date("YXQZ") < FormDM->BusinessDate;
}

RowView batchOfLine(const Dataset& batches, const RowView& line) {
    Dataset::Key key{{"SCPH", line.text("SCPH")}};
    if (line.has("CKBM"))
        key << std::pair<QString, QVariant>("CKBM", line.text("CKBM"));
    return batches.find(key);
}

void offerBatches(Dataset& batches, Asker& asker) {
    if (batches.count() <= 1 || !FormDM->DefaultIni.flag("Public", "PH_Auto", false))
        return;
    if (const RowView chosen = asker.pickBatch(batches))
        batches.setFilter([id = chosen.id()](const RowView& row) { return row.id() == id; });
}

QList<BatchShare> allocateBatches(const Dataset& batches, double quantity, const QString& preferredBatch,
                                  int quantityDecimals) {
    const RowView preferred = batches.find({{"SCPH", preferredBatch}});
    if (preferred && preferred.number("KYSL") >= quantity)
        return {{preferred, quantity}};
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
