#pragma once
#include <QString>

class QWidget;

// TFormXS_CF_Choice: the number of a prescription that has passed its review, "" when the user chooses none.
// Those that he registers on the way begin with the customer.
QString ChoosePrescription(QWidget* owner, const QString& customer);

// TFormXS_CF_Manager: where prescriptions are submitted, taken over and reviewed.
QWidget* newReviewList(QWidget* parent);
