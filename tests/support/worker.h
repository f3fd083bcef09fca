#pragma once
#include <QStringList>

#include <functional>
#include <memory>
#include <optional>

class QProcess;

// Work for a process of its own, as another workstation would do it. It gets the words it was started with
// and answers what it prints.
class Worker {
public:
    using Work = std::function<QString(const QStringList& words)>;
    Worker(const QString& name, Work work);

    std::unique_ptr<QProcess> start(const QStringList& words) const;
    // One process for each list of words; what each of them answered.
    QStringList runTogether(const QList<QStringList>& words) const;
    // Called by the work when it is ready: returns when all the others are.
    static void awaitOthers();
    // Runs the named work when the program was started for it.
    static std::optional<int> runFrom(const QStringList& arguments);

private:
    QString name_;
};
