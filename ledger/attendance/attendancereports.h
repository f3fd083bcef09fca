/*
 * Declares the definitions of two attendance reports, a list and a summary.
 */
#pragma once
#include "reportframe/reportform.h"

ReportDefinition attendanceRecords(); // TFormKQ_MXB
ReportDefinition attendanceSummary(); // TFormKQ_HZB
