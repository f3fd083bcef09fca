/*
 * Opens the modal window in which a department's restocking list is edited, over a Replenishment
 * that the form owns. Three entry functions decide which document it shows: the cashier's open
 * list, one given by its number, or the one belonging to a sales order. Each ends in showModally,
 * whose callback loads or begins the document once the form exists. Lines come in by hand, from an
 * order's shortfall or from the proposal dialog, and the latter two go through edit().
 */
#include "sales/replenishment/replenishmentform.h"

#include "core/rules/context.h"
#include "core/rules/names.h"
#include "core/ui/dialogs.h"
#include "core/ui/formdialog.h"
#include "masterdata/pickers/proposaldialog.h"
#include "sales/replenishment/replenishment.h"
#include "sales/salesform.h"

namespace {

ProposalDialog proposal() {
    return {
        .name = "TFormXS_BHDGenerate",
        .caption = "根据库存设置生成补货单(在销售日期范围内必须有销售记录)",
        .withSections = true,
        .period = "销售日期",
        .columns = stockLimitColumns()
                   << proposalQuantity("BHSL", "建议补货|数量")
                   << GridColumn{.field = "LSJ", .caption = "建议补货|单价", .width = 70, .right = "SEE_CB"},
        .propose = [](const ProposalDialog::Request& asked) {
            return proposeReplenishment(asked.department, asked.category, asked.period);
        }};
}

DocumentLayout describe() {
    QList<GridColumn> columns = lineDrugColumns();
    // JS and SS start hidden, yet they are still summed below.
    for (const QString field : {"SL", "DJ", "JE", "JS", "SS", "BZ"})
        columns << GridColumn{.field = field, .editable = true, .visible = field != "JS" && field != "SS"};
    return {.name = "TFormXS_BHD",
            .caption = "销售补货单",
            .header = {{departmentBox(),
                        handlerBox("经办人："),
                        {.field = "RQ", .caption = "日期："},
                        remarkBox(1)}},
            .columns = columns,
            .sums = {"SL", "JE", "JS", "SS"},
            .footer = {authorBoxes()},
            .amountField = "ZJE",
            .posts = "销售岗",
            .savesBeforeRight = true};
}

class TFormXS_BHD : public GoodsForm {
public:
    TFormXS_BHD() : GoodsForm(std::make_unique<Replenishment>(), describe(), nullptr) {
        addLineTool("根据库存设置生成补货单", "btGenerate", [this] {
            edit([this] { list().addProposed(askForProposal(this, proposal(), list().stockDepartment())); });
        });
        refresh();
    }
    // The cast holds because the constructor hands the base class a Replenishment.
    Replenishment& list() { return static_cast<Replenishment&>(document()); }
    void resume(const QString& number) { // one list collects drugs over several sales
        showDocument(number);
        // A list that can't be edited any more is only shown.
        if (canEdit())
            beginEntry();
    }
    void startFrom(const DepartmentDocument& order) {
        startNew();
        // The shortfall goes into the new document, so startNew() has to come first.
        edit([&] { list().takeShortfall(order); });
    }
};

const QSize windowSize(1180, 600);

} // namespace

// Each cashier has a list of his own, besides those that he has made from orders.
void showKeptReplenishment(QWidget* owner) {
    // The condition's text and its values belong together: own.values fills the placeholders in
    // own.sql, the only ones in this query. Without a match max(ID) is null, which becomes an
    // empty number and so begins a new list.
    const Condition own = isNameOf("ZDR", FormDM->UserCode);
    showReplenishment(
        owner,
        FormDM->MainConnection
            ->value("select max(ID) from BHD_ZB where SH = 'F' and ID_XDD = '' and " + own.sql, own.values)
            .toString());
}

void showReplenishment(QWidget* owner, const QString& number) {
    TFormXS_BHD form;
    showModally(owner, form, windowSize, [&] { number.isEmpty() ? form.startNew() : form.resume(number); });
}

void showReplenishmentOf(QWidget* owner, const DepartmentDocument& order) {
    // SH isn't asked for, so an audited list is found too and the order gets no second one.
    const QString made =
        FormDM->MainConnection->value("select min(ID) from BHD_ZB where ID_XDD = ?", {order.number()})
            .toString();
    if (!made.isEmpty())
        return showReplenishment(owner, made);
    TFormXS_BHD form;
    showModally(owner, form, windowSize, [&] { form.startFrom(order); });
}
