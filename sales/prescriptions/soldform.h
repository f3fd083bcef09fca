#pragma once

class QWidget;

// TFormXS_CF_BDCF: sales of prescription drugs, to be given their prescriptions afterwards.
QWidget* newPrescriptionSalesList(QWidget* parent);
