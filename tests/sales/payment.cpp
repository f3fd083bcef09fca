/*
 * Tests how the amount due on a sale is divided among cash, deposits, vouchers, points, phone
 * payments and the insurance, first by calls to SalePayment and then by keys in its dialog. The
 * fixture makes a sale without lines, sets its amount directly and replaces the outside services
 * by lambdas that can refuse or lose their answer. Amounts that are typed reach the sale with
 * finish, whereas money taken by phone or insurance is stored at once. A request is stored before
 * its answer is known, so a sale opened again can tell that one is still open and has to be
 * cleared up first.
 */
#include "core/data/doubt.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "sales/salepaymentform.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <QDialog>
#include <QTest>

namespace {

// Each full threshold that is spent allows one deductible: with {100, 10}, an amount of 250 allows
// 20.
struct Tier {
    double threshold, deductible;
};

TEST(Vouchers, AreOfferedByWhatTheCustomerSpends) {
    // Without tiers the whole amount may be paid by voucher, less nonDiscountable if Z is ticked:
    // 250.5 - 50 = 200.5. With {100, 10}, 250 allows 20, and the hint names the 50 still missing
    // for the third step; exactly 200 gets no such hint. The highest tier reached decides alone,
    // so {200, 0} takes away what the first tier would allow.
    struct {
        QString options; // letters of the ticked ones
        QList<Tier> tiers;
        double amount, nonDiscountable;
        bool isMember, open;
        double limit;
        QString hint;
    } cases[] = {
        {"", {}, 250, 0, true, false, 0, ""},
        {"Q", {}, 250, 0, false, true, 250, "消费已满250元，可抵扣代金券250元。"},
        {"QZ", {}, 250.5, 50, false, true, 200.5, "消费已满200.5元，可抵扣代金券200.5元。"},
        {"QH", {}, 250, 0, false, false, 0, ""},
        {"Q", {{100, 10}}, 99.99, 0, false, true, 0, ""},
        {"Q",
         {{100, 10}},
         250,
         0,
         false,
         true,
         20,
         "消费已满250元，可抵扣代金券20元。若再消费50元，即可抵扣代金券30元。"},
        {"Q", {{100, 10}}, 200, 0, false, true, 20, "消费已满200元，可抵扣代金券20元。"},
        {"Q",
         {{100, 10}},
         286.1,
         0,
         false,
         true,
         20,
         "消费已满286.1元，可抵扣代金券20元。若再消费13.9元，即可抵扣代金券30元。"},
        // The next tier comes before the next multiple.
        {"Q",
         {{100, 10}, {280, 50}},
         250,
         0,
         false,
         true,
         20,
         "消费已满250元，可抵扣代金券20元。若再消费30元，即可抵扣代金券50元。"},
        {"Q", {{100, 10}, {200, 0}}, 250, 0, false, true, 0, ""},
        {"Q", {{0.1, 0.05}}, 0.3, 0, false, true, 0.15, "消费已满0.3元，可抵扣代金券0.15元。"},
    };
    // In the last case 0.3 / 0.1 is slightly less than 3 in doubles. Plain truncation would count
    // two steps and allow 0.1 instead of 0.15.
    for (const auto& is : cases) {
        Dataset table = Dataset::ofTable("GG_XTBL");
        const Row options = table.append();
        options.set("DJQ_QY", is.options.contains('Q'));
        options.set("DJQ_DZ", is.options.contains('Z'));
        options.set("DJQ_HY", is.options.contains('H'));
        // The columns count from 1 and the list from 0. Tiers that a case does not name stay
        // unset.
        for (int tier = 1; tier <= is.tiers.size(); ++tier) {
            options.set(QString("DJQ_MZJE%1").arg(tier), is.tiers[tier - 1].threshold);
            options.set(QString("DJQ_DKJE%1").arg(tier), is.tiers[tier - 1].deductible);
        }
        const VoucherOffer offer = offeredVouchers(options, is.amount, is.nonDiscountable, is.isMember);
        const std::string which = is.hint.toStdString() + " of " + std::to_string(is.amount);
        EXPECT_EQ(offer.open, is.open) << which;
        EXPECT_DOUBLE_EQ(offer.limit, is.limit) << which;
        EXPECT_EQ(offer.hint, is.hint);
    }
}

// A sale of 100 that somebody pays.
struct Payment : DocumentTest {
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        FormDM->DefaultSettlementCode = "01";
        run->execute("insert into BM_WLDW (BM, MC, DWLX) values ('M1', '张三', 3)");
        run->execute("update GG_XTBL set DX = 100, DJQ_QY = 'T', DJQ_BH = 'F'");
        // The vouchers of A begin and end on the business date, so they can only be used if both
        // bounds are inclusive.
        run->execute("insert into DJQ_ZB (PH, MZ, QQ, ZQ) values ('A', 50, ?, ?)",
                     {FormDM->BusinessDate, FormDM->BusinessDate});
        for (const char* number : {"A1", "A2", "A3"})
            run->execute("insert into DJQ_MX (PH, HM) values ('A', ?)", {number});
        sale.emplace();
        sale->options.atCounter = true;
        begin();
    }
    void TearDown() override {
        sale.reset();
        DocumentTest::TearDown();
    }
    void begin(double due = 100, double points = 0) {
        // The amounts are written straight into the head after the customer is entered, as there
        // are no lines to add up. The points are stored before that, so that the sale meets the
        // new number.
        sale->startNew();
        run->execute("update BM_WLDW set SYJF = ? where BM = 'M1'", {points});
        sale->enterPartner("M1", false, asker);
        sale->head().set("YJS", due);
        sale->head().set("ZHJ", due);
    }
    SalePayment payment() {
        PaymentServices services;
        // Keeping Open comes first, so stored records what the database holds while money is about
        // to move. A lost answer throws right after that and leaves the request open; a refusal is
        // first kept as Refused and then thrown. The lambdas capture the fixture, so a test can
        // still change refusal or isLost once the payment exists.
        services.payByPhone = [this](int, double, const PaymentServices::Keep& keep) {
            keep(PaymentServices::Open);
            stored << storedRequest();
            if (isLost)
                throw LostAnswer("?");
            keep(refusal.isEmpty() ? PaymentServices::Paid : PaymentServices::Refused);
            if (!refusal.isEmpty())
                throw Failure(refusal);
            return true;
        };
        services.settleInsurance = [this](const Row& answer, const std::function<void()>& keep) {
            // As with the phone, the request is kept before the answer, so that a lost one can be
            // looked up later. The amounts come only with settled.
            answer.set("PersonCode", "P1");
            keep();
            stored << storedRequest();
            if (isLost)
                throw LostAnswer("?");
            if (!refusal.isEmpty())
                throw Failure(refusal);
            answer.set("SettlementNumber", "J1");
            settled(answer);
        };
        services.findSettlement = [this](const Row& answer) {
            // The amounts are filled in either way; only the returned value tells whether the
            // settlement was found.
            settled(answer);
            return isSettled;
        };
        return SalePayment(*sale, services);
    }
    static void settled(const Row& answer) {
        // Of a sale of 100, 50 + 20 = 70 go on the insurance line, and the 30 in ZFZF are left for
        // the customer.
        answer.set("TCZF", 50);
        answer.set("GRZF", 20);
        answer.set("ZFZF", 30);
    }
    // As every other till sees it.
    QString storedRequest() {
        // Read from the table and not from sale, so it shows what was really written. A null
        // counts as 0.
        return run->value("select coalesce(QQJE, 0) from XSD_ZB where ID = ?", {sale->number()}).toString();
    }
    QString paid() const { return shown(sale->settlement); }
    QString storedLines() const {
        Dataset lines;
        lines.open(*FormDM->MainConnection, "XSD_JS", "ID = ?", {sale->number()}, "XH");
        return shown(lines);
    }
    static QString type(SalePayment& payment, int kind, double amount) {
        const Row line = payment.lines.find({{"LX", kind}});
        return refusalOf([&] {
            // checkAmount throws before the line is touched, so a refused amount leaves the
            // earlier one in place. amountChanged comes last because it is told of a change
            // already made.
            payment.checkAmount(line, amount);
            line.set("SK", amount);
            payment.amountChanged(line);
        });
    }
    // "1 现金 150-50" is the first line: 150 received, 50 given back.
    static QString shown(const Dataset& lines) {
        QStringList texts;
        for (int i = 0; i < lines.count(); ++i) {
            const RowView line = lines.at(i);
            QString text = line.text("XH") + " " + line.text("MC") + " " + line.text("SK");
            if (line.number("ZL") != 0)
                text += "-" + line.text("ZL");
            // Comparing two settlements therefore also checks that each line counts for what was
            // received less the change.
            EXPECT_EQ(line.number("JSJE"), line.number("SK") - line.number("ZL"));
            texts << text;
        }
        return texts.join(", ");
    }

