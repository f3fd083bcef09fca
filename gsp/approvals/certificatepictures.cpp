/*
 * Reads the pictures of one record from its PIC columns and holds changes in memory until store
 * writes them. open has to come first, as it sets the table, key column and record that the
 * queries use. A waiting change hides the stored picture, also when it is empty and stands for a
 * removal. store leaves the changes waiting and acceptChanges drops them, so a save that failed
 * can be repeated.
 */
#include "gsp/approvals/certificatepictures.h"

#include "core/rules/context.h"

#include <QGuiApplication>
#include <QPainter>

void CertificatePictures::open(const QString& table, const QString& key, const QString& record) {
    table_ = table;
    key_ = key;
    record_ = record;
    changes_.clear();
}

bool CertificatePictures::has(const QString& place) const {
    if (changes_.contains(place))
        return !changes_[place].isEmpty();
    // A null or zero-length picture yields no row and so an invalid value. Only the record can be
    // bound; table and column names have to go into the text.
    return FormDM->MainConnection
        ->value(QString("select 1 from %1 where %2 = ? and length(PIC%3) > 0").arg(table_, key_, place),
                {record_})
        .isValid();
}

QByteArray CertificatePictures::picture(const QString& place) const {
    if (changes_.contains(place))
        return changes_[place];
    return FormDM->MainConnection
        ->value(QString("select PIC%1 from %2 where %3 = ?").arg(place, table_, key_), {record_})
        .toByteArray();
}

void CertificatePictures::set(const QString& place, const QByteArray& jpeg) {
    changes_[place] = jpeg;
}

void CertificatePictures::store(Database& database) const {
    // The record's row must already exist, as an update adds none. A removed picture becomes null.
    for (auto change = changes_.begin(); change != changes_.end(); ++change)
        database.execute(QString("update %1 set PIC%2 = ? where %3 = ?").arg(table_, change.key(), key_),
                         {change->isEmpty() ? QVariant() : *change, record_});
}

QImage withApprovalSeal(const QImage& picture) {
    QImage sealed = picture.convertToFormat(QImage::Format_RGB32);
    // On 1000 by 800 pixels the seal is 320 wide and 128 high, centred at 808, 656, and its right
    // end is tilted up.
    const double width = 0.4 * std::min(sealed.width(), sealed.height());
    const QRectF seal(-width / 2, -width / 5, width, width * 2 / 5);

    QPainter painter(&sealed);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(0.8); // what lies below stays readable
    painter.translate(sealed.width() - 0.6 * width, sealed.height() - 0.45 * width);
    painter.rotate(-18);
    painter.setPen(QPen(QColor(200, 0, 0), width / 30));
    painter.drawRoundedRect(seal, width / 15, width / 15);
    QFont font = QGuiApplication::font();
    font.setBold(true);
    font.setPixelSize(std::max(1, int(width / 4)));
    painter.setFont(font);
    painter.drawText(seal, Qt::AlignCenter, "已审核");
    return sealed;
}
