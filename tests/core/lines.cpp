/*
 * Runs the line, partner and member rules on small datasets and compares the resulting fields as
 * text. A typical case names the changed field, the values before the call and the values expected
 * after it; TestRow turns the first set into a one-row dataset and checks the second against it.
 * Fields left out of an expectation are not checked, so a case pins only what it lists. The member
 * fixture keeps one member row through a whole test, so there each call starts from what the
 * previous one left.
 */
#include "core/rules/lines.h"
#include "core/rules/context.h"
#include "core/rules/partners.h"
#include "tests/support/refusal.h"

#include <gtest/gtest.h>

namespace {

// Values written as "SL=3 ZP=T".
QList<QStringList> parsed(const char* values) {
    // The split keeps an empty right side, so "SCRQ=" gives SCRQ and "", which is how a case
    // expects an empty field. A value can't contain a space, and each pair needs its "=", because
    // the callers read pair[1] without checking.
    QList<QStringList> pairs;
    for (const QString& pair : QString(values).split(' ', Qt::SkipEmptyParts))
        pairs << pair.split('=');
    return pairs;
}

struct TestRow {
    TestRow(const QString& table, const char* values) : rows(Dataset::ofTable(table)), row(rows.append()) {
        for (const QStringList& pair : parsed(values))
            row.set(pair[0], pair[1]);
    }

    // Text is compared, not numbers, so a case also pins how a value is written: 9, not 9.00.
    void expect(const char* values, const char* situation) const {
        for (const QStringList& pair : parsed(values))
            EXPECT_EQ(row.text(pair[0]).toStdString(), pair[1].toStdString())
                << situation << ": " << pair[0].toStdString();
    }

    // Must stay declared before row: members are initialized in this order, and row comes from
    // rows.append().
    Dataset rows;
    Row row;
};

struct Case {
    const char *changed, *before, *after;
};

} // namespace

TEST(Lines, PurchaseAmountsFollowTheChangedField) {
    // YJ times ZK gives DJ, and RT adds the tax: 10 at 90% is 9, with 13% it is 10.17, and three
    // of them make 30.51. A changed DJ corrects ZK if YJ is known, otherwise it yields YJ. At SL=7
    // and DJ_HS=5, HJ is 35 but JE is 7 * 4.42 = 30.94, so SE takes the difference, 4.06. A typed
    // HJ without SL splits into JE and SE and leaves DJ alone, as there is no quantity to divide
    // by.
    const Case cases[] = {
        {"YJ", "SL=3 RT=13 ZK=90 YJ=10", "YJ_HS=11.3 DJ=9 DJ_HS=10.17 JE=27 SE=3.51 HJ=30.51"},
        {"DJ", "SL=3 RT=13 ZK=100 YJ=10 DJ=9", "YJ_HS=11.3 ZK=90 DJ_HS=10.17 JE=27 SE=3.51 HJ=30.51"},
        {"DJ", "SL=3 RT=13 ZK=90 DJ=9", "YJ=10 YJ_HS=11.3 ZK=90 DJ_HS=10.17 HJ=30.51"},
        {"YJ_HS", "SL=3 RT=13 ZK=90 YJ_HS=11.3", "YJ=10 DJ=9 DJ_HS=10.17 JE=27 HJ=30.51"},
        {"DJ_HS", "SL=3 RT=13 ZK=100 YJ=10 DJ_HS=10.17", "ZK=90 DJ=9 JE=27 HJ=30.51"},
        {"DJ_HS", "SL=7 RT=13 ZK=100 DJ_HS=5", "DJ=4.42 YJ=4.42 YJ_HS=5 ZK=100 JE=30.94 SE=4.06 HJ=35"},
        {"ZK", "SL=1 RT=13 ZK=80 YJ=10", "DJ=8 DJ_HS=9.04 JE=8 SE=1.04 HJ=9.04"},
        {"RT", "SL=1 RT=9 ZK=90 YJ=10 DJ=9 YJ_HS=11.3 DJ_HS=10.17", "YJ_HS=10.9 DJ_HS=9.81 JE=9 HJ=9.81"},
        {"HJ", "SL=3 RT=13 ZK=100 HJ=100", "DJ_HS=33.33 DJ=29.5 YJ_HS=33.33 YJ=29.5 JE=88.5 SE=11.5 HJ=100"},
        {"HJ", "RT=13 DJ=7 HJ=100", "DJ=7 JE=88.5 SE=11.5 HJ=100"},
        {"JE", "SL=2 DJ=7 JE=10 SE=1.3", "DJ=7 JE=10 SE=1.3 HJ=11.3"},
        {"DJ", "SL=100 ZK=100 DJ=0.0825", "DJ=0.08 JE=8 SE=0 HJ=8"},
        {"DJ", "SL=5000 RT=9 ZK=100 DJ=0.06", "JE=300 SE=27 HJ=327"}, // of a herb, by the gram
        {"HJ", "SL=5000 RT=9 ZK=100 HJ=327", "DJ=0.06 YJ=0.06 JE=300 SE=27 HJ=327"},
        {"SL", "SL=3 DJ=0.335 DJ_HS=0.335", "JE=1.01 SE=0 HJ=1.01"},
    };
    for (const Case& c : cases) {
        const TestRow line("RKD_MX", c.before);
        // An empty result means that no amount was refused. The default rules name no tracked
        // price, so a new RT keeps DJ and moves DJ_HS.
        EXPECT_EQ(CalcPurchaseLineAmounts(c.changed, line.row, {}), "");
        line.expect(c.after, c.changed);
    }
    // An order line also keeps its open quantity: WDSL is SL less YDSL, 10 - 4 = 6.
    const TestRow order("DHD_MX", "SL=10 YDSL=4 DJ=2 DJ_HS=2");
    EXPECT_EQ(CalcPurchaseLineAmounts("SL_DH", order.row, {}), "");
    order.expect("WDSL=6 HJ=20", "SL_DH");
}

