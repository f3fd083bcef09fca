/*
 * Puts counter sales through checkOut() against a real database and checks the refusal, the
 * questions asked and the rows that are left. A test fills the sale by scanning, and the callback
 * given to checkOut() plays the payment window. The sale is already stored, unposted, when that
 * callback runs, so a test can change tables inside it as another workstation would. A callback
 * that answers false ends the attempt without posting, but what was received may stay with the
 * sale. The fixture's sale, its asker and the posted flag are carried through a whole test, so
 * later steps build on what earlier ones left.
 */
#include "counter/checkout.h"
#include "counter/heldsales.h"
#include "sales/orders/salesorder.h"
#include "sales/salepayment.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

namespace {

// Starts a test with one counter sale open, 100 packets of M1 in stock without a batch number, and
// the member 30001, who has 50 on his card.
struct Checkout : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        // A skip in the base class only leaves the base SetUp(), so this one has to ask for itself
        // before it touches run.
        if (IsSkipped())
            return;
        run->execute("insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ) values "
                     "('01', '0101', '中心仓', 'M1', '', 100, 100, 100, 1)");
        run->execute(
            "insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30001', '张三', 3, 50, 50)");
        // The price field and the settlement method are set before startNew(), so that the sale
        // begins under them. LX 0 is cash.
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 0").toString();
        sale.emplace();
        sale->options.atCounter = true;
        sale->startNew();
    }
    // Sells a packet of swabs for 2.00 that is paid like this; answers the refusal.
    QString sell(
        PaidBy::Kind kind, double amount, const std::function<void()>& meanwhile = [] {}) {
        // Reset first, because a refusal is thrown out of checkOut() and the assignment below is
        // then skipped. An empty answer doesn't mean that the sale was posted: when a question is
        // declined, sell() answers "" and posted stays false.
        posted = false;
        return refusalOf([&] {
            posted = checkOut(*sale, asker, [&] {
                // Runs before the SalePayment below is built, so the payment starts from whatever
                // this has changed in the sale or the database.
                meanwhile();
                SalePayment payment(*sale);
                // The row is looked up by its kind of payment. Setting SK alone isn't enough:
                // amountChanged() has to hear of it before finish() closes the payment.
                const Row line = payment.lines.find({{"LX", int(kind)}});
                line.set("SK", amount);
                payment.amountChanged(line);
                payment.finish();
                return true;
            });
        });
    }
    // Four packets, of which a voucher pays 5 and the rest is cash.
    void sellForAVoucher() {
        // Puts an unused voucher (ZT 0) worth 5 on the books. The limits on vouchers in GG_XTBL
        // are left to the calling test, which has to set them first.
        run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
        run->execute("insert into DJQ_MX (PH, HM, ZT) values ('V', 'V1', 0)");
        sale->enterScan("6903", asker);
        // A number after a plus sign replaces the quantity of the current line and isn't added to
        // it: one packet scanned and then "+4" makes 4 packets, 8.00 in all.
        sale->enterScan("+4", asker);
        // Two payments follow each other on the same sale. The inner one adds the voucher and
        // finishes; the one in sell() then finds its 5 already received and adds 3 in cash, which
        // makes 8.
        EXPECT_EQ(sell(PaidBy::Cash, 3,
                       [&] {
                           SalePayment payment(*sale);
                           payment.addVoucher("V1");
                           payment.finish();
                       }),
                  "");
    }
    // As another workstation sees it.
    QString stored(const QString& sql) { return run->set.connect()->value(sql, {sale->number()}).toString(); }

    // Optional, so that it can be built in SetUp() once the database and the settings are ready.
    std::optional<Sale> sale;
    // Tells whether the latest sell() went through to the posting.
    bool posted = false;
};
INSTANTIATE_ON_BOTH(Checkout);

