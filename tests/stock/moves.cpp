/*
 * Tests how stock documents change the batch table KC_KCDTB: transfers between departments, their
 * receipt and acceptance, unpacking, assembly, losses, overages and the codes of scanned packs. A
 * test fills a document through enter, enterScan or type, posts it with audit and compares sums of
 * quantity or value. It often cancels with unaudit and expects the old stock back. The fixture's
 * two batches supply most of the expected figures, so a change to them breaks numbers throughout.
 * The last test lets several workers accept one transfer at the same moment.
 */
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/returns/purchasereturn.h"
#include "stock/assembly/assembly.h"
#include "stock/simplestock.h"
#include "stock/transfer/arrival.h"
#include "stock/transfer/transfer.h"
#include "stock/unpacking/unpacking.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// Starting stock for the tests: department 01 holds 14 boxes of drug A1 worth 40 in storehouse
// 0101, and 02 begins with nothing. A test that loops over cases has to bring this stock back
// before its next round, by unaudit, a return or an update.
struct Moves : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base SetUp leaves only that function, so without this check the inserts
        // below would still run in a skipped test.
        if (IsSkipped())
            return;
        run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
        // Columns after the batch number are quantity, available quantity, value, cost per box and
        // expiry. B1 is both the smaller batch and the first to expire, so six boxes need all 4 of
        // B1 and 2 of B2, which cost 10 + 6 = 16.
        const QString row =
            "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQZ, DWBM) "
            "values ('01', '0101', 'A1', ?, ?, ?, ?, ?, ?, '10002')";
        run->execute(row, {"B1", 4, 4, 10, 2.5, FormDM->BusinessDate.addDays(400)});
        run->execute(row, {"B2", 10, 10, 30, 3, FormDM->BusinessDate.addDays(500)});
    }
    // Both arguments are pasted into the SQL text, so they may be expressions and conditions. A
    // sum over no rows is null and becomes 0, so an expected 0 holds whether the rows are gone or
    // merely empty.
    double sum(const QString& field, const QString& where = "1 = 1") {
        return FormDM->MainConnection->value("select sum(" + field + ") from KC_KCDTB where " + where)
            .toDouble();
    }
    // Leaves an unposted transfer to 02 with two lines, 4 of B1 and 2 of B2. The plain scan brings
    // the drug and "+6" then sets its quantity. At the retail price of 12 a box the six come to
    // 72, against a cost of 16.
    void sendSix(Transfer& transfer) {
        transfer.startNew();
        transfer.enter("DRBMBM", "02", asker);
        transfer.enterScan("6901", asker);
        transfer.enterScan("+6", asker);
        transfer.enter("SYJG", "零售价", asker);
    }
    // The opposite direction, from 02 to 01. The source department is entered before the drug is
    // scanned, so that the batches are looked for in the branch's stock and not in that of 01.
    void sendBack(Transfer& back, const QString& level, int quantity) {
        back.startNew();
        back.enter("DCBMBM", "02", asker);
        back.enter("JBRBM", FormDM->UserCode, asker);
        back.enter("SYJG", level, asker);
        back.enter("DRBMBM", "01", asker);
        back.enterScan("6901", asker);
        back.enterScan("+" + QString::number(quantity), asker);
    }
};
INSTANTIATE_ON_BOTH(Moves);

// Walks through what decides whether auditing raises the question about separate account sets: a
// sale of the other department, its entry in JK_JSDJ, and AccountSetType. Only the questions
// matter here; nothing is posted.
TEST_P(Moves, GoodsForAShopWithItsOwnAccountSetAreAskedAbout) {
    run->execute("insert into XSD_ZB (ID, BMBM, RQ, SH) values ('S1', '02', '2026-01-01', 'T')");
    Transfer transfer;
    sendSix(transfer);
    asker.yes = false;
    // The asker collects its questions, so they are emptied first; otherwise one from an earlier
    // call would satisfy a later check.
    const auto isAsked = [&] {
        asker.questions.clear();
        transfer.ask(Posting::Audit, asker);
        return asker.questions.join("").contains("[分店]有自己的帐套");
    };
    EXPECT_FALSE(isAsked());
    // The same sale is now also recorded in JK_JSDJ, and this entry alone turns the answer from
    // false to true.
    run->execute("insert into JK_JSDJ (TableName, DJID) values ('XSD_ZB', 'S1')");
    EXPECT_TRUE(isAsked()) << "the head office";
    // With the sale moved to department 01, the sending side, a different question is expected, so
    // the lambda can't be used and the questions are cleared by hand.
    run->execute("update XSD_ZB set BMBM = '01'");
    asker.questions.clear();
    transfer.ask(Posting::Audit, asker);
    EXPECT_TRUE(asker.questions.join("").contains("收不到本单")) << "of whose goods it disposes";
    run->execute("update XSD_ZB set BMBM = '02'");
    run->execute("delete from JK_JSDJ");
    // With type 1 a sale of the shop in this database speaks against the question, and the lack of
    // one speaks for it. The two checks below differ in nothing but that sale.
    FormDM->AccountSetType = 1;
    EXPECT_FALSE(isAsked()) << "a store of two shops";
    run->execute("delete from XSD_ZB");
    EXPECT_TRUE(isAsked()) << "a store that delivers to another one";
}

TEST_P(Moves, ATransferCarriesPriceSupplierAndStop) {
    // Without a separate receipt, audit books the target at once, so both departments can be
    // checked straight after it.
    FormDM->TransferNeedsReceipt = false;
    Transfer transfer;
    sendSix(transfer);
    // The stop comes after the lines were made, since a scan passes over a stopped batch. It still
    // has to travel with the 4 boxes of B1.
    run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'B1'");
    // The shelf is kept under 'a1' while the stock says 'A1', so the lookup must not depend on the
    // case of the drug's code.
    run->execute("insert into YP_HWBH (BMBM, CKBM, YPBM, HWBH) values ('02', ?, 'a1', 'H7')",
                 {transfer.head().text("DRCKBM")});
    ASSERT_EQ(audit(transfer), "");
    EXPECT_EQ(transfer.head().number("ZCE"), 72 - 16);
    // The source loses the cost of 16 and the target gains the selling value of 72, so the total
    // rises by the difference of 56.
    EXPECT_EQ(sum("KCJE"), 40 + 56);
    EXPECT_EQ(sum("KYSL", "BMBM = '02' and DWBM = '10002'"), 6);
    EXPECT_EQ(sum("KYSL", "BMBM = '02' and ZT = 1"), 4);
    EXPECT_EQ(sum("KYSL", "HWBH = 'H7'"), 6) << "both batches go onto the drug's shelf there";
    ASSERT_EQ(unaudit(transfer), "");
    EXPECT_EQ(sum("KCJE"), 40);
    EXPECT_EQ(sum("KYSL", "BMBM = '01'"), 14);
}

