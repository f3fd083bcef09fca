/*
 * Posts small sets of documents, runs the reports over them and compares rows, sums and columns
 * with figures worked out by hand. Some tests ask a report definition for its rows directly;
 * others go through a ReportForm, where the button tbHZ fills the rows and filters, focus, clock
 * and dialogs come into play. Results are often compared as one text made by column, which joins
 * the cells with blanks, so an empty cell shows as an extra blank. Many results include a total
 * row, which has to be counted in when rows are counted or summed.
 */
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/periodbar.h"
#include "masterdata/dialogs.h"
#include "reports/documentreports.h"
#include "reports/finder.h"
#include "reports/money/moneyreports.h"
#include "reports/sales/salesreports.h"
#include "reports/stock/drugledger.h"
#include "reports/stock/stockreports.h"
#include "tests/reports/posted.h"
#include "tests/support/refusal.h"

#include <QDialog>
#include <QLineEdit>
#include <QRadioButton>
#include <QTest>
#include <QTreeWidget>

namespace {

struct DocumentReports : PostedTest {};
INSTANTIATE_ON_BOTH(DocumentReports);

TEST_P(DocumentReports, ADrugIsFollowedFromSupplierToCustomer) {
    // Lies 400 days back, so that it reaches the ledger as an opening balance and not as a row of
    // its own.
    post("RKD", "P1", today.addDays(-400), {{"A1", 10, 50, 0, 0}, {"A2", 3, 9, 0, 0}});
    post("XSD", "S1", today, {{"A1", 3, 36, 0, 15}, {"A1", 0, -5, 0, 0}}); // less what a promotion gives
    post("XTD", "R1", today, {{"A1", 1, 12, 0, 5}});
    // The stock table has to agree with the documents: 10 received, 3 sold and 1 returned leave 8
    // of A1, at a cost of 50 - 15 + 5 = 40.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KCJE) values ('01', '0102', 'A1', '', "
                 "8, 40), ('01', '0102', 'A2', '', 3, 9)");

    const Dataset ledger = rowsOf(drugLedger(), {{"YPBM", "A1"}});
    ASSERT_EQ(column(ledger, "LX"), "销售退货单 销售出库单 合  计");
    // The balance runs from 10 up to 11 with the return and down to 8 with the sale. The promotion
    // line has quantity 0 and must not move it.
    EXPECT_EQ(ledger.at(0).number("JCSL"), 11);
    EXPECT_EQ(ledger.at(2).number("JCSL"), 8);
    EXPECT_EQ(ledger.at(2).number("JCJE"), 40);
    run->execute("update BM_YP set CB_FLAG = 'A'");
    const Dataset changes = rowsOf(stockChanges());
    EXPECT_EQ(changes.at(1).number("QC"), 10);
    EXPECT_EQ(changes.at(1).number("QM"), 8);
    EXPECT_EQ(rowsOf(stockAnalysis()).at(1).number("JCJE"), 40);
    // The documents leave 3 of A2, so a stock of 4 differs by 1. A1 agrees and stays blank between
    // the total and A2.
    run->execute("update KC_KCDTB set KCSL = 4 where YPBM = 'A2'");
    EXPECT_EQ(column(rowsOf(stockAnalysis()), "KCCY"), "1  1");
}

