/*
 * Builds a report window from a ReportDefinition: commands, filters, side tree and lists, search
 * line and grid. request() collects what these hold, run() lets the definition make rows from it
 * and keeps it in asked_, and arrange() ranks, hides and orders them. Titles, page texts and paper
 * describe asked_, since the boxes may have changed after the run. Changes of a filter, the tree
 * or a list pass through filterChanged(), which refills what depends on them. wasRun_ holds back
 * printing and export until there are rows from a run.
 */
#include "reportframe/reportform.h"

#include "core/data/catalogue.h"
#include "core/print/layouts.h"
#include "core/print/printing.h"
#include "core/print/tableprint.h"
#include "core/rules/context.h"
#include "core/rules/names.h"
#include "core/rules/rights.h"
#include "core/rules/rounding.h"
#include "core/ui/busy.h"
#include "core/ui/choicebox.h"
#include "core/ui/commandbar.h"
#include "core/ui/datebox.h"
#include "core/ui/excelexport.h"
#include "core/ui/forms.h"
#include "core/ui/gridlayout.h"
#include "core/ui/gridprint.h"
#include "core/ui/messages.h"
#include "core/ui/newday.h"
#include "core/ui/periodbar.h"
#include "core/ui/searchrow.h"
#include "core/ui/windows.h"
#include "masterdata/pickers/conditions.h"
#include "reportframe/chart.h"
#include "reportframe/placetree.h"

#include <QAction>
#include <QBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QShortcut>
#include <QSplitter>

#include <cmath>

namespace {

// The first is the field under which filters_ keeps the chosen ranking, the second the column that
// rankRows() fills with the ranks.
const QString ranking = "RadioGroup1", rankField = "IsMC";

// Captions fill their line, "部    门：", and stand over their choices without a colon.
QString named(QString caption, const QString& text) {
    // "部    门：" with "总店" becomes "部门：总店"; a caption without a colon gets one.
    caption.remove(' ');
    return caption + (caption.endsWith("：") ? "" : "：") + text;
}

QWidget* sideBySide(QWidget* side, int width, QWidget* report) {
    auto* halves = new QSplitter;
    halves->addWidget(side);
    halves->addWidget(report);
    // Only the report grows with the window; the side keeps its width until the user moves the
    // handle.
    halves->setStretchFactor(1, 1);
    halves->setSizes({width, 1000});
    return halves;
}

Dataset firstOf(const Dataset& rows, int most) {
    Dataset first(rows.columns());
    for (int i = 0; i < std::min(most, rows.count()); ++i)
        first.append().copyFrom(rows.at(i));
    return first;
}

// What the description says about a column's right holds for print formats and charts, too.
Dataset withRights(Dataset rows, const QList<GridColumn>& columns) {
    // Names are compared without regard to case. A column that the description doesn't mention
    // keeps the right it came with.
    rows.describe([&](Column& column) {
        for (const GridColumn& is : columns)
            if (is.field.compare(column.name, Qt::CaseInsensitive) == 0)
                column.see = is.rightToSee(column);
    });
    return rows;
}

// A total has 0 in Sort. Rows without that column are all ordinary ones, so it is tested for
// first.
bool isTotal(const RowView& row) {
    return row.has("Sort") && row.integer("Sort") == 0;
}

// Members named with their addresses. Who bought without his card stands where the name of walk-in customers
// would.
bool namesMembers(const Dataset& rows) {
    // Rows of documents have the customer in DWBM and DWMC; a list of customers has its own BM and
    // MC.
    const bool ofDocuments = rows.has("DWBM");
    const QString code = ofDocuments ? "DWBM" : "BM", name = ofDocuments ? "DWMC" : "MC";
    const Dataset customers =
        FormDM->MainConnection->selectMany("select BM, MC, DWLX from BM_WLDW where DWLX in (3, 4)");
    // The rows in here are views of customers, which has to live as long as the hash.
    QHash<QString, RowView> byCode;
    for (int i = 0; i < customers.count(); ++i)
        byCode.insert(customers.at(i).text("BM"), customers.at(i));
    const PresentNames names("BM_WLDW");
    for (int i = 0; i < rows.count(); ++i) {
        const QString bought = rows.at(i).text(code);
        // A customer of DWLX 3 counts at once. One of DWLX 4 counts only if the name in the row
        // comes out different from the customer's own.
        if (const RowView customer = byCode.value(bought);
            customer &&
            (customer.integer("DWLX") == 3 || customer.text("MC") != names.of(rows.at(i).text(name), bought)))
            return true;
    }
    return false;
}

// They leave the program only with those who may print and export members.
bool keepsMembers(ReportForm& form) {
    // The cheap questions come first: without an address column on screen, or with the right,
    // neither the report is built nor the database asked. LacksRight() stands last, so it is
    // reached only when members are really named.
    const bool hasAddresses = std::ranges::any_of(
        QStringList{"DZ", "DH", "SJ"}, [&](const QString& field) { return form.grid()->isShown(field); });
    return hasAddresses && !hasOtherRight("HY_DY_DC") && namesMembers(form.report().lines) &&
           LacksRight(&form, "HY_DY_DC");
}

ReportDefinition withoutHiddenRankings(ReportDefinition report) {
    // The value of a ranking is the name of its column, so empty rows are enough to look up
    // whether the user may see it. Otherwise the order would give away a hidden amount.
    const Dataset rows = emptyRows(report.columns);
    report.rankings.removeIf([&](const Choice& ranking) { return !maySee(rows.column(ranking.value)); });
    return report;
}

} // namespace

