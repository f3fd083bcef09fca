/*
 * The launcher, the login form, the till parameters and the lock screen are worked here with
 * synthetic keys and clicks, and judged by what they leave behind. Message texts gather in boxes,
 * the status bar is read through panel(), and stored values come from the database or the settings
 * file. FormDM is shared by the forms and the tests, so a change made to it counts from the next
 * form or key press on. Dialogs that open on a key get their answers from a Script, which has to
 * exist before the key is pressed.
 */
#include "pos/launcher.h"
#include "core/ui/choicebox.h"
#include "pos/parametersform.h"
#include "session/loginform.h"
#include "session/passwordforms.h"
#include "tests/shell/program.h"

#include <QComboBox>
#include <QLineEdit>

namespace {

using Launcher = LoggedIn;

// Labels count in the order findChildren returns them: 0 and 1 hold the operator's code and name,
// 3 the birthdays. An index past the last label gives a null pointer, so the label must exist.
QString panel(TFormPosMain& launcher, int index) {
    return find(launcher, "StatusBar1").findChildren<QLabel*>().value(index)->text();
}

TEST_F(Launcher, KeysAndButtonsAskForTheSameRights) {
    become("'QT_XSMX'"); // 'QT_XS' is only the beginning of it
    TFormPosMain launcher;
    launcher.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&launcher));
    const QString refusal = "对不起，您没有[前台销售]权！\n\n请在[系统维护->权限设置->菜单->前台]中设置！";
    QTest::keyClick(&launcher, Qt::Key_1);
    QTest::keyClick(&launcher, Qt::Key_1, Qt::KeypadModifier);
    click(launcher, "BitBtn1");
    launcher.setFocus();
    find(launcher, "BitBtn1").setFocus(); // as after the message
    QTest::keyClick(&find(launcher, "BitBtn1"), Qt::Key_Return);
    // One refusal for each way in: the digit, the keypad digit, the mouse and Return on the
    // focused button. The exact list also shows that no press was handled twice.
    EXPECT_EQ(boxes, QStringList({refusal, refusal, refusal, refusal}));
    QTest::keyClick(&launcher, Qt::Key_4);
    EXPECT_TRUE(find(launcher, "PopupMenu1").isVisible());
    find(launcher, "PopupMenu1").hide();
    // The doubled quotes leave '-' in the column, quotes included, which names no menu. Since the
    // table is changed behind the launcher's back, rights remembered from the first press would
    // open the menu again.
    FormDM->MainConnection->execute("update BM_YG set QX_CD = '''-''' where BM = ?", {FormDM->UserCode});
    QTest::keyClick(&launcher, Qt::Key_4); // withdrawn at another workstation
    EXPECT_FALSE(find(launcher, "PopupMenu1").isVisible());

    boxes.clear();
    FormDM->UserLoginName = "Admin"; // in any spelling, and without the right
    QTest::keyClick(&launcher, Qt::Key_7, Qt::KeypadModifier);
    // The message concerns the account set and not a missing right, so the administrator has
    // passed the check on rights.
    EXPECT_EQ(boxes, QStringList("您当前使用的是[总店帐套],禁止使用[上传下载]功能！"));
}

// The keys come through the window, as those of a real keyboard do.
TEST_F(Launcher, AScanPressesNoButton) {
    become("");
    TFormPosMain launcher;
    launcher.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&launcher));
    quint64 clock = 0;
    const auto type = [&](const QString& keys, int delay) {
        for (const QChar key : keys) {
            // Digits have the same number as Qt key and as character, but carriage return does not
            // and needs mapping to Key_Return.
            QKeyEvent event(QEvent::KeyPress, key == '\r' ? int(Qt::Key_Return) : key.unicode(),
                            Qt::NoModifier, key);
            // The time between keys comes from these stamps and not from the speed of the machine:
            // the scan's 14 keys are stamped 2 to 28, the single key after it 528.
            event.setTimestamp(clock += delay);
            QCoreApplication::sendEvent(launcher.windowHandle(), &event);
        }
    };
    type("6901234567892\r", 2);
    // A press may be held back until it is clear whether more keys follow, so the absence of a
    // message counts after a pause.
    QTest::qWait(300);
    EXPECT_EQ(boxes, QStringList());
    type("1", 500);
    EXPECT_TRUE(QTest::qWaitFor([&] { return boxes.size() == 1; })) << "a hand's";
}

