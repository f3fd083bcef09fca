/*
 * Tests how sales orders reserve stock and hand their agreed terms on to the sales that deliver
 * them, and how shortages are replenished and lower prices signed. A test builds an order with
 * fill, posts it with audit, copies its open lines into a Sale through copyLines and posts that in
 * turn. audit, unaudit and refusalOf answer with the text of a refusal, so an empty text means
 * that the step went through. The documents share the database that the fixture prepares, and
 * state and advance read back from it what a posting has left. Deliveries are undone before their
 * order, because an order with posted deliveries cannot be undone.
 */
#include "core/rules/rounding.h"
#include "documents/sources.h"
#include "sales/discount/signeddiscount.h"
#include "sales/orders/salesorder.h"
#include "sales/replenishment/replenishment.h"
#include "sales/sale.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

namespace {

struct Orders : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip inside the base's SetUp only ends that function, so it has to be asked for here;
        // otherwise the statements below would still run.
        if (IsSkipped())
            return;
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20001', '诊所', 2)");
        // Ten pieces of A2 lie in two batches, 4 of B1 and 6 of B2. The tests count on this: an
        // order of 7 leaves 3 that nobody has been promised, and more than 4 cannot come from B1
        // alone.
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', 'A2', 'B1', 4, 4, 20, 5), ('01', '0101', 'A2', 'B2', 6, 6, 30, 5)");
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
    }
    // Scans A2 once for each quantity and lets "+n" set the quantity of the line just scanned, so
    // {3, 4} gives two lines and not one of 7. An empty list leaves a new document with only the
    // customer, ready for copyLines.
    void fill(GoodsDocument& document, const QList<int>& quantities) {
        document.startNew();
        document.enterPartner("20001", false, asker);
        for (const int quantity : quantities) {
            document.enterScan("6902", asker);
            document.enterScan("+" + QString::number(quantity), asker);
        }
    }
    // Reserved and available, then what each line has delivered.
    QString state(const SalesOrder& order) {
        // The reservation has a stock row of its own under the order's number, apart from the
        // batches.
        const RowView row = stock("A2", order.number());
        // Adding 0.0 turns a negative zero into a plain one, which could otherwise print as "-0"
        // and fail the comparison.
        QString text = QString("%1 %2:").arg(row.number("YDSL")).arg(row.number("KYSL") + 0.0);
        // The select is not limited to the order passed in, so the text only fits a test that
        // stores a single order.
        const Dataset lines =
            FormDM->MainConnection->select("select YFSL from XDD_MX order by XH", {}, "XDD_MX");
        for (int i = 0; i < lines.count(); ++i)
            text += " " + QString::number(lines.at(i).number("YFSL"));
        return text;
    }
    double advance() { return run->value("select YUSYE from BM_WLDW where BM = '20001'").toDouble(); }
};
INSTANTIATE_ON_BOTH(Orders);

TEST_P(Orders, WhatWasFreeIsNotSoldToWhoeverOrdersItAgain) {
    SalesOrder order;
    fill(order, {3, 1});
    // The order now holds 3 paid pieces and 1 given away. Somebody who may not change prices gets
    // only the 3 when copying it, since the free piece would otherwise turn up as a sold one.
    type(order, order.lines.at(1), "ZP", "T");
    order.save(SaveMode::Button);
    run->becomeEmployee("0042", "'XS_DHD'", "'XDD1''XDD2''XDD3'", "'01'"); // who may not change prices
    SalesOrder again;
    again.startNew();
    again.copyLines("XDD", order.number(), asker);
    EXPECT_EQ(again.lines.sum("SL"), 3);
}

