/*
 * Shows vouchers in a tab or a dialog and passes what the user does on to the Voucher behind it.
 * layoutOfVouchers describes the fields, columns and keys to DocumentForm; the constructor adds
 * buttons for balancing and paging and, in a tab, the tree of templates. A click in the tree goes
 * through templateClicked to useTemplate, which starts a voucher if none is open, asks the user
 * and has the Voucher replace its lines.
 */
#include "ledger/books/voucherform.h"

#include "core/rules/context.h"
#include "core/ui/dialogs.h"
#include "core/ui/messages.h"
#include "ledger/books/vouchertemplateform.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QTreeWidget>

namespace {

// Tree items carry their template's code in this role. The root has none, so a click on it does
// nothing.
constexpr int codeRole = Qt::UserRole;
// These stand in the same role as the template codes and are compared first, so no template may
// have one of them as its code.
constexpr char manageTemplates[] = "AddNewCode", refreshTemplates[] = "RefreshTreeView";

// Both variants share their fields, columns and keys and differ only in name and noun. KMQC isn't
// editable, as the name comes with the account.
DocumentLayout layoutOfVouchers(bool inDialog) {
    return {.name = inDialog ? "TFormZW_JzpzShow" : "TFormZW_Jzpz",
            .caption = "登记记帐凭证(单)",
            .header = {{{.field = "RQ", .caption = "日期：", .name = "DateTimePicker_RQ"},
                        {.field = "PZZ",
                         .caption = "凭证字：",
                         .kind = FieldKind::Combo,
                         .name = "DBComboBox_PZZ",
                         .choices = choicesOf({"记", "收", "付", "转"}),
                         .freeText = true},
                        {.field = "FJS", .caption = "附件数量(张)：", .name = "DBEdit_FJS"}}},
            .columns = {{.field = "ZY",
                         .width = 230,
                         .editable = true,
                         .button = CellButton::WhenCurrent,
                         .asksWhenLeft = true},
                        {.field = "KMBM",
                         .width = 130,
                         .editable = true,
                         .button = CellButton::WhenCurrent,
                         .asksWhenLeft = true,
                         .takesSame = true}, // which asks for its department once more
                        {.field = "KMQC", .width = 300},
                        {.field = "JFJE", .width = 120, .editable = true},
                        {.field = "DFJE", .width = 120, .editable = true}},
            .sums = {"JFJE", "DFJE"},
            .footer = {{{.field = "ZDR", .caption = "制单人：", .readOnly = true},
                        {.field = "SHR", .caption = "审核人：", .readOnly = true}}},
            .firstCell = "ZY",
            .countField = "ZY",
            .numberCaption = "凭证编号：",
            .noun = inDialog ? "记帐凭证" : "单",
            .keys = {{2, {"RQ"}},
                     {3, {"PZZ"}},
                     {4, {"FJS"}},
                     {411, {"ZY", KeyTarget::CellPicker}},
                     {412, {"KMBM", KeyTarget::CellPicker}}}};
}

} // namespace

TFormZW_Jzpz::TFormZW_Jzpz(QWidget* parent, Shown shown)
    : DocumentForm(std::make_unique<Voucher>(shown == Shown::InDialog ? "还没有填写[凭证字]呢！" : ""),
                   layoutOfVouchers(shown == Shown::InDialog), parent) {
    // Balancing may have written into a line that has no account yet, and the cursor then goes to
    // where it is missing.
    balance_ = addButton(lineTools(), "btZP", "自动找平(&B)", [this] {
        voucher().balance();
        if (const RowView line = voucher().lines.current(); line && line.isEmpty("KMBM"))
            grid()->focusCell("KMBM");
    });
    addButton(lineTools(), "btPrior", "前翻(Ctrl+↑)", [this] { runCommand(701); });
    addButton(lineTools(), "btNext", "后翻(Ctrl+↓)", [this] { runCommand(702); });
    // In a dialog templates_ stays null, and nothing there leads to the methods that use it.
    if (shown == Shown::InTab)
        addTemplateTree();
    grid()->typedInto = "KMBM"; // on an account's name
    // The constructor of the base class can't reach this class's refresh, which also needs
    // balance_ to be set.
    refresh();
}

void TFormZW_Jzpz::refresh() {
    DocumentForm::refresh();
    balance_->setEnabled(canEdit());
}

void TFormZW_Jzpz::lineButton(const Row& line, const QString& field) {
    if (field == "KMBM") {
        // The picker opens whatever the cell holds, unlike in enterCell, which looks up the typed
        // code first. If nothing is picked, the line stays as it is.
        if (const auto account = asker().pickAccount())
            voucher().takeAccount(line, *account, asker());
    } else if (const QString summary = asker().pickName("摘要", "BM_ZY", {}); !summary.isEmpty()) {
        line.set("ZY", summary);
        // Called by hand so that summary_ takes the picked summary, which the next new lines then
        // get.
        voucher().cellChanged(line, "ZY");
    }
}

