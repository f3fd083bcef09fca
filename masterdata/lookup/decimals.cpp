/*
 * Looks for a price or quantity of an enabled drug that has more decimals than a given number, and
 * describes the first one found. Both public functions choose tables and fields and leave the
 * search to finerValue, whose empty text means that nothing was found and the next table is to be
 * tried.
 */
#include "masterdata/lookup/decimals.h"

#include "core/data/catalogue.h"
#include "core/data/database.h"
#include "core/rules/rounding.h"

static QString finerValue(Database& database, const QString& table, const QString& drugField,
                          const QStringList& fields, int decimals) {
    QStringList finer;
    // A value is finer when rounding changes it: 0.035 differs from its rounding to two decimals,
    // 0.03 doesn't. Null fails the comparison and is passed over.
    for (const QString& field : fields)
        finer << QString("T.%1 <> round(T.%1, %2)").arg(field).arg(decimals);
    const Dataset found = database.select(
        QString("select Y.MC, T.%1 from BM_YP Y join %2 T on T.%3 = Y.BM where Y.QY_FLAG = 'T' and (%4) "
                "order by Y.BM limit 1")
            .arg(fields.join(", T."), table, drugField, finer.join(" or ")),
        {}, table);
    if (found.isEmpty())
        return {};
    // The query tells only that one of the fields is finer, so the test is repeated here to find
    // which one to name.
    const auto isFiner = [&](const QString& field) {
        const double value = found.at(0).number(field);
        return snapped(value - RoundDecimals(decimals, value)) != 0;
    };
    const QString field = *std::ranges::find_if(fields, isFiner);
    return QString("[%1]的[%2]是%3")
        .arg(found.at(0).text("MC"), Catalogue::instance().column(table, field)->caption,
             ShortestNumber(found.at(0).number(field)));
}

QString finerPrice(Database& database, int decimals) {
    // The decimal columns of YP_Price serve for BM_YP as well, so each of them must exist there
    // under the same name.
    QStringList prices;
    for (const Column& column : Catalogue::instance().table("YP_Price")->columns)
        if (column.type == FieldType::Decimal)
            prices << column.name;
    const QString usual = finerValue(database, "BM_YP", "BM", prices, decimals);
    return usual.isEmpty() ? finerValue(database, "YP_Price", "YPBM", prices, decimals) : usual;
}

QString finerQuantity(Database& database, int decimals) {
    QString finer;
    // What others are made of or come with is multiplied, and rounded only then.
    for (const auto& [table, quantity] :
         {std::pair("KC_KCDTB", "KCSL"), {"YP_ASS", "ASS_NUM"}, {"YP_SPLIT", "SPLIT_NUM"}, {"YP_KB", "KBSL"}})
        if (finer.isEmpty())
            finer = finerValue(database, table, "YPBM", {quantity}, decimals);
    return finer;
}
