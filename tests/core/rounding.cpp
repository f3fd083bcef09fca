/*
 * Pins down how amounts are rounded, refused and written out, mainly through tables of values with
 * the result expected for each. A loop over half cents backs the single cases, because binary
 * doubles hold most decimal fractions only nearly.
 */
#include "core/rules/rounding.h"

#include <gtest/gtest.h>

TEST(Rounding, HalvesGoAwayFromZeroOnTheDecimalValue) {
    // With no decimals the fraction is cut off, so 2.99 gives 2, yet 4.35 * 100, which a double
    // holds just below 435, still gives 435.
    const struct {
        int decimals;
        double value, expected;
    } cases[] = {
        {2, 1.005, 1.01}, {2, -1.005, -1.01},   {2, 1.1 * 1.15, 1.27},        {2, 1.00499, 1.0},
        {2, 0.285, 0.29}, {4, 2.00005, 2.0001}, {2, 99999999.995, 100000000}, {0, 2.99, 2},
        {0, -2.99, -2},   {0, 4.35 * 100, 435},
    };
    for (const auto& c : cases)
        EXPECT_EQ(RoundDecimals(c.decimals, c.value), c.expected) << c.decimals << " " << c.value;
    // -0.0 equals 0.0 in a comparison, so only the sign bit shows a zero that kept its minus.
    EXPECT_FALSE(std::signbit(RoundMoney(-0.001)));

    // Every half cent a shop meets, and its neighbours.
    for (int mills = 5; mills < 10'000'000; mills += 10) {
        ASSERT_EQ(RoundMoney(mills / 1000.0), (mills + 5) / 1000.0);
        ASSERT_EQ(RoundMoney((mills - 1) / 1000.0), (mills - 5) / 1000.0);
    }
}

TEST(Rounding, ValuesTooLongForTheirPlaceAreRefused) {
    EXPECT_EQ(rangeRefusal("金额", 9999999999), "");
    EXPECT_EQ(rangeRefusal("金额", 999999999.99), "");
    EXPECT_EQ(rangeRefusal("金额", 10000000000), "[金额]的值[10000000000]超出允许范围！");
    EXPECT_NE(rangeRefusal("金额", std::nan("")), "");
    EXPECT_NE(rangeRefusal("金额", HUGE_VAL), "");
    EXPECT_EQ(rangeRefusal("金额", -999999999.99), "[金额]的值[-999999999.99]超出允许范围！");
}

TEST(Rounding, NumbersAreWrittenForPeople) {
    EXPECT_EQ(FormatNumber(2, 1234.5), "1234.50");
    EXPECT_EQ(FormatNumber(2, 0.1 + 0.2 - 0.3), "");
    EXPECT_EQ(FormatNumber(2, 0, true), "0.00");
    EXPECT_EQ(FormatNumber(0, 2.5), "3");
    // A Chinese character takes two columns: four fill 8 of 10 and get two spaces, while text too
    // wide for 6 stays whole.
    EXPECT_EQ(FitText("中药饮片", 10), "中药饮片  ");
    EXPECT_EQ(FitText("中药饮片", 6), "中药饮片");
}

TEST(Rounding, AmountsInWordsReadAsOnACheque) {
    const std::pair<double, QString> cases[] = {
        {0, "零元整"},
        {0.05, "伍分"},
        {-5, "负伍元整"},
        {10.05, "壹拾元零伍分"},
        {1234.56, "壹仟贰佰叁拾肆元伍角陆分"},
        {1005.5, "壹仟零伍元伍角整"},
        {20003000, "贰仟万叁仟元整"},
        {1000500, "壹佰万零伍佰元整"},
        {300010000.1, "叁亿零壹万元壹角整"},
    };
    for (const auto& [amount, words] : cases)
        EXPECT_EQ(AmountInWords(amount), words) << amount;
}
