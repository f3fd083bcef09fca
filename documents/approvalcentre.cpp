/*
 * Shows the unaudited documents of several windows in one list and opens the chosen one in its own
 * window for review. waitingIn writes a select for one window, and waitingDocuments joins these
 * into a single query. Each row carries the key of its window, by which review finds the way back.
 * The list is loaded again after each review, since the document may no longer be waiting.
 */
#include "documents/approvalcentre.h"

#include "core/data/catalogue.h"
#include "core/rules/context.h"
#include "core/rules/documentkinds.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/ui/formdialog.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/documentform.h"

namespace {

// The unaudited documents of one window that the user may open; "" when he may open none.
QString waitingIn(const WindowEntry& entry) {
    // An entry can name several tables; the first is the one queried and the one whose rights
    // count.
    const QStringList names = entry.documents.split(',');
    const TableInfo& table = *Catalogue::instance().table(names.first());
    if (!documentRefusal(table.name, "See").isEmpty())
        return {};
    const DocumentKind& kind = documentKindIn(table.name);
    // Tables have their total in one of two columns. Both are selected as ZHJ, so that the list
    // needs just one.
    const QString total = table.column(u"ZHJ") ? "ZHJ" : "ZJE";
    // All selects need the same columns in the same order for the union. The name of the
    // department comes from its code field: BMBM without its last two letters and with MC is BMMC.
    // A total that the user may not see becomes nullif(ZHJ, ZHJ), which is null in every row, so
    // the column stays but the amount doesn't reach him.
    return QString(
               "select '%1' as WINDOWKEY, '%2' as LX, ID, RQ, %3 as DWMC, %4 as BMMC, JBRMC, ZSL, %5 as ZHJ, "
               "ZDR, BZ from %6 Z where SH = 'F'%7")
               .arg(entry.key, table.title.chopped(2),
                    kind.partner == "DWMC" ? ofSeenPartner(table.name) : kind.partner,
                    kind.department.chopped(2) + "MC",
                    maySee(*table.column(total)) ? total : QString("nullif(%1, %1)").arg(total), table.name,
                    table.column(u"GD") ? " and GD <> 'T'" : "") + // a customer comes back to the till for it
           DeptRightCondition(kind.department, " and ");
}

Dataset waitingDocuments() {
    QStringList kinds;
    for (const WindowEntry& entry : windowEntries())
        if (!entry.review.isEmpty())
            kinds << waitingIn(entry);
    kinds.removeAll("");
    // Without any select the union would be empty brackets, which is no valid SQL.
    if (kinds.isEmpty())
        return {};
    // Users without this right see only what they made themselves. The condition stands outside
    // the union, so it holds for every kind of document and its values are bound just once.
    const Condition own = hasOtherRight("SEE_ALL_DJ") ? Condition() : isNameOf("ZDR", FormDM->UserCode);
    return FormDM->MainConnection->select("select * from (" + kinds.join(" union all ") + ") W" +
                                              (own.sql.isEmpty() ? QString() : " where " + own.sql) +
                                              " order by RQ, ID",
                                          own.values, "XSD_ZB");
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
    // The grid works on the member waiting_, so refresh replaces its contents and not the object.
    grid_ = new DataGrid(&waiting_,
                         {{.field = "LX", .caption = "单据类型", .width = 110},
                          {.field = "ID", .caption = "单据编号", .width = 140},
                          {.field = "RQ", .caption = "单据日期", .width = 100},
                          {.field = "BMMC", .caption = "部门", .width = 140},
                          {.field = "DWMC", .caption = "往来单位/调入部门", .width = 220, .right = "*"},
                          {.field = "JBRMC", .caption = "经办人", .width = 80},
                          {.field = "ZSL", .caption = "总数量", .width = 80},
                          {.field = "ZHJ", .caption = "总合计", .width = 90, .right = "*"},
                          {.field = "ZDR", .caption = "制单人", .width = 80},
                          {.field = "BZ", .caption = "备注", .width = 200}});
    grid_->setObjectName("DBGridEh1");
    grid_->setFooter("LX", {});
    grid_->activated = [this](Row, const QString&) { review(); };
    auto* column = new QVBoxLayout(this);
    column->addWidget(commands);
    column->addWidget(grid_, 1);
    // Comes last, because refresh needs the grid.
    refresh();
}

void ApprovalCentre::refresh() {
    // A row is known by kind and number together, as the rows come from different tables.
    attempt(this, {}, [this] { grid_->renew([this] { waiting_ = waitingDocuments(); }, {"LX", "ID"}); });
}

void ApprovalCentre::review() {
    const RowView document = waiting_.current();
    if (!document)
        return;
    // The key was written into the row from a registered window, so it is found again.
    const WindowEntry& entry = *windowEntry(document.text("WINDOWKEY"));
    // The pointer owns the window although it also has a parent, so it is gone when review ends
    // and not only with the main window.
    const std::unique_ptr<QWidget> window(entry.create(this->window()));
    // A window entered with a review must be a DocumentForm; for any other the cast throws.
    auto& form = dynamic_cast<DocumentForm&>(*window);
    form.review(document.text("ID"), entry.review);
    // Shown only if the review has left a document open.
    if (form.document().isOpen())
        showModally(this, form, this->window()->size());
    // Also when nothing was shown: the row may be out of date.
    refresh();
}

void registerApprovalCentre() {
    registerWindow({.key = "SPZX",
                    .caption = "审批中心(&P)",
                    .menu = "销售管理(&S)",
                    .code = 2299,
                    .create = [](QWidget* parent) { return new ApprovalCentre(parent); },
                    .icon = "document-edit"});
}
