/*
 * Builds the window that edits one master data record from a list of page descriptions, and holds
 * the questions asked before a record is disabled or loses its price. A page becomes a tab with
 * either boxes on the head row or a grid on a side table, and both pass what is typed to the
 * record through callbacks, so the rules stay there. Saving ends the entry in progress, asks its
 * questions and then has the record save itself; a failed check leads back to the field it names.
 */
#include "masterdata/records/recordform.h"

#include "core/rules/context.h"
#include "core/ui/amountbox.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "masterdata/lookup/remains.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QTabWidget>

// Searches by the stored code, not by one being edited. Anything left is named in the question;
// with nothing left, a question comes only if asksAlways is set.
bool mayDisable(QWidget* owner, const QString& table, const RowView& record, bool asksAlways) {
    const QString left = whatIsLeft(table, record.stored("BM").toString());
    if (left.isEmpty() && asksAlways)
        return Confirm(owner, QString("您确信要停用[%1]吗？").arg(record.text("MC")));
    return left.isEmpty() ||
           Confirm(owner, QString("[%1]还有%2，您确信要停用吗？").arg(record.text("MC"), left));
}

// Compares the stored price with the present one: 12.5 changed to 0 asks, while 12.5 to 8, 0 to 0
// and a new record pass silently.
bool mayLosePrice(QWidget* owner, const RowView& record) {
    const bool isLost = !record.isNew() && record.stored("LSJ").toDouble() != 0 && record.number("LSJ") == 0;
    return !isLost || Confirm(owner, QString("[%1]的零售价将变为0，您确信要继续吗？").arg(record.text("MC")));
}

QList<GridColumn> exchangedColumns(const QList<RecordPage>& pages, const Record::Kind& kind) {
    QList<GridColumn> columns;
    for (const RecordPage& page : pages)
        for (const QList<FieldBox>& line : page.boxes)
            for (const FieldBox& box : line) {
                if (box.readOnly)
                    continue;
                // A combo that takes free text becomes a usual column without choices, since its
                // list does not limit what may be entered.
                const bool isChoice = box.kind == FieldKind::Combo && !box.freeText;
                columns << GridColumn{.field = box.field,
                                      .kind = box.kind == FieldKind::Check ? CellKind::Check
                                              : isChoice                   ? CellKind::Pick
                                                                           : CellKind::Usual,
                                      .choices = isChoice ? box.choices : QList<Choice>()};
            }
    // Side tables follow all the boxes, each as a single column under the title of the side; those
    // without a listed field are left out.
    for (const Record::Side& side : kind.sides)
        if (!side.listed.isEmpty())
            columns << GridColumn{.field = side.listed, .caption = side.title};
    return columns;
}

// The record is held by reference and must outlive the window. At least one page is needed,
// because the first focus goes to a box or a grid.
RecordForm::RecordForm(QWidget* owner, Record& record, const QString& name, const QList<RecordPage>& pages)
    : QDialog(owner), record_(record), pages_(new QTabWidget), commands_(new QHBoxLayout) {
    setObjectName(name);
    setWindowTitle(record.kind.title +
                   (record.head().isNew() ? " - 新增" : " - " + record.head().text("MC")));
    for (const RecordPage& page : pages)
        pages_->addTab(page.side.isEmpty() ? makeBoxes(page) : makeGrid(page, name), page.caption);
    pages_->setTabBarAutoHide(true);
    connect(pages_, &QTabWidget::currentChanged, this, [this] {
        if (QWidget* box = focusWidget())
            focusWhole(box);
    });

    auto* save = new QPushButton(QIcon::fromTheme("document-save"), "保存(&S)");
    save->setObjectName("btSave");
    connect(save, &QPushButton::clicked, this, &RecordForm::save);
    auto* exit = new QPushButton("退出(&E)");
    connect(exit, &QPushButton::clicked, this, &RecordForm::reject);
    // Buttons in a dialog are auto-default, so Enter would press one instead of moving to the next
    // box.
    for (QPushButton* button : {save, exit})
        button->setAutoDefault(false);
    commands_->addStretch();
    commands_->addWidget(save);
    commands_->addWidget(exit);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(pages_, 1);
    layout->addLayout(commands_);
    setMinimumWidth(560);
    EnterAsTab(this);
    if (boxes_.isEmpty())
        grids_.first()->setFocus();
    else // Enter leads on from the code to the name by way of what stands between them
        boxes_.first()->focusBox(record.head().isNew() ? "BM" : "MC");
}

