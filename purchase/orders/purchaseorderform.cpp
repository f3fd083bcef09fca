#include "purchase/orders/purchaseorderform.h"

#include "core/net/wholesaler.h"
#include "core/rules/context.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "purchase/orders/proposaldialog.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

DocumentLayout describe() {
    DocumentLayout layout = purchaseLayout("DHD", "采购岗");
    layout.header = {
        {partnerBox("供货商："),
         {.field = "RQ", .caption = "日期："},
         {.field = "JHRQ", .caption = "交货日期："},
         remarkBox(3)},
        {departmentBox(), handlerBox("采购人："), {.field = "DHDD", .caption = "到货地点：", .span = 2}},
        {{.field = "LXR", .caption = "联系人："},
         {.field = "LXDH", .caption = "联系电话："},
         {.field = "HTH", .caption = "合同编号："},
         {.field = "ZZ", .caption = "整单终止", .kind = FieldKind::Check}}};
    layout.columns = purchaseColumns("JLDW SL", "JS SS -YDSL -WDSL -KCSL PFJ LSJ HYJ BZ");
    for (GridColumn& column : layout.columns)
        column.editable &= !sellingPrices.contains(column.field);
    layout.sums << "YDSL"
                << "WDSL";
    layout.footer = {{methodBox(), {.field = "YJS", .caption = "预付："}}, authorBoxes()};
    if (!FormDM->HideCost())
        layout.footer[0] << FieldBox{.field = "ZHJ", .caption = "总合计：", .readOnly = true};
    layout.amountField = "ZHJ";
    layout.keys[315] = {"YJS"};
    layout.savesBeforeRight = layout.reviewed = true;
    layout.scans = false;
    return layout;
}

Dataset cheapestPurchases(const QString& drug) {
    return FormDM->MainConnection->select(
        "select Z.RQ, M.SL, M.DJ, M.JE, Z.DWMC, Z.JBRMC, Z.ID, M.BZ from RKD_MX M join RKD_ZB Z on Z.ID = "
        "M.ID "
        "where M.YPBM = ? order by coalesce(M.DJ, 0), Z.RQ desc, Z.ID desc limit 10",
        {drug}, "RKD_MX");
}

} // namespace

TFormCG_DHD::TFormCG_DHD(QWidget* parent)
    : PurchaseForm(std::make_unique<PurchaseOrder>(), describe(), parent) {
    addProposals();
    addWholesaler();
    addLastPricesChoice("CheckBox_Price", "DJ");
    buildPanel();
    refresh();
}

void TFormCG_DHD::addProposals() {
    QMenu* menu = addMenu("tbSmart", "view-refresh", "智能订货");
    const auto add = [&](const char* name, const char* text, Proposal proposal) {
        addSource(menu, name, text, [this, proposal] {
            const Dataset needed =
                ChooseProposal(this, proposal, order().head().text("DWBM"), order().stockDepartment());
            if (!needed.isEmpty())
                order().addNeeded(needed);
        });
    };
    add("MenuItem_Model", "根据数学模型生成订单(&A)", Proposal::Model);
    add("MenuItem_Sales", "根据期间销售数量生成订单(&B)", Proposal::Sales);
    add("MenuItem_Stocks", "根据最高与最低库存设置生成订单(&C)", Proposal::Limits);
}

void TFormCG_DHD::addWholesaler() {
    QPushButton* mark = addLineTool("标注上游企业库存信息", "btRemark", [this] {
        const WaitCursor wait;
        order().markUpstreamStock();
        grid()->textColour = [](const RowView& line, const QString&) {
            if (line.isEmpty("KCSL") || line.number("KCSL") > 0)
                return QColor();
            return QColor(line.number("KCSL") == 0 ? Qt::red : Qt::blue);
        };
        grid()->viewport()->update();
    });
    for (QPushButton* button :
         {mark, addLineTool("向上游企业提交订货信息", "btCommit", [this] { submit(); })})
        button->setEnabled(LoadUpstreamServiceUrl());
}

void TFormCG_DHD::submit() {
    QStringList unsent;
    if (!order().isAudited() || !perform("提交失败！", [&] {
            const WaitCursor wait;
            for (const RowView& line : UpstreamSendOrder(order().head(), order().lines))
                unsent << line.text("YPBM") + " " + line.text("YPMC");
        }))
        return;
    MsgBox(this, "提交成功！", "提示：", QMessageBox::Information);
    if (!unsent.isEmpty())
        ShowLongMessage(this, "提示：", "以下药品没有上游企业的药品编码，未提交：", unsent.join('\n'));
}

