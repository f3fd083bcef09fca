/*
 * Lists the transfers that wait for a step of their target, or have had it, with the lines of the
 * current one below, and carries the step out or takes it back. The filters lead to load(), which
 * fills the upper list; moving in that list leads to loadLines(), which fills the lower one. run()
 * hands the shown lines to takeArrivalStep(), which stores their shelves. Until then typed shelves
 * are kept by transfer, so that reloading doesn't lose them.
 */
#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/choicebox.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/periodbar.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "stock/forms.h"
#include "stock/storehouseform.h"
#include "stock/transfer/arrival.h"

#include <QAction>
#include <QBoxLayout>
#include <QLabel>

namespace {

// The transfers that wait for a step of their target, or have had it.
class ArrivalForm : public QWidget {
public:
    // The step is kept by reference and compared by address, so it has to be one of the two global
    // objects.
    ArrivalForm(const ArrivalStep& step, QWidget* parent) : QWidget(parent), step_(step) {
        setObjectName(&step == &receiptStep ? "TFormKC_DRSH" : "TFormKC_DRYS");
        setWindowTitle("调入" + step.word);
        setAttribute(Qt::WA_DeleteOnClose);
        auto* commands = new CommandBar(this);
        commands->add("tbHZ", "view-refresh", "汇总[&H]", [this] { load(); });
        command_ = commands->add("sbCmd", "dialog-ok", step.action(true) + "[&Q]", [this] { run(); });
        shelves_ = commands->add("tbGetHWBH", "edit-find", "提取货位编号[&G]", [this] { suggestShelves(); });
        commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
        auto* column = new QVBoxLayout(this);
        column->addWidget(commands);
        column->addLayout(buildFilters());
        DataGrid* list = addGrid(transfers_, "DBGridEh1",
                                 shownColumns({"RQ", "ID", "DCBMMC", "DCCKMC", "DRBMMC", "DRCKMC", "JBRMC",
                                               "ZSL", "ZJE", step.field + "R", step.field + "RQ", "BZ"}));
        list->moved = [this] { loadLines(); };
        addGrid(lines_, "DBGridEh2",
                shownColumns(
                    {"XH", "YPBM", "YPMC", "YPGG", "SCCJ", "SCPH", "SCRQ", "YXQZ", "JLDW", "SL", "DJ", "JE"})
                    << typedColumn("HWBM"))
            ->typedInto = "HWBM";
        EnterAsTab(this);
        // Last, because it needs the filters, the buttons and both grids.
        load();
    }

private:
    QLayout* buildFilters() {
        department_->setChoices(choicesOf(LoadDepartmentList({.all = true})));
        department_->setValue("%");
        period_->begin("本月");
        done_ = new ChoiceRow({{"F", "待" + step_.word + "调拨单"}, {"T", "已" + step_.word + "调拨单"}});
        // Set before the signal is connected, so that this first value can't start a load while
        // the grids are still missing.
        done_->setValue("F");
        connect(done_, &ChoiceRow::valueChanged, this, [this] { attempt(this, {}, [this] { load(); }); });
        auto* row = new QHBoxLayout;
        for (QWidget* part :
             std::initializer_list<QWidget*>{new QLabel("调入部门"), department_, period_, done_})
            row->addWidget(part);
        row->addStretch();
        return row;
    }

    DataGrid* addGrid(Dataset& rows, const QString& name, const QList<GridColumn>& columns) {
        auto* grid = new DataGrid(&rows, columns, this);
        grid->setObjectName(name);
        // In both grids this does the same as the command button.
        grid->activated = [this](Row, const QString&) { run(); };
        layout()->addWidget(grid);
        return grid;
    }

    void load() {
        const bool isDone = done_->value() == "T"; // what waits is shown whatever its day
        Condition wanted{"SH = 'T' and " + step_.field + " = ?", {done_->value()}};
        period_->setEnabled(isDone);
        if (isDone)
            wanted += period_->condition("RQ");
        // A transfer that hasn't been received yet can't be accepted, so it isn't offered.
        if (&step_ == &acceptanceStep)
            wanted.sql += " and QR = 'T'";
        wanted += ofOwnDepartments("DRBMBM", department_->value());
        const RowView was = transfers_.current();
        // Noted before the list is opened anew, to return to the same transfer if it is still
        // there.
        const QString number = was ? was.text("ID") : QString();
        transfers_.open(*FormDM->MainConnection, "DBD_ZB", wanted.sql, wanted.values, "RQ, ID");
        if (const Row same = transfers_.find({{"ID", number}}))
            transfers_.setCurrent(same);
        loadLines();
    }

