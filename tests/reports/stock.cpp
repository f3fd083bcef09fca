/*
 * Checks the stock reports, the correction of single batches and the expiry colours on a small
 * fixed stock. SetUp writes five batches of three drugs in two departments; the tests change them
 * by SQL, set a form's filters, press its actions and compare columns as text. A filter set by ask
 * mostly waits for the next run, which tbHZ starts, whereas search narrows the rows that are
 * already there. Rights are those of the current employee, and a form that is open follows a
 * change of them at its next run.
 */
#include "core/print/layouts.h"
#include "core/ui/dialogs.h"
#include "core/ui/fieldform.h"
#include "core/ui/gridprint.h"
#include "documents/nobodyasked.h"
#include "masterdata/dialogs.h"
#include "purchase/goodsreceipt.h"
#include "reports/sales/salesreports.h"
#include "reports/stock/corrections.h"
#include "reports/stock/stockreports.h"
#include "tests/reports/reporttest.h"
#include "tests/support/pickers.h"

#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

namespace {

struct StockReports : ReportTest {
    void SetUp() override {
        ReportTest::SetUp();
        if (IsSkipped())
            return;
        const QDate today = FormDM->BusinessDate;
        struct Batch {
            const char *department, *storehouse, *drug, *batch;
            double stock, available, value;
            int expiresIn;
        };
        // B1 expired yesterday, B2 has stock but nothing available, and C1 is empty. A1 comes to
        // 18 in all: 13 in 01 and 5 in 02. A1 alone has a shelf life, so the dates of the other
        // two mean nothing until a test gives them one. The storehouse's code serves as its name,
        // too.
        for (const Batch& b : std::initializer_list<Batch>{{"01", "0101", "A1", "B1", 4, 4, 10, -1},
                                                           {"01", "0102", "A1", "B2", 9, 0, 27, 45},
                                                           {"02", "0201", "A1", "B3", 5, 5, 0.3, 75},
                                                           {"01", "0101", "A2", "C1", 0, 0, 0, 30},
                                                           {"01", "0101", "A3", "D1", 2, 2, 900, 300}})
            run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, "
                         "YXQZ, DWBM, DWMC) values (?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?, '10002', '华康医药')",
                         {b.department, b.storehouse, b.storehouse, b.drug, b.batch, b.stock, b.available,
                          b.value, b.drug == QLatin1String("A1") ? 730 : 0, today.addDays(b.expiresIn)});
    }
};
INSTANTIATE_ON_BOTH(StockReports);

void search(ReportForm& form, const QString& text) {
    auto* box = form.findChild<QLineEdit*>("Edit_FilterContent");
    box->setText(text);
    QTest::keyClick(box, Qt::Key_Return);
}

TEST_P(StockReports, TheDetailListsTheBatchesThatAreAskedFor) {
    ReportForm form(stockDetail());
    const auto batches = [&] {
        press(form, "tbHZ");
        return column(form.rows(), "SCPH");
    };
    EXPECT_EQ(batches(), "B1 D1 B3") << "only what is available, until it is asked otherwise";
    // Kind 0 lists everything, 2 what has stock and 3 what has none; 4 finds nothing in this
    // stock.
    const char* selections[][2] = {{"0", "B1 B2 C1 D1 B3"}, {"2", "B1 B2 D1 B3"}, {"3", "C1"}, {"4", ""}};
    for (const auto& [selection, expected] : selections) {
        form.ask("Kind", selection);
        EXPECT_EQ(batches(), expected) << selection;
    }
    form.ask("Kind", "0");
    form.ask("BMBM", "01");
    EXPECT_EQ(batches(), "B1 B2 C1 D1");
    form.ask("CKBM", "0102");
    EXPECT_EQ(batches(), "B2");
    EXPECT_EQ(form.report().title, "【本店】药品库存明细表(阴凉库)");
    form.ask("BMBM", "%");
    EXPECT_EQ(form.request().value("CKBM"), "%") << "storehouses belong to a department";
    // Kind is still 0, so the empty C1 can appear; A2 is the one drug that is stored this way.
    form.ask("CCTJ", "阴凉");
    EXPECT_EQ(batches(), "C1");
    form.ask("CCTJ", "%");
    press(form, "tbHZ");

    // A part of the name is enough. 18 pieces at 12 give 216.
    search(form, "莫西林");
    EXPECT_EQ(column(form.rows(), "SCPH"), "B1 B2 B3");
    EXPECT_EQ(form.grid()->footerText("LSJE"), "216.00");
    // Only 02 gets a price of its own: 13 x 12 + 5 x 2 = 166. The search stays on through the new
    // run.
    run->execute("insert into YP_Price (BMBM, YPBM, PFJ, LSJ, HYJ) values ('02', 'A1', 1, 2, 3)");
    form.ask("DJ", "T");
    EXPECT_EQ(batches(), "B1 B2 B3");
    EXPECT_EQ(form.grid()->footerText("LSJE"), "166.00")
        << "where a department has no price of its own, the drug's";
}

