/*
 * Checks member lists, card issue, top-ups and point redemptions against a real database, mostly
 * by letting two objects that were loaded earlier meet a change made since. The fixture seeds one
 * member, a level, a top-up kind and two cards; tests then work through documents or MemberRows
 * and read the outcome back with SQL, so that stale copies in memory can't hide a wrong write.
 * Window tests steer dialogs through global hooks, which they reset themselves. The cases are
 * parameterised and run once for each instantiated value.
 */
#include "members/list/members.h"
#include "core/device/cardreader.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "core/ui/pager.h"
#include "members/cards/cardissue.h"
#include "members/cards/cardissueform.h"
#include "members/list/memberform.h"
#include "members/listform.h"
#include "members/value/documents.h"
#include "members/windows.h"
#include "tests/support/documents/documenttest.h"
#include "tests/support/refusal.h"
#include "tests/support/rows.h"

#include <QAbstractButton>
#include <QAction>
#include <QLineEdit>
#include <QTest>

namespace {

// Member 3090001 starts with 100 points and level 9. Card 801 is his, while 802 names an owner who
// has no row in BM_WLDW.
class Members : public DocumentTest {
protected:
    // A skip in the base SetUp returns only from that function, so it has to be checked here
    // before run is used.
    void SetUp() override {
        DocumentTest::SetUp();
        if (IsSkipped())
            return;
        run->execute("insert into BM_HYJB (BM, MC, JG, ZK, SB_FLAG) values ('9', '金卡', '会员价', 90, 'T')");
        run->execute("insert into BM_CZLX (BM, MC, CZJE, ZSJE) values ('09', '充500送50', 500, 50)");
        run->execute("insert into BM_WLDW (BM, MC, DWLX, LB, XB, HYJB, LJJF, SYJF) values "
                     "('3090001', '张三', 3, '309', '女', '9', 100, 100)");
        run->execute(
            "insert into HY_CARD (CARD, KHBM, MM) values ('801', '3090001', 'x'), ('802', 'gone', 'x')");
    }
    // Reads the member's row from the database, not from an object under test, and gives the
    // columns as one line separated by spaces.
    static QString figures(const QString& columns) {
        return linesOf(*FormDM->MainConnection, "select " + columns + " from BM_WLDW where BM = '3090001'");
    }
    // Leaves the document unsaved; a test that needs it stored before the audit saves it itself.
    void begin(Document& document, const char* field, const char* text) {
        document.startNew();
        document.enter("DWBM", "3090001", asker);
        document.enter(field, text, asker);
    }
    // Each call runs its own select, so two MemberRows filled this way hold separate copies that
    // can go stale against each other.
    static void list(MemberRows& members) {
        members.show(FormDM->MainConnection->select("select * from BM_WLDW where LB = '309'", {}, "BM_WLDW"));
    }
};

TEST_P(Members, TheBonusIsCreditedButNotPaid) {
    TopUp topUp;
    begin(topUp, "LXBM", "09");
    // The kind fixes the amount, so typing another one is turned down.
    EXPECT_FALSE(topUp.enter("JE", "1", asker));
    ASSERT_EQ(audit(topUp), "");
    // The member is credited 500 paid plus 50 bonus, and WLYE carries the same sum with the
    // opposite sign. The payment row below holds only the 500.
    EXPECT_EQ(figures("CARD_CZ, CARD_YE, YUSYE, WLYE"), "550 550 550 -550");
    EXPECT_EQ(run->value("select sum(JSJE) from CZD_JS where LX = 0").toDouble(), 500);

    // The kind changes after the audit. Undoing must take back the 550 the document credited;
    // reckoned from the new terms of 1 and 0 it would leave 549.
    run->execute("update BM_CZLX set CZJE = 1, ZSJE = 0");
    TopUp again;
    again.open(topUp.number());
    EXPECT_TRUE(again.hasFixedAmount());
    ASSERT_EQ(unaudit(again), "");
    EXPECT_EQ(figures("CARD_CZ, CARD_YE, YUSYE, WLYE"), "0 0 0 0");
    run->execute("update BM_CZLX set QY_FLAG = 'F'");
    ASSERT_EQ(audit(again), "") << "corrected, it credits what it did";
    EXPECT_EQ(figures("CARD_CZ, CARD_YE, YUSYE, WLYE"), "550 550 550 -550");
    ASSERT_EQ(unaudit(again), "");
    // A top-up accepts only members, and 10001 is not one.
    EXPECT_EQ(refusalOf([&] { again.enter("DWBM", "10001", asker); }), "无符合条件的往来单位！");
    // The bonus is not handed back: the whole refund is the 500 paid. With the amount lowered to
    // 200, the partial refund is 500 - 200 = 300.
    EXPECT_EQ(again.refund(true), "请退还顾客500元！");
    // Set on the head directly, since enter refuses another amount while the kind fixes it.
    again.head().set("JE", 200);
    EXPECT_EQ(again.refund(false), "请退还顾客300元！");
}

TEST_P(Members, ABonusIsCreditedOnlyAsItIsGivenNow) {
    double credited = 0;
    // The change to the kind adds up over the rounds. The first credits 1000 + 50 = 1050. The
    // second starts from the same 1000 and 50, but the kind is switched off before the audit, so
    // only the 1000 paid is added, which makes 2050.
    for (const auto& [change, paid, bonus] :
         {std::tuple("CZJE = 1000", 1000, 50), {"QY_FLAG = 'F'", 1000, 0}}) {
        TopUp topUp;
        begin(topUp, "LXBM", "09");
        // Stored first, so that the kind changes underneath a document that already carries the
        // old figures.
        topUp.save(SaveMode::Button);
        run->execute(QString("update BM_CZLX set %1 where BM = '09'").arg(change));
        // The first audit stops with a notice. The second, with no edit in between, goes through
        // with the new amounts, so the user has seen them before money is booked.
        EXPECT_EQ(audit(topUp), "[充值类型]已被修改，请核对充值金额！");
        ASSERT_EQ(audit(topUp), "");
        credited += paid + bonus;
        EXPECT_EQ(figures("CARD_CZ, WLYE"), QString("%1 -%1").arg(credited)) << change;
    }
}

TEST_P(Members, NoPointIsSpentTwice) {
    Redemption first, second;
    // Both documents are begun while all 100 points are left, so each looks valid by itself. Once
    // 60 are spent only 40 remain, and the audit of the other must check against the database and
    // refuse its 100.
    begin(first, "DXJF", "100");
    begin(second, "DXJF", "60");
    EXPECT_NE(refusalOf([&] { second.enter("DXJF", "-5", asker); }), "");
    ASSERT_EQ(audit(second), "");
    EXPECT_EQ(audit(first), "[兑现积分]不能大于[剩余积分]！");
    EXPECT_EQ(figures("LJJF, DXJF, SYJF"), "100 60 40");

    // A row of XTD_ZB that no Redemption wrote; the history has to list it all the same.
    run->execute("insert into XTD_ZB (ID, RQ, DWBM, SH, DXJF, J3) values ('T1', '2020-01-01', '3090001', "
                 "'T', 20, 2.5)");
    const Dataset history = redemptionHistory("3090001");
    ASSERT_EQ(history.count(), 4);
    EXPECT_EQ(history.at(2).number("DXJF"), 20) << "was spent before there were documents";
    EXPECT_EQ(history.at(3).text("LX"), "合  计");
    // The total comes from the member's DXJF of 60, not from adding up the rows, so the 20 above
    // don't raise it.
    EXPECT_EQ(history.at(3).number("DXJF"), 60) << "as his row says";
    EXPECT_EQ(history.at(3).number("DXJE"), -2.5);
    ASSERT_EQ(unaudit(second), "");
    EXPECT_EQ(figures("LJJF, DXJF, SYJF"), "100 0 100");
}

TEST_P(Members, WhoRegistersAtTheSameTimeGetsTheNextCode) {
    MemberRows first, second;
    // Both lists are loaded before either saves, so both hand out 3090002 and 3090003. The first
    // to save keeps them, and the second has to move to 3090004 and 3090005 while saving.
    for (MemberRows* members : {&first, &second}) {
        list(*members);
        members->append("309").set("MC", "李四");
        members->append("309").set("MC", "王五");
    }
    first.save();
    second.save();
    EXPECT_EQ(run->value("select max(BM) from BM_WLDW where LB = '309'").toString(), "3090005");
    // Row 0 is the seeded member, so row 2 is the second one appended. The new code must reach the
    // open list as well, not just the table.
    EXPECT_EQ(second.rows.at(2).text("BM"), "3090005");
}

TEST_P(Members, AnOpenListLosesNothingOfATopUp) {
    run->execute("update BM_WLDW set SYJF = 0"); // who has points can't be deleted
    MemberRows editing, deleting;
    // Both lists are read before the top-up and so still show a balance without the 30.
    list(editing);
    list(deleting);
    editing.rows.at(0).set("DZ", "东街");
    deleting.remove(deleting.rows.at(0));
    TopUp topUp;
    begin(topUp, "JE", "30");
    ASSERT_EQ(audit(topUp), "");
    // Only the address was edited. Were the whole row written back, the stale balance would wipe
    // out the 30.
    editing.save();
    // The check has to look at the balance in the database, as the copy in this list knows nothing
    // of the top-up.
    EXPECT_EQ(refusalOf([&] { deleting.save(); }), "当前行VIP会员往来金额不为零，不能删除！");
    EXPECT_EQ(figures("DZ, CARD_YE"), "东街 30");

    // The refused save keeps the deletion pending, so the same list can try again and now meets
    // the points instead of the money.
    run->execute("update BM_WLDW set CARD_YE = 0, YUSYE = 0, SYJF = 5 where BM = ?", {"3090001"});
    EXPECT_EQ(refusalOf([&] { deleting.save(); }), "当前行VIP会员还有剩余积分，不能删除！");
}

TEST_P(Members, NewRowsFollowTheLastAndCardsGoWithTheirMember) {
    run->execute("update BM_WLDW set SYJF = 0");
    MemberRows members;
    list(members);
    members.append("309").set("MC", "李四");
    const Row third = members.append("309");
    third.set("MC", "王五");
    // The first new row has 3090002 although it isn't saved, so the next gets 3090003. Sex and
    // price kind are filled in by append.
    EXPECT_EQ(third.text("BM") + third.text("XB") + third.text("SYJG"), "3090003女会员价");
    // A code held by an unsaved row counts as taken; the code of a stored row can't be changed at
    // all.
    EXPECT_EQ(refusalOf([&] { members.enter(third, "BM", "3090002"); }), "该编码已存在!");
    EXPECT_TRUE(refusalOf([&] { members.enter(members.rows.at(0), "BM", "7"); }).endsWith("不能修改编码！"));
    members.remove(members.rows.at(0));
    members.save();
    // One seeded, two added and one removed leaves two.
    EXPECT_EQ(run->value("select count(*) from BM_WLDW where LB = '309'").toInt(), 2);

    run->becomeEmployee("0007");
    EXPECT_NE(members.append("309").text("HYJB"), "9")
        << "who may not give a discount gives nobody that of others";
    // Card 801 belonged to the member deleted by the save above and must have gone with him.
    EXPECT_EQ(run->value("select count(*) from HY_CARD where CARD = '801'").toInt(), 0);
}

TEST_P(Members, WhoGetsHisCardAtOnceIsStoredFirst) {
    const std::unique_ptr<QWidget> window(memberWindow(nullptr));
    Dataset& members = *window->findChild<DataGrid*>()->dataset();
    // Appended straight to the window's dataset, so the fields that MemberRows would fill are set
    // by hand below.
    const Row added = members.append();
    members.setCurrent(added);
    for (const auto& [field, value] :
         {std::pair("BM", "3090002"), {"MC", "李四"}, {"LB", "309"}, {"DWLX", "3"}, {"QY_FLAG", "T"}})
        added.set(field, value);
    // Stays as it is unless the card dialog opens, which tells a dialog that never came from one
    // with an empty code.
    QString opened = "nobody";
    dialogHook = [&](QDialog& dialog) { opened = dialog.findChild<QLineEdit*>("Edit_BM")->text(); };
    // No comes first: the row remains unsaved and no dialog opens. Yes then stores the same row,
    // and only after that can the dialog find the member by his code.
    for (const auto& [answer, member] :
         {std::pair(QMessageBox::No, "nobody"), {QMessageBox::Yes, "3090002"}}) {
        messageBoxHook = [answer](const QString&, auto) { return answer; };
        window->findChild<QAbstractButton*>("tbCard_Sale")->click();
        EXPECT_EQ(opened, member);
    }
    dialogHook = nullptr;
    messageBoxHook = nullptr;
}

TEST_P(Members, MoneyGoesToTheMemberWhoseCodeWasJustTyped) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, LB) values ('3090002', '李四', 3, '309')");
    messageBoxHook = [](const QString&, auto) { return QMessageBox::No; };
    QString served;
    // Serves two dialogs, one opened from within the other. The issue dialog lacks DBEdit_DW and
    // takes the lower half; its tbCZ opens the top-up, where the member's code is noted.
    dialogHook = [&](QDialog& dialog) {
        if (const auto* member = dialog.findChild<QLineEdit*>("DBEdit_DW")) {
            served = member->text();
            return;
        }
        auto* code = dialog.findChild<QLineEdit*>("Edit_BM");
        code->setFocus();
        // Selected so that the typed code replaces 3090001 instead of being added to it.
        code->selectAll();
        QTest::keyClicks(code, "3090002");
        // Triggered without Return or a change of focus after typing, so the action itself has to
        // take up the new code. Otherwise the money would go to 3090001.
        dialog.findChild<QAction*>("tbCZ")->trigger();
    };
    showCardIssue(nullptr, "3090001");
    dialogHook = nullptr;
    messageBoxHook = nullptr;
    EXPECT_EQ(served, "3090002");
}

