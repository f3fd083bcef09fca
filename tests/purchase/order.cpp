/*
 * Drives purchase orders, arrivals, goods receipts and returns the way a user would, then compares
 * refusal texts, line figures and database rows. A test opens a document through begin(), edits
 * cells with type() and posts with audit() or unaudit(), which give an empty text on success and
 * the refusal otherwise. Documents feed one another through copyDocument(), which takes one of the
 * target's terms.sources and the number of the original. The fixture's database handle and its
 * asker, with the answer it gives and the questions it records, are shared by the steps of a test,
 * so their order matters.
 */
#include "masterdata/records/masterrecords.h"
#include "purchase/arrivals/arrival.h"
#include "purchase/goodsreceipt.h"
#include "purchase/orders/proposals.h"
#include "purchase/orders/purchaseorder.h"
#include "purchase/returns/purchasereturn.h"
#include "standins/net/server.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

struct Purchasing : DocumentTest {
    // Returns a handle to the first line, which need not be the only one afterwards: typing 8 into
    // a purchase return splits the quantity over three batches further down.
    Row begin(PurchaseDocument& document, const QString& drug, const QString& quantity) {
        document.startNew();
        document.enter("DWBM", "10002", asker);
        // The helper serves several kinds of purchase document, so the header is asked for the
        // column before anything is entered into it.
        if (document.header.has("JSFSBM"))
            document.enter("JSFSBM", "01", asker);
        document.enterDrug(drug, DrugEntry::Scanned, asker);
        type(document, document.lines.at(0), "SL", quantity);
        return document.lines.at(0);
    }
    // Writes the stock row directly, without a receipt, so no prices or balances change with it.
    // Both quantities start equal and the amount is their product with the cost: 9 at 8 gives a
    // KCJE of 72.
    void shelve(const QString& batch, const QString& expiry, double quantity, double cost) {
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, KCSL, KYSL, KCJE, CBJJ) "
                     "values ('01', '0101', 'A1', ?, ?, ?, ?, ?, ?)",
                     {batch, expiry, quantity, quantity, quantity * cost, cost});
    }
    // Reads the stored row anew on each call, so it shows what a posting wrote and not what an
    // open document holds. The column name goes into the statement as text and cannot be a bound
    // parameter.
    double balance(const QString& column) {
        return run->value("select " + column + " from BM_WLDW where BM = '10002'").toDouble();
    }
};
INSTANTIATE_ON_BOTH(Purchasing);

TEST_P(Purchasing, AnAdvanceIsBookedAndGivenBack) {
    PurchaseOrder order;
    const Row line = begin(order, "A1", "3");
    // Two packages replace the typed quantity of 3: a package of A1 holds ten pieces, so 20 are
    // expected and the line comes to 160.
    type(order, line, "JS", "2");
    EXPECT_EQ(line.number("WDSL"), 20);
    EXPECT_EQ(refusalOf([&] { order.enter("YJS", "-1", asker); }), "[应结算]不能小于零！");
    // A negative advance is refused on entry, but one that is too high is taken by the field and
    // compared with the total only at the audit. One cent above 160 is refused there, 160 itself
    // passes.
    order.enter("YJS", "160.01", asker);
    EXPECT_EQ(audit(order), "[预付]不能大于[总合计]！");
    order.enter("YJS", "160", asker);
    ASSERT_EQ(audit(order), "");
    EXPECT_EQ(balance("YUFYE"), 160);
    EXPECT_EQ(run->value("select JSJE from DHD_JS").toDouble(), 160);
    // The table is changed behind the open order, so the refusal shows that unaudit() looks at the
    // stored figure. An unsettled 100 of 160 means that something else was settled; back at 160
    // the order can be taken back and the advance leaves the balance.
    run->execute("update DHD_ZB set WJS = 100");
    EXPECT_EQ(unaudit(order), "该单已有其它相关结算记录，不能取消审核！");
    run->execute("update DHD_ZB set WJS = 160");
    ASSERT_EQ(unaudit(order), "");
    EXPECT_EQ(balance("YUFYE"), 0);
}

