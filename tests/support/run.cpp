/*
 * Opens a run on its own account set: connects, names the set and logs in the administrator. Tests
 * can then switch to an employee with chosen rights.
 */
#include "tests/support/run.h"

#include "core/rules/login.h"

TestRun::TestRun(Database::Engine engine) : set(engine), context_(folder_.path()) {
    FormDM->MainConnection = set.connect();
    FormDM->AccountSetName = "测试";
    FormDM->NumberingStation = QString::number(int(engine)) + "0";
    logInAsAdministrator();
}

void TestRun::becomeEmployee(const QString& code, const QString& menus, const QString& documents,
                             const QString& departments, const QString& others) {
    // The ID is the last four characters of the code, so codes that end alike share one. The
    // department is 01 whatever the rights say.
    execute("insert into BM_YG (BM, ID, MC, DLMC, BMBM, QX_CD, QX_DJ, QX_BM, QX_QT) values (?, ?, ?, ?, "
            "'01', ?, ?, ?, ?)",
            {code, code.right(4), "员工" + code, "user" + code, menus, documents, departments, others});
    becomeUser(code);
}
