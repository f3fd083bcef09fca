/*
 * Shows the depreciation rows of one month in a grid, either all of them with the steps from
 * generating to the voucher or only those depreciated by work, for entering it. One widget serves
 * both, steered by a MonthView, and the second is wrapped in a dialog. The hub is load: it brings
 * the stored rows up to the cards, reads them and filters them, at the start, at a change of month
 * and after each step. Entered work stays in rows_ until save hands it to saveWork.
 */
#include "ledger/assets/depreciationform.h"

#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "ledger/assets/assetcard.h"
#include "ledger/assets/assetlists.h"
#include "ledger/assets/depreciation.h"
#include "ledger/books/voucherform.h"
#include "ledger/monthbar.h"
#include "ledger/setuprows.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QShortcut>

namespace {

// The flag entersWork decides more than the editing: it also chooses the commands, limits the rows
// to those by work and lets load generate a missing month.
struct MonthView {
    QString name, caption, title;
    QString fields;
    bool entersWork = false;
};

const MonthView allRows = {"TFormFA_Depreciation", "固定资产折旧", "固定资产折旧记录",
                           "Period Audit=已审核 TypeName FaCode FaName Specs Factory Unit UseDept UseState "
                           "Locat Remark DepMode OrgValue LifeSpan PerRate "
                           "PerValue WorkUnit CurWork AccDepPerid CurDepValue AccDepValue RemainderValue "
                           "NetValue AccDepSubCode AccDepSubName "
                           "DepExpSubCode DepExpSubName AddDate AuditMan VoucherWord VoucherNumber"};
const MonthView workRows = {"TFormFA_InputWork", "月工作量输入", "固定资产工作量记录",
                            "Period FaCode FaName Specs Factory WorkUnit CurWork UseDept VoucherNumber",
                            true};

class DepreciationForm : public QWidget {
public:
    DepreciationForm(const MonthView& view, QWidget* parent);
    // Answers yes without a question when nothing is unsaved. It saves nothing itself: after a
    // yes, the entries are lost with the reload or the closing.
    bool mayLeave() {
        finishSilently(this);
        return !rows_.hasChanges() || Confirm(this, unsavedQuestion);
    }

private:
    // Made anew at each use from the month bar, so a step works on the month chosen at that
    // moment.
    Depreciation month() const { return Depreciation(months_->month()); }
    QString title() const { return months_->month().toString("yyyy年M月") + view_.title; }
    void makeGrid();
    void makeCommands();
    void addSteps();
    void addCommand(const QString& name, const QString& icon, const QString& text,
                    const std::function<void()>& run);
    void load(const QDate& month);
    void filter();
    bool agreed(Depreciation::Step step, const QString& question);
    // With no changes saveWork returns at once, so exporting and printing can call this in either
    // view.
    bool save() {
        return attempt(this, "保存失败！", [this] { month().saveWork(rows_); });
    }
    void makeVoucher();
    void print();

    const MonthView view_;
    // The grid is given this member's address, so loading assigns to it instead of putting another
    // in its place.
    Dataset rows_ = Dataset::ofTable("FA_Depreciation");
    CommandBar* commands_ = new CommandBar(this);
    MonthBar* months_ = new MonthBar;
    QLineEdit* filter_ = new WholeBox;
    DataGrid* grid_;
};

DepreciationForm::DepreciationForm(const MonthView& view, QWidget* parent) : QWidget(parent), view_(view) {
    setObjectName(view.name);
    setWindowTitle(view.caption);
    makeGrid();
    makeCommands();
    filter_->setMaximumWidth(240);
    connect(filter_, &QLineEdit::textChanged, this, &DepreciationForm::filter);
    auto* key = new QShortcut(Qt::Key_F1, this, [this] { filter_->setFocus(Qt::ShortcutFocusReason); });
    // Keeps F1 to the form that has the focus, itself or through a child, so it doesn't reach
    // other forms in the same window.
    key->setContext(Qt::WidgetWithChildrenShortcut);
    auto* row = new QHBoxLayout;
    row->addWidget(months_);
    row->addWidget(new QLabel("过滤(F1)："));
    row->addWidget(filter_);
    row->addStretch(1);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands_);
    layout->addLayout(row);
    layout->addWidget(grid_, 1);
    EnterAsTab(this);
    // The answer tells the bar whether the change took place; on a refusal the loaded rows and
    // their entries stay.
    months_->goTo = [this](const QDate& month) {
        const bool leaves = mayLeave();
        if (leaves)
            load(month);
        return leaves;
    };
    load(months_->month());
    grid_->setFocus();
}

