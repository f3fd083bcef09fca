#pragma once
#include "reportframe/reportform.h"

ReportDefinition drugLedger(); // TFormCX_TZ

// The ledger of exactly this drug, for users who may open it. Without a period it keeps the one it shows.
void showDrugLedger(QWidget* owner, const DrugScope& scope, const std::optional<Period>& period = {});
// The button of other reports that leads there.
ReportCommand ledgerCommand(const std::function<void(ReportForm& form)>& run);
