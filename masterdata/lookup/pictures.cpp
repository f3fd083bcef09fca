/*
 * Keeps a drug's numbered pictures and the note that goes with them. A row of YP_PIC can hold the
 * picture's bytes in PIC, the name of a file in FileName, or both; placeOf decides which one
 * counts, and has, picture and remove follow it. New pictures become JPEG bytes in readPicture or
 * jpegOf, and store puts them in one of the two places as FormDM->PicturesInFiles says. The note
 * takes its own path: drugNotes opens or begins the row, and storeDrugNotes writes it back.
 */
#include "masterdata/lookup/pictures.h"

#include "core/rules/context.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImageReader>
#include <QSaveFile>

namespace {

QString pictureFolder() {
    return FormDM->DataFolder + "/Picture";
}

Database& database() {
    return *FormDM->MainConnection;
}

} // namespace

Dataset drugNotes(const QString& drug) {
    Dataset notes;
    notes.open(database(), "YP_FB", "YPBM = ?", {drug});
    // The row is begun in memory only. It becomes the current one, which storeDrugNotes relies on.
    if (notes.isEmpty())
        notes.append().set("YPBM", drug);
    notes.setCurrent(notes.at(0));
    return notes;
}

void storeDrugNotes(Dataset& notes) {
    database().write([&](Transaction& transaction) {
        transaction.protect(notes);
        // A note of nothing but spaces counts as empty. Its row is removed before apply, so a row
        // that was begun and never filled in isn't kept.
        if (const Row row = notes.current(); row && row.text("YT").trimmed().isEmpty())
            notes.remove(row);
        notes.apply(transaction);
    });
}

// 75 is the quality on Qt's scale of 0 to 100. A null picture gives an empty array.
QByteArray jpegOf(const QImage& picture) {
    QByteArray jpeg;
    QBuffer buffer(&jpeg);
    picture.save(&buffer, "JPG", 75);
    return jpeg;
}

// Phones store an upright photo on its side, with a note to turn it. It is turned here, once for all.
QByteArray readPicture(const QString& file) {
    QFile source(file);
    if (!source.open(QIODevice::ReadOnly))
        throw Failure("不能读取文件[" + file + "]！");
    QByteArray bytes = source.readAll();
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    // Has to be set before read, which then turns the picture itself.
    reader.setAutoTransform(true);
    const QImage picture = reader.read();
    if (picture.isNull())
        throw Failure("文件[" + file + "]不是图片！");
    const bool isTurned = reader.transformation() != QImageIOHandler::TransformationNone;
    // FF D8 begins a JPEG. Such bytes are handed on as they are, which spares them a second loss
    // of quality. Other formats and turned photos are encoded anew from the picture as read.
    return bytes.startsWith("\xFF\xD8") && !isTurned ? bytes : jpegOf(picture);
}

// Records name a file of the folder of pictures. Other parts of a path, which records from elsewhere may
// have, don't count.
QString DrugPictures::fileOf(int number) const {
    QString name =
        database().value("select FileName from YP_PIC where YPBM = ? and XH = ?", {drug_, number}).toString();
    // Without a recorded name, drug "0012" and number 2 give "0012-2.JPG".
    if (name.isEmpty())
        name = QString("%1-%2.JPG").arg(drug_).arg(number);
    // Backslashes become slashes so that QFileInfo sees the folders on every platform:
    // "D:\old\A-1.JPG" leaves "A-1.JPG".
    return pictureFolder() + "/" + QFileInfo(name.replace('\\', '/')).fileName();
}

// With PicturesInFiles a file goes before the bytes in the table; without it the bytes go first
// and a file is what remains. An empty PIC counts as none.
DrugPictures::Place DrugPictures::placeOf(int number) const {
    const bool isFile = QFile::exists(fileOf(number));
    if (isFile && FormDM->PicturesInFiles)
        return Place::Folder;
    const QString stored = "select 1 from YP_PIC where YPBM = ? and XH = ? and length(PIC) > 0";
    if (database().value(stored, {drug_, number}).isValid())
        return Place::AccountSet;
    return isFile ? Place::Folder : Place::None;
}

bool DrugPictures::has(int number) const {
    return placeOf(number) != Place::None;
}

// When there is no picture, the query yields no bytes and fromData makes a null image of them.
QImage DrugPictures::picture(int number) const {
    if (placeOf(number) == Place::Folder)
        return QImage(fileOf(number));
    return QImage::fromData(
        database().value("select PIC from YP_PIC where YPBM = ? and XH = ?", {drug_, number}).toByteArray());
}

void DrugPictures::store(int number, const QByteArray& jpeg) {
    if (!FormDM->PicturesInFiles) {
        // On conflict only PIC changes, so a file name in the same row stays. The update below
        // does likewise with FileName.
        database().execute(
            "insert into YP_PIC (YPBM, XH, PIC) values (?, ?, ?) on conflict (YPBM, XH) do update set "
            "PIC = excluded.PIC",
            {drug_, number, jpeg});
        return;
    }
    // A name of its own: two drugs never share a file.
    QString name = QString("%1-%2.JPG").arg(drug_).arg(number);
    // A slash in a drug's code would lead into another folder: "A/1" with number 2 is saved as
    // "A_1-2.JPG".
    name.replace(QRegularExpression("[/\\\\]"), "_");
    // QSaveFile replaces the old file only at commit, so a failed write leaves the earlier picture
    // whole. The name is recorded after that, once the file is there.
    QSaveFile file(pictureFolder() + "/" + name);
    if (!QDir().mkpath(pictureFolder()) || !file.open(QIODevice::WriteOnly) ||
        file.write(jpeg) != jpeg.size() || !file.commit())
        throw Failure("不能保存图片[" + file.fileName() + "]！");
    database().execute(
        "insert into YP_PIC (YPBM, XH, FileName) values (?, ?, ?) on conflict (YPBM, XH) do update set "
        "FileName = excluded.FileName",
        {drug_, number, name});
}

// Only the shown picture goes. If the row has bytes and a file and the bytes are shown, PIC is
// cleared and the file is shown from then on.
void DrugPictures::remove(int number) {
    if (placeOf(number) != Place::AccountSet)
        return removeFile(number);
    database().execute("update YP_PIC set PIC = null where YPBM = ? and XH = ?", {drug_, number});
}

void DrugPictures::removeAll() {
    // Files first: removeFile reads their names from the rows that are deleted below.
    for (int number = 1; number <= most; ++number)
        removeFile(number);
    database().execute("delete from YP_PIC where YPBM = ?", {drug_});
}

void DrugPictures::removeFile(int number) {
    const QString file = fileOf(number);
    // A file that another row names as well stays on disk, and only this row lets go of it. If the
    // file can't be deleted, the Failure comes before the update and the row keeps its name.
    const bool isShared = database()
                              .value("select 1 from YP_PIC where FileName = ? and not (YPBM = ? and XH = ?)",
                                     {QFileInfo(file).fileName(), drug_, number})
                              .isValid();
    if (!isShared && QFile::exists(file) && !QFile::remove(file))
        throw Failure("不能删除图片[" + file + "]！");
    database().execute("update YP_PIC set FileName = '' where YPBM = ? and XH = ?", {drug_, number});
}