TEST(Lines, SalesKeepThePriceThatTheCustomerPays) {
    // Here a new RT keeps DJ_HS and moves DJ, the reverse of a purchase under default rules: 11.3
    // / 1.09 = 10.37. ZP=T zeroes the amounts but leaves the prices standing. Where rounding
    // bites, SE is the difference of the rounded totals: HJ 19.3 less JE 17.5 gives 1.8.
    const Case cases[] = {
        {"RT", "SL=1 RT=9 ZK=100 YJ_HS=11.3 DJ_HS=11.3",
         "YJ_HS=11.3 DJ_HS=11.3 YJ=10.37 DJ=10.37 SE=0.9 HJ=11.3"},
        {"DJ_HS", "SL=1 RT=13 ZK=100 YJ_HS=5 DJ_HS=4.5", "ZK=90 DJ=3.98 YJ_HS=5 HJ=4.5"},
        {"XS", "XS=2.5 DJ=1 DJ_HS=1.1", "SL=17.5 JE=17.5 SE=1.8 HJ=19.3"}, // 19.25 in amounts of one decimal
        {"DJ", "SL=2 RT=0 ZK=100 DJ=3 ZP=T HJ=9", "DJ_HS=3 JE=0 SE=0 HJ=0"},
        {"HJ", "SL=2 RT=0 ZK=100 DJ=3 DJ_HS=3 ZP=T HJ=9", "DJ_HS=3 JE=0 SE=0 HJ=0"},
        {"DJ_HS", "SL=100 RT=9 ZK=100 DJ_HS=0.18", "DJ_HS=0.18 JE=16.5 SE=1.5 HJ=18"},
        {"SE", "SL=3 RT=13 ZK=100 JE=29.4 SE=4.24", "JE=29.4 SE=4.2 HJ=33.6"},
    };
    LineRules rules;
    // Only amounts go down to one decimal, so SE=4.24 becomes 4.2 while a price such as 3.98 keeps
    // two.
    rules.amountDecimals = 1;
    for (const Case& c : cases) {
        const TestRow line("XSD_MX", c.before);
        // The last argument turns XS into SL: 2.5 * 7 = 17.5. It matters only to the case that
        // changes XS.
        EXPECT_EQ(CalcSalesLineAmounts(c.changed, line.row, rules, 7), "");
        line.expect(c.after, c.changed);
    }
    rules.amountDecimals = rules.priceDecimals = 3;
    // HJ less JE is 0.005, which must come out as 0.01 and not vanish, even with three decimals
    // asked for.
    const TestRow fine("XSD_MX", "SL=1 DJ=1000 DJ_HS=1000.005");
    EXPECT_EQ(CalcSalesLineAmounts("SL", fine.row, rules), "");
    fine.expect("SE=0.01", "halves of a cent");
}

