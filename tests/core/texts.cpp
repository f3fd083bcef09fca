/*
 * Fixes what typed text is taken for: a number, a code, a field value, an identity number or the
 * initials of a drug. The checks return an empty text when the entry is good and otherwise the
 * full message, so the wording is part of what is tested. Empty field entries pass, which leaves
 * it to the caller to demand a value.
 */
#include "core/rules/texts.h"

#include <gtest/gtest.h>

TEST(Texts, TellNumbersFromCodes) {
    for (const char* text : {"5", "-0.5", ".5", "5.", " 12 "})
        EXPECT_TRUE(IsNumber(text)) << text;
    for (const char* text : {"", " ", ".", "-", "1e5", "nan", "inf", "1,000", "0x10", "1.2.3"})
        EXPECT_FALSE(IsNumber(text)) << text;

    // Length tells a quantity from a code here: eight digits before the point pass, twelve do not.
    EXPECT_TRUE(IsPlusNumberInput("+12345678.25"));
    EXPECT_FALSE(IsPlusNumberInput("+123456789012")); // a code
    EXPECT_FALSE(IsPlusNumberInput("12"));
    EXPECT_FALSE(IsPlusNumberInput("+"));
    EXPECT_TRUE(IsDecimalInput("12.5"));
    EXPECT_FALSE(IsDecimalInput("125"));
    // A fraction is not cut to 12; the whole text has to be an integer, or the fallback 7 is
    // returned.
    EXPECT_EQ(TextToInt("12.5", 7), 7);
    EXPECT_EQ(TextToInt("-12", 7), -12);
}

TEST(Texts, CodesTypedInFullWidthAreMeantAsPlainOnes) {
    const std::pair<QString, QString> cases[] = {{"＋３", "+3"},
                                                 {"０１０２０００１ ", "01020001"},
                                                 {"12。5", "12.5"},
                                                 {"丹参片（薄膜衣）", "丹参片（薄膜衣）"}};
    for (const auto& [typed, meant] : cases)
        EXPECT_EQ(withoutFullWidth(typed), meant);
}

TEST(Texts, FieldEntriesAreCheckedBeforeTheyAreTaken) {
    EXPECT_EQ(CheckDecimalText("", "单价"), "");
    EXPECT_EQ(CheckDecimalText("-12345678.1234", "单价"), "");
    EXPECT_EQ(CheckDecimalText("6901234567892", "数量"),
              "对于[数量]的值[6901234567892],其整数部分超出允许范围！");
    // Without the third argument four decimals pass, as above; with 2, the third decimal is
    // refused.
    EXPECT_EQ(CheckDecimalText("1.125", "数量", 2), "对于[数量]的值[1.125],其小数部分超出允许范围！");
    EXPECT_EQ(CheckDecimalText("1a", "数量"), "[数量]的值[1a]不是合法的数字！");

    EXPECT_EQ(CheckIntegerText("30", "天数"), "");
    EXPECT_EQ(CheckIntegerText("", "天数"), "");
    EXPECT_EQ(CheckIntegerText("3.5", "天数"), "[天数]的值[3.5]不是合法的整数！");
    EXPECT_EQ(CheckIntegerText("99999999999", "天数"), "[天数]的值[99999999999]不是合法的整数！");
}

TEST(Texts, IdentityNumbersAreCheckedToTheLastCharacter) {
    for (const char* text : {"11010519491231002X", "440524188001010014", "110105491231002"})
        EXPECT_EQ(CheckIdNumber(text), "") << text;
    // The first fault found is the one reported: month 13 also spoils the check character, but the
    // message names the month. February 29 fails because 1949 is no leap year, and the last entry
    // swaps two neighbouring digits, which only the check character reveals.
    const std::pair<QString, QString> faults[] = {
        {"1101051949123100", "身份证号不是15位或18位(1101051949123100, 实际位数:16)"},
        {"110105174912310021", "身份证号码无效:18位证号的年份前两位必须在18-20之间(110105174912310021)"},
        {"11010519491331002X", "身份证号码无效:月份必须在01-12之间(11010519491331002X)"},
        {"11010519490229002X", "身份证号码无效:日期无效,不能为零或超出当月最大值(11010519490229002X)"},
        {"110105490229002", "身份证号码无效:日期无效,不能为零或超出当月最大值(110105490229002)"},
        {"11010519491231002x", "身份证号码无效:校验位(第18位)错:(11010519491231002x)"},
        {"11010519491231020X", "身份证号码无效:校验位(第18位)错:(11010519491231020X)"},
    };
    for (const auto& [text, fault] : faults)
        EXPECT_EQ(CheckIdNumber(text), fault);
}

TEST(Texts, InitialsFindDrugsAsStaffTypeThem) {
    // Several of these characters have more than one reading, and the one used in drug names has
    // to win, as C for 长 and S for 参. Latin letters stay, brackets drop out.
    const std::pair<QString, QString> cases[] = {
        {"阿莫西林胶囊", "AMXLJN"},
        {"长春西汀片", "CCXTP"},
        {"藏红花", "ZHH"},
        {"重组人胰岛素", "CZRYDS"},
        {"行军散", "XJS"},
        {"人参健脾丸", "RSJPW"},
        {"白术", "BZ"},
        {"川芎茶调颗粒", "CXCTKL"},
        {"止咳糖浆", "ZKTJ"},
        {"维C银翘片（复方）", "WCYQPFF"},
        {"氢氯噻嗪", "QLSQ"},
        {"炔诺酮", "QNT"},
    };
    for (const auto& [name, initials] : cases)
        EXPECT_EQ(PinyinInitials(name), initials) << name.toStdString();
    // A reading handed in goes before the built-in one, which gives A for the same character
    // above.
    EXPECT_EQ(PinyinInitials("阿胶", {{u'阿', u'E'}}), "EJ");
}
