#include "core/device/printer.h"

#include "core/data/failure.h"
#include "core/device/port.h"

#include <QProcess>

void SendToPrinter(const QString& port, const QString& printer, const QByteArray& bytes) {
    if (!port.trimmed().isEmpty()) {
        DevicePort(port).write(bytes);
        return;
    }

    QStringList arguments{"-s", "-o", "raw"};
    if (!printer.trimmed().isEmpty())
        arguments << "-d" << printer.trimmed();
    QProcess spooler;
    spooler.start("lp", arguments);
    spooler.write(bytes);
    spooler.closeWriteChannel();
    if (!spooler.waitForFinished(5000)) {
        if (spooler.error() == QProcess::FailedToStart)
            throw Failure("系统没有安装打印服务！");
        spooler.kill();
        spooler.waitForFinished(1000);
        throw Failure("系统的打印服务没有响应！");
    }
    if (spooler.exitStatus() != QProcess::NormalExit || spooler.exitCode() != 0) {
        const QString name = printer.trimmed().isEmpty() ? "系统默认打印机" : printer.trimmed();
        throw Failure(QString("[%1]不能打印：%2")
                          .arg(name, QString::fromLocal8Bit(spooler.readAllStandardError()).trimmed()));
    }
}
