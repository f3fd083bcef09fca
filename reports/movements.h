#pragma once
#include "reportframe/reportform.h"

// Goods that came and went, as the audited documents say.
ReportDefinition purchaseJournal();
ReportDefinition salesJournal();
ReportDefinition borrowedDrugs();
ReportDefinition lentDrugs();
ReportDefinition sentSummary();
ReportDefinition sentDetail();
ReportDefinition receivedSummary();
ReportDefinition receivedDetail();
