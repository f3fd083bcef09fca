#pragma once
#include "core/rules/periods.h"

// Documents and records name people as they were called then; a name stays with whoever had it.
Condition isNameOf(const QString& column, const QString& employee);
bool isOwnName(const QString& name);
