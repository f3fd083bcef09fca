/*
 * Takes a small December through the end of the month: closing it, opening it again, and what the
 * income statement and the balance sheet say before and after. bookDecember() sets the accounting
 * period and books five vouchers with a profit of 320; the tests add to them or change the
 * definitions of accounts and sheet lines in the tables. Closing writes vouchers of type JZ and
 * moves the accounting period on to January. To open December again, undoCarryForward() is given
 * the period that is current by then, January. In between, changes to December's income and
 * expenses are refused.
 */
#include "core/rules/context.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/balances.h"
#include "ledger/books/carryforward.h"
#include "ledger/books/statementreports.h"
#include "ledger/books/statements.h"
#include "ledger/books/voucher.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/voucherrules.h"
#include "ledger/payroll/payrollmonth.h"
#include "settlement/amortisation.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

const Period december{{2025, 12, 1}, {2025, 12, 31}}, january{{2026, 1, 1}, {2026, 1, 31}};

struct MonthEnd : RunOnBothDatabases {
    // Both codes must be in the chart, since the result of accountByCode() is dereferenced at
    // once. Without an id the vouchers are numbered 1, 2, 3 in the order of the calls, and tests
    // open them by these numbers.
    void book(const QDate& day, const char* debit, const char* credit, double amount,
              const QString& id = {}) {
        NewVouchers vouchers;
        vouchers.add(id.isEmpty() ? QString::number(++count) : id, day, "记", "SG").set("PZH", "");
        for (const auto& [code, side] : {std::pair(debit, "JFJE"), {credit, "DFJE"}}) {
            const Row line = vouchers.addLine("摘要");
            setAccount(line, *accountByCode(code));
            line.set(side, amount);
        }
        FormDM->MainConnection->write([&](Transaction& transaction) { vouchers.store(transaction); });
    }
    // The profit is 1000 - 600 - 50 - 30 = 320. The assets are 5000 + 970 - 600 - 50 = 5320, which
    // equals the capital of 5000 and the profit. The order of the calls matters: voucher 1 is the
    // capital and voucher 4 the expense on 5502.
    void bookDecember() {
        run->execute("update GG_XTBL set QYBJ = 'T', QYND = 2025, QYYF = 11, DQYF = 12");
        book(december.from, "1501", "3101", 5000);
        book(december.from, "1001", "5101001", 1000);
        book(december.to, "5401", "1243", 600);
        book(december.to, "5502", "1502", 50);
        book(december.to, "5301", "1001", 30);
    }
    // Each line reads as account, debit, slash, credit, so "5101001 1000/" is a debit and "3131
    // /1000" a credit.
    QStringList lines(const QString& where) {
        const Dataset rows = FormDM->MainConnection->select(
            "select M.* from JZPZ_MX M, JZPZ_ZB Z where M.ID = Z.ID and " + where + " order by M.ID, XH");
        QStringList texts;
        for (int i = 0; i < rows.count(); ++i)
            texts << rows.at(i).text("KMBM") + " " + rows.at(i).text("JFJE") + "/" + rows.at(i).text("DFJE");
        return texts;
    }
    // The balance sheet has two halves with line numbers of their own: for half "2" the line is
    // looked up in HC2 and the figure read from YE2 or NC2. The income statement has one set of
    // columns and needs no half.
    static double figure(const Dataset& rows, const QString& field, int line, const QString& half = {}) {
        return rows.find({{"HC" + half, line}}).number(field + half);
    }
    int count = 0;
};
INSTANTIATE_ON_BOTH(MonthEnd);

