/*
 * Takes goods back at the counter and checks that the money returns the way it came: in cash, to
 * the card, as a voucher or through the insurance. sell() posts a sale, copy() begins a return of
 * it in goods, and takeBack() or acceptProposal() plays the cashier in the callback of the
 * function under test. Some tests rewrite the stored payment between these steps, so that has to
 * happen before copy(). Several returns of one sale build on each other, because what earlier ones
 * gave back is no longer there to give. The last test does the same through the window with keys
 * alone.
 */
#include "core/ui/datagrid.h"
#include "counter/checkout.h"
#include "counter/counterreturnform.h"
#include "masterdata/dialogs.h"
#include "sales/salepayment.h"
#include "tests/support/documents/windowtest.h"
#include "tests/support/pickers.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/standins.h"

#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>

namespace {

// Starts with ten boxes of A1 in batch B1 at a cost of 8.5 each, and with the member 30001, who
// has 50 on a card in use.
struct CounterReturn : DocumentWindowTest {
    void SetUp() override {
        DocumentWindowTest::SetUp();
        if (IsSkipped())
            return;
        installStandins();
        FormDM->InterfaceType = "银海";
        FormDM->SalesPriceField = "YJ";
        FormDM->DefaultSettlementCode = methodOf(PaidBy::Cash);
        run->execute(
            "insert into KC_KCDTB (BMBM, CKBM, CKMC, YPBM, SCPH, KCSL, KYSL, KCJE, CBJJ, YXQX, YXQZ) "
            "values ('01', '0101', '中心仓', 'A1', 'B1', 10, 10, 85, 8.5, 730, ?)",
            {FormDM->BusinessDate.addDays(300)});
        run->execute(
            "insert into BM_WLDW (BM, MC, DWLX, CARD_YE, YUSYE) values ('30001', '张三', 3, 50, 50)");
        run->execute("insert into HY_CARD (CARD, KHBM, STATE) values ('C1', '30001', '在用')");
    }
    void TearDown() override {
        // Hooks capture locals of the test by reference, so this one mustn't outlive it.
        dialogHook = nullptr;
        CloseInsurance();
        DocumentWindowTest::TearDown();
    }

