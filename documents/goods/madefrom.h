#pragma once
#include "core/rules/periods.h"

#include <optional>

// That the drug and batch of a table's rows were unpacked or put together from this batch; from any batch of
// the drug when none is named.
Condition madeFrom(const QString& table, const QVariant& drug, const std::optional<QString>& batch);
// The drugs that were ever made from this one. Their lines are found by an index, those of a batch aren't.
QVariantList drugsMadeFrom(const QVariant& drug);
