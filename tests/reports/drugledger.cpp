/*
 * Checks that the drug ledger, the stock analysis and the list of stock changes agree with the
 * stock table KC_KCDTB after goods documents are posted, recosted and undone. The fixture posts an
 * opening stock through the document classes themselves, so a test starts from 57 units worth
 * 164.4. A test then posts its own documents, may shift their dates or flags by SQL, runs a report
 * and compares the result, largely as text. Recosting and restoring stock work on what the ledger
 * last ran, so show() comes before recost() or a press of tbUpdateKC.
 */
#include "reports/stock/drugledger.h"
#include "core/rules/rounding.h"
#include "core/ui/dialogs.h"
#include "core/ui/periodbar.h"
#include "core/ui/windows.h"
#include "demonstration/acting.h"
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "reports/movements.h"
#include "reports/stock/movements.h"
#include "reports/stock/stockreports.h"
#include "reports/windows.h"
#include "sales/sale.h"
#include "sales/salesreturn.h"
#include "stock/assembly/assembly.h"
#include "stock/counting/costadjustment.h"
#include "stock/counting/stocktaking.h"
#include "stock/opening/opening.h"
#include "stock/simplestock.h"
#include "stock/transfer/arrival.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"
#include "tests/reports/reporttest.h"
#include "tests/support/refusal.h"

namespace {

const Typed mainStore = {{"BMBM", "01"}, {"CKBM", "0101"}, {"JBRBM", "0000"}};
const Typed toBranch = {
    {"DCBMBM", "01"}, {"DCCKBM", "0101"}, {"DRBMBM", "02"}, {"DRCKBM", "0201"}, {"JBRBM", "0000"}};

// A1 is kept by batch, A2 and A3 at their average cost, N1 not at all.
struct DrugLedger : ReportTest {
    void SetUp() override {
        ReportTest::SetUp();
        // A skip in the base SetUp returns from that function alone, so without this check the
        // statements below would still run for a skipped test.
        if (IsSkipped())
            return;
        // The case turns whatever is not A1 into 'M'. N1 is inserted afterwards so that it keeps
        // its 'N'.
        run->execute(
            "update BM_YP set YXQX = 0, JLDW = '盒', CB_FLAG = case BM when 'A1' then 'A' else 'M' end");
        run->execute("insert into BM_YP (BM, MC, JLDW, CB_FLAG, LSJ) values ('N1', '代煎费', '次', 'N', 3)");
        run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0201', '分店库', '02', 'T')");
        today = FormDM->BusinessDate;
        // Answers the cost prompt. It keeps the value that was offered, runs meanwhile while the
        // prompt counts as open and then returns newCost, so a test can change a document between
        // the offer and the answer.
        inputValueHook = [this](const QString&, const QString& value) {
            proposed = value;
            if (meanwhile)
                meanwhile();
            return newCost;
        };
        OpeningStock opening;
        // The same batch lies in two storehouses at different costs: 30 x 3.33 = 99.9 and 7 x 3.5
        // = 24.5. With 20 x 2 = 40 for A2, a report that mixes up storehouses gets a wrong amount
        // and not just a wrong place.
        post(opening, {{"BMBM", "01"}},
             {{"A1", {{"SCPH", "B1"}, {"CKBM", "0101"}, {"SL", 30}, {"DJ", 3.33}}},
              {"A1", {{"SCPH", "B1"}, {"CKBM", "0102"}, {"SL", 7}, {"DJ", 3.5}}},
              {"A2", {{"CKBM", "0101"}, {"SL", 20}, {"DJ", 2}}}});
    }
    void TearDown() override {
        // The hook holds the address of this fixture. Left in place, a later prompt would call
        // into a destroyed object.
        inputValueHook = nullptr;
        ReportTest::TearDown();
    }

    // The header goes in before the lines and the audit comes last, because it books the finished
    // document. Documents whose goods are named in the header, such as an unpacking, pass an empty
    // list of lines.
    static void post(GoodsDocument& document, const Typed& header,
                     const QList<std::pair<QString, Typed>>& lines) {
        document.startNew();
        enterHeader(document, header);
        for (const auto& [drug, cells] : lines)
            enterLine(document, drug, cells);
        audit(document);
    }
    static Typed trade(const char* partner, const char* department = "01") {
        return {{"BMBM", department}, {"DWBM", partner}, {"JBRBM", "0000"}, {"JSFSBM", "01"}};
    }
    void sell(Sale& sale, const QString& drug, double quantity) {
        post(sale, trade("20001"), {{drug, {{"SL", quantity}, {"DJ", 9}}}});
    }
    static void unaudit(Document& document) {
        AgreeingAsker asker;
        document.post(Posting::Unaudit, asker);
    }