// A record keeps what has been disabled since, and shows its name.
static void addPresentChoice(FieldBox& box, const RowView& record) {
    const auto isPresent = [&](const Choice& choice) { return choice.value == record.text(box.field); };
    // The table is the first word of names, cut at a space or a dot: "ABC.MC" and "ABC where" both
    // give "ABC".
    const QString table = record.column(box.field).names.section(QRegularExpression("[ .]"), 0, 0);
    if (box.kind == FieldKind::Combo && !box.freeText && !table.isEmpty() && !record.isEmpty(box.field) &&
        std::ranges::none_of(box.choices, isPresent))
        box.choices << choicesOf(FormDM->MainConnection->select(
            "select BM, MC from " + table + " where BM = ?", {record.value(box.field)}, table));
}

QWidget* RecordForm::makeBoxes(const RecordPage& page) {
    QList<QList<FieldBox>> lines = page.boxes;
    // Has to happen before the FieldForm is made from these lines; page itself is const, hence the
    // copy.
    for (QList<FieldBox>& line : lines)
        for (FieldBox& box : line)
            addPresentChoice(box, record_.head());
    auto* boxes = new FieldForm(&record_.rows, lines);
    boxes->entryRule = [this](Row, const QString& field, const QString& text) -> EntryResult {
        return record_.enter(field, text);
    };
    boxes->changed = [this](const QString& field) { record_.changed(field); };
    // The handler is looked up at each press, so it may be set after the window is built or not at
    // all.
    boxes->buttonPressed = [this](const QString& field) {
        if (buttonPressed)
            buttonPressed(field);
    };
    // Documents name records by their code, so it stays once it is stored.
    boxes->setReadOnly("BM", !record_.head().isNew());
    boxes_ << boxes;

    // This wrapper is the tab page itself: save() reaches the tab through the parent of the boxes,
    // so no further widget may come between.
    auto* widget = new QWidget;
    auto* layout = new QVBoxLayout(widget);
    layout->addWidget(boxes);
    layout->addStretch();
    return widget;
}

QWidget* RecordForm::makeGrid(const RecordPage& page, const QString& name) {
    const QString side = page.side;
    auto* grid = new DataGrid(&record_.side(side), page.columns);
    // gridOf() finds the grid by this name, which must stay equal to the name of the side table.
    grid->setObjectName(side);
    LoadGridLayout(grid, name + "." + side);
    grid->entryRule = [this, side](Row row, const QString& field, const QString& text) -> EntryResult {
        return record_.enterSide(side, row, field, text);
    };
    grid->changed = [this, side](Row row, const QString& field) { record_.sideChanged(side, row, field); };
    grid->buttonPressed = [this, side](Row row, const QString& field) {
        if (cellButtonPressed)
            cellButtonPressed(side, row, field);
    };
    const auto add = [this, side, grid] {
        record_.appendSide(side);
        for (const GridColumn& column : grid->columns())
            if (column.editable)
                return grid->focusCell(column.field);
    };
    grid->pastEnd = add;
    if (const auto first = std::ranges::find_if(page.columns, &GridColumn::editable);
        first != page.columns.end())
        grid->beginsRow = first->field;
    if (side == "YP_YPDM") // codes are scanned one after the other
        grid->entered = [this, side, add] {
            // An empty code adds no row, so repeated Enter does not pile up blank ones.
            if (const Row row = record_.side(side).current(); row && !row.isEmpty("YPTM"))
                add();
        };
    grids_ << grid;

    auto* edits = new QHBoxLayout;
    const auto button = [edits](const char* icon, const QString& text, const std::function<void()>& run) {
        QPushButton* made = addButton(edits, {}, text, run);
        made->setIcon(QIcon::fromTheme(icon));
        made->setAutoDefault(false);
    };
    button("list-add", "增加(&A)", add);
    button("list-remove", "删除(&D)", [this, side, grid] {
        if (const Row row = record_.side(side).current())
            record_.removeSide(side, row);
        grid->focusCell(grid->beginsRow); // else the Enter of the next scan would delete another one
    });
    edits->addStretch();
    auto* widget = new QWidget;
    auto* layout = new QVBoxLayout(widget);
    layout->addLayout(edits);
    layout->addWidget(grid, 1);
    return widget;
}

