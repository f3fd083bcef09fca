/*
 * Gives the report definitions of the income statement and the balance sheet.
 */
#pragma once
#include "reportframe/reportform.h"

ReportDefinition incomeStatementReport(); // TFormZW_LRB
ReportDefinition balanceSheetReport();    // TFormZW_ZCFZB
