/*
 * Checks the sales reports against documents that post writes directly, with stock from shelve and
 * employees from handledBy. A typical test posts sales (XSD) and returns (XTD), adjusts single
 * columns by SQL, runs a report by its form or its definition and compares whole columns as text.
 * Such a text keeps the order of the rows and includes the total where the report has one, so it
 * covers sorting and summing together.
 */
#include "core/ui/choicebox.h"
#include "core/ui/gridprint.h"
#include "documents/received.h"
#include "reports/documentreports.h"
#include "reports/sales/salesreports.h"
#include "tests/reports/posted.h"

#include <QAbstractButton>
#include <QLineEdit>
#include <QTest>

namespace {

struct SalesReports : PostedTest {
    // The quantity is also the batch name, so two calls for one drug need different quantities to
    // make two batches. A piece is worth 5, and the whole stock is available.
    void shelve(const QString& drug, double quantity, const QString& department = "01") {
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE) values (?, '0102', ?, ?, ?, "
            "?, ?)",
            {department, drug, QString::number(quantity), quantity, quantity, 5 * quantity});
    }
    // A number exists in one of the two tables, so the other update changes no row.
    void handledBy(const QString& number, const QString& code, const QString& name) {
        for (const QString kind : {"XSD", "XTD"})
            run->execute("update " + kind + "_ZB set JBRBM = ?, JBRMC = ? where ID = ?",
                         {code, name, number});
    }
    static void click(ReportForm& form, const QString& text) {
        for (QAbstractButton* button : form.findChildren<QAbstractButton*>())
            if (button->text() == text)
                return button->click();
        FAIL() << text.toStdString();
    }
    // Numbers as they are, and "-" for an empty cell.
    static QString numbers(const Dataset& rows, const QString& field) {
        QStringList values;
        for (int i = 0; i < rows.count(); ++i)
            values << (rows.at(i).isEmpty(field) ? "-" : QString::number(rows.at(i).number(field)));
        return values.join(' ');
    }
};
INSTANTIATE_ON_BOTH(SalesReports);

// A half goes up, not away from zero, so -12.345 gives -12.34. 1.005 is stored a little below
// itself and must still give 1.01.
TEST(Rates, RoundHalvesUpwards) {
    EXPECT_EQ(percentage(-4, 20), -20);
    EXPECT_EQ(roundedRate(-12.345), -12.34);
    EXPECT_EQ(roundedRate(1.005), 1.01);
}

TEST_P(SalesReports, HoursAndCustomersCountNetOfReturns) {
    const QDate yesterday = today.addDays(-1);
    post("XSD", "S1", today, {{"A1", 2, 24, 0, 28}});
    post("XSD", "S2", today, {{"A1", 1, 8, 0, 8}});
    post("XSD", "S3", today, {{"A1", 1, 99, 0, 8}}, "01", "", "F");
    post("XTD", "R1", today, {{"A1", 1, 12, 0, 12}});
    post("XTD", "R2", yesterday, {{"A1", 1, 5, 0, 4}});
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30001', '会员', 3)");
    // S2 alone moves to 9:05 and to a partner with DWLX 3, whose share HYXFZB is.
    run->execute("update XSD_ZB set RQ = ?, DWBM = '30001' where ID = 'S2'", {QDateTime(today, QTime(9, 5))});
    // post leaves ZJE unset, so the headers get the sum of their lines.
    for (const QString kind : {"XSD", "XTD"})
        run->execute(
            QString("update %1_ZB set ZJE = (select sum(JE) from %1_MX M where M.ID = %1_ZB.ID)").arg(kind));

    const Dataset hours = rowsOf(salesByHour());
    ASSERT_EQ(column(hours, "YYSD"), "合计 9 点 23点");
    // Hour 23 nets 24 - 12 = 12 with a margin of -4, hence -33.33; the total nets 20 with the same
    // -4, hence -20.
    EXPECT_EQ(numbers(hours, "SXJE"), "20 8 12");
    EXPECT_EQ(numbers(hours, "XSMLL"), "-20 0 -33.33");
    const Dataset days = customerFlow().rows({.period = {yesterday, today}});
    EXPECT_EQ(days.at(2).text("XSRQ"), "合计");
    // The rows are yesterday, today and the total. Today has two counted sales less one return,
    // yesterday only a return, so the total count is 0 and stays empty. Without a positive count
    // there is no average, but the member's 8 of 20 - 5 = 15 still make 53.33 percent.
    EXPECT_EQ(numbers(days, "KL"), "-1 1 -");
    EXPECT_EQ(numbers(days, "KDJ"), "- 20 -");
    EXPECT_EQ(numbers(days, "HYXFZB"), "- 40 53.33");
}

