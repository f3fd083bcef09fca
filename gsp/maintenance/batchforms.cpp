/*
 * Two dialogs for entering batches of drugs in a BatchGrid. PlanForm puts the grid into a notice
 * form and shows the lines of its record. BatchRecordForm owns its rows, and its head row only
 * holds the department and day that saving passes on for all of them. It compares head and rows
 * with the copies made on loading or saving to learn whether anything would be lost. In both, the
 * stock belongs to a department, so changing that can cost the drugs already entered.
 */
#include "gsp/maintenance/batchforms.h"

#include "core/rules/context.h"
#include "core/ui/datagrid.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/lists.h"

#include <QBoxLayout>
#include <QPushButton>

static constexpr QSize usualSize(1180, 640);

// A single row without a drug is just the one that waits for input, so it doesn't count. Two rows
// or more count without a look at them.
static bool hasDrugs(const Dataset& rows) {
    return rows.count() > 1 || (!rows.isEmpty() && !rows.at(0).isEmpty("YPBM"));
}

// They belong to the stock of the department before.
static bool leavesDrugs(QWidget* owner) {
    return Confirm(owner, "更换部门将清空已填写的药品，您确信要更换吗?");
}

PlanForm::PlanForm(QWidget* owner, const QualityRecordKind& plan, const BatchKind& lines, Dataset* list)
    : NoticeForm(owner, plan, list),
      lines_(new BatchGrid(lines, record_.lines, [this] { return record_.head().text("BMBM"); })) {
    auto* column = static_cast<QVBoxLayout*>(layout());
    // The item at index 1 gives up its stretch before the grid is inserted in front of it, so that
    // the grid gets the spare height.
    column->setStretch(1, 0);
    column->insertWidget(1, lines_, 1);
    save_->setFocusPolicy(Qt::TabFocus);              // a click leaves the cursor in the lines
    // The focus chain is a ring, so the widget before the dialog is the last one. Each button in
    // turn moves there, behind the lines; the buttons inside the grid keep their places.
    for (auto* button : findChildren<QPushButton*>()) // Enter leads from the head to the lines
        if (!lines_->isAncestorOf(button))
            setTabOrder(previousInFocusChain(), button);
    resize(usualSize);
    // No call during the base constructor could reach the override below, so the lines get their
    // state only from this one.
    showRecord();
    if (!list) // packs are scanned at once
        lines_->setFocus();
}

void PlanForm::showRecord() {
    NoticeForm::showRecord();
    lines_->showState(record_.beganNew(), record_.isLocked());
}

bool PlanForm::finishEntries() {
    return NoticeForm::finishEntries() && lines_->finishEntry();
}

// The question comes before the base class takes the new department: a refusal leaves the record
// and its lines as they were.
EntryResult PlanForm::enter(const QString& field, const QString& text) {
    if (field == "BMBM" && text != record_.head().text(field) && hasDrugs(record_.lines) &&
        !leavesDrugs(this))
        return refused;
    return NoticeForm::enter(field, text);
}

// rows_ starts as a copy of head_, so head_ must stay declared before it. The grid gets rows_ by
// reference: later code assigns new contents to it but never replaces the object.
BatchRecordForm::BatchRecordForm(QWidget* owner, const BatchKind& kind, Dataset* list)
    : QDialog(owner), kind_(kind), list_(list), head_(Dataset::ofTable("GSP_" + kind.code)), rows_(head_) {
    setObjectName("TFormGSP_" + kind.code + "_Add");
    setWindowTitle(kind.caption + (list ? "－编辑" : "－新增"));
    head_.setCurrent(head_.append());
    boxes_ =
        new FieldForm(&head_, {{FieldBox{.field = "BMBM",
                                         .caption = "部门：",
                                         .kind = FieldKind::Combo,
                                         .name = "DBLookupComboboxEh_BM",
                                         .choices = choicesOf(LoadDepartmentList({.withSections = false}))},
                                FieldBox{.field = "RQ", .caption = head_.column("RQ").caption + "："}}});
    boxes_->entryRule = [this](Row, const QString& field, const QString& text) {
        return field != "BMBM" || leavesStock(text) ? EntryResult(text) : refused;
    };
    grid_ = new BatchGrid(kind, rows_, [this] { return head_.current().text("BMBM"); });
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    if (list) {
        prior_ = addButton(buttons, "btPrior", "上移(&U)", [this] { browse(-1); });
        next_ = addButton(buttons, "btNext", "下移(&D)", [this] { browse(1); });
        for (QPushButton* browses : {prior_, next_})
            browses->setFocusPolicy(Qt::NoFocus);
    }
    addButton(buttons, "btSave", "保存(&S)", [this] { save(); })->setFocusPolicy(Qt::TabFocus);
    addExitButton(buttons, "btExit", "退出(&E)", [this] { reject(); });
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(boxes_);
    layout->addWidget(grid_, 1);
    layout->addLayout(buttons);
    grid_->showState(!list, false);
    if (list) // a single batch is corrected from left to right
        grid_->findChild<DataGrid*>("DBGridEh1")->changeColumns([](int, GridColumn& column) {
            column.entersDown = false;
        });
    // The browse buttons must exist by now, because load enables or disables them for a listed
    // record.
    load(list ? list->current() : Row());
    resize(usualSize);
    EnterAsTab(this);
    grid_->setFocus();
}

