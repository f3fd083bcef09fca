/*
 * Gives the rest of the program access to the registers, whose contents are defined in the source
 * files beside it. Those must include this header: a constant at namespace scope is otherwise
 * private to its file, and the extern declaration here is what makes it visible elsewhere.
 */
#pragma once
#include "gsp/frames/qualitylist.h"
#include "gsp/frames/qualityrecord.h"

// The registers that the drug-store rules ask for, as data.

extern const QualityListKind healthChecks, healthFile, trainingPlans, trainings, assessments;
extern const QualityListKind pharmacists, duties;
extern const QualityListKind adverseReactions, recoveries;
extern const QualityListKind foreignMatterChecks, unfitDrugs, lossApprovals, destructions;
extern const QualityListKind recalls, retrievals;
extern const QualityListKind fillings, clearings;
extern const QualityListKind climateSamples;
extern const QualityListKind machines, machineUses, repairs, instruments, calibrations;
extern const QualityListKind drugPurchases, crudeDrugPurchases, herbalPiecePurchases, purchaseReturns,
    arrivals;
extern const QualityListKind drugAcceptances, healthProductAcceptances, crudeDrugAcceptances,
    herbalPieceAcceptances, deviceAcceptances, transferAcceptances;
extern const QualityListKind drugSales, drugSaleReturns, restrictedSales, shortages;
extern const QualityListKind carriers, drivers, vehicles, transports;
extern const QualityListKind saleStops, saleResumptions;
extern const QualityListKind salespeople, suppliedDrugs;
std::optional<CodeName> lookUpDrug(QWidget* owner, const QString& text); // for filters by drug
extern const QualityListKind documentLibrary;
extern const QualityListKind splitSales, prescriptionSales, outboundReviews, rejections;
// The one record declared here by itself; the others are reached through the record pointer of
// their list.
extern const QualityRecordKind rejectionReport;
