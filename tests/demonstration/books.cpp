/*
 * Makes the demonstration data on both databases and checks its books as of the end of last month:
 * the current month is the open period, the voucher rules have left nothing posted before it
 * undone, and the balance sheet is even.
 */
#include "core/rules/context.h"
#include "demonstration/demonstration.h"
#include "ledger/books/statements.h"
#include "ledger/books/voucherrules.h"
#include "ledger/books/vouchers.h"
#include "tests/support/run.h"

namespace {

struct DemonstrationBooks : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(DemonstrationBooks);

TEST_P(DemonstrationBooks, AreClosedUpToLastMonthAndEven) {
    makeDemonstration();
    const QDate first = ApplyPeriod("本月", FormDM->BusinessDate, {}).from;
    EXPECT_EQ(accountingPeriod().value_or(Period()).from, first);
    for (const VoucherRule& rule : voucherRules()) {
        // A rule without a filter gets a condition that holds for each row, as "and" needs one.
        const QString sql = "select count(*) from %1_ZB where SH = 'T' and PZH = '' and RQ < ? and %2";
        EXPECT_EQ(FormDM->MainConnection
                      ->value(sql.arg(rule.kind, rule.filter.isEmpty() ? "1 = 1" : rule.filter), {first})
                      .toInt(),
                  0)
            << rule.kind.toStdString();
    }
    const Dataset sheet = balanceSheet(first.addDays(-1));
    const RowView totals = sheet.at(sheet.count() - 1);
    // Two empty sides would be equal too.
    EXPECT_GT(totals.number("YE1"), 0);
    EXPECT_DOUBLE_EQ(totals.number("YE1"), totals.number("YE2"));
}

} // namespace
