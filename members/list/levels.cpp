/*
 * Opens the tables of member levels and of top-up types for editing. Each is a generic code table
 * form, given its columns here and rows that skip the usual reaction to a change. The levels
 * window also has a command that passes the terms on to the members.
 */
#include "members/list/levels.h"

#include "core/rules/lines.h"
#include "core/ui/formdialog.h"
#include "core/ui/messages.h"
#include "masterdata/records/codetableform.h"
#include "members/list/members.h"
#include "members/listform.h"

namespace {

class TermRows : public CodeRows {
public:
    using CodeRows::CodeRows;
    void changed(const Row&, const QString&) override {} // they have no initials
};

GridColumn typed(const char* field, int width = 90) {
    return {.field = field, .width = width, .editable = true, .decimals = 2};
}
GridColumn ticked(const char* field) {
    return {.field = field, .editable = true, .kind = CellKind::Check};
}

} // namespace

void showLevels(QWidget* owner) {
    // The form lives on the stack and the command below captures it by reference, so showModally()
    // must not return before the window is done.
    CodeTableForm form(
        std::make_unique<TermRows>(CodeTable{.table = "BM_HYJB", .title = "会员级别", .firstCode = "1"}),
        {typed("BM", 50),
         typed("MC", 140),
         typed("SX"),
         typed("XX"),
         {.field = "JG",
          .editable = true,
          .kind = CellKind::Pick,
          .choices = choicesOf(PriceNameList(false))},
         typed("ZK"),
         ticked("SB_FLAG"),
         ticked("SJ_FLAG"),
         ticked("QY_FLAG")},
        "TFormZL_HYJB");
    QAction* push = form.commands()->add("tbUpdate", "view-refresh", "更新[&U]", [&form] {
        // The rows are checked before the question, and pushLevelTerms() then gets them as they
        // stand in the form, not as last stored.
        form.rows().check();
        if (!Confirm(&form, "您确信要更新会员资料中的[适用价格]、[适用折扣]及[双倍积分]等信息吗?"))
            return;
        pushLevelTerms(form.rows().rows);
        inform(&form, "更新成功！");
    });
    // Inserting an action that the bar already has moves it, here to just before the exit.
    form.commands()->insertAction(form.commands()->findChild<QAction*>("tbExit"), push);
    showModally(owner, form, {900, 420});
}

void showTopUpTypes(QWidget* owner) {
    CodeTableForm form(std::make_unique<TermRows>(CodeTable{.table = "BM_CZLX", .title = "充值类型"}),
                       {typed("BM", 50), typed("MC", 220), typed("CZJE"), typed("ZSJE"), ticked("QY_FLAG")},
                       "TFormZL_CZLX");
    showModally(owner, form, {820, 420});
}