TEST_P(MonthEnd, TheProfitIsCarriedForwardAndTakenBack) {
    bookDecember();
    // Even with QY_FLAG 'F' the account has to be emptied by the closing, or its 50 would stay
    // behind.
    run->execute("update BM_KM set QY_FLAG = 'F' where BM = '5502'");
    run->execute("update JZPZ_MX set BMBM = '01' where KMBM = '5502'");
    carryForward(december, "转", "结转");
    // Each account is emptied against 3131 by a pair of lines. 5301 had a debit of 30 and is
    // cleared like income, with a negative debit, while 5401 and 5502 are credited. On 3131 this
    // makes 1000 - 30 - 600 - 50 = 320.
    EXPECT_EQ(lines("DJLX = 'JZ' and SSNY = '202512'"),
              QStringList({"5101001 1000/", "3131 /1000", "5301 -30/", "3131 /-30", "5401 /600", "3131 600/",
                           "5502 /50", "3131 50/"}));
    EXPECT_EQ(accountingPeriod(), january);
    // The closing vouchers must not count here, or December would come out as zero. January begins
    // a new year, so its cumulative column has nothing of December.
    EXPECT_EQ(figure(incomeStatement(december), "BQ", 13), 320);
    EXPECT_EQ(figure(incomeStatement(january), "LJ", 13), 0);
    // What December ends with is also what the new year begins with, and what January ends with as
    // long as nothing is booked in it.
    for (const auto& [day, field] : {std::pair(december.to, "YE"), {january.to, "NC"}, {january.to, "YE"}}) {
        const Dataset sheet = balanceSheet(day);
        EXPECT_EQ(figure(sheet, field, 28, "2"), 320);
        EXPECT_EQ(figure(sheet, field, 12, "1"), 5320);
        EXPECT_EQ(figure(sheet, field, 31, "2"), 5320);
    }
    // The line that clears the 50 has to carry department 01 as well; otherwise the account would
    // be at zero but the department's own ledger would not.
    EXPECT_EQ(accountLedger({"5502", "BM", {"01"}}, january, LedgerDetail::Lines).at(0).number("YE"), 0)
        << "for each department, too";
    EXPECT_EQ(profitOn(december.to), 320);
    // The closed month accepts this, as neither account is income or expense. The voucher outlasts
    // the undoing, so after the second closing 3131 has 320 - 320 = 0.
    book(december.to, "3131", "3141", 320);
    undoCarryForward(january);
    EXPECT_EQ(lines("DJLX = 'JZ'"), QStringList());
    EXPECT_EQ(accountingPeriod(), december);
    carryForward(december, "转", "结转");
    EXPECT_EQ(profitOn(december.to), 0) << "it was distributed when the month was closed first";
}

TEST_P(MonthEnd, AMonthIsClosedOnlyOnceAndWholly) {
    bookDecember();
    const auto carry = [] { carryForward(december, "转", "结转"); };
    run->execute("update GG_KM set KMBM = '' where KMMC = '本年利润'");
    EXPECT_EQ(refusalOf(carry), "请先在[帐套选项]中设置记帐科目[本年利润]！");
    run->execute("update GG_KM set KMBM = '3131' where KMMC = '本年利润'");
    carry();
    EXPECT_EQ(refusalOf(carry), "会计期间已被其他用户修改，当前会计期间是2026年1月。");
    EXPECT_TRUE(refusalOf([] {
                    withdrawVouchers(*voucherRule("BYD"), december.to);
                }).startsWith("当前会计期间是2026年1月"));
    // Puts the period back by hand while the closing vouchers stay. The period no longer stops a
    // second closing, so the vouchers found for the month have to.
    run->execute("update GG_XTBL set QYND = 2025, DQYF = 12");
    EXPECT_EQ(refusalOf(carry), "本期损益已经结转！");
    // Four accounts with two lines each: the refused attempts have added nothing.
    EXPECT_EQ(lines("DJLX = 'JZ'").size(), 8);
}

