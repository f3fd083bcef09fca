/*
 * Works out what is left of each payment of a sale once posted returns have been paid back.
 * stillPaid widens the sales to those linked by common returns, loads their payments with later
 * receipts added as cash, then replays the returns in order of date, each reducing the payments in
 * memory. Nothing is written to the database. Payments are addressed by their position in the
 * dataset, so no row may be removed before the last return has been taken off.
 */
#include "sales/paidsales.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "documents/lockedrows.h"
#include "documents/openquantities.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"

// Follows the links from sale to return to sale until nothing new turns up: if one return took
// goods from A and B and another from B and C, asking for A gives A, B and C. The plain union
// drops numbers already found, which also ends the recursion.
QStringList withReturnedTogether(const QStringList& sales) {
    if (sales.isEmpty())
        return {};
    const Dataset found = FormDM->MainConnection->select(
        "with recursive T (ID) as (select ID from XSD_ZB where ID in " + marksFor(sales.size()) +
            " union select B.LYID from T "
            "join GG_DJLY A on A.DJLX = 'XTD' and A.LYLX = 'XSD' and A.LYID = T.ID "
            "join XTD_ZB Z on Z.ID = A.DJID and Z.SH = 'T' "
            "join GG_DJLY B on B.DJLX = 'XTD' and B.LYLX = 'XSD' and B.DJID = A.DJID) "
            "select ID from T order by ID",
        QVariantList(sales.begin(), sales.end()));
    QStringList all;
    for (int i = 0; i < found.count(); ++i)
        all << found.at(i).text("ID");
    return all.isEmpty() ? sales : all; // somebody may just have deleted it
}

// By receipts, on top of what was paid with the sale itself.
static double receivedLater(const QString& number) {
    const Dataset found = keyedRows(*FormDM->MainConnection, "XSD_ZB", {{number}});
    if (found.isEmpty())
        return 0;
    const RowView sale = found.at(0);
    const Originals sales("XSD", writtenDownOn);
    // With 100 in EJS, 60 in XJS, 10 written down later and 5 for the returns, 25 was received
    // later. A negative result counts as nothing.
    return std::max(0.0, RoundMoney(sale.number("EJS") - sale.number("XJS") - sales.writtenDownLater(sale) -
                                    sales.openOfReturns(sale, "Z.EJS - coalesce(Z.XJS, 0)")));
}

static Dataset payments(const QStringList& sales, const Dataset& methods) {
    Dataset paid = FormDM->MainConnection->select("select * from XSD_JS where JSJE > 0 and ID in " +
                                                      marksFor(sales.size()) + " order by ID, XH",
                                                  QVariantList(sales.begin(), sales.end()), "XSD_JS");
    // Without a cash entry among the methods, later receipts are left out.
    const RowView cash = methods.find({{"LX", int(PaidBy::Cash)}});
    for (const QString& sale : sales)
        if (const double later = cash ? receivedLater(sale) : 0; later > 0) {
            const Row received = paid.append();
            // Copied first, so that the method's fields can't overwrite the number and amount set
            // below.
            received.copyFrom(cash);
            received.set("ID", sale);
            received.set("JSJE", later);
        }
    return paid;
}

// In proportion: 500 points on a payment of 50 give 200 for an amount of 20. JSJE must not be zero
// and must still be the amount that DXJF belongs to.
double pointsIn(const RowView& payment, double amount) {
    return RoundDecimals(FormDM->PointsDecimals, payment.number("DXJF") * amount / payment.number("JSJE"));
}

// Each share is reckoned on what is still open, so the last payment gets the whole rest and
// rounding loses nothing: 10 over payments of 20 and 10 gives 6.67, then 3.33. The amount isn't
// limited to what was paid; a sale without payments gives an empty map.
std::map<int, double> spreadPayment(const Dataset& paid, const QString& sale, double amount) {
    double open = 0;
    for (int i = 0; i < paid.count(); ++i)
        open += paid.at(i).text("ID") == sale ? paid.at(i).number("JSJE") : 0;
    std::map<int, double> shares;
    for (int i = 0; i < paid.count(); ++i)
        if (const RowView payment = paid.at(i); payment.text("ID") == sale && payment.number("JSJE") > 0) {
            const double share = RoundMoney(amount * payment.number("JSJE") / open);
            open -= payment.number("JSJE");
            amount -= share;
            shares[i] = share;
        }
    return shares;
}

