/*
 * Checks how the demonstration data is told and what its base contains. A Story collects actions,
 * each with a moment and an employee, and play() carries them out in the order of time with the
 * clock and the user set for each. The Stories tests stop the clock at a known moment and let
 * actions write down when and as whom they ran. The others build the base and query its tables.
 */
#include "demonstration/story.h"
#include "core/rules/login.h"
#include "core/rules/rights.h"
#include "demonstration/acting.h"
#include "demonstration/demonstration.h"
#include "purchase/goodsreceipt.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"
#include "tests/support/run.h"

namespace {

struct Demonstration : RunOnBothDatabases {};
INSTANTIATE_ON_BOTH(Demonstration);

TEST_P(Demonstration, TheBaseIsMasterDataAndReceipts) {
    makeDemonstrationBase();
    EXPECT_GE(count("BM_YP"), 50);
    EXPECT_EQ(count("BM_YP where MC = '' or JP = ''"), 0);
    EXPECT_EQ(count("RKD_ZB where SH = 'T'"), 15);
    EXPECT_EQ(count("XSD_ZB"), 0);
    // Stock past its expiry date must exist, so that there is something to show for it.
    EXPECT_GT(count("KC_KCDTB where KCSL > 0 and YXQZ < ?", {FormDM->BusinessDate}), 0)
        << "received in time, expired since";
}

// The password has to be changed before the base is made, because the staff take over the one the
// administrator has at that moment.
TEST_P(Demonstration, ItsStaffBeginWithTheAdministratorsPassword) {
    ChangeEmployeePassword("0000", "first");
    makeDemonstrationBase();
    EXPECT_EQ(count("BM_YG where BM <> '0000' and MM = ''"), 0);
    EXPECT_THROW(logIn("zhoumy", ""), Failure);
    EXPECT_NO_THROW(logIn("zhoumy", "first"));
}

struct Stories : testing::Test {
    // The last day of March in a leap year, so that counting back meets 29 February. The member
    // run is already constructed when this body executes.
    Stories() { FormDM->MainConnection->stopClock({QDate(2028, 3, 31), QTime(10, 0)}); }
    // Makes an action that records the clock, the user and a word in played. It also checks that
    // the business date has moved along with the clock.
    Story::Action note(const QString& what) {
        return [this, what] {
            EXPECT_EQ(FormDM->BusinessDate, FormDM->MainConnection->now().date());
            played << FormDM->MainConnection->now().toString("MM-dd HH:mm ") + FormDM->UserCode + " " + what;
        };
    }
    TestRun run{Database::Engine::Sqlite};
    QStringList played;
};

// The actions are added out of order on purpose, across two chapters.
TEST_F(Stories, ArePlayedInTheOrderOfTime) {
    run.becomeEmployee("0007");
    run.becomeEmployee("0003");
    Story story;
    story.add("one", [&](Story& story) {
        story.atLast(note("last"));
        // Month ends are taken from the oldest dated action up to now. That gives 31 January and
        // 29 February, but not 31 March, where 23:30 is still ahead of the stopped clock.
        story.everyMonthEnd("23:30", AdministratorCode, note("closing"));
        // 15:00 today has not come yet at 10:00, so the action is played at 10:00.
        story.daysAgo(0, "15:00", "0007", note("still to come"));
        story.daysAgo(31, "09:00", "0007", note("told first"));
    });
    story.add("two", [&](Story& story) {
        story.everyMonthEnd("22:30", "0007", note("wages"));
        // For the same minute the order of telling decides, so this comes after the action of the
        // first chapter.
        story.daysAgo(31, "09:00", AdministratorCode, note("told second"));
        story.on(QDate(2028, 1, 30), "0:00", "0007", note("oldest"));
        // Takes the time of the oldest action and runs before it, as the administrator.
        story.atFirst(note("first"));
    });
    story.play();
    EXPECT_EQ(played.join('\n'), "01-30 00:00 0000 first\n"
                                 "01-30 00:00 0007 oldest\n"
                                 "01-31 22:30 0007 wages\n"
                                 "01-31 23:30 0000 closing\n"
                                 "02-29 09:00 0007 told first\n"
                                 "02-29 09:00 0000 told second\n"
                                 "02-29 22:30 0007 wages\n"
                                 "02-29 23:30 0000 closing\n"
                                 "03-31 10:00 0007 still to come\n"
                                 "03-31 10:00 0000 last");
    // Playing ends with the employee who was logged in before.
    EXPECT_EQ(FormDM->UserCode, "0003");
}

TEST_F(Stories, EndAtTheFirstRefusalAndSayWhere) {
    run.becomeEmployee("0003");
    Story story;
    story.add("purchase", [&](Story& story) {
        story.daysAgo(2, "09:00", "0003", [] { GoodsReceipt().startNew(); }); // he has no right to
        story.daysAgo(1, "09:00", "0003", note("later"));
    });
    const QString refusal = refusalOf([&] { story.play(); });
    EXPECT_TRUE(refusal.startsWith("演示数据[purchase]，2028-03-29 09:00，员工[0003]："))
        << qPrintable(refusal);
    // The action of the following day must not run after the refusal.
    EXPECT_TRUE(played.isEmpty());
    // The clock returns to today even when the story breaks off.
    EXPECT_EQ(FormDM->MainConnection->now().date(), story.today());
    // Days still to come and times not written with a colon are refused when they are added,
    // before anything is played.
    EXPECT_THROW(story.daysAgo(-1, "09:00", "0003", [] {}), Failure);
    EXPECT_THROW(story.daysAgo(1, "9.00", "0003", [] {}), Failure);
}

TEST_F(Stories, RightsGivenToAGroupReachItsStaff) {
    makeDemonstrationBase();
    const Dataset groups = FormDM->MainConnection->select("select BM, MC from GG_QXZ");
    for (int i = 0; i < groups.count(); ++i)
        grantToGroup(groups.at(i).text("MC"), "QX_CD", {"NEW" + groups.at(i).text("BM")});
    // Each employee but the administrator must still hold exactly the rights of some group, which
    // fails if a grant changes the group and not its members.
    EXPECT_EQ(
        run.value(
            "select count(*) from BM_YG where BM <> '0000' and QX_CD not in (select QX_CD from GG_QXZ)"),
        0);
    const QString cashier = run.value("select QX_CD from BM_YG where BM = '0004'").toString();
    // The new right is added to those held before and doesn't replace them.
    EXPECT_TRUE(holdsRight(cashier, "NEW02") && holdsRight(cashier, "QT_XS"));
    EXPECT_THROW(grantToGroup("门卫", "QX_CD", {"NEW"}), Failure);
}

} // namespace