TEST_P(DocumentReports, SalesCountNetOfTheirReturns) {
    post("XSD", "S1", today, {{"A1", 2, 24, 0.72, 10}, {"A2", 1, 9, 0.27, 9}});
    // 0.1 and 0.2 have no exact binary form, yet the day has to read 0.3 further down.
    post("XSD", "S2", today.addDays(-1), {{"A1", 1, 0.1, 0, 0.07}, {"A1", 1, 0.2, 0, 0.03}});
    post("XTD", "R1", today, {{"A1", 1, 12, 0.36, 5}});
    post("XTD", "R2", today.addDays(-2), {{"A2", 1, 9, 0.27, 6}});
    post("XSD", "S3", today, {{"A1", 9, 999, 9, 9}}, "01", "仁和诊所", "F");    // not audited
    post("XSD", "S4", today, {{"A1", 9, 999, 9, 9}}, "01", "谁", "T", "99999"); // nobody on file
    post("XSD", "S5", today.addDays(1), {{"A1", 9, 999, 9, 9}});

    ReportForm form(salesSummary());
    form.period()->setPeriod({today.addDays(-2), today});
    press(form, "tbHZ");
    const Dataset& rows = form.rows();
    // One total and three days. The last three sales must add nothing: each carries 999, which
    // would show at once in any sum.
    ASSERT_EQ(rows.count(), 4);
    const RowView total = rows.at(0);
    EXPECT_EQ(total.text("BM"), "合计");
    // Sales are 24 + 9 + 0.1 + 0.2 = 33.3 and returns 12 + 9 = 21, which leaves 12.3 net.
    EXPECT_EQ(total.number("XSJE"), 33.3);
    EXPECT_EQ(total.number("THJE"), 21);
    EXPECT_EQ(total.number("SXJE"), 12.3);
    EXPECT_EQ(total.number("SXHJ"), 12.66);
    // Cost is net as well: 10 + 9 + 0.07 + 0.03 less 5 and 6 is 8.1. The margin is 12.3 - 8.1 =
    // 4.2, and 4.2 / 12.3 gives the 34.15 percent.
    EXPECT_EQ(total.number("XSCB"), 8.1);
    EXPECT_EQ(total.number("XSML"), 4.2);
    EXPECT_EQ(total.number("XSMLL"), 34.15) << "its own, no sum";
    const RowView returned = rows.at(1);
    EXPECT_EQ(returned.text("BM"), today.addDays(-2).toString(Qt::ISODate));
    EXPECT_TRUE(returned.isEmpty("XSJE")) << "no zeros";
    EXPECT_EQ(returned.number("SXJE"), -9);
    EXPECT_TRUE(returned.isEmpty("XSMLL")) << "nothing was sold";

    EXPECT_EQ(PageValues(form.report(), 0).text("截止日期"), today.toString(Qt::ISODate) + " 23:59:59");

    // rows is a reference into the form, so it shows the new order without being fetched again.
    // The days now run from 21 down to -9, ranked 1 to 3, and the total keeps the top without a
    // rank.
    form.findChild<QRadioButton*>()->click(); // by amount
    EXPECT_EQ(column(rows, "IsMC"), " 1 2 3");
    EXPECT_EQ(column(rows, "SXJE"), "12.3 21 0.3 -9");
}

TEST_P(DocumentReports, ReturnsAreTakenOffWhoBroughtThem) {
    // With DWLX 4 the code is shared by many buyers, so rows go by the name on each document. A
    // return counts against the same name: 20 - 4 = 16, and somebody who only brought goods back
    // ends at -5.
    run->execute("update BM_WLDW set DWLX = 4 where BM = '20001'");
    post("XSD", "S1", today, {{"A1", 1, 10, 0, 1}}, "01", "吴志远"); // under the code of passers-by
    post("XSD", "S2", today, {{"A1", 1, 20, 0, 1}}, "01", "零散客户");
    post("XTD", "R1", today, {{"A1", 1, 4, 0, 1}}, "01", "零散客户");
    post("XTD", "R2", today, {{"A1", 1, 5, 0, 1}}, "01", "刘洋");
    const ReportDefinition report = salesSummary();
    const ReportRequest byCustomer{.period = {today, today}, .values = {{"Grouping", "客户"}}};
    const Dataset rows = report.rows(byCustomer);
    const auto netOf = [&](const char* name) { return rows.find({{"MC", name}}).number("SXJE"); };
    ASSERT_EQ(rows.count(), 4);
    EXPECT_EQ(netOf("合计"), 21);
    EXPECT_EQ(netOf("吴志远"), 10);
    EXPECT_EQ(netOf("零散客户"), 16);
    EXPECT_EQ(netOf("刘洋"), -5);

    // With DWLX 2 the code is one customer again, and all four documents fall into a single row
    // under the name on file.
    run->execute("update BM_WLDW set DWLX = 2 where BM = '20001'");
    EXPECT_EQ(column(report.rows(byCustomer), "MC"), "合计 仁和诊所") << "whoever fetched them";
}

