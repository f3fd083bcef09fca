#pragma once
#include <QSize>

#include <functional>

class QWidget;

// Shows a window as a dialog until it is closed, which is left to the window to allow. Without a size it is
// as large as it needs; `begin` runs once it stands in its dialog.
void showModally(QWidget* owner, QWidget& form, const QSize& size = {},
                 const std::function<void()>& begin = {});
