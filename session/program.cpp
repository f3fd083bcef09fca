#include "session/program.h"

#include "core/data/failure.h"
#include "core/data/hooks.h"
#include "core/net/addresslookup.h"
#include "core/rules/accountsets.h"
#include "core/rules/context.h"
#include "core/rules/login.h"
#include "core/ui/busy.h"
#include "core/ui/messages.h"
#include "session/banner.h"
#include "session/loginform.h"

#include <QEvent>
#include <QKeyEvent>
#include <QLockFile>
#include <QRandomGenerator>
#include <QStandardPaths>
#include <QTemporaryFile>
#include <QTimer>

#include <cstdio>

namespace {

// Its owner's alone: it holds password hashes and the illnesses of members. One that is there already stays
// as it was set up.
bool makeFolder(const QString& path) {
    QDir().mkpath(QFileInfo(path).path());
    return QDir().mkdir(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner) ||
           QFileInfo(path).isDir();
}

bool canWriteTo(const QString& folder) {
    QTemporaryFile file(folder + "/try");
    // A full disk lets a file be made, but nothing be written.
    return makeFolder(folder) && file.open() && file.write("x") == 1 && file.flush();
}

void reportLater(const QString& text) {
    // Not from within the handler: it may have been painting. A handler that fails each time shows one box.
    static bool reporting = false;
    if (std::exchange(reporting, true))
        return;
    QTimer::singleShot(0, qApp, [text] {
        MsgBox(QApplication::activeWindow(), text);
        reporting = false;
    });
}

QString drawPassword() {
    const QString letters = "abcdefghjkmnpqrstuvwxyz23456789"; // none that look alike
    QString password;
    for (int i = 0; i < 10; ++i)
        password += letters[QRandomGenerator::system()->bounded(int(letters.size()))];
    return password;
}

// ./run asks for it, so that the first start needs no answers.
void makeFirstAccountSet() {
    const QString password = drawPassword();
    std::printf("Making the demonstration pharmacy ...\n");
    std::fflush(stdout);
    createAccountSet(
        {.companyName = "康宁大药房", .administratorPassword = password, .populate = populateDemonstration});
    rememberLogin(AdministratorLogin, accountSets().constFirst().id);
    std::printf("\n    Login: admin    Password: %s\n\n"
                "The demonstration's staff, such as zhoumy, begin with the same.\n\n",
                qPrintable(password));
    std::fflush(stdout);
}

// The updater finds here where it has to ask.
void writeUpdateSettings() {
    IniFile& ini = FormDM->DefaultIni;
    const QString address = productInfo().updateAddress;
    ini.begin();
    ini.set("Update1", "URL", address);
    ini.set("Update1", "Path", ini.text("Update2", "Path"));
    ini.set("Update2", "URL", address);
    ini.commit();
}

void leave(const QString& part) {
    WriteLog("退出[" + part + "]");
    try {
        writeUpdateSettings();
    } catch (const Failure& failure) {
        qWarning("%s", failure.what()); // nothing that should keep a program from closing
    }
    FormDM->MainConnection.reset();
}

// Which print format was chosen can be chosen again: nobody mends a file before he sells.
void putDamagedAside(const QString& file) {
    try {
        IniFile intact(file);
    } catch (const Failure& failure) {
        const QString aside = file + ".damaged";
        QFile::remove(aside);
        if (!QFile::rename(file, aside))
            throw;
        MsgBox(nullptr, "打印格式的设置已损坏，请重新选择打印格式！\n原文件已改名为[" + aside + "]。");
    }
}

int run(const QString& part, const QString& suffix, const std::function<void()>& mainWindow) {
    const QString folder = dataFolder();
    const Failure unwritable("不能写入数据文件夹[" + QDir::toNativeSeparators(folder) +
                             "]！\n请检查该文件夹的权限和磁盘的剩余空间。");
    if (!canWriteTo(folder))
        throw unwritable;
    QLockFile instance(folder + "/" + QCoreApplication::applicationName() + ".lock");
    instance.setStaleLockTime(0);
    if (!instance.tryLock())
        throw instance.error() == QLockFile::LockFailedError ? Failure("程序已经运行!") : unwritable;

    QApplication::setWindowIcon(productIcon());
    showLongWorkByItself();
    putDamagedAside(folder + "/PrintFormat.ini");
    TFormDM context(folder);
    lookUpHost = ResolveServerAddress;
    lastHost = LastServerAddress;
    beforeWriting = requireEnabledUser;
    if (qEnvironmentVariableIsSet("LEDGERWELL_DEMO") && accountSets().isEmpty())
        makeFirstAccountSet();
    {
        TFormLogin login(suffix);
        if (login.exec() != QDialog::Accepted)
            return 0;
    }
    mainWindow();
    leave(part);
    return 0;
}

} // namespace

std::function<void()> populateDemonstration;

bool Program::notify(QObject* receiver, QEvent* event) {
    try {
        const auto* key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        if (!key || key->modifiers() != Qt::AltModifier || key->text().isEmpty())
            return QApplication::notify(receiver, event);
        // Alt and a letter that no button answers to would type the letter into the focused box.
        QKeyEvent silent(QEvent::KeyPress, key->key(), key->modifiers(), {}, key->isAutoRepeat());
        const bool result = QApplication::notify(receiver, &silent);
        event->setAccepted(silent.isAccepted());
        return result;
    } catch (const Failure& failure) {
        reportLater(failure.text());
    } catch (const std::exception& error) {
        reportLater("程序发生错误：" + QString::fromLocal8Bit(error.what()));
    }
    return false;
}

ProductInfo productInfo() {
    const IniFile& ini = FormDM->DefaultIni;
    return {.title = ini.text("Public", "ProductTitle", "Ledgerwell 药房管理系统"),
            .owner = ini.text("Public", "ProductOwner", "Ledgerwell"),
            .address = ini.text("Public", "ProductAddress"),
            .phone = ini.text("Public", "ProductPhone"),
            .web = ini.text("Public", "ProductWeb"),
            .updateAddress = ini.text("Public", "ProductUpdate")};
}

QString dataFolder() {
    if (const QString given = qEnvironmentVariable("LEDGERWELL_DATA"); !given.isEmpty())
        return QDir(given).absolutePath();
    const QString beside = QCoreApplication::applicationDirPath() + "/data";
    return canWriteTo(beside)
               ? beside
               : QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/ledgerwell";
}

int runProgram(const QString& part, const QString& suffix, const std::function<void()>& mainWindow) {
    QString reason;
    try {
        return run(part, suffix, mainWindow);
    } catch (const Failure& failure) {
        reason = failure.text();
    } catch (const std::exception& error) {
        reason = QString::fromLocal8Bit(error.what());
    }
    MsgBox(nullptr, reason);
    return 1;
}
