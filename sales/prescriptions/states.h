#pragma once
#include "core/data/database.h"
#include "core/rules/periods.h"

// A prescription's way from its registration to the pharmacist's verdict, CFD_ZB.SFZT. Several workstations
// work on the same prescriptions, so every step names the row as its user saw it, and is refused with
// "审方状态已改变！" when the stored one has gone on meanwhile.
enum class ReviewState { Registered = 1, Submitted, TakenOver, Passed, Returned };
ReviewState stateOf(const RowView& prescription);
QStringList stateNames(); // in this order
QString stateName(const RowView& prescription);
bool isEditable(const RowView& prescription); // no pharmacist has it, and none has passed it
Failure stateHasChanged();

struct Review {
    QString pharmacist;
    bool passed = true;
    QString remark = {};
};

struct StateChange {
    QList<ReviewState> from;
    ReviewState to;
    QList<std::pair<QString, QVariant>> fields = {}; // written with it

    static StateChange submission();
    static StateChange submissionFromList();
    static StateChange takeOver();
    static StateChange verdict(const Review& review);
};
// The stored header, locked.
Dataset lockedAsShown(Transaction& transaction, const RowView& shown);
void changeState(Transaction& transaction, const RowView& shown, const StateChange& change);
void changeState(const RowView& shown, const StateChange& change); // in a transaction of its own

// "" when this row of BM_YG may review a prescription of the type. No row is somebody who doesn't exist.
QString reviewerRefusal(const RowView& employee, const QString& type);
inline const QString reviewingPost = "处方审核岗";

QString deletionRefusal(const RowView& prescription); // "" for its maker and the administrator
void deletePrescription(const RowView& shown);

// --- lists

// With the state's name in ZTMC. State 0 is any.
Dataset listPrescriptions(const Period& period, const QString& department, int state);
bool hasSubmissionsAfter(const QDateTime& prescribed); // in any department

// --- settings

bool isVeterinary();    // the account set's prescriptions are for animals
bool reviewsRemotely(); // else the pharmacist comes to this workstation
bool signsByFinger();   // else by his password
