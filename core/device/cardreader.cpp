/*
 * Reads and writes cards by calling the libraries of the readers' makers. For each kind of reader
 * a class derived from Device opens it in the constructor and closes it in the destructor, and
 * open() chooses the class by the model's name. The public functions open a device for a single
 * call and close it before they return, so no state is kept between two cards. Answers of a
 * library that mean trouble become a Failure through check().
 */
#include "core/device/cardreader.h"

#include "core/data/failure.h"
#include "core/device/library.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"

#include <QStringConverter>

#include <array>

namespace {

using Buffer = std::array<char, 1024>; // more than any of the libraries writes

// Cuts or fills a text to a fixed size with a zero at the end: "123" with length 20 gives 21
// bytes, the three digits and 18 zeros.
QByteArray bytesOf(const QString& text, qsizetype length) {
    return text.toLatin1().left(length).leftJustified(length + 1, '\0');
}

void check(bool good, const char* refusal) {
    if (!good)
        throw Failure(refusal);
}

// The code that opens a kind of cards; without a setting the one they leave the factory with.
QByteArray cardCode(const QString& key, const QString& factoryCode) {
    // The result is the code as text; some libraries take it like this, while the ChipReader first
    // turns it into bytes.
    return openSecret(FormDM->DefaultIni.text("Public", key, factoryCode), FormDM->DataFolder).toLatin1();
}

// A reader, open as long as the object lives.
class Device {
public:
    // Virtual because the devices are deleted through a pointer to this class, and closing happens
    // in the derived destructors.
    virtual ~Device() = default;
    virtual QString read() = 0;
    virtual void write(const QString& cardNumber, const QString& memberCode) = 0;

protected:
    // The message shows only the file name: "DKQ-A16D/SynIDCardAPI.dll" appears as
    // "SynIDCardAPI.dll".
    explicit Device(const QString& file)
        : library_(file, "打开读卡器接口(" + file.section('/', -1) + ")失败！") {}

    // The types deduced here become the signature under which the function is called. That is why
    // callers pass data() of buffers that aren't const: it gives char* and not const char*.
    template <class... Arguments> int call(const char* function, Arguments... arguments) const {
        return library_.call(function, arguments...);
    }

private:
    DeviceLibrary library_;
};

// HCE300 and YLE300: the second track of a magnetic stripe.
class StripeReader : public Device {
public:
    // The model names both the library and its functions: "HCE300" loads "HCE300_Api.dll" and
    // calls "HCE300_Open".
    StripeReader(const QString& model, int port)
        : Device(model + "_Api.dll"), prefix_(model.toLatin1() + '_') {
        check(command("Open", port) == 0, "打开读卡器失败,请检查设备！");
        command("SetTrack2Density", 0);
        command("SetRecordFormat", 0);
        command("SetShowDialog", 1);
    }
    ~StripeReader() override { command("Close"); }

    QString read() override {
        Buffer track{};
        check(command("Read", 2, track.data()) == 0, "读取会员卡号失败！");
        return track.data();
    }
    void write(const QString& cardNumber, const QString&) override {
        // No length is passed along; the text ends with the zero that QByteArray keeps behind its
        // data.
        QByteArray track = cardNumber.toLatin1();
        check(command("Write", 2, track.data()) == 0, "写卡失败！");
    }

private:
    template <class... Arguments> int command(const char* name, Arguments... arguments) const {
        return call(prefix_ + name, arguments...);
    }
    const QByteArray prefix_;
};

// YLE4442: chip cards with contacts.
class ChipReader : public Device {
public:
    // The handle can be fetched in the initialiser because the base class has loaded the library
    // by then. COM3 is passed on as 2. Only a positive handle counts as open.
    explicit ChipReader(int port) : Device("MWIC_32.dll"), handle_(call("auto_init", port - 1, 9600)) {
        check(handle_ > 0, "打开读卡器失败,请检查设备！");
    }
    ~ChipReader() override { call("ic_exit", handle_); }