// New batches are those of a department's stock. What is stored stays: the next department has its own, and a
// record that is corrected keeps its batch.
bool BatchRecordForm::leavesStock(const QString& department) {
    // Choosing the same department again is accepted without touching the grid. For another one,
    // an entry that can't be finished refuses the change.
    if (department == head_.current().text("BMBM") || !grid_->finishEntry())
        return department == head_.current().text("BMBM");
    if (list_)
        return true;
    if (hasDrugs(rows_) && rows_.hasChanges() && !leavesDrugs(this))
        return false;
    // Back to one empty row, as in a new entry. The copy follows, or this row would count as an
    // unsaved change.
    rows_ = Dataset::ofTable(rows_.table());
    rows_.setCurrent(rows_.append());
    openedRows_ = rows_;
    return true;
}

void BatchRecordForm::load(const RowView& listed) {
    // The record is read anew, since the row in the list may be outdated. A deleted one throws
    // before anything in the dialog has changed.
    if (listed) {
        Dataset found;
        found.open(*FormDM->MainConnection, rows_.table(), "ID = ?", {listed.value("ID")});
        if (found.isEmpty())
            throw Failure("该记录已被删除！");
        rows_ = found;
        head_.current().copyFrom(found.at(0), {"BMBM", "RQ"});
        prior_->setEnabled(list_->positionOf(listed) > 0);
        next_->setEnabled(list_->positionOf(listed) < list_->count() - 1);
    } else {
        rows_.append();
        head_.current().set("BMBM", departmentOfStock());
        head_.current().set("RQ", FormDM->BusinessDate);
    }
    rows_.setCurrent(rows_.at(0));
    // Copied only after the defaults are set, so that an untouched new entry can be left without a
    // question.
    openedHead_ = head_;
    openedRows_ = rows_;
}

void BatchRecordForm::browse(int step) {
    if (!mayLeave())
        return;
    const Row other = list_->at(list_->positionOf(list_->current()) + step);
    // Loading comes before the list moves: if it throws, the list stays on the record that the
    // dialog still shows.
    load(other);
    list_->setCurrent(other);
}

bool BatchRecordForm::mayLeave() {
    finishSilently(this);
    return (rows_.sameRows(openedRows_) && head_.sameRows(openedHead_)) ||
           Confirm(this, "数据还没有保存，您确信要退出吗？");
}

void BatchRecordForm::reject() {
    if (mayLeave())
        QDialog::reject();
}

// The first loop finds saved rows that are gone from the grid, the second those that now stand for
// something else. A saved row whose batch was overtyped gives true; one with only its quantity
// corrected gives false. The day is compared with the head's, because that is the one saving will
// use.
bool BatchRecordForm::replacesSaved() const {
    for (int i = 0; i < openedRows_.count(); ++i)
        if (const RowView saved = openedRows_.at(i);
            !saved.isNew() && !rows_.find({{"ID", saved.value("ID")}})) // it was taken out to make room
            return true;
    for (int i = 0; i < rows_.count(); ++i)
        if (const RowView row = rows_.at(i); !row.isNew() && (row.date("RQ") != head_.current().date("RQ") ||
                                                              row.stored("YPBM") != row.value("YPBM") ||
                                                              row.stored("SCPH") != row.value("SCPH")))
            return true;
    return false;
}

void BatchRecordForm::save() {
    const RowView head = head_.current();
    // The order matters: pending entries are finished first, so that the question and the saving
    // see them. Only a new entry asks about replacing, for a record opened from a list is meant to
    // be changed.
    if (!boxes_->finishEntry() || !grid_->finishEntry() ||
        (!list_ && replacesSaved() && !mayReplaceSaved(this)) ||
        !attemptChecked(
            this, "保存失败！",
            [&] { saveBatchRecord(rows_, head.text("BMBM"), head.date("RQ"), kind_.person); },
            [this](const CheckFailure& fault) { boxes_->focusBox(fault.field); }))
        return;
    openedHead_ = head_;
    openedRows_ = rows_;
    if (!rows_.isEmpty())
        lastSaved = rows_.at(rows_.count() - 1).value("ID");
    MsgBox(this, "保存成功！", "提示：", QMessageBox::Information);
}