TEST_P(StockReports, StockOfAShopThatIsNotOnFileIsListedToo) {
    // BM_BM has no 09. The rows must not be lost for that, so the code stands in for the name.
    run->execute("update KC_KCDTB set BMBM = '09', YXQZ = ? where SCPH = 'B3'", {FormDM->BusinessDate});
    ReportForm detail(stockDetail()), alarm(expiryAlarm());
    for (ReportForm* form : {&detail, &alarm}) {
        press(*form, "tbHZ");
        EXPECT_EQ(form->rows().find({{"SCPH", "B3"}}).text("BMMC"), "09");
    }
}

TEST_P(StockReports, ASearchLeavesTheListSorted) {
    ReportForm form(stockDetail());
    form.ask("Kind", "0");
    press(form, "tbHZ");
    const auto sort = [&] {
        // The first click sorts upwards, the next one on the same column downwards.
        QTest::mouseClick(form.grid()->viewport(), Qt::LeftButton, {},
                          form.grid()->titleRect("KCSL").center());
        return column(form.rows(), "KCSL");
    };
    sort();
    EXPECT_EQ(sort(), "9 5 4 2 0");
    // D1 is current and falls out of the search, so the first of the remaining rows takes its
    // place: B2 with 9.
    form.rows().setCurrent(form.rows().find({{"SCPH", "D1"}}));
    search(form, "莫西林");
    EXPECT_EQ(column(form.rows(), "KCSL"), "9 5 4");
    EXPECT_EQ(form.rows().current().text("SCPH"), "B2");
    EXPECT_EQ(sort(), "4 5 9") << "the other way round";
    search(form, "");
    EXPECT_EQ(column(form.rows(), "KCSL"), "0 2 4 5 9");
    // Only a new run brings back the report's own order.
    press(form, "tbHZ");
    EXPECT_EQ(column(form.rows(), "SCPH"), "B1 B2 C1 D1 B3");
}

TEST_P(StockReports, ValuesOfBatchesAddUpAsTheyAreShown) {
    // 1.332, 2.997 and 1.665 are rounded before they are added; 18 x 0.333 rounded once would be
    // 5.99.
    run->execute("update BM_YP set LSJ = 0.333 where BM = 'A1'");
    ReportForm form(stockDetail());
    form.ask("Kind", "0");
    press(form, "tbHZ");
    search(form, "莫西林");
    EXPECT_EQ(form.grid()->footerText("LSJE"), "6.00") << "1.33 + 3.00 + 1.67";
    Report first = form.report();
    first.lines = shownTable(*form.grid());
    EXPECT_TRUE(reportTemplate(first).contains("SUM.LSJE")) << "a new format adds them up, too";
}