TEST(Lines, AmountsTooLargeAreTold) {
    // JE would be 99999999 * 1000, so it reads 0 and the message is returned, not thrown. The
    // other amounts are still written: HJ fits at a price of 1, and SE is HJ less the zero in JE.
    const TestRow line("RKD_MX", "SL=99999999 DJ=1000 DJ_HS=1");
    EXPECT_EQ(CalcPurchaseLineAmounts("SL", line.row, {}), "[金额]的值[99999999000]超出允许范围！");
    line.expect("JE=0 HJ=99999999 SE=99999999", "SL");
}

TEST(Lines, TrackedPricesPriceALine) {
    LineRules rules;
    rules.purchasePriceField = "YJ_HS";
    rules.salesPriceField = "DJ_HS";
    // JJ starts from the purchase price field and SJ from the sales one. A discount applies to
    // YJ_HS where it is known: 7 * 0.95 = 6.65, times 200 is 1330, while the detour over YJ=6.19
    // would end at 6.64 and 1328. ZK=0 leaves the prices as they are instead of making the goods
    // free.
    const Case cases[] = {
        {"JJ", "SL=2 RT=13 ZK=90 YJ_HS=11.3", "YJ=10 DJ=9 HJ=20.34"},
        {"SJ", "SL=2 RT=13 ZK=100 DJ_HS=11.3", "YJ=10 YJ_HS=11.3 HJ=22.6"},
        {"ZK", "SL=2 RT=13 ZK=50 YJ=10", "DJ=5 DJ_HS=5.65 HJ=11.3"},
        {"ZK", "SL=2 ZK=0 YJ=10 DJ=8 DJ_HS=8", "DJ=8 DJ_HS=8 HJ=16"},
        {"ZK", "SL=200 RT=13 ZK=95 YJ=6.19 YJ_HS=7", "ZK=95 DJ_HS=6.65 HJ=1330"},
        {"ZK_XS", "SL=2 ZK=50 YJ=10 ZP=T", "DJ=5 HJ=0"},
        {"ZK_XS", "SL=100 RT=13 ZK=88 YJ=10.62 YJ_HS=12", "ZK=88 DJ=9.35 DJ_HS=10.56 HJ=1056"},
    };
    for (const auto& c : cases) {
        const TestRow line("XSD_MX", c.before);
        EXPECT_EQ(CalcLineFromTrackedPrice(c.changed, line.row, rules), "");
        line.expect(c.after, c.changed);
    }
}

TEST(Lines, ATaxRateLeavesTheTrackedPurchasePrice) {
    LineRules rules;
    // Tracking DJ_HS reverses what a new RT does to a purchase: 7 stays and DJ becomes 7 / 1.09 =
    // 6.42.
    rules.purchasePriceField = "DJ_HS";
    const TestRow line("RKD_MX", "SL=2 RT=9 ZK=100 YJ=6.19 YJ_HS=7 DJ=6.19 DJ_HS=7");
    EXPECT_EQ(CalcPurchaseLineAmounts("RT", line.row, rules), "");
    line.expect("DJ=6.42 DJ_HS=7 HJ=14", "RT");
}

TEST(Lines, AGramIsBoughtAtItsPriceWhicheverPriceIsTracked) {
    for (const char* tracked : {"DJ", "DJ_HS"}) {
        LineRules rules;
        rules.purchasePriceField = tracked;
        // 12 / 500 needs its third decimal: rounded to 0.02, the price would account for only 10
        // of the 12.
        const TestRow line("RKD_MX", "SL=500 ZK=100 HJ=12");
        EXPECT_EQ(CalcPurchaseLineAmounts("HJ", line.row, rules), "");
        line.expect("DJ=0.024 DJ_HS=0.024 HJ=12", tracked);
    }
}

