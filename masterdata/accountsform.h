#pragma once
#include "masterdata/accounts.h"

class QWidget;

QWidget* chartOfAccounts(QWidget* parent); // TFormZL_KM

// The same chart, to choose any account below the classes. It opens at a class, "1" to "5".
std::optional<Account> ChooseAccount(QWidget* owner, const QString& accountClass = "1");