// A1 has no wholesale price, so the lines fall back to cost and the total value stays 40: 16
// leaves one department and 16 enters the other.
TEST_P(Moves, ADrugWithoutAPriceOfTheLevelIsDeliveredAtItsCost) {
    FormDM->TransferNeedsReceipt = false;
    // The level may be chosen before a line exists or after, and these are separate paths: one
    // prices a new line, the other reprices those already there.
    for (const bool isChosenFirst : {false, true}) {
        Transfer transfer;
        if (isChosenFirst) {
            transfer.startNew();
            transfer.enter("DRBMBM", "02", asker);
            transfer.enter("SYJG", "批发价", asker);
            transfer.enterScan("6901", asker);
            transfer.enterScan("+6", asker);
        } else {
            sendSix(transfer);
            transfer.enter("SYJG", "批发价", asker);
        }
        ASSERT_EQ(audit(transfer), "");
        EXPECT_EQ(sum("KCJE"), 40);
        ASSERT_EQ(unaudit(transfer), "");
    }
}

// 0101 is entered as a department under 01, so goods sent to it don't leave their owner. Their
// value mustn't change, whatever price was typed before the target was known.
TEST_P(Moves, GoodsThatStayInTheirDepartmentKeepTheirCost) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '诊室', '01', '科室')");
    Transfer transfer;
    sendSix(transfer);
    type(transfer, transfer.lines.at(0), "DJ", "5");
    EXPECT_EQ(transfer.lines.at(0).number("DJ"), 5);
    // The new target throws away the typed 5 and puts B1's cost of 2.5 back. From then on both the
    // price and the amount refuse typing, because either would change the value.
    transfer.enter("DRBMBM", "0101", asker);
    for (const char* field : {"DJ", "JE"})
        EXPECT_THROW(type(transfer, transfer.lines.at(0), field, "5"), Failure);
    EXPECT_EQ(transfer.lines.at(0).number("DJ"), 2.5);

    transfer.save(SaveMode::Button);
    // Writes a price straight into the stored lines, past the check that has just refused it.
    // Audit must go by cost all the same; at 5 a box the total would no longer be 40.
    run->execute("update DBD_MX set DJ = 5, JE = 30"); // as earlier versions took it
    transfer.open(transfer.number());
    ASSERT_EQ(audit(transfer), "");
    EXPECT_EQ(sum("KCJE"), 40);
}

// Changing the source storehouse makes the lines look for their batches anew, here B3 instead of
// B1. The typed price belongs to the line and has to survive that.
TEST_P(Moves, ATypedPriceHoldsFromWhateverStorehouseTheGoodsCome) {
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQZ) values "
                 "('01', '0102', 'A1', 'B3', 9, 9, 36, 4, ?)",
                 {FormDM->BusinessDate.addDays(400)});
    Transfer transfer;
    transfer.startNew();
    transfer.enter("DCCKBM", "0101", asker);
    transfer.enter("DRBMBM", "02", asker);
    transfer.enter("SYJG", "零售价", asker);
    for (int i = 0; i < 2; ++i)
        transfer.enterScan("6901", asker);
    type(transfer, transfer.lines.at(0), "DJ", "9");
    transfer.enter("DCCKBM", "0102", asker);
    EXPECT_EQ(transfer.lines.at(0).text("SCPH"), "B3");
    // One box at the typed 9 and one at the retail price of 12. Losing the typed price would give
    // 24.
    EXPECT_EQ(transfer.head().number("ZJE"), 9 + 12);
}

// The document is first posted from 0101 and cancelled, then moved to 0102. The batch it took
// before is only a preference there and must not bind it.
TEST_P(Moves, WhatWasBookedInTheWrongStorehouseIsServedByAnyBatchOfTheRightOne) {
    FormDM->TransferNeedsReceipt = false;
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    // 0102 has a single box of B1 and nine of B3. One box can therefore still come from B1, but
    // four can't, and the rest must be found in B3.
    for (const auto& [batch, quantity] : {std::pair("B1", 1), {"B3", 9}})
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQZ) values "
                     "('01', '0102', 'A1', ?, ?, ?, ?, 4, ?)",
                     {batch, quantity, quantity, 4 * quantity, FormDM->BusinessDate.addDays(400)});
    for (const int quantity : {1, 4}) {
        Transfer transfer;
        transfer.startNew();
        transfer.enter("DCCKBM", "0101", asker);
        transfer.enter("DRBMBM", "02", asker);
        transfer.enterScan("6901", asker);
        for (int i = 1; i < quantity; ++i)
            transfer.enterScan("6901", asker);
        ASSERT_EQ(audit(transfer) + unaudit(transfer), "");
        transfer.enter("DCCKBM", "0102", asker);
        EXPECT_EQ(audit(transfer) + unaudit(transfer), "") << quantity;
    }
}

