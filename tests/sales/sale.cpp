/*
 * Drives sales, with some returns and one order, through a test database and checks what the
 * lines, the head, the settlement and the stock say afterwards. The fixture prepares stock, a
 * member and settings; a test then scans or types, audits, and often unaudits to correct the slip
 * and audit it again. In these tests audit, unaudit and refusalOf give the text of the refusal, so
 * an empty string means success. Scans share one code: 6901 is A1 at 12, 6903 is M1 at 2, 6904 is
 * N1 at 3, "+n" sets a quantity and a number with decimals sets a price.
 */
#include "sales/sale.h"
#include "core/rules/passwords.h"
#include "sales/orders/salesorder.h"
#include "sales/saleasker.h"
#include "sales/salepayment.h"
#include "sales/salesreturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

// The figures set up here are the basis of nearly every expected number below: A1 has 3 pieces of
// B1 at cost 8 and 5 pieces of B2 at cost 9, so 8 in all, and B1 expires first. Changing a
// quantity, cost or expiry date here shifts the splits and totals of most tests.
struct Sales : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base's SetUp returns only from that function, so this one has to stop by
        // itself before it uses the connection.
        if (IsSkipped())
            return;
        // The member has 50 on his card and a discount of 90 percent on the member price, so with
        // HYJ 10 he pays 9 for an A1 that costs others 12.
        run->execute("insert into BM_WLDW (BM, MC, JP, DWLX, SYZK, SYJG, SJ, CARD_YE, YUSYE) values "
                     "('30001', '张三', 'ZS', 3, 90, '会员价', '13800000001', 50, 50)");
        run->execute("update BM_YP set HYJ = 10, DZ_FLAG = 'T', JF_FLAG = 'T' where BM = 'A1'");
        stock("A1", "B1", 3, 8, 100);
        stock("A1", "B2", 5, 9, 200);
        stock("M1", "", 100, 1, 0);
        // Expiry dates are counted from the business date, not from the clock, so tests that move
        // a date must start from this same day.
        today = FormDM->BusinessDate;
        // Several tests overwrite these settings of FormDM. Setting them before each test keeps a
        // price field chosen by one test from reaching the next.
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    // Books a batch in storehouse 0101 of shop 01 with all its pieces available and its value as
    // quantity times cost. This overload hides the base's stock, which reads a row; stockRow below
    // reaches that one by its qualified name.
    void stock(const QString& drug, const QString& batch, double quantity, double cost, int daysLeft) {
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', ?, ?, ?, ?, ?, ?, ?, ?)",
            {drug, batch, quantity, quantity, quantity * cost, cost, daysLeft > 0 ? 730 : 0,
             daysLeft > 0 ? QVariant(FormDM->BusinessDate.addDays(daysLeft)) : QVariant()});
    }
    RowView stockRow(const QString& drug, const QString& batch) { return DocumentTest::stock(drug, batch); }
    // "A1 B1 3" for each line.
    static QStringList linesOf(const Sale& sale) {
        // SL is the quantity of all doses together. A line without a batch shows two spaces, as in
        // "M1  1", and the expected strings depend on that.
        QStringList result;
        for (int i = 0; i < sale.lines.count(); ++i) {
            const RowView line = sale.lines.at(i);
            result << QString("%1 %2 %3").arg(line.text("YPBM"), line.text("SCPH"), line.text("SL"));
        }
        return result;
    }
    // Five pieces are more than the 3 of B1, so the sale holds "A1 B1 3" and "A1 B2 2" afterwards.
    // Needs the untouched stock of the fixture.
    void scanFive(Sale& sale) { // of two batches
        sale.enterScan("6901", asker);
        sale.enterScan("+5", asker);
    }
    // Goes before startNew in the tests that use it. Repeated scans of a drug then raise its line
    // instead of adding another one.
    void setUpCounter(Sale& sale) {
        sale.options.atCounter = true;
        sale.options.mergesRepeated = true;
    }
    QDate today;
};
INSTANTIATE_ON_BOTH(Sales);

// Each scanned pack leaves its code in the sale, and lowering the quantity does not drop any code,
// because nobody can know which pack stayed behind. The audit therefore refuses until the codes
// are no more than the pieces.
TEST_P(Sales, APackThatTheCustomerLeavesIsNotBookedAsSold) {
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    for (const char* pack : {"81234560000000000001", "81234560000000000002"}) {
        // The pack has to be known as received in this shop, with its drug and batch; the scan
        // finds A1 and B1 through this row.
        run->execute("insert into JG_JGDTB (DJLX, DJID, CODE, YPBM, SCPH, BMBM, ZT, SH) values "
                     "('RKD', 'R1', ?, 'A1', 'B1', '01', 1, 'T')",
                     {pack});
        sale.enterScan(pack, asker);
    }
    ASSERT_EQ(linesOf(sale), QStringList{"A1 B1 2"});
    // "+1" replaces the quantity, it does not add to it: two pieces become one while both codes
    // remain.
    sale.enterScan("+1", asker);
    EXPECT_TRUE(audit(sale).contains("有2个电子监管码，多于数量(1)"));
    sale.codes.remove(sale.codes.at(0));
    EXPECT_EQ(audit(sale), "");
}

