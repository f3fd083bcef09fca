#pragma once
#include <QString>

// What can be sold of a drug; an empty department is all of them.
double availableStock(const QString& drug, const QString& department);