TEST_P(DocumentReports, EveryGroupingFindsItsDocuments) {
    // Only this category is added, so A1 can be grouped by it while A2 finds none.
    run->execute("insert into BM_YPLB (BM, MC, FL, CC, QY_FLAG) values ('0101', '抗菌药', '01', 1, 'T')");
    const QList<Line> lines = {{"A1", 1, 10, 1, 1}, {"A2", 1, 5, 1, 1}};
    for (const char* kind : {"DHD", "RKD", "XDD", "XSD"})
        post(kind, "1", today, lines);
    for (const auto& make : {purchaseOrderSummary, purchaseSummary, salesOrderSummary, salesSummary}) {
        const ReportDefinition report = make();
        const QList<Choice> groupings = report.filters.first().last().box.choices;
        // An empty list of groupings would let the loop below pass without checking a thing.
        EXPECT_GT(groupings.size(), 4);
        for (const Choice& grouping : groupings) {
            // The department is given for all groupings because 仓库 cannot do without one.
            const Dataset rows = report.rows(
                {.period = {today, today}, .values = {{"Grouping", grouping.value}, {"BMBM", "01"}}});
            const bool byCategory = grouping.value.endsWith("类别") && grouping.value != "单位类别";
            // The sum takes in the total row, hence twice the amount. The lines come to 10 + 1 and
            // 5 + 1, together 17; by category only the 11 of A1 are left.
            EXPECT_EQ(rows.sum(rows.has("DHHJ")   ? "DHHJ"
                               : rows.has("RKHJ") ? "RKHJ"
                                                  : "XSHJ"),
                      2 * (byCategory ? 11 : 17))
                << report.caption.toStdString() << grouping.value.toStdString()
                << ": a drug without a known category has no row";
        }
    }
    // Here no department is given, so this grouping has to be refused.
    EXPECT_THROW(salesSummary().rows({.period = {today, today}, .values = {{"Grouping", "仓库"}}}), Failure);
}

TEST_P(DocumentReports, WhoMaySeeSuppliersNoMoreGetsNoSumsByThem) {
    run->becomeEmployee("0007", {}, {}, "'01'", "'SEE_GHS'");
    // Built while the right is still there. The later refusal therefore shows that the right is
    // checked when rows are asked for, not when the definition is made.
    const ReportDefinition report = purchaseSummary();
    const auto refusal = [&] {
        return refusalOf([&] {
            report.rows({.period = {today, today}, .values = {{"Grouping", "供货商"}, {"BMBM", "01"}}});
        });
    };
    EXPECT_EQ(refusal(), "");
    run->execute("update BM_YG set QX_QT = '' where BM = '0007'");
    FormDM->Renew(); // as the command does
    EXPECT_TRUE(refusal().contains("供货商"));
}

TEST_P(DocumentReports, AnEndedPurchaseOrderIsWaitedForNoMore) {
    post("DHD", "1", today, {{"A1", 5, 50, 0, 0}});
    post("DHD", "2", today, {{"A1", 3, 30, 0, 0}});
    // Nothing has been delivered yet: 5 and 3 are both open. Ending the first order leaves 8
    // ordered but only 3 waited for, in the total row and in the drug's own.
    run->execute("update DHD_MX set WDSL = SL");
    run->execute("update DHD_ZB set ZZ = 'T' where ID = '1'");
    const Dataset drugs = rowsOf(purchaseOrderDetail());
    EXPECT_EQ(column(drugs, "DHSL") + ", " + column(drugs, "WDSL"), "8 8, 3 3");
}

TEST_P(DocumentReports, DrugsAreListedWithWhatIsLeftOfThem) {
    post("XSD", "S1", today, {{"A1", 2, 24, 0, 10}, {"A3", 1, 900, 0, 500}}, "0101");
    post("XSD", "S2", today, {{"A2", 1, 9, 0, 5}}, "02");
    // A1 lies in two departments: 7 + 1 in 01 and 50 in 02, so 58 in all. A3 has no stock, and its
    // cell stays blank.
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KYSL) values ('01', '0101', 'A1', 'B1', 7), "
        "('01', '0101', 'A1', 'B2', 1), ('02', '0201', 'A1', 'B3', 50), ('01', '0101', 'A2', 'C1', 3)");
    const ReportDefinition report = salesDetail();
    const auto read = [&](const QString& department) {
        const Dataset rows = report.rows({.period = {today, today}, .values = {{"BMBM", department}}});
        return column(rows, "YPBM") + "/" + column(rows, "KCSL");
    };
    EXPECT_EQ(read("%"), " A1 A2 A3/ 58 3 ");
    // A2 is absent although 3 of it lie in this department, because it was sold in the other one:
    // the sales decide on the rows, the stock only fills a column.
    EXPECT_EQ(read("01"), " A1 A3/ 8 ");
    EXPECT_EQ(read("0101"), " A1 A3/ 8 ") << "a section has the stock of its department";
    run->becomeEmployee("0007", {}, {}, "'02''0101'", "");
    EXPECT_EQ(read("%"), " A1 A2/ 58 3") << "some drugs are not for everybody";
    run->becomeEmployee("0008", {}, {}, "'01'", "");
    EXPECT_EQ(read("%"), " A1/ 8") << "what its section sold";
}

