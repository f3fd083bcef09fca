/*
 * Follows goods receipts from entry through posting and back, together with the returns made from
 * them and the stock, prices and balances they leave in the database. fill() starts a receipt that
 * is ready for the audit and addLine() extends it; the tests then edit cells, post, and compare
 * documents with tables. Many change a table behind an open document, or open one number in two
 * objects, to show which figures a posting reads again and which it keeps. The asker's answers and
 * recorded questions last through a test, so they are reset where needed. Towards the end, several
 * documents or worker processes compete for the same data.
 */
#include "documents/sources.h"
#include "masterdata/pickers/importrows.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

struct Receipt : DocumentTest {
    // A receipt with one line, ready to be saved.
    void fill(GoodsReceipt& receipt, const QString& drug, const QString& batch, double quantity,
              double price) {
        // Starting anew also lets a test fill the same object again: it then holds another
        // document, while the one posted before stays in the database.
        receipt.startNew();
        receipt.enterPartner("10002", false, asker);
        // Setting a field merely stores the value; fieldChanged() has to follow, so that whatever
        // depends on the field is brought up to date.
        receipt.head().set("JSFSBM", "01");
        receipt.fieldChanged("JSFSBM");
        addLine(receipt, drug, batch, quantity, price);
    }
    Row addLine(GoodsReceipt& receipt, const QString& drug, const QString& batch, double quantity,
                double price) {
        receipt.enterDrug(drug, DrugEntry::Scanned, asker);
        // Entering a drug makes its line the current one, which is how the line is found without
        // knowing its index.
        const Row line = receipt.lines.current();
        type(receipt, line, "SCPH", batch);
        // The production date goes before the expiry date, because a change of the former can
        // recalculate an expiry date that nobody typed. The one typed afterwards stands.
        type(receipt, line, "SCRQ", "2026-01-01");
        type(receipt, line, "YXQZ", FormDM->BusinessDate.addYears(1).toString(Qt::ISODate));
        // QString::number() writes six significant digits, so a price of 10.0 / 3 is typed as
        // 3.33333.
        type(receipt, line, "SL", QString::number(quantity));
        type(receipt, line, "DJ", QString::number(price));
        return line;
    }
};
INSTANTIATE_ON_BOTH(Receipt);

TEST_P(Receipt, NothingComesInBeforeItsApproval) {
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '')");
    run->execute("insert into GSP_FirstMedicine (YPBM, SHR) values ('A1', '')");
    GoodsReceipt receipt;
    receipt.startNew();
    // A supplier with an unapproved row is refused as soon as he is entered, and the header keeps
    // what it had. The same goes for the drug, whose line stays empty.
    EXPECT_EQ(refusalOf([&] { receipt.enterPartner("10002", false, asker); }),
              "该单位在首营企业审批表中还没有审核通过！");
    EXPECT_NE(receipt.head().text("DWBM"), "10002");
    run->execute("update GSP_FirstEnterprise set SHR = '王五'");
    receipt.enterPartner("10002", false, asker);
    EXPECT_EQ(refusalOf([&] { receipt.enterDrug("A1", DrugEntry::Scanned, asker); }),
              "该药品在首营品种审批表中还没有审核通过！");
    EXPECT_TRUE(receipt.lines.at(0).isEmpty("YPBM"));
}

TEST_P(Receipt, WithoutAUsualSupplierOneBeginsInTheUsersDepartment) {
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '')");
    for (const char* usual : {"", "10002"}) { // nobody, and one who isn't approved
        // A new receipt normally begins with the usual supplier. If there is none, or he may not
        // be used, the field is left empty without a refusal, and department and buyer are filled
        // in all the same.
        FormDM->DefaultSupplierCode = usual;
        GoodsReceipt receipt;
        receipt.startNew();
        EXPECT_EQ(receipt.head().text("DWBM"), "");
        EXPECT_EQ(receipt.head().text("BMBM"), FormDM->UserDeptCode) << usual;
        EXPECT_EQ(receipt.head().text("JBRBM"), FormDM->UserCode) << usual;
    }
}

TEST_P(Receipt, WhatCameFreeStaysFreeWhateverTheRestCosts) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 10, 8);
    addLine(receipt, "A2", "B1", 1, 0);
    receipt.enter("ZDZK", "90", asker);
    // The total discount of 90 percent applies to what has a price: 10 * 8 * 0.9 = 72. The free
    // line must not get a share of it that would give it a price.
    EXPECT_EQ(receipt.head().number("ZHJ"), 72);
    receipt.lastSupplierPrices = true;
    const Row imported = receipt.appendLine();
    // The price cell is set to 0 explicitly. That means a gift and differs from a missing price,
    // which would be taken from the drug; repricing by the last delivery has to respect it as
    // well.
    for (const auto& [field, value] : {std::pair<const char*, QVariant>("YPBM", "A2"), {"SL", 1}, {"DJ", 0}})
        imported.set(field, value);
    receipt.completeImported(imported, asker);
    receipt.repriceLines();
    EXPECT_EQ(receipt.lines.at(1).number("DJ"), 0);
    EXPECT_EQ(receipt.lines.at(2).number("DJ"), 0);
    // Once a price is typed, the line is no longer free, and the next total discount has to leave
    // it with an amount.
    type(receipt, receipt.lines.at(1), "DJ", "4");
    receipt.enter("ZDZK", "50", asker);
    EXPECT_NE(receipt.lines.at(1).number("HJ"), 0);
}

TEST_P(Receipt, ADiscountLeavesThePriceOfAGramItsDecimals) {
    run->execute("update BM_YP set JJ = 0.0376, GZJ = 0.0376 where BM = 'A1'");
    GoodsReceipt receipt;
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    receipt.enterDrug("A1", DrugEntry::Scanned, asker);
    type(receipt, receipt.lines.at(0), "SL", "1000");
    const double whole = receipt.lines.at(0).number("JE");
    // 1000 * 0.0376 = 37.6. With 98 percent about 36.8 are expected; a unit price cut to cents
    // would be 0.04 and make 40.
    EXPECT_NEAR(whole, 37.6, 0.001);
    receipt.enter("ZDZK", "98", asker);
    EXPECT_NEAR(receipt.lines.at(0).number("JE"), 36.8, 0.11);
    // Setting the line's discount back to 100 has to give exactly the first amount, so the price
    // before the discount must not be worked out from the rounded discounted one.
    type(receipt, receipt.lines.at(0), "ZK", "100");
    EXPECT_EQ(receipt.lines.at(0).number("JE"), whole);
}

TEST_P(Receipt, WhatNobodyHasPricedIsAskedAbout) {
    run->execute("update BM_YP set JJ = 0, GZJ = 0, LSJ = 0, PFJ = 0, HYJ = 0 where BM = 'A1'");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 0);
    addLine(receipt, "A2", "B1", 1, 5);
    asker.yes = false;
    // The first question answered with no ends the posting. It also makes the line in question the
    // current one, though A2 was entered last, and names the cell where entry goes on.
    EXPECT_FALSE(receipt.post(Posting::Audit, asker));
    EXPECT_EQ(receipt.lines.current().text("YPBM"), "A1") << "its price is typed next";
    // Reads the field and clears it in one step, so that the second posting starts without a
    // leftover.
    EXPECT_EQ(std::exchange(receipt.continuesAt, {}), "DJ");
    asker.yes = true;
    asker.questions.clear();
    EXPECT_TRUE(receipt.post(Posting::Audit, asker));
    // The whole list is compared, which also shows that nothing is asked about A2, whose prices
    // are in order.
    EXPECT_EQ(asker.questions, QStringList({"[阿莫西林胶囊]没有进价，审核后不计应付款，您确信要继续吗？",
                                            "[阿莫西林胶囊]还没有售价，前台将按0元销售，您确信要继续吗？"}));
}

TEST_P(Receipt, WhoSeesNoPricesHearsThatTheOrdersHaveChanged) {
    run->execute("insert into DHD_ZB (ID, SH) values ('order', 'T')");
    run->execute("insert into DHD_MX (ID, XH, YPBM, SL, WDSL, DJ) values ('order', 1, 'A1', 10, 10, 7)");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 10, 8);
    // The receipt was typed and not copied, so its tie to the order is added by hand. The order
    // has a price of 7, the receipt one of 8.
    addSource(receipt.sources, "RKD", receipt.number(), "DHD", "order");
    // Builds the chain behind a receipt that comes from an acceptance: the YSD line was copied
    // from the SHD line, and that one from the order. The price to compare with has to be found
    // across both steps.
    for (const QString& step : {"SHD", "YSD"})
        run->execute("insert into " + step + "_MX (ID, XH, YPBM, LYLX, LYID, LYXH) values ('" + step +
                     "', 1, 'A1', " + (step == "SHD" ? "'DHD', 'order', 1)" : "'SHD', 'SHD', 1)"));
    // Points the receipt's line at the given original and asks anew. The result of ask() does not
    // matter here, only whether this one question is among those recorded.
    const auto isAsked = [&](const QString& kind, const QString& copied) {
        const Row line = receipt.lines.at(0);
        line.set("LYLX", kind);
        line.set("LYID", copied);
        line.set("LYXH", 1);
        asker.questions.clear();
        receipt.ask(Posting::Audit, asker);
        return asker.questions.contains("[阿莫西林胶囊]的进价与订货单中的不同，您确信要继续吗？");
    };
    // Whoever sees the prices gets no question about the difference, so this is checked before the
    // user is changed.
    EXPECT_FALSE(isAsked("DHD", "order"));
    run->becomeEmployee("0100", "'CG_RKD'", "'RKD1''RKD6'");
    EXPECT_TRUE(isAsked("DHD", "order"));
    EXPECT_TRUE(isAsked("YSD", "YSD")) << "it was accepted on its way";
}