    static void show(ReportForm& ledger, const QStringList& key) { // drug, department, storehouse, batch
        // The parts of the key match these fields by position. A short key leaves the trailing
        // fields unasked, and so does an empty part, such as the batch of a drug kept without one.
        // More than four parts would run past the list.
        const QStringList fields = {"YPBM", "BMBM", "CKBM", "SCPH"};
        for (int i = 0; i < key.size(); ++i)
            if (!key[i].isEmpty())
                ledger.ask(fields[i], key[i]);
        ledger.run();
    }
    static QString closing(const ReportForm& ledger) {
        // The last row is the total, and its JCSL and JCJE are the closing balance. The ledger
        // must have been run, since an empty one would give the index -1.
        const RowView total = ledger.rows().at(ledger.rows().count() - 1);
        return figures(total.number("JCSL"), total.number("JCJE"));
    }
    static QString figures(double quantity, double amount) {
        return ShortestNumber(quantity) + " " + ShortestNumber(amount);
    }
    static Dataset select(const QString& sql) { return FormDM->MainConnection->select(sql); }
    static QString held(const QString& where) {
        const Dataset rows = select("select * from KC_KCDTB where " + where);
        // "none" keeps a missing stock row apart from a row that is there with nothing left on it,
        // which gives "0 0".
        return rows.isEmpty() ? "none" : figures(rows.sum("KCSL"), rows.sum("KCJE"));
    }
    // Answers what was said last.
    QString recost(ReportForm& ledger, const QString& kind, const QString& cost) {
        // The button works on the current row, so the row is chosen first. newCost has to be set
        // before the press, because the hook returns it while the press is still running.
        ledger.rows().setCurrent(ledger.rows().find({{"LX", kind}}));
        newCost = cost;
        said.clear();
        press(ledger, "tbUpdateCB");
        // value() answers an index out of range with an empty string, so a press that says nothing
        // yields "".
        return said.value(said.size() - 1);
    }

    // Compares in two passes. First each stock row is held against the closing balance of a ledger
    // narrowed to its key, which finds errors that cancel out in a total. Then, for the whole
    // stock, one storehouse and one department, the total of the analysis is held against the
    // summed stock, and the closing quantities of the two reports against each other row by row.
    void expectAgreement(const char* when) {
        SCOPED_TRACE(when);
        const Dataset stock = select("select * from KC_KCDTB");
        ReportForm ledger(drugLedger());
        for (int i = 0; i < stock.count(); ++i) {
            const RowView row = stock.at(i);
            const QStringList key = {row.text("YPBM"), row.text("BMBM"), row.text("CKBM"), row.text("SCPH")};
            show(ledger, key);
            EXPECT_EQ(closing(ledger), figures(row.number("KCSL"), row.number("KCJE")))
                << qPrintable(key.join(' '));
        }
        for (const auto& [department, storehouse] : {std::pair("%", "%"), {"01", "0102"}, {"02", "%"}}) {
            const ReportRequest asked{{today, today}, {{"BMBM", department}, {"CKBM", storehouse}}};
            const Dataset analysed = stockAnalysis().rows(asked), changes = stockChanges().rows(asked);
            // column() puts blanks between the cells, so an empty text after trimming means that
            // no row shows a difference, however many rows there are.
            EXPECT_EQ(column(analysed, "KCCY").trimmed(), "");
            EXPECT_EQ(column(changes, "QM"), column(analysed, "JCSL"));
            EXPECT_EQ(figures(analysed.at(0).number("JCSL"), analysed.at(0).number("JCJE")),
                      held(QString("BMBM like '%1' and CKBM like '%2'").arg(department, storehouse)));
        }
    }