// rows_ is made from is_, so the class has to declare is_ before it. Filters are built ahead of
// the tree and the lists, and request() leaves out those that don't exist yet.
ReportForm::ReportForm(ReportDefinition definition, QWidget* parent)
    : QWidget(parent), is_(withoutHiddenRankings(std::move(definition))),
      rows_(is_.firstRows ? is_.firstRows() : emptyRows(is_.columns)) {
    setObjectName(is_.name);
    setWindowTitle(is_.caption);
    // The form deletes itself when closed, so a pointer to it is good only while the window is
    // open.
    setAttribute(Qt::WA_DeleteOnClose);
    makeCommands();

    auto* report = new QWidget;
    auto* column = new QVBoxLayout(report);
    column->setContentsMargins(0, 0, 0, 0);
    if (QWidget* filters = makeFilters())
        column->addWidget(filters);
    if (QWidget* search = makeSearch())
        column->addWidget(search);
    column->addWidget(makeGrid(), 2);
    // The search line stands above the grid and is made before it, so it learns of its grid here.
    if (search_)
        search_->list = grid_;
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(commands_);
    // Each step wraps what was built before, so a report with both has the lists outermost, then
    // the tree, then the report.
    if (is_.tree)
        report = sideBySide(makeTree(), 190, report);
    if (!is_.lists.isEmpty())
        report = sideBySide(makeLists(), 290, report);
    layout->addWidget(report, 1);
    EnterAsTab(this);
    if (QWidget* search = lists_.isEmpty() ? static_cast<QWidget*>(search_) : lists_.first())
        search->setFocus();
    // Last, so that the definition's hook finds every part of the window in place.
    if (is_.opened)
        is_.opened(*this);
}

ReportForm::~ReportForm() = default;

void ReportForm::makeCommands() {
    commands_ = new CommandBar(this);
    if (!is_.asksNothing)
        commands_->add("tbHZ", "view-refresh", "汇总[&H]", [this] { run(); });
    if (is_.chart)
        commands_->add("tbChart", "office-chart-bar", "图表[&C]",
                       [this] { showChart(this, *is_.chart, rows_); });
    if (!is_.conditionList.isEmpty())
        conditionCommand_ = commands_->add("tbTJ", "view-filter", "条件[&T]", [this] {
            // The public conditions are offered with the rows on screen and with DJID standing for
            // Z.ID; any other list goes by its name alone.
            const ConditionRequest offered =
                is_.conditionList == publicConditions
                    ? ConditionRequest{.rows = &rows_, .columns = {{"DJID", "Z.ID"}}}
                    : ConditionRequest{.list = is_.conditionList};
            if (const auto chosen = ChooseConditions(this, offered))
                setConditions(*chosen);
        });
    // The lambda copies the command, as the loop variable is gone when the button is pressed.
    for (const ReportCommand& command : is_.commands)
        commands_->add(command.name, command.icon, command.text, [this, command] { command.run(*this); });
    commands_->add("tbDC", "document-export", "导出[&O]", [this] { exportRows(); });
    commands_->add("tbPrint", "document-print", "打印[&P]", [this] { print(); });
    if (!is_.printCode.isEmpty())
        commands_->add("tbPrintFormat", "document-edit", "格式[&G]", [this] { designFormat(); });
    // Two buttons with Alt+B would make the key ambiguous, so the layout button gives way to a
    // command of the report.
    const bool keyIsTaken = std::ranges::any_of(
        is_.commands, [](const ReportCommand& command) { return command.text.contains("&B"); });
    if (is_.ownLayout)
        commands_->add("tbBL", "view-table-of-contents-ltr", keyIsTaken ? "表栏" : "表栏[&B]",
                       [this] { EditGridLayout(grid_); });
    commands_->add("tbExit", "application-exit", "退出[&E]", [this] { closeWindow(this); });
}

void ReportForm::setConditions(const ChosenCondition& conditions) {
    // Takes effect with the next run, when request() picks it up; the rows on screen stay as they
    // are.
    conditions_ = conditions;
    if (conditionCommand_)
        showOn(conditionCommand_, conditions);
}

// --- filters

// The boxes of the filters, each with its column in the row that they fill.
QList<QList<FieldBox>> ReportForm::describeFilters() {
    // Besides describing the boxes this makes the period bar or the date box and adds the columns
    // of filters_, so it must run just once and before a row is appended.
    QList<QList<FieldBox>> lines;
    // What was found yesterday doesn't stay under today's date.
    const auto forget = [this] {
        rows_ = is_.firstRows ? is_.firstRows() : Dataset(rows_.columns());
        setRun(false);
    };
    if (!is_.period.isEmpty()) {
        period_ = new PeriodBar("");
        period_->begin(is_.period);
        period_->movedOn = forget;
        lines << QList<FieldBox>{{.caption = "日期范围：", .span = 2, .widget = period_}};
    } else if (!is_.closingDate.isEmpty()) {
        closingDate_ = new DateBox;
        closingDate_->setObjectName("DateTimePicker1");
        closingDate_->setDate(FormDM->BusinessDate);
        closingDate_->setMaximumWidth(140);
        // The date moves on only if it still stands on the day that has ended; one that the user
        // chose stays. The exchange happens either way, so day is right for the next change.
        onNewDay(this, [this, forget, day = FormDM->BusinessDate]() mutable {
            if (closingDate_->date() != std::exchange(day, FormDM->BusinessDate))
                return;
            closingDate_->setDate(FormDM->BusinessDate);
            forget();
        });
        lines << QList<FieldBox>{{.caption = is_.closingDate, .widget = closingDate_}};
    }
    for (qsizetype line = 0; line < is_.filters.size(); ++line) {
        if (line == lines.size())
            lines << QList<FieldBox>();
        for (const ReportFilter& filter : is_.filters[line]) {
            lines[line] << filter.box;
            // The preset becomes the column's default, so the appended row starts with it. Number
            // filters get the limits "0..", which keep out what is below zero.
            filters_.addColumn({.name = filter.box.field,
                                .type = filter.type,
                                .defaultValue = filter.preset,
                                .limits = filter.type == FieldType::Text ? "" : "0.."});
            if (!filter.box.nameField.isEmpty())
                filters_.addColumn({filter.box.nameField});
        }
    }
    if (!is_.rankings.isEmpty()) {
        // The last ranking is the plain order by code, see arrange(), so a new window starts
        // unranked.
        filters_.addColumn({.name = ranking, .defaultValue = is_.rankings.last().value});
        lines << QList<FieldBox>{{.field = ranking,
                                  .caption = "排行榜类型：",
                                  .kind = FieldKind::Radio,
                                  .span = 4,
                                  .choices = is_.rankings}};
    }
    return lines;
}

