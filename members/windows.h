#pragma once
#include <QString>

#include <functional>

class QWidget;

void registerMemberWindows();

// Supplied by the area of sales: what a member has bought.
extern std::function<void(QWidget* owner, const QString& member)> showPurchases;
