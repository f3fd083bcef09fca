/*
 * Tests how options are entered, checked and stored, on both databases. An option is named by
 * table and field, as GG_XTBL DZ, or by section and key of the settings file, as [Public]
 * Birthdy_Alert_Days. Several tests hold two Options objects at once, as two open windows would,
 * or make a file impossible to write and save again. Others try values that the stored data rule
 * out, and follow the price in GZJ when the way of tracking it or the tax rate changes.
 */
#include "shell/options.h"
#include "ledger/books/carryforward.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

#include <QDir>

namespace {

struct OptionsOfASet : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(OptionsOfASet);

// Both objects are opened before either saves. Each changes other options, so neither save may
// undo the other's.
TEST_P(OptionsOfASet, AreStoredOneByOne) {
    Options mine, others;
    EXPECT_FALSE(mine.isChanged());
    mine.enter("GG_XTBL DZ", "和平路1号");
    mine.enter("GG_TB_XS 数量", "3");
    mine.enter("GG_KM 现金", "1002");
    mine.enter("[Public] Birthdy_Alert_Days", "5");
    others.enter("GG_XTBL DH", "123");
    others.save();
    mine.save();
    EXPECT_FALSE(mine.isChanged());
    EXPECT_EQ(FormDM->CompanyAddress + FormDM->CompanyPhone, "和平路1号123");
    EXPECT_EQ(FormDM->QtyDecimals, 3);
    EXPECT_EQ(Options().value("GG_KM 现金"), "1002");
    EXPECT_EQ(FormDM->DefaultIni.text("Public", "Birthdy_Alert_Days"), "5");
    // The second object still shows the values from before the first one's save, so changing the
    // same options from there must be refused.
    for (const auto& [option, value] :
         {std::pair("GG_XTBL DZ", "胜利路2号"), {"GG_TB_XS 数量", "4"}, {"GG_KM 现金", "1012"}}) {
        const QString seen = others.value(option);
        others.enter(option, value);
        EXPECT_NE(refusalOf([&] { others.save(); }), "") << "he hasn't seen the present " << option;
        // Puts back what it showed, or the refused change would still be waiting in the next round
        // and could cause the refusal there.
        others.enter(option, seen);
    }
}

TEST_P(OptionsOfASet, AreStoredAgainAfterAPasswordThatCouldNotBe) {
    QDir data(FormDM->DataFolder);
    // A folder with something in it stands where the file secret.key would go, so the password
    // can't be stored.
    ASSERT_TRUE(data.mkpath("secret.key/in the way"));
    Options options;
    options.enter("[JK] FilePassword", "secret");
    options.enter("[POS] LJ", "T");
    EXPECT_THROW(options.save(), Failure);
    options.enter("[JK] FilePassword", "");
    // LJ isn't entered again: the failed save must have kept it as a change still to be stored.
    options.save();
    EXPECT_TRUE(IniFile(data.filePath("Default.ini")).flag("POS", "LJ", false));
}

TEST_P(OptionsOfASet, TakeNothingThatBreaksWhatIsThere) {
    // 0.09 needs two decimals, so one is refused. The second drug has the finer price 0.0001 but
    // QY_FLAG F, and the refusal names the first.
    run->execute("insert into BM_YP (BM, MC, JLDW, LSJ, QY_FLAG) values ('A', '甘草', 'g', 0.09, 'T'), "
                 "('B', '停用', 'g', 0.0001, 'F')");
    // 2.5 forbids no decimals and 0.25 below forbids one, so the two quantity refusals come from
    // different tables.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values ('01', '0101', 'A', '1', 2.5)");
    run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('A', 'B', 0.25)");
    // By the refusals expected below, C makes September 2026 a month already carried forward,
    // while October, the month of V, is still open.
    run->execute("insert into JZPZ_ZB (ID, RQ, SH, DJLX, SSNY) values ('V', '2026-10-31', 'T', 'SG', ''), "
                 "('C', '2026-09-30', 'T', 'JZ', '20269')");
    run->execute("insert into JZPZ_MX (ID, XH, KM1BM, KMBM, DFJE) select 'V', 1, BM, BM, 133.88 from BM_KM "
                 "where FL = '5' and CC = 0 order by BM limit 1");
    run->execute("update GG_XTBL set QYBJ = 'T', QYND = 2026, QYYF = 1, DQYF = 10");
    // The statements above went past FormDM, which has to read the options again.
    FormDM->LoadOptions();
    for (const auto& [option, value, refusal] :
         {std::tuple("GG_TB_XS 单价", "1", "[甘草]的[零售价]是0.09，[单价小数位数]不能改为1！"),
          {"GG_TB_XS 数量", "0", "[甘草]的[库存数量]是2.5，[数量小数位数]不能改为0！"},
          {"GG_TB_XS 数量", "1", "[甘草]的[组件数量]是0.25，[数量小数位数]不能改为1！"},
          {"GG_TB_XS 数量", "many", "[数量小数位数]只能是0到4！"},
          {"GG_XTBL DEFAULT_GHS", "40001", "没有编码为[40001]的供货商！"},
          {"GG_XTBL DEFAULT_KH", "10001", "没有编码为[10001]的客户！"},
          {"GG_XTBL DX", "0.1", "[多少积分兑现一元]只能是0(不兑现)或不小于1！"},
          {"GG_XTBL DWMC", "", "[单位名称]"},
          {"GG_XTBL DQYF", "9", "2026年9月的损益已经结转"},
          {"GG_XTBL DQYF", "12", "2026年10月的损益还没有结转"},
          {"GG_XTBL QYND", "2027", "2026年10月的损益还没有结转"}}) {
        // New for each case, so that a refused value doesn't reach the next one.
        Options options;
        options.enter(option, value);
        // The refusal may come from the check or from the save; the test accepts either.
        const QString found = refusalOf([&] {
            options.check();
            options.save();
        });
        EXPECT_TRUE(found.contains(refusal)) << option << ' ' << found.toStdString();
    }
    run->execute("delete from JZPZ_MX");
    EXPECT_EQ(unclosedMonth({2026, 12, 1}), QDate(2026, 10, 1)) << "its vouchers may still be made";

    Options options;
    options.enter("GG_XTBL JD", "0");
    EXPECT_TRUE(options.questions().value(0).startsWith("1g[甘草]的售价是0.09元，销售时将按0元收款。"));
    // With a price of 10 nothing is asked until an option is changed that alters what the customer
    // pays.
    run->execute("update BM_YP set LSJ = 10, RT = 13 where BM = 'A'");
    Options untaxed;
    EXPECT_EQ(untaxed.questions(), QStringList());
    untaxed.enter("GG_XTBL SJ_GZFS", "YJ");
    EXPECT_TRUE(untaxed.questions().value(0).startsWith("1g[甘草]现在收款10元"));
}

// The drug's own RT goes before the option's: 3.1 at 13 percent becomes 3.503, while 10 with RT 0
// takes the option's 3 and becomes 10.3. When the option goes to 13, the amount with tax stays and
// the net price follows: 10.3 / 1.13 = 9.115.
TEST_P(OptionsOfASet, WhatWasLastPaidIsOfferedWhateverTaxTheOptionsNameNow) {
    run->execute("update GG_XTBL set RT = 3");
    run->execute("insert into BM_YP (BM, MC, JJ, GZJ, RT) values ('A', '甘草', 3, 3.1, 13), "
                 "('B', '菊花', 9, 10, 0), ('C', '枸杞', 10, null, 0)"); // the last one was never received
    for (const auto& [tracked, rate, offered] : {std::tuple("DJ_HS", "3", "3.503\n10.3"),
                                                 {"YJ_HS", "3", "3.503\n10.3"},
                                                 {"YJ", "3", "3.1\n10"},
                                                 {"DJ", "13", "3.1\n9.115"},
                                                 {"DJ_HS", "0", "3.503\n10.3"}}) {
        Options options;
        options.enter("GG_XTBL JJ_GZFS", tracked);
        options.enter("GG_XTBL RT", rate);
        options.save();
        // The expected text repeats its second line for the third drug, which has no GZJ and
        // starts from its JJ of 10, the same figure as the second's GZJ.
        EXPECT_EQ(linesOf(*FormDM->MainConnection, "select GZJ from BM_YP order by BM"),
                  QString(offered) + "\n" + QString(offered).section('\n', 1))
            << tracked;
    }
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select JJ from BM_YP order by BM"), "3\n9\n10")
        << "what is there already cost as much as before";
}

// The first save turns 11.3 with tax into 10 without. The second object still shows DJ_HS; were
// that believed, 10 would count as including tax. By what is stored it is 11.3 with tax, so at 9
// percent 11.3 / 1.09, about 10.367.
TEST_P(OptionsOfASet, PricesFollowWhatIsStoredNotWhatAnOldWindowShows) {
    run->execute("update GG_XTBL set RT = 13, JJ_GZFS = 'DJ_HS'");
    run->execute("insert into BM_YP (BM, MC, JJ, GZJ) values ('A', '甘草', 10, 11.3)");
    Options first, second;
    first.enter("GG_XTBL JJ_GZFS", "DJ");
    first.save();
    EXPECT_EQ(run->value("select GZJ from BM_YP"), 10);
    second.enter("GG_XTBL RT", "9");
    second.save();
    EXPECT_NEAR(run->value("select GZJ from BM_YP").toDouble(), 11.3 / 1.09, 0.0001);
}

TEST_P(OptionsOfASet, AreStoredOnceWhenTheSettingsFileWasOutOfReach) {
    run->execute("update GG_XTBL set RT = 13");
    run->execute("insert into BM_YP (BM, MC, JJ, GZJ) values ('A', '甘草', 10, 10)");
    Options options;
    options.enter("GG_XTBL JJ_GZFS", "DJ_HS");
    options.enter("[Public] Birthdy_Alert_Days", "5");
    const QString file = FormDM->DataFolder + "/Default.ini";
    QFile::remove(file);
    // A folder of the same name keeps the settings file from being written.
    ASSERT_TRUE(QDir().mkdir(file));
    EXPECT_NE(refusalOf([&] { options.save(); }), "");
    ASSERT_TRUE(QDir().rmdir(file));
    options.save();
    // 10 times 1.13, applied once over both saves; a second conversion would give 12.769.
    EXPECT_EQ(run->value("select GZJ from BM_YP"), 11.3);
    EXPECT_EQ(IniFile(file).text("Public", "Birthdy_Alert_Days"), "5");
}

} // namespace
