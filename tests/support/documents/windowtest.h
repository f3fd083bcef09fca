/*
 * Shows a document's window, sends keys to the focused widget and records what message boxes say.
 */
#pragma once
#include "core/ui/messages.h"
#include "documents/documentform.h"
#include "tests/support/documents/documenttest.h"

#include <QTest>

// A document's window as a user without a mouse has it: keys go to whatever has the focus. Questions are
// answered with No.
class DocumentWindowTest : public DocumentTest {
protected:
    void show(DocumentForm* form) {
        // Takes ownership and deletes the form shown before.
        shown_.reset(form);
        messageBoxHook = [this](const QString& text, QMessageBox::StandardButtons) {
            said_ << text;
            return QMessageBox::No;
        };
        form->show();
        QApplication::setActiveWindow(form);
        // Lets the activation take effect, as press needs a focused widget.
        QCoreApplication::processEvents();
    }
    void TearDown() override {
        // The window goes first, while the hook and the account set are still there.
        shown_.reset();
        messageBoxHook = nullptr;
        DocumentTest::TearDown();
    }

    static void press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
        QTest::keyClick(QApplication::focusWidget(), key, modifiers);
        QCoreApplication::processEvents();
    }
    static void enter(const QString& text) {
        QTest::keyClicks(QApplication::focusWidget(), text);
        press(Qt::Key_Return);
    }
    // Removes the message it returns; earlier ones stay for further calls.
    QString lastSaid() { return said_.isEmpty() ? QString() : said_.takeLast(); }

private:
    std::unique_ptr<DocumentForm> shown_;
    QStringList said_;
};
