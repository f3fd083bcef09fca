// Takes the place of the fingerprint module, which hangs on COM5, and of its two matchers. The finger on it
// is the text in finger.txt beside it; the score is the share of its bytes that the other finger has too.
#include "standins/standin.h"

#include <cstring>

namespace {

constexpr size_t size = 256;

std::string finger() {
    const std::string text = contentOf("finger.txt");
    return text.substr(0, std::min(text.find('\n'), size));
}

int score(const char* one, const char* other) {
    int same = 0, all = 0;
    for (size_t i = 0; i < size; ++i)
        if (one[i] || other[i]) {
            ++all;
            same += one[i] == other[i];
        }
    return all ? 100 * same / all : 0;
}

} // namespace

EXPORT int ZAZOpenDeviceEx(void**, int kind, int port, int, int, int) {
    return kind != 1 || port != 5;
}
EXPORT int ZAZCloseDeviceEx(void*) {
    return 0;
}
EXPORT int ZAZVfyPwd(void*, unsigned, char* password) {
    return std::memcmp(password, "\0\0\0", 4) != 0;
}
EXPORT int ZAZGetImage(void*, unsigned) {
    return finger().empty();
}
EXPORT int ZAZUpImage(void*, unsigned, char* image, int* length) {
    *length = int(finger().copy(image, size));
    return 0;
}
EXPORT int ZAZImgData2BMP(char* image, char* file) {
    return !(std::ofstream(file) << image);
}
EXPORT int ZAZGenChar(void*, unsigned, int) {
    return finger().size() < 2; // too little of a finger
}
EXPORT int ZAZUpChar(void*, unsigned, int, char* marks, int* length) {
    finger().copy(marks, size);
    *length = size;
    return 0;
}
// Each matcher knows only its own kind of templates.
EXPORT int Match2Fp(char* captured, char* stored) {
    return captured[0] == 3 ? score(captured, stored) : 0;
}
EXPORT int CharMatch(char* captured, char* stored) {
    return captured[0] != 3 ? score(captured, stored) : 0;
}