TEST_P(Receipt, WhoSeesNoPricesHearsThatGoodsComeAtThoseOfAnotherLine) {
    run->execute("insert into DHD_ZB (ID, SH, DWBM, DWMC) values ('order', 'T', '10002', '华康医药')");
    run->execute("insert into DHD_MX (ID, XH, YPBM, YPMC, CB, SL, WDSL, DJ, DJ_HS, JE, HJ) values "
                 "('order', 1, 'A1', '阿莫西林胶囊', 'A', 2, 2, 0, 0, 0, 0), "
                 "('order', 2, 'A1', '阿莫西林胶囊', 'A', 10, 10, 27, 27, 270, 270)");
    run->becomeEmployee("0100", "'CG_RKD'", "'RKD1''RKD2''RKD6'");
    struct Case {
        QList<double> quantities; // of the free line and the other; 0: it is deleted
        double typedBesides;
        bool isAsked;
    };
    // The order has 2 pieces free and 10 at 27. Fewer or more at the paid price, or the rest on a
    // typed line, raise no question. It comes when the pieces are divided otherwise: too many
    // without a price, or the free ones at the price of the others.
    for (const Case& each : {Case{{2, 10}, 0, false},
                             {{2, 6}, 4, false},
                             {{2, 5}, 0, false},
                             {{2, 11}, 0, false},
                             {{12, 0}, 0, true},
                             {{0, 12}, 0, true},
                             {{6, 6}, 0, true},
                             {{0, 10}, 2, true}}) {
        GoodsReceipt receipt;
        receipt.startNew();
        receipt.copyDocument(receipt.terms.sources[0], "order");
        ASSERT_EQ(receipt.lines.count(), 2);
        for (int i = 1; i >= 0; --i)
            if (each.quantities[i] == 0)
                receipt.removeLine(receipt.lines.at(i));
            else
                type(receipt, receipt.lines.at(i), "SL", QString::number(each.quantities[i]));
        if (each.typedBesides > 0) {
            receipt.enterDrug("A1", DrugEntry::Scanned, asker);
            type(receipt, receipt.lines.current(), "SL", QString::number(each.typedBesides));
        }
        asker.questions.clear();
        asker.yes = false;
        receipt.ask(Posting::Audit, asker);
        const bool isAsked =
            asker.questions.contains("[阿莫西林胶囊]的进价与订货单中的不同，您确信要继续吗？");
        EXPECT_EQ(isAsked, each.isAsked) << each.quantities[0] << " " << each.quantities[1];
        // Each question in this test concerns a quantity, so the cursor has to be sent to SL
        // exactly when something was asked.
        EXPECT_EQ(receipt.continuesAt == "SL", !asker.questions.isEmpty());
        // The next pass enters its lines with the same asker and should not have its questions
        // there answered with no.
        asker.yes = true;
    }
}

TEST_P(Receipt, WhoSeesNoPricesTakesInASecondBatchAtThatOfTheFirst) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 6, 5.5);
    const auto priceOf = [&](const QString& drug, DrugEntry entry) {
        receipt.enterDrug(drug, entry, asker);
        return receipt.lines.current().number("DJ");
    };
    // A user who sees prices is offered the drug's usual one. The line is removed afterwards, so
    // that the next entry finds just the first line with its 5.5.
    const double usual = priceOf("A1", DrugEntry::Scanned);
    EXPECT_NE(usual, 5.5) << "he types what it costs";
    receipt.removeLine(receipt.lines.current());
    run->becomeEmployee("0100", "'CG_RKD'", "'RKD1''RKD6'");
    EXPECT_EQ(priceOf("A1", DrugEntry::Scanned), 5.5);
    receipt.removeLine(receipt.lines.current());
    // From here the drug of the first line itself is replaced. A2 must not inherit the 5.5, and
    // when A1 returns there is no other line of it to take a price from, so the usual one is
    // offered.
    receipt.lines.setCurrent(receipt.lines.at(0));
    EXPECT_NE(priceOf("A2", DrugEntry::Picked), 5.5);
    EXPECT_EQ(priceOf("A1", DrugEntry::Picked), usual) << "not that of the drug that stood there";
}

TEST_P(Receipt, AWorkbookWithoutRetailPricesGivesNothingAway) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 8);
    const Row imported = receipt.appendLine();
    // The sheet gives a retail price of 0. Posting it would set the drug's selling price to
    // nothing, so it has to be asked about first.
    for (const auto& [field, value] : {std::pair<const char*, QVariant>("YPBM", "A2"), {"SL", 1}, {"LSJ", 0}})
        imported.set(field, value);
    receipt.completeImported(imported, asker);
    type(receipt, imported, "SCPH", "B1");
    asker.yes = false;
    EXPECT_FALSE(receipt.post(Posting::Audit, asker));
    EXPECT_EQ(asker.questions.takeLast(), "[布洛芬片]的零售价将变为0，您确信要继续吗？");
    type(receipt, imported, "LSJ", "9");
    // The asker still says no, so success here means that nothing was asked any more.
    EXPECT_TRUE(receipt.post(Posting::Audit, asker));
}

TEST_P(Receipt, APriceThatNoTillWouldTakeIsAskedAbout) {
    run->execute("update BM_YP set ZDJ = 10");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 5);
    asker.yes = false;
    // A price equal to the minimum of 10 is allowed; the question starts below it, as with 9.5.
    for (const char* price : {"10", "9.5"}) {
        type(receipt, receipt.lines.at(0), "LSJ", price);
        asker.questions.clear();
        receipt.ask(Posting::Audit, asker);
        EXPECT_EQ(asker.questions.join("").contains("低于最低售价"), QString(price) == "9.5") << price;
    }
}

TEST_P(Receipt, ASupplierChosenLaterMustDealInWhatTheLinesHave) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, JYFW) values ('S2', '器械公司', 1, '医疗器械')");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 5);
    // The new supplier deals in another class of goods than the line that is already there. The
    // refusal has to leave the former supplier in the header.
    EXPECT_EQ(refusalOf([&] { receipt.enterPartner("S2", true, asker); }),
              "[阿莫西林胶囊]不属于该供货商的经营范围！");
    EXPECT_EQ(receipt.head().text("DWBM"), "10002");
}

TEST_P(Receipt, AuditPutsTheBatchesOnTheShelfAndUnauditTakesThemBack) {
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) "
                 "values ('01', '0101', 'A1', 'B1', 1, 1, 2, 2)");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 3, 10.0 / 3);
    addLine(receipt, "A1", "b2", 2, 4);
    addLine(receipt, "A1", "B2", 1, 5);
    addLine(receipt, "N1", "", 1, 3);
    // The price is rounded to 3.33 before it is multiplied: 9.99 + 8 + 5 + 3 = 25.99. After a
    // reduction of 0.99 and 5 in cash, 20 remain unsettled.
    EXPECT_EQ(receipt.head().number("ZHJ"), 25.99);
    receipt.head().set("TJE", 0.99);
    receipt.fieldChanged("TJE");
    receipt.head().set("XJS", 5);
    receipt.fieldChanged("XJS");
    EXPECT_EQ(receipt.head().number("WJS"), 20);
    EXPECT_EQ(receipt.settlement.at(0).number("JSJE"), 5);

    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 4);
    // The row had 1 piece worth 2. With 3 pieces for 9.99 it has 4 worth 11.99, and the cost is
    // their quotient, 2.9975, which keeps more decimals than the price.
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 11.99);
    EXPECT_EQ(stock("A1", "B1").number("CBJJ"), 2.9975);
    EXPECT_EQ(stock("A1", "B1").text("DWMC"), "华康医药");
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 3) << "two lines of one batch, codes regardless of case";
    EXPECT_FALSE(stock("N1", "")) << "not kept in stock";
    EXPECT_EQ(run->value("select YINFYE from BM_WLDW where BM = '10002'").toDouble(), 20);
    EXPECT_EQ(run->value("select WLYE from BM_WLDW where BM = '10002'").toDouble(), -20);
    EXPECT_EQ(run->value("select JJ from BM_YP where BM = 'A1'").toDouble(), 3.33)
        << "the first line's price stays";
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A1'").toDouble(), 12)
        << "nobody touched selling prices";

    GoodsReceipt later;
    // A second object is used, so that what is taken back has to come from the stored receipt and
    // not from what the first object remembers.
    later.open(receipt.number());
    EXPECT_TRUE(later.isAudited());
    EXPECT_THROW(later.remove(), Failure);
    // The flag changes after the receipt was opened. That difference must not be mistaken for an
    // edit by somebody else, which would block the reversal.
    run->execute("update RKD_MX set FLAG = 'T'");
    ASSERT_EQ(unaudit(later), "") << "its labels were printed meanwhile";
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 1);
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 2);
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), 0);
    EXPECT_EQ(run->value("select YINFYE from BM_WLDW where BM = '10002'").toDouble(), 0);
    later.remove();
    EXPECT_EQ(run->value("select count(*) from RKD_MX").toInt() +
                  run->value("select count(*) from RKD_JS").toInt(),
              0);
}

TEST_P(Receipt, WhatWasSoldMeanwhileCannotBeTakenBack) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 6, 8);
    ASSERT_EQ(audit(receipt), "");
    // Of 6 pieces 1 is left, so taking the receipt back would make the stock negative. The message
    // names the quantity still available, and the receipt stays audited.
    run->execute("update KC_KCDTB set KYSL = 1, KCSL = 1");
    EXPECT_EQ(unaudit(receipt), "取消审核后，当前行药品的可用库存数量(1)将为负数！");
    EXPECT_TRUE(receipt.isAudited());
    // The stock is still too small, yet the settlement is reported, and below the bookkeeping
    // entry in place of both. The order of these checks decides what the user reads.
    run->execute("update RKD_ZB set EJS = 3");
    EXPECT_EQ(unaudit(receipt), "该单已有其它相关结算记录，不能取消审核！")
        << "settled after this window opened it";
    run->execute("update RKD_ZB set PZH = '记-1'");
    EXPECT_EQ(unaudit(receipt), "该单已记帐，取消审核前，请先反记帐(编制)！");
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 1);
}

TEST_P(Receipt, APriceIsCorrectedThoughSomeWasSold) {
    GoodsReceipt wrong;
    fill(wrong, "A1", "B1", 10, 80);
    ASSERT_EQ(audit(wrong), "");
    run->execute("update KC_KCDTB set KYSL = 3, KCSL = 3");
    // The wrong receipt is corrected by 10 at 8 and -10 at 80. Only 3 pieces are left, so a check
    // line by line would fail at 3 - 10, while together the lines change nothing. Both orders of
    // the lines have to pass.
    for (const double first : {10, -10}) {
        GoodsReceipt correction;
        fill(correction, "A1", "B1", first, 8);
        addLine(correction, "A1", "B1", -first, 80);
        EXPECT_EQ(audit(correction) + unaudit(correction), "");
        EXPECT_EQ(stock("A1", "B1").number("KYSL"), 3);
        // Four pieces fewer in the first line make the sum -4, and 3 - 4 is below zero, so this
        // has to be refused.
        type(correction, correction.lines.at(0), "SL", QString::number(first - 4));
        EXPECT_TRUE(audit(correction).contains("将为负数"));
    }
}

