#include "masterdata/windows.h"

#include "core/ui/windows.h"
#include "masterdata/accountsform.h"
#include "masterdata/codewindows.h"
#include "masterdata/dialogs.h"
#include "masterdata/recordwindows.h"

void registerMasterdataWindows() {
    const QString menu = "基础资料(&B)";
    const auto enter = [&](const char* key, const char* caption, QWidget* (*create)(QWidget*)) {
        registerWindow({.key = key, .caption = caption, .menu = menu, .create = create});
    };
    enter("ZL_YP", "药品资料(&Y)", drugList);
    enter("ZL_WLDW", "往来单位(&W)", partnerList);
    enter("ZL_YG", "员工资料(&G)", staffList);
    enter("ZL_BM", "部门资料(&M)", departmentList);
    enter("ZL_CK", "仓库资料(&C)", storehouseList);
    enter("ZL_KM", "会计科目(&K)", chartOfAccounts);
    registerCodeWindows();
    newDrug = addDrug;
}