namespace {

// Takes off what a posted return has paid back. Each of its sales got what its goods were worth: in the
// ways that fit it as far as the return took these, else in others.
class PaidBack {
public:
    explicit PaidBack(Dataset& paid) : paid_(paid) {}

    void add(const QString& sale, double worth) {
        for (const auto& [place, share] : spreadPayment(paid_, sale, worth)) {
            shares_[place] = share;
            left_[sale] += share;
        }
    }
    // Say a sale was paid 120 in cash and 80 by card, and goods worth 100 came back, all paid out
    // in cash. The shares are 60 and 40. The first pass takes 60 from the cash payment, the second
    // the remaining 40 from it too, so 20 in cash and 80 by card stay. What no way covers is taken
    // last, by share.
    void takeOff(Dataset& ways) {
        for (const bool asItFits : {true, false})
            for (int i = 0; i < ways.count(); ++i) {
                const Row way = ways.at(i);
                double fitting = 0;
                for (const auto& [place, share] : shares_)
                    fitting += isBy(way, place) ? share : 0;
                // Scales the shares down when the way paid out less than they add up to: 30
                // against shares of 40 and 20 takes 20 and 10.
                const double part = fitting > 0 ? std::min(1.0, way.number("JSJE") / fitting) : 0;
                for (const auto& [place, share] : shares_)
                    if (isBy(way, place))
                        take(way, place, asItFits ? RoundMoney(share * part) : way.number("JSJE"));
            }
        for (const auto& [place, share] : shares_)
            take({}, place, share);
    }

private:
    bool isBy(const RowView& way, int place) const { return paid_.at(place).value("BM") == way.value("BM"); }

    void take(const Row& way, int place, double amount) {
        const Row payment = paid_.at(place);
        double& left = left_[payment.text("ID")];
        // Never more than was asked for, than is left for the sale or than the payment still
        // holds.
        amount = std::min({amount, left, payment.number("JSJE")});
        if (amount <= 0)
            return;
        left = snapped(left - amount);
        // Points go before the amount, because pointsIn divides by the JSJE they still belong to.
        payment.set("DXJF", snapped(payment.number("DXJF") - pointsIn(payment, amount)));
        payment.set("JSJE", snapped(payment.number("JSJE") - amount));
        if (way)
            way.set("JSJE", snapped(way.number("JSJE") - amount));
    }

    Dataset& paid_;
    std::map<int, double> shares_;
    QHash<QString, double> left_; // of what belongs to a sale
};

} // namespace

Dataset stillPaid(const QStringList& own, const Dataset& methods) {
    const QStringList sales = withReturnedTogether(own);
    Dataset paid = payments(sales, methods);
    Database& database = *FormDM->MainConnection;
    const Dataset returned =
        database.select("select L.DJID as ID, L.LYID, (select sum(M.HJ) from XTD_MX M where M.ID = L.DJID "
                        "and M.LYLX = L.LYLX and M.LYID = L.LYID) - coalesce(L.TJE, 0) - coalesce(L.WJS, 0) "
                        "as HJ from GG_DJLY L join XTD_ZB Z on Z.ID = L.DJID where Z.SH = 'T' and "
                        "L.DJLX = 'XTD' and L.LYLX = 'XSD' and L.LYID in " +
                            marksFor(sales.size()) + " order by Z.RQ, Z.ID, L.LYID",
                        QVariantList(sales.begin(), sales.end()), "XTD_MX");
    for (int i = 0; i < returned.count();) {
        const QString number = returned.at(i).text("ID");
        // One for each return, whose rows lie together thanks to the sort; the inner loop moves i
        // past them. It spreads over what earlier returns have left.
        PaidBack back(paid);
        for (; i < returned.count() && returned.at(i).text("ID") == number; ++i)
            back.add(returned.at(i).text("LYID"), returned.at(i).number("HJ"));
        Dataset ways = database.select("select * from XTD_JS where ID = ? order by XH", {number}, "XTD_JS");
        back.takeOff(ways);
    }
    // Backwards, because a removal shifts the rows behind it. Sales drawn in only by a shared
    // return go as well.
    for (int i = paid.count() - 1; i >= 0; --i)
        if (const RowView payment = paid.at(i);
            payment.number("JSJE") <= 0 || !own.contains(payment.text("ID")))
            paid.remove(payment);
    return paid;
}