TEST_P(Members, WhoLeavesWhileSearchingIsAskedAboutHisChanges) {
    const std::unique_ptr<QWidget> window(memberWindow(nullptr));
    window->show();
    // The unsaved change is in the list while the focus and the typed text are in the search box;
    // closing must still notice it.
    window->findChild<DataGrid*>()->dataset()->at(0).set("DZ", "和平路");
    auto* search = window->findChild<QLineEdit*>("Edit_FilterContent");
    search->setFocus();
    QTest::keyClicks(search, "1");
    QString asked;
    messageBoxHook = [&](const QString& question, auto) {
        asked = question;
        return QMessageBox::No;
    };
    window->close();
    // Reset before the window is destroyed, because asked is declared after it and is gone by
    // then.
    messageBoxHook = nullptr;
    EXPECT_EQ(asked, "数据还没有保存，您确信要退出吗？");
}

TEST_P(Members, TheTillShowsWhatAMemberBoughtOnlyToWhoMaySeeItThere) {
    QString shown;
    showPurchases = [&](QWidget*, const QString& member) { shown = member; };
    messageBoxHook = [](const QString&, auto) { return QMessageBox::Ok; };
    // Takes a plain QWidget so that it serves both as the dialog hook and for the member window.
    // It calls activated directly, which needs no mouse position or visible row.
    const auto doubleClick = [](QWidget& window) {
        auto* grid = window.findChild<DataGrid*>();
        grid->activated(grid->dataset()->at(0), "MC");
    };
    dialogHook = doubleClick;
    run->becomeEmployee("0007", {}, {}, "'01'", "'HY_SEE'");
    showMembersAtTill(nullptr);
    EXPECT_EQ(shown, "");
    // The same employee sees the purchases from the member window, so the refusal at the till
    // comes from a separate right, not from HY_SEE.
    doubleClick(*std::unique_ptr<QWidget>(memberWindow(nullptr)));
    EXPECT_EQ(shown, "3090001") << "the right is the till's";
    // Cleared so that the code noted just before can't satisfy the last check.
    shown.clear();
    run->becomeEmployee("0008", {}, {}, "'01'", "'HY_SEE','POS_SEE_XFJL'");
    showMembersAtTill(nullptr);
    EXPECT_EQ(shown, "3090001");
    showPurchases = nullptr;
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}