TEST_P(Receipt, WhatACorrectionLeavesBelowZeroIsNoPrice) {
    GoodsReceipt wrong, correction;
    fill(wrong, "A1", "B1", 10, 80);
    ASSERT_EQ(audit(wrong), "");
    run->execute("update KC_KCDTB set KYSL = 3, KCSL = 3, KCJE = 240"); // the others were sold
    fill(correction, "A1", "B1", 10, 8);
    addLine(correction, "A1", "B1", -10, 80);
    ASSERT_EQ(audit(correction), "");
    // The 3 remaining pieces were worth 240. The correction adds 80 and takes off 800, which
    // leaves -480, or -160 apiece. The return below has to offer 8 instead of this figure.
    ASSERT_EQ(stock("A1", "B1").number("CBJJ"), -160);
    PurchaseReturn back;
    back.startNew();
    back.enter("DWBM", "10002", asker);
    back.enterDrug("A1", DrugEntry::Scanned, asker);
    EXPECT_EQ(back.head().number("ZHJ"), 8);
    type(back, back.lines.at(0), "SL", "3");
    EXPECT_EQ(back.head().number("ZHJ"), 24);
}

TEST_P(Receipt, AWorkbookSplitsNoDrugThatHasOneCost) {
    GoodsReceipt receipt;
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    const Row line = receipt.appendLine();
    for (const auto& [field, value] :
         {std::pair<const char*, QVariant>("YPBM", "M1"), {"SCPH", "B1"}, {"SL", 10}, {"DJ", 8}})
        line.set(field, value);
    receipt.completeImported(line, asker);
    // M1 is a drug with one cost for its whole stock. The batch number from the workbook is
    // cleared, since it would otherwise divide that stock.
    EXPECT_EQ(line.text("SCPH"), "");
}

TEST_P(Receipt, WhatGoesBackCostsWhatItsBatchDoesWhateverItsDiscountWas) {
    FormDM->PurchasePriceField = "YJ";
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 5, 9);
    type(receipt, receipt.lines.at(0), "YJ", "10");
    // 90 percent of 10 are the 9 that were paid. The return has to offer these 9, neither the
    // price before the discount nor 8.1 with the discount taken off once more.
    type(receipt, receipt.lines.at(0), "ZK", "90");
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn back;
    back.lastSupplierPrices = true;
    back.startNew();
    back.enter("DWBM", "10002", asker);
    back.enterDrug("A1", DrugEntry::Scanned, asker);
    type(back, back.lines.at(0), "SCPH", "B1");
    EXPECT_EQ(back.lines.at(0).number("DJ"), 9);
}

TEST_P(Receipt, IsRefusedWhenWhatItNamesIsGone) {
    for (const auto& [table, code, refusal] : {std::tuple("BM_YP", "A1", "[药品编码]的值[A1]不存在！"),
                                               std::tuple("BM_CK", "0102", "[仓库编码]的值[0102]不存在！")}) {
        // The second pass finds the storehouse of the first one still there, hence the clause
        // about conflicts. The storehouse is needed on both passes, but deleted only on the
        // second.
        run->execute(
            "insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0102', '冷库', '01', 'T') on conflict "
            "do nothing");
        GoodsReceipt receipt;
        fill(receipt, "A1", "B1", 6, 8);
        receipt.lines.at(0).set("CKBM", "0102");
        // The row is deleted after the line has been entered, so the audit itself has to look up
        // what the line names.
        run->execute(QString("delete from %1 where BM = ?").arg(table), {code});
        EXPECT_EQ(audit(receipt), refusal);
        // Puts the drug back for the pass that deletes the storehouse; on that pass the insert
        // does nothing.
        run->execute("insert into BM_YP (BM, MC, JLDW, LB) values ('A1', '甘草', '克', '01') on conflict do "
                     "nothing");
    }
    EXPECT_EQ(run->value("select count(*) from KC_KCDTB").toInt(), 0);
}

TEST_P(Receipt, AFailedPostingLeavesWhatWasSaved) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 6, 8);
    run->execute("delete from BM_WLDW where BM = '10002'");
    EXPECT_EQ(audit(receipt), "[供货商编码]的值[10002]不存在！");
    EXPECT_FALSE(receipt.isAudited());
    // An audit first saves the receipt and then posts it. When the posting fails, the saved state
    // remains, but neither the stock row nor the supplier in the drug's record may stay behind.
    EXPECT_FALSE(receipt.hasUnsavedChanges()) << "saved before the posting";
    EXPECT_FALSE(stock("A1", "B1"));
    EXPECT_EQ(run->value("select GHSBM from BM_YP where BM = 'A1'").toString(), "");
}

TEST_P(Receipt, ChecksNameTheLastFaultOfTheFirstBadLine) {
    GoodsReceipt receipt;
    // The line lacks both batch and quantity. The batch is named first, and the quantity once the
    // batch is there. The appended empty line is not complained about and is dropped by the save.
    fill(receipt, "A1", "", 0, 8);
    receipt.appendLine();
    EXPECT_EQ(audit(receipt), "当前行的[生产批号]还没有填写呢！");
    type(receipt, receipt.lines.at(0), "SCPH", "B1");
    EXPECT_EQ(audit(receipt), "当前行的[数量]还没有填写呢！");
    type(receipt, receipt.lines.at(0), "SL", "2");
    type(receipt, receipt.lines.at(0), "YXQZ", "2020-01-01");
    // Production in 2026 and expiry in 2020 contradict each other, so even saving is refused. With
    // 2018 the dates agree, and expiry alone stops just the audit.
    EXPECT_EQ(refusalOf([&] { receipt.save(SaveMode::Button); }), "[生产日期]不能晚于[有效期至]！");
    type(receipt, receipt.lines.at(0), "SCRQ", "2018-01-01");
    receipt.save(SaveMode::Button); // expired goods can be written down
    EXPECT_EQ(receipt.lines.count(), 1) << "empty lines are left out";
    EXPECT_EQ(receipt.head().text("ZY"), "采购入库[阿莫西林胶囊]");
    EXPECT_EQ(audit(receipt), "当前行的药品已过期！！");
    receipt.lines.removeAll();
    EXPECT_EQ(audit(receipt), "还没有填写药品明细呢！");
}

TEST_P(Receipt, AnExpiryDateThatNobodyTypedFollowsTheCorrectedProductionDate) {
    run->execute("update BM_YP set YXQX = 100 where BM = 'A1'");
    GoodsReceipt receipt;
    receipt.startNew();
    receipt.enterPartner("10002", false, asker);
    receipt.enterDrug("A1", DrugEntry::Scanned, asker);
    const Row line = receipt.lines.at(0);
    // The second date corrects the first. The expiry date was calculated and not typed, so it has
    // to move along, 100 days after the new date.
    for (const QString& made : {"2026-01-11", "2026-01-01"}) {
        type(receipt, line, "SCRQ", made);
        EXPECT_EQ(line.date("YXQZ"), line.date("SCRQ").addDays(100));
    }
    type(receipt, line, "SCPH", "B1");
    receipt.save(SaveMode::Button);
    GoodsReceipt later, next;
    later.open(receipt.number());
    next.startNew();
    next.copyDocument(next.terms.sources[2], receipt.number());
    const QDate stored = line.date("YXQZ");
    // In the reopened receipt the stored expiry date can no longer be told from a typed one, so it
    // stays when the production date changes.
    type(later, later.lines.at(0), "SCRQ", "2026-01-05");
    EXPECT_EQ(later.lines.at(0).date("YXQZ"), stored) << "somebody may have read it";
    // A new batch number comes first here. It releases the copied dates, which belong to the
    // former batch, so the expiry date is calculated afresh from the new production date.
    type(next, next.lines.at(0), "SCPH", "B2");
    type(next, next.lines.at(0), "SCRQ", "2026-01-05");
    EXPECT_EQ(next.lines.at(0).date("YXQZ"), QDate(2026, 1, 5).addDays(100)) << "it was the former batch's";
    GoodsReceipt third;
    third.startNew();
    third.copyDocument(third.terms.sources[2], receipt.number());
    type(third, third.lines.at(0), "SCPH", "B3");
    type(third, third.lines.at(0), "YXQZ", "2026-04-15");
    // It works in the other direction too: with the batch changed and an expiry date typed, the
    // production date is counted 100 days back.
    EXPECT_EQ(third.lines.at(0).date("SCRQ"), QDate(2026, 4, 15).addDays(-100));
    // The first object still knows that its expiry date was calculated. Typing one ends that, and
    // later changes of the production date leave it alone.
    type(receipt, line, "YXQZ", "2026-12-31");
    type(receipt, line, "SCRQ", "2026-01-02");
    EXPECT_EQ(line.date("YXQZ"), QDate(2026, 12, 31)) << "somebody has read it";
}

TEST_P(Receipt, EntryFollowsTheBarCodeBox) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 8);
    receipt.enterScan("6902", asker);
    EXPECT_EQ(receipt.lines.count(), 2);
    EXPECT_EQ(receipt.lines.current().text("YPMC"), "布洛芬片");
    // In the scan box a number with a plus is the quantity of the current line, and a plain
    // decimal its price: 25 * 12.5 = 312.5. A two-digit code chooses the way of payment.
    receipt.enterScan("+25", asker);
    receipt.enterScan("12.5", asker);
    EXPECT_EQ(receipt.lines.current().number("JE"), 312.5);
    receipt.enterScan("02", asker);
    EXPECT_EQ(receipt.settlement.at(0).text("MC"), "存款");
    receipt.enterScan("6999", asker);
    EXPECT_EQ(receipt.lines.current().text("YPBM"), "A1") << "a further bar code";
    // Two packages of ten and 5 loose pieces make 25.
    type(receipt, receipt.lines.current(), "JS", "2");
    type(receipt, receipt.lines.current(), "SS", "5");
    EXPECT_EQ(receipt.lines.current().number("SL"), 25);
    // An unknown text leads to the question whether to add a drug, which is declined. A drug out
    // of use is refused without that question, and so is one outside the company's scope. None of
    // the three leaves a line behind.
    asker.yes = false;
    receipt.enterScan("nothing", asker);
    run->execute("update BM_YP set QY_FLAG = 'F' where BM = 'M1'");
    EXPECT_EQ(refusalOf([&] { receipt.enterScan("6903", asker); }), "[棉签]已停用！");
    EXPECT_EQ(asker.questions, QStringList{"无符合条件的药品,您打算现在添加吗?"});
    FormDM->CompanyScope = "中成药";
    EXPECT_THROW(receipt.enterScan("6901", asker), Failure);
    EXPECT_EQ(receipt.lines.count(), 3);
}

