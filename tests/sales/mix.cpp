/*
 * Plays random sales and returns and checks that the stored balances can be worked out again from
 * the documents. One test sends 120 of them through sell(), takeBack() and keep(), then compares
 * stock, customers and vouchers with sums over audited documents. The other alters one sale at a
 * time and checks that no way of payment holds more than assign() last gave it. The choices are
 * drawn through below() from one generator with a fixed seed, so an added draw shifts those that
 * follow.
 */
#include "core/rules/rounding.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <QRandomGenerator>

namespace {

// Whatever is sold, brought back, undone and sold again: what the documents say together is what the stock,
// the customers and the vouchers have.
struct Mix : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("insert into BM_WLDW (BM, MC, DWLX, SYZK, SYJG, CARD_YE, YUSYE) values "
                     "('30001', '张三', 3, 95, '零售价', 500, 500)");
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '仁和诊所', 2)");
        run->execute("update BM_YP set JF_FLAG = 'T', DZ_FLAG = 'T'");
        run->execute("insert into DJQ_ZB (PH, MZ) values ('P1', 5)");
        // V0 to V39 start unused, with ZT at 0. As a voucher sale draws two of the forty, numbers
        // come up again and lead to refusals.
        for (int i = 0; i < 40; ++i)
            run->execute("insert into DJQ_MX (PH, HM, ZT) values ('P1', ?, 0)", {QString("V%1").arg(i)});
        // KYSL starts equal to KCSL, and KCJE at quantity times cost, 60 * 8.37 = 502.2 for B2.
        // The final checks need rows that agree from the start.
        const auto stock = [this](const QString& drug, const QString& batch, double quantity, double cost) {
            run->execute(
                "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
                "values ('01', '0101', '中心仓', ?, ?, ?, ?, ?, ?, 730, ?)",
                {drug, batch, quantity, quantity, quantity * cost, cost, FormDM->BusinessDate.addDays(300)});
        };
        stock("A1", "B1", 40, 8);
        stock("A1", "B2", 60, 8.37);
        stock("A2", "C1", 80, 5.13);
        stock("M1", "", 200, 1);
        FormDM->DefaultSettlementCode = methodOf(0);
        FormDM->PointsPerCashUnit = 10;
    }
    QString methodOf(int kind) {
        return run->value("select BM from BM_JSFS where LX = ? and QY_FLAG = 'T' order by BM", {kind})
            .toString();
    }
    // Gives 0 to limit - 1, so limit must be above 0: below(2) is an even chance, and below(4) ==
    // 0 is one in four.
    int below(int limit) { return int(random.bounded(limit)); }

    void fill(SalesDocument& document) {
        document.enterPartner(below(2) ? "30001" : "20001", false, asker);
        for (int lines = 1 + below(3); lines > 0; --lines) {
            document.enterScan(QStringList{"6901", "6902", "6903", "6904"}[below(4)], asker);
            document.enterScan("+" + QString::number(1 + below(6)), asker);
        }
        if (below(4) == 0) {
            document.head().set("TJE", 0.01 * below(100));
            document.fieldChanged("TJE");
        }
    }
    void choose(SalesDocument& document, int method, const char* field, double amount) {
        document.head().set("JSFSBM", methodOf(method));
        document.fieldChanged("JSFSBM");
        document.head().set(field, amount);
        document.fieldChanged(field);
    }
    void sell() {
        Sale sale;
        sale.startNew();
        fill(sale);
        const double due = sale.head().number("YJS");
        const int method = sale.isMember() ? QList{0, 2, 4, 8}[below(4)] : QList{0, 4}[below(2)];
        // Kind 0 is given anything from 9 short to 10 over; the other kinds fall 0 to 1.99 short,
        // so some sales stay partly open.
        choose(sale, method, "SK", method == 0 ? due + 10 - below(20) : snapped(due - 0.01 * below(200)));
        // The two numbers may be equal or already spent. This needs the settlement row that
        // choose() has just brought about.
        if (method == 4)
            sale.settlement.at(0).set("PH", QString("V%1,V%2").arg(below(40)).arg(below(40)));
        keep(sale);
    }
    void takeBack() {
        SalesReturn back;
        back.startNew();
        const bool copies = below(2) && !sold.isEmpty();
        if (!copies)
            fill(back);
        else if (const QString sale = sold[below(int(sold.size()))];
                 !refusalOf([&] { back.copySale(sale); }).isEmpty()) // all of it has come back
            return;
        // A return that was filled freely may lack a batch. It gets one that is in stock, with the
        // same expiry day 300 days on, while copied lines that have a batch keep it.
        for (int i = 0; i < back.lines.count(); ++i)
            if (const Row line = back.lines.at(i); line.text("CB") == "A" && line.isEmpty("SCPH")) {
                type(back, line, "SCPH", line.text("YPBM") == "A1" ? "B1" : "C1");
                type(back, line, "YXQZ", FormDM->BusinessDate.addDays(300).toString(Qt::ISODate));
            }
        choose(back, back.isMember() && below(2) ? 2 : 0, "XJS",
               snapped(back.head().number("YJS") / (1 + below(3))));
        keep(back);
    }
    // Some are undone at once, and some of those are posted once more.
    void keep(SalesDocument& document) {
        // A document counts by the state it ends in, so one that is undone and not posted again
        // adds to refused. Posting, undoing and posting again must leave the same balances as
        // posting once.
        const QString refusal = audit(document);
        if (refusal.isEmpty() && below(4) == 0 && unaudit(document).isEmpty() && below(2))
            audit(document);
        (document.isAudited() ? posted : refused)++;
        if (document.isAudited() && document.kind.code == "XSD")
            sold << document.number();
        else if (document.isOpen() && !document.isAudited() && !document.isNew() && below(2))
            document.remove();
    }

    // What posted sales have in a field, less what posted returns have.
    double net(const QString& field, const QString& customer) {
        const auto sum = [&](const char* table) {
            return run
                ->value(QString("select sum(%1) from %2 where SH = 'T' and DWBM = ?").arg(field, table),
                        {customer})
                .toDouble();
        };
        return snapped(sum("XSD_ZB") - sum("XTD_ZB"));
    }
    double moved(const QString& field, const RowView& stock) {
        const auto sum = [&](const QString& kind) {
            return run
                ->value(QString("select sum(M.%1) from %2_MX M join %2_ZB Z on Z.ID = M.ID where Z.SH = 'T' "
                                "and M.YPBM = ? and M.SCPH = ? and M.CKBM = ?")
                            .arg(field, kind),
                        {stock.value("YPBM"), stock.value("SCPH"), stock.value("CKBM")})
                .toDouble();
        };
        // The sign is the reverse of net(): what comes back adds to the stock, what is sold takes
        // from it.
        return snapped(sum("XTD") - sum("XSD"));
    }
    Dataset stockRows() {
        return FormDM->MainConnection->select("select YPBM, SCPH, CKBM, KCSL, KYSL, KCJE from KC_KCDTB", {},
                                              "KC_KCDTB");
    }

    // What each way of payment got; anything else but a payment may only lower it.
    static QMap<QString, double> paid(const Sale& sale) {
        QMap<QString, double> ways;
        for (int i = 0; i < sale.settlement.count(); ++i)
            ways[sale.settlement.at(i).text("MC")] += sale.settlement.at(i).number("JSJE");
        return ways;
    }
    void assign(Sale& sale) {
        SalePayment payment(sale);
        for (const int kind : {0, 1, 6})
            if (const Row line = payment.lines.find({{"LX", kind}}); below(2)) {
                // due() is asked anew for each way, after amountChanged() has reported the one
                // before. A way gets all of it, a half, a third or a quarter, and not less than 0.
                line.set("SK", std::max(0.0, RoundMoney(payment.due() / (1 + below(4)))));
                payment.amountChanged(line);
            }
        payment.finish();
    }
    void changeAnything(Sale& sale) {
        const int what = below(4);
        if (what == 0) {
            sale.save(SaveMode::Button);
            sale.open(sale.number());
        } else if (what == 1) {
            // Undone at once, so that the steps after this one meet a sale that can still be
            // changed.
            if (audit(sale).isEmpty())
                unaudit(sale);
        } else {
            sale.enter(sale.lines.at(0), "XS", QString::number(1 + below(9)), asker);
        }
    }

    QRandomGenerator random{20261226};
    QStringList sold;
    int posted = 0, refused = 0;
};
INSTANTIATE_ON_BOTH(Mix);

