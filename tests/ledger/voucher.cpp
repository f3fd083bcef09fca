/*
 * Runs vouchers and their templates through entry, saving and auditing on both databases and
 * compares the refusals word for word, an empty text meaning success. Lines are mostly built by
 * add, which enters the account through the voucher and sets the amounts directly on the row.
 * Questions that a dialog would put go to the scripted asker, so its account and item have to be
 * set before the call that may ask. What was stored is then read back by SQL.
 */
#include "ledger/books/voucher.h"

#include "ledger/books/vouchers.h"
#include "ledger/books/vouchertemplates.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Answers the two pickers from its fields. The account is given as a path of codes joined by
// commas, such as 2171,2171001, and an empty field plays the user who picks nothing.
struct AccountAsker : ScriptedAsker {
    QString account, item;
    std::optional<Account> pickAccount() override { return accountByPath(account); }
    // The arguments are ignored, so partner, shop and employee all get the same code and the same
    // name.
    std::optional<CodeName> pickItem(const QString&, const QString&) override {
        return item.isEmpty() ? std::nullopt : std::optional(CodeName{item, "某某"});
    }
};

struct Vouchers : RunOnBothDatabases {
    Row add(Voucher& voucher, const QString& account, double debit, double credit) {
        // A new voucher already has a blank line, which is used up before another is appended.
        // isEmpty comes first so that current is not asked of a voucher without lines.
        const Row line = voucher.lines.isEmpty() || !voucher.lines.current().isEmpty("KMBM")
                             ? voucher.appendLine()
                             : voucher.lines.current();
        voucher.enter(line, "KMBM", account, asker);
        // The amounts bypass the voucher's own handling of entries. The row returned still refers
        // to the voucher's line, so tests go on changing it through set.
        line.set("JFJE", debit);
        line.set("DFJE", credit);
        return line;
    }
    static QString save(Voucher& voucher) {
        return refusalOf([&] { voucher.save(SaveMode::Button); });
    }
    QString post(Voucher& voucher, Posting posting) {
        return refusalOf([&] { voucher.post(posting, asker); });
    }
    AccountAsker asker;
};
INSTANTIATE_ON_BOTH(Vouchers);

// One voucher goes through the checks in the order they run: lines, summary, an amount, one side
// only, balance. Each step mends a single fault so that the next one is reached.
TEST_P(Vouchers, OnlyBalancedOnesAreStored) {
    Voucher voucher;
    voucher.startNew();
    EXPECT_EQ(save(voucher), "还没有填写记帐凭证明细呢！");
    const Row line = add(voucher, "1001", 0, 0);
    EXPECT_EQ(save(voucher), "当前行[摘要]还没有填写呢！") << "before the amount";
    line.set("ZY", "付房租");
    EXPECT_EQ(save(voucher), "当前行的借方或贷方金额还没有填写呢！");
    line.set("JFJE", 100);
    line.set("DFJE", 1);
    EXPECT_EQ(save(voucher), "当前行的借方和贷方金额同时不为零是错误的！");
    line.set("DFJE", 0);
    // set alone does not tell the voucher of the change. Once it knows the text, the following
    // lines take it over; otherwise the next save would stop at the second line for want of a
    // summary and not at the totals.
    voucher.cellChanged(line, "ZY");
    add(voucher, "1002", 0, 99.99);
    EXPECT_EQ(save(voucher), "借方和贷方金额合计不相等！");

    // Debit 100 less credit 99.99 leaves 0.01, which goes to the credit side of a third line that
    // has no account yet.
    voucher.balance();
    ASSERT_EQ(voucher.lines.count(), 3);
    EXPECT_EQ(voucher.lines.at(2).number("DFJE"), 0.01);
    EXPECT_EQ(voucher.lines.at(2).text("ZY"), "付房租");
    EXPECT_EQ(save(voucher), "借方和贷方金额合计不相等！") << "a line without account doesn't count";
    // The two lines with accounts now balance at 100 each. The third is passed over in the totals
    // and is not stored, hence two rows.
    voucher.lines.at(1).set("DFJE", 100);
    EXPECT_EQ(save(voucher), "");
    EXPECT_EQ(run->value("select count(*) from JZPZ_MX").toInt(), 2);
}

