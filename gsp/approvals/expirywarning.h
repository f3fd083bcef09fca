#pragma once
#include "core/data/dataset.h"

class QWidget;

// Certificates of suppliers, then of buyers, that end from one day on and before another. An invalid day is
// no limit.
Dataset certificatesEnding(const QDate& from, const QDate& before);

QWidget* createExpiryWarning(QWidget* parent);
