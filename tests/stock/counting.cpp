/*
 * Tests how counted and opening figures reach the stock, the partners and the accounts. Most of
 * them put stock rows in by SQL, let a count list the book, type what was found, audit it and read
 * the row back. Others fill the count sheet of a storehouse, which has to be saved before a count
 * can generate its lines from it, and follow when the sheet is used up. The last ones do the same
 * with opening stock and opening debts. Several objects on one number or one storehouse stand for
 * several people: each works on what it had loaded, and saving makes them meet.
 */
#include "masterdata/pickers/importrows.h"
#include "stock/counting/countsheet.h"
#include "stock/counting/stocktaking.h"
#include "stock/opening/opening.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

namespace {

struct Counting : DocumentTest {
    // Two batches of 10 at 3 apiece, each worth 30; the quantities and amounts expected below are
    // worked out from these.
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
    // Lists both batches without selecting them, which is why the audit finds nothing to book.
    // Typing a quantity selects its line.
    count.generateFromBook({});
    EXPECT_EQ(audit(count), "还没有填写盘点药品明细呢！");
    ASSERT_EQ(count.lines.count(), 2);
    type(count, count.lines.at(1), "SPSL", "8");
    count.save(SaveMode::BeforeAudit);
    // The book moves after the list was made: the difference of 8 to the 10 on the line would no
    // longer be right, so the booking must refuse. write() is called directly to see the exception
    // itself.
    run->execute("update KC_KCDTB set KCSL = 9");
    EXPECT_THROW(count.write(Posting::Audit), LineRefusal);
    run->execute("update KC_KCDTB set KCSL = 10 where KCSL = 9");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 8);
    // 8 pieces at 3; the other batch wasn't selected and has no part in it.
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 24);
    ASSERT_EQ(unaudit(count), "");
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 10);
    // Switching the comparison with the book off is good for one document, and startNew() has to
    // switch it on again.
    count.checksBook = false;
    count.startNew();
    EXPECT_TRUE(count.checksBook) << "that was for one count";
}

TEST_P(Counting, TwoPeopleWhoCountIntoOneListSeeAllOfIt) {
    stockTwoBatches();
    Stocktaking count, hers, his;
    count.startNew();
    count.generateFromBook({});
    type(count, count.lines.at(0), "SPSL", "10");
    count.save(SaveMode::Button);
    // Both open the list before either has saved. His window therefore doesn't know her 9, and the
    // totals in the head have to come from the stored lines: 0 becomes -1 through her 9 and -3
    // through his 8, at 3 apiece -9.
    hers.open(count.number());
    his.open(count.number());
    type(hers, hers.lines.at(0), "SPSL", "9");
    hers.save(SaveMode::Button);
    type(his, his.lines.at(1), "SPSL", "8");
    his.save(SaveMode::Button);
    count.open(count.number());
    EXPECT_EQ(count.head().number("ZSL"), -3);
    EXPECT_EQ(count.head().number("ZJE"), -9);
}

// A later count corrects nothing that nobody has typed into it.
TEST_P(Counting, WhatIsReadOnTheBoxCorrectsTheBook) {
    stockTwoBatches();
    run->execute("update KC_KCDTB set YXQZ = '2030-01-01', HWBH = 'H1'");
    Stocktaking count, other;
    // Both lists are made while the book still says 2030-01-01 and H1, so the second one holds
    // outdated values as soon as the first is booked.
    for (Stocktaking* each : {&count, &other}) {
        each->startNew();
        each->generateFromBook({});
    }
    type(count, count.lines.at(0), "YXQZ", "2029-05-31");
    type(count, count.lines.at(1), "HWBH", "H2");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B1").date("YXQZ"), QDate(2029, 5, 31));
    EXPECT_EQ(stock("A1", "B1").text("HWBH"), "H1");
    EXPECT_EQ(stock("A1", "B2").text("HWBH"), "H2");
    // Selects its lines without typing anything. Were the values on them written back, the old
    // date and the old place would return.
    other.selectAll(true);
    ASSERT_EQ(audit(other), "");
    EXPECT_EQ(stock("A1", "B1").date("YXQZ"), QDate(2029, 5, 31));
    EXPECT_EQ(stock("A1", "B2").text("HWBH"), "H2");
}