// Once a batch has been assigned, lowering its quantity is a correction of that batch alone. The
// three missing boxes aren't sought elsewhere, and the line of B2 keeps its 2.
TEST_P(Moves, WhatOneBatchGaveIsCorrectedWithoutTheOthers) {
    FormDM->TransferNeedsReceipt = false;
    enum { Saved, Audited, OpenedAgain };
    // The steps add up: OpenedAgain has been audited and cancelled too, before it is read back
    // from the database. The rule must hold with the lines as saved, as posted and as loaded.
    for (const int step : {Saved, Audited, OpenedAgain}) {
        Transfer transfer;
        sendSix(transfer);
        transfer.save(SaveMode::Button);
        if (step != Saved)
            ASSERT_EQ(audit(transfer) + unaudit(transfer), "");
        if (step == OpenedAgain)
            transfer.open(transfer.number());
        type(transfer, transfer.lines.at(0), "SL", "3");
        ASSERT_EQ(audit(transfer), "");
        EXPECT_EQ(sum("KCSL", "BMBM = '02' and SCPH = 'B1'"), 3) << step;
        EXPECT_EQ(sum("KCSL", "BMBM = '02' and SCPH = 'B2'"), 2) << step;
        // Puts the stock back for the next step, which again needs all 4 boxes of B1.
        ASSERT_EQ(unaudit(transfer), "");
    }
    Transfer wanted, transfer; // by a branch, from whatever batches
    sendSix(wanted);
    wanted.save(SaveMode::Button);
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    // Copies what another, still unposted transfer asks for. The lines made this way follow the
    // same rule, so cutting the first to 3 leaves 5 in all and doesn't refill to 6.
    transfer.copyQuantities("DBD_MX", wanted.number(), asker);
    type(transfer, transfer.lines.at(0), "SL", "3");
    EXPECT_EQ(transfer.lines.sum("SL"), 3 + 2);
}

// A scan skips the stopped B1 although it expires first, but typing its number is taken as intent,
// and then even audit lets it pass.
TEST_P(Moves, AStoppedBatchIsSentOnlyWhenItIsMeant) {
    run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'B1'");
    Transfer transfer;
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    transfer.enterScan("6901", asker);
    transfer.enterScan("+3", asker);
    EXPECT_EQ(transfer.lines.at(0).text("SCPH"), "B2");
    type(transfer, transfer.lines.at(0), "SCPH", "B1");
    // Four is exactly what B1 holds, so the line needs no second batch. The count of 1 shows that
    // the typed batch was neither replaced nor supplemented.
    type(transfer, transfer.lines.at(0), "SL", "4");
    EXPECT_EQ(transfer.lines.count(), 1);
    EXPECT_EQ(transfer.lines.at(0).text("SCPH"), "B1");
    EXPECT_EQ(audit(transfer), "");
}

// The date is changed in stock after the lines were filled in. The target must get the date valid
// at the time of audit, not the one seen while typing.
TEST_P(Moves, ACorrectedExpiryDateGoesWithTheGoods) {
    FormDM->TransferNeedsReceipt = false;
    Transfer transfer;
    sendSix(transfer);
    const QDate corrected = FormDM->BusinessDate.addDays(90);
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'B1'", {corrected});
    ASSERT_EQ(audit(transfer), "");
    EXPECT_EQ(run->value("select YXQZ from KC_KCDTB where BMBM = '02' and SCPH = 'B1'").toDate(), corrected);
}

// B1 expired yesterday. Both ways of filling a transfer, by scan and by category, must leave it
// out; B2 alone has enough for the six.
TEST_P(Moves, ExpiredGoodsStayWhereTheyAre) {
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'B1'", {FormDM->BusinessDate.addDays(-1)});
    Transfer typed, whole;
    sendSix(typed);
    whole.startNew();
    whole.enter("DRBMBM", "02", asker);
    whole.addCategory("%", asker);
    for (Transfer* transfer : {&typed, &whole}) {
        ASSERT_EQ(transfer->lines.count(), 1);
        EXPECT_EQ(transfer->lines.at(0).text("SCPH"), "B2");
    }
    EXPECT_EQ(audit(typed), "");
    // A typed batch number is accepted on the line even when it has expired, and the refusal comes
    // only at audit. It differs in this from a stopped batch.
    type(whole, whole.lines.at(0), "SCPH", "B1");
    EXPECT_EQ(audit(whole), "当前行的药品已过期！") << "who chose it is told";
}

// The finding is set on the second line, so audit has to look beyond the first. Answering no makes
// post return false, and comparing the whole list also proves that nothing else was asked.
TEST_P(Moves, WhatWasFoundUnfitGoesNowhereUnasked) {
    Transfer transfer;
    sendSix(transfer);
    transfer.lines.at(1).set("FHJL", "不合格");
    asker.yes = false;
    asker.questions.clear();
    EXPECT_FALSE(transfer.post(Posting::Audit, asker));
    EXPECT_EQ(asker.questions, QStringList("[阿莫西林胶囊]的复核结论为[不合格]，您确信要审核通过吗？"));
}

// Follows one transfer through audit, receipt and acceptance, and back. The source is booked at
// audit and the target at acceptance; each step requires the one before it and can't be withdrawn
// while the next one stands.
TEST_P(Moves, InTwoStepsTheAcceptanceBooksTheTargetOnce) {
    FormDM->TransferNeedsReceipt = true;
    Transfer transfer;
    sendSix(transfer);
    ASSERT_EQ(audit(transfer), "");
    // With confirm true the step is taken, with false it is withdrawn. The result is the text of
    // the refusal, empty if there was none.
    const auto take = [&](const ArrivalStep& step, bool confirm) {
        return refusalOf([&] { takeArrivalStep(step, confirm, transfer.number()); });
    };
    EXPECT_NE(take(acceptanceStep, true), "") << "not received yet";
    // Hands over a list whose first line says 1 where the stored transfer says 4. A step based on
    // outdated lines is refused.
    Dataset shown = transfer.lines;
    shown.at(0).set("SL", 1);
    EXPECT_NE(refusalOf([&] { takeArrivalStep(receiptStep, true, transfer.number(), shown); }), "")
        << "corrected since it was listed";
    ASSERT_EQ(take(receiptStep, true), "");
    // The six have left the source and are not yet in the target: 14 - 6 = 8. Receipt by itself
    // books nothing.
    EXPECT_EQ(sum("KCSL"), 8);
    // The receipt has changed the stored document behind this window's back. Saving before output
    // mustn't take that for a conflicting edit, and it brings the new state into the window.
    EXPECT_EQ(refusalOf([&] { transfer.save(SaveMode::BeforeOutput); }), "") << "nobody has changed it";
    EXPECT_EQ(transfer.state(), "已收货");
    EXPECT_EQ(unaudit(transfer), "该单已确认收货，取消审核前，请先取消收货！");
    ASSERT_EQ(take(acceptanceStep, true), "");
    EXPECT_NE(take(acceptanceStep, true), "");
    EXPECT_EQ(sum("KCJE", "BMBM = '02'"), 72);
    EXPECT_EQ(take(receiptStep, false), "该单已确认验收，取消收货前，请先取消验收！");
    // A voucher number marks the transfer as entered in the accounts, which blocks withdrawing the
    // acceptance until it is cleared.
    run->execute("update DBD_ZB set PZH = '记-1'");
    EXPECT_EQ(take(acceptanceStep, false), "该单已记帐，取消验收前，请先反记帐(编制)！");
    run->execute("update DBD_ZB set PZH = ''");
    // With the two steps switched off, a single unaudit has to take back acceptance, receipt and
    // audit together. If it undid the source alone, the total would stay above 40.
    FormDM->TransferNeedsReceipt = false;
    ASSERT_EQ(unaudit(transfer), "") << "from a window that never saw the acceptance";
    EXPECT_EQ(sum("KCJE"), 40);
    EXPECT_EQ(transfer.state(), "待收货");
}

