/*
 * Tests how goods with a code on each pack are sold and taken back at the counter. The fixture
 * stores two batches with a coded pack each and starts one Sale, which the tests fill by scans and
 * post with audit. A scanned code settles the batch and is refused while its pack is out, so
 * sales, returns and moves between shops build on each other through the movements in the
 * database. linesOfSale turns the lines and the amount due into one text to compare.
 */
#include "core/rules/rounding.h"
#include "sales/orders/salesorder.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Three boxes of A1 are left of batch B1, the others are of B2. Each has a code.
struct Packs : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
        // B1 has 100 days left and B2 200, and a quantity is taken from B1 first: 4 pieces become
        // 3 of B1 and 1 of B2.
        for (const auto& [drug, batch, quantity] :
             {std::tuple("A1", "B1", 3), {"A1", "B2", 5}, {"M1", "", 100}})
            run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, YXQX, YXQZ) "
                         "values ('01', '0101', ?, ?, ?, ?, 730, ?)",
                         {drug, batch, quantity, quantity,
                          FormDM->BusinessDate.addDays(QString(batch) == "B1" ? 100 : 200)});
        for (const auto& [pack, batch] :
             {std::pair("81234560000000000001", "B1"), {"81234560000000000002", "B2"}})
            run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, YPBM, SCPH, BMBM, ZT, SH) values "
                         "('RKD', 'R1', ?, 'A1', ?, '01', 1, 'T')",
                         {pack, batch});
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        sale.emplace();
        sale->options.atCounter = true;
        sale->options.mergesRepeated = true;
        sale->startNew();
    }
    void TearDown() override {
        // The sale was made after the base's SetUp, so it has to go before the base's TearDown.
        sale.reset();
        DocumentTest::TearDown();
    }
    QString linesOfSale() {
        QStringList lines;
        for (int i = 0; i < sale->lines.count(); ++i) {
            const RowView line = sale->lines.at(i);
            lines << QString("%1 %2 %3").arg(line.text("YPBM"), line.text("SCPH"), line.text("SL"));
        }
        // M1 has no batch, which leaves two spaces inside its part of the text.
        return lines.join(", ") + ": " + ShortestNumber(sale->head().number("YJS"));
    }
    std::optional<Sale> sale;
};
INSTANTIATE_ON_BOTH(Packs);

TEST_P(Packs, OneMoreThanTheBuyerMayHaveIsNotOnTheSale) {
    run->execute("update BM_YP set XGSL = 1 where BM = 'A1'");
    sale->enterScan("81234560000000000002", asker);
    run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, YPBM, SCPH, BMBM, ZT, SH) values "
                 "('RKD', 'R1', '81234560000000000003', 'A1', 'B2', '01', 1, 'T')");
    const QString refusal = refusalOf([&] { sale->enterScan("81234560000000000003", asker); });
    EXPECT_TRUE(refusal.contains("限购1盒"));
    // The refused pack must leave nothing behind, or the posting would still find more than the
    // one piece allowed.
    sale->enterScan("+1", asker);
    EXPECT_EQ(audit(*sale), "");
}

TEST_P(Packs, OfTwoBatchesCostWhatWasAgreedInTheirOrder) {
    FormDM->SupervisionCodeRequired = true;
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
    SalesOrder order;
    order.startNew();
    order.enterPartner("20001", false, asker);
    order.enterScan("6901", asker);
    order.enterScan("+3", asker);
    // 20 for 3 pieces has no exact unit price: 6.67 × 3 would be 20.01. When the scans split the
    // copied pieces into 1 of B1 and 2 of B2, the lines still have to add up to 20.
    type(order, order.lines.at(0), "JE", "20");
    ASSERT_EQ(audit(order), "");
    sale->copyLines("XDD", order.number(), asker);
    for (const char* pack : {"81234560000000000001", "81234560000000000002"})
        sale->enterScan(pack, asker);
    EXPECT_EQ(linesOfSale(), "A1 B1 1, A1 B2 2: 20");
}

TEST_P(Packs, ComeBackOnTheLinesThatWereCopiedForThem) {
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    for (const char* pack : {"81234560000000000001", "81234560000000000002"})
        sale->enterScan(pack, asker);
    ASSERT_EQ(audit(*sale), "");
    SalesReturn back;
    back.options.atCounter = true;
    back.startNew();
    back.copySale(sale->number());
    // copySale has already brought both lines, so the code has to find the one of B2 instead of
    // adding a third. The 24 are two packs at 12.
    back.enterScan("81234560000000000002", asker);
    EXPECT_EQ(back.lines.count(), 2);
    EXPECT_EQ(back.head().number("YJS"), 24) << "what was paid";
    EXPECT_EQ(back.codes.at(0).text("SCPH"), "B2");
    back.removeLine(back.lines.at(0));
    ASSERT_EQ(audit(back), "");
    sale->startNew();
    sale->enterScan("81234560000000000002", asker);
    EXPECT_EQ(linesOfSale(), "A1 B2 1: 12");
}