    QDate today;
    // newCost is the answer to the prompt. proposed is the cost the ledger offered, and it stays
    // empty as long as no prompt was reached.
    QString newCost, proposed;
    std::function<void()> meanwhile; // while the user types the cost
};
INSTANTIATE_ON_BOTH(DrugLedger);

TEST_P(DrugLedger, AgreesWithTheStockAfterEveryKindOfPosting) {
    // One A1 is unpacked into 10 L1, and one A3 is assembled from 3 A2. These ratios lead to the
    // CR10 and, for two A3, the ZC6 expected below.
    run->execute("insert into BM_YP (BM, MC, JLDW, CB_FLAG) values ('L1', '拆零装', '粒', 'A')");
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'L1', 10, 100)");
    run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('A3', 'A2', 3)");
    GoodsReceipt receipt;
    post(receipt, trade("10002"), {{"A1", {{"SCPH", "B2"}, {"CKBM", "0101"}, {"SL", 3}, {"DJ", 4.1}}}});
    PurchaseReturn sentBack;
    post(sentBack, trade("10002"), {{"A2", {{"CKBM", "0101"}, {"SL", 1}, {"DJ", 2.4}}}});
    Sale sale, undone;
    post(sale, trade("20001", "0101"), // in the clinic, from both storehouses of its store
         {{"A1", {{"SCPH", "B1"}, {"CKBM", "0101"}, {"SL", 30}, {"DJ", 9}}},
          {"A1", {{"SCPH", "B1"}, {"CKBM", "0102"}, {"SL", 5}, {"DJ", 9}}}});
    // These 2 are booked and taken back, so they must leave no trace: the XS35 below is 30 + 5
    // from the clinic's sale alone.
    sell(undone, "A2", 2);
    unaudit(undone);
    SalesReturn broughtBack;
    post(broughtBack, trade("20001"), {{"A1", {{"SCPH", "B1"}, {"CKBM", "0101"}, {"SL", 6}, {"DJ", 9}}}});
    Transfer arrived, onItsWay;
    // With the flag off the 3 arrive as soon as they are posted. With it on, the 1 of the second
    // transfer leaves the main store without reaching the branch, which is why DC4 stands against
    // DR3.
    FormDM->TransferNeedsReceipt = false;
    post(arrived, toBranch, {{"A2", {{"SL", 3}, {"DJ", 2.6}}}});
    FormDM->TransferNeedsReceipt = true;
    post(onItsWay, toBranch, {{"A2", {{"SL", 1}}}});
    run->execute("update DBD_ZB set QR = 'T'"); // received, but not yet accepted
    SimpleStockDocument found(overageKind), lost(lossKind);
    // The amount of 10 does not follow from the price, as 300 x 0.03 is 9. The loss below takes
    // the same 300 out again, so the balance comes out right only if amounts are carried as booked
    // and not worked out from a rounded price.
    post(found, mainStore, {{"A1", {{"SCPH", "B9"}, {"SL", 300}, {"DJ", 0.03}, {"JE", 10}}}});
    post(lost, mainStore, {{"A1", {{"SCPH", "B9"}, {"SL", 300}}}});
    CostAdjustment adjustment;
    post(adjustment, mainStore, {});
    Unpacking unpacking;
    post(unpacking, mainStore + Typed{{"YPBM", "A1"}, {"SL", 1}}, {});
    Assembly assembly;
    post(assembly, mainStore + Typed{{"YPBM", "A3"}, {"SL", 2}}, {});
    Stocktaking count;
    // By now A2 stands at 20 - 1 - 4 - 6 = 9, so counting 5 gives the PK4. A3 stands at 2, so
    // counting 3 gives the PY1.
    post(count, mainStore, {{"A2", {{"SPSL", 5}}}, {"A3", {{"SPSL", 3}}}});
    expectAgreement("posted");

    const Dataset changes = stockChanges().rows({.period = {today, today}});
    QStringList totals;
    for (const QString& field : QString("QC RK XT DR BY PY CR ZR XS TH DC BS PK CC ZC QM").split(' '))
        totals << field + changes.at(0).text(field);
    // The opening and what came in make 57 + 3 + 6 + 3 + 300 + 1 + 10 + 2 = 382. What went out
    // makes 35 + 1 + 4 + 300 + 4 + 1 + 6 = 351, which leaves 31.
    EXPECT_EQ(totals.join(' '), "QC57 RK3 XT6 DR3 BY300 PY1 CR10 ZR2 XS35 TH1 DC4 BS300 PK4 CC1 ZC6 QM31");
    const Dataset amounts = stockChanges().rows({{today, today}, {{"Mode", "按金额汇总"}}});
    EXPECT_EQ(amounts.at(0).number("QM"), select("select KCJE from KC_KCDTB").sum("KCJE"));
    EXPECT_EQ(amounts.at(0).number("TZ"), adjustment.head().number("ZJE"));
    EXPECT_EQ(column(receivedSummary().rows({.period = {today, today}}), "DBSL"), "3 3")
        << "one is on its way";