// The asker picks B1 at each question, yet B1 has 3 pieces only. The fourth and fifth scan must go
// on with B2 instead of overdrawing the batch that was chosen.
TEST_P(Sales, WhatAChosenBatchLacksIsOfferedFromTheOthers) {
    FormDM->DefaultIni.set("Public", "PH_Auto", true);
    asker.wanted = "B1";
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    for (int piece = 0; piece < 5; ++piece)
        sale.enterScan("6901", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 2"}));
    EXPECT_EQ(audit(sale), "");
}

TEST_P(Sales, GoodsLeaveAtTheCostThatTheyHaveByThen) {
    // Revalues the whole batch as it stands, so that KCJE and CBJJ agree whatever quantity is
    // left.
    const auto cost = [this](double each) {
        run->execute("update KC_KCDTB set KCJE = KCSL * ?, CBJJ = ? where SCPH = 'B1'", {each, each});
    };
    cost(80); // a receipt with a slip of the key
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    cost(8);
    ASSERT_EQ(audit(sale), "");
    // The cost is taken at the audit, not at the scan: 3 pieces at 8 are 24, less one at 8 leaves
    // 16. Had the 80 of the scan been booked, the value would have dropped below zero.
    EXPECT_EQ(stockRow("A1", "B1").number("KCJE"), 16);

    sale.post(Posting::Unaudit, asker);
    cost(9);
    ASSERT_EQ(audit(sale), "");
    // The batch is worth 27 at cost 9, and the corrected sale still takes the 8 it was first
    // booked with: 27 - 8 = 19.
    EXPECT_EQ(stockRow("A1", "B1").number("KCJE"), 19) << "what was sold before keeps its cost";

    sale.post(Posting::Unaudit, asker);
    cost(2);
    ASSERT_EQ(audit(sale), "");
    // Now all 3 pieces are worth 6, less than the remembered 8. The present cost of 2 is taken
    // instead, which leaves 4 and keeps the value from going negative.
    EXPECT_EQ(stockRow("A1", "B1").number("KCJE"), 4) << "unless that is more than all of the batch";
}

TEST_P(Sales, WhatCameWithoutAnExpiryDateIsSoldSo) {
    // A second batch without a date, so that named and unnamed goods are both covered. The shelf
    // life set next would otherwise make an expiry date compulsory for them.
    stock("M1", "OLD", 1, 1, 0);
    run->execute("update BM_YP set YXQX = 730"); // entered since; a new drug begins with it
    for (const bool atCounter : {false, true}) {
        Sale sale;
        sale.options.atCounter = atCounter;
        sale.startNew();
        sale.enterScan("6903", asker);
        sale.enterScan("6904", asker);
        // At the counter the sale is marked as paid in full before it is audited.
        if (atCounter)
            sale.head().set("XJS", sale.head().value("YJS"));
        ASSERT_EQ(audit(sale), "");
        // The return must accept the missing date as well, since it copies its lines from the
        // sale. It also brings the goods back for the second round.
        SalesReturn back;
        back.startNew();
        back.copySale(sale.number());
        EXPECT_EQ(audit(back), "");
    }
    Sale later;
    later.startNew();
    // Negative stock has to be allowed here, or the unknown batch would be refused for its
    // quantity before anyone looks at its date.
    FormDM->AllowNegativeStock = true;
    later.enterScan("6901", asker);
    type(later, later.lines.current(), "SCPH", "NEXT");
    EXPECT_EQ(audit(later), "当前行的[有效期至]还没有填写呢！") << "nobody has seen this batch";
}

// Follows one slip through splitting, a shortage, a correction, posting and unposting. Stock is 3
// and 5, so the sale can hold 8 pieces at most.
TEST_P(Sales, QuantitiesTakeTheBatchesThatExpireFirst) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    EXPECT_EQ(linesOf(sale), QStringList{"A1 B1 1"});
    EXPECT_EQ(sale.head().number("ZHJ"), 12);
    sale.enterScan("+6", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 3"}));
    sale.enterScan("6901", asker);
    EXPECT_EQ(linesOf(sale).last(), "A1 B2 1") << "the first batch is used up by the sale itself";
    // The quantity applies to the last line. B2 has 5 - 3 = 2 left, so of the 4 pieces 2 go there
    // and the other 2 stand on a line without a batch, which marks the shortage.
    sale.enterScan("+4", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 3", "A1 B2 2", "A1  2"}));
    try {
        sale.save(SaveMode::Button);
        ADD_FAILURE() << "more than there is";
    } catch (const CheckFailure& failure) {
        EXPECT_EQ(failure.text(), "[阿莫西林胶囊]的库存不够，还缺2盒！");
        // Lines count from zero, so 2 is the line "A1 B2 2" and not the one without a batch that
        // was split off from it.
        EXPECT_EQ(failure.line, 2) << "where the quantity was typed";
    }
    // The current line is the remainder without a batch, yet "+2" replaces the whole typed
    // quantity of 4, that is both of its lines.
    sale.lines.setCurrent(sale.lines.at(3));
    sale.enterScan("+2", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 3", "A1 B2 2"})) << "instead of the four";

    // All 8 pieces go: both batches are empty, the value of B2 is zero without a rounding rest,
    // and the customer owes 8 * 12 = 96. Unauditing must restore each of these, B1 to 3 * 8 = 24.
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(stockRow("A1", "B1").number("KYSL"), 0);
    EXPECT_EQ(stockRow("A1", "B2").number("KCSL"), 0);
    EXPECT_EQ(stockRow("A1", "B2").number("KCJE"), 0);
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = ?", {sale.head().text("DWBM")}).toDouble(),
              96);
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_EQ(stockRow("A1", "B1").number("KCJE"), 24);
    EXPECT_EQ(stockRow("A1", "B2").number("KYSL"), 5);
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = ?", {sale.head().text("DWBM")}).toDouble(),
              0);
}

// XS is the quantity of one dose and SL that of all doses. With 2 doses of 2, B1 cannot give 4 but
// B2 can, so the later batch serves alone. With 2 doses of 3 no batch has 6, and the quantity is
// shared as 3 and 3.
TEST_P(Sales, SeveralDosesAreSharedOutWhereNoBatchHasEnough) {
    // Doses may be typed before or after the quantity; both orders must end in the same batches.
    for (const bool dosesLast : {false, true})
        for (const auto& [quantity, batches] :
             {std::pair("2", QStringList{"A1 B2 4"}), {"3", {"A1 B1 3", "A1 B2 3"}}}) {
            Sale sale;
            sale.startNew();
            if (!dosesLast)
                sale.enter("FS", "2", asker);
            sale.enterScan("6901", asker);
            type(sale, sale.lines.at(0), "XS", quantity);
            if (dosesLast)
                sale.enter("FS", "2", asker);
            ASSERT_EQ(audit(sale), "");
            EXPECT_EQ(linesOf(sale), batches);
            EXPECT_EQ(sale.head().number("ZHJ"), 24 * QString(quantity).toInt());
            ASSERT_EQ(unaudit(sale), "");
            // Going back to 2 each must gather the 4 pieces in B2 again, even where the posted
            // slip had them split. The split of the first booking is not binding.
            type(sale, sale.lines.at(0), "XS", "2");
            ASSERT_EQ(audit(sale), "");
            EXPECT_EQ(linesOf(sale), QStringList({"A1 B2 4"})) << "corrected from" << quantity;
            ASSERT_EQ(unaudit(sale), "");
        }
}

// The mark of the inspection belongs to a batch. Another batch loses it, 5 pieces keep it for the
// 3 of B1 but not for the 2 of B2, and 2 pieces remain in B1 and stay inspected.
TEST_P(Sales, AnotherBatchHasNotBeenLookedOver) {
    FormDM->GspCheck = true;
    const std::pair<const char*, const char*> changes[] = {{"SCPH", "B2"}, {"XS", "5"}, {"XS", "2"}};
    for (const auto& [field, text] : changes) {
        Sale slip;
        slip.startNew();
        slip.enterScan("6901", asker);
        slip.passLine(slip.lines.at(0));
        type(slip, slip.lines.at(0), field, text);
        for (int i = 0; i < slip.lines.count(); ++i)
            EXPECT_EQ(slip.lines.at(i).text("FHJL"), slip.lines.at(i).text("SCPH") == "B1" ? "合格" : "")
                << field << text << i;
    }
}

// Lines that came from one typed quantity belong together, so typing anew on either of them
// replaces all of them. The cases are a held sale, a prescription and a corrected slip.
TEST_P(Sales, AQuantityFromSeveralBatchesIsTypedAnewAsAWhole) {
    const QStringList four{"A1 B1 3", "A1 B2 1"};
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    scanFive(sale);
    sale.save(SaveMode::Button);
    // The split line may be the first or the second of its group, and the group must be found
    // again from the saved sale. Without that, "+4" on the first line would leave the 2 of B2
    // standing beside it.
    for (const int line : {0, 1}) {
        Sale held;
        setUpCounter(held);
        held.open(sale.number());
        held.lines.setCurrent(held.lines.at(line));
        held.enterScan("+4", asker);
        EXPECT_EQ(linesOf(held), four) << "held, line " << line;
    }
    run->execute("insert into CFD_ZB (ID, SFZT, XM) values ('R1', '4', '李四')");
    run->execute("insert into CFD_MX (ID, XH, YPBM, SL) values ('R1', 1, 'A1', 5)");
    sale.startNew();
    // The prescription asks for 5 pieces, which are split as 3 and 2 before anybody types.
    sale.takePrescription("R1", asker);
    sale.enterScan("+4", asker);
    EXPECT_EQ(linesOf(sale), four) << "prescribed";

    for (const bool isOpenedAgain : {false, true}) {
        Sale slip;
        slip.startNew();
        scanFive(slip);
        ASSERT_EQ(audit(slip), "");
        ASSERT_EQ(unaudit(slip), "");
        if (isOpenedAgain)
            slip.open(slip.number());
        // While the slip stays open, 4 replaces the 5 of both lines. After it was booked and
        // opened again, 2 changes the line of B1 only and the 2 of B2 remain.
        type(slip, slip.lines.at(0), "XS", isOpenedAgain ? "2" : "4");
        EXPECT_EQ(audit(slip), "") << "corrected";
        EXPECT_EQ(linesOf(slip), isOpenedAgain ? QStringList({"A1 B1 2", "A1 B2 2"}) : four)
            << "each batch stands for itself in a slip that is opened";
        ASSERT_EQ(unaudit(slip), "");
    }
}

// A corrected slip that moves to another shop keeps the batches it was booked with. Shop 02 has 4
// of B1, so sharing out anew would give 4 and 1 instead of the expected 3 and 2.
TEST_P(Sales, WhatWasBookedOfSeveralBatchesMovesAsItIs) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    for (const auto& [batch, quantity] : {std::pair("B1", 4), {"B2", 9}})
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values "
                     "('02', '0201', 'A1', ?, ?, ?)",
                     {batch, quantity, quantity});
    Sale slip;
    slip.startNew();
    scanFive(slip);
    ASSERT_EQ(audit(slip) + unaudit(slip), "");
    slip.enter("BMBM", "02", asker);
    EXPECT_EQ(linesOf(slip), QStringList({"A1 B1 3", "A1 B2 2"}));
}

// The second line exists only because 5 pieces did not fit in B1. Two doses of one piece do fit,
// so the line from B2 must disappear and not be multiplied along with the rest.
TEST_P(Sales, AQuantityOfSeveralDosesReplacesWhatOneHadFromOtherBatches) {
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+5", asker);
    // Makes sure there is a second line to replace; otherwise the last check would prove nothing.
    ASSERT_EQ(sale.lines.count(), 2);
    sale.enter("FS", "2", asker);
    sale.enterScan("+1", asker);
    EXPECT_EQ(linesOf(sale), QStringList{"A1 B1 2"});
}

// In whatever cell it is typed.
TEST_P(Sales, MoreThanWasSoldIsANewSale) {
    // The sale of one piece was booked while it was allowed. Stopping the drug afterwards must not
    // block its correction, but each way of reaching 2 pieces counts as a new sale and meets the
    // stop.
    for (const auto& [field, more] : {std::pair("XS", "2"), {"SS", "2"}, {"FS", "2"}}) {
        Sale sale;
        sale.startNew();
        sale.enterScan("6901", asker);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");
        run->execute("update KC_KCDTB set ZT = 1");
        // The doses stand in the head and the other fields in the line, so they need different
        // overloads of enter. The init-capture also turns the name into a QString for the
        // comparison.
        const auto enter = [&, field = QString(field)](const QString& quantity) {
            field == "FS" ? sale.enter(field, quantity, asker)
                          : sale.enter(sale.lines.at(0), field, quantity, asker);
        };
        enter(more);
        EXPECT_EQ(audit(sale), "当前行的药品已经停售！") << field;
        enter("1");
        EXPECT_EQ(audit(sale), "") << field;
        ASSERT_EQ(unaudit(sale), "");
        run->execute("update KC_KCDTB set ZT = 0");
    }
}

// That stock may go negative is a last resort. As long as one batch can serve the whole quantity,
// the line moves there even though overdrawing B1 would be permitted.
TEST_P(Sales, NoBatchGoesBelowZeroWhileAnotherHasEnough) {
    FormDM->AllowNegativeStock = true;
    for (const bool atCounter : {false, true})
        for (const int doses : {1, 2}) {
            Sale sale;
            sale.options.atCounter = atCounter;
            sale.startNew();
            sale.enterScan("6901", asker);
            sale.enterScan("+2", asker);
            // With one dose others empty B1 after it was chosen; with two doses the 4 pieces
            // exceed its 3. In both cases B2 serves everything, 2 or 4 pieces.
            if (doses == 1)
                run->execute("update KC_KCDTB set KCSL = 0, KYSL = 0 where SCPH = 'B1'"); // sold by others
            else
                sale.enter("FS", "2", asker);
            if (atCounter)
                sale.head().set("XJS", sale.head().value("YJS"));
            ASSERT_EQ(audit(sale), "");
            EXPECT_EQ(linesOf(sale), QStringList{QString("A1 B2 %1").arg(2 * doses)});
            ASSERT_EQ(unaudit(sale), "");
            // Puts B1 back for the next round, which expects its 3 pieces when scanning.
            run->execute("update KC_KCDTB set KCSL = 3, KYSL = 3 where SCPH = 'B1'");
        }
}

// The expiry date that counts is the one the stock has at the audit, not the copy in the slip. A
// batch that has expired meanwhile is exchanged, and one whose date was corrected can be sold.
TEST_P(Sales, TheStockSaysHowLongABatchMayBeSold) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.save(SaveMode::Button);
    const auto correct = [&](const QString& batch, int daysLeft) {
        run->execute("update KC_KCDTB set YXQZ = ? where SCPH = ?", {today.addDays(daysLeft), batch});
    };
    correct("B1", -1);
    // With B1 alone expired the line would simply move to B2. Both must have expired before the
    // audit refuses.
    correct("B2", -1);
    EXPECT_EQ(audit(sale), "当前行的药品已过期！");
    correct("B2", 300);
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(linesOf(sale), QStringList{"A1 B2 1"});
    EXPECT_EQ(sale.lines.at(0).date("YXQZ"), today.addDays(300));

    Sale held;
    held.startNew();
    held.enterScan("6901", asker);
    held.save(SaveMode::Button);
    // Only the copy in the saved slip is spoilt; the stock still has the valid date of B2. The
    // audit passes because it goes by the stock.
    run->execute("update XSD_MX set YXQZ = ?", {today.addDays(-1)});
    held.open(held.number());
    EXPECT_EQ(audit(held), "") << "what was wrong when it was held has been corrected";
}

