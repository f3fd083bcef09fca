/*
 * Checks what promotion schemes and kits add to a sale or take off it, and what of that survives
 * saving, posting, correcting and returning. Tests usually write a scheme or a kit into the
 * database, scan drugs into a Sale, and compare its lines or the sum due, YJS, with figures worked
 * out by hand. The fixture supplies the stock, a helper that replaces the scheme, and a printout
 * of the lines as short texts. Order matters: the scheme has to be stored before the drug is
 * scanned, and a sale is posted with audit before a SalesReturn copies it. Gifts, money off and
 * parts of kits stand as lines of their own, so positions such as lines.at(1) depend on the order
 * of scanning.
 */
#include "masterdata/lookup/supervision.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// M1 costs 2, N1 3 and A1 12.
struct Promotions : DocumentTest {
    // M1 and A1 get 100 pieces each in warehouse 0101, under an empty batch. A2 gets no stock
    // here, so tests about batches bring their own without interference.
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base set-up only returns from that function, so it has to be asked about
        // here before the database is touched.
        if (IsSkipped())
            return;
        for (const char* drug : {"M1", "A1"})
            run->execute(
                "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values ('01', '0101', ?, '', "
                "100, 100)",
                {drug});
        run->execute("update BM_YP set CB_FLAG = 'M', YXQX = 0 where BM = 'A1'");
        FormDM->SalesPriceField = "YJ";
    }
    // Terms as "MZSL=3 ZSSL=1", for the drug.
    void promote(const QString& drug, const QString& terms) {
        // Both tables are emptied first, so a second call replaces the former scheme instead of
        // adding to it. A test that needs two schemes at once has to insert the second one itself,
        // after this call.
        run->execute("delete from BM_ZPCX");
        run->execute("delete from YP_ZPCX");
        // Start and end are both the business date, so the scheme runs on that day and a test can
        // end it by moving JZSJ back.
        run->execute("insert into BM_ZPCX (BM, LX, QSSJ, JZSJ) values ('S', '0', ?, ?)",
                     {FormDM->BusinessDate, FormDM->BusinessDate});
        run->execute("insert into YP_ZPCX (YPBM, ZPCX) values (?, 'S')", {drug});
        // A column name can't be bound as a parameter, so it is joined into the statement, while
        // the value is bound. Terms must be parted by exactly one space: an empty term would give
        // a statement without a column.
        for (const QString& term : terms.split(' '))
            run->execute("update BM_ZPCX set " + term.section('=', 0, 0) + " = ?", {term.section('=', 1)});
    }
    // The ID holds the first seven digits of the 20-digit codes that the tests scan, which is how
    // such a code leads to A1. Call it before scanning.
    void requireCodesOfA1() {
        run->execute("update BM_YP set JG_FLAG = 'T', ID = '8123456' where BM = 'A1'");
        FormDM->SupervisionCodeRequired = true;
    }
    // "M1 3 6" is a line with 3 pieces for 6.00.
    static QStringList linesOf(const Sale& sale) {
        QStringList result;
        for (int i = 0; i < sale.lines.count(); ++i) {
            const RowView line = sale.lines.at(i);
            // QString::number drops needless zeros, so 6.00 reads "6" and a gift reads "A1 1 0".
            // Money off is a line with no pieces and a negative sum, as "M1 0 -1".
            result << line.text("YPBM") + " " + QString::number(line.number("SL")) + " " +
                          QString::number(line.number("HJ"));
        }
        return result;
    }
    // The texts are entered one after the other, and "+5" sets the quantity of the line scanned
    // before it. It does not add: "6903", "+5" makes 5 pieces, not 6.
    void scan(Sale& sale, const QStringList& texts) {
        for (const QString& text : texts)
            sale.enterScan(text, asker);
    }
};
INSTANTIATE_ON_BOTH(Promotions);

// Five M1 cost 10. With YQFB=F the tenth is taken off the whole 10, which is 1; with T it is taken
// off the full multiples, two times 2 pieces or 8.00, which is 0.8. Where both MZSL=10 and MZJE=4
// are set, the amount that is reached suffices. Five times 3 would be 15, and the tier of 30 is
// more still, so both stop at 10.
TEST_P(Promotions, TakeOffWhatTheyPromiseAndNeverMoreThanTheGoodsCost) {
    const struct {
        QString terms, quantity;
        double off;
    } cases[] = {
        {"MZSL=2 ZSZK=0.1 YQFB=F", "+5", 1},
        {"MZSL=2 ZSZK=0.1 YQFB=T", "+5", 0.8},
        {"MZJE=4 ZSZK=0.1 YQFB=T", "+5", 0.8}, // two times 4.00
        {"MZSL=10 MZJE=4 ZSZK=0.1 YQFB=T", "+5", 0.8},
        {"MZSL=1 ZSZK=8", "+5", 10},
        {"MZSL=1 ZSJE=3", "+5", 10},
        {"LX=1 JE1=10 ZS1=3", "+5", 3},
        {"LX=1 JE1=1 ZS1=30", "+5", 10},
        {"MZSL=2 ZPBM=A1 ZPSL=0", "+5", 0},
    };
    for (const auto& is : cases) {
        promote("M1", is.terms);
        Sale sale;
        sale.startNew();
        scan(sale, {"6903", is.quantity});
        EXPECT_DOUBLE_EQ(sale.head().number("YJS"), 10 - is.off) << is.terms.toStdString();
        // Matters for the last case: a gift of no pieces must not leave an empty line behind.
        EXPECT_FALSE(sale.lines.find({{"YPBM", "A1"}}));
    }
}

