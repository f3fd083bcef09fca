#pragma once
#include "core/data/dataset.h"

#include <QImage>

// The pictures of one drug, numbered 1 to 5. They lie in the account set, or as files in the folder of
// pictures. The workstation says where new ones go, and which is shown when there are both.
class DrugPictures {
public:
    static constexpr int most = 5;

    explicit DrugPictures(QString drug) : drug_(std::move(drug)) {}

    bool has(int number) const;
    QImage picture(int number) const; // null when there is none
    void store(int number, const QByteArray& jpeg);
    void remove(int number); // the one that is shown
    void removeAll();        // of a deleted drug

private:
    enum class Place { None, AccountSet, Folder };
    Place placeOf(int number) const; // of the picture that is shown
    QString fileOf(int number) const;
    void removeFile(int number);

    QString drug_;
};

// What the drug is for, shown below its pictures: one row, begun when there is none.
Dataset drugNotes(const QString& drug);
void storeDrugNotes(Dataset& notes);

QByteArray jpegOf(const QImage& picture);
// What a chosen file holds, as JPEG. A Failure when it is no picture.
QByteArray readPicture(const QString& file);