TEST_P(Members, WhoMaySeeMembersNoMoreIsToldSoInTheTillsList) {
    run->becomeEmployee("0007", {}, {}, "'01'", "'HY_SEE'");
    QStringList said;
    messageBoxHook = [&](const QString& text, auto) {
        said << text;
        return QMessageBox::Ok;
    };
    dialogHook = [&](QWidget& window) {
        auto* read = window.findChild<QAction*>("tbHZ");
        // The first read succeeds in silence, which shows that the message after the second is due
        // to the lost right alone.
        read->trigger();
        EXPECT_EQ(said, QStringList());
        // Taken away in the database while the window is open, so rights must be looked up at each
        // read and not only when the window opens.
        run->execute("update BM_YG set QX_QT = '' where BM = '0007'");
        read->trigger();
        EXPECT_TRUE(said.join("").contains("您没有[查看会员"));
    };
    showMembersAtTill(nullptr);
    messageBoxHook = nullptr;
    dialogHook = nullptr;
}

TEST_P(Members, MoneyOnAnImportedCardIsBookedOnce) {
    run->execute("insert into BM_DWLB (BM, MC, LX) values ('309', '街坊', 3)");
    MemberRows members;
    list(members);
    const auto complete = members.completion("309");
    // Columns are paid in, spent and left, and every row must book 70. A given balance wins even
    // where the others disagree, as in 100, 0, 70. Only the last row has none, and there it is
    // worked out as 70 - 0.
    for (const auto& [paid, spent, left] :
         {std::tuple(100, 30, QVariant(70)), {0, 30, 70}, {0, 0, 70}, {100, 0, 70}, {70, 0, QVariant()}}) {
        const Row row = members.rows.append();
        row.set("MC", "李四");
        row.set("CARD_CZ", paid);
        row.set("CARD_XF", spent);
        row.set("CARD_YE", left);
        complete(row);
        EXPECT_EQ(row.number("CARD_YE"), 70);
        EXPECT_EQ(row.number("YUSYE"), 70);
        EXPECT_EQ(row.number("WLYE"), -70);
    }
    // An explicit zero has to survive beside 500 collected points; filling it in as if it were
    // missing would give him all of them back.
    const Row spender = members.rows.append();
    for (const auto& [field, value] :
         {std::pair<const char*, QVariant>("MC", "王五"), {"LJJF", 500}, {"SYJF", 0}})
        spender.set(field, value);
    complete(spender);
    EXPECT_EQ(spender.number("SYJF"), 0) << "he has spent all of them";
}