TEST_P(Mix, BalancesAgreeWithTheDocuments) {
    const Dataset before = stockRows();
    for (int i = 0; i < 120; ++i)
        below(3) ? sell() : takeBack();
    // Without these lower bounds, a run in which nearly everything is refused would pass with
    // hardly anything compared.
    EXPECT_GT(posted, 60);
    EXPECT_GT(refused, 5) << "more than there is, vouchers that are used up";

    const Dataset now = stockRows();
    for (int i = 0; i < now.count(); ++i) {
        const RowView row = now.at(i);
        const RowView was = before.find(
            {{"YPBM", row.value("YPBM")}, {"SCPH", row.value("SCPH")}, {"CKBM", row.value("CKBM")}});
        // A row that was not there at the start counts from 0. If B1 begins at 40, 6 are sold and
        // 2 come back, 40 + (2 - 6) = 36 is expected.
        const auto expected = [&](const char* field, const char* line) {
            return snapped((was ? was.number(field) : 0) + moved(line, row));
        };
        SCOPED_TRACE(qPrintable(row.text("YPBM") + " " + row.text("SCPH")));
        EXPECT_EQ(row.number("KCSL"), expected("KCSL", "SL"));
        EXPECT_EQ(row.number("KYSL"), row.number("KCSL"));
        EXPECT_EQ(row.number("KCJE"), expected("KCJE", "XSCB"));
    }

    for (const char* customer : {"30001", "20001"}) {
        const Dataset partner =
            FormDM->MainConnection->select("select * from BM_WLDW where BM = ?", {customer}, "BM_WLDW");
        const RowView row = partner.at(0);
        SCOPED_TRACE(customer);
        // The difference is compared, so it does not matter on which of the two sides a return is
        // booked.
        EXPECT_EQ(snapped(row.number("YINSYE") - row.number("YINFYE")), net("WJS", customer));
        if (row.integer("DWLX") != 3)
            continue;
        EXPECT_EQ(row.number("LJXF"), net("YJS", customer));
        EXPECT_EQ(row.number("LJJF"), net("BCJF", customer));
        EXPECT_EQ(row.number("SYJF"), snapped(net("BCJF", customer) - net("DXJF", customer)));
        EXPECT_EQ(row.number("CARD_YE"), snapped(500 - net("CZJE", customer)));
        EXPECT_EQ(row.number("YUSYE"), row.number("CARD_YE"));
    }

    QStringList used, paidWith;
    const Dataset vouchers = FormDM->MainConnection->select("select HM, ID from DJQ_MX where ZT = 1");
    for (int i = 0; i < vouchers.count(); ++i)
        used << vouchers.at(i).text("ID") + " " + vouchers.at(i).text("HM");
    const Dataset payments =
        FormDM->MainConnection->select("select J.ID, J.PH from XSD_JS J join XSD_ZB Z on Z.ID = J.ID where "
                                       "Z.SH = 'T' and J.LX = 4 and J.JSJE <> 0");
    // One payment may name several vouchers, separated by commas, and each is paired with its
    // sale. A number given twice would stand here twice but once in used, so such a sale must not
    // get through.
    for (int i = 0; i < payments.count(); ++i)
        for (const QString& number : payments.at(i).text("PH").split(','))
            paidWith << payments.at(i).text("ID") + " " + number;
    used.sort();
    paidWith.sort();
    EXPECT_GT(used.size(), 3);
    EXPECT_EQ(used, paidWith);
}

