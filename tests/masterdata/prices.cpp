/*
 * Checks which price a document line, a department or a member is given, on both databases. The
 * tests go from the last price agreed with a partner, through prices stored for drugs and
 * departments, to promotions limited by day and place. Each one fills the tables so that a wrong
 * choice of row gives a different amount.
 */
#include "masterdata/lookup/prices.h"

#include "tests/support/run.h"

namespace {

struct Prices : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Prices);

TEST_P(Prices, ALineTakesTheLastPriceOfItsPartner) {
    run->execute("insert into RKD_ZB (ID, RQ, DWBM) values ('1', '2026-03-01 09:00:00', 'S1'), "
                 "('2', '2026-05-01 09:00:00', 'S1'), ('3', '2026-06-01 09:00:00', 'S2')");
    // Only the first line of receipt 2 qualifies for S1: 10 less 10 percent gives 9. The second
    // has a price of 0, the third a negative quantity, and receipt 3 is newer but from another
    // supplier.
    run->execute("insert into RKD_MX (ID, XH, YPBM, SL, YJ, YJ_HS, ZK, DJ, DJ_HS, RT) values "
                 "('1', 1, 'A', 5, 1, 1.13, 100, 1, 1.13, 13), ('2', 1, 'A', 5, 10, 11.3, 90, 9, 10.17, 13), "
                 "('2', 2, 'A', 1, 10, 11.3, 0, 0, 0, 13), ('2', 3, 'A', -1, 8, 9.04, 100, 8, 9.04, 13), "
                 "('3', 1, 'A', 5, 2, 2.26, 100, 2, 2.26, 13)");
    Dataset header = Dataset::ofTable("DHD_ZB"), lines = Dataset::ofTable("DHD_MX");
    const Row document = header.append(), line = lines.append();
    document.set("DWBM", "S1");
    line.set("YPBM", "B");
    line.set("DJ", 5);
    // Without an earlier receipt the answer is 0 and the price already in the line stays.
    EXPECT_EQ(LastPurchasePrice(document, line), 0);
    EXPECT_EQ(line.number("DJ"), 5);
    line.set("YPBM", "A");
    // The option selects the field that is returned, here 11.3, while the line itself receives DJ
    // and ZK of the same receipt.
    FormDM->PurchasePriceField = "YJ_HS";
    EXPECT_EQ(LastPurchasePrice(document, line), 11.3) << "neither a gift nor what went back has a price";
    EXPECT_EQ(line.number("DJ"), 9);
    EXPECT_EQ(line.number("ZK"), 90);
    EXPECT_EQ(LastPurchasePrice(document, line, "2"), 1.13)
        << "what a stored receipt says isn't its last one";
    run->execute("insert into BM_YP (BM, JJ) values ('A', 1)");
    // Both receipts now bear the same time. Expected is receipt 1, although 2 has the higher
    // number; the drug's JJ of 1 equals the DJ of receipt 1.
    run->execute("update RKD_ZB set RQ = '2026-05-01 09:00:00' where ID = '1'");
    EXPECT_EQ(LastPurchasePrice(document, line), 1.13) << "numbers of one day sort by employee";
    EXPECT_EQ(LastSalePrice(document, line), 0) << "sales have prices of their own";
}

TEST_P(Prices, DrugsAndDepartments) {
    run->execute("insert into BM_YP (BM, LSJ, P1) values ('A', 12.5, null)");
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('01', 'A', 11)");
    EXPECT_EQ(GetDrugPrice("LSJ", "A"), 12.5);
    // An empty price and an unknown drug both give 0.
    EXPECT_EQ(GetDrugPrice("P1", "A"), 0);
    EXPECT_EQ(GetDrugPrice("LSJ", "B"), 0);
    EXPECT_EQ(GetDeptDrugPrice("01", "A", "LSJ"), 11);
    // A department without a price of its own gets 0, not the drug's general 12.5.
    EXPECT_EQ(GetDeptDrugPrice("02", "A", "LSJ"), 0);
    EXPECT_THROW(GetDrugPrice("1; drop table BM_YP", "A"), Failure);
}

