/*
 * Declares four report definitions: two ledgers and two tables of balances.
 */
#pragma once
#include "reportframe/reportform.h"

ReportDefinition generalLedger();       // TFormZW_ZZ
ReportDefinition subsidiaryLedger();    // TFormZW_MXZ
ReportDefinition accountBalanceTable(); // TFormZW_KMYEB
ReportDefinition trialBalanceTable();   // TFormZW_KMSSPHB