// Corrected, saved and taken up again in whatever order.
TEST_P(Mix, NothingIsPaidThatNobodyGave) {
    for (int i = 0; i < 25; ++i) {
        Sale sale;
        sale.startNew();
        fill(sale);
        sale.enter("JSFSBM", methodOf(PaidBy::SeveralAccounts), asker);
        // Until the first assignment both limits are 0, so a fresh sale may hold no payment. A way
        // that is missing from given counts as 0 too, because operator[] inserts it with that
        // value.
        QMap<QString, double> given;
        double most = 0; // a correction to less may be taken back
        for (int step = 0; step < 12; ++step) {
            const bool pays = below(3) == 0;
            // A refused assignment leaves the old limits in force, and the sale is checked after a
            // refused step just as after one that went through.
            const bool isDone = refusalOf([&] { pays ? assign(sale) : changeAnything(sale); }).isEmpty();
            if (pays && isDone) {
                given = paid(sale);
                most = sale.head().number("XJS");
            }
            EXPECT_LE(sale.head().number("XJS"), most);
            EXPECT_EQ(sale.head().number("XJS"), snapped(sale.settlement.sum("JSJE")));
            for (const auto& [way, amount] : paid(sale).asKeyValueRange())
                EXPECT_LE(amount, given[way]) << qPrintable(way);
        }
    }
}

} // namespace
