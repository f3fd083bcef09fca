#pragma once
#include "reportframe/reportform.h"

// What the insurance centre says about the settlements.
ReportDefinition insuranceSummary();
ReportDefinition insuranceDetail();

// Looks in its list for the settlement of a sale whose answer was lost, and fills in who pays what. The row
// names who is insured. False when there is none.
bool findSettlement(const RowView& sale, const Row& settlement);

// Trades of which it doesn't know whether they happened: BusinessSequence, SettlementNumber.
Dataset uncertainTrades();
// Confirms those of posted documents and cancels the others, unless a sale still counts on them. Answers what
// is left, with the reason.
QStringList settleUncertainTrades(const Dataset& trades);
void showUncertainTrades(QWidget* owner); // TFormYB_BQD
