// Takes the place of every card reader's library. The card on the reader is the file card.txt beside it: the
// number, or the lines of an identity card. What the program asks for is kept in calls.txt.
#include "standins/standin.h"

#include <cstring>
#include <vector>

namespace {

std::string shown(int value) {
    return std::to_string(value);
}
std::string shown(const char* text) {
    return text;
}

// 0, as all of these libraries answer when they have done it.
template <class... Arguments> int done(const char* function, Arguments... arguments) {
    std::ofstream calls(inFolder("calls.txt"), std::ios::app);
    calls << function;
    ((calls << ' ' << shown(arguments)), ...);
    calls << '\n';
    return 0;
}

std::string card() {
    const std::string text = contentOf("card.txt");
    return text.substr(0, text.find('\n'));
}

int put(const char* number) {
    std::ofstream(inFolder("card.txt")) << number << '\n';
    return 0;
}

int take(char* buffer, size_t size) {
    const std::string number = card().substr(0, size);
    std::memcpy(buffer, number.c_str(), number.size() + 1);
    return number.empty();
}

// The fixed fields of an identity card, in GBK as the file has them.
int takeIdentity(char* record) {
    const size_t sizes[] = {32, 6, 20, 18, 72, 38}; // name, sex, nation, birth date, address, number
    std::istringstream lines(contentOf("card.txt"));
    std::string line;
    for (const size_t size : sizes) {
        if (!std::getline(lines, line))
            return 1;
        line.resize(size, ' ');
        std::memcpy(record, line.data(), size);
        record += size;
    }
    return 0;
}

} // namespace

#define STRIPE_READER(model)                                                                                 \
    EXPORT int model##_Open(int port) {                                                                      \
        return done("Open", port);                                                                           \
    }                                                                                                        \
    EXPORT int model##_Close() {                                                                             \
        return done("Close");                                                                                \
    }                                                                                                        \
    EXPORT int model##_SetTrack2Density(int) {                                                               \
        return 0;                                                                                            \
    }                                                                                                        \
    EXPORT int model##_SetRecordFormat(int) {                                                                \
        return 0;                                                                                            \
    }                                                                                                        \
    EXPORT int model##_SetShowDialog(int) {                                                                  \
        return 0;                                                                                            \
    }                                                                                                        \
    EXPORT int model##_Read(int, char* track) {                                                              \
        return take(track, 23);                                                                              \
    }                                                                                                        \
    EXPORT int model##_Write(int, char* track) {                                                             \
        return put(track);                                                                                   \
    }
STRIPE_READER(HCE300)
STRIPE_READER(YLE300)

EXPORT int auto_init(int port, int rate) {
    return done("auto_init", port, rate) + 7;
}
EXPORT int ic_exit(int handle) {
    return done("ic_exit", handle);
}
EXPORT int get_status(int, short*) {
    return card().empty();
}
EXPORT int chk_4442(int) {
    return 0;
}
EXPORT int asc_hex(char* digits, char* bytes, int) {
    return std::strcpy(bytes, digits) == nullptr;
}
EXPORT int csc_4442(int, int, char* code) {
    return std::strcmp(code, "FFFFFF") != 0;
}
EXPORT int srd_4442(int, int, int size, char* buffer) {
    return take(buffer, size_t(size));
}
EXPORT int swr_4442(int, int, int, char* number) {
    return put(number);
}
EXPORT int dv_beep(int, int) {
    return 0;
}

EXPORT int rf_init(int port, int rate) {
    return done("rf_init", port, rate) + 7;
}
EXPORT int rf_exit(int handle) {
    return done("rf_exit", handle);
}
EXPORT int rf_get_status(int, char*) {
    return 0;
}
EXPORT int rf_load_key_hex(int, int, int, char* key) {
    return std::strcmp(key, "FFFFFFFFFFFF") != 0;
}
EXPORT int rf_card(int, int, char*) {
    return card().empty();
}
EXPORT int rf_authentication(int, int, int) {
    return 0;
}
EXPORT int rf_read_hex(int, int, char* block) {
    const int result = take(block, 32);
    for (char* digit = block; *digit; ++digit)
        *digit = char(std::toupper(*digit));
    return result;
}
EXPORT int rf_write_hex(int, int, char* block) {
    return put(std::string(block, 32).c_str());
}
EXPORT int rf_beep(int, int) {
    return 0;
}

EXPORT int init_com(int port) {
    return done("init_com", port);
}
EXPORT int close_com() {
    return done("close_com");
}
EXPORT int sele_card(int) {
    return 0;
}
EXPORT int power_on() {
    return card().empty();
}
EXPORT int chk_sc(int, int, char* code) {
    return std::strcmp(code, "FFFF") != 0;
}
EXPORT int rd_str(int, int, int size, char* number) {
    return take(number, size_t(size));
}
EXPORT int wr_str(int, int, int, char* number) {
    return put(number);
}

EXPORT int Open_ComX(char* port, int rate) {
    return done("Open_ComX", port, rate);
}
EXPORT int Close_ComX() {
    return done("Close_ComX");
}
EXPORT int SearchAR(int clock) {
    return clock != 2;
}
EXPORT int SetMode(int, int) {
    return 0;
}
EXPORT int StorageMode(int, int) {
    return 0;
}
EXPORT int ReadRamOne(int, char* record) {
    std::memset(record, '0', 250);
    return take(record + 19, 6);
}
EXPORT int ClearRam(int clock) {
    return done("ClearRam", clock);
}
EXPORT int WriteCardIDRegister(int, char*, char* member, char*, char*, int) {
    return put(member);
}

EXPORT int Syn_FindReader() {
    return 1001;
}
EXPORT int Syn_OpenPort(int port) {
    return done("Syn_OpenPort", port);
}
EXPORT int Syn_ClosePort(int port) {
    return done("Syn_ClosePort", port);
}
EXPORT int Syn_StartFindIDCard(int, char*, int) {
    return 0;
}
EXPORT int Syn_SelectIDCard(int, char*, int) {
    return 0;
}
EXPORT int Syn_ReadMsg(int, int, char* record) {
    return takeIdentity(record);
}
EXPORT int Syn_SendSound(int) {
    return 0;
}
EXPORT int Syn_SetMaxRFByte(int, int, int) {
    return 0;
}
EXPORT int Syn_SetSexType(int) {
    return 0;
}
EXPORT int Syn_SetNationType(int) {
    return 0;
}
EXPORT int Syn_SetBornType(int) {
    return 0;
}
EXPORT int Syn_SetUserLifeBType(int) {
    return 0;
}
EXPORT int Syn_SetUserLifeEType(int, int) {
    return 0;
}
