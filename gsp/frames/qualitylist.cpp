/*
 * A list window that is built from a QualityListKind: the kind says which commands, filters, grid
 * columns and lower pane there are, and the class supplies the handling they share. Boxes and tree
 * are turned into one Condition, read() puts it into SQL, and search() refills rows_, the Dataset
 * the main grid points to. After each search the heading is kept in searched_, so that output
 * tells what the rows were searched by and not what the boxes say by then. Commands that change
 * records go through searchAgain(), which searches anew and returns to a record by its key.
 */
#include "gsp/frames/qualitylist.h"

#include "core/rules/context.h"
#include "core/rules/rights.h"
#include "core/ui/amountbox.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/dialogs.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "core/ui/periodbar.h"
#include "gsp/frames/lookupbox.h"
#include "gsp/frames/noticeform.h"
#include "gsp/frames/qualitydetails.h"
#include "gsp/frames/qualityprint.h"
#include "masterdata/lookup/lists.h"
#include "masterdata/lookup/patterns.h"
#include "masterdata/lookup/places.h"
#include "masterdata/pickers/conditions.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QSplitter>

GridColumn wide(const char* field) {
    return {.field = field, .width = 180};
}

GridColumn moment(const char* field) {
    return {.field = field, .kind = CellKind::Moment};
}

GridColumn hidden(const char* field) {
    return {.field = field, .visible = false};
}

// "姓名：" and "姓    名：" are 姓名.
static QString plainCaption(QString caption) {
    return caption.remove(u'：').remove(u' ');
}

// The dialog of its records brings the commands with it.
static QualityListKind withCommands(QualityListKind kind) {
    // A dialog set by the kind wins over the one made from its record. Whatever dialog results
    // replaces both add and edit, while a remove set by the kind is kept. The closures hold the
    // record's address, so the record kind has to outlive the list.
    const QualityRecordKind* record = kind.record;
    if (record && !kind.dialog)
        kind.dialog = [record](QWidget* owner, Dataset* list) { return qualityForm(owner, *record, list); };
    if (kind.dialog) {
        kind.add = [dialog = kind.dialog](QWidget* owner) {
            // Without a list the dialog starts a new record. The form is still read after
            // runDialog() returns, so it must live on until then. A record that is still new was
            // not stored, and the empty QVariant tells add() so.
            const auto form = dialog(owner, nullptr);
            runDialog(*form);
            return form->record().isNew() ? QVariant() : form->record().value("ID");
        };
        kind.edit = [dialog = kind.dialog](QWidget* owner, Dataset& records) {
            runDialog(*dialog(owner, &records));
        };
    }
    if (record && !kind.remove)
        kind.remove = [record](const RowView& row) { QualityRecord::remove(*record, row); };
    return kind;
}

// "Z.RQ" is RQ in the rows that a query answers.
static QString bareColumn(const QString& column) {
    return column.section('.', -1);
}

// The order counts: rows_ needs its columns before makeFilters() and makeGrid() look for captions,
// and makeFilters() creates finder_, which is used for Enter and the focus further down.
QualityList::QualityList(QualityListKind kind, QWidget* parent)
    : QWidget(parent), kind_(withCommands(std::move(kind))) {
    setObjectName(kind_.name);
    setWindowTitle(kind_.trace.rows ? kind_.trace.caption : kind_.caption);
    rows_ = read({"1 = 0", {}}); // the columns, for their captions
    auto* commands = new CommandBar(this);
    commands->add("tbHZ", "edit-find", "汇总[&H]", [this] { search(); });
    makeRecordCommands(commands);
    makeListCommands(commands);

    auto* list = new QWidget;
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins(0, 0, 0, 0);
    column->addLayout(makeFilters());
    column->addWidget(makeGrid(), 1);
    if (kind_.groups) {
        tree_ = new GroupTree(kind_.groups, kind_.allGroups);
        connect(tree_, &GroupTree::currentItemChanged, this,
                [this] { attempt(this, {}, [this] { search(); }); });
    }
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands);
    layout->addWidget(tree_ ? besideTree(tree_, list) : list, 1);
    EnterAsTab(this, {finder_});
    if (finder_)
        finder_->setFocus();

    // The period is widened before the search, or the first rows would leave out what is older.
    if (kind_.searchesAtOnce) {
        beginWithOldest();
        search();
        onNewDay(this, [this] {
            const Period today{FormDM->BusinessDate, FormDM->BusinessDate};
            // A period entered by hand is left alone: only the one set by beginWithOldest() or the
            // single business day moves on. No search is called here, so the rows stay those of
            // the last one.
            if (period_ && (period_->period() == begun_ || period_->period() == today)) {
                period_->begin("今天"); // the user has entered no other days
                beginWithOldest();
            }
        });
    }
}

