/*
 * Moves a month's income and expense balances into 本年利润 and shifts the current period in GG_XTBL
 * forward, or takes both steps back. carryForward sums the audited vouchers, checks the types of
 * their accounts, writes a closing voucher for each type that has a balance and then enters the
 * next month, all in one write transaction. These vouchers carry DJLX 'JZ' and their month in
 * SSNY; isClosed and undoCarryForward find them by that mark alone.
 */
#include "ledger/books/carryforward.h"

#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/balances.h"
#include "ledger/books/vouchergenerator.h"
#include "ledger/books/vouchers.h"
#include "ledger/payroll/payrollmonth.h"

namespace {

struct AccountType {
    const char* name;
    bool isIncome;
};
// The names are compared with BM_KM.LX character by character, and the vouchers are numbered in
// this order.
constexpr AccountType closedTypes[] = {{"营业收入", true},        {"其它收益", true},  {"成本", false},
                                       {"营业成本及税金", false}, {"期间费用", false}, {"其它损失", false},
                                       {"所得税", false}};

// The month has no leading zero: January 2024 is "20241", November "202411". carryForward writes
// SSNY in the same format, so the two must change together.
Condition closingVouchers(const QDate& month) {
    return {"DJLX = 'JZ' and SSNY = ?", {month.toString("yyyyM")}};
}

// Reads the period inside the transaction and compares it with the one the user saw, so that two
// users cannot close or reopen the same month one after the other by mistake.
void requireCurrent(Transaction& transaction, const Period& month) {
    const auto stored = lockedPeriod(transaction);
    if (!stored)
        throw Failure("帐套没有启用会计期间！");
    if (*stored != month)
        throw Failure("会计期间已被其他用户修改，当前会计期间是" + stored->from.toString("yyyy年M月") + "。");
}

void enterMonth(Database& database, const QDate& month) {
    database.execute("update GG_XTBL set QYND = ?, DQYF = ?", {month.year(), month.month()});
}

// What tells the lines of a ledger apart, also when it is asked for one department or partner.
const QStringList placeColumns = {"KM1BM", "KM2BM", "KM3BM", "KMBM", "KMQC", "DWBM", "BMBM", "YGBM"};

// YE is debit less credit.
Dataset monthBalances(Database& database, const Period& month) {
    // The same list is selected, grouped and ordered by, so an account kept for two departments
    // gives two rows, and each can be closed at its own place.
    const QString places = "M." + placeColumns.join(", M.");
    // FL and LX come from the first-level account, whatever the depth of the booked one. Closing
    // vouchers are left out, as they would cancel the very balances that are asked for.
    return database.selectMany(
        QString("select K.FL, K.LX, %1, sum(coalesce(M.JFJE, 0)) - sum(coalesce(M.DFJE, 0)) as YE "
                "from JZPZ_ZB Z, JZPZ_MX M, BM_KM K where Z.ID = M.ID and K.BM = M.KM1BM and K.CC = 0 "
                "and Z.SH = 'T' and Z.DJLX <> 'JZ' and Z.RQ >= ? and Z.RQ < ? "
                "group by K.FL, K.LX, %1 order by %1")
            .arg(places),
        {month.from, month.to.addDays(1)}, "JZPZ_MX");
}

// Income or expenses that no type takes along would keep the balance sheet uneven for ever, and what belongs
// there would be gone with them.
void requireTypes(const Dataset& balances) {
    QStringList names, lasting;
    for (int i = 0; i < balances.count(); ++i) {
        const RowView row = balances.at(i);
        const bool hasType = std::ranges::any_of(
            closedTypes, [&](const AccountType& type) { return row.text("LX") == type.name; });
        // A balance that rounds to nothing may lack a type, since there is nothing to carry
        // forward.
        if (row.text("FL") == "5" && !hasType && snapped(row.number("YE")) != 0)
            names << row.text("KMBM") + " " + row.text("KMQC") + "：" +
                         FormatNumber(2, row.number("YE"), true);
        // Here the type alone is enough to refuse, even if the month's entries cancel out.
        if (QStringList{"1", "2", "3"}.contains(row.text("FL")) && hasType)
            lasting << row.text("KMBM") + " " + row.text("KMQC") + "：" + row.text("LX");
    }
    if (!lasting.isEmpty())
        throw Failure("以下科目不属于损益类，却有损益类的[科目类型]，请先在[会计科目]中更正：\n\n" +
                      lasting.join("\n"));
    if (!names.isEmpty())
        throw Failure("以下科目没有损益类的[科目类型]，不能结转，请先在[会计科目]中设置：\n\n" +
                      names.join("\n"));
}

// Books each balance on the side that clears it, and the total on the other side of 本年利润. YE is
// debit less credit: income of 1000 has YE -1000 and gets a debit of 1000, against a credit of
// 1000 to profit; a cost of 300 gets a credit of 300. A balance on the unusual side becomes a
// negative amount on the same side, so the voucher still balances.
void closeAccounts(NewVouchers& vouchers, const Dataset& balances, bool isIncome, const QString& summary) {
    const int sign = isIncome ? -1 : 1;
    for (int i = 0; i < balances.count(); ++i) {
        const Row line = vouchers.addLine(summary);
        line.copyFrom(balances.at(i), placeColumns);
        line.set(isIncome ? "JFJE" : "DFJE", sign * balances.at(i).number("YE"));
    }
    const Row profit = vouchers.addLine(summary);
    setAccount(profit, requiredAccount("本年利润"));
    profit.set(isIncome ? "DFJE" : "JFJE", sign * balances.sum("YE"));
}

} // namespace

