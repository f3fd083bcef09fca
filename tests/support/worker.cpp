#include "tests/support/worker.h"

#include <cstdio>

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

QString Worker::resultOf(QProcess& process) {
    process.waitForFinished(60000);
    return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
}

std::optional<int> Worker::runFrom(const QStringList& arguments) {
    if (arguments.value(1) != "--worker")
        return {};
    std::puts(works().value(arguments.value(2))(arguments.mid(3)).toUtf8());
    return 0;
}
