#pragma once
#include <QIODevice>
#include <QList>
#include <QString>

#include <minizip/unzip.h>

// Reads zip archives. It uses the library that also writes our workbooks: others bring functions of the same
// names, and then both stop working.
class ZipArchive {
public:
    struct Entry {
        QString name; // "/" between folders and at a folder's end
        qint64 size = 0;
        int permissions = 0; // as on Unix; 0 when the archive comes from elsewhere
        unz64_file_pos place{};
    };

    explicit ZipArchive(const QString& path);
    ~ZipArchive() { unzClose(file_); }
    ZipArchive(const ZipArchive&) = delete;
    ZipArchive& operator=(const ZipArchive&) = delete;

    const QList<Entry>& entries() const { return entries_; }
    const Entry* find(const QString& name) const; // regardless of case
    // Never writes more than the entry's size.
    void unpack(const Entry& entry, QIODevice& target);

private:
    unzFile file_;
    QList<Entry> entries_;
};

// Unpacks all files, over those that exist. An archive with an entry that leaves the folder is refused before
// anything is written.
void UnzipToDir(const QString& zipFile, const QString& folder);
