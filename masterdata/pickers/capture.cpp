/*
 * Gets pictures from a camera, or from a file in its place, and hands them on as bytes or puts
 * them into a record. workstationCamera chooses the source by the settings; the window knows it
 * only as a Camera, opens a device and receives pictures through the frame signal. Frames go to
 * the live view, and taking a photo copies one into the second view, from which TakePhoto reads it
 * once the window is closed. The signals must be connected before a device is opened, because a
 * source may send its picture during open().
 */
#include "masterdata/pickers/capture.h"

#include "core/device/choices.h"
#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/pictures.h"
#include "masterdata/pickers/documentcameras.h"

#include <QBoxLayout>
#include <QCamera>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QFileDialog>
#include <QFormLayout>
#include <QLabel>
#include <QMediaCaptureSession>
#include <QMediaDevices>
#include <QPainter>
#include <QPushButton>
#include <QTabWidget>
#include <QVideoFrame>
#include <QVideoSink>

namespace {

// 0 is the webcam.
int cameraKind() {
    // The kind is the place of the setting in the list of devices. A missing or unknown setting
    // gives -1 there and is raised to 0.
    const QStringList kinds = QString(captureDevices).split('|');
    return std::max(0, int(kinds.indexOf(FormDM->DefaultIni.text("Public", "CaptureDevice"))));
}

// A camera that Qt knows. Its frames pass from the session through the sink, which turns them into
// images; frames that can't be converted are dropped, so receivers don't get a null picture from
// here.
class Webcam : public Camera {
public:
    Webcam() {
        session_.setVideoSink(&sink_);
        connect(&sink_, &QVideoSink::videoFrameChanged, this, [this](const QVideoFrame& shown) {
            if (const QImage picture = shown.toImage(); !picture.isNull())
                emit frame(picture);
        });
    }
    QStringList devices() const override {
        QStringList names;
        for (const QCameraDevice& device : QMediaDevices::videoInputs())
            names << device.description();
        return names;
    }
    void open(int device) override {
        // The devices are listed anew at each call, so the index may point past the end by now.
        // value() then gives a null device instead of reading beyond the list.
        const QCameraDevice chosen = QMediaDevices::videoInputs().value(device);
        if (chosen.isNull()) // it was listed when the window opened
            throw Failure("没有找到摄像头，请检查连线！");
        camera_ = std::make_unique<QCamera>(chosen);
        connect(camera_.get(), &QCamera::errorOccurred, this,
                [this](QCamera::Error, const QString& reason) { emit failed(reason); });
        session_.setCamera(camera_.get());
        camera_->start();
    }
    // Needs a successful open() before it, as camera_ is null until then. The formats follow "自动",
    // which shifts them by one against videoFormats().
    QList<Setting> settings() const override {
        Setting formats{"视频格式", {"自动"}};
        for (const QCameraFormat& format : camera_->cameraDevice().videoFormats())
            formats.options
                << QString("%1 * %2").arg(format.resolution().width()).arg(format.resolution().height());
        return {formats};
    }
    // Takes that shift back: option 3 is the format at index 2. Option 0 asks for index -1, for
    // which value() gives a default format that prescribes nothing.
    void choose(int, int option) override {
        camera_->setCameraFormat(camera_->cameraDevice().videoFormats().value(option - 1));
    }

private:
    QMediaCaptureSession session_;
    QVideoSink sink_;
    std::unique_ptr<QCamera> camera_;
};

// Lets a picture file stand in for a camera with a single device. It sends its one frame, or the
// failure, from within open(), and reads the file again each time, so opening once more shows a
// changed file.
class PictureFile : public Camera {
public:
    explicit PictureFile(QString file) : file_(std::move(file)) {}
    QStringList devices() const override { return {QFileInfo(file_).fileName()}; }
    void open(int) override {
        const QImage picture(file_);
        if (picture.isNull())
            emit failed("不能读取文件[" + file_ + "]！");
        else
            emit frame(picture);
    }

private:
    QString file_;
};

// One window for all kinds of camera; each kind keeps its own settings.
class TFormCapture : public QDialog {
public:
    // Builds the window and opens the device used last. The section's name carries the kind of
    // camera plus one, so a webcam keeps its settings under "FormCapture1".
    explicit TFormCapture(QWidget* owner)
        : QDialog(owner), section_("FormCapture" + QString::number(cameraKind() + 1)) {
        setObjectName("TFormCapture");
        setWindowTitle("拍照");
        live_ = new PictureView;
        photo_ = new PictureView;
        photo_->setObjectName("Image1");
        auto* pages = new QTabWidget;
        pages->addTab(live_, "视频");
        pages->addTab(photo_, "照片");

        auto* stretch = new QCheckBox("照片自动缩放");
        stretch->setChecked(FormDM->DefaultIni.flag(section_, "Capture_Stretch", false));
        photo_->setStretched(stretch->isChecked());
        connect(stretch, &QCheckBox::toggled, this, [this](bool on) {
            photo_->setStretched(on);
            FormDM->DefaultIni.keep(section_, "Capture_Stretch", on);
        });

        devices_ = new QComboBox;
        devices_->setObjectName("ComboBox_Device");
        // The live view must exist by now, since a camera may draw into it. If no camera can be
        // had, camera_ stays null and the list stays empty; the rest of the window is built all
        // the same.
        attempt(owner, {}, [this] {
            camera_ = workstationCamera(live_);
            devices_->addItems(camera_->devices());
        });
        // The index may come from a time with more devices: a stored 2 with one device in the list
        // falls back to 0.
        const int chosen = FormDM->DefaultIni.integer(section_, "DeviceIndex", 0);
        devices_->setCurrentIndex(chosen >= 0 && chosen < devices_->count() ? chosen : 0);
        // The signal comes only from a choice by the user, so setting the index above neither
        // stores it again nor opens the device too early.
        connect(devices_, &QComboBox::activated, this, [this](int device) {
            FormDM->DefaultIni.keep(section_, "DeviceIndex", device);
            openDevice();
        });

        auto* bottom = new QHBoxLayout;
        bottom->addWidget(new QLabel("视频来源"));
        bottom->addWidget(devices_, 1);
        bottom->addWidget(stretch);
        bottom->addStretch();
        addButton(bottom, "btOpen", "打开视频", [this] { openDevice(); })->setEnabled(devices_->count() > 0);
        // The camera decides what a photo is: the base class returns the last live frame, another
        // kind may take a picture of its own.
        take_ = addButton(bottom, "btCapture", "拍照(&C)",
                          [this] { photo_->setPicture(camera_->grab(live_->picture())); });
        save_ = addButton(bottom, "btSave", "保存(&S)", [this] { accept(); });
        addExitButton(bottom, "btExit", "退出(&E)", [this] { reject(); });
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(pages, 1);
        layout->addLayout(settings_ = new QFormLayout);
        layout->addLayout(bottom);
        resize(720, 560);
        // Nothing can be taken or saved before the first frame, which turns both buttons on.
        setReady(false);
        if (!camera_)
            return;

        // These connections come before openDevice(), or the only frame of a picture file would be
        // lost.
        connect(camera_.get(), &Camera::frame, this, [this](const QImage& picture) {
            live_->setPicture(picture);
            setReady(true);
        });
        // A photo taken earlier stays in its view, but it can't be saved until a frame arrives
        // again.
        connect(camera_.get(), &Camera::failed, this, [this](const QString& reason) {
            live_->setPicture({}, "打开视频失败！原因：" + reason);
            setReady(false);
        });
        openDevice();
    }

