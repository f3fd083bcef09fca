/*
 * Tests the editing of the chart of accounts on both databases, from the codes it proposes to the
 * checks before a save. AccountRows holds the rows of one place in the tree at a time: open moves
 * to a place, append and the imports work there, and changes reach the table with save. The tests
 * therefore save before they go down a level and open a place again to drop what is unsaved.
 * Refusals are compared by their text, an empty one meaning none.
 */
#include "masterdata/records/accounts.h"

#include "masterdata/pickers/importrows.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

namespace {

struct Accounts : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        if (IsSkipped())
            return;
        // The chart is emptied before the editor is made, since the editor puts the classes into
        // an empty one when it is constructed.
        run->execute("delete from BM_KM");
        accounts.emplace();
    }
    // Adds an account where the rows stand.
    Row add(const QString& name, const QString& code = {}) {
        // append proposes a code from the place in the tree. It is replaced only when the test
        // gives one.
        const Row row = accounts->append();
        if (!code.isEmpty())
            row.set("BM", code);
        row.set("MC", name);
        return row;
    }
    // Goes one level down, from the current place to the child with this code. A code deeper in
    // the tree is not found, so tests descend step by step. FAIL returns from a function without a
    // result, which is why this one has none.
    void enter(const QString& code) {
        const CodeNode place = accounts->parent();
        for (const CodeNode& child : accounts->children(place))
            if (child.code == code)
                return accounts->open(child);
        FAIL() << "no account " << code.toStdString();
    }
    QString value(const QString& field, const QString& code) {
        // The field is put into the statement as it stands, so an expression such as MC || FX
        // works too. The code is bound as a parameter.
        return run->value("select " + field + " from BM_KM where BM = ?", {code}).toString();
    }
    // Optional because the editor needs the database, which is ready only after the base class is
    // set up.
    std::optional<AccountRows> accounts;
};
INSTANTIATE_ON_BOTH(Accounts);

// No save is called: the classes are in the table as soon as the editor exists.
TEST_P(Accounts, AnEmptyChartGetsItsClasses) {
    EXPECT_EQ(value("MC || FX || FL", "1"), "<<资产类>>借*");
    EXPECT_EQ(value("FX", "2") + value("FX", "3") + value("FX", "4") + value("FX", "5"), "贷贷借贷");
}

TEST_P(Accounts, CodesAndPathsFollowFromTheirPlace) {
    // Inside class 1 the first account is 1001, the class followed by three digits. Further down
    // three more are added per level, so 1002 leads to 1002001 and that to 1002001001.
    EXPECT_EQ(add("现金").text("BM"), "1001");
    EXPECT_EQ(add("存款").text("BM"), "1002");
    accounts->save();
    enter("1002");
    const Row row = add("工行");
    EXPECT_EQ(row.text("BM"), "1002001");
    EXPECT_EQ(row.text("FX"), "借");
    accounts->save();
    enter("1002001");
    add("基本户");
    accounts->save();
    // Path and full name are built from the accounts above. The levels count from 0, which makes
    // the third one 2.
    EXPECT_EQ(value("ID", "1002001001"), "1002,1002001,1002001001");
    EXPECT_EQ(value("QC", "1002001001"), "存款 - 工行 - 基本户");
    EXPECT_EQ(value("CC", "1002"), "0");
    EXPECT_EQ(value("CC", "1002001001"), "2");

    // This is the third and last level. Both ways of adding below it are refused, the typed one
    // and the one that takes in departments.
    enter("1002001001");
    EXPECT_EQ(refusalOf([&] { accounts->append(); }), "科目编码不能超过三级！");
    EXPECT_EQ(refusalOf([&] { accounts->extract(AccountRows::Source::Departments); }),
              "科目编码不能超过三级！");

    const auto account = accountByPath("1002,1002001,1002001001");
    EXPECT_EQ(account->path, QStringList({"1002", "1002001", "1002001001"}));
    EXPECT_FALSE(accountByPath("1")) << "nothing posts to a class";
}

TEST_P(Accounts, ANewNameReachesAllAccountsBelow) {
    add("存款");
    accounts->save();
    enter("1001");
    add("工行");
    accounts->save();
    enter("1001001");
    add("基本户");
    accounts->save();
    // Only the top account is loaded and renamed, yet the save must rewrite the full name of an
    // account two levels down.
    accounts->open(accounts->is.roots[0]);
    accounts->rows.at(0).set("MC", "银行存款");
    accounts->save();
    EXPECT_EQ(value("QC", "1001001001"), "银行存款 - 工行 - 基本户");
}