TEST_P(Purchasing, AnOrderThatWaitedNeedsAnApprovedSupplier) {
    PurchaseOrder order;
    begin(order, "A1", "1");
    // The supplier is entered and the order saved while there is no approval row at all. The
    // unapproved row comes afterwards, which leaves it to the audit to notice it.
    order.save(SaveMode::Button);
    run->execute("insert into GSP_FirstEnterprise (DWBM, SHR) values ('10002', '')");
    EXPECT_EQ(audit(order), "该单位在首营企业审批表中还没有审核通过！");
    run->execute("update GSP_FirstEnterprise set SHR = '王五'");
    ASSERT_EQ(audit(order) + unaudit(order), "");
    // The approval is withdrawn again after the order has been audited once. A second audit of the
    // same order passes nevertheless, unlike the first one above.
    run->execute("update GSP_FirstEnterprise set SHR = ''");
    EXPECT_EQ(audit(order), "") << "it is only corrected";
}

TEST_P(Purchasing, APriceTypedIntoTheDrugsRecordIsOffered) {
    // The price is followed either without tax or with it. At 13 percent, 10 corresponds to 11.3,
    // and the newly typed 9 to 9 * 1.13 = 10.17. The price without tax is 9 in both cases.
    for (const auto& [tracked, paid, offered] : {std::tuple("DJ", 10.0, 9.0), {"DJ_HS", 11.3, 10.17}}) {
        run->execute("update GG_XTBL set JJ_GZFS = ?", {tracked});
        run->execute("update BM_YP set JJ = 10, GZJ = ?, RT = 13 where BM = 'A1'", {paid});
        FormDM->Renew();
        DrugRecord drug;
        drug.open("A1");
        drug.head().set("JJ", 9);
        // The record has to hear of the edited field before it is saved, so that the last price
        // paid follows. Otherwise the order would offer the 10 or 11.3 stored above.
        drug.changed("JJ");
        drug.save();
        PurchaseOrder order;
        const RowView line = begin(order, "A1", "1");
        EXPECT_EQ(line.number(tracked), offered);
        EXPECT_EQ(line.number("DJ"), 9);
    }
}

TEST_P(Purchasing, GoodsTrackedWithTaxAreBoughtAndSentBackWithIt) {
    run->execute("update GG_XTBL set JJ_GZFS = 'DJ_HS'");
    run->execute("update BM_YP set JJ = 6.19, GZJ = 7, RT = 13 where BM = 'A1'");
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('10003', '普济医药', 1)");
    FormDM->Renew();
    GoodsReceipt receipt;
    const Row line = begin(receipt, "A1", "145");
    // Prices of the last delivery are switched on after the line exists, and entering another
    // supplier then looks them up. For one without deliveries the drug's own price of 7 has to
    // remain.
    receipt.lastSupplierPrices = true;
    receipt.enterPartner("10003", false, asker);
    EXPECT_EQ(line.number("DJ_HS"), 7) << "he never delivered it";
    for (const char* price : {"7.5", "7.0"}) {
        // A bare number in the scan box is the price of the current line. Entering the same
        // supplier once more must not look the price up again, or the 7.5 would be lost.
        receipt.enterScan(price, asker);
        receipt.enterPartner("10003", false, asker);
        EXPECT_EQ(line.number("DJ_HS"), QString(price).toDouble()) << "he is the same";
    }
    type(receipt, line, "SCPH", "B1");
    type(receipt, line, "YXQZ", FormDM->BusinessDate.addYears(1).toString(Qt::ISODate));
    ASSERT_EQ(audit(receipt), "");

    run->execute("update BM_WLDW set QY_FLAG = 'F' where BM = '10003'");
    run->execute("update BM_YP set RT = 9 where BM = 'A1'"); // of what is bought from now on
    PurchaseReturn back;
    // 145 * 7 = 1015 is what was paid with tax. Working from the price without tax would give 145
    // * 6.19 * 1.13 = 1014.23, and the new rate of 9 percent even less.
    EXPECT_EQ(begin(back, "A1", "145").number("HJ"), 1015);
    // The supplier has been taken out of use above. A return still accepts him, since the goods
    // came from him.
    back.enterPartner("10003", true, asker);
    EXPECT_EQ(back.head().text("DWBM"), "10003");
}

