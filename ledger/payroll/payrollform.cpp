/*
 * Runs a month's payroll: its lines are typed, pasted or extracted, computed, then taken through
 * the states Open, Audited, Accrued and Paid, and back in reverse order. sheet_ holds the month
 * with its items, lines and state. Toolbar commands and step buttons first let months_ finish a
 * typed month, which may open another one through goTo. The steps go through run(), which rereads
 * and redraws as needed and ends in SetState(), where the state decides which controls work.
 * Columns depend on the items, so showColumns() follows when these change.
 */
#include "ledger/payroll/payrollform.h"

#include "core/print/layouts.h"
#include "core/print/printing.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/windows.h"
#include "ledger/monthbar.h"
#include "ledger/payroll/payrollsetup.h"
#include "ledger/payroll/payrollsummary.h"
#include "masterdata/lookup/accountlist.h"
#include "masterdata/records/codetableform.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QCloseEvent>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

using enum PayrollMonth::State;

namespace {

constexpr char printCode[] = "GZ001";

// By which print formats ask for the name of the item in a column.
QString titleOf(const QString& column) {
    // For LM "A1" this gives "A1标题". The designer's placeholders and the names in report() both
    // come from here and have to agree.
    return column + "标题";
}

GridColumn typed(const QString& field, int width, CellKind kind = CellKind::Usual) {
    return {.field = field, .width = width, .editable = true, .kind = kind};
}

GridColumn amount(const QString& field, const QString& caption, bool editable = false) {
    return {.field = field, .caption = caption, .width = 90, .editable = editable, .decimals = 2};
}

// The part before "|" is the heading shared by a group of columns. An item without SHOW gets no
// column, but its amounts still count in the wage.
QList<GridColumn> itemColumns(const Dataset& items, bool deductions) {
    QList<GridColumn> columns;
    for (int i = 0; i < items.count(); ++i)
        if (const RowView item = items.at(i); item.flag("KCXM") == deductions && item.flag("SHOW"))
            columns << amount(item.text("LM"), (deductions ? "扣除项目|" : "应发项目|") + item.text("XM"),
                              true);
    return columns;
}

Dataset withTotal(Dataset table, const QStringList& amounts) {
    const Row total = table.append();
    total.set("MC", "合计");
    // The amounts may name an item that is not shown and so has no column here, hence has(). The
    // new row is still empty in the field when it is summed, so it adds nothing.
    for (const QString& field : amounts)
        if (table.has(field))
            total.set(field, table.sum(field));
    return table;
}

QVBoxLayout* addGroup(QBoxLayout* row, const QString& title) {
    auto* group = new QGroupBox(title);
    row->addWidget(group);
    return new QVBoxLayout(group);
}

} // namespace

TFormGZ_Main::TFormGZ_Main(QWidget* parent)
    : QWidget(parent), sheet_(FormDM->BusinessDate), months_(new MonthBar),
      more_(new QCheckBox("显示增强功能")) {
    setObjectName("TFormGZ_Main");
    setWindowTitle("工资管理");
    setAttribute(Qt::WA_DeleteOnClose);
    // The menu hangs its actions on grid_, so the grid is made first.
    makeGrid();
    makeMenu();
    auto* row = new QHBoxLayout;
    row->addWidget(months_);
    row->addWidget(more_);
    row->addStretch(1);
    // Makes account_ and withTax_, which the settings below and SetState() need.
    QWidget* steps = makeSteps();
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(makeCommands());
    layout->addLayout(row);
    layout->addWidget(grid_, 1);
    layout->addWidget(steps);

    more_->setChecked(FormDM->DefaultIni.flag("GZ", "More", false));
    withTax_->setChecked(FormDM->DefaultIni.flag("GZ", "SDS", false));
    // Set once by hand, since the signal is connected only afterwards.
    steps->setVisible(more_->isChecked());
    connect(more_, &QCheckBox::toggled, steps, &QWidget::setVisible);
    // False keeps the month bar on the old month. A Failure from open() is caught in
    // MonthBar::finishEntry(), which then stays there as well.
    months_->goTo = [this](const QDate& month) {
        if (!mayLeave())
            return false;
        sheet_.open(month);
        showColumns();
        return true;
    };
    EnterAsTab(this);
    showColumns();
}

