#pragma once
#include "gsp/frames/qualitylist.h"

// The lists of first-time approvals, from which the approvals themselves are opened.
const QualityListKind& supplierApprovals();
const QualityListKind& drugApprovals();
const QualityListKind& buyerApprovals();
const QualityListKind& qualityFiles();

void registerApprovalWindows();
