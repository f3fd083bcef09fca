#include "core/device/cardreader.h"
#include "core/device/customerdisplay.h"
#include "tests/support/refusal.h"
#include "tests/support/standins.h"

#include <QStringConverter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class CounterDevices : public testing::Test {
protected:
    CounterDevices() { installStandins(); }
    QString path(const QString& file) const { return folder.filePath(file); }

    // Must stay above context, which is constructed with its path.
    QTemporaryDir folder;
    TFormDM context{folder.path()};
};

TEST_F(CounterDevices, EveryCardReaderReadsBackWhatItWrote) {
    // Models count their ports differently: COM3 is 3 for the HCE300, while COM1 is 0 for the
    // URF-R330 and COM2 is 1 for the SURE_7AS. USB is 0 for one model and -1 for another.
    const struct {
        CardReader reader;
        QByteArray firstCall, lastCall;
    } cases[] = {
        {{"HCE300", "COM3"}, "Open 3", "Close"},
        {{"YLE300", "USB"}, "Open 0", "Close"},
        {{"YLE4442", "USB"}, "auto_init -1 9600", "ic_exit 7"},
        {{"URF-R330", "COM1"}, "rf_init 0 9600", "rf_exit 7"},
        {{"SURE_7AS", "COM2"}, "init_com 1", "close_com"},
        {{"JBC2900", "COM1"}, "Open_ComX COM1 9600", "ClearRam 2\nClose_ComX"},
    };
    for (const auto& [reader, firstCall, lastCall] : cases) {
        // Each case must see its own calls only.
        QFile::remove(path("calls.txt"));
        // Puts a card with another number on the reader, so that the number read back can only
        // come from the write.
        writeFile(path("card.txt"), "0");
        EXPECT_TRUE(WriteCardNo("123456", "123456", reader));
        EXPECT_EQ(ReadCardNo(reader), "123456") << qPrintable(reader.model);
        const QByteArray calls = contentOf(path("calls.txt"));
        EXPECT_TRUE(calls.startsWith(firstCall + '\n')) << calls.constData();
        EXPECT_TRUE(calls.endsWith(lastCall + '\n')) << calls.constData();

        // With no card to read, the call has to fail and still close the device, or the next
        // attempt would find it in use.
        QFile::remove(path("card.txt"));
        QFile::remove(path("calls.txt"));
        EXPECT_NE(refusalOf([&] { ReadCardNo(reader); }), "") << qPrintable(reader.model);
        // Only the last of the closing calls is required here: for the JBC2900 that is Close_ComX,
        // without the ClearRam before it.
        EXPECT_TRUE(contentOf(path("calls.txt")).endsWith(lastCall.split('\n').last() + '\n'))
            << "left open: " << qPrintable(reader.model);
    }
}

TEST_F(CounterDevices, WithoutACardReaderNothingHappens) {
    // No model, no port, a port without a number and a model in the wrong case all count as having
    // no reader. That is answered quietly, with an empty number or false.
    for (const CardReader& reader : {CardReader{"", "COM1"}, CardReader{"HCE300", ""},
                                     CardReader{"HCE300", "COMx"}, CardReader{"hce300", "COM1"}}) {
        EXPECT_EQ(ReadCardNo(reader), "");
        EXPECT_FALSE(WriteCardNo("1", "1", reader));
    }
    // A known model whose library is absent is a refusal that names the file.
    QFile::remove(path("HCE300_Api.dll"));
    EXPECT_EQ(refusalOf([] { ReadCardNo({"HCE300", "COM1"}); }), "打开读卡器接口(HCE300_Api.dll)失败！");
}

TEST_F(CounterDevices, IdentityCardsFillRecords) {
    for (const QString model : {"DKQ-116D", "DKQ-A16D"}) {
        writeFile(path(model + "/card.txt"),
                  QStringEncoder("GBK").encode(
                      QString("王小明\n男\n汉\n1980.01.31\n武汉市解放大道1号\n420102198001310018\n")));
        const CardReader reader{model, "USB"};
        EXPECT_EQ(ReadCardNo(reader), "420102198001310018");
        // An identity card can only be read.
        EXPECT_EQ(refusalOf([&] { WriteCardNo("1", "1", reader); }), "写卡失败！");

        const auto card = ReadIdCard(reader);
        ASSERT_TRUE(card);
        Dataset partners = Dataset::ofTable("BM_WLDW"), prescriptions = Dataset::ofTable("CFD_ZB");
        const Row member = partners.append(), buyer = partners.append(), patient = prescriptions.append();
        fillFromIdCard(*card, member, IdCardUse::Member);
        fillFromIdCard(*card, buyer, IdCardUse::Buyer);
        fillFromIdCard(*card, patient, IdCardUse::Patient);
        // A member gets name, sex, birthday and number, the birthday without its dots: 1980.01.31
        // becomes 19800131. A buyer gets no birthday and a patient gets the address.
        EXPECT_EQ(member.text("MC") + member.text("XB") + member.text("SR") + member.text("SFZ"),
                  "王小明男19800131");
        EXPECT_EQ(buyer.text("MC") + buyer.text("SR") + buyer.text("SFZ"), "王小明420102198001310018");
        EXPECT_EQ(patient.text("XM") + patient.text("DZ"), "王小明武汉市解放大道1号");
    }
    EXPECT_FALSE(ReadIdCard({"HCE300", "COM1"}));
}

TEST_F(CounterDevices, DisplaysGetTheirBytes) {
    using Display = CustomerDisplay;
    // At most eight characters are sent: 1234567.891 is rounded to 1234567.89 and loses its first
    // two digits. The LANPOS model differs from the others in the bytes around the amount, and is
    // cleared by showing 0.00.
    const struct {
        const char* model;
        Display::Lamp lamp;
        double amount;
        QByteArray bytes;
    } cases[] = {
        {"HK-VC110", Display::Total, 56.8, "\x1bQA56.80\r\x1bs2"},
        {"VT-LED8CV", Display::Received, 1234567.891, "\x1bQA34567.89\r\x1bs3"},
        {"DIY PD-LED8", Display::Change, 0, "\x1bQA0.00\r\x1bs4"},
        {"HK-VC110", Display::Clear, 0, "\f"},
        {"LANPOS IC-851", Display::Total, 1,
         QByteArray::fromHex("1b0c1b7302011b0c1b730500") + "\x1bQA1.00\r"},
        {"LANPOS IC-851", Display::Change, 1,
         QByteArray::fromHex("1b0c1b7305011b0c1b730200") + "\x1bQA1.00\r"},
        {"LANPOS IC-851", Display::Received, 1, "\x1bQA1.00\r"},
        {"LANPOS IC-851", Display::Clear, 0, "\x1bQA0.00\r"},
    };
    for (const auto& [model, lamp, amount, bytes] : cases) {
        const QString port = path("port");
        // A file port is written on at its end, so bytes of the case before would remain.
        QFile::remove(port);
        context.CustomerDisplayType = model;
        context.CustomerDisplayPort = "FILE:" + port;
        Display display;
        display.open();
        display.show(lamp, amount);
        EXPECT_EQ(contentOf(port).toHex(' '), bytes.toHex(' ')) << model << ' ' << lamp;
    }

    context.CustomerDisplayPort = "/dev/missing";
    Display display;
    EXPECT_EQ(refusalOf([&] { display.open(); }), "打开/dev/missing端口(顾显)失败！");
    display.show(Display::Total, 1); // does nothing
}

} // namespace