    std::optional<Sale> sale;
    QStringList stored; // the requests when somebody else was about to take money
    QString refusal;
    bool isLost = false, isSettled = false;
};
INSTANTIATE_ON_BOTH(Payment);

TEST_P(Payment, IsSplitOverTheMethods) {
    using namespace PaidBy;
    // Only cash may go beyond what is due: a deposit of 80 and 50 in cash give 30 back. A line
    // typed back to 0 disappears, two lines make the method 多帐户, and a sale of 0 has no line but
    // still a method. As doubles, 0.1 + 0.2 is not exactly 0.3, so the open amount only comes to 0
    // if it is rounded.
    struct {
        double due;
        QList<std::pair<int, double>> typed;
        QString settlement, method;
        double open;
    } cases[] = {
        {100, {{Cash, 150}}, "1 现金 150-50", "现金", 0},
        {100, {{Deposit, 80}, {Cash, 50}}, "1 现金 50-30, 2 存款 80", "多帐户", 0},
        {100, {{Cash, 20}}, "1 现金 20", "现金", 80},
        {100, {{Cash, 20}, {Cash, 0}, {Deposit, 100}}, "1 存款 100", "存款", 0},
        {100, {{Deposit, 100}, {Cash, 5}}, "1 现金 5-5, 2 存款 100", "多帐户", 0},
        {0.3, {{Deposit, 0.1}, {Cash, 0.2}}, "1 现金 0.2, 2 存款 0.1", "多帐户", 0},
        {0, {}, "", "现金", 0},
    };
    for (const auto& is : cases) {
        begin(is.due);
        SalePayment payment = this->payment();
        for (const auto& [kind, amount] : is.typed)
            EXPECT_EQ(type(payment, kind, amount), "");
        payment.finish();
        EXPECT_EQ(paid(), is.settlement);
        const RowView head = sale->head();
        EXPECT_EQ(head.text("JSFSMC"), is.method) << is.settlement.toStdString();
        EXPECT_EQ(head.number("WJS"), is.open) << is.settlement.toStdString();
        // What is not open counts as settled: 20 in cash for 100 gives 20 here and 80 in WJS.
        EXPECT_EQ(head.number("XJS"), is.due - is.open);
        EXPECT_EQ(head.number("ZL"), sale->settlement.sum("ZL"));
    }
}