QStringList missingFromMonth(const Period& month) {
    QStringList missing = missingFromBooks(month.to);
    const PayrollMonth wages(month.from), before(month.from.addMonths(-1)); // who had some then has some now
    if (!(wages.lines.isEmpty() && before.lines.isEmpty()) && wages.state() < PayrollMonth::Accrued)
        missing << "工资";
    if (Depreciation(month.from).isMissingInBooks())
        missing << "固定资产折旧";
    // There is no lower limit to the date, so a disposal of an earlier month that has no voucher
    // yet is reported too.
    if (FormDM->MainConnection
            ->value("select 1 from FA_Change where ChangeType like '减少%' and VoucherNumber = '' and "
                    "ChangeDate < ? limit 1",
                    {month.to.addDays(1)})
            .isValid())
        missing << "固定资产减少";
    return missing;
}

// Adds the year's opening balance, what moved before this month and what moved in it up to and
// including the day. Credit counts as positive: an opening credit of 1000, an earlier debit of 200
// and a credit of 500 this month give 1300, and a loss comes out negative.
double profitOn(const QDate& day) {
    const QString account = requiredAccount("本年利润").code().toLower();
    const QDate first(day.year(), day.month(), 1);
    const Opening before = openingAt(first);
    Sides sum = before.yearStart.value(account);
    sum += before.moved.value(account);
    sum += movements(first, day.addDays(1), {}).value(account);
    return sum.balance(false);
}

// A month in which carryForward found no balance to close has no such voucher, so the answer for
// it is false.
bool isClosed(const QDate& month) {
    const Condition closing = closingVouchers(month);
    return FormDM->MainConnection->value("select 1 from JZPZ_ZB where " + closing.sql, closing.values)
        .isValid();
}

void carryForward(const Period& month, const QString& word, const QString& summary) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        Database& database = transaction.database();
        requireCurrent(transaction, month);
        if (isClosed(month.from))
            throw Failure("本期损益已经结转！");

        Dataset balances = monthBalances(database, month);
        requireTypes(balances);
        // One counter serves the whole run, because the vouchers are stored only after the loop.
        VoucherNumbers numbers(VoucherWriter::CarryForward, month.to);
        NewVouchers vouchers;
        for (const AccountType& type : closedTypes) {
            // Each round replaces the filter of the one before; closeAccounts then works on the
            // rows that are left.
            balances.setFilter([name = QString(type.name)](const RowView& row) {
                return row.text("LX") == name && snapped(row.number("YE")) != 0;
            });
            if (balances.isEmpty())
                continue;
            vouchers.add(numbers.next(), month.to, word, "JZ").set("SSNY", month.from.toString("yyyyM"));
            closeAccounts(vouchers, balances, type.isIncome, summary + "-" + type.name);
        }
        vouchers.store(transaction);
        // The day after the month's end also turns the year: 31 December 2024 leads to year 2024 +
        // 1, month 1.
        enterMonth(database, month.to.addDays(1));
        if (month.from.month() == 12)
            database.execute("update GG_XTBL set QYYF = 1");
    });
    // FormDM holds its own copy of the options, from which unclosedMonth takes the current month.
    FormDM->LoadOptions();
}

std::optional<QDate> unclosedMonth(const QDate& day) {
    Database& database = *FormDM->MainConnection;
    // Balances are tested account by account: income of 100 and costs of 100 in one month would
    // cancel out in a common sum, though both still have to be closed.
    const Dataset months = database.select(
        "select distinct substr(cast(Z.RQ as text), 1, 7) as NY from JZPZ_ZB Z join JZPZ_MX M on M.ID = Z.ID "
        "join BM_KM K on K.BM = M.KM1BM and K.CC = 0 where Z.SH = 'T' and Z.DJLX <> 'JZ' and K.FL = '5' and "
        "Z.RQ < ? group by substr(cast(Z.RQ as text), 1, 7), M.KMBM "
        "having round(sum(coalesce(M.JFJE, 0) - coalesce(M.DFJE, 0)), 4) <> 0 order by NY",
        {day});
    for (int i = 0; i < months.count(); ++i)
        if (const QDate month = QDate::fromString(months.at(i).text("NY") + "-01", Qt::ISODate);
            !isClosed(month))
            return month;

    // Since the current one, documents may wait for their vouchers.
    const RowView options = FormDM->Options();
    QDate month(options.integer("QYND"), options.integer("DQYF"), 1);
    if (!options.flag("QYBJ") || !month.isValid() ||
        !database.value("select 1 from JZPZ_ZB limit 1").isValid())
        return std::nullopt;
    // The day itself is excluded: with 1 May as the current month, 1 May gives nothing and 2 May
    // gives May unless it is closed.
    while (month < day && isClosed(month))
        month = month.addMonths(1);
    return month < day ? std::optional(month) : std::nullopt;
}

// Takes the current month, not the one to reopen. From January 2025 it deletes the vouchers marked
// "202412" and enters December 2024; both happen in one transaction, so the period cannot step
// back while the vouchers stay.
void undoCarryForward(const Period& month) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        requireCurrent(transaction, month);
        const QDate before = month.from.addMonths(-1);
        deleteVouchers(transaction, closingVouchers(before));
        enterMonth(transaction.database(), before);
    });
    FormDM->LoadOptions();
}
