#include "core/device/cardreader.h"
#include "core/rules/passwords.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "members/cards/cardentryform.h"
#include "tests/support/run.h"
#include "tests/support/standins.h"

#include <QTest>

namespace {

// One member, 3001, owns three cards with the same password, and each card meets a different fate
// when it is entered.
class InputCard : public testing::Test {
protected:
    // Members are initialised before this body runs, so run already exists when the business date
    // is read and the rows are inserted.
    InputCard() {
        const QDate today = FormDM->BusinessDate;
        // Static, so the slow hash is computed once for the process, although googletest builds a
        // new fixture for each test.
        static const QString password = hashPassword("12"); // takes its time
        run.execute("insert into BM_WLDW (BM, MC, DWLX, CARD_YE, SYJF) values ('3001', '张三', 3, 50, 120)");
        // The first card expires today and must still be accepted, the second ended yesterday. The
        // third is valid for another year, so only its state can be the reason to refuse it.
        const std::tuple<const char*, QDate, const char*> cards[] = {{"800001", today, "在用"},
                                                                     {"800002", today.addDays(-1), "在用"},
                                                                     {"800003", today.addYears(1), "挂失"}};
        for (const auto& [number, until, state] : cards)
            run.execute("insert into HY_CARD (CARD, KHBM, YXQZ, STATE, MM) values (?, '3001', ?, ?, ?)",
                        {number, until, state, password});
        messageBoxHook = [this](const QString& text, auto) {
            told = text;
            return QMessageBox::Ok;
        };
    }
    // The hooks outlive the fixture and capture this or locals of a test, so one left set would
    // reach into dead objects in the next test.
    ~InputCard() override {
        messageBoxHook = nullptr;
        dialogHook = nullptr;
    }

    // Answers "member/card" after the user has typed and pressed the named button.
    QString enter(const QString& text, const char* button = "btOK") {
        // Captures the arguments by reference, which holds only while InputMemberCard runs below.
        // The next caller must replace this hook before opening another dialog.
        dialogHook = [&](QDialog& dialog) {
            auto* box = dialog.findChild<QLineEdit*>("Edit_CARD");
            QTest::keyClicks(box, text);
            dialog.findChild<QPushButton*>(button)->click();
        };
        const auto card = InputMemberCard(nullptr);
        // An empty string means that the dialog returned no card.
        return card ? card->member + "/" + card->number : QString();
    }