TEST_P(Checkout, ASaleIsStoredBeforeItIsPaidFor) {
    sale->enterScan("6903", asker);
    // stored() asks over a connection of its own, so finding the rows inside the callback shows
    // that they were committed before any money was taken.
    EXPECT_EQ(sell(PaidBy::Cash, 5,
                   [&] {
                       EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "F");
                       EXPECT_EQ(stored("select YPBM from XSD_MX where ID = ?"), "M1");
                   }),
              "");
    EXPECT_TRUE(posted);
    EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "T");
    // He gave 5 for goods worth 2. The settlement line holds the 2 that the shop keeps, without
    // the change of 3.
    EXPECT_EQ(stored("select JSJE from XSD_JS where ID = ?").toDouble(), 2);
}

TEST_P(Checkout, ACashierMayGetAnotherNameMeanwhile) {
    run->becomeEmployee("0007", {}, "'XSD1''XSD2''XSD6'", "'01'");
    // The sale from SetUp() was begun under the former user, so a new one is started for employee
    // 0007.
    sale->startNew();
    sale->enterScan("6903", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 2,
                   [&] {
                       run->execute("update BM_YG set MC = '李四' where BM = '0007'");
                       run->execute("update XSD_ZB set ZDR = '李四'");
                   }),
              "");
    EXPECT_TRUE(posted);
    // The callback wrote the new name to BM_YG and ZDR only. SHR and SKR have to come out with it
    // too, and a ZDR that differs from the one in memory mustn't stop the posting.
    EXPECT_EQ(stored("select ZDR || SHR || SKR from XSD_ZB where ID = ?"), "李四李四李四");
}

TEST_P(Checkout, WhatIsPaidStaysWithASaleThatCannotBePosted) {
    sale->enterScan("6903", asker);
    // The stock is emptied after the sale was stored and before it is posted. The 0 in the refusal
    // is what was available, not what would be left.
    EXPECT_EQ(sell(PaidBy::Cash, 2, [&] { run->execute("update KC_KCDTB set KYSL = 0 where YPBM = 'M1'"); }),
              "落单后，当前行药品的可用库存数量(0)将为负数！");
    EXPECT_EQ(stored("select SH from XSD_ZB where ID = ?"), "F");
    EXPECT_EQ(stored("select SK from XSD_ZB where ID = ?").toDouble(), 2);
    // The unposted sale is listed among the held ones, which is where a cashier finds it again.
    EXPECT_EQ(heldSales({}).count(), 1);

    run->execute("update KC_KCDTB set KYSL = 1 where YPBM = 'M1'");
    Sale again;
    again.options.atCounter = true;
    again.open(sale->number());
    // This callback enters no payment. The 2 that were kept with the sale pay for it once there is
    // stock again.
    EXPECT_TRUE(checkOut(again, asker, [] { return true; }));
}

TEST_P(Checkout, WhoeverWorksInAnotherShopNowTakesUpWhatHeHolds) {
    run->becomeEmployee("0042", {}, "'XSD1''XSD2'", "'02'"); // his department is 01
    sale->startNew();
    sale->enterScan("6903", asker);
    sale->save(SaveMode::Button);
    // He may work in shop 02, but the sale is listed under his own department, and open() must
    // find it there although his rights name another shop.
    EXPECT_EQ(heldSales({.department = "01"}).count(), 1);
    Sale again;
    again.open(sale->number());
    EXPECT_EQ(again.lines.at(0).text("YPBM"), "M1");
    EXPECT_FALSE(again.hasUnsavedChanges()) << "nobody has entered anything yet";
}

