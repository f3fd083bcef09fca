/*
 * Works out account balances from audited opening documents and vouchers. openingAt() brings
 * everything before a day into two sums by account code, what the year began with and what has
 * moved since; movements() or ledgerMovements() supply the period itself. The balance table, the
 * trial balance and the ledger then add the two in the order of their columns. Sums are keyed by
 * lower-case codes, so each lookup has to lower its code too. End dates called until are
 * exclusive, hence the day added to a period's end.
 */
#include "ledger/books/balances.h"

#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"

namespace {

Sides sidesOf(const RowView& row, const QString& debit = "JFJE", const QString& credit = "DFJE") {
    return {row.number(debit), row.number(credit)};
}

// The first day counts and until doesn't, so adjoining ranges neither overlap nor leave a gap.
// Vouchers not audited stay out.
Condition auditedVouchers(const QDate& from, const QDate& until, const LedgerAccount& of) {
    Condition condition{"Z.ID = M.ID and Z.SH = 'T' and Z.RQ >= ? and Z.RQ < ?", {from, until}};
    // The chart may have the item below its account, and who picks it there names no item.
    if (!of.item.code.isEmpty()) {
        // The item is found in its own column or, where that is empty, as an account below: for
        // account 1131 and item 07 that is 113107 at the second or third level. The two values
        // must stay in the order of the question marks.
        condition.sql +=
            QString(" and (M.%1BM = ? or (M.%1BM = '' and ? in (M.KM2BM, M.KM3BM)))").arg(of.auxiliary);
        condition.values << of.item.code << of.code + of.item.code;
    }
    return condition;
}

void addSides(Dataset& rows, const QString& fields) {
    for (const char* side : {"_JF", "_DF"})
        rows.addColumn({fields + side, FieldType::Decimal});
}

void setSides(const Row& row, const QString& fields, const Sides& sides) {
    setAmount(row, fields + "_JF", sides.debit);
    setAmount(row, fields + "_DF", sides.credit);
}
// Fills just the account's own side; a balance the other way round stays there as a negative
// amount.
void setBalance(const Row& row, const QString& fields, bool isDebit, double balance) {
    setAmount(row, fields + (isDebit ? "_JF" : "_DF"), balance);
}

} // namespace

// Codes missing from the first sums are created, so accounts found in one source alone aren't
// lost.
void addSums(Sums& sums, const Sums& others) {
    for (auto other = others.cbegin(); other != others.cend(); ++other)
        sums[other.key()] += *other;
}

// What rounds to zero is stored as null, so remainders of floating-point addition don't show up as
// amounts. Other values are stored unrounded.
void setAmount(const Row& row, const QString& field, double value) {
    row.set(field, snapped(value) == 0 ? QVariant() : value);
}

// Opening figures are built from the first of January of the period's first year; a period running
// into the next year would mix the movements of two years.
void requireOneYear(const Period& period) {
    if (period.from.year() != period.to.year())
        throw Failure("日期范围不能跨年度！");
    requireOrder(period);
}

// Gives one entry for each different combination of the three levels, with its codes from the top
// account down and empty levels left out. The path stays whole here, so callers can tell whose
// child an account is.
QList<PathMovement> pathMovements(const QDate& from, const QDate& until, const LedgerAccount& of,
                                  Closing closing) {
    Condition vouchers = auditedVouchers(from, until, of);
    if (closing == Closing::LeftOut)
        vouchers.sql += " and Z.DJLX <> 'JZ'";
    const Dataset rows = FormDM->MainConnection->selectMany(
        "select M.KM1BM, M.KM2BM, M.KM3BM, sum(M.JFJE) as JFJE, sum(M.DFJE) as DFJE "
        "from JZPZ_ZB Z, JZPZ_MX M where " +
            vouchers.sql + " group by M.KM1BM, M.KM2BM, M.KM3BM",
        vouchers.values);
    QList<PathMovement> moved(rows.count());
    for (int i = 0; i < rows.count(); ++i) {
        moved[i].sides = sidesOf(rows.at(i));
        for (const char* level : {"KM1BM", "KM2BM", "KM3BM"})
            if (!rows.at(i).isEmpty(level))
                moved[i].path << rows.at(i).text(level).toLower();
    }
    return moved;
}

