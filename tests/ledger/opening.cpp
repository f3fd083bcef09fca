// Opening documents and counts, as those see them who read their tables.
#include "stock/opening/opening.h"

#include "demonstration/acting.h"
#include "ledger/books/balances.h"
#include "ledger/books/statements.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"
#include "sales/consumption.h"
#include "sales/overdue.h"
#include "settlement/opendocuments.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Tests share partner Q9, whom open() writes into its lines, so a test has to insert Q9 into
// BM_WLDW before calling it. The asker keeps the questions put to it and agrees to them until a
// test sets asker.yes to false.
struct Beginning : DocumentTest {
    // Makes and audits one document with a line for each pair of kind and amount. It asks before
    // auditing, so warnings about the new document are left in asker.questions for the caller. A
    // failing ASSERT in here ends open() but not the test that called it.
    void open(const QList<std::pair<QString, double>>& items) {
        OpeningPartnerBalances balances;
        balances.startNew();
        for (const auto& [kind, amount] : items) {
            const Row line = balances.appendLine();
            enterCells(balances, line, {{"DWBM", "Q9"}, {"KXLX", kind}, {"YJS", amount}, {"BMBM", "01"}});
            line.set("JBRMC", "张三");
        }
        EXPECT_TRUE(balances.ask(Posting::Audit, asker));
        ASSERT_EQ(audit(balances), "");
    }
};
INSTANTIATE_ON_BOTH(Beginning);

TEST_P(Beginning, DebtsAndPointsAreFoundBySettlementSalesAndLedgers) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('Q9', '老客户', 3)");
    open({{"应收账款", 100}, {"会员积分", 30}, {"会员充值", 50}});
    open({{"应收账款", 20}});
    const QDate today = FormDM->BusinessDate;
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = 'Q9'").toDouble(), 120);
    // Both documents count: 100 + 20 = 120 in the partner's balance, the open documents and the
    // overdue records alike.
    EXPECT_EQ(openDocuments({"Q9", "01", {Balance::Receivable}}).sum("WJS"), 120);
    EXPECT_EQ(overdueRecords("Q9").sum("WJS"), 120);
    EXPECT_TRUE(consumptionOf("Q9").points.last().contains("30.00"));

    OpeningAccountBalances accounts;
    accounts.startNew();
    accounts.pull("应收账款");
    accounts.pull("预收账款");
    // No opening stock has been entered in this test, so there is nothing to pull.
    // TheInventoryAccountFollowsOpeningCountAndAdjustment audits some first, and there the same
    // pull succeeds.
    EXPECT_NE(refusalOf([&] { accounts.pull("库存商品"); }), "");
    // 120 receivable in debit less 50 prepaid in credit leaves 70. The 30 points reach no account,
    // and the difference does not keep the audit from passing.
    EXPECT_EQ(accounts.trialBalance().difference, 70);
    ASSERT_EQ(audit(accounts), "");
    EXPECT_EQ(openingAt(today).yearStart.value("1131").debit, 120);
    // Narrowed to partner Q9 the figure is the same, so the pulled amount is kept by partner and
    // not just as a total.
    EXPECT_EQ(openingAt(today, {"1131", "DW", {"Q9"}}).yearStart.value("1131").debit, 120);
}