TEST_P(Checkout, WhoBuysLessAfterAFailureBeginsToPayAnew) {
    run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
    run->execute("insert into DJQ_MX (PH, HM, ZT) values ('V', 'V1', 0)");
    // From a purchase of 6 on, vouchers may pay 5. Three packets cost 6 and just reach that; a
    // single one at 2.00 doesn't.
    run->execute("update GG_XTBL set DJQ_QY = 'T', DJQ_MZJE1 = 6, DJQ_DKJE1 = 5");
    sale->enterScan("6903", asker);
    sale->enterScan("+3", asker);
    asker.yes = false; // he hasn't enough money with him
    // The voucher covers 5 of 6. The missing 1 would be a debt, the asker declines it, and
    // checkOut() answers false.
    EXPECT_FALSE(checkOut(*sale, asker, [&] {
        SalePayment payment(*sale);
        payment.addVoucher("V1");
        payment.finish();
        return true;
    }));
    // The voucher's 5 stay with the sale after the failed attempt. They have to go once the
    // quantity drops to one packet, or the cash of 2 below would be added to a voucher that isn't
    // allowed.
    EXPECT_EQ(sale->head().number("XJS"), 5);
    sale->enterScan("+1", asker);
    EXPECT_EQ(SalePayment(*sale).usualLine().integer("LX"), PaidBy::Cash);
    EXPECT_EQ(sell(PaidBy::Cash, 2), "");
    EXPECT_TRUE(posted);
    EXPECT_EQ(stored("select sum(JSJE) from XSD_JS where LX = 0 and ID = ?").toDouble(), 2)
        << "so little allows no voucher";
}

TEST_P(Checkout, NobodysCardPaysWhatAnotherHadBegunToPay) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30002', '李四', 3, 50, 50)");
    sale->enterPartner("30001", false, asker);
    sale->enterScan("6903", asker);
    asker.yes = false; // the rest is missing
    // The card pays 1 of 2.00 and the debt is declined, so the sale stays unposted with 1
    // received.
    EXPECT_EQ(sell(PaidBy::StoredValue, 1), "");
    EXPECT_EQ(SalePayment(*sale).received(), 1);
    sale->enterPartner("30002", false, asker);
    // The 1 came from the card of 30001. Changing the customer has to drop it, or his card would
    // pay for the goods of 30002.
    EXPECT_EQ(SalePayment(*sale).received(), 0);
}

TEST_P(Checkout, WhatAMemberHasIsReadBeforeHePays) {
    sale->enterPartner("30001", false, asker);
    sale->enterScan("6903", asker);
    // The sale took the member over while his card held 50. The 80 has to be read again by
    // checkOut() before the callback opens the payment.
    run->execute("update BM_WLDW set CARD_YE = 80 where BM = '30001'");
    double shown = 0;
    EXPECT_FALSE(checkOut(*sale, asker, [&] {
        shown = SalePayment(*sale).cardValue();
        return false;
    }));
    EXPECT_EQ(shown, 80);
    run->execute("delete from BM_WLDW where BM = '30001'");
    // The callback inside sell() runs the given function first, so ADD_FAILURE() would fire if the
    // payment were opened at all. A customer who is gone has to be noticed before that.
    EXPECT_EQ(sell(PaidBy::Cash, 2, [] { ADD_FAILURE() << "money was taken"; }), "客户[张三]已不存在！");
}

TEST_P(Checkout, WhatWasPaidByPhoneIsSoldBeforeItComesBack) {
    sale->enterScan("6903", asker);
    sale->enter(sale->lines.at(0), "XS", "2", asker);
    PaymentServices services;
    // Plays a phone payment that succeeds at once, reporting Open before Paid as payByMobile()
    // does.
    services.payByPhone = [](int, double, const PaymentServices::Keep& keep) {
        keep(PaymentServices::Open);
        keep(PaymentServices::Paid);
        return true;
    };
    const auto payAndLeave = [&] {
        SalePayment(*sale, services).payByPhone(PaidBy::WeChatPay);
        return false;
    };
    // Two packets, 4.00, are paid by phone and then the cashier leaves. Money taken outside the
    // till can't be dropped along with the attempt.
    EXPECT_FALSE(checkOut(*sale, asker, payAndLeave));
    sale->enter(sale->lines.at(0), "XS", "1", asker);
    // One packet costs 2.00 but 4.00 came by phone. The sale is refused instead of paying the
    // difference out: it has to be posted as paid and the goods returned afterwards.
    EXPECT_EQ(sell(PaidBy::Cash, 0),
              "顾客已用手机或医保付款4.00元，多于应收金额！\n请先按已付款的药品落单，再办理退货。");
}