// Whatever is on the same slip besides: what was agreed once has had its promotion.
TEST_P(Promotions, CopiedDrugsTakeNoPart) {
    // N1 becomes a kit that brings one A1 along, at its full price of 12. The former sale has one
    // M1, which is below the two that the scheme asks for, so nothing was taken off it.
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    promote("M1", "MZSL=2 ZSJE=1");
    Sale former;
    former.startNew();
    scan(former, {"6903", "6904", "+2"});
    const QStringList copied{"M1 1 2", "N1 2 6", "A1 2 24"};
    ASSERT_EQ(linesOf(former), copied);
    ASSERT_EQ(audit(former), "");

    Sale sale;
    sale.startNew();
    // These lines are entered by hand, so they do get their promotion: two M1 earn 1 off, and N1
    // brings its part.
    scan(sale, {"6903", "+2", "6904"});
    const QStringList scanned{"M1 2 4", "M1 0 -1", "N1 1 3", "A1 1 12"};
    ASSERT_EQ(linesOf(sale), scanned);
    sale.copyLines("XSD", former.number(), asker);
    sale.enter("FS", "1", asker); // works everything out anew
    EXPECT_EQ(linesOf(sale), scanned + copied);
    sale.removeLine(sale.lines.at(2));
    EXPECT_EQ(linesOf(sale), scanned.first(2) + copied) << "the parts of a kit go with it";

    Sale later;
    later.startNew();
    later.copyLines("XSD", former.number(), asker);
    // One copied and one scanned M1 make two on the slip, but the copied one doesn't count, so the
    // scheme is not reached and there is no "M1 0 -1".
    scan(later, {"6903"});
    EXPECT_EQ(linesOf(later), copied + QStringList{"M1 1 2"});
}

TEST_P(Promotions, WhoeverTypesLessThanTheyTakeOffAddsNothingLater) {
    promote("M1", "LX=1 JE1=4 ZS1=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    // Two M1 reach the tier of 4, which would take 1 off. The cashier types 0 instead, so the full
    // 4 is due.
    sale.enter("TJE", "0", asker);
    EXPECT_EQ(sale.head().number("YJS"), 4);
    // One piece loses the tier. Withdrawing the 1 that was never taken off would make 3 of it; 2
    // is right.
    scan(sale, {"+1"});
    EXPECT_EQ(sale.head().number("YJS"), 2);
}

// Five M1 and two A1 cost 10 and 24, and the scheme of M1 takes 1 off. If 4.4 is typed, that 1
// stays with M1 and the other 3.4 is a tenth of 34, shared by the sums: M1 comes back for 10 - 1 -
// 1 = 8 and A1 for 24 - 2.4 = 21.6. If 0 is typed, neither bears anything.
TEST_P(Promotions, WhatTheyTakeOffComesBackWithTheirOwnDrugs) {
    promote("M1", "LX=1 JE1=4 ZS1=1");
    const struct {
        const char* off; // somebody took off more, or nothing
        QMap<QString, double> refunds;
    } cases[] = {
        {"1", {{"M1", 9}, {"A1", 24}}}, {"4.4", {{"M1", 8}, {"A1", 21.6}}}, {"0", {{"M1", 10}, {"A1", 24}}}};
    for (const auto& [off, refunds] : cases) {
        Sale sale;
        sale.startNew();
        scan(sale, {"6903", "+5", "6901", "+2"});
        sale.enter("TJE", off, asker);
        ASSERT_EQ(audit(sale), "");
        // Only the return of M1 is posted. That leaves A1 to be returned in both rounds, and the
        // second shows that its refund doesn't shift once M1 has come back.
        for (const QString drug : {"A1", "M1", "A1"}) { // also after the other came back
            SalesReturn back;
            back.startNew();
            back.copySale(sale.number());
            // Goes backwards, so that removing a line doesn't move those still to be looked at.
            for (int i = back.lines.count() - 1; i >= 0; --i)
                if (back.lines.at(i).text("YPBM") != drug)
                    back.removeLine(back.lines.at(i));
            EXPECT_DOUBLE_EQ(back.head().number("YJS"), refunds[drug]) << off << drug.toStdString();
            if (drug == "M1")
                ASSERT_EQ(audit(back), "");
        }
    }

    // Also of a member, whose lower price misses no tier, and whatever was let off when he paid.
    promote("M1", "LX=1 JE1=10 ZS1=3");
    // At 1.9 the five M1 cost the member 9.5, which is below the tier of 10, yet the scheme still
    // counts for him. Whatever it takes off belongs to M1, so A1 must come back for its full 24.
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYJG) values ('30001', '张三', 3, '会员价')");
    run->execute("update BM_YP set HYJ = 1.9 where BM = 'M1'");
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    scan(sale, {"6903", "+5", "6901", "+2"});
    ASSERT_EQ(audit(sale), "");
    // The second round records 3.35 let off on payment. That is a tenth of 9.5 + 24 = 33.5, so A1
    // bears 2.4 of it and comes back for 21.6. The return of the first round was not posted and
    // takes nothing away from the second.
    for (const double later : {0.0, 3.35}) {
        if (later > 0) {
            run->execute("insert into SKD_ZB (ID, SH, ZJE, TJE) values ('P', 'T', 0, ?)", {later});
            run->execute("insert into SKD_MX (ID, XH, DJLX, DJID, XJS) values ('P', 1, 'XSD', ?, ?)",
                         {sale.number(), later});
        }
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        back.removeLine(back.lines.find({{"YPBM", "M1"}}));
        EXPECT_DOUBLE_EQ(back.head().number("YJS"), later > 0 ? 21.6 : 24) << later;
    }

    // A discount keeps the one drug below its sum, and the other bears what it got.
    run->execute("insert into BM_ZPCX (BM, LX, QSSJ, JZSJ, JE1, ZS1) values ('T', '1', ?, ?, 20, 4)",
                 {FormDM->BusinessDate, FormDM->BusinessDate});
    // A1 gets its own scheme beside that of M1: 4 off from 20 on. At 90 percent M1 comes to 9 and
    // misses its tier of 10, while A1 comes to 21.6 and keeps its own, so A1 comes back for 21.6 -
    // 4 = 17.6.
    run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('A1', 'T')");
    sale.startNew();
    scan(sale, {"6903", "+5", "6901", "+2"});
    sale.enter("ZDZK", "90", asker);
    ASSERT_EQ(audit(sale), "");
    // The refund must follow what the sale took off and not the schemes of today, so they are
    // first put out of reach and then deleted. The sale is also unposted and posted again, which
    // must not work its share out anew.
    for (const char* later : {"update BM_ZPCX set JE1 = 500", "delete from BM_ZPCX"}) {
        run->execute(later);
        for (const bool isCorrected : {false, true}) {
            if (isCorrected) {
                sale.open(QString(sale.number()));
                ASSERT_EQ(unaudit(sale), "");
                ASSERT_EQ(audit(sale), "");
            }
            SalesReturn back;
            back.startNew();
            back.copySale(sale.number());
            back.removeLine(back.lines.find({{"YPBM", "M1"}}));
            EXPECT_DOUBLE_EQ(back.head().number("YJS"), 17.6) << later << isCorrected;
        }
    }
}