    void loadLines() {
        // The lines still belong to the transfer shown before, so the key is their own ID and not
        // that of the current row.
        if (lines_.hasChanges()) // they wait while he looks at another transfer, or mends what was refused
            typed_[lines_.at(0).text("ID")] = lines_;
        const RowView transfer = transfers_.current();
        const QString number = transfer ? transfer.text("ID") : QString("");
        lines_.open(*FormDM->MainConnection, "DBD_MX", "ID = ?", {number}, "XH");
        // Typed shelves come back only while the step is open; after it the stored ones count.
        const Dataset typed = transfer && !transfer.flag(step_.field) ? typed_.value(number) : Dataset();
        // Matched by drug and batch instead of by position, since the sender may have corrected
        // the lines meanwhile. A line without a match keeps its stored shelf.
        for (int i = 0; i < lines_.count() && !typed.isEmpty(); ++i)
            if (const RowView same =
                    typed.find({{"YPBM", lines_.at(i).value("YPBM")}, {"SCPH", lines_.at(i).value("SCPH")}}))
                lines_.at(i).set("HWBM", same.value("HWBM"));
        command_->setText(step_.action(done_->value() == "F") + "[&Q]");
        shelves_->setEnabled(transfer && !transfer.flag(step_.field));
    }

    // Replaces the shelf in all lines, typed ones included. Nothing is stored before run(). The
    // button is enabled only with a transfer, which is why none is checked for here.
    void suggestShelves() {
        const RowView transfer = transfers_.current();
        const QString department = OwningDeptCode(transfer.text("DRBMBM"));
        for (int i = 0; i < lines_.count(); ++i)
            lines_.at(i).set("HWBM", DefaultShelf(department, transfer.text("DRCKBM"),
                                                  lines_.at(i).text("YPBM"), lines_.at(i).text("SCPH")));
    }

    void run() {
        const RowView transfer = transfers_.current();
        if (!transfer)
            return;
        // The direction comes from the transfer itself: one whose flag is set can only have the
        // step taken back.
        const bool confirm = !transfer.flag(step_.field);
        const QString action = step_.action(confirm), refusal = step_.rightRefusal(confirm);
        // The right is checked before the question, so that nobody confirms what is refused
        // afterwards; takeArrivalStep() checks it again.
        if (WarnIf(this, !refusal.isEmpty(), refusal) || !Confirm(this, "您确信要执行[" + action + "]吗?"))
            return;
        if (attempt(this, action + "失败！",
                    [&] { takeArrivalStep(step_, confirm, transfer.text("ID"), lines_); })) {
            MsgBox(this, action + "成功！", "提示：", QMessageBox::Information);
            // Otherwise loadLines() would find changes and keep these shelves as typed ones again.
            lines_.acceptChanges();
            typed_.remove(transfer.text("ID"));
            transfers_.remove(transfer); // the list stays as it is sorted, on the next one
            // The transfer leaves this list and not the table, so its removal mustn't remain as a
            // change.
            transfers_.acceptChanges();
            return loadLines();
        }
        // After a failure the list shows what others have changed; the typed shelves outlast it in
        // typed_.
        load();
    }

    const ArrivalStep& step_;
    Dataset transfers_ = Dataset::ofTable("DBD_ZB"), lines_ = Dataset::ofTable("DBD_MX");
    QHash<QString, Dataset> typed_; // the lines whose shelves aren't stored yet, by transfer
    ChoiceBox* department_ = new ChoiceBox;
    PeriodBar* period_ = new PeriodBar;
    ChoiceRow* done_;
    QAction *command_, *shelves_;
};

} // namespace

QWidget* arrivalForm(const ArrivalStep& step, QWidget* parent) {
    return new ArrivalForm(step, parent);
}
