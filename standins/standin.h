#pragma once
#include <fstream>
#include <sstream>
#include <string>

#include <dlfcn.h>

#define EXPORT extern "C" __attribute__((visibility("default")))

// The folder that the library was loaded from; what it reads and writes lies there.
inline std::string inFolder(const std::string& name) {
    static const char anchor = 0;
    Dl_info info;
    dladdr(&anchor, &info);
    const std::string path = info.dli_fname;
    return path.substr(0, path.rfind('/') + 1) + name;
}

inline std::string contentOf(const std::string& name) {
    std::ostringstream text;
    if (std::ifstream file(inFolder(name)); file)
        text << file.rdbuf();
    return text.str();
}
