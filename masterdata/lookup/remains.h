#pragma once
#include <QString>

// What a drug, a place or a partner still has: "库存12盒". Asked before it gets out of use; ""
// when nothing is left.
QString whatIsLeft(const QString& table, const QString& code);
