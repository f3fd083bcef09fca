#pragma once
#include <QByteArray>
#include <QString>

struct CashDrawer {
    QString connection; // a port, "指令" or "驱动"
    QString baudRate;
    QString kick; // "02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)", with or without its number
};

QByteArray kickBytes(const QString& kick);

// A Failure within seconds when the drawer's port is missing, busy or doesn't answer.
void OpenCashDrawer(const CashDrawer& drawer);
void OpenCashDrawer(); // the one that this workstation has