TEST(Lines, PackagesAndQuantityStayTogether) {
    // SL splits into whole packages JS of MJSL each and a rest SS: 25 by 10 is 2 and 5. In binary
    // floating point 0.3 / 0.1 falls just below 3, so plain truncation would give 2 packages.
    // Without MJSL everything is rest. Typing JS clears SS, while typing SS keeps JS.
    const Case purchases[] = {
        {"SL", "SL=25 MJSL=10", "JS=2 SS=5"},
        {"SL", "SL=0.3 MJSL=0.1", "JS=3 SS=0"},
        {"SL", "SL=2.5", "JS=0 SS=2.5"},
        {"JS", "SL=25 MJSL=10 JS=3 SS=5", "SL=30 SS=0"},
        {"SS", "SL=25 MJSL=10 JS=2 SS=4", "SL=24"},
    };
    for (const Case& c : purchases) {
        const TestRow line("RKD_MX", c.before);
        CalcLinePackages(c.changed, line.row);
        line.expect(c.after, c.before);
    }
    // The quantity is XS times the 3 passed below, so packages convert back by dividing: (2 * 10 +
    // 5) / 3 = 8.33. JS without MJSL says nothing about the quantity, and XS stays.
    const Case sales[] = {
        {"XS", "XS=5 SL=15 MJSL=10", "JS=1 SS=5"},    {"XS", "XS=5 SL=15", "JS=0 SS=15"},
        {"JS", "XS=5 MJSL=9 JS=2 SS=1", "XS=6 SS=0"}, {"JS", "XS=5 JS=2", "XS=5"},
        {"SS", "MJSL=10 JS=2 SS=5", "XS=8.33"},
    };
    for (const Case& c : sales) {
        const TestRow line("XSD_MX", c.before);
        CalcSalesLinePackages(c.changed, line.row, {}, 3);
        line.expect(c.after, c.before);
    }
}

TEST(Lines, ShelfLifeCompletesTheDates) {
    // YXQX counts days, not calendar years: 730 days from 2024-01-31, across a leap day, end on
    // 2026-01-30. A date that is already filled in is not overwritten.
    const Case cases[] = {
        {"SCRQ", "YXQX=730 SCRQ=2024-01-31", "YXQZ=2026-01-30"},
        {"YXQZ", "YXQX=730 YXQZ=2026-01-30", "SCRQ=2024-01-31"},
        {"SCRQ", "YXQX=730 SCRQ=2024-01-31 YXQZ=2025-01-01", "YXQZ=2025-01-01"},
        {"SCRQ", "YXQX=730 YXQZ=2026-01-30", "SCRQ="}, // cleared by the user
        {"SCRQ", "YXQX=0 SCRQ=2024-01-31", "YXQZ="},
        {"YXQZ", "YXQX=730 YXQZ=2028-01-30", "SCRQ="}, // nothing is made tomorrow
    };
    TFormDM context(QDir::tempPath());
    // A fixed date keeps the last case independent of the day of the run: 2028-01-30 less 730 days
    // is 2026-01-30, one day too late.
    context.BusinessDate = QDate(2026, 1, 29);
    for (const Case& c : cases) {
        const TestRow line("RKD_MX", c.before);
        CompleteExpiryDates(line.row, c.changed);
        line.expect(c.after, c.before);
    }
}

TEST(Lines, PriceNamesLeadToColumns) {
    EXPECT_EQ(PriceColumn("成本价"), "CBJJ");
    EXPECT_EQ(PriceColumn(PriceNameList(false).first()), "PFJ");
    EXPECT_EQ(PriceColumn("售价五"), "P5");
    // An unknown name falls back to LSJ unless the caller passes another column.
    EXPECT_EQ(PriceColumn("?"), "LSJ");
    EXPECT_EQ(PriceColumn("?", "HYJ"), "HYJ");
}

TEST(Partners, BalancesAddUp) {
    // WLYE is YINSYE - YUSYE - YINFYE + YUFYE: after the changes 15 - 3 - 2 + 0.5 = 10.5.
    const TestRow partner("BM_WLDW", "YINSYE=10 YUSYE=3 YINFYE=2 YUFYE=1");
    UpdatePartnerBalance(partner.row, "YINSYE", 5);
    UpdatePartnerBalance(partner.row, "YUFYE", -0.5);
    partner.expect("YINSYE=15 YUFYE=0.5 WLYE=10.5", "two changes");
    UpdatePartnerBalance(Row(), "YINSYE", 5); // a document without a partner
}

class MemberSales : public testing::Test {
protected:
    void SetUp() override {
        // A level starts at SX points and ends before XX, where 0 means no upper end. So exactly
        // 100 points belong to 02.
        for (const char* values :
             {"BM=01 SX=0 XX=100 JG=零售价 ZK=100", "BM=02 SX=100 XX=0 JG=会员价 ZK=95"}) {
            const Row level = levels.append();
            for (const QStringList& pair : parsed(values))
                level.set(pair[0], pair[1]);
        }
    }
    void update(const char* document, MemberSale mode) {
        UpdateMemberOnSale(member.row, TestRow("XSD_ZB", document).row, mode, QDate(2024, 3, 1), levels);
    }

