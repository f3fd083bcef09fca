/*
 * Lays out and runs the back-office window for a sales slip or a return. officeLayout describes
 * the fields and makes the split button; the constructor picks that button up by its object name,
 * and refresh keeps it in step with the chosen settlement method. review turns the same window
 * into an inspection: it strips the commands, puts a form of findings under the lines and then
 * loads the document. From then on the pointer findings_ decides the mode: canEdit refuses, and
 * mayAudit no longer depends on GspCheck.
 */
#include "sales/officeform.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "documents/dialogs/dialogs.h"
#include "masterdata/dialogs.h"
#include "masterdata/lookup/lists.h"
#include "sales/salepayment.h"
#include "sales/saleprint.h"

#include <QAction>
#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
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
    // Position 3 of the second row is the paymentTerm passed in. A box inserted before it shifts
    // these indices, and the list of days would land on another field.
    FieldBox& term = layout.header[1][3];
    term.kind = FieldKind::Combo;
    term.choices = choicesOf(QStringList{"30", "50", "100", "270", "360"});
    term.freeText = true;
    layout.columns = salesColumns();
    layout.sums = {"XS", "JE", "SE", "HJ", "ZKJE", "XSCB", "XSML", "JS", "SS"};
    // The constructor looks for this object name. Without a match assign_ would be null, and
    // refresh uses it unconditionally.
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
    if (findings_)
        findings_->setEditable(mayAudit());
    // Without a settlement method the row is empty, so it is tested before LX is read.
    const RowView method = sales().method();
    assign_->setEnabled(method && method.integer("LX") == PaidBy::SeveralAccounts);
}

bool OfficeForm::canEdit() const {
    return !findings_ && SalesForm::canEdit();
}

// Where the quality rules hold, somebody else looks at the goods first.
bool OfficeForm::mayAudit() {
    // With GspCheck on, an ordinary window yields false and a review can yield true; with it off,
    // both may audit. Once the document is audited the answer is false in either, and refresh
    // locks the findings with it.
    return sales().isOpen() && !sales().isAudited() && (!FormDM->GspCheck || findings_);
}

// --- the approval centre

void OfficeForm::review(const QString& number) {
    const bool comesBack = sales().lines.has("YSJL");
    const QString action = comesBack ? "验收" : "复核";
    sales().options.reviewed = true;
    addFindings(comesBack ? "YS" : "FH", action);
    setWindowTitle(windowTitle() + action + " ( 单号: " + number + " )");

    for (QAction* command : commands()->actions()) // their keys would work without them
        command->setEnabled(false);
    for (QWidget* part : QList<QWidget*>{commands(), numberBox(), scanBox(), assign_})
        part->hide();
    // This has to follow the hiding above. isHidden tells whether a widget was hidden itself;
    // isVisible would be false for all of them while the window isn't shown yet.
    for (auto* label : findChildren<QLabel*>())
        if (label->buddy() && label->buddy()->isHidden())
            label->hide();
    for (auto* box : findChildren<QCheckBox*>())
        box->hide();
    auto* voucher = findChild<QPushButton*>("btDYPZ");
    // Drops what the button did so far; otherwise one click would run the old action as well as
    // printing.
    voucher->disconnect();
    voucher->setText("打印凭证(&D)");
    connect(voucher, &QPushButton::clicked, this, [this] { print(); });
    showDocument(number);
}

// The fields begin with `check`: "FHJL", "FHRQ" and "FHR2".
void OfficeForm::addFindings(const QString& check, const QString& action) {
    const QList<Choice> verdicts = choicesOf(QStringList{"合格", "不合格"});
    auto* allPassed = new QPushButton("全部合格");
    allPassed->setObjectName("btAllPassed");
    Dataset& lines = sales().lines;
    findings_ = new FieldForm(
        &lines,
        {{{.field = "BZQK", .caption = "包装情况：", .kind = FieldKind::Combo, .choices = verdicts},
          {.field = "ZLZK", .caption = "质量状况：", .kind = FieldKind::Combo, .choices = verdicts},
          {.field = check + "JL",
           .caption = action + "结论：",
           .kind = FieldKind::Combo,
           .choices = verdicts},
          {.field = check + "R2",
           .caption = action + "人二：",
           .button = "btSign",
           .buttonText = "签字",
           .pickedOnly = true},
          {.widget = allPassed}}},
        this);
    // indexOf gives -1 for a widget outside this layout, so the grid must be a direct member of it
    // for the findings to land beneath it.
    static_cast<QBoxLayout*>(layout())->insertWidget(layout()->indexOf(grid()) + 1, findings_);
    // A new verdict also dates the line with the business date; changes to the other findings
    // leave that date alone.
    findings_->changed = [this, check](const QString& field) {
        if (field == check + "JL")
            sales().lines.current().set(check + "RQ", FormDM->BusinessDate);
    };
    findings_->buttonPressed = [this, check, action](const QString&) {
        if (const auto signer = SignOff(this, sales().stockDepartment(), action + "岗"))
            sales().lines.current().set(check + "R2", signer->name);
    };
    connect(allPassed, &QPushButton::clicked, this, [this, check] {
        // The loop doesn't start for an audited document. It dates the verdicts as a single change
        // does, but leaves the second signature to be given line by line.
        for (int i = 0; i < sales().lines.count() && !sales().isAudited(); ++i) {
            for (const QString& field : {QString("BZQK"), QString("ZLZK"), check + "JL"})
                sales().lines.at(i).set(field, "合格");
            sales().lines.at(i).set(check + "RQ", FormDM->BusinessDate);
        }
    });
}

// --- printing

void OfficeForm::completeReport(Report& report) {
    addSaleValues(report, sales());
}
