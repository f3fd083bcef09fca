// Takes the place of the three document cameras. Their photo is the file camera.bmp beside it; their live
// picture is grey.
#include "standins/standin.h"

#include <cstring>

namespace {

constexpr int width = 640, height = 480;
constexpr char name[] = "camera.bmp";

int deliver(const std::string& file) {
    return !(std::ofstream(file, std::ios::binary) << contentOf(name));
}

} // namespace

#define ANSWERS(function, value)                                                                             \
    EXPORT int function() {                                                                                  \
        return value;                                                                                        \
    }

ANSWERS(dypListDevices, 1)
ANSWERS(dypOpenDevice, 1)
ANSWERS(dypCloseDevice, 1)
ANSWERS(dypGetWidth, width)
ANSWERS(dypGetHeight, height)
ANSWERS(dypGetSize, 3 * width * height)
EXPORT const char* dypGetDeviceName(int) {
    return name;
}
EXPORT int dypGetSupportedFormats(int, void* formats, int) {
    const struct {
        char name[16];
        int width, height;
    } only = {"RGB24", width, height};
    std::memcpy(formats, &only, sizeof only);
    return 1;
}
EXPORT int dypGetPreviewImage(int, char* pixels, int) {
    return std::memset(pixels, 128, 3 * width * height) != nullptr;
}
EXPORT int dypSaveImage(int, const char* file, int) {
    return deliver(file);
}

ANSWERS(DeviceCount, 1)
ANSWERS(SelectDevice, 0)
ANSWERS(ResolutionCount, 1)
ANSWERS(ResolutionWidth, width)
ANSWERS(ResolutionHeight, height)
ANSWERS(SelectResolution, 0)
ANSWERS(ScanSizeCapability, 8)
ANSWERS(SelectScanSize, 0)
ANSWERS(StartPreview, 0)
ANSWERS(StopPreview, 0)
EXPORT const char* DeviceName(int) {
    return name;
}
EXPORT int CaptureToFile(const char* file) {
    return deliver(file);
}

ANSWERS(ReleaseVideoInput, 0)
ANSWERS(SetPreviewWindow, 0)
ANSWERS(OpenDevice, 0)
ANSWERS(StartPlayDevice, 0)
ANSWERS(GetDeviceCount, 1)
EXPORT void* CreateVideoInput(int) {
    static int handle;
    return &handle;
}
EXPORT int GetDeviceName(void*, int, char16_t* text, int) {
    std::copy(std::begin(name), std::end(name), text);
    return 0;
}
EXPORT int GrabToFile(void*, const char16_t* file) {
    const std::u16string wide = file;
    return deliver({wide.begin(), wide.end()});
}
