#pragma once
#include <QString>

class QWidget;

// The register, as a dialog: TFormXS_CF_Add, or TFormXS_CF_Add_SY where prescriptions are for animals.
QString RegisterNewPrescription(QWidget* owner, const QString& customer = {}); // its number
void ShowPrescription(QWidget* owner, const QString& number);
void ReviewPrescription(QWidget* owner, const QString& number); // that the user has taken over

// TFormXS_CF_Edit: patient, doctor and staff of a prescription in any state.
void CorrectPrescriptionHeading(QWidget* owner, const QString& number);
