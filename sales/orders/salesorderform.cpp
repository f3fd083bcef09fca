/*
 * Shows and edits a sales order, with the customer's recent sales of the current drug in a grid
 * beside the lines. describe supplies the arrangement, and the constructor adds the commands for
 * copying and replenishment. When the current line moves, showCurrentLine reloads sales_ if
 * customer or drug differ from those in salesOf_. The type of new orders is read from the stored
 * settings at the start and, for users with the right CanUsePFJ, kept there when the window
 * closes.
 */
#include "sales/orders/salesorderform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "sales/replenishment/replenishmentform.h"
#include "sales/salesform.h"

#include <QCloseEvent>

static QList<GridColumn> columns() {
    QList<GridColumn> columns = lineDrugColumns();
    columns << GridColumn{.field = "SL", .editable = true};
    columns += amountColumns();
    for (const char* field : {"JS", "SS"})
        columns << GridColumn{.field = field, .editable = true, .visible = false};
    return columns << GridColumn{.field = "KYSL"} << GridColumn{.field = "YFSL"}
                   << GridColumn{.field = "WFSL"}
                   << GridColumn{.field = "ZP", .editable = true, .kind = CellKind::Check, .visible = false};
}

static DocumentLayout describe() {
    DocumentLayout layout{
        .name = "TFormXS_DHD",
        .caption = "销售订货单",
        .header = {{partnerBox("客户："), {.field = "RQ", .caption = "日期："}, saleTypeBox()},
                   {departmentBox(),
                    handlerBox("业务员："),
                    remarkBox(1),
                    {.field = "ZZ", .caption = "整单终止", .kind = FieldKind::Check}}},
        .columns = columns(),
        .sums = {"SL", "JS", "SS", "JE", "SE", "HJ", "YFSL", "WFSL"},
        .footer = {{methodBox(),
                    {.field = "YJS", .caption = "预收："},
                    {.field = "ZHJ", .caption = "总合计：", .readOnly = true}},
                   authorBoxes()},
        .amountField = "ZHJ",
        .partners = "KH",
        .balances = {"YUSYE", "YINSYE", "YINFYE"},
        .posts = "销售岗",
        .scans = false,
        .reviewed = true};
    layout.keys.insert({{171, {"LX"}}, {316, {"YJS"}}});
    return layout;
}

TFormXS_DHD::TFormXS_DHD(QWidget* parent) : GoodsForm(std::make_unique<SalesOrder>(), describe(), parent) {
    // Another value leaves the 零售 that SalesOrder starts with.
    if (FormDM->DefaultIni.text(code(), "LX") == "批发")
        order().type = "批发";
    QMenu* copies = addCommandMenu("tbCK", "edit-copy", "参考[&K]");
    addMenuItem(copies, "PopupMenu1_DHD", "采购订货单(&C)", [this] { copyFrom("DHD", "采购订货单"); });
    addMenuItem(copies, "PopupMenu1_XDD", "销售订货单(&D)", [this] { copyFrom("XDD", "销售订货单"); });
    addAuditButton("生成补货单(&B)", "btGenerate", [this] { showReplenishmentOf(this, order()); });

    // The grid gets a pointer to sales_, so it is filled first: a query without a drug brings the
    // columns and no rows. Later results are assigned to the same object.
    sales_ = order().lastSalesOf({});
    // Depending on which amount is typed, the column after the tax shows the other one: the
    // untaxed JE when taxed prices are tracked, HJ otherwise.
    const bool withTax = lineRules().tracksTaxedPrice();
    history_ =
        new DataGrid(&sales_, {{.field = "RQ", .caption = "销售记录|日期", .width = 95},
                               {.field = "SL", .caption = "销售记录|数量", .width = 55},
                               {.field = order().typedPrice(), .caption = "销售记录|单价", .width = 60},
                               {.field = order().typedAmount(), .caption = "销售记录|金额", .width = 70},
                               {.field = "SE", .caption = "税额"},
                               {.field = withTax ? "JE" : "HJ", .caption = withTax ? "未税金额" : "价税合计"},
                               {.field = "ID", .caption = "单号", .width = 140},
                               {.field = "JBRMC", .caption = "经办人"},
                               {.field = "BZ", .caption = "备注"}});
    // Tab passes this grid by; it takes the focus by a click.
    history_->setFocusPolicy(Qt::ClickFocus);
    placeBesideLines(history_, Qt::RightEdge, 300);
    refresh();
}

void TFormXS_DHD::review(const QString& number, const QString& word) {
    history_->hide();
    GoodsForm::review(number, word);
}

void TFormXS_DHD::copyFrom(const QString& code, const QString& title) {
    order().requireHeaderForDrugs();
    // A purchase order has no customer to compare, so no partner is given for the choice; a sales
    // order must be from the same customer as this one.
    const bool isPurchase = code == "DHD";
    const QString number =
        ChooseReferenceDocument(this, {.table = code + "_ZB",
                                       .title = title,
                                       .department = order().stockDepartment(),
                                       .partner = isPurchase ? "" : order().head().text("DWBM"),
                                       .columns = referenceColumns()});
    if (!number.isEmpty())
        order().copyLines(code, number, asker());
}

QStringList TFormXS_DHD::pickDrugs() {
    return ChooseStockDrugs(this, {.department = order().stockDepartment(),
                                   .priceColumn = order().priceColumn(),
                                   .documentKind = "XDD"});
}

void TFormXS_DHD::showCurrentLine() {
    GoodsForm::showCurrentLine();
    const RowView line = order().lines.current();
    const QString drug = line && order().isOpen() ? line.text("YPBM") : QString();
    // Customer and drug together form the key, so a change of either reloads the list.
    const QString wanted = drug.isEmpty() ? QString() : order().head().text("DWBM") + '\n' + drug;
    // exchange stores the new key before the query runs, so a failed query isn't repeated for the
    // same line until the key changes. Without a drug the query empties the list.
    if (std::exchange(salesOf_, wanted) != wanted)
        attempt(this, {}, [&] { sales_ = order().lastSalesOf(drug); });
}

void TFormXS_DHD::runCommand(int command) {
    // While the order can't be edited, 406 goes on to the base class like other commands.
    if (command == 406 && canEdit())
        return enterDiscount();
    GoodsForm::runCommand(command);
}

QString TFormXS_DHD::exportTitle() {
    return GoodsForm::exportTitle() + "-" + order().head().text("DWMC");
}

void TFormXS_DHD::closeEvent(QCloseEvent* event) {
    GoodsForm::closeEvent(event);
    // The base class may keep the window open, so the type is stored after it has accepted the
    // closing.
    if (event->isAccepted() && hasOtherRight("CanUsePFJ")) // the others have no choice
        FormDM->DefaultIni.keep(code(), "LX", order().type);
}