TEST_P(Counting, WhereElseABatchHasTheOldExpiryIsTold) {
    stockTwoBatches();
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '二店', '*')");
    run->execute("insert into YP_SPLIT (YPBM, SPLIT_YPBM) values ('A1', 'A2')");
    // Two of these rows must be told: the same batch in the other department, and the same batch
    // of A2, which is linked to A1 as a split pack. B2 in the other department is a different
    // batch, and the row in 0202 has nothing left.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL) values "
                 "('02', '0201', '二店仓', 'A1', 'B1', 5), ('01', '0101', '中心仓', 'A2', 'B1', 9), "
                 "('02', '0201', '二店仓', 'A1', 'B2', 5), ('02', '0202', '旧仓', 'A1', 'B1', 0)");
    run->execute("update KC_KCDTB set YXQZ = '2030-01-01'");
    // An asker of its own, so that it hears nothing but what this audit says.
    ScriptedAsker listener;
    Stocktaking count;
    count.startNew();
    count.generateFromBook({});
    type(count, count.lines.at(0), "YXQZ", "2029-05-31");
    ASSERT_TRUE(count.post(Posting::Audit, listener));
    ASSERT_EQ(listener.heard.size(), 1);
    EXPECT_TRUE(listener.heard[0].endsWith("：\n\n本店 中心仓：[" +
                                           run->value("select MC from BM_YP where BM = 'A2'").toString() +
                                           "](B1) 2030-01-01\n二店 二店仓：[阿莫西林胶囊](B1) 2030-01-01"))
        << listener.heard[0].toStdString();
}

TEST_P(Counting, TwoCountOnOneSheetAndNeitherDropsTheOthersLines) {
    stockTwoBatches();
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) "
                 "values ('01', '0101', 'A1', 'B3', 10, 10, 30, 3)");
    Stocktaking hers;
    hers.startNew();
    hers.generateFromBook({});
    hers.save(SaveMode::Button);
    Stocktaking his, late, later;
    // All three windows are opened before anything is counted, so each shows three lines without a
    // quantity.
    for (Stocktaking* count : {&his, &late, &later})
        count->open(hers.number());
    type(hers, hers.lines.at(0), "SPSL", "8");
    hers.save(SaveMode::Button);
    type(his, his.lines.at(1), "SPSL", "9");
    his.save(SaveMode::Button);
    const QString counted = "select count(*) from PDD_MX where SPSL in (8, 9)";
    EXPECT_EQ(run->value(counted).toInt(), 2);
    // His 9 is already stored on this line. That the 10 equals the book doesn't make it harmless:
    // storing it would drop his count, so the save refuses and both counted lines remain.
    type(late, late.lines.at(1), "SPSL", "10"); // as in the book
    EXPECT_THROW(late.save(SaveMode::BeforeAudit), Failure);
    EXPECT_EQ(run->value(counted).toInt(), 2);
    // Nobody else has touched the third line, so the 7 is stored. The save before the audit throws
    // all the same, while this window still lacks the 8 and the 9.
    type(later, later.lines.at(2), "SPSL", "7");
    EXPECT_THROW(later.save(SaveMode::BeforeAudit), Failure);
    EXPECT_EQ(run->value("select count(*) from PDD_MX where SPSL = 7").toInt(), 1)
        << "what was typed is stored";
}

TEST_P(Counting, ALostServerTakesNoCountedLinesAlong) {
    stockTwoBatches();
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0109', '小库', '01', 'T')");
    Stocktaking count;
    count.startNew();
    count.enter("CKBM", "0101", asker);
    count.generateFromBook({});
    // Changing the storehouse would drop the lines listed for the old one, and then the connection
    // breaks. wholly() has to undo the change in the window as well, so both lines are still there
    // and the next field can be filled in.
    const auto leave = [&] {
        count.enter("CKBM", "0109", asker);
        throw DatabaseFailure(DatabaseFailure::ConnectionLost, "");
    };
    EXPECT_THROW(count.wholly(leave), DatabaseFailure);
    count.enter("BZ", "二楼", asker);
    EXPECT_EQ(count.lines.count(), 2);
}

TEST_P(Counting, ATotalHasTheDecimalsOfItsQuantities) {
    run->execute("update GG_TB_XS set XSW = 3 where MC = '数量'");
    // The decimals are changed by SQL, so the options have to be loaded again before the document
    // uses them. 12.125 - 10 is 2.125, which two decimals would cut.
    FormDM->LoadOptions();
    stockTwoBatches();
    Stocktaking count;
    count.startNew();
    count.generateFromBook({});
    type(count, count.lines.at(0), "SPSL", "12.125");
    EXPECT_EQ(count.head().number("ZSL"), 2.125);
}