    ReportForm ledger(drugLedger());
    const char* recosted[][3] = {{"A1", "期初库存单", "3.125"}, {"A1", "销售出库单", "2.07"},
                                 {"A1", "销售退货单", "5"},     {"A1", "报溢单", "1"},
                                 {"A1", "报损单", "0"},         {"A2", "调拨单", "1.11"},
                                 {"A2", "盘点单", "3"},         {"A3", "盘点单", "7"}};
    // The value of the whole stock has to change in each round, so a success message without a
    // booking does not pass. The row must also still be the current one afterwards. A cost of 0 is
    // among the answers and is valid, unlike an empty one.
    for (const auto& [drug, kind, cost] : recosted) {
        show(ledger, {drug});
        const QString before = held("1 = 1");
        EXPECT_TRUE(recost(ledger, kind, cost).startsWith("重新分摊成本成功！")) << kind;
        EXPECT_EQ(ledger.rows().current().text("LX"), kind);
        EXPECT_NE(held("1 = 1"), before) << kind;
    }
    expectAgreement("recosted");
    for (const QString sums :
         {"XSD ZCB XSCB", "XSD ZML XSML", "XTD ZML XSML", "DBD ZCE DBCE", "PDD ZJE JE"}) {
        // Each entry names a table prefix, a field of the head and a field of the lines. Recosting
        // touches both tables, and their sums must not drift apart.
        const QStringList of = sums.split(' ');
        EXPECT_EQ(select("select * from " + of[0] + "_ZB").sum(of[1]),
                  select("select * from " + of[0] + "_MX").sum(of[2]))
            << qPrintable(sums);
    }
    const Dataset sold = select("select * from XSD_MX");
    // What a new cost adds to the cost of a sale it takes from the margin, so the two together
    // must still make up the amount sold.
    EXPECT_EQ(snapped(sold.sum("XSCB") + sold.sum("XSML")), sold.sum("JE"));

    EXPECT_NE(refusalOf([&] { unaudit(sale); }), "") << "its window still shows the old cost";
    // Opening the sale again loads the lines as the ledger rewrote them, and after that the same
    // unaudit is accepted.
    sale.open(sale.number());
    unaudit(sale);
    expectAgreement("undone");
}

TEST_P(DrugLedger, GoodsTransferredAtCostArriveAtTheNewOne) {
    FormDM->TransferNeedsReceipt = false;
    Transfer transfer;
    // Without a price the goods go over at cost, here 3 at 2. At the new cost of 1 the main store
    // holds 40 - 3 = 37 and the branch 3, so the total stays 40 and the difference ZCE stays 0.
    post(transfer, toBranch, {{"A2", {{"SL", 3}}}});
    const QString worth = "select sum(KCJE) from KC_KCDTB where YPBM = 'A2'";
    const double before = run->value(worth).toDouble();
    ReportForm ledger(drugLedger());
    show(ledger, {"A2"});
    EXPECT_TRUE(recost(ledger, "调拨单", "1").startsWith("重新分摊成本成功！"));
    EXPECT_EQ(run->value(worth).toDouble(), before);
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select ZJE, ZCB, ZCE from DBD_ZB"), "3 3 0");
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select DJ, JE, DBCB, DBCE from DBD_MX"), "1 3 3 0");
    expectAgreement("recosted");
}

