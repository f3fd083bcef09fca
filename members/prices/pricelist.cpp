/*
 * Reads the list of drugs with their prices, raises or lowers prices by percentages, and writes
 * the changes back. It all rests on the difference between a row's present and its stored values:
 * listedDrugs() accepts a department's prices as the stored state, so what differs later was
 * changed afterwards. savePrices() writes the differences into the drugs' records or, for a
 * department, as a list of price changes, and accepts them once the transaction has succeeded.
 */
#include "members/prices/pricelist.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/booking.h"
#include "documents/document.h"
#include "documents/goods/sellingprices.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/codes.h"
#include "members/selectedrows.h"

namespace {

void saveForDepartment(Transaction& transaction, Dataset drugs, const QString& department) {
    // Rows hidden by the search may have been changed too and must be saved with the others.
    drugs.setFilter({});
    QList<PriceChange> changes;
    for (int i = 0; i < drugs.count(); ++i)
        for (const auto& [price, caption] : captionedPrices) {
            const RowView drug = drugs.at(i);
            // Compared as numbers, so a price of 12.5 typed again as 12.50 is no change. The index
            // i counts rows without the filter.
            if (const double before = drug.stored(price).toDouble(); drug.number(price) != before)
                changes << PriceChange{i, drug.text("BM"), price, before, drug.number(price)};
        }
    try {
        changeSellingPrices(transaction, department, changes);
    } catch (const LineRefusal& refusal) { // typed again, it would be refused again
        // Only the advice within the text is exchanged; a refusal without that phrase keeps its
        // wording. The exception leaves the transaction, and savePrices() then does not accept the
        // changes, so the typed prices stay pending.
        throw Failure(QString(refusal.text())
                          .replace("请重新录入该行", "请先改回原来的价格，保存其它的修改后再[汇总]"));
    }
}

void saveForAll(Transaction& transaction, Dataset& drugs) {
    // Kept beside drugs in order to find the changed bar codes after the writing. The check comes
    // second so that it meets the new codes of the other rows: two drugs given the same new code
    // in one go are noticed. A refusal leaves the transaction by an exception, and the writing is
    // undone with it.
    Dataset changed = drugs;
    changed.setFilter({});
    drugs.apply(transaction);
    for (int i = 0; i < changed.count(); ++i) // now against each other, too
        if (const RowView drug = changed.at(i); drug.value("TM") != drug.stored("TM"))
            refuse(barCodeRefusal(drug.text("TM"), drug.text("BM"), drug.text("MC")));
}

} // namespace

Dataset listedDrugs(Condition where, const QString& department) {
    where += {hasOtherRight("SEE_ALL_YP") ? "QY_FLAG = 'T'" : "QY_FLAG = 'T' and BJ <> '*'"};
    Database& database = *FormDM->MainConnection;
    Dataset drugs =
        asRowsOf("BM_YP", database.select("select BM, TM, MC, GG, JXMC, CDMC, SCCJ, PZWH, JLDW, "
                                          "JJ, PFJ, LSJ, HYJ, P1, P2, P3, P4, P5, GZJ, RT, ZP_FLAG, "
                                          "DZ_FLAG, JF_FLAG, JP, TYMC, HWBH from BM_YP where " +
                                              where.sql + " order by LB, BM",
                                          where.values, "BM_YP"));
    if (department.isEmpty())
        return drugs;
    Dataset own;
    own.open(database, "YP_Price", "BMBM = ?", {department});
    // The department's prices are read once and looked up by drug, instead of one query for each
    // drug. A drug without a row there gets an empty row, which tests as false, and keeps the
    // prices of its record.
    const QHash<QString, Row> ownOf = rowsByKey(own, "YPBM");
    for (int i = 0; i < drugs.count(); ++i)
        if (const RowView row = ownOf.value(keyText({drugs.at(i).text("BM")})))
            for (const auto& [price, caption] : captionedPrices)
                drugs.at(i).set(price, priceInForce(row, drugs.at(i), price));
    // Without this the prices just laid over the records would count as unsaved changes.
    drugs.acceptChanges();
    return drugs;
}

void adjustPrices(Dataset& drugs, const QString& base, const QHash<QString, QString>& percentages) {
    Dataset adjusted = drugs;
    // The prices are worked out one after another in the same rows, so the order matters when the
    // base is one of them. With base LSJ at 100, LSJ +10 and HYJ -5, PFJ still counts from 100,
    // LSJ becomes 110, and HYJ is 95 percent of 110, which is 104.5 before rounding.
    for (const auto& [price, caption] : captionedPrices) {
        const QString typed = percentages.value(price).trimmed();
        if (typed.isEmpty())
            continue;
        if (!IsNumber(typed))
            throw Failure("[调价幅度]在转换成数值时出错。");
        // 5 gives 1.05 and -20 gives 0.8. -100 gives 0 and still passes; only what lies below it
        // is refused.
        const double factor = 1 + typed.toDouble() / 100;
        if (factor < 0)
            throw Failure(QString("[%1]不能小于零！").arg(caption));
        for (int i = 0; i < adjusted.count(); ++i) {
            const double value = RoundDecimals(FormDM->PriceDecimals, adjusted.at(i).number(base) * factor);
            refuse(rangeRefusal(caption, value));
            adjusted.at(i).set(price, value);
        }
    }
    drugs = adjusted;
}

QStringList drugsWithLostPrice(Dataset drugs) {
    drugs.setFilter({});
    QStringList names;
    // Both sides are needed: a drug whose price was 0 before is not named, only one that had a
    // price and has none now.
    for (int i = 0; i < drugs.count(); ++i)
        if (const RowView drug = drugs.at(i); drug.number("LSJ") == 0 && drug.stored("LSJ").toDouble() != 0)
            names << drug.text("MC");
    return names;
}

void savePrices(Dataset& drugs, const QString& department) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        department.isEmpty() ? saveForAll(transaction, drugs)
                             : saveForDepartment(transaction, drugs, department);
    });
    // Reached only when the transaction has succeeded. After a failure the rows still count as
    // changed and can be saved again.
    drugs.acceptChanges();
}
