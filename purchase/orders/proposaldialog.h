#pragma once
#include "purchase/orders/proposals.h"

class QWidget;

enum class Proposal { Model, Sales, Limits };

// The rows that the user accepted, with YPBM and SL; none when he cancelled.
Dataset ChooseProposal(QWidget* owner, Proposal proposal, const QString& supplier, const QString& department);
