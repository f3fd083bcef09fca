// Reports that read the same documents in different ways must agree, with each other and with the records.
#include "demonstration/demonstration.h"
#include "reports/documentreports.h"
#include "reports/finder.h"
#include "reports/money/moneyreports.h"
#include "reports/movements.h"
#include "reports/sales/salesreports.h"
#include "reports/stock/stockreports.h"
#include "tests/support/run.h"

namespace {

// Most checks here compare two readings of the same records, a report against another report or
// against a sum taken by SQL. They hold for whatever makeDemonstration() has put into the current
// database, so it must have run before them.
struct DemonstrationReports : RunOnBothDatabases {
    // The period ends on the business date and starts the given number of days earlier, both days
    // included. With 0 it is the business date alone.
    static Dataset rowsOf(const ReportDefinition& report, const QHash<QString, QString>& values = {},
                          int days = 400) {
        return report.rows(
            {.period = {FormDM->BusinessDate.addDays(-days), FormDM->BusinessDate}, .values = values});
    }
    static double first(const Dataset& rows, const char* field) { return rows.at(0).number(field); }
    // Some reports carry their totals in the first row and others in the last, so the choice
    // between first and last belongs to the report. At least one row is needed, as an empty
    // dataset would give the index -1.
    static double last(const Dataset& rows, const QString& field) {
        return rows.at(rows.count() - 1).number(field);
    }

    // Holds the four balances in a partner's record against three reports: the closing line of the
    // analysis, the list of open items and the unsettled documents.
    void expectBalances(const RowView& partner) {
        const QString code = partner.text("BM");
        SCOPED_TRACE(code.toStdString());
        // The analysis must not begin in the previous year. On 20 January, day 20, it begins on 5
        // January; on 10 January fifteen days would reach back into December, so it covers that
        // day alone.
        const Dataset analysis =
            rowsOf(balanceAnalysis(), {{"DWBM", code}}, FormDM->BusinessDate.dayOfYear() > 15 ? 15 : 0);
        for (const auto& [balance, column] : {std::pair(Balance::Receivable, "YS_YE"),
                                              {Balance::Payable, "YF_YE"},
                                              {Balance::AdvanceReceived, "US_YE"},
                                              {Balance::AdvancePaid, "UF_YE"}}) {
            const double recorded = partner.number(balanceField(balance));
            // Only this balance includes CARD_YE. Its open items are therefore totalled in JYE
            // instead of WJS, and the unsettled documents show less: with 100 recorded and a
            // CARD_YE of 30 they must come to 70.
            const bool withCard = balance == Balance::AdvanceReceived;
            EXPECT_NEAR(last(analysis, column), recorded, 0.001) << column;
            EXPECT_NEAR(first(rowsOf(openItemsOf(balance, {code, {}})), withCard ? "JYE" : "WJS"), recorded,
                        0.001)
                << column;
            EXPECT_NEAR(first(rowsOf(unsettledDocuments(),
                                     {{"DWBM", code}, {"Balance", QString::number(int(balance))}}),
                              "WJS"),
                        recorded - (withCard ? partner.number("CARD_YE") : 0), 0.001)
                << column;
        }
    }

    // However the payments are grouped, the totals in the first row must equal those in the last
    // row of the list by document.
    void expectCashFlow() {
        const Dataset documents = rowsOf(receiptsAndPaymentsByDocument());
        QList<Dataset> sums = {rowsOf(receiptsAndPaymentsByMethod())};
        for (const char* grouping : {"部门", "日期", "年月", "经办人", "制单人", "审核人"})
            sums << rowsOf(receiptsAndPayments(), {{"Grouping", grouping}});
        // Without this, a database with no payments would pass with zeros on both sides.
        EXPECT_GT(last(documents, "JS"), 0);
        for (const Dataset& rows : sums) {
            EXPECT_NEAR(first(rows, "SK_HJ"), last(documents, "ZJ"), 0.001);
            EXPECT_NEAR(first(rows, "FK_HJ"), last(documents, "JS"), 0.001);
        }
    }