TEST_P(Members, WhoIsTwiceInAWorkbookComesOnce) {
    run->execute("insert into BM_DWLB (BM, MC, LX) values ('309', '街坊', 3)");
    MemberRows members;
    list(members);
    // Nothing is saved between the imports.
    for (const auto& [field, mobile, refusal] : {std::tuple("SJ", "13911116666", ""),
                                                 {"SJ", "139 1111 6666", "该会员在表中重复！"},
                                                 {"DH", "13911116666", "该会员在表中重复！"}}) {
        // Made anew for each row, as in separate imports, so duplicates must be found among the
        // rows already in the list. The number matches with blanks in it and also when it stands
        // in the other phone field.
        const auto complete = members.completion("309");
        const Row row = members.rows.append();
        row.set("MC", "吴六");
        row.set(field, mobile);
        row.set("SR", "1956/8/5");
        EXPECT_EQ(refusalOf([&] { complete(row); }), refusal);
    }
    // Refused rows stay in the list, so the accepted one is third from the end. Its date has been
    // brought to ISO form and a level filled in.
    const RowView first = members.rows.at(members.rows.count() - 3);
    EXPECT_EQ(first.text("SR"), "1956-08-05");
    EXPECT_FALSE(first.isEmpty("HYJB"));
}

TEST_P(Members, ACardNumberBelongsToOneMember) {
    CardIssue issue;
    issue.open({});
    // A new member whom nobody has touched must not cause a question on leaving.
    EXPECT_FALSE(issue.hasUnsavedChanges());
    issue.member().set("LB", "309");
    issue.changed("LB");
    // Choosing the group proposes the next free member code as the card number too.
    EXPECT_EQ(issue.cards.at(0).text("CARD"), "3090002");
    EXPECT_EQ(refusalOf([&] { issue.requireFree("801"); }), "该卡号已被[3090001-张三]使用!");
    // Card 802 belongs to no existing member, so the new one may take it over.
    issue.takeIdentity({.name = "李四", .birthDate = "19801231", .number = "802"});
    EXPECT_EQ(refusalOf([&] { issue.requireFree("3090001"); }), "该卡号已被[3090001-张三]使用!")
        << "tills find him by it";
    issue.addCard().set("CARD", "803");
    // Another till takes 803 after it was entered here, so save has to check again and not rely on
    // an earlier answer.
    run->execute("insert into HY_CARD (CARD, KHBM) values ('803', '3090001')");
    EXPECT_EQ(refusalOf([&] { issue.save(); }), "该卡号已被[3090001-张三]使用!");
    // A refused save must change nothing: 802, first in the list, still has its former owner.
    EXPECT_EQ(run->value("select KHBM from HY_CARD where CARD = '802'").toString(), "gone");

    // An emptied row is no card and doesn't hold up the save.
    issue.cards.at(1).set("CARD", "");
    issue.save();
    // The joined text equals the bare name only if the former owner's password is gone from MM.
    EXPECT_EQ(run->value("select KHMC || MM from HY_CARD where CARD = '802'").toString(), "李四");
    EXPECT_EQ(run->value("select SR from BM_WLDW where BM = '3090002'").toString(), "1980-12-31");
}