TEST_P(DrugLedger, ListsAPeriodAndCarriesWhatWasBefore) {
    const QDate first(2025, 3, 1);
    Sale early, late;
    sell(early, "A2", 5);
    sell(late, "A2", 4);
    GoodsReceipt receipt;
    post(receipt, trade("10002"), {{"A2", {{"CKBM", "0101"}, {"SL", 9}, {"DJ", 3}}}});
    // Both sales were posted before the receipt, so the late one took out 4 at the old average of
    // 2, a cost of 8. The new dates put the early sale before the period and the late one behind
    // the receipt, because 18:00 follows a date without a time.
    run->execute("update QCKCD_ZB set RQ = '2025-01-05'");
    run->execute("update XSD_ZB set RQ = '2025-02-28 23:00:00' where ID = ?", {early.number()});
    run->execute("update XSD_ZB set RQ = '2025-03-01 18:00:00' where ID = ?", {late.number()});
    run->execute("update RKD_ZB set RQ = '2025-03-01'");
    ReportForm ledger(drugLedger());
    ledger.period()->setPeriod({first, first});
    show(ledger, {"A2"});
    EXPECT_EQ(column(ledger.rows(), "LX"), "采购入库单 销售出库单 合  计");
    EXPECT_EQ(column(ledger.rows(), "JCSL"), "24 20 20");
    // Carried in are 15 worth 30. The receipt adds 9 at 3, and 57 / 24 = 2.375. The sale takes 4
    // worth 8, and 49 / 20 = 2.45.
    EXPECT_EQ(column(ledger.rows(), "CBJJ"), "2.375 2.45 2.45");
    EXPECT_EQ(ledger.grid()->cellText(0, "CBJJ"), "2.38");
    EXPECT_EQ(column(ledger.rows(), "CKSL"), " 4 4") << "no more than the rows say";
    EXPECT_TRUE(ledger.rows().at(0).text("ZY").endsWith("-华康医药"));

    ReportForm analysis(stockAnalysis()), changes(stockChanges());
    for (ReportForm* report : {&analysis, &changes}) {
        report->period()->setPeriod({first, first});
        report->run();
    }
    // The total comes first: 57 less the 5 sold the day before is 52, made up of 37 of A1 and 15
    // of A2.
    EXPECT_EQ(column(analysis.rows(), "QCSL"), "52 37 15");
    EXPECT_EQ(column(analysis.rows(), "KCSL").trimmed(), "") << "today's stock says nothing about that day";
    EXPECT_EQ(changes.grid()->caption("QM"), "期末数量");
    FormDM->PriceDecimals = 3;
    changes.ask("Mode", "按金额汇总");
    changes.run();
    // The mode gives the same column another caption. The 49 left of A2, in the third row, follows
    // PriceDecimals and so has three places.
    EXPECT_EQ(changes.grid()->caption("QM") + changes.grid()->cellText(2, "QM"), "期末余额49.000");

    changes.period()->setPeriod({first.addYears(-1), first.addYears(1)});
    changes.ask("Mode", "按数量汇总");
    changes.run();
    // The date of the opening stock lies inside this long period, and its 57 still count as the
    // opening quantity and not as a movement.
    EXPECT_EQ(column(changes.rows(), "QC"), "57 37 20");
}

TEST_P(DrugLedger, ATransferArrivesOnTheDayOfItsAcceptance) {
    FormDM->TransferNeedsReceipt = true;
    Transfer transfer;
    post(transfer, toBranch, {{"A2", {{"SL", 3}}}});
    run->execute("update QCKCD_ZB set RQ = ?", {today.addDays(-2)});
    run->execute("update DBD_ZB set RQ = ?", {today.addDays(-1)});
    for (const ArrivalStep* step : {&receiptStep, &acceptanceStep})
        takeArrivalStep(*step, true, transfer.number(), {});
    // Goods leave on the date of the transfer and arrive on the day of acceptance. For yesterday
    // that leaves 57 - 3 = 54 in the main store and nothing in the branch.
    const auto left = [&](const char* department, const QDate& day) {
        return stockAnalysis().rows({{day, day}, {{"BMBM", department}, {"CKBM", "%"}}}).at(0).text("JCSL");
    };
    EXPECT_EQ(left("01", today.addDays(-1)), "54");
    EXPECT_EQ(left("02", today.addDays(-1)), "");
    EXPECT_EQ(left("02", today), "3");
    ReportForm ledger(drugLedger());
    ledger.period()->setPeriod({today, today});
    show(ledger, {"A2", "02"});
    EXPECT_EQ(column(ledger.rows(), "LX"), "调拨单 合  计");
    expectAgreement("accepted");

    run->becomeEmployee("0007", {}, {}, "'02'", "'KCTZ''SEE_CB'");
    // A new cost for the transfer would also change the main store's stock, so a right to
    // department 02 is not enough. The 17 worth 34 are 20 - 3 and 40 - 6.
    EXPECT_EQ(recost(ledger, "调拨单", "1"), "对不起，您没有部门[本店]的权限，不能更改其库存的成本！");
    EXPECT_EQ(held("BMBM = '01' and YPBM = 'A2'"), "17 34");
}

TEST_P(DrugLedger, ADepartmentsSectionsMoveItsStock) {
    Sale sale;
    // The sale belongs to section 0101 but takes its goods from the stock of 01. It has to count
    // for a user with either right, or the 5 would turn up as a difference.
    post(sale, trade("20001", "0101"), {{"A2", {{"SL", 5}, {"DJ", 9}}}});
    run->becomeEmployee("0007", {}, {}, "", "");
    for (const char* right : {"'01'", "'0101'"}) {
        FormDM->DeptRights = right;
        const Dataset analysed = stockAnalysis().rows({{today, today}, {{"BMBM", "%"}}});
        EXPECT_EQ(analysed.at(0).text("CKSL"), "5") << right;
        EXPECT_EQ(column(analysed, "KCCY").trimmed(), "") << right;
    }
    FormDM->OtherRights = "'KCTZ''SEE_CB'";
    ReportForm ledger(drugLedger());
    show(ledger, {"A2"});
    EXPECT_EQ(recost(ledger, "销售出库单", "1"), "重新分摊成本成功！") << "by whoever has the section";
    run->becomeEmployee("0008", {}, {}, "'02'", "");
    EXPECT_EQ(stockAnalysis().rows({{today, today}, {{"BMBM", "%"}}}).count(), 1);
}