// Two questions come up for A1: B1 expires in 100 days, within the 365 set here, and the 8 pieces
// reserved are all that there is.
TEST_P(Sales, WhatWasAskedWhenItWasSoldIsNotAskedOfItsCorrection) {
    run->execute("update BM_YP set JXQX = 365 where BM = 'A1'");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, YDSL, KYSL) values ('01', '', '预定', "
                 "'A1', 'O1', 8, -8)");
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    // Pays in full, posts, takes the posting back and opens the slip again, so that each call
    // after the first is a correction of the same sale. Only the two questions of interest are
    // counted, as others may be asked too.
    const auto questions = [&] {
        asker.questions.clear();
        sale.enter("SK", sale.head().text("YJS"), asker);
        EXPECT_TRUE(sale.post(Posting::Audit, asker));
        sale.post(Posting::Unaudit, asker);
        sale.open(QString(sale.number()));
        return asker.questions.filter(QRegularExpression("已被预订|即将过期")).size();
    };
    EXPECT_EQ(questions(), 2);
    EXPECT_EQ(questions(), 0);
    sale.enterScan("+2", asker);
    EXPECT_EQ(questions(), 2) << "more is a new sale";
}

// What was left in the entry box stands in front of the barcode. A stray letter is ignored, and
// "+2" is still carried out for A1 before the rest is looked up as M1.
TEST_P(Sales, APackScannedBehindWhatWasLeftInTheBoxIsFound) {
    run->execute("update BM_YP set TM = '6990909000055' where BM = 'M1'");
    for (const auto& [typed, expected] : {std::pair("n6990909000055", QStringList{"A1 B1 1", "M1  1"}),
                                          {"+26990909000055", {"A1 B1 2", "M1  1"}},
                                          {"6990909000055", {"A1 B1 1", "M1  1"}}}) {
        Sale sale;
        sale.startNew();
        sale.enterScan("6901", asker);
        EXPECT_EQ(refusalOf([&] { sale.enterScan(typed, asker); }), "");
        EXPECT_EQ(linesOf(sale), expected) << typed;
    }
}

// The copy takes over 3 doses of 15, 45 pieces at 2, which makes 90. It must not multiply twice or
// lose the doses.
TEST_P(Sales, ACopyHasAsManyDoses) {
    Sale sale, copy;
    sale.startNew();
    sale.enter("FS", "3", asker);
    sale.enterScan("6903", asker);
    sale.enterScan("+15", asker);
    ASSERT_EQ(audit(sale), "");
    copy.startNew();
    copy.copyLines("XSD", sale.number(), asker);
    EXPECT_EQ(copy.lines.at(0).number("XS"), 15);
    EXPECT_EQ(copy.lines.at(0).number("SL"), 45);
    EXPECT_EQ(copy.head().number("YJS"), 90);
    copy.startNew();
    copy.enterScan("6901", asker);
    copy.copyLines("XSD", sale.number(), asker);
    // The A1 already there is for one dose. Taking over the 3 doses for the whole slip would turn
    // it into 3 and the sum into 48, not 46.
    EXPECT_EQ(copy.lines.sum("SL"), 46) << "of what was there is still one";
    // A total of 1 does not divide by 3 doses. The copy has to keep the total rather than round a
    // quantity per dose and multiply it again.
    run->execute("update XSD_MX set SL = 1 where ID = ?", {sale.number()});
    copy.startNew();
    copy.copyLines("XSD", sale.number(), asker);
    EXPECT_EQ(copy.lines.sum("SL"), 1) << "for all doses together";
}

// A signature in QDR covers the slip as it was signed. An entry that is refused must change
// neither the signature nor the agreed 10.5, while one that is accepted clears the signature.
TEST_P(Sales, ARefusedEntryLeavesWhatWasSigned) {
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("10.5", asker);
    sale.head().set("QDR", "店长");
    EXPECT_EQ(refusalOf([&] { sale.enter(sale.lines.at(0), "XS", "0", asker); }), "[数量]必须大于零！");
    EXPECT_EQ(sale.head().text("QDR"), "店长");
    EXPECT_EQ(sale.head().number("YJS"), 10.5);
    sale.enterScan("+2", asker);
    EXPECT_EQ(sale.head().text("QDR"), "");
    // The new quantity also drops the agreed amount: 2 * 12 = 24.
    EXPECT_EQ(sale.head().number("YJS"), 24);
}

// Of 10 pieces, 3 and 5 are found and 2 stand without a batch. When B3 arrives with exactly 2, the
// next audit has to fill that line without anybody typing again.
TEST_P(Sales, GoodsThatArriveServeTheLineThatLackedThem) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+10", asker);
    EXPECT_EQ(audit(sale), "[阿莫西林胶囊]的库存不够，还缺2盒！");
    stock("A1", "B3", 2, 9, 300);
    EXPECT_EQ(audit(sale), "");
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 5", "A1 B3 2"}));
}

