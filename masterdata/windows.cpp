/*
 * Registers the master data windows with the program, each with its menu caption, icon and the
 * function that creates it, and leaves the code windows to registerCodeWindows.
 */
#include "masterdata/windows.h"

#include "core/ui/windows.h"
#include "masterdata/records/accountsform.h"
#include "masterdata/records/codewindows.h"
#include "masterdata/records/recordwindows.h"

void registerMasterdataWindows() {
    int code = 1101; // of the navigator's links
    // Numbers the windows by the order of the calls, 1101 for the first to 1106 for the last, so
    // an entry inserted between them shifts the codes after it.
    const auto enter = [&](const char* key, const char* caption, const char* icon,
                           QWidget* (*create)(QWidget*)) {
        registerWindow({.key = key,
                        .caption = caption,
                        .menu = "基础资料(&B)",
                        .code = code++,
                        .create = create,
                        .icon = icon});
    };
    enter("ZL_YP", "药品资料(&Y)", "view-list-details", drugList);
    enter("ZL_WLDW", "往来单位(&W)", "view-pim-contacts", partnerList);
    enter("ZL_YG", "员工资料(&G)", "user-group-properties", staffList);
    enter("ZL_BM", "部门资料(&M)", "view-list-tree", departmentList);
    enter("ZL_CK", "仓库资料(&C)", "package", storehouseList);
    enter("ZL_KM", "会计科目(&K)", "view-financial-list", chartOfAccounts);
    registerCodeWindows();
}