TEST_F(Launcher, CountsBirthdaysInBothCalendars) {
    // Without dashes the date is lunar: 19800101 is the first day of the first month, which falls
    // on 10 February in 2024. 1980-10-02 would join the count if month and day were swapped.
    for (const auto& [code, birthday] : {std::pair("90001", "1980-02-10"), std::pair("90002", "19800101"),
                                         std::pair("90003", "1980-02-07"), std::pair("90004", "1980-10-02")})
        FormDM->MainConnection->execute("insert into BM_WLDW (BM, MC, DWLX, SR) values (?, ?, 3, ?)",
                                        {code, code, birthday});
    FormDM->BusinessDate = QDate(2024, 2, 7); // three days before the lunar new year
    EXPECT_EQ(panel(*std::make_unique<TFormPosMain>(), 3), "今天共有[1]位过生日的会员");
    FormDM->DefaultIni.set("Public", "Birthdy_Alert_Days", 3);
    // Three days after 7 February is the 10th, which matches 90001 by the solar and 90002 by the
    // lunar calendar. The birthday on the 7th itself no longer counts.
    EXPECT_EQ(panel(*std::make_unique<TFormPosMain>(), 3), "[3]天后将有[2]位会员过生日");
    // Text that is no number acts like no notice at all, so today's birthdays are counted again.
    FormDM->DefaultIni.set("Public", "Birthdy_Alert_Days", "soon");
    EXPECT_EQ(panel(*std::make_unique<TFormPosMain>(), 3), "今天共有[1]位过生日的会员");
}

TEST_F(Launcher, AChangeOfAccountSetStaysRefreshesOrEnds) {
    TFormPosMain launcher;
    launcher.show();
    const auto change = [&](const std::function<void(TFormChangeZT&)>& act) {
        // The answers must be in place first, because the key press opens the dialog they are
        // meant for.
        Script user({in<TFormChangeZT>(act)});
        QTest::keyClick(&launcher, Qt::Key_8);
    };
    change([](TFormChangeZT& form) { click(form, "BitBtn_Cancel"); });
    EXPECT_TRUE(launcher.isVisible());
    EXPECT_EQ(log(), QStringList("进入[前台]"));

    change([](TFormChangeZT& form) {
        type(form, "ComboBox_CZY", "li");
        type(form, "Edit_MM", "secret");
        click(form, "BitBtn_OK");
    });
    EXPECT_TRUE(launcher.isVisible());
    EXPECT_EQ(panel(launcher, 1), "李梅");
    // A second entry in the log, as the same launcher has been entered anew by another operator.
    EXPECT_EQ(log(), QStringList({"进入[前台]", "进入[前台]"}));

    change([](TFormChangeZT& form) {
        type(form, "ComboBox_CZY", "admin");
        type(form, "Edit_MM", "wrong");
        click(form, "BitBtn_OK");
        // Without its options table the account set cannot be loaded, so the right password gets
        // past the check and the change fails after it.
        FormDM->MainConnection->execute("alter table GG_TB_XS rename to elsewhere");
        type(form, "Edit_MM", "secret");
        click(form, "BitBtn_OK");
        // Cancel left the launcher open in the first case, but after these failed attempts it ends
        // it.
        click(form, "BitBtn_Cancel");
    });
    EXPECT_FALSE(launcher.isVisible());
    EXPECT_EQ(FormDM->UserName, "李梅") << "neither the wrong password nor the missing options changed it";
}

