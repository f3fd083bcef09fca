/*
 * Runs the real start of both programs, from the login through the main window to the exit code,
 * on a data folder of its own. As runProgram blocks, a Script is set up before it and acts on each
 * modal window as it opens. Message boxes are answered by the fixture and collected in `boxes`,
 * which is emptied before a run whose messages are counted. What a run leaves behind is read
 * afterwards from the operation log, the ini file and the databases. Where the program must not
 * get past the login, the body handed to runProgram is FAIL().
 */
#include "core/data/failure.h"
#include "pos/launcher.h"
#include "session/accountsetform.h"
#include "session/loginform.h"
#include "session/passwordforms.h"
#include "shell/mainform.h"
#include "tests/shell/program.h"
#include "tests/support/accountset.h"

#include <QComboBox>
#include <QLockFile>
#include <QRadioButton>
#include <QSpinBox>
#include <QTcpServer>
#include <QTimer>

#include <filesystem>

namespace {

using Start = Workstation;

// Returns as soon as the click does. With a database file a refusal is in `boxes` by then; the
// answer of a server has to be waited for.
void logIn(TFormLogin& login, const QString& user, const QString& password) {
    type(login, "ComboBox_CZY", user);
    type(login, "Edit_MM", password);
    click(login, "BitBtn_OK");
}

void enterServer(TFormZT_New& form, const QString& database) {
    const ServerAddress server = testServer(database);
    find<QRadioButton>(form, "RadioButton_Server").setChecked(true);
    type(form, "Edit_Server", server.host);
    find<QSpinBox>(form, "SpinEdit_Port").setValue(server.port);
    type(form, "Edit_Database", server.database);
    type(form, "Edit_User", server.user);
    type(form, "Edit_Password", server.password);
}

TEST_F(Start, TheTillLogsInOpensItsLauncherAndLeaves) {
    // Whatever closes the launcher, the run ends in the same way, once.
    const QList<std::function<void(TFormPosMain&)>> ways = {
        [](TFormPosMain& launcher) { QTest::keyClick(&launcher, Qt::Key_Escape); },
        [](TFormPosMain& launcher) { QTest::keyClick(&launcher, Qt::Key_0); },
        [](TFormPosMain& launcher) { click(launcher, "BitBtn0"); },
        [](TFormPosMain& launcher) { launcher.close(); },
    };
    // Written under Update2 and expected under Update1 at the end: the runs have to carry the path
    // over.
    IniFile(path("Default.ini")).set("Update2", "Path", "files");
    QStringList expected;
    for (const auto& close : ways) {
        Script user({
            in<TFormLogin>([&](TFormLogin& login) {
                EXPECT_EQ(login.windowTitle(), "Ledgerwell 药房管理系统-前台销售 Ver16.0928");
                logIn(login, "li", "wrong");
                EXPECT_EQ(boxes, QStringList("用户名或密码错误，请重新输入！"));
                EXPECT_TRUE(login.isVisible());
                // A leading space and full-width letters must still find the cashier "li".
                logIn(login, " ｌｉ", "secret"); // as the input method writes it
            }),
            in<TFormPosMain>(close),
        });
        EXPECT_EQ(runProgram("前台", "-前台销售", [] { TFormPosMain().exec(); }), 0);
        // The log goes on growing over the four runs, two entries for each. Comparing the whole of
        // it shows an exit that was logged twice or not at all.
        expected << "进入[前台]"
                 << "退出[前台]";
        EXPECT_EQ(log(), expected);
        // The next run expects the message about the wrong password to be the only one.
        boxes.clear();
    }
    EXPECT_EQ(IniFile(path("Default.ini")).text("Update1", "Path"), "files");
}

// Each run first tries to close with Cancel, which must keep the window open, and then closes with
// the answer given.
TEST_F(Start, TheBackOfficeAsksForABackupWhenItCloses) {
    const auto run = [&](const QMessageBox::StandardButton closing) {
        Script user({in<TFormLogin>([](TFormLogin& login) { logIn(login, "admin", "secret"); })});
        return runProgram("后台", {}, [&] {
            TFormMain form;
            form.show();
            answer = QMessageBox::Cancel;
            EXPECT_FALSE(form.close());
            answer = closing;
            // Closing has to wait until exec runs. If the last window closed before it, nothing
            // would be left to end the loop.
            QTimer::singleShot(0, &form, &QWidget::close);
            QApplication::exec();
        });
    };
    const QDir backups(path("Backup"));
    EXPECT_EQ(run(QMessageBox::No), 0);
    // One exit only: the attempt that was cancelled has not been logged.
    EXPECT_EQ(log(), QStringList({"进入[后台]", "退出[后台]"}));
    EXPECT_FALSE(backups.exists());

    EXPECT_EQ(run(QMessageBox::Yes), 0);
    const QStringList files = backups.entryList(QDir::Files);
    ASSERT_EQ(files.size(), 1) << files.join(" ").toStdString();
    // Reading the company's name shows that the backup is a database that opens, and not just a
    // file.
    EXPECT_EQ(Database::openFile(backups.filePath(files[0]))->value("select DWMC from GG_XTBL").toString(),
              "测试药房");
}

TEST_F(Start, SaysWhatKeepsItFromStarting) {
    const auto expectRefusal = [&](const QString& text) {
        boxes.clear();
        // Exit code 1 means that the program didn't start at all. A user who gives up at the login
        // ends it with 0, as the tests below expect.
        EXPECT_EQ(runProgram("后台", {}, [] { FAIL(); }), 1);
        EXPECT_TRUE(boxes.join("").contains(text)) << boxes.join("").toStdString();
    };
    const auto damage = [&](const QString& name, const QByteArray& bytes) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    };
    {
        // Holds the program's own lock file as a second instance would. The block ends before the
        // next case, which would otherwise meet this refusal again.
        QLockFile other(path(QCoreApplication::applicationName() + ".lock"));
        ASSERT_TRUE(other.lock());
        expectRefusal("程序已经运行!");
    }
    damage("zt.db", QByteArray(5000, 'x'));
    expectRefusal("帐套列表");
    QFile::remove(path("zt.db")); // as the message says: nothing is lost with it
    Script user({in<TFormLogin>([](TFormLogin& login) { logIn(login, "admin", "secret"); })});
    // With the damaged list gone, the program finds the account set in the folder again, under its
    // own name.
    EXPECT_EQ(runProgram("后台", {}, [] { EXPECT_EQ(FormDM->AccountSetName, "测试药房"); }), 0);

