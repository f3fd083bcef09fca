#pragma once
#include <QString>

class QWidget;

void registerCounterWindows();

// The cashier's screen over everything else; it begins with this sale, or with a new one.
void showCounterSale(QWidget* owner, const QString& number = {});