TEST_F(Launcher, OnlyAPickedNameBringsItsAccountSet) {
    const AccountSet other = createAccountSet({.companyName = "另一家", .administratorPassword = "x"});
    rememberLogin("li", other.id);
    // The pause gives the two remembered logins different times, so that admin's is clearly the
    // later one.
    QTest::qSleep(2);
    rememberLogin("admin", accountSets().constFirst().id);
    TFormLogin login({});
    login.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&login));
    auto& set = find<QComboBox>(login, "ComboBox_ZT");
    auto& user = find<QComboBox>(login, "ComboBox_CZY");
    const QString chosen = set.currentText();
    user.setFocus();
    user.lineEdit()->selectAll();
    QTest::keyClicks(user.lineEdit(), "adm");
    EXPECT_EQ(user.currentText(), "adm") << "somebody new may be called so";
    user.lineEdit()->selectAll();
    QTest::keyClicks(user.lineEdit(), "li");
    QTest::keyClick(user.lineEdit(), Qt::Key_Return);
    EXPECT_EQ(login.focusWidget()->objectName(), "Edit_MM");
    EXPECT_EQ(boxes, QStringList()) << "nobody has been logged in without a password";
    EXPECT_EQ(set.currentText(), chosen);
    // Qt emits activated when the user picks an entry, not when text is typed, so this stands for
    // a choice from the list.
    emit user.activated(user.findText("li"));
    EXPECT_EQ(set.currentText(), "另一家");
}

TEST_F(Launcher, ShowsWhoTookTheTillOver) {
    TFormPosMain launcher;
    launcher.show();
    Script user({in<TFormXS_JBD>([](TFormXS_JBD& shift) {
        handOver(shift, "0001", "secret");
        // Leaving the dialog by reject does not take back the handover that was completed in it.
        shift.reject();
    })});
    QTest::keyClick(&launcher, Qt::Key_3);
    EXPECT_EQ(panel(launcher, 0) + " " + panel(launcher, 1), "收银员：0001 李梅");
    QTest::keyClick(&launcher, Qt::Key_1);
    EXPECT_TRUE(boxes.last().startsWith("对不起，您没有[前台销售]权！"));
}

TEST_F(Launcher, ParametersAreStoredAndAnUnsavedOneDoesNotLast) {
    FormDM->DefaultIni.set("Public", "GXType", "无顾显");
    FormDM->LoadOptions();
    {
        TFormSetupPosCS form;
        EXPECT_EQ(find<ChoiceBox>(form, "ComboBox_GX_XH").currentText(), "");
        EXPECT_EQ(find<ChoiceBox>(form, "ComboBox_QX_BTL").currentText(), "9600");
        EXPECT_TRUE(find<QCheckBox>(form, "CheckBox1").isChecked());
        EXPECT_FALSE(find<QCheckBox>(form, "CheckBox2").isChecked());
        type(form, "ComboBox_QX_KZF", "27,112,0"); // a command of the user's own
        QTest::keyClicks(&find(form, "DBLookupComboboxEh_JSFS"), "02");
        find<QCheckBox>(form, "CheckBox1").setChecked(false);
        click(form, "BitBtn1");
        // This comes after the save, so it reaches FormDM through the test button alone, and
        // rejecting the form has to put the stored value back.
        type(form, "ComboBox_QX_FS", "COM99");
        click(form, "BitBtn_Test");
        EXPECT_EQ(FormDM->QXFS, "COM99");
        EXPECT_TRUE(boxes.last().startsWith("弹出钱箱失败！原因：")) << boxes.last().toStdString();
        form.reject();
    }
    EXPECT_EQ(FormDM->QXFS, "");
    EXPECT_EQ(FormDM->QXSTR, "27,112,0");
    EXPECT_EQ(FormDM->DefaultSettlementCode, "02");
    // Read anew from the disk. The defaults passed below differ from the expected values, so a key
    // that was not written fails the test.
    const IniFile stored(path("Default.ini"));
    EXPECT_EQ(stored.text("Public", "GXType", "missing"), "");
    EXPECT_FALSE(stored.flag("POS", "DH", true));
}

TEST_F(Launcher, TheScreenStaysLockedUntilThePasswordIsRight) {
    become("");
    TFormLockScreen lock;
    lock.show();
    QTest::keyClick(&lock, Qt::Key_Escape);
    lock.close();
    type(lock, "Edit_MM", "wrong");
    click(lock, "BitBtn_OK");
    // Covers all three attempts above: Escape, closing the window and the wrong password.
    EXPECT_TRUE(lock.isVisible());
    type(lock, "Edit_MM", "secret");
    click(lock, "BitBtn_OK");
    EXPECT_FALSE(lock.isVisible());
}

} // namespace
