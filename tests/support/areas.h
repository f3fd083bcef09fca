#pragma once
#include "programs/areas.h"

#include <mutex>

// The table of windows outlives a test.
inline void registerAreasOnce() {
    static std::once_flag once;
    std::call_once(once, registerAreas);
}
