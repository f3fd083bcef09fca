#pragma once
#include <QMessageBox>
#include <QString>
#include <QWidget>

#include <functional>

class CheckFailure;

// All boxes of both programs. Tests answer them through messageBoxHook.
QMessageBox::StandardButton MsgBox(QWidget* owner, const QString& text, const QString& caption = "提示：",
                                   QMessageBox::Icon icon = QMessageBox::Warning,
                                   QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                   QMessageBox::StandardButton preset = QMessageBox::NoButton);
// A question with Yes and No; No is preset where data is destroyed.
bool Confirm(QWidget* owner, const QString& question, bool presetYes = false);

// Asks before typed rows give way to others: true when they were saved or may go. Esc stays with them.
bool OfferSaving(QWidget* owner, const QString& question, const std::function<bool()>& save);

extern std::function<QMessageBox::StandardButton(const QString& text, QMessageBox::StandardButtons buttons)>
    messageBoxHook;
void watchTyping(); // from the start on: no text that is under way answers a question
void endTyping();   // the last character was a command

// Runs one action of the user. A Failure ends it, and the box shows the prefix with its text.
// Answers whether the action got to its end.
bool attempt(QWidget* owner, const QString& prefix, const std::function<void()>& action);
// Takes him to the place to mend when a check has failed, which is told without the prefix.
bool attemptChecked(QWidget* owner, const QString& prefix, const std::function<void()>& action,
                    const std::function<void(const CheckFailure&)>& goTo);

// These answer true when the caller must stop, after having said why.
bool CheckFilled(QWidget* owner, const QString& value, const QString& caption);
bool WarnIf(QWidget* owner, bool condition, const QString& text);
bool LacksRight(QWidget* owner, const QString& key);
bool LacksMenuRight(QWidget* owner, const QString& key, const QString& title);
bool LacksDocumentRight(QWidget* owner, const QString& code, const QString& action);