void QualityList::makeRecordCommands(CommandBar* commands) {
    if (hasConditions())
        conditions_ = commands->add("tbTJ", "view-filter", "条件[&T]", [this] { askConditions(); });
    if (kind_.add)
        commands->add("tbAdd", "list-add", "新增[&A]", [this] { add(); });
    if (kind_.edit)
        commands->add("tbEdit", "document-edit", kind_.editText, [this] { edit(); });
    if (kind_.remove)
        commands->add("tbDelete", "list-remove", "删除[&D]", [this] { remove(); });
    // commands_ gets the same order as kind_.commands, as currentChanged() pairs them by index.
    // The text function is called here with an empty row and has to cope with it.
    for (const QualityCommand& command : kind_.commands)
        commands_ << commands->add(command.name, command.icon, command.text({}),
                                   [this, command] { run(command); });
    commands->addSeparator();
}

void QualityList::makeListCommands(CommandBar* commands) {
    commands->add("tbDC", "document-export", "导出[&O]", [this] { exportRows(); });
    if (kind_.prints)
        commands->add("tbPrint", "document-print", "打印[&P]", [this] { print(); });
    if (!kind_.report.isEmpty())
        commands->add("tbPrintFormat", "document-properties", "格式[&F]",
                      [this] { designRegister(this, printed()); });
    commands->add("tbSZBL", "view-file-columns", "表栏[&B]", [this] { EditGridLayout(grid_); });
    commands->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

// --- what is searched

// Of records by all that is shown of them, of documents by what is known of their kind.
void QualityList::askConditions() {
    ConditionRequest request{.list = kind_.conditions.isEmpty() ? kind_.table : kind_.conditions,
                             .columns = {{"Z.DWBM", "Z.DWMC"}}}; // nobody knows a partner's code
    // Declared outside the block because the request keeps only its address, which must hold until
    // ChooseConditions() is done.
    Dataset own;
    if (kind_.edit) {
        const Dataset records = Dataset::ofTable(kind_.table);
        // The alias is taken from the order: "Z.RQ desc" gives "Z.", so a shown field BH is
        // searched as "Z.BH". An order without a dot gives no prefix. Where it has dots, the alias
        // must therefore be the first thing in it.
        const QString source = kind_.order.contains('.') ? kind_.order.section('.', 0, 0) + "." : QString();
        for (const GridColumn& shown : kind_.columns)
            if (records.has(shown.field)) {
                Column column = records.column(shown.field);
                column.caption = grid_->caption(shown.field);
                own.addColumn(column);
                request.columns[shown.field] = source + shown.field;
            }
        request.rows = &own;
    }
    // Without an answer the earlier conditions stay. New ones take effect with the next search.
    if (const auto asked = ChooseConditions(this, request))
        asked_ = *asked;
    showOn(conditions_, asked_);
}

// What waits for somebody is shown however old it is.
void QualityList::beginWithOldest() {
    // Here the date and the where clause are used on kind_.table alone, without kind_.select, so
    // their names must be valid there too, and the where clause must not be empty.
    const QVariant oldest =
        period_ ? FormDM->MainConnection->value(
                      QString("select min(%1) from %2 where %3").arg(kind_.date, kind_.table, kind_.where))
                : QVariant();
    // With business date 10 March and the oldest record of 3 March the period becomes 3 to 10
    // March. If there are no records, or none older than the business date, the period stays as it
    // is and so does begun_.
    if (const QDate day = oldest.toDate(); day.isValid() && day < FormDM->BusinessDate)
        period_->setPeriod(begun_ = {day, FormDM->BusinessDate});
}

// The department box is made before the filters that are not required, because a filter with names
// reads it as soon as it is added. Such a filter thus needs a kind with a department and cannot be
// a required one.
QLayout* QualityList::makeFilters() {
    auto* rows = new QVBoxLayout;
    auto* row = new QHBoxLayout;
    rows->addLayout(row);
    for (const QualityFilter& filter : kind_.filters)
        if (filter.required) // comes first, as nothing is searched without it
            addFilter(row, filter);
    if (!kind_.date.isEmpty()) {
        period_ = new PeriodBar(
            (kind_.dateCaption.isEmpty() ? rows_.column(bareColumn(kind_.date)).caption : kind_.dateCaption) +
            "：");
        if (kind_.period != PeriodNames().first())
            period_->choose(kind_.period);
        period_->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Preferred);
        row->addWidget(period_);
    }
    if (!kind_.department.isEmpty()) {
        department_ = new ChoiceBox;
        department_->setObjectName("DBLookupComboboxEh_BM");
        department_->setChoices(
            choicesOf(LoadDepartmentList({.withSections = kind_.withSections, .all = true})));
        // departmentNames() takes "%" to mean that no single department is chosen.
        department_->setValue("%");
        department_->setMinimumContentsLength(10);
        row->addWidget(new QLabel(kind_.departmentCaption + "："));
        row->addWidget(department_);
    }
    // Required filters count here although they stay in the first row: of four filters, one of
    // them required, three go to the second row, together with the finder and the switch.
    if (kind_.filters.size() > 3) { // more than a small screen has room for beside the period
        row->addStretch();
        row = new QHBoxLayout;
        rows->addLayout(row);
    }
    for (const QualityFilter& filter : kind_.filters)
        if (!filter.required)
            addFilter(row, filter);
    if (!kind_.found.isEmpty())
        addFinder(row);
    if (!kind_.other.select.isEmpty())
        addSwitch(row);
    row->addStretch();
    return rows;
}