QWidget* ReportForm::makeFilters() {
    const QList<QList<FieldBox>> lines = describeFilters();
    if (lines.isEmpty())
        return nullptr;
    // Appended after the columns are complete, so that each gets its default. request(), follow()
    // and nameOf() read this one row.
    filters_.setCurrent(filters_.append());
    boxes_ = new FieldForm(&filters_, lines);
    boxes_->entryRule = [this](const Row& row, const QString& field, const QString& text) {
        return findRecord(row, field, text);
    };
    boxes_->changed = [this](const QString& field) { filterChanged(field); };
    boxes_->buttonPressed = [this](const QString& field) { chooseRecord(field); };
    // Fills or closes the dependent boxes for the presets before the user sees them.
    for (const Column& column : filters_.columns())
        follow(column.name);
    return boxes_;
}

// Returns a pointer into is_, or null for a field that no filter has, such as that of the ranking,
// the tree or a list.
const ReportFilter* ReportForm::filter(const QString& field) const {
    for (const auto& line : is_.filters)
        for (const ReportFilter& filter : line)
            if (filter.box.field == field)
                return &filter;
    return nullptr;
}

// Fills the lists that depend on a filter.
void ReportForm::follow(const QString& field) {
    // Goes down the chain of dependent filters by calling itself, so filters must not follow each
    // other in a circle.
    const ReportRequest now = request();
    for (const auto& line : is_.filters)
        for (const ReportFilter& filter : line)
            if (filter.follows == field) {
                // With the department at "%" the storehouse box is locked and keeps its preset;
                // with "01" it opens with the storehouses of 01. The employee filter opens in both
                // cases.
                const bool open = filter.openForAll || now.isLimited(field);
                if (open)
                    boxes_->setChoices(filter.box.field, filter.choices(now.value(field)));
                boxes_->setReadOnly(filter.box.field, !open);
                // The old value may not exist in the new list, so the preset replaces it before
                // the filters below are filled from it.
                filters_.current().set(filter.box.field, filter.preset);
                follow(filter.box.field);
            }
}

void ReportForm::filterChanged(const QString& field) {
    // Lists first, then dependent boxes, then the definition's hook, which may rely on both.
    try {
        for (qsizetype i = 0; i < lists_.size(); ++i)
            if (lists_[i]->is().field == field)
                readListsFrom(i + 1);
        follow(field);
        if (is_.changed)
            is_.changed(*this, field);
    } catch (const Failure&) { // or the batches of another drug would stay
        // Remembered so that run() tries again before it reads rows. The failure is passed on for
        // the user to see.
        if (!unfollowed_.contains(field))
            unfollowed_ << field;
        throw;
    }
    unfollowed_.removeAll(field);
    // The ranking and the row filter work on rows already read, so they act at once without a new
    // run. After a change of ranking alone the filter stays on while the ranks are given.
    if (wasRun_ && (field == ranking || (is_.rowFilter && field == is_.rowFilter->field)))
        arrange(field != ranking);
}

// Turns typed text into the code that the row keeps and writes the name beside it. Filters without
// a find take the text as it is, and an empty text empties code and name without a search.
EntryResult ReportForm::findRecord(const Row& row, const QString& field, const QString& text) {
    const ReportFilter* is = filter(field);
    if (!is || !is->find)
        return text;
    const auto found = text.isEmpty() ? CodeName() : is->find(this, text);
    if (!found)
        return refused;
    row.set(is->box.nameField, found->name);
    return found->code;
}

void ReportForm::chooseRecord(const QString& field) {
    // A box with a button needs a filter with a pick, which is called here untested.
    const ReportFilter* is = filter(field);
    if (const auto chosen = is->pick(this)) {
        ask(field, chosen->code, chosen->name);
        // ask() sets the values and the boxes that follow; this adds the lists and the
        // definition's hook.
        filterChanged(field);
    }
}

// What the box of a filter shows.
QString ReportForm::nameOf(const ReportFilter& filter) const {
    const RowView row = filters_.current();
    if (!filter.box.nameField.isEmpty())
        return row.text(filter.box.nameField);
    const QString value = row.text(filter.box.field);
    if (value == "%" && !filter.all.isEmpty())
        return filter.all;
    // Read from the box and not from the description, since follow() and offer() may have given it
    // other choices. "01 总店" loses its code and becomes "总店".
    if (const auto* list = qobject_cast<QComboBox*>(boxes_->box(filter.box.field))) {
        const QString text = list->currentText(); // "01 总店"
        return (text.startsWith(value + " ") ? text.mid(value.size()) : text).trimmed();
    }
    // Radio choices have their texts in the description; a value that isn't among them is shown as
    // it is.
    const auto chosen = std::ranges::find(filter.box.choices, value, &Choice::value);
    return chosen == filter.box.choices.end() ? value : chosen->text;
}