TEST_P(Members, ACardIsNumberedLikeItsMemberUntilItHasANumber) {
    CardIssue first, second, third, fourth;
    // All four are opened before any is saved, so each proposes 3090002 for its member, and three
    // must move on while saving.
    for (CardIssue* issue : {&first, &second, &third, &fourth}) { // at four tills
        issue->open(issue == &fourth ? "991" : "");               // scanned where the cursor begins
        if (issue == &third)
            issue->cards.at(0).set("CARD", "990");
        issue->member().set("LB", "309");
        issue->changed("LB");
        issue->member().set("MC", "李四");
    }
    // Saved in turn they become 3090002 to 3090005. The card follows the new code where the number
    // was only proposed, while 990 and 991 were given by hand or scan and stay.
    for (CardIssue* issue : {&first, &second, &third, &fourth})
        issue->save();
    // The bounds leave out the seeded cards: 801 belongs to 3090001, and the owner gone sorts
    // after 4.
    EXPECT_EQ(linesOf(*FormDM->MainConnection,
                      "select KHBM, CARD from HY_CARD where KHBM > '3090001' and KHBM < '4' order by KHBM"),
              "3090002 3090002\n3090003 3090003\n3090004 990\n3090005 991");
    // The number reported must be the final one, not the proposal shown before saving.
    EXPECT_EQ(second.issued, "3090003");
}

