/*
 * Declares the functions that build the definitions of the sales reports, each returned by value
 * under the form name noted beside it.
 */
#pragma once
#include "reportframe/reportform.h"

ReportDefinition prescriptionSales(); // TFormXS103
ReportDefinition supplierSales();     // TFormXS104
ReportDefinition slowMovers();        // TFormXS105
ReportDefinition salesFlow();         // TFormXS106
ReportDefinition salesByHour();       // TFormXS108
ReportDefinition customerFlow();      // TFormXS110
ReportDefinition staffCommissions();  // TFormXS107
ReportDefinition salesTakings();      // TFormXS109
