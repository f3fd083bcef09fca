#include "members/prices/pricelist.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/rules/texts.h"
#include "documents/document.h"
#include "masterdata/lookup/lists.h"
#include "members/selectedrows.h"

namespace {

struct DepartmentPrices {
    DepartmentPrices(Database& database, const QString& department) {
        rows.open(database, "YP_Price", "BMBM = ?", {department});
        for (int i = 0; i < rows.count(); ++i)
            byDrug.insert(rows.at(i).text("YPBM").toUpper(), rows.at(i));
    }
    Row of(const RowView& drug) const { return byDrug.value(drug.text("BM").toUpper()); }

    Dataset rows;
    QHash<QString, Row> byDrug;
};

void saveForDepartment(Transaction& transaction, const Dataset& shown, const QString& department) {
    DepartmentPrices stored(transaction.database(), department);
    const QString name = LookupName("BM_BM", department);
    QSet<int> shownIds;
    for (int i = 0; i < shown.count(); ++i)
        shownIds << shown.at(i).id();
    Dataset all = shown;
    all.setFilter({});
    for (int i = 0; i < all.count(); ++i) {
        const RowView drug = all.at(i);
        if (!drug.isChanged() && !shownIds.contains(drug.id()))
            continue;
        Row row = stored.of(drug);
        if (!row) {
            row = stored.rows.append();
            row.set("BMBM", department);
            row.set("BMMC", name);
            row.set("YPBM", drug.value("BM"));
        }
        // What wasn't changed here may have been changed elsewhere since the list was read.
        for (const auto& [price, caption] : captionedPrices)
            if (row.isNew() || drug.value(price) != drug.stored(price))
                row.set(price, drug.value(price));
    }
    stored.rows.apply(transaction);
}

} // namespace

Dataset listedDrugs(Condition where, const QString& department) {
    where += {hasOtherRight("SEE_ALL_YP") ? "QY_FLAG = 'T'" : "QY_FLAG = 'T' and BJ <> '*'"};
    Database& database = *FormDM->MainConnection;
    Dataset drugs = asRowsOf("BM_YP", database.select("select BM, TM, MC, GG, JXMC, CDMC, SCCJ, PZWH, JLDW, "
                                                      "JJ, PFJ, LSJ, HYJ, P1, P2, P3, P4, P5, GZJ, ZP_FLAG, "
                                                      "DZ_FLAG, JF_FLAG, JP, TYMC, HWBH from BM_YP where " +
                                                          where.sql + " order by LB, BM",
                                                      where.values, "BM_YP"));
    if (department.isEmpty())
        return drugs;
    const DepartmentPrices own(database, department);
    for (int i = 0; i < drugs.count(); ++i)
        if (const RowView row = own.of(drugs.at(i)))
            for (const auto& [price, caption] : captionedPrices)
                drugs.at(i).set(price, row.value(price));
    drugs.acceptChanges();
    return drugs;
}

void adjustPrices(Dataset& drugs, const QString& base, const QHash<QString, QString>& percentages) {
    Dataset adjusted = drugs;
    for (const auto& [price, caption] : captionedPrices) {
        const QString typed = percentages.value(price).trimmed();
        if (typed.isEmpty())
            continue;
        if (!IsNumber(typed))
            throw Failure("[调价幅度]在转换成数值时出错。");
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

void savePrices(Dataset& drugs, const QString& department) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        department.isEmpty() ? drugs.apply(transaction) : saveForDepartment(transaction, drugs, department);
    });
    drugs.acceptChanges();
}
