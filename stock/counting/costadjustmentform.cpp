/*
 * Lays out the window for clearing leftover stock values and ties it to a CostAdjustment document.
 * The user chooses the place, and the document fills the grid.
 */
#include "stock/counting/costadjustment.h"
#include "stock/storehouseform.h"

namespace {

DocumentLayout adjustmentLayout() {
    DocumentLayout layout{.name = "TFormKC_TZD", .caption = "库存成本差额调整单"};
    layout.header = {{{.field = "RQ", .caption = "日期："}, departmentBox(), remarkBox()},
                     {storehouseBox(), handlerBox("库管员：")}};
    // None of the columns takes typing, because the lines must match the stock rows when the
    // document is posted.
    layout.columns = shownColumns(
        {"XH", "YPBM", "YPTM", "YPMC", "YPGG", "JXMC", "CDMC", "SCCJ", "SCPH", "SCRQ", "YXQZ", "JLDW", "JE"});
    layout.sums = {"JE"};
    layout.footer = {authorBoxes()};
    layout.amountField = "ZJE";
    layout.posts = "库管岗";
    layout.scans = false;
    return layout;
}

class CostAdjustmentForm : public GoodsForm {
public:
    explicit CostAdjustmentForm(QWidget* parent)
        : GoodsForm(std::make_unique<CostAdjustment>(), adjustmentLayout(), parent) {
        refresh();
    }

protected:
    // The printed title differs from the window's caption by one character.
    void completeReport(Report& report) override { report.title = "库存成本差异调整单"; }
};

} // namespace

QWidget* costAdjustmentForm(QWidget* parent) {
    return new CostAdjustmentForm(parent);
}