TEST_P(Prices, Promotions) {
    // A member price of 0 means there is none, so members then pay the retail price.
    run->execute("insert into BM_YP (BM, LSJ, HYJ) values ('A', 10, 0)");
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ, HYJ) values ('02', 'A', 9, 6)");
    run->execute("delete from BM_BM where BM in ('0101', '0102')");
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '外科', '01', '科室'), "
                 "('0102', '城西店', '01', '门店')");
    // Promotion 1 holds everywhere, 2 for the section 0101, 4 for the shop 0102, and 3 isn't
    // approved, so its price of 1 must never appear.
    run->execute("insert into CXD_ZB (ID, RQ, BMBM, SSSJ1, SSSJ2, SH) values "
                 "('1', '2026-03-01', '%', '2026-03-01', '2026-03-10', 'T'), "
                 "('2', '2026-03-05', '0101', '2026-03-10', '2026-03-20', 'T'), "
                 "('3', '2026-03-06', '%', '2026-03-01', '2026-03-31', 'F'), "
                 "('4', '2026-03-07', '0102', '2026-03-01', '2026-03-31', 'T')");
    run->execute("insert into CXD_MX (ID, XH, YPBM, LSJ) values ('1', 1, 'A', 8), ('2', 1, 'A', 7), "
                 "('3', 1, 'A', 1), ('4', 1, 'A', 5)");
    // First and last day both count. On March 10, 01 pays 7, as the promotion of its section
    // applies to it, but that of the shop at 5 doesn't. On the same day 02 pays 8 while members
    // keep their lower 6. 010101 merely begins like 0101 and gets no promotion.
    const struct {
        const char* department;
        QDate day;
        double retail, member;
        bool isPromotion;
    } cases[] = {
        {"01", {2026, 2, 28}, 10, 10, false},     {"01", {2026, 3, 1}, 8, 8, true},
        {"01", {2026, 3, 10}, 7, 7, true},        {"02", {2026, 3, 10}, 8, 6, true},
        {"02", {2026, 3, 11}, 9, 6, false},       {"0101", {2026, 3, 20}, 7, 7, true},
        {"010101", {2026, 3, 20}, 10, 10, false}, {"01", {2026, 3, 21}, 10, 10, false},
        {"0102", {2026, 3, 21}, 5, 5, true},
    };
    for (const auto& [department, day, retail, member, isPromotion] : cases) {
        // Names department and day in a failure, as all cases share the same checks.
        SCOPED_TRACE(department + day.toString(Qt::ISODate).toStdString());
        const SellingPrices prices(department, "A", day);
        EXPECT_EQ(prices.of("LSJ").amount, retail);
        EXPECT_EQ(prices.of("LSJ").isPromotion, isPromotion);
        EXPECT_EQ(prices.of("HYJ").amount, member);
    }
}

TEST_P(Prices, NewMembersGetTheLowestLevel) {
    run->execute("delete from BM_HYJB");
    EXPECT_EQ(DefaultMemberLevel(), "");
    // Level 1 reduces most, to 88. Levels 3 and 2 share 95, and 2 is expected although it is
    // inserted last.
    run->execute("insert into BM_HYJB (BM, JG, ZK, SB_FLAG, SJ_FLAG) values ('1', '会员价', 88, 'T', 'F'), "
                 "('3', '售价一', 95, 'F', 'T'), ('2', '会员价', 95, 'F', 'T')");
    EXPECT_EQ(DefaultMemberLevel(), "2");
    // A ZK of 0 must be read as no reduction, not as the lowest price.
    run->execute("insert into BM_HYJB (BM, JG, ZK) values ('4', '零售价', 0)");
    EXPECT_EQ(DefaultMemberLevel(), "4") << "it lowers nothing";
}

} // namespace