TEST_P(SalesReports, PurchasePricesAreThoseOfTheListsDrug) {
    post("RKD", "P1", today, {{"A1", 1, 9, 0, 0}, {"A1", 1, 7, 0, 0}, {"A2", 1, 8, 0, 0}});
    // The 9 gets a name unlike A1's, and the 8 of A2 gets one that contains it. An analysis by
    // name therefore finds A2's price as well.
    run->execute(
        "update RKD_MX set DJ = JE, YPMC = case JE when 9 then '阿莫仙' else '阿莫西林胶囊(新)' end");
    shelve("A1", 3);
    shelve("A1", 4, "02");
    run->becomeEmployee("0007", {}, {}, "'01'", "");
    FormDM->ForcePage = true;
    ReportForm form(purchasePrices());
    press(form, "tbHZ");
    EXPECT_EQ(numbers(form.rows(), "DJ"), "7 9");
    EXPECT_EQ(form.grid()->footerText("SL"), "7.00") << "of all departments";
    click(form, "按[药品名称]分析");
    press(form, "tbHZ");
    EXPECT_EQ(numbers(form.rows(), "DJ"), "7 8 9");
    run->execute("update BM_YP set BJ = '*' where BM = 'A2'");
    press(form, "tbHZ");
    EXPECT_EQ(numbers(form.rows(), "DJ"), "7 9") << "nor those of a drug that he may not see";

    // Typing alone changes nothing; Return looks the drug up. DCXC is A3, which is marked, so the
    // choice becomes empty and the next press runs nothing. request() tells what the filters say
    // now, asked() what the last run was given.
    auto* search = form.findChild<QLineEdit*>("Edit_FilterContent");
    search->setText("DCXC");
    EXPECT_EQ(form.request().value("YPBM"), "A1");
    QTest::keyClick(search, Qt::Key_Return);
    EXPECT_EQ(form.request().value("YPBM"), "") << "a marked drug";
    press(form, "tbHZ");
    EXPECT_EQ(form.asked().value("YPBM"), "A1") << "nothing ran";
    EXPECT_THROW(form.ask("YPBM", "A3"), Failure);
}

TEST_P(SalesReports, ASuppliersDrugsAreRankedWithOrWithoutTheHiddenOnes) {
    run->execute("update BM_YP set GHSBM = '10002'");
    post("RKD", "P1", today, {{"A2", 9, 27, 0, 0}});
    post("THD", "T1", today, {{"A2", 2, 6, 0, 0}});
    post("XSD", "S1", today, {{"A1", 3, 36, 0, 15}, {"A3", 1, 900, 0, 700}});
    post("XTD", "R1", today, {{"A1", 1, 12, 0, 5}});
    shelve("A1", 2);
    shelve("A2", 7);
    shelve("A3", 4);
    ReportForm form(supplierSales());
    form.ask("GHSBM", "10002");
    click(form, "库存数量排行榜");
    click(form, "不显示销售数量零的药品");
    form.run();
    // By stock A2 leads with 7, before A3 with 4 and A1 with 2. A2 was not sold and is left out,
    // but its rank stays taken, so the others show 2 and 3.
    EXPECT_EQ(column(form.rows(), "YPBM"), " A3 A1");
    EXPECT_EQ(numbers(form.rows(), "IsMC"), "- 2 3");
    click(form, "库存金额排行榜");
    // The ranking by value counts only the rows that are shown: A3's 20 comes first, though A2
    // holds 35.
    EXPECT_EQ(numbers(form.rows(), "IsMC"), "- 1 2");
    click(form, "不使用排行榜功能");
    click(form, "不显示销售数量零的药品");
    EXPECT_EQ(numbers(form.rows(), "XSSL"), "3 2 - 1");

    // post writes no JSFSBM, so no sale matches 02. Purchases are not narrowed by it: 9 - 2 = 7
    // stays.
    form.ask("JSFSBM", "02");
    form.run();
    EXPECT_EQ(numbers(form.rows(), "XSSL"), "- - - -");
    EXPECT_EQ(numbers(form.rows(), "RKSL"), "7 - 7 -");
}

