#pragma once
#include <QString>

// The supervision platform's own program, which offers the bridge and picks up drop files. It lies in the
// data folder, unpacked from DrugSupervise.zip there.

inline const QString platformName = "<<中国药品电子监管网数据交换平台>>";

QString dropFolder();
bool isClientRunning();
void unpackClient(); // in the place of its old files, once the package has proved sound
// Doesn't wait for it. Refused while it isn't unpacked.
void startClient(const QString& parameter);

// The address of the bridge on a host as it is chosen in the settings. On this computer ("本机") the client
// must be logged in; if it doesn't even run, it is started for the user.
QString reachBridge(const QString& host);
QString greetBridge(const QString& baseUrl); // answers what it says