TEST_P(MonthEnd, AClosedMonthKeepsItsIncomeAndExpenses) {
    bookDecember();
    run->execute("update JZPZ_ZB set DJLX = 'SG'");
    run->execute("insert into GZ_ZB (ND, YF, SH, ZJE, YYFY) values ('2025', '11', 'T', 500, 500), "
                 "('2025', '12', 'T', 700, 700)");
    run->execute("insert into FA_Depreciation (Period, FaCode, CurDepValue) values ('202512', 'A', 5)");
    run->execute("insert into TXD_ZB (ID, RQ, SH) values ('T1', '2025-12-31', 'T')");
    // Of these three the reduction of A is the one to be reported. Additions are not listed, and B
    // leaves a day after the period.
    run->execute("insert into FA_Change (FaCode, ChangeType, ChangeDate) values ('A', '增加:购入', "
                 "'2025-12-31'), ('A', '减少:报废', '2025-12-31'), ('B', '减少:报废', '2026-01-01')");
    run->execute("insert into GZ_MX (ND, YF, BM) values ('2025', '12', '1')");
    PayrollMonth wages(december.from), earlier(QDate(2025, 11, 1));
    EXPECT_EQ(missingFromMonth(december),
              QStringList({"1张待摊费用摊销单", "工资", "固定资产折旧", "固定资产减少"}));
    run->execute("update FA_Change set VoucherNumber = 'V' where FaCode = 'A'");
    wages.accrue();
    EXPECT_EQ(missingFromMonth(december), QStringList({"1张待摊费用摊销单", "固定资产折旧"}));
    // Goes ahead although the amortisation and the depreciation are still missing:
    // missingFromMonth() reports them but does not hold up the closing.
    carryForward(december, "转", "结转");

    ScriptedAsker asker;
    // Voucher and Amortisation are both Documents, opened by number and posted in the same way, so
    // one helper takes a temporary of either.
    const auto unaudit = [&](Document&& document, const QString& number) {
        document.open(number);
        document.post(Posting::Unaudit, asker);
    };
    // Each step would change December's income or expenses. The list is run twice: every step must
    // be refused while the month is closed, and every one must succeed after the undoing, in this
    // order.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"an expense by hand", [&] { book(december.to, "5502", "1001", 100); }},
        {"taking one back", [&] { unaudit(Voucher(), "4"); }},
        {"taking wages back", [&] { wages.removeAccrual(); }},
        {"depreciation", [&] { Depreciation(december.from).audit(); }},
        {"taking an amortisation back", [&] { unaudit(Amortisation(), "T1"); }}};
    for (const auto& [step, change] : steps)
        EXPECT_TRUE(refusalOf(change).contains("取消2025年12月的损益结转")) << step;
    // November lies before the current period too. It is refused although no closing was run for
    // it here, and the message names November.
    EXPECT_TRUE(refusalOf([&] { earlier.accrue(); }).contains("取消2025年11月的损益结转"));
    EXPECT_EQ(refusalOf([&] { unaudit(Voucher(), "1"); }), "") << "capital";
    // Switching QYBJ off does not open the month: the refusals stay the same.
    run->execute("update GG_XTBL set QYBJ = 'F'");
    EXPECT_TRUE(refusalOf(steps[0].second).contains("取消2025年12月"));
    EXPECT_TRUE(
        refusalOf([&] { withdrawVouchers(*voucherRule("XSD"), december.to); }).contains("取消2025年12月"));
    run->execute("update GG_XTBL set QYBJ = 'T'");
    EXPECT_EQ(refusalOf([&] { book(december.to, "3131", "3141", 320); }), "") << "the year's profit";

    undoCarryForward(january);
    for (const auto& [step, change] : steps)
        EXPECT_EQ(refusalOf(change), "") << step;
}

TEST_P(MonthEnd, WagesThatNobodyEnteredAreMissedOnceThereWereSome) {
    // As long as GZ_MX has no row, no wages are expected. A single one for November is enough for
    // December's to be missed.
    EXPECT_EQ(missingFromMonth(december), QStringList());
    run->execute("insert into GZ_MX (ND, YF, BM) values ('2025', '11', '1')");
    EXPECT_EQ(missingFromMonth(december), QStringList({"工资"}));
}