void QualityList::addSwitch(QHBoxLayout* row) {
    switch_ = new QCheckBox(kind_.other.text);
    switch_->setObjectName("CheckBox1");
    row->addWidget(switch_);
}

// False also while there is no switch, which the constructor relies on: it calls read() before
// makeFilters().
bool QualityList::isSwitched() const {
    return switch_ && switch_->isChecked();
}

// The first property that is set decides on the box: side by side, look-up, names, choices, else
// plain text. Each branch leaves a closure in filter.value, so that condition() and
// missingFilter() need not know the kind of box. An empty value means that the filter is not used.
void QualityList::addFilter(QHBoxLayout* row, const QualityFilter& is) {
    Filter filter{.is = is, .box = nullptr, .value = {}};
    // Offered choices get an empty one in front, shown as 全部. Fixed choices are taken as they are,
    // so a kind that wants such an entry lists it itself.
    const QList<Choice> choices = is.offered ? QList<Choice>{{"", "全部"}} + is.offered() : is.choices;
    if (is.sideBySide) {
        auto* box = new ChoiceRow(choices);
        // This box searches as soon as it is changed; the others wait for the search command.
        connect(box, &ChoiceRow::valueChanged, this, [this] { attempt(this, {}, [this] { search(); }); });
        filter.value = [box] { return box->value(); };
        filter.box = box;
    } else if (is.lookUp) {
        auto* box = new LookUpBox(is.lookUp);
        filter.value = [box] { return box->code(); };
        filter.box = box;
    } else if (is.names) {
        auto* box = new QComboBox;
        box->setEditable(true);
        box->setCompleter(nullptr); // a longer name may begin like the one that is meant
        box->setMinimumWidth(90);
        // Refills the names whenever another department is chosen. What was typed is put back,
        // since clear() empties the edit line as well.
        const auto offer = [this, box, names = is.names] {
            const QString typed = box->currentText();
            box->clear();
            box->addItems(names(department_->value()));
            box->setEditText(typed);
        };
        offer();
        connect(department_, &ChoiceBox::valueChanged, this, [this, offer] { attempt(this, {}, offer); });
        filter.value = [box] { return box->currentText().trimmed(); };
        filter.box = box;
    } else if (!choices.isEmpty()) {
        auto* box = new ChoiceBox;
        box->setChoices(choices);
        box->setMinimumContentsLength(8);
        box->setValue({});
        filter.value = [box] { return box->value(); };
        filter.box = box;
    } else {
        auto* box = new WholeBox;
        box->setClearButtonEnabled(true);
        box->setMaximumWidth(160);
        filter.value = [box] { return box->text().trimmed(); };
        filter.box = box;
    }
    filter.box->setObjectName(is.name);
    row->addWidget(new QLabel(is.caption));
    row->addWidget(filter.box);
    filters_.push_back(std::move(filter));
}

