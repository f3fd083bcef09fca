/*
 * Checks the reports on balances, unsettled documents, open items and receipts, and the document
 * finder, against small sets of rows. The rows are written straight into the tables by SQL and not
 * posted, so amounts due, settled and open must be made to agree by hand. A test then calls a
 * report's rows() or runs it in a ReportForm. Rights are kept in the shared FormDM, so a form is
 * run again after they change.
 */
#include "core/ui/windows.h"
#include "reports/finder.h"
#include "reports/money/moneyreports.h"
#include "tests/reports/reporttest.h"
#include "tests/support/refusal.h"

#include <QLineEdit>
#include <QTest>
#include <QTreeWidget>

namespace {

struct MoneyReports : ReportTest {
    static void chooseKind(ReportForm& finder, const QString& title) {
        auto* kinds = finder.findChild<QTreeWidget*>();
        // Without a recursive flag findItems() looks through the top level of the tree alone. The
        // title has to exist there, as first() needs a non-empty list.
        kinds->setCurrentItem(kinds->findItems(title, Qt::MatchExactly).first());
    }
    // Replaces the rights in FormDM, not in the tables. OtherRights is emptied, so a test that
    // needs one of them sets it after this call.
    static void becomeClerk(const QString& documentRights) {
        FormDM->UserLoginName = "clerk";
        FormDM->OtherRights = "";
        FormDM->DeptRights = "'02'";
        FormDM->DocumentRights = documentRights;
    }
};
INSTANTIATE_ON_BOTH(MoneyReports);

TEST_P(MoneyReports, OpeningBalancesAddToWhatWasBeforeTheirYear) {
    const QDate today = FormDM->BusinessDate, newYear(today.year(), 1, 1);
    run->execute("insert into XSD_ZB (ID, RQ, SH, DWBM, YJS, WJS) values ('old', ?, 'T', '20001', 70, 70)",
                 {newYear.addDays(-3)});
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q', ?, 'T')", {newYear});
    // The first line names the old sale that is still in the tables. The open parts count and not
    // the full amounts: 70 of the sale and 70 of this line make 140, and the top-up gives 30, not
    // 500.
    run->execute("insert into QCWLD_MX (ID, XH, DWBM, KXLX, DJLX, DJID, YJS, EJS, WJS) values ('Q', 1, "
                 "'20001', '应收账款', '销售出库单', 'old', 100, 0, 70), "
                 "('Q', 2, '20001', '会员充值', '', '', 500, 0, 30)");
    const ReportRequest asked{.period = {today, today}, .values = {{"DWBM", "20001"}, {"Balance", "0"}}};
    const Dataset analysis = balanceAnalysis().rows(asked);
    EXPECT_EQ(analysis.at(analysis.count() - 1).number("YS_YE"), 140);
    EXPECT_EQ(analysis.at(analysis.count() - 1).number("US_YE"), 30);
    EXPECT_EQ(column(unsettledDocuments().rows(asked), "LX"), "合  计 销售出库单 销售出库单");
    EXPECT_EQ(openItemsOf(Balance::AdvanceReceived, {"20001", {}}).rows({}).at(0).number("JYE"), 30);
}

TEST_P(MoneyReports, MoneyThatAMemberBroughtAlongOnHisCardIsPartOfWhatHeHas) {
    const QDate today = FormDM->BusinessDate;
    run->execute("insert into BM_WLDW (BM, MC, DWLX, CARD_YE) values ('M9', '李四', 3, 70)");
    run->execute("insert into XSD_ZB (ID, RQ, SH, DWBM, YJS, XJS) values ('S', ?, 'T', 'M9', 30, 30)",
                 {today});
    run->execute("insert into XSD_JS (ID, XH, BM, LX, JSJE) values ('S', 1, '05', 2, 30)");
    for (const char* member : {"M9", ""}) {
        const Dataset analysis =
            balanceAnalysis().rows({.period = {today, today}, .values = {{"DWBM", member}}});
        // CARD_YE is what the card holds now. Taking the 30 of the sale from it once more would
        // give 40.
        EXPECT_EQ(analysis.at(analysis.count() - 1).number("US_YE"), 70);
    }
    EXPECT_EQ(openItemsOf(Balance::AdvanceReceived, {"M9", {}}).rows({}).at(0).number("JYE"), 70);
}

TEST_P(MoneyReports, ACustomerOwesWhatSomebodyFetchedForHim) {
    const QDate today = FormDM->BusinessDate;
    run->execute("insert into XSD_ZB (ID, RQ, SH, DWBM, DWMC, YJS, WJS) values "
                 "('S', ?, 'T', '20001', '沈立新', 70, 70)",
                 {today});
    const ReportRequest asked{.period = {today, today}, .values = {{"Balance", "0"}}};
    // Row 0 is the total, so the document stands in row 1. A regular customer is shown under the
    // name in BM_WLDW, not the one written on the sale.
    EXPECT_EQ(unsettledDocuments().rows(asked).at(1).text("DWMC"), "仁和诊所");
    run->execute("update BM_WLDW set DWLX = 4 where BM = '20001'");
    EXPECT_EQ(unsettledDocuments().rows(asked).at(1).text("DWMC"), "沈立新") << "a passer-by";
}

TEST_P(MoneyReports, WhatWasSettledOfAnUnauditedDocumentStaysWithThePartner) {
    const QDate today = FormDM->BusinessDate;
    // What was settled beyond the cash XJS counts although the documents are unaudited: 100 - 20 =
    // 80 for R1, 0 for R2 and 30 for R3, where a null XJS counts as zero. With the 70 of the
    // opening balance that makes 180, which the receipt K cancels out.
    run->execute("insert into SRD_ZB (ID, RQ, SH, DWBM, ZJE, XJS, EJS, WJS) values "
                 "('R1', ?, 'F', '20001', 300, 20, 100, 200), ('R2', ?, 'F', '20001', 9, 0, 0, 9), "
                 "('R3', ?, 'F', '20001', 50, null, 30, 20)",
                 {today, today, today});
    run->execute("insert into QCWLD_ZB (ID, RQ, SH) values ('Q', ?, 'F')", {today});
    run->execute("insert into QCWLD_MX (ID, XH, DWBM, KXLX, YJS, EJS, WJS) values "
                 "('Q', 1, '20001', '应收账款', 100, 70, 30), ('Q', 2, '20001', '会员充值', 500, 5, 495)");
    run->execute(
        "insert into SKD_ZB (ID, RQ, SH, DWBM, BJ, YSE, ZJE) values ('K', ?, 'T', '20001', 'F', 180, 180)",
        {today});
    // On the second day the same amounts lie before the period and are carried in, and the balance
    // must still be 0.
    for (const QDate& day : {today, today.addDays(1)}) {
        const Dataset analysis =
            balanceAnalysis().rows({.period = {day, day}, .values = {{"DWBM", "20001"}}});
        EXPECT_EQ(analysis.at(analysis.count() - 1).number("YS_YE"), 0);
        EXPECT_EQ(analysis.at(analysis.count() - 1).number("US_YE"), 0);
    }
}

TEST_P(MoneyReports, MoneyHasCentsWhereDrugsAreCountedInWholePacks) {
    // Sets the decimals of quantities to none. Renew() follows so that the change takes effect,
    // and amounts of money must keep their two places.
    run->execute("update GG_TB_XS set XSW = 0 where MC = '数量'");
    FormDM->Renew();
    run->execute("insert into XTD_ZB (ID, RQ, SH, BMBM) values ('R', ?, 'T', '01')", {FormDM->BusinessDate});
    run->execute("insert into XTD_JS (ID, XH, BM, JSJE) values ('R', 1, '01', 17.8)");
    ReportForm form(receiptsAndPaymentsByDocument());
    form.run();
    EXPECT_EQ(form.grid()->cellText(0, "JS"), "17.80");
}

TEST_P(MoneyReports, BalancesSumAllPagesButOnlyWhomTheUserMaySee) {
    run->execute("update BM_WLDW set YINFYE = 40, WLYE = -40 where BM = '10002'");
    run->execute("update BM_WLDW set YINSYE = 15, WLYE = 15 where BM = '20001'");
    // With one row to a page the footer still has to add up both partners, -40 + 15 = -25. For the
    // clerk only the 15 of 20001 is left.
    FormDM->DefaultIni.set("TFormJS103", "PageSize", 1);
    ReportForm form(partnerBalances());
    form.ask("DWLX", "%");
    form.run();
    EXPECT_EQ(form.rows().count(), 1);
    EXPECT_EQ(form.grid()->footerText("HJYE"), "-25.00");
    becomeClerk({});
    FormDM->OtherRights = "'HY_SEE'";
    form.run();
    EXPECT_EQ(form.grid()->footerText("HJYE"), "15.00");
}

TEST_P(MoneyReports, TheFinderKeepsToRightsAndForgetsTheFiltersOfAnotherKind) {
    // The clerk belongs to 02, so the transfer that arrives there is listed, while the one from 01
    // to 0101 is not.
    run->execute("insert into DBD_ZB (ID, RQ, DCBMBM, DRBMBM, ZJE) values ('in', ?, '01', '02', 5), "
                 "('other', ?, '01', '0101', 5)",
                 {FormDM->BusinessDate, FormDM->BusinessDate});
    becomeClerk("'DBD1'");
    ReportForm finder(documentFinder());
    finder.ask("DWBM", "10002");
    finder.ask("LB", "01");
    chooseKind(finder, "付款单");
    // LB does not carry over to this kind, while the partner, which both kinds know, stays.
    EXPECT_EQ(finder.request().value("LB"), "%");
    EXPECT_EQ(finder.request().value("DWBM"), "10002");
    chooseKind(finder, "采购订货单");
    EXPECT_EQ(finder.request().value("LB"), "01");
    finder.ask("LB", "%");
    finder.run();
    EXPECT_TRUE(said.takeLast().contains("查看权"));
    chooseKind(finder, "调拨单");
    finder.run();
    EXPECT_EQ(column(finder.rows(), "ID") + column(finder.rows(), "QRMC"), "in待收货");
    EXPECT_FALSE(finder.grid()->isShown("ZJE"));
    EXPECT_FALSE(finder.grid()->isShown("ZCE"));
    press(finder, "tbDC");
    EXPECT_TRUE(said.takeLast().contains("导出权"));
    EXPECT_FALSE(finder.findChild<QAction*>("btAuditALL")->isEnabled());
}

TEST_P(MoneyReports, TheFinderHidesUnpackingsOfMarkedDrugs) {
    // The list holds one date for each placeholder.
    run->execute("insert into CLD_ZB (ID, RQ, BMBM, YPBM) values ('all', ?, '02', 'A1'), ('marked', ?, '02', "
                 "'A3')",
                 QVariantList(2, FormDM->BusinessDate));
    ReportForm finder(documentFinder());
    chooseKind(finder, "拆零单");
    finder.run();
    EXPECT_EQ(finder.rows().count(), 2);
    becomeClerk("'CLD1'");
    finder.run();
    EXPECT_EQ(column(finder.rows(), "ID"), "all");
}

TEST_P(MoneyReports, ThePaperOfBalancesNamesWhatTheyWereSoughtBy) {
    FormDM->ForcePage = true;
    ReportForm form(partnerBalances());
    auto* search = form.findChild<QLineEdit*>("Edit_FilterContent");
    search->setText("10002");
    QTest::keyClick(search, Qt::Key_Return);
    search->setText("2"); // of another search, which waits for Enter
    // The title comes from the search that filled the rows, not from what stands in the field now.
    EXPECT_EQ(form.report().title, "应收应付账款明细表（全部：10002）");
}

TEST_P(MoneyReports, TheFinderListsPromotionsOfAllShopsForEachOfThem) {
    run->execute("insert into CXD_ZB (ID, RQ, BMBM) values ('all', ?, '%'), ('01', ?, '01'), ('02', ?, '02')",
                 QVariantList(3, FormDM->BusinessDate));
    becomeClerk("'CXD1'");
    ReportForm finder(documentFinder());
    chooseKind(finder, "促销单");
    finder.run();
    EXPECT_EQ(column(finder.rows(), "ID"), "02 all");
    // Asked for by name, a department matches its own code alone, so the promotion for all shops
    // drops out.
    finder.ask("BMBM", "02");
    finder.run();
    EXPECT_EQ(column(finder.rows(), "ID"), "02");
}

TEST_P(MoneyReports, ListsOfSalesHideMembersAndNameOtherCustomers) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30009', '会员甲', 3)");
    // Makes one sale for each customer and uses the customer's code as its ID, so a row can be
    // found by customer below.
    run->execute("insert into XSD_ZB (ID, RQ, SH, BMBM, DWBM, DWMC, YJS, WJS) "
                 "select BM, ?, 'T', '02', BM, MC, 5, 5 from BM_WLDW where DWLX in (2, 3)",
                 {FormDM->BusinessDate});
    becomeClerk("'XSD1'");
    ReportForm finder(documentFinder());
    chooseKind(finder, "销售出库单");
    const ReportRequest asked{.period = {FormDM->BusinessDate, FormDM->BusinessDate},
                              .values = {{"Balance", "0"}}};
    for (const QString& rights : QStringList{"", "'HY_SEE'"}) {
        FormDM->OtherRights = rights;
        finder.run();
        EXPECT_TRUE(finder.grid()->isShown("DWMC"));
        for (const Dataset& rows : {finder.rows(), unsettledDocuments().rows(asked)})
            for (const auto& [customer, name] : {std::pair("20001", "仁和诊所"), {"30009", "会员甲"}}) {
                // Codes that begin with 3 are the members here. Their names need the right HY_SEE,
                // while the column itself stays visible for the other customers.
                const bool hides = *customer == '3' && rights.isEmpty();
                EXPECT_EQ(rows.find({{"ID", customer}}).text("DWMC"), hides ? "" : name);
            }
    }
}

