#pragma once
#include <QByteArray>
#include <QString>

struct CashDrawer {
    QString connection; // a port, "指令" or "驱动"
    QString baudRate;
    // "02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)", with or without its number, or "27,112,0,17,8" as the manuals
    // of printers have it.
    QString kick;
    // The way of the receipts, for "指令" and "驱动": the drawer hangs on their printer.
    QString receiptPort = {}, receiptPrinter = {};
};

QByteArray kickBytes(const QString& kick);

// A Failure within seconds when the drawer's port is missing, busy or doesn't answer.
void OpenCashDrawer(const CashDrawer& drawer);