// At the counter a drug counts as one quantity, however many batches it comes from. Five scans
// make 3 and 2, and "+4" brings the total to 4, which leaves 1 of B2.
TEST_P(Sales, TheCounterRaisesTheLineOfADrugScannedAgain) {
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    for (int i = 0; i < 5; ++i)
        sale.enterScan("6901", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 2"}));
    sale.enterScan("+4", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 3", "A1 B2 1"})) << "of the drug, not of its last batch";
    sale.enterScan("6901", asker);
    sale.enterScan("6903", asker);
    sale.enterScan("6903", asker);
    EXPECT_EQ(linesOf(sale).last(), "M1  2");
    // A1 is back at 5 pieces after another scan, so 5 * 12 + 2 * 2 = 64.
    EXPECT_EQ(sale.head().number("YJS"), 64);
    // Makes the line of M1 a gift. A further scan must not raise a gift, so the piece that is paid
    // for gets a line of its own.
    type(sale, sale.lines.at(2), "ZP", "T");
    sale.enterScan("6903", asker);
    EXPECT_EQ(linesOf(sale).last(), "M1  1") << "which is paid for";
}

// Two pieces at 10 * 0.9 = 9 make 18. This amount is added to his purchases and points, and taken
// from both balances: 50 - 18 = 32.
TEST_P(Sales, AMemberPaysHisPriceAndEarnsPoints) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enterScan("+2", asker);
    ASSERT_TRUE(sale.enterPartner("13800000001", true, asker));
    EXPECT_EQ(sale.head().number("ZHJ"), 18);
    run->execute("insert into HY_CARD (CARD, KHBM, STATE) values ('C1', '30001', '挂失')");
    sale.head().set("JSFSBM", run->value("select BM from BM_JSFS where LX = 2").toString());
    sale.fieldChanged("JSFSBM");
    sale.head().set("SK", 18);
    sale.fieldChanged("SK");
    // The card is reported lost, so its balance must not be used. Only the state of the card
    // changes before the same sale goes through.
    EXPECT_EQ(audit(sale), "该会员卡号已挂失！");
    run->execute("update HY_CARD set STATE = '在用'");
    ASSERT_EQ(audit(sale), "");
    const Dataset member = FormDM->MainConnection->select(
        "select LJXF, LJJF, CARD_YE, YUSYE, YINSYE from BM_WLDW where BM = '30001'");
    EXPECT_EQ(member.at(0).number("LJXF"), 18);
    EXPECT_EQ(member.at(0).number("LJJF"), 18);
    EXPECT_EQ(member.at(0).number("CARD_YE"), 32);
    EXPECT_EQ(member.at(0).number("YUSYE"), 32);
    EXPECT_EQ(member.at(0).number("YINSYE"), 0);
}

// The price may not depend on whether the card comes before or after the goods. The member pays
// the lowest of the promotion, his own price after discount and the price for everybody.
TEST_P(Sales, AMemberPaysTheSameWheneverHeShowsHisCardAndNeverMoreThanOthers) {
    run->execute("insert into CXD_ZB (ID, RQ, SH, BMBM, SSSJ1, SSSJ2) values ('C', ?, 'T', '%', ?, ?)",
                 {today, today, today});
    run->execute("insert into CXD_MX (ID, XH, YPBM, LSJ) values ('C', 1, 'A1', 0)");
    // With no promotion, 10 * 0.9 = 9. A promotion of 8 beats that and earns no points; one of 10
    // does not beat it. A member price of 20 gives 18, so the ordinary 12 holds, and without a
    // member price it is 12 * 0.9 = 10.8.
    const struct {
        double promotion, memberPrice, due;
        bool points;
    } cases[] = {
        {0, 10, 9, true}, {8, 10, 8, false}, {10, 10, 9, true}, {0, 20, 12, true}, {0, 0, 10.8, true}};
    for (const auto& is : cases) {
        run->execute("update CXD_MX set LSJ = ?", {is.promotion});
        run->execute("update BM_YP set HYJ = ? where BM = 'A1'", {is.memberPrice});
        for (const bool cardFirst : {true, false}) {
            Sale sale;
            setUpCounter(sale);
            sale.startNew();
            if (cardFirst)
                sale.enterPartner("30001", false, asker);
            sale.enterScan("6901", asker);
            if (!cardFirst)
                sale.enterPartner("30001", false, asker);
            EXPECT_DOUBLE_EQ(sale.head().number("YJS"), is.due) << cardFirst;
            EXPECT_EQ(sale.lines.at(0).flag("JF"), is.points) << is.due;
        }
    }
}

// The discount of 90 and the price of 1 were typed before the buyer became known. His card changes
// the basis of A1 from 12 to 10, but his own 95 does not replace the 90, and the typed price stays
// as it is.
TEST_P(Sales, WhatWasAgreedStaysWhenTheBuyerShowsHisCard) {
    run->execute("update BM_WLDW set SYZK = 95 where BM = '30001'");
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    ASSERT_EQ(sale.head().text("DWBM"), FormDM->DefaultCustomerCode);
    sale.enterScan("6901", asker);
    sale.enter("ZDZK", "90", asker);
    sale.enterScan("6903", asker);
    type(sale, sale.lines.at(1), sale.typedPrice(), "1");
    // Showing the card twice must not apply anything a second time: the total remains 9 + 1.
    for (const char* time : {"first", "again, as after a top-up"}) {
        sale.enterCard("30001", "", asker);
        EXPECT_EQ(sale.head().number("YJS"), 0.9 * 10 + 1) << time;
        EXPECT_EQ(sale.head().number("ZDZK"), 90) << time;
    }
}

// Runs the same steps on a sale and an order, for each price field and with the customer named
// before or after the goods. Wholesale is 8, and 90 percent of it 7.2.
TEST_P(Sales, ACustomerPaysTheSameWheneverHeIsNamedAndAlsoForWhatHeOrders) {
    run->execute("update BM_YP set PFJ = 8 where BM = 'A1'");
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
    const auto check = [&](CustomerDocument& document, bool namedFirst) {
        document.startNew();
        if (namedFirst)
            document.enterPartner("20001", false, asker);
        document.enterScan("6901", asker);
        document.enterPartner("20001", false, asker);
        document.enter("LX", "批发", asker);
        document.enter("ZDZK", "90", asker);
        EXPECT_DOUBLE_EQ(document.head().number("ZHJ"), 7.2) << namedFirst;
        // A discount agreed with one customer must not pass to the next, so naming another one
        // sets ZDZK back to 100, and that has to survive saving and opening.
        document.enterPartner("30001", false, asker);
        document.save(SaveMode::Button);
        document.open(QString(document.number()));
        EXPECT_EQ(document.head().number("ZDZK"), 100) << "was the other customer's";
        return document.head().number("ZHJ");
    };
    for (const QString price : {"YJ", "DJ", "YJ_HS", "DJ_HS"}) {
        SCOPED_TRACE(price.toStdString());
        FormDM->SalesPriceField = price;
        for (const bool namedFirst : {true, false}) {
            Sale sale;
            SalesOrder order;
            EXPECT_EQ(check(sale, namedFirst), check(order, namedFirst));
        }
    }
}

// Copying must not be a way round the right to change prices. Whoever has that right copies the 5
// that was typed; the employee gets the ordinary 12.
TEST_P(Sales, WhatOthersPayIsForThemUnlessSomebodyMayChangePrices) {
    Sale cheap;
    cheap.startNew();
    cheap.enterScan("6901", asker);
    type(cheap, cheap.lines.at(0), "DJ", "5");
    ASSERT_EQ(audit(cheap), "");
    // The case with the right comes first, because the change to the employee lasts for the rest
    // of the test.
    for (const bool mayChange : {true, false}) {
        if (!mayChange)
            run->becomeEmployee("0007", {}, "'XSD1','XSD2'", "'01'");
        Sale copy;
        copy.startNew();
        copy.copyLines("XSD", cheap.number(), asker);
        EXPECT_EQ(copy.head().number("ZHJ"), mayChange ? 5 : 12);
    }
}

// N1 costs 3 and was sold for 2. Customer 40002 is offered the 2 again, whereas 40001 pays the
// ordinary 3. The gift is the later line, so taking simply the last one would give the wrong
// price.
TEST_P(Sales, WhatWasAgreedIsRememberedOfWhoeverIsKnown) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('40002', '第三小学', 4)");
    for (const auto& [customer, next] : {std::pair("40001", 3), {"40002", 2}}) {
        Sale sale;
        sale.startNew();
        sale.enterPartner(customer, false, asker);
        sale.enterDrug("N1", DrugEntry::Picked, asker);
        type(sale, sale.lines.at(0), "DJ", "2");
        sale.appendLine();
        sale.enterDrug("N1", DrugEntry::Picked, asker);
        type(sale, sale.lines.at(1), "ZP", "T"); // a free one says nothing about the price
        ASSERT_EQ(audit(sale), "");
        sale.startNew();
        sale.options.lastPrices = true;
        sale.enterPartner(customer, false, asker);
        sale.enterDrug("N1", DrugEntry::Picked, asker);
        EXPECT_EQ(sale.head().number("ZHJ"), next) << customer;
        type(sale, sale.lines.at(0), "DJ", "9");
        sale.save(SaveMode::Button);
        // The slip itself is saved with a price of 9 by now. Looking up the last price has to pass
        // over it, or repricing would confirm whatever was typed.
        sale.repriceLines();
        EXPECT_EQ(sale.head().number("ZHJ"), next) << "the sale before this one";
    }
}

// Nobody knows beforehand what a delivery will cost.
TEST_P(Sales, WhatHasNoPriceCostsWhatWasTypedForWhomeverItIs) {
    // Without a price in the master data, the typed 20 is the only one there is. A card or a
    // change to wholesale has nothing to replace it with, and only a discount lowers it, to 16.
    run->execute("update BM_YP set LSJ = 0 where BM = 'N1'");
    for (const char* price : {"YJ_HS", "DJ"}) {
        FormDM->SalesPriceField = price;
        Sale sale;
        setUpCounter(sale);
        sale.startNew();
        sale.enterScan("6904", asker);
        sale.enterScan("20.00", asker);
        sale.enterCard("30001", {}, asker);
        EXPECT_EQ(sale.head().number("YJS"), 20) << price;
        sale.enter("LX", "批发", asker);
        EXPECT_EQ(sale.head().number("YJS"), 20) << price;
        sale.enter("ZDZK", "80", asker);
        EXPECT_EQ(sale.head().number("YJS"), 16) << price;
        type(sale, sale.lines.at(0), "XS", "5");
        // Entering the same drug again starts the line afresh with one piece but keeps its typed
        // price, so 16 and not 5 * 16.
        type(sale, sale.lines.at(0), "YPBM", "N1");
        EXPECT_EQ(sale.head().number("YJS"), 16) << price << ", one of it";
        type(sale, sale.lines.at(0), "YPBM", "M1");
        EXPECT_LT(sale.head().number("YJS"), 3) << "another drug has a price of its own";
        // The detour over M1 has discarded the typed price, so N1 comes back with none.
        type(sale, sale.lines.at(0), "YPBM", "N1");
        EXPECT_EQ(sale.head().number("YJS"), 0) << price;
    }
}

// The typed 80 takes the place of the member's own 90 and is not multiplied with it: 10 * 0.8 = 8,
// not 7.2. Taking it back to 100 must restore what he paid before, not the undiscounted price.
TEST_P(Sales, TheMembersOwnDiscountOutlastsOneThatIsTakenBack) {
    for (const char* price : {"YJ", "YJ_HS", "DJ"}) {
        FormDM->SalesPriceField = price;
        Sale sale;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        const double due = sale.head().number("YJS");
        sale.enter("ZDZK", "80", asker);
        EXPECT_EQ(sale.head().number("YJS"), 8) << price;
        sale.enter("ZDZK", "100", asker);
        EXPECT_EQ(sale.head().number("YJS"), due) << price;
    }
}

// 0101 is a section under shop 01. Moving the slip there and back must not reprice it, so the
// typed 5 stays both times.
TEST_P(Sales, ASectionSellsAtThePricesOfItsShop) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '诊室', '01', '科室')");
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    type(sale, sale.lines.at(0), "DJ", "5");
    for (const char* department : {"0101", "01"}) {
        sale.enter("BMBM", department, asker);
        EXPECT_EQ(sale.head().text("BMBM"), department);
        EXPECT_EQ(sale.head().number("ZHJ"), 5) << department;
    }
}

// The lowest price has to be compared with the 12 including tax. Without the 13 percent it would
// be about 10.62, and a limit of 11.5 would refuse a sale that keeps it.
TEST_P(Sales, TheLowestPriceIsWithTaxWhereTheOthersAre) {
    for (const char* price : {"YJ", "YJ_HS"})
        for (const double lowest : {11.5, 12.5}) {
            FormDM->SalesPriceField = price;
            run->execute("update BM_YP set RT = 13, ZDJ = ? where BM = 'A1'", {lowest});
            Sale sale;
            sale.startNew();
            sale.enterScan("6901", asker); // for 12
            EXPECT_EQ(audit(sale), lowest < 12 ? "" : "当前行药品的售价低于最低售价(12.5)！") << price;
        }
}

// First sold to nobody in particular for 12 in cash, then corrected to a member at 9. The payment
// follows the new amount but remains cash, so his card keeps its 50.
TEST_P(Sales, CashIsNotTakenFromACardThatIsShownLater) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enter("SK", "12", asker);
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    sale.enterPartner("30001", false, asker);
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().number("XJS"), 9);
    EXPECT_EQ(run->value("select CARD_YE from BM_WLDW where BM = '30001'").toDouble(), 50);
}

// SB_FLAG doubles the points of a new sale. It is switched on between sale and correction, so a
// correction that calculated afresh would earn twice as much.
TEST_P(Sales, ACorrectedSaleEarnsWhatItEarnedWhateverItsMemberWouldNow) {
    const auto sell = [&](Sale& sale) {
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        ASSERT_EQ(audit(sale), "");
    };
    Sale sale;
    double points = 0;
    for (const bool isOpenedAnew : {false, true}) {
        run->execute("update BM_WLDW set SB_FLAG = 'F' where BM = '30001'");
        sell(sale);
        points = sale.head().number("BCJF");
        ASSERT_GT(points, 0);
        run->execute("update BM_WLDW set SB_FLAG = 'T' where BM = '30001'");
        // What was earned must be known from the open object as well as from the saved slip, hence
        // both ways.
        if (isOpenedAnew)
            sale.open(sale.number());
        ASSERT_EQ(unaudit(sale), "");
        ASSERT_EQ(audit(sale), "");
        EXPECT_EQ(sale.head().number("BCJF"), points) << isOpenedAnew;
    }
    sell(sale);
    EXPECT_EQ(sale.head().number("BCJF"), 2 * points) << "of a new sale";
}