    QString methodOf(PaidBy::Kind kind) {
        return run->value("select BM from BM_JSFS where LX = ?", {int(kind)}).toString();
    }
    // Two boxes for 24.00, of which the insurance has paid the given part.
    QString sell(double insured = 0) {
        Sale sale;
        sale.options.atCounter = true;
        sale.startNew();
        sale.enterPartner("30001", false, asker);
        sale.enterScan("6901", asker);
        sale.enterScan("+2", asker);
        EXPECT_TRUE(checkOut(sale, asker, [&sale] {
            SalePayment payment(sale);
            const Row cash = payment.lines.find({{"LX", int(PaidBy::Cash)}});
            // The whole 24.00 is paid in cash, whatever insured says.
            cash.set("SK", payment.due());
            payment.amountChanged(cash);
            payment.finish();
            return true;
        }));
        // The insurance's part is written next to the posted sale, whose settlement still shows 24
        // in cash. With 16.8 insured, the customer's own part is 24 - 16.8 = 7.2.
        if (insured > 0)
            run->execute("insert into YB_JSXX (DJLX, DJID, VisitNumber, SettlementNumber, GRZF) "
                         "values ('XSD', ?, 'V1', 'S1', ?)",
                         {sale.number(), insured});
        return sale.number();
    }
    void payWith(PaidBy::Kind kind, const QString& sale, double amount) { // and the rest in cash
        // Moves a part of the payment to a second line and leaves the total alone: 6 by card turns
        // 24 in cash into 18 and 6. The sale must still have its single line, because the update
        // reaches all of them and number 2 has to be free. The member's card isn't charged.
        run->execute("update XSD_JS set JSJE = JSJE - ? where ID = ?", {amount, sale});
        run->execute("insert into XSD_JS (ID, XH, BM, MC, LX, JSJE) select ?, 2, BM, MC, LX, ? from BM_JSFS "
                     "where LX = ?",
                     {sale, amount, int(kind)});
    }
    void copy(const QString& sale) {
        // Replaces the former return, so state() and insuranceRows() speak of the new one from
        // here on. A test adds a second sale by calling copySale() on goods once more.
        goods.emplace();
        goods->options.atCounter = true;
        goods->startNew();
        goods->copySale(sale);
    }
    bool acceptProposal() {
        // The scope operator is needed because the member of the same name hides the function
        // under test. The settlement that it proposes is left as it is and only summed up in the
        // head. A refusal isn't caught here but ends the test.
        return ::takeBack(*goods, asker, [&](InsuranceRefund&) {
            const double paid = goods->settlement.sum("JSJE");
            for (const char* field : {"XJS", "EJS"})
                goods->head().set(field, paid);
            goods->head().set("WJS", goods->head().number("YJS") - paid);
            return true;
        });
    }
    // Pays the customer what the insurance leaves; answers the refusal.
    QString takeBack(PaidBy::Kind kind, double amount) {
        posted = false;
        return refusalOf([&] {
            posted = ::takeBack(*goods, asker, [&](InsuranceRefund& insurance) {
                // The refund is opened first, since its amount enters the sum below.
                insurance.open();
                // The proposal is thrown away for a single line of the given kind, which lets a
                // test pay back in a way that wasn't proposed.
                goods->settlement.removeAll();
                const Row line = goods->settlement.append();
                line.copyFrom(goods->methods().find({{"LX", int(kind)}}));
                line.set("ID", goods->number());
                line.set("XH", 1);
                line.set("JSJE", amount);
                // What the insurance takes back counts as paid: 7.2 and 16.8 make 24, and nothing
                // stays open.
                const double paid = amount + insurance.amount();
                goods->head().set("XJS", paid);
                goods->head().set("EJS", paid);
                goods->head().set("WJS", goods->head().number("YJS") - paid);
                return true;
            });
        });
    }
    QString state() { // audited, and left of the batch
        return run->value("select SH from XTD_ZB where ID = ?", {goods->number()}).toString() + " " +
               QString::number(stock("A1", "B1").number("KYSL"));
    }
    // What the insurance heard last.
    QString lastCall() const {
        return QString::fromLatin1(contentOf(FormDM->DataFolder + "/calls.txt")).trimmed().section('\n', -1);
    }
    int insuranceRows() {
        return run->value("select count(*) from YB_JSXX where DJLX = 'XTD' and DJID = ?", {goods->number()})
            .toInt();
    }
    QString text(const char* box) { return form->findChild<QLineEdit*>(box)->text(); }

    std::optional<SalesReturn> goods;
    bool posted = false;
    TFormXS_THD_POS* form = nullptr;
};
INSTANTIATE_ON_BOTH(CounterReturn);

TEST_P(CounterReturn, ASaleComesBackByItsCopy) {
    copy(sell(16.8));
    ASSERT_EQ(takeBack(PaidBy::StoredValue, 7.2), "");
    EXPECT_EQ(state(), "T 10");
    // The two boxes return at their cost of 8.5, so the stock is worth 85 again.
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 85);
    // The card held 50 and gets the customer's own 7.2. The 16.8 go back through the insurance.
    EXPECT_EQ(run->value("select CARD_YE from BM_WLDW where BM = '30001'").toDouble(), 57.2);
    EXPECT_EQ(lastCall(), "confirm B1 C1");
    EXPECT_EQ(insuranceRows(), 1);
    // Unlike other returns, this one can't be corrected any more once the insurance has confirmed
    // it.
    EXPECT_EQ(unaudit(*goods), "医保已按该单退费，不能取消审核！") << "nobody could audit it again";
    EXPECT_EQ(state(), "T 10");
}