TEST_P(Promotions, WhatTheyTakeOffMoreOfACorrectedSaleComesBackWithTheirOwnDrugs) {
    // Two tiers: 4.00 takes 1 off and 10.00 takes 3 off. The sale is posted on the first and
    // reaches the second through its correction.
    promote("M1", "LX=1 JE1=4 ZS1=1 JE2=10 ZS2=3");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2", "6901"});
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    sale.open(QString(sale.number()));
    // Five pieces cost 10, so 3 comes off in place of the 1, not on top of it. Saving and opening
    // again before the posting makes the sale work from what was stored.
    sale.enter(sale.lines.find({{"YPBM", "M1"}}), "XS", "5", asker);
    sale.save(SaveMode::Button);
    sale.open(QString(sale.number()));
    ASSERT_EQ(audit(sale), "");
    EXPECT_DOUBLE_EQ(sale.head().number("YJS"), 10 + 12 - 3);
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    back.removeLine(back.lines.find({{"YPBM", "M1"}}));
    // The additional 2 off also belongs to M1. Spread over the sale, it would push A1 below its
    // 12.
    EXPECT_DOUBLE_EQ(back.head().number("YJS"), 12);
}

TEST_P(Promotions, WhatTheyTakeOffGoesWithTheGoodsThatAPrescriptionReplaces) {
    promote("M1", "LX=1 JE1=4 ZS1=1");
    run->execute("insert into CFD_ZB (ID, SFZT, XM) values ('R1', '4', '李四')");
    run->execute("insert into CFD_MX (ID, XH, YPBM, SL) values ('R1', 1, 'A1', 1)");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    // The prescription puts one A1 in place of the two M1. The 1 that M1 had earned must go with
    // them, otherwise 11 would be due.
    sale.takePrescription("R1", asker);
    EXPECT_EQ(sale.head().number("YJS"), 12);
}

TEST_P(Promotions, WhatAManagerTookOffIsForAllTheGoodsThatHeSaw) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYJG) values ('30001', '张三', 3, '会员价')");
    run->execute("update BM_YP set HYJ = 1.9 where BM = 'M1'");
    Sale sale;
    sale.startNew();
    // Ten M1 cost 20, of which 10 is taken off by hand; there is no scheme. The sale is then held,
    // and another employee takes it up at the counter.
    scan(sale, {"6903", "+10"});
    sale.enter("TJE", "10", asker);
    sale.save(SaveMode::Button);
    run->becomeEmployee("0007", {}, "'XSD1','XSD2'", "'01'", "'SEE_ALL_DJ','POS_DeleteYP'");
    Sale held;
    held.options.atCounter = true;
    held.open(sale.number());
    // With six pieces there are fewer goods than the 10 was granted for, so the full 12 is due.
    // Back at ten it counts again, and with twenty it stays at 10: 40 - 10 = 30. The steps run on
    // the same sale, so the amount must be remembered while it is suspended.
    for (const auto& [quantity, due] : {std::pair("+6", 12), {"+10", 10}, {"+20", 30}, {"+10", 10}}) {
        scan(held, {quantity});
        EXPECT_EQ(held.head().number("YJS"), due) << quantity;
    }
    held.enterPartner("30001", false, asker);
    // Ten at 1.9 are 19, less 10. A lower price is not a smaller quantity, so the 10 stays.
    EXPECT_EQ(held.head().number("YJS"), 9) << "they only cost less";
    held.removeLine(held.lines.at(0));
    // The same drug in the same quantity, but on a new line. The 10 was for the goods that were
    // there, so the full 19 is due.
    scan(held, {"6903", "+10"});
    EXPECT_EQ(held.head().number("YJS"), 19) << "somebody else's";
}

TEST_P(Promotions, AMembersPriceMissesNoneThatOthersGet) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, SYJG) values ('30001', '张三', 3, '会员价')");
    run->execute("update BM_YP set HYJ = 1.9 where BM = 'M1'");
    // Each of these takes 3 off the ordinary 10. On the member's 9.5 the first two would not be
    // reached, and the third would count 5.00 once and take off just 1.5.
    for (const char* terms : {"LX=1 JE1=10 ZS1=3", "MZJE=10 ZSJE=3", "MZJE=5 ZSZK=0.3 YQFB=T"}) {
        promote("M1", terms);
        Sale sale;
        sale.startNew();
        scan(sale, {"6903", "+5"});
        ASSERT_DOUBLE_EQ(sale.head().number("YJS"), 7) << terms;
        sale.enterPartner("30001", false, asker);
        // The line shows the member's own price, 5 times 1.9. Reaching the same 7 as before thus
        // takes 2.5 off, not 3.
        EXPECT_DOUBLE_EQ(sale.lines.at(0).number("HJ"), 9.5);
        EXPECT_DOUBLE_EQ(sale.head().number("YJS"), 7) << terms;
    }
}

