/*
 * Writes rows with plain SQL through run and reads them back through the queries, grids and month
 * sheets of the registers, once for each database that the suite is instantiated with. The cases
 * turn on boundaries: the first and last day of a horizon, a split batch that runs out in the
 * middle of a sale, a transfer nobody has accepted, and two people who begin the same month.
 * Expected values follow from the few rows each test inserts, so a changed insert needs its sums
 * worked out again.
 */
#include "gsp/approvals/expirywarning.h"
#include "gsp/registers/climatemonth.h"
#include "gsp/registers/registers.h"
#include "gsp/registers/splittrace.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

namespace {

struct Tracing : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Tracing);

TEST_P(Tracing, OnlyDatesWithinTheHorizonWarn) {
    run->execute("insert into BM_WLDW (BM, MC) values ('1', '甲')");
    run->execute("insert into GSP_FirstEnterprise (DWBM, XQ0, XQ9, XQ1, XQ2, XQ3) "
                 "values ('1', '2030-01-01', '2030-01-30', '2030-01-31', '2029-12-31', '长期')");
    const QDate today(2030, 1, 1);
    // The range takes in its first day and leaves out its last: of the five entries 2030-01-01 and
    // 2030-01-30 lie within, while 2030-01-31, which is today + 30, does not. The order isn't that
    // of the dates, so a sort by day would fail here.
    EXPECT_EQ(column(certificatesEnding(today, today.addDays(30)), "ZJXQ", '|'), "2030-01-30|2030-01-01");
    // An empty start means no lower bound; the end stays exclusive, so what ends today isn't
    // listed as past.
    EXPECT_EQ(column(certificatesEnding({}, today), "ZJXQ"), "2029-12-31");
    // Without an end everything from today on counts: the 1st, the 30th and the 31st. The entry
    // that holds a word instead of a date never appears.
    EXPECT_EQ(certificatesEnding(today, {}).count(), 3);
}

TEST_P(Tracing, ASplitBatchIsFollowedUntilItIsSoldOut) {
    run->execute("insert into BM_YP (BM, MC) values ('1', '甲')");
    run->execute("insert into CLD_ZB (ID, RQ, BMBM, SH) values ('C', '2030-03-02 09:00:00', '01', 'T')");
    run->execute("insert into CLD_MX (ID, XH, YPBM, SCPH, SL) values ('C', 1, '1', 'B', 10.5)");
    // Sale 1 precedes the split of March 2nd, and sale 2 follows it by an hour on the same day.
    // From 10.5 two sales of 5 leave 0.5, so a third is needed to use it up, and the fifth is one
    // too many. That gives the three rows expected below.
    for (int day = 1; day <= 5; ++day) {
        run->execute("insert into XSD_ZB (ID, RQ, BMBM, SH) values (?, ?, '01', 'T')",
                     {QString::number(day), QString("2030-03-0%1 10:00:00").arg(day)});
        run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values (?, 1, '1', 'B', 5)",
                     {QString::number(day)});
    }
    run->execute("insert into XSD_MX (ID, XH, YPBM, SCPH, SL) values ('2', 2, '1', 'B', 0)"); // money off
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '诊室', '01', '科室')");
    run->execute("update XSD_ZB set BMBM = '0101' where ID = '2'"); // from the same stock
    Dataset unpacked = FormDM->MainConnection->select(splitSales.select, {}, splitSales.table);
    EXPECT_EQ(unpacked.at(0).text("RQ"), "2030-03-02"); // its column has no room for a time
    const Dataset trace = traceSplitSales(unpacked.at(0));
    ASSERT_EQ(trace.count(), 3);
    EXPECT_EQ(trace.at(1).number("KCSL"), 5);
    EXPECT_EQ(trace.at(2).date("SWRQ"), QDate(2030, 3, 3));

    QualityList list(splitSales);
    const Dataset& sales = *list.findChild<DataGrid*>("DBGridEh2")->dataset();
    // Emitting the grid's signal stands for a double click and fills the second grid. The
    // reference to its dataset is taken before, so the same object must be refilled and later
    // emptied, not exchanged.
    list.grid()->activated(unpacked.at(0), "ID");
    EXPECT_EQ(sales.count(), 3);
    list.search();
    EXPECT_TRUE(sales.isEmpty()) << "it isn't among those that are listed now";
}

TEST_P(Tracing, WhatNobodyHasAcceptedIsNotCalledGood) {
    run->execute("insert into BM_YP (BM, MC, BJ) values ('1', '甲', '')");
    // Both transfers carry the same name and day of acceptance and differ only in YS. So the
    // blanks expected for the first can only come from that flag, not from missing data.
    for (const QString state : {"F", "T"}) {
        run->execute("insert into DBD_ZB (ID, RQ, SH, YS, YSR, YSRQ) values (?, '2030-03-02', 'T', ?, '乙', "
                     "'2030-03-03')",
                     {state, state});
        run->execute("insert into DBD_MX (ID, XH, YPBM, SL) values (?, 1, '1', 6)", {state});
    }
    // The order makes row 0 the transfer 'F' and row 1 the transfer 'T'.
    const Dataset found = FormDM->MainConnection->select(transferAcceptances.select + " order by Z.ID", {},
                                                         transferAcceptances.table);
    // Compared as text, because a quantity of 0 would read as a finding, while nothing has been
    // found yet.
    for (const char* field : {"YSRQ", "HGSL", "YSJL", "YSR"})
        EXPECT_EQ(found.at(0).text(field), "") << field;
    EXPECT_EQ(found.at(1).number("HGSL"), 6);
    EXPECT_EQ(found.at(1).text("YSJL") + found.at(1).text("YSR"), "合格乙");
    EXPECT_EQ(found.at(1).date("YSRQ"), QDate(2030, 3, 3));
}

TEST_P(Tracing, AMonthBegunTwiceKeepsBothEntriesUnlessTheyShareACell) {
    ClimateMonth first, second, third;
    // All three are opened before any is saved, so each starts from the empty month and knows
    // nothing of the others' entries.
    for (ClimateMonth* month : {&first, &second, &third})
        month->open("01", 2030, 1);
    first.rows.at(0).set("SW_JLR", "甲");
    second.rows.at(1).set("SW_JLR", "乙");
    third.rows.at(0).set("SW_JLR", "丙");
    first.save();
    second.save();
    // The first already filled this cell of row 0. The second had touched another row and could be
    // merged, but here one of two entries would be lost.
    EXPECT_THROW(third.save(), Failure);
    // Opened again, the month comes from the database and shows what both saves left there,
    // without the refused entry.
    first.open("01", 2030, 1);
    EXPECT_EQ(first.rows.at(0).text("SW_JLR") + first.rows.at(1).text("SW_JLR"), "甲乙");
}

} // namespace
