#pragma once
#include "core/data/dataset.h"
#include "reportframe/request.h"

// What the audited documents say about the stock, at the place BMBM and CKBM of a request.

struct Holding {
    double quantity = 0, amount = 0;

    Holding& operator+=(const Holding& more);
    Holding operator-(const Holding& less) const;
    bool operator==(const Holding&) const = default;
    std::optional<double> cost() const; // of one unit; none when there is nothing
};

// Goods that another department has sent come in when they are accepted.
inline const QString dayOfArrival = "case when Z.YSRQ > Z.RQ then Z.YSRQ else Z.RQ end";

// --- line by line

struct Movement {
    QString moment; // as text; sales and their returns count from the start of their day
    int rank;       // of its kind: orders those of one moment
    QString kind, number, batch, summary, handler;
    bool increases;
    Holding moved;
    std::optional<double> price; // none where only an amount moves

    Holding change() const { return increases ? moved : Holding() - moved; }
};

// Those of the drug YPBM and the batch SCPH on these days, in their order.
QList<Movement> movementsOf(const ReportRequest& asked, const Period& days);
QString costMethodOf(const QString& drug);
// What SCPH can be asked for. A drug that is kept without batches has none, unless its stock rows have: those
// of unpacked goods, or from before its cost method was changed.
QStringList movedBatches(const QString& drug);
// Among them for a stock row without a batch, since an empty one asks for all.
inline const QString noBatch = "(无批号)";

// --- summed by drug

struct MovementSum {
    QString drug;
    QString column; // "RK", "XS" …
    bool isOpening; // it belongs to the stock that the period begins with
    bool increases;
    Holding moved;

    Holding change() const { return increases ? moved : Holding() - moved; }
};
QList<MovementSum> movementSums(const ReportRequest& asked);
// Only what the period begins with.
QList<MovementSum> earlierSums(const ReportRequest& asked);