TEST_P(Orders, WhatIsOpenIsReserved) {
    SalesOrder order;
    fill(order, {3, 4});
    order.enter("YJS", "20", asker);
    ASSERT_EQ(audit(order), "");
    // Nothing is delivered yet, so 3 + 4 = 7 are reserved, and the 20 entered in YJS show up in
    // advance().
    EXPECT_EQ(state(order), "7 -7: 0 0");
    EXPECT_EQ(advance(), 20);

    Sale first, second;
    fill(first, {4});
    // This sale was scanned and not copied, so its link to the order is added by hand. Its 4
    // pieces fill the order's lines in turn, 3 on the first and 1 on the second, which leaves 3
    // open.
    addSource(first.sources, "XSD", first.number(), "XDD", order.number());
    ASSERT_EQ(audit(first), "");
    EXPECT_EQ(state(order), "3 -3: 3 1");
    EXPECT_EQ(unaudit(order), "该单已被销售出库单(" + first.number() + ")引用，不能取消审核！");

    fill(second, {});
    second.copyLines("XDD", order.number(), asker);
    ASSERT_EQ(second.lines.count(), 1);
    EXPECT_EQ(second.head().number("ZHJ"), 27);
    // More is delivered than was open: 4 + 5 = 9 of 7. The 2 in excess count on the last line,
    // giving 3 and 6, and the reservation stops at 0 instead of going below it.
    type(second, second.lines.at(0), "XS", "5");
    ASSERT_EQ(audit(second), "");
    EXPECT_EQ(state(order), "0 0: 3 6");
    Sale third;
    third.startNew();
    // A refused copy must leave the head as it was, so the customer is remembered before the
    // attempt.
    const QString customer = third.head().text("DWBM");
    EXPECT_EQ(refusalOf([&] { third.copyLines("XDD", order.number(), asker); }), "该销售订货单已全部发货！");
    EXPECT_EQ(third.head().text("DWBM"), customer);

    run->execute("delete from KC_KCDTB where CKBM = ''"); // as whoever clears the stock of empty rows
    ASSERT_EQ(unaudit(first), "");
    // Without the first 4 pieces, 5 remain delivered. They count as 1 and 4, so 3 - 1 = 2 are open
    // and reserved again.
    EXPECT_EQ(state(order), "2 -2: 1 4");
    ASSERT_EQ(unaudit(second), "");
    ASSERT_EQ(unaudit(order), "");
    EXPECT_EQ(state(order), "0 0: 0 0");
    EXPECT_EQ(advance(), 0);

    EXPECT_EQ(audit(second), "销售订货单(" + order.number() + ")已不存在或未审核！");
}

TEST_P(Orders, WhatWaitedNeedsAnApprovedCustomer) {
    SalesOrder order;
    Sale sale;
    for (GoodsDocument* document : std::initializer_list<GoodsDocument*>{&order, &sale}) {
        run->execute("delete from GSP_Customer");
        fill(*document, {1});
        document->save(SaveMode::Button);
        // The document was saved while the customer had no row at all, so it is the posting that
        // has to check the approval.
        run->execute("insert into GSP_Customer (DWBM, SHR) values ('20001', '')");
        EXPECT_EQ(audit(*document), "该单位在购货方资质审批表中还没有审核通过！");
        run->execute("update GSP_Customer set SHR = '王五'");
        ASSERT_EQ(audit(*document) + unaudit(*document), "");
        // The approval is withdrawn again, but a document that was posted once and undone may
        // still be posted.
        run->execute("update GSP_Customer set SHR = ''");
        EXPECT_EQ(audit(*document), "") << "it is only corrected";
    }
}

TEST_P(Orders, OnlyTheTradeGoesOnBuyingWholesale) {
    SalesOrder order;
    order.type = "批发";
    // The first element fixes the type of the list, and the braces after it convert to that pair.
    // The order asks for 批发 both times, yet customer 40001 gets 零售 and the price column LSJ.
    for (const auto& [customer, type] : {std::pair("40001", "零售"), {"20001", "批发"}}) {
        order.startNew();
        order.enterPartner(customer, false, asker);
        EXPECT_EQ(order.head().text("LX"), type);
        EXPECT_EQ(order.priceColumn(), QString(type) == "批发" ? "PFJ" : "LSJ");
    }
    order.enterScan("6902", asker);
    order.save(SaveMode::Button);
    // The preset is now 零售, but the saved order keeps its own 批发 for 20002. That customer comes
    // first because 40001 then changes the LX of the order.
    order.type = "零售";
    run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('20002', '药店', 2)");
    for (const auto& [customer, type] : {std::pair("20002", "批发"), {"40001", "零售"}}) {
        order.enterPartner(customer, false, asker);
        EXPECT_EQ(order.head().text("LX"), type) << "corrected";
    }
}

