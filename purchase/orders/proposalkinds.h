#pragma once
#include "masterdata/pickers/proposaldialog.h"

// One way of proposing an order: its item in the menu, with its letter, and its dialog for a supplier.
struct ProposalKind {
    QString item, key;
    ProposalDialog dialog;
};
QList<ProposalKind> proposalKinds(const std::function<QString()>& supplier);
