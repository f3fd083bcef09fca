#pragma once
#include <QByteArray>
#include <QString>

// Sends bytes as they are to the port, or without one to the system's printer of that name. Without both the
// system's default printer gets them. Returns once they are taken.
void SendToPrinter(const QString& port, const QString& printer, const QByteArray& bytes);

// The printer's name; without one the default printer's. A Failure says why it doesn't print: the system
// would keep what a stopped one gets, and print it hours later.
QString WorkingPrinter(const QString& name = {});
