#pragma once
#include "masterdata/dialogs.h"

// What a customer owes and should have paid by now: opening balances, then sales.
Dataset overdueRecords(const QString& customer);

// Shows them, if there are any, and asks whether to sell to him all the same. Only users with the right to do
// so may.
bool AcceptOverdue(QWidget* owner, const CodeName& customer); // TFormCX_CQWFKJL