void DepreciationForm::makeGrid() {
    QList<GridColumn> columns = assetColumns("FA_Depreciation", view_.fields);
    for (GridColumn& column : columns) {
        column.editable = view_.entersWork && column.field == "CurWork";
        column.visible = !QStringList{"UseState", "Locat", "Remark"}.contains(column.field);
        if (column.field == "Audit")
            column.kind = CellKind::Check;
        if (column.field == "VoucherNumber" && !view_.entersWork)
            column.button = CellButton::Always;
    }
    grid_ = new DataGrid(&rows_, columns);
    grid_->typedInto = "CurWork";
    grid_->setObjectName("DBGridEh1");
    grid_->setFrozenColumns(view_.entersWork ? 0 : 4);
    if (!view_.entersWork)
        LoadGridLayout(grid_, view_.name);
    // Here enterWork also recalculates the row's totals and amounts, so the text isn't simply
    // stored; the answer is the value that the row then holds. Work that is too great ends in a
    // Failure.
    grid_->entryRule = [](const Row& row, const QString& field, const QString& text) -> EntryResult {
        Depreciation::enterWork(row, text);
        return row.value(field);
    };
    grid_->pastEnd = [this] {
        if (!rows_.isEmpty())
            rows_.setCurrent(rows_.at(0));
    };
    grid_->buttonPressed = [this](const Row& row, const QString& field) {
        if (row.isEmpty(field))
            return;
        showVoucherDialog(this, row.text(field));
        load(months_->month());
    };
}

void DepreciationForm::addCommand(const QString& name, const QString& icon, const QString& text,
                                  const std::function<void()>& run) {
    commands_->add(name, icon, text, [this, run] {
        if (months_->finishEntry())
            run();
    });
}

void DepreciationForm::makeCommands() {
    if (view_.entersWork)
        addCommand("tbSave", "document-save", "保存[&S]", [this] {
            if (save())
                MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
        });
    else
        addSteps();
    addCommand("tbExport", "document-export", view_.entersWork ? "导出[&O]" : "导出[&D]", [this] {
        if (save())
            ExportToExcel(this, *grid_, title());
    });
    addCommand("tbPrint", "document-print", "打印[&P]", [this] { print(); });
    if (!view_.entersWork)
        addCommand("btColumn", "view-table-of-contents-ltr", "表栏[&B]", [this] { EditGridLayout(grid_); });
    // In the dialog this form is only a child, so the window around it is closed; otherwise the
    // form closes itself, not a window that contains it.
    commands_->add("tbExit", "application-exit", "退出[&E]",
                   [this] { closeWindow(view_.entersWork ? window() : this); });
}