// Adds every movement to each level of its path, so an account contains those below it: 100 on
// path 1001, 100101 counts 100 for both. Adding up accounts of different levels would therefore
// count money twice.
Sums movements(const QDate& from, const QDate& until, const LedgerAccount& of, Closing closing) {
    Sums sums;
    for (const PathMovement& moved : pathMovements(from, until, of, closing))
        for (const QString& code : moved.path)
            sums[code] += moved.sides;
    return sums;
}

// Reads opening lines by their own code and, unlike movements(), doesn't carry them up to the
// accounts above.
Opening openingDocuments(const Period& days, const LedgerAccount& of) {
    const Condition within = periodCondition("Z.RQ", days);
    const Dataset lines = FormDM->MainConnection->select(
        "select M.KMBM, sum(M.NC_JF) as NC_JF, sum(M.NC_DF) as NC_DF, sum(M.LJ_JF) as LJ_JF, "
        "sum(M.LJ_DF) as LJ_DF from QCKMD_ZB Z, QCKMD_MX M "
        "where Z.ID = M.ID and Z.SH = 'T' and " +
            within.sql + " group by M.KMBM",
        within.values);
    Opening opening;
    for (int i = 0; i < lines.count(); ++i) {
        QString code = lines.at(i).text("KMBM").toLower();
        if (!code.endsWith(of.item.code.toLower()))
            continue;
        code.chop(of.item.code.size()); // lines of items have it behind their account
        opening.yearStart[code] += sidesOf(lines.at(i), "NC_JF", "NC_DF");
        opening.moved[code] += sidesOf(lines.at(i), "LJ_JF", "LJ_DF");
    }
    return opening;
}

// On the account's own side, as all balances are shown.
static void carryBalances(Sums& sums) {
    // Replaces both sides by their difference: 500 debit and 200 credit on a debit account become
    // 300 and 0, the reverse -300 and 0. Codes that the chart doesn't have keep both sides.
    const Dataset accounts = FormDM->MainConnection->select("select BM, FX from BM_KM", {}, "BM_KM");
    for (int i = 0; i < accounts.count(); ++i)
        if (const auto sides = sums.find(accounts.at(i).text("BM").toLower()); sides != sums.end())
            *sides = accounts.at(i).text("FX") == "借" ? Sides{sides->balance(true), 0}
                                                       : Sides{0, sides->balance(false)};
}

// Whatever lies before the year becomes one balance at its start; the year's own movements up to
// the day are kept apart, as the reports show them in a column of their own.
Opening openingAt(const QDate& day, const LedgerAccount& of) {
    const QDate newYear(day.year(), 1, 1);
    const auto [before, moved] = openingDocuments({theBeginning, newYear.addDays(-1)}, of);
    Sums carried = before;
    addSums(carried, moved);
    addSums(carried, movements(theBeginning, newYear, of));
    // Comes after all three earlier sources are added, since the difference is to be taken of
    // their total.
    carryBalances(carried);
    // The opening documents of the whole year are taken, whatever day is asked; the vouchers below
    // stop before that day. On the first of January their range is empty.
    Opening opening = openingDocuments({newYear, newYear.addYears(1).addDays(-1)}, of);
    addSums(opening.yearStart, carried);
    addSums(opening.moved, movements(newYear, day, of));
    return opening;
}

