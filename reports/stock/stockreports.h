#pragma once
#include "reportframe/reportform.h"

ReportDefinition expiryAlarm();   // TFormKc002
ReportDefinition stockAlarm();    // TFormKc003
ReportDefinition stockDetail();   // TFormKc008
ReportDefinition stockSummary();  // TFormKc001
ReportDefinition stockAnalysis(); // TFormKc005
ReportDefinition stockChanges();  // TFormKc007

// "【总店】药品库存明细表(阴凉库)"
QString titleWithPlace(const QString& title, const ReportRequest& asked);

// How near the expiry date of a row's batch is: red, lime, green, blue; no colour for a drug without one.
QColor expiryColour(const RowView& row);
extern const QString expiryLegend;
