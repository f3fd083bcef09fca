/*
 * Writes bytes to a serial, parallel or USB device, or to a file, without ever waiting for it
 * endlessly. The constructor translates the port's name into a path, opens it without blocking and
 * sets up serial lines; write() then waits with poll() until the device takes more. Errors of the
 * system pass through failure(), which words them for the user, and a device that stops taking
 * bytes ends in a DeviceSilent.
 */
#include "core/device/port.h"

#include <QDeadlineTimer>
#include <QRegularExpression>
#include <QThread>

#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

namespace {

// Names count from 1 and devices from 0: "COM3" is /dev/ttyS2 and "USB1" is /dev/usb/lp0. Only a
// single digit from 1 to 9 is accepted.
QString deviceOf(const QString& name) {
    if (name.startsWith(u"FILE:", Qt::CaseInsensitive))
        return name.mid(5);
    if (name.startsWith(u"/dev/"))
        return name;
    static const QRegularExpression numbered("^(LPT|COM|USB)([1-9])$",
                                             QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch match = numbered.match(name);
    if (!match.hasMatch())
        throw Failure(QString("端口[%1]不正确！").arg(name));
    const QString kind = match.captured(1).toUpper();
    const QString device = kind == "LPT" ? "/dev/lp%1" : kind == "COM" ? "/dev/ttyS%1" : "/dev/usb/lp%1";
    return device.arg(match.captured(2).toInt() - 1);
}

speed_t speedOf(int baudRate) {
    switch (baudRate) {
    case 1200:
        return B1200;
    case 1800:
        return B1800;
    case 2400:
        return B2400;
    case 4800:
        return B4800;
    case 9600:
        return B9600;
    case 19200:
        return B19200;
    case 38400:
        return B38400;
    case 57600:
        return B57600;
    case 115200:
        return B115200;
    default:
        throw Failure(QString("波特率[%1]不正确！").arg(baudRate));
    }
}

// Without flow control, so that a device that is switched off can't hold up the closing.
bool setUpSerial(int file, speed_t speed) {
    termios settings;
    if (tcgetattr(file, &settings) != 0)
        return false;
    // Raw mode passes the bytes on unchanged; otherwise the terminal layer could alter control
    // characters such as line ends.
    cfmakeraw(&settings);
    // Ignores the modem lines, so a device that doesn't drive them can still be written to.
    settings.c_cflag |= CLOCAL;
    settings.c_cflag &= ~(CRTSCTS | CSTOPB);
    cfsetspeed(&settings, speed);
    return tcsetattr(file, TCSANOW, &settings) == 0;
}

} // namespace

DevicePort::DevicePort(const QString& name, int baudRate) : name_(name.trimmed()) {
    const bool isFile = name_.startsWith(u"FILE:", Qt::CaseInsensitive);
    const QByteArray device = QFile::encodeName(deviceOf(name_));
    // Checked before opening, so that a wrong rate leaves no open file behind. It must be valid
    // for ports that aren't serial, too.
    const speed_t speed = speedOf(baudRate);
    // Only "FILE:" may create a file; for a missing device that would leave an ordinary file in
    // its place.
    file_ = ::open(device.constData(),
                   O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC | (isFile ? O_CREAT | O_APPEND : 0), 0644);
    if (file_ < 0)
        throw failure(errno);
    // The name is tested as well, so that a serial port without working hardware, which isatty()
    // denies, fails in setUpSerial() and isn't taken for something else.
    const bool isSerial = isatty(file_) || device.startsWith("/dev/tty");
    if (isSerial && !setUpSerial(file_, speed)) {
        // Kept because close() may change errno. The file is closed by hand, as the destructor
        // doesn't run after a throw.
        const int error = errno;
        ::close(file_);
        throw failure(error);
    }
}

DevicePort::~DevicePort() {
    ::close(file_);
}

// The time-out limits the wait without progress, not the whole transfer.
void DevicePort::write(const QByteArray& bytes, std::chrono::milliseconds timeout) {
    QDeadlineTimer deadline(timeout);
    // Ready once more after the last byte: closing a USB printer earlier would cut off what is under way.
    for (qsizetype written = 0;;) {
        pollfd ready{file_, POLLOUT, 0};
        const int count = ::poll(&ready, 1, int(deadline.remainingTime()));
        // An interrupted wait is no error; the loop goes on until the deadline.
        if (count < 0 && errno != EINTR)
            throw failure(errno);
        if (count > 0 && ready.revents & (POLLERR | POLLHUP | POLLNVAL))
            throw failure(EIO);
        if (count > 0 && written == bytes.size())
            return;
        if (count > 0) {
            // May take only a part of the bytes; the next round goes on behind it.
            const ssize_t size = ::write(file_, bytes.constData() + written, size_t(bytes.size() - written));
            if (size > 0) {
                written += size;
                deadline.setRemainingTime(timeout);
            } else if (size == 0 || errno == EAGAIN) {
                QThread::msleep(10); // parallel ports always say that they are ready
            } else if (errno != EINTR) {
                throw failure(errno);
            }
        }
        if (deadline.hasExpired()) {
            // Throws away what the device hasn't taken from a serial line, or closing could wait
            // for it.
            tcflush(file_, TCOFLUSH);
            throw DeviceSilent(failure(ETIMEDOUT).text());
        }
    }
}

Failure DevicePort::failure(int error) const {
    const auto text = [&]() -> QString {
        switch (error) {
        case ENOENT:
        case ENXIO:
        case ENODEV:
        case ENOTTY:
        case EIO:
            return "不存在，或没有连接设备！";
        case EACCES:
        case EPERM:
            return "没有使用权限！";
        case EBUSY:
            return "正被其他程序占用！";
        case ENOSPC:
            return "缺纸，或磁盘已满！";
        case ETIMEDOUT:
            return "的设备没有响应，请检查电源、连线和纸张！";
        default:
            return "出错：" + qt_error_string(error);
        }
    };
    // Both texts are put in at once, so a "%2" within the name isn't replaced. The name comes
    // directly before the text, as in "端口[COM1]没有使用权限！", which is why the texts above are only
    // ends of sentences.
    return Failure(QString("端口[%1]%2").arg(name_, text()));
}
