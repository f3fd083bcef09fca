// Takes the place of the stamping tool: draws the second file into the upper right corner of the first.
#include <QImage>
#include <QPainter>

int main(int argc, char** argv) {
    if (argc != 3)
        return 2;
    const QString file = QString::fromLocal8Bit(argv[1]);
    QImage picture = QImage(file).convertToFormat(QImage::Format_RGB32);
    const QImage stamp(QString::fromLocal8Bit(argv[2]));
    if (picture.isNull() || stamp.isNull())
        return 1;
    QPainter(&picture).drawImage(std::max(0, picture.width() - stamp.width()), 0, stamp);
    return picture.save(file, "JPG") ? 0 : 1;
}
