/*
 * Shows rows of batches that belong to the caller, with a panel above that fills them. Drugs
 * arrive by typing or scanning, from a choice of stock, from the generator or from a plan, and
 * BatchRows does the work on the rows. The department is asked for through a function at each use,
 * so a change in the form counts at once. Kinds that track expiry have no filters, and their drugs
 * go into the current row alone.
 */
#include "gsp/maintenance/batchgrid.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "documents/dialogs/dialogs.h"
#include "gsp/maintenance/reminderform.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/places.h"
#include "masterdata/lookup/search.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>

static void needDrug(const RowView& row) {
    if (row.isEmpty("YPBM"))
        throw Failure("请先填写[药品编码]！");
}

BatchGrid::BatchGrid(const BatchKind& kind, Dataset& rows, std::function<QString()> department)
    : kind_(kind), rows_(rows), department_(std::move(department)) {
    grid_ = new DataGrid(&rows_, {kind.columns.begin(), kind.columns.end()});
    grid_->setObjectName("DBGridEh1");
    grid_->entryRule = [this](Row row, const QString& field, const QString& text) {
        return enter(row, field, text);
    };
    // Any column with a button other than that of the drug is taken for the batch.
    grid_->buttonPressed = [this](Row row, const QString& field) {
        field == "YPBM" ? chooseDrugs() : chooseBatch(row);
    };
    grid_->beginsRow = "YPBM";
    grid_->takesBarCodes = true;
    grid_->pastEnd = [this] { addRow(); };
    setFocusProxy(grid_);

    rowButtons_ = new QWidget;
    auto* buttons = new QHBoxLayout(rowButtons_);
    buttons->setContentsMargins(0, 0, 0, 0);
    addButton(buttons, "btInsert", "增行(&A)", [this] { addRow(); });
    addButton(buttons, "btDelete", "删行(&L)", [this] {
        if (rows_.current())
            rows_.remove(rows_.current());
        // The list never stays empty after a deletion, so there is a cell to type into. Where
        // showState has cleared beginsRow, the focus returns to the grid without a jump to the
        // drug.
        if (rows_.isEmpty())
            return addRow();
        grid_->beginsRow.isEmpty() ? grid_->setFocus() : grid_->focusCell("YPBM");
    });
    buttons->addStretch();
    auto* below = new QHBoxLayout;
    below->addWidget(rowButtons_, 1);
    if (!kind.tracksExpiry)
        addButton(below, "btRemind", "提醒设置(&R)", [this] { editQualityReminders(this); });

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(generator_ = makeGenerator());
    layout->addWidget(grid_, 1);
    layout->addLayout(below);
}

// The day counts are remembered for each kind, ticked or not. The boxes are still alive here,
// since child widgets are deleted only by the base destructor; they are null where addFilters
// wasn't called.
BatchGrid::~BatchGrid() {
    for (const Days* days : {&toExpiry_, &inStock_})
        if (days->count)
            FormDM->DefaultIni.keep(kind_.code, days->key, days->count->text());
}

QWidget* BatchGrid::makeGenerator() {
    auto* panel = new QWidget;
    panel->setObjectName("Panel_Limit");
    auto *filters = new QHBoxLayout, *commands = new QHBoxLayout;
    if (!kind_.tracksExpiry)
        addFilters(filters);
    category_ = new ChoiceBox;
    category_->setObjectName("DBLookupComboboxEh_LB");
    category_->setChoices(choicesOf(LoadCodeList("BM_YPLB", true)));
    // generate passes this choice on as no category at all.
    category_->setValue("%");
    category_->setMinimumContentsLength(12);
    commands->addWidget(new QLabel("药品类别："));
    commands->addWidget(category_);
    addButton(commands, "btGetData", kind_.generateText, [this] { generate(); });
    if (!kind_.plan.code.isEmpty())
        addButton(commands, kind_.plan.button, kind_.plan.text, [this] { takePlan(); });
    commands->addStretch();
    auto* layout = new QVBoxLayout(panel);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addLayout(filters);
    layout->addLayout(commands);
    return panel;
}

void BatchGrid::addFilters(QHBoxLayout* row) {
    // The counter lives in the lambda, so the boxes become CheckBox1 to CheckBox4 in the order of
    // the calls below. Another order would change their names.
    auto tick = [row, number = 0](const QString& text) mutable {
        auto* box = new QCheckBox(text);
        box->setObjectName("CheckBox" + QString::number(++number));
        row->addWidget(box);
        return box;
    };
    keyOnly_ = tick("重点养护药品");
    splitOnly_ = tick("拆零药品");
    for (Days* days : {&toExpiry_, &inStock_}) {
        days->tick = tick(days == &toExpiry_ ? "距离过期天数小于" : "在库时间天数大于");
        days->count = new WholeBox(FormDM->DefaultIni.text(kind_.code, days->key, days->preset));
        days->count->setObjectName("Edit_" + days->key);
        days->count->setMaximumWidth(60);
        row->addWidget(days->count);
    }
    row->addStretch();
}

// The generator shows only for a new record, and a lock then disables it; a stored record hides it
// altogether.
void BatchGrid::showState(bool isNew, bool isLocked) {
    generator_->setVisible(isNew);
    generator_->setEnabled(!isLocked);
    rowButtons_->setEnabled(!isLocked);
    grid_->setReadOnly(isLocked);
    if (kind_.tracksExpiry && !isNew) // a stored record is corrected
        grid_->beginsRow.clear();
}