TEST_P(Orders, WhoMayGiveWholesalePricesNoMoreGivesNone) {
    run->becomeEmployee("0007", {}, "'XDD1''XDD2''XSD1''XSD2'", "'01'");
    SalesOrder order;
    Sale sale;
    order.type = sale.options.type = "批发";
    for (const auto& [rights, column] : {std::pair("'CanUsePFJ'", "PFJ"), {"", "LSJ"}}) {
        // The rights change in the table while the employee stays the same, so a document that is
        // started afterwards has to go by the new ones.
        run->execute("update BM_YG set QX_QT = ? where BM = '0007'", {rights});
        for (CustomerDocument* document : std::initializer_list<CustomerDocument*>{&order, &sale}) {
            document->startNew();
            document->enterPartner("20001", false, asker);
            EXPECT_EQ(document->priceColumn(), QString(column));
        }
    }
}

TEST_P(Orders, WhatIsGivenUpIsOpenNoMore) {
    SalesOrder order;
    fill(order, {3, 4});
    ASSERT_EQ(audit(order), "");
    // Deliveries change the stored order, so it is opened anew before ZZ is entered. Saving is
    // enough to free the reservation or bring it back; the order stays posted.
    const auto end = [&](const char* ended) {
        order.open(QString(order.number()));
        order.enter("ZZ", ended, asker);
        order.save(SaveMode::Button);
    };
    Sale delivered, waiting, late;
    for (Sale* sale : {&delivered, &waiting}) {
        fill(*sale, {});
        sale->copyLines("XDD", order.number(), asker);
        // Each sale takes 2 instead of 3 on the first line and keeps the 4 of the second. Only one
        // of them gets posted, so 7 - 6 = 1 stays open.
        type(*sale, sale->lines.at(0), "XS", "2");
    }
    waiting.save(SaveMode::Button);
    ASSERT_EQ(audit(delivered), "");
    EXPECT_EQ(state(order), "1 -1: 2 4");

    end("T");
    EXPECT_EQ(state(order), "0 0: 2 4");
    EXPECT_EQ(order.lines.sum("WFSL"), 0);
    fill(late, {});
    EXPECT_TRUE(refusalOf([&] { late.copyLines("XDD", order.number(), asker); }).contains("已整单终止"));
    EXPECT_TRUE(audit(waiting).contains("已整单终止"));

    ASSERT_EQ(unaudit(delivered), "") << "what was delivered is corrected";
    // The corrected delivery is 1 + 4 = 5. The 2 that are missing stay unreserved while the order
    // is ended, and are reserved as soon as ZZ goes back to F.
    type(delivered, delivered.lines.at(0), "XS", "1");
    ASSERT_EQ(audit(delivered), "");
    EXPECT_EQ(state(order), "0 0: 1 4");

    end("F");
    EXPECT_EQ(state(order), "2 -2: 1 4");
    ASSERT_EQ(unaudit(delivered), "");
    end("T");
    ASSERT_EQ(unaudit(order), "");
    EXPECT_EQ(state(order), "0 0: 0 0");
}

TEST_P(Orders, WhatWasOrderedCostsWhatWasAgreed) {
    run->execute("update GG_XTBL set JD = 1");
    FormDM->Renew();
    SalesOrder order;
    fill(order, {7});
    // 30 for 7 pieces is about 4.2857 each, so a rounded unit price cannot give the total back.
    // The sale has to reach the agreed 30 itself, in one dose or in two.
    type(order, order.lines.at(0), "HJ", "30");
    ASSERT_EQ(audit(order), "");
    for (const char* doses : {"1", "2"}) {
        Sale sale;
        fill(sale, {});
        sale.enter("FS", doses, asker);
        sale.copyLines("XDD", order.number(), asker);
        EXPECT_EQ(sale.lines.sum("SL"), 7) << doses;
        EXPECT_EQ(snapped(sale.head().number("ZHJ")), 30) << doses;
    }
    QStringList parts;
    // A failed ASSERT ends only this lambda and not the test that calls it.
    const auto enter = [&](Sale& sale, const char* quantity) {
        type(sale, sale.lines.at(0), "XS", quantity);
        ASSERT_EQ(audit(sale), "");
        const double its = sale.head().number("ZHJ");
        EXPECT_EQ(RoundDecimals(1, its), its) << "nobody here has smaller coins";
    };
    // Rounded on their own, the parts would come to 12.9 + 4.3 + 12.9 = 30.1. The deliveries of an
    // order have to share its 30, so the rounding of one must be made up for by another.
    for (const char* quantity : {"3", "1", "3"}) {
        Sale sale;
        fill(sale, {});
        sale.copyLines("XDD", order.number(), asker);
        // With a single line left, the quantity typed next is the whole delivery.
        while (sale.lines.count() > 1) // of another batch
            sale.removeLine(sale.lines.at(1));
        enter(sale, quantity);
        parts << sale.number();
    }
    const auto paid = [&] { return snapped(run->value("select sum(ZHJ) from XSD_ZB").toDouble()); };
    EXPECT_EQ(paid(), 30);
    // Part 0 goes from 3 to 2 and part 2 from 3 to 4. That makes 2 + 1 + 4 = 7 again, so the sum
    // has to return to 30.
    for (const auto& [part, quantity] : {std::pair(0, "2"), {2, "4"}}) {
        Sale sale;
        sale.open(parts[part]);
        ASSERT_EQ(unaudit(sale), "");
        enter(sale, quantity);
    }
    EXPECT_EQ(paid(), 30) << "corrected";
}