TEST_P(Payment, RefusesWhatOnlyCashMayDo) {
    using namespace PaidBy;
    const QString typed = "当前结算方式不能直接输入[收款]！";
    SalePayment counter = payment();
    EXPECT_EQ(type(counter, Deposit, 100.01), "当前结算方式的[收款]不能大于[应收金额]！");
    EXPECT_EQ(type(counter, Alipay, 30), typed);
    EXPECT_EQ(type(counter, Voucher, 30), typed);
    EXPECT_EQ(refusalOf([&] {
                  counter.checkNumber(counter.lines.find({{"LX", Voucher}}));
              }),
              "不能在[票据号码]中直接填写代金券的号码！");
    // The 80 stay on their line until finish. Together with the 30 on the insurance card they make
    // 110 without cash for a sale of 100, which only shows once the lines are added up.
    type(counter, Deposit, 80);
    EXPECT_EQ(type(counter, StoredValue, 30), "卡中没有足够的金额支付！");
    EXPECT_EQ(type(counter, Points, 30), "没有足够的[剩余积分]兑现！");
    FormDM->PointsPerCashUnit = 0;
    EXPECT_EQ(type(counter, Points, 30), "系统中没有设置积分兑现金的比例，不能使用[积分兑现金]结算方式！");
    EXPECT_EQ(type(counter, Cash, 1020002), "[收款]远大于[应收金额]，请核对！");
    type(counter, InsuranceCard, 30);
    EXPECT_EQ(refusalOf([&] { counter.finish(); }),
              "所有非现金的[结算方式]，其[实收]合计不能大于[应收金额]！");
    // Giving up takes none of the typed lines over, so all 100 are open.
    counter.abandon();
    EXPECT_EQ(paid(), "");
    EXPECT_EQ(sale->head().number("WJS"), 100);

    // With DJQ_BH set, vouchers are typed as an amount instead of being added by number. 100 holds
    // two steps of 50, which allow 2 × 10 = 20.
    run->execute("update GG_XTBL set DJQ_BH = 'T', DJQ_MZJE1 = 50, DJQ_DKJE1 = 10");
    FormDM->Renew();
    SalePayment byAmount = payment();
    EXPECT_EQ(type(byAmount, Voucher, 20.5), "当前结算方式的[收款]不能大于可抵扣代金券金额(20)！");
    EXPECT_EQ(type(byAmount, Voucher, 20), "");

    // Away from the counter, the amount of a phone payment may be typed, and typed again, until
    // SKSR is cleared on its line.
    sale->options.atCounter = false;
    SalePayment slip = payment();
    EXPECT_EQ(type(slip, Alipay, 20), "");
    EXPECT_EQ(type(slip, Alipay, 30), "");
    slip.lines.find({{"LX", Alipay}}).set("SKSR", false);
    EXPECT_EQ(type(slip, Alipay, 20), typed) << "the till has asked for it";
    slip.finish();
    EXPECT_EQ(sale->head().text("JSFSBM"), "01") << "the back office has chosen the method itself";
}