TEST_P(Checkout, WhatIsPaidByPhoneOnASlipOfTheOfficeStaysWithIt) {
    Sale slip;
    slip.startNew();
    slip.enterScan("6903", asker);
    // The slip already names a method of the phone kind (LX 6) before anybody has paid. Opening it
    // at the counter mustn't confuse that choice with the money that comes in later.
    slip.enter("JSFSBM", run->value("select BM from BM_JSFS where LX = 6").toString(), asker);
    slip.save(SaveMode::Button);
    sale->open(slip.number());
    PaymentServices services;
    services.payByPhone = [](int, double, const PaymentServices::Keep& keep) {
        keep(PaymentServices::Open);
        keep(PaymentServices::Paid);
        return true;
    };
    EXPECT_FALSE(checkOut(*sale, asker, [&] {
        SalePayment(*sale, services).payByPhone(PaidBy::WeChatPay);
        return false; // he wants something else, too
    }));
    // One packet at 2.00 was paid by phone, and the amount is still there after the callback
    // answered false.
    EXPECT_EQ(SalePayment(*sale).received(), 2);
}

TEST_P(Checkout, WhoKeepsLessIsGivenTheRest) {
    sale->enterScan("6903", asker);
    sale->enterScan("+4", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 10), "");
    EXPECT_EQ(unaudit(*sale), "");
    // Of the 10 given for 8.00, 2 went back as change at the till. Correcting the sale mustn't
    // offer that change a second time.
    EXPECT_EQ(SalePayment(*sale).goesBack(), 0);
    sale->enterScan("+1", asker);
    // The sale kept 8 and is now worth 2.00, so 8 - 2 = 6 go back.
    EXPECT_EQ(SalePayment(*sale).goesBack(), 6);
}

TEST_P(Checkout, WhatAShiftHandedOverIsNotPaidAgain) {
    sale->enterScan("6903", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 2), "");
    // Marks the sale as part of a shift that was handed over. It is opened again because the sale
    // in memory doesn't know of this update.
    run->execute("update XSD_ZB set ID_JBD = 'J1'");
    sale->open(sale->number());
    EXPECT_EQ(unaudit(*sale), "");
    sale->enterScan("+3", asker);
    // checkOut() posts without calling the callback, so the 6 offered here are never entered and
    // ADD_FAILURE() stays silent.
    EXPECT_EQ(sell(PaidBy::Cash, 6, [] { ADD_FAILURE() << "money was taken"; }), "");
    EXPECT_TRUE(posted);
    // Three packets cost 6 and 2 were paid before the handover, so 4 remain open.
    EXPECT_EQ(stored("select WJS from XSD_ZB where ID = ?").toDouble(), 4);
}

// However it is entered: the customer has given it.
TEST_P(Checkout, WhatACorrectedSaleHasReceivedStaysWhenNobodyPaysMore) {
    sale->enterScan("6903", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 2), "");
    EXPECT_EQ(unaudit(*sale), "");
    sale->enterScan("+4", asker);
    // Leaves the payment window without finishing and reads what the sale then counts as received.
    const auto walksAway = [&] {
        SalePayment(*sale).abandon();
        return sale->head().number("XJS");
    };
    asker.yes = false; // to a debt
    // Four packets cost 8 and 5 are offered, so the question about the debt is declined. abandon()
    // then goes back to the 2 received before the correction, not to the 5 of this attempt.
    EXPECT_EQ(sell(PaidBy::Cash, 5), "");
    EXPECT_FALSE(posted);
    EXPECT_EQ(walksAway(), 2);

    // An office slip may hold the amount as one sum in its head or split into lines by kind. Both
    // ways have to survive abandon(): 3 entered in the head, then 6 in the cash line.
    for (const bool inOneSum : {true, false}) {
        Sale slip;
        slip.open(sale->number());
        if (inOneSum) {
            slip.enter("SK", "3", asker);
        } else {
            SalePayment split(slip);
            const Row cash = split.lines.find({{"LX", int(PaidBy::Cash)}});
            cash.set("SK", 6);
            split.amountChanged(cash);
            split.finish();
        }
        slip.save(SaveMode::Button);
        // Loads what the slip has just saved; the sale in memory still holds the earlier amount.
        sale->open(sale->number());
        EXPECT_EQ(walksAway(), inOneSum ? 3 : 6);
    }
}

