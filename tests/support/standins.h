#pragma once
#include "core/rules/context.h"

#include <QCoreApplication>

#include <filesystem>

// Gives the run's data folder what takes the place of devices and programs of other makers.
inline void installStandins() {
    std::filesystem::copy(
        QCoreApplication::applicationDirPath().toStdString() + "/standins", FormDM->DataFolder.toStdString(),
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
}

inline QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

inline void writeFile(const QString& path, const QByteArray& content) {
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size())
        throw std::runtime_error("can't write " + path.toStdString());
}