// Staff answer for what is missing at the selling price.
TEST_P(Counting, StockMovesByCostWhateverPriceStaffAnswerFor) {
    stockTwoBatches();
    run->execute("update GG_XTBL set DJ_PDD = '零售价'");
    Stocktaking count;
    count.startNew();
    count.generateFromBook({});
    type(count, count.lines.at(0), "SPSL", "0");
    // The 10 missing pieces are charged at 12 each. The stock, however, loses the 30 they cost, or
    // its value would end up at -90 instead of 0.
    EXPECT_EQ(count.lines.at(0).number("PDE"), -120);
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
}

TEST_P(Counting, ABatchThatWasSoldBeforeItsDeliveryIsCountedAtWhatItCost) {
    // The cost price in the rows is 0, so it has to follow from the amount: -9.3 for -3 pieces is
    // 3.1 each. Counting 0 adds 3 pieces and 9.3. Counting 7 adds 10 pieces and 31, which leaves
    // 21.7 for 7, again 3.1.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('01', '0101', 'A1', 'B1', -3, -3, -9.3, 0), ('01', '0101', 'A1', 'B2', -3, -3, -9.3, 0)");
    Stocktaking count;
    count.startNew();
    count.generateFromBook({.withEmpty = true});
    type(count, count.lines.at(0), "SPSL", "0");
    type(count, count.lines.at(1), "SPSL", "7");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
    EXPECT_EQ(stock("A1", "B2").number("CBJJ"), 3.1);
}

TEST_P(Counting, WhatIsFoundBeforeTheFirstDeliveryCostsWhatTheStockHasCost) {
    stockTwoBatches();
    // Without a purchase price at the drug, the other batches are the source: 2 pieces at 3 make
    // 6.
    run->execute("update BM_YP set JJ = 0");
    Stocktaking count;
    count.startNew();
    count.generateFromBook({});
    type(count, count.lines.at(0), "SCPH", "B9");
    type(count, count.lines.at(0), "YXQZ", "2030-01-01");
    type(count, count.lines.at(0), "SPSL", "2");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B9").number("KCJE"), 6);
}

TEST_P(Counting, WhatWouldBeLostOrCountedTwiceIsAskedAbout) {
    stockTwoBatches();
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '小库', '01', 'T')");
    // A transfer of 5 on its way to this storehouse. The 15 typed below are the 10 in the book and
    // these 5, which would come in a second time with the transfer.
    run->execute("insert into DBD_ZB (ID, RQ, SH, QR, YS, DRBMBM, DRCKBM) values ('D1', ?, 'T', 'T', 'F', "
                 "'01', '0101')",
                 {FormDM->BusinessDate});
    run->execute("insert into DBD_MX (ID, XH, YPBM, YPMC, SL) values ('D1', 1, 'A1', '阿莫西林胶囊', 5)");
    Stocktaking count;
    count.startNew();
    count.enter("CKBM", "0101", asker);
    count.generateFromBook({});
    type(count, count.lines.at(0), "SPSL", "15");
    asker.yes = false;
    // A no has to leave both the storehouse and the two lines as they were.
    EXPECT_FALSE(count.enter("CKBM", "0102", asker));
    EXPECT_EQ(count.lines.count(), 2);
    EXPECT_FALSE(count.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("调拨单(D1)"));
}

TEST_P(Counting, ABatchIsCountedOnceHoweverTheLinesAreSorted) {
    stockTwoBatches();
    Stocktaking count;
    count.startNew();
    count.save(SaveMode::Button); // still without lines
    asker.wanted = "B1";
    // Each scan makes a line of its own, so batch B1 stands there twice. One line says 8 and the
    // other 10, and booking both would correct the same stock row twice.
    for (int i = 0; i < 2; ++i)
        count.enterScan("6901", asker);
    EXPECT_THROW(count.enter(count.lines.at(0), "SPSL", "-1", asker), Failure);
    type(count, count.lines.at(0), "SPSL", "8");
    EXPECT_TRUE(audit(count).contains("的批号[B1]在本单中不止一行")) << "the other line says 10";
    type(count, count.lines.at(1), "SCPH", "B2");
    ASSERT_EQ(audit(count), "");
    // The lines now stand in another order than when they were booked, so taking back mustn't rely
    // on their position.
    count.lines.sort("SCPH", true);
    EXPECT_EQ(unaudit(count), "");
}

