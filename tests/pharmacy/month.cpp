/*
 * Plays a whole month of business and holds its results against each other: documents against
 * vouchers, accounts against stock and partners, payments against money accounts, and one database
 * against the other. The Month fixture has one method for each comparison, and they run after the
 * month is booked and closed. A second test does a hundred jobs twice with different rights to
 * see, and expects the same records. The simulation follows a seed, so a month can be repeated.
 */
#include "tests/support/pharmacy/month.h"
#include "core/data/catalogue.h"
#include "core/rules/documentkinds.h"
#include "ledger/books/balances.h"
#include "ledger/books/statements.h"
#include "ledger/books/voucherrules.h"
#include "reports/money/moneyreports.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/run.h"

namespace {

// Every row of the account set, but for what the clock and the workstation give.
QStringList allStored() {
    // Besides UID and times of day, this takes the eleventh digit out of a number of sixteen:
    // 1234567890123456 becomes 123456789023456. The other digits are still compared.
    static const QRegularExpression accidental(
        "\\bUID=\\d+| \\d\\d:\\d\\d:\\d\\d|(?<=\\b\\d{10})\\d(?=\\d{5}\\b)");
    QStringList lines;
    const QStringList tables = FormDM->MainConnection->tableNames();
    for (const TableInfo& table : Catalogue::instance().tables()) {
        // Logs are left out, and so are catalogue tables that this database lacks. Table names are
        // compared without regard to case.
        if (table.kind == "log" || !tables.contains(table.name, Qt::CaseInsensitive))
            continue;
        Dataset rows;
        rows.open(*FormDM->MainConnection, table.name);
        for (int i = 0; i < rows.count(); ++i) {
            QStringList cells{table.name};
            for (const Column& column : rows.columns())
                cells << column.name + "=" + rows.at(i).text(column.name);
            lines << cells.join(' ').remove(accidental);
        }
    }
    // The rows were read without an order, so they are sorted before two databases can be compared
    // line by line.
    lines.sort();
    return lines;
}

struct Month : RunOnBothDatabases {
    // A sum over no rows is null and becomes 0 here. Figures on both sides of a comparison pass
    // through snapped(), so that sums of doubles can be compared for equality.
    double figure(const QString& sql) { return snapped(run->value(sql).toDouble()); }