    // Zero bytes on the one hand, and on the other a readable beginning followed by bytes that
    // can't occur in UTF-8.
    for (const QByteArray& bytes : {QByteArray(64, '\0'), QByteArray("[POS]\nDH=\xff\xfe")}) {
        damage("Default.ini", bytes);
        expectRefusal("已损坏");
    }
    // Stands last, since from here on the program no longer looks into the fixture's folder.
    qputenv("LEDGERWELL_DATA", path("Default.ini").toUtf8()); // a file where the folder should be
    expectRefusal("不能写入数据文件夹");
}

// Here the program itself starts, and only the chosen account set is refused. The login stays open
// for another choice, and leaving it by its cancel button gives exit code 0.
TEST_F(Start, AnAccountSetThatCanNotBeUsedLeavesTheLoginAlive) {
    const auto expectRefusal = [&](const QString& text) {
        boxes.clear();
        Script user({in<TFormLogin>([&](TFormLogin& login) {
            logIn(login, "admin", "secret");
            EXPECT_TRUE(boxes.join("").contains(text)) << boxes.join("").toStdString();
            EXPECT_TRUE(login.isVisible());
            click(login, "BitBtn_Cancel");
        })});
        EXPECT_EQ(runProgram("后台", {}, [] { FAIL(); }), 0);
    };
    const QString later = "update GG_XTBL set SoftVersion = 'Ver17.0101', SchemaMark = 'later'";
    Database::openFile(path("set0.db"))->execute(later);
    expectRefusal("当前软件版本过低！");
    // The refused login must not have put its own mark over that of the later version.
    EXPECT_EQ(Database::openFile(path("set0.db"))->value("select SchemaMark from GG_XTBL"), "later");

    QFile set(path("set0.db"));
    // ReadWrite doesn't truncate: the first 5000 bytes are overwritten and whatever lies behind
    // them stays. The file is closed before the run, so that the bytes have reached it.
    ASSERT_TRUE(set.open(QIODevice::ReadWrite));
    set.write(QByteArray(5000, 'x'));
    set.close();
    expectRefusal("数据文件已损坏");
}