TEST_P(SalesReports, ReturnsCountNeitherForSlowMoversNorForPrescriptions) {
    post("XSD", "S1", today, {{"A1", 3, 36, 0, 15}});
    post("XTD", "R1", today, {{"A1", 3, 36, 0, 15}});
    shelve("A1", 8);
    shelve("A2", 3);
    shelve("A2", -5);
    // A1 counts as 3 sold, though all came back. A2 was not sold and is listed even with a stock
    // of 3 - 5 = -2. The last limit is no number; put into the SQL as it stands, it would let A1
    // through as well.
    for (const auto& [relation, limit, drugs] : {std::tuple("<=", "0", "A2"),
                                                 {"=", "0", "A2"},
                                                 {"=", "3", "A1"},
                                                 {"<", "3", "A2"},
                                                 {"<=", "3", "A1 A2"},
                                                 {"<", "0 or 1=1", "A2"}})
        EXPECT_EQ(column(rowsOf(slowMovers(), {{"Relation", relation}, {"XL", limit}}), "YPBM"), drugs)
            << relation << limit;

    EXPECT_EQ(column(rowsOf(prescriptionSales()), "YPBM"), "");
    run->execute("insert into CFD_ZB (ID, CFYS) values ('C1', '王医生')");
    run->execute("update XSD_ZB set ID_CFD = 'C1'");
    // The total and the drug show 36 each. The doctor's name must match as a whole, so 王 leaves
    // just an empty total.
    EXPECT_EQ(numbers(rowsOf(prescriptionSales(), {{"CFYS", "王医生"}}), "XSJE"), "36 36");
    EXPECT_EQ(numbers(rowsOf(prescriptionSales(), {{"CFYS", "王"}}), "XSJE"), "-");
    run->execute("insert into BM_YG (BM, MC, QY_FLAG) values ('E9', '王晓医生', 'T')");
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YG.E9', '王医生')");
    EXPECT_EQ(numbers(rowsOf(prescriptionSales(), {{"CFYS", "王晓医生"}}), "XSJE"), "36 36")
        << "whatever he was called when he signed";
}

TEST_P(SalesReports, ABatchIsFollowedToItsBuyers) {
    post("XSD", "S1", today.addDays(-400), {{"A1", 1, 12, 0, 5}});
    post("XSD", "S2", today, {{"A1", 1, 12, 0, 5}});
    post("XSD", "S3", today, {{"A1", 1, 12, 0, 5}, {"A2", 1, 9, 0, 5}});
    run->execute("update XSD_MX set SCPH = ID");
    run->execute("update XSD_ZB set LXDH = '139' where ID = 'S2'");
    ReportForm form(salesFlow());
    // The box offers the batches of A1 whatever their age: S1 is among them, though it was sold
    // 400 days ago and is absent from the rows below.
    EXPECT_EQ(form.findChild<ChoiceBox*>("ComboBox2")->count(), 3);
    form.run();
    EXPECT_EQ(column(form.rows(), "ID"), "S3 S2");
    EXPECT_EQ(form.rows().at(1).text("DH"), "139") << "left for this sale";
    EXPECT_EQ(form.grid()->cellText(0, "RQ"), today.toString(Qt::ISODate));
    EXPECT_EQ(column(rowsOf(salesFlow(), {{"SCPH", "S2"}}), "ID"), "S2");

    // Batch whole of A1 went into batch S3 of A2. Asking for it finds the A2 line of sale S3, not
    // its A1 line.
    run->execute("insert into CLD_ZB (ID, YPBM, SCPH, SH) values ('C1', 'A1', 'whole', 'T')");
    run->execute("insert into CLD_MX (ID, XH, YPBM, SCPH) values ('C1', 1, 'A2', 'S3')");
    const Dataset pieces = rowsOf(salesFlow(), {{"SCPH", "whole"}});
    EXPECT_EQ(column(pieces, "ID"), "S3") << "whoever bought loose pieces has the batch, too";
    // Two texts are joined here, so this is no negative number: SL is empty and ZCSL is 1.
    EXPECT_EQ(numbers(pieces, "SL") + numbers(pieces, "ZCSL"), "-1");
    QTest::keyClick(form.findChild<DataGrid*>("DBGridEh_YP"), Qt::Key_Down);
    EXPECT_EQ(form.findChild<ChoiceBox*>("ComboBox2")->count(), 1);
}