// A shelf chosen at acceptance belongs to the branch that chose it. The same transfer is then
// taken back and sent to 03, where it must not turn up.
TEST_P(Moves, AShelfThatOneBranchHasChosenReachesNoOther) {
    FormDM->TransferNeedsReceipt = true;
    run->execute("insert into BM_BM (BM, MC) values ('03', '三店')");
    Transfer transfer;
    sendSix(transfer);
    ASSERT_EQ(audit(transfer), "");
    takeArrivalStep(receiptStep, true, transfer.number());
    Dataset shown = transfer.lines;
    // Only the first line, the 4 boxes of B1, gets a shelf, so the sum below is 4 and not 6.
    shown.at(0).set("HWBM", "A-12");
    takeArrivalStep(acceptanceStep, true, transfer.number(), shown);
    EXPECT_EQ(sum("KCSL", "BMBM = '02' and HWBH = 'A-12'"), 4);
    // Steps are withdrawn in reverse, as a receipt can't be cancelled before its acceptance; below
    // they are taken in order again.
    for (const ArrivalStep* step : {&acceptanceStep, &receiptStep})
        takeArrivalStep(*step, false, transfer.number());
    ASSERT_EQ(unaudit(transfer), "");
    transfer.enter("DRBMBM", "03", asker);
    ASSERT_EQ(audit(transfer), "");
    for (const ArrivalStep* step : {&receiptStep, &acceptanceStep})
        takeArrivalStep(*step, true, transfer.number());
    EXPECT_EQ(sum("KCSL", "BMBM = '03' and HWBH = ''"), 6);
}

// They were sent at the selling price, and come back at whatever price.
TEST_P(Moves, GoodsThatComeBackCostWhatTheyCostBefore) {
    // The branch holds the six at 72, yet on their return 01 must get back the 16 they cost it,
    // whatever level the return names. Otherwise the markup would stay in its stock value.
    FormDM->TransferNeedsReceipt = false;
    run->execute("update BM_YP set HWBH = 'A9'");
    for (const QString level : {"成本价", "零售价"}) {
        Transfer transfer, back;
        sendSix(transfer);
        ASSERT_EQ(audit(transfer), "");
        EXPECT_EQ(sum("KCJE", "BMBM = '02'"), 72);
        EXPECT_EQ(sum("KCSL", "BMBM = '02' and HWBH = 'A9'"), 6) << "the drug's own shelf";
        sendBack(back, level, 6);
        ASSERT_EQ(audit(back), "");
        EXPECT_EQ(sum("KCJE", "BMBM = '01'"), 40) << level.toStdString();
        ASSERT_EQ(unaudit(back), "");
        // Changes the level and types the batch again after a cancelled audit. Both recalculate
        // the line, and neither may lose the knowledge of what the goods cost before.
        back.enter("SYJG", "批发价", asker);
        type(back, back.lines.at(0), "SCPH", back.lines.at(0).text("SCPH"));
        ASSERT_EQ(audit(back), "");
        EXPECT_EQ(sum("KCJE", "BMBM = '01'"), 40) << "corrected in the same window";
        // The whole 72 leaves the branch with the goods, and 01 is back at 40, so the second level
        // starts from the same stock without any unaudit.
        EXPECT_EQ(sum("KCJE", "BMBM = '02'"), 0);
    }
    // A new transfer must take today's retail price. The price at which the six were once sent
    // applies to goods returning from the branch, not to others of the same batch.
    run->execute("update BM_YP set LSJ = 13");
    Transfer again;
    sendSix(again);
    EXPECT_EQ(again.lines.at(0).number("DJ"), 13) << "they aren't the branch's";
}

// A transfer with negative quantities is another way to bring goods back. Both departments have to
// be booked with the values of the first transfer, not with today's average cost.
TEST_P(Moves, WhatANegativeQuantityTakesBackLeavesNoValueBehind) {
    FormDM->TransferNeedsReceipt = false;
    for (const QString level : {"成本价", "零售价"}) {
        Transfer transfer, back;
        sendSix(transfer);
        transfer.enter("SYJG", level, asker);
        ASSERT_EQ(audit(transfer), "");
        // Makes the 8 remaining boxes of B2 dearer, from 24 to 32, or 4 a box. The two that come
        // back must still count 6: 10 + 32 + 6 = 48, where today's cost would give 50.
        run->execute("update KC_KCDTB set KCJE = KCJE + 8, CBJJ = (KCJE + 8) / KCSL where BMBM = '01' and "
                     "SCPH = 'B2'");
        back.startNew();
        back.enter("DRBMBM", "02", asker);
        for (const auto& [batch, quantity] : {std::pair("B1", "-4"), {"B2", "-2"}}) {
            back.enterDrug("A1", DrugEntry::Scanned, asker);
            type(back, back.lines.current(), "SCPH", batch);
            type(back, back.lines.current(), "SL", quantity);
        }
        ASSERT_EQ(audit(back), "");
        EXPECT_EQ(sum("KCJE", "BMBM = '02'"), 0) << level.toStdString();
        EXPECT_EQ(sum("KCJE", "BMBM = '01'"), 48) << level.toStdString();
        // Takes the extra 8 off again, so that the next level starts from 40.
        run->execute("update KC_KCDTB set KCJE = 30, CBJJ = 3 where BMBM = '01' and SCPH = 'B2'");
    }
}

