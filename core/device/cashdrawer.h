#pragma once
#include <QByteArray>
#include <QString>

struct CashDrawer {
    QString connection; // a port, "指令" or "驱动"
    QString baudRate;
    // "02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)", with or without its number, or "27,112,0,17,8" as the manuals
    // of printers have it.
    QString kick;
};

// What the usual drawers understand.
inline constexpr char cashDrawerKicks[] =
    "01:chr(27)+'p'+chr(7)|02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)|03:Chr(27)+'p'+Chr(0)+Chr(5)+Chr(255)|"
    "04:Chr(27)+'p'+Chr(0)+Chr(50)+Chr(200)|05:Chr(27)+'p'+Chr(0)+Chr(60)+Chr(255)|"
    "06:Chr(27)+'p'+Chr(0)+Chr(60)+Chr(240)|07:Chr(27)+'p'+Chr(0)+Chr(100)+Chr(150)";

QByteArray kickBytes(const QString& kick);

// A Failure within seconds when the drawer's port is missing, busy or doesn't answer.
void OpenCashDrawer(const CashDrawer& drawer);
void OpenCashDrawer(); // the one that this workstation has
