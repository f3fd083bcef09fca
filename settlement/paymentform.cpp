#include "settlement/paymentform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "masterdata/lookup/lists.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>

namespace {

DocumentLayout describe(const PaymentKind& kind, const QString& name, const QString& caption) {
    DocumentLayout layout{.name = name, .caption = caption};
    layout.header = {{{.field = "DWBM",
                       .caption = "往来单位：",
                       .name = "DBEdit_DW",
                       .span = 3,
                       .button = "btTS",
                       .nameField = "DWMC"},
                      {.field = "BZ", .caption = "备注：", .kind = FieldKind::Memo, .lines = 2}},
                     {{.field = "RQ", .caption = "日期："},
                      {.field = "BMBM",
                       .caption = "部门：",
                       .kind = FieldKind::Combo,
                       .choices = choicesOf(LoadDepartmentList(), "BM", "MZ")},
                      {.field = "JBRBM", .caption = "经办人：", .kind = FieldKind::Combo}}};
    layout.columns = {{.field = "XH"},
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
    layout.sums = {"XJS"};

    auto* total = new QLineEdit;
    total->setObjectName("Edit_HJ");
    total->setAlignment(Qt::AlignRight);
    total->setFocusPolicy(Qt::ClickFocus);
    SetEditable(total, false);
    auto* anyDepartment = new QCheckBox("本款是代" + kind.word + "款");
    anyDepartment->setObjectName("CheckBox_D");
    layout.footer = {{{.field = "ZJE", .caption = "实" + kind.word + "金额："},
                      {.caption = kind.word + "款合计：", .widget = total},
                      {.field = "TJE", .caption = "调减："},
                      {.field = "JSFSBM", .caption = "结算方式：", .kind = FieldKind::Combo}},
                     {{.field = "BJ", .caption = "本款是预" + kind.word + "款", .kind = FieldKind::Check},
                      {.widget = anyDepartment},
                      {.field = "ZDR", .caption = "制单人：", .readOnly = true},
                      {.field = "SHR", .caption = "审核人：", .readOnly = true}}};
    layout.amountField = "ZJE";
    layout.partners = kind.partners;
    layout.balances = {"YUFYE", "YINSYE", "YINFYE", "YUSYE"};
    layout.posts = "结算岗";
    layout.firstCell = "XJS";
    layout.countField = "DJID";
    return layout;
}

} // namespace

PaymentForm::PaymentForm(const PaymentKind& kind, const QString& name, const QString& caption,
                         QWidget* parent)
    : DocumentForm(std::make_unique<PaymentDocument>(kind), describe(kind, name, caption), parent) {
    allocate_ = addLineTool("自动分配(&K)", "tbAuto", [this] { payment().allocate(); });
    reload_ = addLineTool("刷新(&R)", "tbRefresh", [this] { payment().loadOpenDocuments(); });
    history_ = findChild<QPushButton*>("btJSLC");
    total_ = findChild<QLineEdit*>("Edit_HJ");

    anyDepartment_ = findChild<QCheckBox*>("CheckBox_D");
    anyDepartment_->setChecked(FormDM->DefaultIni.flag(kind.code, kind.onBehalf, false));
    payment().anyDepartment = anyDepartment_->isChecked();
    connect(anyDepartment_, &QCheckBox::toggled, this, [this](bool on) {
        payment().anyDepartment = on;
        perform({}, [&] {
            FormDM->DefaultIni.set(payment().is.code, payment().is.onBehalf, on);
            payment().loadOpenDocuments();
        });
        refresh();
    });
    footerForm()->setChoices("JSFSBM", choicesOf(payment().methods()));
    refresh();
}

void PaymentForm::refresh() {
    DocumentForm::refresh();
    const bool isAdvance = payment().isAdvance(), isAudited = payment().isAudited();
    allocate_->setEnabled(canEdit() && !isAdvance);
    reload_->setEnabled(canEdit() && !isAdvance);
    footerForm()->setReadOnly("TJE", isAdvance || !hasOtherRight("JETJ"));
    history_->setEnabled(isAudited && isAdvance); // anything else isn't settled itself
    anyDepartment_->setVisible(!isAudited || payment().is.code == receiptKind.code);
}

void PaymentForm::beginEntry() {
    headerForm()->focusBox("DWBM");
}

void PaymentForm::showCurrentLine() {
    DocumentForm::showCurrentLine();
    total_->setText(FormatNumber(2, payment().settledTotal()));
}