void DepreciationForm::addSteps() {
    // A refusal, too, may come of what another workstation has done.
    const auto add = [this](const char* name, const char* icon, const char* text,
                            const std::function<void()>& step) {
        addCommand(name, icon, text, [this, step] {
            attempt(this, {}, step);
            load(months_->month());
        });
    };
    add("tbGenerate", "view-refresh", "生成折旧", [this] { month().generate(); });
    add("tbDeleteRow", "list-remove", "删除行", [this] {
        if (rows_.current() &&
            agreed(Depreciation::RemoveRow,
                   "您确信要删除[" + rows_.current().text("FaName") + "]的固定资产折旧记录吗?"))
            month().removeRow(rows_.current().text("FaCode"));
    });
    add("tbDelete", "edit-delete", "全部删除", [this] {
        if (agreed(Depreciation::RemoveAll, "您确信要删除本期固定资产折旧记录吗?"))
            month().removeAll();
    });
    add("tbAduit", "dialog-ok", "审核通过", [this] {
        load(months_->month()); // work may have been entered since
        // Computed after the reload, so the question names what the audit would really leave out.
        const QStringList leftOut = month().leftOut();
        if (agreed(Depreciation::Audit,
                   "您确信要审核通过本期的固定资产折旧记录吗?" +
                       (leftOut.isEmpty()
                            ? QString()
                            : "\n\n没有折旧记录或[本期工作量]，本期不计提折旧：" + leftOut.join("、"))))
            month().audit();
    });
    add("tbNotAudit", "edit-undo", "取消审核", [this] {
        if (agreed(Depreciation::Unaudit, "您确信要取消审核本期的固定资产折旧记录吗?"))
            month().unaudit();
    });
    add("btCreate", "view-financial-account", "生成凭证", [this] { makeVoucher(); });
}

bool DepreciationForm::agreed(Depreciation::Step step, const QString& question) {
    // Checked before the question, so the user isn't made to confirm a step that the month
    // refuses. The step checks again in its transaction, because the state can change while the
    // question is open.
    month().require(step);
    return Confirm(this, question);
}

void DepreciationForm::load(const QDate& first) {
    const Depreciation month(first);
    // Entering work needs rows to type into, so this view generates them itself, but not for a
    // month that begins after the business date. In the other view it is left to the command.
    if (view_.entersWork && first <= FormDM->BusinessDate && month.stored().isEmpty())
        month.generate();
    month.renew();
    grid_->renew(
        [&] {
            rows_ = month.stored();
            filter();
        },
        {"FaCode"});
}

void DepreciationForm::filter() {
    // The text is copied into the filter, so each change of the box has to set the filter anew.
    grid_->setFilter([onlyWork = view_.entersWork, text = filter_->text().trimmed()](const RowView& row) {
        return (!onlyWork || row.text("DepMode") == byWork) && containsText(row, {"FaCode", "FaName"}, text);
    });
    if (!rows_.isEmpty())
        rows_.setCurrent(rows_.at(0));
}

void DepreciationForm::makeVoucher() {
    month().require(Depreciation::Book);
    QString number;
    if (!attempt(this, "生成记账凭证失败！", [&] { number = month().makeVoucher(); }))
        return;
    // An unaudited voucher brings the dialog back until the user agrees to lose it; an audited one
    // ends the loop without a question.
    do
        showVoucherDialog(this, number);
    while (Depreciation::waitsForAudit(number) &&
           !Confirm(this, "凭证还没有审核，将被删除，您确信要退出吗?"));
    // Reached in both cases, but only a voucher still unaudited is deleted; after that, require no
    // longer finds the month booked and another can be made.
    Depreciation::discardUnlessAudited(number);
}

void DepreciationForm::print() {
    if (save())
        PrintDataSet(this, shownTable(*grid_),
                     {.title = title(),
                      .pageFooter = "制表日期：" + FormDM->BusinessDate.toString(Qt::ISODate),
                      .landscape = true,
                      .decimals = ownDecimals(*grid_)});
}

class WorkDialog : public QDialog {
public:
    explicit WorkDialog(QWidget* owner) : QDialog(owner), form_(new DepreciationForm(workRows, this)) {
        setObjectName(workRows.name);
        setWindowTitle(workRows.caption);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(form_);
        resize(1120, 480);
    }
    // Escape and the title bar's close button both end in reject, so the question about unsaved
    // entries covers them too.
    void reject() override {
        if (form_->mayLeave())
            QDialog::reject();
    }

private:
    DepreciationForm* form_;
};

} // namespace

QWidget* depreciationWindow(QWidget* parent) {
    auto* form = new DepreciationForm(allRows, parent);
    // The window deletes itself on closing; the caller mustn't keep using the pointer after that.
    form->setAttribute(Qt::WA_DeleteOnClose);
    return form;
}

void enterWorkVolumes(QWidget* owner) {
    WorkDialog dialog(owner);
    runDialog(dialog);
}
