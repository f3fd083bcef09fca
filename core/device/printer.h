#pragma once
#include <QByteArray>
#include <QString>

// Sends bytes as they are to the port, or without one to the system's printer of that name. Without both the
// system's default printer gets them.
void SendToPrinter(const QString& port, const QString& printer, const QByteArray& bytes);
