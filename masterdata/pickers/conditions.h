#pragma once
#include "masterdata/dialogs.h"

class QAction;

// The command "条件" says whether some are set, its hint which.
void showOn(QAction* command, const ChosenCondition& conditions);

// Rows that name a person as he was called then, for whoever asks by that name or by today's. The form is SQL
// that compares the column "%1" with the value.
Condition ofPerson(const QString& column, const QString& form, const QVariant& value);