QWidget* TFormGZ_Main::makeCommands() {
    auto* bar = new CommandBar(this);
    // A month typed but not yet entered counts first. When it is refused the command does not run,
    // or it would work on another month than the one typed.
    const auto add = [&](const char* name, const char* icon, const char* text, const Action& action) {
        return bar->add(name, icon, text, [this, action] {
            if (months_->finishEntry())
                action();
        });
    };
    whenOpen_ << add("tbAdd", "list-add", "增加[&A]", [this] {
        addLine();
    }) << add("tbDelete", "list-remove", "删除[&D]", [this] {
        if (const Row line = sheet_.lines.current())
            sheet_.lines.remove(line);
    }) << add("tbSave", "document-save", "保存[&S]", [this] {
        run("保存", [this] { sheet_.save(); });
    }) << add("tbJS", "accessories-calculator", "计算[&J]", [this] {
        // The click itself may have entered a month that is no longer open, while the button was
        // still enabled for the former one.
        if (sheet_.state() != Open)
            return;
        sheet_.compute(withTax_->isChecked());
        // Wages are computed either way; this only tells why the tax was left out. The unticked
        // box is named first, even when the brackets are empty too.
        const QString reason = !withTax_->isChecked() ? "[显示增强功能]中的[计提个人所得税]没有选中。"
                               : TaxBrackets().rows.isEmpty() ? "[税率]还没有填写。"
                                                              : "";
        if (!reason.isEmpty())
            MsgBox(this, "没有计算个人所得税：" + reason, "提示：", QMessageBox::Information);
    });
    add("tbDC", "document-export", "导出[&O]", [this] { ExportToExcel(this, *grid_, title()); });
    add("tbPrint", "document-print", "打印[&P]", [this] { print(); });
    add("tbPrintFormat", "document-edit", "格式[&G]", [this] {
        Report seen = report();
        QList<GridColumn> columns = grid_->columns(); // with which a new format begins
        // "应发项目|基本工资" becomes "应发项目|{{…标题}}": the group's heading stays and the item's name turns
        // into a placeholder. Totals and other columns that are not items keep their captions.
        for (GridColumn& column : columns)
            if (sheet_.items.find({{"LM", column.field}})) // it may be renamed, or another one, some day
                column.caption = column.caption.section('|', 0, 0) + "|{{" + titleOf(column.field) + "}}";
        Dataset rows = sheet_.lines;
        seen.lines = shownTable(DataGrid(&rows, columns));
        DesignPrintFormat(this, "BB", printCode, &seen);
    });
    add("tbReport", "view-financial-list", "报表[&B]", [this] {
        openWindow(this, {.key = "GZ_HZB",
                          .caption = "工资汇总表",
                          .create = [](QWidget* parent) { return new ReportForm(payrollSummary(), parent); },
                          .icon = "view-financial-list",
                          .right = "GZ_Main"});
    });
    add("tbXM", "configure", "项目[&X]", [this] { editItems(); });
    add("tbSL", "configure", "税率[&L]", [this] { editBrackets(); });
    // Added without the month check: a wrong month must not keep the user from leaving.
    bar->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
    return bar;
}

void TFormGZ_Main::makeGrid() {
    grid_ = new DataGrid(&sheet_.lines, {});
    grid_->setObjectName("DBGridEh1");
    // An amount typed over a name is refused as a wage in the wrong cell; a line without a name
    // takes it. enterCode() runs before the text is returned, so if it throws, the cell does not
    // get the code.
    grid_->entryRule = [this](const Row& line, const QString& field, const QString& text) -> EntryResult {
        if (field == "MC" && !line.isEmpty("MC") && isAmount(text.trimmed()))
            throw Failure("[姓名]不能是金额！");
        if (field == "BM")
            sheet_.enterCode(line, text.trimmed());
        return text.trimmed();
    };
}