// Gives the first required filter that is empty, or null if a search may go ahead. The pointer
// leads into filters_ and must not be kept while filters are being added.
const QualityList::Filter* QualityList::missingFilter() const {
    for (const Filter& filter : filters_)
        if (filter.is.required && filter.value().isEmpty())
            return &filter;
    return nullptr;
}

Condition QualityList::departments(const QString& column) const {
    return department_ ? ofOwnDepartments(column, department_->value()) : Condition();
}

// Each part brings its SQL together with its values. They are bound to the question marks by
// position, so the two must be added in the same order.
Condition QualityList::condition() const {
    Condition all{kind_.where, {}};
    if (period_) {
        // The brackets keep "or ... is null" from loosening the conditions beside it. If the
        // period gives no condition, undated records are not shut out and nothing needs adding.
        Condition within = period_->condition(kind_.date);
        if (kind_.undatedToo && !within.sql.isEmpty())
            within.sql = "(" + within.sql + " or " + kind_.date + " is null)";
        all += within;
    }
    all += departments(isSwitched() ? kind_.other.department : kind_.department);
    if (tree_)
        all += tree_->condition();
    for (const Filter& filter : filters_)
        if (const QString value = filter.value(); value.isEmpty())
            continue;
        else if (filter.is.condition)
            all += filter.is.condition(value, departments("BMBM"));
        else {
            // For a column PM this gives "PM = ?" or "PM like ? escape '!'". For a person the %1
            // is left open and the column is handed to ofPerson() along with the form.
            const QString form = filter.is.whole ? "%1 = ?" : "%1 like ? escape '!'";
            const QVariant sought = filter.is.whole ? value : containing(value);
            all += filter.is.isPerson ? ofPerson(filter.is.column, form, sought)
                                      : Condition{form.arg(filter.is.column), {sought}};
        }
    all += asked_;
    return all;
}

// The where and order clauses are appended, so a kind's select must contain neither at its end.
// The same order is used with the switch on, so its columns must exist in both selects.
Dataset QualityList::read(const Condition& where) const {
    QString sql = kind_.select.isEmpty() ? "select * from " + kind_.table : kind_.select;
    if (isSwitched())
        sql = kind_.other.select;
    if (!where.sql.isEmpty())
        sql += " where " + where.sql;
    return namingPartners(
        FormDM->MainConnection->select(sql + " order by " + kind_.order, where.values, kind_.table));
}