// Whoever corrects a return has it back before the same goods are paid for again.
TEST_P(CounterReturn, AShiftsRefundIsNotPaidTwice) {
    const QString sale = sell();
    copy(sale);
    ASSERT_EQ(takeBack(PaidBy::Cash, 24), "");
    // The cash of the first return has left with the shift. Unauditing it afterwards makes the
    // goods returnable again, but not the money.
    run->execute("update XTD_ZB set ID_JBD = 'J1', EJS = XJS");
    SalesReturn first;
    first.open(goods->number());
    first.post(Posting::Unaudit, asker);
    copy(sale);
    // A second return of the same sale would pay the 24 again, so it is refused while the first is
    // open for correction. The first itself can still be audited.
    EXPECT_TRUE(takeBack(PaidBy::Cash, 24).contains("退款已交班"));
    first.post(Posting::Audit, asker);
    EXPECT_TRUE(first.isAudited());
}

// What wasn't paid in money isn't paid out in money.
TEST_P(CounterReturn, MoneyComesBackTheWayItWasPaid) {
    const QString sale = sell();
    payWith(PaidBy::StoredValue, sale, 6);
    copy(sale);
    // 18 of the 24 were paid in cash, so that is the most that can leave the drawer.
    EXPECT_TRUE(takeBack(PaidBy::Cash, 24).contains("不能退成现金"));
    QString proposed;
    // Notes kind and amount of each proposed line and then declines, so that the same return can
    // be tried again with other quantities.
    const auto giveUp = [&](InsuranceRefund&) {
        for (int i = 0; i < goods->settlement.count(); ++i)
            proposed += goods->settlement.at(i).text("LX") + " " + goods->settlement.at(i).text("JSJE") + " ";
        return false;
    };
    EXPECT_FALSE(::takeBack(*goods, asker, giveUp));
    EXPECT_TRUE(goods->enter(goods->lines.at(0), "XS", "1", asker));
    EXPECT_FALSE(::takeBack(*goods, asker, giveUp));
    // Both boxes give 18 in cash and 6 to the card. One box is half of the sale and gives half of
    // each, 9 and 3.
    EXPECT_EQ(proposed, "0 18 2 6 0 9 2 3 ");
}

// Cashiers hand out what the window shows as due.
TEST_P(CounterReturn, NobodyIsOwedTheRestUnasked) {
    copy(sell());
    asker.yes = false;
    // 24 - 2.4 leaves 21.6, which is asked about and declined. Paying the full 24 raises no
    // question, so it is posted although the asker still says no.
    EXPECT_EQ(takeBack(PaidBy::Cash, 2.4), "");
    EXPECT_FALSE(posted);
    EXPECT_EQ(asker.questions, QStringList("[张三]还有21.6元没有退还，您确信要审核吗？"));
    EXPECT_EQ(takeBack(PaidBy::Cash, 24), "");
    EXPECT_TRUE(posted) << asker.questions.join('\n').toStdString();
}

TEST_P(CounterReturn, WhatComesBackWithOtherSalesIsPaidBackAsItWasPaid) {
    const QString byCard = sell(), inCash = sell();
    payWith(PaidBy::StoredValue, byCard, 12);
    copy(byCard);
    // One box of the mixed sale comes back with both boxes of the other, and its second box
    // follows in a return of its own.
    type(*goods, goods->lines.at(0), "XS", "1");
    goods->copySale(inCash);
    ASSERT_TRUE(acceptProposal());
    copy(byCard);
    ASSERT_TRUE(acceptProposal());
    const auto paidBack = [&](PaidBy::Kind kind) {
        return run->value("select sum(JSJE) from XTD_JS where LX = ?", {int(kind)}).toDouble();
    };
    // Over both returns 48 are paid back. The card gets the 12 that it had paid, neither more
    // because of the cash sale nor less through rounding.
    EXPECT_EQ(paidBack(PaidBy::StoredValue), 12);
    EXPECT_EQ(paidBack(PaidBy::Cash), 36);
}

