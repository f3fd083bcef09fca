/*
 * Keeps the list of drugs one user wants labels for, stored under his user code in the table he
 * works with. Typed drugs, stock and receipts all go through one query, drugs(), which joins the
 * drug's record with the department's prices. Changes to the rows stay in memory until save(),
 * while bar codes go into the drug's record at once. After a change of department the caller has
 * to call renew() for the listed prices to follow.
 */
#include "members/labels/labelqueue.h"

#include "core/rules/context.h"
#include "documents/document.h"
#include "documents/rowsbykey.h"
#include "masterdata/lookup/codes.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "members/selectedrows.h"

namespace {

constexpr int mostLabels = 100000;

// Loose herbs: the stock counts grams, and the jar has one label.
bool isWeighed(const RowView& drug) {
    static const QStringList weights = {"克", "千克", "公斤", "斤", "两", "钱", "g", "kg"};
    return weights.contains(drug.text("JLDW").trimmed(), Qt::CaseInsensitive);
}

// "" or the refusal.
QString writeBarCode(Database& database, const RowView& row, const QString& barCode) {
    // The refusal is returned, not thrown, because the callers differ: setBarCode() passes it to
    // refuse(), generateBarCodes() collects it and goes on with the next drug.
    const QString drug = row.text("YPBM"), refusal = barCodeRefusal(barCode, drug, row.text("YPMC"));
    if (refusal.isEmpty())
        database.execute("update BM_YP set TM = ? where BM = ?", {barCode, drug});
    return refusal;
}

} // namespace

// "12345" is filled up to "201234500000". Digits at odd indexes count three times: 2+0+1+6+3+12+5
// = 29, so the check digit is 1 and the result "2012345000001". The outer remainder turns a 10
// into 0 when the sum is a multiple of ten. Longer codes are cut to ten characters.
QString inStoreBarCode(const QString& drug) {
    const QString body = "20" + drug.leftJustified(10, '0', true);
    int sum = 0;
    for (int i = 0; i < body.size(); ++i) {
        if (body[i] < '0' || body[i] > '9')
            return drug;
        sum += body[i].digitValue() * (i % 2 ? 3 : 1);
    }
    return body + QString::number((10 - sum % 10) % 10);
}

// A section has the prices, the stock and the shelves of its shop.
LabelQueue::LabelQueue(const QString& table) : department(OwningDeptCode(FormDM->UserDeptCode)) {
    rows.open(*FormDM->MainConnection, table, "ID = ?", {FormDM->UserCode}, "XH");
    renew();
    rows.acceptChanges(); // nobody entered them
}

// Reads the listed drugs anew, in groups, and overwrites each row but for its quantity. A row
// whose drug isn't found, like the empty line, keeps what it has.
void LabelQueue::renew() {
    QStringList codes;
    for (int i = 0; i < rows.count(); ++i)
        codes << rows.at(i).text("YPBM");
    codes.removeDuplicates();
    // A condition that is never true gives an empty dataset with the right columns, to which the
    // groups are added.
    Dataset now = drugs("1", {}, {"1 = 0"});
    for (const QStringList& group : inGroups(codes))
        now.addStored(
            drugs("1", {}, {"Y.BM in " + marksFor(group.size()), QVariantList(group.begin(), group.end())}));
    const QHash<QString, Row> known = rowsByKey(now, "YPBM");
    Dataset renewed = rows; // nobody watches it change
    for (int i = 0; i < renewed.count(); ++i) {
        const Row row = renewed.at(i);
        if (const Row drug = known.value(keyText({row.text("YPBM")}))) {
            // The quantity has to move into the fresh row first, or copyFrom() would replace it
            // with the query's 1.
            drug.set("SL", row.value("SL"));
            row.copyFrom(drug);
        }
    }
    rows = renewed;
}

