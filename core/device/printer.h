#pragma once
#include <QByteArray>
#include <QString>

// Sends bytes as they are to the port, or without one to the system's printer of that name. Without both the
// system's default printer gets them. Returns once they are taken. The title stands in the print queue.
void SendToPrinter(const QString& port, const QString& printer, const QByteArray& bytes,
                   const QString& title = {});

// Qt would wait for minutes for a print service that doesn't answer; this is a Failure within seconds. To be
// called before Qt looks for printers.
void AwaitPrintService();

// The printer's name; without one the default printer's. A Failure says why it doesn't print: the system
// would keep what a stopped one gets, and print it hours later.
QString WorkingPrinter(const QString& name = {});