TEST_P(Counting, FoundGoodsNeedTheirExpiryDate) {
    stockTwoBatches();
    Stocktaking count;
    count.startNew();
    asker.wanted = "B1";
    count.enterDrug("A1", DrugEntry::Typed, asker);
    const Row line = count.lines.at(0);
    // 4 of 10 is a shortage, which the audit takes without a date. The same 4 under a batch that
    // isn't in stock are new goods, and those need one.
    type(count, line, "SPSL", "4");
    EXPECT_EQ(audit(count), "") << "what is missing needs none";
    ASSERT_EQ(unaudit(count), "");
    type(count, line, "SCPH", "found");
    EXPECT_EQ(audit(count), "当前行的[有效期至]还没有填写呢！");
    type(count, line, "YXQZ", "2030-01-01");
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "found").date("YXQZ"), QDate(2030, 1, 1));
}

TEST_P(Counting, TheLatestBatchesBearTheSheetsDifference) {
    stockTwoBatches();
    CountSheet sheet("01", "0101"), other("01", "0101");
    const QString left = refusalOf([&] {
        // A spreadsheet may hand over a bar code as a number, as in 6901.0. 13 come from the first
        // row, and the two rows of 6901 without a usable quantity make up the other 2, to 15. What
        // can't be used is reported, while the rest is kept.
        sheet.takeTerminalRows(
            {{"条码"}, {6901.0, 13}, {"6902", 6901234567892.0}, {"6901", "x"}, {"unknown"}, {"6901"}}, asker);
    });
    EXPECT_TRUE(left.startsWith("其余已导入，该条码(unknown)")) << left.toStdString();
    EXPECT_TRUE(left.contains("第3行[")) << "a bar code scanned into the quantity";
    sheet.save();
    Stocktaking count;
    count.startNew();
    ASSERT_TRUE(count.generateFromSheet());
    ASSERT_EQ(audit(count), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 10);
    // The book has 20 and the sheet 15. The 5 that are missing are taken from B2, and B1 stays
    // whole.
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 5);

    // Changes the stored quantity of the first drug and starts a new count from it; the result is
    // the refusal, empty if there was none.
    const auto countAgain = [&](const QVariant& counted) {
        sheet.rows.at(0).set("SPSL", counted);
        sheet.save();
        count.startNew();
        return refusalOf([&] { count.generateFromSheet(); });
    };
    // Of the 15 left in the book 4 remain, so 11 are missing: B2 gives its 5 and B1 the other 6.
    ASSERT_EQ(countAgain(4), "");
    ASSERT_EQ(audit(count), "");
    for (const bool clears : {false, true}) {
        CountSheet next("01", "0101");
        asker.yes = clears;
        next.leaveOutUsed(asker);
        EXPECT_EQ(bool(next.rows.find({{"YPBM", "A1"}})), !clears) << "it was used for a count";
    }
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 4);
    EXPECT_EQ(stock("A1", "B2").number("KCSL"), 0);
    EXPECT_EQ(countAgain({}), "还没有填写盘点药品明细呢！") << "what has no quantity isn't counted";
}

