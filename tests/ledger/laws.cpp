// Two ways to the same books lead to the same figures, whatever was entered. LEDGERWELL_SEED tries others.
#include "core/rules/accountingperiod.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "demonstration/acting.h"
#include "ledger/assets/assetcard.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/balances.h"
#include "ledger/books/carryforward.h"
#include "ledger/books/statements.h"
#include "ledger/books/voucher.h"
#include "ledger/payroll/payrollmonth.h"
#include "stock/opening/opening.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <random>

namespace {

// Answers every question for an item with the one set beforehand, so item must be chosen before an
// account is entered that may ask for it.
struct ItemAsker : ScriptedAsker {
    QString item;
    std::optional<CodeName> pickItem(const QString&, const QString&) override { return CodeName{item, item}; }
};

struct BookLaws : RunOnBothDatabases {
    // Both ends are included: any(0, 9) == 0 comes up once in ten.
    int any(int from, int to) { return std::uniform_int_distribution(from, to)(random); }
    // Whole cents from 0.01 up to most, so an amount is never zero.
    double money(int most) { return any(1, most * 100) / 100.0; }
    QString oneOf(const QStringList& texts) {
        // An empty list would lead to any(0, -1). The Failure ends the step instead, for example
        // when there is no asset to choose yet.
        return texts.isEmpty() ? throw Failure("nothing to choose from")
                               : texts[any(0, int(texts.size()) - 1)];
    }
    QStringList column(const QString& sql) {
        const Dataset rows = FormDM->MainConnection->select(sql);
        QStringList values;
        for (int i = 0; i < rows.count(); ++i)
            values << rows.at(i).text(rows.columns().first().name);
        return values;
    }
    // Debit less credit, so an account on the credit side comes out negative. Audited vouchers
    // alone count, and lines on exactly this account, not on those below it. Both sides of a
    // comparison go through snapped(), so that they can be compared with EXPECT_EQ.
    double booked(const QString& account) {
        return snapped(run->value("select sum(coalesce(M.JFJE, 0) - coalesce(M.DFJE, 0)) from JZPZ_MX M join "
                                  "JZPZ_ZB Z on Z.ID = M.ID where Z.SH = 'T' and M.KMBM = ?",
                                  {account})
                           .toDouble());
    }
    double figure(const QString& sql) { return snapped(run->value(sql).toDouble()); }
    // What is missing comes from the bank.
    void auditVoucher(Voucher& voucher) {
        if (voucher.isAudited())
            return;
        // A bank line that is already there is used again, and its amounts are cleared before the
        // sums are compared; an old amount would hide the difference. If the other lines are even
        // without it, the line is removed. Otherwise balance() fills in what is missing: with 30
        // on the debit side and 10 on the credit side, a credit of 20.
        Row line = voucher.lines.find({{"KMBM", "1002"}});
        if (!line)
            voucher.enter(line = voucher.appendLine(), "KMBM", "1002", asker);
        line.set("ZY", "银行");
        line.set("JFJE", {});
        line.set("DFJE", {});
        if (voucher.lines.sum("JFJE") == voucher.lines.sum("DFJE"))
            voucher.removeLine(line);
        voucher.balance();
        voucher.post(Posting::Audit, asker);
    }
    void auditVoucher(const QString& number) {
        Voucher voucher;
        voucher.open(number);
        auditVoucher(voucher);
    }