// Nothing is given back before the sale is posted again.
TEST_P(Checkout, ARefusedAttemptForgetsNothingThatACorrectedSaleHadReceived) {
    sale->enterScan("6903", asker);
    sale->enterScan("+4", asker);
    EXPECT_EQ(sell(PaidBy::Cash, 8), "");
    EXPECT_EQ(unaudit(*sale), "");
    sale->enterScan("+5", asker);
    asker.yes = false; // to a debt
    // Reads what the payment starts with before sell() enters its own amount, so it shows whether
    // the attempt before has left traces.
    const auto attempt = [&](double given) {
        double received = 0;
        EXPECT_EQ(sell(PaidBy::Cash, given, [&] { received = SalePayment(*sale).received(); }), "");
        return received;
    };
    // Five packets cost 10, so 2, 0 and 9 all leave a debt that is declined. Whatever was offered,
    // the next attempt has to start from the 8 of the first posting.
    for (const double given : {2, 0, 9})
        EXPECT_EQ(attempt(given), 8) << given;
    EXPECT_FALSE(posted);
    Sale again;
    again.options.atCounter = true;
    again.open(sale->number());
    SalePayment payment(again);
    // Even a reset in a sale freshly read from the database may go back no further than the 8 that
    // the customer really gave.
    payment.reset();
    EXPECT_EQ(payment.received(), 8);

    sale->enterScan("+3", asker);
    EXPECT_EQ(SalePayment(*sale).goesBack(), 2);
    // Three packets cost 6, so 2 of the 8 go back and the payment starts with 6. No debt is left,
    // hence no question, and the sale is posted although the asker still says no.
    EXPECT_EQ(attempt(6), 6);
    EXPECT_TRUE(posted);
    EXPECT_EQ(stored("select JSJE from XSD_JS where ID = ?").toDouble(), 6);
}

TEST_P(Checkout, AVoucherThatHasServedElsewhereLeavesTheCorrectedSale) {
    run->execute("update GG_XTBL set DJQ_QY = 'T'");
    sellForAVoucher();
    EXPECT_TRUE(posted);
    EXPECT_EQ(unaudit(*sale), "");
    // The correction has released the voucher and another sale takes it before this one is posted
    // again.
    run->execute("update DJQ_MX set ZT = 1, ID = 'another'");
    const auto payAgain = [&] { return checkOut(*sale, asker, [] { return true; }); };
    EXPECT_THROW(payAgain(), Failure);
    SalePayment payment(*sale);
    payment.reset();
    // Of the 8 received, 5 came from the voucher that is gone. The 3 in cash remain.
    EXPECT_EQ(payment.received(), 3);
}