TEST_P(Counting, OnlyTheCountThatWasMadeFromTheSheetUsesItUp) {
    stockTwoBatches();
    CountSheet sheet("01", "0101");
    for (const char* code : {"6901", "6902"})
        ASSERT_TRUE(sheet.scan(code, asker));
    sheet.save();
    // Asks a freshly loaded sheet whether the row of A2 is left out as used, so it sees what is
    // stored and not what some object remembers.
    const auto isUsed = [&] {
        CountSheet next("01", "0101");
        next.leaveOutUsed(asker);
        return !next.rows.find({{"YPBM", "A2"}});
    };
    // A count typed by hand for one of the drugs on the sheet. It isn't made from the sheet, so
    // neither booking it nor taking it back may change the sheet's state.
    const auto countBesides = [&](Stocktaking& count) {
        count.startNew();
        count.enterScan("6901", asker);
        type(count, count.lines.at(0), "SCPH", "B1");
        type(count, count.lines.at(0), "SPSL", "1");
        return audit(count);
    };
    Stocktaking other, made, audited;
    ASSERT_EQ(countBesides(other), "");
    EXPECT_FALSE(isUsed()) << "what was counted besides would be lost";
    made.startNew();
    ASSERT_TRUE(made.generateFromSheet());
    // What the sheet counted without stock to match it comes without a batch, and the audit wants
    // one.
    for (int i = 0; i < made.lines.count(); ++i)
        if (made.lines.at(i).isEmpty("SCPH"))
            type(made, made.lines.at(i), "SCPH", "C1");
    // Saved after the list was made, so this row has to stay unused even when that list is booked.
    CountSheet later("01", "0101"); // somebody goes on counting
    ASSERT_TRUE(later.scan("6903", asker));
    later.save();
    run->execute("insert into BM_YP (BM, MC, TM, CB_FLAG) values ('M2', '纱布', '6909', 'M')");
    made.enterScan("6909", asker); // which the sheet lacks
    type(made, made.lines.current(), "SPSL", "1");
    made.save(SaveMode::Button);
    EXPECT_FALSE(isUsed());
    ASSERT_EQ(countBesides(other), "");
    EXPECT_FALSE(isUsed()) << "its count still waits";
    // Another object opens the draft and audits it, so the tie between count and sheet must have
    // been stored with the draft.
    audited.open(made.number());
    ASSERT_EQ(audit(audited), "");
    EXPECT_TRUE(isUsed());
    ASSERT_EQ(unaudit(other), "");
    EXPECT_TRUE(isUsed()) << "or the next count would come on top";
    EXPECT_EQ(run->value("select YSY from PDD_FB where YPBM = 'M1'"), "F");
    // Taking back the count that was made from the sheet sets its rows free for another one.
    ASSERT_EQ(unaudit(audited), "");
    EXPECT_FALSE(isUsed());
}

TEST_P(Counting, WhatIsCountedAfterTheListWasMadeIsAskedAbout) {
    // Loads, scans and saves in a sheet of its own, like two people with one box each.
    const auto scan = [this] {
        CountSheet sheet("01", "0101");
        ASSERT_TRUE(sheet.scan("6903", asker));
        sheet.save();
    };
    scan();
    Stocktaking count;
    count.startNew();
    ASSERT_TRUE(count.generateFromSheet());
    scan();
    asker.yes = false;
    EXPECT_FALSE(count.post(Posting::Audit, asker)) << "the second box would be lost";
    // The refused audit may leave no tie behind. Otherwise a later audit of the draft would mark
    // the second box as used without having booked it.
    EXPECT_EQ(run->value("select count(*) from PDD_FB where ID_PDD <> ''").toInt(), 0)
        << "nor is it when somebody else audits the draft";
    // Made again, the list has both boxes. The asker would still say no, so the audit going
    // through shows that nothing is asked any more.
    ASSERT_TRUE(count.generateFromSheet());
    EXPECT_TRUE(count.post(Posting::Audit, asker));
    EXPECT_EQ(stock("M1", "").number("KCSL"), 2);
}

TEST_P(Counting, WhatWasBookedFromTheSheetIsBookedAgainOnlyWhenItIsMeant) {
    CountSheet sheet("01", "0101");
    ASSERT_TRUE(sheet.scan("6903", asker));
    sheet.save();
    Stocktaking count, next;
    count.startNew();
    ASSERT_TRUE(count.generateFromSheet());
    ASSERT_EQ(audit(count), "");
    // With the book at 0, the piece on the sheet looks like one newly found. What keeps it from
    // being booked again is the mark that it was used.
    run->execute("update KC_KCDTB set KCSL = 0, KYSL = 0"); // sold since
    next.startNew();
    EXPECT_NE(refusalOf([&] { next.generateFromSheet(); }), "");
    EXPECT_TRUE(next.hasUsedCounts());
    next.countUsedAgain(true);
    EXPECT_TRUE(next.generateFromSheet());
    // The permission was for the document before, which was started anew without being booked.
    next.startNew();
    EXPECT_NE(refusalOf([&] { next.generateFromSheet(); }), "") << "nobody has booked it again";
}

TEST_P(Counting, ASheetThatAgreesWithTheBookIsDone) {
    stockTwoBatches();
    CountSheet sheet("01", "0101");
    // 20 is just what both batches have together, so there is no line to generate. The rows still
    // have to be marked as used.
    sheet.takeTerminalRows({{"条码"}, {"6901", 20}}, asker);
    sheet.save();
    Stocktaking count;
    count.startNew();
    ASSERT_FALSE(count.generateFromSheet());
    CountSheet next("01", "0101");
    next.leaveOutUsed(asker);
    EXPECT_FALSE(next.rows.find({{"YPBM", "A1"}})) << "or the next count would come on top";
}

