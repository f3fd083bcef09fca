#pragma once
#include "core/data/dataset.h"

#include <QImage>
#include <QObject>
#include <QWidget>

#include <memory>
#include <optional>

// Where photos come from: a camera of this workstation, or a picture file that stands for one.
class Camera : public QObject {
    Q_OBJECT
public:
    virtual QStringList devices() const = 0;
    virtual void open(int device) = 0;
    struct Setting {
        QString caption;
        QStringList options;
        int chosen = 0;
    };
    virtual QList<Setting> settings() const { return {}; } // of the open device
    virtual void choose(int /*setting*/, int /*option*/) {}
    virtual QImage grab(const QImage& lastFrame) { return lastFrame; }

signals:
    void frame(const QImage& picture); // what it sees
    void failed(const QString& reason);
};
// The file that [Public] CaptureFile names, else the workstation's kind of cameras; a Failure when that
// can't be reached. The panel is where the live picture is shown.
std::unique_ptr<Camera> workstationCamera(QWidget* panel);

// Shows a picture, as large as it is or stretched to the room there is.
class PictureView : public QWidget {
public:
    using QWidget::QWidget;
    void setPicture(const QImage& picture, const QString& textWithout = {});
    void setStretched(bool stretched);
    const QImage& picture() const { return picture_; }
    QSize sizeHint() const override { return {480, 360}; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QImage picture_;
    QString text_;
    bool stretched_ = true;
};

// Lets the user take a photo (TFormCapture); JPEG, nothing without one.
std::optional<QByteArray> TakePhoto(QWidget* owner);
// Lets him choose a file instead.
std::optional<QByteArray> ChoosePicture(QWidget* owner);
// Puts a photo into the record's column "PIC" + suffix (TCapture). The caller saves the record.
bool CapturePicture(QWidget* owner, const Row& record, const QString& suffix);