TEST_P(SalesReports, CommissionGoesByTheEmployeesRatesOrTheDrugs) {
    post("XSD", "S1", today, {{"A1", 3, 30, 0, 15}, {"A2", 1, 9, 0, 5}, {"A3", 1, 100, 0, 50}});
    post("XTD", "R1", today, {{"A1", 1, 10, 0, 5}});
    post("XTD", "R2", today, {{"A1", 1, 10, 0, 5}});
    run->execute(
        "insert into BM_YG (BM, MC, TCL_SL, TCL_JE) values ('E8', '小王', 1, null), ('E9', '小李', 1, 5)");
    run->execute("update XSD_MX set ZP = 'T' where YPBM = 'A2'");
    run->execute("update BM_YP set TCL_LR = 10 where BM <> 'A3'");
    handledBy("S1", "E9", "小李");
    handledBy("R1", "E9", "小李");
    handledBy("R2", "E8", "小王");
    ReportForm form(staffCommissions());
    form.run();
    ASSERT_EQ(column(form.rows(), "MC"), "合  计 小李 小王");
    // 小李 gets 1 per piece and 5 percent of the amount: 3 pieces and 120 net give 3 + 6 = 9. A2's
    // line with ZP 'T' counts for nothing, and the drugs' rates are not used yet. 小王 has only the
    // rate per piece, so his return gives -1.
    EXPECT_EQ(numbers(form.rows(), "TC_HJ"), "8 9 -1");
    EXPECT_EQ(numbers(form.rows(), "JE"), "- 120 -10");
    form.rows().setCurrent(form.rows().at(1));
    press(form, "BitBtn_FX");
    // The total, then A1's sale with 3 + 1.5, A3's with 1 + 5 and A1's return with -1 - 0.5.
    EXPECT_EQ(numbers(form.findChild<ReportForm*>()->rows(), "TCE_HJ"), "9 4.5 6 -1.5");

    post("XSD", "S2", today, {{"A1", 1, 10, 0, 5}});
    handledBy("S2", "E9", "小张");
    run->execute("update XSD_ZB set ID_JBD = ? where ID = 'S2'", {otherShift});
    EXPECT_EQ(column(rowsOf(staffCommissions()), "MC"), "合  计 小李 小王")
        << "a store's E9 is somebody else";
    run->execute("insert into GG_SCBM (TableName, BM) values ('BM_YG.E9', '小张')");
    EXPECT_EQ(numbers(rowsOf(staffCommissions()), "JE"), "- 130 -10") << "unless E9 was called so";
    run->execute("delete from XSD_ZB where ID = 'S2'");

    // With TC 1 the drug's rate decides. A3 has none and drops out, which leaves 小李 with A1's 30 -
    // 10; the margin of 15 - 5 = 10 earns 10 percent, that is 1.
    run->execute("update GG_XTBL set TC = 1");
    EXPECT_EQ(numbers(rowsOf(staffCommissions()), "JE"), "- 20 -10");
    EXPECT_EQ(numbers(rowsOf(staffCommissions()), "TC_HJ"), "0.5 1 -0.5");
    // Without rights he sees his own row alone, so one return is made his.
    run->becomeEmployee("0007", {}, {}, "'01'", "");
    handledBy("R2", "0007", "我");
    EXPECT_EQ(column(rowsOf(staffCommissions()), "MC"), "合  计 我");
}

