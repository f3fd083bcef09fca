/*
 * Builds the window for orders to suppliers. Its menus fill the order from other documents or from
 * proposals, two buttons talk to the wholesaler's service, and a side panel shows purchases, stock
 * and sales of the current drug. The menus and buttons hand their work to the PurchaseOrder or to
 * lookup functions. The panel follows the current line through showCurrentLine, which queries only
 * when the drug, the department or the number of days has changed.
 */
#include "purchase/orders/purchaseorderform.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/availablestock.h"
#include "purchase/orders/proposalkinds.h"
#include "purchase/orders/proposals.h"

#include <QIntValidator>

static DocumentLayout describe() {
    DocumentLayout layout =
        purchaseLayout("DHD", "采购岗", "JLDW SL prices JS SS -=YDSL -=WDSL -=KCSL =PFJ =LSJ =HYJ BZ");
    layout.header = {{partnerBox("供货商："),
                      {.field = "LXR", .caption = "联系人："},
                      {.field = "LXDH", .caption = "联系电话："},
                      {.field = "HTH", .caption = "合同编号："}},
                     {departmentBox(),
                      handlerBox("采购人："),
                      {.field = "RQ", .caption = "日期："},
                      {.field = "JHRQ", .caption = "交货日期："},
                      {.field = "DHDD", .caption = "到货地点："}},
                     {remarkBox(1), {.field = "ZZ", .caption = "整单终止", .kind = FieldKind::Check}}};
    // Row and box are found by position: this is the remark box, first in the third row. Moving
    // boxes above means changing these indexes.
    layout.header[2][0].span = 4;
    layout.footer = {{methodBox(),
                      {.field = "YJS", .caption = "预付："},
                      {.field = "ZHJ", .caption = "总合计：", .readOnly = true}},
                     authorBoxes()};
    // The grand total, which the footer shows as read-only, serves as the document's amount.
    layout.amountField = "ZHJ";
    layout.balances = {"YUFYE", "YINFYE", "YINSYE"};
    layout.keys.insert(315, {"YJS"});
    layout.savesBeforeRight = layout.reviewed = true;
    layout.scans = false;
    return layout;
}

TFormCG_DHD::TFormCG_DHD(QWidget* parent)
    : PurchaseForm(std::make_unique<PurchaseOrder>(), describe(), parent) {
    addSources();
    addWholesalerCommands();
    addLastPriceChoice("CheckBox_Price", "DJ");
    // Switching this changes the department in the key that showCurrentLine compares, so the
    // figures are read again the next time it runs.
    addChoice("不分部门显示库存数量与销售数量", "CheckBox_KCSL", "KCSL",
              [this](bool on) { allDepartments_ = on; });
    addSidePanel();
    // Comes after the buttons and the panel have been made, because refresh uses the buttons
    // without testing for null.
    refresh();
}

void TFormCG_DHD::addSources() {
    QMenu* copies = addCopies();
    for (const auto& [code, text] :
         {std::pair<QString, QString>("BHD", "销售补货单(&B)"), {"DBD", "调拨单(&T)"}})
        addMenuItem(copies, "PopupMenu1_" + code, text, [this, code = code] {
            // Leaving the choice without a document gives an empty number, and the order stays as
            // it is.
            if (const QString number = chooseDocument(code, false, false); !number.isEmpty())
                order().addSumsOf(code, number, asker());
        });
    QMenu* proposals = addCommandMenu("tbAuto", "tools-wizard", "智能订货[&Z]");
    // Each action keeps its own copy of the kind, since the list is gone after this loop. The
    // supplier is read from the header when a proposal runs, not when the menu is made.
    for (const ProposalKind& kind : proposalKinds([this] { return order().head().text("DWBM"); }))
        addMenuItem(proposals, kind.item, kind.dialog.caption + "(&" + kind.key + ")", [this, kind] {
            // The department is demanded before the dialog opens, because the proposal is made for
            // that department's stock. A cancelled dialog answers no drugs, and addDrugs then does
            // nothing.
            requireFilled(order().head(), "BMBM", "部门");
            order().addProposed(askForProposal(this, kind.dialog, order().stockDepartment()), asker());
        });
}

void TFormCG_DHD::addWholesalerCommands() {
    mark_ = addLineTool("标注上游企业库存信息", "btRemark", [this] {
        const WaitCursor wait;
        order().markWholesalerStock();
        // Set only once the marking has succeeded; before that, KCSL doesn't colour the lines.
        // Positive or unknown stock keeps the normal colour, 0 is red and less than 0 is blue. The
        // function stays with the grid and judges each line by its present KCSL.
        grid()->textColour = [](const RowView& line,
                                const QString&) { // it has none of the drug, or doesn't know it
            return line.isEmpty("KCSL") || line.number("KCSL") > 0 ? QColor()
                   : line.number("KCSL") == 0                      ? Qt::red
                                                                   : Qt::blue;
        };
    });
    send_ = addLineTool("向上游企业提交订货信息", "btCommit", [this] { send(); });
}

