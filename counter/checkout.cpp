#include "counter/checkout.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "sales/salepayment.h"

namespace {

// Whatever would refuse the document is said, and asked, before any money changes hands.
bool isReady(SalesDocument& document, Asker& asker) {
    document.requireRight("OK");
    document.check(SaveMode::BeforeAudit);
    return document.askAboutStock(asker);
}

bool acceptsArrears(const RowView& sale, Asker& asker) {
    if (sale.number("WJS") <= 0)
        return true;
    if (!hasOtherRight("POS_AllowArrears"))
        throw CheckFailure("有欠款，不能销售！");
    return asker.confirm("有欠款，您确信要落单吗？");
}

// Points, vouchers and what lies on a card were never money in the drawer.
bool isMoney(const RowView& payment) {
    return !QList<int>{PaidBy::StoredValue, PaidBy::Voucher, PaidBy::Points}.contains(payment.integer("LX"));
}

// The ways in which the copied sales were paid, each with its share of what comes back.
Dataset proposedRefund(const SalesReturn& goods) {
    const QStringList sales = goods.sourcesOf("XSD");
    Dataset ways = Dataset::ofTable("XTD_JS");
    if (sales.isEmpty())
        return ways;
    const Dataset paid = FormDM->MainConnection->select("select * from XSD_JS where JSJE > 0 and ID in " +
                                                            marksFor(sales.size()) + " order by ID, XH",
                                                        QVariantList(sales.begin(), sales.end()), "XSD_JS");
    double left = 0;
    for (int i = 0; i < goods.lines.count(); ++i)
        if (!goods.lines.at(i).isEmpty("LYID"))
            left += goods.lines.at(i).number("HJ");
    left = RoundMoney(std::min(left, goods.head().number("YJS")) - goods.unpaid());
    double open = paid.sum("JSJE");
    for (int i = 0; i < paid.count() && left > 0; ++i) {
        const RowView payment = paid.at(i);
        const double share = RoundMoney(left * payment.number("JSJE") / open);
        open -= payment.number("JSJE");
        left -= share;
        Row way = ways.find({{"BM", payment.value("BM")}});
        if (!way) {
            way = ways.append();
            way.copyFrom(payment, {"BM", "MC", "KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "LX"});
            way.set("ID", goods.number());
            way.set("XH", ways.count());
        }
        way.set("JSJE", way.number("JSJE") + share);
    }
    return ways;
}

double moneyIn(const Dataset& payments) {
    double money = 0;
    for (int i = 0; i < payments.count(); ++i)
        money += isMoney(payments.at(i)) ? payments.at(i).number("JSJE") : 0;
    return money;
}

} // namespace

bool checkOut(Sale& sale, Asker& asker, const std::function<bool()>& pay) {
    if (sale.learnOutcome() && sale.isAudited())
        return true;
    if (!isReady(sale, asker))
        return false;
    if (!sale.receivePayment(pay))
        return false;
    sale.checkSettlement();
    return sale.storedAtLeast([&] {
        if (!acceptsArrears(sale.head(), asker) || !sale.authorize(asker))
            return false;
        sale.write(Posting::Audit);
        return true;
    });
}

bool takeBack(SalesReturn& goods, Asker& asker, const std::function<bool(InsuranceRefund&)>& refund) {
    if (goods.learnOutcome() && goods.isAudited()) {
        InsuranceRefund(goods, asker).confirm();
        return true;
    }
    // What was split for other lines is split anew.
    if (snapped(goods.settlement.sum("JSJE") + goods.unpaid() - goods.head().number("YJS")) != 0) {
        goods.enter("XJS", "0", asker);
        goods.settlement.removeAll();
    }
    if (!isReady(goods, asker))
        return false;
    InsuranceRefund insurance(goods, asker);
    const Dataset proposed = insurance.amount() == 0 ? proposedRefund(goods) : Dataset::ofTable("XTD_JS");
    if (goods.settlement.isEmpty())
        for (int i = 0; i < proposed.count(); ++i)
            goods.settlement.append().copyFrom(proposed.at(i));
    if (!refund(insurance))
        return false;
    if (const double other = proposed.sum("JSJE") - moneyIn(proposed);
        snapped(other) > 0 && snapped(moneyIn(goods.settlement) + other - goods.head().number("YJS")) > 0) {
        goods.settlement.removeAll(); // next time the proposal stands there again
        throw CheckFailure("用储值卡、代金券或积分支付的" + ShortestNumber(snapped(other)) +
                           "元不能退成现金！");
    }
    goods.checkSettlement();
    goods.store();
    if (goods.head().number("XJS") == 0 && !asker.confirm("您确信[本次现付]为零吗？"))
        return false;
    if (!goods.authorize(asker))
        return false;
    insurance.record();
    goods.write(Posting::Audit);
    insurance.confirm();
    return true;
}