TEST_P(Orders, ADiscountLowersWhatWasAgreedAndNeverRaisesIt) {
    run->execute("update BM_YP set DZ_FLAG = 'T'");
    FormDM->SalesPriceField = "YJ";
    // A discount is taken from the list price, 4 × 9 = 36, so 95 gives 34.2 and 50 gives 18. The
    // lower of that and the agreed amount is due: an agreed 32.4 stays as it is at 95, an agreed
    // 40 drops to 34.2. The final 100 shows that the agreed amount comes back.
    for (const auto& [field, typed, agreed] :
         {std::tuple("DJ", "8.1", 32.4), {"DJ", "10", 40}, {"JE", "20", 20}}) { // the list says 9
        SalesOrder order;
        fill(order, {4});
        type(order, order.lines.at(0), field, typed);
        ASSERT_EQ(audit(order), "");
        Sale sale;
        fill(sale, {});
        sale.copyLines("XDD", order.number(), asker);
        for (const auto& [discount, due] :
             {std::pair("100", agreed), {"95", std::min(agreed, 34.2)}, {"50", 18}, {"100", agreed}}) {
            sale.enter("ZDZK", discount, asker);
            EXPECT_EQ(snapped(sale.head().number("ZHJ")), due) << field << typed << " " << discount;
        }
    }
}

TEST_P(Orders, ADiscountIsTakenOffTheRightDrugWhenTheOrderWasCorrected) {
    run->execute("update BM_YP set DZ_FLAG = 'T'");
    SalesOrder order;
    fill(order, {1});
    order.enterScan("6904", asker);
    ASSERT_EQ(audit(order), "");
    Sale sale;
    fill(sale, {});
    sale.copyLines("XDD", order.number(), asker);
    ASSERT_EQ(unaudit(order), "");
    // N1 is now the first line of the order, while the sale was copied when A2 came first. Agreed
    // terms therefore have to be found by drug; by position, A2 would meet those of N1.
    order.removeLine(order.lines.at(0));
    ASSERT_EQ(audit(order), "");
    sale.enter("ZDZK", "90", asker);
    EXPECT_EQ(sale.lines.find({{"YPBM", "A2"}}).number("HJ"), 9) << "it was ordered no more";
    EXPECT_EQ(sale.lines.find({{"YPBM", "N1"}}).number("HJ"), 2.7);
}

TEST_P(Orders, WhatIsFreeIsAsMuchAsWasPromised) {
    SalesOrder order;
    fill(order, {4, 2});
    order.enter("LX", "批发", asker);
    type(order, order.lines.at(1), "ZP", "T");
    ASSERT_EQ(audit(order), "");
    double paid = 0;
    // The first delivery takes 1 paid piece and both free ones, the second the 3 paid ones that
    // are left. Together they must cost what the order cost, with the free ones neither charged
    // nor delivered twice.
    for (const char* quantity : {"1", "3"}) {
        Sale sale;
        fill(sale, {});
        sale.copyLines("XDD", order.number(), asker);
        EXPECT_EQ(sale.head().text("LX"), "批发");
        type(sale, sale.lines.at(0), "XS", quantity);
        ASSERT_EQ(audit(sale), "");
        paid += sale.head().number("ZHJ");
    }
    EXPECT_EQ(paid, order.head().number("ZHJ"));
    EXPECT_EQ(state(order), "0 0: 4 2");
}