// Whatever becomes of the drug that it came with.
TEST_P(Promotions, WhatComesWithADrugFollowsIt) {
    // One scheme gives a piece and the other money. Both lines hang on M1 and have to behave
    // alike.
    for (const auto& [terms, given] :
         {std::pair("MZSL=2 ZPBM=A1 ZPSL=1", "A1 1 0"), {"MZSL=2 ZSJE=1", "M1 0 -1"}}) {
        promote("M1", terms);
        Sale sale;
        sale.startNew();
        // Used twice on the same sale. The second time it also proves that nothing was left over,
        // as the list has to hold exactly these two lines.
        const auto begin = [&] {
            scan(sale, {"6903", "+2"});
            EXPECT_EQ(linesOf(sale), (QStringList{"M1 2 4", given}));
        };
        begin();
        // A scanned quantity goes to the current line, so the gift has to be made current for the
        // refusal to be about it.
        sale.lines.setCurrent(sale.lines.at(1));
        EXPECT_NE(refusalOf([&] { sale.enterScan("+9", asker); }), "");
        EXPECT_NE(refusalOf([&] { sale.enter(sale.lines.at(1), "JE", "-5", asker); }), "");
        sale.removeLine(sale.lines.at(0));
        EXPECT_EQ(linesOf(sale), QStringList()) << terms;
        begin();
        // Changing the drug in place must drop the gift just as removing the line does.
        sale.enter(sale.lines.at(0), "YPBM", "N1", asker);
        EXPECT_EQ(linesOf(sale), QStringList{"N1 1 3"}) << terms;
    }
}

TEST_P(Promotions, WhatComesWithADrugIsReplacedByNoOther) {
    promote("M1", "MZSL=1 ZPBM=A1 ZPSL=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903"});
    // With the gift as the current line, picking a drug would normally change that line. N1 has to
    // get a line of its own, and it doesn't belong to M1, so it stays when M1 and the gift go.
    sale.lines.setCurrent(sale.lines.at(1));
    sale.enterDrug("N1", DrugEntry::Picked, asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 1 2", "A1 1 0", "N1 1 3"}));
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(linesOf(sale), QStringList{"N1 1 3"});
}

TEST_P(Promotions, ACustomerGetsNothingThatHeMayNotBuy) {
    // JYFW limits what this customer may buy. M1 falls within it and A1 does not, and the sale
    // goes on without the gift instead of being refused.
    run->execute("insert into BM_WLDW (BM, MC, DWLX, JYFW) values ('20001', '诊所', 2, '医疗器械')");
    promote("M1", "MZSL=1 ZPBM=A1 ZPSL=1"); // which is "化学药"
    Sale sale;
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    scan(sale, {"6903"});
    EXPECT_EQ(linesOf(sale), QStringList{"M1 1 2"});
}

TEST_P(Promotions, MoneyOffWaitsForNoGoods) {
    promote("A2", "MZSL=2 ZSJE=1");
    // Brings a single piece under a batch of its own, so two A2 can only be sold from two batches.
    const auto arrive = [this](const QString& batch) {
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                     "('01', '0101', 'A2', ?, 1, 1)",
                     {batch});
    };
    arrive("B1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6902", "+2"});
    // Two are needed and one is there. The money-off line has no pieces and must not add to what
    // is lacking.
    EXPECT_EQ(audit(sale), "[布洛芬片]的库存不够，还缺1盒！");
    arrive("B2");
    EXPECT_EQ(audit(sale), "");
    // Two at 9 less 1. The drug now comes from two batches, and the 1 is still taken off once.
    EXPECT_EQ(sale.head().number("YJS"), 17);
}

TEST_P(Promotions, MoneyOffIsTheSameAfterItsCodesWereLookedAt) {
    promote("M1", "MZSL=2 ZSJE=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    sale.save(SaveMode::Button);
    sale.open(sale.number());
    sale.cellChanged(sale.lines.at(1), "UID"); // as their window does
    EXPECT_EQ(sale.head().number("YJS"), 3);
}

TEST_P(Promotions, ThePackOfAKitsPartIsScannedLikeAnyOther) {
    requireCodesOfA1();
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    Sale sale;
    sale.startNew();
    // The kit brings an A1 that has no code yet, and the first pack fills it instead of adding a
    // line. The second pack finds no part waiting and is sold as a separate A1.
    scan(sale, {"6903", "81234560000000000001"});
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 1 2", "A1 1 12"}));
    scan(sale, {"81234560000000000002"});
    EXPECT_EQ(linesOf(sale).last(), "A1 1 12") << "bought besides";
    EXPECT_EQ(sale.lines.count(), 3);
    EXPECT_EQ(audit(sale), "");
}

TEST_P(Promotions, ThePackOfAKitsPartKeepsItsBatchThoughThatHasNotEnoughForAll) {
    // The last digit completes the code, so pack + "1" belongs to B2, which has one piece, and
    // pack + "9" to B1, which has nine.
    const QString pack = "8123456000000000000"; // and how many its batch has
    FormDM->SupervisionCodeRequired = true;
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A2'");
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A2', 2)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    for (const auto& [batch, quantity] : {std::pair("B1", 9), {"B2", 1}}) {
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                     "('01', '0101', 'A2', ?, ?, ?)",
                     {batch, quantity, quantity});
        run->execute("insert into JG_JGDTB (DJLX, DJID, YPBM, SCPH, CODE, BMBM, ZT, SH) values "
                     "('RKD', '1', 'A2', ?, ?, '01', 1, 'T')",
                     {batch, pack + QString::number(quantity)});
    }
    Sale sale;
    sale.startNew();
    // The kit needs two A2 and B2 has one. The scanned pack settles the batch all the same, and
    // scanning N1 afterwards must not move the line to B1, which could supply both.
    scan(sale, {"6903", pack + "1", "6904"});
    EXPECT_EQ(sale.lines.at(1).text("SCPH"), "B2");
    scan(sale, {pack + "9"});
    EXPECT_EQ(audit(sale), "");
    // One pack left each batch: 9 - 1 = 8 and 1 - 1 = 0. Taking both from the same batch would
    // contradict the scanned codes.
    EXPECT_EQ(stock("A2", "B1").number("KYSL"), 8);
    EXPECT_EQ(stock("A2", "B2").number("KYSL"), 0);
}

