#pragma once
#include "core/data/dataset.h"

// Requests to change one item of a master record or a document, and the decisions on them.

struct ChangeTarget {
    QString kind;       // LX
    QString table, key; // none for documents, which the approver changes by hand
    QString menu;       // right to the window that keeps the records
    bool isDrug() const { return table == "BM_YP" || key == "YPBM"; }
    bool isMaster() const { return key == "BM"; }
};
extern const QList<ChangeTarget> changeTargets;
ChangeTarget targetOf(const RowView& request);

// The captions of what can be changed; for documents their kinds.
QStringList changeItems(const ChangeTarget& target);
Dataset findRequestedDocument(const QString& kind, const QString& number); // as BM and MC

void checkRequest(const RowView& request);
bool isAgreed(const RowView& request);

// Both decide the request as the approver saw it, or throw and leave it as it is.
void agreeToRequest(const RowView& request);
void refuseRequest(const RowView& request);

void checkRequestRemoval(const RowView& request);
void removeRequest(const RowView& request);