TEST_P(Payment, VouchersAreTakenOnceAndUpToTheirLimit) {
    begin(80);
    SalePayment payment = this->payment();
    const auto add = [&](const QString& number) { return refusalOf([&] { payment.addVoucher(number); }); };
    // B starts a day late and has no end, C ended a day ago and has no start, and A9 is marked as
    // used. Each is refused for its own reason.
    run->execute("insert into DJQ_ZB (PH, MZ, QQ, ZQ) values ('B', 50, ?, null), ('C', 50, null, ?)",
                 {FormDM->BusinessDate.addDays(1), FormDM->BusinessDate.addDays(-1)});
    run->execute("insert into DJQ_MX (PH, HM, ZT) values ('B', 'B1', 0), ('C', 'C1', 0), ('A', 'A9', 1)");
    // The second voucher goes beyond the 80 due and counts for 30 only. Nothing is open after
    // that, so a third is refused. Upper and lower case make no difference, and a quote is just
    // part of the number looked up.
    EXPECT_EQ(add("A1"), "");
    EXPECT_EQ(add("a1"), "代金券编号(a1)已使用！");
    EXPECT_EQ(add("A2"), "");
    EXPECT_EQ(add("A3"), "[代金券]用多了！");
    EXPECT_EQ(add("A9"), "代金券编号(A9)已使用！");
    EXPECT_EQ(add("B1"), "代金券编号(B1)尚未到使用期！");
    EXPECT_EQ(add("C1"), "代金券编号(C1)已过期！");
    EXPECT_EQ(add("' or 1=1"), "代金券编号(' or 1=1)不存在！");
    payment.finish();
    EXPECT_EQ(paid(), "1 代金券 80");
    EXPECT_EQ(sale->settlement.at(0).text("PH"), "A1,A2");
}