TEST_P(Members, AMembersNameCanBeCorrectedOnceHeHasHisCard) {
    CardIssue issue;
    issue.open("");
    issue.member().set("LB", "309");
    issue.changed("LB");
    // The second round saves the same issue again, so its own card must not count as taken by
    // somebody else. The name kept on the card has to follow the member's.
    for (const char* name : {"李四", "李斯"}) {
        issue.member().set("MC", name);
        ASSERT_EQ(refusalOf([&] { issue.save(); }), "");
        EXPECT_EQ(run->value("select KHMC from HY_CARD where CARD = '3090002'").toString(), name);
    }
}

TEST_P(Members, ALevelGivesItsMembersAllItsTerms) {
    // Starts as T, so that the level's F has to be carried over as well; copying only set flags
    // would leave it.
    run->execute("update BM_WLDW set SJ_FLAG = 'T' where BM = '3090001'");
    Dataset levels;
    levels.open(*FormDM->MainConnection, "BM_HYJB", "BM = '9'");
    levels.at(0).set("SJ_FLAG", "F");
    // Takes the terms from the dataset as it stands in memory; the F was not saved here first.
    pushLevelTerms(levels);
    EXPECT_EQ(figures("SYJG, SYZK, SB_FLAG, SJ_FLAG"), "会员价 90 T F");
}

