#pragma once
#include <functional>

class QWidget;

// Runs this whenever the business date has moved on while the owner is open, but not behind a dialog.
// Programs stay open over night.
void onNewDay(QWidget* owner, std::function<void()> run);
