/*
 * Declares the functions that open the stock windows, so that callers need not know the form
 * classes.
 */
#pragma once
#include "masterdata/dialogs.h"

// Declaring it is enough, since arrivalForm takes it by reference.
struct ArrivalStep;

QWidget* transferForm(QWidget* parent);                         // TFormKC_DBD
QWidget* arrivalForm(const ArrivalStep& step, QWidget* parent); // TFormKC_DRSH, TFormKC_DRYS
QWidget* unpackingForm(QWidget* parent);                        // TFormKC_CLD
QWidget* assemblyForm(QWidget* parent);                         // TFormKC_ZZD
std::optional<Unpacked> showQuickUnpacking(QWidget* owner, const QString& department, const QString& drug);
void showUnpackingDefinition(QWidget* owner, const QString& drug); // TFormYPSplit
