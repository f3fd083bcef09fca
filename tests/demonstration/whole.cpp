/*
 * Makes the whole demonstration at chosen moments and checks that the result is sound. makeAt
 * stops the clock, builds the data and then checks sales, closed months, the balance sheet and the
 * agreement of the records. The moments lie where calendar arithmetic tends to fail.
 */
#include "demonstration/demonstration.h"
#include "ledger/books/statements.h"
#include "ledger/books/voucherrules.h"
#include "ledger/books/vouchers.h"
#include "tests/support/pharmacy/agreement.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

namespace {

void expectSoundSales(const QDateTime& now) {
    EXPECT_GT(count("XSD_ZB where SH = 'T' and RQ < ?", {now.date().addDays(-50)}), 0);
    // Characters 12 and 13 of a stored time are its hour, as in "2028-02-29 12:00", so sales must
    // be spread over at least four different hours.
    EXPECT_GT(count("(select distinct substr(cast(RQ as text), 12, 2) from XSD_ZB) as hours"), 3);
    EXPECT_EQ(count("XSD_ZB where RQ > ?", {now}), 0);
    EXPECT_EQ(count("XSD_MX l join XSD_ZB h on h.ID = l.ID where h.SH = 'T' and l.YXQZ < h.RQ"), 0);
    EXPECT_EQ(count("KC_KCDTB where KCSL < 0"), 0);
}

void expectClosedBefore(const QDate& first) {
    // Without an open period the empty one is compared, which fails the check and lets the rest go
    // on.
    EXPECT_EQ(accountingPeriod().value_or(Period()).from, first);
    // Nothing dated before the open period may still be waiting for a voucher.
    for (const VoucherRule& rule : voucherRules())
        EXPECT_EQ(count(rule.kind + "_ZB where " + unbooked(rule) + " and RQ < ?", {first}), 0)
            << rule.kind.toStdString();
    const Dataset sheet = balanceSheet(first.addDays(-1));
    const RowView totals = sheet.at(sheet.count() - 1);
    EXPECT_GT(totals.number("YE1"), 0);
    EXPECT_DOUBLE_EQ(totals.number("YE1"), totals.number("YE2"));
}

void makeAt(const QDateTime& clock) {
    SCOPED_TRACE(qPrintable(clock.toString(Qt::ISODate)));
    FormDM->MainConnection->stopClock(clock);
    ASSERT_EQ(refusalOf(makeDemonstration), "");
    const QDateTime now = FormDM->MainConnection->now();
    expectSoundSales(now);
    // The first day of the current month: on the 29th, 28 days are taken off.
    expectClosedBefore(now.date().addDays(1 - now.date().day()));
    EXPECT_AGREES(*FormDM->MainConnection, Points::AlsoTyped);
}

struct WholeDemonstration : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(WholeDemonstration);

TEST_P(WholeDemonstration, IsMadeToday) {
    makeAt({});
}

TEST_P(WholeDemonstration, IsMadeInTheFirstMinuteOfAYear) {
    makeAt(QDate(2029, 1, 1).startOfDay());
}

// LEDGERWELL_DAYS ("2027-01-02T08:00 …") tries others.
TEST(WholeDemonstrationInAFile, IsMadeOnTheOddDaysOfTheCalendar) {
    for (const QString& moment :
         qEnvironmentVariable("LEDGERWELL_DAYS", "2028-02-29T12:00 2027-03-01T07:00 2027-12-31T23:59")
             .split(' ')) {
        // Each moment gets a database of its own, as the demonstration has to start from an empty
        // one.
        const TestRun run(Database::Engine::Sqlite);
        makeAt(QDateTime::fromString(moment, Qt::ISODate));
    }
}

} // namespace