TEST_P(Purchasing, AnOrderLeftOpenKeepsWhatWasDeliveredMeanwhile) {
    PurchaseOrder order;
    begin(order, "M1", "10");
    ASSERT_EQ(audit(order), "");
    GoodsReceipt receipt;
    begin(receipt, "N1", "1");
    receipt.copyDocument(receipt.terms.sources[0], order.number());
    // Copied lines are appended behind the N1 line that begin() made, hence index 1.
    EXPECT_EQ(receipt.lines.at(1).number("SL"), 10);
    type(receipt, receipt.lines.at(1), "SL", "6");
    ASSERT_EQ(audit(receipt), "");

    // This receipt takes over the remaining 4 while the order is still open, and is audited only
    // after the order has been ended.
    GoodsReceipt underWay;
    begin(underWay, "N1", "1");
    underWay.copyDocument(underWay.terms.sources[0], order.number());

    // The order object was audited before the delivery and has not been opened again. Saving its
    // header must not write its old open quantity of 10 over the 10 - 6 = 4 that the receipt left
    // in the table.
    order.enter("ZZ", "T", asker);
    order.save(SaveMode::Button);
    EXPECT_EQ(run->value("select WDSL from DHD_MX").toDouble(), 4);
    EXPECT_EQ(run->value("select ZZ from DHD_ZB").toString(), "T");
    Arrival note(receivingNoteKind);
    begin(note, "N1", "1");
    // The refusal has to come before a line is added, so the note keeps just its own N1 line.
    EXPECT_EQ(refusalOf([&] { note.copyDocument(note.terms.sources[0], order.number()); }),
              "采购订货单(" + order.number() + ")已整单终止！");
    EXPECT_EQ(note.lines.count(), 1);
    EXPECT_EQ(audit(underWay), "") << "it was taken from the order before";
    EXPECT_EQ(unaudit(order), "该单已被采购入库单(" + receipt.number() + ")引用，不能取消审核！");
}

TEST_P(Purchasing, WhatHasArrivedIsNotExpectedAgain) {
    PurchaseOrder order;
    begin(order, "M1", "10");
    order.enterDrug("A2", DrugEntry::Scanned, asker);
    ASSERT_EQ(audit(order), "");
    GoodsReceipt receipt;
    begin(receipt, "N1", "1");
    receipt.copyDocument(receipt.terms.sources[0], order.number());
    type(receipt, receipt.lines.at(1), "SL", "4");
    // A2 arrives in full and M1 with 4 of 10. What is open for the next arrival is therefore 6 of
    // M1 and nothing of A2.
    type(receipt, receipt.lines.at(2), "SCPH", "B1");
    ASSERT_EQ(audit(receipt), "");
    PurchaseOrder again;
    again.startNew();
    again.copyDocument(again.terms.sources[0], order.number());
    EXPECT_EQ(again.lines.at(0).number("WDSL"), 10) << "of the next order nothing has arrived";
    for (const ArrivalKind* kind : {&receivingNoteKind, &acceptanceKind}) {
        Arrival arrival(*kind);
        begin(arrival, "N1", "1");
        arrival.copyDocument(arrival.terms.sources[0], order.number());
        // Two lines are the arrival's own N1 and the copied M1. A2, with nothing left open, must
        // not appear, not even with a quantity of zero.
        ASSERT_EQ(arrival.lines.count(), 2) << kind->code.toStdString();
        EXPECT_EQ(arrival.lines.at(1).number("SL"), 6);
    }
    Arrival acceptance(acceptanceKind);
    begin(acceptance, "N1", "1");
    acceptance.copyDocument(acceptance.terms.sources[0], order.number());
    // With nothing of M1 accepted, the receipt copied from this acceptance gets the accepted N1
    // but no M1 line.
    type(acceptance, acceptance.lines.at(1), "HGSL", "0");
    ASSERT_EQ(audit(acceptance), "");
    GoodsReceipt rest;
    begin(rest, "N1", "1");
    rest.copyDocument(rest.terms.sources[1], acceptance.number());
    ASSERT_EQ(rest.lines.count(), 2) << "what wasn't accepted doesn't come in";
    EXPECT_EQ(rest.lines.at(1).text("YPBM"), "N1");
    // M1 is added by hand although 0 were accepted, and N1 now stands on two lines with 1 each.
    // The check adds up the lines of a drug, so N1 is reported with 2 against 1, in the same
    // question.
    rest.enterDrug("M1", DrugEntry::Scanned, asker);
    asker.yes = false;
    EXPECT_FALSE(rest.ask(Posting::Audit, asker));
    EXPECT_TRUE(
        asker.questions.last().contains("的数量(1)大于验收合格数量(0)\n[代煎费]的数量(2)大于验收合格数量(1)"))
        << asker.questions.last().toStdString();
}