TEST_P(Receipt, MarkupsMakeSellingPricesButGiftsDoNot) {
    FormDM->JG_AUTO = true;
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1, 8);
    ASSERT_EQ(audit(receipt), "");
    // The markup of A1 makes 10 out of 8. A gift costs 0, and calculating from it would give a
    // selling price of 0, so the price has to stay at 10.
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A1'").toDouble(), 10);
    GoodsReceipt gift;
    fill(gift, "A1", "B1", 1, 0);
    ASSERT_EQ(audit(gift), "");
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A1'").toDouble(), 10);

    GoodsReceipt typed;
    fill(typed, "A2", "B1", 1, 5);
    type(typed, typed.lines.at(0), "LSJ", "11");
    // The inner call adds the line, and typing the selling price into it is what throws. The line
    // of A1 stays on the receipt and is audited along with A2.
    EXPECT_THROW(type(typed, addLine(typed, "A1", "B1", 1, 8), "LSJ", "11"), Failure) << "it has a markup";
    ASSERT_EQ(audit(typed), "");
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A2'").toDouble(), 11);

    ScriptedAsker listener;
    // Both departments have prices of their own, which no receipt may change. At a cost of 8 the
    // selling price stays the same and nobody is told; at 16 it changes, and one message is given.
    run->execute("insert into YP_Price (BMBM, YPBM, LSJ) values ('01', 'A1', 12), ('02', 'A1', 13)");
    for (const auto& [price, told] : {std::pair(8.0, 0), {16.0, 1}}) {
        fill(receipt, "A1", "B1", 1, price);
        ASSERT_TRUE(receipt.post(Posting::Audit, listener));
        EXPECT_EQ(listener.heard.size(), told) << "departments keep their own prices";
    }
    EXPECT_EQ(run->value("select sum(LSJ) from YP_Price").toDouble(), 25);
}

TEST_P(Receipt, WhoeverTakesOneBackHearsWhichPricesStay) {
    GoodsReceipt first, wrong;
    fill(first, "A1", "B1", 1, 8);
    fill(wrong, "A1", "B2", 1, 3.1);
    ASSERT_EQ(audit(first) + audit(wrong), "");
    ScriptedAsker listener;
    // Taking the receipt back leaves its price of 3.1 in the drug's record. The user is told which
    // drugs to look at.
    ASSERT_TRUE(wrong.post(Posting::Unaudit, listener));
    ASSERT_EQ(listener.heard.size(), 1);
    EXPECT_TRUE(listener.heard[0].endsWith("请核对：\n\n阿莫西林胶囊")) << listener.heard[0].toStdString();
    EXPECT_EQ(run->value("select JJ from BM_YP where BM = 'A1'").toDouble(), 3.1);
    // The record no longer has the 8 of the first receipt, so taking that one back leaves nothing
    // to check, and no message is added.
    ASSERT_TRUE(first.post(Posting::Unaudit, listener));
    EXPECT_EQ(listener.heard.size(), 1) << "its price went long ago";

    // A2 has no earlier receipt, but its opening stock at 10 counts as an earlier price. The
    // mistaken 80 is therefore worth a message too.
    run->execute("insert into QCKCD_ZB (ID, RQ, SH) values ('Q', ?, 'T')", {FormDM->BusinessDate});
    run->execute("insert into QCKCD_MX (ID, XH, YPBM, SL, DJ) values ('Q', 1, 'A2', 5, 10)");
    GoodsReceipt mistaken;
    fill(mistaken, "A2", "B3", 1, 80);
    ASSERT_EQ(audit(mistaken), "");
    ASSERT_TRUE(mistaken.post(Posting::Unaudit, listener));
    EXPECT_EQ(listener.heard.size(), 2) << "nobody but the opening stock knew it before";
}

TEST_P(Receipt, ADrugWhoseStockIsKeptOtherwiseByNowIsEnteredAgain) {
    run->execute("update BM_YP set CB_FLAG = 'N' where BM = 'A1'");
    GoodsReceipt receipt;
    // The line is entered without a batch while A1 is kept without batches. After the method has
    // changed, such a line no longer fits the stock, and the audit asks for it to be entered
    // again.
    fill(receipt, "A1", "", 10, 8);
    run->execute("update BM_YP set CB_FLAG = 'A' where BM = 'A1'");
    EXPECT_TRUE(audit(receipt).contains("[成本方式]已改变"));
}

TEST_P(Receipt, OnlyTheLatestDeliveryTeachesPrices) {
    const auto learnt = [&](const char* price) {
        return run->value(QString("select %1 from BM_YP where BM = 'A1'").arg(price)).toDouble();
    };
    FormDM->JG_AUTO = true;
    GoodsReceipt old, latest;
    fill(old, "A1", "B1", 1, 8);
    old.enter("RQ", FormDM->BusinessDate.addDays(-1).toString(Qt::ISODate), asker);
    fill(latest, "A1", "B2", 1, 16);
    for (GoodsReceipt* receipt : {&old, &latest})
        ASSERT_EQ(audit(*receipt), "");
    // Auditing the older receipt again does not make it the latest: its date is a day earlier, so
    // 16 and the selling price of 20 made from it stay.
    ASSERT_EQ(unaudit(old) + audit(old), "");
    EXPECT_EQ(learnt("JJ"), 16);
    EXPECT_EQ(learnt("LSJ"), 20);

    // Of two receipts with the same date, the one made later counts. Auditing the earlier one
    // again must not bring its 16 back over the 18.
    GoodsReceipt sameDay;
    fill(sameDay, "A1", "B3", 1, 18);
    ASSERT_EQ(audit(sameDay), "");
    ASSERT_EQ(unaudit(latest) + audit(latest), "");
    EXPECT_EQ(learnt("JJ"), 18) << "the other one came later";
    // With a 0 in front, the number sorts before that of the other receipt. The 18 has to survive
    // this, so the number cannot be what tells which came later.
    run->execute("update RKD_ZB set ID = '0' || ID where ID = ?", {sameDay.number()}); // a colleague's
    run->execute("update RKD_MX set ID = '0' || ID where ID = ?", {sameDay.number()});
    sameDay.open("0" + sameDay.number());
    ASSERT_EQ(unaudit(latest) + audit(latest), "");
    EXPECT_EQ(learnt("JJ"), 18) << "though its number is lower";
    GoodsReceipt takenBack;
    // A negative quantity takes goods back and is no delivery, so its price of 8 is not learnt.
    fill(takenBack, "A1", "B1", -1, 8);
    ASSERT_EQ(audit(takenBack), "");
    EXPECT_EQ(learnt("JJ"), 18);
    ASSERT_EQ(unaudit(sameDay) + unaudit(takenBack), "");

    FormDM->JG_AUTO = false;
    ASSERT_EQ(unaudit(latest), "");
    type(latest, latest.lines.at(0), "LSJ", "25");
    ASSERT_EQ(audit(latest), "");
    EXPECT_EQ(learnt("LSJ"), 25);
    // The selling price was changed to 30 after the receipt had set 25. Auditing the receipt again
    // without a correction must not return to 25.
    run->execute("update BM_YP set LSJ = 30");
    EXPECT_EQ(unaudit(latest) + audit(latest), "");
    EXPECT_EQ(learnt("LSJ"), 30) << "it has been changed since";

    GoodsReceipt morning, evening;
    fill(morning, "A1", "B4", 1, 7);
    fill(evening, "A1", "B4", 1, 7);
    ASSERT_EQ(audit(morning) + audit(evening) + unaudit(evening), "");
    // Here the price is corrected between the two audits. That has to be learnt, although the
    // receipt was posted before and another one of the same day exists.
    type(evening, evening.lines.at(0), "DJ", "9");
    ASSERT_EQ(audit(evening), "");
    EXPECT_EQ(learnt("JJ"), 9);

    run->execute("update GG_XTBL set RT = 13, JG_AUTO = 'T'");
    // 9 / 1.13 = 7.9646, so the stored price without tax and the receipt's 9 are the same payment.
    // Posting the receipt again must neither replace it nor calculate a new selling price over the
    // 50.
    run->execute("update BM_YP set GZJ = 7.9646, LSJ = 50 where BM = 'A1'"); // as much is paid with the tax
    ASSERT_EQ(unaudit(evening) + audit(evening), "");
    EXPECT_EQ(learnt("GZJ"), 7.9646);
    EXPECT_EQ(learnt("LSJ"), 50) << "nothing was corrected";
}

TEST_P(Receipt, OneDatedAheadByMistakeHoldsUpNoPrices) {
    GoodsReceipt ahead, today;
    fill(ahead, "A1", "B1", 1, 7);
    // By its date this receipt would be the latest for 200 days. A date in the future is not
    // allowed to keep today's price of 9 from being learnt.
    ahead.enter("RQ", FormDM->BusinessDate.addDays(200).toString(Qt::ISODate), asker);
    fill(today, "A1", "B2", 1, 9);
    ASSERT_EQ(audit(ahead) + audit(today), "");
    EXPECT_EQ(run->value("select JJ from BM_YP where BM = 'A1'").toDouble(), 9);
}

TEST_P(Receipt, WhatAStoreHasBoughtTeachesItsHeadOfficeNothing) {
    GoodsReceipt own, stores;
    fill(stores, "A1", "B1", 1, 9);
    ASSERT_EQ(audit(stores), "");
    // This entry marks the receipt as one that came from a store. It has the later date, yet the
    // own receipt of the day before still sets the price.
    run->execute("insert into JK_JSDJ (TableName, DJID) values ('RKD_ZB', ?)", {stores.number()});
    fill(own, "A1", "B1", 1, 80);
    own.enter("RQ", FormDM->BusinessDate.addDays(-1).toString(Qt::ISODate), asker);
    // The receipt teaches 80, is taken back, corrected and audited again, and the 8 has to replace
    // the mistyped price.
    for (const char* price : {"80", "8"}) { // which was mistyped
        type(own, own.lines.at(0), "DJ", price);
        ASSERT_EQ(audit(own), "");
        EXPECT_EQ(run->value("select JJ from BM_YP where BM = 'A1'").toDouble(), QString(price).toDouble());
        ASSERT_EQ(unaudit(own), "");
    }
}

