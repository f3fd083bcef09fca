// Two ways to the same end must meet, whatever is entered. LEDGERWELL_SEED draws other entries.
#include "core/rules/rounding.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "settlement/paymentdocument.h"
#include "settlement/writeoff.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/rows.h"

#include <QRandomGenerator>

namespace {

// A drawn slip, kept as the text that is typed into a document. Discounts are percentages to be
// paid, so "100" means none.
struct Slip {
    struct Item {
        QString drug, quantity, discount;
    };
    QList<Item> items;
    QString discount;
    double paid = 0; // the share of it
};

// Each test replays random dealings of one customer per seed and then compares totals that were
// reached by different routes.
struct Laws : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("update BM_YP set DZ_FLAG = 'T', YXQX = 0");
        // B1 holds only 9 while up to 20 pieces are drawn, so a sale of A1 can run over into B2.
        // The other stocks are large enough not to run out.
        for (const auto& [drug, batch, quantity] :
             {std::tuple("A1", "B1", 9), {"A1", "B2", 9000}, {"A2", "C1", 9000}, {"M1", "", 9000}})
            run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                         "('01', '0101', ?, ?, ?, ?)",
                         {drug, batch, quantity, quantity});
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    // From 0 to limit - 1, so the limit must be at least 1.
    int below(int limit) { return int(random.bounded(limit)); }
    // A whole percentage from 0 to 100 of the amount, rounded as money. It can be zero, which is
    // why callers that need an amount add 0.01 or test for it.
    double partOf(double amount) { return RoundMoney(amount * below(101) / 100); }

    // Prices that don't divide, and a customer of whom nothing is known yet.
    void begin(int seed) {
        // The seed fixes all later draws, so a failing seed can be repeated. One more or one fewer
        // call of `below` changes everything after it, and seeds listed for a known case then no
        // longer show that case.
        random.seed(seed);
        sales.clear();
        returns.clear();
        // One customer per seed, such as 212 for seed 12, so a seed must not occur twice within a
        // test.
        customer = "2" + QString::number(seed);
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values (?, ?, 2)", {customer, "诊所" + customer});
        // The added 0.01 keeps a price from being zero.
        for (const char* drug : drugs)
            run->execute("update BM_YP set LSJ = ?, RT = ? where BM = ?",
                         {0.01 + partOf(40), QList{0, 3, 13}[below(3)], drug});
        run->execute("update GG_XTBL set JD = ?", {below(3)});
        FormDM->Renew();
    }
    Slip draw() {
        // Two slips in three carry no discount, the others 50 to 99 percent. Nothing, half or all
        // of the slip is paid.
        Slip slip{.discount = QString::number(below(3) ? 100 : 50 + below(50)), .paid = below(3) / 2.0};
        for (const char* drug : drugs)
            if (below(2) || slip.items.isEmpty())
                slip.items << Slip::Item{drug, QString::number(1 + below(20)),
                                         QString::number(below(3) ? 100 : 50 + below(50))};
        return slip;
    }
    void sell(const Slip& slip, int sign = 1) { // or takes off what was too much
        Sale sale;
        sale.startNew();
        sale.enterPartner(customer, false, asker);
        for (const auto& [drug, quantity, discount] : slip.items) {
            sale.appendLine();
            sale.enterDrug(drug, DrugEntry::Picked, asker);
            const Row line = sale.lines.current();
            type(sale, line, "ZK", discount);
            type(sale, line, "XS", QString::number(sign * quantity.toInt()));
        }
        if (slip.discount != "100")
            sale.enter("ZDZK", slip.discount, asker);
        // The clamp takes off at most 1 and nothing at all from a negative slip.
        sale.enter("TJE", ShortestNumber(partOf(std::clamp(sale.head().number("ZHJ"), 0.0, 1.0))), asker);
        // Has to follow the discounts and the deduction, since the share is taken of the final
        // total: half of 36.02 is 18.01.
        sale.enter("SK", ShortestNumber(RoundMoney(sale.head().number("YJS") * slip.paid)), asker);
        ASSERT_EQ(audit(sale), "");
        sales << sale.number();
    }
    // Some of what is left of some slips, or all of all. Whatever has been paid of it is paid back.
    void takeBack(bool all) {
        SalesReturn back;
        back.startNew();
        for (const QString& sale : std::as_const(sales))
            if (count("XSD_MX where ID = ? and SL > coalesce(YTSL, 0)", {sale}) > 0 && (all || below(2)))
                back.copySale(sale);
        // Nothing was copied, so there is nothing to post and the round passes without a return.
        if (back.lines.isEmpty() || back.sourcesOf("XSD").isEmpty())
            return;
        // In a partial return, a line of 5 becomes anything from 1 to 5.
        for (int i = 0; !all && i < back.lines.count(); ++i)
            if (const Row line = back.lines.at(i); line.number("XS") > 1)
                type(back, line, "XS", QString::number(1 + below(int(line.number("XS")))));
        back.enter("JSFSBM", FormDM->DefaultSettlementCode, asker);
        payBack(back);
        returns << back.number();
    }
    void payBack(SalesReturn& back) {
        // Pays out the total less what is still open: of 24 with 16 unpaid, 8.
        back.enter("XJS", ShortestNumber(back.head().number("YJS") - back.unpaid()), asker);
        ASSERT_EQ(audit(back), "");
    }
    // Less of something comes back than was entered.
    void correctReturn() {
        if (returns.isEmpty())
            return;
        SalesReturn back;
        back.open(returns[below(int(returns.size()))]);
        ASSERT_EQ(unaudit(back), "");
        if (const Row line = back.lines.at(below(back.lines.count())); line.number("XS") > 1)
            type(back, line, "XS", QString::number(1 + below(int(line.number("XS")))));
        // Cleared first, so that the old payment does not stand while `payBack` works out the new
        // one from the smaller return.
        back.enter("XJS", "0", asker);
        payBack(back);
    }
    void pay(const PaymentKind& kind, bool isAdvance, double money) {
        PaymentDocument payment(kind);
        payment.startNew();
        payment.enter("BJ", isAdvance ? "T" : "F", asker);
        payment.enterPartner(customer, false, asker);
        payment.enter("ZJE", ShortestNumber(money), asker);
        payment.allocate();
        // Read after the allocation, which can leave lines even where no money was entered. Only a
        // payment with neither is dropped without an audit.
        if (payment.head().number("ZJE") != 0 || !payment.lines.isEmpty())
            ASSERT_EQ(audit(payment), "");
    }
    void writeOff(int kind) {
        WriteOff writeOff;
        writeOff.startNew();
        writeOff.enter("LX", QString::number(kind), asker);
        writeOff.enterPartner(customer, false, asker);
        writeOff.AutoAllocateWriteOff(1 + below(2));
        // A write-off needs something on both sides, except for kind 3, where the first total is
        // enough. Without that there is nothing to audit.
        if (writeOff.total(1) > 0 && (kind == 3 || writeOff.total(2) > 0))
            ASSERT_EQ(audit(writeOff), "");
    }
    // Takes any SQL expression over the customer's row, such as a difference of two balances.
    // Snapping lets the tests compare exactly.
    double balance(const QString& fields) {
        return snapped(run->value("select " + fields + " from BM_WLDW where BM = ?", {customer}).toDouble());
    }
    // Money taken less money given.
    double taken() {
        double sum = 0;
        for (const auto& [table, amount] :
             {std::pair("XSD_ZB", "XJS"), {"XTD_ZB", "-XJS"}, {"SKD_ZB", "ZJE"}, {"FKD_ZB", "-ZJE"}})
            sum +=
                run->value(QString("select sum(%1) from %2 where SH = 'T' and DWBM = ?").arg(amount, table),
                           {customer})
                    .toDouble();
        return snapped(sum);
    }
    double sold() {
        return snapped(
            run->value("select sum(YJS) from XSD_ZB where SH = 'T' and DWBM = ?", {customer}).toDouble() -
            run->value("select sum(YJS) from XTD_ZB where SH = 'T' and DWBM = ?", {customer}).toDouble());
    }
    // Without the variable these are 1 to 12 and the extra seeds. With it set to 500 they are 500
    // to 799, and the extra ones are left out.
    static QList<int> seeds(const QList<int>& also = {}) {
        const int first = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
        QList<int> seeds(first ? 300 : 12);
        std::iota(seeds.begin(), seeds.end(), std::max(1, first));
        return first ? seeds : seeds + also;
    }

    static constexpr const char* drugs[] = {"A1", "A2", "M1", "N1"};
    QRandomGenerator random;
    QString customer;
    QStringList sales, returns;
};
INSTANTIATE_ON_BOTH(Laws);