TEST_P(Payment, PointsPayWhatTheyAreWorth) {
    // 100 points are worth 1, so 500 pay 5 of the 12.34. Out of 5000, only the 1234 that are
    // needed get used.
    begin(12.34, 500);
    SalePayment few = payment();
    EXPECT_EQ(few.payWithPoints(), 500);
    EXPECT_EQ(few.received(), 5);
    begin(12.34, 5000);
    SalePayment many = payment();
    EXPECT_EQ(many.payWithPoints(), 1234);
    EXPECT_EQ(many.open(), 0);
    // Typing another amount clears the points counted for the old one, which no longer belong to
    // it.
    type(many, PaidBy::Points, 10);
    EXPECT_TRUE(many.lines.find({{"LX", PaidBy::Points}}).isEmpty("DXJF")) << "counted anew at the posting";
    begin(12.34, 0);
    EXPECT_FALSE(payment().takesPoints());
    // 499.6 points are worth 4.996, which rounds to the 5 due. The customer gives the points he
    // has and not the 500 that 5 would cost.
    begin(5, 499.6);
    EXPECT_EQ(payment().payWithPoints(), 499.6) << "worth as much, when it is rounded";
}

TEST_P(Payment, PointsAndVouchersLeaveEachOtherWhatIsPaid) {
    begin(100, 20000);
    // The voucher covers 50, so 5000 of the 20000 points are enough for the rest.
    SalePayment voucherFirst = payment();
    voucherFirst.addVoucher("A1");
    EXPECT_EQ(voucherFirst.payWithPoints(), 5000);
    EXPECT_EQ(voucherFirst.open(), 0);

    begin(100, 7000);
    SalePayment pointsFirst = payment();
    // Points for 70 and a voucher cut to the remaining 30 cover the sale, so all of the cash is
    // change.
    type(pointsFirst, PaidBy::Cash, 100); // which he takes back
    EXPECT_EQ(pointsFirst.payWithPoints(), 7000);
    pointsFirst.addVoucher("A1");
    EXPECT_EQ(pointsFirst.change(), 100);
    EXPECT_EQ(pointsFirst.open(), 0);
}

TEST_P(Payment, BeginsWhereAnAmountCanBeTyped) {
    // The default method here is one whose amount cannot be typed at the counter, so usualLine has
    // to fall back on cash.
    FormDM->DefaultSettlementCode = run->value("select BM from BM_JSFS where LX = 6").toString();
    begin();
    EXPECT_EQ(payment().usualLine().integer("LX"), PaidBy::Cash);
}

TEST_P(Payment, WhoPaysByPhoneAfterAllGetsHisCashBack) {
    SalePayment payment = this->payment();
    // Cash that already covers the sale gives way as a whole: the phone is asked for 100, and all
    // 150 go back. A smaller sum, such as the 30 in the next test, is kept and only the rest is
    // asked for.
    type(payment, PaidBy::Cash, 150);
    EXPECT_TRUE(payment.payByPhone(PaidBy::WeChatPay));
    EXPECT_EQ(payment.change(), 150);
    EXPECT_EQ(stored, QStringList("100"));
}

TEST_P(Payment, MoneyTakenByPhoneIsNeverForgotten) {
    using namespace PaidBy;
    SalePayment payment = this->payment();
    type(payment, Cash, 30);
    // A refused request has to be closed again, or it would block the next method. Both requests
    // are for 100 - 30 = 70.
    refusal = "余额不足";
    EXPECT_EQ(refusalOf([&] { payment.payByPhone(WeChatPay); }), "余额不足");
    refusal.clear();
    EXPECT_TRUE(payment.payByPhone(Alipay));
    EXPECT_EQ(stored, QStringList({"70", "70"}));
    EXPECT_EQ(storedRequest(), "0");
    // The phone payment is written without waiting for finish, while the 30 in cash are not. reset
    // and abandon therefore cannot make it disappear.
    EXPECT_EQ(storedLines(), "1 支付宝支付 70");
    EXPECT_EQ(run->value("select WJS from XSD_ZB where ID = ?", {sale->number()}).toDouble(), 30);
    payment.reset();
    EXPECT_EQ(payment.received(), 70);
    payment.abandon();
    EXPECT_EQ(paid(), "1 支付宝支付 70");

    // Picked up later: every other method is still there.
    sale->open(sale->number());
    run->execute("update BM_JSFS set QY_FLAG = 'F' where LX = 5");
    SalePayment later = this->payment();
    EXPECT_EQ(later.open(), 30);
    type(later, Deposit, 30);
    // finish puts the lines into the sale, and store writes them, the new 30 next to the 70 taken
    // earlier.
    later.finish();
    sale->store();
    EXPECT_EQ(storedLines(), "1 存款 30, 2 支付宝支付 70");
}