TEST_P(Vouchers, AnItemIsOneMoreLevelOfItsAccount) {
    Voucher voucher;
    voucher.startNew();
    asker.item = "7";
    Row line = add(voucher, "1131", 5, 0);
    // The four fields are read as one text: 11317 (account and item), 1131 (account), 11317 again,
    // and 7 (item).
    EXPECT_EQ(line.text("KMBM") + line.text("KM1BM") + line.text("KM2BM") + line.text("DWBM"),
              "113171131113177");
    EXPECT_EQ(line.text("KMQC"), "应收账款 - 某某(7)");
    // If the next call asked, it would get this other account. That the line still reads 11317
    // shows that its own full code is accepted without a question.
    asker.account = "2171,2171001";
    EXPECT_TRUE(voucher.enter(line, "KMBM", "11317", asker));
    EXPECT_EQ(line.text("KMBM"), "11317") << "typed as it stands there";
    line = add(voucher, "217", 0, 5);
    EXPECT_EQ(line.text("KMBM"), "2171001") << "no such code: picked";
    // With nothing to pick, enter returns false and has to leave the line as it was.
    asker.account.clear();
    EXPECT_FALSE(voucher.enter(line, "KMBM", "217", asker));
    EXPECT_EQ(line.text("KMBM"), "2171001") << "not picked";
}

TEST_P(Vouchers, ALineLeavesTheItemWithTheAccountBefore) {
    Voucher voucher;
    voucher.startNew();
    const Row line = voucher.lines.at(0);
    // The stock data has no account that asks for an employee in this test, so 1133 is made one.
    run->execute("update BM_KM set FZ_YG = 'T' where BM = '1133'");
    // The same line passes from partner to shop to employee to none. Each step therefore shows
    // both that the new item is set and that the one before is cleared.
    for (const auto& [account, item] :
         {std::pair("1131", "7--"), {"1243", "-7-"}, {"1133", "--7"}, {"1001", "---"}}) {
        asker.item = "7";
        voucher.enter(line, "KMBM", account, asker);
        QString items;
        for (const char* field : {"DWBM", "BMBM", "YGBM"})
            items += line.isEmpty(field) ? "-" : line.text(field);
        EXPECT_EQ(items, item) << account << ": the ledger of the one before would go on counting it";
    }
}

TEST_P(Vouchers, AnAccountThatHasGoneIsNotPostedTo) {
    Voucher voucher;
    voucher.setSummary("收回欠款");
    voucher.startNew();
    asker.item = "10001";
    add(voucher, "1131", 0, 5);
    add(voucher, "1009", 5, 0);
    // The line took the account while it existed, so the check on entry cannot notice this.
    // Posting has to look the account up again.
    run->execute("delete from BM_KM where BM = '1009'");
    EXPECT_EQ(post(voucher, Posting::Audit), "当前行的[科目编码]已不存在！");
    voucher.enter(voucher.lines.at(1), "KMBM", "1001", asker);
    EXPECT_EQ(post(voucher, Posting::Audit), "");
}

TEST_P(Vouchers, OnlyTheirOwnMakersTakeBackGeneratedOnes) {
    Voucher voucher;
    voucher.setSummary("付房租");
    // Nothing is stored under this number yet, so the voucher starts empty and is saved under it
    // by posting.
    voucher.open("typed");
    add(voucher, "1001", 5, 0);
    add(voucher, "1002", 0, 5);
    EXPECT_EQ(post(voucher, Posting::Audit), "");
    // Taking back works while the voucher counts as typed, which leaves the document type set
    // below as the sole reason for the later refusal.
    EXPECT_EQ(post(voucher, Posting::Unaudit), "");
    EXPECT_EQ(post(voucher, Posting::Audit), "");
    run->execute("update JZPZ_ZB set DJLX = 'XSD'");
    // The voucher still holds the header read before the update, so it has to be opened again.
    voucher.open("typed");
    EXPECT_EQ(post(voucher, Posting::Unaudit), "该凭证是机制凭证,不能在此取消审核！");
}