TEST_P(Laws, WhatComesBackInPartsWasNeverSold) {
    for (const int seed : seeds()) {
        SCOPED_TRACE(seed);
        begin(seed);
        for (int slips = 1 + below(3); slips > 0; --slips)
            sell(draw());
        // Four partial returns, then a last round that takes back all that is left.
        for (int parts = 4; parts >= 0; --parts)
            takeBack(parts == 0);
        EXPECT_EQ(sold(), 0);
        EXPECT_EQ(taken(), 0);
        EXPECT_EQ(balance("YINSYE - YINFYE"), 0);
    }
}

TEST_P(Laws, CorrectedPartsCostTheWhole) {
    const auto goods = [this](const QString& kind) {
        return snapped(run->value("select sum(M.HJ) from " + kind + "_MX M join " + kind +
                                      "_ZB Z on Z.ID = M.ID where Z.DWBM = ?",
                                  {customer})
                           .toDouble());
    };
    for (const int seed : seeds({251, 253, 275, 277})) { // those once missed some cents
        SCOPED_TRACE(seed);
        begin(seed);
        sell(draw());
        for (int parts = 4; parts >= 0; --parts) {
            takeBack(parts == 0);
            // The last round is not corrected, as that could leave goods with the customer again.
            if (parts > 0)
                correctReturn();
        }
        EXPECT_EQ(goods("XTD"), goods("XSD"));
        EXPECT_EQ(sold(), 0);
        EXPECT_EQ(taken(), 0);
        EXPECT_EQ(balance("YINSYE - YINFYE"), 0);
    }
}