TEST_P(Accounts, FaultsStopTheSaveOnTheirRow) {
    // Each case has the index of a class, a code and the expected refusal. Index 0 is class 1, so
    // 2345 is tried under index 1. The last code is valid, with an empty message.
    const std::tuple<int, const char*, const char*> cases[] = {
        {0, "1", "当前行[编码]不能为[1]！"},       {0, "1234", "当前行[编码]不能为[1234]！"},
        {1, "2345", "当前行[编码]不能为[2345]！"}, {0, "2001", "当前行[编码]的前1位必须是[1]！"},
        {0, "1,1", "当前行[编码]不能为[1,1]！"},   {0, "1201", ""},
    };
    for (const auto& [root, code, message] : cases) {
        accounts->open(accounts->is.roots[root]);
        // A sound row comes first. That way the check has to move to the faulty one, and does not
        // stand on it by chance.
        add("先行", accounts->parent().code + "900");
        const Row row = add("现金", code);
        EXPECT_EQ(refusalOf([&] { accounts->check(); }), message) << code;
        // For the valid code there is no fault to stand on, so the current row is not compared.
        EXPECT_TRUE(*message == 0 || accounts->rows.current() == row);
    }
    accounts->open(accounts->is.roots[0]);
    Row row = add("现金");
    // Both fields are empty and the code is reported first. Once it is filled in, the side is
    // next.
    row.set("BM", "");
    row.set("FX", "");
    EXPECT_EQ(refusalOf([&] { accounts->save(); }), "当前行[编码]还没有填呢！");
    row.set("BM", "1001");
    EXPECT_EQ(refusalOf([&] { accounts->save(); }), "当前行[余额方向]还没有填呢！");
    // Neither refused save may have written anything. The classes themselves are marked with * and
    // left out of the count.
    EXPECT_EQ(run->value("select count(*) from BM_KM where FL <> '*'").toInt(), 0);
}

TEST_P(Accounts, WhatIsNamedAnywhereKeepsItsCodeAndStays) {
    add("应付账款");
    accounts->save();
    // Tries to remove the account and to change its code, which must be refused or allowed
    // together. A removal that succeeds exists only in the rows, so opening the place again brings
    // the account back for the next case.
    const auto refusals = [&] {
        const Row row = accounts->rows.at(0);
        const QString removal = refusalOf([&] { accounts->remove(row); });
        EXPECT_EQ(refusalOf([&] { accounts->enter(row, "BM", "1999"); }).isEmpty(), removal.isEmpty());
        if (removal.isEmpty())
            accounts->open(accounts->parent());
        return removal;
    };
    // Each case has a statement that puts the account to use, one that ends it, and the refusal;
    // null stands for the general message about use elsewhere. The last case has the account
    // inside a list, so 1001 must be found in 1002,1001 as well.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"insert into BM_KM (ID, BM, FL) values ('1001,1001001', '1001001', '1001')",
         "delete from BM_KM where FL = '1001'", "请先删除当前科目所属的子科目(明细科目)！"},
        {"insert into QCKMD_MX (ID, KMID) values ('1', '1001,100110001')", "delete from QCKMD_MX",
         "当前科目在[期初科目余额单]中已使用，不能删除！"},
        // A partner's line: the account itself stands one level higher.
        {"insert into JZPZ_MX (ID, XH, KM1BM, KM2BM, KMBM) values ('1', 1, '1001', '100110001', '100110001')",
         "delete from JZPZ_MX", nullptr},
        {"update BM_JSFS set KMBM = '1001' where BM = '02'", "update BM_JSFS set KMBM = '' where BM = '02'",
         nullptr},
        {"insert into GG_KM (KMMC, KMBM) values ('试', '1001')", "delete from GG_KM where KMMC = '试'",
         nullptr},
        {"update GG_ZCFZB set KMBM1 = '1002,1001' where ID = 2",
         "update GG_ZCFZB set KMBM1 = '1002' where ID = 2", nullptr},
    };
    // These tables already name accounts. They are cleared so that the account begins unused, as
    // the first call of refusals confirms.
    run->execute("update BM_JSFS set KM1BM = '', KMBM = ''");
    run->execute("delete from GG_KM");
    run->execute("update GG_ZCFZB set KMBM1 = ''");
    EXPECT_EQ(refusals(), "");
    for (const auto& [use, end, message] : cases) {
        run->execute(use);
        const QString refusal = refusals();
        EXPECT_TRUE(message ? refusal == message : refusal.endsWith("]中已使用，不能删除！"))
            << use << refusal.toStdString();
        // Removing the whole place must be stopped by a single account in use, and the row has to
        // stay.
        EXPECT_NE(refusalOf([&] { accounts->removeAll(); }), "");
        EXPECT_EQ(accounts->rows.count(), 1);
        // Ends this use, so the next case is refused for its own reason.
        run->execute(end);
    }

    // Somebody posts to it between the deletion in the grid and the save.
    accounts->remove(accounts->rows.at(0));
    // Uses the statement of the third case, the journal line. The removal was allowed when it was
    // made, so the save has to check once more and leave the account in the table.
    run->execute(std::get<0>(cases[2]));
    EXPECT_NE(refusalOf([&] { accounts->save(); }), "");
    EXPECT_EQ(value("MC", "1001"), "应付账款");
}