void TFormGZ_Main::makeMenu() {
    // An open cell entry is finished first, so that the action sees it; if it is refused, nothing
    // runs. SetState() follows in both cases, which is also how copying a month makes pasting
    // available.
    const auto add = [this](const char* text, const Action& action) {
        auto* item = new QAction(text, grid_);
        connect(item, &QAction::triggered, this, [this, action] {
            if (grid_->finishEntry())
                attempt(this, {}, action);
            SetState();
        });
        grid_->addAction(item);
        return item;
    };
    // Clearing is not disabled outside the state Open but explains itself: WarnIf() tells the
    // reason, and only an open month gets the question.
    const auto mayClear = [this](const char* question) {
        return !WarnIf(this, sheet_.state() != Open, "本月工资数据已审核，不能清除！") &&
               Confirm(this, question);
    };
    add("复制数据(&C)", [this] { copied_ = sheet_.month(); });
    paste_ = add("粘贴数据(&P)", [this] {
        if (!sheet_.lines.isEmpty() && !Confirm(this, "本月数据已存在，您确信要粘贴吗?"))
            return;
        // leavers() is asked after the paste, so that pasted employees are included.
        const QStringList kept = sheet_.paste(copied_), leavers = sheet_.leavers();
        WarnIf(this, !kept.isEmpty(), "以下员工本月已有工资，没有粘贴：\n\n" + kept.join("、"));
        WarnIf(this, !leavers.isEmpty(), "以下员工已停用，请核对工资：\n\n" + leavers.join("、"));
        // An item without SHOW has no column where its pasted amounts could be noticed, so those
        // with a sum other than 0 are named.
        QStringList hidden;
        for (int i = 0; i < sheet_.items.count(); ++i)
            if (const RowView item = sheet_.items.at(i);
                !item.flag("SHOW") && sheet_.lines.sum(item.text("LM")) != 0)
                hidden << item.text("XM");
        WarnIf(this, !hidden.isEmpty(),
               "以下项目没有显示，但已粘贴的金额会计入工资：\n\n" + hidden.join("、"));
    });
    add("清除本月数据(&B)", [this, mayClear] {
        if (mayClear("您确信要清除本月工资数据吗?"))
            sheet_.clearAmounts();
    });
    add("清除本月所有数据(&S)", [this, mayClear] {
        if (mayClear("您确信要清除本月所有数据吗?"))
            sheet_.lines.removeAll();
    });
    add("清除所有未审核数据(&A)", [this] {
        if (!Confirm(this, "清除所有未审核数据后将不能再恢复，您确信要继续吗?"))
            return;
        // This reaches beyond the month shown, which may itself be affected, so the sheet is
        // opened again to show what is left.
        PayrollMonth::removeUnauditedMonths();
        sheet_.open(sheet_.month());
        showColumns();
    });
    whenOpen_ << add("从[基础资料->员工资料]中提取员工(&T)", [this] { sheet_.extractEmployees(); });
    grid_->setContextMenuPolicy(Qt::ActionsContextMenu);
}

// The states are those in which the button is enabled; SetState() reads them from steps_.
void TFormGZ_Main::addStep(QBoxLayout* group, const QString& name, const QString& text,
                           const QList<PayrollMonth::State>& states, const Action& action) {
    QPushButton* button = addButton(group, name, text, [this, action] {
        if (months_->finishEntry() && !hasLostRight(this)) // a key leaves the month that is being typed
            action();
    });
    steps_ << std::pair(button, states);
}

QWidget* TFormGZ_Main::makeSteps() {
    auto* panel = new QWidget;
    panel->setObjectName("Panel_More");
    auto* row = new QHBoxLayout(panel);
    row->setContentsMargins(0, 0, 0, 0);
    // The buttons take copies of this lambda and the next with [=], as both are local and gone
    // when a button is clicked. Inside, [&] will do, because run() calls the action before it
    // returns.
    const auto remove = [this](const QString& voucher, void (PayrollMonth::*step)()) {
        if (Confirm(this, "您确信要删除该" + voucher + "吗?"))
            run("删除" + voucher, [&] { (sheet_.*step)(); });
    };
    // Its buttons are enabled only in states that follow the making of the voucher, so the header
    // names one.
    const auto open = [this](const char* field) {
        OpenDocumentByKind(this, "记帐凭证", sheet_.header.at(0).text(field));
    };

    QVBoxLayout* group = addGroup(row, "审核工资");
    addStep(group, "btOK", "审核通过(&T)", {Open}, [this] { run("审核通过", [this] { sheet_.audit(); }); });
    addStep(group, "btNotOK", "取消审核(&Q)", {Audited},
            [this] { run("取消审核", [this] { sheet_.unaudit(); }); });

    group = addGroup(row, "计提工资");
    addStep(group, "btJT", "生成计提工资凭证", {Audited},
            [this] { run("生成计提工资凭证", [this] { sheet_.accrue(); }); });
    // Not in the state Paid: the payment has to be deleted first. The voucher can still be looked
    // at then.
    addStep(group, "btNotJT", "删除计提工资凭证", {Accrued},
            [=] { remove("计提工资凭证", &PayrollMonth::removeAccrual); });
    addStep(group, "btDYJT", "调阅计提工资凭证", {Accrued, Paid}, [=] { open("PZH_JT"); });

    group = addGroup(row, "支付工资");
    account_ = new QComboBox;
    account_->setObjectName("ComboBox_Account");
    auto* accountRow = new QHBoxLayout;
    accountRow->addWidget(new QLabel("支付帐户："));
    accountRow->addWidget(account_, 1);
    group->addLayout(accountRow);
    addStep(group, "btZF", "生成支付工资凭证", {Accrued}, [this] { pay(); });
    addStep(group, "btNotZF", "删除支付工资凭证", {Paid},
            [=] { remove("支付工资凭证", &PayrollMonth::removePayment); });
    addStep(group, "btDYZF", "调阅支付工资凭证", {Paid}, [=] { open("PZH_ZF"); });

    group = addGroup(row, "其它");
    auto* signatures = new FieldForm(&sheet_.header, {{{"ZBR", "制表人："}},
                                                      {{"SHR", "审核人："}},
                                                      {{"PZH_JT", "计提工资凭证号："}},
                                                      {{"PZH_ZF", "支付工资凭证号："}}});
    signatures->setEditable(false);
    group->addWidget(signatures);
    withTax_ = new QCheckBox("计提个人所得税");
    group->addWidget(withTax_);
    return panel;
}