// `count` is an SQL expression for the quantity, and `joined` supplies or narrows the drugs. The
// bound values must follow the question marks in the text: those of `joined`, the department for
// the prices, then those of `where`.
Dataset LabelQueue::drugs(const QString& count, const Condition& joined, const Condition& where,
                          const QString& order) const {
    QString columns =
        "Y.BM as YPBM, Y.TM as YPTM, Y.MC as YPMC, Y.GG as YPGG, Y.JXMC, Y.SCCJ, Y.JLDW, " + count + " as SL";
    // The department's price wins unless it is 0 or missing; then the drug's own price is used.
    for (const char* price : {"PFJ", "LSJ", "HYJ"})
        columns += QString(", coalesce(nullif(P.%1, 0), Y.%1) as %1").arg(price);
    return FormDM->MainConnection->select("select " + columns + " from BM_YP Y " + joined.sql +
                                              " left join YP_Price P on P.YPBM = Y.BM and P.BMBM = ? where " +
                                              where.sql + " order by " + order,
                                          joined.values + QVariantList{department} + where.values, "RKD_MX");
}

void LabelQueue::describe(const Row& row, const QString& drug) const {
    const Dataset found = drugs("1", {}, {"Y.BM = ?", {drug}});
    if (found.isEmpty())
        throw Failure("无符合条件的药品！");
    row.copyFrom(found.at(0));
    // For bar codes the stock is proposed as the quantity, cut to a whole number and at least 1:
    // 12.7 gives 12, no stock gives 1. Weighed drugs and price tags keep the 1 from the query.
    if (hasBarCodes() && !isWeighed(row))
        row.set("SL",
                std::max(1, int(FormDM->MainConnection
                                    ->value("select sum(KYSL) from KC_KCDTB where BMBM = ? and YPBM = ?",
                                            {department, drug})
                                    .toDouble())));
}

void LabelQueue::add(const Dataset& found) {
    Dataset longer = rows; // nobody watches it grow
    for (int i = 0; i < found.count(); ++i) {
        const Row row = longer.append();
        row.copyFrom(found.at(i));
        // Unlike in describe(), a stock of zero or less gives 0 here: the drug is listed, but
        // copies() makes no label of it.
        row.set("SL", isWeighed(found.at(i)) ? 1 : std::max(0, found.at(i).integer("SL")));
        row.set("XH", longer.count());
    }
    rows = longer;
}

// For bar codes the inner join leaves out drugs without a stock record in the department, limited
// or not, and the summed stock becomes the quantity. For price tags the drug must have QY_FLAG 'T'
// and gets one tag; stock matters only when limited.
void LabelQueue::addFromStock(const QString& category, bool limited) {
    Condition where{"Y.LB like ? escape '!'", {beginningWith(category)}};
    if (hasBarCodes()) {
        if (limited)
            where += {"(Y.TM = '' or Y.TM like '20%')"};
        return add(drugs("K.SL",
                         {"join (select YPBM, sum(KYSL) as SL from KC_KCDTB where BMBM = ? group by YPBM) K "
                          "on K.YPBM = Y.BM",
                          {department}},
                         where));
    }
    where += {"Y.QY_FLAG = 'T'"};
    if (limited)
        where += {"Y.BM in (select YPBM from KC_KCDTB where BMBM = ? and KYSL > 0)", {department}};
    add(drugs("1", {}, where));
}

void LabelQueue::addFromReceipt(const QString& number) {
    // Reads the marks from the database, so storeMarks() has to come first.
    add(drugs("M.SL", {"join RKD_MX M on M.YPBM = Y.BM"}, {"M.ID = ? and M.FLAG = 'T'", {number}}, "M.XH"));
}

void LabelQueue::setBarCode(const Row& row, const QString& barCode) {
    FormDM->MainConnection->write(
        [&](Transaction& transaction) { refuse(writeBarCode(transaction.database(), row, barCode)); });
    // Reached only when the write went through, so a refused code leaves the row as it was.
    row.set("YPTM", barCode);
}