TEST_P(MonthEnd, WhatHasNoPlaceIsNamed) {
    bookDecember();
    run->execute(
        "insert into BM_KM (ID, BM, MC, QC, FL, CC, FX) values ('5802', '5802', '杂费', '杂费', '5', 0, "
        "'借'), ('1201', '1201', '押金', '押金', '1', 0, '借')");
    book(december.to, "5802", "1001", 77);
    book(december.to, "1201", "1001", 9);
    // 5802 has an amount but no LX, and the closing is refused with both named. 1201 does not
    // disturb it until it is given the LX of an expense.
    EXPECT_TRUE(refusalOf([] { carryForward(december, "转", "结转"); }).endsWith("5802 杂费：77.00"));
    run->execute("update BM_KM set LX = '期间费用' where BM = '1201'"); // it would be gone with the expenses
    EXPECT_TRUE(refusalOf([] { carryForward(december, "转", "结转"); }).endsWith("1201 押金：期间费用"));
    run->execute("update BM_KM set LX = '' where BM = '1201'");
    // 1201 is on no line of the sheet and is named with its balance. The profit not yet carried
    // forward is 320 - 77 = 243.
    SheetGaps gaps;
    balanceSheet(december.to, &gaps);
    EXPECT_EQ(gaps.accounts, QStringList("1201 押金 9.00"));
    EXPECT_EQ(gaps.profit, 243);
    EXPECT_EQ(gaps.opening, 0);
    QStringList leftOut;
    EXPECT_EQ(figure(incomeStatement(december, &leftOut), "BQ", 13), 320);
    EXPECT_EQ(leftOut, QStringList("5802 杂费 77.00"));
    run->execute("update GG_LRB set KMBM = '5502, 5802' where HC = 6");
    EXPECT_EQ(figure(incomeStatement(december, &leftOut), "LJ", 13), 243);
    EXPECT_EQ(leftOut, QStringList());
    run->execute("insert into QCKMD_ZB (ID, RQ, SH) values ('Q', ?, 'T')", {december.from});
    // An opening balance with nothing against it, so the debit side is 20 ahead.
    run->execute("insert into QCKMD_MX (ID, KMID, KMBM, NC_JF) values ('Q', '1001', '1001', 20)");
    balanceSheet(december.to, &gaps);
    EXPECT_EQ(gaps.opening, 20);
    // This 20 makes the opening even as a whole. But it is in LJ_DF and not in an NC column, so at
    // the start of the year the debit side is still 20 ahead. The same gaps object is passed each
    // time, and its figures are replaced.
    run->execute("insert into QCKMD_MX (ID, KMID, KMBM, LJ_DF) values ('Q', '2121', '2121', 20)");
    balanceSheet(december.to, &gaps);
    EXPECT_EQ(gaps.opening, 0);
    EXPECT_EQ(gaps.yearStart, 20);
    EXPECT_EQ(gaps.profit, 243);
    run->execute("update BM_KM set LX = '期间费用' where BM = '5802'");
    carryForward(december, "转", "结转");
    balanceSheet(december.to, &gaps);
    EXPECT_EQ(gaps.profit, 0);
}

TEST_P(MonthEnd, ThePaperSaysWhatItsSidesDifferBy) {
    bookDecember();
    const ReportDefinition sheet = balanceSheetReport();
    const ReportRequest asked{december};
    // header() is asked after rows() with the same request, before and after the closing. While a
    // profit is open, the header ends with it; afterwards it ends with the day.
    sheet.rows(asked);
    EXPECT_TRUE(sheet.header(asked).endsWith("未结转损益：320.00"));
    carryForward(december, "转", "结转");
    sheet.rows(asked);
    EXPECT_TRUE(sheet.header(asked).endsWith("2025-12-31"));
}