TEST_P(Packs, CanBeSoldAgainOnceTheirGoodsAreBack) {
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    const char* pack = "81234560000000000001";
    // Gives the refusal of the scan or, if there was none, that of the posting. The new document
    // stays in sale, and takeBack finds by its number what to return.
    const auto sell = [&] {
        sale->startNew();
        const QString refusal = refusalOf([&] { sale->enterScan(pack, asker); });
        return refusal.isEmpty() ? audit(*sale) : refusal;
    };
    const auto takeBack = [&](bool isScanned) {
        SalesReturn back;
        back.options.atCounter = true;
        back.startNew();
        back.copySale(sale->number());
        if (isScanned)
            back.enterScan(pack, asker);
        return audit(back);
    };
    ASSERT_EQ(sell(), "");
    EXPECT_TRUE(sell().contains("已出库"));
    // The refused attempt has left an unposted document in sale, so the last stored one is opened
    // for takeBack.
    sale->open(run->value("select max(ID) from XSD_ZB").toString());
    for (const bool isScanned : {false, true, false}) {
        ASSERT_EQ(takeBack(isScanned), "");
        EXPECT_EQ(sell(), "") << isScanned;
    }
    EXPECT_TRUE(sell().contains("已出库"));

    // Or in the next shop.
    sale->open(run->value("select max(ID) from XSD_ZB").toString());
    ASSERT_EQ(takeBack(false), "");
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    // SJ lies far ahead, so leaving 01 and arriving in 02 are the latest movements of the pack.
    // Stock and user then move to 02 as well, where it is sold.
    for (const auto& [step, shop, state] : {std::tuple("DCD", "01", 2), {"DRD", "02", 1}})
        run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, YPBM, BMBM, ZT, SH, SJ) values "
                     "(?, 'T', ?, 'A1', ?, ?, 'T', '2099-01-01 00:00:00')",
                     {step, pack, shop, state});
    run->execute("update KC_KCDTB set BMBM = '02', CKBM = '0201'");
    FormDM->UserDeptCode = "02";
    EXPECT_EQ(sell(), "");
}

// A quantity that was spread over batches is one, until somebody makes something else of a line.
TEST_P(Packs, WhatBecameOfALineOutlastsTheNextQuantity) {
    // Before change runs there are 3 of B1 and 1 of B2. The last scan then shows which lines still
    // count as one quantity.
    const auto after = [&](const std::function<void()>& change, const QString& scanned) {
        sale->startNew();
        sale->enterScan("6901", asker);
        sale->enterScan("+4", asker);
        change();
        sale->enterScan(scanned, asker);
        return linesOfSale();
    };
    const auto typed = [&](int line, const char* field, const char* text) {
        // line, field and text are captured by value because the inner lambda outlives this call;
        // references to the parameters would dangle.
        return [&, line, field, text] { type(*sale, sale->lines.at(line), field, text); };
    };
    const auto scans = [&](const char* text) { return [&, text] { sale->enterScan(text, asker); }; };
    // An untouched spread is replaced as a whole, so "+2" leaves 2 of B1. Once the second line has
    // become M1, "+1" concerns that line alone: 3 × 12 + 2 = 38.
    EXPECT_EQ(after([] {}, "+2"), "A1 B1 2: 24");
    EXPECT_EQ(after(scans("10.5"), "+4"), "A1 B1 3, A1 B2 1: 42");
    EXPECT_EQ(after(scans("10.5"), "6903"), "A1 B1 3, A1 B2 1, M1  1: 44") << "each at the price agreed on";
    EXPECT_EQ(after(typed(1, "YPBM", "M1"), "+1"), "A1 B1 3, M1  1: 38");
    // The 3 of B1 are free, so the piece scanned next joins B2 and 2 × 12 = 24 are due. In the
    // case after it, the scanned packs replace the 4 typed before, one piece for each code.
    EXPECT_EQ(after(typed(0, "ZP", "T"), "6901"), "A1 B1 3, A1 B2 2: 24") << "only those were given away";
    EXPECT_EQ(after(scans("81234560000000000002"), "81234560000000000001"), "A1 B1 1, A1 B2 1: 24");
}

} // namespace