TEST_P(Promotions, APackThatCameWithADrugIsForSaleAgainWithoutIt) {
    const QString pack = "81234560000000000001";
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    promote("M1", "MZSL=2 ZPBM=A1 ZPSL=1");
    for (const bool isReplaced : {false, true}) {
        Sale sale;
        sale.startNew();
        scan(sale, {"6904", "6903", "+2"});
        // The code is attached to the gift directly. When M1 goes, by removal or by being changed
        // into N1, the gift goes and must take its code along.
        AppendSupervisionCode(sale.head(), sale.lines.find({{"YPBM", "A1"}}), sale.codes, "XSD", pack, "2");
        const Row drug = sale.lines.find({{"YPBM", "M1"}});
        isReplaced ? type(sale, drug, "YPBM", "N1") : sale.removeLine(drug);
        EXPECT_EQ(sale.codes.count(), 0);
    }
}

TEST_P(Promotions, ThePacksOfAPromotedDrugAreForSaleAgainWhenTheyAreTakenOff) {
    requireCodesOfA1();
    for (const char* terms : {"MZSL=1 ZSJE=1", "MZSL=1 ZSSL=1"}) {
        promote("A1", terms);
        Sale sale;
        sale.startNew();
        // The two packs make two lines of A1, and both earn something. Removing the first must
        // release its own code and leave that of the other.
        scan(sale, {"81234560000000000001", "81234560000000000002"});
        sale.removeLine(sale.lines.at(0));
        EXPECT_EQ(sale.codes.count(), 1) << terms;
        EXPECT_EQ(sale.codes.at(0).text("CODE"), "81234560000000000002");
        // Saving checks that the codes left still fit the lines.
        EXPECT_EQ(refusalOf([&] { sale.save(SaveMode::Button); }), "");
    }
}

TEST_P(Promotions, WhatWasAddedToASupervisedDrugComesBackWithoutACode) {
    const QString pack = "81234560000000000001";
    requireCodesOfA1();
    for (const char* terms : {"MZSL=1 ZSJE=1", "MZSL=1 ZSSL=1"}) {
        promote("A1", terms);
        Sale sale;
        sale.startNew();
        scan(sale, {pack});
        // The piece or the money that was added carries no code, and the posting must not ask for
        // one: a single pack was scanned and sold.
        ASSERT_EQ(audit(sale), "");
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        EXPECT_TRUE(audit(back).contains("电子监管码")) << "of the pack that was sold";
        // One code is enough for the return as well, even where two pieces come back, because the
        // added one was sold without any.
        AppendSupervisionCode(back.head(), back.lines.at(0), back.codes, "XTD", pack, "1");
        EXPECT_EQ(audit(back), "") << terms;
    }
}

TEST_P(Promotions, ADrugThatIsPaidForAfterAllHasItsPromotionBack) {
    promote("M1", "MZSL=2 ZSJE=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    // Given away, the two M1 cost nothing, and the money off must not push the sum to -1. Paid for
    // again, they cost 4 - 1 = 3.
    for (const auto& [isFree, due] : {std::pair("T", 0), {"F", 3}}) {
        type(sale, sale.lines.at(0), "ZP", isFree);
        EXPECT_EQ(sale.head().number("YJS"), due);
    }
}

TEST_P(Promotions, ADrugThatIsAlwaysGivenAwayNeedsNoneToBeOnTheSale) {
    run->execute("update BM_YP set ZP_FLAG = 'T' where BM = 'M1'");
    promote("M1", "MZSL=2 ZSJE=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2", "6904"});
    // There is no "M1 0 -1": M1 costs nothing, so there is nothing to take off, and N1 stays at
    // its full 3.
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 2 0", "N1 1 3"}));
}

TEST_P(Promotions, ACustomerMayLeaveAGift) {
    promote("M1", "MZSL=2 ZPBM=A1 ZPSL=1");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    // The scan that follows works the sale out again, and the gift must not come back with it. The
    // refusal belongs to this line of M1, so a new line of M1 earns its gift afresh.
    sale.removeLine(sale.lines.at(1));
    scan(sale, {"6904"});
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 2 4", "N1 1 3"}));
    sale.removeLine(sale.lines.at(0));
    scan(sale, {"6903", "+2"});
    EXPECT_EQ(linesOf(sale), (QStringList{"N1 1 3", "M1 2 4", "A1 1 0"})) << "of a drug that is bought anew";
}

// Whoever may take no drug off a sale goes on without what he can't hand out.
TEST_P(Promotions, WhatIsLackingHoldsUpNoCashier) {
    promote("M1", "MZSL=1 ZPBM=A1 ZPSL=1");
    // N1 is limited to one for each customer. The employee made here may not take drugs off at the
    // counter, so a line that does disappear shows that it counted as impossible to hand out.
    run->execute("update BM_YP set XGSL = 1 where BM = 'N1'");
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6'", "'01'");
    Sale sale;
    sale.options.atCounter = true;
    sale.startNew();
    // Tries to remove the line and tells what is left, so an unchanged list means that the line
    // was kept.
    const auto takeOff = [&](int line) {
        sale.removeLine(sale.lines.at(line));
        return linesOf(sale).join(", ");
    };
    scan(sale, {"6903"});
    EXPECT_EQ(takeOff(1), "M1 1 2, A1 1 0");
    // The same gift can be taken off once its stock is gone. M1 is still there to be had, so the
    // next attempt leaves it.
    run->execute("update KC_KCDTB set KYSL = 0 where YPBM = 'A1'");
    EXPECT_EQ(takeOff(1), "M1 1 2");
    EXPECT_EQ(takeOff(0), "M1 1 2");

    scan(sale, {"6904"});
    EXPECT_NE(refusalOf([&] { scan(sale, {"6904"}); }), "") << "one for each customer";
    EXPECT_EQ(takeOff(2), "M1 1 2, N1 1 3");
    EXPECT_NE(refusalOf([&] { scan(sale, {"+9"}); }), "");
    // Nine are more than he may have, but one is not, so the line is set to nothing and kept
    // instead of being removed.
    EXPECT_EQ(takeOff(1), "M1 1 2, N1 0 0") << "he may still have one";

    // The stock is back, so the limit alone decides now: two M1 bring two A1 where one is allowed,
    // and the gift may go.
    run->execute("update KC_KCDTB set KYSL = 100");
    run->execute("update BM_YP set XGSL = 1 where BM = 'A1'");
    sale.startNew();
    scan(sale, {"6903", "+2"});
    EXPECT_EQ(takeOff(1), "M1 2 4") << "nor may he have two of them";

    FormDM->AllowNegativeStock = true; // but without a batch nothing leaves
    promote("N1", "MZSL=1 ZPBM=A2 ZPSL=1");
    sale.startNew();
    // With negative stock allowed, an empty shelf is no longer a reason. A2 can go for want of a
    // batch, while N1 stays.
    scan(sale, {"6904"});
    EXPECT_EQ(takeOff(0), "N1 1 3, A2 1 0");
    EXPECT_EQ(takeOff(1), "N1 1 3");
}

