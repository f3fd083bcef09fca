#pragma once
#include "core/data/dataset.h"

class QWidget;
struct ReportChart;

// The rows of a report as bars, a pie or a line, without their total.
void showChart(QWidget* owner, const ReportChart& chart, const Dataset& rows);
