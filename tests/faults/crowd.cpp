/*
 * Lets ten processes work on one small stock and one receipt at the same moment. Eight sell random
 * baskets through sellOut until nothing is left, two audit and take back the same receipt through
 * quarrel. Each answers with a number, or with the text of a refusal that shouldn't have happened.
 * The test then compares the sums of these answers with the tables, so a sale or posting that
 * counted twice or got lost shows up.
 */
#include "counter/checkout.h"
#include "purchase/goodsreceipt.h"
#include "stock/opening/opening.h"
#include "tests/faults/pharmacy.h"

#include <QRandomGenerator>

namespace {

// Sells baskets of what there is until there is nothing; answers how many.
QString sellOut(quint32 seed) {
    QRandomGenerator random(seed);
    ScriptedAsker asker;
    Sale sale;
    sale.options.atCounter = true;
    int sold = 0;
    QStringList left{"6901", "6902"};
    while (!left.isEmpty()) {
        const QString refusal = refusalOf([&] {
            sale.startNew();
            // This drug goes into each basket but isn't in left, so the loop doesn't wait for it
            // to run out.
            sale.enterScan("6903", asker);
            for (int lines = 1 + int(random.bounded(3)); lines > 0; --lines) {
                const QString code = left[random.bounded(left.size())];
                if (refusalOf([&] { sale.enterScan(code, asker); }) == "无符合条件的药品！") {
                    left.removeAll(code);
                    // Leaves only the lambda: the basket is dropped unsold, the refusal stays
                    // empty and the loop starts another, unless this was the last code.
                    return;
                }
                sale.enterScan("+" + QString::number(1 + random.bounded(3)), asker);
            }
            // Counts a basket only after checkOut has returned; if it throws, nothing is added.
            sold += checkOut(sale, asker, [] { return true; });
        });
        // Somebody else was quicker: after the drug was found, or before it was posted.
        if (!refusal.isEmpty() && !refusal.contains("将为负数") && !refusal.contains("的库存不够"))
            return refusal;
    }
    return QString::number(sold);
}

// Audits the document and takes it back again and again, as does somebody else; answers by how much more
// often it was audited.
QString quarrel(const QString& number) {
    ScriptedAsker asker;
    int balance = 0;
    for (int i = 0; i < 12; ++i) {
        // Opened anew each time, because the other one may have changed the state. It can still
        // change between this and post(), which is the one refusal allowed.
        GoodsReceipt receipt;
        receipt.open(number);
        const Posting posting = receipt.isAudited() ? Posting::Unaudit : Posting::Audit;
        const QString refusal = refusalOf([&] { receipt.post(posting, asker); });
        // An audit counts 1 and its undoing -1. One worker may answer 3 and the other -2: together
        // 1, and the receipt must be audited.
        if (refusal.isEmpty())
            balance += posting == Posting::Audit ? 1 : -1;
        else if (!refusal.contains("已被其他用户"))
            return refusal;
    }
    return QString::number(balance);
}

const Worker workstation("workstation", [](const QStringList& words) {
    const Workstation workstation(words);
    FormDM->SalesPriceField = "YJ";
    Worker::awaitOthers();
    // Sellers have an empty fourth word and use their employee number as the seed, so their
    // baskets differ but repeat from run to run.
    return words[3].isEmpty() ? sellOut(words[2].toUInt()) : quarrel(words[3]);
});

struct Crowd : DocumentTest {
    // A1 and A2 have 100 pieces each. A posted basket holds at least one of them, so there are at
    // most 200, and the 300 of M1 last.
    void stockLittle() {
        run->execute("update BM_YP set YXQX = 0, JYFL = ''");
        OpeningStock stock;
        stock.startNew();
        enterHeader(stock, {{"BMBM", "01"}});
        for (const auto& [drug, batch, quantity] :
             {std::tuple("A1", "B1", 60), {"A1", "B2", 40}, {"A2", "C1", 50}, {"A2", "C2", 50}})
            enterLine(stock, drug, {{"SCPH", batch}, {"SL", quantity}, {"DJ", 1}});
        enterLine(stock, "M1", {{"SL", 300}});
        ASSERT_EQ(audit(stock), "");
    }
};
INSTANTIATE_ON_BOTH(Crowd);

TEST_P(Crowd, NothingIsSoldOrPostedTwice) {
    stockLittle();
    GoodsReceipt receipt;
    receipt.startNew();
    enterHeader(receipt, {{"DWBM", "10002"}, {"JSFSBM", "01"}});
    receipt.enterDrug("6904", DrugEntry::Scanned, asker);
    receipt.enterDrug("6903", DrugEntry::Scanned, asker);
    receipt.save(SaveMode::Button);

    QList<QStringList> words;
    for (int i = 1; i <= 10; ++i)
        words << (addressOf(run->set)
                  << QString("00%1").arg(i, 2, 10, QChar('0')) << (i <= 8 ? QString() : receipt.number()));
    const QStringList answers = workstation.runTogether(words);
    int sold = 0, audited = 0;
    for (int i = 0; i < answers.size(); ++i) {
        // A refusal text is no number: toInt adds 0 for it and clears this flag, and the text is
        // printed.
        bool isNumber;
        (i < 8 ? sold : audited) += answers[i].toInt(&isNumber);
        EXPECT_TRUE(isNumber) << answers[i].toStdString();
    }
    EXPECT_EQ(count("XSD_ZB where SH = 'T'"), sold);
    // Exactly nothing: more would mean that sellers gave up early, less that a piece was sold
    // twice.
    EXPECT_EQ(run->value("select sum(KCSL) from KC_KCDTB where YPBM in ('A1', 'A2')").toDouble(), 0);
    EXPECT_EQ(count("RKD_ZB where SH = 'T'"), audited);
    expectSoundBooks();
}

} // namespace