void QualityList::search() {
    // An unmet required filter ends the search before anything is read: the user is told its
    // caption, the focus goes to its box, and the old rows remain.
    if (const Filter* missing = missingFilter()) {
        CheckFilled(this, {}, plainCaption(missing->is.caption));
        missing->box->setFocus();
        return;
    }
    // A kind that gives a refusal text cannot be searched by partner name; the text is shown if
    // the conditions mention DWMC. With an empty text the search goes on.
    const QString& refusal = isSwitched() ? kind_.other.partnerRefusal : kind_.partnerRefusal;
    if (WarnIf(this, !refusal.isEmpty() && asked_.sql.contains("DWMC"), refusal))
        return;
    const WaitCursor wait;
    // Filled and filtered apart from rows_, so that if the query throws, the rows and heading of
    // the last search still belong together. The fresh Dataset also needs the finder's filter set,
    // as the text in the finder may still be there.
    Dataset rows = read(condition());
    rows.setFilter(finderFilter());
    if (!rows.isEmpty())
        rows.setCurrent(rows.at(0));
    rows_ = rows;
    // True only if the switch has changed since the last search. The swap then puts the other
    // caption on the partner column and keeps the present one in otherPartner_, so switching back
    // restores it.
    if (std::exchange(isSwitched_, isSwitched()) != isSwitched())
        grid_->changeColumn("DWMC", [this](GridColumn& column) { std::swap(column.caption, otherPartner_); });
    // The traced rows belonged to a record of the earlier search, so they are fetched again for no
    // record.
    if (kind_.trace.rows)
        traced_ = kind_.trace.rows({});
    searched_ = heading();
    currentChanged();
}

// Without a required filter it does nothing and shows no message, unlike search(). An empty key
// goes to the last row; a key that is no longer found leaves the current row as renew() has set
// it.
void QualityList::searchAgain(const QVariant& key) {
    if (missingFilter())
        return;
    grid_->renew([this] { search(); }, {kind_.key});
    if (key.toString().isEmpty())
        rows_.setCurrentAt(rows_.count() - 1);
    else if (const Row wanted = rows_.find({{kind_.key, key}}))
        rows_.setCurrent(wanted);
    currentChanged();
}

// --- what is found among the rows at hand

void QualityList::addFinder(QHBoxLayout* row) {
    finder_ = new WholeBox;
    finder_->setObjectName("Edit_FilterContent");
    finder_->setClearButtonEnabled(true);
    finder_->setMaximumWidth(200);
    // Enter selects the text, so that the next entry replaces it.
    connect(finder_, &QLineEdit::returnPressed, finder_, &QLineEdit::selectAll);
    connect(finder_, &QLineEdit::textChanged, this, [this] { grid_->setFilter(finderFilter()); });
    row->addWidget(new QLabel("过滤(F1)："));
    row->addWidget(finder_);
}

// Gives an empty function when there is nothing to filter by. Otherwise columns and text are
// copied, so the filter does not change until it is set anew, which each change of the text does.
std::function<bool(const RowView&)> QualityList::finderFilter() const {
    if (!finder_ || finder_->text().isEmpty())
        return {};
    return [columns = kind_.found, text = finder_->text()](const RowView& row) {
        return std::any_of(columns.begin(), columns.end(), [&](const QString& column) {
            const QString value = row.text(column);
            // With "12" typed, the code 1203 is found but 3012 is not, whereas a name may have the
            // 12 anywhere.
            return column.endsWith("BM") ? value.startsWith(text, Qt::CaseInsensitive) // a code
                                         : value.contains(text, Qt::CaseInsensitive);
        });
    };
}

void QualityList::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_F1 && finder_)
        finder_->setFocus(Qt::ShortcutFocusReason);
    else
        QWidget::keyPressEvent(event);
}

// --- records

