#pragma once
#include "core/data/dataset.h"

// Sums over the documents of a shift.
struct ShiftFigures {
    Dataset documents;  // a row for each kind of them
    Dataset settlement; // by method, as JBD_MX has it
    double initialCash = 0;
};

// Those that somebody has taken back to correct them, or "". Their money lies in the drawer, but no shift
// counts it.
QString beingCorrected();

// What the operator has audited since he took the till over, and the cash that must be in the drawer now.
class Shift {
public:
    Shift();

    Dataset handover; // its row of JBD_ZB
    ShiftFigures figures;
    Row head() { return handover.current(); }

    // Nobody left cash in the drawer: the operator enters what there was.
    bool takesInitialCash() const { return figures.initialCash == 0; }
    void cashChanged();

    // Stores the handover and stamps exactly the documents that were counted. The receiver has proved who he
    // is.
    void handOver(const QString& receiver);
    bool isHandedOver() const { return !receiver_.isEmpty(); }
    // Makes the receiver the user of this program, "前台" or "后台".
    void letReceiverIn(const QString& program) const;

private:
    void count();
    void store(const QString& receiver);
    // After a commit whose answer was lost: whether the handover is stored. A Failure while nobody can say.
    bool learnOutcome();

    QString receiver_;
    bool inDoubt_ = false;
};

// The cash of a corrected sale is counted in the shift of whoever took it first. "", or what this cashier
// owes him now that he has taken so much more, or given it back.
QString owedToOther(const RowView& sale, double cash);

// Deletes all slips that the user made and nobody audited, with what belongs to them. Answers how many had to
// stay because they are paid by phone or by the medical insurance.
int deleteHeldSales();
