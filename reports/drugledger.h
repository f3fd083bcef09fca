#pragma once
#include "reportframe/reportform.h"

ReportDefinition drugLedger(); // TFormCX_TZ

// The ledger of exactly this drug, in the place of a report's last run, for users who may open it.
void showDrugLedger(ReportForm& caller, const QString& drug, const QString& name);
