#include "counter/checkout.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "sales/salepayment.h"

namespace {

// Whoever hands the goods out looks them over, also those of the office's slips.
void passLines(SalesDocument& document) {
    for (int i = 0; i < document.lines.count(); ++i)
        if (const Row line = document.lines.at(i); line.isEmpty(document.goods.findings + "JL"))
            document.passLine(line);
}

// Whatever would refuse the document is said, and asked, before any money changes hands.
bool isReady(SalesDocument& document, Asker& asker) {
    const Row current = document.lines.current();
    document.requireRight("Add");
    refuse(document.rightRefusal("OK"));
    passLines(document);
    document.check(SaveMode::BeforeAudit);
    if (!document.askAboutStock(asker))
        return false;
    if (document.lines.positionOf(current) >= 0) // a batch that was sold out may have led to its line
        document.lines.setCurrent(current);
    return true;
}

bool acceptsArrears(const RowView& sale, Asker& asker) {
    if (sale.number("WJS") <= 0)
        return true;
    if (!hasOtherRight("POS_AllowArrears"))
        throw CheckFailure(sale.isEmpty("ID_JBD")
                               ? "有欠款，不能销售！"
                               : "有欠款，不能销售！该单的收付款已交班，增加的药品请另开新单。");
    return asker.confirm("有欠款，您确信要落单吗？");
}

} // namespace

bool checkOut(Sale& sale, Asker& asker, const std::function<bool()>& pay) {
    const double entered = sale.lines.sum("SL");
    if (sale.learnOutcome() && sale.isAudited()) {
        if (snapped(entered - sale.lines.sum("SL")) != 0) // more was scanned before anybody knew
            asker.inform("该单已经落单，此后录入的药品没有计入，请重新录入！");
        return true;
    }
    if (!isReady(sale, asker))
        return false;
    // What a shift has handed over stays as it is: more than that is owed.
    if (sale.head().isEmpty("ID_JBD") && !sale.receivePayment(pay))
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
    goods.enter("XJS", "0", asker); // each attempt begins with the proposal
    goods.settlement.removeAll();
    if (!isReady(goods, asker))
        return false;
    InsuranceRefund insurance(goods, asker);
    goods.insured = insurance.amount();
    goods.proposeRefund();
    if (!refund(insurance))
        return false;
    goods.checkSettlement();
    return goods.storedAtLeast([&] {
        const bool paysNothing = goods.head().number("XJS") == 0;
        if (paysNothing ? !asker.confirm("您确信[本次现付]为零吗？") : !goods.acceptOwed(asker))
            return false;
        if (!goods.authorize(asker))
            return false;
        insurance.post();
        return true;
    });
}