    Dataset levels = Dataset::ofTable("BM_HYJB");
    TestRow member{"BM_WLDW", "BM=8 MC=王芳 DWLX=3 SJ_FLAG=T HYJB=01 LJJF=90 SYJF=90 CARD_YE=0.3 YUSYE=0.3"};
};

TEST_F(MemberSales, ASaleAndItsReversalLeaveNothingBehind) {
    const char* document = "YJS=50 BCJF=10 DXJF=20 CZJE=0.3";
    update(document, MemberSale::Post);
    member.expect(
        "LJXF=50 LJJF=100 DXJF=20 SYJF=80 ZJXFRQ=2024-03-01 HYJB=02 SYJG=会员价 SYZK=95 CARD_XF=0.3 "
        "CARD_YE=0 YUSYE=0 WLYE=0",
        "posted");
    update(document, MemberSale::Reverse);
    member.expect("LJXF=0 LJJF=90 DXJF=0 SYJF=90 HYJB=01 SYZK=100 CARD_XF=0 CARD_YE=0.3 YUSYE=0.3 WLYE=-0.3",
                  "reversed");
}

// What was agreed with a member stays until his points reach a level that gives him more.
TEST_F(MemberSales, LevelsFollowPointsButNotWhatWasAgreed) {
    const Row gold = levels.append();
    for (const QStringList& pair : parsed("BM=03 SX=1000 XX=0 JG=会员价 ZK=90 SB_FLAG=T"))
        gold.set(pair[0], pair[1]);
    // Closes level 02 where 03 begins, so that only one level fits any number of points.
    levels.at(1).set("XX", 1000);
    const struct {
        const char *member, *sale, *expected;
    } cases[] = {
        {"HYJB=01 SYZK=100 LJJF=990", "BCJF=20", "HYJB=03 SYZK=90 SYJG=会员价 SB_FLAG=T"},
        {"HYJB=03 SYZK=90 SB_FLAG=T LJJF=5", "BCJF=20", "HYJB=03 SYZK=90 SB_FLAG=T"},
        {"HYJB=01 SYZK=88 LJJF=5", "BCJF=20", "HYJB=01 SYZK=88"},
        {"HYJB=01 SYZK=88 LJJF=90", "BCJF=20", "HYJB=02 SYZK=88"},
        {"HYJB=01 SYZK=100 LJJF=5000", "BCJF=0", "HYJB=03 SYZK=90"},
    };
    for (const auto& is : cases) {
        TestRow member{"BM_WLDW", QByteArray("DWLX=3 SJ_FLAG=T ").append(is.member).constData()};
        UpdateMemberOnSale(member.row, TestRow("XSD_ZB", is.sale).row, MemberSale::Post, QDate(2024, 3, 1),
                           levels);
        member.expect(is.expected, is.member);
    }
    // With 03 disabled, 1010 points fit no level, since 02 ends at 1000, and the member keeps what
    // he had.
    gold.set("QY_FLAG", "F");
    TestRow member{"BM_WLDW", "DWLX=3 SJ_FLAG=T HYJB=01 SYZK=100 LJJF=990"};
    UpdateMemberOnSale(member.row, TestRow("XSD_ZB", "BCJF=20").row, MemberSale::Post, QDate(2024, 3, 1),
                       levels);
    member.expect("HYJB=01 SYZK=100", "an abolished level");
}

TEST_F(MemberSales, NobodySpendsWhatHeDoesNotHave) {
    const auto refusal = [&](const char* document, MemberSale mode) {
        return refusalOf([&] { update(document, mode); });
    };
    EXPECT_EQ(refusal("YJS=50 BCJF=10 DXJF=91", MemberSale::Post), "王芳(8)没有足够的[剩余积分]兑现！")
        << "what the sale earns can't pay for it";
    EXPECT_EQ(refusal("YJS=50 CZJE=0.31", MemberSale::Post), "王芳(8)的卡中没有足够的金额支付！");
    // A refusal must come before the first write, so that no half-posted sale remains.
    member.expect("LJXF=0 LJJF=90 CARD_YE=0.3", "refused");
    EXPECT_EQ(refusal("YJS=50 CZJE=0.31", MemberSale::PostUnchecked), "");
    member.expect("LJXF=50 CARD_YE=-0.01", "unchecked");
    // The reversal takes 95 points from 90 and returns 2, and is accepted although the balance
    // drops below zero.
    EXPECT_EQ(refusal("BCJF=95 DXJF=2", MemberSale::Reverse), "") << "goods can always come back";
}
