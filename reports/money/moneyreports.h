#pragma once
#include "reportframe/reportform.h"
#include "settlement/opendocuments.h"

// What came in and went out.
ReportDefinition receiptsAndPayments();
ReportDefinition receiptsAndPaymentsByMethod();
ReportDefinition receiptsAndPaymentsByDocument();

// Who owes what, and why.
ReportDefinition partnerBalances();
ReportDefinition balanceAnalysis();
ReportDefinition openItemsOf(Balance balance, const CodeName& partner);
ReportDefinition unsettledDocuments();