TEST_P(Beginning, WhatTheAccountsNoLongerAgreeWithIsNamed) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('Q9', '老客户', 2), ('Q8', '新客户', 2)");
    // All three kinds go into one document, because the test later fetches it by the single ID in
    // QCWLD_ZB.
    open({{"应收账款", 100}, {"会员充值", 50}, {"会员积分", 30}});
    OpeningAccountBalances accounts;
    accounts.startNew();
    accounts.pull("应收账款");
    accounts.pull("预收账款");
    EXPECT_TRUE(accounts.ask(Posting::Audit, asker));
    EXPECT_EQ(asker.questions.join("").count("期初单据"), 0);
    ASSERT_EQ(audit(accounts), "");

    OpeningPartnerBalances corrected;
    corrected.open(run->value("select ID from QCWLD_ZB").toString());
    ASSERT_EQ(unaudit(corrected), "");
    // Auditing it unchanged would bring the documents back to the 100 and 50 in the accounts, so
    // nothing is asked yet.
    EXPECT_TRUE(corrected.ask(Posting::Audit, asker));
    EXPECT_EQ(asker.questions.join("").count("期初单据"), 0);
    // Only the receivable line changes, from 100 for Q9 to 120 for Q8. The prepaid 50 still
    // agrees, which is why the question must not name 预收账款.
    enterCells(corrected, corrected.lines.at(0), {{"DWBM", "Q8"}, {"YJS", 120}});
    EXPECT_TRUE(corrected.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("[应收账款]是100.00，期初单据合计120.00"));
    EXPECT_FALSE(asker.questions.last().contains("预收账款"));
    corrected.lines.at(0).set("JBRMC", "张三");
    ASSERT_EQ(audit(corrected), "");

    ASSERT_EQ(unaudit(accounts), "");
    accounts.pull("应收账款"); // the old customer keeps his line
    // Pulling adds 120 for Q8 beside the 100 kept for Q9, so the account shows 220 against
    // documents of 120.
    EXPECT_TRUE(accounts.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.join("").contains("[应收账款]是220.00，期初单据合计120.00"));
    ASSERT_EQ(audit(accounts), "");

    // The checks below join all questions collected so far, so older ones have to go first.
    asker.questions.clear();
    EXPECT_TRUE(corrected.ask(Posting::Unaudit, asker));
    EXPECT_TRUE(asker.questions.join("").contains("取消审核后，期初科目余额中")) << "he may delete it";
    ASSERT_EQ(unaudit(corrected), "");
    ASSERT_EQ(unaudit(accounts), "");
    // With the partner document no longer audited, nothing stands behind the pulled figures and
    // the documents total 0.00.
    EXPECT_TRUE(accounts.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.join("").contains("期初单据合计0.00"));
}

TEST_P(Beginning, WhatTheStockIsWorthIsToldOnlyToWhoeverSeesCosts) {
    OpeningAccountBalances accounts;
    accounts.startNew();
    // The audited accounts hold nothing under 库存商品, so auditing stock worth 10 would make the two
    // disagree.
    ASSERT_EQ(audit(accounts), "");
    OpeningStock opening;
    opening.startNew();
    enterLine(opening, "M1", {{"SL", 3}, {"JE", 10}});
    for (const bool seesCosts : {true, false}) {
        run->becomeEmployee(seesCosts ? "0101" : "0102", {}, {}, "'01'", seesCosts ? "'SEE_CB'" : "");
        EXPECT_TRUE(opening.ask(Posting::Audit, asker));
        ASSERT_TRUE(asker.questions.last().contains("[库存商品]"));
        // Both employees are warned about the account, but the amount appears only for the one
        // with SEE_CB.
        EXPECT_EQ(asker.questions.last().contains("10.00"), seesCosts);
    }
}

TEST_P(Beginning, EarlierDocumentsWithoutAVoucherAreNamed) {
    const QDate today = FormDM->BusinessDate;
    OpeningAccountBalances accounts;
    accounts.startNew();
    // The expected number serves as the row's ID too. The row of today is still there in the
    // second round, yet the question speaks of one document, so a document of the opening day
    // itself is not counted as earlier.
    for (const auto& [day, expected] : {std::pair(today, 0), {today.addDays(-1), 1}}) {
        run->execute("insert into SRD_ZB (ID, RQ, SH, ZJE) values (?, ?, 'T', 5)", {expected, day});
        asker.questions.clear();
        EXPECT_TRUE(accounts.ask(Posting::Audit, asker));
        EXPECT_EQ(asker.questions.join("").contains("1张收入单"), expected);
    }
}