// The rows may be another dataset than the head, yet changes are still reported to the record. No
// entry rule is set here. Being in boxes_, the memo is finished and found like the other boxes.
void RecordForm::addMemo(const QString& caption, Dataset& rows, const QString& field) {
    auto* boxes = new FieldForm(&rows, {{{.field = field, .caption = caption, .kind = FieldKind::Memo}}});
    boxes->changed = [this](const QString& field) { record_.changed(field); };
    // Lifts any height limit so that the memo can fill its page.
    boxes->box(field)->setMaximumHeight(QWIDGETSIZE_MAX);
    boxes_ << boxes;
    auto* page = new QWidget;
    (new QVBoxLayout(page))->addWidget(boxes);
    pages_->addTab(page, caption);
}

FieldForm* RecordForm::boxesWith(const QString& field) const {
    for (FieldForm* boxes : boxes_)
        if (boxes->box(field))
            return boxes;
    return nullptr;
}

DataGrid* RecordForm::gridOf(const QString& side) const {
    return findChild<DataGrid*>(side);
}

void RecordForm::addCommand(const QString& name, const QString& text, std::function<void()> run) {
    auto* button = new QPushButton(text);
    button->setObjectName(name);
    button->setAutoDefault(false);
    // Entries are finished first so that the command works on what was just typed; a refused entry
    // keeps it from running.
    connect(button, &QPushButton::clicked, this, [this, run = std::move(run)] {
        if (finishEntries())
            attempt(this, {}, run);
    });
    // The last three items are the stretch, save and exit. The first command sees a count of 3 and
    // goes to 0, the second sees 4 and goes to 1, so they keep the order of adding.
    commands_->insertWidget(commands_->count() - 3, button);
}

// Stops at the first entry that is refused, boxes before grids.
bool RecordForm::finishEntries() {
    return std::all_of(boxes_.begin(), boxes_.end(), [](FieldForm* boxes) { return boxes->finishEntry(); }) &&
           std::all_of(grids_.begin(), grids_.end(), [](DataGrid* grid) { return grid->finishEntry(); });
}

void RecordForm::save() {
    // Entries come first because the questions read the record's values. The first refusal ends
    // the save with nothing stored and the window still open.
    if (!finishEntries() ||
        (record_.getsDisabled() && !mayDisable(this, record_.kind.table, record_.head())) ||
        !mayLosePrice(this, record_.head()))
        return;
    const QString twin = record_.twin();
    if (!twin.isEmpty() && !Confirm(this, twin + "\n您确信要再增加一条吗？"))
        return;
    // A plain field is sought among the boxes, then as side and column: "YP_YPDM.YPTM" leads to
    // column YPTM of grid YP_YPDM. The tab is changed before the focus, as a widget on a hidden
    // page cannot show it.
    const auto goTo = [this](const CheckFailure& failure) {
        if (FieldForm* boxes = boxesWith(failure.field)) {
            pages_->setCurrentWidget(boxes->parentWidget());
            boxes->focusBox(failure.field);
        } else if (DataGrid* grid = gridOf(failure.field.section('.', 0, 0))) {
            pages_->setCurrentWidget(grid->parentWidget());
            grid->focusCell(failure.field.section('.', 1));
        }
    };
    if (attemptChecked(
            this, {}, [this] { record_.save(); }, goTo))
        accept();
}

void RecordForm::reject() {
    // Comes before isTouched() so that a change still being typed can count. Escape and the
    // window's close button also end up here.
    finishSilently(this);
    if (!record_.isTouched() || Confirm(this, "数据还没有保存，您确信要退出吗？"))
        QDialog::reject();
}
