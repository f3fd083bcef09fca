/*
 * Drives three kinds of document camera behind the Camera interface, each through its own library
 * loaded at run time. A photo takes the same path for all: grab() has the library write a file
 * through grabTo(), then reads it back as an image. The live picture differs: PolledCamera fetches
 * it on a timer and emits it, while the other two hand the library a panel's window and emit an
 * empty frame. documentCamera() picks the class.
 */
#include "masterdata/pickers/documentcameras.h"

#include "core/data/failure.h"
#include "core/device/library.h"

#include <QTemporaryDir>
#include <QTimer>

namespace {

// They all deliver a photo as a file.
class LibraryCamera : public Camera {
public:
    QImage grab(const QImage&) override {
        // The folder deletes itself and the file when grab() returns, so the photo must be in
        // memory by then.
        const QTemporaryDir folder;
        const QString file = folder.filePath("Capture.bmp");
        grabTo(file);
        const QImage photo(file);
        // The results of the library calls in grabTo() are not looked at; an absent or unreadable
        // file gives a null image, and that counts as the failure.
        if (photo.isNull())
            throw Failure("拍照片失败");
        return photo;
    }

protected:
    LibraryCamera(const QString& file, const QString& refusal) : library(file, refusal) {}
    virtual void grabTo(const QString& file) = 0;

    static QStringList listOf(int count, const std::function<QString(int)>& name) {
        QStringList names;
        for (int i = 0; i < count; ++i)
            names << name(i);
        return names;
    }

    // Belongs to the base, so it is loaded before a derived class sets its members and still there
    // for the last call in a derived destructor.
    const DeviceLibrary library;
};

class PolledCamera : public LibraryCamera {
public:
    PolledCamera() : LibraryCamera("dyp.dll", "打开【远程审方专用高拍仪(1)】接口(dyp.dll)失败！") {
        connect(&timer_, &QTimer::timeout, this, &PolledCamera::look);
    }
    ~PolledCamera() override { close(); }

    QStringList devices() const override {
        return listOf(library.call("dypListDevices", 0), [this](int i) {
            return QString::fromLocal8Bit(library.answer<const char*>("dypGetDeviceName", i));
        });
    }
    void open(int device) override {
        // Emptied first, so that settings() doesn't list the last device's formats when this one
        // fails to open.
        formats_.clear();
        if (!start(device, nullptr))
            return;
        formats_.resize(256);
        // The return value is taken as the count. A -1 becomes 0 and a 300 becomes 256, so the
        // list never outgrows the buffer that was passed.
        formats_.resize(
            std::clamp(library.call("dypGetSupportedFormats", device, formats_.data(), 256), 0, 256));
        // The first opening had no format and served to ask for these; choose() opens the device
        // again with one. Out of ten formats that is index 4, out of three the last, index 2.
        if (!formats_.isEmpty())
            choose(0, std::min(4, int(formats_.size()) - 1));
    }
    QList<Setting> settings() const override {
        return {{"视频格式",
                 listOf(int(formats_.size()),
                        [this](int i) {
                            const Format& format = formats_[i];
                            // A name of 16 characters leaves no room for a closing zero, hence the
                            // bounded length.
                            const QString name = QString::fromLatin1(format.name, qstrnlen(format.name, 16));
                            return QString("%1 @ %2 * %3").arg(name).arg(format.width).arg(format.height);
                        }),
                 format_}};
    }
    void choose(int, int option) override { start(device_, &formats_[format_ = option]); }

private:
    // The library fills an array of these, so the order and sizes of the fields must stay.
    struct Format {
        char name[16];
        int width, height;
    };
    void close() {
        // The running timer is the sign of an open device, so it is asked before it is stopped.
        if (timer_.isActive())
            library.call("dypCloseDevice", device_);
        timer_.stop();
    }
    bool start(int device, const Format* format) {
        // Must come while device_ still names the old device.
        close();
        device_ = device;
        if (library.call("dypOpenDevice", device, format) != 1) {
            emit failed("不能打开设备！");
            return false;
        }
        timer_.start(1000);
        look();
        return true;
    }
    void look() {
        const int width = library.call("dypGetWidth", device_),
                  height = library.call("dypGetHeight", device_);
        // The QImage below reads 3 * width * height bytes whatever dypGetSize says, 921600 for 640
        // * 480, so the buffer is never smaller than that.
        QByteArray bytes(std::max({0, library.call("dypGetSize", device_), 3 * width * height}), '\0');
        library.call("dypGetPreviewImage", device_, bytes.data(), 1);
        const auto* pixels = reinterpret_cast<const uchar*>(bytes.constData());
        // The image only borrows bytes, which end with this method, so the emitted one needs
        // pixels of its own. The flip turns bottom-up rows upright.
        emit frame(QImage(pixels, width, height, 3 * width, QImage::Format_BGR888).mirrored().copy());
    }
    void grabTo(const QString& file) override {
        library.call("dypSaveImage", device_, QFile::encodeName(file).constData(), 0);
    }

