#include "sales/officeform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "masterdata/lists.h"
#include "sales/salepayment.h"
#include "sales/saleprint.h"

#include <QPushButton>

DocumentLayout officeLayout(const FieldBox& paymentTerm, const QString& dueCaption) {
    DocumentLayout layout;
    layout.header = {{{.field = "DWBM",
                       .caption = "客户：",
                       .name = "DBEdit_DW",
                       .span = 2,
                       .button = "btTS",
                       .nameField = "DWMC",
                       .onlyPicked = !hasOtherRight("HY_SG")},
                      {.field = "RQ", .caption = "日期："},
                      invoiceKindBox(),
                      {.field = "PJHM", .caption = "票据号码："}},
                     {{.field = "BMBM",
                       .caption = "部门：",
                       .kind = FieldKind::Combo,
                       .choices = choicesOf(LoadDepartmentList(), "BM", "MZ")},
                      {.field = "JBRBM", .caption = "业务员：", .kind = FieldKind::Combo},
                      saleTypeBox(),
                      paymentTerm,
                      {.field = "BZ", .caption = "备注："}}};
    FieldBox& term = layout.header[1][3];
    term.kind = FieldKind::Combo;
    term.choices = choicesOf(QStringList{"30", "50", "100", "270", "360"});
    term.freeText = true;
    layout.columns = salesColumns();
    layout.sums = {"XS", "JE", "SE", "HJ", "ZKJE", "XSCB", "XSML", "JS", "SS"};
    auto* assign = new QPushButton("结算金额分配(&F)");
    assign->setObjectName("btAssignJE");
    layout.footer = {{{.field = "JSFSBM", .caption = "结算方式：", .kind = FieldKind::Combo},
                      {.widget = assign},
                      {.field = "ZHJ", .caption = "总合计：", .readOnly = true},
                      {.field = "TJE", .caption = "调减：", .readOnly = !hasOtherRight("JETJ")},
                      {.field = "YJS", .caption = dueCaption, .readOnly = true}}};
    layout.amountField = "YJS";
    layout.partners = "KH";
    layout.balances = {"YUSYE", "YINSYE", "YINFYE"};
    layout.posts = "销售岗";
    return layout;
}

OfficeForm::OfficeForm(std::unique_ptr<SalesDocument> document, const DocumentLayout& layout, QWidget* parent)
    : SalesForm(std::move(document), layout, parent) {
    WriteLog("进入[" + windowTitle() + "]");
    assign_ = findChild<QPushButton*>("btAssignJE");
    connect(assign_, &QPushButton::clicked, this, [this] {
        perform({}, [this] { assignPayment(); });
        refresh();
        focusAudit();
    });
    footerForm()->setChoices("JSFSBM", choicesOf(sales().methods()));
}

OfficeForm::~OfficeForm() {
    WriteLog("退出[" + windowTitle() + "]");
}

void OfficeForm::refresh() {
    SalesForm::refresh();
    const RowView method = sales().method();
    assign_->setEnabled(method && method.integer("LX") == PaidBy::SeveralAccounts);
}

// Where the quality rules hold, somebody else looks at the goods first: in the approval centre.
bool OfficeForm::mayAudit() {
    return SalesForm::mayAudit() && (!FormDM->GspCheck || sales().options.reviewed);
}

void OfficeForm::completeReport(Report& report) {
    addSaleValues(report, sales());
}