// Two vouchers of 5 pay for goods of 10. Unauditing frees both, and the next audit uses as many as
// the new amount needs.
TEST_P(Sales, ACorrectionFreesTheVouchersThatItDoesWithout) {
    run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
    run->execute("insert into DJQ_MX (PH, HM, ZT) values ('V', 'V1', 0), ('V', 'V2', 0)");
    run->execute("update GG_XTBL set DJQ_QY = 'T'");
    // The voucher setting was changed directly in the table, so FormDM is renewed before the sale
    // begins.
    FormDM->Renew();
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("6903", asker);
    sale.enterScan("+5", asker); // for 10
    SalePayment payment(sale);
    payment.addVoucher("V1");
    payment.addVoucher("V2");
    payment.finish();
    ASSERT_EQ(audit(sale), "");
    const auto used = [&] { return run->value("select count(*) from DJQ_MX where ZT = 1").toInt(); };
    EXPECT_EQ(used(), 2);
    // Four pieces cost 8, and one voucher covers only 5, so both are used. Two pieces cost 4, and
    // the second voucher becomes free for another sale.
    for (const auto& [quantity, vouchers] : {std::pair("4", 2), {"2", 1}}) {
        ASSERT_EQ(unaudit(sale), "");
        EXPECT_EQ(used(), 0);
        sale.enter(sale.lines.at(0), "XS", quantity, asker);
        ASSERT_EQ(audit(sale), "");
        EXPECT_EQ(used(), vouchers) << quantity;
    }
    ASSERT_EQ(unaudit(sale), "");
    EXPECT_EQ(used(), 0);
}

// The date of the last visit moves with a new sale only. Slip and member are both dated back, and
// the correction made today must leave the old date.
TEST_P(Sales, NobodyComesForACorrection) {
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    const auto lastVisit = [&] {
        // Cast to text and cut to ten characters, the value has the form of Qt::ISODate, whatever
        // time follows the date.
        return run->value("select substr(cast(ZJXFRQ as text), 1, 10) from BM_WLDW where BM = '30001'")
            .toString();
    };
    EXPECT_EQ(lastVisit(), today.toString(Qt::ISODate));
    run->execute("update XSD_ZB set RQ = '2020-05-05'");
    run->execute("update BM_WLDW set ZJXFRQ = '2020-05-05'");
    sale.open(sale.number());
    ASSERT_EQ(unaudit(sale), "");
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(lastVisit(), "2020-05-05");
}

// The sale happens while points are multiplied by zero. After that campaign has ended, a
// correction would earn points if it were reckoned by the present settings; it must keep its 0.
TEST_P(Sales, WhatWasSoldWithoutPointsEarnsNoneWhenItIsCorrected) {
    run->execute("update GG_XTBL set QCDZ_QY = 'T', QCDZ_JFBS = 0, SYRQ1 = '0123456', SYBM = '''01'''");
    FormDM->Renew();
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    ASSERT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    run->execute("update GG_XTBL set QCDZ_QY = 'F'");
    FormDM->Renew();
    sale.open(sale.number());
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().number("BCJF"), 0);
}

// Scheme G gives one piece for every three that are bought, and S takes 2 off from an amount of
// 10. Gifts and reductions have to be reckoned anew at each change of quantity, in both
// directions.
TEST_P(Sales, PromotionsFollowTheQuantity) {
    const QString scheme = "insert into BM_ZPCX (BM, MC, LX, QSSJ, JZSJ, MZSL, ZSSL, MZJE, ZSJE, JE1, ZS1) "
                           "values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
    run->execute(scheme, {"G", "买三送一", "0", today, today, 3, 1, 0, 0, 0, 0});
    run->execute(scheme, {"S", "满十减二", "1", today, today, 0, 0, 0, 0, 10, 2});
    // The ended schemes sort before and after G, so picking simply the first or the last scheme of
    // a drug would be noticed.
    for (const char* ended : {"A", "Z"}) {
        run->execute(scheme, {ended, "已结束", "0", "2020-01-01", "2020-01-31", 1, 1, 0, 0, 0, 0});
        run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('M1', ?)", {ended});
    }
    run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('M1', 'G'), ('A1', 'S')");
    Sale sale;
    sale.startNew();
    sale.enterScan("6903", asker);
    // Whole threes count: 7 pieces earn 2 gifts, and 2 pieces earn none, so the gift line from
    // before has to go again.
    const struct {
        const char* typed;
        QStringList lines;
    } cases[] = {
        {"+2", {"M1  2"}}, {"+3", {"M1  3", "M1  1"}}, {"+7", {"M1  7", "M1  2"}}, {"+2", {"M1  2"}}};
    for (const auto& [typed, expected] : cases) {
        sale.enterScan(typed, asker);
        EXPECT_EQ(linesOf(sale), expected) << typed;
    }
    EXPECT_EQ(sale.head().number("YJS"), 4);
    sale.enterScan("6901", asker);
    // A1 costs 12 and reaches the 10, so 2 come off: 4 + 12 - 2 = 14.
    EXPECT_EQ(sale.head().number("TJE"), 2);
    EXPECT_EQ(sale.head().number("YJS"), 14);
    // Of the 2.5 typed, 2 belong to the scheme. Removing A1 withdraws these and leaves the 0.5
    // that somebody added.
    sale.enter("TJE", "2.5", asker);
    sale.removeLine(sale.lines.current());
    EXPECT_EQ(sale.head().number("TJE"), 0.5) << "what was typed besides stays";
}

// The sale is begun before the settings change, as on a till that stands ready for the next
// customer. The first scan must already go by the new ones, without FormDM being renewed.
TEST_P(Sales, AWaitingTillHonoursWhatWasDecidedMeanwhile) {
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    run->execute("insert into BM_ZPCX (BM, LX, QSSJ, JZSJ, MZSL, ZSSL) values ('G', '0', ?, ?, 1, 1)",
                 {today, today});
    run->execute("insert into YP_ZPCX (YPBM, ZPCX) values ('M1', 'G')");
    run->execute(
        "update GG_XTBL set QCDZ_QY = 'T', QCDZ_VIP = 'F', QCDZ_BL = 50, SYRQ1 = '1234560', SYBM = ?",
        {"'" + sale.head().text("BMBM") + "'"});
    sale.enterScan("6903", asker);
    EXPECT_EQ(linesOf(sale), (QStringList{"M1  1", "M1  1"}));
    // One piece is paid for and one is free, and the day's discount halves the 2.
    EXPECT_EQ(sale.head().number("YJS"), 1);

    run->execute("update GG_XTBL set CF_NEED = 'T'");
    run->execute("update BM_YP set YPLX = '处方药' where BM = 'M1'");
    sale.startNew();
    // The same the other way round: when the sale began, a prescription was compulsory and the
    // discount held. Both are lifted before the scan, so M1 is accepted at its full price of 2.
    run->execute("update GG_XTBL set QCDZ_QY = 'F', CF_NEED = 'F'");
    sale.enterScan("6903", asker);
    EXPECT_EQ(sale.head().number("YJS"), 2);
}

// SYBM lists the shops in which the discount day holds, and the sale ends in shop 02. The price
// must be that of the final shop, whether it was entered before or after the goods.
TEST_P(Sales, ADiscountDayHoldsInItsOwnShop) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '分店', '*')");
    run->execute(
        "insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL) values ('02', '0201', 'M1', '', 9, 9)");
    run->execute("update GG_XTBL set QCDZ_QY = 'T', QCDZ_VIP = 'F', QCDZ_BL = 50, SYRQ1 = '1234560'");
    for (const auto& [discounted, due] : {std::pair("'01'", 2), {"'02'", 1}})
        for (const bool shopFirst : {true, false}) {
            run->execute("update GG_XTBL set SYBM = ?", {discounted});
            Sale sale;
            sale.startNew();
            if (shopFirst)
                sale.enter("BMBM", "02", asker);
            sale.enterScan("6903", asker);
            sale.enter("BMBM", "02", asker);
            EXPECT_EQ(sale.head().number("YJS"), due) << discounted << shopFirst;
        }
}

// Everything that would stop the audit has to come up in ask, before money changes hands. The
// stock is changed behind an open sale that has passed its check.
TEST_P(Sales, WhatCannotBeSoldIsRefusedBeforeAnybodyPays) {
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("6901", asker);
    type(sale, sale.lines.at(0), "SCPH", "B1"); // else another batch would do
    sale.check(SaveMode::BeforeAudit);
    run->execute("update KC_KCDTB set ZT = 1 where SCPH = 'B1'");
    EXPECT_EQ(refusalOf([&] { sale.ask(Posting::Audit, asker); }), "当前行的药品已经停售！");
    run->execute("update KC_KCDTB set ZT = 0, KYSL = 0 where SCPH = 'B1'");
    EXPECT_EQ(refusalOf([&] { sale.ask(Posting::Audit, asker); }),
              "落单后，当前行药品的可用库存数量(0)将为负数！");
    // The stock suffices again, but a cost of 20 is above the price of 12. This is only a
    // question, and answering no ends the posting without a refusal.
    run->execute("update KC_KCDTB set KYSL = 1, CBJJ = 20 where SCPH = 'B1'");
    FormDM->WarnBelowCost = true;
    asker.yes = false;
    EXPECT_FALSE(sale.ask(Posting::Audit, asker));
    EXPECT_EQ(asker.questions, QStringList{"当前行药品的售价低于成本均价，您确信要落单吗？"});
    // A lowest price, in contrast to the cost, is a refusal that no answer can overrule.
    sale.lines.at(0).set("DJ_ZDJ", 12.5);
    EXPECT_EQ(refusalOf([&] { sale.ask(Posting::Audit, asker); }), "当前行药品的售价低于最低售价(12.5)！");
    sale.lines.at(0).set("DJ_ZDJ", 1.5);
    // Typing an amount of 1 for one piece lowers its price to 1, below the limit of 1.5, so the
    // limit also holds where the price is not typed itself.
    type(sale, sale.lines.at(0), "JE", "1");
    EXPECT_EQ(refusalOf([&] { sale.ask(Posting::Audit, asker); }), "当前行药品的售价低于最低售价(1.5)！");
    for (const char* nothing : {"0", "-1"})
        EXPECT_EQ(refusalOf([&] { type(sale, sale.lines.at(0), "XS", nothing); }), "[数量]必须大于零！");
}