ReportRequest ReportForm::request() const {
    ReportRequest request{.period = period_ ? period_->period() : Period(),
                          .conditions = conditions_,
                          .conditionText = conditions_.text};
    // A closing date travels as a period of one day.
    if (closingDate_) {
        request.period = {closingDate_->date(), closingDate_->date()};
    }
    const RowView row = filters_.current();
    for (const Column& column : filters_.columns())
        request.values.insert(column.name, row.text(column.name));
    for (const auto& line : is_.filters)
        for (const ReportFilter& filter : line) {
            const QString& field = filter.box.field;
            // The box of a filter that is switched off still shows its old value, so the preset is
            // sent in its place. Without a name it doesn't appear on paper either.
            if (switchedOff_.contains(field))
                request.values.insert(field, filter.preset);
            else
                request.names.insert(field, nameOf(filter));
            // Here "all" means just what the user may see, and the request says so.
            if (!filter.all.isEmpty() && request.names.value(field) == filter.all)
                request.partly << field;
        }
    // Tree and lists come after the boxes, so their values win if they share a field with one.
    if (tree_) {
        request.values.insert(is_.tree->field, tree_->place());
        request.names.insert(is_.tree->field, tree_->placeName());
    }
    for (const SideList* list : lists_) {
        request.values.insert(list->is().field, list->key());
        request.names.insert(list->is().field, list->label());
    }
    return request;
}

// Sets a value from code, as if the user had chosen it, but without the definition's hook. The
// field must belong to a list or to a filter.
void ReportForm::ask(const QString& field, const QString& value, const QString& name) {
    for (qsizetype i = 0; i < lists_.size(); ++i)
        if (lists_[i]->is().field == field) {
            // The lists below show what belongs to the chosen row, so they are read again.
            lists_[i]->choose(value);
            return readListsFrom(i + 1);
        }
    const Row row = filters_.current();
    row.set(field, value);
    if (const QString nameField = filter(field)->box.nameField; !nameField.isEmpty())
        row.set(nameField, name);
    follow(field);
}

void ReportForm::offer(const QString& field, const QList<Choice>& choices) {
    boxes_->setChoices(field, choices);
}

void ReportForm::enableFilter(const QString& field, bool enabled) {
    // The value stays in the box, so that it is back when the filter is enabled again; request()
    // sends the preset meanwhile.
    boxes_->setReadOnly(field, !enabled);
    if (auto* list = qobject_cast<QComboBox*>(boxes_->box(field)); list && !enabled)
        list->setPalette(palette()); // grey: unlike a locked value, this one doesn't count
    if (enabled)
        switchedOff_.remove(field);
    else
        switchedOff_.insert(field);
}

void ReportForm::showFilter(const QString& field, bool shown) {
    boxes_->setShown(field, shown);
    // A hidden filter goes back to its preset, or it would narrow the report without the user
    // seeing why.
    if (!shown)
        ask(field, filter(field)->preset);
}

void ReportForm::placeAroundGrid(QWidget* above, QWidget* below) {
    // The constructor puts the grid in a vertical box, which makes the cast valid.
    auto* column = static_cast<QBoxLayout*>(grid_->parentWidget()->layout());
    // The upper widget may be null; the lower one is required.
    if (above)
        column->insertWidget(column->indexOf(grid_), above);
    column->addWidget(below);
}

QWidget* ReportForm::makeTree() {
    tree_ = new PlaceTree(is_.tree->places);
    tree_->setObjectName(is_.tree->name);
    // PlaceTree has chosen its first place in its constructor, before this connection, so opening
    // the window doesn't start a run.
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this] {
        // Both steps share one attempt: if the dependent parts can't be filled, no rows are read
        // for the new place.
        attempt(this, {}, [this] {
            filterChanged(is_.tree->field);
            if (is_.tree->runs)
                run();
        });
    });
    tree_->setToolTip(is_.tree->hint);
    connect(tree_, &QTreeWidget::itemDoubleClicked, this, [this] {
        if (is_.tree->activated)
            attempt(this, {}, [this] { is_.tree->activated(*this); });
    });
    return tree_;
}

QWidget* ReportForm::makeLists() {
    auto* side = new QSplitter(Qt::Vertical);
    for (const ReportList& is : is_.lists) {
        auto* list = new SideList(is);
        list->activated = [this] {
            // A text still being typed in a box has to be accepted first, or the run would use the
            // old value.
            if (finishEntry(this))
                run();
        };
        // The field is copied because the lambda is called when the loop is long over.
        list->moved = [this, field = is.field] { filterChanged(field); };
        side->addWidget(list);
        lists_ << list;
    }
    side->setSizes({700, 300});
    // Waits until all lists are made, since each is read from the current row of the one before
    // it.
    readListsFrom(0);
    return side;
}

void ReportForm::readListsFrom(qsizetype first) {
    // The first list gets an empty row, as nothing stands above it. With three lists, a move in
    // the first reads the second and third again, in that order.
    for (qsizetype i = first; i < lists_.size(); ++i)
        lists_[i]->read(i > 0 ? lists_[i - 1]->current() : RowView());
}