TEST_P(Counting, AServiceOnTheSheetMakesNoStock) {
    CountSheet sheet("01", "0101");
    ASSERT_TRUE(sheet.scan("6904", asker));
    sheet.save();
    Stocktaking count;
    count.startNew();
    EXPECT_FALSE(count.generateFromSheet()) << "nothing would ever take it out again";
}

TEST_P(Counting, OfADrugWithCodesOfTwoStoresTheOneThatIsNamedOrLiesHereIsCounted) {
    stockTwoBatches();
    // A0 comes before A1 by its code but has no stock here, so a scan of the shared bar code must
    // not simply take the first match.
    run->execute("insert into BM_YP (BM, MC, TM) values ('A0', '阿莫西林胶囊', '6901')");
    CountSheet sheet("01", "0101");
    sheet.takeTerminalRows({{"条码"}, {"6901", 5}}, asker);
    EXPECT_EQ(sheet.rows.at(0).text("YPBM"), "A1");
    // A row that names its drug keeps it, even though the other one is in stock.
    const Row named = sheet.appendRow();
    named.set("YPBM", "A0");
    named.set("YPTM", "6901");
    EXPECT_EQ(refusalOf([&] { sheet.completeImported(named); }), "");
}

TEST_P(Counting, WhatIsOutOfUseIsCountedWhereItLies) {
    stockTwoBatches();
    // Both drugs are out of use, but A1 still has 20 in this storehouse and has to be counted. A2
    // has none, so its scan finds nothing.
    run->execute("update BM_YP set QY_FLAG = 'F' where BM in ('A1', 'A2')");
    CountSheet sheet("01", "0101");
    EXPECT_TRUE(sheet.scan("6901", asker));
    EXPECT_TRUE(sheet.enterDrug(sheet.appendRow(), "A1", DrugSearch::Text, asker));
    EXPECT_EQ(refusalOf([&] { sheet.scan("6902", asker); }), "无符合条件的药品！") << "nothing is left of it";
}

TEST_P(Counting, TwoBeginTheNextCountTogether) {
    CountSheet last("01", "0101");
    ASSERT_TRUE(last.scan("6903", asker));
    last.save();
    // Marks the row as if a count had booked it. Both sheets leave it out and will both want it
    // deleted; the second mustn't fail because the first has already done so.
    run->execute("update PDD_FB set YSY = 'T'");
    CountSheet one("01", "0101"), other("01", "0101");
    for (CountSheet* sheet : {&one, &other})
        sheet->leaveOutUsed(asker);
    // The new row has the same drug and quantity as the used one, and must still be stored as a
    // new row instead of passing for unchanged.
    ASSERT_TRUE(one.scan("6903", asker)); // as many as last time
    ASSERT_TRUE(other.scan("6901", asker));
    one.save();
    EXPECT_EQ(refusalOf([&] { other.save(); }), "");
    EXPECT_EQ(run->value("select count(*) from PDD_FB where YSY <> 'T'").toInt(), 2);
    EXPECT_EQ(run->value("select count(*) from PDD_FB").toInt(), 2);
}

TEST_P(Counting, TwoCountInOneStorehouse) {
    const auto stored = [] {
        return linesOf(*FormDM->MainConnection, "select YPBM, SPSL from PDD_FB order by XH")
            .replace('\n', ' ');
    };
    CountSheet first("01", "0101");
    first.takeTerminalRows({{"条码"}, {"6901", 5}, {"6902", 2}}, asker);
    first.save();
    asker.yes = false;
    // The no leaves the two rows as they were.
    first.takeTerminalRows({{"条码"}, {"6903", 1}}, asker);
    EXPECT_EQ(first.rows.count(), 2) << "another aisle, perhaps";
    // Loads A1 with 5 and A2 with 2, before the first one stores its 6. Its own save then writes
    // just what it changed, the new M1 and the removal of A2, so the 6 isn't set back to 5.
    CountSheet second("01", "0101");
    first.scan("6903", asker);
    first.rows.at(0).set("SPSL", 6);
    first.save();
    second.scan("6903", asker);
    second.rows.remove(second.rows.at(1));
    second.save();
    EXPECT_EQ(stored(), "A1 6 M1 1 M1 1");
    EXPECT_FALSE(second.hasUnsavedChanges());

    // Both change the same row from 6, one to 7 and the other to 9. The 7 is saved first, so the 9
    // has to be refused.
    first.rows.at(0).set("SPSL", 9);
    EXPECT_NE(refusalOf([&] {
                  second.rows.at(0).set("SPSL", 7);
                  second.save();
                  first.save();
              }),
              "");
    EXPECT_EQ(stored(), "A1 7 M1 1 M1 1");
    // Back at the value it had loaded, this row counts as unchanged, so the save goes through and
    // the 7 stays.
    first.rows.at(0).set("SPSL", 6);
    first.save();
    EXPECT_EQ(stored(), "A1 7 M1 1 M1 1");
}