// The customer deals in medical devices only. The goods were entered while another customer stood
// in the slip, so naming him has to check the lines that are already there.
TEST_P(Sales, ACustomerChosenLaterMustDealInWhatTheLinesHave) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, JYFW) values ('C2', '器械店', 2, '医疗器械')");
    Sale sale;
    sale.startNew();
    sale.enterDrug("A1", DrugEntry::Scanned, asker);
    EXPECT_EQ(refusalOf([&] { sale.enterPartner("C2", true, asker); }),
              "[阿莫西林胶囊]不属于该客户的经营范围！");
}

// The drug is known from the first seven digits of the code, which equal its ID, so the scan works
// without an answer from the server.
TEST_P(Sales, ACustomerAtTheCounterDoesNotWaitForTheBridge) {
    FormDM->DrugCodeServerAddr = "127.255.255.254"; // where nobody answers, not even a stand-in
    run->execute("update BM_YP set ID = '8123456' where BM = 'A1'");
    Sale sale;
    sale.startNew();
    sale.enterScan("81234560000000000001", asker);
    EXPECT_EQ(linesOf(sale), QStringList("A1 B1 1")) << "in the office somebody reads why there is no answer";
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("81234560000000000001", asker);
    sale.enterScan("81234560000000000002", asker);
    // Each code has a line of its own here although merging is on, unlike the packs recorded as
    // received in the first test, which share one line.
    EXPECT_EQ(linesOf(sale), (QStringList{"A1 B1 1", "A1 B1 1"}));
}

// Once the till has asked a phone for money, the 2 have been paid and stay. With 3 pieces due at
// 6, 4 are open, and the office may neither delete the slip nor type another amount.
TEST_P(Sales, WhatAPhonePaidOutlastsChangesInTheOffice) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6903", asker);
    sale.head().set("JSFSBM", run->value("select BM from BM_JSFS where LX = 5").toString());
    sale.fieldChanged("JSFSBM");
    sale.head().set("SK", 2);
    sale.fieldChanged("SK");
    sale.settlement.at(0).set("SKSR", false); // the till has asked for it
    sale.save(SaveMode::Button);
    sale.enterScan("+3", asker);
    EXPECT_EQ(sale.settlement.at(0).number("JSJE"), 2);
    EXPECT_EQ(sale.head().number("WJS"), 4);
    EXPECT_EQ(refusalOf([&] { sale.remove(); }), "该单已有手机或医保付款，不能删除！");
    EXPECT_EQ(refusalOf([&] { sale.enter("SK", "1", asker); }), "该单已有手机或医保付款，请在前台完成收款！");

    // The head is set directly and reported with fieldChanged, since entering SK was refused just
    // now. As cash, the 2 are only an expectation, so 4 pieces leave all 8 open.
    sale.head().set("JSFSBM", FormDM->DefaultSettlementCode);
    sale.fieldChanged("JSFSBM");
    sale.head().set("SK", 2);
    sale.fieldChanged("SK");
    sale.enterScan("+4", asker);
    EXPECT_EQ(sale.head().number("WJS"), 8) << "what was to be paid in cash is asked for anew";
}

// Nobody's phone was asked for it.
TEST_P(Sales, WhatTheOfficeTypesCanBeTypedAgain) {
    // The counterpart of the test above: the same kind 5 is among these, but SKSR was never set to
    // false. Amounts typed in the office can be retyped, changed to another method and deleted
    // with the slip.
    for (const int kind : {0, 1, 3, 5, 6}) {
        SCOPED_TRACE(kind);
        Sale sale;
        sale.startNew();
        sale.enterScan("6903", asker);
        sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = ?", {kind}).toString(), asker);
        sale.enter("SK", "2", asker);
        EXPECT_EQ(refusalOf([&] { sale.enter("SK", "1", asker); }), "");
        EXPECT_EQ(sale.head().number("XJS"), 1);
        sale.save(SaveMode::Button);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");
        EXPECT_EQ(refusalOf([&] { sale.enter("JSFSBM", FormDM->DefaultSettlementCode, asker); }), "");
        EXPECT_EQ(refusalOf([&] { sale.remove(); }), "");
    }
}

// M1 gets a member price of 2 without discount, so 4 pieces cost 8 for the member too. The method
// of payment must survive the correction.
TEST_P(Sales, ACorrectionGivesBackAsItWasPaid) {
    run->execute("update BM_YP set HYJ = 2, DZ_FLAG = 'F' where BM = 'M1'");
    for (const int method : {0, 1, 2}) {
        SCOPED_TRACE(method);
        Sale sale;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6903", asker);
        sale.enterScan("+4", asker);
        sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = ?", {method}).toString(), asker);
        sale.enter("SK", "8", asker);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");
        // Changes the quantity and returns what the settlement holds then, after checking that the
        // head agrees with it.
        const auto paidFor = [&](const char* quantity) {
            sale.enter(sale.lines.at(0), "XS", quantity, asker);
            EXPECT_EQ(sale.head().number("SK"), sale.settlement.sum("JSJE"));
            return sale.settlement.sum("JSJE");
        };
        EXPECT_EQ(paidFor("1"), 2);
        sale.save(SaveMode::Button);
        sale.open(sale.number());
        // Cutting the slip to one piece lowered the payment to 2 and was even saved. Back at 5
        // pieces, the original 8 count as paid again, and only the other 2 of the 10 would be
        // open.
        EXPECT_EQ(paidFor("5"), 8) << "what was paid stays, also after a slip of the finger";
        EXPECT_EQ(paidFor("3"), 6);
        ASSERT_EQ(audit(sale), "");
        EXPECT_EQ(run->value("select CARD_YE from BM_WLDW where BM = '30001'").toDouble(),
                  method == 2 ? 44 : 50);
    }
}

TEST_P(Sales, ACorrectionGoesOnWithWhatIsPaidByThen) {
    // Changes only the kinds that are listed. What the sale already holds under other kinds
    // remains, and finish writes the result back to the sale.
    const auto pay = [](Sale& sale, const QList<std::pair<int, double>>& amounts) {
        SalePayment payment(sale);
        for (const auto& [kind, amount] : amounts) {
            const Row line = payment.lines.find({{"LX", kind}});
            line.set("SK", amount);
            payment.amountChanged(line);
        }
        payment.finish();
    };
    for (const bool isSaved : {false, true}) {
        SCOPED_TRACE(isSaved);
        Sale sale;
        sale.startNew();
        sale.enterScan("6903", asker);
        sale.enterScan("+4", asker);
        sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 9").toString(), asker);
        pay(sale, {{PaidBy::Cash, 5}, {PaidBy::Deposit, 3}});
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");
        // The cash goes down from 5 to 1, WeChat adds 4, and the deposit of 3 stays: 8 are paid.
        pay(sale, {{PaidBy::Cash, 1}, {PaidBy::WeChatPay, 4}});
        if (isSaved) {
            sale.save(SaveMode::Button);
            sale.open(sale.number());
        }
        // Six pieces cost 12, so 4 are open. The cash must stay at the 1 paid last and not return
        // to the 5 of the first booking.
        sale.enter(sale.lines.at(0), "XS", "6", asker);
        EXPECT_EQ(sale.head().number("XJS"), 8);
        EXPECT_EQ(sale.head().number("WJS"), 4);
        EXPECT_EQ(sale.settlement.find({{"LX", int(PaidBy::Cash)}}).number("JSJE"), 1);
    }
}

// At both places, also when somebody only looks at how it was paid.
TEST_P(Sales, ACorrectionAsksOnlyForWhatIsNotPaidYet) {
    // A mixed payment of 8: 5 from the card, 1 in points and the rest from a 10 in cash, which
    // gives 8 in change. A correction may ask only for what goes beyond the 8.
    run->execute("update BM_YP set HYJ = 2, DZ_FLAG = 'F' where BM = 'M1'");
    run->execute("update BM_WLDW set LJJF = 150, SYJF = 150");
    for (const bool atCounter : {false, true}) {
        SCOPED_TRACE(atCounter);
        run->execute("update GG_XTBL set DX = 100");
        FormDM->Renew();
        Sale sale;
        sale.options.atCounter = atCounter;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6903", asker);
        sale.enterScan("+4", asker);
        SalePayment first(sale);
        for (const auto& [kind, amount] :
             {std::pair(PaidBy::StoredValue, 5.0), {PaidBy::Points, 1.0}, {PaidBy::Cash, 10.0}}) {
            const Row line = first.lines.find({{"LX", int(kind)}});
            line.set("SK", amount);
            first.amountChanged(line);
        }
        first.finish();
        EXPECT_EQ(sale.head().number("ZL"), 8);
        ASSERT_EQ(audit(sale), "");
        ASSERT_EQ(unaudit(sale), "");

        // Points lose half their worth after the sale. Those already spent must keep the old rate.
        run->execute("update GG_XTBL set DX = 200");
        FormDM->Renew();
        sale.open(sale.number());
        const auto openFor = [&](const char* quantity) {
            sale.enter(sale.lines.at(0), "XS", quantity, asker);
            // Opens the payment just to look and abandons it. It has to show the open amount of
            // the sale and must not alter it.
            SalePayment looked(sale);
            EXPECT_EQ(looked.open(), sale.head().number("WJS"));
            looked.abandon();
            return sale.head().number("WJS");
        };
        EXPECT_EQ(openFor("6"), 4);
        sale.save(SaveMode::Button);
        sale.open(sale.number());
        EXPECT_EQ(openFor("5"), 2);
        // A quarter of a piece costs 0.5, less than was paid. The points carry it at the old rate
        // of 100 each, so 50 are used; the new rate would take 100.
        EXPECT_EQ(openFor("0.25"), 0);
        ASSERT_EQ(audit(sale), "");
        EXPECT_EQ(sale.head().number("DXJF"), 50) << "for 0.5, as they were worth";
        ASSERT_EQ(unaudit(sale), "");
        ASSERT_EQ(refusalOf([&] { sale.remove(); }), "");
    }
}

