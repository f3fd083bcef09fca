/*
 * Tests the lookups that master data windows rely on: the next free code, whether a code is in
 * use, category trees, pinyin initials, accounts found by name, and the supervision codes tied to
 * document lines. Each test runs on both databases and goes through run for plain SQL and through
 * FormDM for the connection and settings. Tests empty or fill the tables whose contents they count
 * on, since the database comes with rows of its own. The supervision tests work mostly in memory,
 * on datasets that are written to the database once.
 */
#include "masterdata/lookup/codes.h"

#include "masterdata/lookup/supervision.h"
#include "tests/support/run.h"

namespace {

struct CodeRules : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(CodeRules);

TEST_P(CodeRules, TheNextCodeCountsUpTheGreatest) {
    const auto category = [](const QString& parent) {
        return NextCode({.table = "BM_YPLB", .firstSuffix = "01", .column = "FL", .value = parent});
    };
    run->execute("delete from BM_YPLB");
    EXPECT_EQ(category("*"), "01");
    // Under '*' there is now just 09, so the next root is 10, still two digits wide. 0101 hangs
    // under 01 and must not count among the roots. 09 has no children, so its first is the
    // parent's code with firstSuffix behind it: 0901.
    run->execute("insert into BM_YPLB (BM, FL) values ('09', '*'), ('0101', '01')");
    EXPECT_EQ(category("*"), "10");
    EXPECT_EQ(category("01"), "0102");
    EXPECT_EQ(category("09"), "0901");

    for (const QString table : {"BM_WLDW", "BM_YP"}) {
        const auto add = [&](const QString& code) {
            run->execute("insert into " + table + " (BM, LB) values (?, '301')", {code});
        };
        // With beginning set, the value 301 is also the start of the code: 301 and 0001 give
        // 3010001. Counting on from 3010099 carries into the next digit and keeps the seven
        // places.
        const CodeRequest next{
            .table = table, .firstSuffix = "0001", .column = "LB", .value = "301", .beginning = true};
        EXPECT_EQ(NextCode(next), "3010001");
        add("3010099");
        EXPECT_EQ(NextCode(next), "3010100");
        // A store counts in a series of its own with its UserNo in the code, so 3010099 doesn't
        // move it and it starts at 0001.
        FormDM->AccountSetType = 1;
        EXPECT_EQ(NextCode(next), "301" + FormDM->UserNo + "-0001") << "a store's, that no other store gives";
        add("301" + FormDM->UserNo + "-0001");
        EXPECT_EQ(NextCode(next), "301" + FormDM->UserNo + "-0002");
        // Must go back to 0 before the second table takes its turn, which starts by expecting a
        // head office code. The store's codes also begin with 301, yet they leave the head office
        // at 3010100.
        FormDM->AccountSetType = 0;
        EXPECT_EQ(NextCode(next), "3010100") << "the head office knows those of its stores";
    }

    run->execute("delete from BM_HYJB");
    const auto level = [](const QString& onScreen) {
        return NextCode({.table = "BM_HYJB", .firstSuffix = "1", .after = onScreen});
    };
    EXPECT_EQ(level(""), "1");
    // As text '9' is greater than '10'; the expected 11 shows that codes are compared as numbers.
    run->execute("insert into BM_HYJB (BM) values ('9'), ('10')");
    EXPECT_EQ(level(""), "11");
    EXPECT_EQ(level("12"), "13") << "the last row isn't stored yet";
    EXPECT_EQ(level("99"), "") << "three digits don't fit";
    // The column has to be a plain name; an expression in its place ends in Failure.
    EXPECT_THROW(NextCode({.table = "BM_HYJB", .column = "1 = 1 or BM"}), Failure);
}

TEST_P(CodeRules, OneInUseIsNotDeleted) {
    Dataset partners;
    partners.open(*FormDM->MainConnection, "BM_WLDW", "BM = '10001'");
    // Clears the default in the settings, so that it can't be a use of 10001 and the receipt below
    // is the first one found.
    run->execute("update GG_XTBL set DEFAULT_GHS = ''");
    EXPECT_EQ(CheckCodeInUse("BM_WLDW", partners.at(0), "供货商"), "");
    run->execute("insert into RKD_ZB (ID, DWBM) values ('1', '10001')");
    EXPECT_EQ(CheckCodeInUse("BM_WLDW", partners.at(0), "供货商"),
              "该[供货商]在[采购入库单主表]中已使用，不能删除！");
    EXPECT_EQ(CodeExists("BM_BM", "01"), "该编码已存在!");
    EXPECT_EQ(CodeExists("BM_BM", "77"), "");
}

TEST_P(CodeRules, TreesAndWhatTheyLack) {
    run->execute("delete from BM_YPLB");
    // 01 is stored after 02 but expected first, so children come in the order of their codes. 03
    // is switched off and appears just when the third argument is false.
    run->execute("insert into BM_YPLB (BM, MC, FL, QY_FLAG) values ('02', '中药', '*', 'T'), "
                 "('01', '西药', '*', 'T'), ('03', '旧类', '*', 'F'), ('0101', '抗生素', '01', 'T')");
    EXPECT_EQ(LoadCodeChildren("BM_YPLB").count(), 2);
    EXPECT_EQ(LoadCodeChildren("BM_YPLB").at(0).text("MC"), "西药");
    EXPECT_EQ(LoadCodeChildren("BM_YPLB", "*", false).count(), 3);
    EXPECT_EQ(LoadCodeChildren("BM_YPLB", "01").at(0).text("BM"), "0101");
    // Drug 1 has a known category. The other two are reported in sorted order, the empty one
    // first.
    run->execute("insert into BM_YP (BM, LB) values ('1', '0101'), ('2', '77'), ('3', '')");
    EXPECT_EQ(UnknownDrugCategories(), QStringList({"", "77"}));

    run->execute("delete from BM_DWLB where LX = 3");
    // 888 belongs to a partner of kind 1 and must stay out of the answer for kind 3.
    run->execute("insert into BM_WLDW (BM, DWLX, LB) values ('30001', 3, '309'), ('10002', 1, '888')");
    EXPECT_EQ(UnknownPartnerCategories(3), QStringList("309"));
}

TEST_P(CodeRules, InitialsFollowThePharmacysReadings) {
    run->execute("insert into BM_YP (BM, MC, JP) values ('1', '阿莫西林', 'X'), ('2', '阿胶', '')");
    // The reading in GG_HZ goes before the usual one: 阿 gives E, so 阿胶 becomes EJ. Initials that
    // were already there, like X, are replaced too.
    run->execute("insert into GG_HZ (HZ, JP) values ('阿', 'E')");
    Dataset drugs;
    drugs.open(*FormDM->MainConnection, "BM_YP");
    RegeneratePinyin(drugs);
    EXPECT_EQ(run->value("select JP from BM_YP where BM = '1'").toString(), "EMXL");
    EXPECT_EQ(drugs.find({{"BM", "2"}}).text("JP"), "EJ");
    // RegeneratePinyin stores its result itself: the new initials are in the table as well as in
    // the dataset, and no change waits to be saved.
    EXPECT_FALSE(drugs.hasChanges());
}

TEST_P(CodeRules, AccountsAreFoundByNameThenByItsEnd) {
    run->execute("delete from GG_KM");
    run->execute("insert into GG_KM (KMMC, KMBM) values ('库存现金', '1000'), ('现金', '1001'), "
                 "('销售人员工资', '5502'), ('管理人员工资', '5501')");
    // 库存现金 ends in the same word and has the lower code, but the exact name wins. For 工资 there is
    // no exact name, so the lower of the two endings counts: 5501. A word in the middle of a name
    // finds nothing.
    EXPECT_EQ(FindAccountCodeByName("现金"), "1001");
    EXPECT_EQ(FindAccountCodeByName("工资"), "5501");
    EXPECT_EQ(FindAccountCodeByName("人员"), "");
}

struct SupervisionCodes : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(SupervisionCodes);

TEST_P(SupervisionCodes, GoWithTheLastLineThatBearsThem) {
    Dataset headers = Dataset::ofTable("RKD_ZB");
    const Row header = headers.append();
    header.set("ID", "1");
    header.set("BMBM", "01");
    Dataset lines = Dataset::ofTable("RKD_MX"), codes = Dataset::ofTable("JG_JGDTB");
    const Row first = lines.append(), other = lines.append();
    first.set("YPBM", "A");
    first.set("SCPH", "B1");
    const auto append = [&](const Row& line, const char* code) {
        return AppendSupervisionCode(header, line, codes, "RKD", code, "1");
    };
    append(first, "81234567000000000001");
    append(first, "81234567000000000002");
    append(other, "81234567000000000003");
    EXPECT_NE(first.text("UID"), other.text("UID"));
    EXPECT_EQ(first.text("UID").size(), 10);

    const Row split = lines.append();
    // The copy takes over the UID, so two lines now share the first two codes.
    split.copyFrom(first);
    DeleteLineSupervisionCodes(lines, first, codes);
    EXPECT_EQ(codes.count(), 3) << "the split line needs them";
    lines.remove(first);
    FormDM->MainConnection->write([&](Transaction& transaction) { codes.apply(transaction); });
    // The stored codes carry the document and department of the header and the drug and batch of
    // their line. The third code belongs to a line without a drug, so two are counted.
    EXPECT_EQ(run->value("select count(*) from JG_JGDTB where DJID = '1' and BMBM = '01' and YPBM = 'A' and "
                         "SCPH = 'B1' and ZT = 1 and "
                         "SH = 'F' and Upload = 0 and CZY = '管理员'")
                  .toInt(),
              2);
    // With first gone, split is the last line that bears its two codes: of three, one is left.
    DeleteLineSupervisionCodes(lines, split, codes);
    EXPECT_EQ(codes.count(), 1);
    // A line that never got a code takes none along.
    DeleteLineSupervisionCodes(lines, lines.append(), codes);
    EXPECT_EQ(codes.count(), 1);
}

} // namespace