TEST_P(Beginning, WhatIsInTheBooksAlreadyIsNotAddedInSilence) {
    OpeningAccountBalances first;
    first.startNew();
    first.enter("RQ", "2025-06-01", asker);
    ASSERT_EQ(audit(first), "");
    run->execute(
        "insert into JZPZ_ZB (ID, RQ, SH) values ('1', '2025-06-01', 'T'), ('2', '2026-02-01', 'F')");
    // Nothing is asked for the very day of the first opening and voucher 1. A later day is asked
    // about once, whether it falls in the same year or the next.
    for (const auto& [day, asked] : {std::pair("2025-06-01", 0), {"2025-12-31", 1}, {"2026-03-01", 1}}) {
        asker.questions.clear();
        OpeningAccountBalances second;
        second.startNew();
        second.enter("RQ", day, asker);
        EXPECT_TRUE(second.ask(Posting::Audit, asker));
        EXPECT_EQ(asker.questions.join("").count("自动转入"), asked) << day;
    }
    run->execute("delete from JZPZ_ZB where ID = '1'");
    // With the asker refusing, ask() returns false as soon as a question comes up. Voucher 1 is
    // gone and voucher 2 is dated after 2026-01-01, so the opening document of 2025-06-01 remains
    // as the cause.
    asker.yes = false;
    first.startNew();
    first.enter("RQ", "2026-01-01", asker);
    EXPECT_FALSE(first.ask(Posting::Audit, asker)) << "the last year's opening balances, too";
}

TEST_P(Beginning, WhatWasEnteredAlreadyIsNotAddedInSilence) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('Q9', '老客户', 2)");
    const auto isAsked = [this](const QString& words) {
        // Reading the questions also empties the list, so a call sees just those asked since the
        // call before.
        return std::exchange(asker.questions, {}).join("").contains(words);
    };
    open({{"应收账款", 100}});
    open({{"应收账款", 20}});
    EXPECT_FALSE(isAsked("审核后将加倍"));
    // The same partner and kind with 20 passed without a question. It takes the same amount as
    // well, here the second 100, to be held for a repeated entry.
    open({{"应收账款", 100}});
    EXPECT_TRUE(isAsked("[老客户应收账款100]"));

    OpeningAccountBalances first, second;
    first.startNew();
    EXPECT_TRUE(first.ask(Posting::Audit, asker));
    EXPECT_FALSE(isAsked("已经有单据"));
    ASSERT_EQ(audit(first), "");
    second.startNew();
    EXPECT_TRUE(second.ask(Posting::Audit, asker));
    EXPECT_TRUE(isAsked("已经有单据[" + first.number() + "]"));
}

TEST_P(Beginning, ANewSubAccountTakesWhatWasTypedAboveIt) {
    OpeningAccountBalances accounts;
    accounts.startNew();
    type(accounts, accounts.lineOf("1002"), "NC_JF", "190");
    type(accounts, accounts.lineOf("1002"), "LJ_DF", "60");
    run->execute("insert into BM_KM (ID, BM, MC, FL, CC, FX, QY_FLAG) values ('1002,1002001', '1002001', "
                 "'工行', '1002', 1, '借', 'T'), ('1002,1002002', '1002002', '农行', '1002', 1, '借', 'T')");
    // Having sub-accounts now, 1002 is no longer a last level and refuses typed figures.
    EXPECT_EQ(refusalOf([&] { accounts.enter(accounts.lineOf("1002"), "NC_JF", "5", asker); }),
              "非末级科目，不能直接填写数字！");
    const Row first = accounts.lines.find({{"KMBM", "1002001"}}),
              second = accounts.lines.find({{"KMBM", "1002002"}});
    ASSERT_TRUE(first && second) << "they are offered at once";
    type(accounts, first, "NC_JF", "180");
    type(accounts, second, "NC_JF", "10");
    // 180 + 10 - 60 = 130: the 60 typed at 1002 before the split still counts, while its 190 is
    // not added to the 190 typed below it.
    EXPECT_EQ(accounts.trialBalance().assets, 130);
    run->execute(
        "insert into BM_KM (ID, BM, MC, FL, CC, FX, QY_FLAG) values ('1002,1002002,B', 'B', '基本户', "
        "'1002,1002002', 2, '借', 'T'), ('1002,1002002,B,C', 'C', '定期', '1002,1002002,B', 3, '借', 'T')");
    // C lies two levels below 1002002, which held 10. The sum rises by exactly 5, so that 10 is
    // neither lost nor doubled.
    type(accounts, accounts.lineOf("1002,1002002,B,C"), "LJ_JF", "5");
    EXPECT_EQ(accounts.trialBalance().assets, 135) << "two levels below it";

    run->execute("update BM_KM set QY_FLAG = 'F' where FL = '2171'");
    // Without sub-accounts under 2171 in the test data, the check below would pass without proving
    // anything.
    ASSERT_GT(run->value("select count(*) from BM_KM where FL = '2171'").toInt(), 0);
    OpeningAccountBalances plain;
    plain.startNew();
    type(plain, plain.lineOf("2171"), "NC_DF", "5");
    EXPECT_EQ(plain.lineOf("2171").number("NC_DF"), 5) << "nobody uses those below it";
}