QWidget* ReportForm::makeSearch() {
    // Lists need this line too, for the label that says whose rows are shown. Without the line
    // subject_ isn't made, so setRun() tests it.
    if (is_.searchFields.isEmpty() && is_.legend.isEmpty() && is_.lists.isEmpty())
        return nullptr;
    auto* line = new QWidget;
    auto* row = new QHBoxLayout(line);
    row->setContentsMargins(0, 0, 0, 0);
    if (!is_.searchFields.isEmpty()) {
        search_ = new SearchRow(is_.searchFields, "过滤：");
        search_->newFieldEmptiesText = true;
        // The rows narrow at each change of the text, as they are already in memory.
        search_->waitsForEnter = [] { return false; };
        search_->changed = [this] { narrow(); };
        row->addWidget(search_, 1);
    }
    row->addWidget(subject_ = new QLabel);
    row->addStretch();
    row->addWidget(new QLabel(is_.legend));
    return line;
}

// Hides the rows that the searched text or the row filter doesn't let through.
void ReportForm::narrow() {
    if (!search_ && !is_.rowFilter)
        return;
    const QString field = search_ ? search_->field() : QString();
    const QString text = search_ ? search_->text() : QString();
    // Taken from the boxes as they stand and not from asked_, so that the choice works without a
    // new run.
    const QString value = is_.rowFilter ? request().value(is_.rowFilter->field) : QString();
    // The total passes the row filter whatever its value; a searched text is put to it like to any
    // other row.
    grid_->setFilter([this, field, text, value](const RowView& row) {
        return (text.isEmpty() || is_.matches(row, field, text)) &&
               (!is_.rowFilter || isTotal(row) || is_.rowFilter->shows(row, value));
    });
    if (is_.rowFilter) {
        // After the filter is set, so that the total is added up from what it lets through.
        rows_.sort(is_.rowFilter->order);
        addUpShown();
    }
}

void ReportForm::addUpShown() {
    const Row total = rows_.find({{"Sort", 0}});
    for (const QString& field : is_.rowFilter->sums)
        if (total) {
            // Emptied before adding, or the old total would be counted in: 10 and 20 under an old
            // total of 100 must give 30. A sum of 0 leaves the field empty.
            total.set(field, {});
            const double sum = rows_.sum(field);
            total.set(field, sum == 0 ? QVariant() : sum);
        }
}

// --- rows

QWidget* ReportForm::makeGrid() {
    // The grid keeps the address of rows_; new rows are therefore assigned to it, and the object
    // itself stays.
    grid_ = new DataGrid(&rows_, is_.columns);
    grid_->setObjectName("DBGridEh1");
    grid_->setToolTip(is_.hint);
    grid_->setReadOnly(true);
    grid_->setSortable(is_.sortable);
    grid_->setFrozenColumns(is_.frozenColumns);
    if (!is_.countField.isEmpty())
        grid_->setFooter(is_.countField, is_.sums);
    if (is_.textColour)
        grid_->textColour = [this](const RowView& row, const QString&) { return is_.textColour(*this, row); };
    if (is_.activated)
        grid_->activated = [this](const Row& row, const QString&) { is_.activated(*this, row); };
    // With this policy Qt builds the context menu from the actions added to the grid below.
    if (!is_.rowCommands.isEmpty())
        grid_->setContextMenuPolicy(Qt::ActionsContextMenu);
    for (const ReportCommand& command : is_.rowCommands) {
        auto* action = new QAction(QIcon::fromTheme(command.icon), command.text, grid_);
        action->setObjectName(command.name);
        connect(action, &QAction::triggered, this, [this, command] {
            // A click with no current row does nothing, so the commands can rely on one.
            if (rows_.current())
                attempt(this, {}, [&] { command.run(*this); });
        });
        grid_->addAction(action);
    }
    LoadGridLayout(grid_, is_.ownLayout ? is_.name : QString());
    howToRun_ = new QLabel("按 汇总[H] 显示");
    // The hint lies over the grid and would otherwise catch the clicks meant for it.
    howToRun_->setAttribute(Qt::WA_TransparentForMouseEvents);
    howToRun_->setEnabled(false);
    howToRun_->setHidden(is_.asksNothing);
    (new QHBoxLayout(grid_->viewport()))
        ->addWidget(howToRun_, 0, is_.firstRows ? Qt::AlignHCenter | Qt::AlignBottom : Qt::AlignCenter);
    return grid_;
}

void ReportForm::setRun(bool wasRun) {
    // Keeps the flag, the hint and the subject together. The subject is read from asked_, so run()
    // sets that first.
    wasRun_ = wasRun;
    howToRun_->setHidden(wasRun || is_.asksNothing);
    if (subject_)
        subject_->setText(wasRun ? listed().join("　") : QString());
}

void ReportForm::run() {
    // Each field is taken off the list before it is tried. One that fails again is put back by
    // filterChanged(), and its exception ends the run, so the loop can't go round for ever.
    while (!unfollowed_.isEmpty())
        filterChanged(unfollowed_.takeFirst());
    if (lacksRight("See"))
        return;
    const WaitCursor wait;
    const ReportRequest asked = request();
    // A report that needs a value, such as a place or a record, stays as it is until there is one.
    if (!is_.needs.isEmpty() && asked.value(is_.needs).isEmpty())
        return;
    if (closingDate_ && CheckFilled(this, closingDate_->text(), QString(is_.closingDate).remove("：")))
        return;
    // If reading fails or is cancelled, the exception passes here before anything is changed: the
    // old rows still belong to the old asked_.
    rows_ = readRows(asked);
    asked_ = asked;
    setRun(true);
    arrange(true);
    if (is_.ran)
        is_.ran(*this);
    // The total tends to have the longest figures, so the columns are widened for it.
    if (const RowView total = rows_.has("Sort") ? rows_.find({{"Sort", 0}}) : RowView())
        grid_->widenFor(total);
}

