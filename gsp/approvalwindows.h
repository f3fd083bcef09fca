#pragma once
#include <QString>

class QWidget;

// The dialogs of one approval. Without a code the user says whom it is about.
void showSupplierApproval(QWidget* owner, const QString& partner = {}); // TFormGSP_FirstEnterPrise
void showDrugApproval(QWidget* owner, const QString& drug = {});        // TFormGSP_FirstMedicine
void showBuyerApproval(QWidget* owner, const QString& partner = {});    // TFormGSP_Customer

void registerApprovalWindows();