// The receipt has 3 boxes for 10 and one free box of the same batch. When all four return, their
// price must be spread over them, not copied from either line.
TEST_P(Moves, FreeBoxesMakeNoOthersFree) {
    FormDM->TransferNeedsReceipt = false;
    run->execute("insert into RKD_ZB (ID, RQ, SH) values ('R', ?, 'T')", {FormDM->BusinessDate});
    // The amount of 10 isn't 3 times the price of 3, so the last check also shows that the amount
    // paid counts, not price times quantity.
    run->execute("insert into RKD_MX (ID, XH, YPBM, SCPH, YXQZ, SL, DJ, JE) values "
                 "('R', 1, 'A1', 'B1', ?, 3, 3, 10), ('R', 2, 'A1', 'B1', ?, 1, 0, 0)",
                 {FormDM->BusinessDate.addDays(400), FormDM->BusinessDate.addDays(400)});
    Transfer transfer, back;
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    // Answers no to being asked whether to add the same receipt again. The second copy then adds
    // nothing, and the two lines remain.
    asker.yes = false;
    for (int time = 1; time <= 2; ++time)
        transfer.copyReceipt("R", asker);
    ASSERT_EQ(transfer.lines.count(), 2) << "nobody wants the same goods twice";
    ASSERT_EQ(audit(transfer), "");
    back.startNew();
    back.enter("DCBMBM", "02", asker);
    back.enter("JBRBM", FormDM->UserCode, asker);
    back.enter("DRBMBM", "01", asker);
    back.enterScan("6901", asker);
    back.enterScan("+4", asker);
    EXPECT_EQ(back.head().number("ZJE"), 10) << "all together cost what was paid";
}

// A line copied from a receipt costs what that receipt says, here 9. Typing another quantity
// breaks this tie, and the line goes over to the cost of its batch in stock.
TEST_P(Moves, AQuantityTypedOverThatOfAReceiptLeavesAtWhatItsBatchCosts) {
    run->execute("insert into RKD_ZB (ID, RQ, SH) values ('R', ?, 'T')", {FormDM->BusinessDate});
    run->execute("insert into RKD_MX (ID, XH, YPBM, SCPH, YXQZ, SL, DJ, JE) values "
                 "('R', 1, 'A1', 'B1', ?, 5, 9, 45)",
                 {FormDM->BusinessDate.addDays(400)});
    // Read from stock before anything is copied: 2.5, so two boxes come to 5 and not to 18.
    const double cost = stock("A1", "B1").number("CBJJ");
    Transfer transfer;
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    transfer.copyReceipt("R", asker);
    EXPECT_EQ(transfer.lines.at(0).number("CBJJ"), 9);
    transfer.enter(transfer.lines.at(0), "SL", "2", asker);
    EXPECT_EQ(transfer.lines.at(0).number("CBJJ"), cost);
    EXPECT_EQ(transfer.lines.at(0).number("JE"), 2 * cost);
}

// The first transfer used up B1, so the copy has to be served from B2 alone. The second attempt
// must still recognise the goods as copied, although their batches differ from those of the
// source; otherwise the quantity would be 12.
TEST_P(Moves, AnotherTransferIsCopiedOnceWhateverBatchesServeIt) {
    Transfer sent, again;
    sendSix(sent); // all of B1
    ASSERT_EQ(audit(sent), "");
    again.startNew();
    again.enter("DRBMBM", "02", asker);
    asker.yes = false;
    for (int time = 1; time <= 2; ++time)
        again.copyQuantities("DBD_MX", sent.number(), asker);
    EXPECT_EQ(again.head().number("ZSL"), 6);
}

// The branch has bought the same batch for more.
TEST_P(Moves, NothingIsEarnedOnGoodsThatCameAtTheirCost) {
    // Goods that were sent at cost have no markup to take off on their return. They leave the
    // branch at its own average, even if purchases there have changed it.
    FormDM->TransferNeedsReceipt = false;
    for (const QString level : {"成本价", "零售价"}) {
        Transfer transfer, back;
        sendSix(transfer);
        transfer.enter("SYJG", Transfer::atCost, asker);
        ASSERT_EQ(audit(transfer), "");
        // As if the branch had bought four more boxes for 20: with the 4 that came for 10 it now
        // has 8 worth 30.
        run->execute("update KC_KCDTB set KCSL = 8, KYSL = 8, KCJE = 30, CBJJ = 3.75 "
                     "where BMBM = '02' and SCPH = 'B1'");
        sendBack(back, level, 8);
        ASSERT_EQ(audit(back), "");
        // 01 kept 24 after sending 16 and receives the full 30. The branch is left with its two
        // boxes of B2, worth 6.
        EXPECT_EQ(sum("KCJE", "BMBM = '01'"), 24 + 30) << level.toStdString();
        EXPECT_EQ(sum("KCJE", "BMBM = '02'"), 6);
        ASSERT_EQ(unaudit(back) + unaudit(transfer), "");
    }
}

// "%" matches all categories. After one line is removed, adding again must bring back just that
// one, so that the cost is the whole 40 once and not a batch twice.
TEST_P(Moves, AWholeStorehouseIsTransferred) {
    Transfer transfer;
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    transfer.addCategory("%", asker);
    transfer.lines.remove(transfer.lines.at(1));
    transfer.addCategory("%", asker);
    EXPECT_EQ(transfer.lines.count(), 2) << "what is on a line isn't added again";
    EXPECT_EQ(transfer.head().number("ZCB"), 40);
}

// Shares of cost must add up to 100. A share left open is filled with the remainder when saving,
// 100 - 33.4 = 66.6, while a typed one is only checked: 33.4 + 66 is refused.
TEST_P(Moves, ADefinitionSharesTheWholeCost) {
    Dataset definition;
    definition.open(*FormDM->MainConnection, "YP_SPLIT", "YPBM = 'A1'");
    const Row first = definition.append(), second = definition.append();
    first.set("SPLIT_YPBM", "A2");
    EXPECT_EQ(refusalOf([&] { saveDefinition(definition, "A1"); }), "当前行的[数量]还没有填写呢！");
    first.set("SPLIT_NUM", 10);
    first.set("CBBL", 33.4);
    second.set("SPLIT_YPBM", "M1");
    second.set("SPLIT_NUM", 5);
    saveDefinition(definition, "A1");
    EXPECT_EQ(run->value("select CBBL from YP_SPLIT where YPBM = 'A1' and SPLIT_YPBM = 'M1'"), 66.6);
    second.set("CBBL", 66);
    EXPECT_EQ(refusalOf([&] { saveDefinition(definition, "A1"); }), "[分摊成本比例]的合计不等于100！");
}

