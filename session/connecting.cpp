#include "session/connecting.h"

#include <QFutureWatcher>
#include <QPromise>
#include <QTimer>

#include <memory>
#include <thread>

QObject* tryServer(const ServerAddress& address, QObject* owner,
                   const std::function<void(const QString& failure)>& done) {
    auto* watcher = new QFutureWatcher<QString>(owner);
    const auto finish = [watcher, done, finished = std::make_shared<bool>(false)](const QString& failure) {
        if (std::exchange(*finished, true))
            return;
        watcher->deleteLater();
        done(failure);
    };
    QObject::connect(watcher, &QFutureWatcherBase::finished, watcher,
                     [watcher, finish] { finish(watcher->result()); });
    // Each address behind a name has its own time limit, and so has the name service.
    QTimer::singleShot(9000, watcher, [address, finish] {
        finish(QString("服务器[%1]没有应答，请检查网络和服务器！").arg(address.host));
    });

    QPromise<QString> promise;
    watcher->setFuture(promise.future());
    // The driver can't be interrupted, so nobody waits for this thread.
    std::thread([address, promise = std::move(promise)]() mutable {
        promise.start();
        QString failure;
        try {
            Database::openServer(address);
        } catch (const std::exception& error) {
            failure = QString::fromUtf8(error.what());
        }
        promise.addResult(failure);
        promise.finish();
    }).detach();
    return watcher;
}
