#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "sales/salepaymentform.h"
#include "tests/support/refusal.h"
#include "tests/support/run.h"

#include <QDialog>
#include <QTest>

namespace {

struct Tier {
    double threshold, deductible;
};

TEST(Vouchers, AreOfferedByWhatTheCustomerSpends) {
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
    for (const auto& is : cases) {
        Dataset table = Dataset::ofTable("GG_XTBL");
        const Row options = table.append();
        options.set("DJQ_QY", is.options.contains('Q'));
        options.set("DJQ_DZ", is.options.contains('Z'));
        options.set("DJQ_HY", is.options.contains('H'));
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

// Sales of 100 that somebody pays.
struct Payment : RunOnBothDatabases {
    void SetUp() override {
        RunOnBothDatabases::SetUp();
        if (IsSkipped())
            return;
        header = Dataset::ofTable("XSD_ZB");
        head = header.append();
        head.set("ID", "S1");
        head.set("JSFSBM", "01");
        due(100);
        FormDM->PointsPerCashUnit = 100;
        run->execute("update GG_XTBL set DJQ_QY = 'T', DJQ_BH = 'F'");
        run->execute("insert into DJQ_ZB (PH, MZ, QQ, ZQ) values ('A', 50, ?, ?)",
                     {FormDM->BusinessDate, FormDM->BusinessDate});
        for (const char* number : {"A1", "A2", "A3"})
            run->execute("insert into DJQ_MX (PH, HM) values ('A', ?)", {number});
    }
    void due(double amount) {
        head.set("YJS", amount);
        head.set("ZJE", amount);
    }
    SalePayment begin(bool atCounter = true, double points = 0) {
        return SalePayment(
            {.header = head,
             .settlement = settlement,
             .insurance = insurance,
             .atCounter = atCounter,
             .isMember = points > 0,
             .pointsLeft = points,
             .save = [this] { stored << shown(settlement); },
             .payByPhone =
                 [this](int kind, Dataset& lines, const std::function<void()>& save) {
                     save();
                     if (!refusal.isEmpty())
                         throw Failure(refusal);
                     lines.find({{"LX", kind}}).set("SK", head.number("YJS") - lines.sum("SK"));
                     save();
                     return true;
                 },
             .settleInsurance =
                 [](const Row& answer) {
                     answer.set("SettlementNumber", "J1");
                     answer.set("TCZF", 50);
                     answer.set("GRZF", 20);
                     answer.set("ZFZF", 30);
                     return true;
                 }});
    }
    static QString type(SalePayment& payment, int kind, double amount) {
        const Row line = payment.lines.find({{"LX", kind}});
        return refusalOf([&] {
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
            EXPECT_EQ(line.number("JSJE"), line.number("SK") - line.number("ZL"));
            texts << text;
        }
        return texts.join(", ");
    }

    Dataset header, settlement = Dataset::ofTable("XSD_JS"), insurance = Dataset::ofTable("YB_JSXX");
    Row head;
    QStringList stored; // the settlement at each saving
    QString refusal;
};
INSTANTIATE_ON_BOTH(Payment);

TEST_P(Payment, IsSplitOverTheMethods) {
    using namespace PaidBy;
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
        {0, {}, "", "", 0},
    };
    for (const auto& is : cases) {
        settlement.removeAll();
        head.set("JSFSMC", "");
        due(is.due);
        SalePayment payment = begin();
        for (const auto& [kind, amount] : is.typed)
            EXPECT_EQ(type(payment, kind, amount), "");
        payment.finish();
        EXPECT_EQ(shown(settlement), is.settlement);
        EXPECT_EQ(head.text("JSFSMC"), is.method) << is.settlement.toStdString();
        EXPECT_EQ(head.number("WJS"), is.open) << is.settlement.toStdString();
        EXPECT_EQ(head.number("XJS"), is.due - is.open);
        EXPECT_EQ(head.number("ZL"), settlement.sum("ZL"));
    }
}

TEST_P(Payment, RefusesWhatOnlyCashMayDo) {
    using namespace PaidBy;
    const QString typed = "当前结算方式不能直接输入[收款]！";
    SalePayment payment = begin();
    EXPECT_EQ(type(payment, Deposit, 100.01), "当前结算方式的[收款]不能大于[应收金额]！");
    EXPECT_EQ(type(payment, Alipay, 30), typed);
    EXPECT_EQ(type(payment, Voucher, 30), typed);
    EXPECT_EQ(refusalOf([&] {
                  payment.checkNumber(payment.lines.find({{"LX", Voucher}}));
              }),
              "不能在[票据号码]中直接填写代金券的号码！");
    type(payment, Deposit, 80);
    type(payment, StoredValue, 30);
    EXPECT_EQ(refusalOf([&] { payment.finish(); }),
              "所有非现金的[结算方式]，其[实收]合计不能大于[应收金额]！");
    payment.abandon();
    EXPECT_TRUE(settlement.isEmpty());
    EXPECT_EQ(head.number("WJS"), 100);

    SalePayment slip = begin(false);
    EXPECT_EQ(type(slip, Alipay, 30), "");
    slip.finish();
    EXPECT_EQ(head.text("JSFSBM"), "01") << "the back office has chosen the method itself";

    run->execute("update GG_XTBL set DJQ_BH = 'T', DJQ_MZJE1 = 50, DJQ_DKJE1 = 10");
    SalePayment byAmount = begin();
    EXPECT_EQ(type(byAmount, Voucher, 20.5), "当前结算方式的[收款]不能大于可抵扣代金券金额(20)！");
    EXPECT_EQ(type(byAmount, Voucher, 20), "");
}

TEST_P(Payment, VouchersAreTakenOnceAndUpToTheirLimit) {
    due(80);
    SalePayment payment = begin();
    const auto add = [&](const QString& number) { return refusalOf([&] { payment.addVoucher(number); }); };
    run->execute("insert into DJQ_ZB (PH, MZ, QQ, ZQ) values ('B', 50, ?, null), ('C', 50, null, ?)",
                 {FormDM->BusinessDate.addDays(1), FormDM->BusinessDate.addDays(-1)});
    run->execute("insert into DJQ_MX (PH, HM, ZT) values ('B', 'B1', 0), ('C', 'C1', 0), ('A', 'A9', 1)");
    EXPECT_EQ(add("A1"), "");
    EXPECT_EQ(add("a1"), "代金券编号(a1)已使用！");
    EXPECT_EQ(add("A2"), "");
    EXPECT_EQ(add("A3"), "[代金券]用多了！");
    EXPECT_EQ(add("A9"), "代金券编号(A9)已使用！");
    EXPECT_EQ(add("B1"), "代金券编号(B1)尚未到使用期！");
    EXPECT_EQ(add("C1"), "代金券编号(C1)已过期！");
    EXPECT_EQ(add("' or 1=1"), "代金券编号(' or 1=1)不存在！");
    payment.finish();
    EXPECT_EQ(shown(settlement), "1 代金券 80");
    EXPECT_EQ(settlement.at(0).text("PH"), "A1,A2");
}

TEST_P(Payment, PointsPayWhatTheyAreWorth) {
    due(12.34);
    SalePayment few = begin(true, 500);
    EXPECT_EQ(few.payWithPoints(), 500);
    EXPECT_EQ(few.received(), 5);
    SalePayment many = begin(true, 5000);
    EXPECT_EQ(many.payWithPoints(), 1234);
    EXPECT_EQ(many.open(), 0);
    type(many, PaidBy::Points, 10);
    EXPECT_TRUE(many.lines.find({{"LX", PaidBy::Points}}).isEmpty("DXJF")) << "counted anew at the posting";
    EXPECT_FALSE(begin(true, 0).takesPoints());
    run->execute("update BM_JSFS set QY_FLAG = 'F' where LX = 8");
    SalePayment without = begin(true, 500);
    EXPECT_EQ(refusalOf([&] { without.payWithPoints(); }), "没有找到与[积分兑现金]相对应的结算方式！");
}

TEST_P(Payment, MoneyTakenByPhoneIsNeverForgotten) {
    using namespace PaidBy;
    SalePayment payment = begin();
    type(payment, Cash, 30);
    refusal = "余额不足";
    EXPECT_EQ(refusalOf([&] { payment.payByPhone(WeChatPay); }), "余额不足");
    refusal.clear();
    EXPECT_TRUE(payment.payByPhone(Alipay));
    EXPECT_EQ(stored, QStringList({"", "", "1 支付宝支付 70"})) << "typed amounts may still change";
    EXPECT_EQ(head.number("WJS"), 30);

    payment.reset();
    EXPECT_EQ(payment.received(), 70);
    payment.abandon();
    EXPECT_EQ(shown(settlement), "1 支付宝支付 70");

    // The same sale, picked up again: every other method is still there.
    run->execute("update BM_JSFS set QY_FLAG = 'F' where LX = 5");
    SalePayment later = begin();
    EXPECT_EQ(later.open(), 30);
    type(later, Deposit, 30);
    later.finish();
    EXPECT_EQ(shown(settlement), "1 存款 30, 2 支付宝支付 70");
}

TEST_P(Payment, TheInsuranceSettlesOnce) {
    SalePayment payment = begin();
    EXPECT_TRUE(payment.settleInsurance());
    EXPECT_EQ(stored, QStringList({"", "1 医保卡 70"}));
    EXPECT_EQ(insurance.at(0).text("DJID"), "S1");
    EXPECT_EQ(payment.open(), 0) << "the cash line has the person's own share";
    payment.reset();
    EXPECT_EQ(refusalOf([&] { payment.settleInsurance(); }), "已支付成功，不能重复支付！");
    EXPECT_NE(type(payment, PaidBy::InsuranceCard, 1), "");
    EXPECT_EQ(payment.open(), 30);
}

// Keys go to whatever has the focus.
struct PaymentDialog : Payment {
    void TearDown() override {
        dialogHook = nullptr;
        messageBoxHook = nullptr;
        inputValueHook = nullptr;
        Payment::TearDown();
    }
    // "Enter", "F1" … or a text to type.
    bool pay(const QStringList& keys, SalePayment payment) {
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said << text;
            return QMessageBox::Ok;
        };
        dialogHook = [&](QDialog& dialog) {
            QApplication::setActiveWindow(&dialog);
            QCoreApplication::processEvents();
            for (const QString& key : keys) {
                const QKeySequence special(key);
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
    EXPECT_TRUE(pay({"150", "Return", "Return"}, begin())) << "Enter ends it once all is paid";
    EXPECT_EQ(shown(settlement), "1 现金 150-50");
    EXPECT_EQ(displayed, 150);

    EXPECT_TRUE(pay({"F2", "30", "Return", "70", "+"}, begin()));
    EXPECT_EQ(shown(settlement), "1 现金 30, 2 存款 70") << "Enter goes to the next method";

    inputValueHook = [](const QString&, const QString&) { return "A1"; };
    EXPECT_TRUE(pay({"F2", "F7", "F6", "Return"}, begin()));
    EXPECT_EQ(shown(settlement), "1 代金券 50, 2 支付宝支付 50");
    EXPECT_EQ(said.takeLast(), "[支付宝支付]成功！");

    settlement.removeAll();
    EXPECT_FALSE(pay({"50", "Return", "F5", "Esc"}, begin()));
    EXPECT_EQ(shown(settlement), "1 微信支付 50") << "what the customer has paid stays";
    EXPECT_EQ(head.number("WJS"), 50);

    settlement.removeAll();
    EXPECT_TRUE(pay({"F3", "F1"}, begin(true, 20000)));
    EXPECT_EQ(said.takeLast(), "本次共消耗10000点积分，剩余10000点积分。");
    head.set("SH", "T");
    EXPECT_TRUE(pay({"5", "F2", "F1"}, begin()));
    EXPECT_EQ(shown(settlement), "1 积分兑现金 100") << "a posted sale is only looked at";
}

} // namespace
