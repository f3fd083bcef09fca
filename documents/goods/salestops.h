#pragma once
#include "core/data/database.h"

// Whether the sale of a batch is stopped in a department. Its stock rows carry the state; when none is left,
// the approved notices tell it, so that a stop outlives the last box. Reads nothing before it is asked.
class SaleStops {
public:
    // Of these drugs and batches.
    SaleStops(Database& database, const QList<QVariantList>& batches)
        : database_(database), batches_(batches) {}

    bool has(const QString& department, const QString& drug, const QString& batch);
    // The same by the notices alone. Of a stop and its end on one day nobody knows which came last: the batch
    // isn't sold then.
    bool isAnnounced(const QString& department, const QString& drug, const QString& batch);
    // Whether goods bring their stop along from another department; "%" is any of them. A later release in
    // their new one ends it.
    bool follows(const QString& origin, const QString& department, const QString& drug, const QString& batch);

private:
    struct State {
        bool hasRows = false, isMarked = false; // by the stock
        QDate stopped, released;                // by the last notices

        bool isAnnounced() const { return stopped.isValid() && stopped >= released; }
        bool isStopped() const { return hasRows ? isMarked : isAnnounced(); }
    };
    using States = QHash<QString, State>; // by department

    const States& statesOf(const QString& drug, const QString& batch);
    void read();
    void readNotices(const QString& table, QDate State::*day);

    Database& database_;
    const QList<QVariantList> batches_;
    std::optional<QHash<QString, States>> states_; // by drug and batch
};