void TFormGZ_Main::showColumns() {
    QList<GridColumn> columns = {typed("BM", 70), typed("MC", 110)};
    for (GridColumn& who : columns) // a wage typed one Enter too early would take his place
        who.passedWhenFilled = true;
    columns << itemColumns(sheet_.items, false) << amount("YFXMHJ", "应发项目|合计")
            << itemColumns(sheet_.items, true) << amount("SDS", "扣除项目|个所税")
            << amount("KCXMHJ", "扣除项目|合计") << amount("SFGZ", "实发工资")
            << GridColumn{.field = "FYLX",
                          .width = 90,
                          .editable = true,
                          .kind = CellKind::Pick,
                          .choices = choicesOf({"管理费用", "营业费用"})};
    grid_->setColumns(columns);
    grid_->setFrozenColumns(2);
    grid_->setFooter("MC", sheet_.amountFields());
    SetState();
}

// Must run after whatever changes the state, the month or copied_, as nothing here reacts by
// itself.
void TFormGZ_Main::SetState() {
    const PayrollMonth::State state = sheet_.state();
    grid_->setReadOnly(state != Open);
    for (QAction* action : std::as_const(whenOpen_))
        action->setEnabled(state == Open);
    paste_->setEnabled(state == Open && copied_.isValid());
    for (const auto& [button, states] : std::as_const(steps_))
        button->setEnabled(states.contains(state));
    // Rebuilding the list drops the user's choice; pay() puts it back when the month has not
    // become Paid.
    account_->clear();
    for (const Choice& choice : choicesOf(LoadAccountList({.names = {"现金", "银行存款"}})))
        account_->addItem(choice.text, choice.value);
    const QString paidFrom = state == Paid ? sheet_.paidFrom() : QString();
    if (!paidFrom.isEmpty() && account_->findData(paidFrom) < 0) // not in use any more
        account_->addItem(paidFrom, paidFrom);
    account_->setEnabled(state != Paid);
    account_->setCurrentIndex(paidFrom.isEmpty() ? -1 : account_->findData(paidFrom));
}

// An entry still open in a cell is finished first, or it would be lost without a question.
bool TFormGZ_Main::mayLeave() {
    finishSilently(this);
    return !sheet_.lines.hasChanges() || Confirm(this, unsavedQuestion);
}

// Runs a step and brings the window in line with its outcome. sheet_ may have changed even when
// the step failed, so columns and controls are refreshed either way, and success is told only
// after that.
void TFormGZ_Main::run(const QString& name, const Action& action) {
    const Dataset itemsShown = sheet_.items;
    const bool done = attemptChecked(this, name + "失败！", action, [this](const CheckFailure& failure) {
        if (failure.line < 0 || failure.line >= sheet_.lines.count())
            return;
        sheet_.lines.setCurrent(sheet_.lines.at(failure.line));
        grid_->focusCell(failure.field);
    });
    // An Open sheet is not read again, as that would throw away what was typed and not saved.
    if (!done && sheet_.state() != Open) // another workstation may have been first
        sheet_.open(sheet_.month());
    if (!sheet_.items.sameRows(itemsShown)) // each step reads them anew
        showColumns();
    SetState();
    if (done)
        MsgBox(this, name + "成功！", "提示：", QMessageBox::Information);
}

