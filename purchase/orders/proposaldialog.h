#pragma once
#include "core/ui/datagrid.h"
#include "purchase/orders/proposals.h"

// One way of proposing an order, as its dialog offers it.
struct ProposalKind {
    // A number that the workstation keeps, between two texts.
    struct Number {
        QString key, before, preset, after = {};
    };
    QString name, item, caption, key; // of dialog and menu item
    bool hasPeriod = false;
    QList<Number> numbers = {};
    QList<GridColumn> columns = {}; // before the proposed quantity
    QString hint = {};
    std::function<Dataset(const ProposalScope&, const Period&, const QList<std::optional<double>>& numbers)>
        propose;
};
const QList<ProposalKind>& proposalKinds();

// The drugs that the user has accepted; none after a cancel.
Dataset askForProposal(QWidget* owner, const ProposalKind& kind, const QString& supplier,
                       const QString& department);