QWidget* QualityList::makeGrid() {
    // The grid keeps the address of rows_, so a search must assign to that object and not put
    // another in its place.
    grid_ = new DataGrid(&rows_, {kind_.columns.begin(), kind_.columns.end()});
    grid_->setObjectName("DBGridEh1");
    if (kind_.edit)
        grid_->activated = [this](const Row&, const QString&) { edit(); };
    LoadGridLayout(grid_, kind_.name);
    grid_->moved = [this] { currentChanged(); };
    // The first column is named here, so a kind with sums needs at least one column.
    if (!kind_.sums.isEmpty())
        grid_->setFooter(kind_.columns.first().field, kind_.sums);
    // Details come before a trace if the kind has both; with neither the grid fills the window
    // alone.
    if (!kind_.details.isEmpty())
        details_ = new QualityDetails(kind_.details);
    else if (!kind_.trace.rows)
        return grid_;

    auto* halves = new QSplitter(Qt::Vertical);
    halves->addWidget(grid_);
    halves->addWidget(details_ ? details_ : makeTrace());
    halves->setSizes({300, 200});
    return halves;
}

// Needs grid_ to exist, as it takes over its activation: opening a row then shows what is traced
// for it, in place of edit(). The empty call comes first because the lower grid takes its columns
// from the answer, which must therefore have them even without a record.
QWidget* QualityList::makeTrace() {
    const QualityListKind::Trace& is = kind_.trace;
    traced_ = is.rows({});
    QList<GridColumn> columns;
    for (const Column& column : traced_.columns())
        columns.append({.field = column.name});
    auto* grid = new DataGrid(&traced_, columns);
    grid->setObjectName("DBGridEh2");
    grid_->activated = [this](const Row& record, const QString&) { traced_ = kind_.trace.rows(record); };

    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel(is.caption + "　" + is.hint), 1);
    addButton(row, "tbDC2", "导出",
              [this, grid, is] { exportRegister(this, printed(*grid, is.caption, is.report)); });
    addButton(row, "tbPrint2", "打印",
              [this, grid, is] { printRegister(this, printed(*grid, is.caption, is.report)); });
    addButton(row, "tbPrintFormat2", "格式",
              [this, grid, is] { designRegister(this, printed(*grid, is.caption, is.report)); });
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addLayout(row);
    layout->addWidget(grid, 1);
    return page;
}

// Brings the details and the command texts in line with the current row. Without a row the details
// are opened with an empty key and the commands keep their last texts.
void QualityList::currentChanged() {
    const RowView record = rows_.current();
    if (details_)
        details_->open(record ? record.value(kind_.key) : QVariant());
    for (int i = 0; record && i < commands_.size(); ++i) {
        const QString text = kind_.commands[i].text(record);
        commands_[i]->setText(text);
        // The key follows the text: one with "&S" in it answers to Alt+S, even if the text before
        // had another letter.
        commands_[i]->setShortcut(QKeySequence::mnemonic(text));
    }
}

void QualityList::add() {
    // Only for kinds without a record description is the right checked at this point.
    if (!kind_.record && !mayDo("Add"))
        return;
    // Remembered for the case that nothing is added, so that the user returns to the same row.
    const QVariant here = rows_.current() ? rows_.current().value(kind_.key) : QVariant();
    const QVariant added = kind_.add(this);
    searchAgain(added.toString().isEmpty() ? here : added);
    // The new record may not meet the conditions of the search and so be absent from the rows.
    if (!added.toString().isEmpty() && !rows_.find({{kind_.key, added}})) {
        rows_.setCurrent(RowView()); // or the next command would mean another one
        currentChanged();
    }
}

void QualityList::edit() {
    const Row record = rows_.current();
    if (!record)
        return;
    const QVariant key = record.value(kind_.key); // the window may go on to other records
    // The dialog gets rows_ itself and may move its current row, so afterwards the list returns to
    // the record that was opened first.
    kind_.edit(this, rows_);
    searchAgain(key);
}

void QualityList::remove() {
    const Row record = rows_.current();
    // Its result is not looked at, so a check can prevent the removal only by throwing. It runs
    // before the right is checked and the question asked.
    if (record && kind_.checkRemoval)
        kind_.checkRemoval(record);
    if (!record || !mayDo("Delete") || !Confirm(this, kind_.removalQuestion))
        return;
    // The record goes first: if that throws, its row stays in the list. The row is then taken out
    // without a new search, and acceptChanges() keeps the Dataset from holding it as a change
    // still to be made.
    kind_.remove(record);
    rows_.remove(record);
    rows_.acceptChanges();
    currentChanged();
}