TEST_P(StockReports, AnotherCategoryIsListedAtOnce) {
    run->execute("insert into BM_YPLB (BM, MC, FL, CC, QY_FLAG) values ('0101', '抗菌药', '01', 1, 'T')");
    ReportForm form(stockDetail());
    auto* tree = form.findChild<QTreeWidget*>("tv_lb");
    QTreeWidgetItem* western = tree->topLevelItem(0)->child(0);
    // Choosing a category runs the report without tbHZ. A2 belongs here, too, but has nothing
    // available.
    tree->setCurrentItem(western);
    EXPECT_EQ(column(form.rows(), "SCPH"), "B1 B3") << "with all categories below it";
    western->setExpanded(true);
    ASSERT_EQ(western->childCount(), 1);
    tree->setCurrentItem(western->child(0));
    EXPECT_EQ(form.request().value("LB"), "0101");
}

TEST_P(StockReports, NobodySeesMoreThanHisRights) {
    run->becomeEmployee("0007", {}, {}, "'02'", "");
    ReportForm form(stockDetail());
    form.ask("Kind", "0");
    press(form, "tbHZ");
    EXPECT_EQ(column(form.rows(), "SCPH"), "B3");
    // Cost and supplier need rights that he lacks; the retail value, 5 x 12 = 60, does not.
    for (const char* field : {"CBJJ", "KCJE", "DWMC"})
        EXPECT_FALSE(form.grid()->isShown(field)) << field;
    EXPECT_TRUE(form.grid()->isShown("LSJE"));
    // A format may name a hidden field, so the page itself has to answer with an empty text.
    const Report report = form.report();
    const PageValues page(report, 0);
    EXPECT_EQ(page.text("库存合计"), "");
    EXPECT_EQ(page.text("KCJE", report.lines.at(0)), "");
    EXPECT_EQ(page.text("DWMC", report.lines.at(0)), "");
    EXPECT_EQ(page.text("零售合计"), "60.00");
    EXPECT_TRUE(page.text("查询条件").value_or("").contains("部门：分店")) << "and paper says so";
    press(form, "tbDelete");
    EXPECT_TRUE(said.value(0).startsWith("对不起，您没有"));

    // The form stays open, and the new employee counts at its next run. An empty list of
    // departments must not be taken for no restriction.
    run->becomeEmployee("0008", {}, {}, "", "'SEE_CB''SEE_GHS'");
    press(form, "tbHZ");
    EXPECT_TRUE(form.rows().isEmpty()) << "he has no department";
}

TEST_P(StockReports, ASectionHasItsDepartmentsStock) {
    // 0102 is a branch with a copy of 01's stock in its own name, while 0101 is a section without
    // stock rows.
    run->execute("insert into BM_BM (BM, MC, FL) values ('0102', '分店', '01')");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, KCSL, KYSL, DWBM) "
        "select '0102', '010201', YPBM, SCPH, YXQZ, KCSL, KYSL, DWBM from KC_KCDTB where BMBM = '01'");
    run->becomeEmployee("0007", {}, {}, "", "");
    const std::pair<ReportDefinition (*)(), const char*> reports[] = {{stockDetail, "KCSL"},
                                                                      {stockSummary, "KCSL"},
                                                                      {expiryAlarm, "KCSL"},
                                                                      {slowMovers, "KC_SL"},
                                                                      {supplierSales, "KCSL"}};
    for (const auto& [make, field] : reports) {
        const auto stockOf = [&, make = make](const QString& right, const QString& department) {
            FormDM->DeptRights = right;
            return make()
                .rows({.values = {{"BMBM", department}, {"Kind", "0"}, {"GHSBM", "10002"}}})
                .sum(field);
        };
        // Zero would make the comparisons below meaningless. A call that also counted the branch
        // would give twice the figure of one that did not.
        const double stock = stockOf("'01'", "%");
        EXPECT_GT(stock, 0);
        EXPECT_EQ(stockOf("'0101'", "%"), stock);
        EXPECT_EQ(stockOf("'01'", "0101"), stock);
        EXPECT_EQ(stockOf("'01'", "01"), stock) << "without the branch below it";
    }
}

