#pragma once
#include "core/data/catalogue.h"

#include <QApplication>

#include <functional>

// The application object of both programs. A fault that escapes an event handler is shown, and the program
// goes on.
class Program : public QApplication {
public:
    using QApplication::QApplication;
    bool notify(QObject* receiver, QEvent* event) override;
};

// What the product calls itself on this workstation: [Public] of the settings file.
struct ProductInfo {
    QString title, owner, address, phone, web;
    QString updateAddress;
};
ProductInfo productInfo();

// Fills a new account set with the demonstration pharmacy. The programs supply it, for it needs all areas.
extern std::function<void()> populateDemonstration;

// Where settings, account sets, templates and pictures lie.
QString dataFolder();

// The run of a program from its start to its end, the same for both: data folder, settings, one instance,
// login, then the main window, which this waits for, and the last steps. The part is "后台" or "前台"; the
// suffix follows the product's title in the login's caption. Answers the exit code.
int runProgram(const QString& part, const QString& suffix, const std::function<void()>& mainWindow);