TEST_F(Start, AServerThatDoesNotAnswerLeavesTheLoginAlive) {
    // Listens but never answers. The connection comes about, and the login then waits for a reply
    // that doesn't come.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    Database::openFile(path("zt.db"))
        ->execute("update GG_ZT set DBType = 1, DBServer = ?, DBName = 'x', DBUser = 'x'",
                  {QString("127.0.0.1,%1").arg(silent.serverPort())});
    QElapsedTimer clock;
    int beats = 0;
    QTimer heart;
    QObject::connect(&heart, &QTimer::timeout, [&] { ++beats; });
    // Beats only while the event loop runs. More than 60 beats at 50 ms are over 3 seconds in
    // which the window stayed responsive, and the limit of 10 seconds covers both attempts.
    heart.start(50);
    Script user({
        in<TFormLogin>([&](TFormLogin& login) {
            clock.start();
            logIn(login, "admin", "secret");
            QTest::keyClick(&login, Qt::Key_Escape); // gives the attempt up, not the login
            EXPECT_TRUE(login.isVisible());
            logIn(login, "admin", "secret");
        }),
        [&] { return !boxes.isEmpty(); },
        in<TFormLogin>([&](TFormLogin& login) {
            EXPECT_LT(clock.elapsed(), 10000);
            EXPECT_GT(beats, 60) << "the window was frozen";
            click(login, "BitBtn_Cancel");
        }),
    });
    EXPECT_EQ(runProgram("后台", {}, [] { FAIL(); }), 0);
    // The attempt given up with Escape reports nothing; the one message belongs to the second.
    EXPECT_EQ(boxes.size(), 1);
}

TEST_F(Start, WithoutAnAccountSetTheLoginMakesOne) {
    const auto start = [&](bool onServer, const QString& name) {
        // Both files have to go: as an earlier test shows, a set that is still in the folder is
        // found again without the list.
        for (const char* file : {"zt.db", "set0.db"})
            QFile::remove(path(file));
        boxes.clear();
        Script user({
            in<TFormZT_New>([&](TFormZT_New& form) {
                type(form, "Edit_DWMC", name);
                if (onServer)
                    enterServer(form, "shell_start");
                type(form, "Edit_MM1", "first");
                type(form, "Edit_MM2", "other");
                confirm(form);
                EXPECT_EQ(boxes, QStringList("两次输入的密码不一致，请重新输入！"));
                type(form, "Edit_MM2", "first");
                confirm(form);
            }),
            [] { // the login has taken the new one into its list
                // The form for the new set may have closed before the login knows of it. Answering
                // false makes the script ask again until the list has an entry.
                auto* login = qobject_cast<TFormLogin*>(QApplication::activeModalWidget());
                if (!login || find<QComboBox>(*login, "ComboBox_ZT").count() == 0)
                    return false;
                logIn(*login, "admin", "first");
                return true;
            },
        });
        QString company;
        EXPECT_EQ(runProgram("后台", {}, [&] { company = FormDM->CompanyName; }), 0)
            << boxes.join("; ").toStdString();
        // The differing passwords are the only thing complained of; the second confirmation passes
        // silently.
        EXPECT_EQ(boxes.size(), 1) << boxes.join("; ").toStdString();
        return company;
    };
    EXPECT_EQ(start(false, "新药房"), "新药房");
    if (qEnvironmentVariableIsSet("PGHOST")) {
        EXPECT_EQ(start(true, "新药房"), "新药房");
        // The database exists by now, so the name typed here is not taken over and the company
        // keeps the one from the first start.
        EXPECT_EQ(start(true, "第二台电脑"), "新药房") << "another workstation joins";
    }
}

TEST_F(Start, TheDataFolderThatItMakesIsItsOwnersAlone) {
    const QString made = path("below/data");
    qputenv("LEDGERWELL_DATA", made.toUtf8());
    Script user({in<TFormZT_New>([](TFormZT_New& form) { form.reject(); }),
                 in<TFormLogin>([](TFormLogin& login) { login.reject(); })});
    EXPECT_EQ(runProgram("后台", {}, [] { FAIL(); }), 0);
    // Compared for equality, so a single right for the group or for others fails as well. The
    // folder is created two levels deep, and both dialogs are turned down so that nothing else has
    // to succeed.
    EXPECT_EQ(std::filesystem::status(made.toStdString()).permissions(), std::filesystem::perms::owner_all);
}