    // Journals are compared with the stored documents, and borrowed and lent quantities with the
    // sums kept in the stock table.
    void expectGoods() {
        const auto stored = [&](const QString& sql) { return run->value(sql).toDouble(); };
        for (const auto& [journal, kind, back] :
             {std::tuple(purchaseJournal(), "RKD", "THD"), {salesJournal(), "XSD", "XTD"}}) {
            // Only audited documents count, and the returns are deducted: 500 received and 20 sent
            // back must appear as 480 in the journal.
            const QString total = "select sum(ZHJ) from %1_ZB where SH = 'T'";
            EXPECT_NEAR(rowsOf(journal).sum("HJ"), stored(total.arg(kind)) - stored(total.arg(back)), 0.001);
        }
        EXPECT_EQ(first(rowsOf(borrowedDrugs(), {}, 0), "LJWH"), stored("select sum(JRSL) from KC_KCDTB"));
        EXPECT_EQ(first(rowsOf(lentDrugs(), {}, 0), "LJWS"), stored("select sum(JCSL) from KC_KCDTB"));
        // This number is fixed by the demonstration data and has to follow if the loans told there
        // change.
        EXPECT_EQ(first(rowsOf(borrowedDrugs(), {}, 8), "BQGH"), 6);
        // The same transfers seen from both ends. The two agree as long as department 02 receives
        // from 01 alone and 01 sends to 02 alone.
        EXPECT_EQ(rowsOf(receivedDetail(), {{"DRBMBM", "02"}}).sum("SL"),
                  last(rowsOf(sentSummary(), {{"DCBMBM", "01"}}), "DBSL"));
    }

    void expectNetSales(const QString& department) {
        SCOPED_TRACE(department.toStdString());
        // The total is the row whose Sort is 0. It is looked up by that value, so its position in
        // the report doesn't matter.
        const auto total = [&](const ReportDefinition& report, const Period& period, const char* field) {
            return report.rows({.period = period, .values = {{"BMBM", department}, {"Grouping", "日期"}}})
                .find({{"Sort", 0}})
                .number(field);
        };
        const Period period{FormDM->BusinessDate.addDays(-20), FormDM->BusinessDate};
        // The report by hour is run once for each of the 21 days and added up, which must give
        // what the other reports say for the whole period in one run.
        double byHour = 0;
        for (QDate day = period.from; day <= period.to; day = day.addDays(1))
            byHour += total(salesByHour(), {day, day}, "SXJE");
        EXPECT_GT(byHour, 0);
        EXPECT_NEAR(total(salesSummary(), period, "SXJE"), byHour, 0.001);
        EXPECT_NEAR(total(customerFlow(), period, "ZJE"), byHour, 0.001);
        EXPECT_NEAR(total(customerFlow(), period, "MLE"), total(salesSummary(), period, "XSML"), 0.001);
    }

    void expectStock() {
        // The data must contain an audited document of each of these kinds, or the agreement below
        // would prove nothing about them.
        for (const QString kind : {"DBD", "BSD", "BYD", "PDD", "CLD", "ASS", "TZD", "ORD", "OCD"})
            EXPECT_GT(run->value("select count(*) from " + kind + "_ZB where SH = 'T'").toInt(), 0)
                << qPrintable(kind);
        const Dataset analysed = rowsOf(stockAnalysis(), {}, 20);
        for (int i = 0; i < analysed.count(); ++i)
            EXPECT_EQ(analysed.at(i).number("KCCY"), 0) << qPrintable(analysed.at(i).text("YPBM"));
        // The periods differ, 20 days here and 400 there, but both end on the business date, so
        // the closing values are comparable.
        EXPECT_NEAR(first(analysed, "JCJE"), rowsOf(stockSummary()).sum("KCJE"), 0.001);
    }

    void expectEveryKindFound() {
        // The kinds are read from the database, so one that is registered later is checked without
        // a change here.
        const Dataset kinds = FormDM->MainConnection->select(
            "select TableName from GG_TB_ZB where BillName <> '' and TableName <> 'CFD_ZB'");
        for (int i = 0; i < kinds.count(); ++i) {
            const QString table = kinds.at(i).text("TableName");
            EXPECT_EQ(rowsOf(documentFinder(), {{"Table", table}}).count(),
                      run->value("select count(*) from " + table).toInt())
                << table.toStdString();
            // The rows are not looked at. What counts is that all the filters together can be
            // applied to each of the tables.
            rowsOf(documentFinder(), {{"Table", table}, {"YPBM", "040006"}, {"LB", "04"}, {"SH", "T"}});
        }
        EXPECT_EQ(rowsOf(documentFinder(), {{"Table", "CLD_ZB"}, {"YPBM", "040006"}}).count(), 1);
    }
};
INSTANTIATE_ON_BOTH(DemonstrationReports);

TEST_P(DemonstrationReports, AgreeWithEachOtherAndWithTheRecords) {
    makeDemonstration();
    const Dataset partners = FormDM->MainConnection->select("select * from BM_WLDW", {}, "BM_WLDW");
    for (int i = 0; i < partners.count(); ++i)
        expectBalances(partners.at(i));
    // Guards the data as well as the report: something must be overdue for the filter to find.
    EXPECT_GT(first(rowsOf(unsettledDocuments(), {{"Balance", "0"}, {"Overdue", "T"}}), "WJS"), 0);
    expectCashFlow();
    expectGoods();
    expectStock();
    for (const char* department : {"%", "01", "02"})
        expectNetSales(department);
    expectEveryKindFound();
}

} // namespace