QStringList LabelQueue::generateBarCodes(bool replacesOthers) {
    QStringList refusals;
    Dataset coded;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        // Both results start afresh inside the write, so running the body again wouldn't double
        // them. The rows themselves are replaced only after it has succeeded.
        refusals.clear();
        coded = rows;
        for (int i = 0; i < coded.count(); ++i) {
            const Row row = coded.at(i);
            if (row.isEmpty("YPBM") || !(replacesOthers || row.isEmpty("YPTM")))
                continue;
            const QString barCode = inStoreBarCode(row.text("YPBM"));
            if (const QString refusal = writeBarCode(transaction.database(), row, barCode); refusal.isEmpty())
                row.set("YPTM", barCode);
            else
                refusals << refusal;
        }
    });
    rows = coded;
    return refusals;
}

void LabelQueue::save() {
    Dataset stored = Dataset::ofTable(rows.table());
    for (int i = 0; i < rows.count(); ++i)
        if (!rows.at(i).isEmpty("YPBM")) {
            const Row row = stored.append();
            row.copyFrom(rows.at(i));
            row.set("ID", FormDM->UserCode);
            // Numbers the lines afresh, which closes the gaps left by deleted ones.
            row.set("XH", stored.count());
        }
    // Deleting and inserting share one transaction, because the new list replaces the stored one
    // as a whole.
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.database().execute("delete from " + rows.table() + " where ID = ?", {FormDM->UserCode});
        stored.apply(transaction);
    });
    // Must be read before the rows are replaced, since the current row belongs to the old dataset.
    const int place = rows.positionOf(rows.current());
    rows = stored;
    rows.setCurrentAt(place);
}

void LabelQueue::clear() {
    FormDM->MainConnection->execute("delete from " + rows.table() + " where ID = ?", {FormDM->UserCode});
    rows.close();
}

Dataset LabelQueue::copies() const {
    Dataset labels = Dataset::ofTable(rows.table());
    for (int i = 0; i < rows.count(); ++i) {
        // Tested before copying, so a huge quantity is refused before its rows are made. After
        // 99,990 labels a row of 10 still passes and one of 11 doesn't.
        if (labels.count() + rows.at(i).number("SL") > mostLabels)
            throw Failure(QString("一次最多打印%1张！").arg(mostLabels));
        for (int copy = 0; copy < rows.at(i).integer("SL"); ++copy)
            labels.append().copyFrom(rows.at(i));
    }
    return labels;
}

QString LabelQueue::shelfOf(const QString& drug) const {
    Database& database = *FormDM->MainConnection;
    // The department's own shelf comes first, the one with the lowest CKBM if there are several;
    // the shelf in the drug's record is the fallback.
    const QString own =
        database
            .value("select HWBH from YP_HWBH where BMBM = ? and YPBM = ? and HWBH <> '' order by CKBM",
                   {department, drug})
            .toString();
    return own.isEmpty() ? database.value("select HWBH from BM_YP where BM = ?", {drug}).toString() : own;
}

// The bar code comes from the drug's present record, the other texts from the receipt. Lines whose
// drug is no longer in BM_YP drop out through the join.
Dataset receiptLines(const QString& number) {
    return asRowsOf("RKD_MX", FormDM->MainConnection->select(
                                  "select M.ID, M.XH, M.FLAG, M.YPBM, Y.TM, M.YPMC, M.YPGG, M.JXMC, M.SCCJ, "
                                  "M.SCPH, M.YXQZ, M.JLDW, M.SL "
                                  "from RKD_MX M join BM_YP Y on Y.BM = M.YPBM where M.ID = ? order by M.XH",
                                  {number}, "RKD_MX"));
}

void storeMarks(Dataset& lines) {
    FormDM->MainConnection->write([&](Transaction& transaction) { lines.apply(transaction); });
}
