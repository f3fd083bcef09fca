#include "stock/counting/countsheet.h"
#include "stock/counting/stocktaking.h"
#include "stock/opening/opening.h"
#include "tests/support/documents/documenttest.h"

namespace {

struct Counting : DocumentTest {
    void stockTwoBatches() {
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', 'A1', 'B1', 10, 10, 30, 3), ('01', '0101', 'A1', 'B2', 10, 10, 30, 3)");
    }
};
INSTANTIATE_ON_BOTH(Counting);

TEST_P(Counting, OnlySelectedLinesAreBookedAndOnlyWhileTheBookStands) {
    stockTwoBatches();
    Stocktaking count;
    count.startNew();
    count.generateFromBook({});
    EXPECT_EQ(audit(count), "还没有填写盘点药品明细呢！");
    ASSERT_EQ(count.lines.count(), 2);
    type(count, count.lines.at(1), "SPSL", "8");
    count.save(SaveMode::BeforeAudit);
    run->execute("update KC_KCDTB set KCSL = 9");
    EXPECT_THROW(count.write(Posting::Audit), LineRefusal);
    run->execute("update KC_KCDTB set KCSL = 10 where KCSL = 9");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 8);
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 24);
    ASSERT_EQ(unaudit(count), "");
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 10);
}

TEST_P(Counting, TheLatestBatchBearsTheSheetsDifference) {
    stockTwoBatches();
    CountSheet sheet("01", "0101"), other("01", "0101");
    EXPECT_THROW(sheet.takeTerminalRows({{"条码"}, {6901.0, 14}, {"6901", "x"}, {"unknown"}, {"6901"}}),
                 Failure);
    sheet.save();
    other.scan("6901", asker);
    EXPECT_THROW(other.save(), Failure);
    Stocktaking count;
    count.startNew();
    ASSERT_TRUE(count.generateFromSheet());
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 10);
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 5);
}

TEST_P(Counting, LentOpeningStockIsNotAvailable) {
    OpeningStock opening;
    opening.startNew();
    opening.enterScan("6901", asker);
    for (const auto& [field, text] :
         {std::pair("SCPH", "B1"), {"SCRQ", "2026-01-01"}, {"SL", "10"}, {"JCSL", "3"}})
        type(opening, opening.lines.at(0), field, text);
    ASSERT_EQ(audit(opening), "");
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 7);
    ASSERT_EQ(unaudit(opening), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 0);
}

TEST_P(Counting, OpeningDebtsReachPartnerAndAccountsAndStayOnceSettled) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('Q9', '老客户', 2)");
    run->execute("update BM_KM set FZ_DW = 'T' where MC = '应收账款'");
    const auto owed = [&] { return run->value("select YINSYE from BM_WLDW where BM = 'Q9'").toDouble(); };
    OpeningPartnerBalances debts;
    debts.startNew();
    for (const auto& [field, text] : {std::pair("DWBM", "Q9"), {"YJS", "100"}, {"BMBM", "01"}})
        type(debts, debts.lines.at(0), field, text);
    debts.lines.at(0).set("JBRMC", "张三");
    ASSERT_EQ(audit(debts), "");
    EXPECT_EQ(owed(), 100);

    OpeningAccountBalances accounts;
    accounts.startNew();
    accounts.save(SaveMode::Button);
    accounts.pull("应收账款");
    accounts.pull("应收账款");
    EXPECT_EQ(accounts.trialBalance().assets, 100);
    EXPECT_THROW(accounts.enter(accounts.lines.current(), "NC_JF", "5", asker), Failure);
    EXPECT_EQ(audit(accounts), "");

    run->execute("update QCWLD_MX set EJS = 40, WJS = 60");
    debts.open(debts.number());
    ASSERT_EQ(unaudit(debts), "");
    EXPECT_EQ(owed(), 40);
    EXPECT_THROW(debts.remove(), Failure);
}

} // namespace
