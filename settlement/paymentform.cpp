/*
 * Shows a receipt or a payment in the common document form, with captions and the usual type of
 * partner taken from the PaymentKind. The layout brings along two widgets of its own, which the
 * constructor finds again by their object names. Allocating, reloading and the box for other
 * departments act on the PaymentDocument; refresh then decides which controls can be used, since
 * an advance has no lines to settle.
 */
#include "settlement/paymentform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/messages.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>

QList<GridColumn> settlingColumns() {
    return {{.field = "XH"},
            {.field = "DJRQ", .caption = "开单日期"},
            {.field = "DJID"},
            {.field = "ZY", .width = 280},
            {.field = "YJS", .caption = "应结算金额"},
            {.field = "EJS", .caption = "已结算金额"},
            {.field = "WJS", .caption = "未结算金额"},
            {.field = "XJS", .editable = true},
            {.field = "JBRMC"},
            {.field = "ZDR"},
            {.field = "SHR"},
            {.field = "BZ", .width = 280}};
}

namespace {

DocumentLayout describe(const PaymentKind& kind, const QString& name, const QString& caption) {
    DocumentLayout layout{.name = name, .caption = caption};
    layout.header = {{partnerBox("往来单位：", 3), remarkBox()},
                     {{.field = "RQ", .caption = "日期："}, departmentBox(), handlerBox("经办人：")}};
    layout.columns = settlingColumns();
    layout.sums = {"XJS"};

    auto* total = new QLineEdit;
    total->setObjectName("Edit_HJ");
    total->setAlignment(Qt::AlignRight);
    // Tab passes over the total, which is computed from the lines and not typed.
    total->setFocusPolicy(Qt::ClickFocus);
    SetEditable(total, false);
    auto* anyDepartment = new QCheckBox("本款是代" + kind.word + "款");
    anyDepartment->setObjectName("CheckBox_D");
    layout.footer = {{{.field = "ZJE", .caption = "实" + kind.word + "金额："},
                      {.caption = kind.word + "款合计：", .widget = total},
                      {.field = "TJE", .caption = "调减："},
                      methodBox()},
                     {{.field = "BJ", .caption = "本款是预" + kind.word + "款", .kind = FieldKind::Check},
                      {.widget = anyDepartment}}};
    layout.footer[1] << authorBoxes();
    layout.amountField = "ZJE";
    layout.partners = kind.partners;
    layout.balances = {"YUFYE", "YINSYE", "YINFYE", "YUSYE"};
    layout.posts = "结算岗";
    layout.firstCell = "XJS";
    layout.countField = "DJID";
    layout.keys.insert({{331, {"ZJE"}}, {332, {"ZJE"}}});
    return layout;
}

} // namespace

PaymentForm::PaymentForm(const PaymentKind& kind, const QString& name, const QString& caption,
                         QWidget* parent)
    : DepartmentForm(std::make_unique<PaymentDocument>(kind), describe(kind, name, caption), parent) {
    allocate_ = addLineTool("自动分配(&K)", "tbAuto", [this] { allocate(); });
    reload_ = addLineTool("刷新(&R)", "tbRefresh", [this] { payment().loadOpenDocuments(); });
    history_ = findChild<QPushButton*>("btJSLC");
    total_ = findChild<QLineEdit*>("Edit_HJ");

    anyDepartment_ = findChild<QCheckBox*>("CheckBox_D");
    // Set before the connect below, so that restoring the stored choice neither saves it again nor
    // reloads the lines. The document's flag is therefore copied by hand.
    anyDepartment_->setChecked(FormDM->DefaultIni.flag(kind.code, kind.onBehalf, false));
    payment().anyDepartment = anyDepartment_->isChecked();
    connect(anyDepartment_, &QCheckBox::toggled, this, [this](bool on) {
        payment().anyDepartment = on;
        perform({}, [&] {
            FormDM->DefaultIni.keep(payment().is.code, payment().is.onBehalf, on);
            payment().loadOpenDocuments();
        });
        refresh();
    });
    // Within the base class's constructor a virtual call can't reach this class's refresh, so it
    // is called here, once the pointers it uses are set.
    refresh();
}

void PaymentForm::allocate() {
    // Read first, because allocating replaces ZJE with the part that found documents. With 1000
    // entered and 800 open, ZJE becomes 800 and the message names 200. Without money all lines are
    // settled whole, so there is no rest to report.
    const double money = payment().head().number("ZJE");
    payment().allocate();
    if (const double rest = snapped(money - payment().head().number("ZJE")); money > 0 && rest > 0)
        MsgBox(this, QString("余款%1没有可结算的单据，请另开预%2款！")
                         .arg(FormatNumber(2, rest, true), payment().is.word));
}

void PaymentForm::refresh() {
    DepartmentForm::refresh();
    const bool isAdvance = payment().isAdvance(), isAudited = payment().isAudited();
    allocate_->setEnabled(canEdit() && !isAdvance);
    reload_->setEnabled(canEdit() && !isAdvance);
    // An advance settles nothing that could be reduced; checkHeader sets its TJE to 0 as well.
    footerForm()->setReadOnly("TJE", isAdvance);
    history_->setEnabled(isAudited && isAdvance); // anything else isn't settled itself
    // Once audited, a payment no longer shows the box, while a receipt still does.
    anyDepartment_->setVisible(!isAudited || payment().is.code == receiptKind.code);
}

void PaymentForm::beginEntry() {
    headerForm()->focusBox("DWBM");
}

void PaymentForm::showCurrentLine() {
    total_->setText(FormatNumber(2, payment().settledTotal()));
}