TEST_P(Payment, WhatTheInsuranceLeavesGoesIntoThisTillsCash) {
    // This till has a cash method of its own, so the customer's 30 must go to that line and not to
    // the other cash line.
    run->execute("insert into BM_JSFS (BM, MC, LX, QY_FLAG) values ('11', '东湖现金', 0, 'T')");
    FormDM->DefaultSettlementCode = "11";
    begin();
    SalePayment payment = this->payment();
    payment.settleInsurance();
    EXPECT_EQ(payment.lines.find({{"BM", "11"}}).number("SK"), 30);
    EXPECT_EQ(payment.open(), 0);
}

// The cash that was filled in gives way: nobody gets change for money that he never gave.
TEST_P(Payment, WhatTheInsuranceLeavesIsPaidInAnyWay) {
    using namespace PaidBy;
    // settleInsurance books 70 and fills in the other 30 as cash. A deposit of 20 cuts that cash
    // to 10, and a payment of the full 30 removes it. Cash that is typed counts as really given,
    // so 50 bring 20 back.
    const struct {
        std::function<void(SalePayment&)> pay;
        QString settlement;
    } ways[] = {
        {[](SalePayment& payment) { type(payment, Deposit, 30); }, "1 存款 30, 2 医保卡 70"},
        {[](SalePayment& payment) { type(payment, Deposit, 20); }, "1 现金 10, 2 存款 20, 3 医保卡 70"},
        {[](SalePayment& payment) { type(payment, Cash, 50); }, "1 现金 50-20, 2 医保卡 70"},
        {[](SalePayment& payment) { payment.payByPhone(WeChatPay); }, "1 医保卡 70, 2 微信支付 30"},
        {[](SalePayment& payment) { payment.payWithPoints(); }, "1 医保卡 70, 2 积分兑现金 30"},
        {[](SalePayment& payment) { payment.addVoucher("A1"); }, "1 医保卡 70, 2 代金券 30"},
    };
    for (const auto& way : ways) {
        begin(100, 20000);
        SalePayment payment = this->payment();
        payment.settleInsurance();
        way.pay(payment);
        EXPECT_EQ(refusalOf([&] { payment.finish(); }), "");
        EXPECT_EQ(paid(), way.settlement);
    }
}

TEST_P(Payment, TheInsuranceSettlesOnce) {
    SalePayment payment = this->payment();
    payment.settleInsurance();
    EXPECT_EQ(stored, QStringList("100"));
    EXPECT_EQ(storedLines(), "1 医保卡 70");
    EXPECT_EQ(payment.open(), 0) << "the cash line has the person's own share";
    sale->open(sale->number());
    SalePayment later = this->payment();
    EXPECT_EQ(refusalOf([&] { later.settleInsurance(); }), "已支付成功，不能重复支付！");
    EXPECT_NE(type(later, PaidBy::InsuranceCard, 1), "");
    // Only the 70 of the insurance were stored; the cash filled in beside them was not, so the
    // reopened sale has 30 open.
    EXPECT_EQ(later.open(), 30);
    begin(0);
    EXPECT_EQ(refusalOf([&] { this->payment().settleInsurance(); }), "没有需要支付的金额！");
}

TEST_P(Payment, TheInsuranceTakesNothingThatIsPaidOrWrittenDown) {
    SalePayment byPhone = payment();
    byPhone.payByPhone(PaidBy::WeChatPay);
    EXPECT_TRUE(refusalOf([&] { byPhone.settleInsurance(); }).contains("已用手机付款"));
    EXPECT_EQ(storedLines(), "1 微信支付 100");

    // The insurance pays its 70 of the full 100, so no more than 30 can remain written down: 40
    // shrinks to 30, and no cash is needed. 20 fits, and the customer pays the other 10.
    for (const auto& [writeDown, left] : {std::pair(40, 30), {20, 20}}) { // it pays 70 of the 100
        begin();
        sale->head().set("TJE", writeDown);
        sale->head().set("YJS", 100 - writeDown);
        SalePayment payment = this->payment();
        payment.settleInsurance();
        payment.finish();
        EXPECT_EQ(sale->head().number("TJE"), left);
        EXPECT_EQ(sale->head().number("XJS"), 100 - left);
        EXPECT_EQ(sale->head().number("WJS"), 0);
    }
}