    QString read() override {
        unlock();
        Buffer number{};
        // Reads the same place and the same 21 bytes that write() fills, so the closing zero comes
        // back with the number.
        check(call("srd_4442", handle_, 32, 21, number.data()) == 0, "读取会员卡号失败！");
        call("dv_beep", handle_, 20);
        return number.data();
    }
    void write(const QString& cardNumber, const QString&) override {
        unlock();
        // bytesOf() gives exactly the 21 bytes written below. The zeros behind a short number
        // overwrite what is left of a longer one.
        QByteArray number = bytesOf(cardNumber, 20);
        check(call("swr_4442", handle_, 32, 21, number.data()) == 0, "写卡失败！");
        call("dv_beep", handle_, 20);
    }

private:
    // Needed before each read and write, as the device is opened anew each time. Card present,
    // right type and code are checked in this order, so that the message names the first thing
    // that is wrong.
    void unlock() const {
        short status = 0;
        check(call("get_status", handle_, &status) == 0, "读卡器无卡！");
        check(call("chk_4442", handle_) == 0, "IC卡类型不正确!");
        QByteArray code = cardCode("CardCodeYLE4442", "FFFFFF");
        Buffer bytes{};
        // Turns the six digits of the code into three bytes: "FFFFFF" becomes three times 0xFF.
        call("asc_hex", code.data(), bytes.data(), 3);
        check(call("csc_4442", handle_, 3, bytes.data()) == 0, "密码错误！");
    }
    const int handle_;
};

// URF-R330: cards without contacts. The number stands in a block of 32 digits, filled up with "f".
class RadioReader : public Device {
public:
    // This reader takes no port number. A port must still be set, or open() doesn't get as far as
    // this class.
    RadioReader() : Device("mwrf32.dll"), handle_(call("rf_init", 0, 9600)) {
        check(handle_ > 0, "打开读卡器失败,请检查设备！");
    }
    ~RadioReader() override { call("rf_exit", handle_); }

    QString read() override {
        Buffer buffer{};
        check(call("rf_get_status", handle_, buffer.data()) == 0, "获取硬件版本号失败！");
        unlock();
        // The status call has written into the buffer; without clearing it, remains could stand
        // behind the number.
        buffer = {};
        check(call("rf_read_hex", handle_, 4, buffer.data()) == 0, "读取会员卡号失败！");
        call("rf_beep", handle_, 20);
        // Cuts at the first filling digit, in either case: "12345fff" gives "12345". A number of
        // 32 digits has none and stays whole.
        return QString(buffer.data()).section('F', 0, 0, QString::SectionCaseInsensitiveSeps);
    }
    void write(const QString& cardNumber, const QString&) override {
        // Anything else wouldn't be read back the same.
        check(std::ranges::all_of(cardNumber, [](QChar c) { return c >= '0' && c <= '9'; }), "写卡失败！");
        unlock();
        // The filling is added whatever the length, so 32 digits are there even for an empty
        // number. "12345" gives 37 characters, of which the block takes the first 32.
        QByteArray block = cardNumber.toLatin1().left(32) + QByteArray(32, 'f');
        check(call("rf_write_hex", handle_, 4, block.data()) == 0, "写卡失败！");
        call("rf_beep", handle_, 20);
    }

private:
    // The key has to be loaded and the card selected before the authentication, which uses both.
    void unlock() const {
        QByteArray key = cardCode("CardCodeURF-R330", "FFFFFFFFFFFF");
        check(call("rf_load_key_hex", handle_, 0, 1, key.data()) == 0, "加载密码失败！");
        Buffer serial{};
        check(call("rf_card", handle_, 1, serial.data()) == 0, "获取IC卡系列号失败！");
        check(call("rf_authentication", handle_, 0, 1) == 0, "验证IC卡密码失败！");
    }
    const int handle_;
};

// SURE_7AS: chip cards with contacts.
class SureReader : public Device {
public:
    explicit SureReader(int port) : Device("SURE32WC.DLL") {
        // Here only the answer 4 counts as a failure, unlike the other readers, where success is 0
        // or a positive handle.
        check(call("init_com", port - 1) != 4, "串口初始化错误！");
    }
    ~SureReader() override { call("close_com"); }