TEST_P(CounterReturn, EachOfTwoSalesGetsBackWhatItWasPaidWith) {
    const QString byCard = sell(), inCash = sell(); // two boxes for 24 each
    payWith(PaidBy::StoredValue, byCard, 24);
    // payWith() has brought the cash line down to 0. Without it the sale is paid by card alone.
    run->execute("delete from XSD_JS where LX = 0 and ID = ?", {byCard});
    copy(byCard);
    goods->copySale(inCash);
    type(*goods, goods->lines.at(1), "XS", "1");
    ASSERT_TRUE(acceptProposal());
    const QString paidBack = "select LX, sum(JSJE) from XTD_JS group by LX order by LX";
    // Both boxes of the card sale give 24 to the card and one box of the other gives 12 in cash.
    // Sharing the 36 out over the 48 paid would give 18 each, which is wrong for both.
    EXPECT_EQ(linesOf(*FormDM->MainConnection, paidBack), "0 12\n2 24");
    copy(inCash);
    ASSERT_TRUE(acceptProposal());
    EXPECT_EQ(linesOf(*FormDM->MainConnection, paidBack), "0 24\n2 24");
}

// What both had left is no longer the same money.
TEST_P(CounterReturn, WhatIsLeftOfTwoSalesIsPaidBackAsEachWasPaid) {
    const QString byCard = sell(), inCash = sell(); // two boxes for 24 each
    payWith(PaidBy::StoredValue, byCard, 24);
    run->execute("delete from XSD_JS where LX = 0 and ID = ?", {byCard});
    copy(byCard);
    type(*goods, goods->lines.at(0), "XS", "1");
    goods->copySale(inCash);
    type(*goods, goods->lines.at(1), "XS", "1");
    ASSERT_TRUE(acceptProposal());
    const QString paidBack = "select LX, sum(JSJE) from XTD_JS group by LX order by LX";
    // One box of each sale makes 12 in cash and 12 by card. The next return has to know which sale
    // these belong to.
    EXPECT_EQ(linesOf(*FormDM->MainConnection, paidBack), "0 12\n2 12");
    copy(inCash);
    ASSERT_TRUE(acceptProposal());
    EXPECT_EQ(linesOf(*FormDM->MainConnection, paidBack), "0 24\n2 12");
    copy(byCard);
    // The box that is left was paid by card, and the cash of the other sale can't be used for it.
    // The refused return stays usable, and its proposal is then accepted.
    EXPECT_TRUE(takeBack(PaidBy::Cash, 12).contains("不能退成现金"));
    ASSERT_TRUE(acceptProposal());
    EXPECT_EQ(linesOf(*FormDM->MainConnection, paidBack), "0 24\n2 24");
}

TEST_P(CounterReturn, WhatAReceiptWroteDownWasNotPaid) {
    const QString sale = sell(); // 6 of 24 by card, 17 later, and 1 was let off
    payWith(PaidBy::StoredValue, sale, 6);
    // Leaves 6 by card as the only payment in the sale itself. The receipt below settles the other
    // 18, of which 17 was money and 1 was written off.
    run->execute("delete from XSD_JS where LX = 0");
    run->execute("update XSD_ZB set XJS = 6");
    run->execute("insert into SKD_ZB (ID, SH, ZJE, TJE) values ('S1', 'T', 17, 1)");
    run->execute("insert into SKD_MX (ID, XH, DJLX, DJID, XJS) values ('S1', 1, 'XSD', ?, 18)", {sale});
    copy(sale);
    ASSERT_TRUE(acceptProposal());
    // Just 23 of the 24 were ever paid, so the 1 that was let off isn't proposed.
    EXPECT_EQ(linesOf(*FormDM->MainConnection, "select LX, JSJE from XTD_JS order by LX"), "0 17\n2 6");
}

