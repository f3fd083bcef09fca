#pragma once
#include "core/rules/accountsets.h"
#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/ui/messages.h"
#include "counter/handoverform.h"
#include "session/program.h"

#include <QTest>
#include <QTimer>
#include <gtest/gtest.h>

// A data folder with one account set, as both programs find it when they start. "admin" and the cashier "li"
// have the password "secret". Message boxes answer themselves and are remembered.
struct Workstation : testing::Test {
    Workstation();
    ~Workstation() override;

    QString path(const QString& file) const { return folder.filePath(file); }
    QStringList log(); // the texts of the operation log

    QTemporaryDir folder;
    QStringList boxes;
    QMessageBox::StandardButton answer = QMessageBox::Yes;
};

// The same with the program's context, logged in.
struct LoggedIn : Workstation {
    LoggedIn();
    void become(const QString& menus); // the cashier, with these menu rights

    TFormDM context;
};

// What a user does in windows that block, one step after the other. A step answers false while the window it
// waits for isn't there.
class Script : public QObject {
public:
    explicit Script(QList<std::function<bool()>> steps);
    ~Script() override;

private:
    void next();
    QList<std::function<bool()>> steps_;
    QTimer timer_;
    QElapsedTimer waiting_;
};

// A step: `act` runs with the window once it is open.
template <class Window> std::function<bool()> in(const std::function<void(Window&)>& act) {
    return [act] {
        auto* window = qobject_cast<Window*>(QApplication::activeModalWidget());
        if (window)
            act(*window);
        return window != nullptr;
    };
}

template <class Control = QWidget> Control& find(QWidget& window, const QString& name) {
    auto* control = window.findChild<Control*>(name);
    if (!control)
        throw std::runtime_error("no control " + name.toStdString());
    return *control;
}
void type(QWidget& window, const QString& name, const QString& text);
void click(QWidget& window, const QString& name);
void confirm(QWidget& dialog); // presses "确定"
void handOver(TFormXS_JBD& shift, const QString& receiver, const QString& password);
