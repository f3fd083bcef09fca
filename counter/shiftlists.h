#pragma once
#include <QString>

class QWidget;

// What belongs to a shift, each over everything else.
void showHandovers(QWidget* owner);                                 // TFormXS201
void showShiftDocuments(QWidget* owner);                            // TFormXS202
void showShiftDrugs(QWidget* owner);                                // TFormXS203
void showHandoverSettlement(QWidget* owner, const QString& number); // TFormXS204
