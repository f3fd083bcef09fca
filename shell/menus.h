#pragma once
#include <QStringList>

// The top menus of the table of windows, in the order in which users know them.
QStringList topMenus();

// Whether the user's rights open this window.
bool mayOpen(const QString& key);

// A menu's caption as other places show it: "权限设置(&Q)" is "权限设置".
QString plainCaption(QString caption);
