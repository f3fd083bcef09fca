#pragma once
#include "gsp/frames/qualitylist.h"

// All requests to change data, and those that wait for a decision.
extern const QualityListKind changeRequests, pendingChangeRequests;