TEST_P(Receipt, TwoDeliveriesMayBringTheSameNewPrice) {
    GoodsReceipt first, second;
    for (GoodsReceipt* receipt : {&first, &second}) {
        fill(*receipt, "A1", "B1", 1, 8);
        // Both receipts change the selling price from the same starting point to 15. When the
        // second is posted, the record already has the price it asks for, so that is no conflict.
        type(*receipt, receipt->lines.at(0), "LSJ", "15");
    }
    EXPECT_EQ(audit(first) + audit(second), "");
    GoodsReceipt third;
    fill(third, "A1", "B1", 1, 8);
    type(third, third.lines.at(0), "LSJ", "16");
    // The third receipt was entered when the price was 15 and asks for 16, while the record has
    // moved on to 17. Neither can be preferred, so the audit refuses and names both figures.
    run->execute("update BM_YP set LSJ = 17");
    EXPECT_TRUE(audit(third).contains("已由15改为17")) << "neither is the later word";
}

TEST_P(Receipt, PricesComeFromTheLastDeliveryOrTheDepartment) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('10003', '普济医药', 1)");
    GoodsReceipt last;
    fill(last, "A1", "B1", 1, 7);
    type(last, last.lines.at(0), "RT", "13");
    // With this switch the typed selling price belongs to the department: posting writes 11 to
    // YP_Price and leaves the drug's 12 alone.
    last.enter("BMSJ", "T", asker);
    type(last, last.lines.at(0), "LSJ", "11");
    last.save(SaveMode::Button);
    FormDM->DefaultIni.keep("RKD", "DJ2", false); // the workstation of whoever audits it
    GoodsReceipt audited;
    audited.open(last.number());
    ASSERT_EQ(audit(audited), "");
    EXPECT_EQ(run->value("select LSJ from YP_Price where BMBM = '01' and YPBM = 'A1'").toDouble(), 11);
    EXPECT_EQ(run->value("select LSJ from BM_YP where BM = 'A1'").toDouble(), 12);
    // The drug's own prices now differ from the 7 of the last delivery, so the figures below show
    // which source was used.
    run->execute("update BM_YP set GZJ = 9, JJ = 8");

    GoodsReceipt next;
    next.lastSupplierPrices = true;
    next.startNew();
    next.enterPartner("10002", false, asker);
    next.enterDrug("A1", DrugEntry::Scanned, asker);
    next.enterDrug("A2", DrugEntry::Scanned, asker);
    const RowView known = next.lines.at(0), unknown = next.lines.at(1);
    EXPECT_EQ(known.number("LSJ"), 12);
    next.enter("BMSJ", "T", asker);
    EXPECT_EQ(known.number("DJ"), 7);
    // The tax rate comes from the supplier's last delivery along with the price: 7 * 1.13 = 7.91.
    // With the other supplier both go, which leaves 8 with and without tax.
    EXPECT_EQ(known.number("HJ"), 7.91);
    EXPECT_EQ(known.number("LSJ"), 11);
    EXPECT_EQ(unknown.number("DJ"), 9);
    EXPECT_EQ(unknown.number("LSJ"), 9);
    next.enterPartner("10003", false, asker);
    EXPECT_EQ(known.number("DJ"), 8) << "he never delivered it";
    EXPECT_EQ(known.number("HJ"), 8) << "the tax was the other one's";
}

TEST_P(Receipt, SupervisionCodesStayWithTheirLine) {
    // The ID is the beginning of the supervision codes used below, which is how a scanned code
    // finds its drug.
    run->execute("update BM_YP set ID = '8123456', JG_FLAG = 'T' where BM = 'A2'");
    FormDM->SupervisionCodeRequired = true;
    GoodsReceipt receipt;
    fill(receipt, "A2", "B1", 1, 5);
    EXPECT_EQ(audit(receipt), "当前行的[电子监管码]还没有填写呢！");
    receipt.removeLine(receipt.lines.at(0));
    const QString first = "81234560000000000001", second = "81234560000000000002";
    receipt.enterScan(first, asker);
    EXPECT_THROW(receipt.enterScan(first, asker), Failure);
    // A supervision code typed into the drug cell of a new line works like a scan: it fills in the
    // drug and is kept with that line.
    type(receipt, receipt.appendLine(), "YPBM", second);
    ASSERT_EQ(receipt.lines.count(), 2);
    EXPECT_EQ(receipt.codes.count(), 2);
    // The line already has a code that belongs to A2, so its drug can no longer be exchanged for
    // A1.
    EXPECT_THROW(type(receipt, receipt.lines.at(0), "YPBM", "A1"), Failure)
        << "its codes are of another drug";
    for (int i = 0; i < 2; ++i)
        type(receipt, receipt.lines.at(i), "SCPH", "B1");
    ASSERT_EQ(audit(receipt), "");
    // The query counts the stored codes of the batch by their audit flag, so it serves before and
    // after the reversal. Once a line is removed and the receipt saved, its code has to be gone as
    // well.
    const QString stored = "select count(*) from JG_JGDTB where SCPH = 'B1' and ZT = 1 and SH = ?";
    EXPECT_EQ(run->value(stored, {"T"}).toInt(), 2);
    ASSERT_EQ(unaudit(receipt), "");
    receipt.removeLine(receipt.lines.at(0));
    receipt.save(SaveMode::Button);
    EXPECT_EQ(run->value(stored, {"F"}).toInt(), 1);
}

TEST_P(Receipt, APackComesInOnceAndGoesOutOnce) {
    run->execute("update BM_YP set ID = '8123456' where BM = 'A2'");
    const QString pack = "81234560000000000001", older = "81234560000000000002";
    // Takes the base class, so receipts and returns can both be started with a scanned pack as
    // their first line.
    const auto scan = [&](PurchaseDocument& document, const QString& code) {
        document.startNew();
        document.enterPartner("10002", false, asker);
        document.enter("JSFSBM", "01", asker);
        document.enterScan(code, asker);
        type(document, document.lines.at(0), "SCPH", "B1");
    };
    GoodsReceipt receipt, again, others;
    // Nine more pieces of the same batch keep the quantities sufficient, so the refusals below
    // come from the codes and not from a lack of stock.
    fill(others, "A2", "B1", 9, 5);
    ASSERT_EQ(audit(others), "");
    // Both receipts scan the pack before either is audited. The entry cannot know of the other, so
    // the second audit has to find the pack in stock.
    scan(receipt, pack);
    scan(again, pack);
    ASSERT_EQ(audit(receipt), "");
    EXPECT_TRUE(audit(again).contains("已在库存中"));

    PurchaseReturn back, twice, unknown;
    scan(back, pack);
    scan(twice, pack);
    scan(unknown, older);
    ASSERT_EQ(audit(back), "");
    EXPECT_TRUE(audit(twice).contains("已出库"));
    // The pack that came with this receipt has left again, so the receipt cannot be taken back.
    EXPECT_TRUE(unaudit(receipt).contains("已出库"));
    EXPECT_EQ(audit(unknown), "") << "it came before codes were kept";
    // This receipt was refused above while the pack was in stock. After the return the very same
    // document can be audited.
    ASSERT_EQ(audit(again), "") << "the supplier sends it once more";
}

TEST_P(Receipt, APackThatIsMissingComesInLater) {
    run->execute("update BM_YP set ID = '8123456', JG_FLAG = 'T' where BM = 'A2'");
    const QStringList packs{"81234560000000000001", "81234560000000000002"};
    GoodsReceipt receipt, next;
    fill(receipt, "A2", "B1", 2, 5);
    for (const QString& pack : packs)
        receipt.enterScan(pack, asker);
    ASSERT_EQ(receipt.codes.count(), 2);
    type(receipt, receipt.lines.at(0), "SL", "1");
    // Both codes lie on the one line, whose quantity is now 1. More codes than pieces are refused;
    // fewer would be a matter of the requirement for codes.
    EXPECT_TRUE(audit(receipt).contains("有2个电子监管码，多于数量(1)"));
    // Removing the code from the receipt leaves it unused, so the missing pack can come in with
    // the next one.
    receipt.codes.remove(receipt.codes.find({{"CODE", packs.at(1)}}));
    ASSERT_EQ(audit(receipt), "");

    fill(next, "A2", "B1", 1, 5);
    next.enterScan(packs.at(1), asker);
    EXPECT_EQ(audit(next), "");
}

TEST_P(Receipt, ACopiedReturnKeepsItsBatch) {
    GoodsReceipt other, receipt;
    fill(other, "A1", "B1", 9, 5);
    fill(receipt, "A1", "B2", 3, 2);
    ASSERT_EQ(audit(other) + audit(receipt), "");
    PurchaseReturn back;
    back.startNew();
    back.copyDocument(back.terms.sources[0], receipt.number());
    const Row line = back.lines.at(0);
    // B2 now has 2 pieces, and 3 are typed. A copied line stays with its batch and is not filled
    // up from B1, which has 9, so the audit has to refuse it.
    run->execute("update KC_KCDTB set KCSL = 2, KYSL = 2 where SCPH = 'B2'");
    type(back, line, "SL", "3");
    EXPECT_EQ(line.text("SCPH"), "B2");
    EXPECT_EQ(line.number("DJ"), 2);
    EXPECT_NE(audit(back), "");
    // The row has pieces in JRSL but none in KCSL. These must not serve for an ordinary return.
    run->execute("update KC_KCDTB set KCSL = 0, JRSL = 2 where SCPH = 'B2'");
    type(back, line, "SL", "1");
    EXPECT_NE(audit(back), "") << "what is borrowed goes back as a loan";
}