TEST_P(Beginning, IncomeThatNoClosingTakesAlongIsNamed) {
    OpeningAccountBalances accounts;
    accounts.startNew();
    const auto enter = [&](const char* account, const char* field) {
        enterCells(accounts, accounts.lines.find({{"KMBM", account}}), {{field, 300}});
    };
    const auto isAsked = [&] {
        asker.questions.clear();
        EXPECT_TRUE(accounts.ask(Posting::Audit, asker));
        return asker.questions.join("").contains("[结转损益]不会结转");
    };
    enter("1002", "LJ_JF");
    enter("5301", "LJ_DF");
    // 5301 has 300 in credit and no debit against it, so this income would be left out of the
    // closing.
    EXPECT_TRUE(isAsked());
    ASSERT_EQ(audit(accounts), "");
    SheetGaps gaps;
    balanceSheet(FormDM->BusinessDate, &gaps);
    // The balance sheet reports the same 300 as a gap from the opening, not as one from profit.
    EXPECT_EQ(std::pair(gaps.opened, gaps.profit), std::pair(300.0, 0.0));

    ASSERT_EQ(unaudit(accounts), "");
    // The debit now cancels the credit still standing on 5301, and 3131 takes the 300. Debits and
    // credits are 600 each, so the trial balance agrees too.
    enter("5301", "LJ_JF");
    enter("3131", "LJ_DF");
    EXPECT_FALSE(isAsked());
    EXPECT_EQ(accounts.trialBalance().difference, 0);
}

TEST_P(Beginning, TheInventoryAccountFollowsOpeningCountAndAdjustment) {
    OpeningStock opening;
    opening.startNew();
    enterLine(opening, "M1", {{"SL", 3}, {"JE", 10}});
    enterLine(opening, "N1", {{"SL", 3}, {"JE", 7}}); // no stock is kept of it
    ASSERT_EQ(audit(opening), "");
    OpeningAccountBalances accounts;
    accounts.startNew();
    accounts.pull("库存商品");
    ASSERT_EQ(audit(accounts), "");
    Stocktaking count;
    count.startNew();
    // Counting 0 of 3 pieces at 3.33 takes out 9.99 and leaves 0.01 of value without any goods.
    enterLine(count, "M1", {{"SPSL", 0}, {"DJ", 3.33}});
    ASSERT_EQ(audit(count), "");
    CostAdjustment adjustment;
    // No line is entered: the new adjustment finds the leftover 0.01 itself, so it has to be
    // started after the count is audited.
    adjustment.startNew();
    ASSERT_EQ(audit(adjustment), "");

    const QDate today = FormDM->BusinessDate;
    VoucherNumbers numbers(VoucherWriter::Generator, today);
    for (const char* kind : {"PDD", "TZD"})
        makeVouchers(*voucherRule(kind), "单据", today, numbers);
    run->execute("update JZPZ_ZB set SH = 'T'");
    // N1's 7 stays out of the account, which would otherwise open with 17.
    EXPECT_EQ(openingAt(today).yearStart.value("1243").debit, 10);
    // 9.99 from the count and 0.01 from the adjustment make 10, which clears the account just as
    // the stock's own value is cleared.
    EXPECT_EQ(movements(today, today.addDays(1), {}).value("1243").credit, 10);
    EXPECT_EQ(stock("M1", "").number("KCJE"), 0);
    // Once its voucher is made, the count can't be taken back before that voucher is.
    EXPECT_EQ(unaudit(count), "该单已记帐，取消审核前，请先反记帐(编制)！");
}

} // namespace
