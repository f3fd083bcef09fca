#pragma once
#include "core/data/dataset.h"

// Signatures that are given one after the other. Step n, from 1 on, has the columns YJn, QZn and RQn.
struct SigningStep {
    QString signer; // "采购员"
    QString post;   // that he must hold
};

bool isSignedByUser(const RowView& record, int step);
bool isOpenToUser(const RowView& record, int step); // unsigned, or signed by himself
// `opinion` is the caption of the step's opinion.
void checkSigning(const RowView& record, const QList<SigningStep>& steps, int step, const QString& opinion);
void signStep(const Row& record, int step, const QString& signer); // nobody takes the signature back