TEST_F(Start, ADisabledOperatorCanOnlyEndTheLockedProgram) {
    Script user({
        in<TFormLogin>([](TFormLogin& login) { logIn(login, "li", "secret"); }),
        in<TFormPosMain>([](TFormPosMain& launcher) {
            // The lock screen blocks in exec. Opening it from a timer lets this step end, so that
            // the script can go on to the next one.
            QTimer::singleShot(0, &launcher, [&] { TFormLockScreen(&launcher).exec(); });
        }),
        in<TFormLockScreen>([&](TFormLockScreen& lock) {
            Database::openFile(path("set0.db"))->execute("update BM_YG set QY_FLAG = 'F' where BM = '0001'");
            // After No the screen stays locked and the password can be tried again. After Yes the
            // program ends, which the return of runProgram and the last log entry confirm.
            for (const auto button : {QMessageBox::No, QMessageBox::Yes}) {
                answer = button;
                type(lock, "Edit_MM", "secret");
                click(lock, "BitBtn_OK");
                EXPECT_TRUE(boxes.last().contains("[李梅]已被停用"));
                EXPECT_TRUE(lock.isVisible());
            }
        }),
    });
    EXPECT_EQ(runProgram("前台", {}, [] { TFormPosMain().exec(); }), 0);
    EXPECT_EQ(log().last(), "退出[前台]");
    // Once a program has ended, only the application's own loop lets dialogs wait again.
    QTimer::singleShot(0, qApp, [] { QCoreApplication::exit(); });
    QApplication::exec();
}

TEST_F(Start, JoiningAgainMendsTheEntryOfAServer) {
    if (!qEnvironmentVariableIsSet("PGHOST"))
        GTEST_SKIP() << "needs a PostgreSQL server: run it through ./test";
    const TestAccountSet shared(Database::Engine::Postgres);
    shared.connect()->execute("update GG_XTBL set AdminPassword = ?", {hashPassword("secret")});
    TFormDM context(folder.path());
    const auto join = [&] {
        TFormZT_New form(nullptr);
        type(form, "Edit_DWMC", "药房");
        enterServer(form, shared.server().database);
        type(form, "Edit_MM1", "secret");
        type(form, "Edit_MM2", "secret");
        boxes.clear();
        confirm(form);
        // The form is disabled while it talks to the server, so being enabled again marks the end
        // of the attempt.
        EXPECT_TRUE(QTest::qWaitFor([&] { return form.isEnabled(); }, 10000));
        EXPECT_EQ(form.result(), QDialog::Accepted) << boxes.join("; ").toStdString();
    };
    join();
    EXPECT_EQ(boxes, QStringList());

    // Without the key the stored password of the server can't be read, and the login has to ask
    // for it instead of failing in some other way.
    QFile::resize(path("secret.key"), 0);
    TFormLogin login({});
    // The first entry is the fixture's own set, the second the one just joined.
    find<QComboBox>(login, "ComboBox_ZT").setCurrentIndex(1);
    const QByteArray password = qgetenv("PGPASSWORD");
    qunsetenv("PGPASSWORD"); // the driver would fall back on it
    logIn(login, "admin", "secret");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !boxes.isEmpty(); }, 10000));
    // Put back before the joins below, which need the server again.
    qputenv("PGPASSWORD", password);
    EXPECT_TRUE(boxes.value(0).contains("重新输入服务器的密码")) << boxes.value(0).toStdString();

    // Spoils the address but leaves the database's name. Joining with Yes must correct this entry
    // and keep its number and its default mark, not add another.
    Database::openFile(path("zt.db"))
        ->execute("update GG_ZT set DBServer = 'gone,5432', IsDefault = 'T' where ID = 1");
    join();
    ASSERT_EQ(accountSets().size(), 2);
    const AccountSet mended = accountSets().last();
    EXPECT_EQ(mended.id, 1) << "it stands in the document numbers";
    EXPECT_TRUE(mended.isDefault);
    EXPECT_NO_THROW(mended.connect());

    answer = QMessageBox::No; // two servers may well call their databases the same
    // With No the same name counts as a different database, and a third entry is added.
    join();
    EXPECT_EQ(accountSets().size(), 3);
}

} // namespace
