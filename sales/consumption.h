#pragma once
#include "core/data/dataset.h"

class QWidget;

// What a customer bought and brought back, paid onto his card and got for points, since the accounts were
// carried over to this year.
struct Consumption {
    Dataset documents; // the last row holds the totals
    QString bought;
    QStringList points, storedValue;
};
Consumption consumptionOf(const QString& customer);

void ShowConsumption(QWidget* owner, const QString& customer); // TFormCX_XFJL