TEST_P(Receipt, ACopiedReturnLeavesAsItsGoodsLieNow) {
    run->execute("insert into BM_CK (BM, MC, BMBM, QY_FLAG) values ('0109', '小库', '01', 'T')");
    run->execute("update BM_YP set YXQX = 0");
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 9, 5);
    type(receipt, receipt.lines.at(0), "CKBM", "0101");
    ASSERT_EQ(audit(receipt), "");
    run->execute("update BM_YP set YXQX = 730");
    // The goods have been moved to another storehouse and given an expiry date since the receipt.
    // The return has to take both from the stock row, or it would look for them in 0101.
    run->execute("update KC_KCDTB set CKBM = '0109', YXQZ = ?", {FormDM->BusinessDate.addYears(1)});
    const auto copy = [&](PurchaseReturn& back) {
        back.startNew();
        back.enter("JSFSBM", "01", asker);
        back.copyDocument(back.terms.sources[0], receipt.number());
        return back.lines.at(0).text("CKBM");
    };
    PurchaseReturn back, late;
    EXPECT_EQ(copy(back), "0109");
    EXPECT_EQ(audit(back), "") << "somebody has read until when they last";
    ASSERT_EQ(unaudit(back), "");
    run->execute("update KC_KCDTB set KCSL = 0, KYSL = 0");
    // With nothing left in stock, there is no row to follow, and the storehouse of the receipt is
    // used.
    EXPECT_EQ(copy(late), "0101") << "where they were put";
}

// A gram costs a fraction of a cent.
TEST_P(Receipt, APartCostsItsPartOfTheWhole) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 1000, 0.06);
    // 1000 * 0.06 would be 60, but 58 were paid for the whole. Half of it has to cost 29 and not
    // 30.
    type(receipt, receipt.lines.at(0), "HJ", "58");
    ASSERT_EQ(audit(receipt), "");
    // The empty entry leaves the copied quantity alone. After the first return that is the
    // remaining 500, which again cost 29, so that the stock amount ends at exactly 0.
    for (const char* half : {"500", ""}) {
        PurchaseReturn back;
        back.startNew();
        back.copyDocument(back.terms.sources[0], receipt.number());
        if (*half)
            type(back, back.lines.at(0), "SL", half);
        EXPECT_EQ(back.head().number("ZHJ"), 29);
        ASSERT_EQ(audit(back), "");
    }
    PurchaseReturn third;
    third.startNew();
    EXPECT_EQ(refusalOf([&] { third.copyDocument(third.terms.sources[0], receipt.number()); }),
              "该采购入库单已全部退货！");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
}

TEST_P(Receipt, WhatASupplierRoundsOffAReturnStaysOff) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 3, 2);
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn back;
    back.startNew();
    back.copyDocument(back.terms.sources[0], receipt.number());
    back.enter("TJE", "0.02", asker);
    back.save(SaveMode::Button);
    // Opening the return again makes sure that the reduction comes from the database. With 2
    // pieces left it stays whole: 2 * 2 - 0.02 = 3.98.
    back.open(back.number());
    type(back, back.lines.at(0), "SL", "2");
    EXPECT_EQ(back.head().number("YJS"), 3.98);
}

TEST_P(Receipt, WhatASupplierWroteDownStaysWithItsReceipt) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 3, 2);
    receipt.enter("TJE", "1", asker);
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn back;
    back.startNew();
    back.copyDocument(back.terms.sources[0], receipt.number());
    // The copy takes over the supplier's reduction: 3 * 2 - 1 = 5.
    ASSERT_EQ(back.head().number("YJS"), 5);
    // The reduction belongs to the copied receipt. When its line is gone, a line typed by hand for
    // the same drug must not keep it.
    back.removeLine(back.lines.at(0));
    back.enterDrug("A1", DrugEntry::Scanned, asker);
    EXPECT_EQ(back.head().number("TJE"), 0);
}

TEST_P(Receipt, PartsAddUpToTheWhole) {
    PurchaseOrder order;
    order.startNew();
    order.enterPartner("10002", false, asker);
    order.enter("JSFSBM", "01", asker);
    order.enterDrug("M1", DrugEntry::Scanned, asker);
    type(order, order.lines.at(0), "SL", "3");
    type(order, order.lines.at(0), "HJ", "100");
    ASSERT_EQ(audit(order), "");
    double owed = 0;
    for (int i = 0; i < 3; ++i) {
        GoodsReceipt receipt;
        receipt.startNew();
        receipt.enter("JSFSBM", "01", asker);
        receipt.copyDocument(receipt.terms.sources[0], order.number());
        type(receipt, receipt.lines.at(0), "SL", "1");
        ASSERT_EQ(audit(receipt), "");
        // 100 cannot be divided by 3 in cents. The parts have to take the remainder into account,
        // for example 33.33, 33.33 and 33.34, and snapped() removes the binary noise of the
        // addition before the comparison.
        owed += receipt.head().number("ZHJ");
    }
    EXPECT_EQ(snapped(owed), 100);
}

TEST_P(Receipt, GoodsGoBackToWhoBroughtThem) {
    GoodsReceipt receipt, others;
    fill(receipt, "A1", "B1", 3, 2);
    fill(others, "A2", "B2", 3, 2);
    others.enterPartner("10001", false, asker);
    ASSERT_EQ(audit(receipt) + audit(others), "");

    PurchaseReturn back;
    back.startNew();
    back.enterPartner("10001", false, asker);
    const auto give = [&](const GoodsReceipt& original) {
        return refusalOf([&] { back.copyDocument(back.terms.sources[0], original.number()); });
    };
    // The return was begun for 10001 but has no lines yet, so copying replaces the supplier by the
    // one who brought the goods. With a line present, a receipt of another supplier is refused and
    // adds nothing.
    EXPECT_EQ(give(receipt), "");
    EXPECT_EQ(back.head().text("DWBM"), "10002");
    EXPECT_TRUE(give(others).contains("请另开单据"));
    EXPECT_EQ(back.lines.count(), 1);

    GoodsReceipt next;
    next.startNew();
    const auto repeat = [&](const GoodsReceipt& original) {
        // The same rule for a receipt copied from receipts, with the suppliers the other way
        // round.
        return refusalOf([&] { next.copyDocument(next.terms.sources[2], original.number()); });
    };
    EXPECT_EQ(repeat(others), "");
    EXPECT_TRUE(repeat(receipt).contains("请另开单据")) << "all of it would be owed to the second one";
    EXPECT_EQ(next.head().text("DWBM"), "10001");

    PurchaseReturn wrong;
    wrong.startNew();
    wrong.enterPartner("10001", false, asker);
    // A drug typed by hand has no original to take the supplier from. That 10001 never brought it
    // comes up as a question, and the cursor is sent to the supplier.
    wrong.enterDrug("A1", DrugEntry::Scanned, asker);
    asker.yes = false;
    EXPECT_FALSE(wrong.ask(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("不是")) << "10002 brought it";
    EXPECT_EQ(wrong.continuesAt, "DWBM");
}

// The return waits for its reviewer meanwhile.
TEST_P(Receipt, WhatWasPaidLessOrToAnotherSupplierIsClaimedSo) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 10, 8);
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn back;
    back.startNew();
    back.copyDocument(back.terms.sources[0], receipt.number());
    back.save(SaveMode::Button);
    // The draft does not keep the receipt from being taken back and changed: it gets another
    // supplier and a reduction of 30.
    ASSERT_EQ(unaudit(receipt), "");
    receipt.enterPartner("10001", false, asker);
    receipt.enter("TJE", "30", asker);
    ASSERT_EQ(audit(receipt), "");

    back.open(back.number());
    // The return still names the former supplier. The audit notices this from the receipt as it is
    // now, and 10001 is the one supplier that can be entered instead.
    EXPECT_TRUE(audit(back).contains("不能更换为其他往来单位"));
    EXPECT_THROW(back.enterPartner("10002", false, asker), Failure);
    EXPECT_TRUE(back.enterPartner("10001", false, asker));
    EXPECT_EQ(audit(back), "");
    // The claim follows the receipt at the audit: 80 less the 30 that were never paid. When the
    // reduction is taken out again below, the same return claims 80.
    EXPECT_EQ(back.head().number("YJS"), 50);

    ASSERT_EQ(unaudit(back) + unaudit(receipt), "");
    receipt.enter("TJE", "0", asker);
    ASSERT_EQ(audit(receipt), "");
    back.open(back.number());
    EXPECT_EQ(audit(back), "");
    EXPECT_EQ(back.head().number("YJS"), 80);
}

TEST_P(Receipt, NoSupplierGetsBackMoreOfABatchThanHeBroughtUnasked) {
    for (const auto& [supplier, pieces] : {std::pair("10001", 10), {"10002", 5}}) {
        GoodsReceipt receipt;
        fill(receipt, "A1", "B1", pieces, 8);
        receipt.enterPartner(supplier, false, asker);
        ASSERT_EQ(audit(receipt), "");
    }
    PurchaseReturn back;
    back.startNew();
    back.enterPartner("10002", false, asker);
    back.enterDrug("A1", DrugEntry::Typed, asker);
    back.chooseBatch(back.lines.at(0), "B1", "0101");
    // The batch has 15 pieces in stock, so the quantity alone would pass. Of these, 10002 brought
    // just 5, and giving him 6 has to be confirmed.
    type(back, back.lines.at(0), "SL", "6");
    asker.yes = false;
    EXPECT_FALSE(back.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("的批号[B1]只有5")) << asker.questions.last().toStdString();
    type(back, back.lines.at(0), "SL", "5");
    // The asker still answers no, so this passes because 5 pieces raise no question.
    EXPECT_TRUE(back.post(Posting::Audit, asker)) << asker.questions.last().toStdString();
}

// Its receipt was corrected while it waited for its reviewer.
TEST_P(Receipt, AReturnAtAnotherPriceThanWasPaidIsAskedAbout) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 10, 8);
    ASSERT_EQ(audit(receipt), "");
    PurchaseReturn draft, back;
    draft.startNew();
    draft.copyDocument(draft.terms.sources[0], receipt.number());
    draft.save(SaveMode::Button);
    ASSERT_EQ(unaudit(receipt), "");
    type(receipt, receipt.lines.at(0), "DJ", "9");
    ASSERT_EQ(audit(receipt), "");
    // The draft has the price of 8 from before the correction, whereas the receipt now says 9. The
    // difference is asked about and disappears once 9 is typed.
    back.open(draft.number());
    asker.yes = false;
    EXPECT_FALSE(back.post(Posting::Audit, asker));
    EXPECT_TRUE(asker.questions.last().contains("单价与原采购入库单中的不同"));
    type(back, back.lines.at(0), "DJ", "9");
    asker.questions.clear();
    EXPECT_TRUE(back.post(Posting::Audit, asker)) << asker.questions.join('\n').toStdString();
    // Ten pieces came in for 90 and leave for 90. At the draft's price, 10 would have stayed on an
    // empty batch.
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0);
}

