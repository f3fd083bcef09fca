#pragma once
#include <QString>

class QWidget;

void registerCounterWindows();

// The cashier's screens over everything else; they begin with this document, or with a new one.
void showCounterSale(QWidget* owner, const QString& number = {});
void showCounterReturn(QWidget* owner, const QString& number = {});