TEST_P(Orders, AreDeliveredAsTheyWereMadeWhoeverDeliversThem) {
    run->execute("update BM_YP set YPLX = '处方药' where BM = 'A2'");
    run->execute("update GG_XTBL set CF_NEED = 'T'");
    FormDM->Renew();
    SalesOrder order;
    order.startNew();
    order.enter("LX", "批发", asker);
    order.enterPartner("20001", false, asker);
    order.enterScan("6902", asker);
    ASSERT_EQ(audit(order), "");
    // ZDJ rises after the order was posted, and somebody else delivers it. Neither may change the
    // LX of the delivery or stop its posting.
    run->execute("update BM_YP set ZDJ = 99 where BM = 'A2'");
    run->becomeEmployee("0007", {}, "'XSD1','XSD2','XSD6'", "'01'");
    Sale sale;
    fill(sale, {});
    sale.copyLines("XDD", order.number(), asker);
    EXPECT_EQ(sale.head().text("LX"), "批发");
    sale.save(SaveMode::Button);
    // The saved sale is loaded a second time and turned into 零售, where a prescription is demanded.
    // That copy is never saved, so the sale itself can still be posted below.
    Sale another;
    another.open(sale.number());
    another.removeLine(another.lines.at(0));
    another.enterPartner("40001", false, asker);
    EXPECT_EQ(another.head().text("LX"), "零售");
    EXPECT_TRUE(refusalOf([&] { another.enterScan("6902", asker); }).contains("必须凭处方"));
    EXPECT_EQ(audit(sale), "");
}

TEST_P(Orders, WhoTookTheOrderHasItsDeliveryToo) {
    run->execute("insert into BM_YG (BM, MC, BMBM) values ('0007', '王五', '01'), ('0008', '赵六', '01')");
    // LLR makes 0008 the default for this customer, so a 0007 on the sale can only come from the
    // order.
    run->execute("update BM_WLDW set LLR = '0008' where BM = '20001'");
    SalesOrder order;
    fill(order, {4});
    EXPECT_EQ(order.head().text("JBRBM"), "0008");
    order.enter("JBRBM", "0007", asker);
    ASSERT_EQ(audit(order), "");
    Sale sale;
    sale.startNew();
    sale.copyLines("XDD", order.number(), asker);
    EXPECT_EQ(sale.head().text("JBRBM") + sale.head().text("JBRMC"), "0007王五");
    sale.startNew();
    sale.enterPartner("20001", false, asker);
    sale.copyLines("XDD", order.number(), asker);
    EXPECT_EQ(sale.head().text("JBRBM"), "0007") << "whatever was entered first";
}

TEST_P(Orders, WhatWasAgreedForAnOrderIsNoPriceForMore) {
    run->execute("update BM_YP set LSJ = 9 where BM = 'A2'");
    const std::pair<const char*, const char*> terms[] = {{"DJ", "7"}, {"ZP", "T"}, {"DJ", "9"}};
    SalesOrder orders[3];
    for (int i = 0; i < 3; ++i) {
        fill(orders[i], {1});
        type(orders[i], orders[i].lines.at(0), terms[i].first, terms[i].second);
        ASSERT_EQ(audit(orders[i]), "");
    }
    run->becomeEmployee("0042", "'XS_XSD'", "'XSD1''XSD2''XSD3''XSD6'", "'01'"); // who may not change prices
    for (const SalesOrder& order : orders) {
        // Comparing addresses works because the loop takes the orders by reference.
        const bool isUsual = &order == &orders[2];
        Sale sale;
        sale.startNew();
        sale.copyLines("XDD", order.number(), asker);
        // Two pieces are sold where 1 is open. Terms below the usual 9 cover only that 1, so the
        // posting is refused until the quantity is typed back; at 9 the second piece needs no
        // special right.
        type(sale, sale.lines.at(0), "XS", "2");
        EXPECT_EQ(audit(sale).contains("只用于订货单中未交的1"), !isUsual);
        if (!isUsual)
            type(sale, sale.lines.at(0), "XS", "1");
        // The sale at the usual price was already posted by the audit above, so it is not posted a
        // second time.
        EXPECT_EQ(isUsual ? "" : audit(sale), "");
    }
}