TEST_P(Promotions, WhatACustomerLeftStaysAwayAfterTheSaleWasHeld) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903"});
    // The part was left before saving, so the stored sale has to carry that decision. Otherwise
    // the scan after opening would add the A1 again.
    sale.removeLine(sale.lines.at(1));
    sale.save(SaveMode::Button);
    sale.open(sale.number());
    scan(sale, {"6904"});
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 1 2", "N1 1 3"}));
}

// Held, or posted and corrected: whatever the shop has decided since.
TEST_P(Promotions, AStoredSaleKeepsWhatItGotUntilTheDrugIsChanged) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    // The three schemes give a piece, a money line and a tier, and each meets three changes:
    // switched off, altered in its terms, and ended. In no case may opening the sale or scanning
    // another drug alter what was promised.
    for (const char* terms : {"MZSL=2 ZPBM=A1 ZPSL=1", "MZSL=2 ZSJE=1", "LX=1 JE1=4 ZS1=1"})
        for (const char* since : {"QY_FLAG = 'F'", "MZSL = 3, ZSJE = 3, ZS1 = 3", "JZSJ = '2020-01-01'"}) {
            SCOPED_TRACE(std::string(terms) + " " + since);
            promote("M1", terms);
            // The round before left the kit at two parts, so it has to be set back before the new
            // sale is scanned.
            run->execute("update YP_KB set KBSL = 1");
            Sale sale;
            sale.startNew();
            scan(sale, {"6903", "+2", "6904"});
            const QStringList before = linesOf(sale);
            const double due = sale.head().number("YJS");
            sale.save(SaveMode::Button);
            run->execute(QString("update BM_ZPCX set ") + since);
            run->execute("update YP_KB set KBSL = 2");

            sale.open(sale.number());
            scan(sale, {"6901"});
            // A1 is a purchase of its own here. M1 keeps its promotion and the kit its single
            // part, though the kit would bring two by now.
            EXPECT_EQ(linesOf(sale), before + QStringList{"A1 1 12"});
            EXPECT_DOUBLE_EQ(sale.head().number("YJS"), due + 12);
            sale.enter(sale.lines.at(0), "XS", "1", asker);
            // One M1 reaches neither the old nor the new terms, so it costs a plain 2. N1 was not
            // touched and keeps its one A1: 2 + 3 + 12 + 12 = 29.
            EXPECT_DOUBLE_EQ(sale.head().number("YJS"), 2 + 3 + 12 + 12);
        }
}

TEST_P(Promotions, ACorrectedSaleLosesWhatItsOldSchemeTookOff) {
    promote("M1", "LX=1 JE1=4 ZS1=1");
    Sale sale, corrected;
    sale.startNew();
    scan(sale, {"6903", "+2"});
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().number("YJS"), 3);
    // The new terms are out of reach, so nothing can be earned after the correction.
    run->execute("update BM_ZPCX set JE1 = 100, ZS1 = 40");
    corrected.open(sale.number());
    ASSERT_EQ(unaudit(corrected), "");
    corrected.enter(corrected.lines.at(0), "XS", "1", asker);
    // One M1 costs 2. Had the 1 of the old scheme stayed on the sale, only 1 would be due.
    EXPECT_EQ(corrected.head().number("YJS"), 2);
}

TEST_P(Promotions, APartOfAKitKeepsItsPriceWhateverItCostsByNow) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "+3"});
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    // Doubles the price of all drugs after the sale was posted. The part must follow the quantity
    // of the kit at its old 12, so two cost 24 and not 48.
    run->execute("update BM_YP set LSJ = LSJ * 2");
    for (const auto& [quantity, lines] :
         {std::pair("1", QStringList{"M1 1 2", "A1 1 12"}), {"2", {"M1 2 4", "A1 2 24"}}}) {
        sale.enter(sale.lines.at(0), "XS", quantity, asker);
        EXPECT_EQ(linesOf(sale), lines);
    }
}

TEST_P(Promotions, WhoBringsBackAPartKeepsWhatComesWithTheRest) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'A1', 2)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    // What comes back is what was given less what the remaining goods still earn. Six M1 with one
    // free for three bring two: if one is returned, the five that stay earn one, so one comes
    // back; if six are returned, both do. With MZJE=6, four M1 cost 8 and three still cost 6, so
    // the gift stays with the customer. Of three kits with two A1 each, two come back with four.
    const struct {
        const char *terms, *code, *bought, *back;
        double comesBack;
    } cases[] = {{"MZSL=1 ZPBM=A1 ZPSL=1", "6903", "+10", "5", 5},
                 {"MZSL=3 ZSSL=1", "6903", "+6", "1", 1},
                 {"MZSL=3 ZSSL=1", "6903", "+6", "3", 1},
                 {"MZSL=3 ZSSL=1", "6903", "+6", "6", 2},
                 {"MZSL=3 ZSSL=1", "6903", "+4", "1", 0}, // the fourth had earned none
                 {"MZJE=6 ZPBM=A1 ZPSL=1", "6903", "+4", "1", 0},
                 {"MZSL=9 ZSSL=1", "6904", "+3", "2", 4}}; // a kit
    for (const auto& [terms, code, bought, back, comesBack] : cases) {
        promote("M1", terms);
        Sale sale;
        sale.startNew();
        scan(sale, {code, bought});
        ASSERT_EQ(audit(sale), "");
        SalesReturn part;
        part.startNew();
        part.copySale(sale.number());
        ASSERT_EQ(part.lines.count(), 2);
        type(part, part.lines.at(0), "XS", back);
        EXPECT_EQ(part.lines.at(1).number("SL"), comesBack) << terms << back;
        // The quantity worked out is a proposal: typing 1 by hand must hold, and the return must
        // still be posted.
        type(part, part.lines.at(1), "XS", "1");
        EXPECT_EQ(part.lines.at(1).number("SL"), 1) << "he has lost the others";
        EXPECT_EQ(audit(part), "");
    }
}

