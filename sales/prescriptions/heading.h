#pragma once
#include "core/data/dataset.h"

// Patient and prescriber in a row of CFD_ZB: what the register, the later correction and a sale fill in
// alike.

// Nothing happens for a customer who doesn't exist.
void takePatient(const Row& heading, const QString& customer);
void takeAge(const Row& heading); // from a date of birth that is written yyyy-MM-dd

// What a field's list offers: the kept entries, then the department's staff of the post.
QStringList choicesFor(const QString& field, const QString& department);
void saveChoices(Dataset& entries); // rows of BM_CF
// An empty one of these fields takes the only entry of its list.
void takeLoneChoices(const Row& heading, const QStringList& fields, const QString& department);

// The prescription that new ones take the usual values from; no row when the account set has none.
Dataset defaultPrescription(Database& database);
void setDefaultPrescription(const QString& number);

void requireComplete(const RowView& heading, bool forAnimals);
// Stores a correction, whatever the state.
void correctHeading(Dataset& heading);