TEST_P(CounterReturn, AVoucherServesAgainOnceItsSaleHasComeBack) {
    const QString sale = sell(); // two boxes for 24
    run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
    run->execute("insert into DJQ_MX (PH, HM, ZT, ID) values ('V', 'V1', 1, ?), ('V', 'V2', 1, ?)",
                 {sale, sale});
    payWith(PaidBy::Voucher, sale, 9.99); // which has no half
    // Both voucher numbers stand in one settlement line, separated by a comma, so a return has to
    // decide how many of them its share sets free.
    run->execute("update XSD_JS set PH = 'V1,V2' where LX = 4");
    const auto unused = [&] { return run->value("select count(*) from DJQ_MX where ZT = 0").toInt(); };
    // Each round returns one of the two boxes. The first frees one voucher and the second the
    // other, in spite of the odd cent in 9.99.
    for (const int expected : {1, 2}) {
        copy(sale);
        ASSERT_TRUE(goods->enter(goods->lines.at(0), "XS", "1", asker));
        ASSERT_TRUE(acceptProposal());
        EXPECT_EQ(unused(), expected);
    }
    ASSERT_EQ(unaudit(*goods), "");
    // Unauditing the second return takes back the voucher that it had freed and leaves the one of
    // the first return alone.
    EXPECT_EQ(unused(), 1);
}

// Two sales that came back together, and whose returns the office then corrects one after the other.
TEST_P(CounterReturn, AVoucherOutlastsTheCorrectionOfReturns) {
    const QString first = sell(), second = sell();
    run->execute("insert into DJQ_ZB (PH, MZ) values ('V', 5)");
    // Each sale gets a voucher of its own for 5 of its 24, the rest staying in cash.
    for (const auto& [sale, voucher] : {std::pair(first, "V1"), {second, "V2"}}) {
        run->execute("insert into DJQ_MX (PH, HM, ZT, ID) values ('V', ?, 1, ?)", {voucher, sale});
        payWith(PaidBy::Voucher, sale, 5);
        run->execute("update XSD_JS set PH = ? where ID = ? and LX = 4", {voucher, sale});
    }
    // The first return holds one box of the first sale and both of the second; the other holds the
    // box that is left. The voucher of the first sale therefore depends on both.
    copy(first);
    type(*goods, goods->lines.at(0), "XS", "1");
    goods->copySale(second);
    ASSERT_TRUE(acceptProposal());
    const QString together = goods->number();
    copy(first);
    ASSERT_TRUE(acceptProposal());
    const QStringList returns{together, goods->number()};
    // Both returns are unaudited before either is audited again, so the first audit happens while
    // the other is still open. Whatever the order, both vouchers must be free at the end.
    for (const bool isCorrected : {false, true})
        for (const QString& number : returns) {
            SalesReturn back;
            back.open(number);
            EXPECT_EQ(isCorrected ? audit(back) : unaudit(back), "");
        }
    EXPECT_EQ(run->value("select count(*) from DJQ_MX where ZT = 0").toInt(), 2);
}

TEST_P(CounterReturn, ACorrectedReturnPaysBackAsItDid) {
    const QString byCard = sell(), inCash = sell();
    payWith(PaidBy::StoredValue, byCard, 12);
    copy(inCash);
    type(*goods, goods->lines.at(0), "XS", "1");
    ASSERT_TRUE(acceptProposal());
    const QString first = goods->number();
    copy(inCash);
    goods->copySale(byCard);
    // The second return mixes the cash that is left of one sale with half of the other, which was
    // paid half by card.
    type(*goods, goods->lines.at(1), "XS", "1"); // whose money can't be told from the other's any more
    ASSERT_TRUE(acceptProposal());
    SalesReturn back;
    back.open(first);
    ASSERT_EQ(unaudit(back), "");
    // Auditing must accept the 12 in cash that were stored with the first return, without judging
    // them by what the later one has mixed.
    EXPECT_EQ(audit(back), "");
}