TEST_P(StockReports, TheSummaryTestsTheSumsOfEachDrug) {
    // B2 is stopped and loses its supplier, and C1 keeps a value without stock: each of them meets
    // one Kind below.
    run->execute("update KC_KCDTB set ZT = 1, DWBM = '' where SCPH = 'B2'");
    run->execute("update KC_KCDTB set KCJE = 0.02 where SCPH = 'C1'");
    ReportForm form(stockSummary());
    const auto drugs = [&](const QString& field, const QString& value) {
        form.ask(field, value);
        press(form, "tbHZ");
        return column(form.rows(), "BM") + " " + column(form.rows(), "KCSL");
    };
    // The condition is put to the drug's sum: 4 + 0 + 5 are available, so A1 is in, and its stock
    // then counts all 18.
    EXPECT_EQ(drugs("Kind", "1"), "A1 A3 18 2") << "with the batch that has nothing available";
    const RowView first = form.rows().at(0);
    // 37.3 / 18 gives 2.07 a piece, and the margin is (216 - 37.3) / 216 = 82.73 percent.
    EXPECT_EQ(form.grid()->cellText(0, "CBJJ"), "2.07");
    EXPECT_EQ(form.grid()->caption("CBJJ"), "成本均价");
    EXPECT_EQ(first.number("LSJE"), 216);
    EXPECT_EQ(first.number("MLL"), 82.73);
    EXPECT_EQ(form.grid()->footerText("MC"), "共[2]个品种");
    search(form, "DCXC");
    EXPECT_EQ(form.grid()->footerText("KCJE"), "900.00");
    search(form, "");
    // C1 has a value but no stock. There is nothing to divide by, so price and margin stay empty.
    EXPECT_EQ(drugs("Kind", "5"), "A2 0");
    EXPECT_TRUE(form.rows().at(0).isEmpty("CBJJ") && form.rows().at(0).isEmpty("MLL"));
    EXPECT_EQ(drugs("Kind", "7"), "A1 9") << "only the stopped batches count";
    form.ask("Kind", "0");
    // A3's batch also has 10002 in DWBM, so going by batches would list it; in BM_YP the supplier
    // stands at A1 alone.
    EXPECT_EQ(drugs("GHSBM", "10002"), "A1 18") << "the drug's supplier, not that of the batch";
    run->execute("update BM_YP set HWBH = 'A01'");
    run->execute("update KC_KCDTB set HWBH = 'E07' where SCPH = 'B3'");
    // B0 comes before B3 by name but is empty, so its shelf must not win.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, HWBH) "
                 "values ('02', '0201', 'A1', 'B0', 0, 'D03')");
    EXPECT_EQ(drugs("BMBM", "02"), "A1 5");
    EXPECT_EQ(column(form.rows(), "HWBH"), "E07") << "its own shelf, not that of a batch that is sold out";

    // A1 has 4 + 9 in 01. A3 has stock there, too, but it is marked and stays away from him.
    run->becomeEmployee("0007", {}, {}, "'01'", "");
    ReportForm limited(stockSummary());
    limited.run();
    EXPECT_EQ(column(limited.rows(), "KCSL"), "13");
    const Report report = limited.report();
    for (const char* field : {"CBJJ", "KCJE", "MLL", "库存合计"}) {
        EXPECT_FALSE(limited.grid()->isShown(field)) << field;
        EXPECT_EQ(PageValues(report, 0).text(field, report.lines.at(0)), "") << field;
    }
}

TEST_P(StockReports, LongSumsWidenTheirColumns) {
    run->execute("update KC_KCDTB set KCJE = 98765432109.87");
    ReportForm form(stockDetail());
    form.run();
    // Measured in the grid's own font, so that the check holds for whatever font is set.
    const int needed = form.grid()->fontMetrics().horizontalAdvance(form.grid()->footerText("KCJE"));
    EXPECT_GT(form.grid()->titleRect("KCJE").width(), needed);
}