TEST_P(DrugLedger, WhatIsSoldWhileItIsAddedUpIsNoDifference) {
    Sale sale;
    // Runs inside the report and sells 5 at its last step. A report that read movements and stock
    // at different moments would show these 5 as a difference. The check of the sale's number
    // below proves that the callback was reached.
    const auto sellAtLast = [&](qsizetype done, qsizetype of) {
        if (done == of - 1)
            sell(sale, "A2", 5);
    };
    const Dataset analysed =
        stockAnalysis().rows({.period = {today, today}, .values = {{"BMBM", "%"}}, .progress = sellAtLast});
    EXPECT_FALSE(sale.number().isEmpty());
    EXPECT_EQ(column(analysed, "KCCY").trimmed(), "");
}

TEST_P(DrugLedger, AnOpeningStockOfALaterYearLeavesOutNothing) {
    run->execute("update QCKCD_ZB set RQ = ?", {today.addYears(-1)});
    OpeningStock later;
    // The branch opens a year after the main store. Taking the latest opening as the start for all
    // departments would lose the main store's 57 and report them as differences.
    post(later, {{"BMBM", "02"}}, {{"A2", {{"CKBM", "0201"}, {"SL", 6}, {"DJ", 2}}}});
    ReportForm analysis(stockAnalysis());
    analysis.ask("Shown", "仅显示库存数量有差异的药品");
    analysis.run();
    EXPECT_EQ(column(analysis.rows(), "KCCY"), "");
}

TEST_P(DrugLedger, RestoresAStockRowOnlyFromThePresentBalance) {
    run->execute("update KC_KCDTB set KCSL = 1, KCJE = 1, CBJJ = 1, JCSL = 2 where CKBM = '0101'");
    run->execute("delete from KC_KCDTB where CKBM = '0102'");
    ReportForm analysis(stockAnalysis());
    analysis.ask("Shown", "仅显示库存数量有差异的药品");
    analysis.run();
    // The difference is stock less ledger: 1 - 37 = -36 for A1, 1 - 20 = -19 for A2, together -55.
    EXPECT_EQ(column(analysis.rows(), "KCCY"), "-55 -36 -19");

    ReportForm ledger(drugLedger());
    const auto update = [&](const QStringList& key) {
        show(ledger, key);
        ledger.ask("YPBM", "A3"); // the last run counts
        press(ledger, "tbUpdateKC");
        return said.last();
    };
    // A stock row stands for one drug, department, storehouse and batch. A ledger that spans more
    // of them has no balance to write into a single row, so the first missing part is asked for.
    EXPECT_EQ(update({"A1"}), "请先选择具体的[部门]作为条件汇总！");
    EXPECT_EQ(update({"A1", "01"}), "请先选择具体的[仓库]作为条件汇总！");
    EXPECT_EQ(update({"A1", "01", "0101"}), "请先选择具体的[生产批号]作为条件汇总！");
    update({"N1", "01", "0101"});
    EXPECT_EQ(held("YPBM = 'N1'"), "none");
    EXPECT_EQ(update({"A1", "01", "0101", "B1"}), "更新库存成功！");
    update({"A1", "01", "0102", "B1"});
    const Dataset rows = select("select * from KC_KCDTB where YPBM = 'A1' order by CKBM");
    // The first row keeps its JCSL of 2, so 30 - 2 = 28 are available. The deleted row is made
    // anew with all 7 available and gets its storehouse name back.
    EXPECT_EQ(column(rows, "KCJE") + ", " + column(rows, "KYSL") + ", " + column(rows, "CBJJ"),
              "99.9 24.5, 28 7, 3.33 3.5");
    EXPECT_EQ(rows.at(1).text("CKMC"), "阴凉库");

    run->execute("update KC_KCDTB set KYSL = 1 where YPBM = 'A2'");
    show(ledger, {"A2", "01", "0101"});
    Sale sale;
    sell(sale, "A2", 1);
    // The sale came after the run, so the balance on the screen is out of date and must not be
    // written.
    press(ledger, "tbUpdateKC");
    EXPECT_EQ(said.last(), "台帐的结存不是当前结存，请重新汇总！");
    run->execute("update XSD_ZB set RQ = ?", {today.addDays(3)});
    EXPECT_EQ(update({"A2", "01", "0101"}), "台帐的结存不是当前结存，请重新汇总！") << "it ends too early";
    EXPECT_EQ(held("YPBM = 'A2'"), "0 0");
    run->execute("update XSD_ZB set RQ = ?", {today});
    // The extra cost pushes the ledger's amount below zero while its quantity stays positive, so
    // the average cost is what gets refused.
    run->execute("update XSD_MX set XSCB = XSCB + 10000");
    EXPECT_EQ(update({"A2", "01", "0101"}), "[成本均价]不能为负数！");
    run->execute("update XSD_MX set XSCB = XSCB - 10000");
    // Without its audited opening A2 has just the sale of 1 left, a balance of -1.
    run->execute("update QCKCD_ZB set SH = 'F'");
    EXPECT_EQ(update({"A2", "01", "0101"}), "[库存数量]不能为负数！");
    // With a second stock row for A2, leaving out the batch no longer points to one row.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH) values ('01', '0101', 'A2', 'old')");
    EXPECT_EQ(update({"A2", "01", "0101"}), "请先选择具体的[生产批号]作为条件汇总！");
}

