/*
 * Does the business in which money moves without goods: payments, write-offs, income and expenses,
 * amortisation, transfers, vouchers by hand and members' accounts. Each piece starts a document
 * through Hands, fills its header, then lines or allocation where it has them, and audits it last.
 * pay and bookOn build such pieces for several kinds of document, and moneyWork lists them all
 * with their number in a month.
 */
#include "ledger/books/voucher.h"
#include "members/value/documents.h"
#include "settlement/accountdocument.h"
#include "settlement/amortisation.h"
#include "settlement/moneytransfer.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoff.h"
#include "tests/support/pharmacy/work.h"

namespace {

// For what is open, or in advance; sometimes a part is forgiven.
auto pay(const PaymentKind& kind, const QStringList& partners) {
    // The kind is held by reference and the list of business lives until the program ends, so a
    // kind passed here must live as long. The partners are copied.
    return [&kind, partners](Hands& hands) {
        auto& payment = hands.start<PaymentDocument>(kind);
        enterHeader(payment, Typed{{"BJ", hands.oneIn(3) ? "T" : "F"}, {"DWBM", hands.oneOf(partners)}} +
                                 inShop + byAnyMethod(hands));
        enterHeader(payment, {{"ZJE", hands.money(300)}});
        payment.allocate();
        // The amount drawn lies between 1.00 and 300.00; one of just 1.00 is left without a
        // forgiven part.
        if (!payment.isAdvance() && payment.head().number("ZJE") > 1 && hands.oneIn(3))
            enterHeader(payment, {{"TJE", 0.5}});
        audit(hands, payment);
    };
}

void writeOff(Hands& hands) {
    // XH is typed as LX below and says which pair of balances is open on both sides. A partner
    // with several such pairs stands in the list once for each.
    Dataset both = hands.rowOf("select BM, 0 as XH from BM_WLDW where YUSYE > 0 and YINSYE > 0 union all "
                               "select BM, 1 from BM_WLDW where YUFYE > 0 and YINFYE > 0 union all "
                               "select BM, 2 from BM_WLDW where YINSYE > 0 and YINFYE > 0 order by 1, 2");
    auto& writeOff = hands.start<WriteOff>();
    enterHeader(writeOff,
                Typed{{"LX", both.current().integer("XH")}, {"DWBM", both.current().text("BM")}} + inShop);
    // Names the side with the smaller open sum: 30 against 50 gives 1, 50 against 30 gives 2, and
    // equal sums give 2 as well.
    writeOff.AutoAllocateWriteOff(writeOff.list(1).sum("WJS") < writeOff.list(2).sum("WJS") ? 1 : 2);
    audit(hands, writeOff);
}

// Income, an expense, or one that is paid ahead.
auto bookOn(const AccountKind& kind, const QString& account) {
    return [&kind, account](Hands& hands) {
        auto& document = hands.start<AccountDocument>(kind);
        if (kind.open && !hands.oneIn(4))
            enterHeader(document, {{"DWBM", hands.oneOf(suppliers)}});
        enterHeader(document, inShop + byAnyMethod(hands));
        enterCells(document, document.lines.current(),
                   {{"KMBM", account}, {kind.amount, RoundMoney(50 + hands.money(200))}});
        // Blank, 0, 20 or 40, which stays below the amount of the line, as that is at least 51.
        // Without a partner nothing is typed here.
        if (kind.open && !document.head().isEmpty("DWBM"))
            enterHeader(document, {{"XJS", hands.oneIn(3) ? QVariant("") : hands.any(0, 2) * 20}});
        audit(hands, document);
    };
}

void amortise(Hands& hands) {
    // Without an audited prepaid expense there is nothing to spread, so one is booked first,
    // before the amortisation is started and looks for its lines.
    if (!FormDM->MainConnection->value("select 1 from FSD_ZB where SH = 'T'").isValid())
        bookOn(prepaidKind, "1301")(hands);
    auto& month = hands.start<Amortisation>();
    if (month.lines.isEmpty())
        throw Failure("nothing to amortise");
    enterHeader(month, {{"KMBM", "5502"}});
    enterCells(month, month.lines.at(0), {{"XTX", hands.money(20)}});
    audit(hands, month);
}

void takeCashToBank(Hands& hands) {
    auto& transfer = hands.start<MoneyTransfer>();
    enterHeader(transfer, {{"ZC_KMBM", "1001"}, {"ZR_KMBM", "1002"}, {"JE", hands.money(300)}});
    audit(hands, transfer);
}

void bookByHand(Hands& hands) {
    auto& voucher = hands.start<Voucher>();
    const double amount = hands.money(90);
    // Both lines carry the same amount, one in JFJE and one in DFJE, so the voucher balances.
    for (const auto& [account, side] : {std::pair("5501", "JFJE"), {"1001", "DFJE"}})
        enterCells(voucher, voucher.appendLine(), {{"ZY", "零星开支"}, {"KMBM", account}, {side, amount}});
    audit(hands, voucher);
}

void topUp(Hands& hands) {
    auto& topUp = hands.start<TopUp>();
    enterHeader(topUp, Typed{{"DWBM", hands.oneOf(members)}, {"LXBM", "02"}, {"JSFSBM", "01"}} + inShop);
    audit(hands, topUp);
}

void redeem(Hands& hands) {
    // Over 300 points, because up to 300 are redeemed below. Chosen before the document is
    // started, so a refusal leaves none open.
    const QString member = hands.valueOf("select BM from BM_WLDW where SYJF > 300 order by BM");
    auto& redemption = hands.start<Redemption>();
    enterHeader(redemption, Typed{{"DWBM", member}, {"DXJF", hands.any(50, 300)}, {"DXNR", "抽纸"}} + inShop);
    audit(hands, redemption);
}

} // namespace

QList<Business> moneyWork() {
    return {
        {"SKD", 12, pay(receiptKind, clinics + suppliers.first(1))},
        {"FKD", 12, pay(paymentKind, suppliers + clinics.first(1))},
        {"HXD", 8, writeOff},
        {"SRD", 4, bookOn(incomeKind, "5301")},
        {"ZCD", 4, bookOn(expenseKind, "5502")},
        {"FSD", 3, bookOn(prepaidKind, "1301")},
        {"TXD", 4, amortise},
        {"ZZD", 3, takeCashToBank},
        {"JZPZ", 3, bookByHand},
        {"CZD", 6, topUp},
        {"DFD", 4, redeem},
    };
}
