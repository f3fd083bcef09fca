#pragma once
#include "masterdata/dialogs.h"
#include "masterdata/records/accounts.h"

QWidget* chartOfAccounts(QWidget* parent); // TFormZL_KM

// The same chart, to choose any account below the classes. It opens at a class, "1" to "5".
std::optional<Account> ChooseAccount(QWidget* owner, const QString& accountClass = "1");

// One account of a class, found by its code or name; answers its code and full name (TFormChoiceKM).
std::optional<CodeName> ChooseLeafAccount(QWidget* owner, const QString& accountClass = "1",
                                          const QString& name = {});
// What an account is also kept by: a partner "DW", department "BM" or employee "YG" (TFormChoiceFzhs).
std::optional<CodeName> ChooseAuxItem(QWidget* owner, const QString& kind, const QString& current = {});