Dataset ReportForm::readRows(ReportRequest asked) {
    constexpr int steps = 100;
    std::optional<Progress> bar;
    int shown = 0;
    // Put into this method's own copy of the request: it refers to locals here, so it must not end
    // up in asked_ or be called after the rows are made.
    asked.progress = [&](qsizetype done, qsizetype of) {
        // Made at the first report of progress, so a report that never calls this shows no bar.
        if (!bar)
            bar.emplace(this, "正在汇总……", steps);
        // The bar takes steps and not positions: 30 of 120 is 25, and 60 of 120 then adds another
        // 25.
        const int before = std::exchange(shown, int(done * steps / of));
        if (!bar->step(shown - before))
            throw Failure("汇总已取消！");
    };
    return withRights(is_.rows(asked), is_.columns);
}

void ReportForm::clear() {
    rows_ = is_.firstRows ? is_.firstRows() : emptyRows(is_.columns);
    setRun(false);
}

void ReportForm::showOther(const QList<GridColumn>& columns, const Dataset& noRows, const QStringList& sums) {
    // The old columns go before the rows change, so that the grid doesn't look for fields that the
    // new rows lack.
    grid_->setColumns({});
    rows_ = noRows;
    grid_->setColumns(columns);
    grid_->setFooter(is_.countField, sums);
    // Loaded without a name, since the user's own layout belongs to the usual columns.
    LoadGridLayout(grid_, {});
    setConditions({});
    setRun(false);
}

// Ranks, hides and orders the rows, and goes to the first.
void ReportForm::arrange(bool hiddenRowsCount) {
    const QString rankedBy = request().value(ranking);
    if (!is_.rankings.isEmpty()) {
        Dataset ranked = rows_; // one that no grid follows
        // After a run, hidden rows are ranked along with the others, so a search shows the place
        // that a row has in the whole report. Otherwise the ranks are given with the filter still
        // on.
        if (hiddenRowsCount)
            ranked.setFilter({});
        rankRows(ranked, rankedBy, is_.rankings.last().value);
        rows_ = ranked;
    }
    narrow();
    // narrow() may have sorted the rows for the row filter, so the order of the ranking is made
    // again.
    if (!is_.rankings.isEmpty())
        rows_.sort(rankedBy == is_.rankings.last().value ? "Sort" : rankField);
    if (!rows_.isEmpty())
        rows_.setCurrent(rows_.at(0));
}

// --- paper and workbooks

QString ReportForm::title() const {
    return is_.title ? is_.title(asked_) : is_.caption;
}

// Whose rows these are: in the lists the user may have gone on to another record.
QStringList ReportForm::listed() const {
    QStringList texts;
    // Lists without a caption aren't named, nor are those that the run didn't limit.
    for (const ReportList& list : is_.lists)
        if (!list.caption.isEmpty() && asked_.isLimited(list.field))
            texts << named(list.caption, asked_.limit(list.field));
    return texts;
}

// What the user has narrowed the report to, as "部门：总店".
QStringList ReportForm::limits() const {
    QStringList texts = listed();
    const auto add = [&](const QString& caption, const QString& field, const ReportRequest& from) {
        if (const QString limit = from.limit(field); !caption.isEmpty() && !limit.isEmpty())
            texts << named(caption, limit);
    };
    if (is_.tree)
        add(is_.tree->caption, is_.tree->field, asked_);
    // The row filter has narrowed the rows since the run, so its present value is named; the
    // others are named as they were asked.
    const ReportRequest now = request();
    for (const auto& line : is_.filters)
        for (const ReportFilter& filter : line) {
            const QString field = filter.box.field;
            const ReportRequest& from = is_.rowFilter && is_.rowFilter->field == field ? now : asked_;
            // A tick box is named by its caption alone and only when ticked. A grouping filter
            // goes the same way, so any value of it but "T" stays unnamed.
            if (filter.box.kind != FieldKind::Check && !filter.isGrouping)
                add(filter.box.caption, field, from);
            else if (from.value(field) == "T")
                texts << filter.box.caption;
        }
    if (!asked_.conditionText.isEmpty())
        texts << "条件：" + asked_.conditionText;
    // The search narrows the rows on screen at once, so its present text is the right one.
    if (search_ && !search_->text().isEmpty())
        texts << "过滤：" + search_->field() + " " + search_->text();
    return texts;
}

// Statements name it themselves.
QString ReportForm::withCompany(const QString& text) const {
    const QString& company = FormDM->CompanyName;
    // The name is put in front only when neither title nor header has it already, so it doesn't
    // appear twice.
    return (title() + pageHeader()).contains(company) ? text : company + text;
}

QString ReportForm::pageHeader() const {
    // A header of the definition's own replaces period and limits altogether.
    if (is_.header)
        return is_.header(asked_);
    const auto [from, to] = periodTexts(asked_.period, is_.periodWithTimes);
    QStringList texts;
    if (period_)
        texts << is_.periodCaption + from + "至" + to;
    else if (closingDate_)
        texts << is_.periodCaption + from;
    return (texts + limits()).join("　");
}

