/*
 * Checks and changes passwords and makes an employee the current user of the database that FormDM
 * has open. logIn turns the typed name into an employee code, has the password verified and hands
 * the code to becomeUser, which loads the user into FormDM. The administrator goes his own way:
 * his code is fixed and his hash lies in GG_XTBL instead of BM_YG. FormDM and its MainConnection
 * must therefore exist before a login.
 */
#include "core/rules/login.h"

#include "core/rules/context.h"
#include "core/rules/passwords.h"
#include "core/rules/texts.h"

bool VerifyEmployeePassword(const QString& employeeCode, const QString& password) {
    // An unknown or disabled employee has no matching row, so the value isn't valid and he fails
    // just as with a wrong password.
    const QVariant hash =
        employeeCode == AdministratorCode
            ? FormDM->MainConnection->value("select AdminPassword from GG_XTBL where ID = 1")
            : FormDM->MainConnection->value("select MM from BM_YG where BM = ? and QY_FLAG = 'T'",
                                            {employeeCode});
    return hash.isValid() && passwordMatches(password, hash.toString());
}

void checkNewPassword(const QString& employeeCode, const QString& password) {
    if (employeeCode == AdministratorCode && password.isEmpty())
        throw Failure("管理员的密码不能为空！");
}

void ChangeEmployeePassword(const QString& employeeCode, const QString& password) {
    // Has to see the plain text, as the hash no longer shows that a password was empty. Employees
    // other than the administrator may have an empty one.
    checkNewPassword(employeeCode, password);
    const QString hash = hashPassword(password);
    if (employeeCode == AdministratorCode)
        FormDM->MainConnection->execute("update GG_XTBL set AdminPassword = ? where ID = 1", {hash});
    else
        FormDM->MainConnection->execute("update BM_YG set MM = ? where BM = ?", {hash, employeeCode});
}

QString clockDoubt() {
    const Dataset log =
        FormDM->MainConnection->select("select SJ from GG_LOG order by ID desc limit 1", {}, "GG_LOG");
    // An empty log counts as written today and raises no doubt. Otherwise today may be the day of
    // the last entry up to one year after it, both included.
    const QDate today = FormDM->BusinessDate, last = log.isEmpty() ? today : log.at(0).date("SJ");
    if (today >= last && today <= last.addYears(1))
        return {};
    return QString("今天是%1吗？\n\n最近的操作记录是%2的，请检查电脑的日期！")
        .arg(today.toString("yyyy年M月d日"), last.toString("yyyy年M月d日"));
}

bool mayLogIn(const QString& employeeCode) {
    return employeeCode == AdministratorCode ||
           FormDM->MainConnection->value("select 1 from BM_YG where BM = ? and QY_FLAG = 'T'", {employeeCode})
               .isValid();
}

// Passes without a query when there is no FormDM yet, for any other connection and for the
// administrator. A missing row alone isn't enough to refuse: GG_SCBM must also list the code as
// deleted.
void requireEnabledUser(const Database& connection) {
    // Who is missing without having been deleted may be receiving the staff from elsewhere at this moment.
    if (FormDM && &connection == FormDM->MainConnection.get() && !FormDM->IsAdministrator() &&
        FormDM->MainConnection
            ->value("select 1 from BM_YG where BM = ? and QY_FLAG <> 'T' union all "
                    "select 1 from GG_SCBM where TableName = 'BM_YG' and BM = ? and "
                    "not exists (select 1 from BM_YG where BM = ?)",
                    {FormDM->UserCode, FormDM->UserCode, FormDM->UserCode})
            .isValid())
        throw Failure("操作员[" + FormDM->UserName + "]已被停用，不能继续操作！");
}

void logIn(const QString& typed, const QString& password) {
    // The name is looked up both as typed and as converted; if both exist, the one stored exactly
    // as typed wins.
    const QString loginName = withoutFullWidth(typed);
    // The administrator doesn't depend on his row: staff received from elsewhere may lack him.
    const QString code = loginName.isEmpty() ? QString()
                         : isAdministratorLogin(loginName)
                             ? AdministratorCode
                             : FormDM->MainConnection
                                   ->value("select BM from BM_YG where DLMC in (?, ?) and QY_FLAG = 'T' "
                                           "order by case when DLMC = ? then 0 else 1 end limit 1",
                                           {typed, loginName, typed})
                                   .toString();
    // Empty input and unknown names both arrive as an empty code, which ends the login before a
    // password is compared.
    if (code.isEmpty() || !VerifyEmployeePassword(code, password))
        throw Failure("用户名或密码错误，请重新输入！");
    becomeUser(code);
}

void becomeUser(const QString& employeeCode) {
    // Puts in the administrator's row if it is missing, before LoadUser runs; an existing one
    // stays unchanged.
    if (employeeCode == AdministratorCode)
        FormDM->MainConnection->execute(
            "insert into BM_YG (BM, MC, DLMC, QY_FLAG) values (?, '管理员', ?, 'T') "
            "on conflict (BM) do nothing",
            {AdministratorCode, AdministratorLogin});
    FormDM->UserDeptCode.clear(); // also that of an employee with this code in another account set
    FormDM->LoadUser(employeeCode);
}

void logInAsAdministrator() {
    // Goes past the password check in logIn, but creates the row and loads the options just the
    // same.
    becomeUser(AdministratorCode);
}