// The 12 were typed for a single account. With a method that stands for several, nobody has said
// how they are divided, so nothing counts as paid and the whole amount is open.
TEST_P(Sales, SeveralAccountsGotNothingUntilSomebodySaysWhich) {
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    sale.enter("SK", "12", asker);
    sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 9").toString(), asker);
    EXPECT_EQ(sale.head().number("WJS"), 12);
}

// A quantity of -2 makes an amount of -4. What is paid back counts as settled, and the rest lowers
// the customer's debt.
TEST_P(Sales, GoodsTakenOffLowerWhatIsOwedUnlessTheirPriceIsPaidBack) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '仁和诊所', 2)");
    // Giving back 1 leaves -3 on the account and giving back 4 leaves nothing. For 40001 a credit
    // of its own needs a question first, and none comes when the 4 are paid back.
    const struct {
        const char *customer, *received;
        int method;
        double paid, open;
        int questions;
    } slips[] = {{"20001", "", 0, 0, -4, 0},   {"20001", "", 1, 0, -4, 0}, {"20001", "-1", 1, -1, -3, 0},
                 {"20001", "-4", 0, -4, 0, 0}, {"40001", "", 0, 0, -4, 1}, {"40001", "-4", 0, -4, 0, 0}};
    for (const auto& is : slips) {
        SCOPED_TRACE(std::string(is.customer) + " gets " + is.received);
        // The slips of one customer add up, so each is measured by the change of his debt. A debt
        // that was never set counts as zero.
        const auto owed = [&] {
            return run->value("select coalesce(YINSYE, 0) from BM_WLDW where BM = ?", {is.customer})
                .toDouble();
        };
        const double before = owed();
        asker.questions.clear();
        Sale sale;
        sale.startNew();
        sale.enterPartner(is.customer, false, asker);
        sale.enterScan("6903", asker);
        sale.enterScan("+-2", asker);
        sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = ?", {is.method}).toString(),
                   asker);
        if (*is.received)
            sale.enter("SK", is.received, asker);
        EXPECT_TRUE(sale.post(Posting::Audit, asker));
        EXPECT_EQ(sale.settlement.sum("JSJE"), is.paid);
        EXPECT_EQ(sale.head().number("WJS"), is.open);
        EXPECT_EQ(owed() - before, is.open);
        EXPECT_EQ(asker.questions.size(), is.questions) << qPrintable(asker.questions.join('\n'));
    }
}

// Of the 20 received only the price of 12 is booked, not the change. A sale that nobody paid has
// no settlement to sum up and becomes a debt of 12.
TEST_P(Sales, WhatTheCounterTookOrNotIsBooked) {
    const auto sell = [&](double received) {
        Sale sale;
        setUpCounter(sale);
        sale.startNew();
        sale.enterScan("6901", asker);
        if (received > 0) {
            sale.head().set("SK", received);
            sale.fieldChanged("SK");
        }
        EXPECT_EQ(audit(sale), "");
        return run->value("select sum(JSJE) from XSD_JS where ID = ?", {sale.number()}).toDouble();
    };
    EXPECT_EQ(sell(20), 12);
    EXPECT_EQ(sell(0), 0);
    EXPECT_EQ(run->value("select max(YINSYE) from BM_WLDW").toDouble(), 12) << "of the one that nobody paid";
}

// A line without a quantity counts as one piece: 1 + 1 + 2 = 4, which at 3 each makes 12.
TEST_P(Sales, AnImportedPieceIsOne) {
    Sale sale;
    sale.startNew();
    for (const char* quantity : {"", "1", "2"}) {
        const Row line = sale.lines.append();
        line.set("YPBM", "N1");
        if (*quantity)
            line.set("XS", quantity);
        sale.completeImported(line, asker);
    }
    EXPECT_EQ(sale.lines.sum("SL"), 4);
    EXPECT_EQ(sale.lines.sum("JE"), 12);
}

// Without a batch, 4 pieces are shared as 3 and 1. A batch named in the workbook is kept even
// though B1 has only 3, since somebody said where the goods came from.
TEST_P(Sales, AnImportedQuantityTakesTheBatchesThatExpireFirstUnlessTheWorkbookNamesOne) {
    for (const auto& [batch, taken] :
         {std::pair("", QStringList{"A1 B1 3", "A1 B2 1"}), {"B1", {"A1 B1 4"}}}) {
        Sale sale;
        sale.startNew();
        const Row line = sale.lines.append();
        line.set("YPBM", "A1");
        line.set("SCPH", batch);
        line.set("XS", 4);
        // Deliberately not 4 * 12 = 48. The amount from the workbook must survive the split into
        // two lines to the cent, hence the check of the sum.
        line.set(sale.typedAmount(), 41.5);
        sale.completeImported(line, asker);
        sale.tidyLines();
        sale.followStock();
        EXPECT_EQ(linesOf(sale), taken);
        EXPECT_EQ(snapped(sale.lines.sum(sale.typedAmount())), 41.5);
    }
}

TEST_P(Sales, AnImportedPriceIsWhatTheCustomerPays) {
    run->execute("update BM_YP set RT = 13 where BM = 'N1'");
    for (const QString tracked : {"YJ", "YJ_HS"}) {
        FormDM->SalesPriceField = tracked;
        Sale sale;
        sale.startNew();
        // The same 10 is given once as price and once as amount; for one piece both must lead to
        // the same total.
        for (const QString& given : {sale.typedPrice(), sale.typedAmount()}) {
            const Row line = sale.lines.append();
            line.set("YPBM", "N1");
            line.set("XS", 1);
            line.set(given, 10);
            sale.completeImported(line, asker);
        }
        // A gift may come with a price of 0, or with a price of 10 and an amount of 0. Neither may
        // add to the total, so an amount of zero must not be filled in from the price.
        for (const int price : {0, 10}) { // gifts
            const Row free = sale.lines.append();
            free.set("YPBM", "N1");
            free.set("XS", 1);
            free.set(sale.typedPrice(), price);
            if (price > 0)
                free.set(sale.typedAmount(), 0);
            sale.completeImported(free, asker);
        }
        EXPECT_EQ(sale.lines.sum("HJ"), tracked == "YJ" ? 22.6 : 20);
        // Where amount and tax are both given, they are added as they stand and not calculated
        // anew.
        for (const auto& [amount, tax] : {std::pair(10, 1.3), {0, 0.0}}) { // named apart; also a gift's
            const Row taxed = sale.lines.append();
            for (const auto& [field, value] :
                 {std::pair<const char*, QVariant>("YPBM", "N1"), {"XS", 1}, {"JE", amount}, {"SE", tax}})
                taxed.set(field, value);
            sale.completeImported(taxed, asker);
            EXPECT_EQ(taxed.number("HJ"), snapped(amount + tax));
        }
    }
}

// M1 belongs to a group of drugs whose buyer must be identified. The test follows the buyer's
// particulars through the posting, a member's card and the removal of lines.
TEST_P(Sales, ThePostingAsksForABuyerWhomNobodyNamed) {
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM = 'M1'");
    // Joins the scripted answers with the questions of a sale, so this cashier can be asked who
    // the buyer is. It also keeps the limit that was shown.
    struct BuyerAsker : ScriptedAsker, SaleAsker {
        std::optional<Buyer> named;
        QString told;
        std::optional<Buyer> identifyBuyer(const QString&, const QString&, const QString& limit) override {
            told = limit;
            return named;
        }
    } cashier;
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    // Only lets the scan pass. Cleared afterwards, it leaves the drug in the sale without a buyer,
    // and the posting has to ask.
    sale.head().set("SFZH", "110101199001011237");
    sale.enterScan("6903", asker);
    sale.head().set("SFZH", "");

    EXPECT_FALSE(sale.askAboutStock(cashier));
    EXPECT_EQ(cashier.told, "2盒") << "also when the drug has no limit of its own";
    cashier.named = Buyer{"张三", "110101199001011237", "13800000000", "东街1号"};
    EXPECT_TRUE(sale.askAboutStock(cashier));
    EXPECT_EQ(sale.head().text("SFZH"), "110101199001011237");

    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('30009', '李四', 3)");
    ASSERT_TRUE(sale.enterCard("30009", "C9", cashier));
    EXPECT_EQ(sale.head().text("DWBM") + sale.head().text("DWMC") + sale.head().text("SFZH"),
              "30009张三110101199001011237")
        << "the member needn't be the buyer";
    // With SHR filled in, removing the drug keeps the buyer's particulars. With SHR empty, they go
    // along with it, and the name is that of the member again.
    sale.head().set("SHR", "王五");
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(sale.head().text("DWMC"), "张三") << "he has gone, and the wrong drug is corrected";
    sale.head().set("SHR", "");
    // M1 now brings a second drug with it, so one scan adds two lines. Removing M1 must still
    // clear the buyer.
    run->execute("insert into YP_KB (YPBM, KBBM, KBSL) values ('M1', 'A2', 1)");
    run->execute("update BM_YP set KB_FLAG = 'T' where BM = 'M1'");
    sale.enterScan("6903", asker);
    ASSERT_EQ(sale.lines.count(), 2);
    sale.removeLine(sale.lines.at(0));
    EXPECT_EQ(sale.head().text("DWMC") + sale.head().text("SFZH"), "李四") << "nor the next one";
}