TEST_P(Purchasing, AnOrderStaysAsLongAsItsGoodsAreBeingEntered) {
    PurchaseOrder order;
    begin(order, "M1", "10");
    ASSERT_EQ(audit(order), "");
    GoodsReceipt receipt;
    receipt.startNew();
    receipt.copyDocument(receipt.terms.sources[0], order.number());
    receipt.save(SaveMode::Button);
    // A receipt that is merely saved does not stop the order from being taken back, but it does
    // stop its removal until the receipt itself is gone.
    ASSERT_EQ(unaudit(order), "");
    EXPECT_EQ(refusalOf([&] { order.remove(); }),
              "该单已被采购入库单(" + receipt.number() + ")引用，不能删除！");
    receipt.remove();
    EXPECT_EQ(refusalOf([&] { order.remove(); }), "");
}

TEST_P(Purchasing, AnExcessDeliveryIsNotCopiedAsANegativeQuantity) {
    PurchaseOrder order;
    begin(order, "M1", "10");
    ASSERT_EQ(audit(order), "");
    // Twelve delivered for ten ordered leave -2 open. The second copy has to offer 0 instead, and
    // a further delivery against the same order can still be audited.
    for (const int left : {10, 0}) {
        GoodsReceipt receipt;
        begin(receipt, "N1", "1");
        receipt.copyDocument(receipt.terms.sources[0], order.number());
        EXPECT_EQ(receipt.lines.at(1).number("SL"), left);
        type(receipt, receipt.lines.at(1), "SL", "12");
        ASSERT_EQ(audit(receipt), "");
    }
}

TEST_P(Purchasing, ProposalsCountStockLimitsSalesAndTransit) {
    shelve("B1", "2030-01-01", 9, 8);
    run->execute("update BM_YP set MIN_KC = 10, MAX_KC = 50 where BM = 'A1'");
    // A stock of 9 is below the minimum of 10, so it is filled up to the maximum: 50 - 9 = 41.
    EXPECT_EQ(proposeByLimits({"01"}).sum("DHSL"), 41);
    run->execute("insert into YP_KCYJ (BMBM, YPBM, MIN_KC, MAX_KC) values ('01', 'A1', 9, 20)");
    // The department's own limits go before the drug's. A stock of 9 has reached their minimum of
    // 9, so nothing is proposed; without a department the drug's limits count again and give 41.
    EXPECT_EQ(proposeByLimits({"01"}).count(), 0);
    EXPECT_EQ(proposeByLimits({}).sum("DHSL"), 41);

    run->execute("insert into XSD_ZB (ID, RQ, BMBM, SH) values ('S', ?, '01', 'T')",
                 {FormDM->MainConnection->now()});
    run->execute(
        "insert into XSD_MX (ID, XH, YPBM, SL, CB) values ('S', 1, 'A1', 50, 'A'), ('S', 2, 'M1', 2, 'M')");
    // The third argument is a stock limit. Without it both sales count, 50 + 2; at 9.5 the stock
    // of 9 lies below it and M1 has no stock row; at 9 the stock is no longer below.
    EXPECT_EQ(proposeBySales({}, 0, {}).sum("DHSL"), 52);
    EXPECT_EQ(proposeBySales({}, 0, 9.5).sum("DHSL"), 50) << "a drug without stock rows is left out";
    EXPECT_EQ(proposeBySales({}, 0, 9).count(), 0);

    PurchaseOrder order;
    begin(order, "A1", "15");
    ASSERT_EQ(audit(order), "");
    FormDM->QtyDecimals = 0;
    const Dataset byModel =
        proposeByModel({}, {FormDM->BusinessDate.addDays(-1), FormDM->BusinessDate}, 0.75);
    // Of the 50 sold, 0.75 are 37.5, which is rounded to 38 because quantities have no decimals
    // here. Less 9 in stock and 15 on order, 14 are proposed.
    EXPECT_EQ(byModel.at(0).number("DHSL"), 38 - 9 - 15);
    EXPECT_EQ(proposeBySales({}, 0, 9.5).column("DHSL").see, "") << "every buyer sees it";
    for (const char* field : {"XSDHSL", "XSCKSL", "SJKCSL", "CGDHSL"})
        EXPECT_EQ(byModel.column(field).see, "") << field;
}