TEST_P(Promotions, WhoKeepsADrugKeepsWhatCameWithIt) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'A1', 2)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    // The third figure is what comes with three pieces: three gifts at one each, one free M1 for
    // three, or six A1 from three kits.
    const struct {
        const char *terms, *code;
        double gifts;
    } cases[] = {{"MZSL=1 ZPBM=A1 ZPSL=1", "6903", 3},
                 {"MZSL=3 ZSSL=1", "6903", 1},
                 {"MZSL=9 ZSSL=1", "6904", 6}}; // a kit
    for (const auto& [terms, code, gifts] : cases) {
        promote("M1", terms);
        Sale sale;
        sale.startNew();
        scan(sale, {code, "+3"});
        ASSERT_EQ(audit(sale), "");
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        back.enterScan("6903", asker);
        back.removeLine(back.lines.at(0));
        // The gift line stays at nothing instead of vanishing, so that it can be filled again when
        // its drug is copied anew.
        EXPECT_EQ(back.lines.at(0).number("SL"), 0) << terms;
        back.copySale(sale.number());
        EXPECT_EQ(back.lines.at(0).number("SL"), gifts) << terms << ": after all he brings it";
        // After the second copy the lines are the gift, the M1 scanned by hand, and the drug of
        // the sale. Typing the drug over cuts the last one off from the sale, even where the code
        // names the same M1, so the gift falls back to 0.
        type(back, back.lines.at(2), "YPBM", "6903");
        EXPECT_EQ(back.lines.at(0).number("SL"), 0) << terms << ": it was another one";
        EXPECT_EQ(audit(back), "");
        // Posting drops the empty gift line. The two that are left were entered freely, so the
        // return no longer refers to any sale.
        EXPECT_EQ(back.lines.count(), 2) << terms;
        EXPECT_EQ(back.sourcesOf("XSD"), QStringList());
    }
}

TEST_P(Promotions, APartWithoutAQuantityHoldsUpNoSale) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 0)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903"});
    // A part with a quantity of 0 adds no line, and the kit is sold by itself.
    EXPECT_EQ(linesOf(sale), QStringList{"M1 1 2"});
}

TEST_P(Promotions, DrugsThatComeWithEachOtherDoSoOnce) {
    // M1 brings A1, and A1 brings M1. A part must not bring its own parts, or the two would call
    // each other without end, and the later scan of N1 must not add them again.
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 1), ('A1', 'M1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM in ('M1', 'A1')");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903", "6901", "6904"});
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 1 2", "A1 1 12", "A1 1 12", "M1 1 2", "N1 1 3"}));
}

TEST_P(Promotions, WhatComesFromSeveralBatchesIsGivenOnce) {
    // Two M1 bring ten A2. B1 has six and B2 eight, so neither can supply them alone.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A2', 'B1', 6, 6), ('01', '0101', 'A2', 'B2', 8, 8)");
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A2', 5)");
    for (const bool isKit : {false, true}) {
        promote("M1", isKit ? "MZSL=0" : "MZSL=1 ZPBM=A2 ZPSL=5");
        run->execute("update BM_YP set KB_FLAG = ? where BM = 'M1'", {isKit ? "T" : "F"});
        Sale sale;
        sale.startNew();
        scan(sale, {"6903", "+2"});
        const double due = sale.head().number("YJS");
        // As parts of a kit the ten A2 cost 90 on top of the 4 for M1; as a gift they cost
        // nothing.
        ASSERT_EQ(due, isKit ? 94 : 4);
        // Counts the pieces on all lines but the first, so it includes the one N1 once that has
        // been scanned.
        const auto given = [&] { return sale.lines.sum("SL") - sale.lines.at(0).number("SL"); };

        asker.yes = false; // he thinks again once the stock is known
        // Dividing by batch turns the ten into two lines, which together with M1 makes three. The
        // answer is no, so the sale stays open and divided, and the next scan must not take the
        // two lines for less than what was promised.
        sale.askAboutStock(asker);
        ASSERT_EQ(sale.lines.count(), 3);
        scan(sale, {"6904"});
        EXPECT_EQ(given(), 10 + 1);
        EXPECT_EQ(sale.head().number("YJS"), due + 3);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");
        // One M1 brings five, and the lines from the two batches have to shrink together. The sum
        // halves to 47 or 2, plus 3 for N1.
        type(sale, sale.lines.at(0), "XS", "1");
        EXPECT_EQ(given(), 5 + 1);
        EXPECT_EQ(sale.head().number("YJS"), due / 2 + 3);
        type(sale, sale.lines.at(0), "XS", "2");
        EXPECT_EQ(audit(sale), "") << "from both batches again";
        ASSERT_EQ(unaudit(sale), "");
        // Removing the line of one batch must take the other with it, or half of the refused goods
        // would stay.
        sale.removeLine(sale.lines.find({{"YPBM", "A2"}}));
        EXPECT_EQ(given(), 1) << "the customer leaves it";
        // Clears the sale away so that the next round finds the stock unused.
        sale.remove();
    }
}

TEST_P(Promotions, WhatComesWithSeveralDosesIsWholeInEachBatch) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A2', 'B1', 5, 5), ('01', '0101', 'A2', 'B2', 8, 8)");
    promote("M1", "MZSL=3 ZPBM=A2 ZPSL=10");
    Sale sale;
    sale.startNew();
    // Three doses of one M1 make the three pieces that earn ten A2. Ten can't be divided evenly by
    // three doses, so the lines must hold whole pieces: the five in B1, and five of the eight in
    // B2.
    sale.enter("FS", "3", asker);
    scan(sale, {"6903"});
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 3 6", "A2 5 0", "A2 5 0"}));
}

