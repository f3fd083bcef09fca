/*
 * Declares the kinds built in maintenance.cpp; `extern` lets other files share those constants.
 */
#pragma once
#include "gsp/frames/qualitylist.h"
#include "gsp/frames/qualityrecord.h"

extern const QualityRecordKind maintenancePlan, displayCheckPlan;
extern const QualityListKind maintenancePlans, maintenanceRecords, displayCheckPlans, displayCheckRecords,
    keyVarieties, expiryTracking;