TEST_P(Counting, LentOpeningStockIsNotAvailable) {
    OpeningStock opening;
    opening.startNew();
    opening.enterScan("6901", asker);
    for (const auto& [field, text] :
         {std::pair("SCPH", "B1"), {"SCRQ", "2026-01-01"}, {"SL", "10"}, {"JCSL", "3"}})
        type(opening, opening.lines.at(0), field, text);
    // Of the 10 pieces 3 are lent, which leaves 7 available.
    ASSERT_EQ(audit(opening), "");
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 7);
    ASSERT_EQ(unaudit(opening), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 0);
}

TEST_P(Counting, OpeningStockIsImportedAsItWouldBeTyped) {
    OpeningStock opening;
    opening.startNew();
    opening.enter("RQ", "2026-01-02", asker);
    // The date typed for the first document is kept for the next one, since opening stock is
    // usually entered in one go.
    opening.startNew();
    EXPECT_EQ(opening.head().date("RQ"), QDate(2026, 1, 2));
    QList<ImportColumn> columns;
    for (const char* field : {"YPTM", "SCPH", "SCRQ", "YXQZ", "SL", "DJ", "JE", "CKBM"})
        columns << ImportColumn{{field, field}, int(columns.size())};
    // Imports the same seven rows into whichever document is given and returns those refused. An
    // empty amount is worked out, 10 at 2.5 being 25, while a 0 that is written there stays 0.
    // Without a price the drug's own is taken: 2 pieces at 5 make 10.
    const auto refused = [&](OpeningStock& document) {
        return importRows(
                   {{6901.0, "B1", "2026-01-01", "2027-01-01", 10, 2.5},
                    {6901.0, "B2", "2026-01-01", "", 1, 2.5, 0},
                    {6902.0, "B3", "2026-01-01", "2027-01-01", 1, 1},
                    {6902.0, "B4", "2026-01-01", "2027-01-01", 2},
                    {"unknown", "B1", "", "", 1},
                    {6901.0, "B1", "", "", 1, 1, 1, "0201"},
                    {6901.0, "", "2026-01-01", "", 1, 1}},
                   0, columns, document.lines,
                   [&](const Row& line) { document.completeImported(line, asker); }, [] { return true; })
            ->refused;
    };
    EXPECT_EQ(refused(opening).size(), 3);
    ASSERT_EQ(audit(opening), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 25);
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 0) << "a gift";
    EXPECT_EQ(stock("A2", "B4").number("KCJE"), 10) << "at the drug's purchase price";
    // From 2026-01-01 to 2027-01-01 are 365 days, which the drug takes over as its shelf life.
    EXPECT_EQ(run->value("select YXQX from BM_YP where BM = 'A1'").toInt(), 365) << "the first line decides";
    EXPECT_EQ(run->value("select YXQX from BM_YP where BM = 'A2'").toInt(), 0) << "it doesn't expire";

    OpeningStock again;
    again.startNew();
    const auto twice = refused(again);
    EXPECT_EQ(twice.size(), 7) << "the corrected workbook brings the good rows, too";
    EXPECT_TRUE(twice.first().second.contains(opening.number())) << twice.first().second.toStdString();
}

