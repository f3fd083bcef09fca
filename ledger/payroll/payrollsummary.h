#pragma once
#include "reportframe/reportform.h"

// The net pay of a year's audited months.
ReportDefinition payrollSummary(); // TFormGZ_HZB