TEST_P(StockReports, AltBGoesToTheReplenishment) {
    int opened = 0;
    // openReplenishment is shared by the whole program, so the usual one goes back before the next
    // test can need it.
    const auto usual = std::exchange(openReplenishment, [&](QWidget*) { ++opened; });
    ReportForm form(stockSummary());
    form.show();
    QTest::keyClick(form.grid(), Qt::Key_B, Qt::AltModifier);
    openReplenishment = usual;
    EXPECT_EQ(opened, 1);
}

TEST_P(StockReports, ABatchIsCorrectedByHand) {
    // The first row has an empty batch name and 1 of its 3 pieces in JCSL, so 2 are available. The
    // second lies in section 0101 and must not appear among the batches of 01.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, JCSL, KCJE, CBJJ) values "
                 "('01', '0101', 'A1', '', 3, 2, 1, 6, 2), ('0101', '0101', 'A1', 'below', 1, 1, 0, 1, 1)");
    ReportForm summary(stockSummary());
    summary.ask("BMBM", "01");
    summary.run();
    summary.ask("BMBM", "02"); // the last run counts
    press(summary, "PHMX");
    auto* batches = summary.findChild<ReportForm*>("TFormKc004");
    ASSERT_EQ(column(batches->rows(), "SCPH"), " B1 B2");

    const auto stored = [&] {
        const Dataset row = FormDM->MainConnection->select("select * from KC_KCDTB where SCPH = ''");
        return column(row, "KCSL") + " " + column(row, "KYSL") + " " + column(row, "CBJJ") + " " +
               column(row, "KCJE");
    };
    int dialogs = 0;
    // The checks run inside the open dialog. Each save goes through the box, Return and BitBtn1 as
    // a user would, and then reads the stored row back.
    dialogHook = [&](QDialog& dialog) {
        ++dialogs;
        const auto save = [&](const char* field, const char* text) {
            auto* box = dialog.findChild<QLineEdit*>(field);
            box->setText(text);
            QTest::keyClick(box, Qt::Key_Return);
            dialog.findChild<QPushButton*>("BitBtn1")->click();
            return stored();
        };
        EXPECT_FALSE(dialog.findChild<QWidget*>("YXQZ")) << "it has no shelf life";
        // 7 less the 1 in JCSL leaves 6 available, and 7 x 2 gives the value 14.
        EXPECT_EQ(save("KCSL", "7"), "7 6 2 14");
        // A new price gives the value anew, 7 x 1.25 = 8.75; a new value leaves the price alone.
        EXPECT_EQ(save("CBJJ", "1.25"), "7 6 1.25 8.75");
        EXPECT_EQ(save("KCJE", "9"), "7 6 1.25 9");
        // What is in JRSL adds to what is available: 6 + 4 = 10.
        EXPECT_EQ(save("JRSL", "4"), "7 10 1.25 9");
        EXPECT_EQ(said, QStringList(4, "保存成功！"));
        // A refused number leaves the row as it was. The box still holds it, so a good one is
        // saved again before the next check.
        EXPECT_EQ(save("JRSL", "-4"), "7 10 1.25 9");
        EXPECT_TRUE(said.last().contains("[借入数量]不能为负数！"));
        save("JRSL", "4");
        EXPECT_EQ(save("KCSL", "-7"), "7 10 1.25 9");
        EXPECT_TRUE(said.last().contains("[库存数量]不能为负数！"));
        save("KCSL", "7");
        save("KCJE", "9");
        EXPECT_EQ(save("CBJJ", "-1"), "7 10 1.25 9");
        // The row changes behind the dialog's back. Saving now would overwrite that, so it is
        // refused and the new 6 and 9 stay.
        run->execute("update KC_KCDTB set KCSL = 6, KYSL = 9 where SCPH = ''"); // a gift without cost left
        EXPECT_EQ(save("CBJJ", "3"), "6 9 1.25 9");
        EXPECT_TRUE(said.last().startsWith("保存失败！") && said.last().contains("已被其他用户修改"));
    };
    const auto correct = [&] { batches->grid()->activated(batches->rows().at(0), "SCPH"); };
    correct();
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YDSL, KYSL) values ('01', '', 'A1', 'S1', 5, -5)");
    EXPECT_THROW(StockCorrection({"01", "", "A1", "S1"}), Failure) << "what is reserved lies nowhere";
    said.clear();
    // KCTZ without SEE_CB opens nothing and says nothing; SEE_CB without KCTZ is refused with a
    // message. So the count of dialogs stays at the one opened before.
    run->becomeEmployee("0007", {}, {}, "'01'", "'KCTZ'");
    correct();
    EXPECT_TRUE(said.isEmpty());
    run->becomeEmployee("0008", {}, {}, "'01'", "'SEE_CB'");
    correct();
    EXPECT_TRUE(said.value(0).startsWith("对不起，您没有"));
    EXPECT_EQ(dialogs, 1);
    dialogHook = nullptr;
}