TEST_P(Orders, SeveralDosesAreFoundInWhateverShopDeliversThem) {
    run->execute("insert into BM_BM (BM, MC, FL) values ('02', '分店', '*')");
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                 "('02', '0201', 'A2', 'C1', 9, 9, 45, 5)");
    SalesOrder order;
    fill(order, {4});
    ASSERT_EQ(audit(order), "");
    Sale sale;
    fill(sale, {});
    sale.enter("FS", "2", asker);
    sale.copyLines("XDD", order.number(), asker);
    // Changing the shop makes the lines look for a batch there: 4 pieces fit B1 in 01 and C1 in
    // 02. The unaudit puts the goods back, or B1 would be empty when 01 comes round again.
    for (const auto& [shop, batch] : {std::pair("01", "B1"), {"02", "C1"}, {"01", "B1"}}) {
        sale.enter("BMBM", shop, asker);
        sale.enter("JBRBM", "0000", asker);
        EXPECT_EQ(sale.lines.at(0).text("SCPH"), batch);
        ASSERT_EQ(audit(sale), "") << shop;
        ASSERT_EQ(unaudit(sale), "");
    }
}

TEST_P(Orders, OnlyAPersonMayHaveNoMoreThanAPersonsLimit) {
    // Both settings come to a limit of 2 here; in the second it follows from TSFL, although XGSL
    // is 0.
    for (const char* limited : {"XGSL = 2", "XGSL = 0, TSFL = '含麻黄碱类复方制剂'"}) {
        run->execute(QString("update BM_YP set ") + limited + " where BM = 'A2'");
        const auto begin = [&](auto& document, const char* type) {
            document.startNew();
            document.enter("LX", type, asker);
            document.enterPartner("20001", false, asker);
            // Both sales name the same person, so the 5 pieces delivered as 批发 would use up his
            // limit if they were counted.
            document.head().set("SFZH", "110101199001011237");
        };
        SalesOrder order;
        fill(order, {5});
        order.enter("LX", "批发", asker);
        ASSERT_EQ(audit(order), "");
        Sale delivery, person;
        begin(delivery, "批发");
        delivery.copyLines("XDD", order.number(), asker);
        EXPECT_EQ(delivery.lines.sum("SL"), 5) << limited;
        EXPECT_EQ(audit(delivery), "");

        begin(person, "零售");
        person.enterScan("6902", asker);
        EXPECT_EQ(refusalOf([&] { person.enterScan("+2", asker); }), "") << "he had nothing himself";
        EXPECT_TRUE(refusalOf([&] { person.enterScan("+3", asker); }).contains("实际购买3"));
        // Three pieces cannot be entered under 零售, so the LX is switched while they are typed. The
        // posting has to check the limit once more.
        person.enter("LX", "批发", asker);
        person.enterScan("+3", asker);
        person.enter("LX", "零售", asker);
        EXPECT_TRUE(audit(person).contains("实际购买3"));
        ASSERT_EQ(unaudit(delivery), "");
        ASSERT_EQ(unaudit(order), "");
    }
}

TEST_P(Orders, WhatIsReservedIsSoldToOthersAfterAQuestion) {
    SalesOrder order;
    fill(order, {7});
    ASSERT_EQ(audit(order), "");
    asker.yes = false;
    // 10 in stock less 7 promised leaves 3. Selling 3 raises no question; selling 4 does, and
    // since the asker says no the answer is false.
    for (const auto& [quantity, isAsked] : {std::pair(3, false), {4, true}}) {
        Sale sale;
        fill(sale, {quantity});
        EXPECT_EQ(sale.askAboutStock(asker), !isAsked) << quantity;
    }
    Sale delivery;
    fill(delivery, {});
    delivery.copyLines("XDD", order.number(), asker);
    EXPECT_TRUE(delivery.askAboutStock(asker)) << "to whom it was promised";
}