    QString read() override {
        unlock();
        Buffer number{};
        check(call("rd_str", 1, 120, 20, number.data()) == 0, "读卡错误！");
        return number.data();
    }
    void write(const QString& cardNumber, const QString&) override {
        unlock();
        QByteArray number = bytesOf(cardNumber, 20);
        check(call("wr_str", 1, 120, 20, number.data()) == 0, "写卡错误！");
    }

private:
    // The card must have power before its code can be checked. The code is passed on as text,
    // without the conversion that the ChipReader makes.
    void unlock() const {
        call("sele_card", 43);
        check(call("power_on") == 0, "读写器中无卡！");
        QByteArray code = cardCode("CardCodeSURE_7AS", "FFFF");
        check(call("chk_sc", 0, 2, code.data()) == 0, "密码错误");
    }
};

// JBC2900: a time clock, which knows the member behind a card.
class TimeClock : public Device {
public:
    explicit TimeClock(const QString& port) : Device("JBC2900.dll") {
        QByteArray name = port.toLatin1();
        check(call("Open_ComX", name.data(), 9600) == 0, "打开读卡器失败,请检查设备！");
        // Tries the clock numbers 0 to 10 and keeps the first that answers with 0; the other
        // methods address the clock by it.
        while (call("SearchAR", clock_) != 0)
            if (++clock_ > 10) {
                // Closed by hand, because the destructor doesn't run when the constructor throws.
                call("Close_ComX");
                throw Failure("搜索卡钟失败,请检查设备！");
            }
    }
    ~TimeClock() override { call("Close_ComX"); }

    QString read() override {
        call("StorageMode", clock_, 0);
        Buffer record{};
        check(call("ReadRamOne", clock_, record.data()) == 0, "读取记录失败,请检查设备！");
        // Cleared only after the record has been read, or it would be lost. If clearing fails, the
        // record isn't returned either.
        check(call("ClearRam", clock_) == 0, "清除卡钟数据失败,请检查设备！");
        // At most six characters from offset 19, fewer if a zero comes first; write() allows the
        // member's code the same six.
        return QString::fromLatin1(record.data() + 19, qstrnlen(record.data() + 19, 6));
    }
    void write(const QString& cardNumber, const QString& memberCode) override {
        check(memberCode.size() <= 6, "写卡失败！"); // its records hold no more
        QByteArray card = cardNumber.toLatin1(), member = memberCode.toLatin1(), group = "000000", kind = "D";
        call("SetMode", clock_, 1);
        check(call("WriteCardIDRegister", clock_, card.data(), member.data(), group.data(), kind.data(), 1) ==
                  0,
              "写卡失败！");
    }

private:
    int clock_ = 0;
};

// DKQ-116D and DKQ-A16D: resident identity cards, which nobody writes.
class IdentityReader : public Device {
public:
    // The A16D looks for its port itself, and 0 means that none was found; the given port is only
    // used for the 116D.
    IdentityReader(bool isA16, int port)
        : Device(isA16 ? "DKQ-A16D/SynIDCardAPI.dll" : "DKQ-116D/Syn_IDCardRead.dll"), isA16_(isA16),
          port_(isA16 ? call("Syn_FindReader") : port) {
        check(!isA16 || port_ != 0, "没有找到读卡器,请检查设备！");
        check(call("Syn_OpenPort", port_) == 0, "打开读卡器失败,请检查设备！");
    }
    ~IdentityReader() override { call("Syn_ClosePort", port_); }

    QString read() override { return card().number; }
    void write(const QString&, const QString&) override { throw Failure("写卡失败！"); }

