#pragma once
#include <QString>

// A record as others refer to it.
struct CodeName {
    QString code, name;
};