TEST_P(DocumentReports, CostIsShownToThoseWhoMaySeeIt) {
    post("RKD", "1", today, {{"A1", 2, 24, 0, 0}});
    run->becomeEmployee("0007", {}, {}, "'01'", "");
    ReportForm sales(salesSummary()), purchases(purchaseSummary()), drugs(purchaseDetail());
    for (ReportForm* form : {&sales, &purchases, &drugs})
        press(*form, "tbHZ");
    EXPECT_FALSE(sales.grid()->isShown("XSCB") || sales.grid()->isShown("XSMLL"));
    EXPECT_FALSE(purchases.grid()->isShown("RKJE") || drugs.grid()->isShown("RKJE"));
    const Report printed = drugs.report();
    // Hiding the column in the grid is not enough: the printed page is filled separately and must
    // leave the amount blank while still showing the quantity.
    EXPECT_EQ(PageValues(printed, 0).text("RKJE", printed.lines.at(0)), "");
    EXPECT_EQ(PageValues(printed, 0).text("RKSL", printed.lines.at(0)), "2.00");

    QStringList offered;
    // The hook gets the dialog that the button opens and notes which figures it offers, as a chart
    // could give the cost away too.
    dialogHook = [&](QDialog& chart) {
        for (const auto* button : chart.findChild<ChoiceRow*>("rg2")->findChildren<QRadioButton*>())
            offered << button->text();
    };
    press(sales, "tbChart");
    EXPECT_EQ(offered.size(), 9);
    EXPECT_EQ(offered.last(), "实际销售合计");

    // Nor does a condition say whose documents they are.
    const auto asked = [](ReportForm& form) {
        QStringList fields;
        dialogHook = [&](QDialog& conditions) {
            const Dataset& rows = *conditions.findChild<DataGrid*>()->dataset();
            for (int i = 0; i < rows.count(); ++i)
                fields << rows.at(i).text("MC");
        };
        press(form, "tbTJ");
        // The hook refers to the local list and must be gone before that list is.
        dialogHook = nullptr;
        return fields;
    };
    EXPECT_FALSE(asked(sales).contains("客户") || asked(drugs).contains("供货商"));
    // This right opens up the customers only; suppliers need another one and stay out of the
    // conditions.
    FormDM->OtherRights = "'HY_SEE'";
    EXPECT_TRUE(asked(sales).contains("客户"));
    EXPECT_FALSE(asked(drugs).contains("供货商"));
}

TEST_P(DocumentReports, ADayCountsWhileItIsStillBeingTyped) {
    post("XSD", "S1", today.addDays(-40), {{"A1", 1, 10, 0, 1}});
    ReportForm form(salesSummary());
    form.show();
    // Focus and shortcuts only work in an active window.
    QApplication::setActiveWindow(&form);
    auto* from = form.findChild<QLineEdit*>("PeriodFrom");
    from->setFocus();
    from->selectAll();
    QTest::keyClicks(from, today.addDays(-40).toString("yyyyMMdd"));
    // No Return or Tab ends the entry, so the shortcut itself has to take over the typed date. Two
    // rows, the total and that day, show that it did.
    QTest::keyClick(from, Qt::Key_H, Qt::AltModifier);
    EXPECT_EQ(form.rows().count(), 2);
}

TEST_P(DocumentReports, WhatWasFoundYesterdayDoesNotStayUnderTodaysDate) {
    post("XSD", "S1", today, {{"A1", 1, 10, 0, 1}});
    ReportForm takings(salesSummary()), hours(salesByHour()), finder(documentFinder()),
        yesterday(salesSummary());
    // Sets the same day by hand, which makes it a chosen period that must survive midnight.
    yesterday.period()->setPeriod({today, today});
    for (ReportForm* report : {&takings, &hours, &finder, &yesterday})
        press(*report, "tbHZ");
    const int columns = finder.rows().columns().size();

    QDialog dialog; // such as one that asks where to export them to
    dialog.setModal(true);
    dialog.show();
    FormDM->MainConnection->stopClock({today.addDays(1), QTime(0, 1)});
    // Long enough for the forms to notice the new day. With a modal dialog open they must still
    // keep their rows, since the dialog may be working on them.
    QTest::qWait(1200);
    EXPECT_EQ(takings.rows().count(), 2);
    dialog.close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return takings.rows().isEmpty() && hours.rows().isEmpty(); }));
    EXPECT_EQ(takings.period()->period().to, today.addDays(1));
    // The finder loses its rows but must keep its columns.
    EXPECT_EQ(finder.rows().columns().size(), columns);
    EXPECT_EQ(yesterday.rows().count(), 2) << "it still says of which day they are";
}