    const QImage& photo() const { return photo_->picture(); }

private:
    void setReady(bool ready) {
        take_->setEnabled(ready);
        save_->setEnabled(ready);
    }
    void openDevice() {
        if (devices_->count() == 0)
            return live_->setPicture({}, "没有找到摄像头！");
        // When open() throws, showSettings() is skipped, because a camera that isn't open can't be
        // asked for its formats.
        attempt(this, {}, [this] {
            camera_->open(devices_->currentIndex());
            showSettings();
        });
    }
    void showSettings() {
        // The settings belong to the device opened before; removeRow also deletes their boxes and
        // labels.
        while (settings_->rowCount() > 0)
            settings_->removeRow(0);
        for (const Camera::Setting& setting : camera_->settings()) {
            auto* box = new QComboBox;
            box->addItems(setting.options);
            box->setCurrentIndex(setting.chosen);
            // The index is read before the row is added and so equals the setting's place in the
            // list: 0 for the first box, 1 for the next. The camera gets it back in choose().
            connect(box, &QComboBox::activated, this, [this, index = settings_->rowCount()](int option) {
                attempt(this, {}, [&] { camera_->choose(index, option); });
            });
            settings_->addRow(setting.caption, box);
        }
    }

    // Members are destroyed before the base class deletes its child widgets, so the camera is gone
    // before the live view that it may draw into.
    std::unique_ptr<Camera> camera_;
    const QString section_;
    PictureView *live_, *photo_;
    QComboBox* devices_;
    QFormLayout* settings_;
    QPushButton *take_, *save_;
};

} // namespace

