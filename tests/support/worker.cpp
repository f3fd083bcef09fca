#include "tests/support/worker.h"

#include <QCoreApplication>
#include <QProcess>

#include <cstdio>
#include <memory>
#include <vector>

namespace {
QHash<QString, Worker::Work>& works() {
    static QHash<QString, Worker::Work> works;
    return works;
}
} // namespace

Worker::Worker(const QString& name, Work work) : name_(name) {
    works().insert(name, std::move(work));
}

std::unique_ptr<QProcess> Worker::start(const QStringList& words) const {
    auto process = std::make_unique<QProcess>();
    process->setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process->start(QCoreApplication::applicationFilePath(), QStringList{"--worker", name_} + words);
    return process;
}

QStringList Worker::runTogether(const QList<QStringList>& words) const {
    std::vector<std::unique_ptr<QProcess>> processes;
    for (const QStringList& own : words)
        processes.push_back(start(own));
    for (const auto& process : processes)
        while (!process->canReadLine() && process->waitForReadyRead(60000)) {
        }
    for (const auto& process : processes) {
        process->readLine();
        process->write("go\n");
        process->waitForBytesWritten();
    }
    QStringList results;
    for (const auto& process : processes) {
        process->waitForFinished(120000);
        results << QString::fromUtf8(process->readAllStandardOutput()).trimmed();
    }
    return results;
}

void Worker::awaitOthers() {
    std::puts("ready");
    std::fflush(stdout);
    std::getchar();
}

std::optional<int> Worker::runFrom(const QStringList& arguments) {
    if (arguments.value(1) != "--worker")
        return {};
    std::puts(works().value(arguments.value(2))(arguments.mid(3)).toUtf8());
    return 0;
}