TEST_P(Receipt, WhatABatchIsWorthIsToldToWhoeverSeesCosts) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 10, 8);
    ASSERT_EQ(audit(receipt), "");
    // Nine pieces at 8 are 72, more than the 50 the batch is worth by now.
    run->execute("update KC_KCDTB set KCJE = 50");
    const auto question = [&] {
        PurchaseReturn back;
        back.startNew();
        back.copyDocument(back.terms.sources[0], receipt.number());
        type(back, back.lines.at(0), "SL", "9");
        back.ask(Posting::Audit, asker);
        return asker.questions.last();
    };
    EXPECT_TRUE(question().contains("超过该批次药品的库存金额(50)"));
    run->becomeEmployee("0009", {}, "'THD1''THD2'", "'01'", "'SEE_GHS'");
    // The comma directly after the word shows that the amount in brackets is left out for an
    // employee who may not see costs.
    EXPECT_TRUE(question().contains("超过该批次药品的库存金额，"));
}

TEST_P(Receipt, ASupplierIsCalledByHisPresentName) {
    GoodsReceipt old, copy;
    fill(old, "A1", "B1", 3, 2);
    ASSERT_EQ(audit(old), "");
    const QString before = old.head().text("DWMC");
    run->execute("update BM_WLDW set MC = '新名' where BM = '10002'");
    copy.startNew();
    copy.copyDocument(copy.terms.sources[2], old.number());
    EXPECT_EQ(copy.head().text("DWMC"), "新名");
    old.open(old.number());
    EXPECT_EQ(old.head().text("DWMC"), before) << "it says what it said";
    // Opening the receipt shows the name it was written with. Auditing it again writes the stock
    // row with the present name.
    ASSERT_EQ(unaudit(old) + audit(old), "");
    EXPECT_EQ(stock("A1", "B1").text("DWMC"), "新名");
}

TEST_P(Receipt, OnlyTheFirstDeliveryTeachesAShelfLife) {
    const auto shelfLife = [&] { return run->value("select YXQX from BM_YP where BM = 'A1'").toInt(); };
    const int guess = shelfLife();
    GoodsReceipt first, second;
    fill(first, "A1", "B1", 6, 8);
    type(first, first.lines.at(0), "YXQZ", "2029-01-01");
    ASSERT_EQ(audit(first), "");
    // From 2026-01-01 to 2029-01-01 there are 1096 days, since 2028 is a leap year.
    EXPECT_EQ(shelfLife(), 3 * 365 + 1);
    ASSERT_EQ(unaudit(first), "");
    // Taking the first delivery back restores the former shelf life, so a wrong date does not
    // survive its receipt.
    EXPECT_EQ(shelfLife(), guess) << "its dates may have been wrong";
    ASSERT_EQ(audit(first), "");
    run->execute("update BM_YP set YXQX = 730");
    // The dates from fill() give another shelf life than 730 days. As this is no longer the first
    // delivery, they must not be learnt.
    fill(second, "A1", "B2", 6, 8);
    ASSERT_EQ(audit(second), "");
    EXPECT_EQ(shelfLife(), 730);
}

TEST_P(Receipt, TheOrderLearnsWhatArrived) {
    run->execute("insert into DHD_ZB (ID, SH) values ('order', 'T')");
    // A1 stands on the second line of the order but on the first of the receipt. The arrival has
    // to be matched by drug, not by line number.
    for (int i = 1; i <= 2; ++i)
        run->execute("insert into DHD_MX (ID, XH, YPBM, SL, YDSL, WDSL) values ('order', ?, ?, 10, 0, 10)",
                     {i, i == 1 ? "A2" : "A1"});
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 6, 8);
    addSource(receipt.sources, "RKD", receipt.number(), "DHD", "order");
    // The quantity that has arrived is part of the condition, so one query checks both figures: 6
    // arrived and 4 open, later 0 and 10.
    const QString left = "select sum(WDSL) from DHD_MX where YPBM = 'A1' and YDSL = ?";
    ASSERT_EQ(audit(receipt), "");
    EXPECT_EQ(run->value(left, {6}).toDouble(), 4);
    ASSERT_EQ(unaudit(receipt), "");
    EXPECT_EQ(run->value(left, {0}).toDouble(), 10);
}

TEST_P(Receipt, ImportedLinesTakeWhatTheWorkbookLacksFromTheDrug) {
    GoodsReceipt receipt;
    fill(receipt, "A2", "B0", 1, 5);
    run->execute("update BM_YP set JG_FLAG = 'T' where BM = 'A1'");
    run->execute("update BM_YP set RT = 13 where BM = 'M1'");
    const Row first = receipt.appendLine(), second = receipt.appendLine(), taxed = receipt.appendLine();
    taxed.set("YPBM", "M1");
    taxed.set("SL", 100);
    receipt.completeImported(taxed, asker);
    EXPECT_EQ(taxed.number("HJ"), 113) << "as when the drug is typed";
    // Removed again, so that it does not count in the totals checked below.
    receipt.removeLine(taxed);
    first.set("YPTM", "6901");
    first.set("SL", 23);
    first.set("SCRQ", QDate(2026, 1, 1));
    first.set("CKBM", "0101");
    second.set("YPBM", "A1");
    second.set("JS", 2);
    second.set("DJ_HS", 7);
    // 20 * 7 would be 140, but the sheet says 140.01, and that is kept. The tax is the difference
    // to the amount without it, 140.01 - 123.9 = 16.11, which makes a rate of 13.
    second.set("HJ", 140.01);
    second.set("JE", 123.9);
    second.set("LSJ", 13);
    // A storehouse that does not exist is replaced by 0101 instead of refusing the line.
    second.set("CKBM", "elsewhere");
    receipt.completeImported(first, asker);
    receipt.completeImported(second, asker);
    // Completing a line does not add it to the header, so the totals are calculated once after the
    // last line.
    receipt.recalculateTotals();
    EXPECT_EQ(first.text("YPMC"), "阿莫西林胶囊");
    EXPECT_TRUE(first.flag("JG")) << "its packs have supervision codes";
    EXPECT_EQ(first.text("CKMC"), run->value("select MC from BM_CK where BM = '0101'").toString());
    // Of 23 pieces, two packages of ten leave 3 loose ones.
    EXPECT_EQ(first.number("SS"), 3);
    EXPECT_EQ(first.date("YXQZ"), QDate(2028, 1, 1)) << "by its shelf life";
    EXPECT_EQ(first.number("JE"), 23 * 8);
    EXPECT_EQ(first.number("LSJ"), 12) << "an empty one would become the drug's";
    EXPECT_EQ(second.number("SL"), 20);
    EXPECT_EQ(second.number("DJ_HS"), 7);
    EXPECT_EQ(second.number("RT"), 13) << "so much more is it with tax";
    EXPECT_EQ(second.number("HJ"), 140.01) << "as the invoice has it";
    EXPECT_EQ(second.number("SE"), 16.11);
    EXPECT_EQ(second.number("LSJ"), 13);
    EXPECT_EQ(second.text("CKBM"), "0101");
    EXPECT_EQ(receipt.head().number("ZHJ"), 5 + 184 + 140.01);
    type(receipt, second, "SL", "10");
    // A changed quantity makes the sheet's total meaningless, so it is calculated again from the
    // unit price: 10 * 7.
    EXPECT_EQ(second.number("HJ"), 70);
    const Row unknown = receipt.appendLine();
    unknown.set("YPTM", "nowhere");
    EXPECT_THROW(receipt.completeImported(unknown, asker), Failure);
}

TEST_P(Receipt, AnImportedLineCostsWhatItsInvoiceSays) {
    run->execute("update BM_YP set RT = 13 where BM = 'A2'");
    using Cells = QList<std::pair<const char*, double>>;
    // 1000 * 0.05 would be 50, so the sheet's 46 has to win over its rounded unit price. At 13
    // percent, 46 with tax are 40.71 without it, and 46 without are 51.98 with it. A tax of 5 in
    // the sheet is used as it stands. An amount of 0 stays 0.
    for (const auto& [cells, amount, total] : {std::tuple(Cells{{"DJ_HS", 0.05}, {"HJ", 46}}, 40.71, 46.0),
                                               {Cells{{"DJ", 0.05}, {"JE", 46}}, 46.0, 51.98},
                                               {Cells{{"DJ", 0.05}, {"JE", 46}, {"SE", 5}}, 46.0, 51.0},
                                               {Cells{{"DJ", 0.05}, {"HJ", 46}, {"SE", 5}}, 41.0, 46.0},
                                               {Cells{{"DJ", 0.05}, {"JE", 0}}, 0.0, 0.0}}) {
        GoodsReceipt receipt;
        fill(receipt, "A1", "B1", 1, 1);
        const Row line = receipt.appendLine();
        line.set("YPTM", "6902");
        line.set("SL", 1000); // of a herb, by the gram
        for (const auto& [field, value] : cells)
            line.set(field, value);
        receipt.completeImported(line, asker);
        EXPECT_EQ(line.number("JE"), amount);
        EXPECT_EQ(line.number("HJ"), total);
    }
}