void TFormCG_DHD::buildPanel() {
    history_ = cheapestPurchases({});
    auto* history = new DataGrid(&history_, {{.field = "RQ", .caption = "日期"},
                                             {.field = "SL", .caption = "数量", .width = 60},
                                             {.field = "DJ", .caption = "单价", .width = 60, .cost = true},
                                             {.field = "JE", .caption = "金额", .cost = true},
                                             {.field = "DWMC", .caption = "供货商"},
                                             {.field = "JBRMC", .caption = "经办人"},
                                             {.field = "ID", .caption = "单号"},
                                             {.field = "BZ", .caption = "备注"}});
    history->setToolTip("采购记录");
    history->setFocusPolicy(Qt::ClickFocus);
    days_ = new QLineEdit(FormDM->DefaultIni.text("DHD", "Days1", "30"));
    days_->setFixedWidth(40);
    everywhere_ = new QCheckBox("不分部门显示库存数量与销售数量");
    everywhere_->setChecked(FormDM->DefaultIni.flag("DHD", "KCSL", false));
    for (QLineEdit** figure : {&stock_, &sold_}) {
        *figure = new QLineEdit;
        (*figure)->setAlignment(Qt::AlignRight);
        SetEditable(*figure, false);
    }
    const auto remember = [this] {
        perform({}, [this] {
            FormDM->DefaultIni.set("DHD", "Days1", days_->text());
            FormDM->DefaultIni.set("DHD", "KCSL", everywhere_->isChecked());
        });
        refresh();
    };
    connect(days_, &QLineEdit::textEdited, this, remember);
    connect(everywhere_, &QCheckBox::toggled, this, remember);

    panel_ = new QWidget;
    auto* places = new QGridLayout(panel_);
    places->setContentsMargins({});
    places->addWidget(history, 0, 0, 1, 4);
    places->addWidget(new QLabel("当前库存数量："), 1, 0, 1, 3);
    places->addWidget(stock_, 1, 3);
    int place = 0;
    for (QWidget* part :
         std::initializer_list<QWidget*>{new QLabel("近"), days_, new QLabel("天销售数量："), sold_})
        places->addWidget(part, 2, place++);
    places->addWidget(everywhere_, 3, 0, 1, 4);
    placeBesideLines(panel_, Qt::RightEdge, 240);
}

void TFormCG_DHD::refresh() {
    shown_.clear();
    supplier_ = order().isOpen() ? order().head().text("DWMC") : QString();
    PurchaseForm::refresh();
    if (order().isAudited()) // the wholesaler's figures are saved then, but never typed
        grid()->setReadOnly(true);
}

void TFormCG_DHD::showCurrentLine() {
    PurchaseForm::showCurrentLine();
    const RowView line = order().lines.current();
    const QString drug = line ? line.text("YPBM") : QString();
    if (panel_ && (drug.isEmpty() || drug != shown_))
        attempt(this, {}, [&] { showDrug(drug); });
}

void TFormCG_DHD::showDrug(const QString& drug) {
    shown_ = drug;
    history_.close();
    stock_->clear();
    sold_->clear();
    if (drug.isEmpty())
        return;
    history_ = cheapestPurchases(drug);
    Condition here{"YPBM = ?", {drug}};
    if (!everywhere_->isChecked())
        here += Condition{"BMBM = ?", {order().stockDepartment()}};
    const auto sum = [&](const QString& select) {
        return FormatNumber(FormDM->QtyDecimals,
                            FormDM->MainConnection->value(select + here.sql, here.values).toDouble());
    };
    stock_->setText(sum("select sum(KYSL) from KC_KCDTB where "));
    if (const int days = days_->text().toInt(); days > 0) {
        here += periodCondition("Z.RQ", lastDays(days));
        sold_->setText(sum("select sum(M.SL) from XSD_MX M join XSD_ZB Z on Z.ID = M.ID where "));
    }
}

void TFormCG_DHD::review(const QString& number, const QString& word) {
    panel_->hide();
    PurchaseForm::review(number, word);
}

QString TFormCG_DHD::exportTitle() const {
    return PurchaseForm::exportTitle() + "-" + supplier_;
}