TEST_P(CounterReturn, WhatTheInsuranceSettledComesBackAlone) {
    copy(sell(16.8));
    goods->copySale(sell());
    // A return that mixes an insured sale with another is refused, even though the latter was paid
    // in plain cash.
    EXPECT_TRUE(takeBack(PaidBy::Cash, 7.2).contains("单独退货"));

    copy(sell(16.8));
    double proposed = 0;
    ::takeBack(*goods, asker, [&](InsuranceRefund&) {
        proposed = goods->settlement.sum("JSJE");
        return false;
    });
    EXPECT_EQ(proposed, 7.2) << "what she paid herself";
    type(*goods, goods->lines.at(0), "XS", "1");
    // One box is worth 12, less than the 16.8 that the insurance would take back, so such a sale
    // has to return whole.
    EXPECT_TRUE(takeBack(PaidBy::Cash, 0).contains("只能整笔退回"));
    const QString partlyPaid = sell(10);
    // Only 14 of the 24 count as paid here. One box is refused, although the same box of a fully
    // paid sale with 10 insured is accepted in WhatTheInsuranceLeftComesBackInMoney.
    run->execute("update XSD_ZB set XJS = 14, EJS = 14, WJS = 10 where ID = ?", {partlyPaid});
    copy(partlyPaid);
    type(*goods, goods->lines.at(0), "XS", "1");
    EXPECT_TRUE(takeBack(PaidBy::Cash, 0).contains("只能整笔退回")) << "he paid 2 of it";

    // Without atCounter the return is audited as in the office, where no insurance refund is
    // opened, so it has to be refused.
    SalesReturn inOffice;
    inOffice.startNew();
    inOffice.copySale(sell(16.8));
    EXPECT_TRUE(audit(inOffice).contains("前台退货")) << "nobody would tell the insurance";
}

TEST_P(CounterReturn, WhateverStopsItLeavesItStoredAndCancelsTheInsurance) {
    const QString sale = sell(16.8);
    // Three ways to fail after the refund was opened. The -16.8 cancels out what the insurance
    // gives, so that the sum paid is 0 and the question comes up. Damage and repair are left empty
    // where the tables needn't change.
    const struct {
        const char *because, *refusal;
        PaidBy::Kind kind;
        double amount;
        const char *damage, *repair;
    } stops[] = {
        {"nothing is paid", "", PaidBy::Cash, -16.8, "", ""},
        {"the card is lost", "该会员卡号已挂失！", PaidBy::StoredValue, 7.2,
         "update HY_CARD set STATE = '挂失'", "update HY_CARD set STATE = '在用'"},
        {"the posting fails", "[客户编码]的值[30001]不存在！", PaidBy::Cash, 7.2,
         "update BM_WLDW set BM = '3000X' where BM = '30001'",
         "update BM_WLDW set BM = '30001' where BM = '3000X'"},
    };
    for (const auto& stop : stops) {
        // A fresh copy in each round. The returns of the former rounds stay stored but unposted,
        // and don't use up the goods.
        copy(sale);
        if (*stop.damage)
            run->execute(stop.damage);
        asker.yes = false;
        EXPECT_EQ(takeBack(stop.kind, stop.amount), stop.refusal) << stop.because;
        EXPECT_FALSE(posted) << stop.because;
        // Stored but not audited, with the 8 boxes in stock that the sale had left of 10.
        EXPECT_EQ(state(), "F 8") << stop.because;
        // The insurance was told of the refund before the failure, so it has to hear of the
        // cancellation, and no row may claim a refund.
        EXPECT_EQ(lastCall(), "cancel B1") << stop.because;
        EXPECT_EQ(insuranceRows(), 0) << stop.because;
        if (*stop.repair)
            run->execute(stop.repair);
    }
    EXPECT_EQ(asker.questions, QStringList{"您确信[本次现付]为零吗？"});
    // After the repair the return of the last round is simply tried again, which opens a new
    // refund in place of the cancelled one.
    EXPECT_EQ(takeBack(PaidBy::Cash, 7.2), "") << "the last one goes through after all";
    EXPECT_EQ(state(), "T 10");
    EXPECT_EQ(lastCall(), "confirm B1 C1");
    EXPECT_EQ(insuranceRows(), 1);
}