// A file in the settings wins over any kind of camera. The panel matters only for document
// cameras; the other two send their pictures through frame.
std::unique_ptr<Camera> workstationCamera(QWidget* panel) {
    const QString file = FormDM->DefaultIni.text("Public", "CaptureFile");
    if (!file.isEmpty())
        return std::make_unique<PictureFile>(file);
    return cameraKind() == 0 ? std::make_unique<Webcam>() : documentCamera(cameraKind(), panel);
}

void PictureView::setPicture(const QImage& picture, const QString& textWithout) {
    picture_ = picture;
    text_ = textWithout;
    update();
}

void PictureView::setStretched(bool stretched) {
    stretched_ = stretched;
    update();
}

void PictureView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), palette().base());
    painter.setPen(palette().color(QPalette::Mid));
    // An outline drawn with a thin pen reaches one pixel beyond the rectangle to the right and
    // below, hence the -1.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    if (picture_.isNull()) {
        painter.setPen(palette().color(QPalette::PlaceholderText));
        painter.drawText(rect(), Qt::AlignCenter | Qt::TextWordWrap, text_);
        return;
    }
    // Two pixels each way are left for the frame. In a view of 482 by 362 a picture of 1920 by
    // 1080 shrinks to 480 by 270, and a smaller one is enlarged. Unstretched, a large picture
    // shows its middle and is clipped inside the frame.
    QSize size = picture_.size();
    if (stretched_)
        size.scale(this->size() - QSize(2, 2), Qt::KeepAspectRatio);
    QRect place({}, size);
    place.moveCenter(rect().center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setClipRect(rect().adjusted(1, 1, -1, -1));
    painter.drawImage(place, picture_);
}

// The save button can be pressed without a photo having been taken, so an accepted window may
// still hold a null picture. That counts as no photo, just like leaving the window.
std::optional<QByteArray> TakePhoto(QWidget* owner) {
    TFormCapture form(owner);
    if (!runDialog(form) || form.photo().isNull())
        return std::nullopt;
    return jpegOf(form.photo());
}

std::optional<QByteArray> ChoosePicture(QWidget* owner) {
    QFileDialog dialog(owner, "选择图片", {}, "JPG files (*.JPG *.jpg *.jpeg)");
    dialog.setFileMode(QFileDialog::ExistingFile);
    if (!runDialog(dialog))
        return std::nullopt;
    return readPicture(dialog.selectedFiles().first());
}

// Without a photo the record keeps the picture it had, and the caller learns from false that there
// is nothing to save.
bool CapturePicture(QWidget* owner, const Row& record, const QString& suffix) {
    const auto photo = TakePhoto(owner);
    if (photo)
        record.set("PIC" + suffix, *photo);
    return photo.has_value();
}