TEST_P(StockReports, ACorrectedExpiryDateOutlivesTheReceiptsThatSaidSo) {
    const QDate read = FormDM->BusinessDate.addMonths(3), typed = read.addYears(1);
    const auto receive = [&](const QDate& expiry) {
        auto receipt = std::make_unique<GoodsReceipt>();
        NobodyAsked nobody;
        receipt->startNew();
        receipt->enterPartner("10002", false, nobody);
        receipt->enter("JBRBM", FormDM->UserCode, nobody);
        receipt->enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 0").toString(), nobody);
        receipt->enterDrug("A1", DrugEntry::Picked, nobody);
        const Row line = receipt->lines.current();
        for (const auto& [field, text] :
             {std::pair("CKBM", QString("0101")), {"SCPH", "READ"}, {"YXQZ", expiry.toString(Qt::ISODate)}})
            receipt->enterRead(line, field, text, nobody);
        receipt->post(Posting::Audit, nobody);
        return receipt;
    };
    // The first receipt brings the wrong date into stock, a year too late, and the correction puts
    // it right. Auditing and unauditing a second receipt must not bring the wrong date back from
    // the first.
    const auto first = receive(typed);
    StockCorrection correction({"01", "0101", "A1", "READ"});
    correction.stock.current().set("YXQZ", read);
    correction.save();
    NobodyAsked nobody;
    receive(read)->post(Posting::Unaudit, nobody);
    EXPECT_EQ(run->value("select YXQZ from KC_KCDTB where SCPH = 'READ'").toDate(), read);
}

TEST_P(StockReports, AFailedRunLeavesTheReportAsItWas) {
    ReportForm form(stockDetail());
    press(form, "tbHZ");
    // The second run does not find its table: it says so once, takes back the wait cursor and
    // keeps the three rows of the first.
    run->execute("alter table KC_KCDTB rename to Gone");
    press(form, "tbHZ");
    EXPECT_EQ(said.size(), 1);
    EXPECT_FALSE(QApplication::overrideCursor());
    EXPECT_EQ(form.rows().count(), 3);
}

TEST_P(StockReports, OnlyRowsWithoutAnythingAreDeleted) {
    // Of six rows three go: B3, C1 and D1, whose null counts as 0. B1 and B2 still have something
    // in YDSL or JCSL, and the stopped one is kept for its ZT.
    run->execute("update KC_KCDTB set KCSL = 0, KYSL = 0, KCJE = 0");
    run->execute("update KC_KCDTB set YDSL = 1 where SCPH = 'B1'");
    run->execute("update KC_KCDTB set JCSL = 1 where SCPH = 'B2'");
    run->execute("update KC_KCDTB set JRSL = null where SCPH = 'D1'");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, ZT) values ('01', '0101', 'A1', 'stopped', 1)");
    ReportForm form(stockDetail());
    press(form, "tbDelete");
    EXPECT_EQ(said, QStringList({"您确信要删除库存数量为零的药品吗?", "删除成功！"}));
    EXPECT_EQ(run->value("select count(*) from KC_KCDTB").toInt(), 3);
}