// B1 lies in storehouse 0101, B2 and B3 in 0102. Choosing a storehouse limits which batches may
// serve, so the line changes from B1 to B2 and back.
TEST_P(Sales, GoodsLeaveTheStorehouseThatWasChosen) {
    // The storehouses may exist already; the clause keeps those rows instead of failing.
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0101', '中心仓', '01', 'T'), "
                 "('0102', '冷库', '01', 'T') on conflict do nothing");
    run->execute("update KC_KCDTB set CKBM = '0102', CKMC = '冷库' where SCPH = 'B2'");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, YXQZ, KCSL, KYSL, KCJE, CBJJ, ZT) "
                 "values ('01', '0102', '冷库', 'A1', 'B3', '2029-01-01', 3, 3, 9, 3, 0)");
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    type(sale, sale.lines.at(0), "CKBM", "0102");
    EXPECT_EQ(linesOf(sale), QStringList("A1 B2 1"));
    type(sale, sale.lines.at(0), "CKBM", "0101");
    EXPECT_EQ(linesOf(sale), QStringList("A1 B1 1"));
    type(sale, sale.lines.at(0), "CKBM", "0102");
    // Seven pieces take all 5 of B2 and 2 of the 3 of B3. B1 would expire first but lies
    // elsewhere.
    type(sale, sale.lines.at(0), "XS", "7");
    EXPECT_EQ(linesOf(sale), QStringList({"A1 B2 5", "A1 B3 2"})) << "any batch that lies there";
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(stockRow("A1", "B2").number("KYSL"), 0);
    EXPECT_EQ(stockRow("A1", "B3").number("KYSL"), 1);
}

// The 5 pieces come from storehouse 0101, which belongs to shop 01. After the move to shop 02 that
// choice has to lapse, or no batch there would fit; its own 3 and 2 serve instead.
TEST_P(Sales, AStorehouseThatWasChosenBindsNoBatchInAnotherShop) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '东湖店', '*')");
    // Moves the fixture's batches of A1 to shop 02 first; the stock added next is then the only A1
    // in shop 01.
    run->execute("update KC_KCDTB set BMBM = '02', CKBM = '0201' where YPBM = 'A1'");
    stock("A1", "B1", 9, 8, 100);
    Sale sale;
    sale.startNew();
    sale.enterScan("6901", asker);
    type(sale, sale.lines.at(0), "CKBM", "0101");
    type(sale, sale.lines.at(0), "XS", "5");
    sale.enter("BMBM", "02", asker);
    EXPECT_EQ(linesOf(sale), QStringList({"A1 B1 3", "A1 B2 2"}));
}

// The 90 typed for the sale must also hold for goods scanned after the card: 2 * 0.9 + 12 * 0.9 =
// 12.6. The member's own 88 must not replace it.
TEST_P(Sales, WhoeverShowsHisCardKeepsTheDiscountThatHeWasGiven) {
    run->execute("update BM_WLDW set SYZK = 88, SYJG = '零售价' where BM = '30001'");
    run->execute("update BM_YP set DZ_FLAG = 'T'");
    FormDM->SalesPriceField = "DJ_HS"; // then a member's own lowers no price
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    sale.enterScan("6903", asker);
    sale.enter("ZDZK", "90", asker);
    sale.enterCard("30001", {}, asker);
    sale.enterScan("6901", asker);
    EXPECT_EQ(sale.head().number("ZHJ"), 12.6);
}

// Separates three outcomes: without an answer authorize returns false, a wrong password throws,
// and only the right one returns true.
TEST_P(Sales, AMembersCardPaysWithItsPasswordOnly) {
    run->execute("insert into HY_CARD (CARD, KHBM, STATE, MM) values ('C1', '30001', '在用', ?)",
                 {hashPassword("12")});
    struct PasswordAsker : ScriptedAsker, SaleAsker {
        std::optional<QString> typed;
        std::optional<QString> enterCardPassword() override { return typed; }
    } cashier;
    Sale sale;
    setUpCounter(sale);
    sale.startNew();
    // Only the member and the amount from his card matter to the authorization, so the sale needs
    // no goods.
    sale.head().set("DWBM", "30001");
    sale.head().set("CZJE", 10);
    EXPECT_FALSE(sale.authorize(asker)) << "where nobody can be asked, nobody pays";
    EXPECT_FALSE(sale.authorize(cashier));
    cashier.typed = "13";
    EXPECT_THROW(sale.authorize(cashier), Failure);
    cashier.typed = "12";
    EXPECT_TRUE(sale.authorize(cashier));
}

// The card paid 5 of the 9, and the return later gives 5 back. Afterwards the card is reported
// lost, and both slips must still be correctable, since nothing more is taken from it.
TEST_P(Sales, WhatACardHasPaidIsCorrectedWithoutIt) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30002', '李四', 3, 50, 50)");
    run->execute("insert into HY_CARD (CARD, KHBM, STATE) values ('C1', '30001', '在用'), ('C2', '30002', "
                 "'挂失')");
    Sale sale;
    sale.startNew();
    sale.enterPartner("30001", false, asker);
    sale.enterScan("6901", asker);
    sale.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 2").toString(), asker);
    sale.enter("SK", "5", asker);
    ASSERT_EQ(audit(sale), "");
    SalesReturn back;
    back.startNew();
    back.copySale(sale.number());
    back.enter("XJS", "5", asker);
    ASSERT_EQ(audit(back), "");
    run->execute("update HY_CARD set STATE = '挂失'");

    ASSERT_EQ(unaudit(back), "");
    back.open(back.number());
    EXPECT_EQ(audit(back), "");
    // The return is taken back before the sale that it was copied from.
    ASSERT_EQ(unaudit(back), "");
    ASSERT_EQ(unaudit(sale), "");
    sale.open(sale.number());
    EXPECT_EQ(audit(sale), "");
    ASSERT_EQ(unaudit(sale), "");
    // The exception holds only for the member who paid and only up to the 5 he paid. Another
    // member's lost card is refused, and so are 6 from the same one.
    sale.enterPartner("30002", false, asker);
    EXPECT_EQ(audit(sale), "该会员卡号已挂失！") << "he has agreed to nothing";
    sale.enterPartner("30001", false, asker);
    sale.enter("SK", "6", asker);
    EXPECT_EQ(audit(sale), "该会员卡号已挂失！") << "more than before";
}

// The limit is 2 a day per identity number. Two sales of 1 fall on yesterday and one of 2 on
// today, so each day is just full.
TEST_P(Sales, TheDailyLimitOfACorrectedSaleIsThatOfItsDay) {
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM = 'M1'");
    const auto sell = [&](Sale& sale, const char* quantity, int daysAgo) {
        setUpCounter(sale);
        sale.startNew();
        sale.head().set("SFZH", "110101199001011237");
        sale.enterScan("6903", asker);
        sale.enterScan(quantity, asker);
        ASSERT_EQ(audit(sale), "");
        // The sale is audited today and dated back afterwards; opening it again lets the object
        // take over the new date. It happens before the next sale, which would otherwise count it
        // as today's.
        run->execute("update XSD_ZB set RQ = ? where ID = ?",
                     {FormDM->MainConnection->now().addDays(-daysAgo), sale.number()});
        sale.open(sale.number());
    };
    Sale first, second, today;
    sell(first, "+1", 1);
    sell(second, "+1", 1);
    sell(today, "+2", 0);
    ASSERT_EQ(unaudit(first), "");
    EXPECT_EQ(audit(first), "");
    ASSERT_EQ(unaudit(first), "");
    // Raised to 2, the sale makes 3 with the other one of its day. Counted with today's sale it
    // would have been 4, so the number shows which day was used.
    EXPECT_TRUE(refusalOf([&] { first.enterScan("+2", asker); }).contains("实际购买3"));
}

// Tries the ways in which more than 2 could be sold: by doses, by a held slip, by a negative line
// and by a negative return.
TEST_P(Sales, NothingGetsRoundTheDailyLimit) {
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM = 'M1'");
    const auto takeTwo = [&](Sale& sale) {
        setUpCounter(sale);
        sale.startNew();
        sale.head().set("SFZH", "110101199001011237");
        sale.enterScan("6903", asker);
        sale.enterScan("+2", asker);
    };
    Sale dosed, held, other;
    takeTwo(dosed);
    // Two pieces in 5 doses are 10. The refusal leaves the slip with no quantity and no amount, so
    // it cannot be posted with the excess.
    EXPECT_TRUE(refusalOf([&] { dosed.enter("FS", "5", asker); }).contains("实际购买10"));
    EXPECT_EQ(dosed.lines.sum("SL"), 0);
    EXPECT_EQ(dosed.head().number("YJS"), 0);

    takeTwo(held);
    held.save(SaveMode::Button);
    // A held slip does not count against the buyer, so the second sale goes through. The held one
    // then has to be counted again when it is posted: 2 + 2 = 4.
    takeTwo(other);
    ASSERT_EQ(audit(other), "");
    EXPECT_TRUE(refusalOf([&] { held.askAboutStock(asker); }).contains("实际购买4"));
    EXPECT_TRUE(audit(held).contains("实际购买4"));

    // The return takes the 2 pieces off his account for the day, and the held slip fits again.
    SalesReturn wrong;
    wrong.startNew();
    wrong.copySale(other.number());
    ASSERT_EQ(audit(wrong), "");
    EXPECT_EQ(audit(held), "") << "what came back he hasn't got";

    Sale slip;
    slip.startNew();
    slip.head().set("SFZH", "110101199001011245");
    slip.enterScan("6903", asker);
    // Uses another identity number, so nothing from above counts. The line of -2 must not make
    // room for a line of 4; the refusal names 4, not the balance of 2.
    slip.enterScan("+-2", asker);
    slip.enterScan("6903", asker);
    EXPECT_TRUE(refusalOf([&] { slip.enterScan("+4", asker); }).contains("实际购买4"));
    SalesReturn back;
    back.startNew();
    back.enterScan("6903", asker);
    EXPECT_EQ(refusalOf([&] { back.enterScan("+-2", asker); }), "[数量]不能小于零！");
}

// The same object shows a sale of 5 pieces, worth 45 points, before it opens the first one.
// Correcting that must give its own 2 * 9 = 18, so opening has to replace whatever was remembered
// of the sale before.
TEST_P(Sales, PointsComeFromTheSaleItselfNotFromTheOneShownBefore) {
    Sale sale;
    const auto sell = [&](const QString& quantity) {
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        sale.enterScan(quantity, asker);
        EXPECT_EQ(audit(sale), "");
        return sale.number();
    };
    const QString first = sell("+2");
    sell("+5");
    sale.open(first);
    ASSERT_EQ(unaudit(sale), "");
    ASSERT_EQ(audit(sale), "");
    EXPECT_EQ(sale.head().number("BCJF"), 18);
}

} // namespace
