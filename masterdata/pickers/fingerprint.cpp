/*
 * Takes and compares fingerprints on one of two readers, looking up the setting on each call. The
 * first reader is driven through libraries inside this process, the second by starting a program
 * and exchanging a file with it. Either way a template travels as text: registering returns it to
 * the caller, and verifying gets it back as the stored argument. The lower parts throw Failure,
 * and the dialog's log or attempt turns that into something the user can read.
 */
#include "masterdata/pickers/fingerprint.h"

#include "core/data/failure.h"
#include "core/device/library.h"
#include "core/device/program.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"

#include <QBoxLayout>
#include <QCoreApplication>
#include <QDialog>
#include <QFileInfo>
#include <QPlainTextEdit>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>

namespace {

using Tell = std::function<void(const QString&)>;
constexpr int templateSize = 256, passingScore = 50;

// 设备(1): a module with its maker's libraries, open as long as the object lives.
class FingerprintModule {
public:
    FingerprintModule() {
        auto opens = [this](int kind, int port, int rate) {
            return module_.call("ZAZOpenDeviceEx", &handle_, kind, port, rate, 2, 0) == 0;
        };
        // The first success ends the search, so handle_ belongs to the connection that opened.
        // Kind 1 comes last, on ports 1 to 16.
        bool open = opens(0, 0, 1) || opens(2, 0, 1);
        for (int port = 1; !open && port <= 16; ++port)
            open = opens(1, port, 6);
        if (!open)
            throw Failure("打开设备失败，请检查连接!");
    }
    // Runs only for a module that did open, because a constructor that throws leaves no object to
    // destroy.
    ~FingerprintModule() { module_.call("ZAZCloseDeviceEx", handle_); }

    QByteArray capture(const Tell& tell) const {
        tell("打开设备成功!");
        const QString setting = FormDM->DefaultIni.text("Public", "FingerprintPassword", "00000000");
        // The opened setting is read as hex, two digits to a byte, and a result shorter than four
        // bytes is filled up with zero bytes.
        QByteArray password =
            QByteArray::fromHex(openSecret(setting, FormDM->DataFolder).toLatin1()).leftJustified(4, '\0');
        require(ask("ZAZVfyPwd", password.data()), "较验密码失败!");

        tell("请将手指压在指纹仪上...");
        // Asks again until there is an image. The 301st refusal still passes the check, the 302nd
        // ends the capture.
        for (int calls = 1; !ask("ZAZGetImage"); ++calls) {
            require(calls < 302, "生成指纹图出错!");
            QThread::msleep(1);
        }
        checkPicture();

        QByteArray marks(4096, '\0');
        int length = 0;
        require(ask("ZAZGenChar", 2) && ask("ZAZUpChar", 2, marks.data(), &length), "生成指纹特征码失败!");
        tell("采集指纹特征码完成!");
        // Cut to 256 bytes, which become 512 hex digits in the record.
        return marks.left(templateSize);
    }

    // Both templates are cut to the shorter length and then filled with zeros to 256 bytes, so
    // that equal spans are compared: a stored one of 200 bytes leaves 200 bytes and 56 zeros on
    // either side. The first byte of the captured one picks the matcher, so it must not be empty.
    int score(QByteArray captured, QByteArray stored) const {
        const bool isNewKind = captured.at(0) == 3;
        const auto common = std::min(captured.size(), stored.size());
        for (QByteArray* bytes : {&captured, &stored})
            *bytes = bytes->left(common).leftJustified(templateSize, '\0');
        return short(isNewKind ? newMatcher_.call("Match2Fp", captured.data(), stored.data())
                               : oldMatcher_.call("CharMatch", captured.data(), stored.data()));
    }

private:
    static void require(bool good, const char* refusal) {
        if (!good)
            throw Failure(refusal);
    }
    // Zero from the module means success. Events are handled after each call so that the log is
    // painted while capture keeps the thread busy; keys and clicks wait, so they cannot interfere
    // halfway.
    template <class... Arguments> bool ask(const char* function, Arguments... arguments) const {
        const int result = module_.call(function, handle_, 0xFFFFFFFFu, arguments...);
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
        return result == 0;
    }
    // A picture of somebody's finger must not stay on the disk.
    void checkPicture() const {
        QByteArray image(1 << 20, '\0');
        int length = 0;
        require(ask("ZAZUpImage", image.data(), &length), "下指纹图出错!");
        const QTemporaryDir folder;
        QByteArray file = QFile::encodeName(folder.filePath("finger.bmp"));
        require(module_.call("ZAZImgData2BMP", image.data(), file.data()) == 0, "载入指纹图片失败!");
    }