TEST_P(StockReports, ColoursWarnOfExpiry) {
    Dataset rows({{"YXQX", FieldType::Int}, {"YXQZ", FieldType::Date}});
    const Row row = rows.append();
    const auto colour = [&](int days, int shelfLife = 730) {
        row.set("YXQX", shelfLife);
        row.set("YXQZ", FormDM->BusinessDate.addDays(days));
        return expiryColour(row);
    };
    // The edges count: on its last day a batch has not expired, 59 days still look like that day,
    // and 60 have another colour.
    EXPECT_EQ(colour(-1), QColor(Qt::red));
    EXPECT_EQ(colour(0), QColor(112, 176, 0));
    EXPECT_EQ(colour(59), QColor(112, 176, 0));
    EXPECT_EQ(colour(60), QColor(0, 128, 0));
    EXPECT_EQ(colour(90), QColor(0, 0, 255));
    EXPECT_FALSE(colour(180).isValid());
    EXPECT_FALSE(colour(-1, 0).isValid()) << "it has no shelf life";
}

TEST_P(StockReports, RecordsAreFoundByWhatIsTyped) {
    ReportForm form({.name = "F", .filters = {{supplierFilter(), drugFilter()}}});
    const auto enter = [&](const QString& name, const QString& field, const QString& text) {
        auto* box = form.findChild<QLineEdit*>(name);
        box->setText(text);
        QTest::keyClick(box, Qt::Key_Return);
        // Code and name are joined, so an empty text means that neither was kept.
        return form.request().value(field) + form.request().names.value(field);
    };
    // Short names match in either case. A text that matches nothing clears the earlier choice
    // instead of keeping it.
    EXPECT_EQ(enter("Edit_GHSBM", "GHSBM", "hkyy"), "10002华康医药");
    EXPECT_EQ(enter("Edit_GHSBM", "GHSBM", "nobody"), "");
    run->execute("update BM_YP set QY_FLAG = 'F'");
    EXPECT_EQ(enter("Edit_YPBM", "YPBM", "blfp"), "A2布洛芬片") << "reports also ask for what was sold once";
    EXPECT_EQ(enter("Edit_YPBM", "YPBM", "nothing"), "");
    EXPECT_EQ(said, QStringList({"无符合条件的供货商！", "无符合条件的药品！"}));
    // The hook answers the picker that the button opens; without it the dialog would wait for a
    // user.
    dialogHook = [](QDialog& picker) { answerPicker(picker, {"10002"}); };
    form.findChild<FieldForm*>()->pressButton("GHSBM");
    dialogHook = nullptr;
    EXPECT_EQ(form.request().value("GHSBM"), "10002");

    run->becomeEmployee("0007", {}, {}, "'01'", "");
    EXPECT_EQ(enter("Edit_GHSBM", "GHSBM", "hkyy"), "") << "he may not see suppliers";
    EXPECT_EQ(said.last(), "无符合条件的供货商！");
}

