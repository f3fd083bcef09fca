#pragma once
#include "reportframe/reportform.h"

// Lists the documents of one kind at a time and opens them; the administrator audits or unaudits all that it
// lists.
ReportDefinition documentFinder();
