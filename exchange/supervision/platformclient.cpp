/*
 * Unpacks, finds and starts the platform's client and makes contact with its bridge. Unpacking,
 * starting and the search for a running process all build their paths from clientFolder, so they
 * mean the same program. reachBridge brings the parts together: another host is merely resolved to
 * an address, while on this computer the program must exist and is greeted, and started if it
 * stays silent.
 */
#include "exchange/supervision/platformclient.h"

#include "core/excel/ziparchive.h"
#include "core/net/addresslookup.h"
#include "core/net/bridge.h"
#include "core/rules/context.h"

#include <QProcess>
#include <QTemporaryDir>

namespace {

constexpr char programName[] = "/DrugSupervise.exe";

QString clientFolder() {
    return FormDM->DataFolder + "/DrugSupervise";
}

QString existingProgram() {
    const QString program = clientFolder() + programName;
    if (!QFile::exists(program))
        throw Failure("请先创建" + platformName + "！");
    return program;
}

} // namespace

QString dropFolder() {
    return clientFolder() + "/INPUT";
}

// By its command line, which also names a program that another one runs for it.
bool isClientRunning() {
    // The kernel separates the arguments in cmdline by zero bytes. The first two are compared
    // whole, which covers a direct start and one through a runner. A process that ends meanwhile
    // just can't be opened.
    const QByteArray program = QFile::encodeName(clientFolder() + programName);
    for (const QString& process : QDir("/proc").entryList({"[0-9]*"}, QDir::Dirs)) {
        QFile command("/proc/" + process + "/cmdline");
        if (command.open(QIODevice::ReadOnly) && command.readAll().split('\0').mid(0, 2).contains(program))
            return true;
    }
    return false;
}

void unpackClient() {
    const QString package = FormDM->DataFolder + "/DrugSupervise.zip";
    const QTemporaryDir trial(FormDM->DataFolder + "/unpacked");
    UnzipToDir(package, trial.path());
    if (!QFile::exists(trial.path() + programName))
        throw Failure("[" + package + "]中没有该程序！");
    QDir folder(clientFolder());
    // Removes only files directly in the folder; subfolders such as INPUT keep their contents.
    for (const QString& file : folder.entryList(QDir::Files | QDir::Hidden))
        folder.remove(file);
    folder.mkpath(folder.filePath("CustomConfig"));
    UnzipToDir(package, folder.path());
}

void startClient(const QString& parameter) {
    const QString program = existingProgram();
    if (isClientRunning())
        return;
    QProcess client;
    client.setProgram(program);
    client.setArguments({parameter});
    client.setWorkingDirectory(clientFolder());
    client.setStandardOutputFile(QProcess::nullDevice());
    client.setStandardErrorFile(QProcess::nullDevice());
    if (!client.startDetached())
        throw Failure("不能启动[" + program + "]！");
}

QString greetBridge(const QString& baseUrl) {
    const BridgeReply reply =
        BridgeDownload(baseUrl, {{"SoftType", FormDM->DrugCodeInterfaceType}, {"action", "Get_Hello"}},
                       std::chrono::seconds(5));
    if (reply.code != 0)
        throw Failure("通讯失败!");
    return reply.message.toString();
}

QString reachBridge(const QString& host) {
    if (!host.contains("本机"))
        return BridgeBaseUrl(ResolveServerAddress(host));
    existingProgram();
    const QString url = BridgeBaseUrl(host);
    try {
        greetBridge(url);
    } catch (const BridgeSilent&) {
        startClient(FormDM->DrugCodeInterfaceType);
        // Thrown even when the start succeeded, since the user still has to log in. The handler
        // below doesn't catch it, as handlers of one try don't cover each other.
        throw Failure("请先登录" + platformName + "！");
    } catch (const Failure&) { // it answers, and will say what is wrong with each request
    }
    return url;
}