TEST_P(Counting, OpeningStockThatWasImportedByItsAmountKeepsItsPrice) {
    OpeningStock opening;
    opening.startNew();
    const Row line = opening.appendLine();
    for (const auto& [field, value] :
         {std::pair<const char*, QVariant>("YPBM", "M1"), {"SL", 10}, {"JE", 30}})
        line.set(field, value);
    // Only quantity and amount were given, so the price has to follow from them: 30 for 10 is 3.
    // Without it, changing the quantity to 12 couldn't lead to 36.
    opening.completeImported(line, asker);
    EXPECT_EQ(line.number("JE"), 30);
    type(opening, line, "SL", "12");
    EXPECT_EQ(line.number("JE"), 36);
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

    // This member already has 20 on the card. Booking an opening balance of 20 would make it 40,
    // which is what the question warns of.
    run->execute("insert into BM_WLDW (BM, MC, DWLX, CARD_CZ, CARD_YE) values ('Q8', '会员', 3, 20, 20)");
    OpeningPartnerBalances card;
    card.startNew();
    for (const auto& [field, text] :
         {std::pair("DWBM", "Q8"), {"KXLX", "会员充值"}, {"YJS", "20"}, {"BMBM", "01"}})
        type(card, card.lines.at(0), field, text);
    card.lines.at(0).set("JBRMC", "张三");
    asker.yes = false;
    EXPECT_FALSE(card.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("审核后将加倍")) << "it came with the members' workbook";
    asker.yes = true;

    OpeningAccountBalances accounts;
    accounts.startNew();
    accounts.save(SaveMode::Button);
    accounts.pull("应收账款");
    // As if 40 of the 100 had been settled. The pulled balance must stay at 100, or the 40 would
    // be taken off twice.
    run->execute("update QCWLD_MX set EJS = 40, WJS = 60");
    accounts.pull("应收账款");
    EXPECT_EQ(accounts.trialBalance().assets, 100) << "the receipt's voucher takes off what was settled";
    run->execute("update QCWLD_MX set EJS = null, WJS = 100");
    EXPECT_THROW(accounts.enter(accounts.lines.current(), "NC_JF", "5", asker), Failure);
    EXPECT_EQ(audit(accounts), "");

    // Opened before anything is settled, this window goes on holding the lines without the 40.
    OpeningPartnerBalances stale;
    stale.open(debts.number());
    ASSERT_EQ(unaudit(stale), "");
    // Puts the document back into its audited state by SQL, now with 40 settled. Taking it back
    // then removes the open 60 from the balance, so 40 of 100 remain, and the document can't be
    // deleted.
    run->execute("update QCWLD_ZB set SH = 'T'");
    run->execute("update BM_WLDW set YINSYE = 100 where BM = 'Q9'");
    run->execute("update QCWLD_MX set EJS = 40, WJS = 60");
    debts.open(debts.number());
    ASSERT_EQ(unaudit(debts), "");
    EXPECT_EQ(owed(), 40);
    EXPECT_THROW(debts.remove(), Failure);
    // Saving here would overwrite the settled amount with what this window had loaded, so it has
    // to fail.
    type(stale, stale.lines.at(0), "KXLX", "预付账款");
    EXPECT_THROW(stale.save(SaveMode::Button), Failure) << "that window doesn't know what was settled";
}

TEST_P(Counting, WhatAMemberHasSpentFollowsFromWhatHeHasLeft) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('Q8', '会员', 3)");
    OpeningPartnerBalances opening;
    opening.startNew();
    // 500 paid in and 300 left means 200 spent. For the points nothing was collected but 300 are
    // left; that must not become -300 spent, so 300 count as collected and 0 as used.
    for (const auto& [kind, collected] : {std::pair("会员充值", "500"), {"会员积分", "0"}}) {
        const Row line = opening.lines.at(opening.lines.count() - 1);
        for (const auto& [field, text] :
             {std::pair("DWBM", "Q8"), {"KXLX", kind}, {"BMBM", "01"}, {"YJS", collected}, {"WJS", "300"}})
            type(opening, line, field, text);
        line.set("JBRMC", "张三");
        opening.appendLine();
    }
    ASSERT_EQ(audit(opening), "");
    EXPECT_EQ(linesOf(*FormDM->MainConnection,
                      "select CARD_CZ, CARD_XF, CARD_YE, LJJF, DXJF, SYJF from BM_WLDW "
                      "where BM = 'Q8'"),
              "500 200 300 300 0 300");
    // For a member's card the difference of 200 was spent, but for an ordinary advance it would
    // mean settled, so it has to go back to 0 with the change of kind.
    type(opening, opening.lines.at(0), "KXLX", "预收账款");
    EXPECT_EQ(opening.lines.at(0).number("EJS"), 0) << "that would be settled";
}

} // namespace
