#include "core/rules/login.h"

#include "core/rules/context.h"
#include "core/rules/passwords.h"

namespace {

constexpr char administratorCode[] = "0000";
constexpr char administratorLogin[] = "admin";

Dataset employee(const QString& code) {
    return FormDM->MainConnection->select("select * from BM_YG where BM = ?", {code}, "BM_YG");
}

} // namespace

bool VerifyEmployeePassword(const QString& employeeCode, const QString& password) {
    const QVariant hash =
        employeeCode == administratorCode
            ? FormDM->MainConnection->value("select AdminPassword from GG_XTBL where ID = 1")
            : FormDM->MainConnection->value("select MM from BM_YG where BM = ? and QY_FLAG = 'T'",
                                            {employeeCode});
    return hash.isValid() && passwordMatches(password, hash.toString());
}

void checkNewPassword(const QString& employeeCode, const QString& password) {
    if (employeeCode == administratorCode && password.isEmpty())
        throw Failure("管理员的密码不能为空！");
}

void ChangeEmployeePassword(const QString& employeeCode, const QString& password) {
    checkNewPassword(employeeCode, password);
    const QString hash = hashPassword(password);
    if (employeeCode == administratorCode)
        FormDM->MainConnection->execute("update GG_XTBL set AdminPassword = ? where ID = 1", {hash});
    else
        FormDM->MainConnection->execute("update BM_YG set MM = ? where BM = ?", {hash, employeeCode});
}

bool mayLogIn(const QString& employeeCode) {
    return employeeCode == administratorCode ||
           FormDM->MainConnection->value("select 1 from BM_YG where BM = ? and QY_FLAG = 'T'", {employeeCode})
               .isValid();
}

void logIn(const QString& loginName, const QString& password) {
    // The administrator doesn't depend on his row: staff received from elsewhere may lack him.
    const QString code =
        loginName.isEmpty() ? QString()
        : loginName.compare(QLatin1String(administratorLogin), Qt::CaseInsensitive) == 0
            ? administratorCode
            : FormDM->MainConnection
                  ->value("select BM from BM_YG where DLMC = ? and QY_FLAG = 'T'", {loginName})
                  .toString();
    if (code.isEmpty() || !VerifyEmployeePassword(code, password))
        throw Failure("用户名或密码错误，请重新输入！");
    becomeUser(code);
}

void becomeUser(const QString& employeeCode) {
    Dataset found = employee(employeeCode);
    if (found.isEmpty() && employeeCode == administratorCode) {
        FormDM->MainConnection->execute(
            "insert into BM_YG (BM, MC, DLMC, QY_FLAG) values (?, '管理员', ?, 'T')",
            {administratorCode, administratorLogin});
        found = employee(employeeCode);
    }
    if (found.isEmpty())
        throw Failure("没有该操作员！");
    takeOver(found.at(0));
    FormDM->ReadServerDate();
    FormDM->LoadOptions();
}

void takeOver(const RowView& employee) {
    const QString code = employee.text("BM");
    FormDM->UserCode = code;
    FormDM->UserNo = employee.isEmpty("ID") ? code.right(4) : employee.text("ID");
    FormDM->UserName = employee.text("MC");
    FormDM->UserLoginName = code == administratorCode ? administratorLogin : employee.text("DLMC");
    FormDM->UserDeptCode = employee.text("BMBM");
    FormDM->MenuRights =
        employee.isEmpty("QX_CD") ? "'-'" : employee.text("QX_CD"); // an empty text would open every menu
    FormDM->DocumentRights = employee.text("QX_DJ");
    FormDM->DeptRights = employee.text("QX_BM");
    FormDM->OtherRights = employee.text("QX_QT");
}

void logInAsAdministrator() {
    becomeUser(administratorCode);
}