// Of ten pieces for 100 and their tax, sheets say this or that. Any two of them tell the rate.
TEST_P(Receipt, AnImportedLineBearsTheTaxThatItsSheetSays) {
    using Cell = std::pair<const char*, double>;
    // The first figure is the rate in the drug's record, the second the one that follows from the
    // sheet. They differ in three of the four pairs, where the sheet has to prevail.
    for (const auto& [usual, rate] : {std::pair(0, 13), {13, 13}, {13, 0}, {9, 13}}) {
        run->execute("update BM_YP set RT = ? where BM = 'A1'", {usual});
        const double tax = rate, price = 10 + tax / 10;
        // The order of the cells matters to the loops: two without tax, the tax itself, then two
        // with tax.
        const QList<Cell> cells{{"JE", 100}, {"DJ", 10}, {"SE", tax}, {"DJ_HS", price}, {"HJ", 100 + tax}};
        // Starting at 2 skips the pair of the two cells without tax, and the condition below the
        // pair with tax, since neither tells a rate. Eight pairs remain.
        for (int one = 0; one < cells.size(); ++one)
            for (int other = std::max(one + 1, 2); other < cells.size(); ++other) {
                if (one > 2) // both with tax
                    continue;
                GoodsReceipt receipt;
                receipt.startNew();
                const Row line = receipt.appendLine();
                line.set("YPBM", "A1");
                line.set("SL", 10);
                for (const Cell& cell : {cells[one], cells[other]})
                    line.set(cell.first, cell.second);
                receipt.completeImported(line, asker);
                const std::string which = std::string(cells[one].first) + " and " + cells[other].first +
                                          " of a drug at " + std::to_string(usual);
                EXPECT_EQ(line.number("RT"), rate) << which;
                EXPECT_EQ(line.number("DJ"), 10) << which;
                EXPECT_EQ(line.number("DJ_HS"), price) << which;
                EXPECT_EQ(line.number("JE"), 100) << which;
                EXPECT_EQ(line.number("HJ"), 100 + tax) << which;
            }
    }
    // 0.1199 / 0.11 gives exactly 9 percent, and 5000 * 0.1199 = 599.5. Rounded to 0.12, the price
    // would make 600 and no whole rate.
    for (const double grams : {5000, -5000}) { // a hundredth of a cent counts, also for what is taken back
        GoodsReceipt receipt;
        receipt.startNew();
        const Row line = receipt.appendLine();
        line.set("YPBM", "A1");
        line.set("SL", grams);
        line.set("DJ", 0.11);
        line.set("DJ_HS", 0.1199);
        receipt.completeImported(line, asker);
        EXPECT_EQ(line.number("RT"), 9);
        EXPECT_EQ(line.number("HJ"), grams * 0.1199);
    }
}

TEST_P(Receipt, ASuppliersSheetBringsTheDrugsThatItNames) {
    run->execute("update BM_YP set MJSL = 10, GG = '0.25g*24粒' where BM = 'A1'");
    GoodsReceipt receipt;
    fill(receipt, "A2", "B0", 1, 5);
    QList<ImportColumn> columns;
    // Each column is placed at the number of columns listed before it, so the order of this list
    // has to match the cells of the rows below.
    for (const char* field : {"YPBM", "YPTM", "YPMC", "YPGG", "JLDW", "SCPH", "SL", "DJ"})
        columns << ImportColumn{{field, field}, int(columns.size())};
    // The accepted rows differ from the record harmlessly: another multiplication sign, a brand
    // behind the name, an unknown code beside a valid bar code. Rows 5 to 9 each contradict it or
    // lack something: another name, another strength, code and bar code of two drugs, a foreign
    // unit, no quantity.
    const QList<QVariantList> sheet = {
        {"A1", "", "阿莫西林胶囊", "0.25g×24粒/盒", "盒", "B1", 10, 8},
        {"", "6999", "阿莫西林胶囊(联邦)", "", "", "B2", 1, 8},
        {"A1", "", "", "", "件", "B3", 2, 80},
        {"A2", "", "", "", "", "B0", 1, 5},
        {"A1", "", "维生素C注射液", "", "", "B4", 10, 8},
        {"A1", "", "阿莫西林胶囊", "0.5g*24粒", "", "B4", 10, 8},
        {"A2", "6901", "", "", "", "B4", 10, 8},
        {"A1", "", "", "", "瓶", "B4", 10, 8},
        {"A1", "", "", "", "", "B4", 0, 8},
        {"A1", "", "", "", "", "B3", 1, 0},
        {"SP0012", "6999", "", "", "", "B5", 1, 8},
    };
    const auto complete = [&](const Row& line) { receipt.completeImported(line, asker); };
    const auto result =
        importRows(sheet, 0, columns, receipt.lines, complete, [] { return true; }, {"YPBM", "SCPH"});
    QList<int> refused;
    for (const auto& [line, reason] : result->refused)
        refused << line;
    EXPECT_EQ(refused, QList<int>({5, 6, 7, 8, 9}));
    EXPECT_TRUE(result->refused.value(0).second.contains("在药品资料中是[阿莫西林胶囊"));
    // The fourth row has the drug and batch of the line that was already there. It is reported but
    // still added, so there are seven lines: the old one and six of the eleven rows.
    EXPECT_EQ(result->known.values(), QList<int>{4}) << "that line was there";
    ASSERT_EQ(receipt.lines.count(), 7);
    EXPECT_EQ(receipt.lines.at(5).number("JE"), 0) << "a gift";
    EXPECT_EQ(receipt.lines.at(6).text("YPBM"), "A1") << "by its bar code";
    EXPECT_EQ(receipt.lines.at(2).text("YPMC"), "阿莫西林胶囊") << "as the record has it";
    const Row packages = receipt.lines.at(3);
    // The unit of this row is the large package of ten, so 2 at 80 become 20 pieces at 8, and the
    // amount of 160 stays.
    EXPECT_EQ(packages.number("SL"), 20);
    EXPECT_EQ(packages.number("DJ"), 8);
    EXPECT_EQ(packages.number("JE"), 160);
}

TEST_P(Receipt, AWorkbookBringsNoDrugThatIsOutOfUse) {
    run->execute(
        "insert into BM_YP (BM, MC, TM, QY_FLAG) values ('01E000-0001', '阿莫西林胶囊', '6901', 'F')");
    // The retired drug shares its bar code with A1 and even has stock. The bar code still has to
    // lead to A1, while naming the retired drug by its own code is refused.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL) values "
                 "('01', '0101', '01E000-0001', 'B1', 5)");
    GoodsReceipt receipt;
    fill(receipt, "A2", "B0", 1, 5);
    const auto import = [&](const char* field, const char* text) {
        const Row line = receipt.appendLine();
        line.set(field, text);
        line.set("SL", 1);
        receipt.completeImported(line, asker);
        return line.text("YPBM");
    };
    EXPECT_EQ(import("YPTM", "6901"), "A1") << "though the rest of the other lies here";
    EXPECT_THROW(import("YPBM", "01E000-0001"), Failure);
}

TEST_P(Receipt, TheTaxThatComesBackIsThatOfTheWholeBatch) {
    run->execute("update BM_YP set RT = 9 where BM = 'A1'");
    // 5000 grams cost 300 and 327 with tax. The single gram costs 0.06 and 0.07, so a rate taken
    // from it alone would turn the 300 into 350.
    for (const double quantity : {5000, 1}) { // one gram with half a cent of tax, which is rounded up
        GoodsReceipt receipt;
        fill(receipt, "A1", "B1", quantity, 0.06);
        ASSERT_EQ(audit(receipt), "");
    }
    PurchaseReturn back;
    back.startNew();
    back.enter("DWBM", "10002", asker);
    back.enterDrug("A1", DrugEntry::Scanned, asker);
    type(back, back.lines.at(0), "SL", "5000");
    EXPECT_EQ(back.lines.at(0).number("HJ"), 327);
}

// --- several workstations

const Worker auditWorker("audit", [](const QStringList& words) {
    const WorkerRun run(words);
    GoodsReceipt receipt;
    receipt.open(words[2]);
    Worker::awaitOthers();
    try {
        ScriptedAsker asker;
        receipt.post(Posting::Audit, asker);
        return QString("done");
    } catch (const Failure& failure) {
        return failure.text();
    }
});

TEST_P(Receipt, OfTwoWorkstationsThatAuditADocumentOneWins) {
    GoodsReceipt receipt;
    fill(receipt, "A1", "B1", 6, 8);
    receipt.save(SaveMode::Button);
    // Four workers get the same arguments: the database set of this run, followed by the number of
    // the receipt. The stock shows that its 6 pieces came in once.
    const QStringList results =
        auditWorker.runTogether(QList<QStringList>(4, addressOf(run->set) << receipt.number()));
    EXPECT_EQ(results.count("done"), 1);
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 6);
}

TEST_P(Receipt, WhatIsTypedForALineReachesNoOtherThatHasItsNumberByNow) {
    GoodsReceipt theirs;
    fill(theirs, "A1", "B1", 1, 8);
    addLine(theirs, "A2", "B1", 1, 8);
    addLine(theirs, "N1", "", 1, 8);
    addLine(theirs, "A1", "B2", 1, 8);
    theirs.save(SaveMode::Button);
    // On each pass the colleague removes the first line after this side has opened the receipt, so
    // the lines behind it move up by one. Notes saved by line number would then land on other
    // drugs; the save has to fail without writing a single one.
    for (const int changed : {1, 2}) { // alone, and several alike
        GoodsReceipt mine;
        mine.open(theirs.number());
        theirs.removeLine(theirs.lines.at(0));
        theirs.save(SaveMode::Button);
        for (int i = 0; i < changed; ++i)
            type(mine, mine.lines.at(i), "BZ", "破损");
        EXPECT_THROW(mine.save(SaveMode::Button), Failure);
        EXPECT_EQ(run->value("select count(*) from RKD_MX where BZ = '破损'").toInt(), 0);
    }
}

TEST_P(Receipt, ANumberTakenMeanwhileGivesWayToTheNext) {
    GoodsReceipt mine, theirs, dropped;
    fill(mine, "A1", "B1", 1, 8);
    fill(theirs, "A1", "B2", 1, 8);
    dropped.startNew();
    // A number is only proposed when a document is started, and belongs to whoever saves first.
    // The other two still show it.
    EXPECT_EQ(mine.number(), theirs.number());
    theirs.save(SaveMode::Button);
    EXPECT_EQ(dropped.number(), theirs.number());
    // The dropped receipt was never saved, but its number now belongs to a stored one. Removing it
    // must not delete that receipt's rows, which the counts below confirm.
    dropped.remove();
    mine.save(SaveMode::Button);
    EXPECT_NE(mine.number(), theirs.number());
    for (const GoodsReceipt* receipt : {&mine, &theirs})
        EXPECT_EQ(run->value("select count(*) from RKD_MX where ID = ?", {receipt->number()}).toInt(), 1);

    // What somebody else audited meanwhile is not written over.
    GoodsReceipt other;
    other.open(mine.number());
    ASSERT_EQ(audit(other), "");
    type(mine, mine.lines.at(0), "SL", "9");
    EXPECT_THROW(mine.save(SaveMode::Button), Failure);
    // After the failed save, the typed 9 is still in the document and marked as unsaved, while the
    // table keeps the audited quantity of 1.
    EXPECT_TRUE(mine.hasUnsavedChanges());
    EXPECT_EQ(run->value("select SL from RKD_MX where ID = ?", {mine.number()}).toDouble(), 1);
}

} // namespace
