#pragma once
#include "reportframe/reportform.h"

// The way of one supervision code through the documents that recorded it.
ReportDefinition supervisionCodeQuery();