TEST_P(StockReports, NearExpiryGoesByTheDrugUnlessDaysAreGiven) {
    // A3 also needs a shelf life to be listed, as its 0 stands for none.
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'D1'", {FormDM->BusinessDate});
    run->execute("update BM_YP set YXQX = 100 where BM = 'A3'");
    ReportForm form(expiryAlarm());
    const auto batches = [&](const QString& kind, const QString& days) {
        form.ask("Kind", kind);
        form.ask("Days", days);
        press(form, "tbHZ");
        return column(form.rows(), "SCPH");
    };
    // No days are given, so A1's own 90 take in B2 at 45 and B3 at 75. B2 is listed although
    // nothing of it is available.
    EXPECT_EQ(batches("近效期药品", ""), "D1 B2 B3") << "within 90 days, and today is the last day of one";
    EXPECT_EQ(batches("近效期药品", "50"), "D1 B2");
    // So many days lead past the year 9999, and must still work like any long period.
    EXPECT_EQ(batches("近效期药品", "99999999"), "D1 B2 B3");
    EXPECT_EQ(batches("近效期药品", "0"), "D1");
    EXPECT_TRUE(form.grid()->textColour(form.rows().at(0), "BM").isValid());
    EXPECT_EQ(batches("已过期药品", ""), "B1");
    EXPECT_FALSE(form.grid()->textColour(form.rows().at(0), "BM").isValid());
    run->execute("update BM_YP set HWBH = 'A01'");
    run->execute("update KC_KCDTB set HWBH = 'E07' where SCPH = 'B3'");
    EXPECT_EQ(batches("近效期药品", "90") + ' ' + column(form.rows(), "HWBH"), "D1 B2 B3 A01 A01 E07")
        << "where each batch lies";
    form.ask("BMBM", "02");
    EXPECT_EQ(batches("近效期药品", ""), "B3");
    EXPECT_EQ(form.report().title, "【分店】药品近效期报警表－近效期药品");
}

TEST_P(StockReports, DaysThatAreNoNumberAreRefused) {
    ReportForm form(expiryAlarm());
    auto* days = form.findChild<QLineEdit*>("Edit_Day");
    // 3o ends in a letter. What is refused leaves the earlier 50, while an empty text is accepted
    // and clears it.
    for (const auto& [typed, kept] : {std::pair("50", "50"), {"3o", "50"}, {"-1", "50"}, {"", ""}}) {
        days->setText(typed);
        QTest::keyClick(days, Qt::Key_Return);
        EXPECT_EQ(form.request().value("Days"), kept) << typed;
    }
    EXPECT_EQ(said.size(), 2);
}

TEST_P(StockReports, StockIsComparedWithTheLimitsThatHold) {
    ReportForm form(stockAlarm());
    const auto levels = [&](const QString& department, const QString& kind) {
        form.ask("BMBM", department);
        form.ask("Kind", kind);
        press(form, "tbHZ");
        // Two columns are joined by a space, so a space alone means that no drug is listed.
        return column(form.rows(), "YPBM") + " " + column(form.rows(), "CYSL");
    };
    EXPECT_EQ(levels("%", "下限报警"), " ") << "18 are enough";
    // 5 in 02 against a minimum of 10 is short by 5. The second grid shows the batches behind that
    // figure.
    EXPECT_EQ(levels("02", "下限报警"), "A1 5");
    EXPECT_EQ(column(*form.findChild<DataGrid*>("DBGridEh2")->dataset(), "SCPH"), "B3");
    EXPECT_EQ(levels("%", "上限报警"), " ");
    // 02 now has limits of its own: A1 may have 3, so 5 - 3 = 2 are too many. A2's new minimum of
    // 5 does not count, as its limits in BM_YP are 0.
    run->execute(
        "insert into YP_KCYJ (BMBM, YPBM, MIN_KC, MAX_KC) values ('02', 'A1', 0, 3), ('02', 'A2', 5, 9)");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YDSL, KYSL) values ('02', '', 'A1', 'O1', 1, -1)");
    EXPECT_EQ(levels("02", "上限报警"), "A1 2");
    EXPECT_EQ(column(*form.findChild<DataGrid*>("DBGridEh2")->dataset(), "SCPH"), "B3")
        << "an order that reserved some is no batch";
    EXPECT_EQ(levels("02", "下限报警"), " ") << "a drug without limits of its own has none anywhere";
    FormDM->UserLoginName = "clerk";
    FormDM->DeptRights = "'02'";
    EXPECT_EQ(levels("%", "上限报警"), "A1 2") << "all that he has is this shop";
    // DeptRights still says 02, yet admin may ask for 01. With no stock rows left, A1 lacks its
    // whole minimum of 10.
    FormDM->UserLoginName = "admin";
    run->execute("delete from KC_KCDTB");
    EXPECT_EQ(levels("01", "下限报警"), "A1 10") << "also when there was never any";
}

} // namespace
