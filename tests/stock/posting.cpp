/*
 * Posts lists of stock moves to a database and reads the rows back, to show how quantity, value
 * and average cost of a batch change and when a posting is refused. A call of post() is one write
 * transaction, and the refusal comes back as text, empty when the moves went through. Later steps
 * of a test build on the rows that earlier ones left. planStock() is asked for its questions apart
 * from that and leaves the stock as it is.
 */
#include "core/data/hooks.h"
#include "core/rules/rounding.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"

#include <QScopeGuard>

namespace {

struct StockPosting : DocumentTest {
    // The quantity goes to both what is on hand and what is available; a negative one leaves. The
    // value is that of the whole quantity, not of one unit.
    static StockMove move(const QString& batch, double quantity, double value) {
        StockMove move{"01", "0101", "默认仓库", "A1", batch};
        move.onHand = move.available = quantity;
        move.value = value;
        return move;
    }
    static QString post(const QList<StockMove>& moves) {
        return refusalOf([&] {
            FormDM->MainConnection->write([&](Transaction& transaction) {
                postStock({transaction, Posting::Audit}, moves, "审核通过");
            });
        });
    }
};
INSTANTIATE_ON_BOTH(StockPosting);

TEST_P(StockPosting, CostFollowsWhatIsOnTheShelf) {
    // 1 worth 2 and 3 worth 10 make 4 worth 12, hence the average of 3.
    ASSERT_EQ(post({move("B1", 1, 2), move("b1", 3, 10)}), "") << "one batch, however it is written";
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 4);
    EXPECT_EQ(stock("A1", "B1").number("CBJJ"), 3);
    EXPECT_EQ(stock("A1", "B1").text("CKMC"), "默认仓库");
    EXPECT_EQ(post({move("B1", -4, -11.5), move("B2", -1, -3)}),
              "审核通过后，当前行药品的可用库存数量(0)将为负数！");
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 4) << "nothing of a refused posting stays";
    EXPECT_FALSE(stock("A1", "B2"));

    FormDM->AllowNegativeStock = true;
    ASSERT_EQ(post({move("B1", -4, -11.5), move("B2", -1, -3), move("B3", 1000, 24)}), "");
    EXPECT_EQ(stock("A1", "B1").number("KCJE"), 0.5);
    EXPECT_EQ(stock("A1", "B1").number("CBJJ"), 3) << "an empty shelf keeps its last cost";
    EXPECT_EQ(stock("A1", "B2").number("KYSL"), -1);
    EXPECT_EQ(stock("A1", "B3").number("CBJJ"), 0.024) << "of a gram";
    // The average is 0.024, so a price of 0.01 is refused. 0.02 is lower than the average too, yet
    // it passes, as the limit is no finer than a price can be.
    StockMove sold = move("B3", -999, -23.98);
    sold.loss = StockMove::Loss::Refused;
    sold.price = 0.01;
    EXPECT_EQ(post({sold}), "当前行药品的售价低于成本均价！");
    sold.price = 0.02; // there is none between
    EXPECT_EQ(post({sold}), "");
}

TEST_P(StockPosting, TheLastGramsOfAHerbAreSoldLikeTheOthers) {
    ASSERT_EQ(post({move("B1", 1000, 12.44)}), "");
    double costs = 0;
    for (const double grams : {274, 241, 484, 1}) {
        // The average is read anew before each sale, so what rounding adds to one cost or takes
        // from it stays in the value of the rest. That is why the costs and the remainder still
        // add up to 12.44.
        const double cost = RoundMoney(stock("A1", "B1").number("CBJJ") * grams);
        StockMove sold = move("B1", -grams, -cost);
        sold.loss = StockMove::Loss::Refused;
        sold.price = 0.02;
        ASSERT_EQ(post({sold}), "") << grams;
        costs += cost;
    }
    EXPECT_EQ(stock("A1", "B1").number("KCSL"), 0);
    EXPECT_EQ(snapped(stock("A1", "B1").number("KCJE") + costs), 12.44);
}

TEST_P(StockPosting, WhatExpiresSoonIsAskedAboutBeforeItLeaves) {
    ASSERT_EQ(post({move("B1", 5, 10)}), "");
    StockMove leaving = move("B1", -1, -2);
    leaving.details = {{"YXQX", 730}, {"YXQZ", FormDM->BusinessDate.addDays(20)}};
    leaving.question = "，您确信要调拨吗？";
    const QDateTime today = FormDM->BusinessDate.startOfDay();
    auto asked = [&](const StockMove& move) {
        const QList<StockQuestion> questions = planStock(*FormDM->MainConnection, {move}, "审核通过", today);
        return questions.isEmpty() ? QString() : questions[0].text;
    };
    // The expiry lies 20 days ahead: a limit of 20 is silent, 21 asks.
    leaving.warnDays = 20;
    EXPECT_EQ(asked(leaving), "");
    leaving.warnDays = 21;
    EXPECT_EQ(asked(leaving), "当前行的药品21天后即将过期！，您确信要调拨吗？");
    EXPECT_EQ(planStock(*FormDM->MainConnection, {leaving, leaving}, "审核通过", today).count(), 1)
        << "one batch";
    EXPECT_EQ(asked(leaving.reversed()), "");
    EXPECT_EQ(stock("A1", "B1").number("KYSL"), 5) << "planning moves nothing";

    run->execute("update KC_KCDTB set ZT = 1");
    leaving.refusesStopped = true;
    EXPECT_EQ(post({leaving}), "当前行的药品已经停售！");
    EXPECT_EQ(post({leaving.reversed()}), "");
}

// Until the moment when the long document locks its rows.
TEST_P(StockPosting, TillsSellWhileALongDocumentIsPosted) {
    if (GetParam() == Database::Engine::Sqlite)
        GTEST_SKIP() << "a file is for one computer";
    QList<StockMove> arriving, leaving;
    for (int i = 0; i < 50; ++i) {
        arriving << move("B" + QString::number(i), 1000, 2000);
        leaving << move("B" + QString::number(i), -10, -20);
    }
    ASSERT_EQ(post(arriving), "");

    static std::unique_ptr<Database> till;
    static int sold = 0;
    till = run->set.connect();
    // The till's update runs in the middle of the posting, which can't go on until it returns.
    // Without the timeout of a millisecond it would wait forever for a row that the posting itself
    // has locked.
    till->execute("set lock_timeout = 1");
    // Runs after a failed ASSERT as well, so neither the hook nor the static connection outlives
    // the test.
    const QScopeGuard end([before = databasePulse] {
        databasePulse = before;
        till.reset();
    });
    databasePulse = [] {
        // The hook is taken out while the till works, or the till's own statement could call it
        // again.
        const auto pulse = std::exchange(databasePulse, nullptr);
        try {
            sold += till->execute("update KC_KCDTB set KCSL = KCSL - 1, KYSL = KYSL - 1 where SCPH = 'B7'");
        } catch (const DatabaseFailure&) { // it waits now
        }
        databasePulse = pulse;
    };
    ASSERT_EQ(post(leaving), "");
    // From here on sold must not change any more, as the next lines compare the stock with it.
    databasePulse = nullptr;
    EXPECT_GT(sold, 0);
    EXPECT_EQ(stock("A1", "B7").number("KYSL"), 990 - sold);
    EXPECT_EQ(stock("A1", "B8").number("KYSL"), 990);
}

} // namespace
