#pragma once
#include "core/data/dataset.h"
#include "core/rules/periods.h"

// Columns of BM_YP with their captions, in the order in which they are adjusted.
inline constexpr std::pair<const char*, const char*> captionedPrices[] = {
    {"PFJ", "批发价"}, {"LSJ", "零售价"}, {"HYJ", "会员价"}, {"P1", "售价一"},
    {"P2", "售价二"},  {"P3", "售价三"},  {"P4", "售价四"},  {"P5", "售价五"}};

// Enabled drugs by category and code; marked ones only for users who may see them. With a department they
// show its own prices where it has any.
Dataset listedDrugs(Condition where, const QString& department = {});

// Sets the prices of the shown drugs to so many percent above the base, by their column; all of them or none.
void adjustPrices(Dataset& drugs, const QString& base, const QHash<QString, QString>& percentages);
// Names of drugs whose retail price is 0 now.
QStringList drugsWithLostPrice(Dataset drugs);
// Without a department into the drugs' records.
void savePrices(Dataset& drugs, const QString& department);
