#pragma once
#include "masterdata/dialogs.h"

class QAction;

// The command "条件" says whether some are set, its hint which.
void showOn(QAction* command, const ChosenCondition& conditions);