// Without the right to it the ledger is empty, and so would be the stock.
TEST_P(DrugLedger, LeavesTheStockOfAShopAloneWhoseRightWasTakenAway) {
    ReportForm ledger(drugLedger());
    show(ledger, {"A2", "01", "0101"});
    for (const auto& [employee, departments, left] :
         {std::tuple("0007", "'02'", "7 7"), {"0008", "'01'", "20 40"}}) {
        run->execute("update KC_KCDTB set KCSL = 7, KCJE = 7 where YPBM = 'A2'");
        run->becomeEmployee(employee, {}, {}, departments, "'KCTZ','SEE_CB'");
        // The ledger runs again under the new rights. For 0007 it finds nothing of department 01,
        // and writing that would wipe out the 7. For 0008 it finds the 20 worth 40 and restores
        // them.
        ledger.run();
        press(ledger, "tbUpdateKC");
        EXPECT_EQ(held("YPBM = 'A2'"), left);
    }
}

TEST_P(DrugLedger, RestoresEachRowOfALooseDrugThatIsKeptWithoutBatches) {
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'A2', 10, 100)");
    EXPECT_TRUE(movedBatches("A2").isEmpty());
    Unpacking unpacking;
    post(unpacking, mainStore + Typed{{"YPBM", "A1"}, {"SL", 1}}, {});
    run->execute("update KC_KCDTB set KCSL = 1, KCJE = 1 where YPBM = 'A2'");
    ReportForm ledger(drugLedger());
    for (const QString& batch : {noBatch, QString("B1")}) {
        show(ledger, {"A2", "01", "0101", batch});
        press(ledger, "tbUpdateKC");
    }
    const Dataset rows = select("select * from KC_KCDTB where YPBM = 'A2' order by SCPH");
    // The unpacked A1 brings its batch and its cost along: 10 of A2 in B1 worth 3.33, beside the
    // 20 without a batch worth 40. Each ledger must restore its own row and leave the other.
    EXPECT_EQ(column(rows, "KCSL") + ", " + column(rows, "KCJE"), "20 10, 40 3.33");
}