TEST_P(Vouchers, ANewOneSaysNothingOfWhatWasOnlyLookedAt) {
    run->execute("insert into JZPZ_ZB (ID, RQ) values ('old', '2026-03-01')");
    run->execute("insert into JZPZ_MX (ID, XH, ZY) values ('old', 1, '购入固定资产')");
    Voucher voucher;
    voucher.open("old");
    // A line appended to an opened voucher repeats the text of its last line. startNew must forget
    // that text, or it would slip into the next voucher.
    EXPECT_EQ(voucher.appendLine().text("ZY"), "购入固定资产");
    voucher.startNew();
    EXPECT_EQ(voucher.lines.at(0).text("ZY"), "");
}

TEST_P(Vouchers, TemplatesKeepTheirLines) {
    VoucherTemplates templates;
    // The new template has to be current before showLines, because appendLine adds to the template
    // whose lines are shown. The second line stays blank to prove that blanks are not stored.
    const auto add = [&](const QString& account) {
        templates.rows.setCurrent(templates.append());
        templates.showLines();
        templates.appendLine().set("KMBM", account);
        templates.appendLine();
    };
    add("1001");
    add("1002");
    EXPECT_EQ(templates.rows.current().text("BM"), "02");
    // The code changes while the template's line is unsaved, and the line has to move along from
    // 02 to 09.
    templates.rows.current().set("BM", templates.enterCode("09"));
    EXPECT_EQ(templates.lines.at(0).text("KMBM"), "1002");
    templates.save();
    EXPECT_EQ(run->value("select KMBM from JZPZ_MB where BM = '09'").toString(), "1002");
    EXPECT_EQ(run->value("select count(*) from JZPZ_MB").toInt(), 2) << "without the empty ones";

    templates.showLines();
    // The current template is the one now called 09. It goes from the rows at once but from the
    // table at the next save, after which 1001 is left.
    templates.removeTemplate();
    EXPECT_EQ(run->value("select count(*) from JZPZ_MB").toInt(), 2) << "not saved yet";
    templates.save();
    EXPECT_EQ(run->value("select min(KMBM) from JZPZ_MB").toString(), "1001");
    EXPECT_EQ(run->value("select count(*) from JZPZ_MB").toInt(), 1);
}

TEST_P(Vouchers, ATemplateAsksWhoseItsAccountsAre) {
    // The template's lines name accounts without an item. 2121 needs a partner, so replaceLines
    // asks and gets 10002; 1002 needs none and its partner stays empty even though the asker has
    // one ready.
    Dataset lines = Dataset::ofTable("JZPZ_MB");
    for (const char* code : {"1002", "2121"}) {
        const Account account = *accountByCode(code);
        setAccount(lines.append(), {account.path, account.fullName, {}});
    }
    Voucher voucher;
    voucher.startNew();
    asker.item = "10002";
    voucher.replaceLines(lines, asker);
    EXPECT_EQ(voucher.lines.at(0).text("DWBM") + voucher.lines.at(0).text("KMBM"), "1002");
    EXPECT_EQ(voucher.lines.at(1).text("DWBM"), "10002");
}

TEST_P(Vouchers, ATemplateKeepsItsLinesWhenItsCodeWasTakenMeanwhile) {
    VoucherTemplates templates;
    for (const char* account : {"1001", "1002"}) {
        templates.rows.setCurrent(templates.append());
        templates.showLines();
        templates.rows.current().set("MC", account);
        templates.appendLine().set("KMBM", account);
    }
    // Both codes were handed out when the templates were appended and are now taken. The save has
    // to find others and carry the lines along.
    run->execute("insert into BM_PZMB (BM, MC) values ('01', '别人的'), ('02', '别人的')");
    templates.save();
    // Each template was named after the account of its line, so the join counts a pair only if
    // template and line still share a code. The two foreign templates match nothing.
    EXPECT_EQ(run->value("select count(*) from JZPZ_MB L join BM_PZMB T on T.BM = L.BM and T.MC = L.KMBM"),
              2);
}

} // namespace
