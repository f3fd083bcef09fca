/*
 * Takes a month's wages from entry through tax, accrual and payment and back again, and judges
 * employees' signs against their shifts, on both databases. The payroll tests put tax brackets,
 * items and an employee straight into the tables, work on a PayrollMonth and read the outcome from
 * voucher lines and summaries. The steps there depend on their order: compute, save, audit,
 * accrue, pay, and the reverse to undo them. The attendance tests insert shifts, record signs at
 * given times and compare the message returned with what is stored.
 */
#include "core/rules/context.h"
#include "ledger/attendance/attendancereports.h"
#include "ledger/attendance/signs.h"
#include "ledger/payroll/payrollmonth.h"
#include "ledger/payroll/payrollsetup.h"
#include "ledger/payroll/payrollsummary.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

namespace {

const QDate february(2024, 2, 1);

struct Staff : RunOnBothDatabases {
    // Fills the sheet without computing or saving it, so that callers can test what happens before
    // those steps.
    void enterWages(PayrollMonth& sheet) {
        // The first bracket takes 3% up to 1500, the second 10% less 105, its 0 standing for no
        // upper bound. So 4000 is taxed 400 - 105 = 295.
        run->execute(
            "insert into GZ_SL (JS, SX, XX, SL, SSKCS) values (1, 0, 1500, 3, 0), (2, 1500, 0, 10, 105)");
        run->execute("insert into GZ_XM (LM, XH, XM, KCXM, SHOW) values ('F2', 1, '工资', 'F', 'T'), ('K1', "
                     "2, '保险', 'T', 'F')");
        run->execute("insert into BM_YG (BM, MC, BMBM) values ('1', '甲', '01')");
        sheet.open(february);
        const Row line = sheet.appendLine();
        sheet.enterCode(line, "1"); // which brings his name
        line.set("BM", "1");
        line.set("F2", 8000);
        line.set("K1", 500);
    }
    // Debit less credit, so a credit balance is negative. It looks in both account columns, which
    // lets callers pass a main account or a sub-account, and gives 0 where no line matches.
    double balance(const char* account) {
        return run
            ->value(
                "select sum(coalesce(JFJE, 0) - coalesce(DFJE, 0)) from JZPZ_MX where ? in (KM1BM, KM2BM)",
                {QString(account)})
            .toDouble();
    }
};
INSTANTIATE_ON_BOTH(Staff);

// In January only the month is typed over, and the year is the new one.
TEST_P(Staff, DecembersWagesAreNotTakenForThoseOfTheNextOne) {
    FormDM->MainConnection->stopClock({QDate(2027, 1, 5), QTime(9, 0)});
    FormDM->FollowClock();
    run->execute("insert into BM_YG (BM, MC, DLMC) values ('1', '甲', 'jia')");
    const auto refusal = [](const QDate& month) {
        PayrollMonth sheet(month);
        return refusalOf([&] { sheet.extractEmployees(); });
    };
    EXPECT_EQ(refusal({2027, 12, 1}), "2027年12月还没有开始！");
    EXPECT_EQ(refusal({2026, 12, 1}), "");
    // A month that has not begun is not refused as such: the next one may be prepared, but not one
    // eleven months off.
    EXPECT_EQ(refusal({2027, 2, 1}), "") << "prepared ahead";
}

TEST_P(Staff, WagesAreAuditedAccruedPaidAndTakenBack) {
    PayrollMonth sheet(february);
    enterWages(sheet);
    EXPECT_EQ(refusalOf([&] { sheet.audit(); }), "请先[计算]！");
    // Opened before the other sheet is computed and saved, so it holds outdated wages and must not
    // get them audited or stored.
    PayrollMonth late(february);
    sheet.compute(true);
    sheet.save();
    EXPECT_EQ(refusalOf([&] { late.audit(); }), "本月工资已被其他用户修改，请核对后重新审核！");
    sheet.audit();
    late.lines.at(0).set("F2", 1);
    EXPECT_EQ(refusalOf([&] { late.save(); }), "本月工资数据已审核，不能修改！");
    PayrollMonth next(FormDM->BusinessDate.addMonths(1));
    next.extractEmployees();
    EXPECT_EQ(next.paste(february), QStringList()) << "the staff alone is no wages";
    next.lines.at(0).set("F2", 9000);
    // A line that already has wages of its own is named and keeps its 9000 instead of taking
    // February's 8000.
    EXPECT_EQ(next.paste(february), QStringList("甲"));
    EXPECT_EQ(next.lines.at(0).number("F2"), 9000);
    next.lines.at(0).set("F2", 8000);
    next.audit();
    EXPECT_TRUE(refusalOf([&] { next.accrue(); }).endsWith("还没有开始！"));
    next.unaudit();
    run->execute("update BM_KM set QC = '应付职工薪酬' where BM = '2151'");
    sheet.accrue();
    EXPECT_EQ(run->value("select KMQC from JZPZ_MX where KMBM = '2151'").toString(), "应付职工薪酬");
    EXPECT_NE(refusalOf([&] { late.accrue(); }), "");
    // The voucher bears the last day of the wage month, the 29th in a leap year, not the day on
    // which it is made.
    EXPECT_EQ(run->value("select RQ from JZPZ_ZB").toDate(), QDate(2024, 2, 29));
    sheet.pay("1002");
    // 8000 less 500 insurance less 295 tax is 7205. Accrual credits 2151 with it and payment
    // debits it again, hence 0 there and -7205 at the bank account 1002.
    for (const auto& [account, expected] :
         {std::pair("5502001", 7205), {"2171002", -295}, {"5402", 295}, {"2151", 0}, {"1002", -7205}})
        EXPECT_EQ(balance(account), expected) << account;
    // Removes the following month, whose audit was taken back above. February is audited and stays
    // for the summaries.
    PayrollMonth::removeUnauditedMonths();
    const auto summary = [](const char* kind) {
        return payrollSummary().rows({.values = {{"Kind", kind}, {"ND", "2024"}}});
    };
    EXPECT_EQ(summary("分人汇总表").at(0).number("L2"), 7205);
    EXPECT_EQ(summary("分月汇总表").at(1).number("ZJE"), 7205);

    run->execute("update BM_YG set QY_FLAG = 'F'");
    PayrollMonth march(february.addMonths(1));
    march.paste(february);
    EXPECT_EQ(march.leavers(), QStringList("甲")) << "nobody is paid on unnoticed";

    // The accrual can't go while the payment rests on it, so payment, accrual and audit are undone
    // in that order.
    EXPECT_NE(refusalOf([&] { sheet.removeAccrual(); }), "");
    sheet.removePayment();
    sheet.removeAccrual();
    sheet.unaudit();
    PayrollMonth::removeUnauditedMonths();
    EXPECT_EQ(run->value("select (select count(*) from JZPZ_MX) + (select count(*) from GZ_MX)").toInt(), 0);
}

TEST_P(Staff, AnOpenSheetStoresNothingUnderAnItemDeletedMeanwhile) {
    PayrollMonth sheet(february);
    enterWages(sheet);
    run->execute("delete from GZ_XM where LM = 'K1'");
    EXPECT_EQ(refusalOf([&] { sheet.save(); }), "工资项目[保险]已被其他用户删除或修改，请先清除它的金额！");
    // The deleted item still had 500 in this sheet. Once that is cleared, the rest of the sheet
    // can be saved.
    sheet.lines.at(0).set("K1", 0);
    sheet.save();
    EXPECT_EQ(run->value("select F2 from GZ_MX").toDouble(), 8000);
}

TEST_P(Staff, ItemsKeepTheirColumnsAndTaxGoesToTheEvenCent) {
    PayrollMonth sheet(february);
    enterWages(sheet);
    sheet.save();
    PayrollItems items;
    EXPECT_EQ(refusalOf([&] { items.remove(items.rows.at(0)); }), "工资项目[工资]已有金额，不能删除！");
    const Row added = items.append();
    added.set("XM", "奖金");
    EXPECT_EQ(refusalOf([&] { items.save(); }), "当前行[序号]还没有填呢！");
    added.set("XH", 9);
    items.save();
    // The new item is no deduction and gets F1, the free column, as F2 belongs to 工资.
    EXPECT_EQ(added.text("LM"), "F1");
    // 工资 has an amount stored under F2, so it can't be turned into a deduction any more.
    items.rows.at(0).set("KCXM", true);
    EXPECT_NE(refusalOf([&] { items.save(); }), "");

    run->execute("update GZ_SL set JS = 3 where JS = 2");
    run->execute("insert into GZ_SL (JS) values (2)"); // an Enter too many begins it
    for (const char* entered : {"with the lower bound first", "as the titles say"}) {
        // 3% of 1.5 is 0.045 and becomes 0.04, 3% of 2.5 is 0.075 and becomes 0.08: half a cent
        // goes to the even one. The empty bracket in between must not disturb the choice.
        for (const auto& [taxable, tax] :
             {std::pair(-1.0, 0.0), {1.5, 0.04}, {2.5, 0.08}, {1500, 45}, {4000, 295}})
            EXPECT_EQ(TaxBrackets().taxOf(taxable), tax) << taxable << " " << entered;
        // Both right-hand sides read the old row, so the bounds change places and the second round
        // must give the same taxes.
        run->execute("update GZ_SL set SX = XX, XX = SX");
    }
    TaxBrackets brackets;
    EXPECT_EQ(brackets.append().integer("JS"), 4);
    brackets.remove(brackets.rows.at(1));
    brackets.save();
    EXPECT_EQ(brackets.rows.count(), 2) << "nothing was typed into the new one";
    brackets.rows.at(0).set("SL", -3);
    EXPECT_EQ(refusalOf([&] { brackets.save(); }), "[税率]不能小于零！");
}

TEST_P(Staff, AShiftMayBeginOrEndAtMidnight) {
    run->execute("insert into KQ_BC (BM, SBSJ, XBSJ) values ('1', '00:00', '08:00'), ('2', '08:00', "
                 "'16:00'), ('3', '16:00', '00:00'), ('4', '08:00', '08:00')");
    // 23:55 is five minutes before shift 1 begins at midnight, though the plain clock times lie
    // almost a day apart.
    EXPECT_EQ(Shifts().nearest({23, 55}, false), "1");
    Shifts shifts;
    shifts.rows.at(2).set("XBSJ", "24:00");
    shifts.save();
    EXPECT_EQ(shifts.rows.at(2).text("XBSJ"), "00:00");
    // Shift 3 is signed out at 00:05 and at 23:59 of one date without counting as repeated,
    // because the two are measured against midnights a day apart.
    const std::tuple<const char*, bool, QTime, QString> cases[] = {
        {"1", false, {23, 55}, "恭喜您按时上班！0小时5分！"},
        {"2", true, {0, 30}, "辛苦了，您加班时间为8小时30分！"},
        {"2", false, {21, 0}, "不好意思，您迟到13小时0分！"},
        {"3", true, {0, 5}, "恭喜您按时下班！0小时5分！"},
        {"3", true, {23, 59}, "不好意思，您早退0小时1分！"},
        {"4", false, {7, 50}, "恭喜您按时上班！0小时10分！"},
        {"4", true, {8, 10}, "恭喜您按时下班！0小时10分！"}};
    for (const auto& [shift, isEnd, time, said] : cases)
        EXPECT_EQ(recordSign({"admin", shift, isEnd}, {february, time}), "签到成功！\n\n" + said);
    EXPECT_EQ(run->value("select RQ from KQ_JL where BCBM = '3' and QDZT = '早退'").toDate(), february);
}

TEST_P(Staff, ASignIsJudgedByItsShiftAndTakenOnce) {
    run->execute(
        "insert into KQ_BC (BM, SBSJ, XBSJ) values ('1', '08:00', '17:30'), ('2', '14:00', '21:00')");
    // 10:00 is nearer to 08:00 than to 14:00. 11:00 is three hours from both, and the later shift
    // gets it.
    EXPECT_EQ(Shifts().nearest({10, 0}, false) + Shifts().nearest({11, 0}, false) +
                  Shifts().nearest({18, 0}, true),
              "121");
    // Part minutes are dropped: 59 seconds late is on time, and 75.5 minutes early are told as
    // 1:15. Leaving at exactly 17:30 still counts as early, and overtime starts 30 minutes after
    // the end.
    const std::tuple<bool, QTime, QString> cases[] = {{false, {8, 0, 59}, "恭喜您按时上班！"},
                                                      {false, {8, 1}, "不好意思，您迟到0小时1分！"},
                                                      {false, {6, 44, 30}, "恭喜您按时上班！1小时15分！"},
                                                      {true, {17, 30}, "不好意思，您早退"},
                                                      {true, {17, 59, 59}, "恭喜您按时下班！0小时29分！"},
                                                      {true, {18, 0}, "辛苦了，您加班时间为0小时30分！"}};
    run->execute("insert into KQ_BC (BM, SBSJ, XBSJ) values ('3', '20:00', '08:00')");
    // The shift runs overnight: 23:50 is 8:10 before the next morning's 08:00, and 00:20 is 4:20
    // after the evening before.
    EXPECT_EQ(recordSign({"admin", "3", true}, {february, {23, 50}}),
              "签到成功！\n\n不好意思，您早退8小时10分！");
    EXPECT_EQ(recordSign({"admin", "3", false}, {february, {0, 20}}),
              "签到成功！\n\n不好意思，您迟到4小时20分！");
    // Otherwise the two signs above would be counted in the summary below.
    run->execute("delete from KQ_JL");
    QDate day = february;
    for (const auto& [isEnd, time, said] : cases)
        EXPECT_EQ(recordSign({"admin", "1", isEnd}, {day = day.addDays(1), time}), "签到成功！\n\n" + said);
    EXPECT_EQ(refusalOf([&] {
                  // The last case signed out of shift 1 on this day already, so neither the later
                  // time nor the Absent mark gets this one in.
                  recordSign({"0000", "1", true, Sign::Absent}, {day, {19, 0}});
              }),
              "不好意思，请不要重复签到！");

    const Dataset counts = attendanceSummary().rows({.period = {february, day}});
    // The three are 08:00:59, 06:44:30 and 17:59:59. The refused sign has left no absence behind.
    EXPECT_EQ(counts.at(0).integer("ZCCS"), 3);
    EXPECT_TRUE(counts.at(0).isEmpty("KGCS"));
    EXPECT_EQ(attendanceRecords()
                  .rows({.period = {february, day}, .values = {{"QDZT", "迟到"}}})
                  .at(0)
                  .text("QDSF"),
              "08:01");
}

} // namespace