// It takes back all that it paid with the first part of the goods.
TEST_P(CounterReturn, WhatTheInsuranceLeftComesBackInMoney) {
    const QString sale = sell(10);
    copy(sale);
    type(*goods, goods->lines.at(0), "XS", "1");
    // One box is worth 12. The insurance takes back its whole 10 and 2 are left for the customer.
    ASSERT_EQ(takeBack(PaidBy::Cash, 2), "");
    EXPECT_EQ(insuranceRows(), 1);
    // Remembered so that the second return can be shown to send nothing at all, not even a
    // cancellation.
    const QByteArray heard = contentOf(FormDM->DataFolder + "/calls.txt");

    copy(sale);
    // The insurance has nothing left in this sale, so the second box is worth its full 12 in cash,
    // although takeBack() opens the refund as before.
    ASSERT_EQ(takeBack(PaidBy::Cash, 12), "");
    EXPECT_EQ(state(), "T 10");
    EXPECT_EQ(insuranceRows(), 0);
    EXPECT_EQ(contentOf(FormDM->DataFolder + "/calls.txt"), heard);
}

TEST_P(CounterReturn, TheCashierNeedsNoMouse) {
    const QString sale = sell();
    show(form = new TFormXS_THD_POS(nullptr));
    form->begin({});
    // Kept because the window moves on to another return after posting.
    const QString number = text("Edit_ID");
    // Has to be in place before the key is pressed, because the dialog runs until something
    // answers it.
    dialogHook = [&](QDialog& dialog) { answerPicker(dialog, {sale}); };
    press(Qt::Key_K, Qt::AltModifier);
    // The picker was the active window. The form has to become it again, or the next keys would
    // miss it.
    QApplication::setActiveWindow(form);
    EXPECT_EQ(text("DBEdit_YS"), "24.00");

    // Answers the refund dialog: 24 is typed into its grid, then OK is clicked.
    dialogHook = [](QDialog& dialog) {
        QTest::keyClicks(dialog.findChild<DataGrid*>(), "24");
        dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    };
    form->findChild<QLineEdit*>("Edit_Codebar")->setFocus();
    // Return in the empty barcode field ends the entry and leads to the refund.
    press(Qt::Key_Return);
    // The focus moves while events are processed, so it is waited for. Space would press the wrong
    // widget before that.
    QTRY_COMPARE(QApplication::focusWidget()->objectName(), QString("btOK"));
    press(Qt::Key_Space);
    EXPECT_EQ(lastSaid(), "审核成功！");
    EXPECT_EQ(run->value("select JSJE from XTD_JS where ID = ?", {number}).toDouble(), 24);
    // After the posting the window shows a new number, ready for the next customer.
    EXPECT_NE(text("Edit_ID"), number);

    // An audited return is opened for reading: it can't be confirmed again, but the refund can
    // still be looked at.
    form->begin(number);
    EXPECT_FALSE(form->findChild<QPushButton*>("btOK")->isEnabled());
    EXPECT_TRUE(form->findChild<QPushButton*>("btAssignJE")->isEnabled());

    // Whoever gives a return up leaves nothing behind.
    form->setAttribute(Qt::WA_DeleteOnClose, false);
    form->begin({});
    const QString givenUp = text("Edit_ID");
    form->findChild<QLineEdit*>("Edit_Codebar")->setFocus();
    enter("6901");
    messageBoxHook = [](const QString&, QMessageBox::StandardButtons) { return QMessageBox::Yes; };
    // Escape asks first, which the hook above answers with yes, and then closes the window. Since
    // deletion on close is switched off, form stays valid for the fixture.
    press(Qt::Key_Escape);
    EXPECT_FALSE(run->value("select 1 from XTD_ZB where ID = ?", {givenUp}).isValid());
}

} // namespace