Dataset accountBalances(const Period& period) {
    requireOneYear(period);
    const Opening opening = openingAt(period.from);
    const Sums current = movements(period.from, period.to.addDays(1), {});
    const Dataset accounts = FormDM->MainConnection->select(
        "select ID, BM, MC, FX, CC, QY_FLAG from BM_KM where FL <> '*' order by BM", {}, "BM_KM");

    // Columns are built from the same names that the loop fills below, each with the suffixes of
    // its two sides.
    Dataset rows({{"KMID"}, {"KMBM"}, {"KMMC"}, {"KMCC", FieldType::Int}});
    for (const char* sides : {"NCYE", "QCFS", "QCYE", "BQFS", "QMYE", "BNLJ"})
        addSides(rows, sides);
    const auto has = [](const Sums& sums, const QString& code) {
        const Sides sides = sums.value(code);
        return snapped(sides.debit) != 0 || snapped(sides.credit) != 0;
    };
    for (int i = 0; i < accounts.count(); ++i) {
        const RowView account = accounts.at(i);
        const QString code = account.text("BM").toLower();
        const bool isDebit = account.text("FX") == "借";
        // Out of use, but with money: without it the two sides would differ.
        if (!account.flag("QY_FLAG") && !has(opening.yearStart, code) && !has(opening.moved, code) &&
            !has(current, code))
            continue;
        const Row row = rows.append();
        row.set("KMID", account.text("ID"));
        row.set("KMBM", account.text("BM"));
        // Two spaces for each level show the tree in a flat table: level 2 is indented by four.
        row.set("KMMC", QString(2 * account.integer("CC"), u' ') + account.text("MC"));
        row.set("KMCC", account.integer("CC"));

        // The sum grows in the order of the columns. A debit account with 100 at the year's start,
        // 50 debit and 30 credit since, and 20 and 10 in the period opens at 120 and closes at
        // 130; the year's movement is 70 and 40. Each figure must be written before the next
        // addition.
        Sides sum = opening.yearStart.value(code), moved = opening.moved.value(code);
        setSides(row, "NCYE", sum);
        setSides(row, "QCFS", moved);
        sum += moved;
        setBalance(row, "QCYE", isDebit, sum.balance(isDebit));
        setSides(row, "BQFS", current.value(code));
        sum += current.value(code);
        setBalance(row, "QMYE", isDebit, sum.balance(isDebit));
        moved += current.value(code);
        setSides(row, "BNLJ", moved);
    }
    return rows;
}

Dataset trialBalance(const Period& period) {
    requireOneYear(period);
    const Opening opening = openingAt(period.from);
    const Sums current = movements(period.from, period.to.addDays(1), {});
    // Top accounts alone are read: they contain those below them, so the totals count everything
    // once.
    const Dataset accounts =
        FormDM->MainConnection->select("select BM, MC, FX from BM_KM where CC = 0 order by BM", {}, "BM_KM");

    const QStringList shown = {"QCYE", "BQFS", "QMYE"};
    Dataset rows({{"KMBM"}, {"KMMC"}});
    for (const QString& sides : shown)
        addSides(rows, sides);
    for (int i = 0; i < accounts.count(); ++i) {
        const RowView account = accounts.at(i);
        const QString code = account.text("BM").toLower();
        const bool isDebit = account.text("FX") == "借";
        Sides sum = opening.yearStart.value(code);
        sum += opening.moved.value(code);
        if (sum.isEmpty() && current.value(code).isEmpty())
            continue;
        const Row row = rows.append();
        row.set("KMBM", account.text("BM"));
        row.set("KMMC", account.text("MC"));
        setBalance(row, "QCYE", isDebit, sum.balance(isDebit));
        setSides(row, "BQFS", current.value(code));
        sum += current.value(code);
        // Set without setAmount(), so a closing balance of zero is stored as 0 and not as null.
        row.set(isDebit ? "QMYE_JF" : "QMYE_DF", sum.balance(isDebit));
    }
    const Row total = rows.append();
    total.set("KMBM", "99999");
    total.set("KMMC", "合 计");
    // The total row already belongs to the rows being summed. That does no harm, because its
    // amounts are still empty when each pair of sums is taken.
    for (const QString& sides : shown)
        setSides(total, sides, {rows.sum(sides + "_JF"), rows.sum(sides + "_DF")});
    return rows;
}