TEST_P(Laws, PaidInAnyOrderAndWayNothingStaysOpen) {
    for (const int seed : seeds()) {
        SCOPED_TRACE(seed);
        begin(seed);
        sell(draw());
        // Eight random steps. Write-offs come up for two of the seven numbers, the other steps for
        // one each.
        for (int steps = 8; steps > 0; --steps)
            switch (below(7)) {
            case 0:
                sell(draw());
                break;
            case 6:
                sell(draw(), -1);
                break;
            case 1:
                takeBack(false);
                break;
            case 2:
                pay(receiptKind, true, 0.01 + partOf(200));
                break;
            // Receives part of what the customer owes; nothing is entered if he owes nothing or
            // the part comes to zero.
            case 3:
                if (const double part = partOf(balance("YINSYE")); part > 0)
                    pay(receiptKind, false, part);
                break;
            default:
                writeOff(QList{0, 2}[below(2)]);
            }
        // Clears what can be set off before money moves. The two payments without an amount are
        // the last steps, so they must settle all that is still open for `taken` to equal `sold`.
        for (const int kind : {3, 0, 2})
            writeOff(kind);
        pay(receiptKind, false, 0);
        pay(paymentKind, false, 0);
        EXPECT_EQ(taken(), sold());
        EXPECT_EQ(linesOf(*FormDM->MainConnection,
                          "select YINSYE, YINFYE, YUSYE, YUFYE from BM_WLDW where BM = '" + customer + "'"),
                  "0 0 0 0");
    }
}

} // namespace