TEST_P(MoneyReports, ABulkRunPressesTheButtonOfEachWaitingDocumentFromTheLast) {
    // Static, because a local class cannot use ordinary variables of the function around it. The
    // list therefore outlives a run and is cleared at the start.
    static QStringList pressed;
    struct Window : QWidget, DocumentHolder {
        using QWidget::QWidget;
        QString number;
        void showDocument(const QString& shown) override { number = shown; }
        QString documentNumber() const override { return number; }
        void pressAudit() override {
            pressed << number;
            FormDM->MainConnection->execute("update TXD_ZB set SH = 'T' where ID = ? and ID <> '3'",
                                            {number});
            // Deletion waits for the event loop, so the window still exists while its caller
            // finishes with it.
            deleteLater();
            hide();
        }
        void pressUnaudit() override {}
    };
    pressed.clear();
    // A registered window may be left from an earlier run of this test in the same process.
    if (!windowEntry("Probe"))
        registerWindow({.key = "Probe",
                        .create = [](QWidget* parent) { return new Window(parent); },
                        .documents = "TXD_ZB"});
    for (const char* number : {"1", "2", "3"})
        run->execute("insert into TXD_ZB (ID, RQ, SH) values (?, ?, ?)",
                     {number, FormDM->BusinessDate, *number == '2'});
    ReportForm finder(documentFinder());
    chooseKind(finder, "待摊费用摊销单");
    finder.run();
    press(finder, "btAuditALL");
    // Number 2 is already audited and is passed over. Number 3 comes first and stays unaudited,
    // and the run still goes on to 1.
    EXPECT_EQ(pressed, (QStringList{"3", "1"}));
    EXPECT_EQ(column(finder.rows(), "SHMC"), "已审核 已审核 待审核");
    EXPECT_TRUE(FormDM->ShowSuccessMessage);

    pressed.clear();
    // The query for the new kind fails, so the old rows stay on the screen. The button must go by
    // their kind and not by the one chosen in the tree, and of them just 3 is still waiting.
    run->execute("alter table JBD_ZB rename to away");
    chooseKind(finder, "交(接)班单结算情况"); // the server fails
    run->execute("alter table away rename to JBD_ZB");
    press(finder, "btAuditALL");
    EXPECT_EQ(pressed, QStringList("3")) << "the rows that are still shown";
}

} // namespace