TEST_P(Purchasing, ASectionsBuyerIsProposedWhatItsShopLacks) {
    shelve("B1", "2030-01-01", 40, 8);
    run->execute("update BM_YP set MIN_KC = 10, MAX_KC = 50 where BM in ('A1', 'M1')");
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0103', '中医诊室', '01', '科室')");
    run->becomeEmployee("0001", "", "'DHD1''DHD2'", "'0103'");
    // The employee belongs to section 0103, while the stock lies in 01. A1 with 40 there needs
    // nothing, so the 50 are those of M1. Were the shop's stock overlooked, A1 would add to them.
    for (const char* department : {"01", "%"})
        EXPECT_EQ(proposeByLimits({department}).sum("DHSL"), 50) << department;
}

TEST_P(Purchasing, WhatIsOrderedAlreadyIsProposedOnceMoreOnlyWhenItIsMeant) {
    run->execute("update BM_YP set MIN_KC = 10, MAX_KC = 50 where BM in ('A1', 'N1')");
    PurchaseOrder order;
    begin(order, "A1", "15");
    asker.yes = false;
    // The proposal holds 50 of each drug. Answering no leaves out A1, which the order already has,
    // and still adds N1. With yes both are added, which makes 100 more.
    order.addProposed(proposeByLimits({"01"}), asker);
    EXPECT_TRUE(asker.questions.last().contains("已在该单中"));
    EXPECT_EQ(order.head().number("ZSL"), 15 + 50);
    asker.yes = true;
    order.addProposed(proposeByLimits({"01"}), asker);
    EXPECT_EQ(order.head().number("ZSL"), 15 + 50 + 100);
}

TEST_P(Purchasing, AReturnLeavesItsBatchesByExpiryAndComesBackExactly) {
    shelve("B1", "2020-03-01", 4, 5);
    shelve("B2", "2020-03-01", 10, 6);
    shelve("B3", "2020-01-15", 2, 7);
    PurchaseReturn back;
    begin(back, "A1", "8");
    ASSERT_EQ(back.lines.count(), 3);
    EXPECT_EQ(back.lines.at(0).text("SCPH"), "B3");
    // The batch that expires first goes first, so B3 gives its 2. B1 and B2 expire on the same
    // day; B1 gives its 4 and B2 the missing 2: 14 + 20 + 12 = 46.
    EXPECT_EQ(back.head().number("ZHJ"), 2 * 7 + 4 * 5 + 2 * 6);
    back.enter("XJS", "6", asker);
    ASSERT_EQ(audit(back), "");
    // B2 had 10 * 6 = 60 and gave 12, so 48 stay. Of the 46 claimed, 6 are paid in cash and 40 are
    // owed by the supplier. Taking the return back restores the 94 and 16 shelved at the start.
    EXPECT_EQ(stock("A1", "B2").number("KCJE"), 48);
    EXPECT_EQ(balance("YINSYE"), 40);
    ASSERT_EQ(unaudit(back), "");
    EXPECT_EQ(run->value("select sum(KCJE) from KC_KCDTB").toDouble(), 94);
    EXPECT_EQ(run->value("select sum(KYSL) from KC_KCDTB").toDouble(), 16);
    EXPECT_EQ(balance("YINSYE"), 0);

    back.enterScan("+3", asker);
    EXPECT_EQ(back.lines.count(), 3) << "only a quantity typed into the cell splits";
    back.appendLine();
    EXPECT_EQ(refusalOf([&] { back.enterScan("+3", asker); }), "请先填写[药品编码]！");
    back.startNew();
    for (const char* scan : {"6901", "+2"}) {
        back.enterScan(scan, asker);
        EXPECT_EQ(back.lines.at(0).number("DJ"), 7) << "its batch's, whatever the drug costs today";
    }
    const Row line = back.lines.at(0);
    // The price is typed before the quantity on purpose: a change of quantity looks at the batches
    // again and must not put the batch's 7 over the typed 4.
    type(back, line, "DJ", "4");
    type(back, line, "SL", "1");
    EXPECT_EQ(line.number("DJ"), 4) << "as he pays";
    begin(back, "A1", "20");
    EXPECT_TRUE(audit(back).startsWith("[阿莫西林胶囊]的库存不够，还缺")) << audit(back).toStdString();
    // G1 expires before the others and covers the whole quantity. 5000 * 0.0585 = 292.5; a unit
    // price rounded to cents would make it 300.
    shelve("G1", "2020-01-01", 5000, 0.0585);
    EXPECT_EQ(begin(back, "A1", "5000").number("JE"), 292.5) << "and not 5000 times 0.06";
}

