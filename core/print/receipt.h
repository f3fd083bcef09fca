#pragma once
#include "core/print/report.h"

#include <QStringList>

struct PrintFormat;

// A receipt in text: what the printer gets, and where.
struct Receipt {
    QString port, printer;
    QStringList lines;
    int blankLines = 0; // pushed out after the text
    bool cut = false;

    QByteArray bytes() const; // GBK
};

// From a layout of the form
//   [Public] Port, Printer, BlankLines, Cutter
//   [Title], [Data], [Footer]: Count and T1…, D1…, F1…; the data lines stand once for each line of the
//   document.
// A field {{name:<20}} takes 20 columns (a Chinese character takes two), "<" left, ">" right, "^" centred;
// what is longer goes on in the next line.
Receipt receiptOf(const QString& layout, const Report& report);

// Prints the copies that the format asks for.
void PrintReceipt(const PrintFormat& format, const Report& report);
// The drawer that this workstation has.
void OpenCashDrawer();