    int device_ = 0, format_ = 0;
    QList<Format> formats_;
    QTimer timer_; // runs while the device is open
};

class ScanningCamera : public LibraryCamera {
public:
    explicit ScanningCamera(QWidget* panel)
        : LibraryCamera("DocumentCamera.dll",
                        "打开【远程审方专用高拍仪(2)】失败！原因：不能加载DocumentCamera.dll"),
          panel_(panel) {}
    ~ScanningCamera() override { library.call("StopPreview"); }

    QStringList devices() const override {
        return listOf(library.call("DeviceCount"), [this](int i) {
            return QString::fromLocal8Bit(library.answer<const char*>("DeviceName", i));
        });
    }
    void open(int device) override {
        library.call("SelectDevice", device);
        library.call("StartPreview", panel_->winId());
        emit frame({});
    }
    QList<Setting> settings() const override {
        const int capability = library.call("ScanSizeCapability");
        QStringList sizes{"全部"};
        if (capability == 8)
            sizes << "A3";
        if (capability > 1)
            sizes << "A4"
                  << "A5"
                  << "A6"
                  << "A7"
                  << "名片"
                  << "身份证";
        return {{"分 辨 率", listOf(library.call("ResolutionCount"),
                                    [this](int i) {
                                        return QString("%1*%2")
                                            .arg(library.call("ResolutionWidth", i))
                                            .arg(library.call("ResolutionHeight", i));
                                    })},
                {"扫描尺寸", sizes << "自定义"}};
    }
    // The setting is the position in the list from settings(), so its two entries must keep their
    // order.
    void choose(int setting, int option) override {
        library.call(setting == 0 ? "SelectResolution" : "SelectScanSize", option);
    }

private:
    void grabTo(const QString& file) override {
        library.call("CaptureToFile", QFile::encodeName(file).constData());
    }
    QWidget* panel_;
};

class VideoInputCamera : public LibraryCamera {
public:
    explicit VideoInputCamera(QWidget* panel)
        : LibraryCamera("VideoInput.dll", "打开【远程审方专用高拍仪(3)】接口(VideoInput.dll)失败！"),
          handle_(library.answer<void*>("CreateVideoInput", 0)), panel_(panel) {}
    ~VideoInputCamera() override { library.call("ReleaseVideoInput", handle_); }

    QStringList devices() const override {
        return listOf(library.call("GetDeviceCount", handle_), [this](int i) {
            // Zeroed and passed as 255 long, so that a closing zero remains.
            char16_t name[256] = {};
            library.call("GetDeviceName", handle_, i, name, 255);
            return QString::fromUtf16(name);
        });
    }
    void open(int device) override {
        library.call("SetPreviewWindow", handle_, panel_->winId());
        library.call("OpenDevice", handle_, device);
        library.call("StartPlayDevice", handle_, device);
        emit frame({});
    }

private:
    void grabTo(const QString& file) override { library.call("GrabToFile", handle_, file.utf16()); }
    void* const handle_;
    QWidget* panel_;
};

} // namespace

std::unique_ptr<Camera> documentCamera(int kind, QWidget* panel) {
    if (kind == 1)
        return std::make_unique<PolledCamera>();
    if (kind == 2)
        return std::make_unique<ScanningCamera>(panel);
    return std::make_unique<VideoInputCamera>(panel);
}
