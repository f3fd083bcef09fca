/*
 * Keeps the vouchers in DJQ_MX in step with the sales they pay for. A voucher is taken by writing
 * the sale's number and a used mark on it, and released by clearing both. When a return is
 * audited, the vouchers that the remaining payment can do without are released and their numbers
 * noted in the settlement; when the audit is undone, those numbers are read back and the vouchers
 * taken again.
 */
#include "sales/vouchers.h"

#include "core/data/dataset.h"
#include "sales/salepayment.h"

namespace {

// Of these sales, or else any: the return that joined it to them may have been taken back first.
QString saleWith(Database& database, const QStringList& sales, const QString& voucher) {
    // PH holds numbers joined by commas. With commas around both sides, 12 is found in \"12,34\"
    // but 2 is not.
    const QString withVoucher = "LX = 4 and ',' || PH || ',' like ?", wanted = "%," + voucher + ",%";
    for (const QString& sale : sales)
        if (database.value("select 1 from XSD_JS where ID = ? and " + withVoucher, {sale, wanted}).isValid())
            return sale;
    // Where several posted sales carry the voucher, the highest ID is taken; where none does, the
    // answer is empty.
    const QString posted = "ID in (select ID from XSD_ZB where SH = 'T')";
    return database.value("select max(ID) from XSD_JS where " + posted + " and " + withVoucher, {wanted})
        .toString();
}

// What sales are still paid with vouchers, after earlier returns.
double paidByVoucher(Database& database, const QStringList& sales) {
    const QVariantList numbers(sales.begin(), sales.end());
    const QString marks = marksFor(sales.size());
    const double paid =
        database.value("select sum(JSJE) from XSD_JS where LX = 4 and ID in " + marks, numbers).toDouble();
    // Earlier returns are found through GG_DJLY, which links a return to its sales, and count if
    // they are posted. Of 100 paid by voucher with 30 given back, 70 remains.
    const double back = database
                            .value("select sum(J.JSJE) from XTD_JS J join XTD_ZB Z on Z.ID = J.ID where "
                                   "Z.SH = 'T' and J.LX = 4 and J.ID in (select DJID from GG_DJLY where "
                                   "DJLX = 'XTD' and LYLX = 'XSD' and LYID in " +
                                       marks + ")",
                                   numbers)
                            .toDouble();
    return std::max(0.0, paid - back);
}

} // namespace

void takeVoucher(Database& database, const QString& sale, const QString& voucher) {
    // The condition on ZT sits in the update itself, so testing and taking are one step. No
    // changed row has two possible reasons, a used voucher or an unknown number, and the query
    // below tells them apart: just the used one is refused.
    const int used = database.execute(
        "update DJQ_MX set ID = ?, ZT = 1 where HM = ? and coalesce(ZT, 0) <> 1", {sale, voucher});
    if (used == 0 && database.value("select 1 from DJQ_MX where HM = ?", {voucher}).isValid())
        throw Failure("代金券编号(" + voucher + ")已使用！");
}

QStringList releaseVouchers(Database& database, const QStringList& sales, double paid) {
    const Dataset vouchers =
        database.select("select M.HM, B.MZ from DJQ_MX M join DJQ_ZB B on B.PH = M.PH where M.ID in " +
                            marksFor(sales.size()) + " order by M.HM",
                        QVariantList(sales.begin(), sales.end()));
    QStringList released;
    // What the vouchers still held are worth; it must not fall below paid. With vouchers of 50, 20
    // and 10 and 35 to stay covered, 50 is kept, since 30 would be too little. Then 20 and 10 go,
    // and 50 is left. A voucher is released whole or not at all, so more than paid may stay
    // covered.
    double worth = vouchers.sum("MZ");
    for (int i = 0; i < vouchers.count(); ++i) {
        const RowView voucher = vouchers.at(i);
        if (snapped(worth - voucher.number("MZ") - paid) < 0)
            continue;
        worth -= voucher.number("MZ");
        released << voucher.text("HM");
        database.execute("update DJQ_MX set ID = '', ZT = 0 where HM = ?", {voucher.value("HM")});
    }
    return released;
}

void returnVouchers(const Booking& booking, const QStringList& sales, Dataset& settlement) {
    const Row line = settlement.find({{"LX", int(PaidBy::Voucher)}});
    if (!line || sales.isEmpty())
        return;
    Database& database = booking.database();
    QStringList released;
    if (booking.isAudit()) {
        // If 100 is still paid by voucher and 40 comes back, vouchers must go on covering 60.
        if (const double back = line.number("JSJE"); back > 0)
            released = releaseVouchers(database, sales, std::max(0.0, paidByVoucher(database, sales) - back));
    } else {
        // A voucher that has served elsewhere in the meantime makes takeVoucher throw, which
        // breaks off the undoing.
        for (const QString& voucher : line.text("PH").split(',', Qt::SkipEmptyParts))
            takeVoucher(database, saleWith(database, sales, voucher), voucher);
    }
    // After undoing, the list is empty and this clears the numbers, so a later audit starts
    // afresh.
    line.set("PH", released.join(','));
}