    // Without LEDGERWELL_SEED, or with one below 1, the seed is 1. As a member the generator
    // starts afresh for each test, so both databases get the same sequence. For the same reason
    // the queries that oneOf() draws from are ordered.
    std::mt19937 random{
        std::mt19937::result_type(std::max(1, qEnvironmentVariableIntValue("LEDGERWELL_SEED")))};
    ItemAsker asker;
};
INSTANTIATE_ON_BOTH(BookLaws);

// --- the ledgers

const QDate firstMonth(2025, 11, 1), lastMonth(2026, 2, 1);
const QStringList items = {"7", "17", "a1"}; // one ends like another

Period monthOf(const QDate& first) {
    return {first, first.addMonths(1).addDays(-1)};
}
// Closes whichever month is current, so repeated calls go forward month by month.
void closeMonth() {
    carryForward(*accountingPeriod(), "转", "结转");
}

struct LedgerLaws : BookLaws {
    void SetUp() override {
        BookLaws::SetUp();
        // A skip in the base's SetUp() returns from that function alone, so it has to be asked for
        // here before the tables are used.
        if (IsSkipped())
            return;
        // The same codes are entered in all three tables, so the asker's one answer fits whichever
        // kind of item an account asks for.
        for (const QString& item : items)
            for (const char* table : {"BM_WLDW", "BM_BM", "BM_YG"})
                run->execute(QString("insert into %1 (BM, MC) values (?, ?)").arg(table), {item, item});
        run->execute("update BM_KM set FZ_BM = 'T' where BM = '5502001'");
        run->execute("update BM_KM set FZ_YG = 'T' where BM in ('1133', '5501001')");
        run->execute("update GG_XTBL set QYBJ = 'T', QYND = 2025, QYYF = 11, DQYF = 11");
        // The accounts with nothing below them, on which vouchers and opening balances are
        // entered. An account's FL has the ID of the one above it.
        leaves = column("select BM from BM_KM K where FL <> '*' and not exists (select 1 from BM_KM B where "
                        "B.FL = K.ID) order by BM");
    }
    void enterVoucher() {
        Voucher voucher;
        voucher.setSummary("摘要");
        voucher.startNew();
        // 119 days after 1 November 2025 is 28 February 2026, so the dates cover exactly the four
        // months from firstMonth to lastMonth.
        voucher.head().set("RQ", firstMonth.addDays(any(0, 119)));
        voucher.head().set("PZZ", "记");
        for (int lines = any(1, 4); lines > 0; --lines) {
            const Row line = voucher.appendLine();
            // Must come before the account is entered, which may ask for the item. Of the amounts
            // set below, one in ten is negative.
            asker.item = oneOf(items);
            voucher.enter(line, "KMBM", oneOf(leaves), asker);
            line.set(any(0, 1) ? "JFJE" : "DFJE", any(0, 9) ? money(900) : -money(900));
        }
        auditVoucher(voucher);
    }
    // By account and column; a balance has one side.
    static QMap<QString, double> balancesSince(const QDate& first) {
        // Goes one month beyond lastMonth, so that what the closing of February leaves behind is
        // compared too. The key has the month without its year, which is enough from November to
        // March.
        QMap<QString, double> figures;
        for (QDate month = first; month <= lastMonth.addMonths(1); month = month.addMonths(1)) {
            const Dataset rows = accountBalances(monthOf(month));
            for (int i = 0; i < rows.count(); ++i)
                for (const char* sides : {"NCYE", "QCYE", "BQFS", "QMYE", "BNLJ"})
                    figures[month.toString("MM ") + rows.at(i).text("KMBM") + sides] =
                        snapped(rows.at(i).number(sides + QString("_JF")) -
                                rows.at(i).number(sides + QString("_DF")));
        }
        // An account listed with zeros and one not listed at all must count as the same.
        figures.removeIf([](const auto& figure) { return *figure == 0; });
        return figures;
    }
    static void expectLedgerLike(const RowView& account, const Period& month) {
        const QString code = account.text("KMBM"), kind = accountByPath(account.text("KMID"))->auxiliary;
        // The balances of a ledger's first and last row: what the period begins with and what it
        // ends with.
        const auto ends = [&](const LedgerAccount& of, LedgerDetail detail) {
            const Dataset ledger = accountLedger(of, month, detail);
            return std::pair(ledger.at(0).number("YE"), ledger.at(ledger.count() - 1).number("YE"));
        };
        // A balance stands in one of the two columns and the other adds nothing, so the sum gives
        // it whichever side the account is on.
        const std::pair expected(snapped(account.number("QCYE_JF") + account.number("QCYE_DF")),
                                 snapped(account.number("QMYE_JF") + account.number("QMYE_DF")));
        for (const LedgerDetail detail : {LedgerDetail::Days, LedgerDetail::Lines})
            EXPECT_EQ(ends({.code = code}, detail), expected) << qPrintable(code);
        if (kind.isEmpty())
            return;
        // Every line on such an account was entered with one of the items, so their ledgers must
        // add up to that of the account. If item 7 also caught the lines of 17, the sum would not
        // agree.
        std::pair<double, double> sum;
        for (const QString& item : items) {
            const auto [start, end] = ends({code, kind, {item}}, LedgerDetail::Days);
            sum = {snapped(sum.first + start), snapped(sum.second + end)};
        }
        EXPECT_EQ(sum, expected) << qPrintable(code + " by " + kind);
    }
    QStringList leaves;
};
INSTANTIATE_ON_BOTH(LedgerLaws);

TEST_P(LedgerLaws, ClosedInAnyOrderAndOpenedAtAnyMonthTheBooksAreTheSame) {
    for (int i = 0; i < 40; ++i) {
        refusalOf([&] { enterVoucher(); }); // its month may be closed
        // The two conditions keep the accounting period between November and March: February is
        // the last month to be closed, and before November there is none to open again.
        if (any(0, 9) == 0 && accountingPeriod()->from <= lastMonth)
            closeMonth();
        if (any(0, 9) == 0 && accountingPeriod()->from > firstMonth)
            undoCarryForward(*accountingPeriod());
    }
    const auto closeAll = [] {
        while (accountingPeriod()->from <= lastMonth)
            closeMonth();
    };
    closeAll();
    // These figures come from months closed and opened at random while vouchers were still being
    // entered. For the second set all is undone and closed again in one go, with every voucher in
    // place.
    const auto kept = balancesSince(firstMonth);
    while (accountingPeriod()->from > firstMonth)
        undoCarryForward(*accountingPeriod());
    closeAll();
    EXPECT_EQ(balancesSince(firstMonth), kept);

    const Period month = monthOf(firstMonth.addMonths(any(0, 3)));
    const Dataset accounts = accountBalances(month), sheet = balanceSheet(month.to);
    for (int i = 0; i < accounts.count(); ++i)
        expectLedgerLike(accounts.at(i), month);
    // The last row has the totals of both halves, which must agree.
    EXPECT_EQ(sheet.at(sheet.count() - 1).number("YE1"), sheet.at(sheet.count() - 1).number("YE2"));

    // As a pharmacy has it that begins its books now and types what the old ones say.
    const QDate start = firstMonth.addMonths(any(1, 3));
    const auto later = balancesSince(start);
    const QDate newYear(start.year(), 1, 1);
    // The balances of the year up to the day before start. If start is 1 January, that day belongs
    // to the old year; max() then makes the period 1 January alone, which still gives the right
    // figures for the start of the year.
    const Dataset before = accountBalances({newYear, std::max(newYear, start.addDays(-1))});
    // later and before have to be read first, as they come from the vouchers that are deleted
    // here.
    run->execute("delete from JZPZ_ZB where RQ < ?", {start});
    OpeningAccountBalances opening;
    opening.startNew();
    opening.enter("RQ", start.toString(Qt::ISODate), asker);
    // Parents are left out, since they repeat what is on the leaves. With a start in January the
    // LJ columns are left out too: BNLJ would have the bookings of 1 January, which are still in
    // the vouchers. With a start in February, NC is the balance of 1 January and LJ what January
    // added.
    for (int i = 0; i < before.count(); ++i)
        for (const auto& [field, found] : {std::pair("NC_JF", "NCYE_JF"),
                                           {"NC_DF", "NCYE_DF"},
                                           {"LJ_JF", "BNLJ_JF"},
                                           {"LJ_DF", "BNLJ_DF"}})
            if (const RowView account = before.at(i); leaves.contains(account.text("KMBM")) &&
                                                      (start != newYear || QString(field).startsWith("NC")))
                opening.enter(opening.lineOf(account.text("KMID")), field, account.text(found), asker);
    opening.post(Posting::Audit, asker);
    // Opening balances have taken the place of the vouchers before start, and each month from
    // there on must show the same figures as with them.
    EXPECT_EQ(balancesSince(start), later);
}

// --- assets

struct AssetLaws : BookLaws {
    QString anyAsset() { return oneOf(column("select Code from FA_Info order by Code")); }
    // Follows what the window says about an audited voucher.
    void save(AssetCard& card) {
        // Either way the change is saved or booked at random; the cast to void gives both branches
        // the same type.
        any(0, 1) ? card.save() : void(card.makeVoucher());
        if (!card.voucherHint().contains("已审核"))
            return;
        // The hint says that the voucher is already audited. So it is unaudited, made again from
        // the card and audited once more, after which nothing may be left to say.
        Voucher voucher;
        voucher.open(card.makeVoucher());
        voucher.post(Posting::Unaudit, asker);
        auditVoucher(card.makeVoucher());
        EXPECT_EQ(card.voucherHint(), "");
    }
    void add(int number) {
        AssetCard card(AssetCard::Add);
        card.open(QString::number(number));
        // At least 100.01, so the depreciation of up to 80 that correct() may enter stays below
        // it.
        const double value = money(9000) + 100;
        // byPeriods stands in the list twice and is drawn half the time.
        const QString method = oneOf({byPeriods, byPeriods, byWork, notDepreciated});
        // One asset in three comes with a third of its value already depreciated. For byWork the
        // life is in thousands, as up to 900 of work is entered at a time.
        for (const auto& [field, entered] : std::initializer_list<std::pair<const char*, QVariant>>{
                 {"TypeCode", "01"},
                 {"UseDept", "总店"},
                 {"FaSubCode", "1501"},
                 {"AccDepSubCode", "1502"},
                 {"DepExpSubCode", oneOf({"5501001", "5502001"})},
                 {"DepMode", method},
                 {"OrgValue", value},
                 {"LastDepValue", any(0, 2) ? 0 : RoundMoney(value / 3)},
                 {"LifeSpan", any(1, 9) * (method == byWork ? 1000 : 1)}})
            card.enter(field, entered);
        // The voucher of the addition is made but not audited here; bookAll() sees to that at the
        // latest.
        card.makeVoucher();
    }
    void correct() {
        AssetCard card(AssetCard::Edit);
        card.open(anyAsset());
        // If the card that opens is a reduction, the correction is to take it back.
        if (card.isReduction())
            return card.remove();
        // All four pairs are built, with their draws, before one is picked. A new OrgValue is at
        // least 5000.01, more than a third of 9100, the most that add() enters as earlier
        // depreciation.
        const auto [field, value] = std::array<std::pair<const char*, QVariant>, 4>{
            {{"OrgValue", money(9000) + 5000},
             {"LastDepValue", money(80)},
             {"FaSubCode", oneOf({"1501", "1301"})},
             {"DepMode", oneOf({byPeriods, notDepreciated})}}}[any(0, 3)];
        card.enter(field, value);
        save(card);
    }
    void reduce() {
        AssetCard card(AssetCard::Reduce);
        card.open(anyAsset());
        card.enter("CutMode", "出售");
        save(card);
    }
    // The month's next step, or back.
    void depreciate() {
        const Depreciation month(FormDM->BusinessDate.addMonths(-any(0, 1)));
        // The stored rows decide what is done. If there are none, they are generated. If they are
        // audited, the voucher is made and audited three times out of four, and otherwise the
        // audit is undone. If they are not, work is entered and saved, and then the month is
        // audited five times out of six or else removed.
        Dataset rows = month.stored();
        if (rows.isEmpty())
            return month.generate();
        if (rows.at(0).flag("Audit"))
            return any(0, 3) ? auditVoucher(month.makeVoucher()) : month.unaudit();
        for (int i = 0; i < rows.count(); ++i)
            if (rows.at(i).text("DepMode") == byWork)
                Depreciation::enterWork(rows.at(i), any(0, 900));
        month.saveWork(rows);
        any(0, 5) ? month.audit() : month.removeAll();
    }
    // That of an addition stays: a retired asset would get none.
    void takeVoucherBack() {
        Voucher voucher;
        voucher.open(
            oneOf(column("select ID from JZPZ_ZB where ID not in (select VoucherNumber from FA_Change "
                         "where ChangeType like '增加%') order by ID")));
        // An audited voucher goes in two turns: this one takes back the audit, and a later one may
        // remove it.
        if (voucher.isAudited())
            voucher.post(Posting::Unaudit, asker);
        else
            voucher.remove();
    }
    void bookAll() {
        // Makes the vouchers of the assets first, then those of the audited months of depreciation
        // that lack one. The loop over SH = 'F' has to come last, because it also audits what the
        // one before has made, and booked() counts audited vouchers alone.
        for (const QString& code : column("select Code from FA_Info order by Code")) {
            AssetCard card(AssetCard::Edit);
            card.open(code);
            auditVoucher(card.makeVoucher());
        }
        for (const QString& period : column("select distinct Period from FA_Depreciation where Audit = 'T'"))
            if (const Depreciation month(QDate::fromString(period + "01", "yyyyMMdd"));
                month.isMissingInBooks())
                month.makeVoucher();
        for (const QString& number : column("select ID from JZPZ_ZB where SH = 'F'"))
            auditVoucher(number);
    }
};
INSTANTIATE_ON_BOTH(AssetLaws);

TEST_P(AssetLaws, TheBooksHaveWhatTheRegisterHas) {
    run->execute("insert into FA_Type (BM, MC) values ('01', '设备')");
    QDateTime now(QDate(2025, 1, 5), QTime(10, 0));
    for (int i = 0; i < 70; ++i) {
        // With 0 to 8 days between the steps, depreciate() meets the same month several times and
        // still gets on to the next.
        now = now.addDays(any(0, 8));
        // The first five steps add assets, so that the others have something to work on. After
        // that, of twelve chances one adds, three correct, one reduces, six depreciate and one
        // takes a voucher back.
        const int what = i < 5 ? 0 : any(0, 11);
        actAs(AdministratorCode, now, [&] {
            const QString refusal = refusalOf([&] {
                what == 0   ? add(i)
                : what < 4  ? correct()
                : what == 4 ? reduce()
                : what < 11 ? depreciate()
                            : takeVoucherBack();
            });
            // A step may be refused, but not for a figure below zero, since none of the amounts
            // entered is negative.
            EXPECT_FALSE(refusal.contains("不能小于零")) << qPrintable(refusal) << " though nobody typed it";
        });
    }
    actAs(AdministratorCode, now, [&] { bookAll(); });
    const QString inUse = " from FA_Info where InState = '在册'";
    // 1301 belongs to the sum because correct() may move an asset there. Assets that were reduced
    // must be gone from the accounts, as the register's sum has those in use alone.
    EXPECT_EQ(snapped(booked("1501") + booked("1301")), figure("select sum(OrgValue)" + inUse));
    EXPECT_EQ(-booked("1502"), figure("select sum(AccDepValue)" + inUse));
    // Makes sure that something was depreciated, so that the comparisons above are not just
    // between zeros.
    EXPECT_GT(figure("select sum(CurDepValue) from FA_Depreciation where Audit = 'T'"), 0);
}

// --- wages

TEST_P(BookLaws, TheBooksHaveTheWagesAsTheyAreNow) {
    for (const char* name : {"P1", "P2", "P3"})
        run->execute("insert into BM_YG (BM, MC, DLMC) values (?, ?, ?)", {name, name, name});
    run->execute("insert into GZ_XM (XH, XM, LM) values (1, '基本工资', 'F1'), (2, '奖金', 'F2')");
    using enum PayrollMonth::State;
    for (int i = 0; i < 60; ++i)
        refusalOf([&] {
            // Takes this month or the one before, so the two pass through their states side by
            // side. Where there is a choice, a third of the steps go back or stop short, and the
            // rest go on to the next state.
            PayrollMonth month(FormDM->BusinessDate.addMonths(-any(0, 1)));
            const bool goesBack = any(0, 2) == 0;
            switch (month.state()) {
            case Open:
                // Has to come first: the lines changed below are those of the three employees.
                month.extractEmployees();
                month.lines.at(any(0, 2)).set(oneOf({"F1", "F2"}), money(9000));
                month.lines.at(any(0, 2)).set("FYLX", oneOf({"管理费用", "营业费用"}));
                month.compute(true);
                return goesBack ? month.save() : month.audit();
            case Audited:
                return goesBack ? month.unaudit() : month.accrue();
            case Accrued:
                return goesBack ? month.removeAccrual() : month.pay("1002");
            case Paid:
                return month.removePayment();
            }
        });
    // Ends with "where", so that each figure adds its own condition. The sums follow the present
    // state of each month, and whatever was taken back must have left the books.
    const QString pay = "select sum(M.SFGZ) from GZ_MX M join GZ_ZB Z on Z.ND = M.ND and Z.YF = M.YF where ";
    const double accrued = figure(pay + "Z.JT = 'T'"), paid = figure(pay + "Z.ZF = 'T'");
    EXPECT_EQ(booked("5502001"), figure(pay + "Z.JT = 'T' and M.FYLX = '管理费用'"));
    EXPECT_EQ(snapped(booked("5502001") + booked("5501001")), accrued);
    // The accrual credits 2151 and the payment debits it: with 900 accrued and 500 paid, -400 is
    // left.
    EXPECT_EQ(booked("2151"), snapped(paid - accrued));
    EXPECT_EQ(booked("1002"), -paid);
}

} // namespace
