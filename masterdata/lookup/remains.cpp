/*
 * Looks up what still hangs on a record and puts it into a short phrase for the user. whatIsLeft
 * picks the test by the table's name and hands it the code; the tests read the database afresh and
 * give an empty string when they find nothing. A table it doesn't know gets the same empty answer.
 */
#include "masterdata/lookup/remains.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"

namespace {

QVariant value(const QString& sql, const QString& code) {
    return FormDM->MainConnection->value(sql, {code});
}

QString stockOf(const QString& drug) {
    const double stock = value("select sum(KCSL) from KC_KCDTB where YPBM = ?", drug).toDouble();
    const QString unit = value("select JLDW from BM_YP where BM = ?", drug).toString();
    // The test for zero is made on the snapped sum, while the text shows the sum itself. A
    // negative stock counts as something left too.
    return snapped(stock) == 0 ? QString() : "库存" + ShortestNumber(stock) + unit;
}

QString batchesIn(const QString& column, const QString& place) {
    // The column becomes part of the SQL text and so must be a name fixed in this file, as CKBM
    // and BMBM are; only the place is bound as a value. Batches below zero are counted like those
    // above.
    const int batches =
        value("select count(*) from KC_KCDTB where " + column + " = ? and KCSL <> 0", place).toInt();
    return batches == 0 ? QString() : QString("%1个批次的库存").arg(batches);
}

// Empty answers are dropped first, or the separator would stand alone: {"", "3名在用的员工"} gives
// "3名在用的员工" without a "、" before it.
QString joined(QStringList left) {
    left.removeAll("");
    return left.join("、");
}

QString staffOf(const QString& department) {
    const int staff =
        value("select count(*) from BM_YG where BMBM = ? and QY_FLAG = 'T'", department).toInt();
    return staff == 0 ? QString() : QString("%1名在用的员工").arg(staff);
}

QString balancesOf(const QString& partner) {
    Dataset found;
    found.open(*FormDM->MainConnection, "BM_WLDW", "BM = ?", {partner});
    QStringList left;
    // The names serve both as columns to read and as keys to the captions shown. A code without a
    // partner passes through this loop without a word, but is still compared with the two defaults
    // below.
    for (const char* balance : {"YINSYE", "YINFYE", "YUSYE", "YUFYE", "CARD_YE", "SYJF"})
        if (!found.isEmpty() && found.at(0).number(balance) != 0)
            left << QString(found.column(balance).caption).remove('|') +
                        ShortestNumber(found.at(0).number(balance));
    if (partner == FormDM->DefaultCustomerCode)
        left << "[默认客户]的设置";
    if (partner == FormDM->DefaultSupplierCode)
        left << "[默认供货商]的设置";
    return left.join("、");
}

// What his last shift left in the drawer.
QString changeOf(const QString& employee) {
    const double change = value("select CSJE from BM_YG where BM = ?", employee).toDouble();
    return change == 0 ? QString() : "初始现金" + ShortestNumber(change) + "元";
}

} // namespace

QString whatIsLeft(const QString& table, const QString& code) {
    if (table == "BM_YP")
        return stockOf(code);
    if (table == "BM_CK")
        return batchesIn("CKBM", code);
    if (table == "BM_BM")
        return joined({batchesIn("BMBM", code), staffOf(code)});
    if (table == "BM_YG")
        return changeOf(code);
    return table == "BM_WLDW" ? balancesOf(code) : QString();
}
