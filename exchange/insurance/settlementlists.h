#pragma once
#include "reportframe/reportform.h"

// What the insurance centre says about the settlements.
ReportDefinition insuranceSummary();
ReportDefinition insuranceDetail();

// Trades of which it doesn't know whether they happened: BusinessSequence, SettlementNumber.
Dataset uncertainTrades();
// Confirms those of audited returns and cancels the others. Answers what was refused.
QStringList settleUncertainTrades(const Dataset& trades);
void showUncertainTrades(QWidget* owner); // TFormYB_BQD
