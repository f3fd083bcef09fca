#pragma once

class QWidget;

// TFormZL_CF: the lists that the register offers, and how this workstation deals with prescriptions.
void EditPrescriptionOptions(QWidget* owner);
