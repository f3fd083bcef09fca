/*
 * Bytes reach a printer in one of two ways: straight to a port through DevicePort, or through the
 * system's lp command to a named printer. Before lp gets anything, WorkingPrinter() searches the
 * text of lpstat for signs that the printer is stopped or refuses jobs. Both commands run through
 * ask(), which gives up after five seconds, so that a print service that hangs ends in a Failure.
 */
#include "core/device/printer.h"

#include "core/data/failure.h"
#include "core/device/port.h"

#include <QProcess>
#include <QRegularExpression>

namespace {

struct Answer {
    bool isRefusal;
    QString text, refusal;
};

// Of a command of the system's print service.
Answer ask(const QString& command, const QStringList& arguments, const QByteArray& input = {}) {
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LC_ALL", "C.UTF-8"); // the state is read from the text
    process.setProcessEnvironment(environment);
    process.start(command, arguments);
    process.write(input);
    process.closeWriteChannel();
    // False covers two cases: the command could not be started, or it still runs after five
    // seconds. Only the second leaves a process behind, which must be killed and waited for before
    // its QProcess goes.
    if (!process.waitForFinished(5000)) {
        if (process.error() == QProcess::FailedToStart)
            throw Failure("系统没有安装打印服务！");
        process.kill();
        process.waitForFinished(1000);
        throw DeviceSilent("系统的打印服务没有响应！");
    }
    return {process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0,
            QString::fromUtf8(process.readAllStandardOutput()),
            QString::fromUtf8(process.readAllStandardError()).trimmed()};
}

} // namespace

void AwaitPrintService() {
    ask("lpstat", {"-r"});
}

QString WorkingPrinter(const QString& name) {
    const QString state = ask("lpstat", {"-d", "-p", "-a"}).text;
    QString printer = name.trimmed();
    if (printer.isEmpty()) {
        static const QRegularExpression usual("^system default destination: (\\S+)",
                                              QRegularExpression::MultilineOption);
        // "system default destination: XP58" gives "XP58". Without such a line the capture is
        // empty, and the next check refuses.
        printer = usual.match(state).captured(1);
    }
    if (printer.isEmpty())
        throw Failure("没有默认打印机，请在操作系统中设置！");
    // "printer XP58 disabled since … -", "XP58 not accepting requests since … -", each with a line of
    // reasons.
    const QRegularExpression stopped(QString("^(?:printer )?%1 (disabled|not accepting).*\\n?(?:\\t(.*))?")
                                         .arg(QRegularExpression::escape(printer)),
                                     QRegularExpression::MultilineOption);
    // A printer that lpstat doesn't know matches nothing here and passes; its refusal comes from
    // lp in SendToPrinter().
    if (const auto found = stopped.match(state); found.hasMatch())
        throw Failure(QString("打印机[%1]%2，请检查打印机和纸张！%3")
                          .arg(printer, found.captured(1) == "disabled" ? "已停止" : "不接收任务",
                               found.captured(2).trimmed()));
    return printer;
}

void SendToPrinter(const QString& port, const QString& printer, const QByteArray& bytes,
                   const QString& title) {
    // A port wins over a printer's name; the title is then unused, as there is no queue.
    if (!port.trimmed().isEmpty()) {
        DevicePort(port).write(bytes);
        return;
    }
    const QString name = WorkingPrinter(printer);
    // "raw" passes the bytes on without conversion. No file is named, so lp reads them from its
    // standard input.
    QStringList arguments{"-s", "-o", "raw", "-d", name};
    if (!title.isEmpty())
        arguments << "-t" << title;
    const Answer answer = ask("lp", arguments, bytes);
    if (answer.isRefusal)
        throw Failure(QString("打印机[%1]不能打印：%2").arg(name, answer.refusal));
}
