#pragma once
#include "reportframe/reportform.h"

// What was ordered, received and sold in a period, by a grouping or by drug.
ReportDefinition purchaseOrderSummary(); // TFormCG001
ReportDefinition purchaseOrderDetail();  // TFormCG002
ReportDefinition purchaseSummary();      // TFormCG101
ReportDefinition purchaseDetail();       // TFormCG102
ReportDefinition salesOrderSummary();    // TFormXS001
ReportDefinition salesOrderDetail();     // TFormXS002
ReportDefinition salesSummary();         // TFormXS101
ReportDefinition salesDetail();          // TFormXS102

ReportDefinition purchasePrices(); // TFormCG103
