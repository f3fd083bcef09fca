/*
 * Gathers documents from several queries into one dataset and puts them in order. A report makes
 * the dataset with emptyMoneyRows(), calls addDocuments() once per kind with a rank and a title,
 * and then sortByDate(), which relies on the SORT and the bare date that addDocuments() wrote.
 * Separately, broughtOnCards() works out the part of members' card balances that no document
 * explains.
 */
#include "reports/money/documentrows.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"

QList<GridColumn> documentColumns(const QList<GridColumn>& more) {
    return QList<GridColumn>{{.field = "RQ", .caption = "单据日期"},
                             {.field = "LX", .caption = "单据类型", .width = 125},
                             {.field = "ID", .caption = "单据编号", .width = 140}} +
           more;
}

Dataset emptyMoneyRows(const QList<GridColumn>& columns) {
    Dataset rows;
    // RQ becomes a date whatever its column says; a column with decimals becomes a number and the
    // rest text. SORT is added without a grid column.
    for (const GridColumn& is : columns)
        rows.addColumn({.name = is.field,
                        .type = is.field == "RQ"   ? FieldType::Date
                                : is.decimals >= 0 ? FieldType::Decimal
                                                   : FieldType::Text,
                        .caption = is.caption});
    rows.addColumn({.name = "SORT", .type = FieldType::Int});
    return rows;
}

void addDocuments(Dataset& rows, int rank, const QString& title, const QString& select,
                  const Condition& where, const QString& behind) {
    // The word "where" is put in here, so the select must end before it and the condition must not
    // be empty. Grouping and the like belong in behind.
    const Dataset found =
        FormDM->MainConnection->selectMany(select + " where " + where.sql + behind, where.values);
    QStringList hidden; // some may see the suppliers alone, some the members
    for (const Column& column : found.columns())
        if (column.see != "SEE_CB" && !maySee(column))
            hidden << column.name;
    for (int i = 0; i < found.count(); ++i) {
        const Row row = rows.append();
        row.copyFrom(found.at(i));
        // Blanked after the copying, which would otherwise bring the hidden values back.
        for (const QString& field : std::as_const(hidden))
            row.set(field, {});
        // Written again as a bare date: with a time left in it, documents of one day would differ
        // in RQ and their rank would never decide.
        row.set("RQ", found.at(i).date("RQ"));
        row.set("SORT", rank);
        row.set("LX", title.isEmpty() ? found.at(i).text("DJLX") : title);
    }
}

// Sorts by the least important field first and relies on each sort keeping the order of equal
// rows. The result goes by date, then rank, then number.
void sortByDate(Dataset& rows) {
    for (const char* field : {"ID", "SORT", "RQ"})
        rows.sort(field);
}

// Takes the cards' balances and removes what is on record: open opening items, top-ups and refunds
// to the card go off, payments by card come back. With 100 on the card, 20 of opening items, 150
// topped up, 90 spent and 10 refunded, it is 100 - 20 - 150 + 90 - 10 = 10.
double broughtOnCards(const QString& member) {
    const QString members = " in (select BM from BM_WLDW where DWLX = 3";
    // Each of the five sums holds one placeholder when a member is given, hence the five equal
    // values below. Another sum needs another value. An empty sum counts as 0, or a single null
    // would void the whole result.
    const auto sum = [&](const QString& amount, const QString& from, const QString& partner) {
        return "coalesce((select sum(" + amount + ") from " + from + " and " + partner + members +
               (member.isEmpty() ? ")), 0)" : " and BM = ?)), 0)");
    };
    const QString paid = "%1_JS J join %1_ZB Z on Z.ID = J.ID where J.LX = 2 and Z.SH = 'T'";
    return FormDM->MainConnection
        ->value("select " + sum("CARD_YE", "BM_WLDW where CARD_YE <> 0", "BM") + " - " +
                    sum("M.WJS",
                        "QCWLD_MX M join QCWLD_ZB Z on Z.ID = M.ID where Z.SH = 'T' and M.KXLX = '会员充值'",
                        "M.DWBM") +
                    " - " + sum("HJ", "CZD_ZB where SH = 'T'", "DWBM") + " + " +
                    sum("J.JSJE", paid.arg("XSD"), "Z.DWBM") + " - " +
                    sum("J.JSJE", paid.arg("XTD"), "Z.DWBM"),
                QVariantList(member.isEmpty() ? 0 : 5, member))
        .toDouble();
}
