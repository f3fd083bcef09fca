#pragma once
#include "reportframe/request.h"

// A line of an audited document that changed the stock of a drug.
struct Movement {
    QString moment; // as text; sales and their returns count from the start of their day
    int rank;       // of its kind: orders those of one moment
    QString kind, number, batch, summary, handler;
    bool increases;
    double quantity, price, amount;
};

// The days that balances at the period's end are computed from. An opening stock carries all that was before
// its year, so a period that reaches back beyond it is refused.
Period computedPeriod(const Period& asked);

// Those of the drug YPBM in BMBM, CKBM and SCPH since the start of the computation, in their order.
QList<Movement> movementsOf(const ReportRequest& asked);
// The batches that any kind names for a drug; none for one that is kept without batches.
QStringList movedBatches(const QString& drug);

// What to sum by the drug M.YPBM for one kind: before the period, or within it.
struct MovementSum {
    QString kind; // "RK", "XS" …; empty for adjustments of cost
    bool isOpening, increases;
    QString tables;
    Condition where;
    QString quantity, amount;
};
QList<MovementSum> movementSums(const ReportRequest& asked);
