#pragma once
#include <QString>

class Database;

// The one comparison for login, sign-off, lock screen and shift handover. The administrator's password lies
// with the options of the account set.
bool VerifyEmployeePassword(const QString& employeeCode, const QString& password);
// Refuses what he may not have: the administrator can't be without a password.
void checkNewPassword(const QString& employeeCode, const QString& password);
void ChangeEmployeePassword(const QString& employeeCode, const QString& password);

// "" unless the clock contradicts the log, as after an empty battery: what to ask the user then.
QString clockDoubt();

// False once he has been disabled or deleted.
bool mayLogIn(const QString& employeeCode);
// A Failure when the user of this connection has been disabled or deleted: whatever is still open to him
// stores nothing.
void requireEnabledUser(const Database& connection);

// Makes the employee the user of the open account set and loads the options. A wrong name or password is a
// Failure that doesn't say which of them it was.
void logIn(const QString& loginName, const QString& password);
void becomeUser(const QString& employeeCode);
// For what the program itself does while it makes an account set.
void logInAsAdministrator();
