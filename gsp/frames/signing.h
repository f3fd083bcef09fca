#pragma once
#include "core/data/dataset.h"

#include <optional>

class QWidget;

// Signatures that are given one after the other. Step n, from 1 on, has the columns YJn, QZn and RQn.
struct SigningStep {
    QString signer; // "采购员"
    QString post;   // that he must hold
};

bool isSignedByUser(const RowView& record, int step);
bool isOpenToUser(const RowView& record, int step); // unsigned, or signed by himself
// Of the current record; `opinion` is the caption of the step's opinion.
void checkSigning(const Dataset& records, const QList<SigningStep>& steps, int step, const QString& opinion);
// The name of somebody in the record's department who holds the post; nothing unless he gives his password.
std::optional<QString> askSigner(QWidget* owner, const RowView& record, const QString& post);
void signStep(const Row& record, int step, const QString& signer); // nobody takes the signature back