void QualityList::run(const QualityCommand& command) {
    const Row record = rows_.current();
    const QVariant key = record ? record.value(kind_.key) : QVariant();
    // Such a command works on the chosen department and needs no current record, but it does need
    // a kind with a department box.
    if (command.runForDepartment) {
        const int before = rows_.count();
        command.runForDepartment(this, department_->value());
        searchAgain(key);
        // If there were 5 rows and now there are 7, row 6, counted from 0, becomes current. This
        // finds a new record only where the kind's order puts new ones last.
        if (rows_.count() > before) // those that it has made
            rows_.setCurrentAt(rows_.count() - 1);
        return currentChanged();
    }
    if (!record)
        return;
    command.run(this, record);
    searchAgain(key);
}

// A kind that names no document right allows every action here.
bool QualityList::mayDo(const QString& action) {
    return kind_.documentRight.isEmpty() || !LacksDocumentRight(this, kind_.documentRight, action);
}

// --- output

void QualityList::exportRows() {
    // Before the first search there is nothing to put out, and the command ends without a message.
    if (searched_ && mayDo("Export"))
        exportRegister(this, printed());
}

void QualityList::print() {
    if (searched_ && mayDo("Print"))
        printRegister(this, printed());
}

QualityPrint QualityList::printed() const {
    return printed(*grid_, kind_.caption, kind_.report);
}

QualityPrint QualityList::printed(const DataGrid& grid, const QString& caption, const QString& report) const {
    // The format command may come before any search, and then the present choice serves as
    // heading. The finder's text is read now in either case, because it narrows the rows at once
    // and not only with a search.
    Heading about = searched_ ? *searched_ : heading();
    if (finder_)
        about.name("过滤", finder_->text());
    return {
        .grid = grid, .caption = caption, .report = report, .pageHeader = about.text, .named = about.named};
}

// An empty value is still entered in named, but left out of the text. Parts are set four spaces
// apart, and trimmed() drops those before the first one.
void QualityList::Heading::name(const QString& what, const QString& value) {
    named[what] = value;
    if (!value.isEmpty())
        text = (text + "    " + what + ":" + value).trimmed();
}

// Whose rows are found.
QString QualityList::departmentNames() const {
    // Reads department_ without a check, so it may be called only where that box exists, as
    // heading() makes sure.
    if (department_->value() != "%")
        return LookupName("BM_BM", department_->value());
    const QString own = ownDepartments();
    return own.isEmpty() ? "全部" : own;
}

// What is chosen now. The rows at hand are those of the last search.
QualityList::Heading QualityList::heading() const {
    Heading about;
    if (period_) {
        // The type of the date column decides whether the period's ends are written as for a
        // DateTime. This part has to stay first, as it assigns named and text as a whole and would
        // wipe out earlier entries.
        const auto [from, to] =
            periodTexts(period_->period(), rows_.column(bareColumn(kind_.date)).type == FieldType::DateTime);
        about.named = {{"起始日期", from}, {"截止日期", to}};
        about.text = "日期范围:" + from + "至" + to;
    }
    if (department_)
        about.name("部门", departmentNames());
    if (tree_ && !tree_->group().isEmpty())
        about.name(kind_.allGroups, tree_->currentItem()->text(0));
    for (const Filter& filter : filters_) {
        QString text = filter.value();
        // The value of a list or look-up box can be a code, so the text the user sees is taken
        // from the box.
        if (const auto* list = qobject_cast<QComboBox*>(filter.box))
            text = list->currentText().trimmed();
        else if (const auto* found = dynamic_cast<LookUpBox*>(filter.box))
            text = found->name();
        about.name(plainCaption(filter.is.caption), text);
    }
    about.name("条件", asked_.text);
    return about;
}