// The answer is lost; another till takes the sale up.
TEST_P(Payment, NobodyPaysTwiceForARequestWithoutAnAnswer) {
    using namespace PaidBy;
    for (const Kind kind : {WeChatPay, InsuranceCard})
        for (const bool hasPaid : {true, false}) {
            begin();
            // The request is stored but its answer never comes, so nothing tells whether money has
            // moved. Until answerRequest decides that, the sale can be neither paid in another way
            // nor removed.
            isLost = true;
            SalePayment first = payment();
            // Tries the method of this pass. The cast to void gives both branches of the
            // conditional the same type.
            const auto ask = [&](SalePayment& payment) {
                return refusalOf(
                    [&] { kind == WeChatPay ? void(payment.payByPhone(kind)) : payment.settleInsurance(); });
            };
            EXPECT_EQ(ask(first), "?");
            isLost = false;

            sale->open(sale->number());
            SalePayment later = payment();
            EXPECT_TRUE(later.openRequest().contains("100元"));
            // The same method, the end of the payment and a different method all have to be
            // stopped by the open request.
            for (const QString& refusal : {ask(later), refusalOf([&] { later.finish(); }),
                                           refusalOf([&] { later.payByPhone(Alipay); })})
                EXPECT_TRUE(refusal.contains("请先核对顾客是否已经付款")) << refusal.toStdString();
            EXPECT_TRUE(refusalOf([&] { sale->remove(); }).contains("不能删除"));
            // The date is put back by a day to see that check leaves it alone while the request is
            // open.
            const QDate asked = FormDM->BusinessDate.addDays(-1);
            sale->head().set("RQ", asked);
            refusalOf([&] { sale->check(SaveMode::Button); });
            EXPECT_EQ(sale->head().date("RQ"), asked) << "where it is looked for";

            if (kind == InsuranceCard && hasPaid) {
                // For the insurance, a yes from the till is not enough: findSettlement has to
                // confirm it, or the request stays open.
                isSettled = false;
                EXPECT_TRUE(refusalOf([&] { later.answerRequest(true); }).contains("请与医保中心核对"));
                isSettled = true;
            }
            later.answerRequest(hasPaid);
            EXPECT_EQ(later.openRequest(), "");
            // A no leaves nothing received, and the method can then be used again. A yes brings
            // 100 by phone or 70 from the insurance, and a second attempt is refused.
            EXPECT_EQ(later.received(), !hasPaid ? 0 : kind == WeChatPay ? 100 : 70);
            if (hasPaid)
                EXPECT_TRUE(sale->settlement.at(0).text("PH").contains(FormDM->UserName));
            EXPECT_EQ(ask(later), hasPaid ? "已支付成功，不能重复支付！" : "");
        }
}

// Keys go to whatever has the focus.
struct PaymentDialog : Payment {
    void TearDown() override {
        // The hooks are global and their lambdas refer to this object, so they must be cleared
        // before it is gone.
        dialogHook = nullptr;
        messageBoxHook = nullptr;
        inputValueHook = nullptr;
        Payment::TearDown();
    }
    // "Enter", "F1" … or a text to type.
    bool pay(const QStringList& keys) {
        SalePayment payment = this->payment();
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Ok;
        };
        dialogHook = [&](QDialog& dialog) {
            // The keys go to the focus widget, which needs an active window. Events are processed
            // after each key so that the next one arrives where the last one has moved the focus.
            QApplication::setActiveWindow(&dialog);
            QCoreApplication::processEvents();
            for (const QString& key : keys) {
                const QKeySequence special(key);
                // Names such as "F2" or "Return" are pressed as one key. "150" begins with a digit
                // and "+" is a single character, so both are typed as text.
                if (key.size() > 1 && special[0].key() != Qt::Key_unknown && !key[0].isDigit())
                    QTest::keyClick(QApplication::focusWidget(), special[0].key());
                else
                    QTest::keyClicks(QApplication::focusWidget(), key);
                QCoreApplication::processEvents();
            }
            EXPECT_TRUE(dialog.isHidden()) << "still open after " << keys.join(' ').toStdString();
        };
        return AssignSalePayment(nullptr, payment, [this](double received) { displayed = received; });
    }
    QStringList said;
    double displayed = 0;
};
INSTANTIATE_ON_BOTH(PaymentDialog);

