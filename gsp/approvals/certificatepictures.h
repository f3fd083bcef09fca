#pragma once
#include "core/data/database.h"

#include <QImage>
#include <QMap>

// The pictures that lie in the columns PIC… of one record, named by what follows PIC. Each is read when
// somebody looks at it; changes wait until the record is saved.
class CertificatePictures {
public:
    void open(const QString& table, const QString& key, const QString& record);

    bool has(const QString& place) const;
    QByteArray picture(const QString& place) const; // JPEG
    void set(const QString& place, const QByteArray& jpeg);
    void remove(const QString& place) { set(place, {}); }

    bool hasChanges() const { return !changes_.isEmpty(); }
    void store(Database& database) const;
    void acceptChanges() { changes_.clear(); }

private:
    QString table_, key_, record_;
    QMap<QString, QByteArray> changes_; // an empty one takes the picture away
};

// A copy with the seal "已审核", as pictures of approved records are shown.
QImage withApprovalSeal(const QImage& picture);
