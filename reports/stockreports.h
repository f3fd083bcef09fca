#pragma once
#include "reportframe/reportform.h"

ReportDefinition expiryAlarm();   // TFormKc002
ReportDefinition stockAlarm();    // TFormKc003
ReportDefinition stockDetail();   // TFormKc008
ReportDefinition stockAnalysis(); // TFormKc005
ReportDefinition stockChanges();  // TFormKc007

// Empty rows are of no use to anybody, whichever department they belong to. One that still has something
// reserved, lent or borrowed is not empty. Answers how many there were.
int deleteEmptyStock();

// How near the expiry date of a row's batch is: red, lime, green, blue; no colour for a drug without one.
QColor expiryColour(const RowView& row);
extern const QString expiryLegend;