TEST_P(Members, BirthdaysCountInEitherCalendar) {
    // A birthday with dashes is read by the solar calendar, eight bare digits by the lunar one.
    // 2024-02-10 is a lunar New Year, so 19800101 matches it and 1980-01-01 doesn't.
    const QDate newYear(2024, 2, 10), shortFebruary(2025, 2, 28), leapYear(2024, 2, 28);
    const QDate lastOfYear(2025, 1, 28); // whose twelfth lunar month has 29 days
    const struct {
        QDate day;
        const char* birthday;
        int found;
    } cases[] = {
        {newYear, "1980-02-10", 1},
        {newYear, "19800101", 1},
        {newYear, "1980-01-01", 0},
        {newYear, "19800210", 0},
        {newYear, "", 0},
        {shortFebruary, "1980-02-29", 1},
        {leapYear, "1980-02-29", 0},
        {lastOfYear, "19801230", 1},
        {lastOfYear, "19801130", 0},
    };
    for (const auto& [day, birthday, found] : cases) {
        const Condition born = birthdayCondition(day);
        run->execute("update BM_WLDW set SR = ? where BM = '3090001'", {birthday});
        EXPECT_EQ(run->value("select count(*) from BM_WLDW where " + born.sql, born.values).toInt(), found)
            << birthday << day.toString().toStdString();
    }
}

// The test further down is covered too, since googletest expands parameterised tests only after
// all of them are registered.
INSTANTIATE_ON_BOTH(Members);

// A list whose rows come through a Pager, so its grid may hold a single page. It opens up the
// totals that withAllRows works out for the complete list.
struct PagedList : ListForm {
    PagedList() : ListForm("PagedList", {}, nullptr) {
        pages = new Pager("PagedList", {}, 1);
        column->addWidget(pages);
        rows_ = pages->OpenPagedQuery({.table = "BM_WLDW", .where = {"LB = '309'", {}}}, 1);
        showRows(rows_, {{.field = "MC"}, {.field = "LJJF"}});
        grid->setFooter("MC", {"LJJF"});
    }
    // Reads the footer inside the callback, from the grid handed to it and not from the one on
    // screen.
    QStringList totals(bool isImported) {
        QStringList texts;
        withAllRows(isImported, [&](const DataGrid& all) {
            for (const char* field : {"MC", "LJJF"})
                texts << all.footerText(field);
        });
        return texts;
    }

private:
    Dataset rows_;
};

TEST_P(Members, TheTotalsBelowAListAreOnItsPaper) {
    run->execute("insert into BM_WLDW (BM, MC, DWLX, LB, LJJF) values ('3090002', '李四', 3, '309', 50)");
    PagedList list;
    // Two members with 100 and 50 points.
    EXPECT_EQ(list.totals(false), QStringList({"合计(记录:2)", "150.00"}));
    EXPECT_EQ(list.totals(true).join(""), "") << "a workbook may be imported again";
}

} // namespace