    TestRun run{Database::Engine::Sqlite};
    QString told;
};

TEST_F(InputCard, OnlyUsableCardsFindTheirMember) {
    const QString expired =
        "该会员卡号已过期！\n\n有效期至：" + FormDM->BusinessDate.addDays(-1).toString(Qt::ISODate);
    // A number framed by ; and ? is stripped to its digits. With the ; alone it is looked up as it
    // stands and is not found. Empty input yields neither a card nor a message.
    const std::tuple<const char*, const char*, QString> cases[] = {
        {"800001", "3001/800001", ""},         {";800001?", "3001/800001", ""},
        {";800001", "", "该会员卡号不存在！"}, {"800002", "", expired},
        {"800003", "", "该会员卡号已挂失！"},  {"", "", ""},
    };
    for (const auto& [text, found, refusal] : cases) {
        // An accepted card shows no message, so the text of the previous case would otherwise
        // still be here.
        told.clear();
        EXPECT_EQ(enter(text), found) << text;
        EXPECT_EQ(told, refusal) << text;
    }
    told.clear();
    // Leaving by btExit must not look the number up: 999 does not exist, yet nothing is said.
    EXPECT_EQ(enter("999", "btExit"), "");
    EXPECT_EQ(told, "");
}

TEST_F(InputCard, TheSecondCardIsAnotherMembers) {
    run.execute("insert into BM_WLDW (BM, MC, DWLX) values ('3002', '李四', 3)");
    run.execute("insert into HY_CARD (CARD, KHBM, YXQZ, STATE) values ('800009', '3002', ?, '在用')",
                {FormDM->BusinessDate});
    // Keys go to whichever widget has the focus, not to a named box, so the test follows the
    // dialog's own focus moves after each Return. The last round has no digits and only presses
    // Return, which confirms the card entered second.
    dialogHook = [](QDialog& dialog) {
        dialog.show();
        // Without an active window QApplication::focusWidget() may be null, and keyClick needs a
        // widget.
        QApplication::setActiveWindow(&dialog);
        dialog.findChild<QLineEdit*>("Edit_CARD")->setFocus();
        for (const char* card : {"800001", "800009", ""}) {
            for (const char digit : QByteArray(card))
                QTest::keyClick(QApplication::focusWidget(), digit);
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        }
    };
    const auto card = InputMemberCard(nullptr);
    ASSERT_TRUE(card);
    EXPECT_EQ(card->member, "3002");
}

TEST_F(InputCard, ANewCardTakesThePlaceOfAWornOne) {
    run.execute("update BM_WLDW set LB = '301' where BM = '3001'");
    // This hook runs twice, one call inside the other: the click on btFK opens a second dialog,
    // which has no Edit_CARD and so falls through to the lower half. Only when that dialog is done
    // does the outer call click btOK.
    dialogHook = [&](QDialog& dialog) {
        if (auto* box = dialog.findChild<QLineEdit*>("Edit_CARD")) {
            QTest::keyClicks(box, "800001");
            dialog.findChild<QPushButton*>("btFK")->click();
            dialog.findChild<QPushButton*>("btOK")->click();
            return;
        }
        dialog.findChild<QAction*>("tbAdd")->trigger();
        auto* cards = dialog.findChild<DataGrid*>();
        QTest::keyClicks(cards, "800009");
        cards->finishEntry();
        dialog.findChild<QAction*>("tbSave")->trigger();
        // The old card becomes void after the new one is saved, so btOK succeeds only if the entry
        // dialog has taken over 800009.
        run.execute("update HY_CARD set STATE = '作废' where CARD = '800001'");
    };
    const auto card = InputMemberCard(nullptr);
    // If no card comes back, the comparison fails with the refusal text instead of a bare false.
    EXPECT_EQ(card ? card->number : told, "800009");
}

TEST_F(InputCard, ACardOnTheReaderIsTakenWithoutTheRightToType) {
    installStandins();
    run.becomeEmployee("0007");
    FormDM->DefaultIni.set("Public", "CardType", "HCE300");
    FormDM->DefaultIni.set("Public", "CardPort", "USB");
    // Framed the way the typed case is, so the reader's text has to be stripped to 800001 as well.
    writeFile(FormDM->DataFolder + "/card.txt", ";800001?");
    dialogHook = [](QDialog& dialog) {
        auto* box = dialog.findChild<QLineEdit*>("Edit_CARD");
        // The typed digit must leave the box empty, while the read button still works for the same
        // employee.
        QTest::keyClicks(box, "5");
        EXPECT_EQ(box->text(), "");
        dialog.findChild<QPushButton*>("btRead")->click();
        EXPECT_EQ(dialog.findChild<QLineEdit*>("Edit_CARD_YE")->text(), "50.00");
        dialog.accept();
    };
    const auto card = InputMemberCard(nullptr);
    ASSERT_TRUE(card) << qPrintable(told);
    EXPECT_EQ(card->number, "800001");
}

TEST_F(InputCard, TheTimeClockLetsNoBlockedCardPass) {
    installStandins();
    FormDM->DefaultIni.set("Public", "CardType", "JBC2900");
    FormDM->DefaultIni.set("Public", "CardPort", "COM1");
    // This device yields the member's code, not a card number, so the dialog has to judge the
    // member by the cards he owns.
    writeFile(FormDM->DataFolder + "/card.txt", "3001");
    dialogHook = [](QDialog& dialog) {
        dialog.findChild<QPushButton*>("btRead")->click();
        dialog.accept();
    };
    // Each round deletes one more card before trying again. With all three, the usable one lets
    // him pass. Without 800001 only the expired and the blocked one remain, and without 800003
    // only the expired one, so he is refused twice. With no card left at all he passes again.
    const std::pair<const char*, bool> cardsGoing[] = {
        {"", true}, {"800001", false}, {"800003", false}, {"800002", true}};
    for (const auto& [number, isFound] : cardsGoing) {
        run.execute("delete from HY_CARD where CARD = ?", {number});
        EXPECT_EQ(InputMemberCard(nullptr).has_value(), isFound) << number;
    }
}

TEST_F(InputCard, WhatIsWrittenOntoACardIsReadBack) {
    installStandins();
    writeFile(FormDM->DataFolder + "/card.txt", "0");
    ASSERT_TRUE(WriteCardNo("123456789012345678", "3001", {"YLE4442", "COM1"}));
    EXPECT_EQ(ReadCardNo({"YLE4442", "COM1"}), "123456789012345678");
    // What a device can't take must be thrown as Failure before the caller believes the card is
    // written; here it is a letter in the number, below a member code that JBC2900 refuses.
    EXPECT_THROW(WriteCardNo("12F4", "3001", {"URF-R330", "USB"}), Failure);
    EXPECT_THROW(WriteCardNo("1234", "3010001", {"JBC2900", "COM1"}), Failure);
}

TEST_F(InputCard, PasswordsAreChangedByThoseWhoKnowThem) {
    // The last column is the password that must match afterwards, so the two refused attempts
    // leave 12 in place. The successful row has to come last, because it changes what the others
    // take as the old password.
    const std::tuple<const char*, const char*, const char*, const char*, const char*> cases[] = {
        {"1", "34", "34", "[原密码]错，请重新填写！", "12"},
        {"12", "34", "35", "[新密码]与[验证密码]不一致！，请重新填写！", "12"},
        {"12", "34", "34", "修改密码成功！", "34"},
    };
    for (const auto& [old, wanted, repeated, answer, stored] : cases) {
        dialogHook = [&](QDialog& dialog) {
            QTest::keyClicks(dialog.findChild<QLineEdit*>("Edit_CARD"), "800001");
            dialog.findChild<QLineEdit*>("Edit_Old")->setText(old);
            dialog.findChild<QLineEdit*>("Edit_New")->setText(wanted);
            dialog.findChild<QLineEdit*>("Edit_Verify")->setText(repeated);
            dialog.findChild<QPushButton*>("btChange")->click();
        };
        // The result is ignored: the change takes effect inside the dialog, and the stored hash is
        // checked below.
        InputMemberCard(nullptr);
        EXPECT_EQ(told, answer);
        EXPECT_TRUE(
            passwordMatches(stored, run.value("select MM from HY_CARD where CARD = '800001'").toString()));
    }
}

} // namespace
