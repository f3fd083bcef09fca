/*
 * Plays the selling side: sales at the till and by slip, held sales, prescriptions, customer
 * orders, returns, shortage lists and the handover of a shift. Sales at the till go through
 * startAtCounter() and finishAtCounter(), which pays by a random mix of methods; the slips are
 * paid in their header, if at all, and audited. Held sales, orders and returns look up in the
 * database what earlier business left there, so what they find depends on the order of the month.
 */
#include "counter/checkout.h"
#include "counter/shift.h"
#include "sales/orders/salesorder.h"
#include "sales/prescriptions/prescription.h"
#include "sales/replenishment/replenishment.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "tests/support/pharmacy/work.h"

namespace {

// Phones always pay, and the medical insurance takes any part.
PaymentServices agreeingServices(Hands& hands, const Sale& sale) {
    // The insurance callback holds references to the sale and the hands, so both must outlive the
    // services returned here.
    PaymentServices services;
    services.payByPhone = [](int, double, const PaymentServices::Keep& keep) {
        // Reports the payment as open before it is paid, so the payment goes through both states.
        keep(PaymentServices::Open);
        keep(PaymentServices::Paid);
        return true;
    };
    services.settleInsurance = [&](const Row& answer, const std::function<void()>& keep) {
        answer.set("PersonCode", "P1");
        keep();
        // The fund takes 10 to 50 percent and the account 0 to 50 percent, each rounded by itself.
        // The rest is found by subtraction, so that the three add up to the total: of 20.00, draws
        // of 3 and 2 give 6.00, 4.00 and 10.00.
        const double all = sale.head().number("ZHJ"), fund = RoundMoney(all * hands.any(1, 5) / 10),
                     account = RoundMoney(all * hands.any(0, 5) / 10);
        answer.set("SettlementNumber", "J1");
        answer.set("TCZF", fund);
        answer.set("GRZF", account);
        answer.set("ZFZF", snapped(all - fund - account));
    };
    return services;
}

// In any of the ways that a till knows, one after the other until nothing is open.
void payAtCounter(Hands& hands, Sale& sale) {
    // The ways are tried in a fixed order, and those after the insurance ask open() first, because
    // an earlier one may have covered everything. Only cash isn't left to chance.
    SalePayment payment(sale, agreeingServices(hands, sale));
    const auto pay = [&](int kind, double amount) {
        const Row line = payment.lines.find({{"LX", kind}});
        // The amount is checked before it is written to the line; amountChanged() then lets the
        // payment take the new value into account.
        payment.checkAmount(line, amount);
        line.set("SK", amount);
        payment.amountChanged(line);
    };
    if (payment.due() > 0 && hands.oneIn(8))
        payment.settleInsurance();
    if (payment.vouchers().limit > 0 && payment.open() > 0 && hands.oneIn(2))
        payment.addVoucher(hands.valueOf("select HM from DJQ_MX where ZT = 0 and PH = '1001' order by HM"));
    // Tries the whole open amount or half of it, but no more than the card holds. With 31.50 open
    // and 20.00 on the card that is 20.00 or 15.75.
    if (payment.cardValue() > 0 && payment.open() > 0 && hands.oneIn(2))
        pay(PaidBy::StoredValue, std::min(payment.cardValue(), RoundMoney(payment.open() / hands.any(1, 2))));
    if (payment.takesPoints() && payment.open() > 0 && hands.oneIn(3))
        payment.payWithPoints();
    if (payment.open() > 0 && hands.oneIn(5))
        payment.payByPhone(hands.oneIn(2) ? PaidBy::Alipay : PaidBy::WeChatPay);
    if (payment.open() > 0 && hands.oneIn(4))
        pay(PaidBy::Deposit, RoundMoney(payment.open() / hands.any(1, 2)));
    // Takes what is left, rounded up to a whole unit as with notes: 12.30 is paid with 13. It has
    // to stay the last way, just before finish().
    if (payment.open() > 0)
        pay(PaidBy::Cash, std::ceil(payment.open()));
    payment.finish();
}

Sale& startAtCounter(Hands& hands) {
    auto& sale = hands.start<Sale>();
    // Set before startNew(), so that the sale already begins as one at the till.
    sale.options.atCounter = true;
    sale.startNew();
    return sale;
}

void finishAtCounter(Hands& hands, Sale& sale) {
    // Payment happens inside checkOut(), which calls back for it; true tells it that the customer
    // has paid.
    checkOut(sale, hands.asker, [&] {
        payAtCounter(hands, sale);
        return true;
    });
}

// Customer, doses and discount are told whenever somebody thinks of them.
void sellAtCounter(Hands& hands) {
    Sale& sale = startAtCounter(hands);
    // Called once before the drugs and once after them, so that customer, doses and discount meet
    // both an empty sale and one with lines. Each is drawn anew, and the second call can replace
    // what the first one entered.
    const auto tell = [&] {
        if (hands.oneIn(4))
            sale.enterPartner(hands.oneOf(members), false, hands.asker);
        if (hands.oneIn(16))
            enterHeader(sale, {{"FS", hands.any(1, 4)}});
        if (hands.oneIn(12))
            enterHeader(sale, {{"ZDZK", hands.any(80, 100)}});
    };
    if (hands.oneIn(6))
        enterHeader(sale, {{"BMBM", "02"}});
    tell();
    enterDrugs(hands, sale, 3);
    if (hands.oneIn(6))
        sale.enterScan(
            hands.valueOf("select CODE from JG_JGDTB where DJLX = 'RKD' and SH = 'T' order by CODE"),
            hands.asker);
    if (hands.oneIn(3))
        enterDrugs(hands, sale, 4, promoted);
    if (hands.oneIn(3))
        enterLine(sale, hands.oneOf({bag, service}));
    tell();
    // A sum from 0.01 to 0.99.
    if (hands.oneIn(8))
        enterHeader(sale, {{"TJE", hands.any(1, 99) / 100.0}});
    // Saved without checkout, the sale stays unaudited, which is what takeUpHeld() looks for.
    if (hands.oneIn(6))
        return sale.save(SaveMode::Button); // he has forgotten his money
    finishAtCounter(hands, sale);
}

void takeUpHeld(Hands& hands) {
    // Leaves out sales that are audited and those that already carry a name in SHR; coalesce
    // treats null like an empty text.
    const QString number =
        hands.valueOf("select ID from XSD_ZB where SH <> 'T' and coalesce(SHR, '') = '' order by ID");
    Sale& sale = startAtCounter(hands);
    sale.open(number);
    if (hands.oneIn(3))
        enterDrugs(hands, sale, 2);
    finishAtCounter(hands, sale);
}

void dispense(Hands& hands) {
    Prescription paper(hands.oneOf(members));
    paper.startNew();
    enterHeader(paper, {{"CFLY", "江州市人民医院"},
                        {"CFLX", "西药处方"},
                        {"CFYS", "沈立新"},
                        {"TPRY", "赵强"},
                        {"ZDJG", "高血压"}});
    enterCells(paper, paper.appendLine(),
               {{"YPBM", "01030002"}, {"SL", hands.any(1, 2)}, {"YFYL", "每日一次"}});
    paper.save();
    // Another employee gives the verdict. UserName is read inside the callback, while 0002 is
    // acting, and the prescription has to be saved and approved before the sale below takes it.
    actAs("0002", FormDM->MainConnection->now(), [&] {
        paper.advance(StateChange::verdict({FormDM->UserName, true, "用法用量适宜"}));
    });
    Sale& sale = startAtCounter(hands);
    sale.takePrescription(paper.number(), hands.asker);
    finishAtCounter(hands, sale);
}

// In a shop, in the other one or in the consulting room, which sells from the shop's stock.
void sellBySlip(Hands& hands) {
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", hands.oneOf(clinics)}} + byAnyMethod(hands));
    // The second draw happens only if the first fails: a quarter of the slips come from the
    // consulting room, 3 in 16 from the branch and 9 in 16 from the shop.
    enterHeader(sale, hands.oneIn(4)   ? Typed{{"BMBM", "0101"}, {"JBRBM", "0009"}}
                      : hands.oneIn(4) ? inBranch
                                       : inShop);
    if (hands.oneIn(2))
        enterHeader(sale, {{"LX", "批发"}});
    enterDrugs(hands, sale, 8);
    if (hands.oneIn(4))
        enterDrugs(hands, sale, 4, promoted);
    const Row line = sale.lines.at(0);
    // The sale itself names the field in which a price is typed, so it is asked after the header
    // has been filled.
    if (hands.oneIn(4)) // a price of its own, or free
        enterCells(sale, line, {{sale.typedPrice(), hands.oneIn(2) ? 0 : hands.money(9)}});
    if (hands.oneIn(6))
        enterCells(sale, line, {{"RT", hands.oneIn(2) ? 3 : 9}});
    if (hands.oneIn(6))
        enterHeader(sale, {{"ZDZK", hands.any(80, 100)}});
    payAtOnce(hands, sale, "SK");
    audit(hands, sale);
}

void takeOrder(Hands& hands) {
    auto& order = hands.start<SalesOrder>();
    enterHeader(order, Typed{{"DWBM", hands.oneOf(clinics)}} + inShop + byAnyMethod(hands));
    enterDrugs(hands, order, 10);
    enterHeader(order, {{"YJS", hands.oneIn(2) ? hands.money(5) : 0}});
    audit(hands, order);
}

void deliverOrder(Hands& hands) {
    // Number and customer are read from one row, so that the sale goes to the partner who placed
    // the order.
    Dataset order =
        hands.rowOf("select distinct Z.ID, Z.DWBM from XDD_ZB Z join XDD_MX M on M.ID = Z.ID where "
                    "Z.SH = 'T' and M.WFSL > 0 order by Z.ID");
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", order.current().text("DWBM")}} + inShop + byAnyMethod(hands));
    sale.copyLines("XDD", order.current().text("ID"), hands.asker);
    // Copying may leave no lines, and at(0) needs one.
    if (!sale.lines.isEmpty() && hands.oneIn(2))
        enterCells(sale, sale.lines.at(0), {{"XS", hands.any(1, 4)}});
    audit(hands, sale);
}

void takeSaleBack(Hands& hands) {
    const QString sale = hands.valueOf("select ID from XSD_ZB where SH = 'T' order by ID");
    auto& back = hands.start<SalesReturn>();
    back.copySale(sale);
    if (hands.oneIn(2) && back.lines.at(0).number("SL") > 0)
        enterCells(back, back.lines.at(0), {{"XS", 1}});
    // Read before the next line overwrites the method.
    const bool wasCash = back.head().text("JSFSBM") == "01"; // what lay on a card goes back there
    // Without a member it is 01. A member gets 03 if the sale wasn't in cash, and otherwise in
    // half of the cases.
    enterHeader(back, {{"JSFSBM", back.isMember() && (!wasCash || hands.oneIn(2)) ? "03" : "01"}});
    // Pays back nothing, or the amount due less what was never paid: with 50 due and 20 unpaid
    // that is 30. It follows the method in a call of its own, so that both figures are read after
    // that change.
    enterHeader(back, {{"XJS", hands.oneIn(3) ? 0 : back.head().number("YJS") - back.unpaid()}});
    audit(hands, back);
}

// Nobody knows any more when it was sold.
void takeBackUnknown(Hands& hands) {
    auto& back = hands.start<SalesReturn>();
    enterHeader(back, Typed{{"DWBM", hands.oneOf(clinics + members)}} + inShop + byAnyMethod(hands));
    enterDrugs(hands, back, 2);
    enterHeader(back, {{"XJS", hands.oneIn(2) ? 0 : back.head().number("YJS")}});
    audit(hands, back);
}

void takeBackAtCounter(Hands& hands) {
    // Leaves out sales that have a settlement in YB_JSXX, so that no insurance has to be reversed
    // here.
    const QString sale = hands.valueOf("select ID from XSD_ZB where SH = 'T' and ID not in (select DJID from "
                                       "YB_JSXX where DJLX = 'XSD') order by ID");
    auto& back = hands.start<SalesReturn>();
    back.options.atCounter = true;
    back.startNew();
    back.copySale(sale);
    // Removes random lines for as long as the draw allows, but stops at one, so there is always
    // something to take back if the sale had lines.
    while (back.lines.count() > 1 && hands.oneIn(2))
        back.removeLine(back.lines.at(hands.any(0, back.lines.count() - 1)));
    if (!back.lines.isEmpty() && hands.oneIn(2) && back.lines.at(0).number("XS") > 1)
        enterCells(back, back.lines.at(0), {{"XS", 1}});
    // The settlement lines decide how much is paid out, and the rest stays open in WJS: with 50
    // due and 45 settled, 5 remain.
    takeBack(back, hands.asker, [&](InsuranceRefund&) {
        const double paid = back.settlement.sum("JSJE");
        back.head().set("XJS", paid);
        back.head().set("EJS", paid);
        back.head().set("WJS", back.head().number("YJS") - paid);
        return true;
    });
}

void listShortages(Hands& hands) {
    auto& list = hands.start<Replenishment>();
    enterHeader(list, inShop);
    enterDrugs(hands, list, 20);
    audit(hands, list);
}

void handOver(Hands&) {
    Shift().handOver("0004");
}

void sellTooMuch(Hands& hands) {
    auto& sale = hands.start<Sale>();
    enterHeader(sale, Typed{{"DWBM", clinics[1]}} + inShop + byAnyMethod(hands));
    enterDrugs(hands, sale, 2);
    // Asks for 2000 bags, while the opening stock has 150 of each drug and no bags at all. The
    // ordinary drugs stand in the same document and share its fate at the audit.
    enterLine(sale, bag, {{"XS", 2000}});
    audit(hands, sale);
}

} // namespace

// Several entries use the same kind of document, so the names tell them apart where refusals are
// listed by business.
QList<Business> sales() {
    return {
        {"XSD at the counter", 40, sellAtCounter},
        {"XSD that was held", 6, takeUpHeld},
        {"XSD", 14, sellBySlip},
        {"CFD", 3, dispense},
        {"XDD", 6, takeOrder},
        {"XSD of an order", 7, deliverOrder},
        {"XTD", 10, takeSaleBack},
        {"XTD without a sale", 3, takeBackUnknown},
        {"XTD at the counter", 6, takeBackAtCounter},
        {"BHD", 3, listShortages},
        {"JBD", 3, handOver},
        {"XSD of too much", 3, sellTooMuch},
    };
}