TEST_P(Promotions, APartThatIsNotEnteredYetKeepsTheBatchThatWasTyped) {
    FormDM->AllowNegativeStock = true;
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A2', 'B1', 2, 2)");
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A2', 3)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903"});
    // NEW is not in stock, while B1 is. When the quantity is doubled, the part has to grow to 6
    // without going back to the batch that is known.
    type(sale, sale.lines.at(1), "SCPH", "NEW");
    type(sale, sale.lines.at(0), "XS", "2");
    EXPECT_EQ(sale.lines.at(1).text("SCPH"), "NEW");
    EXPECT_EQ(sale.lines.at(1).number("SL"), 6);
}

TEST_P(Promotions, APartThatIsOutOfStockIsNamed) {
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    // With its stock rows gone, no batch can be picked for M1. The refusal still has to name the
    // part and the three that are lacking, not the kit that was scanned.
    run->execute("delete from KC_KCDTB where YPBM = 'M1'"); // kept without batches
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'M1', 3)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    Sale sale;
    sale.startNew();
    scan(sale, {"6904"});
    EXPECT_EQ(audit(sale), "[棉签]的库存不够，还缺3盒！");
}

TEST_P(Promotions, SeveralDosesCountOnce) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('N1', 'A1', 2)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'N1'");
    // Two doses of three M1 are six pieces. They earn two for MZSL=3 and one for MZSL=6, which a
    // single dose would not reach. The gift must not be multiplied by the doses again. The kit N1
    // comes twice with two A1 each, so four cost 48.
    const std::pair<const char*, QString> cases[] = {
        {"MZSL=3 ZSSL=1", "M1 2 0"}, {"MZSL=6 ZSSL=1", "M1 1 0"}, {"MZSL=6 ZPBM=A1 ZPSL=1", "A1 1 0"}};
    // Entering the doses before or after M1 must lead to the same lines, and so must the posting.
    for (const auto& [terms, gift] : cases)
        for (const bool dosesLast : {false, true}) {
            promote("M1", terms);
            const QStringList expected{"M1 6 12", gift, "N1 2 6", "A1 4 48"};
            Sale sale;
            sale.startNew();
            if (!dosesLast)
                sale.enter("FS", "2", asker);
            scan(sale, {"6903", "+3"});
            if (dosesLast)
                sale.enter("FS", "2", asker);
            scan(sale, {"6904"});
            EXPECT_EQ(linesOf(sale), expected) << terms;
            ASSERT_EQ(audit(sale), "");
            EXPECT_EQ(linesOf(sale), expected) << terms;
        }
}

TEST_P(Promotions, AStoredSaleGivesAnewWhatIsScannedAnewOrSoldElsewhere) {
    promote("M1", "MZSL=1 ZPBM=A1 ZPSL=1");
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    Sale sale;
    sale.startNew();
    scan(sale, {"6903"});
    const QStringList before = linesOf(sale);
    ASSERT_EQ(before, (QStringList{"M1 1 2", "A1 1 0"}));
    sale.save(SaveMode::Button);

    sale.open(sale.number());
    // Being stored protects what a line has got, not what a new line earns: M1 is scanned afresh
    // and brings its gift again.
    sale.removeLine(sale.lines.at(0));
    scan(sale, {"6903"});
    EXPECT_EQ(linesOf(sale), before);
    sale.dropChanges();
    // The scheme names no shop, so it holds in 02 as well, and the gift has to be given there too.
    sale.enter("BMBM", "02", asker);
    EXPECT_EQ(linesOf(sale), before);
}

TEST_P(Promotions, AnotherShopGivesOnlyWhatItPromises) {
    promote("M1", "MZSL=2 ZPBM=A1 ZPSL=1");
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    // Shop 02 has its own scheme for M1, which takes 1 off instead of giving an A1. It goes in
    // after promote, which would have deleted it.
    run->execute(
        "insert into BM_ZPCX (BM, BMBM, LX, QSSJ, JZSJ, MZSL, ZSJE) values ('T', '02', '0', ?, ?, 2, 1)",
        {FormDM->BusinessDate, FormDM->BusinessDate});
    run->execute("insert into YP_ZPCX (BMBM, YPBM, ZPCX) values ('02', 'M1', 'T')");
    Sale sale;
    sale.startNew();
    // Two lines of one piece count together towards the two that are asked for.
    scan(sale, {"6903", "6903"});
    ASSERT_EQ(linesOf(sale), (QStringList{"M1 1 2", "M1 1 2", "A1 1 0"}));
    sale.save(SaveMode::Button);
    sale.open(sale.number());
    // The gift of the first shop has to go, although the sale was stored with it, and the money
    // off of the second takes its place.
    sale.enter("BMBM", "02", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"M1 1 2", "M1 1 2", "M1 0 -1"}));
}

TEST_P(Promotions, MoneyOffLiesWhereItsDrugDoes) {
    promote("A2", "MZSL=2 ZSJE=1");
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    // Each shop has A2 in a warehouse of its own. After the change of shop the money-off line must
    // move along with its drug, or the sale could not be posted from 0201.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                 "('01', '0101', 'A2', 'B1', 9, 9), ('02', '0201', 'A2', 'B2', 9, 9)");
    Sale sale;
    sale.startNew();
    scan(sale, {"6902", "6902"});
    sale.enter("BMBM", "02", asker);
    sale.enter("JBRBM", "0000", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A2 1 9", "A2 1 9", "A2 0 -1"}));
    EXPECT_EQ(audit(sale), "");
}

TEST_P(Promotions, NothingComesWithADrugThatIsOutOfUse) {
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A1', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    // A1 is the part here, and QY_FLAG decides whether it may still be sold. Without it M1 goes
    // out alone, and the scan is not refused.
    for (const auto& [inUse, lines] : {std::pair("T", QStringList{"M1 1 2", "A1 1 12"}), {"F", {"M1 1 2"}}}) {
        run->execute("update BM_YP set QY_FLAG = ? where BM = 'A1'", {inUse});
        Sale sale;
        sale.startNew();
        scan(sale, {"6903"});
        EXPECT_EQ(linesOf(sale), lines);
    }
}

} // namespace