TEST_P(MonthEnd, ALineOfTheSheetFollowsItsListOrItsFormula) {
    bookDecember();
    const std::tuple<QString, QString, double> cases[] = {{" 1501 , 1502", "", 4950},
                                                          {"11501", "", 0},
                                                          {"1001", "", 0},
                                                          {"", "H1-H5+H999", 1570},
                                                          {"", "-1+12", -970}};
    for (const auto& [codes, formula, expected] : cases) {
        run->execute("update GG_ZCFZB set KMBM1 = ?, GS1 = ? where HC1 = 9", {codes, formula});
        EXPECT_EQ(figure(balanceSheet(january.to), "NC", 9, "1"), expected)
            << (codes + formula).toStdString();
    }
    run->execute("update GG_ZCFZB set GS1 = 'H1*2' where HC1 = 9");
    // A formula that can't be read is refused as a whole, and the message names the line, its
    // label and the formula.
    EXPECT_EQ(refusalOf([] { balanceSheet(january.to); }), "行次9[固定资产原价]的计算公式[H1*2]不正确！");
}

TEST_P(MonthEnd, ALineOutsideTheTotalsIsNamed) {
    bookDecember();
    run->execute("insert into BM_KM (ID, BM, MC, QC, FL, CC, FX) values ('1201', '1201', '押金', '押金', "
                 "'1', 0, '借')");
    book(december.to, "1201", "1001", 9);
    run->execute("update GG_ZCFZB set KMBM1 = '1201', KMMC1 = '押金' where ID = 13");
    const auto isNamed = [this](const QVariant& number, const char* total, const char* grandTotal) {
        run->execute("update GG_ZCFZB set HC1 = ? where ID = 13", {number});
        run->execute("update GG_ZCFZB set GS1 = ? where HC1 = 11", {total});
        run->execute("update GG_ZCFZB set GS1 = ? where HC1 = 12", {grandTotal});
        SheetGaps gaps;
        balanceSheet(december.to, &gaps);
        EXPECT_EQ(gaps.accounts, QStringList());
        return gaps.lines == QStringList("1201 押金 9.00");
    };
    EXPECT_TRUE(isNamed({}, "H9-H10", "H8+H11"));
    EXPECT_TRUE(isNamed(13, "H9-H10", "H8+H11"));
    EXPECT_TRUE(isNamed(13, "H9-H10+H13", "H8+H11")) << "the formula stands above it";
    EXPECT_FALSE(isNamed(13, "H9-H10", "H8+H11+H13"));
}

TEST_P(MonthEnd, AKindWithoutAWindowIsBookedOnceItHasDocuments) {
    EXPECT_FALSE(voucherKinds().find({{"ShortName", "GBD"}}));
    run->execute("insert into GBD_ZB (ID, RQ, SH, DWBM, DWMC, ZJE, XJS) values ('1', '2025-12-02', 'T', '7', "
                 "'某某', 100, 30)");
    run->execute("insert into GBD_JS (ID, XH, BM, JSJE) values ('1', 1, '03', 30)");
    // Department 02 has 10 and 20 on two lines, which must become one credit of 30 on 124302.
    run->execute("insert into GBD_MX (ID, XH, BMBM, JE) values ('1', 1, '02', 10), ('1', 2, '01', 70), ('1', "
                 "3, '02', 20)");
    EXPECT_TRUE(voucherKinds().find({{"ShortName", "GBD"}}));
    // The document is of 2 December, so on the first of the month nothing is missing yet.
    EXPECT_EQ(missingFromBooks(december.from), QStringList());
    EXPECT_EQ(missingFromBooks(december.to), QStringList("1张货品收款单"));
    // Takes the number that the generator would give next. The VoucherNumbers created after it has
    // to go on from there instead of giving it again.
    book(december.to, "1001", "1002", 1, VoucherNumbers(VoucherWriter::Generator, december.to).next());
    VoucherNumbers numbers(VoucherWriter::Generator, december.to);
    makeVouchers(*voucherRule("GBD"), "货品收款单", december.to, numbers);
    EXPECT_EQ(missingFromBooks(december.to), QStringList());
    // The 100 is split into the XJS of 30 on 21317 and the remaining 70 on 11317, against 70 + 30
    // by department.
    EXPECT_EQ(lines("DJLX = 'GBD'"), QStringList({"11317 70/", "21317 30/", "124301 /70", "124302 /30"}));
}

} // namespace