// Opens one box of B2, worth 3, into two articles. Before that the batch is refused while stopped
// and again when expired, each time at audit, since a chosen batch may be entered.
TEST_P(Moves, UnpackingKeepsEveryCentAndAvoidsStoppedBatches) {
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) "
                 "values ('A1', 'A2', 10, 33.5), ('A1', 'M1', 5, 66.5)");
    run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'B1'");
    Unpacking unpacking("01");
    unpacking.startNew();
    unpacking.enter("YPBM", "A1", asker);
    unpacking.enter("SCPH", "B1", asker);
    EXPECT_EQ(audit(unpacking), "当前行的药品已经停售！");
    run->execute("update KC_KCDTB set ZT = 0, YXQZ = ? where SCPH = 'B1'",
                 {FormDM->BusinessDate.addDays(-1)});
    EXPECT_EQ(audit(unpacking), "当前行的药品已过期！");
    // Entering the drug again makes the document choose a batch itself, and it passes over the
    // expired B1 in favour of B2.
    unpacking.enter("YPBM", "A1", asker);
    const QDate corrected = FormDM->BusinessDate.addDays(90);
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'B2'", {corrected});
    ASSERT_EQ(audit(unpacking), "");
    EXPECT_EQ(stock("A2", "B2").date("YXQZ"), corrected);
    EXPECT_EQ(stock("A2", "B2").number("KCSL"), 10);
    // The shares are 3 * 33.5% = 1.005 and 3 * 66.5% = 1.995. Rounded separately they come to
    // 3.01, so one part has to take what the other leaves.
    EXPECT_EQ(stock("A2", "B2").number("KCJE"), 1) << "1.01 and 2.00 would be a cent too much";
    EXPECT_EQ(stock("M1", "B2").number("KCJE"), 2);
    ASSERT_EQ(unaudit(unpacking), "");
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 30);
}

// Changing the storehouse of an open assembly or unpacking looks up batches and costs again, but
// what was entered must stay: quantities, the fee and the material scanned in addition.
TEST_P(Moves, AnotherStorehouseTakesNothingOffKitsAndPackages) {
    // A2 is a kit of 3 A1 and 1 N1. N1 has no stock here, so its cost can come only from the
    // purchase price set next.
    run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('A2', 'A1', 3), ('A2', 'N1', 1)");
    run->execute("update BM_YP set JJ = 5 where BM = 'N1'");
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'A2', 10, 100)");
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T'), "
                 "('0103', '空库', '01', 'T')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'M1', '', 9, 9, 9, 1), ('01', '0102', 'M1', '', 9, 9, 18, 2), "
                 "('01', '0102', 'A1', 'B3', 9, 9, 36, 4)");
    Assembly assembly;
    assembly.startNew();
    assembly.enter("CKBM", "0101", asker);
    assembly.enter("YPBM", "A2", asker);
    assembly.enter("FY", "0.7", asker);
    assembly.enterScan("6903", asker);
    assembly.enterScan("+2", asker);
    // Three A1 at 2.5, N1 at 5, two M1 at 1 and the fee: 15.2. In 0102 the same quantities cost 4
    // and 2 apiece, and N1 and the fee are unchanged, which gives 21.7.
    EXPECT_EQ(assembly.head().number("JE"), 3 * 2.5 + 5 + 2 + 0.7);
    assembly.enter("CKBM", "0102", asker);
    EXPECT_EQ(assembly.head().number("JE"), 3 * 4 + 5 + 2 * 2 + 0.7);

    Unpacking unpacking;
    unpacking.startNew();
    unpacking.enter("CKBM", "0101", asker);
    unpacking.enter("YPBM", "A1", asker);
    unpacking.enter("SL", "3", asker);
    // 0103 has no A1 at all, so the change is refused; the entered 3 must outlive this failed
    // attempt as well as the successful one after it.
    EXPECT_EQ(refusalOf([&] { unpacking.enter("CKBM", "0103", asker); }), "该药品可用库存数量为零！");
    unpacking.enter("CKBM", "0102", asker);
    EXPECT_EQ(unpacking.head().number("SL"), 3);
    EXPECT_EQ(unpacking.lines.at(0).number("SL"), 30);
}

// M1 has neither a batch number nor an expiry date, and its ten pieces must still be found by a
// later scan and booked out.
TEST_P(Moves, PiecesOfPackagesWithoutBatchesCanBeSold) {
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('M1', 'A2', 10, 100)");
    run->execute("update BM_YP set YXQX = 30 where BM = 'A2'");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) "
                 "values ('01', '0101', 'M1', '', 5, 5, 10, 2)");
    Unpacking unpacking("01");
    unpacking.startNew();
    unpacking.enter("YPBM", "M1", asker);
    ASSERT_EQ(audit(unpacking), "");
    SimpleStockDocument loss(lossKind);
    loss.startNew();
    loss.enterScan("6902", asker);
    loss.enterScan("+4", asker);
    ASSERT_EQ(audit(loss), "");
    EXPECT_EQ(sum("KCSL", "YPBM = 'A2'"), 6);
    // Four of the ten pieces are gone, so taking the unpacking back would leave -4. It is refused,
    // not booked partly.
    EXPECT_TRUE(unaudit(unpacking).contains("将为负数"));
}