void TFormCG_DHD::send() {
    // An empty answer means there is nothing to ask. Otherwise the text is put to the user as the
    // question, and without his consent nothing is sent.
    const QString again = UpstreamHasOrder(order().number());
    if (!again.isEmpty() && !Confirm(this, again))
        return;
    QString leftOut;
    // The wait cursor lives only inside this block, so it is gone before the messages below
    // appear. leftOut stands outside, because it is shown after the success message.
    const bool isSent = attempt(this, "提交失败！", [&] {
        const WaitCursor wait;
        // The call answers the lines that it did not send; each goes into the list by code and
        // name.
        for (const RowView& line : UpstreamSendOrder(order().head(), order().lines))
            leftOut += line.text("YPBM") + " " + line.text("YPMC") + "\n";
    });
    if (!isSent)
        return;
    MsgBox(this, "提交成功！", "提示：", QMessageBox::Information);
    if (!leftOut.isEmpty())
        ShowLongMessage(this, "提示：", "以下药品没有[上游企业商品内码]，未提交：", leftOut);
}

void TFormCG_DHD::addSidePanel() {
    // The query for no drug gives the grid a dataset to start with. The grid points to purchases_,
    // and showCurrentLine later assigns new rows to that same object.
    purchases_ = cheapestPurchases({});
    // Price and amount have to match: where taxed cost is tracked, the amount is HJ, otherwise JE,
    // and typedPrice names the price column.
    const bool withTax = lineRules().tracksTaxedCost();
    auto* history =
        new DataGrid(&purchases_, {{.field = "RQ", .caption = "日期", .width = 95},
                                   {.field = "SL", .caption = "数量", .width = 66},
                                   {.field = order().typedPrice(), .caption = "单价", .width = 60},
                                   {.field = withTax ? "HJ" : "JE", .caption = "金额", .width = 70},
                                   {.field = "DWMC", .caption = "供货商", .width = 160},
                                   {.field = "JBRMC", .caption = "经办人"},
                                   {.field = "ID", .caption = "单号", .width = 140},
                                   {.field = "BZ"}});
    history->setObjectName("DBGridEh2");
    history->setToolTip("采购记录");
    history->setFocusPolicy(Qt::ClickFocus);
    // A click into the history passes the keyboard focus on to the order's lines, so the user can
    // go on typing there.
    history->setFocusProxy(grid());
    days_ = new WholeBox(FormDM->DefaultIni.text("DHD", "Days1", "30"));
    days_->setValidator(new QIntValidator(0, 9999, days_));
    days_->setFixedWidth(48);
    days_->setFocusPolicy(Qt::ClickFocus);
    // Leaving the box without a change costs no query, since showCurrentLine finds the same number
    // of days in its key.
    connect(days_, &QLineEdit::editingFinished, this, [this] {
        FormDM->DefaultIni.keep("DHD", "Days1", days_->text());
        showCurrentLine();
    });
    auto* sales = new QHBoxLayout;
    sales->addWidget(new QLabel("近"));
    sales->addWidget(days_);
    sales->addWidget(sold_ = new QLabel, 1);
    panel_ = new QWidget;
    auto* column = new QVBoxLayout(panel_);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(history, 1);
    column->addWidget(stock_ = new QLabel);
    column->addLayout(sales);
    placeBesideLines(panel_, Qt::RightEdge, 300);
}

// The panel goes before the base class shows the review, which then has the whole width.
void TFormCG_DHD::review(const QString& number, const QString& word) {
    panel_->hide();
    PurchaseForm::review(number, word);
}

void TFormCG_DHD::refresh() {
    PurchaseForm::refresh();
    mark_->setEnabled(order().isOpen());
    // Only an audited order can be sent, while stock can be marked on any open one.
    send_->setEnabled(order().isAudited());
    for (QPushButton* button : {mark_, send_}) // the drug's name needs the room
        button->setVisible(LoadUpstreamServiceUrl());
}

void TFormCG_DHD::showCurrentLine() {
    PurchaseForm::showCurrentLine();
    const RowView line = order().lines.current();
    const QString drug = line ? line.text("YPBM") : QString();
    const QString department = allDepartments_ ? QString() : order().stockDepartment();
    const int days = days_->text().toInt();
    // The key holds all that the panel's figures depend on. Anything new that influences them has
    // to be added here, or the panel will show old figures.
    const QString wanted = QStringList{drug, department, days_->text()}.join('\n');
    // The new key is stored before the queries run. Moving within a line therefore asks nothing,
    // and a failed query isn't repeated until the key changes.
    if (std::exchange(panelShows_, wanted) == wanted)
        return;
    // The steps run in this order, so if the purchases can't be read, both labels keep their
    // former text.
    attempt(this, {}, [&] {
        purchases_ = cheapestPurchases(drug);
        stock_->setText("当前库存数量：" +
                        FormatNumber(FormDM->QtyDecimals, availableStock(drug, department)));
        // With 0 days, or without a drug, 0 is shown and no query runs; soldLately itself would
        // count today's sales for 0 days.
        sold_->setText("天销售数量：" +
                       FormatNumber(FormDM->QtyDecimals,
                                    days > 0 && !drug.isEmpty() ? soldLately(drug, department, days) : 0));
    });
}

// The supplier's name is added, so exports for different suppliers can be told apart.
QString TFormCG_DHD::exportTitle() {
    return PurchaseForm::exportTitle() + "-" + order().head().text("DWMC");
}
