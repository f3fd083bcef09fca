/*
 * Tests the ways bytes reach a cash drawer or printer: through a port, a file or the print service
 * of the system. Kick sequences are parsed from the text of the settings. A pseudo-terminal takes
 * the place of the serial line, so the test can read what arrives, read it slowly or not at all.
 * PrintService plays the system's printers and keeps the bytes and arguments it was given.
 */
#include "core/device/cashdrawer.h"
#include "core/device/port.h"
#include "core/device/printer.h"
#include "tests/support/printservice.h"
#include "tests/support/refusal.h"

#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QThread>

#include <gtest/gtest.h>

#include <atomic>
#include <fcntl.h>
#include <pty.h>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

// A serial line with the test at its other end.
struct SerialLine {
    // The test reads from device. The path names the computer's end, which DevicePort opens like
    // any serial port. Both ends stay open until the destructor.
    SerialLine() {
        char name[100];
        EXPECT_EQ(openpty(&device, &computer, name, nullptr, nullptr), 0);
        path = name;
    }
    ~SerialLine() {
        close(device);
        close(computer);
    }
    int device, computer;
    QString path;
};

TEST(CashDrawer, KickSequencesAreRead) {
    // A leading number with a colon is skipped, case and spaces don't matter, and a plus sign
    // within quotes is text: 'a+b' gives 61 2b 62. Bare numbers with commas are accepted too.
    const std::pair<const char*, const char*> cases[] = {
        {"01:chr(27)+'p'+chr(7)", "1b7007"},
        {"02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)", "1b70001108"},
        {"03:Chr(27)+'p'+Chr(0)+Chr(5)+Chr(255)", "1b700005ff"},
        {" CHR( 16 ) + 'a+b' ", "10612b62"},
        {"27, 112,0", "1b7000"},
    };
    for (const auto& [text, bytes] : cases)
        EXPECT_EQ(kickBytes(text).toHex(), bytes) << text;
    // An empty sequence, a value above 255, a missing or dangling separator and an open quote are
    // refused, so nothing half understood is sent.
    for (const char* text :
         {"", "01:", "Chr(27)+", "Chr(256)", "Chr(27)'p'", "27)", "27,", "Chr(27)+p", "Chr(27)+'p"})
        EXPECT_THROW(kickBytes(text), Failure) << text;
}

TEST(CashDrawer, OpensThroughAPortAndThroughTheSystemsPrinter) {
    QTemporaryDir folder;
    const QString port = folder.filePath("port");
    // The second kick is added to the file behind the first.
    for (int i = 0; i < 2; ++i)
        OpenCashDrawer({"FILE:" + port, "9600", "01:chr(27)+'p'+chr(7)"});
    EXPECT_EQ(contentOf(port), "\x1bp\7\x1bp\7");

    PrintService service;
    service.setState("no system default destination\n");
    const CashDrawer drawer{"驱动", "", "01:chr(27)+'p'+chr(7)"};
    EXPECT_EQ(refusalOf([&] { OpenCashDrawer(drawer); }), "没有默认打印机，请在操作系统中设置！");
    // One printer for each state: idle and default, disabled with a reason, and not accepting
    // jobs.
    service.setState("system default destination: Office\n"
                     "printer Office is idle.  enabled since Sat\n"
                     "printer Empty disabled since Sat -\n\tout of paper\n"
                     "Full not accepting requests since Sat -\n\tRejecting Jobs\n");
    OpenCashDrawer(drawer);
    EXPECT_EQ(service.bytes(), "\x1bp\7");
    EXPECT_EQ(service.arguments(), "-s -o raw -d Office\n");
    // A printer named in the settings takes precedence over the default one.
    OpenCashDrawer({"驱动", "", "01:chr(27)+'p'+chr(7)", "", "XP-58 小票"});
    EXPECT_EQ(service.arguments(), "-s -o raw -d XP-58 小票\n");
    EXPECT_TRUE(refusalOf([] { SendToPrinter("", "missing", "abc"); }).contains("gone"));
    EXPECT_TRUE(refusalOf([] { SendToPrinter("", "Empty", "abc"); }).contains("out of paper"));
    EXPECT_TRUE(refusalOf([] { SendToPrinter("", "Full", "abc"); }).contains("不接收任务"));
}

TEST(DevicePort, SendsAllBytesAtTheRate) {
    SerialLine line;
    QByteArray bytes;
    for (int i = 0; i < 256; ++i)
        bytes += char(i); // a terminal would change some of them
    DevicePort(line.path, 2400).write(bytes);
    QByteArray received(1000, '\0');
    // A failed read returns -1, which must not become a size.
    received.resize(std::max<ssize_t>(0, read(line.device, received.data(), size_t(received.size()))));
    EXPECT_EQ(received, bytes);
    // The line still holds its own end open, so the rate set by DevicePort can be read after that
    // object is gone.
    termios settings;
    tcgetattr(line.computer, &settings);
    EXPECT_EQ(cfgetospeed(&settings), speed_t(B2400));
}

TEST(DevicePort, ASlowPrinterGetsItsTime) {
    SerialLine line;
    // Written by the printer's thread and read by the test.
    std::atomic<qsizetype> printed = 0;
    const std::unique_ptr<QThread> printer(QThread::create([&] {
        char buffer[4096];
        // The count is checked before reading, since another read after the last byte would wait
        // for ever.
        for (ssize_t size; printed < 60'000 && (size = read(line.device, buffer, sizeof buffer)) > 0;) {
            printed += size;
            QThread::msleep(40);
        }
    }));
    printer->start();
    // At 4096 bytes every 40 ms the text needs about 15 reads, far longer than the 200 ms allowed.
    // The limit therefore has to apply to a standstill and not to the whole transfer.
    DevicePort(line.path).write(QByteArray(60'000, 'a'), 200ms); // which takes half a second
    printer->wait();
    EXPECT_EQ(printed, 60'000);
}

TEST(DevicePort, TroubleIsToldSoon) {
    for (const char* name : {"LPT3", "COM6", "USB3", "COM0", "abc", "", "/dev/missing"})
        EXPECT_THROW(DevicePort(name).write("a"), Failure) << name;
    // An unknown rate is refused by the constructor, even for a file.
    EXPECT_THROW(DevicePort("FILE:/tmp/x", 1234), Failure);

    // The line takes what its buffer holds and then stops. The write has to give up soon after,
    // well within two seconds.
    SerialLine line; // nobody takes anything
    QElapsedTimer timer;
    timer.start();
    EXPECT_TRUE(refusalOf([&] {
                    DevicePort(line.path).write(QByteArray(1'000'000, 'a'), 200ms);
                }).contains("没有响应"));
    EXPECT_LT(timer.elapsed(), 2000);
}

} // namespace