TEST_P(DocumentReports, ABalanceIsNotAskedForBeforeThePeriodBegins) {
    // Ends 40 days before it begins. The other values are filled in so that the period is what the
    // reports refuse, not an empty filter.
    const ReportRequest asked{.period = {today, today.addDays(-40)},
                              .values = {{"YPBM", "A1"}, {"DWBM", "10002"}, {"Mode", "按数量汇总"}}};
    for (const auto& report :
         {drugLedger(), stockAnalysis(), stockChanges(), balanceAnalysis(), slowMovers()})
        EXPECT_TRUE(refusalOf([&] { report.rows(asked); }).contains("不能晚于")) << report.name.toStdString();
    // The one row is the total.
    EXPECT_EQ(salesDetail().rows(asked).count(), 1) << "nothing was sold, which is true";
}

TEST_P(DocumentReports, WhatDependsOnAFilterFollowsItWhenTheServerIsBack) {
    post("RKD", "1", today, {{"A1", 2, 20, 0, 0}, {"A2", 3, 9, 0, 0}});
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH) values ('01', '0101', 'A1', 'B1')");
    // Renaming the table makes every query on it fail, as if the server were gone. The work must
    // not throw, or the table would keep the name away and break the steps after it.
    const auto withoutServer = [&](const QString& table, const std::function<void()>& work) {
        run->execute("alter table " + table + " rename to away");
        work();
        run->execute("alter table away rename to " + table);
    };
    ReportForm ledger(drugLedger()), finder(documentFinder());
    // B1 is a batch of A1. When the drug changes while the batches cannot be read, this filter
    // must not stay behind, or A2 would come out empty.
    ledger.ask("SCPH", "B1");
    withoutServer("KC_KCDTB",
                  [&] { QTest::keyClick(ledger.findChild<DataGrid*>("DBGridEh_YP"), Qt::Key_Down); });
    press(ledger, "tbHZ");
    EXPECT_EQ(ledger.asked().value("YPBM"), "A2");
    EXPECT_EQ(column(ledger.rows(), "JCSL"), "3 3") << "of all its batches, not of the other drug's";

    auto* kinds = finder.findChild<QTreeWidget*>();
    // Picks the kind of document while its table is out of reach; the search afterwards has to
    // catch up with both the rows and the columns.
    withoutServer("RKD_ZB",
                  [&] { kinds->setCurrentItem(kinds->findItems("采购入库单", Qt::MatchExactly).first()); });
    press(finder, "tbHZ");
    EXPECT_EQ(column(finder.rows(), "ID"), "1");
    EXPECT_TRUE(finder.grid()->isShown("FKQZ")) << "its own columns";
}

TEST_P(DocumentReports, AnotherGroupingBeginsAnew) {
    post("XSD", "S1", today, {{"A1", 1, 10, 0, 1}});
    ReportForm form(salesSummary());
    press(form, "tbHZ");
    EXPECT_EQ(form.rows().count(), 2);
    auto* box = form.findChild<ChoiceBox*>("ComboBox1");
    const auto choose = [&](const QString& grouping) {
        box->setCurrentIndex(box->findText(grouping));
        // Setting the index alone does not count as a choice by the user; finishEntry completes
        // it.
        box->finishEntry();
    };
    choose("部门");
    // Rows of the old grouping would be wrong under the new captions, so they go at once, before
    // anything is run again.
    EXPECT_TRUE(form.rows().isEmpty());
    EXPECT_EQ(form.grid()->caption("MC"), "部门名称");
    EXPECT_TRUE(form.grid()->isShown("MC"));
    choose("年月");
    EXPECT_FALSE(form.grid()->isShown("MC"));
    // Grouping by 年月 also replaces the period with its own.
    EXPECT_EQ(form.period()->period(), ApplyPeriod("上旬", today, {}));
    choose("仓库");
    press(form, "tbHZ");
    // The whole list is compared, so this refusal is the only message of the test.
    EXPECT_EQ(said, QStringList("请选择[部门]！"));
}

} // namespace