TEST_P(Checkout, ASaleThatIsCorrectedToLessKeepsNoMoreVouchersThanItMayHave) {
    // From 8 on, vouchers may pay 5. Four packets reach exactly 8; after the correction to one
    // packet the voucher has to leave.
    run->execute("update GG_XTBL set DJQ_QY = 'T', DJQ_MZJE1 = 8, DJQ_DKJE1 = 5");
    sellForAVoucher();
    EXPECT_EQ(unaudit(*sale), "");
    sale->enterScan("+1", asker);
    // Without the voucher there are 3 in cash against 2.00, so 1 goes back. The voucher itself
    // isn't paid out but becomes usable again.
    EXPECT_EQ(SalePayment(*sale).goesBack(), 1);
    EXPECT_TRUE(checkOut(*sale, asker, [&] {
        SalePayment(*sale).finish();
        return true;
    }));
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select LX, JSJE from XSD_JS"), "0 2");
    EXPECT_EQ(run->value("select ZT from DJQ_MX").toInt(), 0) << "it serves again";
}

// Three boxes at 3.34, of which 0.02 was let off, from whatever batch is left.
TEST_P(Checkout, ABatchThatOthersSellOutMeanwhileIsReplacedAtNoOtherPrice) {
    run->execute("update BM_YP set LSJ = 3.34 where BM = 'A1'");
    // Adds a batch at a cost of 1 each, which is why the quantity also serves as the stock value.
    // The days left decide the order in which batches are proposed.
    const auto stock = [&](const char* batch, int quantity, int daysLeft) {
        run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQZ, KCSL, KYSL, KCJE, CBJJ) "
                     "values ('01', '0101', 'A1', ?, ?, ?, ?, ?, 1)",
                     {batch, FormDM->BusinessDate.addDays(daysLeft), quantity, quantity, quantity});
    };
    const auto sellOut = [&](const char* batch) {
        run->execute("update KC_KCDTB set KYSL = 0 where SCPH = ?", {batch});
    };
    // Lists batch and quantity of the lines in their order, which shows both a replaced batch and
    // a split line.
    const auto batches = [&] {
        QStringList found;
        for (int i = 0; i < sale->lines.count(); ++i)
            found << sale->lines.at(i).text("SCPH") + " " + sale->lines.at(i).text("SL");
        return found.join(", ");
    };
    stock("B1", 3, 100);
    stock("B2", 3, 200);
    stock("B3", 1, 300);
    stock("B4", 9, 400);
    sale->enterScan("6901", asker);
    sale->enterScan("+3", asker);
    // Three boxes come to 10.02. The total is typed as 10, and this agreed sum has to outlive the
    // change of batches.
    DocumentTest::type(*sale, sale->lines.at(0), "HJ", "10");
    ASSERT_EQ(batches(), "B1 3");

    sellOut("B1"); // before there is talk of money
    EXPECT_EQ(sell(PaidBy::Cash, 10,
                   [&] {
                       // The batch is replaced before the callback runs, so the customer pays for
                       // what the sale already shows. B2 is next because it expires before B3 and
                       // B4.
                       EXPECT_EQ(batches(), "B2 3");
                       sellOut("B2"); // while he looks for it
                   }),
              "");
    EXPECT_TRUE(posted);
    // B2 went during the payment. B3 has a single box, so the line is split and B4 gives the other
    // two. Both sums below must still be 10, since that is what was paid.
    EXPECT_EQ(batches(), "B3 1, B4 2");
    EXPECT_EQ(stored("select sum(HJ) from XSD_MX where ID = ?").toDouble(), 10);
    EXPECT_EQ(stored("select sum(JSJE) from XSD_JS where ID = ?").toDouble(), 10);
    EXPECT_EQ(run->value("select KYSL from KC_KCDTB where SCPH = 'B4'").toDouble(), 7);

    sale->startNew(); // a chosen batch is the one that the customer holds
    sale->enterScan("6901", asker);
    stock("B5", 1, 500);
    // Typing the batch makes it a choice. It isn't exchanged for B4, which still has 7, and the
    // sale is refused instead.
    DocumentTest::type(*sale, sale->lines.at(0), "SCPH", "B5");
    EXPECT_EQ(sell(PaidBy::Cash, 10, [&] { sellOut("B5"); }),
              "落单后，当前行药品的可用库存数量(0)将为负数！");
}