    // The kinds without a window come from other programs.
    void expectEveryKind() {
        // A kind that the month never audits would make the comparisons below say nothing about
        // it.
        for (const TableInfo& table : Catalogue::instance().tables())
            if (table.kind == "document" && !table.title.contains("仅记帐") && table.name != "CFD_ZB") {
                EXPECT_GT(figure("select count(*) from " + table.name + " where SH = 'T'"), 0)
                    << qPrintable(table.name);
            }
        // A prescription is never audited, but sold.
        EXPECT_GT(figure("select count(*) from CFD_ZB where YY = 'T'"), 0);
    }
    void expectAllBooked() {
        for (const VoucherRule& rule : voucherRules())
            EXPECT_EQ(figure("select count(*) from " + rule.kind + "_ZB where " + unbooked(rule)), 0)
                << qPrintable(rule.kind);
        // The last row holds the totals of both sides of the sheet, which must be equal.
        const Dataset sheet = balanceSheet(SimulatedMonth::last());
        EXPECT_EQ(sheet.at(sheet.count() - 1).number("YE1"), sheet.at(sheet.count() - 1).number("YE2"));
    }
    void expectAccountsLikeTheirDetails() {
        const Dataset accounts = accountBalances({SimulatedMonth::first(), SimulatedMonth::last()});
        // Debit less credit, so accounts with a credit balance come out negative. That is why the
        // sums for 2121 and 2131 are negated.
        const auto balance = [&](const char* code) {
            const RowView account = accounts.find({{"KMBM", code}});
            return snapped(account.number("QMYE_JF") - account.number("QMYE_DF"));
        };
        // Goods of an audited DBD that has not arrived are in no stock record but still in account
        // 1243: with 900 in stock and 100 under way, the account must show 1000.
        const double underWay = figure("select sum(ZCB) from DBD_ZB where SH = 'T' and YS <> 'T'");
        EXPECT_EQ(balance("1243"), snapped(figure("select sum(KCJE) from KC_KCDTB") + underWay));
        // Income and expenses may be unaudited while they are settled: the books have only the settlement.
        const auto settled = [this](const QString& table) {
            // What has been settled is the total less what is still open: a ZJE of 100 with an XJS
            // of 0 and a WJS of 60 gives 40. It is taken off for 1131 and added for 2121, whose
            // balance has the other sign.
            return figure("select sum(ZJE - coalesce(XJS, 0) - WJS) from " + table + " where SH <> 'T'");
        };
        EXPECT_EQ(balance("1131"), snapped(figure("select sum(YINSYE) from BM_WLDW") - settled("SRD_ZB")));
        EXPECT_EQ(balance("1151"), figure("select sum(YUFYE) from BM_WLDW"));
        EXPECT_EQ(balance("2121"), snapped(figure("select -sum(YINFYE) from BM_WLDW") + settled("ZCD_ZB")));
        EXPECT_EQ(balance("2131"), figure("select -sum(YUSYE) from BM_WLDW"));
    }
    void expectMoneyLikeThePayments() {
        const Dataset methods =
            receiptsAndPaymentsByMethod().rows({.period = {theBeginning, SimulatedMonth::last()}});
        // Method 01 is held against account 1001 and 02 against 1002. Vouchers of the types SG and
        // ZZD are left out, as the payments know nothing of them.
        for (const auto& [method, account] : {std::pair("01", "1001"), {"02", "1002"}})
            EXPECT_EQ(methods.find({{"BM", method}}).number("SFKJE"),
                      figure(QString("select sum(coalesce(JFJE, 0) - coalesce(DFJE, 0)) from JZPZ_MX where "
                                     "KMBM = '%1' and ID not in (select ID from JZPZ_ZB where DJLX in ('SG', "
                                     "'ZZD'))")
                                 .arg(account)))
                << account;
    }
    void expectAnalysisLikeTheRecords() {
        const Dataset partners = FormDM->MainConnection->select("select * from BM_WLDW", {}, "BM_WLDW");
        for (int i = 0; i < partners.count(); ++i) {
            const RowView partner = partners.at(i);
            const Dataset analysis =
                balanceAnalysis().rows({.period = {SimulatedMonth::last(), SimulatedMonth::last()},
                                        .values = {{"DWBM", partner.text("BM")}}});
            // The last row is the total of this one partner. The tolerance is half a unit of the
            // fourth decimal place.
            const RowView total = analysis.at(analysis.count() - 1);
            for (const auto& [sum, balance] :
                 {std::pair("YS_YE", "YINSYE"), {"YF_YE", "YINFYE"}, {"US_YE", "YUSYE"}, {"UF_YE", "YUFYE"}})
                EXPECT_NEAR(total.number(sum), partner.number(balance), 0.00005)
                    << sum << " of " << qPrintable(partner.text("BM"));
        }
    }
};
INSTANTIATE_ON_BOTH(Month);

// What the books say of the month, and of each partner in it.
QStringList booksOf(const Period& month) {
    QStringList texts;
    const auto add = [&](const Dataset& rows) {
        for (int i = 0; i < rows.count(); ++i)
            for (const Column& column : rows.columns())
                texts << rows.at(i).text(column.name);
    };
    add(accountBalances(month));
    const Dataset partners =
        FormDM->MainConnection->select("select BM from BM_WLDW where LJXF > 0 or WLYE <> 0 order by BM");
    // For each partner with a balance or consumption, the closing figure of the four partner
    // accounts is added, so amounts booked to the wrong partner show even if the account as a
    // whole is right.
    for (int i = 0; i < partners.count(); ++i)
        for (const char* account : {"1131", "1151", "2121", "2131"}) {
            const Dataset ledger =
                accountLedger({account, "DW", {partners.at(i).text("BM")}}, month, LedgerDetail::Days);
            texts << ledger.at(ledger.count() - 1).text("YE");
        }
    return texts;
}

// LEDGERWELL_SEED plays another month, and lists its refusals.
TEST_P(Month, AgreesWithItselfWhateverWasPosted) {
    // Without the variable the month uses seed 1 and prints nothing; with it, the refusals are
    // printed as well.
    const int seed = qEnvironmentVariableIntValue("LEDGERWELL_SEED");
    SimulatedMonth::prepare();
    SimulatedMonth month(seed ? seed : 1);
    month.undoesEarlierDays = true;
    month.workAllDays();
    if (seed)
        std::puts(qPrintable(month.refusals.join('\n')));
    expectEveryKind();
    // The limits watch the simulation itself: enough must be undone and refused to test those
    // paths, but with too many refusals little would have been posted.
    EXPECT_GT(month.undone(), 25);
    EXPECT_GT(month.refusals.size(), 10);
    EXPECT_LT(month.refusals.size(), 130) << qPrintable(month.refusals.join('\n'));

    // Whichever are made when, and whether they were made before.
    SimulatedMonth::book(SimulatedMonth::last());
    const QStringList once = booksOf({SimulatedMonth::first(), SimulatedMonth::last()});
    SimulatedMonth::withdrawAll();
    // Withdrawing removes all vouchers but those of type SG, so the second booking starts afresh.
    EXPECT_EQ(figure("select count(*) from JZPZ_ZB where DJLX <> 'SG'"), 0);
    QRandomGenerator random(seed);
    // Every sixth day about half of what is due is booked, chosen at random, and the last call
    // books the rest. The books must be the same as when all was booked at once.
    for (QDate day = SimulatedMonth::first(); day < SimulatedMonth::last(); day = day.addDays(6))
        SimulatedMonth::book(day, [&] { return random.bounded(2) == 0; });
    SimulatedMonth::book(SimulatedMonth::last());
    EXPECT_EQ(booksOf({SimulatedMonth::first(), SimulatedMonth::last()}), once);

    month.close();
    EXPECT_AGREES(*FormDM->MainConnection);
    expectAllBooked();
    expectAccountsLikeTheirDetails();
    expectMoneyLikeThePayments();
    expectAnalysisLikeTheRecords();

    // Both databases hold the same after the same month.
    static const QStringList first = allStored();
    // The static list is filled by the first of the two runs and kept for the second, so both must
    // happen in one process. In the first run the data are compared with themselves.
    const QStringList stored = allStored();
    // Goes by the longer list; value() gives an empty text past the end, so a missing row is a
    // difference and not a crash.
    for (int i = 0; i < std::max(first.size(), stored.size()); ++i)
        ASSERT_EQ(stored.value(i), first.value(i));
}

// What a hundred pieces of work leave, and how they were refused, by somebody who may do everything but see
// this.
QStringList workOfWhoeverCannotSee(const QStringList& hidden) {
    // Each call has an account set of its own, prepared in the same way, so only the rights differ
    // between two calls.
    TestRun run(Database::Engine::Sqlite);
    SimulatedMonth::prepare();
    QStringList documents, others;
    // Gives seven rights for each kind, quoted and numbered: 'XSD1' to 'XSD7'.
    for (const DocumentKind& kind : documentKinds())
        for (int right = 1; right <= 7; ++right)
            documents << QString("'%1%2'").arg(kind.code).arg(right);
    const Dataset rights = FormDM->MainConnection->select("select ZJF from GG_QX");
    // All other rights are granted except the hidden ones, so a difference in the result can only
    // come from those.
    for (int i = 0; i < rights.count(); ++i)
        if (const QString right = rights.at(i).text("ZJF"); !hidden.contains(right))
            others << "'" + right + "'";
    run.becomeEmployee("9001", {}, documents.join(','), "'01','0101','02'", others.join(','));

    // The same seed in both calls makes the same jobs come up in the same order, as long as each
    // job draws equally often.
    Hands hands(std::max(1, qEnvironmentVariableIntValue("LEDGERWELL_SEED")));
    QDateTime now(SimulatedMonth::first(), QTime(8, 0));
    QStringList work;
    for (int i = 0; i < 100; ++i) {
        const QString name = hands.oneOf({"XSD at the counter", "XSD that was held", "XSD", "XDD",
                                          "XSD of an order", "XTD", "XTD at the counter", "CFD", "CZD", "DBD",
                                          "BSD", "BYD", "ORD", "OCD", "PDD", "CLD", "ASS", "undo"});
        // The clock is set by hand, 15 minutes further for each job: the first is done at 8:15,
        // the hundredth 25 hours after the start, at 9:00 on the next day. The refusal is kept
        // with the job's name, so a job refused in one run only is noticed too.
        actAs("9001", now = now.addSecs(900),
              [&] { work << name + ": " + hands.attempt(business(name).run); });
    }
    work << allStored();
    // The two runs give employee 9001 different rights on purpose, so the rows of BM_YG are not
    // compared.
    work.removeIf([](const QString& line) { return line.startsWith("BM_YG "); });
    return work;
}

TEST(SimulatedStaff, StoresTheSameWhateverItMaySee) {
    const QStringList all = workOfWhoeverCannotSee({}),
                      less = workOfWhoeverCannotSee({"SEE_CB", "SEE_GHS", "SEE_CE", "POS_SEE_KCSL"});
    // Stops at the first difference, because one job that went differently would change many of
    // the lines after it.
    for (int i = 0; i < std::max(all.size(), less.size()); ++i)
        ASSERT_EQ(less.value(i).toStdString(), all.value(i).toStdString());
}

} // namespace
