// Every day of the last two months somebody buys a household remedy and pays in cash.
#include "demonstration/acting.h"
#include "demonstration/story.h"
#include "sales/salepayment.h"

namespace {

void sellForCash(const QString& drug, int quantity) {
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    enterLine(sale, drug, {{"XS", quantity}});
    SalePayment payment(sale);
    const Row cash = payment.lines.find({{"LX", int(PaidBy::Cash)}});
    cash.set("SK", payment.due());
    payment.amountChanged(cash);
    payment.finish();
    audit(sale);
}

void tell(Story& story) {
    const QStringList times = {"09:10", "10:45", "14:20", "17:35", "19:50"};
    const QStringList drugs = {"01020002", "01090004", "02010002", "01040002",
                               "02050001", "02030002", "040005"};
    for (int days = 60; days > 0; --days)
        story.daysAgo(days, times[days % times.size()], days % 2 ? "0004" : "0005",
                      [=] { sellForCash(drugs[days % drugs.size()], days % 3 ? 1 : 2); });
    // The branch has had goods for ten days.
    for (int days = 9; days > 0; --days)
        story.daysAgo(days, times[days % times.size()], "0010",
                      [=] { sellForCash(days % 2 ? "01020002" : "02040001", 1); });
}

const Chapter chapter("counter", tell);

} // namespace
