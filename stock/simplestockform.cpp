/*
 * Builds the form shared by the four simple stock documents from their kind. describe lays out
 * header and grid: loans get a partner and a type, a loss gets a reason column. SimpleStockForm
 * hands what dialogs and buttons yield to its document, which works out batches and amounts, so
 * the form holds no stock rules of its own. The tool for expired batches exists in the loss form
 * and follows canEdit(). Reports show a loan's type as text instead of its number.
 */
#include "stock/simplestockform.h"

#include "core/rules/context.h"
#include "core/ui/messages.h"
#include "masterdata/dialogs.h"

#include <QPushButton>

namespace {

DocumentLayout describe(const SimpleStockKind& kind, const QString& name, const QString& caption) {
    const bool isLoss = kind.code == lossKind.code;
    // Goods coming in bring their own dates, and with negative stock allowed a line may leave
    // without a batch row to supply them. Otherwise the dates come from the stock and can't be
    // typed.
    const bool datesTyped = !kind.leavesStock || FormDM->AllowNegativeStock;
    const CellButton picker = CellButton::WhenCurrent;

    DocumentLayout layout{.name = name, .caption = caption};
    const FieldBox day{.field = "RQ", .caption = "日期："};
    const FieldBox department = departmentBox(), employee = handlerBox(kind.employee + "：");
    const FieldBox storehouse{.field = "CKBM", .caption = "仓库：", .kind = FieldKind::Combo};
    if (kind.isLoan()) {
        QList<Choice> types;
        // The size before the append is the code, so the first type gets 0 and the second 1.
        // completeReport and the document's summaryDetail read the text back by that position.
        for (const QString& type : kind.types)
            types << Choice{QString::number(types.size()), type};
        const FieldBox type{.field = "LX",
                            .caption = kind.leavesStock ? "出库类型：" : "入库类型：",
                            .kind = FieldKind::Radio,
                            .name = "RadioGroup1",
                            .span = 2,
                            .choices = types};
        layout.header = {{partnerBox("往来单位："), type, remarkBox()},
                         {day, department, storehouse, employee}};
    } else {
        layout.header = {{day, department, remarkBox()}, {storehouse, employee}};
    }

    layout.columns = {{.field = "XH"},   {.field = "YPBM", .editable = true, .button = picker},
                      {.field = "YPTM"}, {.field = "YPMC"},
                      {.field = "YPGG"}, {.field = "JXMC"},
                      {.field = "CDMC"}, {.field = "SCCJ", .width = kind.isLoan() ? 0 : 88}};
    if (!kind.isLoan())
        layout.columns << GridColumn{.field = "PZWH", .visible = false};
    // Other-in accepts the batch as typed, without looking in the stock, so it has no button to
    // pick one.
    layout.columns << GridColumn{.field = "SCPH",
                                 .editable = true,
                                 .button = kind.code == otherInKind.code ? CellButton::None : picker}
                   << GridColumn{.field = "SCRQ", .editable = datesTyped}
                   << GridColumn{.field = "YXQZ", .editable = datesTyped} << GridColumn{.field = "JLDW"}
                   << GridColumn{.field = "SL",
                                 .editable = true,
                                 .button = isLoss ? picker : CellButton::None} // its supervision codes
                   << GridColumn{.field = "DJ", .editable = true}
                   << GridColumn{.field = "JE", .editable = true};
    if (isLoss)
        layout.columns << GridColumn{.field = "BSYY", .editable = true, .button = picker};
    // A loss shows the shelf of its batch, while an overage may have one entered.
    if (!kind.isLoan())
        layout.columns << GridColumn{.field = "HWBH", .editable = !isLoss};
    layout.sums = {"SL", "JE"};
    layout.footer = {authorBoxes()};
    layout.amountField = "ZJE";
    layout.partners = "GHS";
    layout.posts = "库管岗";
    return layout;
}

} // namespace

SimpleStockForm::SimpleStockForm(const SimpleStockKind& kind, const QString& name, const QString& caption,
                                 QWidget* parent)
    : StorehouseForm(std::make_unique<SimpleStockDocument>(kind), describe(kind, name, caption), parent) {
    // In the other kinds expired_ stays null, which refresh has to allow for.
    if (kind.code == lossKind.code)
        expired_ = addLineTool("提取已过期药品", "BitBtn1", [this] { stock().addExpiredBatches(asker()); });
    // The base constructor can't reach this class's refresh, so it is called here, once the tool
    // exists.
    refresh();
}

void SimpleStockForm::refresh() {
    GoodsForm::refresh();
    if (expired_)
        expired_->setEnabled(canEdit());
}

QStringList SimpleStockForm::pickDrugs() {
    // Goods coming in pass over StorehouseForm's way of picking and use the general one of
    // GoodsForm.
    return stock().is.leavesStock ? StorehouseForm::pickDrugs() : GoodsForm::pickDrugs();
}

void SimpleStockForm::lineButton(const Row& line, const QString& field) {
    if (field == "BSYY") {
        if (const auto reason = ChooseCode(this, "报损原因", "BM_BSYY")) {
            // This goes past enterCell, so cellChanged is called by hand; it remembers the reason
            // for later lines. A dialog left without a choice changes nothing.
            line.set("BSYY", reason->name);
            stock().cellChanged(line, "BSYY");
        }
    } else {
        StorehouseForm::lineButton(line, field);
    }
}

void SimpleStockForm::completeReport(Report& report) {
    if (!stock().is.isLoan())
        return;
    const QString type = stock().is.types.value(stock().head().integer("LX"));
    // The text is captured by value, so the report can use it after this method returns. Names
    // other than LX get no value from here.
    report.value = [type](const QString& name, const RowView&) {
        return name == "LX" ? std::optional<QVariant>(type) : std::nullopt;
    };
}