void TFormZW_Jzpz::runCommand(int command) {
    DocumentForm::runCommand(command == 1 ? 101 : command); // vouchers have their own key for the number
}

void TFormZW_Jzpz::completeReport(Report& report) {
    completeVoucherReport(report);
}

void completeVoucherReport(Report& report) {
    report.title = "记帐凭证";
    // The credit side can stand for both, as completeHeader refuses vouchers whose sides differ.
    report.amount = report.lines.sum("DFJE");
}

void showVoucherDialog(QWidget* owner, const QString& number) {
    // The form lives on the stack and is gone when this function returns, so showInDialog must not
    // return before the user is done with it.
    TFormZW_Jzpz form(nullptr, TFormZW_Jzpz::Shown::InDialog);
    form.setMinimumSize(1000, 480);
    showInDialog(owner, form, number);
}

// --- templates

void TFormZW_Jzpz::addTemplateTree() {
    templates_ = new QTreeWidget;
    templates_->setObjectName("tv_mb");
    templates_->setHeaderHidden(true);
    templates_->setFocusPolicy(Qt::ClickFocus); // entry goes from the header to the lines
    connect(templates_, &QTreeWidget::itemClicked, this, [this](const QTreeWidgetItem* item) {
        // Code and name are taken out of the item before templateClicked runs, because refreshing
        // the list deletes the item that was clicked.
        perform({}, [&] { templateClicked(item->data(0, codeRole).toString(), item->text(0)); });
    });
    placeBesideLines(templates_, Qt::LeftEdge, 180);
    listTemplates();
}

void TFormZW_Jzpz::listTemplates() {
    const Dataset found = FormDM->MainConnection->select(
        "select BM, MC from BM_PZMB where QY_FLAG = 'T' order by BM", {}, "BM_PZMB");
    // This also removes the two command entries, so they are added again below.
    templates_->clear();
    auto* root = new QTreeWidgetItem(templates_, {"凭证模版"});
    for (int i = 0; i < found.count(); ++i) {
        auto* item = new QTreeWidgetItem(root, {found.at(i).text("MC")});
        item->setToolTip(0, found.at(i).text("MC"));
        item->setIcon(0, QIcon::fromTheme("document-edit"));
        item->setData(0, codeRole, found.at(i).text("BM"));
    }
    for (const auto& [text, code] : {std::pair("新增模板", manageTemplates), {"刷新列表", refreshTemplates}})
        (new QTreeWidgetItem(templates_, {text}))->setData(0, codeRole, code);
    root->setExpanded(true);
    // With the root current, no template looks chosen. Qt emits itemClicked for mouse clicks only,
    // so this starts nothing.
    templates_->setCurrentItem(root);
}

void TFormZW_Jzpz::templateClicked(const QString& code, const QString& name) {
    if (code == manageTemplates)
        runDialog(TFormZW_JzpzMB(this));
    else if (code == refreshTemplates)
        listTemplates();
    else if (!code.isEmpty())
        useTemplate(code, name);
}

void TFormZW_Jzpz::useTemplate(const QString& code, const QString& name) {
    if (!document().isOpen())
        startNew();
    if (!canEdit())
        return;
    Database& database = *FormDM->MainConnection;
    // Has to come before replaceLines, whose new lines take this summary. If the template has
    // none, the lines are left without one.
    voucher().setSummary(database.value("select ZY from BM_PZMB where BM = ?", {code}).toString());
    Dataset lines;
    lines.open(database, "JZPZ_MB", "BM = ?", {code}, "XH");
    const bool replaces = voucher().lines.sum("JFJE") != 0 || voucher().lines.sum("DFJE") != 0;
    const QString lost = replaces ? "\n\n已录入的各行将被替换！" : "";
    // A template without lines ends here before any question is asked. replaceLines relies on
    // that, as it goes to the first line at the end.
    if (lines.isEmpty() || !Confirm(this, "您确信要使用[" + name + "]模板吗?" + lost, !replaces))
        return;
    voucher().replaceLines(lines, asker());
    // The current line is now the first one. If it has its summary, the cursor goes to its amount:
    // to the credit side if the template has an amount there, else to the debit side.
    if (const RowView first = voucher().lines.current(); !first.isEmpty("ZY")) // what it lacks is typed next
        grid()->focusCell(first.number("DFJE") != 0 ? "DFJE" : "JFJE");
}
