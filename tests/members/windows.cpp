/*
 * Creates each member window once on both databases and expects neither an exception nor a message
 * box.
 */
#include "members/windows.h"

#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "tests/support/run.h"

namespace {

using MemberWindows = RunOnBothDatabases;

TEST_P(MemberWindows, OpenWithoutComplaint) {
    // The registry outlasts a single test, and this one runs twice, so registering depends on
    // whether FZ_HY is known.
    if (!windowEntry("FZ_HY"))
        registerMemberWindows();
    QStringList told;
    messageBoxHook = [&](const QString& text, auto) {
        told << text;
        return QMessageBox::Ok;
    };
    for (const char* key :
         {"FZ_HY", "FZ_DJQ", "FZ_SendSMS", "FZ_PriceManager", "FZ_ZpcxManager", "FZ_PrintTM", "FZ_PrintJQ"})
        EXPECT_NO_THROW(delete windowEntry(key)->create(nullptr)) << key;
    messageBoxHook = nullptr;
    EXPECT_EQ(told, QStringList());
}

INSTANTIATE_ON_BOTH(MemberWindows);

} // namespace