    DeviceLibrary module_{"Fingerprint/ZAZAPIt.dll", "打开接口失败!"};
    DeviceLibrary newMatcher_{"Fingerprint/ARTH_DLL.dll", "打开接口失败!"};
    DeviceLibrary oldMatcher_{"Fingerprint/eAlgDLL.dll", "打开接口失败!"};
    void* handle_ = nullptr;
};

// Shows the steps of a registration, and closes when there has been time to read the last.
class TFormFingerprint : public QDialog {
public:
    explicit TFormFingerprint(QWidget* owner) : QDialog(owner), log_(new QPlainTextEdit) {
        setObjectName("TFormFingerprint");
        setWindowTitle("注册指纹信息");
        log_->setReadOnly(true);
        (new QVBoxLayout(this))->addWidget(log_);
        // Waits for the event loop, so that the dialog can come up before capture holds the
        // thread.
        QTimer::singleShot(0, this, [this] { capture(); });
    }
    QString captured;

private:
    void capture() {
        const Tell tell = [this](const QString& text) { log_->appendPlainText(text + "\n "); };
        try {
            // The module is a temporary, so the device is closed at the end of this statement,
            // before the two seconds for reading begin. After a Failure, captured stays empty.
            captured = FingerprintModule().capture(tell).toHex().toUpper();
        } catch (const Failure& failure) {
            tell(QString::fromUtf8(failure.what()));
        }
        QTimer::singleShot(2000, this, &QDialog::accept);
    }
    QPlainTextEdit* log_;
};

QString toolFile() {
    return FormDM->DataFolder + "/Fingerprint/Fingerprint.exe";
}

// 设备(2): a program that is given a file and leaves its answer there. An old or untouched file is no answer.
QString askTool(const QString& task, const QByteArray& given = {}) {
    const QString tool = toolFile();
    if (!QFileInfo::exists(tool))
        throw Failure("[Fingerprint.exe]文件不存在！");
    QFile file(FormDM->DataFolder + "/Fingerprint/Fingerprint.dat");
    // Clears the file away on each way out, by exception too, as it may hold a template.
    const auto tidy = qScopeGuard([&] { file.remove(); });
    if ((file.exists() && !file.remove()) ||
        (!given.isEmpty() && (!file.open(QIODevice::WriteOnly) || file.write(given) != given.size())))
        throw Failure("不能写入[Fingerprint.dat]：" + file.errorString());
    // Closing hands over what is still buffered before the tool opens the file.
    file.close();
    RunAndWait(tool, {task});
    const QByteArray answer = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    // Equal to what was given means that the tool wrote nothing; without input, that is an empty
    // or missing file. Otherwise the first line counts.
    return answer == given ? QString() : QString::fromLatin1(answer).section('\n', 0, 0).remove('\r');
}

QString reader() {
    return FormDM->DefaultIni.text("Public", "Fingerprint");
}

} // namespace

QString RegisterFingerprint(QWidget* owner) {
    QString captured;
    if (reader() == "设备(1)") {
        TFormFingerprint form(owner);
        runDialog(form);
        captured = form.captured;
    } else if (reader() == "设备(2)") {
        attempt(owner, {}, [&] { captured = askTool("1"); });
    }
    // Ten characters or fewer count as no template. What passes has at least 11 and so also gets
    // past the length check in VerifyFingerprint.
    return captured.size() > 10 ? captured : QString();
}

bool VerifyFingerprint(QWidget* owner, const QString& stored) {
    if (WarnIf(owner, stored.size() <= 9, "请先在[基础资料-员工资料]中注册指纹信息！"))
        return false;
    bool matches = false;
    // A failed reading must not be reported as a mismatch as well, hence isRead. Without a known
    // reader nothing sets matches, and the answer stays false.
    const bool isRead = attempt(owner, {}, [&] {
        if (reader() == "设备(1)") {
            const WaitCursor cursor;
            const FingerprintModule module;
            const QByteArray captured = module.capture([](const QString&) {});
            // The score must exceed the limit: 51 passes, 50 does not.
            matches = module.score(captured, QByteArray::fromHex(stored.toLatin1())) > passingScore;
        } else if (reader() == "设备(2)") {
            // The fourth character of the answer is the verdict. A shorter answer, the empty one
            // included, is no match.
            matches = askTool("2", stored.toLatin1() + "\r\n").mid(3, 1) == "1";
        }
    });
    WarnIf(owner, isRead && !matches, "指纹不符，请重试！");
    return matches;
}

bool hasFingerprintReader() {
    return reader() == "设备(1)" || reader() == "设备(2)";
}

bool StampPicture(const QString& pictureFile, const QString& stampFile) {
    if (!QFileInfo::exists(toolFile()))
        return false;
    // True says that the tool was there and was run; its result is not looked at.
    RunAndWait(toolFile(), {pictureFile, stampFile});
    return true;
}
