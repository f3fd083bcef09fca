/*
 * Collects what is known of one batch of a drug in one department and writes it into the fields
 * asked for. The stock is read first and the receipts only when it has no line of the batch;
 * sales, returns and goods made from the batch are read only on request. The results meet in a map
 * by field name, from which describeBatch fills the record.
 */
#include "gsp/frames/batches.h"

#include "core/rules/context.h"
#include "documents/goods/madefrom.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"

namespace {

using Values = QHash<QString, QVariant>;

// The values are bound as department, drug and batch, so each query needs its three question marks
// in that order. Every %1 is replaced by the same text: RKD turns %1_ZB and %1_MX into RKD_ZB and
// RKD_MX.
Dataset lines(const QString& what, const QString& from, const Row& record, const QVariant& department) {
    return FormDM->MainConnection->select("select " + what.arg(from),
                                          {department, record.text("YPBM"), record.text("SCPH")}, "KC_KCDTB");
}

// Keeps the order of first appearance and drops empty and repeated texts: A, "", B, A gives A、B.
QString joined(const Dataset& rows, const QString& field) {
    QStringList texts;
    for (int i = 0; i < rows.count(); ++i)
        if (const QString text = rows.at(i).text(field); !text.isEmpty() && !texts.contains(text))
            texts << text;
    return texts.join("、");
}

// Of a batch that has left the stock the receipts still tell.
Values origin(const Row& record, const QString& department) {
    // A record without a batch number matches the lines that have none, whether null or empty. The
    // order by RKRQ matters below, where the first row stands for the arrival.
    Dataset found = lines("SCRQ, YXQZ, RKRQ, DWMC, KCSL from %1 where BMBM = ? and YPBM = ? and "
                          "coalesce(SCPH, '') = ? and coalesce(CKBM, '') <> '' order by RKRQ",
                          "KC_KCDTB", record, department);
    // The columns are named like those of the stock, so the code below treats both alike. The
    // amount is 0, as nothing of the batch lies here.
    if (found.isEmpty())
        found = lines("M.SCRQ, M.YXQZ, date(Z.RQ) as RKRQ, Z.DWMC, 0 as KCSL from %1_ZB Z join %1_MX M on "
                      "M.ID = Z.ID where Z.SH = 'T' and " +
                          movingStockOf("Z.BMBM", department).sql +
                          " and M.YPBM = ? and coalesce(M.SCPH, '') = ? order by Z.RQ",
                      "RKD", record, department);
    if (found.isEmpty())
        return {};
    const RowView first = found.at(0);
    RowView present = first; // its dates may have been corrected where it lies now
    // Going backwards ends at the earliest row that still has stock. With amounts 0, 5 and 3 the
    // arrival comes from the first row, SCRQ and YXQZ from the second. If none has stock, the
    // first row serves for both.
    for (int i = found.count() - 1; i >= 0; --i)
        if (found.at(i).number("KCSL") > 0)
            present = found.at(i);
    const QString suppliers = joined(found, "DWMC");
    // Rows of 2 and -5 sum to -3, which is shown as 0.
    const double quantity = std::max(0.0, found.sum("KCSL")); // more may have been sold than there was
    return {{"SCRQ", present.value("SCRQ")},
            {"YXQZ", present.value("YXQZ")},
            {"GJRQ", first.value("RKRQ")},
            {"GHQY", suppliers},
            {"GHDW", suppliers},
            {"GJQY", suppliers},
            {"SL", quantity}};
}

// Who bought loose pieces or kits of the batch has it, too.
QString buyersOfPieces(const Row& record, const QString& department) {
    // Without such drugs the list after "in" would have no marks, so no query is made.
    const QVariantList drugs = drugsMadeFrom(record.value("YPBM"));
    if (drugs.isEmpty())
        return {};
    const Condition made = madeFrom("M", record.value("YPBM"), record.text("SCPH")),
                    here = movingStockOf("Z.BMBM", department);
    // The values must follow the order of their conditions in the text: department, drugs, then
    // what they were made from.
    const Dataset found = FormDM->MainConnection->select(
        "select distinct Z.DWMC from XSD_ZB Z join XSD_MX M on M.ID = Z.ID where Z.SH = 'T' "
        "and " +
            here.sql + " and M.YPBM in " + marksFor(drugs.size()) + " and " + made.sql + " order by Z.DWMC",
        here.values + drugs + made.values, "KC_KCDTB");
    return joined(found, "DWMC");
}

Values whereabouts(const Row& record, const QString& department) {
    // The names of stock columns are borrowed: RKRQ holds a buyer's first day, YXQZ his last and
    // KCSL his total. Column 4 is that total, so the largest buyer comes first.
    const QString moved = "Z.DWMC, min(date(Z.RQ)) as RKRQ, max(date(Z.RQ)) as YXQZ, sum(M.SL) as KCSL from "
                          "%1_ZB Z join %1_MX M on M.ID = Z.ID where Z.SH = 'T' and " +
                          movingStockOf("Z.BMBM", department).sql +
                          " and M.YPBM = ? and coalesce(M.SCPH, '') = ? group by Z.DWMC order by 4 desc";
    const Dataset sold = lines(moved, "XSD", record, department);
    // Either part may be empty, which leaves an empty piece that the split skips. Who bought both
    // ways is named once, at his place among the direct buyers.
    QStringList buyers =
        (joined(sold, "DWMC") + "、" + buyersOfPieces(record, department)).split("、", Qt::SkipEmptyParts);
    buyers.removeDuplicates();
    // When only pieces or kits were sold, the buyers are known but no amount and no day.
    if (sold.isEmpty())
        return buyers.isEmpty() ? Values() : Values{{"GMR", buyers.join("、")}};
    QDate first = sold.at(0).date("RKRQ"), last = first;
    // The rows are sorted by amount, not by day, so all must be looked at.
    for (int i = 0; i < sold.count(); ++i) {
        first = std::min(first, sold.at(i).date("RKRQ"));
        last = std::max(last, sold.at(i).date("YXQZ"));
    }
    const double quantity = sold.sum("KCSL");
    // A return counts for the department of the sale that its LYID leads to, and for its own when
    // there is no such sale.
    const Dataset returned = // wherever the buyers brought it
        lines("sum(M.SL) as KCSL from %1_ZB Z join %1_MX M on M.ID = Z.ID left join XSD_ZB S on S.ID = "
              "M.LYID where Z.SH = 'T' and " +
                  movingStockOf("coalesce(S.BMBM, Z.BMBM)", department).sql +
                  " and M.YPBM = ? and coalesce(M.SCPH, '') = ?",
              "XTD", record, department);
    // Returns can exceed the sales, so 10 sold and 12 returned leaves 0. A single day of sale is
    // written once, a longer period as two days joined by 至.
    return {{"XSSL", quantity},
            {"WZHSL", std::max(0.0, snapped(quantity - returned.sum("KCSL")))},
            {"XSRQ", first.toString(Qt::ISODate) + (last > first ? "至" + last.toString(Qt::ISODate) : "")},
            {"GMR", buyers.join("、")}};
}

} // namespace

bool describeBatch(const Row& record, const QStringList& fields) {
    const QString department = OwningDeptCode(record.text("BMBM"));
    Values known = origin(record, department);
    // XSSL stands for the whole group: WZHSL, XSRQ and GMR are found only when it is asked for as
    // well.
    if (fields.contains("XSSL"))
        known.insert(whereabouts(record, department));
    // A field of which nothing is known keeps its value. Long texts such as lists of buyers are
    // cut to the column: a width of 50 keeps the first 50 characters.
    for (const QString& field : fields)
        if (const QVariant value = known.value(field); value.isValid()) {
            const Column column = record.column(field);
            record.set(field, column.isText() && column.width > 0
                                  ? QVariant(value.toString().left(column.width))
                                  : value);
        }
    return !known.isEmpty();
}