TEST_P(SalesReports, TakingsHaveAColumnForEveryMethodThatOccurs) {
    // 02 is disabled but occurs in a document, 03 is disabled and does not occur: only the first
    // may have a column.
    run->execute("update BM_JSFS set QY_FLAG = 'F' where BM in ('02', '03')");
    int number = 0;
    for (const auto& [kind, name, method, amount] : {std::tuple("XSD", "小李", "01", 39),
                                                     {"XTD", "小李", "01", 10},
                                                     {"CZD", "小李", "02", 200},
                                                     {"SKD", "小王", "77", 50},
                                                     {"XSD", "小张", "01", 7},
                                                     {"XTD", "小张", "01", 7}}) {
        const QString id = QString::number(++number);
        run->execute(
            QString("insert into %1_ZB (ID, RQ, SH, BMBM, JBRMC) values (?, ?, 'T', '01', ?)").arg(kind),
            {id, today, name});
        run->execute(
            QString("insert into %1_JS (ID, XH, BM, MC, JSJE) values (?, 1, ?, '团购', ?)").arg(kind),
            {id, method, amount});
    }
    ReportForm form(salesTakings());
    form.run();
    // Returns are subtracted: 39 - 10 + 200 = 229 for 小李, while 7 - 7 leaves 小张 a row without a
    // sum.
    EXPECT_EQ(column(form.rows(), "MC"), "小张 小王 小李 合计");
    EXPECT_EQ(numbers(form.rows(), "HJ"), "- 50 229 279");
    EXPECT_EQ(numbers(form.rows(), "J02"), "- - 200 200");
    EXPECT_EQ(form.grid()->caption("J02"), "存款");
    EXPECT_EQ(form.grid()->caption("J77"), "团购") << "a store's own method";
    EXPECT_FALSE(form.grid()->isShown("J03"));
    // Another grouping makes the old rows wrong, so they are dropped until the next run.
    click(form, "按审核人汇总");
    EXPECT_TRUE(form.rows().isEmpty());
    EXPECT_EQ(ReportForm(salesTakings()).grid()->caption("MC"), "制单人");
}

TEST_P(SalesReports, AFormatIsToldPeriodFiltersAndTheTitlesOfTheGrouping) {
    ReportForm form(salesSummary());
    form.ask("BMBM", "02");
    form.run();
    const Report byDay = form.report();
    const QString day = today.toString(Qt::ISODate);
    EXPECT_EQ(PageValues(byDay, 0).text("查询条件"),
              QString("开单日期:%1 00:00:00至%1 23:59:59　部门：分店").arg(day));
    EXPECT_TRUE(PageValues(byDay, 0).isHidden("MC"));

    // The titles belong to the grouping of the last run, so the new one is entered and run before
    // the second report is taken.
    auto* grouping = form.findChild<ChoiceBox*>("ComboBox1");
    grouping->setCurrentText("客户");
    grouping->finishEntry();
    form.run();
    const Report byCustomer = form.report();
    EXPECT_FALSE(PageValues(byCustomer, 0).isHidden("MC"));
    EXPECT_EQ(PageValues(byCustomer, 0).text("编码标题"), "客户编码");
}

TEST_P(SalesReports, CostReachesNeitherScreenNorPaperWithoutTheRight) {
    post("XSD", "S1", today, {{"A1", 3, 30, 0, 15}});
    // The sale has to be his own, or the staff report would have no row to show him.
    handledBy("S1", "0007", "我");
    run->becomeEmployee("0007", {}, {}, "'01'", "'SEE_GHS'");
    // The rows must still have the field, which proves that its name is right; the grid's table
    // and the printed report must not show it.
    const auto expectHidden = [](ReportForm& form, const QString& fields) {
        const Dataset table = shownTable(*form.grid()); // of exports and plain prints
        const Report report = form.report();
        for (const QString& field : fields.split(' ')) {
            SCOPED_TRACE((form.objectName() + ' ' + field).toStdString());
            EXPECT_TRUE(form.rows().has(field));
            EXPECT_FALSE(table.has(field));
            EXPECT_TRUE(PageValues(report, 0).isHidden(field));
        }
    };
    for (const auto& [make, fields] : {std::pair(&prescriptionSales, "XSCB XSML XSMLL"),
                                       {&supplierSales, "RKSL RKJE XSCB XSML KCJE"},
                                       {&salesFlow, "XSCB XSML"},
                                       {&salesByHour, "XSCB XSML XSMLL"},
                                       {&customerFlow, "ZCB MLL MLE"},
                                       {&slowMovers, "KC_JE"},
                                       {&staffCommissions, "LR TC_LR"}}) {
        ReportForm form(make());
        form.run();
        expectHidden(form, fields);
    }
    ReportForm commissions(staffCommissions());
    commissions.run();
    commissions.rows().setCurrent(commissions.rows().at(1));
    press(commissions, "BitBtn_FX");
    expectHidden(*commissions.findChild<ReportForm*>(), "LR TCE_LR");
}

} // namespace