void TFormGZ_Main::addLine() {
    if (sheet_.state() != Open)
        return;
    // The new line is made current first, since focusCell() names only a column.
    sheet_.lines.setCurrent(sheet_.appendLine());
    grid_->focusCell("BM");
}

void TFormGZ_Main::pay() {
    if (WarnIf(this, account_->currentIndex() < 0, "还没有选择[支付帐户]呢！"))
        return account_->setFocus();
    // Read before run(), whose SetState() empties the box.
    const QVariant account = account_->currentData();
    run("生成支付工资凭证", [&] { sheet_.pay(account.toString()); });
    // After a failed payment the user need not choose again; findData() gives -1 when the account
    // has gone from the list.
    if (sheet_.state() != Paid)
        account_->setCurrentIndex(account_->findData(account));
}

// Asks first, since opening the sheet again below discards changes not saved. That happens even if
// no item was changed.
void TFormGZ_Main::editItems() {
    if (!mayLeave())
        return;
    CodeTableForm table(std::make_unique<PayrollItems>(),
                        {typed("XH", 60), typed("XM", 220), typed("KCXM", 80, CellKind::Check),
                         typed("SHOW", 60, CellKind::Check)},
                        "TFormGZ_XM");
    showInDialog(this, table);
    sheet_.open(sheet_.month());
    showColumns();
}

void TFormGZ_Main::editBrackets() {
    QList<GridColumn> columns = {typed("JS", 60), typed("SX", 110), typed("XX", 110), typed("SL", 80),
                                 typed("SSKCS", 110)};
    for (GridColumn& column : columns) // which are called as points and quantities are
        column.decimals = 2;
    CodeTableForm table(std::make_unique<TaxBrackets>(), columns, "TFormGZ_SL");
    // The sheet is not opened again afterwards, so unsaved lines stay and there is nothing to ask.
    showInDialog(this, table);
}

QString TFormGZ_Main::title() const {
    return FormDM->CompanyName + "工资花名册(" + sheet_.month().toString("yyyy年M月") + ")";
}

Report TFormGZ_Main::report() const {
    QMap<QString, QVariant> values{{"年度", sheet_.month().toString("yyyy")},
                                   {"月份", sheet_.month().toString("M")},
                                   {searchedFor, sheet_.month().toString("yyyy年M月")}};
    // Names all items, shown or not, so that a format may refer to a hidden one.
    for (int i = 0; i < sheet_.items.count(); ++i)
        values[titleOf(sheet_.items.at(i).text("LM"))] = sheet_.items.at(i).text("XM");
    return {.title = "《工资花名册》",
            .header = sheet_.header,
            .lines = sheet_.lines,
            .amount = sheet_.lines.sum("SFGZ"),
            .sumField = "SFGZ",
            .value = [values](const QString& name, const RowView&) -> std::optional<QVariant> {
                // The map is captured by value, as the report outlives this call. A name it lacks
                // gives nullopt, not an empty value.
                return values.contains(name) ? std::optional(values[name]) : std::nullopt;
            },
            .names = values.keys(),
            .sums = sheet_.amountFields()};
}

void TFormGZ_Main::print() {
    // Without a format file the visible grid is printed as a plain table with a total row; only
    // the report printed by a format is confirmed with a message.
    const PrintFormat format = LoadPrintFormat(printCode);
    if (format.file.isEmpty())
        PrintDataSet(this, withTotal(shownTable(*grid_), sheet_.amountFields()),
                     {.title = title(), .landscape = true});
    else if (printReport(this, format, report()))
        MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
}

void TFormGZ_Main::closeEvent(QCloseEvent* event) {
    event->setAccepted(mayLeave());
    // Settings are kept only when the window really closes. The event is accepted by then, so a
    // Failure in keeping them does not hold the window open.
    if (event->isAccepted())
        attempt(this, {}, [this] {
            FormDM->DefaultIni.keep("GZ", "More", more_->isChecked());
            FormDM->DefaultIni.keep("GZ", "SDS", withTax_->isChecked());
        });
}