TEST_P(Accounts, PartnersBecomeAccountsOnce) {
    run->execute("delete from BM_WLDW");
    run->execute("insert into BM_WLDW (BM, MC, DWLX, QY_FLAG) values ('101', '甲公司', 1, 'T'), ('102', "
                 "'乙公司', 1, 'F'), "
                 "('201', '丙诊所', 2, 'T')");
    // Suppliers are taken twice and must not be doubled. The second supplier is left out because
    // of its flag, so one supplier and one customer make two rows.
    accounts->extract(AccountRows::Source::Suppliers);
    accounts->extract(AccountRows::Source::Suppliers);
    accounts->extract(AccountRows::Source::Customers);
    ASSERT_EQ(accounts->rows.count(), 2);
    // The partner's code follows that of the class: 1 and 101 give 1101.
    EXPECT_EQ(accounts->rows.at(0).text("BM") + accounts->rows.at(0).text("MC"), "1101甲公司");
    accounts->save();
    EXPECT_EQ(value("QC", "1201"), "丙诊所");
}

TEST_P(Accounts, ACodeThatMeansAShopIsNoOtherAccount) {
    run->execute("delete from BM_BM");
    run->execute("insert into BM_BM (BM, MC) values ('01', '总店'), ('02', '东湖店')");
    // With shops as the account's item, 1001 and shop 01 together read 100101, just like an
    // account one level down.
    add("库存商品").set("FZ_BM", "T");
    accounts->save();
    enter("1001");
    // 100102 is also what shop 02 would give, but the account bears that shop's name, so it is let
    // through. 100101 is called something else than shop 01 and is refused.
    add("东湖店", "100102");
    const Row drugs = add("西药", "100101");
    EXPECT_EQ(refusalOf([&] { accounts->save(); }),
              "当前行[编码]不能为[100101]，它在上级科目中是[总店]的编码！");
    // With three digits below 1001 the code no longer equals that of a shop.
    drugs.set("BM", "1001001");
    accounts->save();
    accounts->rows.at(0).set("MC", "东湖分店");
    EXPECT_EQ(refusalOf([&] { accounts->save(); }), "") << "it may be called otherwise later";
}

TEST_P(Accounts, AWorkbookMaySayTheSide) {
    accounts->open(accounts->is.roots[4]);
    const auto complete = accounts->completion();
    // A side written in the workbook is kept, even against that of the class. An empty one is
    // filled in from class 5.
    for (const auto& [written, side] : {std::pair("借", "借"), {"", "贷"}}) {
        // Appended straight to the rows, as an import does, so nothing is proposed before
        // completion runs.
        const Row row = accounts->rows.append();
        row.set("MC", "水费");
        row.set("FX", written);
        complete(row);
        EXPECT_EQ(row.text("FX"), side);
    }
}

TEST_P(Accounts, AWorkbookBringsAWholeChart) {
    accounts->open(accounts->is.roots[4]);
    // Parents stand before their children, so each code finds the account it continues among the
    // rows already read. The levels may differ in length: 5502, then 010, then 001.
    const auto result = importRows({{"5502", "管理费用", "借"},
                                    {"5502010", "快递费", {}},
                                    {"5502010001", "同城", {}},
                                    {"55020100010001", "急件", {}},
                                    {"5701", "所得税", "借"}},
                                   0, {{{"BM", "编码"}, 0}, {{"MC", "名称"}, 1}, {{"FX", "方向"}, 2}},
                                   accounts->rows, accounts->completion(), [] { return true; });
    // The fourth row would be a fourth level. It alone is refused, counted from 1, and the row
    // after it is still imported.
    EXPECT_EQ(result->refused, (QList<std::pair<int, QString>>{{4, "科目编码不能超过三级！"}}));
    accounts->save();
    EXPECT_EQ(
        linesOf(*FormDM->MainConnection, "select ID, FL, CC, FX, QC from BM_KM where FL <> '*' order by ID"),
        "5502 5 0 借 管理费用\n5502,5502010 5502 1 借 管理费用 - 快递费\n"
        "5502,5502010,5502010001 5502,5502010 2 借 管理费用 - 快递费 - 同城\n5701 5 0 借 所得税");
    accounts->open(accounts->is.roots[4]);
    // The place itself shows the two accounts directly below the class, while the whole tree also
    // has the two below 5502.
    EXPECT_EQ(accounts->rows.count(), 2);
    EXPECT_EQ(accounts->wholeTree().count(), 4);
}

TEST_P(Accounts, OneAuxiliaryItemAtMost) {
    const Row row = add("应收账款");
    row.set("FZ_DW", "T");
    row.set("FZ_YG", "T");
    // The field named here is the one just changed, and it wins: the partner set before is turned
    // off again.
    accounts->changed(row, "FZ_YG");
    EXPECT_EQ(row.text("FZ_DW") + row.text("FZ_BM") + row.text("FZ_YG"), "FFT");
    accounts->save();
    EXPECT_EQ(accountByPath("1001")->auxiliary, "YG");
}

} // namespace