namespace {

Dataset ledgerMovements(const LedgerAccount& account, int level, const Period& period, LedgerDetail detail) {
    Condition vouchers = auditedVouchers(period.from, period.to.addDays(1), account);
    // Levels count from 0 but the columns from 1: an account of level 1 is sought in KM2BM. This
    // also finds vouchers entered on accounts below it.
    vouchers.sql += QString(" and M.KM%1BM = ?").arg(level + 1);
    vouchers.values << account.code;
    // Both forms give the date, summary and two sides that accountLedger() reads; the daily one
    // has no voucher number or source.
    const QString sql = detail == LedgerDetail::Lines
                            ? "select Z.RQ, Z.ID as PZH, M.ZY, M.JFJE, M.DFJE, Z.DJMC, Z.DJID "
                              "from JZPZ_ZB Z, JZPZ_MX M where %1 order by Z.RQ, Z.ID, M.XH"
                            : "select Z.RQ, '汇总' as ZY, sum(M.JFJE) as JFJE, sum(M.DFJE) as DFJE "
                              "from JZPZ_ZB Z, JZPZ_MX M where %1 group by Z.RQ order by Z.RQ";
    return FormDM->MainConnection->selectMany(sql.arg(vouchers.sql), vouchers.values, "JZPZ_ZB");
}

// What is shown moved, and the balance that it led to.
Row addToLedger(Dataset& ledger, bool isDebit, const QString& summary, const Sides& shown, const Sides& sum) {
    const Row row = ledger.append();
    row.set("ZY", summary);
    setAmount(row, "JFJE", shown.debit);
    setAmount(row, "DFJE", shown.credit);
    const double balance = sum.balance(isDebit);
    // The side named is the account's own, even when the balance is negative; a zero balance has
    // neither.
    row.set("FX", balance == 0 ? "平" : isDebit ? "借" : "贷");
    setAmount(row, "YE", balance);
    return row;
}

} // namespace

// Gives the opening row, then the movements with a running balance, and two closing rows. An
// account not in the chart, or one whose FL is an asterisk, is refused.
Dataset accountLedger(const LedgerAccount& account, const Period& period, LedgerDetail detail) {
    requireOneYear(period);
    const Dataset found = FormDM->MainConnection->select(
        "select FX, CC from BM_KM where BM = ? and FL <> '*'", {account.code}, "BM_KM");
    if (found.isEmpty())
        throw Failure("请选择科目！");
    const bool isDebit = found.at(0).text("FX") == "借";
    const Dataset moved = ledgerMovements(account, found.at(0).integer("CC"), period, detail);
    const Opening opening = openingAt(period.from, account);
    const QString code = account.code.toLower();

    Dataset ledger({{"RQ", FieldType::Date},
                    {"PZH"},
                    {"ZY"},
                    {"JFJE", FieldType::Decimal},
                    {"DFJE", FieldType::Decimal},
                    {"FX"},
                    {"YE", FieldType::Decimal},
                    {"DJMC"},
                    {"DJID"}});
    // sum starts from everything before the period and current from nothing; both then take in
    // each movement.
    Sides sum = opening.yearStart.value(code), current;
    sum += opening.moved.value(code);
    addToLedger(ledger, isDebit, "期初余额", sum, sum);
    for (int i = 0; i < moved.count(); ++i) {
        const Sides sides = sidesOf(moved.at(i));
        current += sides;
        sum += sides;
        const Row row = addToLedger(ledger, isDebit, moved.at(i).text("ZY"), sides, sum);
        row.set("RQ", moved.at(i).value("RQ"));
        // The daily query has no such columns to copy.
        if (detail == LedgerDetail::Lines)
            row.copyFrom(moved.at(i), {"PZH", "DJMC", "DJID"});
    }
    // This row's balance covers the period alone, the next one's everything. For a debit account
    // opening at 100, with 50 debit and 20 credit in the period, they show 30 and 130.
    addToLedger(ledger, isDebit, "本期发生额及本期余额", current, current);
    addToLedger(ledger, isDebit, "累计发生额及期未余额", sum, sum);
    return ledger;
}