QString ReportForm::pageFooter() const {
    if (is_.pageFooter)
        return is_.pageFooter(asked_);
    // The business date can differ from the clock, so the definition says which one the footer
    // shows. Without a footer text there is no date either.
    const QDate today = is_.footerByClock ? QDate::currentDate() : FormDM->BusinessDate;
    return is_.footer.isEmpty() ? QString() : is_.footer + today.toString(Qt::ISODate);
}

Report ReportForm::report() const {
    // With allRows the rows are read anew at each call, for the request that was run; otherwise
    // they are those of the grid.
    Report report{.title = title(),
                  .lines = is_.allRows ? withRights(is_.allRows(asked_), is_.columns) : rows_,
                  .sums = is_.sums,
                  .onA3 = is_.paper == paperA3};
    const PeriodTexts period = periodTexts(asked_.period, is_.periodWithTimes);
    // Without a period, the day of printing tells what the figures are of.
    const QString subject =
        period_ || closingDate_ ? pageHeader() : (pageHeader() + "　" + pageFooter()).trimmed();
    QVariantMap values{
        {searchedFor, subject},
        {"截止日期", period_ || closingDate_ ? period.to : FormDM->BusinessDate.toString(Qt::ISODate)}};
    if (period_)
        values["起始日期"] = period.from;
    // Filled only if the report has such a filter, under the names that print formats use.
    for (const auto& [name, field] : {std::pair("部门", "BMBM"), {"仓库", "CKBM"}})
        if (filter(field))
            values[name] = asked_.names.value(field);
    // Titles that change are handed over as variables: "金额|本月" gives "本月", the part below the
    // group. Columns hidden at the moment are listed so that paper can leave them out.
    for (const auto& [field, name] : is_.changingTitles.asKeyValueRange()) {
        values[name] = grid_->caption(field).section('|', -1);
        if (!grid_->isShown(field))
            report.leftOut << field;
    }
    // Inserted after the general values, so the report's own replace those of the same name.
    if (is_.variables)
        values.insert(is_.variables(*this));
    // Taken before the count is added, so RECORDCOUNT is answered below but not listed among the
    // names.
    report.names = values.keys();
    double count = 0;
    for (int i = 0; i < report.lines.count(); ++i)
        count += !isTotal(report.lines.at(i));
    values["RECORDCOUNT"] = count;
    // Copies the values and decimals, as it is called after this method has returned. A filled
    // number whose column has decimals of its own is formatted here, then the variables are tried,
    // and nullopt says that the name isn't known here.
    report.value = [values, decimals = ownDecimals(*grid_)](const QString& name, const RowView& line) {
        if (line && decimals.contains(name) && !line.isEmpty(name) && line.column(name).isNumber())
            return std::optional<QVariant>(FormatNumber(decimals[name], line.number(name), true));
        return values.contains(name) ? std::optional(values[name]) : std::nullopt;
    };
    return report;
}

void ReportForm::print() {
    // keepsMembers() may build the whole report, so it is asked last.
    if (lacksRight("Print") || !wasRun_ || keepsMembers(*this))
        return;
    const PrintFormat format = is_.printCode.isEmpty() ? PrintFormat() : LoadPrintFormat(is_.printCode);
    // A stored format prints the report by itself; without one the grid is printed as a table.
    if (!format.file.isEmpty()) {
        if (printReport(this, format, report()))
            MsgBox(this, "打印完成！", "提示：", QMessageBox::Information);
        return;
    }
    TablePrint table{.title = withCompany(title()),
                     .pageHeader = pageHeader(),
                     .pageFooter = pageFooter(),
                     .paper = is_.paper,
                     .landscape = is_.landscape,
                     .titleAlign = is_.titleAlign,
                     .decimals = ownDecimals(*grid_)};
    withAllRows([&](const DataGrid& grid) { PrintDataSet(this, tableWithFooter(grid), table); });
}

// Hands the function a grid with every row, which is either the one on screen or one made for the
// purpose. The latter is gone when this returns, so the function must not keep it.
void ReportForm::withAllRows(const std::function<void(const DataGrid& grid)>& use) const {
    if (!is_.allRows)
        return use(*grid_);
    Dataset all = withRights(is_.allRows(asked_), is_.columns);
    DataGrid grid(&all, grid_->columns());
    QHash<QString, QString> footer;
    // The footers are copied as finished texts, so paper and workbook repeat what stands on the
    // screen.
    for (const GridColumn& column : grid.columns())
        footer.insert(column.field, grid_->footerText(column.field));
    grid.setFooterTexts(footer);
    use(grid);
}

// A new format begins with the columns that are shown, and with those that may be another time.
void ReportForm::designFormat() {
    Report seen = report();
    QList<GridColumn> columns = grid_->columns();
    for (GridColumn& column : columns)
        if (is_.changingTitles.contains(column.field)) {
            // "金额|本月" keeps "金额|" and gets the variable after it. Without a "|" lastIndexOf()
            // gives -1, so the group is empty and the variable is the whole caption.
            const QString group = column.caption.left(column.caption.lastIndexOf('|') + 1);
            column.caption = group + "{{" + is_.changingTitles[column.field] + "}}";
            column.visible = true;
        }
    Dataset rows = firstOf(rows_, 60); // the sample is laid out at every pause in typing
    seen.lines = shownTable(DataGrid(&rows, columns));
    // The designer gets at least one line to lay out, even before the first run.
    if (seen.lines.isEmpty())
        seen.lines.append();
    DesignPrintFormat(this, "BB", is_.printCode, &seen);
}