// Two kits use six boxes of A1: 4 * 2.5 + 2 * 3 = 16, plus a fee of 0.5 each makes 17, or 8.5 a
// kit. The total rises by the fee of 1 alone, from 40 to 41.
TEST_P(Moves, AKitCostsItsComponentsAndTheFee) {
    run->execute("update BM_YP set FY = 0.5, YXQX = 30 where BM = 'A2'");
    run->execute("insert into YP_ASS (YPBM, ASS_YPBM, ASS_NUM) values ('A2', 'A1', 3)");
    Assembly assembly;
    assembly.startNew();
    assembly.enter("YPBM", "A2", asker);
    assembly.enter("SL", "2", asker);
    EXPECT_EQ(assembly.head().date("YXQZ"), FormDM->BusinessDate.addDays(30));
    // The proposed expiry is the business date plus the kit's 30 days. It is overtyped with one
    // later than the parts allow, and audit then cuts it down to that of the part that expires
    // first.
    assembly.enter("YXQZ", FormDM->BusinessDate.addDays(900).toString(Qt::ISODate), asker);
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'B1'", {FormDM->BusinessDate.addDays(390)});
    ASSERT_EQ(audit(assembly), "");
    const RowView kit = stock("A2", FormDM->BusinessDate.toString("yyyyMMdd"));
    EXPECT_EQ(kit.number("CBJJ"), 8.5);
    EXPECT_EQ(kit.date("YXQZ"), FormDM->BusinessDate.addDays(390)) << "as the first of its parts";
    EXPECT_EQ(sum("KCJE"), 41);
    ASSERT_EQ(unaudit(assembly), "");
    EXPECT_EQ(sum("KCJE"), 40);
    run->execute("update KC_KCDTB set YXQZ = ? where SCPH = 'B1'", {FormDM->BusinessDate.addDays(-1)});
    EXPECT_TRUE(audit(assembly).contains("已过期"));
}

// The stopped batch now lies in another storehouse, so the overage creates a new row in 0101. That
// row must still be stopped, or the goods could be sold from there.
TEST_P(Moves, AnOverageEscapesNeitherAStopNorTheRulesOfItsCells) {
    run->execute("update KC_KCDTB set ZT = 1, CKBM = '0102' where SCPH = 'B1'");
    SimpleStockDocument overage(overageKind);
    overage.startNew();
    overage.enterScan("6901", asker);
    // The refused quantity leaves the scanned 1 in place, which is what the last check counts.
    EXPECT_EQ(refusalOf([&] { overage.enterScan("+2.5555", asker); }),
              "对于[数量]的值[2.5555],其小数部分超出允许范围！");
    // The blanks around the number must be trimmed, or the batch would count as a new one and its
    // stop would be missed.
    type(overage, overage.lines.at(0), "SCPH", " B1 ");
    type(overage, overage.lines.at(0), "YXQZ", "2030-01-01");
    ASSERT_EQ(audit(overage), "");
    EXPECT_EQ(sum("KCSL", "CKBM = '0101' and SCPH = 'B1' and ZT = 1"), 1);
}

// A code's movements are rows in JG_JGDTB: ZT 1 brings it into a department and 2 takes it out.
// Auditing a transfer writes one of each, and cancelling removes them, unless the code has moved
// on since.
TEST_P(Moves, ACodeTravelsWithItsPackAndComesBack) {
    FormDM->TransferNeedsReceipt = false;
    const QString code = "81234560000000000001";
    run->execute("insert into JG_JGDTB (DJLX, DJID, YPBM, SCPH, CODE, BMBM, ZT, SH) values ('RKD', '1', "
                 "'A1', 'B2', ?, '01', 1, 'T')",
                 {code});
    const auto audited = [&](const QString& where) {
        return run->value("select count(*) from JG_JGDTB where SH = 'T' and " + where).toInt();
    };
    Transfer transfer;
    transfer.startNew();
    transfer.enter("DRBMBM", "02", asker);
    transfer.enterScan(code, asker);
    ASSERT_EQ(audit(transfer), "");
    // A scan of the drug alone would take B1, which expires first; the code leads to the batch it
    // was received with.
    EXPECT_EQ(sum("KCSL", "BMBM = '02' and SCPH = 'B2'"), 1);
    EXPECT_EQ(audited("DJLX = 'DCD' and BMBM = '01' and ZT = 2"), 1);
    EXPECT_EQ(audited("DJLX = 'DRD' and BMBM = '02' and ZT = 1"), 1);
    Transfer again;
    again.startNew();
    again.enter("DRBMBM", "02", asker);
    EXPECT_TRUE(refusalOf([&] { again.enterScan(code, asker); }).contains("不在本部门的库存中"));
    SimpleStockDocument loss(lossKind);
    loss.startNew();
    loss.enter("BMBM", "02", asker);
    loss.enter("JBRBM", FormDM->UserCode, asker);
    loss.enterScan(code, asker);
    EXPECT_EQ(audit(loss), "");
    // With equal numbers the two documents differ only in their kind. Cancelling the loss must
    // therefore remove codes by kind and number together, or it would take those of the transfer
    // too.
    EXPECT_EQ(loss.number(), transfer.number()) << "each kind counts for itself";
    EXPECT_EQ(unaudit(loss), "");
    const QString sale = "insert into JG_JGDTB (DJLX, DJID, YPBM, SCPH, CODE, BMBM, ZT, SH, SJ) values "
                         "('XSD', '1', 'A1', 'B2', ?, '02', 2, 'T', ?)";
    // The sale is dated a day ahead, so that it is later than the transfer's own movement,
    // whatever the clock's precision.
    run->execute(sale, {code, FormDM->MainConnection->now().addDays(1)});
    EXPECT_TRUE(unaudit(transfer).contains("已出库")) << "the branch has sold it";
    run->execute("delete from JG_JGDTB where DJLX = 'XSD'");
    ASSERT_EQ(unaudit(transfer), "");
    EXPECT_EQ(audited("DJLX <> 'RKD'"), 0);
}