    IdentityCard card() {
        if (isA16_)
            chooseFormats();
        Buffer work{}, record{};
        // The answers of these two calls aren't looked at: Syn_ReadMsg decides whether there is a
        // card.
        call("Syn_StartFindIDCard", port_, work.data(), 0);
        call("Syn_SelectIDCard", port_, work.data(), 0);
        check(call("Syn_ReadMsg", port_, 0, record.data()) == 0, "读取会员身份证失败！");
        if (!isA16_)
            call("Syn_SendSound", 0);

        // The record consists of fields of fixed width without separators. A field's text ends at
        // its first zero, but the position moves on by the full width, so the calls below must
        // keep their order and sizes. The name starts at 0, the sex at 32, the nation at 38, the
        // birth date at 58, the address at 76 and the number at 148.
        const char* at = record.data();
        auto next = [&](qsizetype size) {
            const QByteArray field(at, qstrnlen(at, size));
            at += size;
            return QString(QStringDecoder("GBK").decode(field)).trimmed();
        };
        IdentityCard card;
        card.name = next(32);
        card.sex = next(6);
        // The result isn't used, but without the call all later fields would be read 20 bytes too
        // early.
        next(20); // the nation
        // "2000.12.31" becomes "20001231".
        card.birthDate = next(18).remove('.');
        card.address = next(72);
        card.number = next(38);
        return card;
    }

private:
    void chooseFormats() const {
        call("Syn_SetSexType", 1);
        call("Syn_SetNationType", 1);
        call("Syn_SetBornType", 2);
        call("Syn_SetUserLifeBType", 3);
        call("Syn_SetUserLifeEType", 4, 1);
        call("Syn_SetMaxRFByte", port_, 80, 0);
    }
    const bool isA16_;
    const int port_;
};

// The number of "COM3"; 0 for "USB". Nothing when no port is set.
std::optional<int> portNumber(const QString& port) {
    if (port.isEmpty())
        return {};
    // Any other name gives 0 as well, not only "USB".
    if (!port.startsWith("COM"))
        return 0;
    // "COM" without a valid number behind it counts as no port, so no device is opened.
    bool ok = false;
    const int number = port.mid(3).toInt(&ok);
    return ok ? std::optional(number) : std::nullopt;
}

// Null for all other models, which lets open() use it as its last choice and ReadIdCard() refuse
// readers of member cards.
std::unique_ptr<IdentityReader> openIdentityReader(const CardReader& reader) {
    const auto port = portNumber(reader.port);
    if (!port || (reader.model != "DKQ-116D" && reader.model != "DKQ-A16D"))
        return {};
    return std::make_unique<IdentityReader>(reader.model == "DKQ-A16D", *port);
}

std::unique_ptr<Device> open(const CardReader& reader) {
    const auto port = portNumber(reader.port);
    if (!port)
        return {};
    if (reader.model == "HCE300" || reader.model == "YLE300")
        return std::make_unique<StripeReader>(reader.model, *port);
    if (reader.model == "YLE4442")
        return std::make_unique<ChipReader>(*port);
    if (reader.model == "URF-R330")
        return std::make_unique<RadioReader>();
    if (reader.model == "SURE_7AS")
        return std::make_unique<SureReader>(*port);
    // The time clock's library takes the port by its name, not by its number.
    if (reader.model == "JBC2900")
        return std::make_unique<TimeClock>(reader.port);
    return openIdentityReader(reader);
}

} // namespace

CardReader memberCardReader() {
    return {FormDM->DefaultIni.text("Public", "CardType"), FormDM->DefaultIni.text("Public", "CardPort")};
}

// The device is closed when this returns, also when read() throws.
QString ReadCardNo(const CardReader& reader) {
    const auto device = open(reader);
    return device ? device->read() : QString();
}

bool WriteCardNo(const QString& cardNumber, const QString& memberCode, const CardReader& reader) {
    const auto device = open(reader);
    if (device)
        device->write(cardNumber, memberCode);
    return device != nullptr;
}

std::optional<IdentityCard> ReadIdCard(const CardReader& reader) {
    const auto device = openIdentityReader(reader);
    return device ? std::optional(device->card()) : std::nullopt;
}

// The name goes to XM for a patient and to MC otherwise. A buyer gets the card's number but
// neither sex nor birth date; the others get these two but not the number.
void fillFromIdCard(const IdentityCard& card, const Row& target, IdCardUse use) {
    target.set(use == IdCardUse::Patient ? "XM" : "MC", card.name);
    target.set("DZ", card.address);
    if (use == IdCardUse::Buyer) {
        target.set("SFZ", card.number);
        return;
    }
    target.set("XB", card.sex);
    target.set("SR", card.birthDate);
}