TEST_P(Checkout, WhoGivesUpPayingGoesOnWithWhatHeScannedLast) {
    run->execute("update BM_YP set JXQX = 180 where BM = 'A1'");
    // The batch has 20 days left and the limit for A1 is 180, so checkOut() asks about it before
    // the payment.
    run->execute("insert into KC_KCDTB (BMBM, CKBM, YPBM, SCPH, YXQX, YXQZ, KCSL, KYSL, KCJE, CBJJ) "
                 "values ('01', '0101', 'A1', 'B1', 730, ?, 9, 9, 9, 1)",
                 {FormDM->BusinessDate.addDays(20)});
    sale->enterScan("6901", asker);
    sale->enterScan("6903", asker);
    const auto walkAway = [&] { return checkOut(*sale, asker, [] { return false; }); };
    EXPECT_FALSE(walkAway());
    ASSERT_EQ(asker.questions.size(), 1) << "the first one expires soon";
    // Asking moves the current line to A1. When the payment is given up it has to return to M1, or
    // the next "+" entry would change the wrong line.
    EXPECT_EQ(sale->lines.current().text("YPBM"), "M1");
    asker.yes = false;
    EXPECT_FALSE(walkAway());
    EXPECT_EQ(sale->lines.current().text("YPBM"), "A1") << "which he wants to look at";
}

TEST_P(Checkout, MembersPayWithACardThatIsTheirs) {
    ASSERT_TRUE(sale->enterPartner("30001", false, asker));
    sale->enterScan("6903", asker);
    run->execute("insert into HY_CARD (CARD, KHBM, STATE) values ('C1', '30001', '挂失')");
    // The state of the card is checked in spite of enough money on it. The second try goes through
    // once the card is in use.
    EXPECT_EQ(sell(PaidBy::StoredValue, 2), "该会员卡号已挂失！");
    run->execute("update HY_CARD set STATE = '在用'");
    EXPECT_EQ(sell(PaidBy::StoredValue, 2), "");
    EXPECT_TRUE(posted);
    // The second condition merely uses up the sale number that stored() binds to its query. 50
    // less 2.00 is 48.
    EXPECT_EQ(stored("select CARD_YE from BM_WLDW where BM = '30001' and ? <> ''").toDouble(), 48);
}

TEST_P(Checkout, ABuyerAtTwoTillsGetsWhatOneMayHave) {
    run->execute("update BM_YP set TSFL = '含麻黄碱类复方制剂' where BM = 'M1'");
    // Two packets for the same identity number, entered at whichever till is passed in.
    const auto takeTwo = [&](Sale& at) {
        at.head().set("SFZH", "110101199001011237");
        at.enterScan("6903", asker);
        at.enterScan("+2", asker);
    };
    Sale other;
    other.options.atCounter = true;
    other.startNew();
    takeTwo(other);
    takeTwo(*sale);
    const auto buyThere = [&] { return refusalOf([&] { checkOut(other, asker, [] { return true; }); }); };
    // The other till tries to post while this sale is stored and being paid. The two packets here
    // count already: 2 + 2 = 4 are too many.
    EXPECT_FALSE(checkOut(*sale, asker, [&] {
        EXPECT_TRUE(buyThere().contains("实际购买4"));
        return false;
    }));
    EXPECT_EQ(buyThere(), "") << "he didn't pay here";
    // The other till has sold its two by now, so it is this sale that reaches 4.
    EXPECT_TRUE(sell(PaidBy::Cash, 4).contains("实际购买4"));
}

