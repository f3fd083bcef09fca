/*
 * Runs an external program with its standard streams on the null device, and keeps an event loop
 * going until it has ended.
 */
#include "core/device/program.h"

#include "core/data/failure.h"

#include <QEventLoop>
#include <QProcess>

#include <fcntl.h>

void RunAndWait(const QString& program, const QStringList& arguments, int inheritedFile) {
    QProcess process;
    // This runs in the child before the program is loaded: it clears close-on-exec there and
    // leaves this process's own descriptor as it was.
    if (inheritedFile >= 0)
        process.setChildProcessModifier([=] { fcntl(inheritedFile, F_SETFD, 0); });
    process.setStandardInputFile(QProcess::nullDevice());
    process.setStandardOutputFile(QProcess::nullDevice());
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(program, arguments);
    if (!process.waitForStarted(-1))
        throw Failure(QString("不能启动[%1]：%2").arg(program, process.errorString()));
    QEventLoop loop;
    QObject::connect(&process, &QProcess::finished, &loop, &QEventLoop::quit);
    // The state is asked first, because a program that has already ended would no longer quit the
    // loop.
    while (process.state() != QProcess::NotRunning)
        loop.exec(QEventLoop::ExcludeUserInputEvents);
}
