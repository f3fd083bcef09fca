/*
 * A base for tests that open windows: it owns an SQLite run, answers Yes to message boxes through
 * the hook and keeps their texts.
 */
#pragma once
#include "core/ui/messages.h"
#include "tests/support/run.h"

#include <QApplication>
#include <QCoreApplication>

// A running program whose message boxes answer themselves and are remembered.
struct UiProgram : testing::Test {
    UiProgram() {
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            boxes << text;
            return QMessageBox::Yes;
        };
    }
    // The hook holds this, so it has to go before the fixture does.
    ~UiProgram() override { messageBoxHook = nullptr; }

    static void show(QWidget& window) {
        window.show();
        QApplication::setActiveWindow(&window);
        QCoreApplication::processEvents();
    }

    TestRun run{Database::Engine::Sqlite};
    QStringList boxes;
};
