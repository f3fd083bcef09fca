/*
 * Lists the sales slips and sales returns that wait for an audit and opens the chosen one for it.
 * refresh() reads both tables into waiting_, which the grid shows; review() opens the form that
 * fits the current row. When that form is destroyed the list is read again, so an audited document
 * disappears from it.
 */
#include "sales/approvalcentre.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "sales/salesreturnform.h"
#include "sales/salesslipform.h"

namespace {

// Written into the LX column by the query and compared again in review() to choose the form, so
// both places have to use these constants.
const QString slip = "销售出库单", salesReturn = "销售退货单";

// The two selects are joined by union all and must keep the same columns in the same order. The
// title goes into the SQL text as it is and so may hold no quote. Documents of departments that
// the user has no right to are left out.
QString waitingIn(const QString& title, const QString& table) {
    return "select '" + title + "' as LX, ID, RQ, DWMC, BMMC, JBRMC, ZSL, ZHJ, ZDR, BZ from " + table +
           " where SH = 'F'" + DeptRightCondition("BMBM", " and ");
}

} // namespace

ApprovalCentre::ApprovalCentre(QWidget* parent) : QWidget(parent) {
    setObjectName("TFormSPZX");
    setWindowTitle("审批中心");
    setAttribute(Qt::WA_DeleteOnClose);
    auto* commands = new CommandBar(this);
    commands->add("tbReview", "document-edit", "审批[&O]", [this] { review(); });
    commands->add("tbRefresh", "view-refresh", "刷新[&H]", [this] { refresh(); });
    commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
    // The grid keeps the address of waiting_. refresh() therefore assigns to that object.
    grid_ = new DataGrid(&waiting_, {{.field = "LX", .caption = "单据类型", .width = 90},
                                     {.field = "ID", .caption = "单据编号", .width = 140},
                                     {.field = "RQ", .caption = "单据日期", .width = 140},
                                     {.field = "DWMC", .caption = "客户", .width = 180},
                                     {.field = "BMMC", .caption = "部门", .width = 140},
                                     {.field = "JBRMC", .caption = "业务员", .width = 80},
                                     {.field = "ZSL", .caption = "总数量", .width = 80},
                                     {.field = "ZHJ", .caption = "总合计", .width = 90},
                                     {.field = "ZDR", .caption = "制单人", .width = 80},
                                     {.field = "BZ", .caption = "备注", .width = 200}});
    grid_->setObjectName("DBGridEh1");
    grid_->setFooter("LX", {"ZHJ"});
    // The row handed over isn't needed: review() takes the current one, as the button does.
    grid_->activated = [this](Row, const QString&) { review(); };
    auto* column = new QVBoxLayout(this);
    column->addWidget(commands);
    column->addWidget(grid_, 1);
    refresh();
}

void ApprovalCentre::refresh() {
    attempt(this, {}, [this] {
        // Remembered before the select replaces the rows. If the document is still waiting, it
        // becomes the current row again; if it has been audited meanwhile, nothing is found and
        // the new list keeps its own position.
        const QString current = waiting_.current() ? waiting_.current().text("ID") : QString();
        waiting_ = FormDM->MainConnection->select(waitingIn(slip, "XSD_ZB") + " union all " +
                                                      waitingIn(salesReturn, "XTD_ZB") + " order by RQ, ID",
                                                  {}, "XSD_ZB");
        if (const Row row = waiting_.find({{"ID", current}}))
            waiting_.setCurrent(row);
    });
}

void ApprovalCentre::review() {
    const RowView document = waiting_.current();
    if (!document)
        return;
    // The cast gives both branches a common type. Whatever isn't a slip is a return, as the query
    // yields no third kind.
    OfficeForm* form = document.text("LX") == slip ? static_cast<OfficeForm*>(new TFormXS_XSD(window()))
                                                   : new TFormXS_THD(window());
    // The form has a parent and would otherwise appear inside that window. As a modal window of
    // its own it also keeps the list from being used meanwhile.
    form->setWindowFlag(Qt::Window);
    form->setWindowModality(Qt::ApplicationModal);
    // With this as the context the connection ends when the centre itself is closed and deleted
    // first.
    connect(form, &QObject::destroyed, this, [this] { refresh(); });
    form->review(document.text("ID"));
    form->showMaximized();
}