// When a quantity was typed first, scanned packs are matched to the boxes already counted: they
// record their codes without raising the quantity. A further line starts when the batch differs or
// the counted boxes are used up.
TEST_P(Moves, APackThatItsLineHasCountedOnlyLeavesItsCodeThere) {
    // The drug's ID is the start of its codes. This is how an incoming document recognises packs
    // that no stock record knows yet.
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    const auto pack = [](int number) { return QString("8123456000000000000%1").arg(number); };
    for (const auto& [number, batch] : {std::pair(1, "B1"), {2, "B1"}, {3, "B2"}})
        run->execute("insert into JG_JGDTB (DJLX, DJID, YPBM, SCPH, CODE, BMBM, ZT, SH) values ('RKD', '1', "
                     "'A1', ?, ?, '01', 1, 'T')",
                     {batch, pack(number)});
    GoodsReceipt receipt;
    PurchaseReturn back;
    Transfer transfer;
    SimpleStockDocument loss(lossKind);
    Arrival acceptance(acceptanceKind);
    for (GoodsDocument* document : QList<GoodsDocument*>{&receipt, &acceptance, &back, &transfer, &loss}) {
        const bool isIncoming = document == &receipt || document == &acceptance;
        document->startNew();
        if (document == &transfer)
            transfer.enter("DRBMBM", "02", asker);
        document->enterScan("6901", asker);
        document->enterScan("+3", asker);
        // Outgoing documents need packs in stock, 1 and 2 of B1 and 3 of B2. Incoming ones need
        // packs not yet there, so they use 5 to 8.
        const int first = isIncoming ? 5 : 1;
        for (int number : {first, first + 1})
            document->enterScan(pack(number), asker);
        EXPECT_EQ(document->lines.count(), 1) << document->kind.code.toStdString();
        EXPECT_EQ(document->lines.at(0).number("SL"), 3);
        // The acceptance keeps no codes of its own, yet it must still notice a repeated pack
        // below.
        EXPECT_EQ(document->codes.count(), document == &acceptance ? 0 : 2);
        document->enterScan(pack(first + 2), asker);
        // For incoming goods this is the third of three counted boxes and fits the line. For
        // outgoing ones pack 3 belongs to B2 and can't go on the line of B1.
        EXPECT_EQ(document->lines.count(), isIncoming ? 1 : 2) << "of another batch";
        EXPECT_EQ(refusalOf([&] { document->enterScan(pack(first), asker); }), "该电子监管码重复(已扫过)！");
        if (isIncoming) {
            document->enterScan(pack(8), asker);
            EXPECT_EQ(document->lines.count(), 2) << "more than were counted";
        }
    }
}

// The saved line's one box came from a pack itself. After reopening, a second pack must be added
// to it and not be taken for the code of the box already counted.
TEST_P(Moves, APackScannedOnAReopenedAcceptanceIsAnotherOne) {
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    Arrival begun(acceptanceKind), goesOn(acceptanceKind);
    begun.startNew();
    begun.enterScan("81234560000000000001", asker);
    const Row line = begun.lines.at(0);
    line.set("SCPH", "B1");
    line.set("YXQZ", FormDM->BusinessDate.addYears(1));
    begun.enter("DWBM", "10001", asker);
    begun.save(SaveMode::Button);
    goesOn.open(begun.number());
    goesOn.enterScan("81234560000000000002", asker);
    EXPECT_EQ(goesOn.lines.sum("SL"), 2);
}

// A loss and an unpacking both take a pack's code out of stock, so neither pack may be scanned
// again. Cancelling the unpacking makes its pack available once more.
TEST_P(Moves, APackThatIsLostOrOpenedIsNoLongerInStock) {
    const QString lost = "81234560000000000001", opened = "81234560000000000002";
    for (const QString& code : {lost, opened})
        run->execute("insert into JG_JGDTB (DJLX, DJID, YPBM, SCPH, CODE, BMBM, ZT, SH) values ('RKD', '1', "
                     "'A1', 'B2', ?, '01', 1, 'T')",
                     {code});
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM, SPLIT_NUM, CBBL) values ('A1', 'A2', 10, 100)");
    SimpleStockDocument loss(lossKind), again(lossKind);
    loss.startNew();
    loss.enterScan(lost, asker);
    EXPECT_EQ(loss.lines.at(0).text("SCPH"), "B2") << "the pack's own batch";
    ASSERT_EQ(audit(loss), "");
    Unpacking unpacking;
    unpacking.startNew();
    // The field for the drug accepts a pack's code as well and takes both drug and batch from it.
    unpacking.enter("YPBM", opened, asker);
    EXPECT_EQ(unpacking.head().text("SCPH"), "B2");
    ASSERT_EQ(audit(unpacking), "");
    again.startNew();
    for (const QString& code : {lost, opened})
        EXPECT_TRUE(refusalOf([&] { again.enterScan(code, asker); }).contains("已出库"));
    ASSERT_EQ(unaudit(unpacking), "");
    EXPECT_EQ(refusalOf([&] { again.enterScan(opened, asker); }), "");
}

// The user gets rights to his department and to some documents, but no others. Whether the entry
// is refused or ignored is left open, as the result is dropped; what counts is that the cost stays
// at B1's 2.5.
TEST_P(Moves, NobodyTypesACostThatHeMayNotSee) {
    FormDM->UserLoginName = "keeper";
    FormDM->OtherRights = "";
    FormDM->DeptRights = "'01'";
    FormDM->DocumentRights = "'BSD1','BSD2'";
    SimpleStockDocument loss(lossKind);
    loss.startNew();
    loss.enterScan("6901", asker);
    asker.yes = false;
    refusalOf([&] { loss.enterScan("0.01", asker); });
    EXPECT_EQ(loss.lines.at(0).number("DJ"), 2.5);
}

// Run by each of the competing workers. It gets ready first and then waits for the others, so that
// the acceptances start together. The brackets turn success into "[]", which can be told from a
// worker that returned nothing.
const Worker acceptWorker("accept", [](const QStringList& words) {
    const WorkerRun run(words);
    Worker::awaitOthers();
    return "[" + refusalOf([&] { takeArrivalStep(acceptanceStep, true, words[2]); }) + "]";
});

// Four workers accept the same received transfer. Exactly one may succeed, and the branch must
// hold 6 boxes; each further booking would add another 6.
TEST_P(Moves, OneOfSeveralWorkstationsAcceptsATransfer) {
    FormDM->TransferNeedsReceipt = true;
    Transfer transfer;
    sendSix(transfer);
    ASSERT_EQ(audit(transfer), "");
    takeArrivalStep(receiptStep, true, transfer.number());
    const QStringList told =
        acceptWorker.runTogether(QList<QStringList>(4, addressOf(run->set) << transfer.number()));
    EXPECT_EQ(told.count("[]"), 1);
    EXPECT_EQ(sum("KCSL", "BMBM = '02'"), 6);
}

} // namespace