void ReportForm::exportRows() {
    // The same guards as in print(), with the right to export.
    if (lacksRight("Export") || !wasRun_ || keepsMembers(*this))
        return;
    withAllRows([this](const DataGrid& grid) {
        ExportToExcel(this, grid, title(), withCompany("　" + pageHeader()).trimmed());
    });
}

ReportForm* showReport(QWidget* owner, ReportDefinition definition, const QSize& size) {
    // The owner is the parent and still the form is a window of its own, through the flag below.
    // It is shown without waiting, so the caller gets it back while it is open.
    auto* form = new ReportForm(std::move(definition), owner);
    form->setWindowFlag(Qt::Window);
    form->setWindowModality(Qt::ApplicationModal);
    QObject::connect(new QShortcut(Qt::Key_Escape, form), &QShortcut::activated, form,
                     [form] { closeWindow(form); });
    // Without a valid size the window fills the screen.
    if (size.isValid()) {
        form->resize(size);
        centre(form);
        form->show();
    } else {
        form->showMaximized();
    }
    return form;
}

ReportForm* openReport(QWidget* owner, const QString& key) {
    const WindowEntry* entry = windowEntry(key);
    // Null when the key is unknown, and also when its window isn't a report.
    return entry ? qobject_cast<ReportForm*>(openWindow(owner, *entry)) : nullptr;
}

// --- what many reports do

QList<GridColumn> drugColumns() {
    return {{.field = "YPBM"}, {.field = "YPMC"}, {.field = "YPGG"},
            {.field = "JXMC"}, {.field = "SCCJ"}, {.field = "JLDW"}};
}

void showsDrugPictures(ReportForm& form, const RowView& row) {
    // A total has no drug, so it opens nothing.
    if (!row.isEmpty("YPBM"))
        ShowDrugPictures(&form, row.text("YPBM"));
}

std::function<void(ReportForm&, const RowView&)> opensDocument(const QString& kindField,
                                                               const QString& numberField) {
    // Copies both field names, as the returned function lives on in the report's definition.
    return [=](ReportForm& form, const RowView& row) {
        OpenDocumentByKind(&form, row.text(kindField), row.text(numberField));
    };
}

std::function<QVariantMap(const ReportForm&)> filterNames(const QHash<QString, QString>& fields) {
    return [fields](const ReportForm& form) {
        QVariantMap values;
        // The key is the variable of the print format and the value is the field of the filter.
        // The names are those of the last run.
        for (const auto& [name, field] : fields.asKeyValueRange())
            values[name] = form.asked().names.value(field);
        return values;
    };
}

// --- for reports that make their rows themselves

Dataset emptyRows(const QList<GridColumn>& columns, const QHash<QString, FieldType>& types) {
    Dataset rows;
    for (const GridColumn& is : columns) {
        const Column* known = Catalogue::instance().usual(is.field);
        // For a field that the catalogue doesn't know, the name decides: one that ends in RQ is a
        // date, any other a decimal number.
        const FieldType type = is.field.endsWith("RQ") ? FieldType::Date : FieldType::Decimal;
        Column column = known ? *known : Column{.name = is.field, .type = type};
        // A given type replaces the whole column, the catalogue's caption included; a caption from
        // the description is put back below.
        if (types.contains(is.field))
            column = {.name = is.field, .type = types[is.field]};
        if (is.field == rankField)
            column.type = FieldType::Int;
        if (!is.caption.isEmpty())
            column.caption = is.caption;
        // Asked last, when the type and caption of the column are settled.
        column.see = is.rightToSee(column);
        rows.addColumn(column);
    }
    // Appended rows are ordinary ones by default; addTotal() sets 0 for the total. isTotal() and
    // the chart tell them apart by this.
    rows.addColumn({.name = "Sort", .type = FieldType::Int, .defaultValue = "1"});
    return rows;
}

Row addTotal(Dataset& rows, const QStringList& sums, const QString& nameField, const QString& name) {
    // The sums are taken before the total is appended, or it would be added to itself. Call this
    // once, when the other rows are complete.
    QList<std::pair<QString, double>> totals;
    for (const QString& field : sums) {
        totals << std::pair(field, rows.sum(field));
        for (int i = 0; i < rows.count(); ++i)
            if (rows.at(i).number(field) == 0)
                rows.at(i).set(field, {});
    }
    const Row total = rows.append();
    total.set("Sort", 0);
    total.set(nameField, name);
    for (const auto& [field, sum] : std::as_const(totals))
        if (sum != 0)
            total.set(field, sum);
    return total;
}

double roundedRate(double rate) {
    // Rounds to two decimals with halves going up. 1.005 * 100 comes to 100.49999999999999 in
    // binary, which would round down, hence snapped() before the half is added.
    return std::floor(snapped(rate * 100) + 0.5) / 100;
}

double percentage(double part, double whole) {
    // 1 of 3 gives 33.33. The whole must not be zero, as the division would give infinity or NaN.
    return roundedRate(part / whole * 100);
}

void rankRows(Dataset& rows, const QString& field, const QString& code) {
    // Asking for the code itself means no ranking: the ranks are then emptied.
    const bool ranked = field != code;
    rows.sort(code);
    if (ranked)
        rows.sort(field, true);
    // The total is passed over without using up a number. Equal amounts get ranks of their own:
    // 90, 90 and 70 become 1, 2 and 3.
    for (int i = 0, rank = 0; i < rows.count(); ++i)
        rows.at(i).set(rankField, ranked && rows.at(i).integer("Sort") ? QVariant(++rank) : QVariant());
    rows.sort(ranked ? rankField : "Sort");
}