TEST_P(Orders, WhatIsLackingIsReplenished) {
    SalesOrder order;
    fill(order, {8, 5});
    ASSERT_EQ(audit(order), "");
    Replenishment list;
    list.startNew();
    // 8 + 5 = 13 are ordered and 10 are there, so 3 are short, and the two order lines become one.
    list.takeShortfall(order);
    ASSERT_EQ(audit(list), "");
    EXPECT_EQ(list.lines.count(), 1);
    EXPECT_EQ(list.head().number("ZSL"), 3);

    const Period today{FormDM->BusinessDate.addDays(-1), QDate::currentDate().addYears(50)};
    run->execute("update BM_YP set MIN_KC = 20, MAX_KC = 30");
    EXPECT_TRUE(proposeReplenishment("01", "%", today).isEmpty()) << "nothing has sold";
    Sale sale;
    fill(sale, {2});
    ASSERT_EQ(audit(sale), "");
    run->execute("insert into BM_BM (BM, MC, FL, LX) values ('0101', '诊室', '01', '科室')");
    run->execute("update XSD_ZB set BMBM = '0101' where SH = 'T'");
    // Stock is 10 - 2 = 8 and below MIN_KC, so 30 - 8 = 22 are proposed; the 13 on order do not
    // enter into it. The sale now belongs to section 0101, yet it has to count for 01.
    const Dataset proposed = proposeReplenishment("01", "%", today);
    EXPECT_EQ(proposed.sum("BHSL"), 22) << "a section sells its department's stock";
    EXPECT_EQ(proposeReplenishment("0101", "%", today).sum("BHSL"), 22);
    Replenishment completed;
    completed.startNew();
    // Adding the same proposal twice must give 22 and not 44.
    for (int press = 1; press <= 2; ++press)
        completed.addProposed(proposed);
    EXPECT_EQ(completed.head().number("ZSL"), 22);
    // The shop's own limits go before those of the drug: 8 in stock is not less than 8, so nothing
    // is proposed for 01, while "%" still goes by 20 and 30.
    run->execute("insert into YP_KCYJ (BMBM, YPBM, MIN_KC, MAX_KC) values ('01', 'A2', 8, 12)");
    EXPECT_TRUE(proposeReplenishment("01", "%", today).isEmpty());
    EXPECT_EQ(proposeReplenishment("%", "%", today).sum("BHSL"), 22);
    run->execute("update YP_KCYJ set MIN_KC = 20, MAX_KC = null");
    EXPECT_TRUE(proposeReplenishment("01", "%", today).isEmpty()) << "nobody has said up to how many";
}

TEST_P(Orders, ALowerPriceNeedsTheSignersRight) {
    Sale sale;
    fill(sale, {2});
    sale.save(SaveMode::Button);
    type(sale, sale.lines.at(0), "DJ", "7");
    run->execute("insert into BM_YG (BM, MC, QX_QT) values ('9001', '甲', ''), ('9002', '乙', ?)",
                 {"'SJTZ'"});
    EXPECT_THROW(signDiscount(sale, {"9001", "甲"}), Failure);
    signDiscount(sale, {"9002", "乙"});
    EXPECT_EQ(run->value("select ZHJ from XSD_ZB where QDR = '乙'").toDouble(), 14);

    sale.open(QString(sale.number()));
    // Saying no leaves the line and its 2 × 7 = 14 untouched. Saying yes drops the signature, and
    // the list price holds again: 3 × 9 = 27.
    asker.yes = false;
    sale.enter(sale.lines.at(0), "XS", "3", asker);
    EXPECT_EQ(sale.head().number("ZHJ"), 14);
    asker.yes = true;
    sale.enter(sale.lines.at(0), "XS", "3", asker);
    EXPECT_EQ(sale.head().number("ZHJ"), 27) << "what was signed holds for what was signed";
    EXPECT_EQ(sale.head().text("QDR"), "");

    SalesOrder order;
    fill(order, {1});
    ASSERT_EQ(audit(order), "");
    fill(sale, {});
    sale.copyLines("XDD", order.number(), asker);
    type(sale, sale.lines.at(0), "DJ", "7");
    signDiscount(sale, {"9002", "乙"});
    // Two doses make 2 pieces of the 1 copied, which is no longer what was signed, so 2 × 9 = 18
    // are due.
    sale.enter("FS", "2", asker);
    EXPECT_EQ(sale.head().number("ZHJ"), 18) << "also of what was ordered";
}

TEST_P(Orders, WhatIsSoldNoMoreIsNotOrderedByACopy) {
    SalesOrder order, copy;
    fill(order, {1});
    ASSERT_EQ(audit(order), "");
    run->execute("update BM_YP set QY_FLAG = 'F' where BM = 'A2'");
    // The order was posted while A2 was still sold; it is the copy into a new order that leaves
    // the drug out.
    fill(copy, {});
    copy.copyLines("XDD", order.number(), asker);
    EXPECT_FALSE(copy.lines.find({{"YPBM", "A2"}}));
}

} // namespace