// Throws while no department is chosen. Callers ask for it before they change a row, so nothing is
// left half done.
QString BatchGrid::department() const {
    const QString chosen = department_();
    if (chosen.isEmpty())
        throw Failure("请先选择[部门]！");
    return OwningDeptCode(chosen); // a section has no stock of its own
}

void BatchGrid::addRow() {
    if (grid_->isReadOnly() || !finishEntry())
        return;
    // A last row without a drug is used again, so repeated calls don't pile up empty rows: three
    // rows with the third empty stay three, and the cursor goes to the third.
    if (rows_.isEmpty() || !rows_.at(rows_.count() - 1).isEmpty("YPBM"))
        rows_.append();
    rows_.setCurrent(rows_.at(rows_.count() - 1));
    grid_->focusCell("YPBM");
}

EntryResult BatchGrid::enter(const Row& row, const QString& field, const QString& text) {
    if (field == "SCPH") {
        needDrug(row);
        // takeBatch works on the row first; the typed text then goes into the cell by the return
        // below.
        BatchRows(rows_, department()).takeBatch(row, text);
    }
    if (field != "YPBM")
        return text;
    if (!text.trimmed().isEmpty()) {
        const Dataset found = FindDrugs(text.trimmed(), {.department = department(), .disabled = true});
        if (found.isEmpty())
            throw Failure("无符合条件的药品！");
        const RowView drug = PickDrugFromResults(this, found);
        if (!drug)
            return refused;
        takeDrug(drug);
    }
    // The cell gets the drug's code, not the name or bar code that was typed. Blank text looks
    // nothing up and gives back the code that was there.
    return row.value("YPBM");
}

// With tracksExpiry the drug fills the current row, whichever row the caller meant, so that must
// be current. Otherwise BatchRows gets all rows and just the drug's code.
void BatchGrid::takeDrug(const RowView& drug) {
    if (kind_.tracksExpiry)
        BatchRows::takeDrug(rows_.current(), drug);
    else
        BatchRows(rows_, department()).addDrug(drug.text("BM"));
}

void BatchGrid::chooseDrugs() {
    StockDrugChoice choice;
    choice.department = department();
    choice.disabled = true;
    const QStringList chosen = ChooseStockDrugs(this, choice);
    for (int i = 0; i < chosen.size(); ++i) {
        // The first drug takes the current row, each further one the row at the end. Each has an
        // attempt of its own: if the second of three isn't found, the third still comes and takes
        // the row left empty.
        if (i > 0)
            addRow();
        attempt(this, {}, [&] {
            const Dataset found =
                FindDrugs(chosen[i], {.by = DrugSearch::Code, .department = department(), .disabled = true});
            if (found.isEmpty())
                throw Failure("无符合条件的药品！");
            takeDrug(found.at(0));
        });
    }
}

void BatchGrid::chooseBatch(const Row& row) {
    needDrug(row);
    // The chosen batch brings its expiry, quantity and supplier along, so they are written
    // directly, past the entry rule. Without a choice the row stays as it is.
    if (const auto batch = ChooseBatch(this, department(), {}, row.text("YPBM"), {})) {
        row.set("SCPH", batch->batch);
        row.set("YXQZ", batch->expires);
        row.set("SL", batch->available);
        row.set("GHQY", batch->supplierName);
    }
}

// No limit where the box is missing or not ticked, whatever its text says. A ticked 0 is a limit
// of 0 days, not none.
std::optional<int> BatchGrid::daysOf(const Days& days) const {
    if (!days.tick || !days.tick->isChecked())
        return {};
    bool isInteger = false;
    const int count = days.count->text().toInt(&isInteger);
    if (isInteger)
        return count;
    days.count->setFocus();
    throw Failure("[" + days.caption + "]不是合法的整数！");
}

void BatchGrid::generate() {
    BatchRows batches(rows_, department());
    // The filter is complete before any row is touched, so a wrong number of days leaves the list
    // alone. Its members are evaluated in order: if both counts are wrong, the one to expiry is
    // reported.
    const BatchFilter filter{.category = category_->chosen() == "%" ? QString() : category_->chosen(),
                             .keyVarieties =
                                 keyOnly_ && keyOnly_->isChecked() ? kind_.keyVarieties : BatchFilter::Any,
                             .splitOnly = splitOnly_ && splitOnly_->isChecked(),
                             .expiresWithin = daysOf(toExpiry_),
                             .storedLongerThan = daysOf(inStock_),
                             .nearExpiry = kind_.tracksExpiry,
                             .withoutHidden = kind_.withoutHidden};
    const WaitCursor wait;
    batches.generate(filter);
    if (!rows_.isEmpty())
        rows_.setCurrent(rows_.at(0));
    grid_->focusCell("YPBM"); // else the Enter of the next drug would add them all again
}

void BatchGrid::takePlan() {
    // The plan is chosen from the table ending in _ZB, and its number then finds the lines in the
    // one ending in _MX.
    const QString tables = "GSP_" + kind_.plan.code;
    const QString number = ChooseReferenceDocument(
        this,
        {tables + "_ZB", kind_.plan.title, department(), {}, {"ID", "RQ", "BMMC", "JHSM", "ZDR", "SHR"}});
    if (number.isEmpty())
        return;
    // Only after the choice, or the wait cursor would show while the user picks a plan.
    const WaitCursor wait;
    BatchRows(rows_, department()).addPlan(tables + "_MX", number);
    if (!rows_.isEmpty())
        rows_.setCurrent(rows_.at(0));
    grid_->focusCell("YPBM"); // else the Enter of the next drug would add them all again
}
