#pragma once
#include <QStringList>

// The top menus of the table of windows, in the order in which users know them.
QStringList topMenus();

// Whether the user's rights open this window.
bool mayOpen(const QString& key);
