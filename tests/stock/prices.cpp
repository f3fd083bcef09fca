/*
 * Enters price documents as a user would, audits them and takes them back, and compares what the
 * price lookups return. An adjustment changes the stored price of a drug or of a department; a
 * promotion leaves the drug's price alone and shows only in SellingPrices while it lasts. The
 * shared asker answers the questions as its yes says and keeps their texts, so both carry over
 * from one step of a test to the next. The last test does the same with documents that clear the
 * leftover value of empty batches.
 */
#include "masterdata/lookup/prices.h"
#include "core/rules/numbering.h"
#include "stock/counting/costadjustment.h"
#include "stock/prices/pricedocument.h"
#include "tests/support/documents/documenttest.h"

namespace {

struct Prices : DocumentTest {};
INSTANTIATE_ON_BOTH(Prices);

TEST_P(Prices, ADepartmentsPricesNeverReachTheDrug) {
    PriceDocument document(adjustmentKind);
    document.startNew();
    document.enter("LX", "1", asker);
    document.enterScan("6901", asker);
    // 25 percent on the purchase price of 8 gives 10. With LX at 1 it becomes the department's
    // price, and the drug keeps its 12.
    document.markUp("LSJ", 25);
    ASSERT_EQ(audit(document), "");
    EXPECT_EQ(GetDeptDrugPrice("01", "A1", "LSJ"), 10);
    EXPECT_EQ(GetDrugPrice("LSJ", "A1"), 12);

    document.startNew();
    document.enterScan("6901", asker);
    // The new document still works on the department's prices, as the one before did, so the old
    // price is 10 and not 12.
    EXPECT_EQ(document.lines.at(0).number("LSJ_OLD"), 10);
    type(document, document.lines.at(0), "HYJ", "11");
    // The switch comes after the price was typed: 11 has to survive it and go to the drug. LSJ was
    // not typed, so it stays at 12.
    document.enter("LX", "0", asker);
    ASSERT_EQ(audit(document), "");
    EXPECT_EQ(GetDrugPrice("LSJ", "A1"), 12);
    EXPECT_EQ(GetDrugPrice("HYJ", "A1"), 11);
    ASSERT_EQ(unaudit(document), "");
    EXPECT_EQ(GetDrugPrice("HYJ", "A1"), 0);
}

TEST_P(Prices, ADepartmentsPriceThatWasGivenUpComesBack) {
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('01', 'A1', 11)");
    PriceDocument document(adjustmentKind);
    document.startNew();
    document.enter("LX", "1", asker);
    for (const char* drug : {"6901", "6902"}) { // which has none of its own there
        document.enterScan(drug, asker);
        // A typed 0 gives up the department's own price, and the drug's price of 12 counts again.
        // A2 has no own price to give up, so neither the audit nor taking it back may leave one
        // that hides its 9.
        type(document, document.lines.current(), "LSJ", "0");
    }
    ASSERT_EQ(audit(document), "");
    EXPECT_EQ(GetSellingPrice("01", "A1", "LSJ"), 12);
    ASSERT_EQ(unaudit(document), "");
    EXPECT_EQ(GetSellingPrice("01", "A1", "LSJ"), 11);
    EXPECT_EQ(GetSellingPrice("01", "A2", "LSJ"), 9);
}

TEST_P(Prices, APromotionHoldsOnlyWhatItLowers) {
    PriceDocument promotion(promotionKind), adjustment(adjustmentKind);
    for (PriceDocument* document : {&promotion, &adjustment}) {
        document->startNew();
        document->enterScan("6901", asker);
    }
    type(promotion, promotion.lines.at(0), "HYJ", "10");
    type(adjustment, adjustment.lines.at(0), "LSJ", "15"); // while its window is open
    // The order matters: the promotion's line was made when LSJ was still 12. As only HYJ was
    // typed there, auditing it afterwards must not bring the 12 back.
    ASSERT_EQ(audit(adjustment), "");
    ASSERT_EQ(audit(promotion), "");
    EXPECT_EQ(SellingPrices("01", "A1", FormDM->BusinessDate).of("LSJ").amount, 15);
}

TEST_P(Prices, NoDrugLosesItsPriceUnasked) {
    // A markup on a purchase price of 0 gives 0, which would wipe out the retail price of 12. So
    // the audit asks first, and a no leaves everything as it was.
    run->execute("update BM_YP set JJ = 0");
    PriceDocument document(adjustmentKind);
    document.startNew();
    document.enterScan("6901", asker);
    document.markUp("LSJ", 25);
    asker.yes = false;
    EXPECT_FALSE(document.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("零售价将变为0"));
    EXPECT_EQ(GetDrugPrice("LSJ", "A1"), 12);
}

TEST_P(Prices, WhoCannotTakeAnAdjustmentBackHearsWhatToDo) {
    PriceDocument document(adjustmentKind);
    document.startNew();
    document.enterScan("6901", asker);
    type(document, document.lines.at(0), "LSJ", "13");
    ASSERT_EQ(audit(document), "");
    // The price is no longer the 13 that the document wrote. Putting the old one back would
    // overwrite the later 14, so the document can't be taken back.
    run->execute("update BM_YP set LSJ = 14 where BM = 'A1'");
    EXPECT_TRUE(unaudit(document).endsWith("已由13改为14，请另开调价单更正！"));
}

TEST_P(Prices, WhoEntersADrugTwiceHearsWhichPriceCounts) {
    PriceDocument document(adjustmentKind);
    document.startNew();
    asker.yes = false;
    document.enterScan("6901", asker); // whose price stays
    for (const char* price : {"13", "14"}) {
        document.enterScan("6901", asker);
        type(document, document.lines.current(), "LSJ", price);
        document.ask(Posting::Audit, asker);
        // With two lines only the second has a price, so there is nothing to choose between. The
        // third brings 14 against 13, and the question appears. The texts pile up over both
        // rounds, so the first must not have asked it.
        EXPECT_EQ(asker.questions.join("").contains("以第一行的售价为准"), document.lines.count() == 3);
    }
}

TEST_P(Prices, ADraftFollowsWhatOthersChange) {
    for (const PriceKind* kind : {&adjustmentKind, &promotionKind}) {
        // The second round needs the starting prices again, since the first leaves 10 and 15
        // behind.
        run->execute("update BM_YP set JJ = 8, LSJ = 12 where BM = 'A1'");
        PriceDocument draft(*kind), later(*kind);
        draft.startNew();
        draft.enterScan("6901", asker);
        type(draft, draft.lines.at(0), "HYJ", "11");
        draft.save(SaveMode::Button);
        run->execute("update BM_YP set JJ = 10, LSJ = 15 where BM = 'A1'");
        later.open(draft.number());
        // What was typed is kept in the draft, the other prices are taken from the drug when it is
        // opened. The markup therefore starts from 10 and gives 12; from the old 8 it would be
        // 9.6.
        EXPECT_EQ(later.lines.at(0).number("LSJ"), 15) << kind->code.toStdString();
        EXPECT_EQ(later.lines.at(0).number("HYJ"), 11);
        later.markUp("PFJ", 20);
        EXPECT_EQ(later.lines.at(0).number("PFJ"), 12) << "of what it costs now";
    }
}

TEST_P(Prices, WhoeverAdjustsHearsWhereOtherPricesHold) {
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0109', '诊室', '01', '科室')");
    PriceDocument promotion(promotionKind), adjustment(adjustmentKind);
    promotion.startNew();
    promotion.enter("BMBM", "0109", asker); // its shop sells by it
    promotion.enter("JBRBM", FormDM->UserCode, asker);
    promotion.enterScan("6901", asker);
    type(promotion, promotion.lines.at(0), "HYJ", "9"); // the retail price is held, too
    ASSERT_EQ(audit(promotion), "");
    adjustment.startNew();
    adjustment.enter("LX", "1", asker);
    adjustment.enterScan("6901", asker);
    type(adjustment, adjustment.lines.at(0), "LSJ", "15");
    asker.yes = false;
    EXPECT_FALSE(adjustment.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("正在促销"));
    EXPECT_EQ(SellingPrices("01", "A1", FormDM->BusinessDate).of("LSJ").amount, 12);
    ASSERT_EQ(unaudit(promotion), "");
    asker.questions.clear();
    // The asker still says no, so any question would stop this audit. That it goes through shows
    // that the promotion was the only objection.
    EXPECT_TRUE(adjustment.post(Posting::Audit, asker));
    EXPECT_EQ(asker.questions, QStringList());
    adjustment.startNew();
    adjustment.enter("LX", "0", asker);
    adjustment.enterScan("6901", asker);
    type(adjustment, adjustment.lines.at(0), "LSJ", "16");
    // The adjustment above gave the department its own price of 15, which a change of the drug's
    // price doesn't reach. The user is told so and not asked.
    adjustment.ask(Posting::Audit, asker);
    EXPECT_TRUE(asker.heard.join("").contains("：阿莫西林胶囊")) << "which has just got a price of its own";
}

TEST_P(Prices, APromotionHoldsToItsLastDay) {
    PriceDocument promotion(promotionKind);
    promotion.startNew();
    promotion.enter("BMBM", "%", asker);
    promotion.head().set("JBRBM", "0000");
    promotion.enterScan("6901", asker);
    type(promotion, promotion.lines.at(0), "HYJ", "10");
    type(promotion, promotion.lines.at(0), "LSJ", "9");
    asker.yes = false;
    // Each refusal is followed by a change that removes its cause: HYJ at 10 is above LSJ at 9,
    // then both are 9 but below the lowest price of 9.5. The audit after that goes through in
    // spite of the second question, so it is no prohibition.
    EXPECT_FALSE(promotion.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("会员价高于零售价"));
    type(promotion, promotion.lines.at(0), "HYJ", "9");
    run->execute("update BM_YP set ZDJ = 9.5 where BM = 'A1'");
    EXPECT_FALSE(promotion.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("低于最低售价"));
    ASSERT_EQ(audit(promotion), "");
    // No period was entered, so it is the one that a new promotion starts with. Its last day, 30
    // days ahead, still counts; a day later the drug's own price is back without anybody taking
    // the promotion back.
    EXPECT_EQ(SellingPrices("01", "A1", FormDM->BusinessDate.addDays(30)).of("LSJ").amount, 9);
    EXPECT_EQ(SellingPrices("01", "A1", FormDM->BusinessDate.addDays(31)).of("LSJ").amount, 12);
    EXPECT_EQ(GetDrugPrice("LSJ", "A1"), 12);
}

TEST_P(Prices, APromotionOfAllShopsStaysWithWhoeverMadeIt) {
    run->becomeEmployee("0007", {}, "'CXD1','CXD2'", "'01'", "");
    PriceDocument promotion(promotionKind), again(promotionKind);
    promotion.startNew();
    promotion.enter("BMBM", "%", asker);
    promotion.head().set("JBRBM", "0007");
    promotion.enterScan("6901", asker);
    promotion.save(SaveMode::Button);
    again.open(promotion.number());
    EXPECT_EQ(again.department(), "%");
    // The department is "%" and not the employee's 01, yet browsing back from an empty number has
    // to find the document.
    EXPECT_EQ(BrowseDocument("CXD", "", Browse::Prior), promotion.number());
}

TEST_P(Prices, OnlyEmptyBatchesLoseTheirResidue) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KCJE) "
                 "values ('01', '0101', 'A1', 'B1', 0, -0.03), ('01', '0101', 'A1', 'B2', 1, 5)");
    CostAdjustment adjustment, again;
    // Both are filled before either is audited, so they list the same residue of B1. The first
    // audit clears it, which makes the second document out of date.
    adjustment.startNew();
    again.startNew();
    ASSERT_EQ(audit(adjustment), "");
    EXPECT_TRUE(audit(again).contains("已发生变化"));
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 5);
    ASSERT_EQ(unaudit(adjustment), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), -0.03);
    // A draft follows what has changed since.
    run->execute("update KC_KCDTB set KCJE = -0.05 where SCPH = 'B1'");
    // The draft lists -0.03 while the row now has -0.05. This audit renews the lines and refuses,
    // so that the user sees them first; the next one posts them.
    EXPECT_TRUE(audit(adjustment).contains("已重新生成"));
    CostAdjustment elsewhere;
    // Opened after the lines were renewed and before they are posted, so only the other user's
    // audit can be the reason for its refusal. Its line stays, though there is no residue left to
    // list.
    elsewhere.open(adjustment.number());
    ASSERT_EQ(audit(adjustment), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
    EXPECT_TRUE(audit(elsewhere).contains("其他用户"));
    EXPECT_EQ(elsewhere.lines.count(), 1);
}

} // namespace
