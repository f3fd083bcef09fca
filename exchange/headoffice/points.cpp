/*
 * Checks members who have redeemed points against their balance at the head office after booking.
 * Returns that are still to come are counted in before a negative balance is refused. The last
 * redeeming sale of each member is remembered to name it in the refusal.
 */
#include "exchange/headoffice/points.h"

// What the member gets back by returns that the head office hasn't got yet.
static double pointsToCome(ExchangeSide& store, ExchangeSide& headOffice, const QString& member) {
    if (!store.has("XTD_ZB"))
        return 0;
    Dataset returns = store.rows("XTD_ZB", {"SH = 'T' and DWBM = ? and DXJF > 0", {member}});
    double points = 0;
    for (const Row& back : allRows(returns))
        if (headOffice.rowsOf("XTD_ZB", {back.value("ID")}, {"ID"}).isEmpty())
            points += std::max(0.0, back.number("DXJF") - back.number("BCJF"));
    return points;
}

void requireRedeemedPoints(ExchangeSide& store, ExchangeSide& headOffice, const QList<Row>& sales) {
    QMap<QString, QString> lastSales; // of each member who has redeemed
    for (const Row& sale : sales)
        if (sale.number("DXJF") > 0)
            lastSales[sale.text("DWBM")] = sale.text("ID");
    const QStringList codes = lastSales.keys();
    Dataset members =
        headOffice.rowsOf("BM_WLDW", {codes.begin(), codes.end()}, {"BM", "MC", "DWLX", "SYJF"});
    for (const Row& member : allRows(members)) {
        const QString code = member.text("BM");
        const double left = member.number("SYJF");
        // With -30 left and a coming return that gives back 50 redeemed points less 20 earned, the
        // sum is 0 and the sales pass; at -31 they are refused.
        if (member.integer("DWLX") == 3 && left < 0 &&
            snapped(left + pointsToCome(store, headOffice, code)) < 0)
            throw Failure(QString("单据[%1]：%2(%3)没有足够的[剩余积分]兑现！")
                              .arg(lastSales.value(code), member.text("MC"), code));
    }
}