TEST_P(DrugLedger, ANewCostIsRefusedWhereItCannotBeBooked) {
    Sale sale, service;
    sell(sale, "A2", 5);
    sell(service, "N1", 1);
    ReportForm ledger(drugLedger());
    show(ledger, {"A2"});
    EXPECT_TRUE(recost(ledger, "合  计", "1").startsWith("[重摊成本]仅适用于"));
    for (const char* cost : {"", "abc", "-1", "1e30", "10"}) // five at 10 are more than twenty at 2
        EXPECT_FALSE(recost(ledger, "销售出库单", cost).contains("成功")) << cost;
    EXPECT_EQ(proposed, "2");
    // The mark arrives while the prompt is open, after the ledger has offered a cost, so saving
    // has to notice it. The next attempt finds the mark already there and gets a different
    // refusal.
    meanwhile = [&] { run->execute("update XSD_ZB set PZH = 'V1'"); };
    EXPECT_TRUE(recost(ledger, "销售出库单", "1").startsWith("重新分摊成本失败！"));
    EXPECT_EQ(recost(ledger, "销售出库单", "1"), "该单据已记帐,不能再重新分摊成本！");
    EXPECT_EQ(held("YPBM = 'A2'"), "15 30");
    run->execute("update XSD_ZB set PZH = ''");
    // Here the sale is undone during the prompt. Its 5 are back at the old cost, and nothing of
    // the new cost may be booked.
    meanwhile = [&] { unaudit(sale); };
    EXPECT_TRUE(recost(ledger, "销售出库单", "1").startsWith("重新分摊成本失败！"));
    EXPECT_EQ(held("YPBM = 'A2'"), "20 40");

    meanwhile = nullptr;
    // Unlike a sale, an opening stock with PZH filled still takes a new cost.
    run->execute("update QCKCD_ZB set PZH = 'V0'");
    EXPECT_EQ(recost(ledger, "期初库存单", "3"), "重新分摊成本成功！");
    show(ledger, {"N1"});
    EXPECT_EQ(recost(ledger, "销售出库单", "1"), "") << "no stock is kept of it, and no ledger";
}

TEST_P(DrugLedger, CostIsHiddenAndLeftAloneWithoutTheRightToSeeIt) {
    run->becomeEmployee("0007", {}, {}, "'01'", "'KCTZ'");
    ReportForm ledger(drugLedger()), analysis(stockAnalysis()), changes(stockChanges());
    show(ledger, {"A2"});
    analysis.run();
    for (const ReportForm* form : {&ledger, &analysis}) {
        const Report report = form->report();
        for (const Column& is : report.lines.columns())
            if (is.isNumber() && !is.caption.isEmpty()) {
                // Numbers whose caption ends in neither word count as costs and must be hidden on
                // the screen and on the page alike. A new number column with another ending falls
                // under this rule too.
                const bool isCost = !is.caption.endsWith("数量") && !is.caption.endsWith("差异");
                EXPECT_EQ(form->grid()->isShown(is.name), !isCost) << qPrintable(is.name);
                EXPECT_EQ(PageValues(report, 0).isHidden(is.name), isCost) << qPrintable(is.name);
            }
    }
    EXPECT_TRUE(recost(ledger, "期初库存单", "9").startsWith("对不起，您没有[查看成本(进价)权]"));
    EXPECT_EQ(proposed, "");
    changes.run();
    changes.ask("Mode", "按金额汇总");
    press(changes, "tbHZ");
    // recost() cleared the messages and left one, so the next refusal stands at index 1. The
    // refused run leaves the earlier quantities in place, hence the 57 below.
    EXPECT_EQ(said.value(1), "不好意思，您没有[成本查看权],不能查看[按金额汇总]的数据！");
    EXPECT_EQ(changes.rows().at(0).number("QM"), 57);

    // The opposite case: the right to see costs without KCTZ. Neither right is enough alone.
    run->becomeEmployee("0008", {}, {}, "'01'", "'SEE_CB'");
    EXPECT_TRUE(recost(ledger, "期初库存单", "9").startsWith("对不起，您没有"));
    press(ledger, "tbUpdateKC");
    EXPECT_TRUE(said.value(1).startsWith("对不起，您没有"));
}

TEST_P(DrugLedger, OpensOnExactlyTheRowOfItsCaller) {
    if (!windowEntry("KC_TZ"))
        registerReportWindows();
    // With 0A1 present, A1 is also the end of another code, so the ledger has to be asked for A1
    // exactly.
    run->execute("insert into BM_YP (BM, MC) values ('0A1', '另一种')");
    FormDM->ForcePage = true;
    ReportForm detail(stockDetail());
    detail.run();
    detail.rows().setCurrent(detail.rows().find({{"CKBM", "0102"}}));
    // This employee may use the list but not the ledger, and the button then does nothing and says
    // nothing.
    run->becomeEmployee("0007", "'KC_KCMX'", {}, "'01'", "");
    press(detail, "tbTZ");
    EXPECT_FALSE(detail.findChild<ReportForm*>());
    EXPECT_TRUE(said.isEmpty());

    run->becomeEmployee("0008", "'KC_TZ'", {}, "'01'", "");
    press(detail, "tbTZ");
    const auto* ledger = detail.findChild<ReportForm*>();
    ASSERT_TRUE(ledger);
    EXPECT_EQ(ledger->asked().value("YPBM") + ledger->asked().value("SCPH"), "A1B1");
    EXPECT_EQ(closing(*ledger), "7 24.5");
}

} // namespace