TEST_P(Checkout, SlipsOfTheOfficeAreLookedOverHereAtTheLatest) {
    FormDM->GspCheck = true;
    // Makes an office slip with the given finding already in its line and opens it at the counter.
    const auto pickUp = [&](const QString& finding) {
        Sale slip;
        slip.startNew();
        slip.enterScan("6903", asker);
        slip.lines.at(0).set("FHJL", finding);
        slip.save(SaveMode::Button);
        sale->open(slip.number());
    };
    pickUp("");
    EXPECT_EQ(sell(PaidBy::Cash, 2), "");
    // An empty finding is filled in without a question. One that says otherwise isn't overwritten
    // but asked about, and declining leaves the slip unposted.
    EXPECT_EQ(stored("select FHJL from XSD_MX where ID = ?"), "合格");
    pickUp("不合格");
    asker.yes = false;
    EXPECT_EQ(sell(PaidBy::Cash, 2), "");
    EXPECT_FALSE(posted);
    EXPECT_EQ(asker.questions, QStringList("[棉签]的复核结论为[不合格]，您确信要落单吗？"));
}

TEST_P(Checkout, ASlipOfWhatWasDeliveredMeanwhileIsSoldAfterAQuestion) {
    SalesOrder order;
    order.startNew();
    order.enterPartner("40001", false, asker);
    order.enterScan("6903", asker);
    ASSERT_EQ(audit(order), "");
    // Both slips are copied from the same order of one packet before either is sold, so both find
    // it undelivered.
    Sale slips[2];
    for (Sale& slip : slips) {
        slip.startNew();
        slip.enterPartner("40001", false, asker);
        slip.copyLines("XDD", order.number(), asker);
        slip.save(SaveMode::Button);
    }
    asker.yes = false;
    for (const Sale& slip : slips) {
        sale->open(slip.number());
        EXPECT_EQ(sell(PaidBy::Cash, 2), "");
        // The first slip is posted without a question, although the asker would say no. It uses
        // the order up, so for the second 1 is more than the 0 left.
        EXPECT_EQ(posted, &slip == &slips[0]);
    }
    EXPECT_EQ(asker.questions, QStringList("[棉签]的数量(1)大于订货单未交数量(0)，您确信要继续吗？"));
}

TEST_P(Checkout, ASlipThatIsPaidHereKeepsItsInvoice) {
    Sale slip;
    slip.startNew();
    slip.enterScan("6903", asker);
    slip.enter("PJLX", "2", asker);
    slip.save(SaveMode::Button);
    sale->open(slip.number());
    ASSERT_EQ(sell(PaidBy::Cash, 2), "");
    // The kind of invoice was chosen in the office, and neither opening nor posting at the counter
    // may put a default in its place.
    EXPECT_EQ(stored("select PJLX from XSD_ZB where ID = ?"), "2");
}

TEST_P(Checkout, ADebtIsAgreedTo) {
    sale->enterScan("6903", asker);
    asker.yes = false;
    EXPECT_EQ(sell(PaidBy::Cash, 0.5), "");
    EXPECT_FALSE(posted);
    EXPECT_EQ(asker.questions, QStringList{"有欠款，您确信要落单吗？"});
    asker.yes = true;
    EXPECT_EQ(sell(PaidBy::Cash, 0.5), "");
    // 2.00 less 0.5 is 1.5, booked to whichever customer the sale has by default. The declined
    // attempt before must have booked nothing.
    EXPECT_EQ(run->value("select YINSYE from BM_WLDW where BM = ?", {sale->head().text("DWBM")}).toDouble(),
              1.5);
}

TEST_P(Checkout, WhoHasntPaidAtTheTillPaysInTheOffice) {
    sale->enterScan("6903", asker);
    // The asker agrees by default, so the sale is posted with its 2.00 as a debt.
    ASSERT_EQ(sell(PaidBy::Cash, 0), "");
    Sale inOffice;
    inOffice.open(sale->number());
    ASSERT_EQ(unaudit(inOffice), "");
    // The office corrects the posted sale and enters the whole sum in its head. Auditing has to
    // turn it into a settlement line of 2.
    EXPECT_TRUE(inOffice.enter("SK", "2", asker));
    EXPECT_EQ(audit(inOffice), "");
    EXPECT_EQ(stored("select JSJE from XSD_JS where ID = ?").toDouble(), 2);
}

} // namespace