TEST_P(Purchasing, ASilentWholesalerIsNotAStockOfNothing) {
    const QHostAddress address = StandinServer::addressOfThisProcess();
    // Kept in an optional so that the test can stop the server half way by resetting it.
    std::optional<StandinServer> server{std::in_place, address, StandinService::ports()};
    FormDM->DefaultIni.set("SK", "ServerAddr", address.toString());
    run->execute("update BM_YP set SKBM = 'SP002' where BM = 'A1'");
    PurchaseOrder order;
    begin(order, "A1", "3");
    order.enterDrug("M1", DrugEntry::Scanned, asker);
    order.markWholesalerStock();
    EXPECT_EQ(order.lines.at(0).number("KCSL"), 80);
    // Only A1 was given a wholesaler code in this test. M1 gets -1, which keeps an unknown stock
    // apart from an empty one. When the server no longer answers, the figures from before stay as
    // they are.
    EXPECT_EQ(order.lines.at(1).number("KCSL"), -1);
    server.reset();
    EXPECT_EQ(refusalOf([&] { order.markWholesalerStock(); }), "网络不通");
    EXPECT_EQ(order.lines.at(0).number("KCSL"), 80);
}

TEST_P(Purchasing, RecordsStayAsStockAndPricesNeedThem) {
    shelve("B1", "2030-01-01", 9, 8);
    run->execute("insert into BM_BM (BM, MC) values ('02', '分店')");
    // Takes the record by rvalue reference to the base, so that temporaries of different record
    // classes can be passed without slicing. Opening, changing one field and saving happen in one
    // go, and the refusal of the save is returned.
    const auto refusal = [](Record&& record, const QString& code, const QString& field,
                            const QVariant& value) {
        record.open(code);
        record.head().set(field, value);
        return refusalOf([&] { record.save(); });
    };
    run->execute("update BM_YP set LB = '01'");
    // A1 has a stock row and may not change its cost method, whereas A2 has none and may. For the
    // same reason storehouse 0101, where the batch lies, cannot move to another department.
    EXPECT_EQ(refusal(DrugRecord(), "A1", "CB_FLAG", "N"),
              "该[药品]在[库存动态表]中已使用，不能修改[成本方式]！");
    EXPECT_EQ(refusal(DrugRecord(), "A2", "CB_FLAG", "N"), "");
    EXPECT_TRUE(refusal(DrugRecord(), "A1", "LSJ", -12).endsWith("不能小于零！"));
    EXPECT_TRUE(refusal(DrugRecord(), "A1", "CCTJ", "冰箱").endsWith("只能是常温、阴凉、冷藏、冷冻！"));
    EXPECT_TRUE(refusal(StorehouseRecord(), "0101", "BMBM", "02").endsWith("不能修改[部门]！"));
}

} // namespace
