#pragma once
#include <QString>

#include <functional>
#include <optional>

class QBoxLayout;
class QDialog;
class QPushButton;
class QWidget;

// Shows a dialog until it ends; false when it was cancelled. Tests act in it through dialogHook instead; a
// dialog that the hook leaves open counts as cancelled.
bool runDialog(QDialog& dialog);
inline bool runDialog(QDialog&& dialog) {
    return runDialog(dialog);
}
extern std::function<void(QDialog& dialog)> dialogHook;

// Asks for one line; nothing when the user cancels.
enum class InputMode { Plain = 0, Masked = 1, NoCancel = 2 };
std::optional<QString> InputValue(QWidget* owner, const QString& caption, const QString& prompt,
                                  const QString& value = {}, InputMode mode = InputMode::Plain);

// Shows a text that is too long for a message box.
void ShowLongMessage(QWidget* owner, const QString& caption, const QString& label, const QString& text);

// Tests answer InputValue through this, as they answer boxes through messageBoxHook.
extern std::function<std::optional<QString>(const QString& caption, const QString& value)> inputValueHook;

// One more button at the end of a row. A refusal of what it runs is shown over its window.
QPushButton* addButton(QBoxLayout* row, const QString& name, const QString& text,
                       const std::function<void()>& run);
// One that leaves the window: what is being typed there no longer counts.
QPushButton* addExitButton(QBoxLayout* row, const QString& name, const QString& text,
                           const std::function<void()>& leave);
// The buttons "确定" and "取消" that end a dialog.
QWidget* okAndCancel(QDialog* dialog, const std::function<void()>& ok);