TEST_P(PaymentDialog, IsDrivenByKeysAlone) {
    EXPECT_TRUE(pay({"150", "Return", "Return"})) << "Enter ends it once all is paid";
    EXPECT_EQ(paid(), "1 现金 150-50");
    EXPECT_EQ(displayed, 150);
    // F2 clears what the payment before has left on the same sale. Typing 155.5 over the 150 shows
    // that the last amount received is the one displayed.
    EXPECT_TRUE(pay({"F2", "150", "Return", "155.5", "Return", "Return"}));
    EXPECT_EQ(displayed, 155.5) << "the customer has found some change";

    EXPECT_TRUE(pay({"F2", "30", "Return", "70", "+"}));
    EXPECT_EQ(paid(), "1 现金 30, 2 存款 70") << "Enter goes to the next method";

    inputValueHook = [](const QString&, const QString&) { return "A1"; };
    // F7 takes voucher A1 for 50, and F6 then asks for the other 50 by phone.
    EXPECT_TRUE(pay({"F2", "F7", "F6", "Return"}));
    EXPECT_EQ(paid(), "1 代金券 50, 2 支付宝支付 50");
    EXPECT_EQ(said.takeLast(), "[支付宝支付]成功！");

    begin();
    // Esc gives up the 50 in cash but cannot give up the 50 already paid by phone, so 50 remain
    // open.
    EXPECT_FALSE(pay({"50", "Return", "F5", "Esc"}));
    EXPECT_EQ(paid(), "1 微信支付 50") << "what the customer has paid stays";
    EXPECT_EQ(sale->head().number("WJS"), 50);

    begin(100, 20000);
    // F3 pays the 100 with 10000 of the 20000 points. Once SH is set, neither typing nor F2
    // changes the settlement any more.
    EXPECT_TRUE(pay({"F3", "F1"}));
    EXPECT_EQ(said.takeLast(), "本次共消耗10000点积分，剩余10000点积分。");
    sale->head().set("SH", "T");
    EXPECT_TRUE(pay({"5", "F2", "F1"}));
    EXPECT_EQ(paid(), "1 积分兑现金 100") << "a posted sale is only looked at";
}

TEST_P(PaymentDialog, ASlipThatIsOnlyLookedAtStaysPaid) {
    sale->options.atCounter = false;
    EXPECT_TRUE(pay({"30", "Return", "70", "F1"}));
    // Esc drops what was typed or cleared since the dialog opened, so the settlement from the
    // first call has to survive both ways of leaving.
    for (const QStringList& keys : {QStringList{"10", "Return", "Esc"}, {"F2", "Esc"}}) {
        EXPECT_FALSE(pay(keys));
        EXPECT_EQ(paid(), "1 现金 30, 2 存款 70");
        EXPECT_EQ(sale->head().number("WJS"), 0);
    }
}

TEST_P(Payment, IsNegativeOnlyWhenTheAmountDueIs) {
    // The sign of the amount due decides: -50 is refused for a sale of 100 and accepted for one of
    // -100.
    for (const double due : {100, -100}) {
        begin(due);
        SalePayment split = payment();
        EXPECT_EQ(refusalOf([&] {
                      split.checkAmount(split.lines.find({{"LX", PaidBy::Cash}}), -50);
                  }),
                  due < 0 ? "" : "[收款]不能小于0！");
    }
}

} // namespace
