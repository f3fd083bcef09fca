#include "core/excel/ziparchive.h"

#include "core/data/failure.h"

#include <QStringDecoder>

#include <filesystem>

ZipArchive::ZipArchive(const QString& path) : file_(unzOpen64(QFile::encodeName(path).constData())) {
    if (!file_)
        throw Failure("压缩文件不存在或已损坏。");
    int result = unzGoToFirstFile(file_);
    for (; result == UNZ_OK; result = unzGoToNextFile(file_)) {
        unz_file_info64 info;
        QByteArray name(1024, '\0');
        Entry entry;
        if (unzGetCurrentFileInfo64(file_, &info, name.data(), name.size() - 1, nullptr, 0, nullptr, 0) !=
                UNZ_OK ||
            unzGetFilePos64(file_, &entry.place) != UNZ_OK)
            break;
        // Without the mark for UTF-8, names are in the code page of the Windows that packed them.
        QStringDecoder decode(info.flag & 0x800 ? "UTF-8" : "GBK");
        entry.name = QString(decode(name.constData())).replace('\\', '/');
        entry.size = qint64(info.uncompressed_size);
        entry.permissions = int(info.external_fa >> 16) & 0777;
        entries_.append(entry);
    }
    if (result != UNZ_END_OF_LIST_OF_FILE) {
        unzClose(file_);
        throw Failure("压缩文件已损坏。");
    }
}

const ZipArchive::Entry* ZipArchive::find(const QString& name) const {
    for (const Entry& entry : entries_)
        if (entry.name.compare(name, Qt::CaseInsensitive) == 0)
            return &entry;
    return nullptr;
}

void ZipArchive::unpack(const Entry& entry, QIODevice& target) {
    unz64_file_pos place = entry.place;
    if (unzGoToFilePos64(file_, &place) != UNZ_OK || unzOpenCurrentFile(file_) != UNZ_OK)
        throw Failure(QString("[%1]已损坏。").arg(entry.name));
    QByteArray block(1 << 16, Qt::Uninitialized);
    int size;
    while ((size = unzReadCurrentFile(file_, block.data(), unsigned(block.size()))) > 0) {
        if (target.write(block.constData(), size) != size) {
            unzCloseCurrentFile(file_);
            throw Failure(QString("[%1]不能写入：%2").arg(entry.name, target.errorString()));
        }
    }
    const bool intact = unzCloseCurrentFile(file_) == UNZ_OK && size == 0; // closing compares the check sum
    if (!intact)
        throw Failure(QString("[%1]已损坏。").arg(entry.name));
}

void UnzipToDir(const QString& zipFile, const QString& folder) {
    ZipArchive archive(zipFile);
    for (const ZipArchive::Entry& entry : archive.entries()) {
        const QString name = QDir::cleanPath(entry.name);
        if (name.startsWith('/') || name.contains(':') || name == ".." || name.startsWith("../"))
            throw Failure(QString("压缩文件中的[%1]不在目标文件夹内，已拒绝解压。").arg(entry.name));
    }
    for (const ZipArchive::Entry& entry : archive.entries()) {
        const QString path = QDir(folder).filePath(QDir::cleanPath(entry.name));
        const bool isFolder = entry.name.endsWith('/');
        QFile file(path);
        if (!QDir().mkpath(isFolder ? path : QFileInfo(path).path()) ||
            (!isFolder && !file.open(QIODevice::WriteOnly)))
            throw Failure(QString("不能写入[%1]。").arg(path));
        if (isFolder)
            continue;
        archive.unpack(entry, file);
        if (!file.flush())
            throw Failure(QString("[%1]不能写入：%2").arg(path, file.errorString()));
        file.close();
        if (entry.permissions)
            std::filesystem::permissions(path.toStdU16String(),
                                         std::filesystem::perms(entry.permissions | 0600));
    }
}
