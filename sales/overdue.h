#pragma once
#include "core/data/dataset.h"

class QWidget;

// What a customer owes and should have paid by now: opening balances, then sales.
Dataset overdueRecords(const QString& customer);

// Shows them, and asks whether to sell to him all the same. Only users with the right to do so may.
bool ConfirmOverdueCustomer(QWidget* owner, const QString& customerName,
                            const Dataset& records); // TFormCX_CQWFKJL
